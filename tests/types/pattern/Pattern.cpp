#include "Test/Code.h"
#include "Test/Device.h"
#include "Test/Host.h"
#include "Test/Meter.h"
#include "Test/Part.h"
#include "Test/Place.h"
#include "Test/Sample.h"

// What the schema leaves to be written by hand.
namespace Test {

std::uint32_t Place::hash() const { return std::uint32_t{row_} << 16 | column_; }

std::uint32_t Code::twice() const { return 2u * value_; }
std::uint32_t Code::hash() const { return value_; }

void Sample::reset() { countIs(0); }

bool Part::isBeside(const Part& other) const { return place_.row() == other.place_.row(); }

void Device::follow(const Kiv::Ptr<const Device>& other) {
  if (other) speedIs(other->speed());
}
bool Device::isFast() const { return speed_ >= fastSpeed(); }
void Device::isFastIs(bool value) { speedIs(value ? fastSpeed() : 0); }

std::uint32_t Host::cardCount() const { return card_.count(); }
std::uint32_t Host::sum(std::uint16_t a, std::uint16_t b) const { return std::uint32_t{a} + b; }
void Host::reset() { memberDelAll(); }

KivKlast::CollectionControl Meter::sampleControl() const { return {this, sample_}; }

}  // namespace Test
