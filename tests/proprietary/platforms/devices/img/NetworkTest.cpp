#include "proprietary/platforms/devices/img/Register.h"
#include "tests/support/CallerNetworkTest.h"

namespace quiren {
namespace {

// Runs a network of the public interface on the simulated GPU, through the library of its vendor.
class IMGNetworkTest : public test::CallerNetworkTest {
 protected:
  IMGNetworkTest() : CallerNetworkTest("IMG", img::Register) {}
};

TEST_F(IMGNetworkTest, GivesTheNumbersOfTheCpu) { ExpectNumbersOfTheCpu(); }

// Runs in the process that the test above starts.
TEST_F(IMGNetworkTest, DISABLED_AfterwardsToo) { ExpectStoredNumbers(); }

}  // namespace
}  // namespace quiren
