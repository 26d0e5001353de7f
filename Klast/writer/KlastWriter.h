#pragma once

#include <bit>
#include <string>
#include <utility>
#include <vector>

#include "Klast/KlastBase.h"
#include "Klast/MapDescriptor.h"
#include "Klast/Tracer.h"
#include "Klast/reader/KlastReader.h"
#include "Klast/writer/ConquerWriter.h"
#include "Klast/writer/Validator.h"
#include "Klast/writer/WriterHashMap.h"
#include "Klast/writer/WriterIdentity.h"

namespace Klast {

/// The one writer of a table: in files that other processes read meanwhile, or in the memory of
/// this one.
//
// Readers look at any moment. So the order of its stores is that of the rules in KlastReader.h, and
// then comes the notification.
template <class K, class V>
class KlastWriter : public KlastBase<K, V>, private KlastShrinker {
 public:
  KlastWriter(Pelto::Platform::DebugHandler& handler, const std::string& name, const Ops<K, V>& ops,
              const MapDescriptor& options, const std::string& classType)
      : KlastBase<K, V>(ops),
        log_(handler, "Klast/KlastWriter", "KlastWriter::"),
        localMem_(options.localMem),
        path_(name),
        slots_(handler, path_, options, counters_, {sizeof(V), sizeof(Slot<V>)},
               Ops<K, V>::valueTypeName(), classType),
        map_(handler, path_, localMem_, counters_, slots_),
        queue_(handler, path_, counters_, localMem_, options.pruneConquer, *this) {}
  ~KlastWriter() override { queue_.deleteKickSocket(); }

  bool initialize() override;
  void detach() override;
  bool validate() override;
  bool validateFiles() override;
  void cleanup() override;

  V* write(const V& value, bool overwrite) override;
  bool remove(const K& key, V& removed) override;
  const V& lookup(const K& key, bool& found, V* out = nullptr) const override;
  bool first(V& value, IterHint& hint) const override;
  bool next(const K& key, V& value, IterHint& hint) const override {
    return map_.next(key, value, hint);
  }
  V* directWrite(const K& key) override;
  V* directUpdate(const K& key) override;
  void directCommit() override;
  void directDrop() override;
  void requirePaired(const char* operation) const override { requirePaired<>(operation); }

  std::uint32_t members() const override {
    return slots_.header() ? slots_.header()->occupiedSlots : 0;
  }
  std::uint32_t minSize() const override { return slots_.initialCapacity(); }
  std::uint32_t maxSize() const override { return slots_.maxSize(); }
  std::uint32_t capacity() const override { return slots_.capacity(); }
  KlastType type() const override { return KlastType::writer; }
  Writer::Counters writerCounters() const override;
  std::uint64_t sequence() const override { return counters_.sequence; }
  bool quiesced() const override { return queue_.quiesced(); }
  bool clientQuiesced(const std::string& reader) const override {
    return !reader.empty() && queue_.clientQuiesced(reader);
  }
  RootPath rootPath() const override { return path_; }
  std::string klastName() const override { return path_.klastName(); }
  int mountStatus() const override;
  std::uint32_t fenixId() const override { return fenixId_; }

 private:
  using SlotType = Slot<V>;
  using Place = typename WriterHashMap<K, V>::Place;
  static constexpr std::uint32_t none = ~0u;

  void attach();
  bool attachFiles();
  bool repair();
  void createFiles();

  V* store(const Place& place, const V& value);
  /// Links a complete record into the list, where readers find it.
  void link(SlotLink& before, std::uint32_t slot, std::uint32_t next);
  void rewrite(SlotType& slot, const V& value);
  V* stage(const Place& place, std::uint32_t slot, const V& value);
  const V& staged() const;
  void shrink() override;
  void move(std::uint32_t from);
  template <class... Parts>
  void requirePaired(const char* operation, const Parts&... parts) const;
  template <class... Parts>
  [[noreturn, gnu::cold]] void failUnpaired(const char* operation, const Parts&... parts) const;

