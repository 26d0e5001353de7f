#pragma once

#include <boost/container/small_vector.hpp>
#include <cstdint>
#include <string_view>

#include "Kiv/KivType.h"
#include "Kiv/PtrInterface.h"
#include "Kiv/String.h"

namespace Kiv {

/// What reflection does with an attribute or, without one, with a value as a whole.
struct GenericAttributeOp {
  enum Code : std::uint32_t {
    get = 0,
    set = 1,  // of a child: creates it
    del = 2,
    count = 3,  // this one and the next two ask a collection
    generation = 4,
    contains = 5,
    call = 8,
    isDefault = 9,  // this one and the next two ask a value
    equals = 10,
    lessThan = 11,
  };

  const KivAttr* attribute;
  Code code;
  const KivType* type = nullptr;  // of the value, or of what is constructed, without an attribute
};

/// Values and entities for a constructor, a function, or an operation on an attribute.
struct GenericArguments : boost::container::small_vector<Ptr<const GenericIf>, 8> {
  using small_vector::small_vector;
};

/// Hears of each change of an entity whose type it doesn't know: as the attribute's identifier, and
/// in a collection the key's address.
class GenericNotifieeConst {
 public:
  virtual void onRawAttribute(AttributeId id, const void* key) = 0;
  virtual void onZeroReferences() {}
  virtual void onNotificationException() {}
  /// The attribute log is called before all other observers.
  virtual bool isVisitedFirst() const { return false; }

 protected:
  ~GenericNotifieeConst() = default;
};

/// A value or an entity whose type isn't known at compile time: a copy of the value, or a counted
/// handle to the entity. Tools reach all attributes through it, by name:
///     const auto config = createGenericIf("Vxlan::VtiConfig", {genericIf("Vxlan1")});
///     config->set("vlanToVniMap", {genericIf(10), genericIf(5000)});
///     std::cout << config->get("vlanToVniMap", {genericIf(10)})->strRep();
///
/// Who reads all attributes passes over `entity`, and functions, which can only be called.
///
/// genericIf() is in Kiv/Builtin.h. An argument of another type than the wanted one counts if its
/// text is one of the wanted type: a number for a VLAN, a text for an interface's identifier. The
/// absence of an entity is a null handle. What can't be done raises an internal error, and a value
/// outside its type's range a range error; both say which attribute they are about.
class GenericIf : public Tracked<GenericIf, PtrInterface> {
 public:
  using AttributeOp = GenericAttributeOp;
  using Arguments = GenericArguments;
  using NotifieeConst = GenericNotifieeConst;
  class Iterator;

  /// Of an entity the type that it has, not the one that it was declared with.
  virtual const KivType& type() const = 0;
  /// The address of the value or of the Entity; a type error if it isn't of this type.
  virtual void* voidPtrIs(const KivType* type) const = 0;
  /// An error for a type that has none.
  virtual std::uint32_t hash() const = 0;
  /// The value's text, or the entity's full name.
  virtual String strRep() const = 0;
  const KivType* fwkType() const override { return &type(); }

  /// Whether it may only be read. What is reached through it is const, too.
  bool isConst() const noexcept { return isConst_; }

  /// In a collection that of a key. An absent one has the default value. A value is a copy, and so
  /// const.
  Ptr<GenericIf> get(std::string_view attribute, const Arguments& key = {}) const {
    return attributeOp(AttributeOp::get, attribute, key);
  }
  /// Takes the value; in a collection the key and the value. The key is ignored, and can be left
  /// out, where the value holds it. A child is created from its constructor's arguments, unless it
  /// exists, and returned.
  Ptr<GenericIf> set(std::string_view attribute, const Arguments& arguments) const {
    return attributeOp(AttributeOp::set, attribute, arguments);
  }
  /// Returns what is removed: the default value if there is none.
  Ptr<GenericIf> del(std::string_view attribute, const Arguments& key = {}) const {
    return attributeOp(AttributeOp::del, attribute, key);
  }
  /// Calls a function. Null if it has no result.
  Ptr<GenericIf> call(std::string_view attribute, const Arguments& arguments = {}) const {
    return attributeOp(AttributeOp::call, attribute, arguments);
  }
  bool contains(std::string_view attribute, const Arguments& key) const;
  std::uint32_t count(std::string_view attribute) const;

  Ptr<GenericIf> attributeOp(AttributeOp::Code code, std::string_view attribute,
                             const Arguments& arguments) const;

  /// Tells the target of each change of the entity, for as long as the result lives. The result
  /// keeps the entity alive, and must end before the target: there it is best the last member.
  /// A target that ends while it is called first turns it off by hasNotificationActiveIs(false).
  Ptr<PtrInterface> notifiee(NotifieeConst* target) const;

  bool isDefault() const { return valueOp(AttributeOp::isDefault, nullptr); }
  /// Compares with a value of the same type.
  bool equals(const GenericIf& other) const { return valueOp(AttributeOp::equals, &other); }
  bool lessThan(const GenericIf& other) const { return valueOp(AttributeOp::lessThan, &other); }

 protected:
  explicit GenericIf(bool isConst) : isConst_(isConst) { hasNotificationActiveIs(true); }

 private:
  bool valueOp(AttributeOp::Code code, const GenericIf* other) const;

  const bool isConst_;
};

/// Creates an entity or a value from its constructor's arguments.
Ptr<GenericIf> createGenericIf(std::string_view typeName, const GenericArguments& arguments);

/// How the iterators of a type's collections work: see GenericIf::Iterator.
struct GenericIteratorVTable {
  Ptr<GenericIf> (*iterObj)(const GenericIf::Iterator& iterator);
  Ptr<GenericIf> (*iterKey)(const GenericIf::Iterator& iterator);
  bool (*iterNonnull)(const GenericIf::Iterator& iterator);
  void (*iterInc)(GenericIf::Iterator& iterator);
  void (*iterDel)(GenericIf::Iterator& iterator) noexcept;
};

/// Walks a collection, whose owner it keeps alive, and survives every change of it.
///     for (GenericIf::Iterator i(config, "vlanToVniMap"); i; ++i) use(i.key(), i.value());
class GenericIf::Iterator {
 public:
  using IteratorVTable = GenericIteratorVTable;

  /// At the first entry or, with a key, at the one that has it: at the end if there is none.
  Iterator(const Ptr<const GenericIf>& owner, std::string_view attribute,
           const Ptr<const GenericIf>& key = nullptr);
  Iterator(const Iterator&) = delete;
  ~Iterator() { table_->iterDel(*this); }

  explicit operator bool() const { return table_->iterNonnull(*this); }
  Iterator& operator++() {
    table_->iterInc(*this);
    return *this;
  }
  Ptr<GenericIf> key() const { return table_->iterKey(*this); }
  /// The value or the child.
  Ptr<GenericIf> value() const { return table_->iterObj(*this); }

  // For the type's own functions.
  const KivAttr& attribute() const noexcept { return *attribute_; }
  bool isConst() const noexcept { return owner_->isConst(); }
  void* position() const noexcept { return position_; }

 private:
  const Ptr<const GenericIf> owner_;
  const KivAttr* const attribute_;
  void* position_ = nullptr;  // the type's own
  const GenericIteratorVTable* table_ = nullptr;
};

}  // namespace Kiv
