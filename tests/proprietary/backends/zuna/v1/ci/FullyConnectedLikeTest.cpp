#include <gmock/gmock.h>

#include "proprietary/backends/zuna/v1/ci/FullyConnectedLike.h"
#include "tests/support/LayerText.h"

namespace quiren::zuna::V1_X {
namespace {

using compiler::TargetId;

// A fully connected layer reads its input as pixels that have as many channels as the filter. If
// the input has another number of channels, its pixels must be joined or split. Before ZUNA 2.0,
// that is only possible if both the input and the filter have more than 4 channels.
TEST(FullyConnectedLikeTest, GenerationsBeforeZuna20CantJoinOrSplitPixelsOfFewChannels) {
  qir::Context context;
  qir::GraphBuilder builder(*context.GetModule().AddGraph());
  const struct {
    std::string layer;  // input, filter, bias -> result; the last extent is that of the channels
    bool isSupported;   // by ZUNA 1.7
  } cases[] = {// Joins 2 x 2 pixels of 3 channels to one of 12: the input has too few channels.
               {"f16[1,2,2,3] f16[8,12] f16[8] -> f16[1,8]", false},
               // Joins 2 x 2 pixels of 16 channels to one of 64.
               {"f16[1,2,2,16] f16[8,64] f16[8] -> f16[1,8]", true},
               // Input and filter both have 3 channels, so the pixels stay as they are.
               {"f16[4,3] f16[8,3] f16[8] -> f16[4,8]", true},
               // Splits a pixel of 16 channels into four of 4: the filter has too few channels.
               {"f16[1,16] f16[8,4] f16[8] -> f16[4,8]", false}};
  for (const auto& c : cases) {
    const auto* layer = test::MakeLayer<qir::FullyConnectedLayer>(builder, c.layer);
    EXPECT_EQ(IsFullyConnectedReshapeSupported(TargetId::ZUNA_1_7, *layer), c.isSupported)
        << c.layer;
    EXPECT_TRUE(IsFullyConnectedReshapeSupported(TargetId::ZUNA_2_0, *layer));
  }
}

}  // namespace
}  // namespace quiren::zuna::V1_X
