#include "Kiv/HashMapGeneric.h"

#include <algorithm>
#include <bit>
#include <new>

namespace Kiv {

// Invariants:
// 1. An entry lies in the bucket that the top lgBuckets bits of its bit-reversed hash name.
// 2. Each chain ascends by bit-reversed hash, entries of equal hash by key. With 1, all entries
//    make one ascending sequence, whatever the number of buckets and the order of insertion. So a
//    walk that pauses at a key finds its place again after the table has grown, and each key, also
//    a removed one, has one place.
// 3. Each entry is held once: by its bucket, or by the entry before it.
// 4. No bucket before firstBucket_ has an entry. A search for the first entry moves it on: whoever
//    takes that entry out, again and again, walks over the emptied buckets only once.
//
// Keys that are different but neither of which is less than the other stand in any order.

namespace {
constexpr std::uint8_t leastLgBuckets = 2;
// An empty table's only bucket: it costs no memory until it has an entry.
constinit Ptr<PtrInterface> noEntries;
}  // namespace

HashMapGeneric::HashMapGeneric(std::uint32_t, const HashMapVTableGeneric& vTable,
                               std::uint16_t nextOffset) noexcept
    : vTable_(&vTable), nextOffset_(nextOffset), buckets_(&noEntries) {}

HashMapGeneric::~HashMapGeneric() {
  emptyAllBuckets();
  if (buckets_ != &noEntries) delete[] buckets_;
}

void HashMapGeneric::swap(HashMapGeneric& other) noexcept {
  // New to both: a walk through either must notice, also when this is its second swap since.
  generation_ = other.generation_ = std::max(generation_, other.generation_) + 1;
  std::swap(count_, other.count_);
  std::swap(lgBuckets_, other.lgBuckets_);
  std::swap(firstBucket_, other.firstBucket_);
  std::swap(buckets_, other.buckets_);
}

void HashMapGeneric::setSize0(std::uint32_t n) {
  const auto lgBuckets = static_cast<std::uint8_t>(std::bit_width(n - 1));
  Link* fresh = new Link[std::size_t{1} << lgBuckets];
  if (buckets_ != &noEntries) delete[] buckets_;
  buckets_ = fresh;
  lgBuckets_ = lgBuckets;
  firstBucket_ = 0;
}

void HashMapGeneric::newMemberG(const Ptr<PtrInterface>& entry, const void* key) {
  if (buckets_ == &noEntries) setSize0(1 << leastLgBuckets);
  const std::uint32_t hash = vTable_->hash(entry.get());
  const std::uint32_t bucket = bucketOf(hash);
  firstBucket_ = std::min(firstBucket_, bucket);
  Link* place = &buckets_[bucket];
  while (const PtrInterface* other = place->get()) {
    const std::uint32_t otherHash = vTable_->hash(other);
    if (hash < otherHash || (hash == otherHash && vTable_->keyLessThan(key, other, nullptr))) break;
    place = &next(other);
  }
  next(entry.get()) = std::move(*place);
  *place = entry;
  ++generation_;
  ++count_;
  // Removing never resizes, so it can't fail; the next insertion makes up for it.
  const std::uint32_t buckets = 1u << lgBuckets_;
  if (count_ > buckets || count_ < buckets / 32)
    setLgBuckets(std::clamp<std::uint8_t>(std::bit_width(count_), leastLgBuckets, 31));
}

void HashMapGeneric::deleteMember(const Ptr<PtrInterface>& entry) {
  Link* place = &buckets_[bucketOf(vTable_->hash(entry.get()))];
  while (*place != entry) place = &next(place->get());
  unlink(*place);
}

Ptr<PtrInterface> HashMapGeneric::unlink(Link& place) {
  Link entry = std::move(place);
  place = std::move(next(entry.get()));
  ++generation_;
  --count_;
  return entry;
}

// The entries come in ascending order, so each goes behind the one before or opens a bucket.
// Without memory the table stays as it is: its chains get longer, nothing else.
void HashMapGeneric::setLgBuckets(std::uint8_t lgBuckets) {
  Link* fresh = new (std::nothrow) Link[std::size_t{1} << lgBuckets];
  if (!fresh) return;
  Link* old = std::exchange(buckets_, fresh);
  const std::size_t oldBuckets = std::size_t{1} << std::exchange(lgBuckets_, lgBuckets);
  Link* place = nullptr;
  std::uint32_t bucket = 0;
  for (std::size_t i = 0; i < oldBuckets; ++i)
    for (Link entry = std::move(old[i]); entry;) {
      const std::uint32_t itsBucket = bucketOf(vTable_->hash(entry.get()));
      if (!place || itsBucket != bucket) place = &buckets_[bucket = itsBucket];
      Link rest = std::move(next(entry.get()));
      *place = std::move(entry);
      place = &next(place->get());
      entry = std::move(rest);
    }
  delete[] old;
  firstBucket_ = 0;
  ++generation_;
}

// One entry at a time, each unlinked before it is released: its end may run code that uses this
// table, and even resizes it, and a long chain must not end by recursion.
void HashMapGeneric::emptyAllBuckets() noexcept {
  while (count_ > 0)
    for (std::uint32_t i = 0; i < 1u << lgBuckets_;)
      if (buckets_[i])
        unlink(buckets_[i]);
      else
        ++i;
}

void HashMapGeneric::cloneG(const HashMapGeneric& other, Clone clone) {
  if (other.count_ > 0) setSize0(1u << other.lgBuckets_);
  for (std::uint32_t i = 0; count_ < other.count_; ++i) {
    Link* place = &buckets_[i];
    for (const PtrInterface* entry = other.firstOf(i); entry; entry = other.next(entry).get()) {
      *place = clone(*entry);
      place = &next(place->get());
      ++count_;
    }
  }
  generation_ = other.generation_;
}

PtrInterface* HashMapGeneric::findNextG(const PtrInterface* entry, std::int32_t* bucket) const {
  std::int32_t at = static_cast<std::int32_t>(firstBucket_ - 1);
  PtrInterface* found = nullptr;
  if (entry) {
    const std::uint32_t hash = vTable_->hash(entry);
    at = static_cast<std::int32_t>(bucketOf(hash));
    const auto ties = [&](const PtrInterface* other) { return vTable_->hash(other) == hash; };
    const auto before = [&](const PtrInterface* other) {
      return vTable_->hash(other) < hash ||
             (ties(other) && vTable_->keyLessThan(nullptr, entry, other));
    };
    found = firstOf(at);
    while (found && before(found)) found = next(found).get();
    for (const PtrInterface* other = found; other && ties(other); other = next(other).get())
      if (other == entry) {
        found = next(entry).get();
        break;
      }
  }
  if (!found && count_ > 0) found = findNextBucket(&at);
  if (!entry && found) firstBucket_ = static_cast<std::uint32_t>(at);
  if (bucket) *bucket = at;
  return found;
}

PtrInterface* HashMapGeneric::findNextBucket(std::int32_t* bucket) const noexcept {
  for (std::uint32_t i = *bucket + 1; i < 1u << lgBuckets_; ++i)
    if (PtrInterface* first = firstOf(i)) {
      *bucket = static_cast<std::int32_t>(i);
      return first;
    }
  return nullptr;
}

PtrInterface* HashMapGeneric::startAtHash(const void* key, std::uint32_t hash,
                                          std::int32_t* bucket) const {
  *bucket = static_cast<std::int32_t>(bucketOf(hash));
  PtrInterface* found = firstOf(*bucket);
  for (; found; found = next(found).get()) {
    const std::uint32_t foundHash = vTable_->hash(found);
    if (hash < foundHash) break;
    if (hash == foundHash &&
        (vTable_->keyEquals(key, found) || vTable_->keyLessThan(key, found, nullptr)))
      break;
  }
  return found ? found : findNextBucket(bucket);
}

}  // namespace Kiv
