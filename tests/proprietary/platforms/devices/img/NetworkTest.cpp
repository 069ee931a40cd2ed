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

TEST_F(IMGNetworkTest, GivesTheNumbersOfTheCpu) { ExpectNumbersOfTheCpu(); }

// Runs in the process that the test above starts.
TEST_F(IMGNetworkTest, DISABLED_AfterwardsToo) { ExpectStoredNumbers(); }

// The network has an input and an output, but the header of a damaged file lists no input.
TEST(IMGLoadedNetworkTest, RefusesANetworkWithMoreInputsThanItsHeaderLists) {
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
      context.device, context.handle, network, 1, &x, 1, &y, /*flags=*/0, "", &error);
  ASSERT_EQ(error, img::Error::kSuccess);

  const img::IoRecord record = {.size = 16};
  img::Blob blob = {.outputs = {&record, 1},
                    .inputs = {&record, 1},
                    .binary = {static_cast<const uint8_t*>(binary.data), binary.size}};
  EXPECT_TRUE(platforms::img::LoadedNetwork::Load(blob));
  blob.inputs = {};
  EXPECT_FALSE(platforms::img::LoadedNetwork::Load(blob));
  library.imgdnnNetworkBinaryDestroy(&binary);
  library.imgdnnNetworkDestroy(network);
}

}  // namespace
}  // namespace quiren
