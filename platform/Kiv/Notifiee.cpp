#include "Kiv/Notifiee.h"

#include <algorithm>
#include <exception>

namespace Kiv {

using NotifieeConst = PtrInterface::NotifieeConst;

void NotifieeConst::hasNotificationActiveIs(bool active) {
  if (active == hasNotificationActive()) return;
  PtrInterface::hasNotificationActiveIs(active);
  if (!active) {
    bitIs(wasRegisteredBit, isRegisteredNotifiee_);
    isRegisteredNotifieeIs(false);
  } else if (bits_ & wasRegisteredBit) {
    isRegisteredNotifieeIs(true);
  }
}

// A visit in progress, on the stack of doVisit(). It calls the members from `next` to before `end`;
// whoever changes the list moves both along, so that each of those members is called once and no
// other one is.
struct NotifieeList::Visit {
  explicit Visit(const NotifieeList& visited)
      : list(&visited), older(visited.newestVisit_), end(visited.members_->size()) {
    visited.newestVisit_ = this;
  }
  ~Visit() {
    if (list) list->newestVisit_ = older;
  }

  const NotifieeList* list;  // null once its members are gone, and perhaps the list itself
  Visit* older;
  std::size_t next = 0;
  std::size_t end;
};

void NotifieeList::newMember(NotifieeConst* notifiee) {
  if (!members_) members_ = std::make_unique<Members>();
  if (!notifiee->isVisitedFirst()) return members_->push_back(notifiee);
  members_->insert(members_->begin(), notifiee);
  for (Visit* visit = newestVisit_; visit; visit = visit->older) {
    ++visit->next;
    ++visit->end;
  }
}

void NotifieeList::deleteMember(NotifieeConst* notifiee) noexcept {
  if (!members_) return;
  const auto member = std::find(members_->begin(), members_->end(), notifiee);
  if (member == members_->end()) return;
  const auto index = static_cast<std::size_t>(member - members_->begin());
  members_->erase(member);
  if (members_->empty()) members_.reset();
  for (Visit* visit = newestVisit_; visit; visit = visit->older) {
    if (index < visit->next) --visit->next;
    if (index < visit->end) --visit->end;
  }
}

bool NotifieeList::haveAny(NotifieeConst::Kiv_BitSet bits) const noexcept {
  return members_ && std::ranges::any_of(*members_, [&](const NotifieeConst* member) {
           return (member->notificationFlags() & bits) != 0;
         });
}

void NotifieeList::deleteAll() noexcept {
  for (; newestVisit_; newestVisit_ = newestVisit_->older) {
    newestVisit_->next = newestVisit_->end = 0;
    newestVisit_->list = nullptr;
  }
  if (!members_) return;
  for (NotifieeConst* notifiee : *members_)
    if (notifiee->isWeakReference_) notifiee->notifier_ = nullptr;
  members_.reset();
}

// The notifiee may end meanwhile, but for the handle.
inline void NotifieeList::call(const Ptr<NotifieeConst>& notifiee, Handler handler,
                               const void* key) {
  if (notifiee->isWeakReference_ && !notifiee->isRegisteredNotifiee_) return;
  try {
    handler(notifiee.get(), key);
  } catch (...) {
    notifiee->onNotificationException();
    throw;
  }
}

// Behind the call of a lone member nothing is left to do, so what it does to the list doesn't
// matter.
void NotifieeList::doVisit(Handler handler, const void* key) const {
  if (!members_) return;
  if (members_->size() == 1) return call(members_->front(), handler, key);
  visitSeveral(handler, key);
}

// A hundred peers have as many observers at each entity, and few of those lie in the caches. To
// fetch them ahead, with what derived classes add, halves the time.
void NotifieeList::visitSeveral(Handler handler, const void* key) const {
  constexpr std::size_t ahead = 4;
  std::exception_ptr first;
  for (Visit visit(*this); visit.next < visit.end;) {
    if (visit.next + ahead < visit.end) {
      const NotifieeConst* const later = (*members_)[visit.next + ahead];
      __builtin_prefetch(later);
      __builtin_prefetch(later + 1);
    }
    try {
      call((*members_)[visit.next++], handler, key);
    } catch (...) {
      if (!first) first = std::current_exception();
    }
  }
  if (first) std::rethrow_exception(first);
}

}  // namespace Kiv
