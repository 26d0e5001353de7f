#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "Kiv/Ptr.h"
#include "Kiv/PtrInterface.h"

namespace Kiv {

/// Base of everything that observes an object, its notifier. While it is registered it stands on
/// the notifier's list and is called for each change.
class PtrInterface::NotifieeConst : public PtrInterface {
 public:
  NotifieeConst(const NotifieeConst&) = delete;

  using Kiv_BitSet = std::uint32_t;
  // Bits of the flag word. The library itself reads only readOnlyBit and wasRegisteredBit.
  static constexpr Kiv_BitSet readOnlyBit = 0x4;
  static constexpr Kiv_BitSet activeBit = 0x10;
  static constexpr Kiv_BitSet markedForDeletionBit = 0x20;
  static constexpr Kiv_BitSet wasRegisteredBit = 0x80000;
  static constexpr Kiv_BitSet inInitBit = 0x2000000;
  static constexpr Kiv_BitSet initialBits = 0x4000000;
  /// The bits that notificationFlagsIs() takes over.
  static constexpr Kiv_BitSet notificationBitMask() noexcept { return 0xfa8fffff; }

  /// Off: leaves the notifier's list. On again: rejoins it if it was on the list before.
  void hasNotificationActiveIs(bool active) override;

  /// The object that does this notifiee's work: itself, unless a class says otherwise.
  virtual PtrInterface* kivReactor() const { return const_cast<NotifieeConst*>(this); }
  virtual void isRegisteredNotifieeIs(bool registered) { isRegisteredNotifiee_ = registered; }
  virtual void notifierIs(const Ptr<const PtrInterface>& notifier) = 0;
  /// Called when one of its handlers has raised an exception.
  virtual void onNotificationException() {}
  /// Called when the last handle on the notifier is gone.
  virtual void onZeroReferences() {}

  bool isRegisteredNotifiee() const noexcept { return isRegisteredNotifiee_; }
  /// Those of the attribute log are called before all others, so that a change goes out before
  /// other observers make further changes.
  bool isVisitedFirst() const noexcept { return isVisitedFirst_; }

  Kiv_BitSet notificationFlags() const noexcept { return bits_; }
  void notificationFlagsIs(Kiv_BitSet bits) noexcept {
    bits_ = (bits_ & ~notificationBitMask()) | (bits & notificationBitMask());
  }
  void isActiveIs(bool on) noexcept { bitIs(activeBit, on); }
  void isMarkedForDeletionIs(bool on) noexcept { bitIs(markedForDeletionBit, on); }
  void isInInitIs(bool on) noexcept { bitIs(inInitBit, on); }
  void isReadOnlyIs(bool on) noexcept { bitIs(readOnlyBit, on); }

 protected:
  explicit NotifieeConst(bool isVisitedFirst = false) noexcept : isVisitedFirst_(isVisitedFirst) {
    PtrInterface::hasNotificationActiveIs(true);
  }
  void bitIs(Kiv_BitSet bit, bool on) noexcept { bits_ = on ? bits_ | bit : bits_ & ~bit; }

  friend class NotifieeList;

  Kiv_BitSet bits_ = initialBits;
  const PtrInterface* notifier_ = nullptr;
  bool isWeakReference_ = false;  // holds no count on its notifier

 private:
  bool isRegisteredNotifiee_ = false;
  const bool isVisitedFirst_;
};

/// The notifiees that an object calls for each of its changes. It is two words long, both zero
/// while nobody observes the object.
class NotifieeList {
 public:
  NotifieeList() noexcept = default;
  NotifieeList(const NotifieeList&) = delete;
  ~NotifieeList() { deleteAll(); }

  bool empty() const noexcept { return !members_; }
  /// Whether a member has one of these bits in its flag word.
  bool haveAny(PtrInterface::NotifieeConst::Kiv_BitSet bits) const noexcept;
  void newMember(PtrInterface::NotifieeConst* notifiee);
  void deleteMember(PtrInterface::NotifieeConst* notifiee) noexcept;
  void deleteAll() noexcept;

  /// Calls `handler(notifiee, key)` for each member. Handlers may let members join, leave and end,
  /// themselves too, and may end the object whose list this is. Who joins is called from the next
  /// visit on. All are called, also when one raises an exception: the first one is passed on at the
  /// end.
  using Handler = void (*)(PtrInterface::NotifieeConst* notifiee, const void* key);
  void doVisit(Handler handler, const void* key = nullptr) const;

 private:
  struct Visit;
  static void call(const Ptr<PtrInterface::NotifieeConst>& notifiee, Handler handler,
                   const void* key);
  [[gnu::noinline]] void visitSeveral(Handler handler, const void* key) const;
  using Members = std::vector<PtrInterface::NotifieeConst*>;

  std::unique_ptr<Members> members_;  // null without members
  mutable Visit* newestVisit_ = nullptr;
};

}  // namespace Kiv
