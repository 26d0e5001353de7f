// Three ways to carry changes of small keyed values through a socket. Each has two ends:
//   Sender(socket, entries): change() sets a value and queues the change, flush() sends the queue;
//   Receiver(socket, entries): receive() waits, applies what came and returns how many changes that
//   were, 0 at the end of the stream.
#pragma once

#include <sys/socket.h>
#include <unistd.h>

#include <array>
#include <cstring>
#include <system_error>
#include <unordered_map>
#include <vector>

#include "change.pb.h"
#include "workload.hpp"

inline constexpr int bufferSize = 64 << 10;

// The values that both ends hold.
class State {
 public:
  // Puts the keys in at the start, because set() dereferences what find() returns and so needs a
  // key that is already there.
  explicit State(std::size_t entries) {
    forEachKey(entries, insertStride, [&](Key key) { values_[key] = 0; });
  }
  void set(Key key, std::uint64_t value) { values_.find(key)->second = value; }

 private:
  std::unordered_map<Key, std::uint64_t, KeyHash> values_;
};

class Outbox {
 public:
  explicit Outbox(int socket) : socket_(socket), bytes_(bufferSize) {}

  // A record that no longer fits sends the queue first. With records of 32 bytes, 2048 fill the
  // 65536 bytes and the 2049th flushes them. One record must not be larger than the whole buffer,
  // since the copy follows the flush without a second test.
  void add(const void* from, std::size_t size) {
    if (end_ + size > bytes_.size()) flush();
    std::memcpy(bytes_.data() + end_, from, size);
    end_ += size;
  }

  void flush() {
    for (std::size_t sent = 0; sent < end_;) {
      // send() may take less than it is offered, so the loop goes on after the bytes already sent.
      // MSG_NOSIGNAL turns a closed peer into an error to throw, instead of a SIGPIPE that would
      // end the process.
      ssize_t count = send(socket_, bytes_.data() + sent, end_ - sent, MSG_NOSIGNAL);
      if (count < 0) throw std::system_error(errno, std::system_category(), "send");
      sent += count;
    }
    end_ = 0;
  }

 private:
  int socket_;
  std::vector<char> bytes_;
  std::size_t end_ = 0;
};

class Inbox {
 public:
  explicit Inbox(int socket) : socket_(socket), bytes_(bufferSize) {}

  // Waits for `size` bytes; false at the end of the stream.
  bool take(void* to, std::size_t size) {
    while (end_ - begin_ < size) {
      // Moves the unread rest to the front to make room for read(). With begin_ 65520, end_ 65536
      // and 24 bytes wanted, 16 bytes move and up to 65520 more can follow. A size above the
      // buffer's would leave read() no room and look like the end of the stream.
      std::memmove(bytes_.data(), bytes_.data() + begin_, end_ - begin_);
      end_ -= std::exchange(begin_, 0);
      ssize_t count = read(socket_, bytes_.data() + end_, bytes_.size() - end_);
      // A failed read counts as the end of the stream too, even when part of a record has arrived.
      if (count <= 0) return false;
      end_ += count;
    }
    std::memcpy(to, bytes_.data() + begin_, size);
    begin_ += size;
    return true;
  }

 private:
  int socket_;
  std::vector<char> bytes_;
  std::size_t begin_ = 0, end_ = 0;
};

// The bound: 32 bytes a change copied through the socket, no values on either end.
struct RawLink {
  static constexpr const char* name = "raw copy";
  using Record = std::array<std::uint64_t, 4>;

  class Sender {
   public:
    Sender(int socket, std::size_t) : outbox_(socket) {}
    void change(Key key, std::uint64_t value) {
      Record record{key, value};
      outbox_.add(&record, sizeof record);
    }
    void flush() { outbox_.flush(); }

   private:
    Outbox outbox_;
  };

  class Receiver {
   public:
    Receiver(int socket, std::size_t) : socket_(socket), records_(bufferSize / sizeof(Record)) {}

