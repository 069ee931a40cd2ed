#include "proprietary/backends/zuna/v3/LayerChecks.h"
#include "proprietary/backends/zuna/v3/conversion/Lowerings.h"

// Arithmetic on one tensor, on two, or on one and a value for each channel.

namespace quiren::zuna::V3_0 {
namespace {

using qir::Dimensions;

// How the scales of operands and result are combined.
enum class Scaling { kSum, kProduct, kSquare, kFirst };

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

// A tensor that meets the first one, and what the engine has to repeat of it.
SbToEweAct2Op LoadSecond(LoweringContext& context, SbldAct1Op first, EngineParams& params) {
  const qir::Shape &a = GetValueShape(first.getInput()), &b = GetValueShape(context.operands[1]);
  auto second = context.Create<SbldAct2Op>(first.getCfg(), context.operands[1]);
  if (IsChannelBroadcast(a, b)) {
    second.setEnableCBroadcastAttr(context.rewriter.getUnitAttr());
    SuggestBufferCMode(first, 16);
    RequireBufferCMode(second, 1);
    params.Add(notes::enableCBroadcast);
  }
  if (IsBatchBroadcast(a, b)) SetMark(second, notes::enableNBroadcast);
  return context.Create<SbToEweAct2Op>(second);
}

// Whether the engine can bring the operands together: only channels and pictures are repeated.
bool CanMeet(const Dimensions& first, const Dimensions& second) {
  const Dimensions a = NormalizeTo4D(first), b = NormalizeTo4D(second);
  return a[1] == b[1] && a[2] == b[2] && (a[0] == b[0] || b[0] == 1) && (a[3] == b[3] || b[3] == 1);
}
// Likewise with a value for each channel, or for all of them.
bool HasChannelValues(const Dimensions& first, const Dimensions& second) {
  const uint32_t values = second.GetNumElements();
  return values == 1 || (values == first.Back() && values == second.Back());
}

LogicalResult Compute(LoweringContext& context, const Arithmetic& arithmetic, bool isChannelWise) {
  const ShapeType type = context.GetResultType();
  const qir::Shape& result = type.getShape();
  const Value input = context.operands[0];
  if (context.operands.size() > 1) {
    const qir::Shape &first = GetValueShape(input), &second = GetValueShape(context.operands[1]);
    if (!(isChannelWise ? HasChannelValues(first, second) : CanMeet(first, second))) {
      return mlir::failure();
    }
  }
  const auto inputType = context.GetDataType(GetValueShape(input));
  EngineParams params(context);
  // Also a requantisation from integers to halves has something to scale.
  if (IsInteger(result.type) || mlir::isa<mlir::qir::RequantizeLayerOp>(context.source)) {
    params = MakeRequantParams(context, arithmetic.scaling);
  }

  context.StartLayerBlock();
  Value second;
  mlir::Type secondType;
  if (isChannelWise) {
    auto configuration = context.Create<CfldCfgOp>(context.GetUI32Attr(result[3]), inputType,
                                                   context.GetDataType(result));
    second = context.Create<CfldBnOp>(configuration, context.operands[1]);
  }
  auto load = context.Load(input);
  auto first = context.Create<SbToEweAct1Op>(load);
  if (!isChannelWise && context.operands.size() > 1) {
    second = LoadSecond(context, load, params);
    secondType = context.GetDataType(GetValueShape(context.operands[1]));
  }
  auto engine =
      context.Create<EweElwOp>(ElwModeAttr::get(context.GetContext(), arithmetic.mode),
                               context.GetDataType(result), first, inputType, second, secondType);
  AddAttributes(engine, params.get());
  return context.Replace(context.Store(type, context.Create<EweToSbOp>(engine))->getResults());
}

Lowering ElementWise(ElwMode mode, Scaling scaling = Scaling::kFirst) {
  return [=](LoweringContext& context) { return Compute(context, {mode, scaling}, false); };
}

Lowering ChannelWise(ElwMode mode, Scaling scaling = Scaling::kFirst) {
  return [=](LoweringContext& context) { return Compute(context, {mode, scaling}, true); };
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
