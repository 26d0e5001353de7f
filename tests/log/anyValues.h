#pragma once

#include <map>
#include <random>
#include <string>
#include <vector>

#include "Kiv/Builtin.h"
#include "Kiv/Exception.h"

namespace Test {

using Value = Kiv::Ptr<const Kiv::GenericIf>;

/// Values of any type.
class AnyValues {
 public:
  explicit AnyValues(std::mt19937& random, unsigned many = 300) : random_(random), many_(many) {}

  /// One of many of the type. A type's fields have any values, and others' texts are found by
  /// trying.
  Value operator()(const Kiv::KivType& type) {
    Known& known = known_[&type];
    while (known.values.size() < many_) {
      const unsigned form = !known.values.empty() && below(8) ? known.form : below(forms);
      try {
        known.values.push_back(type.genericIfFromCtorArgs
                                   ? composed(type)
                                   : type.FromStrRep(&type, text(type, form).c_str(), false));
        known.form = form;
      } catch (const Kiv::RangeException&) {
      }
    }
    return known.values[below(many_)];
  }
  /// What the constructor of an entity or a value takes: each argument is an attribute, too.
  Kiv::GenericArguments arguments(const Kiv::KivType& type) {
    Kiv::GenericArguments values;
    for (auto each = type.constructorArguments; each && each->name; ++each)
      values.push_back((*this)(*type.attribute(each->name)->type));
    return values;
  }
  /// Shorter than `end`.
  Value longText(unsigned end) {
    return Kiv::genericIf(Kiv::String(std::string(below(end), char('a' + below(26)))));
  }

 private:
  unsigned below(unsigned limit) { return random_() % limit; }
  Value composed(const Kiv::KivType& type) {
    const auto value = type.genericIfFromCtorArgs(&type, arguments(type), false);
    for (const Kiv::KivAttr& field : type.allAttributes())
      if (field.keyType) {  // a set, which can't travel with its type's default
        if (const Value key = (*this)(*field.keyType); !key->isDefault())
          value->set(field.name, {key, Kiv::genericIf(true)});
      } else if (field.flags & settable)
        value->set(field.name, {(*this)(*field.type)});
    return value;
  }
  std::string text(const Kiv::KivType& type, unsigned form) {
    const auto address = [&] {
      return "'10.0." + std::to_string(below(256)) + '.' + std::to_string(below(256));
    };
    switch (form) {
      case 0:
        return std::to_string(below(1u << below(25)));
      case 1:
        return below(2) ? "True" : "False";
      case 2:
        return address() + "'";
      case 3:
        return address() + "/32'";
      case 4:
        return "'02:00:00:00:00:" + std::to_string(10 + below(90)) + "'";
      case 5:
        if (type.attributeCount > 0)
          return std::string("'") + type.attributes[below(unsigned(type.attributeCount))].name +
                 "'";
        [[fallthrough]];
      default:
        return "'" + std::string(below(9), char('a' + below(26))) + "'";
    }
  }

  struct Known {
    std::vector<Value> values;
    unsigned form = 0;  // of the latest one's text: the next one is likely to have it too
  };
  static constexpr unsigned forms = 7;
  static constexpr std::uintptr_t settable = 0x20000000;

  std::mt19937& random_;
  const unsigned many_;
  std::map<const Kiv::KivType*, Known> known_;
};

}  // namespace Test
