#pragma once

#include <array>
#include <string_view>

#include "Kiv/Entity.h"
#include "Kiv/GenericIfValue.h"

namespace Kiv {

/// The record of a type that doesn't bring its own: numbers, texts, the value types of other
/// libraries, and the root of all entities. A value type needs no more for it than its == and the
/// functions of Kiv/text.h.
template <class T>
struct Builtin {
  static const KivType _kivType;
};
template <>
const KivType Builtin<Entity>::_kivType;

/// The record of any type:
///     const KivAttr attribute = {.name = "vlanId", .type = &kivTypeOf<Bridging::VlanId>(), …};
template <class T>
constexpr const KivType& kivTypeOf() noexcept {
  static_assert(sizeof(T) > 0, "An incomplete type's record can't be found");
  if constexpr (requires { T::_kivType; })
    return T::_kivType;
  else if constexpr (requires { kivTypeOf(T()); })
    return kivTypeOf(T());  // an enumeration's, from its own namespace
  else
    return Builtin<T>::_kivType;
}

/// A copy of the value for reflection, or a handle to the entity. A literal is a String.
template <class T>
requires(!std::is_pointer_v<T>) Ptr<GenericIf> genericIf(const T& value) {
  return kivTypeOf<T>().genericIf(&value, false);
}
Ptr<GenericIf> genericIf(const char* text);
Ptr<GenericIf> genericIf(Entity* entity);
Ptr<GenericIf> genericIf(const Entity* entity);
/// Reads a value from what strRep() has written of one. An attribute's record has the type:
///     config->set("ttl", {genericIfFromStrRep(*config->type().attribute("ttl")->type, "64")});
/// Of typed text, numbers, True and False go this way. Where strRep() has quotes, as for addresses
/// and enumerators, set() takes genericIf(text).
Ptr<GenericIf> genericIfFromStrRep(const KivType& type, const String& text);

/// The value, of exactly this type: a type error otherwise. It lives as long as its holder.
template <class T>
const T& valueOf(const GenericIf& holder) {
  return *static_cast<const T*>(holder.voidPtrIs(&kivTypeOf<T>()));
}

namespace detail {

/// The type's name with its namespaces, cut out of how the compiler names this function.
template <class T>
constexpr auto qualifiedName() {
  constexpr std::string_view function = __PRETTY_FUNCTION__;
  constexpr std::size_t start = function.find("T = ") + 4;
  constexpr std::string_view name =
      function.substr(start, function.find_first_of(";]", start) - start);
  std::array<char, name.size() + 1> characters{};
  name.copy(characters.data(), name.size());
  return characters;
}
template <class T>
inline constexpr auto nameStorage = qualifiedName<T>();

template <class T>
inline constexpr const char* typeName = nameStorage<T>.data();
template <>
inline constexpr const char* typeName<std::uint8_t> = "U8";
template <>
inline constexpr const char* typeName<std::uint16_t> = "U16";
template <>
inline constexpr const char* typeName<std::uint32_t> = "U32";
template <>
inline constexpr const char* typeName<std::uint64_t> = "U64";

}  // namespace detail

template <class T>
constinit const KivType Builtin<T>::_kivType = {
    .name = detail::typeName<T>,
    .size = sizeof(T),
    .kind = KivType::valueKind,
    .FromPtrInterface = GenericIfImpl::GenericIfValue<T>::FromVoidPointer,
    .FromStrRep = GenericIfImpl::GenericIfValue<T>::FromStrRep,
    .genericIfAttributeOp = GenericIfImpl::GenericIfValue<T>::attributeOp,
};

// These are in the library, so that not every user's object file has them.
extern template struct Builtin<bool>;
extern template struct Builtin<std::uint8_t>;
extern template struct Builtin<std::uint16_t>;
extern template struct Builtin<std::uint32_t>;
extern template struct Builtin<std::uint64_t>;
extern template struct Builtin<double>;
extern template struct Builtin<String>;
extern template struct Builtin<Name>;

}  // namespace Kiv
