#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <unordered_set>

#include "Kiv/StreamAdapter.h"

namespace Kiv::NboAttrLog {

/// What the peer doesn't know yet of an entity, and how far that is sent.
class FlowOut {
 public:
  /// The peer lacks nothing yet.
  explicit FlowOut(StreamAdapter& adapter) : adapter_(adapter) {}
  /// It lacks everything. See StreamAdapter::streamWhole().
  FlowOut(StreamAdapter& adapter, std::shared_ptr<void> untilSent);

  const std::shared_ptr<void>& untilSent() const noexcept { return untilSent_; }
  void mark(std::size_t row, const void* key);
  /// The peer has got this entry's current value.
  void unmark(std::size_t row, const void* key);
  /// See StreamAdapter::pass().
  bool pass();

  /// Whether the value is a text that is too long for one record.
  static bool isInPieces(const StreamAdapter& adapter, const Row& row, const void* key);

 private:
  struct Text {
    std::size_t row;
    std::string key;
    String text;
    std::uint32_t sent;
  };

  bool sendRow(std::size_t row);
  bool sendCollection(std::size_t row);
  bool sendMarkedKeys(std::size_t row);
  bool sendEntry(std::size_t row, const void* key);
  bool sendText(std::size_t row, const void* key, const String& text);
  void sendPiece(const void* key);
  void sendTransaction(std::size_t row, Transaction type);
  bool hasRoom() const;

  StreamAdapter& adapter_;
  const std::shared_ptr<void> untilSent_;
  std::uint64_t values_ = 0;       // a bit for each single value to be sent
  std::uint64_t collections_ = 0;  // a bit for each collection to be sent whole
  std::map<std::size_t, std::unordered_set<std::string>> keys_;  // of single entries to be sent
  std::size_t row_ = 0;                                          // where the next pass goes on
  std::optional<std::string> bookmark_;  // in a collection that is being sent whole
  std::optional<Text> text_;             // that is being sent in pieces
};

}  // namespace Kiv::NboAttrLog
