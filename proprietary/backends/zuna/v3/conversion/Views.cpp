#include <numeric>

#include "proprietary/backends/zuna/v3/conversion/Lowerings.h"

// Converts layers that compute nothing, such as constants, outputs of the network, and layers that
// only select a part of a tensor or put tensors together. Most of them become views, which tell
// where in memory a tensor lies.

namespace quiren::zuna::V3_0 {
namespace {

using qir::Dimensions;

constexpr NNMultiplier kNoScaling{1, 1, 1};
constexpr mlir::UnitAttr kNoTranspose{};  // for a view that doesn't exchange rows and columns

LogicalResult LowerLoad(mlir::qir::LoadLayerOp layer, LoweringContext& context) {
  return context.Replace(LoadView(context, context.GetResultType(), context.operands[0],
                                  layer.getOffset(), layer.getPitchMultiplier()));
}

// Returns the numbers of an operand that has one for each axis, such as the beginning of a slice.
// If it has fewer than four, the outer axes get the number `missing`. Returns std::nullopt if it
// has more, or if it isn't a constant with elements of 32 bits.
std::optional<std::array<int32_t, 4>> GetNumbers(const LoweringContext& context, uint32_t operand,
                                                 int32_t missing) {
  const auto constant = context.GetConstant(operand);
  const auto values = constant ? constant->GetValues<int32_t>() : ArrayRef<int32_t>();
  std::array<int32_t, 4> numbers;
  numbers.fill(missing);
  if (values.empty() || values.size() > numbers.size()) return std::nullopt;
  std::copy(values.begin(), values.end(), numbers.end() - values.size());
  return numbers;
}

// Returns the steps of a view over images, rows and columns. With a step of 2 for rows, for
// example, the view has every second row. The members of NNMultiplier have misleading names.
NNMultiplier MakeSteps(int32_t images, int32_t rows, int32_t columns) {
  return {.width = rows, .height = images, .channel = columns};
}

enum SliceOperand : uint32_t { kTensor, kBegin, kStrides };

// Returns the strides of a slice along the four axes. Returns std::nullopt if GetNumbers does.
std::optional<std::array<int32_t, 4>> GetSliceStrides(const LoweringContext& context) {
  const bool hasStrides = mlir::isa<mlir::qir::StridedSliceLayerOp>(context.source);
  if (!hasStrides) return std::array<int32_t, 4>{1, 1, 1, 1};
  return GetNumbers(context, kStrides, /*missing=*/1);
}

// Converts a slice, which takes a part of a tensor, to a view: it tells where in the memory of the
// tensor this part lies, so that normally nothing is copied.
LogicalResult LowerSlice(LoweringContext& context) {
  const auto begin = GetNumbers(context, kBegin, /*missing=*/0);
  const auto strides = GetSliceStrides(context);
  // A view can't skip channels, because the channels of a pixel always lie side by side.
  if (!begin || !strides || (*strides)[kChannels] != 1) return mlir::failure();

  const auto [n, h, w, c] = *begin;
  const NNTesseract offset{uint32_t(n), uint32_t(h), uint32_t(w), uint32_t(c)};
  const NNMultiplier steps = MakeSteps((*strides)[kBatch], (*strides)[kRows], (*strides)[kColumns]);
  return context.Replace(
      LoadView(context, context.GetResultType(), context.operands[kTensor], offset, steps));
}

// Converts a cast between integers to a view of its input. This is only possible if the elements of
// both types have the same size.
LogicalResult LowerCast(LoweringContext& context) {
  const ShapeType result = context.GetResultType();
  if (GetDataTypeSize(result.getShape().type) !=
      GetDataTypeSize(GetValueShape(context.operands[0]).type)) {
    return mlir::failure();
  }
  return context.Replace(LoadView(context, result, context.operands[0], {}));
}

// Returns whether a constant is the filter of fully connected layers, and nothing else reads it.
bool IsOnlyFullyConnectedFilter(mlir::qir::ConstOp constant) {
  const auto isFilter = [](mlir::OpOperand& use) {
    return use.getOperandNumber() == kFilter &&
           mlir::isa<mlir::qir::FullyConnectedLayerOp>(use.getOwner());
  };
  return !constant->use_empty() && llvm::all_of(constant->getUses(), isFilter);
}

// Converts a constant of the network to one with four axes, as the engines need it.
LogicalResult LowerConstant(mlir::qir::ConstOp constant, LoweringContext& context) {
  if (!constant.getValueAttr()) return mlir::failure();
  const ShapeType type = mlir::cast<ShapeType>(constant.getType());
  // The filter of a fully connected layer gets the extents {outputs, 1, 1, inputs}. If other layers
  // read the constant, too, it gets other extents here, and LowerFullyConnected provides the filter
  // with the right ones.
  const ShapeType converted =
      IsOnlyFullyConnectedFilter(constant) ? type.ToFullyConnected4D() : type.NormalizeTo4D();
  auto tensor = context.Create<ConstTensorOp>(converted, constant.getValueAttr());
  return context.Replace(tensor->getResults());
}

LogicalResult LowerOutput(mlir::qir::OutputLayerOp layer, LoweringContext& context) {
  const auto type = mlir::cast<ShapeType>(context.operands[0].getType());
  context.Create<OutputTensorOp>(context.operands[0], layer.getLinkAttr(),
                                 mlir::TypeAttr::get(type.NormalizeTo4D()));
  return context.Replace({});
}

// Converts a concatenation. Where possible, its parts are written directly to where they belong in
// the result.
LogicalResult LowerConcat(mlir::qir::ConcatLayerOp layer, LoweringContext& context) {
  const qir::Shape& result = GetValueShape(layer->getResult(0));
  const int64_t axis = int64_t{layer.getAxis()} + 4 - result.GetRank();  // in the NHWC view
  if (axis < 0 || axis > 3) return mlir::failure();
  // If the result has five axes, its NHWC view joins batch and depth into axis 0. The layer can
  // concatenate parts `a` and `b` along the depth. With a batch of 2, they would alternate on axis
  // 0: a, b, a, b. Concatenate can't do that, so the batch must be 1.
  if (axis == 0 && result.GetRank() == 5 && result[0] != 1) return mlir::failure();
  return context.Replace(Concatenate(context, context.GetResultType(), context.operands,
                                     static_cast<Dimensions::Index>(axis)));
}

// Converts a StoreLayer, which writes its operands to different places in its result. `offsets`
// says where in the result each operand begins. `multipliers` says how far apart the operand's
// columns, rows and images lie there. With a factor of 2 for columns, for example, the operand only
// fills every second column of the result.
LogicalResult LowerStore(mlir::qir::StoreLayerOp layer, LoweringContext& context) {
  const ShapeType result = context.GetResultType();
  const mlir::ArrayAttr offsets = layer.getOffsetsAttr(),
                        multipliers = layer.getPitchMultipliersAttr();
  if (std::min(offsets.size(), multipliers.size()) < context.operands.size()) {
    return mlir::failure();
  }

  // For each tensor, create a view with its multiplier and its offset, which say where the tensor
  // lies in the result. Then merge the views.
  llvm::SmallVector<Value, 4> parts;
  for (const auto& [part, multiplier, offset] :
       llvm::zip_first(context.operands, multipliers, offsets)) {
    parts.push_back(context.Create<TensorStoreViewOp>(
        result, part, mlir::cast<mlir::qir::NNMultiplierAttr>(multiplier),
        mlir::cast<mlir::qir::NNTesseractAttr>(offset), kNoTranspose));
  }
  return context.Replace(context.Create<TensorMergeOp>(result, parts)->getResults());
}

}  // namespace

Value LoadView(LoweringContext& context, ShapeType result, Value tensor, const NNTesseract& offset,
               const NNMultiplier& multiplier) {
  auto view = context.Create<TensorLoadViewOp>(result, tensor, multiplier, offset, kNoTranspose);
  if (multiplier.channel != 1) SuggestBufferCMode(view, kDefaultCMode);
  return view;
}

// Concatenates tensors along an axis. For each part, creates a view that says where in the result
// the part lies, so that the engines can write it there directly.
Value Concatenate(LoweringContext& context, ShapeType result, ValueRange parts,
                  Dimensions::Index axis) {
  std::array<uint32_t, 4> offsets = {};  // of the next part, for each axis
  llvm::SmallVector<Value, 4> views;
  for (Value part : parts) {
    const auto [n, h, w, c] = offsets;
    views.push_back(context.Create<TensorStoreViewOp>(result, part, kNoScaling,
                                                      NNTesseract{n, h, w, c}, kNoTranspose));
    offsets[axis] += NormalizeTo4D(GetValueShape(part))[axis];
  }
  return context.Create<TensorMergeOp>(result, views);
}

ShapeType GetTypeOfOneImage(LoweringContext& context, const qir::Shape& batch) {
  qir::Shape image = batch;
  image[kBatch] = 1;
  return context.GetType(image);
}

// For operations that can only compute one image at a time: calls `lower` for each image of a
// batch, and concatenates the results. Returns null if `lower` does.
Value LowerImages(LoweringContext& context, ShapeType result, Value tensor,
                  llvm::function_ref<Value(ShapeType result, Value image)> lower) {
  const qir::Shape batch = NormalizeTypeTo4D(GetValueShape(tensor));
  const uint32_t numImages = batch[kBatch];
  if (numImages == 1) return lower(result, tensor);

  const ShapeType imageType = GetTypeOfOneImage(context, batch);
  const ShapeType imageResultType = GetTypeOfOneImage(context, result.getShape());
  llvm::SmallVector<Value, 4> results;
  for (uint32_t n = 0; n < numImages; ++n) {
    const Value image = LoadView(context, imageType, tensor, /*offset=*/{n, 0, 0, 0});
    const Value imageResult = lower(imageResultType, image);
    if (!imageResult) return nullptr;
    results.push_back(imageResult);
  }
  return Concatenate(context, result, results, Dimensions::N);
}

void AddViewLowerings(LoweringTable& table) {
  using namespace mlir::qir;
  table.Add<LoadLayerOp>(LowerLoad);
  table.Add<SliceLayerOp>(LowerSlice);
  table.Add<StridedSliceLayerOp>(LowerSlice);
  table.Add<CastLayerOp>(LowerCast);
  table.Add<ConstOp>(LowerConstant);
  table.Add<OutputLayerOp>(LowerOutput);
  table.Add<ConcatLayerOp>(LowerConcat);
  table.Add<StoreLayerOp>(LowerStore);
}

}  // namespace quiren::zuna::V3_0
