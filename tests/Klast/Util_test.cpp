#include "Klast/Util.h"

#include <gtest/gtest.h>
#include <syslog.h>

static const char* nameInLog = "none yet";

/// In place of the system's, which keeps to itself what it is told.
void openlog(const char* name, int, int) { nameInLog = name; }

// Without a name, the log takes the process's own.
TEST(Report, goesToTheSystemLogUnderTheNameOfTheProcess) {
  Klast::Util::report("text");
  EXPECT_EQ(nameInLog, nullptr);
}
