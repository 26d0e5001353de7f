#pragma once

#include "Klast/writer/KlastWriter.h"

namespace Klast {

/// The writer of a table that nobody has chosen options for yet. It is in process memory.
template <class K, class V>
class KlastTemporary final : public KlastWriter<K, V> {
 public:
  KlastTemporary(Pelto::Platform::DebugHandler& handler, const std::string& name,
                 const Ops<K, V>& ops)
      : KlastWriter<K, V>(handler, name, ops, {.localMem = true, .maxSize = 100}, "") {}
};

}  // namespace Klast
