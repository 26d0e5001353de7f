#pragma once

#include <cstdint>
#include <ostream>

#include "Corvel/enumeration.h"
#include "Kiv/AttributeAccess.h"
#include "Kiv/Entity.h"
#include "Klast/ControlBase.h"

namespace Klast {

extern const Kiv::KivType _kivType_KlastType;
constexpr const Kiv::KivType& kivTypeOf(KlastType) noexcept { return _kivType_KlastType; }

}  // namespace Klast

namespace KivKlast {

/// A table's options and state, for tools that reach the table's entity through reflection:
///     const auto control = counters->call("vxlanCounterControl");
///     control->call("init", {genericIf("reader"), genericIf(false), genericIf(0)});
/// Klast::ControlBase says what the functions do. The control keeps the entity alive. One without a
/// table answers every call with a range error.
class CollectionControl {
 public:
  CollectionControl() = default;
  CollectionControl(const Kiv::Entity* owner, const Klast::ControlBase& table)
      : owner_(owner), table_(const_cast<Klast::ControlBase*>(&table)) {}

  Klast::ControlBase& table() const;

  void init(Klast::KlastType mode, bool localMem, std::uint32_t maxSize) const {
    table().init(mode, localMem, maxSize);
  }
  bool initialized() const { return table().initialized(); }
  void cleanupAndDetach() const { table().cleanupAndDetach(); }
  void cleanup() const { table().cleanup(); }
  Kiv::String rootPath() const { return Kiv::String(table().rootPath()); }
  Kiv::String klastName() const { return Kiv::String(table().klastName()); }
  bool validate() const { return table().validate(); }
  bool validateFiles() const { return table().validateFiles(); }
  std::uint32_t mountStatus() const { return static_cast<std::uint32_t>(table().mountStatus()); }
  Klast::KlastType mode() const { return table().mode(); }
  std::uint64_t sequence() const { return table().sequence(); }
  std::uint32_t fenixId() const { return table().fenixId(); }
  Kiv::String owner() const { return Kiv::String(table().owner()); }
  void controlDetach() const { table().controlDetach(); }
  std::uint32_t maxSize() const { return table().maxSize(); }
  std::uint32_t capacity() const { return table().capacity(); }
  void notifying(bool isOn) const { table().notifying(isOn); }
  void yieldTimeIs(double seconds) const { table().yieldTimeIs(seconds); }
  void sampleIs(std::uint32_t items) const { table().sampleIs(items); }
  void tryAttach() const { table().tryAttach(); }
  bool clientQuiesced(const Kiv::String& readerName) const {
    return table().clientQuiesced(std::string(readerName.view()));
  }
  bool quiesced() const { return table().quiesced(); }
  void advertiseCollectionReady() const { table().advertiseCollectionReady(); }

  friend bool operator==(const CollectionControl& a, const CollectionControl& b) noexcept {
    return a.table_ == b.table_;
  }

  static const Kiv::KivClass _kivType;

 private:
  Kiv::Ptr<const Kiv::Entity> owner_;
  Klast::ControlBase* table_ = nullptr;  // which is the owner's
};

/// The table's name. No text can be read back.
Kiv::String valueToStrep(const CollectionControl& control);
CollectionControl sequenceToValue(Kiv::String::IteratorConst& cursor,
                                  const Kiv::String::IteratorConst& end, CollectionControl*);
std::ostream& operator<<(std::ostream& out, const CollectionControl& control);

}  // namespace KivKlast
