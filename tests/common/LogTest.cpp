#include <gmock/gmock.h>

#include "common/Log.h"
#include "host/platform/LogRecords.h"

namespace quiren {
namespace {

// Even a message of two lines is one record. Messages below kInfo aren't written at all.
TEST(Log, EachMessageIsOneRecord) {
  host::TakeLogRecords();
  LogMessage(Severity::kDebug).stream() << "dropped";
  LogWarning("line {}\nline {}", 1, 2);
  const auto records = host::TakeLogRecords();
  ASSERT_EQ(records.size(), 1u);
  EXPECT_EQ(records[0].priority, 5);  // the system log's number for a warning
  EXPECT_EQ(records[0].tag, "quiren");
  EXPECT_EQ(records[0].text, "WARNING: line 1\nline 2");
}

// Errors go to the innermost HeldErrors, until it releases them. Other messages still go to the
// log.
TEST(Log, ErrorsCanBeHeldBack) {
  host::TakeLogRecords();
  HeldErrors outer;
  {
    HeldErrors inner;
    LogError("{} is dropped", 1);
  }
  LogError("{} is held", 2);
  LogInfo("3");
  EXPECT_THAT(outer.Release(), testing::ElementsAre("2 is held"));
  LogError("4");
  EXPECT_THAT(host::TakeLogTexts(), testing::ElementsAre("INFO: 3", "ERROR: 4"));
}

TEST(LogDeathTest, FailedChecksNameTheExpressionAndAbort) {
  const int size = 3;
  EXPECT_DEATH(QUIREN_CHECK(size == 4) << "extra", "Check failed: size == 4 extra");
  // In parentheses, the message has each of the two expressions with its value.
  EXPECT_DEATH(QUIREN_CHECK_NE(size, 3), "Check failed: size != 3 \\(size=3, 3=3\\) ");
}

}  // namespace
}  // namespace quiren
