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

// Returns whether NeedStatedExtents skips layers of this kind, since other functions check the
// extents of their results.
bool AreExtentsCheckedElsewhere(const Layer& layer) {
  return layer
      .Is<Conv3DLayer, FullyConnectedLayer, QLSTMLayer, ReshapeLayer, StoreLayer, TileLayer>();
}

// Returns the extents with which NeedStatedExtents compares the result of a convolution, pool or
// resize. The batch and the channels are those of the input if the layer keeps them. All other
// extents, such as the height, aren't checked there. They are copied from the result itself, so
// that they are always equal.
Dimensions GetExtentsBesidesWindows(const Layer& layer) {
  const Dimensions& input = layer.GetInput(0)->shape;
  Dimensions expected = layer.GetOutput()->shape;
  const bool keepsBatch = !layer.Is<CropAndResizeLayer>();  // it has an image for each box instead
  const bool keepsChannels = !layer.Is<Conv2DBase>();       // its filter decides how many it has
  if (keepsBatch) expected[0] = input[0];
  if (keepsChannels) expected[expected.size() - 1] = input.Back();
  return expected;
}

// Returns the extents of the layer's results that follow from its operands. A reduction can count
// its axes from the last one, by negative numbers. DeriveOutputShapes doesn't know these, so it
// gets a copy of the reduction whose axes are counted from the first one.
auto DeriveExtents(Context& context, const Layer& layer) {
  constexpr uint32_t kAxes = 1;  // operand of a reduction
  if (!layer.Is<ReduceBase>() || !layer.GetInput(kAxes)->IsConstant()) {
    return DeriveOutputShapes(layer);
  }
  const LayerPtr<> copy = context.Clone(layer);
  copy->SetInput(kAxes, context.CreateConstant<int32_t>(layer.GetInput(kAxes)->shape,
                                                        CountAxesFromFirst(layer)));
  return DeriveOutputShapes(*copy);
}

// Returns the extents that each result of the layer should have, or std::nullopt if they can't be
// derived from the operands.
std::optional<llvm::SmallVector<Dimensions, 4>> GetExpectedExtents(Context& context,
                                                                   const Layer& layer) {
  if (layer.Is<Conv2DBase, Pool2DBase, Pool3DBase, ResizeBase>()) {
    return llvm::SmallVector<Dimensions, 4>{GetExtentsBesidesWindows(layer)};
  }
  return DeriveExtents(context, layer);
}

// Returns whether a result of the layer may have the `stated` extents. Normally, these must be the
// `expected` ones, which follow from the operands. A strided slice may have smaller ones: the
// expected ones assume that it goes on to the end of its input.
bool AreEqualOrShorterSlice(const Layer& layer, const Dimensions& stated,
                            const Dimensions& expected) {
  if (!layer.Is<StridedSliceLayer>()) return stated == expected;
  return std::ranges::equal(stated.extents(), expected.extents(), std::less_equal());
}

}  // namespace

