#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <unordered_map>
#include <utility>

#include "Kiv/NboAttrLog/Mark.h"

namespace Kiv::NboAttrLog {

/// What the peer doesn't know yet of an entity, and how far that is sent.
class FlowOut {
 public:
  /// The peer lacks nothing yet.
  explicit FlowOut(StreamAdapter& adapter);
  /// It lacks everything. See StreamAdapter::streamWhole().
  FlowOut(StreamAdapter& adapter, std::shared_ptr<void> untilSent);
  FlowOut(const FlowOut&) = delete;
  ~FlowOut();

  /// Null unless somebody waits for the end of the list.
  const std::shared_ptr<void>& untilSent() const noexcept { return untilSent_; }
  bool isSent() const noexcept { return !(unlisted_ | again_ | asked_) && marks_.empty(); }

  /// The key is as Row::keptKey() gives it.
  void mark(std::size_t place, std::string key);
  void unmark(std::size_t place, const std::string& key);
  /// Sends the entry's latest value, or the next piece of it. Only that leaves a mark.
  void send(Mark& mark);
  /// Sends what the peer has to get whole while there is room. Returns whether that was all.
  bool list();

  /// The peer gets this single value now. Returns whether it was yet to be listed.
  bool unlist(std::size_t place) noexcept {
    return std::exchange(unlisted_, unlisted_ & ~bit(place)) & bit(place);
  }
  /// Lets the peer be asked before it gets what is in the entity itself.
  void askFirst();
  /// Whether the peer has been asked for this collection. Until it answers, nothing of it is sent.
  bool isAsked(std::size_t place) const noexcept { return asked_ & bit(place); }
  void takeAnswer(std::size_t place);

  /// Whether the peer has yet to get the entry's latest value.
  bool lacks(std::size_t place, const std::string& key) const {
    return (unlisted_ | again_ | asked_) & bit(place) || isMarked(place, key);
  }
  template <class Use>
  void forEachMark(std::size_t place, const Use& use) const {
    if (const auto marked = marks_.find(place); marked != marks_.end())
      for (const auto& [key, mark] : marked->second.marks) use(key);
  }

  /// Whether the value is a text that is too long for one record.
  static bool isInPieces(const StreamAdapter& adapter, const Row& row, const void* key);

 private:
  struct Marked {
    std::unordered_map<std::string, Mark> marks;
    std::size_t kept = 0;  // when the others were last dropped
  };

  bool isMarked(std::size_t place, const std::string& key) const;
  Mark& markOf(std::size_t place, std::string key);
  void putInOrder(std::size_t place);
  void listInstead(std::size_t place);
  void listAgain();

  bool listRow();
  void listEntry(const void* key);
  void write(std::size_t place, const void* key);
  Mark::Text& begin(Mark& mark, const void* key);
  void sendPiece(Mark& mark, const void* key);

  StreamAdapter& adapter_;
  std::map<std::size_t, Marked> marks_;  // by attribute
  std::uint64_t unlisted_ = 0;           // a bit for each attribute to be sent whole
  std::uint64_t again_ = 0;              // and for each one behind those
  std::uint64_t asked_ = 0;              // and for each one that the peer was asked for
  std::size_t place_ = Layout::none;     // that is being sent whole
  std::optional<std::string> bookmark_;  // where that goes on
  std::shared_ptr<void> untilSent_;
};

}  // namespace Kiv::NboAttrLog
