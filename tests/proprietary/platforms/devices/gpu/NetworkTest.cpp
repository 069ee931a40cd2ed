#include "proprietary/platforms/devices/gpu/Register.h"
#include "tests/support/CallerNetworkTest.h"

namespace quiren {
namespace {

// Runs a network of the public interface on the simulated GPU.
class GPUNetworkTest : public test::CallerNetworkTest {
 protected:
  GPUNetworkTest() : CallerNetworkTest("GPU", gpu::Register) {}
};

// Compares the results of a small convolutional network on the GPU with those on the CPU. Then a
// second process restores the compiled network and must get the same results.
TEST_F(GPUNetworkTest, GivesTheNumbersOfTheCpu) { ExpectNumbersOfTheCpu(); }

// Runs in the process that the test above starts: restores the network, and checks its results.
TEST_F(GPUNetworkTest, DISABLED_AfterwardsToo) { ExpectStoredNumbers(); }

}  // namespace
}  // namespace quiren
