#include <gmock/gmock.h>

#include "proprietary/backends/zuna/v1/ci/FullyConnectedLike.h"
#include "tests/support/LayerText.h"

namespace quiren::zuna::V1_X {
namespace {

using compiler::TargetId;

// A fully connected layer takes all pixels of an image for one. Before ZUNA 2.0 that needs more
// than 4 channels, unless the input has one pixel already.
TEST(FullyConnectedLikeTest, GenerationsBeforeZuna20CantJoinPixelsOfFewChannels) {
  qir::Context context;
  qir::GraphBuilder builder(*context.GetModule().AddGraph());
  const struct {
    std::string layer;
    bool isSupported;
  } cases[] = {{"f16[1,2,2,3] f16[8,12] f16[8] -> f16[1,8]", false},
               {"f16[1,2,2,16] f16[8,64] f16[8] -> f16[1,8]", true},
               {"f16[4,3] f16[8,3] f16[8] -> f16[4,8]", true},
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
