#include "Kiv/reflection/dump.h"

#include <algorithm>
#include <string>

#include "Kiv/Builtin.h"

namespace Kiv {

namespace {

using Object = Ptr<const GenericIf>;

class Dump {
 public:
  /// Goes on behind the object's own line, with its attributes on lines of their own.
  void object(const Object& object) {
    const KivType& type = object->type();
    text_ += type.name;
    // What all entities have is said by the place in the tree, except for the name.
    const std::size_t common = type.isEntity() ? kivTypeOf<Entity>().attributeCount : 0;
    if (common > 0) name(valueOf<Name>(*object->get("name")));
    indentation_ += 2;
    for (const KivAttr& attribute : type.allAttributes().subspan(common))
      if (isPrinted(attribute, type)) this->attribute(object, attribute);
    indentation_ -= 2;
  }

  String text() const { return String(text_ + '\n'); }

 private:
  // Not what is computed. Of an entity only what other processes have too: no plain pointers, and
  // no tables in shared memory.
  static bool isPrinted(const KivAttr& attribute, const KivType& type) {
    if (attribute.flags & KivAttr::streamed) return true;
    const bool isElsewhere = attribute.flags & (KivAttr::entity | KivAttr::collection);
    return attribute.flags & KivAttr::stored && !(type.isEntity() && isElsewhere);
  }

  void attribute(const Object& object, const KivAttr& attribute) {
    line(attribute.name);
    if (!(attribute.flags & KivAttr::collection))
      return value(attribute, object->get(attribute.name));
    indentation_ += 2;
    for (GenericIf::Iterator i(object, attribute.name); i; ++i) {
      line(i.key()->strRep().view());
      value(attribute, i.value());
    }
    indentation_ -= 2;
  }

  // A value's text leaves out the collections that the value holds.
  void value(const KivAttr& attribute, const Object& value) {
    const auto isCollection = [](const KivAttr& its) { return its.flags & KivAttr::collection; };
    text_ += ' ';
    if (!value)
      text_ += "None";
    else if (attribute.flags & KivAttr::child)
      object(value);
    else if (value->type().isEntity())
      text_.append(value->type().name).append(" ").append(value->strRep().view());
    else if (std::ranges::any_of(value->type().allAttributes(), isCollection))
      object(value);
    else
      text_ += value->strRep().view();
  }

  void name(const Name& name) {
    if (!name.empty()) text_.append(" ").append(valueToStrep(name).view());
  }
  void line(std::string_view label) {
    text_.append("\n").append(indentation_, ' ').append(label).append(":");
  }

  std::string text_;
  std::size_t indentation_ = 0;
};

}  // namespace

String dump(const Entity& entity) {
  Dump dump;
  dump.object(genericIf(&entity));
  return dump.text();
}

}  // namespace Kiv
