#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "Kiv/AttributeAccess.h"
#include "Kiv/NboAttrLog/AnyValue.h"

namespace Kiv::NboAttrLog {

/// An attribute that travels.
struct Row {
  const KivAttr* attribute;
  const AttributeAccess* access;
  bool isCollection;
  bool isOrdered;    // as it is walked and sent, by key
  bool isElement;    // a value that holds its own key
  bool isChild;      // or several
  bool isReference;  // or several, to entities that are owned elsewhere
  bool isText;       // or several, which travel in pieces if they are long

  AttributeId id() const noexcept { return static_cast<AttributeId>(attribute->id); }

  /// How the key of an entry is kept. A single value has null for a key, and an empty text.
  std::string keptKey(const void* key) const {
    return key ? encoded(*access->key, key) : std::string();
  }
  /// Calls `use` with the address of the key that was kept.
  template <class Use>
  void withKey(const std::string& kept, const Use& use) const {
    if (isCollection)
      withDecoded(*access->key, kept, use);
    else
      use(nullptr);
  }
};

/// The place of an attribute's row and, in a collection, the key as it is kept.
using Entry = std::pair<std::size_t, std::string>;

/// The bit of a row in the words that mark some of them.
constexpr std::uint64_t bit(std::size_t place) noexcept { return std::uint64_t{1} << place; }

/// The attributes of a type that travel, with those of its bases: in ascending order of their
/// identifiers, which is that in which they are sent.
class Layout {
 public:
  /// As many have a bit().
  static constexpr std::size_t mostRows = 64;
  static constexpr std::size_t none = mostRows;

  /// It is made once, and stays.
  static const Layout& of(const KivType& type);

  std::span<const Row> rows() const noexcept { return rows_; }
  /// The place of the attribute with this identifier, or none.
  std::size_t rowOf(AttributeId id) const noexcept {
    const auto place = static_cast<std::uint32_t>(id) - firstId;
    return place < rowOfId_.size() ? rowOfId_[place] : none;
  }

 private:
  static constexpr std::uint32_t firstId = 256;

  explicit Layout(const KivType& type);
  void addLevel(const KivType& type);

  std::vector<Row> rows_;
  std::vector<std::uint8_t> rowOfId_;
};

/// Writes what it takes to construct an entity like this one.
void writeArguments(OutHandle out, const Entity& entity);

/// How to reach the attribute of this name, or null.
const AttributeAccess* accessOf(const KivType& type, std::string_view attribute);

}  // namespace Kiv::NboAttrLog
