#include "proprietary/backends/zuna/ElementSize.h"
#include "proprietary/backends/zuna/Pooling.h"
#include "proprietary/backends/zuna/v1/encoding/Encoders.h"
#include "qir/LayerQueries.h"

namespace quiren::zuna::V1_X {
namespace {

using Field = zuna1::Field;

bool IsSigned(qir::DataType type) {
  return qir::BaseType(type) < qir::DataType::UInt4 || qir::IsFloat(type);
}

enum class Stage { kNone, kConvolution, kFunction, kActivation, kPool };
Stage GetStage(const qir::Layer& layer) {
  if (layer.Is<qir::ConvolutionBase>()) return Stage::kConvolution;
  if (layer.Is<qir::Pool2DBase, qir::ResizeBase, qir::BackendCustomLayer>()) return Stage::kPool;
  if (layer.Is<qir::ElementWiseBase, qir::ChannelWiseBase, qir::AbsLayer, qir::NegLayer,
               qir::SquareLayer>()) {
    return Stage::kFunction;
  }
  if (layer.Is<qir::ActivationBase, qir::ExpLayer, qir::RecipLayer, qir::SqrtLayer>()) {
    return Stage::kActivation;
  }
  return Stage::kNone;
}

// What stands between two stages.
class Types {
 public:
  Types(CommandWriter& writer, qir::DataType inputType) : writer_(writer) {
    Set(inputType, Field::inputClass, Field::inputSigned);
    SetConvolved(inputType);
    SetSums(inputType);
    SetOperand(inputType);
    SetResult(inputType);
  }

  void SetConvolved(qir::DataType type) {
    Set(type, Field::convolvedClass, Field::convolvedSigned);
    writer_.Set(Field::convolvedSignedAgain, IsSigned(type));
    writer_.Set(Field::filterSigned, IsSigned(type));
  }
  void SetSums(qir::DataType type) { Set(type, Field::sumsClass, Field::sumsSigned); }
  void SetOperand(qir::DataType type) { Set(type, Field::operandClass, Field::operandSigned); }
  void SetResult(qir::DataType type) { Set(type, Field::resultClass, Field::resultSigned); }

 private:
  void Set(qir::DataType type, Field dataClass, Field isSigned) {
    writer_.Set(dataClass, GetDataClass(type).value_or(DataClass::k16Bit));
    writer_.Set(isSigned, IsSigned(type));
  }

  CommandWriter& writer_;
};

}  // namespace

void EncodeFlow(CommandWriter& writer, GroupPosition position) {
  const ci::CommandInfo& command = writer.command;
  Types types(writer, command.inputShape.type);
  Stage firstBehindConvolution = Stage::kNone, firstOfTwo = Stage::kNone;
  bool convolves = false, isDilated = false, movesData = false;
  uint32_t loader = 0;  // not decided
  const auto add = [&](const qir::Layer& layer) {
    const Stage stage = GetStage(layer);
    const qir::DataType output = layer.GetOutput()->shape.type;
    if (stage == Stage::kConvolution) {
      convolves = true;
      types.SetConvolved(layer.GetInput(0)->shape.type);
      types.SetSums(output);
      const auto* conv2D = layer.As<qir::Conv2DBase>();
      if (conv2D) isDilated = conv2D->dilationRate != NNSize{1, 1};
      return;
    }
    const auto* binary = layer.As<qir::ElementWiseBase>();
    if (loader == 0 && binary) loader = convolves ? 3 : 2;
    if (loader == 0 && !convolves) loader = 1;
    movesData |= stage == Stage::kNone;
    if (stage == Stage::kNone) return;
    if (firstBehindConvolution == Stage::kNone) firstBehindConvolution = stage;
    if (stage == Stage::kPool) return;
    if (firstOfTwo == Stage::kNone) firstOfTwo = stage;
    types.SetOperand((binary ? binary->GetFirstInput() : layer.GetInput(0))->shape.type);
    types.SetResult(output);
  };
  if (const auto* composite = command.layer->As<qir::CompositeLayer>()) {
    for (const qir::Layer& member : composite->layers) add(member);
  } else {
    add(*command.layer);
  }

  using zuna1::ConvolutionSource;
  if (convolves) {
    writer.Set(Field::convolutionSource, command.isFusedWithPrevious
                                             ? ConvolutionSource::kCommandBefore
                                             : ConvolutionSource::kInput);
  }
  writer.Set(Field::loader, loader);
  writer.Set(Field::movesData, movesData);
  writer.Set(Field::poolsFirst, firstBehindConvolution == Stage::kPool);
  writer.Set(Field::activatesFirst, firstOfTwo == Stage::kActivation);
  writer.Set(Field::endsGroup, !command.isFusedWithNext);
  writer.Set(Field::stores, !command.isFusedWithNext);
  writer.Set(Field::stops, position.isLast);
  writer.Set(Field::nextDepends, !position.isLast);
  writer.Set(Field::depends, !position.isFirst);
  writer.Set(Field::always, 0xF);
  writer.Set(Field::alwaysToo, 1);
  writer.Set(Field::oldDataPath, writer.target < compiler::TargetId::ZUNA_2_0 && !isDilated);
}

}  // namespace quiren::zuna::V1_X
