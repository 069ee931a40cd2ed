#include "proprietary/backends/zuna/support/LayerReport.h"

#include <algorithm>
#include <functional>

#include "common/Arithmetic.h"
#include "proprietary/backends/zuna/ElementSize.h"
#include "proprietary/backends/zuna/legalization/Rewriter.h"
#include "qir/LayerQueries.h"
#include "qir/ShapeDerivation.h"

namespace quiren::zuna {

using namespace qir;

namespace {

// Returns whether the extents of the result don't follow from the operands alone. Either the model
// chooses them, which validation has checked, or they depend on windows, which other rules check.
bool ChoosesExtents(const Layer& layer) {
  return layer.Is<Conv2DBase, Conv3DLayer, FullyConnectedLayer, Pool2DBase, Pool3DBase, ResizeBase,
                  QLSTMLayer, ReshapeLayer, StoreLayer, TileLayer>();
}

}  // namespace

bool IsReachable(const Shape& shape) {
  const auto count = shape.GetNumElements64();
  if (!count || shape.empty()) return count.has_value();
  constexpr uint64_t kPixelAlignment = 16;  // bytes
  const uint64_t channels = std::max(shape.Back(), 1u);
  const uint64_t pixelBytes = AlignTo(channels * GetElementByteSize(shape.type), kPixelAlignment);
  return *count / channels <= INT32_MAX / pixelBytes;
}

LayerReport::LayerReport(SupportChecker& checker, const CompilerOptions& compilerOptions,
                         const Layer& checked)
    : Report(checker),
      layer(checked),
      in(checked.GetInput(0)->shape),
      out(checked.GetOutput()->shape),
      options(compilerOptions) {}

void LayerReport::NeedRank() {
  const uint32_t maxRank = layer.Is<Conv3DLayer, Pool3DBase, ReshapeLayer>() ? 5 : 4;
  const auto fits = [&](const Tensor* tensor) { return tensor->shape.GetRank() <= maxRank; };
  Need(llvm::all_of(GetTensors(), fits), "the rank of shape should be in range [0, {}]", maxRank);
}

void LayerReport::NeedSoundQuantisation() {
  Need(HasSoundQuantisation(layer), "Scale or zero point is impossible");
}

void LayerReport::NeedStatedExtents() {
  const auto check = [this](const Dimensions& expected, uint32_t result) {
    const Dimensions& stated = layer.GetOutput(result)->shape;
    // A strided slice is derived as if it went on to the end of its input. It may end earlier.
    const bool fits =
        layer.Is<StridedSliceLayer>()
            ? std::ranges::equal(stated.extents(), expected.extents(), std::less_equal())
            : expected == stated;
    Need(fits, "the shape of the output should be {}, but is {}", expected, stated);
  };

  // Of these layers only the batch follows, and for those without weights also the channels.
  if (layer.Is<Conv2DBase, Pool2DBase, Pool3DBase, ResizeBase>()) {
    Dimensions expected = out;
    if (!layer.Is<CropAndResizeLayer>()) expected[0] = in[0];
    if (!layer.Is<Conv2DBase>()) expected[expected.size() - 1] = in.Back();
    return check(expected, 0);
  }
  if (ChoosesExtents(layer)) return;

  const Layer* derived = &layer;
  LayerPtr<> copy;
  if (layer.Is<ReduceBase>() && layer.GetInput(1)->IsConstant()) {
    // Shape derivation only knows axes that are counted from the first.
    const auto axes = CountAxesFromFirst(layer);
    copy = context_.Clone(layer);
    copy->SetInput(1, context_.CreateConstant<int32_t>(layer.GetInput(1)->shape, axes));
    derived = copy.get();
  }
  const auto results = DeriveOutputShapes(*derived);
  if (!Need(results.has_value(), "the shape of the output does not follow from the inputs")) return;
  for (uint32_t i = 0; i < results->size(); ++i) check((*results)[i], i);
}

void LayerReport::NeedSameBitWidth() {
  for (uint32_t i = 0; i < layer.GetNumInputs(); ++i) {
    const DataType type = layer.GetInput(i)->shape.type;
    Need(GetDataTypeSize(type) == GetDataTypeSize(out.type),
         "Non-CONV OPs should have identical input/output bitwidth: opeand[{}]:{}, output: {}", i,
         type, out.type);
  }
}

void LayerReport::NeedSmallPadding(const NNPadding& padding) {
  const std::pair<const char*, uint32_t> sides[] = {{"top", padding.top},
                                                    {"bottom", padding.bottom},
                                                    {"left", padding.left},
                                                    {"right", padding.right}};
  constexpr uint32_t kPaddingEnd = 16;  // a command has four bits for each side
  for (const auto& [side, amount] : sides) {
    Need(amount < kPaddingEnd, "invalid padding.{}: {}", side, amount);
  }
}

void LayerReport::NeedSameElementType() {
  Need(BaseType(in.type) == BaseType(out.type) && IsQuantized(in.type) == IsQuantized(out.type),
       "The input and output types are not compatible.");
}

void LayerReport::NeedCountableRows() {
  constexpr uint64_t kMaxPixels = 65535;
  const auto image = TryNormalizeTo4D(in);
  const auto pixels =
      image ? Dimensions{(*image)[0], (*image)[1], (*image)[2]}.GetNumElements64() : std::nullopt;
  Need(pixels && *pixels <= kMaxPixels,
       "Cannot support the input of which N * H * W is greater than 65535. Got {}.", in.dims());
}

void LayerReport::NeedReachable(const Tensor& tensor) {
  Need(IsReachable(tensor.shape), "the shape {} is too large", tensor.shape.dims());
}

const std::optional<Expansion>& LayerReport::GetExpansion() {
  // Expand doesn't change the layer, although rewriters take it without const.
  if (!expansion_) expansion_.emplace(Expand(context_, const_cast<Layer&>(layer)));
  return *expansion_;
}

std::vector<const Tensor*> LayerReport::GetTensors() const {
  std::vector<const Tensor*> tensors;
  for (const OpResult& result : layer.GetOutputs()) tensors.push_back(&result);
  for (const Tensor* input : layer.GetInputTensors()) {
    if (input) tensors.push_back(input);
  }
  return tensors;
}

}  // namespace quiren::zuna
