/*
 * Sets up and checks the header of the file that holds the slots. format() records the record's
 * sizes and type names and seals them with a checksum. validate() reckons that checksum again and
 * compares the sizes with those the caller expects. The numbers of present, occupied and free
 * slots lie outside the checksum and are checked against each other and the file's length instead.
 */
#include "Klast/files/SlotTable.h"

#include <algorithm>
#include <bit>
#include <ios>
#include <string_view>

#include "Mem/page.h"
#include "Pelto/DebugHandler.h"
#include "Pelto/Exception.h"

namespace Klast {

using Pelto::Platform::DebugHandler;
using Pelto::Util::text;

constexpr std::array<char, 8> magicOfSlots{'K', 'L', 'A', 'S', 'T', 'S', 'L', 'T'};
constexpr std::uint32_t versionOfSlots = 11;

// A name may have 63 characters, as one of the 64 bytes is for the closing 0. A longer one isn't
// cut but refused, and the exception leaves the header half filled in, without its hash.
static void copyName(DebugHandler& handler, std::array<char, 64>& to, const std::string& name,
                     const char* whose) {
  if (name.size() >= to.size()) {
    const std::string reason =
        text("SlotTable::Header() ", whose, name, " exceeds ", to.size(), " characters");
    Pelto::Platform::log(handler, 0, "Klast/SlotTable", "Header", reason);
    throw Pelto::InvalidInitializeException(reason);
  }
  std::ranges::copy(name, to.begin());
  to[name.size()] = 0;
}

/// A damaged file may lack the end of a name.
static std::string_view nameIn(const std::array<char, 64>& field) {
  // Without a 0 the search stops at the end of the field, and the view covers all 64 characters.
  return {field.begin(), std::ranges::find(field, 0)};
}

void SlotTable::Header::format(DebugHandler& handler, std::uint32_t slots, std::uint32_t maxSize,
                               std::uint32_t fenixId, const std::string& valueTypeName, Sizes sizes,
                               const std::string& classTypeName) {
  magic = magicOfSlots;
  version = versionOfSlots;
  fenix = fenixId;
  valueSize = sizes.value;
  slotSize = sizes.slot;
  maxSlots = maxSize;
  formatTag = 2;
  occupiedSlots = 0;
  // An empty free list, which validate() accepts beside any number of slots. A 0 would name the
  // first slot instead.
  freeSlots = Ref::end;
  mostSlots = slots;
  numSlots = {{0, slots}};
  copyName(handler, valueType, valueTypeName, "value typename ");
  copyName(handler, classType, classTypeName, "class typename: ");
  // Comes last because doHash() reads the names, the sizes, maxSlots and formatTag. Whoever
  // changes one of these later must reckon it anew, or validate() refuses the file.
  hash = doHash();
}

// Takes in the whole 64 bytes of both names, also what lies behind the closing 0, so even those
// bytes must stay as they are.
std::uint32_t SlotTable::Header::doHash() const {
  std::uint32_t sum = Pelto::Util::hash(valueType.data(), valueType.size()) +
                      Pelto::Util::hash(classType.data(), classType.size());
  for (const std::uint32_t& word : {valueSize, slotSize, maxSlots, formatTag})
    sum += Pelto::Util::hash(reinterpret_cast<const char*>(&word), sizeof word);
  return sum;
}

// The first test that fails gives the reason, and on success `reason` is left alone. Only the
// sizes are compared with the caller's record type; the type names matter just through the
// checksum.
bool SlotTable::Header::validate(DebugHandler& handler, std::uint32_t fileSize, Sizes sizes,
                                 std::uint32_t wanted, std::string& reason) const {
  // The limit for the tests below. With 100 slots, occupiedSlots may be at most 100, and freeSlots
  // must be 0 to 99 or Ref::end. The file must hold all 100, and mostSlots mustn't be less.
  const std::uint32_t count = numSlots.value;
  if (fileSize < size(0, sizes.slot))
    reason = text("SlotTable::Header::validate() bad header file size: ", fileSize,
                  " wanted:", size(0, sizes.slot));
  else if (magic != magicOfSlots)
    reason = text("SlotTable::Header::validate() bad magic: ", std::hex,
                  std::bit_cast<std::uint64_t>(magic));
  else if (version != versionOfSlots)
    reason = text("SlotTable::Header::validate() bad version: ", version);
  else if (wanted && fenix != wanted)
    reason = text("SlotTable::validate() bad fenix:", std::hex, fenix, " wanted:", wanted);
  else if (const std::uint32_t sum = doHash(); sum != hash)
    reason = text("SlotTable::Header::validate() checksum fail: ", std::hex, sum, " != ", hash);
  else if (valueSize != sizes.value || slotSize != sizes.slot)
    reason = text("SlotTable::Header::validate() another type of record, valueSize:", valueSize,
                  " slotSize:", slotSize, " wanted:", sizes.value, " and ", sizes.slot);
  else if (occupiedSlots > count)
    reason = text("SlotTable::Header::validate() bad occupiedSlots: ", occupiedSlots,
                  " num slots: ", numSlots);
  else if (freeSlots >= count && freeSlots != Ref::end)
    reason = text("SlotTable::Header::validate() bad freeSlots: ", freeSlots, " slots: ", count);
  else if (fileSize < size(count, sizes.slot))
    reason = text("SlotTable::Header::validate() bad shmem size:", fileSize,
                  " wanted:", size(count, sizes.slot), " for ", count, " slots");
  else if (mostSlots < count || Mem::isTooLarge(Mem::clamped(size(mostSlots, sizes.slot))))
    reason = text("SlotTable::Header::validate bad mostSlots:", mostSlots, " numSlots:", count);
  else
    return true;
  Pelto::Platform::log(handler, 0, "Klast/SlotTable", "validate", reason);
  return false;
}

// std::hex holds until the next std::dec, so a field that is moved or added must stay on the right
// side of them.
void SlotTable::Header::trace(DebugHandler& handler) const {
  Pelto::Platform::log(handler, 3, "Klast/SlotTable", "trace",
                       "SlotTable::Header()  magic:", std::hex, std::bit_cast<std::uint64_t>(magic),
                       std::dec, " version:", version, " fenix:", std::hex, fenix, std::dec,
                       " valueSize:", valueSize, " valueType:", nameIn(valueType),
                       " classType:", nameIn(classType), " maxSlots:", maxSlots, " hash:", std::hex,
                       hash, std::dec, " slotSize: ", slotSize, " occupiedSlots:", occupiedSlots,
                       " freeSlots: ", freeSlots, " mostSlots:", mostSlots, " numSlots:", numSlots);
}

void SlotTable::detach() {
  Pelto::Platform::log(handler_, 5, "Klast/SlotTable", "detach", "SlotTable::detach()");
  region_.detach();
  // It pointed into the region that has just been given up.
  header_ = nullptr;
}

}  // namespace Klast
