#include "Kiv/PtrInterface.h"

namespace Kiv {

std::atomic<std::uint8_t> VFPtrInterface::enableThreadSafePointers = 0;
AllocTrackTypeInfo::Record PtrInterface::kivAllocTrackTypeInfo_ = nullptr;

// Not inline: the compiler makes handleZeroRef() look for these two before it calls a virtual
// function, and finds them only if the process has one copy.
void PtrInterface::maybeDelete() const { delete this; }
void PtrInterface::zeroReferencesIs(bool) {}

// The end itself holds a handle. So those that observers and destructors take and drop on the dying
// object never bring the count to zero again, and the object ends once.
void PtrInterface::handleZeroRef() const {
  references_.increment();
  const_cast<PtrInterface*>(this)->zeroReferencesIs(true);
  if (references() == 1) {
    references_.endingIs();
    maybeDelete();
  } else {
    referencesDec();  // an observer has taken a handle to keep: the object lives on
  }
}

// Not inline: seen beside a class's operator delete, it makes the compiler warn of a mismatch.
void* PtrInterface::kivMemAlloc(std::size_t size, AllocTrackTypeInfo::Record* record,
                                const std::type_info& type, std::size_t typeSize) {
  AllocTrackTypeInfo::trackAllocation(record, type, typeSize);
  try {
    return ::operator new(size);
  } catch (...) {
    AllocTrackTypeInfo::trackDeallocation(*record);
    throw;
  }
}

}  // namespace Kiv
