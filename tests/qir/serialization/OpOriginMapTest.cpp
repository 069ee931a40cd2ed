#include "qir/serialization/OpOriginMap.h"
#include "tests/support/GraphTest.h"

namespace quiren::test {
namespace {

using OpOriginMapTest = GraphTest;

// An OpOriginMap tells for each command which operation of the caller's model it computes. All
// vision operations have the origin "EXTENSION", so the map has their own name instead.
TEST_F(OpOriginMapTest, AVisionOperationHasItsOwnName) {
  builder.origin = context.CreateOrigin(/*operation=*/7, "EXTENSION");
  qir::Tensor* x = AddInput({2, 4});
  const qir::Layer& layer =
      *Add<qir::CVCommonLayer>({x, x}, "qcv_Absdiff", "", "", std::vector<uint8_t>())
           ->GetProducer();
  platforms::OpOriginMap origins;
  origins.AddLayer(/*command=*/3, layer);
  const std::vector<platforms::OpOrigin>& named = origins.commands.at(3).origins;
  ASSERT_EQ(named.size(), 1);
  EXPECT_EQ(named[0].id, 7);
  EXPECT_EQ(named[0].name, "qcv_Absdiff");
}

}  // namespace
}  // namespace quiren::test
