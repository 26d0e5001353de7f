/*
 * Checks that Expect scopes stack up per thread and keep expected exceptions out of the trace, and
 * that a failing trace doesn't displace the exception being thrown. The trace output outlives a
 * test, so the tests that set it take it back at their end.
 */
#include "Kiv/Exception.h"

#include <gtest/gtest.h>

#include <optional>
#include <stdexcept>
#include <string>
#include <thread>

#include "Kiv/String.h"
#include "Kiv/Trace.h"

namespace {

using Kiv::Exception;
using Kiv::Expect;

bool expectsBoth() {
  return Expect::expected(Exception::Id::range) && Expect::expected(Exception::Id::internal);
}

TEST(ExpectTest, InnerScopesExpectMore) {
  const Expect outer(Exception::Id::range);
  {
    Expect inner(Exception::Id::internal);
    EXPECT_TRUE(expectsBoth());
    // The temporary thread is joined within this statement. It has a list of its own, so it sees
    // none of these scopes.
    std::jthread([] { EXPECT_EQ(Expect::newest(), nullptr); });
    // The destructor of `inner` still follows and must cope with a scope that has already left.
    inner.unlink();
    EXPECT_EQ(Expect::newest(), &outer);
  }
  try {
    const Expect inner(Exception::Id::internal);
    throw std::runtime_error("leaves the scope");
  } catch (const std::runtime_error&) {
  }
  EXPECT_EQ(Expect::newest(), &outer);
  EXPECT_FALSE(expectsBoth());
}

TEST(ExpectTest, ExpectedExceptionsLeaveNoTrace) {
  std::string trace;
  Kiv::traceOutputIs([&](const std::string& line) { trace += line; });
  Kiv::traceLevelsIs("Kiv::Exception", 1 << 1);
  {
    const Expect range(Exception::Id::range);
    EXPECT_THROW(Kiv::throwRangeException("expected"), Kiv::RangeException);
    EXPECT_EQ(trace, "");
  }
  EXPECT_THROW(Kiv::throwRangeException("surprising"), Kiv::RangeException);
  EXPECT_NE(trace.find("surprising"), trace.npos) << trace;
  Kiv::traceLevelsIs("Kiv::Exception", 0);
  Kiv::traceOutputIs(nullptr);
}

TEST(ExceptionTest, GetsThroughWhenItsTraceFails) {
  Kiv::traceOutputIs([](const std::string&) { throw std::runtime_error("no room for traces"); });
  Kiv::traceLevelsIs("Kiv::Exception", 1 << 0 | 1 << 1);
  try {
    Kiv::throwRangeException("to be traced");
  } catch (const Kiv::RangeException&) {
    // Neither the throw above nor this call may let the output's runtime_error out, which no
    // handler here would catch.
    Kiv::traceException("test");
  }
  Kiv::traceLevelsIs("Kiv::Exception", 1 << 0);
  Kiv::traceOutputIs(nullptr);
}

TEST(ExpectDeathTest, ScopesEndInTheOppositeOrder) {
  Expect outer(Exception::Id::range);
  const Expect inner(Exception::Id::internal);
  // Only the newest scope may leave. The death happens in a child process, so here both scopes
  // still end in the right order.
  EXPECT_DEATH(outer.unlink(), "Exception:470: .*\\*newestPtr == this");
}

}  // namespace
