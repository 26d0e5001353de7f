#pragma once

#include <concepts>
#include <cstring>
#include <ostream>
#include <tuple>

#include "Kiv/HashMap.h"
#include "Kiv/ValueOps.h"
#include "Kiv/ValueText.h"

namespace Kiv {

/// A number in a value that has the same bytes in every process: it is aligned to 4 bytes at most,
/// so nothing can refer to it.
template <class Number>
class alignas(4) Packed {
 public:
  Packed(Number number = {}) noexcept { std::memcpy(bytes_, &number, sizeof number); }
  operator Number() const noexcept {
    Number number;
    std::memcpy(&number, bytes_, sizeof number);
    return number;
  }

 private:
  unsigned char bytes_[sizeof(Number)];
};

// Fields. A plain one travels as itself. A set travels as its entries, each a member and its bool,
// and ends with the default member, which for that reason can't travel itself.

template <class Field>
struct FieldOf {
  static bool equal(const Field& a, const Field& b) { return a == b; }
  static void write(NboAttrLog::OutHandle out, const Field& field) { out << field; }
  static void read(NboAttrLog::In& in, Field& field) { field = nextValue<Field>(in); }
};

template <class Number>
struct FieldOf<Packed<Number>> : FieldOf<Number> {
  static void read(NboAttrLog::In& in, Packed<Number>& field) { field = nextValue<Number>(in); }
};

template <class Entry, class Member>
struct FieldOf<HashMap<Entry, Member, bool>> {
  using Value = HashMap<Entry, Member, bool>;
  using Iterator = typename Value::IteratorConst;

  static bool equal(const Value& a, const Value& b) {
    if (a.count() != b.count()) return false;
    for (Iterator i(&a); i; ++i)
      if (const Entry* other = b[i->key]; !other || other->value != i->value) return false;
    return true;
  }
  static void write(NboAttrLog::OutHandle out, const Value& set) {
    for (Iterator i(&set); i; ++i)
      if (!(i->key == Member())) out << i->key << i->value;
    out << Member();
  }
  static void read(NboAttrLog::In& in, Value& set) {
    for (Member member = nextValue<Member>(in); !(member == Member());
         member = nextValue<Member>(in)) {
      const bool value = in.nextbool();
      if (Entry* entry = set[member])
        entry->value = value;
      else
        set.newMember(allocate<Entry>(Member(member), value));
    }
  }
};

/// What all value types have in common that a schema declares: they are compared, written, parsed
/// and sent field by field, in the schema's order. The generated class gives pointers to its fields
/// in kivFields(), and says in kivIsBare whether it is written as its one field alone.
template <class Self>
class Value {
 public:
  using KivValue = Self;

  /// Whether it is the type's default value.
  bool operator!() const { return self() == Self(); }

  friend bool operator==(const Self& a, const Self& b) { return Value::isEqual(a, b); }
  friend bool operator>(const Self& a, const Self& b) requires requires { a < b; }
  { return b < a; }
  friend bool operator<=(const Self& a, const Self& b) requires requires { a < b; }
  { return !(b < a); }
  friend bool operator>=(const Self& a, const Self& b) requires requires { a < b; }
  { return !(a < b); }

  friend NboAttrLog::OutHandle operator<<(NboAttrLog::OutHandle out, const Self& value) {
    eachField([&](auto field) { FieldAt<decltype(field)>::write(out, value.*field); });
    return out;
  }

  String kivText() const {
    ValueWriter text(Self::_kivType, Self::kivIsBare);
    eachField([&](auto field) { text.add(self().*field); });
    return text.end();
  }

 protected:
  bool isLess(const Self& other) const {
    bool isLess = false;
    const auto decides = [&](auto field) {
      isLess = self().*field < other.*field;
      return isLess || other.*field < self().*field;
    };
    std::apply([&](auto... field) { (void)(... || decides(field)); }, Self::kivFields());
    return isLess;
  }
  void read(NboAttrLog::In& in) {
    eachField([&](auto field) { FieldAt<decltype(field)>::read(in, self().*field); });
  }
  void parse(String::IteratorConst& cursor, const String::IteratorConst& end) {
    ValueParser text(Self::_kivType, Self::kivIsBare, cursor, end);
    eachField([&](auto field) { text.next(self().*field); });
    text.end();
  }

 private:
  template <class Pointer>
  struct FieldBehind;
  template <class Field>
  struct FieldBehind<Field Self::*> {
    using Type = FieldOf<Field>;
  };
  template <class Pointer>
  using FieldAt = typename FieldBehind<Pointer>::Type;

  static bool isEqual(const Self& a, const Self& b) {
    return std::apply(
        [&](auto... field) { return (... && FieldAt<decltype(field)>::equal(a.*field, b.*field)); },
        Self::kivFields());
  }
  template <class Visit>
  static void eachField(const Visit& visit) {
    std::apply([&](auto... field) { (visit(field), ...); }, Self::kivFields());
  }
  const Self& self() const noexcept { return static_cast<const Self&>(*this); }
  Self& self() noexcept { return static_cast<Self&>(*this); }
};

template <class T>
concept GeneratedValue = std::same_as<typename T::KivValue, T>;

template <GeneratedValue T>
String valueToStrep(const T& value) {
  return value.kivText();
}
template <GeneratedValue T>
T sequenceToValue(String::IteratorConst& cursor, const String::IteratorConst& end, T*) {
  String::IteratorConst behind = cursor;
  T value(behind, end);
  cursor = behind;
  return value;
}
template <GeneratedValue T>
std::ostream& operator<<(std::ostream& out, const T& value) {
  return out << value.kivText();
}

}  // namespace Kiv
