/*
 * Checks that the names in a schema can become names in C++, and adds what can't to the errors.
 * checkNames() takes one type: first its own name, then each attribute by itself, then all members
 * together, inherited ones included, for clashes. accessors() says which members an attribute
 * brings, both for the test against reserved names and for the search for clashes. The type's
 * scope, its keys and allAttributes must be set before.
 */
#include <algorithm>
#include <cctype>
#include <map>

#include "generator/emit/names.h"
#include "generator/steps.h"

// Names become those of C++ members. Here it shows whether they can.
namespace schema {

namespace {

// Every word needs a space on both sides, also where two literals join, because contains()
// searches for the word together with its spaces.
constexpr std::string_view keywords =
    " alignas alignof and and_eq asm auto bitand bitor bool break case catch char char16_t "
    "char32_t char8_t class co_await co_return co_yield compl concept const const_cast "
    "consteval constexpr constinit continue decltype default delete do double dynamic_cast "
    "else enum explicit export extern false float for friend goto if inline int long mutable "
    "namespace new noexcept not not_eq nullptr operator or or_eq private protected public "
    "register reinterpret_cast requires return short signed sizeof static static_assert "
    "static_cast struct switch template this thread_local throw true try typedef typeid "
    "typename union unsigned using virtual void volatile wchar_t while xor xor_eq ";

/// What PtrInterface, Entity and the generated classes declare in every entity, beside the
/// attributes of Kiv::Entity and what starts with "kiv". Its observers have handlers for the last
/// two.
constexpr std::string_view entityMembers =
    " fwkType handleParent handleZeroRef hasNotificationActive hasNotificationActiveIs isEnding "
    "isReadOnly mapKey mapNext maybeDelete nameIsFromBackup notifieeList parentAttrId "
    "parentAttrIdIs references referencesDec referencesInc zeroReferencesIs notificationException "
    "zeroReferences ";

/// What the generated values call of Kiv::Value.
constexpr std::string_view valueMembers = " isLess parse read ";

/// How the names of what each class declares in itself start.
constexpr std::string_view classMembers[] = {"Attribute", "EntriesOf", "GenericNotifiee", "Kiv",
                                             "Notifiee"};

// The spaces keep parts of words from matching: in isn't found in int.
bool contains(std::string_view words, const std::string& word) {
  return words.find(' ' + word + ' ') != words.npos;
}

bool isIdentifier(std::string_view name) {
  // Without the casts a negative char would be undefined behaviour in the functions of <cctype>.
  for (const char character : name)
    if (!std::isalnum(static_cast<unsigned char>(character)) && character != '_') return false;
  return !name.empty() && !std::isdigit(static_cast<unsigned char>(name[0]));
}

/// The build finds a type's files by its name, which has no underscores for that reason.
bool isWord(const std::string& name) { return isIdentifier(name) && name.find('_') == name.npos; }

/// The members that an attribute gives its class.
std::vector<std::string> accessors(const Attribute& attribute) {
  // A settable counter speed gives speed, speedIs and speedInc. The list has to agree with what
  // the emitters declare, or a clash shows only when the generated code is compiled.
  const std::string& x = attribute.name;
  std::vector<std::string> names = {x};
  if (attribute.isSettable || attribute.kind == Kind::pointer) names.push_back(x + "Is");
  if (attribute.isCounter) names.push_back(x + "Inc");
  // The key counts only if its mention leads to a type. An attribute that stores nothing can have
  // a key as well, like the derived entity of Kiv::Entity, but gets no members for changes.
  const bool isCollection = attribute.key && attribute.isStored();
  if (isCollection || attribute.kind == Kind::singleChild)
    names.insert(names.end(), {"new" + raised(x), x + "Del"});
  if (isCollection) names.insert(names.end(), {x + "DelAll", x + "Notify"});
  if (attribute.kind == Kind::table)
    names.insert(names.end(), {x + "Commit", x + "NotifyCollection"});
  return names;
}

void checkTypeName(const Type& type, Errors& errors) {
  // The later tests split the name at its ::, so without one this error stands alone.
  if (type.name.find("::") == type.name.npos)
    return errors.add(type.position, quoted(type.name) + " needs a namespace");
  const std::string name = ownName(type);
  const Type* scope = type.scope;
  // An enclosing type must belong to a schema and be no enumeration. Without one, the namespace
  // must be a single word, so an underscore or a further :: in it is refused.
  if (scope ? scope->isImported || scope->category == Type::Category::enumeration
            : !isWord(space(type)))
    errors.add(type.position, quoted(type.name.substr(0, type.name.rfind("::"))) +
                                  " is no entity or value of a schema, and no namespace of letters "
                                  "and digits");
  else if (scope && type.category == Type::Category::entity)
    errors.add(type.position, "an entity can't stand in another type");
  // This is independent of the test above, so one type can get both errors. The start alone
  // refuses a name: AttributeList fails because of Attribute.
  if (!isWord(name) || !std::isupper(static_cast<unsigned char>(name[0])))
    errors.add(type.position, "a type's name is a capital letter, then letters and digits");
  else if (std::ranges::any_of(classMembers, [&](auto start) { return name.starts_with(start); }))
    errors.add(type.position, quoted(name) + " is a name that every class needs itself");
}

void checkAttributeName(const Type& type, const Attribute& attribute, Errors& errors) {
  const std::string& name = attribute.name;
  // Enumerators match neither category, so for them only the keywords and the start kiv are
  // reserved.
  const auto isFrameworks = [&](const std::string& member) {
    return (type.category == Type::Category::entity && contains(entityMembers, member)) ||
           (type.category == Type::Category::value && contains(valueMembers, member));
  };
  if (!isIdentifier(name) || std::isupper(static_cast<unsigned char>(name[0])))
    errors.add(attribute.position,
               "an attribute's name is a small letter, then letters and digits");
  else if (contains(keywords, name) || name.starts_with("kiv") ||
           std::ranges::any_of(accessors(attribute), isFrameworks))
    errors.add(attribute.position, "the name " + quoted(name) + " is reserved");
  if (attribute.kind != Kind::function) return;
  for (const Argument& argument : attribute.arguments)
    if (!isIdentifier(argument.name) || contains(keywords, argument.name))
      errors.add(attribute.position, quoted(argument.name) + " can't be the name of an argument");
}

void checkMembers(const Type& type, Errors& errors) {
  std::map<std::string, const Attribute*> members;
  // A type's own attributes come last in allAttributes: with 7 in all and 2 of its own, the
  // indices 0 to 4 are inherited.
  const std::size_t inherited = type.allAttributes.size() - type.attributes.size();
  for (std::size_t i = 0; i != type.allAttributes.size(); ++i) {
    const Attribute& attribute = *type.allAttributes[i];
    for (const std::string& accessor : accessors(attribute)) {
      // emplace() keeps the first owner of a member, so on a clash place leads to the earlier
      // attribute.
      const auto [place, isNew] = members.emplace(accessor, &attribute);
      if (isNew || i < inherited) continue;  // the base's own errors are reported there
      const Attribute& first = *place->second;
      // Different names can clash, too: a settable speed and an attribute speedIs both want the
      // member speedIs.
      const std::string what = first.name == attribute.name
                                   ? "there is already a " + quoted(first.name)
                                   : quoted(attribute.name) + " and " + quoted(first.name) +
                                         " would both have a member " + quoted(accessor);
      errors.add(attribute.position, what, first.position, quoted(first.name) + " is here");
      // One error for each attribute is enough; a second settable speed would otherwise be
      // reported again for speedIs.
      break;
    }
  }
}

}  // namespace

void checkNames(const Type& type, Errors& errors) {
  checkTypeName(type, errors);
  for (const Attribute& attribute : type.attributes) checkAttributeName(type, attribute, errors);
  checkMembers(type, errors);
}

}  // namespace schema
