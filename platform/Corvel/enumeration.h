/*
 * Gives enumerations their names, text forms and stream output by handing plain numbers to
 * Kiv::EnumType, together with the type record that kivTypeOf returns. The constexpr functions at
 * the end build such a record and its entries. The two halves meet only in kivTypeOf, which
 * argument-dependent lookup finds in the enumeration's own namespace.
 */
#pragma once

#include <concepts>
#include <ostream>
#include <type_traits>

#include "Kiv/EnumType.h"
#include "Kiv/KivType.h"
#include "Kiv/NboAttrLog/Out.h"

namespace Corvel {

/// An enumeration whose type record `kivTypeOf(E)` gives. Its namespace takes over the functions
/// below:
///     using Corvel::operator<<, Corvel::sequenceToValue, Corvel::stringValue,
///     Corvel::valueToStrep;
template <class E>
concept Enumeration = std::is_enum_v<E> && requires(E value) {
  { kivTypeOf(value) } -> std::same_as<const Kiv::KivType&>;
};

/// The enumerator with this number; a range error if there is none.
template <Enumeration E>
E instance(unsigned int number) {
  // E() is there for its type, which selects the kivTypeOf overload; its value 0 needn't be an
  // enumerator.
  return static_cast<E>(Kiv::EnumType<unsigned int>::instance(number, kivTypeOf(E())));
}
template <Enumeration E>
E instance(const Kiv::String& name) {
  return static_cast<E>(Kiv::EnumType<unsigned int>::instance(name, kivTypeOf(E())));
}

/// The enumerator's name.
template <Enumeration E>
Kiv::String stringValue(E value) {
  return Kiv::EnumType<unsigned int>::stringValue(static_cast<unsigned int>(value),
                                                  kivTypeOf(value));
}

template <Enumeration E>
Kiv::String valueToStrep(E value) {
  return Kiv::EnumType<unsigned int>::valueToStrep(static_cast<unsigned int>(value),
                                                   kivTypeOf(value));
}

// The unnamed pointer is never read. Its type alone tells overload resolution which enumeration is
// wanted, so callers can pass null.
template <Enumeration E>
E sequenceToValue(Kiv::String::IteratorConst& cursor, const Kiv::String::IteratorConst& end, E*) {
  return static_cast<E>(Kiv::EnumType<unsigned int>::sequenceToValue(cursor, end, kivTypeOf(E())));
}

template <Enumeration E>
std::ostream& operator<<(std::ostream& out, E value) {
  return Kiv::EnumType<unsigned int>::operatorLessLess(out, static_cast<unsigned int>(value),
                                                       kivTypeOf(value));
}

template <Enumeration E>
Kiv::NboAttrLog::OutHandle operator<<(Kiv::NboAttrLog::OutHandle out, E value) {
  // Sent as 32 bits whatever the underlying type is; the stream constructor of IpGenAddr reads its
  // family back with nextU32.
  return out << static_cast<std::uint32_t>(value);
}

/// An entry of an enumeration's type record.
template <Enumeration E>
constexpr Kiv::KivAttr enumerator(const char* name, E value) {
  Kiv::KivAttr record{};
  record.name = name;
  record.id = static_cast<std::intptr_t>(value);
  // Both point to the enumeration's own record, so kivTypeOf must return an object that outlives
  // this entry, and one with static storage if the entry is a constexpr variable.
  record.owner = record.type = &kivTypeOf(value);
  record.flags = 0x508000ff;
  return record;
}

template <std::size_t n>
constexpr Kiv::KivType enumerationType(const char* name, const Kiv::KivAttr (&enumerators)[n]) {
  Kiv::KivType record{};
  record.name = name;
  record.size = sizeof(unsigned int);
  // The record refers to the caller's array and doesn't copy it, so the array must live at least
  // as long. Its length n is deduced.
  record.attributes = enumerators;
  record.attributeCount = n;
  record.kind = 0x0011ffff;
  record.FromPtrInterface = Kiv::GenericIfImpl::GenericIfEnum<unsigned int>::FromVoidPointer;
  record.FromStrRep = Kiv::GenericIfImpl::GenericIfEnum<unsigned int>::FromStrRep;
  return record;
}

}  // namespace Corvel
