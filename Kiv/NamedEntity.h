#pragma once

#include "Kiv/Entity.h"

namespace Kiv {

/// Base of the entities that are found by a name.
class NamedEntity : public Entity {
 public:
  Name name() const override { return name_; }
  void nameIsFromBackup(const Name& name) override { name_ = name; }
  const Name& mapKey() const noexcept { return name_; }

 protected:
  explicit NamedEntity(Name name) noexcept : name_(std::move(name)) {}

 private:
  Name name_;
};

}  // namespace Kiv
