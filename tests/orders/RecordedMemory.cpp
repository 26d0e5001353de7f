/*
 * Keeps the files of a table in one block of words, records what the writer's stores change there,
 * and lets a reader's loads fall between those stores in one order after another. Once record()
 * has taken the beginning, stored() appends a version to its word, numbered by the count of
 * stores. The reader's time picks the version that find() returns, and a load that could also find
 * a later one becomes a choice. The caller sets the time with timeRunsFrom(), lets the reader
 * load, and repeats both while hasAnotherOrder() moves on to the next choices.
 */
#include "RecordedMemory.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <fstream>

#include "Klast/files/BucketTable.h"
#include "Klast/files/SlotTable.h"
#include "Mem/SharedMemWrapper.h"

namespace Test {

/// How often the writer can go on while a reader looks. One more takes about ten times as long.
#if defined __SANITIZE_ADDRESS__ || __SIZEOF_POINTER__ == 4
constexpr std::size_t most = 2;
#else
constexpr std::size_t most = 3;
#endif

/// For each of the four files, in words of eight bytes.
constexpr std::size_t room = 4096;

// The block keeps its size, as mapped files point into it.
RecordedMemory::RecordedMemory() : memory_(4 * room) {
  current_ = this;
  Mem::Shared::placesAre(placeOf);
}

void RecordedMemory::release() noexcept {
  current_ = nullptr;
  Mem::Shared::placesAre(nullptr);
}

// A path gets the next free place when it is first mapped and the same one later, so writer and
// reader share its words. A fifth path would begin at word 16384, the end of the block, where at()
// throws.
void* RecordedMemory::placeOf(int file) {
  auto& files = current_->files_;
  const auto path = std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(file));
  const auto known = std::find(files.begin(), files.end(), path);
  const std::size_t index = known - files.begin();
  if (known == files.end()) files.push_back(path);
  return &current_->memory_.at(index * room);
}

// The writer.

void RecordedMemory::record() {
  known_ = memory_;
  // With a version of time 0 in each word, at() finds one for any time.
  for (const std::uint64_t bytes : memory_) versions_.push_back({{0, bytes}});
}

void RecordedMemory::stored(std::size_t offset) {
  if (versions_.empty()) return;
  stores_.push_back(offset);
  sizes_.push_back(sizes());
  // The writer's own loads go through find() too, and must find its last store.
  time_ = stores();
  const std::size_t index = offset / 8;
  // known_ takes the word over before the comparison, or this store would itself count as plain.
  versions_[index].push_back({time_, known_[index] = memory_[index]});
  findPlainStore();
}

void RecordedMemory::findPlainStore() {
  const auto plain = std::mismatch(known_.begin(), known_.end(), memory_.begin()).first;
  if (plain == known_.end()) return;
  ADD_FAILURE() << "plain store (" << nameOf(8 * (plain - known_.begin())) << "), found at "
                << store(stores());
  // Only the first difference is named. The others are taken over with it, so none is reported
  // twice.
  known_ = memory_;
}

std::string RecordedMemory::store(std::size_t time) const {
  if (time == 0) return "the beginning";
  return "store " + std::to_string(time) + " (" + nameOf(stores_[time - 1]) + ')';
}

std::string RecordedMemory::nameOf(std::size_t offset) const {
  using Slots = Klast::SlotTable::Header;
  using Buckets = Klast::BucketTable::Header;
  // Offset 40000 is in word 5000, so in file 1, and there it is byte 40000 - 32768 = 7232.
  const std::size_t file = offset / 8 / room, byte = offset - file * 8 * room;
  const std::string name = files_[file].filename();
  if (name == "buckets" && byte >= sizeof(Buckets))
    return "link of bucket " + std::to_string((byte - sizeof(Buckets)) / sizeof(Klast::SlotLink));
  if (name != "slots" || byte < sizeof(Slots)) return name + ", byte " + std::to_string(byte);
  const std::size_t size = reinterpret_cast<const Slots&>(memory_[file * room]).slotSize;
  // The image lies in place 0 behind the header, so place 1 is slot 0.
  const std::size_t slot = (byte - sizeof(Slots)) / size, part = (byte - sizeof(Slots)) % size;
  return std::string(part < 8    ? "link"
                     : part < 12 ? "status"
                     : part < 16 ? "hash"
                                 : "record") +
         (slot ? " of slot " + std::to_string(slot - 1) : " of the image");
}

std::vector<std::size_t> RecordedMemory::sizes() const {
  std::vector<std::size_t> sizes;
  for (const auto& file : files_) sizes.push_back(std::filesystem::file_size(file));
  return sizes;
}

void RecordedMemory::save(std::size_t time, const std::filesystem::path& folder) const {
  std::vector<std::uint64_t> then;
  for (const Versions& versions : versions_) then.push_back(at(time, versions)->bytes);
  // sizes_[time] was measured at store time + 1, so it includes what the files grew by just before
  // that store.
  const auto size = time < stores() ? sizes_[time] : sizes();
  for (std::size_t file = 0; file < files_.size(); ++file)
    std::ofstream(folder / files_[file].filename(), std::ios::binary)
        .write(reinterpret_cast<const char*>(&then[file * room]), size[file]);
}

auto RecordedMemory::at(std::size_t time, const Versions& versions) noexcept
    -> Versions::const_iterator {
  const auto isBefore = [](std::size_t then, const Version& version) {
    return then < version.time;
  };
  // With versions of the times 0, 3 and 7, time 5 gives that of 3: the last one that isn't later.
  return std::upper_bound(versions.begin(), versions.end(), time, isBefore) - 1;
}

// The reader.

void RecordedMemory::timeIs(std::size_t time) noexcept {
  time_ = time;
  isRunning_ = false;
}

void RecordedMemory::timeRunsFrom(std::size_t time) noexcept {
  time_ = time;
  isRunning_ = true;
  // choices_ stays, so that the next run repeats them up to the one that hasAnotherOrder()
  // changed. This needs a reader that loads the same words as long as it finds the same.
  chosen_ = 0;
  seen_ = {time};
}

std::uint64_t RecordedMemory::find(std::size_t index) {
  if (versions_.empty()) return memory_[index];
  const Versions& versions = versions_[index];
  const auto now = at(time_, versions);
  const std::size_t possible = versions.end() - now;
  // seen_ also holds the beginning, so with most = 3 the reader can move on three times.
  if (!isRunning_ || possible == 1 || seen_.size() > most) return now->bytes;
  if (chosen_ == choices_.size()) choices_.push_back({0, possible});
  const Version& found = now[choices_[chosen_++].taken];
  // At time 5, with versions of 0, 3 and 7, taking 0 finds that of 3 and the time stays. Taking 1
  // finds that of 7, and no later load can find anything older than time 7 allows.
  if (found.time > time_) seen_.push_back(time_ = found.time);
  return found.bytes;
}

// The last choice that can be another one will be the next one.
bool RecordedMemory::hasAnotherOrder() noexcept {
  // Counts like an odometer: from 0 of 2 and 2 of 3, the last is used up and dropped, and the
  // first becomes 1 of 2. What followed is chosen anew, as other loads may come then.
  while (!choices_.empty() && ++choices_.back().taken == choices_.back().possible)
    choices_.pop_back();
  return !choices_.empty();
}

std::string RecordedMemory::order() const {
  std::string text;
  for (const std::size_t time : seen_) text += (text.empty() ? "" : ", ") + store(time);
  return text;
}

}  // namespace Test
