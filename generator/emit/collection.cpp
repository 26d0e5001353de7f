/*
 * Writes the code of attributes that hold many entries. The kinds share the patterns at the top:
 * describe(), for some kinds by way of pairs(), sets the holes that differ, the kind then
 * overrides what it has to, and observed() adds the notification and calls collection(), which
 * fills the patterns. Overrides must come after describe(), which would overwrite them, and before
 * the filling, which reads them. A set in a value skips observed(), and a table has a pattern of
 * its own.
 */
#include "generator/emit/attribute.h"

namespace schema {

namespace {

// What all collections have. Runtime is the runtime's name for their kind, Map for what they are
// stored in, Entry and Mapped are its parameters, and Result is what is found or removed. The
// members that differ are `new` and `is`.

constexpr std::string_view members = R"(
{entry}
using EntriesOf{X} = Kiv::{Map}<{Entry}, {KeyType}, {Mapped}>;
{all}
{Result} {x}({Key} key) const { return Attribute::{x}::get(*this, key); }
{new}
{virtual}{Result} {x}Del({Key} key) { return Attribute::{x}::remove(*this, key); }
{virtual}{Result} {x}Del(const EntriesOf{X}::Iterator& entry) { return Attribute::{x}::remove(*this, entry); }
void {x}DelAll() { Kiv::attribute::removeAll(*this, {x}_, [this](const auto& entry) { {x}Del(entry); }); }
{notify}
{increment}
{is}
)";

// The hole {first} ends with a comma and {last} starts with one, so that both can be empty. The
// Del function has two overloads, and byKey settles on the one that takes a key.
constexpr std::string_view accessor = R"(
using {x} = Kiv::attribute::{Runtime}<{first}&{T}::{x}_, &{T}::{x}Is, Kiv::attribute::byKey<{Key}>(&{T}::{x}Del){last}>;
)";

// The key is a copy: an observer may remove what has the given one, and others hear of it, too.
constexpr std::string_view notify = R"(
{virtual}void {x}Notify({KeyType} key) { Kiv::attribute::notify<Kiv::attribute::keyed(&NotifieeConst::on{X})>(*this, key); }
)";

constexpr std::string_view handlers = R"(
virtual void on{X}({Key}) {}
// These two are never called.
virtual void on{X}kivImmediate() {}
virtual void on{X}() {}
)";

constexpr std::string_view forwards = R"(
void on{X}({Key} key) override { changed({id}, &key); }
void on{X}() override { changed({id}); }
)";

AttributeCode collection(const Holes& holes) {
  AttributeCode code;
  // The generated DelAll calls Del with the entries one by one instead of clearing the map, so
  // that a virtual override sees the removals.
  code.members = filled(members, holes);
  code.field = filled("EntriesOf{X} {x}_;", holes);
  code.accessors = filled(accessor, holes);
  code.access = phrase("Attribute::{x}::access", holes);
  return code;
}

AttributeCode observed(Holes holes) {
  // Both holes are set first, because collection() fills the patterns in which they stand.
  holes["notify"] = filled(notify, holes);
  // What a kind has already put into {last} moves behind the notifier. With x = ports, a child
  // type C and its argument vlan, ', &C::vlan' becomes ', &T::portsNotify, &C::vlan'.
  holes["last"] = phrase(", &{T}::{x}Notify{last}", holes);
  AttributeCode code = collection(holes);
  code.handlers = filled(handlers, holes);
  code.forwards = filled(forwards, holes);
  return code;
}

void describe(Holes& holes, const char* runtime, const std::string& entry,
              const std::string& result) {
  holes["Runtime"] = runtime;
  holes["Map"] = "HashMap";
  holes["Entry"] = entry;
  // A lookup answers what the map is declared with, except for children, where childMap() sets
  // Mapped anew.
  holes["Mapped"] = holes["Result"] = result;
  holes["all"] = filled("const EntriesOf{X}& {x}() const noexcept { return {x}_; }", holes);
  // Naming a hole creates it with an empty text, so that a kind which has no use for it leaves
  // nothing in the patterns.
  for (const char* none : {"entry", "notify", "first", "last"}) holes[none];
}

// Entries that hold a key and a value.

constexpr std::string_view pair = R"(
struct {Entry} : Kiv::{EntryBase}<{Entry}, {KeyType}, {Mapped}> { using {EntryBase}::{EntryBase}; };
)";

void pairs(Holes& holes, const char* runtime, const std::string& value, const char* entryBase) {
  // For an attribute peers the entry's struct is called KivPeers.
  describe(holes, runtime, phrase("Kiv{X}", holes), value);
  holes["EntryBase"] = entryBase;
  holes["entry"] = filled(pair, holes);
  holes["new"] = filled(
      "Kiv::Ptr<{Entry}> new{X}({Key} key, {Value} value) "
      "{ return Attribute::{x}::create(*this, key, value); }",
      holes);
  holes["is"] = filled(
      "{virtual}void {x}Is({Key} key, {Value} value) { Attribute::{x}::set(*this, key, value); }",
      holes);
}

void counter(const Attribute& attribute, Holes& holes) {
  if (attribute.isCounter)
    holes["increment"] = filled(
        "{virtual}{Type} {x}Inc({Key} key, {Value} summand) "
        "{ return Attribute::{x}::add(*this, key, summand); }",
        holes);
}

}  // namespace

AttributeCode valueMap(const Attribute& attribute, Holes holes) {
  pairs(holes, "ValueMap", holes["Type"], "ValueEntry");
  counter(attribute, holes);
  return observed(holes);
}

