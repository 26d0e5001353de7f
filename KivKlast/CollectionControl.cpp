/*
 * Lets reflection call a table's control functions by name, and describes the type of its mode.
 * One list of functions is the source: from it two parallel arrays are computed at compile time,
 * one with names, ids, results and arguments, the other with the code that makes the call. The
 * class description at the end joins them. A call then runs through a const method of the control
 * to table(), and from there into the table itself.
 */
#include "KivKlast/CollectionControl.h"

#include <array>

#include "Kiv/Builtin.h"
#include "Kiv/attribute/Computed.h"
#include "Kiv/reflection/hooks.h"

namespace Klast {

namespace {
// A tool gives the mode of init() by these names, for example "reader".
constexpr Kiv::KivAttr enumerators[] = {
    Corvel::enumerator("writer", KlastType::writer),
    Corvel::enumerator("shadow", KlastType::shadow),
    Corvel::enumerator("reader", KlastType::reader),
    Corvel::enumerator("keyshadow", KlastType::keyshadow),
};
}  // namespace

constinit const Kiv::KivType _kivType_KlastType =
    Corvel::enumerationType("Klast::KlastType", enumerators);

}  // namespace Klast

namespace KivKlast {

// It hands out a changeable table from a const control, because a control is only a handle: its
// methods are const even where they change the table.
Klast::ControlBase& CollectionControl::table() const {
  if (!table_) Kiv::throwRangeException("a KivKlast::CollectionControl without a table");
  return *table_;
}

Kiv::String valueToStrep(const CollectionControl& control) {
  // A control without a table is written as an empty string; asking table() for its name would
  // throw, and so would printing it.
  return valueToStrep(control == CollectionControl() ? Kiv::String()
                                                     : Kiv::String(control.table().name()));
}
CollectionControl sequenceToValue(Kiv::String::IteratorConst&, const Kiv::String::IteratorConst&,
                                  CollectionControl*) {
  Kiv::throwRangeException("a KivKlast::CollectionControl can't be made from a text");
}
std::ostream& operator<<(std::ostream& out, const CollectionControl& control) {
  return out << valueToStrep(control);
}

namespace {

using Control = CollectionControl;

struct Function {
  const char* name;
  const Kiv::KivType* result;
  const Kiv::AttributeAccess* access;
  const Kiv::KivArgument* arguments;
};

// Matches const members only, so a non-const function in the list below doesn't compile. A void
// function has a null result type.
template <class Result, class... Parameters>
constexpr const Kiv::KivType* resultOf(Result (Control::*)(Parameters...) const) {
  if constexpr (std::is_void_v<Result>)
    return nullptr;
  else
    return &Kiv::kivTypeOf<Result>();
}

template <auto function>
constexpr Function named(const char* name, const Kiv::KivArgument* arguments = nullptr) {
  return {name, resultOf(function), &Kiv::attribute::Computed<function>::access, arguments};
}

// Names and types are plain text that the compiler doesn't compare with init(), so both must be
// changed together. Only a pointer to the list is kept, without a length; the empty last entry
// marks its end.
constexpr Kiv::KivArgument ofInit[] = {
    {"mode", "Klast::KlastType"}, {"localMem", "bool"}, {"maxSize", "U32"}, {}};
constexpr Kiv::KivArgument isOn[] = {{"isOn", "bool"}, {}};
constexpr Kiv::KivArgument seconds[] = {{"seconds", "double"}, {}};
constexpr Kiv::KivArgument items[] = {{"items", "U32"}, {}};
constexpr Kiv::KivArgument readerName[] = {{"readerName", "Kiv::String"}, {}};

// The position decides the id: init, at 0, gets 2 and cleanupAndDetach, at 2, gets 4. An entry put
// in the middle shifts the ids of those behind it.
constexpr Function functions[] = {
    named<&Control::init>("init", ofInit),
    named<&Control::initialized>("initialized"),
    named<&Control::cleanupAndDetach>("cleanupAndDetach"),
    named<&Control::cleanup>("cleanup"),
    named<&Control::rootPath>("rootPath"),
    named<&Control::klastName>("klastName"),
    named<&Control::validate>("validate"),
    named<&Control::validateFiles>("validateFiles"),
    named<&Control::mountStatus>("mountStatus"),
    named<&Control::mode>("mode"),
    named<&Control::sequence>("sequence"),
    named<&Control::fenixId>("fenixId"),
    named<&Control::owner>("owner"),
    named<&Control::controlDetach>("controlDetach"),
    named<&Control::maxSize>("maxSize"),
    named<&Control::capacity>("capacity"),
    named<&Control::notifying>("notifying", isOn),
    named<&Control::yieldTimeIs>("yieldTimeIs", seconds),
    named<&Control::sampleIs>("sampleIs", items),
    named<&Control::tryAttach>("tryAttach"),
    named<&Control::clientQuiesced>("clientQuiesced", readerName),
    named<&Control::quiesced>("quiesced"),
    named<&Control::advertiseCollectionReady>("advertiseCollectionReady"),
};

constexpr auto attributes = [] {
  std::array<Kiv::KivAttr, std::size(functions)> made;
  for (std::size_t i = 0; i != made.size(); ++i)
    made[i] = {.name = functions[i].name,
               .id = static_cast<std::intptr_t>(i) + 2,
               .owner = &Control::_kivType,
               .type = functions[i].result,
               .arguments = functions[i].arguments,
               .flags = 0x101000ff};
  return made;
}();

// Copied into one array in the order of `attributes`, since entry i here makes the call that entry
// i there describes.
constexpr auto access = [] {
  std::array<Kiv::AttributeAccess, std::size(functions)> made;
  for (std::size_t i = 0; i != made.size(); ++i) made[i] = *functions[i].access;
  return made;
}();

using Holder = Kiv::GenericIfImpl::GenericIfValue<Control>;

}  // namespace

// The attributes point back to this object as their owner. Constant initialization settles both
// before any constructor of a static object runs.
constinit const Kiv::KivClass CollectionControl::_kivType = {
    {
        .name = "KivKlast::CollectionControl",
        .size = sizeof(CollectionControl),
        .attributes = attributes.data(),
        .attributeCount = attributes.size(),
        .kind = Kiv::KivType::valueKind,
        .FromPtrInterface = Holder::FromVoidPointer,
        .FromStrRep = Holder::FromStrRep,
        .genericIfAttributeOp = Kiv::reflection::attributeOp<Control>,
    },
    access.data(),
};

}  // namespace KivKlast
