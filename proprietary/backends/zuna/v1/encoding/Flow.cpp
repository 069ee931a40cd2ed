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
// Returns the stage that computes the layer, or kNone if none of these stages does.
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

// Which operands a command reads from memory for the stages behind the convolution. With a
// convolution, that is kNone or kSecond, since the first operand comes from the convolution.
// Without one, it is kFirst or kBoth. These are the values of the field `loader`.
enum class LoadedOperands : uint32_t { kNone, kFirst, kBoth, kSecond };

// Says which stages of the accelerator the layers of a command need, and which operands the command
// reads from memory for the stages behind the convolution.
struct Flow {
  // Takes a further layer into account. Layers must come in the order in which they are computed.
  void Add(const qir::Layer& layer) {
    const Stage stage = GetStage(layer);
    if (stage == Stage::kConvolution) {
      convolves = true;
      const auto* conv2D = layer.As<qir::Conv2DBase>();
      if (conv2D) isDilated = conv2D->dilationRate != NNSize{1, 1};
      return;
    }

    if (loadedOperands == LoadedOperands::kNone) loadedOperands = GetLoadedOperands(layer);
    if (stage == Stage::kNone) {
      movesData = true;
      return;
    }
    if (firstAfterConvolution == Stage::kNone) firstAfterConvolution = stage;
    if (stage != Stage::kPool && firstFunctionOrActivation == Stage::kNone) {
      firstFunctionOrActivation = stage;
    }
  }

  bool convolves = false;
  bool isDilated = false;  // whether the convolution is
  bool movesData = false;  // whether a layer needs no stage
  Stage firstAfterConvolution = Stage::kNone;
  Stage firstFunctionOrActivation = Stage::kNone;
  LoadedOperands loadedOperands = LoadedOperands::kNone;

 private:
  // Returns which operands of the layer count as read from memory in the command's field `loader`.
  // Behind a convolution, the first operand doesn't count, since it is the convolution's result.
  // The second operand of a ChannelWiseBase layer never counts, even if it is a tensor.
  LoadedOperands GetLoadedOperands(const qir::Layer& layer) const {
    const bool hasTwoOperands = layer.Is<qir::ElementWiseBase>();
    if (convolves) return hasTwoOperands ? LoadedOperands::kSecond : LoadedOperands::kNone;
    return hasTwoOperands ? LoadedOperands::kBoth : LoadedOperands::kFirst;
  }
};

// Sets the command's fields that say which data types the stages read and write. If no stage uses a
// field, the field gets the type of the command's input.
class TypeEncoder {
 public:
  explicit TypeEncoder(CommandWriter& writer) : writer_(writer) {}

  // Writes the type of the command's input into the fields of all stages. EncodeStageOf then
  // overwrites those of the stages that run.
  void EncodeForAllStages(qir::DataType inputType) {
    Set(inputType, Field::inputClass, Field::inputSigned);
    SetConvolutionInput(inputType);
    SetConvolutionOutput(inputType);
    SetFunctionInput(inputType);
    SetFunctionOutput(inputType);
  }

  // Writes the data types of a convolution, an element-wise function or an activation. Does nothing
  // for other layers, since their stages have no fields for types. Must be called for the layers in
  // the order in which they are computed: functions and activations share their fields, which must
  // hold the types of the last one.
  void EncodeStageOf(const qir::Layer& layer) {
    const Stage stage = GetStage(layer);
    const qir::DataType output = layer.GetOutput()->shape.type;
    if (stage == Stage::kConvolution) {
      SetConvolutionInput(layer.GetInput(0)->shape.type);
      SetConvolutionOutput(output);
    } else if (stage == Stage::kFunction || stage == Stage::kActivation) {
      const auto* binary = layer.As<qir::ElementWiseBase>();
      SetFunctionInput((binary ? binary->GetFirstInput() : layer.GetInput(0))->shape.type);
      SetFunctionOutput(output);
    }
  }

