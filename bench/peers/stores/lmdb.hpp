// LMDB on /dev/shm, never synced to disk. `batch` writes share one commit.
#pragma once

#include <lmdb.h>
#include <unistd.h>

#include <stdexcept>
#include <string>

#include "worker.hpp"
#include "workload.hpp"

template <int batch>
class Lmdb {
  // Turns any LMDB error code into an exception; 0 means success.
  static void check(int error) {
    if (error) throw std::runtime_error(mdb_strerror(error));
  }

  static MDB_env* open(const std::string& path, unsigned flags) {
    MDB_env* environment;
    check(mdb_env_create(&environment));
    // An upper limit of 1 GiB, not an allocation. Once the data needs more, put() throws.
    check(mdb_env_set_mapsize(environment, std::size_t{1} << 30));
    // With MDB_NOSUBDIR the path is the data file itself and the lock file is the path with
    // "-lock" added, which is why the destructor unlinks these two.
    check(mdb_env_open(environment, path.c_str(), flags | MDB_NOSUBDIR, 0600));
    return environment;
  }

 public:
  static constexpr const char* name = batch == 1 ? "LMDB" : "LMDB x100";
  static constexpr auto readers = Worker::Kind::process;
  static constexpr bool concurrent = true;

  explicit Lmdb(std::size_t)
      : path_("/dev/shm/peers-lmdb-" + std::to_string(getpid())),
        environment_(open(path_, MDB_NOSYNC | MDB_WRITEMAP)) {}
  Lmdb(const Lmdb&) = delete;

  ~Lmdb() {
    flush();
    mdb_env_close(environment_);
    unlink(path_.c_str());
    unlink((path_ + "-lock").c_str());
  }

  // The first put of a batch opens a write transaction, which stays open until flush() commits it.
  // With batch = 100, readers see none of the first 99 writes before the 100th.
  void put(Key key, const Value& value) {
    if (!transaction_) {
      check(mdb_txn_begin(environment_, nullptr, 0, &transaction_));
      check(mdb_dbi_open(transaction_, nullptr, MDB_INTEGERKEY, &table_));
    }
    MDB_val keyBytes{sizeof key, &key};
    MDB_val valueBytes{sizeof value, const_cast<Value*>(&value)};
    check(mdb_put(transaction_, table_, &keyBytes, &valueBytes, 0));
    if (++pending_ == batch) flush();
  }

  // Commits a batch that isn't full, too. Without an open transaction it does nothing, so calling
  // it twice is harmless.
  void flush() {
    if (transaction_) check(mdb_txn_commit(transaction_));
    transaction_ = nullptr;
    pending_ = 0;
  }

  class Reader {
   public:
    // Opens an environment of its own, because LMDB forbids using one across a fork.
    explicit Reader(const Lmdb& store) : environment_(open(store.path_, MDB_RDONLY)) {
      check(mdb_txn_begin(environment_, nullptr, MDB_RDONLY, &transaction_));
      check(mdb_dbi_open(transaction_, nullptr, MDB_INTEGERKEY, &table_));
      // Gives up the snapshot but keeps the transaction object, which get() renews. Each lookup so
      // sees the latest commit without allocating a transaction, and an idle reader doesn't keep
      // the writer from reusing old pages.
      mdb_txn_reset(transaction_);
    }
    Reader(const Reader&) = delete;

    ~Reader() {
      mdb_txn_abort(transaction_);
      mdb_env_close(environment_);
    }

    bool get(Key key, Value& value) {
      MDB_val keyBytes{sizeof key, &key};
      MDB_val valueBytes;
      check(mdb_txn_renew(transaction_));
      int error = mdb_get(transaction_, table_, &keyBytes, &valueBytes);
      // mv_data points into the map and is valid only while the transaction is, so the copy comes
      // before the reset.
      if (!error) value = *static_cast<const Value*>(valueBytes.mv_data);
      mdb_txn_reset(transaction_);
      return !error;
    }

   private:
    MDB_env* environment_;
    MDB_txn* transaction_;
    MDB_dbi table_;
  };

 private:
  std::string path_;
  MDB_env* environment_;
  MDB_txn* transaction_ = nullptr;
  MDB_dbi table_ = 0;
  int pending_ = 0;
};
