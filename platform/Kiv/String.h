#pragma once

#include <cstdint>
#include <iosfwd>
#include <string_view>

#include "Kiv/AllocTrackTypeInfo.h"
#include "Kiv/Ptr.h"
#include "Kiv/ReferenceWord.h"
#include "Kiv/hash.h"

namespace Kiv {

/// A counted pointer to immutable characters: copying it copies no text. A string that was moved
/// from holds no data, and reads as the empty one.
class String {
 public:
  class Data;
  class IteratorConst;

  String();
  /// A null text gives the empty string.
  String(const char* text);
  explicit String(std::string_view text);
  /// A text of this length whose characters `fill(char*)` writes.
  template <class Fill>
  static String filled(std::uint32_t length, Fill fill);
  String(const String&) noexcept = default;
  String(String&&) noexcept = default;
  String& operator=(const String&) noexcept = default;
  String& operator=(String&&) noexcept = default;

  std::uint32_t length() const noexcept;
  bool empty() const noexcept { return length() == 0; }
  /// Ends with a NUL character behind the last one.
  const char* characters() const noexcept;
  std::string_view view() const noexcept { return {characters(), length()}; }
  const Data* data() const noexcept { return data_.get(); }
  std::uint32_t hash() const noexcept { return paulHsiehHash(characters(), length()); }

  IteratorConst begin() const;
  IteratorConst end() const;

  String operator+(const String& tail) const;
  String operator+(const char* tail) const { return *this + String(tail); }
  friend String operator+(const char* head, const String& tail) { return String(head) + tail; }

  friend bool operator==(const String& a, const String& b) noexcept;
  friend bool operator<(const String& a, const String& b) noexcept;
  friend std::ostream& operator<<(std::ostream& out, const String& text);

 private:
  static Data* emptyData() noexcept;
  static std::uint32_t checkedLength(std::size_t length);

  Ptr<Data> data_;
};

/// Header of the characters, which follow it in the same memory.
class String::Data {
 public:
  static Data* create(std::uint32_t length);

  std::uint32_t length() const noexcept { return length_; }
  const char* characters() const noexcept { return reinterpret_cast<const char*>(this + 1); }
  char* characters() noexcept { return reinterpret_cast<char*>(this + 1); }
  std::string_view view() const noexcept { return {characters(), length_}; }

  std::uint32_t references() const noexcept { return references_.count(); }
  void referencesInc() const noexcept { references_.increment(); }
  std::uint32_t referencesDec() const noexcept {
    const std::uint32_t left = references_.decrement();
    if (left == 0) free();
    return left;
  }

  static AllocTrackTypeInfo::Record kivAllocTrackTypeInfo_;

 private:
  friend class String;
  explicit constexpr Data(std::uint32_t length) noexcept : length_(length) {}
  [[gnu::noinline]] void free() const noexcept;

  mutable ReferenceWord references_;
  std::uint32_t length_;
};

/// Reads a string's characters, which it keeps alive.
class String::IteratorConst {
 public:
  IteratorConst();
  IteratorConst(const String& text, std::uint32_t position);

  char operator*() const noexcept { return data_->characters()[position_]; }
  IteratorConst& operator++() noexcept { return *this += 1; }
  IteratorConst& operator+=(std::uint32_t characters) noexcept {
    position_ += characters;
    return *this;
  }
  std::uint32_t position() const noexcept { return position_; }
  /// The characters from here to `end`, an iterator of the same string.
  std::string_view viewTo(const IteratorConst& end) const noexcept {
    return data_->view().substr(position_, end.position_ - position_);
  }

  friend bool operator==(const IteratorConst& a, const IteratorConst& b) noexcept {
    return a.data_ == b.data_ && a.position_ == b.position_;
  }

 private:
  Ptr<const Data> data_;
  std::uint32_t position_;
};

/// The name of an entity.
class Name : public String {
 public:
  using String::String;
  Name() = default;
  Name(String text) noexcept : String(std::move(text)) {}
};

template <class Fill>
String String::filled(std::uint32_t length, Fill fill) {
  String text;
  if (length > 0) {
    text.data_ = Ptr<Data>::adopt(Data::create(length));
    fill(text.data_->characters());
  }
  return text;
}

inline std::uint32_t String::length() const noexcept { return data_ ? data_->length() : 0; }
inline const char* String::characters() const noexcept { return data_ ? data_->characters() : ""; }
inline String::IteratorConst String::begin() const { return {*this, 0}; }
inline String::IteratorConst String::end() const { return {*this, length()}; }
inline bool operator==(const String& a, const String& b) noexcept {
  return a.data_ == b.data_ || a.view() == b.view();
}
inline bool operator<(const String& a, const String& b) noexcept { return a.view() < b.view(); }

}  // namespace Kiv
