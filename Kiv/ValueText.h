#pragma once

#include <string>

#include "Kiv/KivType.h"
#include "Kiv/text.h"

// The text of a generated value type:
//     Value('Vxlan::MacVlanPair', ** {'macAddr': '02:00:00:00:00:01', 'vlanId': 10})
// A set is written as None, whatever it holds, so a value with one can't be parsed. A bare value is
// written as its one field alone.
namespace Kiv {

template <class Entry, class Key, class Value>
class HashMap;
template <class Number>
class Packed;

/// Walks the names of a type's fields.
class FieldNames {
 public:
  explicit FieldNames(const KivType& type) noexcept : next_(type.attributes) {}
  const char* next() noexcept;

 private:
  const KivAttr* next_;
};

class ValueWriter {
 public:
  ValueWriter(const KivType& type, bool isBare);

  template <class T>
  [[gnu::cold]] void add(const T& field) {
    addText(valueToStrep(field));
  }
  template <class Number>
  void add(const Packed<Number>& field) {
    add(Number(field));
  }
  template <class Entry, class Member>
  void add(const HashMap<Entry, Member, bool>&) {
    addText("None");
  }
  String end();

 private:
  void addText(const String& text);

  FieldNames names_;
  const bool isBare_;
  std::string text_;
  const char* separator_ = "'";
};

class ValueParser {
 public:
  ValueParser(const KivType& type, bool isBare, String::IteratorConst& cursor,
              const String::IteratorConst& end);

  template <class T>
  [[gnu::cold]] void next(T& field) {
    field = deserializeAttr<T>(cursor_, end_, nextName());
  }
  template <class Number>
  void next(Packed<Number>& field) {
    field = deserializeAttr<Number>(cursor_, end_, nextName());
  }
  template <class Entry, class Member>
  void next(HashMap<Entry, Member, bool>&) {}
  void end();

 private:
  const char* nextName();
  void need(std::string_view text) { needString(cursor_, end_, text); }

  FieldNames names_;
  const bool isBare_;
  String::IteratorConst& cursor_;
  const String::IteratorConst& end_;
  const char* separator_ = "'";
};

}  // namespace Kiv
