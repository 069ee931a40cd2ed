#include <gmock/gmock.h>

#include "proprietary/backends/zuna/Pooling.h"
#include "qir/GraphBuilder.h"

namespace quiren::zuna {
namespace {

class PoolingTest : public testing::Test {
 protected:
  qir::Tensor* MakeInput(const qir::Dimensions& dims) {
    return context.CreateTensor({qir::DataType::Float16, dims});
  }

  qir::Context context;
  qir::GraphBuilder builder{*context.GetModule().AddGraph()};
};

// The engine can either move a window of up to 8 x 8 pixels over the image, or make one pixel of
// the whole image. Many layers suit one of these modes only, some neither.
TEST_F(PoolingTest, WindowsMoveOverTheImageOrCoverAllOfIt) {
  const struct {
    uint32_t input, window, stride, padding, output;  // of both height and width
    bool canMove, coversAll;
  } cases[] = {
      {7, 7, 1, 0, 1, true, true},
      {9, 9, 1, 0, 1, false, true},  // a window that moves has at most 8 x 8 pixels
      {512, 512, 1, 0, 1, false, true},
      {513, 513, 1, 0, 1, false, false},  // more than 512 * 512 pixels
      {16, 9, 1, 0, 8, false, false},     // too large to move, too small to cover the image
      {14, 8, 8, 1, 2, true, false},      // makes more than one pixel
      {14, 2, 3, 0, 5, false, false},     // windows leave out pixels between them
      {3, 3, 1, 1, 3, true, false},       // as large as the image, but moves over padding
  };
  for (const auto& c : cases) {
    const auto* pool = builder.Create<qir::MaxPool2DLayer>(
        qir::Shape(qir::DataType::Float16, {1, c.output, c.output, 16}),
        MakeInput({1, c.input, c.input, 16}), NNSize{c.window, c.window},
        NNSize{c.stride, c.stride}, NNPadding{c.padding, c.padding, c.padding, c.padding});
    EXPECT_EQ(IsSupportedPool2DWindow(*pool, V1_X::PoolWindowLimits), c.canMove) << c.window;
    EXPECT_EQ(IsSupportedGlobalPool2D(*pool, V1_X::PoolWindowLimits), c.coversAll) << c.window;
    EXPECT_EQ(IsGlobalOnlyPooling(*pool, V1_X::PoolWindowLimits), c.coversAll && !c.canMove);
  }
}

// A window that moves over a volume can have up to 8 pixels along each axis. For a window that
// covers the whole volume, there is a limit for height * width, and the same one for the depth:
// 1,024 for an L2 pool, and 512 * 512 for other pools.
TEST_F(PoolingTest, VolumesHaveLimitsOfTheirOwn) {
  // Returns whether the engine can move a window of this size over a volume, and whether the window
  // can cover a volume of the same size.
  const auto check = [&]<typename T>(std::type_identity<T>, const NNSize3D& size) {
    const auto* pool = builder.Create<T>(qir::Shape(qir::DataType::Float16, {1, 1, 1, 1, 16}),
                                         MakeInput({1, size.depth, size.height, size.width, 16}),
                                         size, NNSize3D{1, 1, 1}, NNPadding3D{});
    return std::pair(IsSupportedPool3DWindow(*pool, V1_X::PoolWindowLimits),
                     IsSupportedGlobalPool3D(*pool, V1_X::PoolWindowLimits));
  };
  const std::type_identity<qir::MaxPool3DLayer> max;
  const std::type_identity<qir::L2Pool3DLayer> l2;
  // The sizes are depth, height and width.
  EXPECT_EQ(check(max, {8, 8, 8}), std::pair(true, true));
  EXPECT_EQ(check(max, {9, 2, 2}), std::pair(false, true));
  EXPECT_EQ(check(max, {1, 33, 32}), std::pair(false, true));
  EXPECT_EQ(check(l2, {1, 33, 32}), std::pair(false, false));  // 33 * 32 = 1,056
  EXPECT_EQ(check(l2, {1025, 1, 1}), std::pair(false, false));
}

// This backend has two kinds of poolings of its own. Their window is always the whole image.
TEST_F(PoolingTest, CustomPoolingsCoverTheWholeImage) {
  const auto make = [&](const char* name, const qir::Dimensions& dims) {
    return builder.Create<qir::BackendCustomLayer>(
        qir::Shape(qir::DataType::Float16, {1, 1, 1, 4}), MakeInput(dims), std::string(name),
        /*vendorName=*/std::string("vyk"), /*targetName=*/std::string("zuna"),
        std::vector<uint8_t>());
  };
  const auto* pool = make("Recip2DSum", {1, 8, 7, 4});
  EXPECT_EQ(CustomPooling::GetFilterShape(*pool), (NNSize{.width = 7, .height = 8}));

  // An image with more than 8 rows or columns is too large for a window that moves.
  EXPECT_FALSE(IsCustomPoolingWindowUnsupported(*pool));
  EXPECT_TRUE(IsCustomPoolingWindowUnsupported(*make("RecipSqrtOf2DMean", {1, 9, 4, 4})));

  // Names are case-sensitive.
  const auto* other = make("recip2dsum", {1, 8, 7, 4});
  EXPECT_FALSE(IsCustomPoolingLayer(*other));
  EXPECT_DEATH(CustomPooling::GetStride(*other),
               "Undefined GetStride for BackendCustomLayer: recip2dsum");
}

}  // namespace
}  // namespace quiren::zuna
