// Runs a convolution on the simulated ZUNA, an accelerator for neural networks, in two of its
// versions. The tests themselves are in ConvolutionTest, which other accelerators use, too.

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

// Stores the compiled convolution, an input and its output in a file. Then starts a second process,
// which only runs the next test for the same machine.
TEST_P(ZunaNetworkTest, GivesTheSameBytesInAnotherProcess) {
  ExpectSameBytesInAnotherProcess(GetParam() == kMachines[0] ? "*AfterwardsToo/ZUNA2"
                                                             : "*AfterwardsToo/ZUNA3");
}
// Runs in the second process: restores the network, and expects the same output.
TEST_P(ZunaNetworkTest, DISABLED_AfterwardsToo) { ExpectStoredBytes(); }

TEST_P(ZunaNetworkTest, WorksInFilesAndBehindFences) { ExpectWorkInFilesAndBehindFences(); }

// ZUNA can't reach one of the files with the input and output, so the runtime copies the data. The
// copy must wait for the fence.
TEST_P(ZunaNetworkTest, WaitsForAFenceBeforeItCopies) { ExpectToWaitForAFenceBeforeItCopies(); }

// Compiles and runs the convolution again and again, in several threads, and expects the process to
// need no more memory in the end.
TEST_P(ZunaNetworkTest, ManyLeaveNothingBehind) { ExpectNothingToStayBehind(); }

}  // namespace
}  // namespace quiren::test
