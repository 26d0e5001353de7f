// A table in shared memory, as its writer and its direct readers use it.
#pragma once

#include <unistd.h>

#include <string>
#include <worker.hpp>
#include <workload.hpp>

#include "Klast/reader/KlastReader.h"
#include "Klast/writer/KlastWriter.h"
#include "Pelto/EventLoop.h"

class OwnStore {
  // A slot is aligned to 4 bytes in all processes.
  struct [[gnu::packed, gnu::aligned(4)]] OwnKey {
    std::uint64_t number = 0;

    // Takes the low 32 bits, so keys below 2^32 all hash differently, while 2^32 + 5 hashes like
    // 5.
    std::uint32_t hash() const { return static_cast<std::uint32_t>(number); }
    friend bool operator==(OwnKey a, OwnKey b) { return a.number == b.number; }
    friend bool operator<(OwnKey a, OwnKey b) { return a.number < b.number; }
    friend std::ostream& operator<<(std::ostream& out, OwnKey key) { return out << +key.number; }
  };
  struct [[gnu::packed, gnu::aligned(4)]] Record {
    OwnKey key;
    Value value{};

    const OwnKey& fwkKey() const { return key; }
    static const char* typeName() { return "Record"; }
    friend std::ostream& operator<<(std::ostream& out, const Record& record) {
      return out << record.key;
    }
  };
  using Operations = Klast::Ops<OwnKey, Record>;

 public:
  static constexpr const char* name = "ours";
  static constexpr auto readers = Worker::Kind::process;
  static constexpr bool concurrent = true;

  // entries becomes the table's maxSize and must fit in 32 bits, or the cast would cut it.
  explicit OwnStore(std::size_t entries)
      : writer_(handler_, table_, Operations(),
                {.localMem = false, .maxSize = static_cast<std::uint32_t>(entries)}, "") {
    writer_.initialize();
  }
  ~OwnStore() { writer_.cleanup(); }

  void put(Key key, const Value& value) { writer_.write({{key}, value}, true); }
  // Empty, because put() hands each record to the writer at once.
  void flush() {}

  class Reader {
   public:
    explicit Reader(const OwnStore& store) : reader_(handler_, store.table_, Operations()) {
      reader_.initialize();
    }

    // value is overwritten even when the key is absent, so callers must look at the result first.
    bool get(Key key, Value& value) {
      bool isThere;
      value = reader_.lookup({key}, isThere).value;
      return isThere;
    }

   private:
    Pelto::Platform::DebugHandler handler_{"reader"};
    Klast::KlastReader<OwnKey, Record> reader_;
  };

 private:
  // The process id keeps benches that run at the same time apart, but two stores in one process
  // would share the name. A Reader takes it from the store, since getpid() in a reader's own
  // process would differ. It stands before writer_, whose constructor needs it.
  const std::string table_ = "peers-" + std::to_string(getpid());
  Pelto::EventLoop loop_;
  Pelto::Platform::DebugHandler handler_{"writer"};
  Klast::KlastWriter<OwnKey, Record> writer_;
};
