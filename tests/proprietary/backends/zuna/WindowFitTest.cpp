#include "proprietary/backends/zuna/WindowFit.h"
#include "tests/support/GraphTest.h"

namespace quiren::zuna {
namespace {

using qir::Dimensions;

class WindowFitTest : public test::GraphTest {
 protected:
  // A convolution with these numbers of rows, and one column.
  struct Case {
    uint32_t input, output, window, stride;
    uint32_t padding;  // above and below
    bool fits;
    uint32_t dilation = 1;
  };
  // Adds a convolution of class T for each case, and checks whether its windows fit. `parameters`
  // are those that only this class has.
  template <typename T, typename... Parameters>
  void Check(std::vector<Case> cases, Parameters... parameters) {
    for (const Case& c : cases) {
      const qir::Tensor* result =
          Add<T>({qir::DataType::Float32, {1, c.output, 1, 1}},
                 {AddInput({1, c.input, 1, 1}), MakeFloats({1, c.window, 1, 1}), MakeFloats({1})},
                 NNSize{1, c.stride}, NNPadding{c.padding, 0, c.padding, 0}, NNSize{1, c.dilation},
                 parameters...);
      const auto& layer = *result->GetProducer()->As<T>();
      EXPECT_EQ(ConvWindowFits(Dimensions::H, layer), c.fits) << c.input << " -> " << c.output;
      EXPECT_TRUE(ConvWindowFits(Dimensions::W, layer));
    }
  }
};

// A layer may claim more rows than its windows make. The comments behind the cases compare the rows
// that all windows span together with those of the padded image. For example, 5 windows of 3 rows
// with a stride of 1 span 3 + 4 * 1 = 7 rows.
TEST_F(WindowFitTest, TheLastWindowOfAConvolutionMustEndInsideThePaddedImage) {
  Check<qir::Conv2DLayer>({{5, 5, 3, 1, 1, true},                   // 7 <= 7
                           {5, 5, 3, 1, 0, false},                  // 7 > 5
                           {5, 5, 3, 1, 1, false, /*dilation=*/2},  // 9 > 7
                           {5, 5, 3, 1, 2, true, /*dilation=*/2},   // 9 <= 9
                           {4, 2, 2, 2, 0, true},                   // 4 <= 4
                           {4, 3, 2, 2, 0, false}});                // 6 > 4

  // The windows of this layer move over its padded output, one for each row of the input.
  Check<qir::TransposeConv2DLayer>({{4, 8, 4, 2, 1, true},     // 10 <= 10
                                    {4, 7, 4, 2, 1, false}});  // 10 > 9

  // This layer has 2 rows of zeros between every two rows of its input, which makes 10 rows of 4.
  Check<qir::TransposeConv2DVariant>({{4, 8, 3, 1, 0, true},    // 10 <= 10
                                      {4, 9, 3, 1, 0, false}},  // 11 > 10
                                     /*deconvRate=*/NNSize{0, 2});
}

TEST_F(WindowFitTest, TheLastWindowOfAPoolMustEndInsideThePaddedImage) {
  // Returns a pool that claims to make `columns` columns. Its windows have 3 columns and a stride
  // of 2. Its image has 6 columns, and another one of padding on the right.
  const auto pool = [&](uint32_t columns) -> const qir::Pool2DBase& {
    return *Add<qir::MaxPool2DLayer>({qir::DataType::Float32, {1, 1, columns, 1}},
                                     {AddInput({1, 1, 6, 1})}, NNSize{3, 1},
                                     /*stride=*/NNSize{2, 1}, NNPadding{.right = 1})
                ->GetProducer()
                ->As<qir::Pool2DBase>();
  };
  EXPECT_TRUE(PoolWindowFits(Dimensions::W, pool(3)));   // the windows span 7 columns
  EXPECT_FALSE(PoolWindowFits(Dimensions::W, pool(4)));  // the windows span 9 columns

  // Four windows of 2 pixels with a stride of 1 span 5 pixels along each axis. The volume has 4,
  // and padding in front and on the left, but none above or below.
  const qir::Tensor* volume = Add<qir::MaxPool3DLayer>(
      {qir::DataType::Float32, {1, 4, 4, 4, 1}}, {AddInput({1, 4, 4, 4, 1})}, NNSize3D{2, 2, 2},
      /*stride=*/NNSize3D{1, 1, 1}, NNPadding3D{.front = 1, .left = 1});
  const auto& layer = *volume->GetProducer()->As<qir::Pool3DBase>();
  EXPECT_TRUE(Pool3DWindowFits(VolumeAxis::kDepth, layer));
  EXPECT_FALSE(Pool3DWindowFits(VolumeAxis::kHeight, layer));
  EXPECT_TRUE(Pool3DWindowFits(VolumeAxis::kWidth, layer));
}

// Windows of 3 x 3 pixels with a stride of 3 on an image of 8 x 8: three of them cover 9 rows or
// columns. With padding of 2 in front there are 10, so that the last row or column of the image
// isn't read. That is only accepted along an axis that has no padding behind the image.
TEST_F(WindowFitTest, PixelsMayOnlyBeLeftOutWhereThereIsNoPaddingBehindThem) {
  const auto matches = [&](Dimensions::Index axis, const NNPadding& padding) {
    const Dimensions from{1, 8, 8, 1}, to{1, 3, 3, 1};
    const qir::Tensor* result =
        Add<qir::MaxPool2DLayer>({qir::DataType::Float32, to}, {AddInput(from)}, NNSize{3, 3},
                                 /*stride=*/NNSize{3, 3}, NNPadding{padding});
    return PoolWindowsMatch(axis, *result->GetProducer()->As<qir::Pool2DBase>());
  };
  constexpr auto H = Dimensions::H, W = Dimensions::W;
  const NNPadding withRight{.top = 2, .right = 1, .left = 2};
  const NNPadding withBottom{.top = 2, .bottom = 1, .left = 2};
  EXPECT_FALSE(matches(W, withRight));
  EXPECT_TRUE(matches(H, withRight));
  EXPECT_FALSE(matches(H, withBottom));
  EXPECT_TRUE(matches(W, withBottom));
}

}  // namespace
}  // namespace quiren::zuna
