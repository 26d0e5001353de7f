#pragma once

#include <cstdint>

#include "Pelto/Exception.h"

namespace Mem {

/// A record that was read has changed since.
struct VersionMismatchException : Pelto::Exception {
  using Exception::Exception;
  const char* name() const noexcept override { return "Mem::VersionMismatchException"; }
};

/// Names the word that changes with a record, and what it was. Readers hand it out.
struct CacheVersionAnchor {
  static constexpr std::uint32_t unset = 0xfffffffe;
  static constexpr std::uint32_t nowhere = 0xffffffff;

  std::uint32_t version = 0;
  std::uint32_t offset = unset;
  friend bool operator==(const CacheVersionAnchor&, const CacheVersionAnchor&) = default;
};

/// The same with the mapping that the word lies in.
struct VersionAnchor : CacheVersionAnchor {
  const char* base = nullptr;

  /// Throws a VersionMismatchException if the word has changed, or if that can't be told: the
  /// reader has another mapping by now, or a shorter one.
  void validate(const char* currentBase, std::uint32_t currentSize) const;
};

}  // namespace Mem