  template <class... Parts>
  [[noreturn, gnu::cold]] void fail(const char* function, const Parts&... parts) const {
    Pelto::debugAndThrowAssertException(
        &log_.handler(), "Klast/KlastWriter", function,
        Pelto::Util::text("KlastWriter::", function, "() ", parts...));
  }

  const Tracer log_;
  const bool localMem_;
  const RootPath path_;
  SharedMem::FenixId fenixId_ = 0;
  mutable Writer::Counters counters_;
  SlotWriterTable slots_;
  WriterHashMap<K, V> map_;
  ConquerWriter queue_;
  mutable std::uint32_t firstBucket_ = 0;  // before it there is no record
  // The change that is staged: a record, its key, and the slot that the commit will write, or none.
  V staged_{};
  K directKey_{};
  Place directPlace_{};
  std::uint32_t directSlot_ = none;
};

// Start and end.

template <class K, class V>
bool KlastWriter<K, V>::initialize() {
  if (this->initialized_) return true;
  if (!localMem_ && !Mem::Atomics::checkCpuSupport()) {
    const std::string reason = "Hardware does not support Atomics";
    Pelto::Platform::log(log_.handler(), 0, "Klast/KlastWriter", "initialize", reason);
    throw Pelto::InvalidInitializeException(reason);
  }
  queue_.createKickSocket();
  attach();
  queue_.doEnableListen(fenixId_);
  if (!localMem_) SharedMem::FenixFile::write(path_, fenixId_);
  return this->initialized_ = true;
}

template <class K, class V>
void KlastWriter<K, V>::attach() {
  directSlot_ = none;
  firstBucket_ = 0;
  fenixId_ = localMem_ ? WriterIdentity::local() : WriterIdentity::ofTable(path_);
  if (!attachFiles() || !(validate() || repair())) createFiles();
  path_.removeFile("corruption-detected");
  if (!localMem_)
    log_(1, "attach", "success ", path_, " capacity: ", capacity(), " fenixId: ", fenixId_);
}

/// Answers whether there is a table. If only its queue is missing or damaged, it gets a new one:
/// shadows compare their copies anyway.
template <class K, class V>
bool KlastWriter<K, V>::attachFiles() {
  counters_ = {};
  if (!slots_.attach(fenixId_) || !map_.buckets().attach(fenixId_)) return false;
  if (!queue_.attach(fenixId_)) queue_.create(fenixId_);
  return true;
}

// A writer that was killed in the middle of a change leaves files that only readers can go on with.
// What it has begun is ended here, in the order of the rules in KlastReader.h: so readers find all
// records meanwhile, and so does the next writer if this one is killed, too.
template <class K, class V>
bool KlastWriter<K, V>::repair() try {
  KlastReader<K, V> table(log_.handler(), path_.klastName(), this->ops_);
  if (!table.initialize()) return false;
  std::vector<bool> records(capacity());
  V value{};
  IterHint hint;
  for (bool isThere = table.first(value, hint); isThere;
       isThere = table.next(Ops<K, V>::keyOf(value), value, hint))
    records[hint.slot] = true;
  log_(1, "repair", "ends what the last writer of ", path_, " was killed over");
  for (std::uint32_t i = 0; i < capacity(); ++i) {
    SlotType& slot = slots_.template at<V>(i);
    if (slot.status() & SlotType::lookaside) {
      slot.valueIs(slots_.template lookaside<V>().value);
      slot.statusIs(SlotType::changed(slot.status()));
    }
    slot.rhashIs(Pelto::Util::reverse(this->ops_.hash(Ops<K, V>::keyOf(slot.value))));
  }
  map_.endRuns();
  slots_.freeAllBut(records);
  queue_.forget(fenixId_);
  return validate();
} catch (const Pelto::CorruptionDetectedException& damage) {
  log_(0, "repair", damage.msg());
  return false;
}

// If there are any, readers find damage there too, or they are another table's. So the new ones get
// an identity that none has had. Without "fenix" the readers let go of the old ones: else there
// might never be room.
template <class K, class V>
void KlastWriter<K, V>::createFiles() {
  const bool isFirst = localMem_ || !slots_.hasFile();
  if (!isFirst) {
    log_(1, "attach", "failed, all entries from ", path_, " will be lost");
    fenixId_ = WriterIdentity::next(fenixId_);
    path_.removeFile("fenix");
  }
  counters_ = {};
  slots_.create(fenixId_);
  map_.buckets().create(fenixId_);
  queue_.create(fenixId_);
  if (!validate()) {
    const std::string reason = "KlastWriter::attach() failed validation";
    Pelto::Platform::log(log_.handler(), 0, "Klast/KlastWriter", "attach", reason);
    throw Pelto::InvalidInitializeException(reason);
  }
  if (!isFirst)
    Pelto::Platform::log(log_.handler(), 1, "Klast/KlastWriter", "attach",
                         "KlastWriter::attach(): re-formatted successfully");
}

template <class K, class V>
bool KlastWriter<K, V>::validate() {
  Validator validator(log_.handler(), path_, map_.buckets(), slots_, queue_);
  return validator.validate(fenixId_, [this](const auto& mark) {
    V value{};
    IterHint hint;
    for (bool isThere = map_.first(0, value, hint); isThere && mark(hint.slot);)
      isThere = map_.next(Ops<K, V>::keyOf(value), value, hint);
  });
}

template <class K, class V>
bool KlastWriter<K, V>::validateFiles() {
  path_.removeFile("corruption-detected");
  return true;
}

template <class K, class V>
void KlastWriter<K, V>::detach() {
  requirePaired("detach");
  queue_.deleteKickSocket();
  slots_.detach();
  map_.buckets().detach();
  queue_.detach();
  this->initialized_ = false;
}

// Another writer's files are left alone, and so are those of the parent of a process that ends.
template <class K, class V>
void KlastWriter<K, V>::cleanup() {
  requirePaired("cleanup");  // as detach(), which follows most often
  if (localMem_ || queue_.isInherited()) return;
  std::optional<Mem::WriterLock> lock;
  if (!queue_.holdsLock()) lock.emplace(path_);
  log_(1, "cleanup", "removing Klast files ", path_);
  for (const char* file : {"fenix", "last-owner", "corruption-detected"}) path_.removeFile(file);
  Mem::removeKickSocket(path_);
  queue_.removeFiles();
  map_.buckets().removeFile();
  slots_.removeFile();
  Mem::WriterLock::removeFiles(path_);
}

template <class K, class V>
int KlastWriter<K, V>::mountStatus() const {
  const int status = !localMem_ && this->initialized_;
  Pelto::Platform::log(log_.handler(), 5, "Klast/KlastWriter", "mountStatus",
                       "KlastWriter::mountStatus: ", status);
  return status;
}

// Records.

template <class K, class V>
template <class... Parts>
void KlastWriter<K, V>::requirePaired(const char* operation, const Parts&... parts) const {
  if (directSlot_ != none) [[unlikely]]
    failUnpaired(operation, parts...);
}

/// Names the record that is stored, or of a new key the staged one.
template <class K, class V>
template <class... Parts>
void KlastWriter<K, V>::failUnpaired(const char* operation, const Parts&... parts) const {
  fail(operation, "unbalanced directSlot:", directSlot_, " containing value:",
       directPlace_.isFound() ? slots_.template at<V>(directSlot_).value : staged(), parts...,
       " - Make sure the DirectIs/Commit are properly paired!");
}

template <class K, class V>
V* KlastWriter<K, V>::write(const V& value, bool overwrite) {
  requirePaired("write", " when writing value:", value);
  const K& key = Ops<K, V>::keyOf(value);
  const Place place = map_.find(key, this->ops_.hash(key));
  log_(9, "write", place.isFound() ? "existing " : "new ", key, " slot:", place.slot);
  if (!overwrite && place.isFound()) [[unlikely]]
    return &slots_.template at<V>(place.slot).value;
  return store(place, value);
}

template <class K, class V>
[[gnu::always_inline]] inline V* KlastWriter<K, V>::store(const Place& place, const V& value) {
  const std::uint32_t index =
      place.isFound() ? place.slot : slots_.alloc(this->ops_.hash(Ops<K, V>::keyOf(value)));
  SlotType& slot = slots_.template at<V>(index);
  if (place.isFound()) {
    rewrite(slot, value);
  } else {
    firstBucket_ = 0;
    slot.valueIs(value);
    SlotLink& before = map_.linkAt(place.before);
    link(before, index, before.ref());
  }
  queue_.notify(index);
  if (!place.isFound()) map_.maybeGrowBuckets();
  return &slot.value;
}

template <class K, class V>
void KlastWriter<K, V>::link(SlotLink& before, std::uint32_t index, std::uint32_t next) {
  SlotType& slot = slots_.template at<V>(index);
  slot.link.setRefAtomic(next, Ref::versionIncrement);
  slot.statusIs(SlotType::changed(slot.status()) | SlotType::occupied);
  before.setRefAtomic(index, Ref::versionIncrement);
}

template <class K, class V>
[[gnu::always_inline]] inline void KlastWriter<K, V>::rewrite(SlotType& slot, const V& value) {
  SlotType& image = slots_.template lookaside<V>();
  image.rhashIs(slot.rhash());
  image.valueIs(value);
  const std::uint32_t status = slot.status();
  slot.statusIs(status | SlotType::lookaside);
  slot.valueIs(value);
  slot.statusIs(SlotType::changed(status));
}

template <class K, class V>
bool KlastWriter<K, V>::remove(const K& key, V& removed) {
  requirePaired("remove", " when removing key:", key);
  const Place place = map_.find(key, this->ops_.hash(key));
  if (!place.isFound()) {
    log_(9, "remove", key, " not found");
    return false;
  }
  const SlotType& slot = slots_.template at<V>(place.slot);
  log_(9, "remove", key, " slot:", place.slot);
  removed = slot.value;
  map_.linkAt(place.before).setRefAtomic(slot.link.ref(), Ref::versionIncrement);
  slots_.free(place.slot);
  ++counters_.removes;
  queue_.notify(place.slot);
  shrink();
  map_.maybeShrinkBuckets();
  return true;
}

template <class K, class V>
const V& KlastWriter<K, V>::lookup(const K& key, bool& found, V* out) const {
  const Place place = map_.find(key, this->ops_.hash(key), "lookup");
  found = place.isFound();
  if (found) return slots_.template at<V>(place.slot).value;
  if (out) *out = this->ops_.defaultValue();
  return this->ops_.defaultValue();
}

// Who removes the first record, again and again, walks over the emptied buckets only once.
template <class K, class V>
bool KlastWriter<K, V>::first(V& value, IterHint& hint) const {
  const bool isThere = map_.first(firstBucket_, value, hint);
  if (isThere) firstBucket_ = hint.bucket;
  return isThere;
}

// Staged changes. The caller fills in a record of this process's own memory, so whatever becomes of
// the caller, the table is as it was until the commit.

template <class K, class V>
V* KlastWriter<K, V>::directWrite(const K& key) {
  requirePaired("directWrite", " when modifying key:", key);
  const Place place = map_.find(key, this->ops_.hash(key));
  return stage(place, place.isFound() ? place.slot : slots_.nextFree(), V(key));
}

template <class K, class V>
V* KlastWriter<K, V>::directUpdate(const K& key) {
  requirePaired("directUpdate", " when modifying key:", key);
  const Place place = map_.find(key, this->ops_.hash(key));
  if (!place.isFound()) return nullptr;
  return stage(place, place.slot, slots_.template at<V>(place.slot).value);
}

template <class K, class V>
V* KlastWriter<K, V>::stage(const Place& place, std::uint32_t slot, const V& value) {
  ++counters_.directBegins;
  directPlace_ = place;
  directSlot_ = slot;
  directKey_ = Ops<K, V>::keyOf(value);
  return &(staged_ = value);
}

/// With the key that was asked for: the caller may have assigned a record that has another one.
template <class K, class V>
const V& KlastWriter<K, V>::staged() const {
  K& key = const_cast<K&>(Ops<K, V>::keyOf(staged_));
  if (!Ops<K, V>::equal(key, directKey_)) [[unlikely]]
    key = directKey_;
  return staged_;
}

template <class K, class V>
void KlastWriter<K, V>::directCommit() {
  log_(9, "directCommit", "slot: ", directSlot_);
  if (directSlot_ == none)
    fail("directCommit", "not in direct mode! Make sure the DirectIs/Commit are properly paired!");
  directSlot_ = none;
  ++counters_.directCommits;
  store(directPlace_, staged());
}

template <class K, class V>
void KlastWriter<K, V>::directDrop() {
  if (directSlot_ == none) return;
  log_(0, "directDrop", "slot: ", directSlot_, " lost the staged value:", staged());
  directSlot_ = none;
}

template <class K, class V>
Writer::Counters KlastWriter<K, V>::writerCounters() const {
  counters_.kickSocketStats[2] = queue_.readers();
  return counters_;
}

// Shrinking.

// The records from the new end on move to free slots before it, of which there are more than
// enough. A staged change would lose its place.
template <class K, class V>
void KlastWriter<K, V>::shrink() {
  const std::uint32_t threshold = slots_.shrinkThreshold(), records = members();
  if (records >= threshold / 2 || directSlot_ != none) return;
  if (queue_.holdsSlots())
    return log_(5, "doMaybeShrinkSlots", "shrink started, ignoring shrinkThreshold:", threshold);
  const std::uint32_t needed = records ? std::bit_floor(records) * 4 : 0;
  const std::uint32_t target = std::max(slots_.initialCapacity(), needed);
  log_(5, "doMaybeShrinkSlots", "threshold:", target, " shrinkThreshold:", threshold,
       threshold > target ? " SUPER SHRINK!" : "");
  slots_.purgeFreeSlots(target);
  queue_.markShrinkStart();
  for (std::uint32_t slot = target; slot < capacity(); ++slot)
    if (slots_[slot].status() & SlotType::occupied) move(slot);
  queue_.markShrinkEnd();
  slots_.shrinkTo(target);
  log_(5, "doMaybeShrinkSlots", "at threshold:", target, " done");
}

// A reader that stands on the old slot finds it freed, and its link changed: so it doesn't go on
// from there. The slot's last change is withdrawn before that: a shadow that only now comes to it
// would take the record for one that has gone.
template <class K, class V>
void KlastWriter<K, V>::move(std::uint32_t index) {
  SlotType& from = slots_.template at<V>(index);
  const K key = Ops<K, V>::keyOf(from.value);
  const Place place = map_.find(key, this->ops_.hash(key));
  if (place.slot != index) fail("doMaybeShrinkSlots", "fromSlot:", index, " key not found");
  const std::uint32_t to = slots_.takeFreeSlotBefore(index);
  SlotType& slot = slots_.template at<V>(to);
  log_(9, "doMaybeShrinkSlots", "moving fromSlot:", index, " toSlot:", to);
  slot.rhashIs(from.rhash());
  slot.valueIs(from.value);
  link(map_.linkAt(place.before), to, from.link.ref());
  queue_.notify(to);
  queue_.withdraw(index);
  from.statusIs(from.status() & ~SlotType::occupied);
  from.link.setRefAtomic(from.link.ref(), Ref::versionIncrement);
  queue_.notify(index);
}

}  // namespace Klast