 private:
  void SetConvolutionInput(qir::DataType type) {
    Set(type, Field::convolvedClass, Field::convolvedSigned);
    writer_.Set(Field::convolvedSignedAgain, IsSigned(type));
    writer_.Set(Field::filterSigned, IsSigned(type));
  }
  void SetConvolutionOutput(qir::DataType type) { Set(type, Field::sumsClass, Field::sumsSigned); }
  void SetFunctionInput(qir::DataType type) {
    Set(type, Field::operandClass, Field::operandSigned);
  }
  void SetFunctionOutput(qir::DataType type) { Set(type, Field::resultClass, Field::resultSigned); }

  void Set(qir::DataType type, Field dataClass, Field isSigned) {
    writer_.Set(dataClass, GetDataClass(type).value_or(DataClass::k16Bit));
    writer_.Set(isSigned, IsSigned(type));
  }

  CommandWriter& writer_;
};

// Writes the types of the data that the stages read and write.
void EncodeTypes(CommandWriter& writer) {
  // The fields of stages that don't run keep the type of the command's input.
  TypeEncoder typeEncoder(writer);
  typeEncoder.EncodeForAllStages(writer.command.inputShape.type);
  for (const qir::Layer* layer : writer.GetLayers()) typeEncoder.EncodeStageOf(*layer);
}

// Sets the fields that say where the stages get their operands: from memory, for example, or from
// the previous command.
void EncodeSourcesOfOperands(CommandWriter& writer, const Flow& flow) {
  using zuna1::ConvolutionSource;
  if (flow.convolves) {
    writer.Set(Field::convolutionSource, writer.command.isFusedWithPrevious
                                             ? ConvolutionSource::kCommandBefore
                                             : ConvolutionSource::kInput);
  }
  writer.Set(Field::loader, flow.loadedOperands);
}

// Writes the order of the stages behind the convolution: the pool, the element-wise function and
// the activation.
void EncodeOrderOfStages(CommandWriter& writer, const Flow& flow) {
  writer.Set(Field::poolsFirst, flow.firstAfterConvolution == Stage::kPool);
  writer.Set(Field::activatesFirst, flow.firstFunctionOrActivation == Stage::kActivation);
}

// Writes how the command depends on others. Commands run in groups: a group is one command, or two
// fused ones. Each group waits for the one before it.
void EncodeDependencies(CommandWriter& writer, GroupPosition position) {
  writer.Set(Field::depends, !position.isFirst);
  writer.Set(Field::nextDepends, !position.isLast);
  writer.Set(Field::stops, position.isLast);

  // Only the last command of a group stores its result in memory.
  const bool endsGroup = !writer.command.isFusedWithNext;
  writer.Set(Field::endsGroup, endsGroup);
  writer.Set(Field::stores, endsGroup);
}

// Writes three fields whose values are known, but not what they mean.
void EncodeUnknownFields(CommandWriter& writer, const Flow& flow) {
  writer.Set(Field::always15, 15);
  writer.Set(Field::always1, 1);
  // This field is 1 on ZUNA 1.5 and 1.7, except for dilated convolutions.
  writer.Set(Field::oldDataPath, writer.target < compiler::TargetId::ZUNA_2_0 && !flow.isDilated);
}

}  // namespace

// Writes which stages of the accelerator the command runs through, the data types between them, and
// whether the command waits for others.
void EncodeFlow(CommandWriter& writer, GroupPosition position) {
  EncodeTypes(writer);
  Flow flow;  // which stages run, and in which order
  for (const qir::Layer* layer : writer.GetLayers()) flow.Add(*layer);
  EncodeSourcesOfOperands(writer, flow);
  EncodeOrderOfStages(writer, flow);
  writer.Set(Field::movesData, flow.movesData);
  EncodeDependencies(writer, position);
  EncodeUnknownFields(writer, flow);
}

}  // namespace quiren::zuna::V1_X