// An entity answers copies of its values. Who walks the set of one must keep it.
constexpr std::string_view allOfValue = R"(
const EntriesOf{X}& {x}() const& noexcept { return {x}_; }
EntriesOf{X} {x}() && noexcept { return std::move({x}_); }
)";

AttributeCode setInValue(const Attribute&, Holes holes) {
  pairs(holes, "ValueMap", holes["Type"], "ValueEntry");
  // Called on a temporary value, this getter moves the set out and answers it by value, since a
  // reference would outlive its owner. It replaces the plain getter that describe() has set.
  holes["all"] = filled(allOfValue, holes);
  // Without observed(), {notify} and {last} stay empty, and there are no handlers or forwards.
  return collection(holes);
}

AttributeCode orderedMap(const Attribute& attribute, Holes holes) {
  pairs(holes, "ValueMap", holes["Type"], "RbTreeNode");
  counter(attribute, holes);
  // The entries are tree nodes, so the map must be a tree as well. pairs() has set HashMap, hence
  // this comes after it.
  holes["Map"] = "RbTreeMap";
  return observed(holes);
}

AttributeCode referenceMap(const Attribute&, Holes holes) {
  // The entries hold pointers to const entities, so nobody can change an entity through a lookup
  // here. {Value} stays as holesOf() made it, just as for a single reference.
  pairs(holes, "ReferenceMap", phrase("Kiv::Ptr<const {Type}>", holes), "ValueEntry");
  return observed(holes);
}

constexpr std::string_view element = R"(
struct {Entry} : Kiv::ElementEntry<{Entry}, {Type}, &{Type}::{keyField}> { using ElementEntry::ElementEntry; };
)";

AttributeCode elementMap(const Attribute& attribute, Holes holes) {
  // The element carries its own key, which the entry reads through {keyField}, so the functions
  // that create and set take the element alone.
  describe(holes, "ElementMap", phrase("Kiv{X}", holes), holes["Type"]);
  holes["keyField"] = attribute.keyField;
  holes["entry"] = filled(element, holes);
  holes["new"] = filled(
      "Kiv::Ptr<{Entry}> new{X}({Value} element) "
      "{ return Attribute::{x}::create(*this, element); }",
      holes);
  holes["is"] = filled(
      "{virtual}void {x}Is({Value} element) { Attribute::{x}::set(*this, element); }", holes);
  return observed(holes);
}

AttributeCode childMap(const Attribute& attribute, Holes holes) {
  // A child is its own entry, so {entry} stays empty and no struct is declared. Lookups and
  // removals answer a pointer, while the map is declared with the entity's type.
  describe(holes, "ChildMap", holes["Type"], phrase("Kiv::Ptr<{Type}>", holes));
  holes["Mapped"] = holes["Type"];
  holes["first"] = phrase("{id}, ", holes);
  holes["argument"] = holes["parameter"] = "";
  // The key is arguments[0], and checkKey lets at most one more through. With (name, vlan), the
  // generated functions take key and vlan and pass both on; with (name) alone, both holes stay
  // empty.
  if (attribute.arguments.size() > 1) {  // besides the key
    const Argument& further = attribute.arguments[1];
    holes["argument"] = ", " + further.name;
    holes["parameter"] = ", " + parameters({further}, *attribute.type);
    holes["last"] = phrase(", &{Type}::", holes) + further.name;
  }
  // Filled after {parameter} and {argument}, which stand in it.
  holes["new"] = filled(
      "Kiv::ValidPtr<{Type}> new{X}({Key} key{parameter}) "
      "{ return Attribute::{x}::create(*this, key{argument}); }",
      holes);
  holes["is"] = filled(
      "{virtual}{Created}<{Type}> {x}Is({Key} key{parameter}) "
      "{ return Attribute::{x}::set(*this, key{argument}); }",
      holes);
  return observed(holes);
}

// There is no lookup by key among these members: callers get the map itself. Removal answers the
// record by value, and creation answers nothing.
constexpr std::string_view tableMembers = R"(
using EntriesOf{X} = KivKlast::KivKlastMap<{Type}, {KeyType}, &{Type}::{keyField}>;
EntriesOf{X}& {x}() noexcept { return {x}_; }
const EntriesOf{X}& {x}() const noexcept { return {x}_; }
void new{X}({Value} record) { Attribute::{x}::create(*this, record); }
{virtual}{Type} {x}Del({Key} key) { return Attribute::{x}::remove(*this, key); }
{virtual}{Type} {x}Del(const EntriesOf{X}::Iterator& record) { return Attribute::{x}::remove(*this, record); }
void {x}DelAll() { Kiv::attribute::removeAll(*this, {x}_, [this](const auto& record) { {x}Del(record); }); }
void {x}Commit(const {Type}*) { Attribute::{x}::commit(*this); }
{virtual}void {x}Notify(const {KeyType}&) { Attribute::{x}::changed(*this); }
{virtual}void {x}NotifyCollection() {}
{virtual}void {x}Is({Value} record) { Attribute::{x}::set(*this, record); }
)";

// A table brings no handlers or forwards for observers. Its {Type} must be packed, which
// checkValue sees to before any code is written.
AttributeCode table(const Attribute& attribute, Holes holes) {
  holes["keyField"] = attribute.keyField;
  AttributeCode code;
  code.members = filled(tableMembers, holes);
  code.field = filled("EntriesOf{X} {x}_;", holes);
  code.accessors = filled(
      "using {x} = KivKlast::Table<&{T}::{x}_, &{T}::{x}Is, "
      "Kiv::attribute::byKey<{Key}>(&{T}::{x}Del)>;",
      holes);
  code.access = phrase("Attribute::{x}::access", holes);
  return code;
}

}  // namespace schema
