#include "types/Pattern.h"

// So that the test schema's types can arrive.
static const bool areTypesKnown = [] {
  for (const Kiv::KivType* type : types::Pattern) Kiv::typeNodeIs(type);
  return true;
}();