// Returns whether the engines can address all elements of a tensor with this shape. They hold
// offsets in 31 bits, and each pixel may have to begin at a multiple of 16 bytes. Returns false if
// an extent is dynamic.
bool IsAddressable(const Shape& shape) {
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
      input(checked.GetInput(0)->shape),
      output(checked.GetOutput()->shape),
      options(compilerOptions) {}

void LayerReport::NeedRank() {
  const uint32_t maxRank = layer.Is<Conv3DLayer, Pool3DBase, ReshapeLayer>() ? 5 : 4;
  const auto fits = [&](const Tensor* tensor) { return tensor->shape.GetRank() <= maxRank; };
  Need(llvm::all_of(GetTensors(), fits), "the rank of shape should be in range [0, {}]", maxRank);
}

void LayerReport::NeedSoundQuantisation() {
  Need(HasSoundQuantisation(layer), "Scale or zero point is impossible");
}

// Requires that the model states the right extents for the layer's results: those that follow from
// the operands. Otherwise rejects the layer.
void LayerReport::NeedStatedExtents() {
  // For reshapes and a few other kinds of layers, other functions check the extents of the results.
  if (AreExtentsCheckedElsewhere(layer)) return;

  HeldErrors errors;  // tell why the extents can't be derived
  const auto expectedExtents = GetExpectedExtents(context_, layer);  // of all results
  if (!expectedExtents) {
    return RejectFor("the shape of the output does not follow from the inputs", errors.Release());
  }

  for (uint32_t i = 0; i < expectedExtents->size(); ++i) {
    const Dimensions &stated = layer.GetOutput(i)->shape, &expected = (*expectedExtents)[i];
    // `stated` must be equal to `expected`. Only a strided slice may have smaller extents: none of
    // its operands says where the slice ends, so `expected` is for a slice up to the end of the
    // input.
    Need(AreEqualOrShorterSlice(layer, stated, expected),
         "the shape of the output should be {}, but is {}", expected, stated);
  }
}

// Rejects the layer if an operand has another number of bits per element than the first result.
void LayerReport::NeedSameBitWidth() {
  for (uint32_t i = 0; i < layer.GetNumInputs(); ++i) {
    const DataType type = layer.GetInput(i)->shape.type;
    Need(GetDataTypeSize(type) == GetDataTypeSize(output.type),
         "Non-CONV OPs should have identical input/output bitwidth: opeand[{}]:{}, output: {}", i,
         type, output.type);
  }
}

// Rejects the layer if the padding on a side doesn't fit into the four bits that a command has for
// it.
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
  Need(BaseType(input.type) == BaseType(output.type) &&
           IsQuantized(input.type) == IsQuantized(output.type),
       "The input and output types are not compatible.");
}

// Rejects the layer if its first operand has more than 65,535 pixels, counted over the whole batch,
// or if their number isn't known yet.
void LayerReport::NeedCountableRows() {
  constexpr uint64_t kMaxPixels = 65535;
  const auto image = TryNormalizeTo4D(input);
  const auto pixels =
      image ? Dimensions{(*image)[0], (*image)[1], (*image)[2]}.GetNumElements64() : std::nullopt;
  Need(pixels && *pixels <= kMaxPixels,
       "Cannot support the input of which N * H * W is greater than 65535. Got {}.", input.dims());
}

void LayerReport::NeedAddressable(const Tensor& tensor) {
  Need(IsAddressable(tensor.shape), "the shape {} is too large", tensor.shape.dims());
}

const std::optional<Expansion>& LayerReport::GetExpansion() {
  if (expansion_) return *expansion_;
  HeldErrors errors;  // tell why the layer can't be replaced
  // Expand doesn't change the layer, although its parameter isn't const. So the cast is safe.
  expansion_.emplace(Expand(context_, const_cast<Layer&>(layer)));
  expansionErrors_ = errors.Release();
  return *expansion_;
}

bool LayerReport::NeedExpansion(std::string_view reason) {
  if (GetExpansion()) return true;
  RejectFor(reason, expansionErrors_);
  return false;
}

// Rejects the layer for `reason`, and for the errors that tell more about it. They were kept out of
// the log, since another target may run the layer. If none does, the log lists them as reasons.
void LayerReport::RejectFor(std::string_view reason, llvm::ArrayRef<std::string> errors) {
  Reject("{}", reason);
  for (const std::string& error : errors) Reject("{}", error);
}

// Returns all results, then all operands that aren't nullptr.
std::vector<const Tensor*> LayerReport::GetTensors() const {
  std::vector<const Tensor*> tensors;
  for (const OpResult& result : layer.GetOutputs()) tensors.push_back(&result);
  for (const Tensor* input : layer.GetInputTensors()) {
    if (input) tensors.push_back(input);
  }
  return tensors;
}

}  // namespace quiren::zuna
