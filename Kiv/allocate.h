#pragma once

#include <concepts>
#include <type_traits>
#include <utility>

#include "Kiv/Ptr.h"
#include "Kiv/PtrInterface.h"
#include "Kiv/String.h"

namespace Kiv {

/// Types whose objects allocate() moves even from a named variable: counted texts. A class that
/// wraps one says so here too.
template <class T>
inline constexpr bool movedByAllocate = std::derived_from<T, String>;

namespace detail {
template <class Argument>
decltype(auto) taken(Argument&& argument) noexcept {
  using T = std::remove_reference_t<Argument>;
  if constexpr (!std::is_const_v<T> && movedByAllocate<T>)
    return T(std::move(argument));  // the variable is left empty whatever the constructor does
  else
    return static_cast<Argument&&>(argument);
}
}  // namespace detail

/// The one way to create a counted object. The allocation tracker counts it, and its notification
/// is on when the call returns.
///
/// A Name, String or VrfName argument is left empty. A caller that still needs it passes a copy:
///     auto status = allocate<Status>(Name(name));
template <std::derived_from<PtrInterface> T, class... Arguments>
[[nodiscard]] Ptr<T> allocate(Arguments&&... arguments) {
  Ptr<T> object = Ptr<T>::adopt(new T(detail::taken(std::forward<Arguments>(arguments))...));
  if constexpr (std::is_same_v<decltype(&T::hasNotificationActiveIs), void (PtrInterface::*)(bool)>)
    object->PtrInterface::hasNotificationActiveIs(true);
  else
    object->hasNotificationActiveIs(true);
  return object;
}

}  // namespace Kiv
