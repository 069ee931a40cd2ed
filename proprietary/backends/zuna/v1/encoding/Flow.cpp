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

// The stages of the accelerator that a command can run through.
enum class Stage { kNone, kConvolution, kFunction, kActivation, kPool };
// Returns the stage that computes the layer, or kNone for layers that only move data.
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

// The values of the field `loader`.
enum class Loader : uint32_t {
  kUndecided,
  kOneTensor,
  kTwoTensors,
  kSecondTensorBehindConvolution,
};

// Writes the data types that the stages read and write. If a stage doesn't run, its fields get the
// type of the command's input.
class StageTypes {
 public:
  StageTypes(CommandWriter& writer, qir::DataType inputType) : writer_(writer) {
    Set(inputType, Field::inputClass, Field::inputSigned);
    SetConvolutionInput(inputType);
    SetConvolutionOutput(inputType);
    SetFunctionInput(inputType);
    SetFunctionOutput(inputType);
  }

  void SetConvolutionInput(qir::DataType type) {
    Set(type, Field::convolvedClass, Field::convolvedSigned);
    writer_.Set(Field::convolvedSignedAgain, IsSigned(type));
    writer_.Set(Field::filterSigned, IsSigned(type));
  }
  void SetConvolutionOutput(qir::DataType type) { Set(type, Field::sumsClass, Field::sumsSigned); }
  // The function and the activation share these fields. If both run, the fields must have the types
  // of the last one.
  void SetFunctionInput(qir::DataType type) {
    Set(type, Field::operandClass, Field::operandSigned);
  }
  void SetFunctionOutput(qir::DataType type) { Set(type, Field::resultClass, Field::resultSigned); }

 private:
  void Set(qir::DataType type, Field dataClass, Field isSigned) {
    writer_.Set(dataClass, GetDataClass(type).value_or(DataClass::k16Bit));
    writer_.Set(isSigned, IsSigned(type));
  }

  CommandWriter& writer_;
};

}  // namespace

// Writes which stages of the accelerator the command runs through, in which order, and the data
// types between them. Then writes which commands it waits for.
void EncodeFlow(CommandWriter& writer, GroupPosition position) {
  const ci::CommandInfo& command = writer.command;
  StageTypes types(writer, command.inputShape.type);
  Stage firstAfterConvolution = Stage::kNone;
  Stage firstFunctionOrActivation = Stage::kNone;
  bool convolves = false, isDilated = false, movesData = false;
  Loader loader = Loader::kUndecided;

  // Is called for each layer of the command, in the order in which they are computed.
  const auto addLayer = [&](const qir::Layer& layer) {
    const Stage stage = GetStage(layer);
    const qir::DataType output = layer.GetOutput()->shape.type;
    if (stage == Stage::kConvolution) {
      convolves = true;
      types.SetConvolutionInput(layer.GetInput(0)->shape.type);
      types.SetConvolutionOutput(output);
      const auto* conv2D = layer.As<qir::Conv2DBase>();
      if (conv2D) isDilated = conv2D->dilationRate != NNSize{1, 1};
      return;
    }

    // The loader reads the operands that no convolution of the command has computed.
    const auto* binary = layer.As<qir::ElementWiseBase>();
    if (loader == Loader::kUndecided && binary) {
      loader = convolves ? Loader::kSecondTensorBehindConvolution : Loader::kTwoTensors;
    }
    if (loader == Loader::kUndecided && !convolves) loader = Loader::kOneTensor;

    movesData |= stage == Stage::kNone;
    if (stage == Stage::kNone) return;
    if (firstAfterConvolution == Stage::kNone) firstAfterConvolution = stage;
    if (stage == Stage::kPool) return;
    if (firstFunctionOrActivation == Stage::kNone) firstFunctionOrActivation = stage;
    types.SetFunctionInput((binary ? binary->GetFirstInput() : layer.GetInput(0))->shape.type);
    types.SetFunctionOutput(output);
  };

  // A composite layer has several layers that the command computes.
  if (const auto* composite = command.layer->As<qir::CompositeLayer>()) {
    for (const qir::Layer& member : composite->layers) addLayer(member);
  } else {
    addLayer(*command.layer);
  }

  using zuna1::ConvolutionSource;
  if (convolves) {
    writer.Set(Field::convolutionSource, command.isFusedWithPrevious
                                             ? ConvolutionSource::kCommandBefore
                                             : ConvolutionSource::kInput);
  }
  writer.Set(Field::loader, loader);
  writer.Set(Field::movesData, movesData);
  writer.Set(Field::poolsFirst, firstAfterConvolution == Stage::kPool);
  writer.Set(Field::activatesFirst, firstFunctionOrActivation == Stage::kActivation);

  // Each group waits for the one before it. Only the last command of a group stores its result.
  writer.Set(Field::endsGroup, !command.isFusedWithNext);
  writer.Set(Field::stores, !command.isFusedWithNext);
  writer.Set(Field::stops, position.isLast);
  writer.Set(Field::nextDepends, !position.isLast);
  writer.Set(Field::depends, !position.isFirst);

  writer.Set(Field::always15, 0xF);  // all ones
  writer.Set(Field::always1, 1);
  writer.Set(Field::oldDataPath, writer.target < compiler::TargetId::ZUNA_2_0 && !isDilated);
}

}  // namespace quiren::zuna::V1_X
