#pragma once

#include <ostream>

namespace KivKlast {

/// A record as a table stores it: its own bytes, and the name by which tables ask for its key.
template <class Record, class Key, auto keyOf>
class KivKlastMapValueWrapper : public Record {
 public:
  KivKlastMapValueWrapper() = default;
  explicit KivKlastMapValueWrapper(const Key& key) : Record(key) {}
  KivKlastMapValueWrapper(const Record& record) : Record(record) {}

  const Key& fwkKey() const noexcept {
    const Record& record = *this;
    return (record.*keyOf)();
  }
  static const char* typeName() noexcept { return Record::_kivType.name; }

  friend std::ostream& operator<<(std::ostream& out, const KivKlastMapValueWrapper& value) {
    return out << static_cast<const Record&>(value);
  }
};

}  // namespace KivKlast
