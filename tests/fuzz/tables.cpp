/*
 * Turns the fuzzer's bytes into damage to the files of a shared table and into messages to its
 * writer, then uses the table in spite of them. A first writer fills the files and goes away. Each
 * other mode then opens spoiled files and has them spoiled again while open, and at last a new
 * writer hears messages as if from a shadow.
 */
#include <fcntl.h>

#include <algorithm>
#include <cstring>

#include "Kiv/Trace.h"
#include "Klast/KlastMap.h"
#include "Mem/kick.h"
#include "Pelto/EventLoop.h"
#include "tests/Klast/records.h"
#include "tests/Mem/tables.h"

namespace Test {

namespace {

class AnyTable final : public Klast::KlastMap<RecordKey, Record> {
 public:
  explicit AnyTable(Klast::KlastType mode) {
    name_ = "table";
    traceHandleIs("table");
    startLocally();
    // Spoiled files may make init() throw. The object stays, and walk() and change() run on it all
    // the same.
    try {
      init(mode, false, 8);
    } catch (const Pelto::Exception&) {
    }
  }

  void walk() const {
    Record record;
    BaseIterator iterator(*this);
    for (bool isThere = iterator.first(record); isThere;
         isThere = iterator.next(record.key, record))
      continue;
    bool isThere;
    for (std::uint32_t key = 0; key != 20; ++key) safeLookup({key}, isThere);
  }
  void change() {
    for (std::uint32_t key = 0; key != 20; ++key) try {
        // Removes 0, 3, 6 and so on up to 18 and writes the other 13 keys. An exception for one
        // key doesn't stop the rest.
        key % 3 ? safeWrite(Record({key}, 2)) : void(safeRemove({key}));
      } catch (const Pelto::Exception&) {
      }
  }
};

/// Takes these bytes for changes of a table's files, and for what its writer hears from a shadow.
class AnythingInTables {
 public:
  AnythingInTables(const std::uint8_t* bytes, std::size_t size) : bytes_(bytes), left_(size) {
    Kiv::traceOutputIs([](const std::string&) {});
    AnyTable(Klast::KlastType::writer).change();
  }

  void happens() {
    using Klast::KlastType;
    spoil();
    for (const KlastType mode : {KlastType::reader, KlastType::shadow, KlastType::keyshadow}) {
      const AnyTable table(mode);
      turn();
      table.walk();
      spoil();
      turn();
      table.walk();
    }
    AnyTable writer(KlastType::writer);
    writer.change();
    const Mem::Descriptor shadow = Mem::connectToKickSocket(Klast::RootPath("table"));
    for (int i = 0; i != 3; ++i) {
      Mem::KickMessage message{Mem::KickMessage::Kind(next() % 5), 0, next()};
      if (i == 0 && next() % 8) message = {Mem::KickMessage::hello, 0, writer.fenixId()};
      message.sendTo(shadow);
      turn();
      writer.change();
    }
    writer.walk();
  }

 private:
  // Gives 0 once the bytes are used up, so that spoil() then changes nothing.
  std::uint32_t next() {
    if (left_ == 0) return 0;
    --left_;
    return *bytes_++;
  }
  void turn() {
    for (int i = 0; i != 20; ++i) loop_.dispatch();
  }
  /// Gives a few words of the files another value.
  void spoil() {
    static constexpr const char* names[] = {"slots", "buckets", "conquer.1", "conquer.2"};
    for (std::uint32_t count = next() % 4; count; --count) {
      const Mem::Descriptor file =
          Klast::RootPath("table").openFile(names[next() % std::size(names)], O_RDWR);
      const off_t at = off_t{4} * (next() | next() % 4 << 8);
      std::uint32_t word = next();
      // From 128 on, the byte becomes the top one of the word: 200 and then 7 give 0xC8000007.
      if (word >= 128) word = word << 24 | next();
      // Only whole words inside the file change, so its size stays.
      if (file && at + 4 <= ::lseek(file.get(), 0, SEEK_END))
        (void)!::pwrite(file.get(), &word, sizeof word, at);
    }
  }

  const std::uint8_t* bytes_;
  std::size_t left_;
  const TablesFolder folder_;
  Pelto::EventLoop loop_;
};

}  // namespace

void spoilTables(const std::uint8_t* bytes, std::size_t size) {
  AnythingInTables(bytes, size).happens();
}

}  // namespace Test
