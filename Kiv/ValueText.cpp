/*
 * Writes and parses a value's text from one shared frame and the same separators, so that what the
 * writer puts out matches what the parser demands, character by character.
 */
#include "Kiv/ValueText.h"

#include <algorithm>

namespace Kiv {

namespace {

constexpr const char* frame[] = {"Value('", "', ** {", "})"};

/// A value with a set.
void refuse(const KivType& type) {
  const std::string_view name = type.name;
  // "Vxlan::MacVlanPair" gives "MacVlanPair"; without a colon, npos + 1 wraps to 0 and keeps the
  // whole name.
  throwRangeException(format("No String constructor for %s - has collection",
                             String(name.substr(name.rfind(':') + 1))));
}

}  // namespace

// Has no end test: call it at most once per stored attribute.
const char* FieldNames::next() noexcept {
  while (!(next_->flags & KivAttr::stored)) ++next_;
  return next_++->name;
}

ValueWriter::ValueWriter(const KivType& type, bool isBare) : names_(type), isBare_(isBare) {
  if (!isBare) text_.append(frame[0]).append(type.name).append(frame[1]);
}

void ValueWriter::addText(const String& text) {
  if (!isBare_) text_.append(separator_).append(names_.next()).append("': ");
  text_.append(text.view());
  // The separator carries the name's opening quote, so only the first field goes without a comma.
  separator_ = ", '";
}

String ValueWriter::end() { return String(isBare_ ? text_ : text_ + frame[2]); }

ValueParser::ValueParser(const KivType& type, bool isBare, String::IteratorConst& cursor,
                         const String::IteratorConst& end)
    : names_(type), isBare_(isBare), cursor_(cursor), end_(end) {
  // Raises before the cursor moves, for bare types too.
  if (std::ranges::any_of(type.allAttributes(), [](const KivAttr& field) { return field.keyType; }))
    refuse(type);
  if (isBare) return;
  need(std::string(frame[0]).append(type.name).append(frame[1]));
}

const char* ValueParser::nextName() {
  // Taken even when bare, because deserializeAttr() is given it.
  const char* name = names_.next();
  if (isBare_) return name;
  need(std::string(separator_).append(name).append("': "));
  separator_ = ", '";
  return name;
}

void ValueParser::end() {
  if (!isBare_) need(frame[2]);
}

}  // namespace Kiv
