#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <string>

#include "Klast/RootPath.h"
#include "Klast/files/SlotLink.h"
#include "Mem/SharedMemWrapper.h"

namespace Klast {

/// The file "buckets": a header, and the links with which the buckets begin. What the writer and
/// the readers of a table have in common.
class BucketTable {
 public:
  struct Header {
    std::array<char, 8> magic;
    std::uint32_t version;
    std::uint32_t fenix;     // the writer that formatted the file
    Mem::VerU32 numBuckets;  // changes while readers look
    std::uint32_t pid;
    std::uint32_t reserved;

    /// Fills in a new file's header and its first buckets, which lie behind it and are empty.
    void format(std::uint32_t fenixId);
    /// Whether a file of this size can have this header; `reason` then says why not. Any writer's
    /// will do if `wanted` is 0.
    bool validate(Pelto::Platform::DebugHandler& handler, std::uint32_t fileSize,
                  std::uint32_t wanted, std::string& reason) const;
    void trace(Pelto::Platform::DebugHandler& handler) const;
  };

  /// How long the file is with so many buckets.
  static constexpr std::uint64_t size(std::uint64_t buckets) noexcept {
    return sizeof(Header) + buckets * sizeof(SlotLink);
  }

  static constexpr Mem::VerU32 Header::*countWord = &Header::numBuckets;

  void detach();

 protected:
  BucketTable(Pelto::Platform::DebugHandler& handler, const RootPath& path, bool localMem)
      : handler_(handler), path_(path), region_(handler, path, "buckets", localMem) {}
  BucketTable(const BucketTable&) = delete;
  ~BucketTable() = default;

  bool isSound(const Header& header, std::uint32_t fileSize, std::uint32_t fenixId,
               std::string& reason) const {
    return header.validate(handler_, fileSize, fenixId, reason);
  }
  SlotLink* links() const noexcept { return reinterpret_cast<SlotLink*>(header_ + 1); }

  Pelto::Platform::DebugHandler& handler_;
  const RootPath& path_;
  Mem::SharedMemWrapper region_;
  Header* header_ = nullptr;  // where it is mapped
};
static_assert(offsetof(BucketTable::Header, numBuckets) == 16 && sizeof(BucketTable::Header) == 32);

}  // namespace Klast
