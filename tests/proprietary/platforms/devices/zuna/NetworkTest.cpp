// Callers' networks on the simulated ZUNA.

#include "tests/support/ConvolutionTest.h"

namespace quiren::test {
namespace {

class ZunaNetworkTest : public ConvolutionTest {
 protected:
  ZunaNetworkTest()
      : ConvolutionTest(R"({"global": {"kolvex_present": true, "kolvex_version": 2000000},
                            "devices": {"ZUNA": {"version": 2000000}}})",
                        "ZUNA") {}
};

TEST_F(ZunaNetworkTest, GivesTheSameBytesInAnotherProcess) { ExpectSameBytesInAnotherProcess(); }
TEST_F(ZunaNetworkTest, DISABLED_AfterwardsToo) { ExpectStoredBytes(); }
TEST_F(ZunaNetworkTest, WorksInFilesAndBehindFences) { ExpectWorkInFilesAndBehindFences(); }
TEST_F(ZunaNetworkTest, ManyLeaveNothingBehind) { ExpectNothingToStayBehind(); }

}  // namespace
}  // namespace quiren::test
