/*
 * Ends an attempt whose bucket count the writer has changed; KlastReader::settled() catches this,
 * remaps and tries again.
 */
#include "Klast/reader/BucketReaderTable.h"

#include "Pelto/Exception.h"

namespace Klast {

using Pelto::CorruptionDetectedException;
using Pelto::Util::text;

void BucketReaderTable::throwChanged() const {
  throw CorruptionDetectedException(
      text("BucketReader::compareNumBuckets() found mismatch, local numBuckets:", count_,
           " header numBuckets:", liveCount()));
}

}  // namespace Klast
