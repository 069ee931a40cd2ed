#include "proprietary/platforms/devices/img/LoadedNetwork.h"
#include "proprietary/platforms/devices/img/Register.h"
#include "tests/support/CallerNetworkTest.h"

namespace quiren {
namespace {

// Runs a network of the public interface on the simulated GPU, through the library of its vendor.
class IMGNetworkTest : public test::CallerNetworkTest {
 protected:
  IMGNetworkTest() : CallerNetworkTest("IMG", img::Register) {}
};

// Compares the results of a small convolutional network on the GPU with those on the CPU. Then a
// second process restores the compiled network and must get the same results.
TEST_F(IMGNetworkTest, GivesTheNumbersOfTheCpu) { ExpectNumbersOfTheCpu(); }

// Runs in the process that the test above starts: restores the network, and checks its results.
TEST_F(IMGNetworkTest, DISABLED_AfterwardsToo) { ExpectStoredNumbers(); }

// The vendor's library says that the network has an input and an output, but the header of a
// damaged file lists no input.
TEST(IMGLoadedNetworkTest, RefusesANetworkWithMoreInputsThanItsHeaderLists) {
  // Compile a network that computes tanh of a vector of four floats.
  const auto& library = img::ImgdnnBindings::Get();
  const img::ImgdnnContext context;
  img::Error error = img::Error::kSuccess;
  const img::Handle network = library.imgdnnCreateNetwork(&error);
  const img::TensorDescriptor vector = {
      .rank = 1, .type = img::TensorType::kFloat32, .extents = {4}};
  const img::Handle x = library.imgdnnNetworkInput(network, &vector, &error);
  const img::Handle y =
      library.imgdnnNetworkUnaryOp(network, x, img::UnaryOperation::kTanh, &error);
  img::NetworkBinary binary = library.imgdnnCreateNetworkBinary(
      context.device, context.handle, network, /*inputCount=*/1, &x, /*outputCount=*/1, &y,
      /*flags=*/0, /*options=*/"", &error);
  ASSERT_EQ(error, img::Error::kSuccess);

  // A header with a record for the input and one for the output is right.
  const img::IoRecord record = {.size = 4 * sizeof(float)};
  img::Blob blob = {.outputs = {&record, 1},
                    .inputs = {&record, 1},
                    .binary = {static_cast<const uint8_t*>(binary.data), binary.size}};
  EXPECT_TRUE(platforms::img::LoadedNetwork::Load(blob));

  // Without the input's record, the network is refused.
  blob.inputs = {};
  EXPECT_FALSE(platforms::img::LoadedNetwork::Load(blob));

  library.imgdnnNetworkBinaryDestroy(&binary);
  library.imgdnnNetworkDestroy(network);
}

}  // namespace
}  // namespace quiren
