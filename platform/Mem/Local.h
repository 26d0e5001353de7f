#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

namespace Mem {

enum class Mode { writer, reader };

/// A region of this process's memory that can grow and shrink. Whoever resizes it finds the
/// contents at the new base.
class Local {
 public:
  static constexpr char HEAP[] = "heap";
  static constexpr char ANONYMOUS[] = "anonymous";

  Local() = default;
  Local(const Local&) = delete;
  virtual ~Local() { detach(); }

  /// Null on failure, here and below. reason() then says why, and the region is as it was.
  char* attach(std::uint32_t size);
  char* resize(std::uint32_t size);
  void detach() noexcept;

  char* base() const noexcept { return base_; }
  /// How much can be used: whole pages, unless it is heap memory.
  std::uint32_t memSize() const noexcept { return size_; }
  const std::string& reason() const noexcept { return reason_; }
  virtual const char* getFilename() const { return usesHeap_ ? HEAP : ANONYMOUS; }

  /// Before attach(): takes the memory from the heap, where tools for it look for errors.
  void useHeapIs(bool usesHeap) noexcept { usesHeap_ = usesHeap; }
  /// Before attach(): ends the process as soon as resize() or detach() finds that something has
  /// written behind heap memory.
  void enableHeapCheck() noexcept { checksHeap_ = true; }

  /// For tests: lets each resize move the region, and nothing else come to where it was.
  static void alwaysMovesIs(bool alwaysMoves) noexcept { alwaysMoves_ = alwaysMoves; }

 protected:
  char* fail(const char* operation);
  /// Gives the mapping another size, at another place if need be.
  char* remap(std::uint32_t size);

  inline static bool alwaysMoves_ = false;

  char* base_ = nullptr;
  std::uint32_t size_ = 0;
  std::string reason_;

 private:
  char* remapHeap(std::uint32_t wanted);

  void checkHeap() const noexcept;

  bool usesHeap_ = false;
  bool checksHeap_ = false;
};

}  // namespace Mem
