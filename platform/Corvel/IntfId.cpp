#include "Corvel/IntfId.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <charconv>
#include <string>

namespace Corvel {

// An identifier holds a name from its top bits down, and is 0 behind it. The name is cut into
// words, each with the number behind it; the order of identifiers is that of words, then numbers.
// - A word is 3 bits: its place in `words`, or `spelled`. In that case 6 bits for each character
//   follow, its place in `characters`, and 6 bits of 0.
// - A number is 5 bits that say how many bits it has, and then those. Where there is no number,
//   they say 0. A leading zero is a number of its own.
//
// pack() drops what doesn't fit or has no place. That shows when the bits are unpacked.

namespace {

constexpr std::string_view words[] = {"",         ".",          "/",           "Ethernet",
                                      "Loopback", "Management", "Port-Channel"};
constexpr std::uint64_t spelled = std::size(words);
constexpr char characters[64] = "\0-./:ABCDEFGHIJKLMNOPQRSTUVWXYZ_abcdefghijklmnopqrstuvwxyz";
constexpr std::string_view digits = "0123456789";

std::uint64_t pack(std::string_view name) {
  std::uint64_t bits = 0;
  std::int64_t room = 64;
  const auto add = [&](std::uint64_t value, int width) {
    room -= width;
    if (room > -64) bits |= room >= 0 ? value << room : value >> -room;
  };
  const auto take = [&](std::size_t length) {
    const std::string_view taken = name.substr(0, length);
    name.remove_prefix(taken.size());
    return taken;
  };
  while (!name.empty()) {
    const std::string_view word = take(name.find_first_of(digits));
    const std::uint64_t place = std::ranges::find(words, word) - words;
    add(place, 3);
    if (place == spelled) {
      for (const char character : word)
        add(std::ranges::find(characters, character) - characters, 6);
      add(0, 6);
    }
    const std::string_view text = take(name.starts_with('0') ? 1 : name.find_first_not_of(digits));
    std::uint64_t number = 0;
    std::from_chars(text.data(), text.data() + text.size(), number);
    const int width = text.empty() ? 0 : std::bit_width(number | 1);
    add(width, 5);
    add(number, width);
  }
  return bits;
}

std::string unpack(std::uint64_t bits) {
  const auto next = [&](std::uint64_t width) {
    const std::uint64_t value = bits >> (64 - width);
    bits <<= width;
    return value;
  };
  std::string name;
  while (bits != 0) {
    if (const std::uint64_t place = next(3); place != spelled)
      name += words[place];
    else
      while (const std::uint64_t letter = next(6)) name += characters[letter];
    if (const std::uint64_t width = next(5)) name += std::to_string(next(width));
  }
  return name;
}

std::atomic<std::uint32_t> refused = 0;

}  // namespace

IntfId::IntfId(const Kiv::String& name) : Number(pack(name.view())) {
  if (unpack(value()) != name.view())
    Kiv::throwExpected("an interface name that fits into 8 bytes", name.view());
}

IntfId::IntfId(Kiv::NboAttrLog::In* in, Kiv::StreamBogon bogon) : Number(in, bogon) {
  if (pack(unpack(value())) == value()) return;
  refused.fetch_add(1, std::memory_order_relaxed);
  Kiv::throwRangeException(
      Kiv::format("no interface name packs to the identifier %s", Kiv::valueToStrep(value())));
}

IntfId::operator Kiv::String() const { return Kiv::String(unpack(value())); }

std::uint32_t IntfId::refusedCount() noexcept { return refused.load(std::memory_order_relaxed); }

}  // namespace Corvel
