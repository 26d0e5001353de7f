#include "generator/emit/names.h"

#include <cctype>
#include <sstream>

#include "generator/records.h"

namespace schema {

namespace {

/// An IPv4 address as one number.
std::string numberOf(const std::string& address) {
  std::istringstream octets(address);
  std::uint32_t number = 0;
  for (unsigned octet; octets >> octet; octets.ignore()) number = number << 8 | octet;
  return hexadecimal(number);
}

/// Each of the octets with 0x.
std::string octets(std::string text) {
  for (std::size_t colon; (colon = text.find(':')) != text.npos;) text.replace(colon, 1, ", 0x");
  return "0x" + text;
}

}  // namespace

std::string ownName(const Type& type) { return type.name.substr(type.name.rfind("::") + 2); }

std::string space(const Type& type) {
  return type.scope ? space(*type.scope) : type.name.substr(0, type.name.rfind("::"));
}

std::string cppName(const Type& type, const Type& user) {
  const std::string own = space(user) + "::";
  return type.cppName.starts_with(own) ? type.cppName.substr(own.size()) : type.cppName;
}

std::string parameter(const Type& type, const Type& user) {
  const std::string name = cppName(type, user);
  if (type.category == Type::Category::entity) return "const Kiv::Ptr<const " + name + ">&";
  return type.isPassedByValue ? name : "const " + name + "&";
}

std::string raised(std::string name) {
  name[0] = static_cast<char>(std::toupper(static_cast<unsigned char>(name[0])));
  return name;
}

std::string lowered(std::string name) {
  name[0] = static_cast<char>(std::tolower(static_cast<unsigned char>(name[0])));
  return name;
}

std::string literal(const std::string& text, const Type& type, const Type& user) {
  const std::string name = cppName(type, user);
  if (type.category == Type::Category::builtin) return text;
  if (type.literal == Literal::enumerator) return name + "::" + text;
  if (type.literal == Literal::ipAddress) return name + "(" + numberOf(text) + ")";
  if (type.literal == Literal::ethAddress) return name + "({" + octets(text) + "})";
  return name + "(" + text + ")";
}

std::string comment(const std::string& text) {
  if (text.empty()) return text;
  std::string lines = "/// " + raised(text);
  for (std::size_t end = 0; (end = lines.find('\n', end)) != lines.npos; ++end)
    lines.insert(end + 1, "/// ");
  return lines;
}

std::string parameters(const std::vector<Argument>& arguments, const Type& user) {
  return list(arguments, [&](const Argument& argument) {
    return parameter(*argument.type, user) + ' ' + argument.name;
  });
}

std::string argumentTypes(const Type& type) {
  std::string types;
  for (const Argument& argument : type.constructorArguments)
    types.append(", ").append(cppName(*argument.type, type));
  return types;
}

}  // namespace schema
