/*
 * Makes the storage of counted texts: one block holds a header, the characters and a closing NUL.
 * Construction from text and operator+ check the length, then filled() takes a block from
 * Data::create() and writes into it; Data::free() gives it back when the last handle goes. Texts
 * of length 0 share one static block instead.
 */
#include "Kiv/String.h"

#include <cstddef>
#include <cstring>
#include <limits>
#include <new>
#include <ostream>

namespace Kiv {

AllocTrackTypeInfo::Record String::Data::kivAllocTrackTypeInfo_ = nullptr;

String::String() : data_(emptyData()) {}

String::String(const char* text) : String(std::string_view(text ? text : "")) {}

String::String(std::string_view text)
    : String(filled(checkedLength(text.size()),
                    [&](char* characters) { std::memcpy(characters, text.data(), text.size()); })) {
}

std::uint32_t String::checkedLength(std::size_t length) {
  if (length >= std::numeric_limits<std::uint32_t>::max())
    throwRangeException("String::length > 4294967294 not allowed");
  return static_cast<std::uint32_t>(length);
}

String String::operator+(const String& tail) const {
  if (empty()) return tail;
  if (tail.empty()) return *this;
  // Added as std::size_t: where that has 64 bits, two texts of 3000000000 reach the check as
  // 6000000000, not wrapped to 1705032704.
  return filled(checkedLength(std::size_t{length()} + tail.length()), [&](char* characters) {
    std::memcpy(characters, this->characters(), length());
    std::memcpy(characters + length(), tail.characters(), tail.length());
  });
}

std::ostream& operator<<(std::ostream& out, const String& text) { return out << text.view(); }

// The empty text lies in static memory. Its first count is never dropped, so it is never freed.
String::Data* String::emptyData() noexcept {
  struct Text {
    Data data{0};
    char end = '\0';
  };
  // characters() looks right behind the header, so the NUL must lie exactly there.
  static_assert(offsetof(Text, end) == sizeof(Data));
  static constinit Text text;
  return &text.data;
}

String::Data* String::Data::create(std::uint32_t length) {
  AllocTrackTypeInfo::trackAllocation(&kivAllocTrackTypeInfo_, typeid(Data), sizeof(Data));
  void* memory;
  try {
    memory = ::operator new (sizeof(Data) + std::size_t{length} + 1);
  } catch (...) {
    // Takes back the record made above, as there is no block to be freed later.
    AllocTrackTypeInfo::trackDeallocation(kivAllocTrackTypeInfo_);
    throw;
  }
  Data* data = new (memory) Data(length);
  data->characters()[length] = '\0';
  return data;
}

void String::Data::free() const noexcept {
  AllocTrackTypeInfo::trackDeallocation(kivAllocTrackTypeInfo_);
  ::operator delete(const_cast<Data*>(this));
}

String::IteratorConst::IteratorConst() : IteratorConst(String(), 0) {}

// A moved-from string has no data; the shared empty text stands in, so reading needs no null
// check.
String::IteratorConst::IteratorConst(const String& text, std::uint32_t position)
    : data_(text.data_ ? text.data_.get() : emptyData()), position_(position) {}

}  // namespace Kiv
