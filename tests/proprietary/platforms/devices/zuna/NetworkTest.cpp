// Runs networks on the simulated ZUNA, an accelerator for neural networks, in two of its versions.

#include "tests/support/ConvolutionTest.h"

namespace quiren::test {
namespace {

constexpr const char* kMachines[] = {
    R"({"global": {"kolvex_present": true, "kolvex_version": 2000000},
        "devices": {"ZUNA": {"version": 2000000}}})",
    R"({"global": {"kolvex_present": true, "kolvex_version": 2000000},
        "devices": {"ZUNA": {"version": 3000000}}})"};

class ZunaNetworkTest : public ConvolutionTest, public testing::WithParamInterface<const char*> {
 protected:
  ZunaNetworkTest() : ConvolutionTest(GetParam(), "ZUNA") {}
};
INSTANTIATE_TEST_SUITE_P(Machines, ZunaNetworkTest, testing::ValuesIn(kMachines),
                         [](const auto& info) { return info.index == 0 ? "ZUNA2" : "ZUNA3"; });

TEST_P(ZunaNetworkTest, GivesTheSameBytesInAnotherProcess) {
  ExpectSameBytesInAnotherProcess(GetParam() == kMachines[0] ? "*AfterwardsToo/ZUNA2"
                                                             : "*AfterwardsToo/ZUNA3");
}
TEST_P(ZunaNetworkTest, DISABLED_AfterwardsToo) { ExpectStoredBytes(); }
TEST_P(ZunaNetworkTest, WorksInFilesAndBehindFences) { ExpectWorkInFilesAndBehindFences(); }
TEST_P(ZunaNetworkTest, WaitsForAFenceBeforeItCopies) { ExpectToWaitForAFenceBeforeItCopies(); }
TEST_P(ZunaNetworkTest, ManyLeaveNothingBehind) { ExpectNothingToStayBehind(); }

}  // namespace
}  // namespace quiren::test
