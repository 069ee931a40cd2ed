/*
 * Turns a mean over height and width into average pools, and brings other means closer to that
 * form. Inputs or results without four dimensions are reshaped around a new four-dimensional mean,
 * and a mean over channels is transposed so that the channels lie along the width. Both paths emit
 * another MeanLayer, which needs a rewrite of its own to become pools. Means that match no case
 * get no new layers.
 */
#include "proprietary/backends/zuna/legalization/Mean.h"

#include "qir/LayerQueries.h"

namespace quiren::zuna {

using qir::Dimensions;
using qir::Shape;
using qir::Tensor;

namespace {

// Sums of halves lose digits over larger pictures: these are averaged in steps.
constexpr uint32_t kMaxExtent = 64;

uint32_t GetLargestDivisor(uint32_t extent) {
  // Ends at 1 at the latest, which divides every extent. For example, 100 gives 5, since 8, 7 and
  // 6 leave a remainder.
  uint32_t divisor = 8;
  while (extent % divisor != 0) --divisor;
  return divisor;
}

// In steps that average as many pixels each time.
bool CanShrink(uint32_t extent) {
  // Follows the same divisors as the loop in RewriteMean. 100 becomes 20, which is small enough,
  // but 134 becomes 67, which no number from 8 down to 2 divides.
  while (extent > kMaxExtent) {
    const uint32_t divisor = GetLargestDivisor(extent);
    if (divisor == 1) return false;
    extent /= divisor;
  }
  return true;
}

// The same over four dimensions, which all stay.
void MeanIn4D(Rewriter& rewriter, const qir::MeanLayer& layer, const qir::Constant& axes) {
  Tensor* input = layer.GetInput(0);
  const Shape& result = layer.GetOutput()->shape;
  const Dimensions picture = NormalizeTo4D(input->shape);
  qir::Constant* axes4D = MakeAxesConstant4D(rewriter.context, axes, input->shape.GetRank());
  Shape mean(result.type, picture, result.quant);
  // The averaged axes stay, with an extent of 1. The last reshape drops them if the result lacks
  // them.
  for (int32_t axis : axes4D->GetValues<int32_t>()) mean[size_t(axis)] = 1;

  qir::GraphBuilder builder = rewriter.Builder();
  input = Reshape(builder, input, picture);
  input = builder.Create<qir::MeanLayer>(mean, {input, axes4D}, true)->GetOutput();
  Reshape(builder, input, result);
}

// Channels change places with pixels.
void MeanOfChannels(Rewriter& rewriter, const qir::MeanLayer& layer) {
  Tensor* picture = layer.GetInput(0);
  const Shape& result = layer.GetOutput()->shape;
  const uint32_t count = picture->shape[0], channels = picture->shape[3];
  const uint32_t pixels = picture->shape[1] * picture->shape[2];
  const auto makeInts = [&](llvm::ArrayRef<int32_t> values) {
    return rewriter.context.CreateConstant(
        {qir::DataType::Int32, {static_cast<uint32_t>(values.size())}}, values);
  };
  qir::GraphBuilder builder = rewriter.Builder();
  // For example, {1, 8, 8, 32} becomes {1, 1, 64, 32}, is transposed to {1, 1, 32, 64}, and
  // averaged to {1, 1, 1, 64}.
  picture = Reshape(builder, picture, {count, 1, pixels, channels});
  picture = builder
                .Create<qir::TransposeLayer>(WithDims(picture->shape, {count, 1, channels, pixels}),
                                             {picture, makeInts({0, 1, 3, 2})})
                ->GetOutput();
  picture = builder
                .Create<qir::MeanLayer>(WithDims(result, {count, 1, 1, pixels}),
                                        {picture, makeInts({1, 2})}, true)
                ->GetOutput();
  Reshape(builder, picture, result);
}

}  // namespace

void RewriteMean(Rewriter& rewriter, const qir::MeanLayer& layer) {
  const qir::Constant* constant = AsConstant(layer.GetInput(1));
  const auto axes = qir::GetConstantValues<int32_t>(constant);
  Tensor* picture = layer.GetInput(0);
  const Shape& result = layer.GetOutput()->shape;
  if (axes.empty() || picture->shape.GetRank() > 4) return;
  if (picture->shape.GetRank() != 4 || result.GetRank() != 4) {
    return MeanIn4D(rewriter, layer, *constant);
  }
  uint32_t isAveraged = 0;
  // Sets one bit for each axis, so order and duplicates don't matter. Axis -1 becomes 3, the
  // channels, and sets 0b1000. Height and width together give 0b0110.
  for (int32_t axis : axes) isAveraged |= 1 << (axis + 4) % 4;
  if (isAveraged == 0b1000 && rewriter.target >= compiler::TargetId::ZUNA_2_0) {
    return MeanOfChannels(rewriter, layer);
  }
  if (isAveraged != 0b0110) return;
  if (picture->shape[1] == qir::kDynamic || picture->shape[2] == qir::kDynamic) return;

  qir::GraphBuilder builder = rewriter.Builder();
  const auto pool = [&](const Shape& to, const NNSize& window, const NNSize& stride) {
    picture =
        builder.Create<qir::AvgPool2DLayer>(to, picture, window, stride, NNPadding{})->GetOutput();
  };
  // Read the extents anew on each call, since `pool` replaces `picture`.
  const auto height = [&] { return picture->shape[1]; };
  const auto width = [&] { return picture->shape[2]; };
  if (IsFloat(picture->shape.type) && CanShrink(height()) && CanShrink(width())) {
    while (height() > kMaxExtent || width() > kMaxExtent) {
      // Windows equal to the stride cover each pixel once, so the mean of the partial means is the
      // mean of all pixels. The smaller side shrinks along: a height of 100 and a width of 30
      // become 20 and 5.
      const NNSize window{GetLargestDivisor(width()), GetLargestDivisor(height())};
      Shape smaller = picture->shape;
      smaller[1] /= window.height;
      smaller[2] /= window.width;
      pool(smaller, window, window);
    }
  }
  // The window covers all that is left, so it has a single position.
  pool(result, {width(), height()}, {1, 1});
}

}  // namespace quiren::zuna
