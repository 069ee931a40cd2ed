// Callers' networks on the simulated KIPU, which its player drives, or the accelerator system.

#include "tests/support/ConvolutionTest.h"
#include "tests/support/KipuNetwork.h"

namespace quiren::test {
namespace {

constexpr const char* kMachines[] = {kKipuMachine, kKipuInSystem};

class KipuNetworkTest : public ConvolutionTest, public testing::WithParamInterface<const char*> {
 protected:
  KipuNetworkTest() : ConvolutionTest(GetParam(), "VPU") {}
};
INSTANTIATE_TEST_SUITE_P(Machines, KipuNetworkTest, testing::ValuesIn(kMachines),
                         [](const auto& info) { return info.index == 0 ? "Alone" : "InSystem"; });

TEST_P(KipuNetworkTest, GivesTheSameBytesInAnotherProcess) { ExpectSameBytesInAnotherProcess(); }
TEST_P(KipuNetworkTest, DISABLED_AfterwardsToo) { ExpectStoredBytes(); }
TEST_P(KipuNetworkTest, WorksInFilesAndBehindFences) {
  ExpectWorkInFilesAndBehindFences(GetParam() == kKipuInSystem);
}
TEST_P(KipuNetworkTest, ManyLeaveNothingBehind) { ExpectNothingToStayBehind(); }

}  // namespace
}  // namespace quiren::test
