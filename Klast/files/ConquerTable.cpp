/*
 * Sets up and checks the headers of the two queue files, and finds out which one holds the queue.
 * getTable() reads that from "conquer.1", which must therefore be mapped first, whichever file is
 * in use. It keeps the generation and the file's number, by which current() and otherId() then go.
 */
#include "Klast/files/ConquerTable.h"

#include <bit>
#include <ios>

#include "Pelto/DebugHandler.h"
#include "Pelto/Exception.h"
#include "Pelto/Util.h"

namespace Klast {

using Pelto::Platform::DebugHandler;
using Pelto::Util::text;

constexpr std::array<char, 8> magicOfConquer{'K', 'L', 'A', 'S', 'T', 'C', 'Q', 'R'};
constexpr std::uint32_t versionOfConquer = 7;

// The entries behind the header needn't be cleared: with currentPosWord at 0 none of them counts
// yet.
void Conquer::Header::format(std::uint32_t fenixId, std::uint32_t capacity) {
  magic = magicOfConquer;
  version = versionOfConquer;
  fenix = fenixId;
  minSeqWord = 0;
  numReaders = 0;
  current = {};
  corralStart = corralEnd = 0;
  notifications = {{1, capacity}};
  currentPosWord = 0;
}

// Room for 100 notifications takes 72 + 100 * 12 = 1272 bytes. The entries begin at 68, so the
// last 4 of these stay unused.
bool Conquer::Header::validate(DebugHandler& handler, std::uint32_t fileSize, std::uint32_t wanted,
                               std::string& reason) const {
  const std::uint32_t capacity = notifications.value;
  if (fileSize < sizeof(Header))
    reason = text("ConquerTable::validate() bad header file size: ", fileSize,
                  " wanted:", sizeof(Header));
  else if (magic != magicOfConquer)
    reason =
        text("ConquerTable::validate() bad magic: ", std::hex, std::bit_cast<std::uint64_t>(magic));
  else if (version != versionOfConquer)
    reason = text("ConquerTable::validate() bad version: ", version,
                  " conquer version: ", versionOfConquer);
  else if (wanted && fenix != wanted)
    reason = text("ConquerTable::validate() bad fenix:", std::hex, fenix, " wanted:", wanted);
  else if (fileSize < size(capacity))
    reason = text("ConquerTable::validate() bad shmem size:", fileSize, " wanted:", size(capacity),
                  " for ", capacity, " notifications");
  else if (current.currentTable() > 1)
    reason = text("ConquerTable::validate() bad tableId:", current.currentTable());
  else
    return true;
  Pelto::Platform::log(handler, 0, "Klast/ConquerTable", "validate", reason);
  return false;
}

void Conquer::Header::trace(DebugHandler& handler) const {
  Pelto::Platform::log(
      handler, 3, "Klast/ConquerTable", "trace", "ConquerTable::Header() magic:", std::hex,
      std::bit_cast<std::uint64_t>(magic), std::dec, " version:", version, " fenix:", std::hex,
      fenix, std::dec, " numReaders:", numReaders, " currentTable:", current.currentTable(),
      " notifications:", notifications, " currentPos:", currentPos(), " corralStart:", corralStart,
      " corralEnd:", corralEnd);
}

void Conquer::getTable() {
  // One load gets generation and table together. Two could pair the old generation with the new
  // file if the writer switched in between.
  const auto now = Switch{queue()->current.loadAtomic()};
  // Tested before anything is stored: a greater number would index past regions_, and after the
  // throw the previous choice still stands.
  if (now.currentTable() > 1)
    throw Pelto::CorruptionDetectedException(
        text("ConquerTable::getTable() bad tableId: ", now.currentTable()));
  generation_ = now.generation();
  currentId_ = static_cast<ConquerTableId>(now.currentTable());
}

void Conquer::detachTables() noexcept {
  // No header pointer needs clearing, since header() asks the region for its base each time.
  for (Mem::SharedMemWrapper& each : regions_) each.detach();
}

}  // namespace Klast
