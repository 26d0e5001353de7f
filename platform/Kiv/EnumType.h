#pragma once

#include <iosfwd>

#include "Kiv/KivType.h"
#include "Kiv/String.h"

namespace Kiv {

/// What all enumerations do, driven by their type record. A number that is no enumerator is a value
/// like any other, since such numbers arrive from other processes: its text is the bare number.
template <class Number>
class EnumType;

template <>
class EnumType<unsigned int> {
 public:
  /// The number itself; a range error if it is no enumerator.
  static unsigned int instance(unsigned int value, const KivType& type);
  /// The enumerator of this name; a range error if there is none.
  static unsigned int instance(const String& name, const KivType& type);
  static std::ostream& operatorLessLess(std::ostream& out, unsigned int value, const KivType& type);
  /// The text in value texts: the enumerator's name in quotes.
  static String valueToStrep(unsigned int value, const KivType& type);
  static unsigned int sequenceToValue(String::IteratorConst& cursor,
                                      const String::IteratorConst& end, const KivType& type);
  /// The enumerator's name.
  static String stringValue(unsigned int value, const KivType& type);
};

namespace GenericIfImpl {

/// The functions of all enumerations' records.
template <class Number>
struct GenericIfEnum;

template <>
struct GenericIfEnum<unsigned int> {
  static Ptr<GenericIf> FromVoidPointer(const KivType* type, const void* value, bool isConst);
  static Ptr<GenericIf> FromStrRep(const KivType* type, const String& text, bool isConst);
};

}  // namespace GenericIfImpl
}  // namespace Kiv
