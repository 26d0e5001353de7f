/*
 * Raises the range error that says what was expected, quoting at most 40 characters of what was
 * found.
 */
#include "Corvel/text.h"

namespace Corvel {

void throwExpected(const char* expected, const Kiv::String& found) {
  constexpr std::size_t shown = 40;
  Kiv::throwRangeException(Kiv::format("expected %s, found \"%s\"", Kiv::String(expected),
                                       Kiv::String(found.view().substr(0, shown))));
}

}  // namespace Corvel
