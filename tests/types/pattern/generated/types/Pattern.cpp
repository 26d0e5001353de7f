// Made from the schema Pattern. Changes belong there.
#include "types/Pattern.h"

#include "Kiv/Builtin.h"
#include "Test/Bag.h"
#include "Test/Bay.h"
#include "Test/Card.h"
#include "Test/Code.h"
#include "Test/Colour.h"
#include "Test/Device.h"
#include "Test/Host.h"
#include "Test/Log.h"
#include "Test/Meter.h"
#include "Test/Part.h"
#include "Test/Place.h"
#include "Test/Rack.h"
#include "Test/Sample.h"
#include "Test/Switch.h"

namespace types {

// The length is written here and in the header and must change in both. With fewer entries than 15
// the rest would be null pointers, and with more the code would not compile. The header's extern
// gives the array external linkage, which a const at namespace scope otherwise lacks.
constinit const Kiv::KivType* const Pattern[15] = {
    &Kiv::kivTypeOf<Test::Colour>(),
    &Kiv::kivTypeOf<Test::Place>(),
    &Kiv::kivTypeOf<Test::Code>(),
    &Kiv::kivTypeOf<Test::Sample>(),
    &Kiv::kivTypeOf<Test::Part>(),
    &Kiv::kivTypeOf<Test::Part::Shape>(),
    &Kiv::kivTypeOf<Test::Device>(),
    &Kiv::kivTypeOf<Test::Card>(),
    &Kiv::kivTypeOf<Test::Host>(),
    &Kiv::kivTypeOf<Test::Log>(),
    &Kiv::kivTypeOf<Test::Switch>(),
    &Kiv::kivTypeOf<Test::Bag>(),
    &Kiv::kivTypeOf<Test::Rack>(),
    &Kiv::kivTypeOf<Test::Bay>(),
    &Kiv::kivTypeOf<Test::Meter>(),
};

}  // namespace types
