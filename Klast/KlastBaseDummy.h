/*
 * Answers as an empty table: reads find no record and the sizes are 0, while changes meet the
 * refusals inherited from KlastBase, which throw. Answers mostly pass through log(), which traces
 * the call and hands its argument back. Only cleanup() reaches the implementation held from
 * before.
 */
#pragma once

#include <memory>
#include <string>
#include <utility>

#include "Klast/KlastBase.h"
#include "Klast/RootPath.h"
#include "Pelto/DebugHandler.h"

namespace Klast {

/// Stands in for a reader until there is a writer: an empty table. It keeps the reader that was
/// there before it.
template <class K, class V>
class KlastBaseDummy final : public KlastBase<K, V> {
 public:
  KlastBaseDummy(Pelto::Platform::DebugHandler& handler, const std::string& name,
                 const Ops<K, V>& ops, std::unique_ptr<Implementation> held)
      : KlastBase<K, V>(ops), handler_(handler), path_(name), held_(std::move(held)) {}

  bool initialize() override { return log("initialize", true); }
  void detach() override { log("detach"); }
  bool validate() override { return log("validate", true); }
  bool validateFiles() override { return log("validateFiles", true); }
  void cleanup() override {
    log("cleanup");
    // Without a held implementation nothing is removed; an exception from it goes on to the
    // caller.
    if (held_) held_->cleanup();
  }

  // The answer refers to the default record inside this object, so it ends with the placeholder.
  const V& lookup(const K&, bool& found, V* = nullptr) const override {
    found = log("lookup", false);
    return this->ops_.defaultValue();
  }
  bool first(V& value, IterHint&) const override {
    value = this->ops_.defaultValue();
    return log("first", false);
  }
  // The key doesn't matter: an iteration begun before the placeholder came ends here, with the
  // default record and its hint unchanged.
  bool next(const K&, V& value, IterHint& hint) const override {
    log("next");
    return first(value, hint);
  }

  std::uint32_t members() const override { return log("members", 0); }
  std::uint32_t minSize() const override { return log("minSize", 0); }
  std::uint32_t maxSize() const override { return log("maxSize", 0); }
  std::uint32_t capacity() const override { return log("capacity", 0); }
  /// Also in place of a shadow.
  KlastType type() const override { return log("type", KlastType::reader); }
  Reader::Counters readerCounters() const override {
    return log("readerCounters", Reader::Counters());
  }
  RootPath rootPath() const override { return path_; }
  std::string klastName() const override { return path_.klastName(); }
  int mountStatus() const override { return log("mountStatus", 0); }

 private:
  // The second argument sets the type: log("members", 0) returns an int, which the caller
  // converts.
  template <class Answer = int>
  Answer log(const char* operation, const Answer& answer = {}) const {
    Pelto::Platform::log(handler_, 5, "Klast/KlastBase", operation, "KlastBaseDummy::", operation,
                         "() ", path_.klastName());
    return answer;
  }

  Pelto::Platform::DebugHandler& handler_;
  const RootPath path_;
  // Owned, so it ends no later than the placeholder.
  const std::unique_ptr<Implementation> held_;
};

}  // namespace Klast
