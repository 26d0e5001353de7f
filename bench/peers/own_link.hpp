// An entity with a map that another process mounts: from the mutator here to the observer there.
#pragma once

#include <cstdint>
#include <workload.hpp>

#include "Kiv/Builtin.h"
#include "Kiv/GenericNotifiee.h"
#include "Kiv/HashMap.h"
#include "Kiv/MountedRoots.h"
#include "Kiv/NamedEntity.h"
#include "Kiv/NotifieeOf.h"
#include "Kiv/OfferedRoots.h"
#include "Kiv/attribute/ValueMap.h"
#include "Kiv/newEntity.h"
#include "Kiv/reflection/hooks.h"

// What the generator would write for these two lines, if a number could be a key:
//     entity OwnValues
//       value  map U64 -> U64
class OwnValues : public Kiv::Tracked<OwnValues, Kiv::NamedEntity> {
 public:
  class NotifieeConst : public Kiv::NotifieeOf<OwnValues, Kiv::NamedEntity::NotifieeConst> {
   public:
    using NotifieeOf::NotifieeOf;
    virtual void onValue(const std::uint64_t&) {}
  };
  // Turns the typed call into a general one: 258 is the number that the attribute table below
  // gives to value, and the key goes along by address.
  class GenericNotifiee_ final : public Kiv::ForwardingNotifiee<NotifieeConst> {
   public:
    using ForwardingNotifiee::ForwardingNotifiee;
    void onValue(const std::uint64_t& key) override { changed(258, &key); }
  };
  struct KivValue : Kiv::ValueEntry<KivValue, std::uint64_t, std::uint64_t> {
    using ValueEntry::ValueEntry;
  };

  explicit OwnValues(Kiv::Name name) : Tracked(name) {}
  void valueIs(const std::uint64_t& key, const std::uint64_t& value) {
    Attribute::value::set(*this, key, value);
  }
  std::uint64_t valueDel(const std::uint64_t& key) { return Attribute::value::remove(*this, key); }
  void valueNotify(const std::uint64_t& key) {
    Kiv::attribute::notify<&NotifieeConst::onValue>(*this, key);
  }
  const Kiv::KivType* fwkType() const override { return &_kivType; }
  static const Kiv::KivClass _kivType;

 private:
  Kiv::HashMap<KivValue, std::uint64_t, std::uint64_t> value_;
  // Ties the map to its accessors. The alias can name just members declared above it, so value_
  // and the three accessors come first. Their bodies may still use Attribute, since they are
  // compiled as if the class were complete.
  struct Attribute {
    using value = Kiv::attribute::ValueMap<&OwnValues::value_, &OwnValues::valueIs,
                                           &OwnValues::valueDel, &OwnValues::valueNotify>;
  };
  static constexpr Kiv::KivArgument arguments[] = {{"name", "Kiv::Name"}, {nullptr, nullptr}};
  static const Kiv::KivAttr attributes[6];
  static const Kiv::AttributeAccess access[1];
};

// The entry for value stands last, at index 5. The array's length must agree with attributeCount
// in _kivType.
inline const Kiv::KivAttr OwnValues::attributes[6] = {
    {},
    {},
    {},
    {},
    {},
    {"value", 258, &OwnValues::_kivType, &Kiv::kivTypeOf<std::uint64_t>(),
     &Kiv::kivTypeOf<std::uint64_t>(), nullptr, nullptr, 0xb80103ff}};
inline const Kiv::AttributeAccess OwnValues::access[1] = {Attribute::value::access};
inline const Kiv::KivClass OwnValues::_kivType = {
    {.name = "OwnValues",
     .size = sizeof(OwnValues),
     .base = &Kiv::kivTypeOf<Kiv::Entity>(),
     .attributes = attributes,
     .attributeCount = 6,
     .constructorArguments = arguments,
     .kind = 0x0082ffff,
     .newEntityForAttrLog = Kiv::newEntityForAttrLog<OwnValues, Kiv::Name>,
     .genericIfNotifiee = Kiv::reflection::notifiee<OwnValues>},
    access};

// Has the same two ends as the links in links.hpp, but changes travel as updates of a mounted
// entity. The Receiver must run in parallel when a Sender is made, since the Sender's constructor
// waits for it.
struct OwnLink {
  static constexpr const char* name = "Vxlan";

  class Sender {
   public:
    Sender(int socket, std::size_t entries) : offered_(loop_) {
      // Set before the entity is offered, so that the other end starts with the keys from 0 to
      // entries - 1.
      for (Key key = 0; key < entries; ++key) values_->valueIs(key, 0);
      offered_.rootIs("values", values_);
      // dup() gives the connection a descriptor of its own, as the bench closes the original
      // itself.
      offered_.connectionIs(dup(socket));
      loop_.dispatch();
      loop_.dispatch(Pelto::EventLoop::forever);  // the other process asks for the values
      flush();
    }
    void change(Key key, std::uint64_t value) {
      values_->valueIs(key, value);
      // Else changes of one value would become one.
      if (++unsent_ == 2000) flush();
    }
    void flush() {
      for (loop_.dispatch(); !offered_.isSent();) loop_.dispatch(Pelto::EventLoop::forever);
      unsent_ = 0;
    }

   private:
    Pelto::EventLoop loop_;
    const Kiv::Ptr<OwnValues> values_ = Kiv::allocate<OwnValues>(Kiv::Name("values"));
    Kiv::OfferedRoots offered_;
    int unsent_ = 0;
  };

  class Receiver {
   public:
    Receiver(int socket, std::size_t) : mounted_(loop_, dup(socket)) {
      Kiv::typeNodeIs(&OwnValues::_kivType);
      mounted_.mount("values", Kiv::MountedRoots::Access::readOnly,
                     [this](const Kiv::MountedRoots::Root& root) { onState(root); });
    }

    // Runs the loop until a change has come or the root is gone. The count restarts at 0, so the
    // result covers this call alone and may exceed 1. If the root goes after some changes, these
    // are returned now and the next call gives 0.
    std::size_t receive() {
      observer_->changes = 0;
      while (!isOver_ && observer_->changes == 0) loop_.dispatch(Pelto::EventLoop::forever);
      return observer_->changes;
    }

   private:
    struct Observer : OwnValues::NotifieeConst {
      // The key does not matter here, just the number of calls. The bench compares their total
      // with the number of changes sent, so two changes merged into one call would leave it
      // waiting.
      void onValue(const std::uint64_t&) override { ++changes; }
      std::size_t changes = 0;
    };

    // absent makes receive() stop waiting, and other states except inStep are passed over. At
    // inStep the observer gets its entity first and is registered after that, so its count has a
    // source from then on.
    void onState(const Kiv::MountedRoots::Root& root) {
      using State = Kiv::MountedRoots::State;
      isOver_ = root.state == State::absent;
      if (root.state != State::inStep) return;
      observer_->notifierIs(Kiv::Ptr<const Kiv::PtrInterface>(root.entity));
      observer_->isRegisteredNotifieeIs(true);
    }

    Pelto::EventLoop loop_;
    const Kiv::Ptr<Observer> observer_ = Kiv::allocate<Observer>();
    bool isOver_ = false;
    // Declared last and so destroyed first: its callback reaches observer_ and isOver_ through
    // this, and it was given loop_.
    Kiv::MountedRoots mounted_;
  };
};
