#pragma once

#include <string>
#include <tuple>

#include "Corvel/text.h"
#include "Kiv/NboAttrLog/In.h"
#include "Kiv/NboAttrLog/Out.h"

namespace Corvel {

/// What the value types with several fields have in common. Such a type has its qualified name in
/// `Self::typeName`, and `Self::fields()` gives a tuple of pairs, each of a field's name and its
/// place. Fields are compared, written and sent in this order:
///     Value('Arp::ArpEntry', ** {'ipAddr': '10.0.0.1', 'ethAddr': …})
template <class Self>
class Record {
 public:
  friend bool operator==(const Self& a, const Self& b) {
    return std::apply(
        [&](const auto&... field) { return (... && (a.*field.second == b.*field.second)); },
        Self::fields());
  }

  friend Kiv::NboAttrLog::OutHandle operator<<(Kiv::NboAttrLog::OutHandle out, const Self& record) {
    eachField([&](const char*, auto field) { out << record.*field; });
    return out;
  }

  friend std::ostream& operator<<(std::ostream& out, const Self& record) {
    return out << valueToStrep(record);
  }

  friend Kiv::String valueToStrep(const Self& record) {
    std::string text = std::string("Value('") + Self::typeName + "', ** {";
    const char* before = "'";
    eachField([&](const char* name, auto field) {
      using Kiv::valueToStrep;
      text.append(before).append(name).append("': ").append(valueToStrep(record.*field).view());
      before = ", '";
    });
    return Kiv::String(text + "})");
  }

  friend Self sequenceToValue(Kiv::String::IteratorConst& cursor,
                              const Kiv::String::IteratorConst& end, Self*) {
    Self record;
    Kiv::String::IteratorConst behind = cursor;
    const auto need = [&](auto... texts) { (Kiv::needString(behind, end, texts), ...); };
    need("Value('", Self::typeName, "', ** {");
    const char* before = "'";
    eachField([&](const char* name, auto field) {
      need(before, name, "': ");
      record.*field =
          Kiv::deserializeAttr<std::decay_t<decltype(record.*field)>>(behind, end, name);
      before = ", '";
    });
    need("})");
    cursor = behind;
    return record;
  }

 private:
  template <class Visit>
  static void eachField(Visit visit) {
    std::apply([&](const auto&... field) { (visit(field.first, field.second), ...); },
               Self::fields());
  }
};

}  // namespace Corvel
