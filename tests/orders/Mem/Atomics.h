// Stands in front of the library's header of the same name, so that the loads and stores of the
// table's own code go to a RecordedMemory.
#pragma once

#include "../RecordedMemory.h"

#define __atomic_load_n(word, order) Test::RecordedMemory::load<order>(word)
#define __atomic_store_n(word, value, order) Test::RecordedMemory::store<order>(word, value)
#include_next "Mem/Atomics.h"
#undef __atomic_load_n
#undef __atomic_store_n
