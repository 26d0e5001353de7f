/*
 * Traces through handles and compares all that the output received, in order. Each call of trace
 * asks for a helper, which is there only when the level is on for that handle, fills its stream
 * and then sends the line off with its source, line number and function.
 */
#include "Kiv/Trace.h"

#include <gtest/gtest.h>

#include <string>

namespace {

using Kiv::TraceHandle;
using Kiv::TraceHelper;

void trace(const TraceHandle& handle, unsigned level) {
  if (auto helper = TraceHelper::createIfEnabled(handle, level)) {
    helper->stream() << "text";
    helper->trace("Source", 31, "function");
  }
}

TEST(TraceTest, WritesTheLevelsThatAreOn) {
  std::string lines;
  const TraceHandle early("TraceTest", true), other("other", false);
  Kiv::traceOutputIs([&](const std::string& line) {
    if (line.starts_with("other")) Kiv::traceOutputIs(nullptr);  // an output may end itself
    lines += line + '\n';
    if (line.starts_with("TraceTest 8")) trace(other, 0);  // and may trace
  });
  trace(early, 0);
  // Level n is bit n, so 8 and 31 are on and 0 is off, for the existing handle as for one made
  // later.
  Kiv::traceLevelsIs("TraceTest", 1u << 8 | 1u << 31);
  Kiv::traceLevelsIs("other", 1);
  const TraceHandle late("TraceTest", true);
  for (const TraceHandle* handle : {&early, &late}) trace(*handle, 0);
  trace(early, 31);
  trace(late, 8);
  EXPECT_EQ(lines,
            "TraceTest 0 Source:31 function text\n"
            "TraceTest 31 Source:31 function text\n"
            "TraceTest 8 Source:31 function text\n"
            "other 0 Source:31 function text\n");
}

}  // namespace
