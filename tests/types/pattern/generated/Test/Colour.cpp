// Made from the schema Pattern. Changes belong there.
#include "Test/Colour.h"

#include "Kiv/attribute/Computed.h"
#include "Kiv/attribute/Field.h"
#include "Kiv/newEntity.h"
#include "Kiv/reflection/hooks.h"
#include "types/imported.h"

namespace Test {

namespace {
// Builds the type record of Colour from its name and its three enumerators, whose values are 0, 1
// and 2. kivTypeOf(Colour) in the header returns this record, so an enumerator added there needs
// an entry here too.
[[gnu::section(".kiv.type")]] constexpr char nameOfColour[] = "Test::Colour";
constexpr Kiv::KivAttr enumeratorsOfColour[] = {
    Corvel::enumerator("red", Colour::red),
    Corvel::enumerator("green", Colour::green),
    Corvel::enumerator("blue", Colour::blue),
};
}  // namespace

constinit const Kiv::KivType _kivType_Colour =
    Corvel::enumerationType(nameOfColour, enumeratorsOfColour);

}  // namespace Test
