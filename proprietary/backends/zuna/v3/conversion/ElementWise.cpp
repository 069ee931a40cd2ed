#include "proprietary/backends/zuna/v3/LayerChecks.h"
#include "proprietary/backends/zuna/v3/conversion/Lowerings.h"

// Arithmetic on one tensor, on two tensors, or on a tensor and one value for each of its channels.

namespace quiren::zuna::V3_0 {
namespace {

using qir::Dimensions;

// Which factors bring the stored integers of the operands to the scale of the result.
enum class Scaling {
  kSum,      // one for each operand
  kProduct,  // one, with the scales of both operands
  kSquare,   // one, with the square of the first operand's scale
  kFirst     // one, with the first operand's scale
};

struct Arithmetic {
  ElwMode mode;
  Scaling scaling = Scaling::kFirst;
};

EngineParams MakeRequantParams(const LoweringContext& context, Scaling scaling) {
  const qir::Shape& result = GetValueShape(context.source->getResult(0));
  const qir::Shape& first = GetValueShape(context.operands[0]);
  EngineParams params(context);
  if (scaling == Scaling::kFirst) return params.AddRequant(result, first);
  if (scaling == Scaling::kSquare) {
    return params.AddRequant(result, first,
                             first.GetScale() * first.GetScale() / result.GetScale());
  }
  const qir::Shape& second = GetValueShape(context.operands[1]);
  if (scaling == Scaling::kProduct) {
    params.AddRequant(result, first, first.GetScale() * second.GetScale() / result.GetScale());
  } else {
    params.AddRequant(result, first)
        .Add(notes::realMultiplier2, second.GetScale() / result.GetScale());
  }
  return params.Add(notes::input2Offset, second.GetZeroPoint());
}

// Creates the operations that load the second tensor. If the engine has to repeat its only channel,
// adds this to `params`. If it has to repeat its only image, the loader gets a note.
SbToEweAct2Op LoadSecond(LoweringContext& context, SbldAct1Op first, EngineParams& params) {
  const qir::Shape &a = GetValueShape(first.getInput()), &b = GetValueShape(context.operands[1]);
  auto second = context.Create<SbldAct2Op>(first.getCfg(), context.operands[1]);
  if (IsChannelBroadcast(a, b)) {
    second.setEnableCBroadcastAttr(context.rewriter.getUnitAttr());
    SuggestBufferCMode(first, kDefaultCMode);
    RequireBufferCMode(second, 1);
    params.Add(notes::enableCBroadcast);
  }
  if (IsBatchBroadcast(a, b)) SetMark(second, notes::enableNBroadcast);
  return context.Create<SbToEweAct2Op>(second);
}

// Returns whether the engine can broadcast the second tensor to the first one. It can only repeat a
// single channel or a single image.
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

// Replaces the layer by a flow that computes it. `isChannelWise` tells whether the second operand
// has one value for each channel, or one for all: such an operand is loaded as a table.
LogicalResult LowerToArithmetic(LoweringContext& context, const Arithmetic& arithmetic,
                                bool isChannelWise) {
  const ShapeType type = context.GetResultType();
  const qir::Shape& result = type.getShape();
  const Value input = context.operands[0];
  if (context.operands.size() > 1) {
    const qir::Shape &first = GetValueShape(input), &second = GetValueShape(context.operands[1]);
    if (!(isChannelWise ? HasChannelValues(first, second) : CanBroadcast(first, second))) {
      return mlir::failure();
    }
  }

  const auto inputType = context.GetDataType(GetValueShape(input));
  EngineParams params(context);
  // A requantisation also has a factor if its result has half precision.
  if (IsInteger(result.type) || mlir::isa<mlir::qir::RequantizeLayerOp>(context.source)) {
    params = MakeRequantParams(context, arithmetic.scaling);
  }

  context.StartLayerBlock();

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

// Both functions return the lowering for a kind of layer.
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

  table.Add<ChannelWiseAddLayerOp>(ChannelWise(ELW_Add, kSum));
  table.Add<ChannelWiseMulLayerOp>(ChannelWise(ELW_Mul, kProduct));
  table.Add<ChannelWiseSubLayerOp>(ChannelWise(ELW_Sub12, kSum));
  table.Add<ChannelWiseRSubLayerOp>(ChannelWise(ELW_Sub21, kSum));
  table.Add<ChannelWiseMinLayerOp>(ChannelWise(ELW_Min));
  table.Add<ChannelWiseMaxLayerOp>(ChannelWise(ELW_Max));
}

}  // namespace quiren::zuna::V3_0
