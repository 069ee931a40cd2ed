#include "proprietary/platforms/devices/gpu/Register.h"
#include "tests/support/CallerNetworkTest.h"

namespace quiren {
namespace {

// Runs a network of the public interface on the simulated GPU.
class GPUNetworkTest : public test::CallerNetworkTest {
 protected:
  GPUNetworkTest() : CallerNetworkTest("GPU", gpu::Register) {}
};

TEST_F(GPUNetworkTest, GivesTheNumbersOfTheCpu) { ExpectNumbersOfTheCpu(); }

// Runs in the process that the test above starts.
TEST_F(GPUNetworkTest, DISABLED_AfterwardsToo) { ExpectStoredNumbers(); }

}  // namespace
}  // namespace quiren
