#include "Kiv/NboAttrLog/FlowOut.h"

#include <algorithm>
#include <bit>
#include <utility>
#include <vector>

#include "Kiv/Exception.h"
#include "Kiv/NboAttrLog/Demuxer.h"

namespace Kiv::NboAttrLog {

// 1. A value is read when it is sent. So it is enough to mark what has changed, however often.
//
// 2. Marks are sent in the order in which they were made. So a change waits for what waited when it
// was made, and for nothing that came later.
//
// 3. A collection that the peer has to get whole goes out between two markers; the peer then
// deletes what it wasn't sent. Where this stops, it goes on at the bookmark, or behind the place of
// its entry: that is right also when the collection has changed, since its order depends on the
// keys alone. Changes are marked meanwhile, and don't wait for the end.
//
// 4. Keys that come and go would pile up as long as the peer doesn't read. Once there are more of
// them than entries, it gets the collection whole again, but not before it has all that it lacks:
// so each list is sent to its end, and who has just mounted doesn't wait for a busy collection.
//
// 5. A peer that may change the collection has changes on their way that the list doesn't know, and
// that the closing marker would undo. It is asked first. From the question on it takes care of
// these itself, and its answer comes behind what it had sent before.
//
// 6. A long text goes out a piece at a time until all of it is sent, even if it has changed. The
// new one then waits for its next turn. One that a list has begun is left to its mark.

namespace {

constexpr std::size_t mostMarks = 16;  // besides one for each entry

const String& textAt(const void* value) { return *static_cast<const String*>(value); }

/// A quarter of the buffer: there is room for one when half of it is free.
std::size_t pieceSize(const StreamAdapter& adapter) {
  return std::max<std::size_t>(adapter.demuxer().connection().bufferSize() / 4, 64);
}

}  // namespace

bool FlowOut::isInPieces(const StreamAdapter& adapter, const Row& row, const void* key) {
  if (!row.isText) return false;
  const void* value = adapter.get(row, key);
  const std::uint32_t length = value ? textAt(value).length() : 0;
  return length > pieceSize(adapter) && length < furtherPiece;
}

FlowOut::FlowOut(StreamAdapter& adapter) : adapter_(adapter) { adapter.demuxer().lackingInc(1); }

FlowOut::FlowOut(StreamAdapter& adapter, std::shared_ptr<void> untilSent) : FlowOut(adapter) {
  for (std::size_t row = 0; row < adapter.layout().rows().size(); ++row) unlisted_ |= bit(row);
  untilSent_ = std::move(untilSent);
}

FlowOut::~FlowOut() { adapter_.demuxer().lackingInc(-1); }

Mark& FlowOut::markOf(std::size_t row, std::string key) {
  const auto [at, isNew] = marks_[row].marks.try_emplace(std::move(key));
  Mark& mark = at->second;
  if (isNew) {
    mark.adapter = &adapter_;
    mark.row = static_cast<std::uint8_t>(row);
    mark.key = &at->first;
    adapter_.demuxer().marks().push_back(mark);
  }
  return mark;
}

void FlowOut::unmark(std::size_t row, const std::string& key) {
  const auto marked = marks_.find(row);
  if (marked == marks_.end()) return;
  marked->second.marks.erase(key);
  if (marked->second.marks.empty()) marks_.erase(marked);
}

bool FlowOut::isMarked(std::size_t row, const std::string& key) const {
  const auto marked = marks_.find(row);
  return marked != marks_.end() && marked->second.marks.contains(key);
}

// What changes while the peer is asked is listed after that. Only a text may be on its way already.
void FlowOut::mark(std::size_t row, std::string key) {
  if (isAsked(row) && !isMarked(row, key)) return;
  const Row& its = adapter_.rowAt(row);
  if (const Mark& mark = markOf(row, std::move(key)); mark.text) mark.text->isOutdated = true;
  if (isAsked(row) || !its.isCollection || its.isChild || !adapter_.demuxer().isOwner()) return;
  const Marked& marked = marks_[row];
  const std::size_t entries = its.access->collection->count(adapter_.entity());
  if (marked.marks.size() > entries + marked.kept + mostMarks) listInstead(row);
}

// Of a text that has begun, the peer must hear what becomes of it.
void FlowOut::listInstead(std::size_t row) {
  Marked& marked = marks_[row];
  std::erase_if(marked.marks, [](const auto& each) { return !each.second.text; });
  marked.kept = marked.marks.size();
  if (marked.marks.empty()) marks_.erase(row);
  adapter_.demuxer().references().forget(adapter_, row);
  if (unlisted_ & bit(row) && row_ != row) return;
  if (!(unlisted_ | again_)) adapter_.demuxer().schedule(adapter_);
  again_ |= bit(row);
}

// The keys of an ordered collection are numbers, which travel with the most significant byte first.
void FlowOut::putInOrder(std::size_t row) {
  std::vector<Mark*> marks;
  for (auto& [key, mark] : marks_[row].marks) marks.push_back(&mark);
  std::ranges::sort(marks, std::greater(),
                    [](const Mark* mark) -> const std::string& { return *mark->key; });
  for (Mark* mark : marks) {
    mark->unlink();
    mark->isInOrder = true;
    adapter_.demuxer().marks().push_front(*mark);
  }
}

void FlowOut::send(Mark& first) {
  const std::size_t row = first.row;
  const Row& its = adapter_.rowAt(row);
  if (its.isOrdered && !first.isInOrder) putInOrder(row);
  Mark& mark = its.isOrdered ? adapter_.demuxer().marks().front() : first;
  const std::string key = *mark.key;
  its.withKey(key, [&](const void* decoded) {
    if (mark.text || isInPieces(adapter_, its, decoded)) return sendPiece(mark, decoded);
    unmark(row, key);
    write(row, decoded);
  });
}

Mark::Text& FlowOut::begin(Mark& mark, const void* key) {
  if (!mark.text)
    mark.text.reset(new Mark::Text{textAt(adapter_.get(adapter_.rowAt(mark.row), key))});
  return *mark.text;
}

void FlowOut::sendPiece(Mark& mark, const void* key) {
  const Row& row = adapter_.rowAt(mark.row);
  Mark::Text& text = begin(mark, key);
  const std::uint32_t left = text.text.length() - text.sent;
  const auto size = static_cast<std::uint32_t>(std::min<std::size_t>(pieceSize(adapter_), left));
  const Ptr<Out>& out = adapter_.demuxer().out();
  OutRecord record(*out, adapter_.id(), row.id());
  if (key) row.access->key->write(out, key);
  out << (text.sent == 0 ? left : left | furtherPiece);
  out->write(text.text.characters() + text.sent, size);
  record.end();
  text.sent += size;
  if (size < left) return;
  if (!text.isOutdated) return unmark(mark.row, std::string(*mark.key));
  mark.text.reset();
  mark.unlink();
  adapter_.demuxer().marks().push_back(mark);
}

void FlowOut::write(std::size_t row, const void* key) {
  adapter_.demuxer().sendOrReport([&] { adapter_.write(row, key); });
}

// An identifier says which child is meant: no need to ask for those.
void FlowOut::askFirst() {
  for (std::size_t row = 0; row < adapter_.layout().rows().size(); ++row)
    if (!adapter_.rowAt(row).isChild) again_ |= bit(row);
  unlisted_ &= ~again_;
  listAgain();
}

void FlowOut::listAgain() {
  const std::uint64_t rows = std::exchange(again_, 0);
  if (!adapter_.rights().isWritableByPeer) {
    unlisted_ = rows;
    return;
  }
  asked_ |= rows;
  for (std::uint64_t left = rows; left; left &= left - 1)
    adapter_.writeTransaction(static_cast<std::size_t>(std::countr_zero(left)),
                              Transaction::question);
}

void FlowOut::isAnswered(std::size_t row) {
  if (!(unlisted_ | again_)) adapter_.demuxer().schedule(adapter_);
  asked_ &= ~bit(row);
  unlisted_ |= bit(row);
}

bool FlowOut::list() {
  if (!unlisted_) listAgain();
  while (unlisted_) {
    if (!adapter_.demuxer().hasRoom()) return false;
    if (row_ == Layout::none) row_ = static_cast<std::size_t>(std::countr_zero(unlisted_));
    if (!listRow()) return false;
    unlisted_ &= ~bit(std::exchange(row_, Layout::none));
  }
  if (!asked_) untilSent_.reset();
  if (again_) adapter_.demuxer().schedule(adapter_);
  return true;
}

bool FlowOut::listRow() {
  const Row& its = adapter_.rowAt(row_);
  if (!its.isCollection) {
    listEntry(nullptr);
    return true;
  }
  const CollectionAccess& entries = *its.access->collection;
  const Entity* owner = adapter_.entity();
  PtrInterface* entry = nullptr;
  if (const auto bookmark = std::exchange(bookmark_, std::nullopt)) {
    its.withKey(*bookmark, [&](const void* key) { entry = entries.from(owner, key); });
  } else {
    adapter_.writeTransaction(row_, Transaction::begin);
    if (its.isReference) {
      adapter_.demuxer().references().forget(adapter_, row_);
      adapter_.writeAwaited(row_);
    }
    entry = entries.from(owner, nullptr);
  }
  for (; entry; entry = entries.behind(owner, entries.keyOf(entry))) {
    const void* key = entries.keyOf(entry);
    if (!adapter_.demuxer().hasRoom()) {
      bookmark_ = its.keptKey(key);
      return false;
    }
    listEntry(key);
  }
  adapter_.writeTransaction(row_, Transaction::end);
  return true;
}

// Who waits for the list waits for its long texts too.
void FlowOut::listEntry(const void* key) {
  const Row& row = adapter_.rowAt(row_);
  if (isInPieces(adapter_, row, key)) {
    Mark& mark = markOf(row_, row.keptKey(key));
    if (untilSent_) begin(mark, key).untilSent = untilSent_;
    return sendPiece(mark, key);
  }
  if (!marks_.empty()) unmark(row_, row.keptKey(key));
  write(row_, key);
}

}  // namespace Kiv::NboAttrLog
