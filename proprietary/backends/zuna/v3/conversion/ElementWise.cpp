#include "proprietary/backends/zuna/v3/LayerChecks.h"
#include "proprietary/backends/zuna/v3/conversion/Lowerings.h"

// Converts arithmetic on one tensor, on two tensors, or on a tensor and a value for each of its
// channels.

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

// Returns the factors and the zero points that the element-wise engine needs for quantized numbers,
// as annotations for its operation. The factors bring the numbers to the scale of the result.
// `scaling` tells how they follow from the scales of the operands.
EngineParams MakeRequantParams(const LoweringContext& context, Scaling scaling) {
  const qir::Shape& result = GetValueShape(context.source->getResult(0));
  const qir::Shape& first = GetValueShape(context.operands[0]);
  EngineParams params(context);
  if (scaling == Scaling::kFirst) return params.AddRequant(result, first);
  if (scaling == Scaling::kSquare) {
    return params.AddRequant(result, first,
                             first.GetScale() * first.GetScale() / result.GetScale());
  }

  // A product has one factor for both operands. A sum has one for each of them.
  const qir::Shape& second = GetValueShape(context.operands[1]);
  if (scaling == Scaling::kProduct) {
    params.AddRequant(result, first, first.GetScale() * second.GetScale() / result.GetScale());
  } else {
    params.AddRequant(result, first)
        .Add(annotations::realMultiplier2, second.GetScale() / result.GetScale());
  }
  return params.Add(annotations::input2Offset, second.GetZeroPoint());
}

// Creates the operations that load the second operand of an element-wise layer. It can have a
// single channel or a single image, which the engine must repeat to match the first operand.
// `first` is the operation that loads the first one. `params` are the annotations for the engine's
// operation.
SbToEweAct2Op LoadSecond(LoweringContext& context, SbldAct1Op first, EngineParams& params) {
  const qir::Shape &a = GetValueShape(first.getInput()), &b = GetValueShape(context.operands[1]);
  auto second = context.Create<SbldAct2Op>(first.getCfg(), context.operands[1]);
  if (IsChannelBroadcast(a, b)) {
    second.setEnableCBroadcastAttr(context.rewriter.getUnitAttr());
    // In memory, fill up the pixels of the first operand to whole lines of 16 bytes, if possible.
    // The second operand must lie there without gaps between its pixels.
    SuggestBufferCMode(first, kDefaultCMode);
    RequireBufferCMode(second, 1);
    params.Add(annotations::enableCBroadcast);
  }
  if (IsBatchBroadcast(a, b)) SetFlag(second, annotations::enableNBroadcast);
  return context.Create<SbToEweAct2Op>(second);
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

// Replaces an element-wise layer, such as a sum of two tensors, by a flow: operations that load its
// operands, compute, and store the result. With `isChannelWise`, the second operand has one value
// for each channel, or one for all, and is loaded as a table. Fails if the extents of the operands
// don't match.
LogicalResult LowerToArithmetic(LoweringContext& context, const Arithmetic& arithmetic,
                                bool isChannelWise) {
  if (!DoExtentsMatch(context, isChannelWise)) return mlir::failure();
  const ShapeType type = context.GetResultType();
  const qir::Shape& result = type.getShape();
  const Value input = context.operands[0];

  const auto inputType = context.GetDataType(GetValueShape(input));
  EngineParams params(context);  // annotations for the engine's operation

  // Integers need factors that convert them to the scale of the result. A requantization always has
  // one, even if its result is a float.
  if (IsInteger(result.type) || mlir::isa<mlir::qir::RequantizeLayerOp>(context.source)) {
    params = MakeRequantParams(context, arithmetic.scaling);
  }

  context.StartLayerBlock();  // begins the flow, which context.Store ends

  // Load the operands: values for each channel as a table, tensors into the share buffer.
  Value second;
  mlir::Type secondType;
  if (isChannelWise) {
    auto configuration = context.Create<CfldCfgOp>(context.GetUI32Attr(result[kChannels]),
                                                   inputType, context.GetDataType(result));
    second = context.Create<CfldBnOp>(configuration, context.operands[1]);
  }
  auto load = context.Load(input);
  auto first = context.Create<SbToEweAct1Op>(load);
  if (!isChannelWise && context.operands.size() > 1) {
    second = LoadSecond(context, load, params);
    secondType = context.GetDataType(GetValueShape(context.operands[1]));
  }

  // Compute, and store the result.
  auto engine =
      context.Create<EweElwOp>(ElwModeAttr::get(context.GetContext(), arithmetic.mode),
                               context.GetDataType(result), first, inputType, second, secondType);
  AddAttributes(engine, params.get());
  return context.Replace(context.Store(type, context.Create<EweToSbOp>(engine))->getResults());
}

// Return a lowering, which converts a layer, for operations on whole tensors (the first function)
// and for operations with a value for each channel (the second one).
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

// Registers, for each kind of element-wise layer, the function that converts such a layer into
// operations of the element-wise engine. kSum, kProduct and kSquare tell how quantized numbers get
// the scale of the result: each operand of a sum has a factor of its own, for example.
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
  table.Add<RequantizeLayerOp>(ElementWise(None));

  // Operations on a tensor and a value for each of its channels.
  table.Add<ChannelWiseAddLayerOp>(ChannelWise(ELW_Add, kSum));
  table.Add<ChannelWiseMulLayerOp>(ChannelWise(ELW_Mul, kProduct));
  table.Add<ChannelWiseSubLayerOp>(ChannelWise(ELW_Sub12, kSum));
  table.Add<ChannelWiseRSubLayerOp>(ChannelWise(ELW_Sub21, kSum));
  table.Add<ChannelWiseMinLayerOp>(ChannelWise(ELW_Min));
  table.Add<ChannelWiseMaxLayerOp>(ChannelWise(ELW_Max));
}

}  // namespace quiren::zuna::V3_0
