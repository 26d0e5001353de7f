#pragma once

#include <array>
#include <type_traits>
#include <utility>

#include "Kiv/Builtin.h"
#include "Kiv/attribute/notify.h"

namespace Kiv::attribute {

/// The type whose record stands for a parameter: that of an entity for a handle to it.
template <class Parameter>
struct RecordedType {
  using Type = Parameter;
};
template <class Class>
struct RecordedType<Ptr<Class>> {
  using Type = std::remove_const_t<Class>;
};

/// Calls a member function, or a static one, for reflection. `of` finds out its types.
template <auto function>
struct GenericCall {
  using Call = decltype(AttributeAccess::call);
  using Set = decltype(AttributeAccess::set);

  template <class Owner, class Result, class... Parameters, bool isNoexcept>
  static constexpr Call of(Result (Owner::*)(Parameters...) const noexcept(isNoexcept)) {
    return call<Owner, Result, std::decay_t<Parameters>...>;
  }
  template <class Owner, class Result, class... Parameters, bool isNoexcept>
  static constexpr Call of(Result (Owner::*)(Parameters...) noexcept(isNoexcept)) {
    return call<Owner, Result, std::decay_t<Parameters>...>;
  }
  template <class Result, class... Parameters, bool isNoexcept>
  static constexpr Call of(Result (*)(Parameters...) noexcept(isNoexcept)) {
    return call<void, Result, std::decay_t<Parameters>...>;
  }
  template <class Owner, class Value>
  static constexpr Set setter(void (Owner::*)(Value)) {
    return [](void* owner, const void*, const void* value) {
      (ownerAt<Owner>(owner).*function)(valueAt<std::decay_t<Value>>(value));
    };
  }

 private:
  template <class Owner, class Result, class... Parameters>
  [[gnu::cold]] static Ptr<GenericIf> call(void* owner, const GenericAttributeOp& op,
                                           const GenericArguments& given) {
    const auto result = [&](const Parameters&... arguments) -> Result {
      if constexpr (std::is_void_v<Owner>)
        return function(arguments...);
      else
        return (ownerAt<Owner>(owner).*function)(arguments...);
    };
    const auto answer = [&]<std::size_t... i>(std::index_sequence<i...>)->Ptr<GenericIf> {
      const std::array<GenericIfImpl::Parameter, sizeof...(i)> expected = {
          {{op.attribute->arguments[i].name,
            &kivTypeOf<typename RecordedType<Parameters>::Type>()}...}};
      const GenericArguments arguments = GenericIfImpl::unwrapArguments(op, expected, given);
      const auto at = [&](std::size_t n) { return GenericIfImpl::valueAddress(arguments[n]); };
      if constexpr (std::is_void_v<Result>)
        return result(valueAt<Parameters>(at(i))...), nullptr;
      else
        return GenericIfImpl::wrapAttrValue(
            *op.attribute, addressOf(result(valueAt<Parameters>(at(i))...)), false);
    };
    return answer(std::index_sequence_for<Parameters...>());
  }
};

/// What a function answers: a constant, a derived attribute, a function, or a pointer to an entity.
/// `is` is its setter, if it has one.
template <auto function, auto... is>
struct Computed {
  static constexpr AttributeAccess access = [] {
    AttributeAccess made;
    made.call = GenericCall<function>::of(function);
    ((made.set = GenericCall<is>::setter(is)), ...);
    return made;
  }();
};

}  // namespace Kiv::attribute
