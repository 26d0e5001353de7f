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
  for (std::size_t place = 0; place < adapter.layout().rows().size(); ++place)
    unlisted_ |= bit(place);
  untilSent_ = std::move(untilSent);
}

FlowOut::~FlowOut() { adapter_.demuxer().lackingInc(-1); }

Mark& FlowOut::markOf(std::size_t place, std::string key) {
  const auto [at, isNew] = marks_[place].marks.try_emplace(std::move(key));
  Mark& mark = at->second;
  if (isNew) {
    mark.adapter = &adapter_;
    mark.place = static_cast<std::uint8_t>(place);
    mark.key = &at->first;
    adapter_.demuxer().marks().push_back(mark);
  }
  return mark;
}

void FlowOut::unmark(std::size_t place, const std::string& key) {
  const auto marked = marks_.find(place);
  if (marked == marks_.end()) return;
  marked->second.marks.erase(key);
  if (marked->second.marks.empty()) marks_.erase(marked);
}

bool FlowOut::isMarked(std::size_t place, const std::string& key) const {
  const auto marked = marks_.find(place);
  return marked != marks_.end() && marked->second.marks.contains(key);
}

// What changes while the peer is asked is listed after that. Only a text may be on its way already.
void FlowOut::mark(std::size_t place, std::string key) {
  if (isAsked(place) && !isMarked(place, key)) return;
  const Row& row = adapter_.rowAt(place);
  if (const Mark& mark = markOf(place, std::move(key)); mark.text) mark.text->isOutdated = true;
  if (isAsked(place) || !row.isCollection || row.isChild || !adapter_.demuxer().isOwner()) return;
  const Marked& marked = marks_[place];
  const std::size_t entries = row.access->collection->count(adapter_.entity());
  if (marked.marks.size() > entries + marked.kept + mostMarks) listInstead(place);
}

// Of a text that has begun, the peer must hear what becomes of it.
void FlowOut::listInstead(std::size_t place) {
  Marked& marked = marks_[place];
  std::erase_if(marked.marks, [](const auto& each) { return !each.second.text; });
  marked.kept = marked.marks.size();
  if (marked.marks.empty()) marks_.erase(place);
  adapter_.demuxer().references().forget(adapter_, place);
  if (unlisted_ & bit(place) && place_ != place) return;
  if (!(unlisted_ | again_)) adapter_.demuxer().schedule(adapter_);
  again_ |= bit(place);
}

void FlowOut::putInOrder(std::size_t place) {
  const AttributeAccess& access = *adapter_.rowAt(place).access;
  const auto keys = Ptr<In>::adopt(new In(64));
  std::vector<std::pair<std::unique_ptr<AnyValue>, Mark*>> marks;
  for (auto& [key, mark] : marks_[place].marks) {
    keys->append(key);
    marks.emplace_back(std::make_unique<AnyValue>(access.key, *keys), &mark);
  }
  std::ranges::sort(marks, [&](const auto& a, const auto& b) {
    return access.collection->isBefore(b.first->address(), a.first->address());
  });
  for (const auto& [key, mark] : marks) {
    mark->unlink();
    mark->isInOrder = true;
    adapter_.demuxer().marks().push_front(*mark);
  }
}

void FlowOut::send(Mark& first) {
  const std::size_t place = first.place;
  const Row& row = adapter_.rowAt(place);
  if (row.isOrdered && !first.isInOrder) putInOrder(place);
  Mark& mark = row.isOrdered ? adapter_.demuxer().marks().front() : first;
  const std::string key = *mark.key;
  row.withKey(key, [&](const void* decoded) {
    if (mark.text || isInPieces(adapter_, row, decoded)) return sendPiece(mark, decoded);
    unmark(place, key);
    write(place, decoded);
  });
}

Mark::Text& FlowOut::begin(Mark& mark, const void* key) {
  if (!mark.text)
    mark.text.reset(new Mark::Text{textAt(adapter_.get(adapter_.rowAt(mark.place), key))});
  return *mark.text;
}

void FlowOut::sendPiece(Mark& mark, const void* key) {
  const Row& row = adapter_.rowAt(mark.place);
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
  if (!text.isOutdated) return unmark(mark.place, std::string(*mark.key));
  mark.text.reset();
  mark.unlink();
  adapter_.demuxer().marks().push_back(mark);
}

void FlowOut::write(std::size_t place, const void* key) {
  adapter_.demuxer().sendOrReport([&] { adapter_.write(place, key); });
}

// An identifier says which child is meant: no need to ask for those.
void FlowOut::askFirst() {
  for (std::size_t place = 0; place < adapter_.layout().rows().size(); ++place)
    if (!adapter_.rowAt(place).isChild) again_ |= bit(place);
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

void FlowOut::takeAnswer(std::size_t place) {
  if (!(unlisted_ | again_)) adapter_.demuxer().schedule(adapter_);
  asked_ &= ~bit(place);
  unlisted_ |= bit(place);
}

bool FlowOut::list() {
  if (!unlisted_) listAgain();
  while (unlisted_) {
    if (!adapter_.demuxer().hasRoom()) return false;
    if (place_ == Layout::none) place_ = static_cast<std::size_t>(std::countr_zero(unlisted_));
    if (!listRow()) return false;
    unlisted_ &= ~bit(std::exchange(place_, Layout::none));
  }
  if (!asked_) untilSent_.reset();
  if (again_) adapter_.demuxer().schedule(adapter_);
  return true;
}

bool FlowOut::listRow() {
  const Row& row = adapter_.rowAt(place_);
  if (!row.isCollection) {
    listEntry(nullptr);
    return true;
  }
  const CollectionAccess& entries = *row.access->collection;
  const Entity* owner = adapter_.entity();
  PtrInterface* entry = nullptr;
  if (const auto bookmark = std::exchange(bookmark_, std::nullopt)) {
    row.withKey(*bookmark, [&](const void* key) { entry = entries.from(owner, key); });
  } else {
    adapter_.writeTransaction(place_, Transaction::begin);
    if (row.isReference) {
      adapter_.demuxer().references().forget(adapter_, place_);
      adapter_.writeAwaited(place_);
    }
    entry = entries.from(owner, nullptr);
  }
  for (; entry; entry = entries.behind(owner, entries.keyOf(entry))) {
    const void* key = entries.keyOf(entry);
    if (!adapter_.demuxer().hasRoom()) {
      bookmark_ = row.keptKey(key);
      return false;
    }
    listEntry(key);
  }
  adapter_.writeTransaction(place_, Transaction::end);
  return true;
}

// Who waits for the list waits for its long texts too.
void FlowOut::listEntry(const void* key) {
  const Row& row = adapter_.rowAt(place_);
  if (isInPieces(adapter_, row, key)) {
    Mark& mark = markOf(place_, row.keptKey(key));
    if (untilSent_) begin(mark, key).untilSent = untilSent_;
    return sendPiece(mark, key);
  }
  if (!marks_.empty()) unmark(place_, row.keptKey(key));
  write(place_, key);
}

}  // namespace Kiv::NboAttrLog