    std::size_t receive() {
      std::size_t size = 0;
      // Reads may overwrite one another because just their bytes are counted. They go on until
      // they add up to whole records: 40 bytes leave 8 over, 24 more make 64, so the result is 2
      // changes.
      do {
        ssize_t count = read(socket_, records_.data(), bufferSize);
        if (count <= 0) return 0;
        size += count;
      } while (size % sizeof(Record));
      return size / sizeof(Record);
    }

   private:
    int socket_;
    std::vector<Record> records_;
  };
};

// A hand-packed header of 24 bytes and the payload.
struct PackedLink {
  static constexpr const char* name = "packed";
  // 4 + 4 + 8 + 8 bytes leave no padding, so the struct goes out as it lies in memory and is read
  // back into the same type.
  struct Header {
    std::uint32_t size;
    std::uint32_t attribute;
    std::uint64_t entity;
    std::uint64_t sequence;
  };

  class Sender {
   public:
    Sender(int socket, std::size_t entries) : state_(entries), outbox_(socket) {}

    void change(Key key, std::uint64_t value) {
      state_.set(key, value);
      Header header{sizeof value, 1, key, ++sequence_};
      outbox_.add(&header, sizeof header);
      outbox_.add(&value, sizeof value);
    }
    void flush() { outbox_.flush(); }

   private:
    State state_;
    Outbox outbox_;
    std::uint64_t sequence_ = 0;
  };

  class Receiver {
   public:
    Receiver(int socket, std::size_t entries) : state_(entries), inbox_(socket) {}

    std::size_t receive() {
      Header header;
      std::uint64_t value = 0;
      if (!inbox_.take(&header, sizeof header)) return 0;
      // The size is tested before the payload is taken, or a larger one would run past value. A
      // shorter payload leaves the other bytes of value 0.
      if (header.size > sizeof value || !inbox_.take(&value, header.size)) return 0;
      state_.set(header.entity, value);
      return 1;
    }

   private:
    State state_;
    Inbox inbox_;
  };
};

// A protobuf message a change, after its size.
struct ProtobufLink {
  static constexpr const char* name = "protobuf";
  using Size = std::uint32_t;
  using Message = std::array<char, 64>;

  class Sender {
   public:
    Sender(int socket, std::size_t entries) : state_(entries), outbox_(socket) {}

    void change(Key key, std::uint64_t value) {
      state_.set(key, value);
      change_.set_entity(key);
      change_.set_attribute(1);
      change_.set_sequence(++sequence_);
      change_.set_payload(&value, sizeof value);
      Message message;
      // ByteSizeLong() must come first, as it caches the sizes that the serializing call uses. The
      // size is sent ahead of the message because protobuf messages do not mark their own end.
      Size size = change_.ByteSizeLong();
      change_.SerializeWithCachedSizesToArray(reinterpret_cast<std::uint8_t*>(message.data()));
      outbox_.add(&size, sizeof size);
      outbox_.add(message.data(), size);
    }
    void flush() { outbox_.flush(); }

   private:
    State state_;
    Outbox outbox_;
    wire::Change change_;
    std::uint64_t sequence_ = 0;
  };

  class Receiver {
   public:
    Receiver(int socket, std::size_t entries) : state_(entries), inbox_(socket) {}

    std::size_t receive() {
      Size size;
      Message message;
      if (!inbox_.take(&size, sizeof size) || size > message.size()) return 0;
      if (!inbox_.take(message.data(), size) || !change_.ParseFromArray(message.data(), size))
        return 0;
      std::uint64_t value = 0;
      // The payload is a byte string of any length, while the copy below needs exactly the 8 bytes
      // of a value.
      if (change_.payload().size() != sizeof value) return 0;
      std::memcpy(&value, change_.payload().data(), sizeof value);
      state_.set(change_.entity(), value);
      return 1;
    }

   private:
    State state_;
    Inbox inbox_;
    wire::Change change_;
  };
};
