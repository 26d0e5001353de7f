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
  explicit AnyValues(std::mt19937& random) : random_(random) {}

  /// One of many of the type: those whose texts were found by trying.
  Value operator()(const Kiv::KivType& type) {
    auto& known = known_[&type];
    while (known.size() < 300) {
      try {
        known.push_back(type.FromStrRep(&type, text(type).c_str(), false));
      } catch (const Kiv::RangeException&) {
      }
    }
    return known[below(unsigned(known.size()))];
  }
  /// Shorter than `end`.
  Value longText(unsigned end) {
    return Kiv::genericIf(Kiv::String(std::string(below(end), char('a' + below(26)))));
  }

 private:
  unsigned below(unsigned limit) { return random_() % limit; }
  std::string text(const Kiv::KivType& type) {
    switch (below(6)) {
      case 0:
        return std::to_string(below(1u << below(25)));
      case 1:
        return below(2) ? "True" : "False";
      case 2:
        return "'10.0.0." + std::to_string(below(256)) + "'";
      case 3:
        return "'02:00:00:00:00:" + std::to_string(10 + below(90)) + "'";
      case 4:
        if (type.attributeCount > 0)
          return std::string("'") + type.attributes[below(unsigned(type.attributeCount))].name +
                 "'";
        [[fallthrough]];
      default:
        return "'" + std::string(below(9), char('a' + below(26))) + "'";
    }
  }

  std::mt19937& random_;
  std::map<const Kiv::KivType*, std::vector<Value>> known_;
};

}  // namespace Test
