#include "proprietary/backends/zuna/v3/LayerChecks.h"
#include "proprietary/backends/zuna/v3/conversion/Lowerings.h"

// Converts element-wise layers to operations of the element-wise engine. Such a layer computes with
// one tensor, with two tensors, or with a tensor and a value for each of its channels.

namespace quiren::zuna::V3_0 {
namespace {

using qir::Dimensions;

// How the engine brings quantized numbers to the scale of the result.
enum class Scaling {
  kSum,      // each operand has a factor of its own
  kProduct,  // there is one factor, for the product of both operands' scales
  kSquare,   // there is one factor, for the square of the first operand's scale
  kFirst     // there is one factor, for the first operand's scale
};

struct Arithmetic {
  ElwMode mode;
  Scaling scaling = Scaling::kFirst;
};

// Returns the factor that brings the first operand, its square, or the product of both operands to
// the scale of the result.
float GetFactor(const LoweringContext& context, Scaling scaling) {
  const float result = GetValueShape(context.source->getResult(0)).GetScale();
  const float first = GetValueShape(context.operands[0]).GetScale();
  if (scaling == Scaling::kSquare) return first * first / result;
  if (scaling != Scaling::kProduct) return first / result;
  return first * GetValueShape(context.operands[1]).GetScale() / result;
}

// Returns the factors and zero points with which the engine converts quantized numbers, as
// annotations for its operation.
EngineParams MakeRequantParams(const LoweringContext& context, Scaling scaling) {
  const qir::Shape& result = GetValueShape(context.source->getResult(0));
  EngineParams params(context);
  // In a product, this factor is for the product of both operands. In a square, it is for the
  // square. In all other cases, it is for the first operand.
  const float factor = GetFactor(context, scaling);
  params.AddRequant(result, GetValueShape(context.operands[0]), factor);

  // Only a sum has another factor, for its second operand.
  if (scaling == Scaling::kSum) {
    const float secondScale = GetValueShape(context.operands[1]).GetScale();
    params.Add(annotations::realMultiplier2, secondScale / result.GetScale());
  }
  // In sums and products, the second operand has a zero point of its own.
  if (scaling == Scaling::kSum || scaling == Scaling::kProduct) {
    params.Add(annotations::input2Offset, GetValueShape(context.operands[1]).GetZeroPoint());
  }
  return params;
}

// Tells the loader `second` that its tensor has a single channel for all channels of the first one.
void RepeatChannel(LoweringContext& context, SbldAct1Op first, SbldAct2Op second) {
  second.setEnableCBroadcastAttr(context.rewriter.getUnitAttr());
  // In memory, the pixels of the second operand must have no gaps between them. Each pixel of the
  // first operand should be filled up to whole lines of 16 bytes.
  constexpr uint32_t kNoGapsCMode = 1;
  RequireBufferCMode(second, kNoGapsCMode);
  SuggestBufferCMode(first, kDefaultCMode);
}

// Creates the operation that loads the second operand of an element-wise layer. It gets the same
// configuration as `first`, which loads the first operand. With `repeatsChannel`, the engine
// repeats the only channel of the second operand.
SbldAct2Op LoadSecond(LoweringContext& context, SbldAct1Op first, bool repeatsChannel) {
  const qir::Shape &a = GetValueShape(first.getInput()), &b = GetValueShape(context.operands[1]);
  auto second = context.Create<SbldAct2Op>(first.getCfg(), context.operands[1]);
  if (repeatsChannel) RepeatChannel(context, first, second);
  if (IsBatchBroadcast(a, b)) SetFlag(second, annotations::enableNBroadcast);
  return second;
}

// Returns whether the extents of both operands match. The second one can also have a single channel
// or a single image, which the engine then repeats.
bool CanBroadcast(const Dimensions& first, const Dimensions& second) {
  const Dimensions a = NormalizeTo4D(first), b = NormalizeTo4D(second);
  return a[kRows] == b[kRows] && a[kColumns] == b[kColumns] &&
         (a[kBatch] == b[kBatch] || b[kBatch] == 1) &&
         (a[kChannels] == b[kChannels] || b[kChannels] == 1);
}
// Returns whether the second operand has one value for each channel of the first, or one for all.
bool HasChannelValues(const Dimensions& first, const Dimensions& second) {
  const uint32_t values = second.GetNumElements();
  return values == 1 || (values == first.Back() && values == second.Back());
}

// Returns whether the engine can compute with the extents of the layer's operands.
bool DoExtentsMatch(const LoweringContext& context, bool isChannelWise) {
  if (context.operands.size() < 2) return true;
  const qir::Shape& first = GetValueShape(context.operands[0]);
  const qir::Shape& second = GetValueShape(context.operands[1]);
  return isChannelWise ? HasChannelValues(first, second) : CanBroadcast(first, second);
}

// The operands of an element-wise operation, on the way into the engine.
struct LoadedOperands {
  Value first;
  Value second = {};            // null if there is only one operand
  mlir::Type secondType = {};   // of the second operand's elements, if it isn't a table
  bool repeatsChannel = false;  // the second tensor has a single channel for all of the first
};

// Creates the operations that load the second operand as a table of values for the channels.
Value LoadChannelValues(LoweringContext& context) {
  const qir::Shape& result = context.GetResultType().getShape();
  auto configuration = context.Create<CfldCfgOp>(
      context.GetUI32Attr(result[kChannels]),
      context.GetDataType(GetValueShape(context.operands[0])), context.GetDataType(result));
  return context.Create<CfldBnOp>(configuration, context.operands[1]);
}

// Creates the operations that load a tensor, and a table with values for its channels.
LoadedOperands LoadTensorAndChannelValues(LoweringContext& context) {
  const Value table = LoadChannelValues(context);
  SbldAct1Op tensor = context.Load(context.operands[0]);
  return {.first = context.Create<SbToEweAct1Op>(tensor), .second = table};
}

// Creates the operations that bring one or two tensors from memory to the element-wise engine. Each
// tensor has a loader, which copies it to the chip (`SbldAct…Op`), and an operation that passes it
// from there to the engine (`SbToEweAct…Op`).
LoadedOperands LoadTensors(LoweringContext& context) {
  SbldAct1Op firstLoader = context.Load(context.operands[0]);
  const Value first = context.Create<SbToEweAct1Op>(firstLoader);
  if (context.operands.size() < 2) return {.first = first};

  // If the second tensor has a single channel, the engine repeats it for all channels of the first.
  const qir::Shape& firstShape = GetValueShape(context.operands[0]);
  const qir::Shape& secondShape = GetValueShape(context.operands[1]);
  const bool repeatsChannel = IsChannelBroadcast(firstShape, secondShape);

  SbldAct2Op secondLoader = LoadSecond(context, firstLoader, repeatsChannel);
  const Value second = context.Create<SbToEweAct2Op>(secondLoader);
  return {.first = first,
          .second = second,
          .secondType = context.GetDataType(secondShape),
          .repeatsChannel = repeatsChannel};
}

// Returns whether the engine must bring numbers to the scale of the result. It must do so for
// integers, and for a RequantizeLayer of any type.
bool MustRescale(const LoweringContext& context) {
  return IsInteger(context.GetResultType().getShape().type) ||
         mlir::isa<mlir::qir::RequantizeLayerOp>(context.source);
}

// Creates the operation that computes the result from the loaded operands.
EweElwOp CreateComputation(LoweringContext& context, ElwMode mode, const LoadedOperands& operands) {
  const auto modeAttribute = ElwModeAttr::get(context.GetContext(), mode);
  const mlir::Type resultType = context.GetDataType(context.GetResultType().getShape());
  const mlir::Type firstType = context.GetDataType(GetValueShape(context.operands[0]));
  return context.Create<EweElwOp>(modeAttribute, resultType, operands.first, firstType,
                                  operands.second, operands.secondType);
}

// Annotates a computation with what the engine must know: how it brings quantized numbers to the
// scale of the result, and whether it repeats the second operand's channel.
void AddEngineParams(LoweringContext& context, EweElwOp computation, Scaling scaling,
                     bool repeatsChannel) {
  EngineParams params =
      MustRescale(context) ? MakeRequantParams(context, scaling) : EngineParams(context);
  if (repeatsChannel) params.Add(annotations::enableCBroadcast);
  AddAttributes(computation, params.get());
}

// Creates the operations that bring the result from the engine to memory. This ends the flow.
Value StoreResult(LoweringContext& context, EweElwOp computation) {
  auto result = context.Create<EweToSbOp>(computation);
  return context.Store(context.GetResultType(), result);
}

// Replaces an element-wise layer, such as a sum of two tensors, by a flow: operations that load the
// operands, compute the result and store it. With `isChannelWise`, the second operand has one value
// for each channel, or one for all.
LogicalResult LowerToArithmetic(LoweringContext& context, const Arithmetic& arithmetic,
                                bool isChannelWise) {
  if (!DoExtentsMatch(context, isChannelWise)) return mlir::failure();

  context.StartLayerBlock();  // begins the flow, which StoreResult ends
  const LoadedOperands operands =
      isChannelWise ? LoadTensorAndChannelValues(context) : LoadTensors(context);
  EweElwOp computation = CreateComputation(context, arithmetic.mode, operands);
  AddEngineParams(context, computation, arithmetic.scaling, operands.repeatsChannel);
  return context.Replace(StoreResult(context, computation));
}

// Return a lowering, that is, a function that converts a layer. ElementWise is for layers that
// compute with whole tensors. ChannelWise is for layers whose second operand has one value for each
// channel, or one for all.
Lowering ElementWise(ElwMode mode, Scaling scaling = Scaling::kFirst) {
  return [=](LoweringContext& context) {
    return LowerToArithmetic(context, {mode, scaling}, /*isChannelWise=*/false);
  };
}
Lowering ChannelWise(ElwMode mode, Scaling scaling = Scaling::kFirst) {
  return [=](LoweringContext& context) {
    return LowerToArithmetic(context, {mode, scaling}, /*isChannelWise=*/true);
  };
}

}  // namespace

static void AddChannelWiseLowerings(LoweringTable& table) {
  using namespace mlir::qir;
  using enum ElwMode;
  using enum Scaling;
  table.Add<ChannelWiseAddLayerOp>(ChannelWise(ELW_Add, kSum));
  table.Add<ChannelWiseMulLayerOp>(ChannelWise(ELW_Mul, kProduct));
  table.Add<ChannelWiseSubLayerOp>(ChannelWise(ELW_Sub12, kSum));
  table.Add<ChannelWiseRSubLayerOp>(ChannelWise(ELW_Sub21, kSum));
  table.Add<ChannelWiseMinLayerOp>(ChannelWise(ELW_Min));
  table.Add<ChannelWiseMaxLayerOp>(ChannelWise(ELW_Max));
}

// Registers the functions that convert element-wise layers. kSum, kProduct and kSquare tell which
// factors bring quantized numbers to the scale of the result.
void AddElementWiseLowerings(LoweringTable& table) {
  using namespace mlir::qir;
  using enum ElwMode;
  using enum Scaling;
  table.Add<ElementWiseAddLayerOp>(ElementWise(ELW_Add, kSum));
  table.Add<ElementWiseSubLayerOp>(ElementWise(ELW_Sub12, kSum));
  table.Add<ElementWiseRSubLayerOp>(ElementWise(ELW_Sub21, kSum));
  table.Add<ElementWiseMulLayerOp>(ElementWise(ELW_Mul, kProduct));
  table.Add<ElementWiseMaxLayerOp>(ElementWise(ELW_Max));
  table.Add<ElementWiseMinLayerOp>(ElementWise(ELW_Min));
  table.Add<AbsLayerOp>(ElementWise(ELW_Abs));
  table.Add<NegLayerOp>(ElementWise(ELW_Neg));
  table.Add<SquareLayerOp>(ElementWise(ELW_Sqr, kSquare));
  table.Add<RequantizeLayerOp>(ElementWise(ElwMode::None));  // only converts and rescales
  AddChannelWiseLowerings(table);
}

}  // namespace quiren::zuna::V3_0
