/*
 * Builds the slot file and the bucket file of a table directly, without a writer, and hands out
 * references into their mapped memory. The constructor leaves a formatted table with empty slots.
 * Then keysAre() fills slots and links them into one list that runs through all buckets, and
 * slotsAre() changes the number of slots. The accessors ask for the base of the mapping at each
 * call, so take references anew after slotsAre().
 */
#pragma once

#include <algorithm>
#include <cstdint>
#include <vector>

#include "Klast/files/BucketTable.h"
#include "Klast/files/SlotTable.h"
#include "Mem/page.h"
#include "Pelto/DebugHandler.h"
#include "SharedMem/FenixFile.h"
#include "records.h"

namespace Test {

/// The files of a table, open to the test: so a reader can meet each moment of a change, and each
/// kind of damage. Its keys are told by their hashes, which are also the values of their records.
class TableByHand {
 public:
  using Slot = Klast::Slot<Record>;
  using SlotLink = Klast::SlotLink;
  static constexpr std::uint32_t fenixId = 0x10007;

  TableByHand(Pelto::Platform::DebugHandler& handler, const Klast::RootPath& path,
              std::uint32_t slots = 64)
      : path_(path),
        slotFile_(handler, path, "slots", false),
        bucketFile_(handler, path, "buckets", false) {
    path.open(true);
    slotFile_.attach(sizeOf(slots), Mem::Mode::writer);
    bucketFile_.attach(Mem::pageSize_, Mem::Mode::writer);
    slotHeader().format(handler, slots, slots, fenixId, Record::typeName(),
                        {sizeof(Record), sizeof(Slot)}, "");
    for (std::uint32_t i = 0; i < slots; ++i) slot(i) = Slot();
    bucketHeader().format(fenixId);
    // Comes last, when both headers already carry the same id.
    SharedMem::FenixFile::write(path, fenixId);
  }

  static Record record(std::uint32_t hash) { return Record(key(hash), hash); }
  // Hash 3 belongs to key 6. From 0x80000000 on, the product wraps round to keys of smaller
  // hashes.
  static RecordKey key(std::uint32_t hash) { return {hash * 2}; }

  Klast::SlotTable::Header& slotHeader() { return at<Klast::SlotTable::Header>(slotFile_); }
  Klast::BucketTable::Header& bucketHeader() { return at<Klast::BucketTable::Header>(bucketFile_); }
  Slot& lookaside() { return reinterpret_cast<Slot&>(*(&slotHeader() + 1)); }
  // The lookaside slot lies between the header and slot 0, hence the 1.
  Slot& slot(std::uint32_t index) { return (&lookaside())[index + 1]; }
  SlotLink& bucket(std::uint32_t index) {
    return reinterpret_cast<SlotLink*>(&bucketHeader() + 1)[index];
  }
  static void linkIs(SlotLink& link, std::uint32_t ref) {
    link.setRefAtomic(ref, Klast::Ref::versionIncrement);
  }

  /// Puts each key into the slot of its place here, and all into a list with so many buckets.
  void keysAre(const std::vector<std::uint32_t>& keys, std::uint32_t buckets) {
    // Reversing turns the low bits that choose a bucket into the high ones. So sorting keeps each
    // bucket's keys together, in the order in which Buckets::next() visits the buckets. Keys {1,
    // 2} in 2 buckets give bucket 0, slot 1, bucket 1, slot 0, end.
    const auto rhash = [&](std::uint32_t at) { return Pelto::Util::reverse(keys[at]); };
    std::vector<std::uint32_t> order;
    for (std::uint32_t i = 0; i < keys.size(); ++i) {
      order.push_back(i);
      slot(i).valueIs(record(keys[i]));
      slot(i).rhashIs(rhash(i));
      slot(i).statusIs(Slot::change | Slot::occupied);
    }
    std::ranges::sort(order, {}, rhash);
    auto next = order.begin();
    for (std::uint32_t i = 0, bucket = 0; i < buckets; ++i) {
      SlotLink* link = &this->bucket(bucket);
      for (; next != order.end() && keys[*next] % buckets == bucket; ++next) {
        linkIs(*link, *next);
        link = &slot(*next).link;
      }
      bucket = Klast::Buckets::next(bucket, buckets);
      // An empty bucket is linked on as well. Coming back to bucket 0 means that all were visited.
      linkIs(*link, bucket == 0 ? Klast::Ref::end : Klast::Ref::toBucket(bucket));
    }
    slotHeader().occupiedSlots = static_cast<std::uint32_t>(keys.size());
    // Set after the links, so that whoever goes by the new number finds each bucket linked.
    bucketHeader().numBuckets.storeAtomic(buckets, 1);
  }
  void slotsAre(std::uint32_t count) {
    // When the table grows, the file has room before the header tells of more slots.
    slotFile_.resize(sizeOf(count));
    slotHeader().numSlots.storeAtomic(count, 1);
  }

 private:
  template <class T>
  static T& at(const Mem::SharedMemWrapper& file) {
    return *reinterpret_cast<T*>(file.base());
  }
  static std::uint32_t sizeOf(std::uint32_t slots) {
    return static_cast<std::uint32_t>(Klast::SlotTable::size(slots, sizeof(Slot)));
  }

  const Klast::RootPath& path_;
  Mem::SharedMemWrapper slotFile_, bucketFile_;
};

}  // namespace Test
