#include "Kiv/NboAttrLog/FlowOut.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "Kiv/NboAttrLog/Demuxer.h"

namespace Kiv::NboAttrLog {

// 1. A value is read when it is sent. So it is enough to mark what has changed, however often.
//
// 2. A mark goes when the record is written. What can't be written yet, since it refers to an
// entity that the peer doesn't know yet, References sends later.
//
// 3. A collection that the peer has to get whole goes out between two markers; the peer then
// deletes what it wasn't sent. Where a pass stops, the next one goes on at the bookmark, or behind
// the place of its entry: that is right also when the collection has changed, since its order
// depends on the keys alone. What is added where the pass has been already goes out as a change.
//
// 4. Keys that come and go would pile up as long as the peer doesn't read. So beyond a number of
// marks, it gets the collection whole again. Not a peer that may change it: the markers would undo
// what it has on its way.
//
// 5. Of one entity at most one text is on its way in pieces. It is sent to its end, then again if
// it has changed, unless something short has taken its place.

namespace {

constexpr std::size_t mostMarks = 10'000;  // besides one for each entry

const String& textAt(const void* value) { return *static_cast<const String*>(value); }

/// A quarter of the buffer: a pass sends one when half of it is free.
std::size_t pieceSize(const StreamAdapter& adapter) {
  return std::max<std::size_t>(adapter.demuxer().connection().bufferSize() / 4, 64);
}

}  // namespace

bool FlowOut::isInPieces(const StreamAdapter& adapter, const Row& row, const void* key) {
  if (!row.isText) return false;
  const void* value = adapter.get(row, key);
  return value && textAt(value).length() > pieceSize(adapter);
}

FlowOut::FlowOut(StreamAdapter& adapter, std::shared_ptr<void> untilSent)
    : adapter_(adapter), untilSent_(std::move(untilSent)) {
  const auto rows = adapter.layout().rows();
  for (std::size_t i = 0; i < rows.size(); ++i)
    (rows[i].isCollection ? collections_ : values_) |= bit(i);
}

void FlowOut::mark(std::size_t row, const void* key) {
  const Row& its = adapter_.rowAt(row);
  if (!its.isCollection) {
    values_ |= bit(row);
    return;
  }
  auto& marked = keys_[row];
  marked.insert(its.keptKey(key));
  const std::size_t entries = its.access->collection->count(adapter_.entity());
  if (adapter_.rights().isWritableByPeer || marked.size() <= entries + mostMarks) return;
  keys_.erase(row);
  collections_ |= bit(row);
  if (row_ == row) bookmark_.reset();
}

void FlowOut::unmark(std::size_t row, const void* key) {
  values_ &= ~bit(row);
  if (keys_.empty()) return;
  const auto marked = keys_.find(row);
  if (marked == keys_.end()) return;
  marked->second.erase(adapter_.rowAt(row).keptKey(key));
  if (marked->second.empty()) keys_.erase(marked);
}

bool FlowOut::hasRoom() const { return adapter_.demuxer().connection().hasRoomForPass(); }

bool FlowOut::pass() {
  const std::size_t rows = adapter_.layout().rows().size();
  for (; values_ || collections_ || !keys_.empty(); row_ = 0)
    for (; row_ < rows; ++row_)
      if (!sendRow(row_)) return false;
  return true;
}

bool FlowOut::sendRow(std::size_t row) {
  if (collections_ & bit(row) && !sendCollection(row)) return false;
  if (!keys_.empty() && !sendMarkedKeys(row)) return false;
  if (!(values_ & bit(row))) return true;
  if (!sendEntry(row, nullptr)) return false;
  values_ &= ~bit(row);
  return true;
}

bool FlowOut::sendCollection(std::size_t row) {
  const Row& its = adapter_.rowAt(row);
  const CollectionAccess& entries = *its.access->collection;
  const Entity* owner = adapter_.entity();
  if (!hasRoom()) return false;
  PtrInterface* entry = nullptr;
  if (const auto bookmark = std::exchange(bookmark_, std::nullopt)) {
    its.withKey(*bookmark, [&](const void* key) { entry = entries.from(owner, key); });
  } else {
    sendTransaction(row, Transaction::begin);
    entry = entries.from(owner, nullptr);
  }
  for (; entry; entry = entries.behind(owner, entries.keyOf(entry))) {
    const void* key = entries.keyOf(entry);
    if (!sendEntry(row, key)) {
      bookmark_ = its.keptKey(key);
      return false;
    }
    unmark(row, key);
  }
  sendTransaction(row, Transaction::end);
  collections_ &= ~bit(row);
  return true;
}

bool FlowOut::sendMarkedKeys(std::size_t row) {
  const auto marked = keys_.find(row);
  if (marked == keys_.end()) return true;
  const Row& its = adapter_.rowAt(row);
  for (auto key = marked->second.begin(); key != marked->second.end();) {
    bool isSent = false;
    its.withKey(*key, [&](const void* decoded) { isSent = sendEntry(row, decoded); });
    if (!isSent) return false;
    key = marked->second.erase(key);
  }
  keys_.erase(marked);
  return true;
}

// With the key, of a collection; without, the single value.
bool FlowOut::sendEntry(std::size_t row, const void* key) {
  if (!hasRoom()) return false;
  const Row& its = adapter_.rowAt(row);
  if (isInPieces(adapter_, its, key)) return sendText(row, key, textAt(adapter_.get(its, key)));
  if (text_ && text_->row == row) text_.reset();
  adapter_.write(row, key);
  return true;
}

bool FlowOut::sendText(std::size_t row, const void* key, const String& current) {
  const std::string itsKey = adapter_.rowAt(row).keptKey(key);
  if (text_ && (text_->row != row || text_->key != itsKey)) text_.reset();
  for (;;) {
    if (!text_) text_ = {row, itsKey, current, 0};
    for (; text_->sent < text_->text.length(); sendPiece(key))
      if (!hasRoom()) return false;
    if (std::exchange(text_, std::nullopt)->text == current) return true;
  }
}

void FlowOut::sendPiece(const void* key) {
  const Row& row = adapter_.rowAt(text_->row);
  const Ptr<Out>& out = adapter_.demuxer().out();
  OutRecord record(*out, adapter_.id(), text_->sent == 0 ? textStart : textRest);
  out << row.id();
  if (text_->sent == 0) {
    if (key) row.access->key->write(out, key);
    out << text_->text.length();
  }
  const auto size = std::min<std::size_t>(pieceSize(adapter_), text_->text.length() - text_->sent);
  out->write(text_->text.characters() + text_->sent, size);
  text_->sent += static_cast<std::uint32_t>(size);
  record.end();
}

void FlowOut::sendTransaction(std::size_t row, Transaction type) {
  const Ptr<Out>& out = adapter_.demuxer().out();
  OutRecord record(*out, adapter_.id(), transaction);
  out << adapter_.rowAt(row).id() << static_cast<std::uint8_t>(type);
  record.end();
}

}  // namespace Kiv::NboAttrLog
