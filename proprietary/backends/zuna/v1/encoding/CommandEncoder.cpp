#include "proprietary/backends/zuna/v1/encoding/CommandEncoder.h"

#include "proprietary/backends/zuna/Transpose.h"
#include "proprietary/backends/zuna/v1/encoding/Encoders.h"

namespace quiren::zuna::V1_X {
namespace {

using Field = zuna1::Field;

// Writes the fields of the stage that runs a layer.
void EncodeStage(CommandWriter& writer, const qir::Layer& layer, const PackedFilters& filters) {
  using namespace qir;  // NOLINT: thirty kinds
  if (const auto* convolution = layer.As<ConvolutionBase>()) {
    EncodeConvolution(writer, *convolution, filters);
  } else if (const auto* resize = layer.As<ResizeBase>()) {
    EncodeResize(writer, *resize);
  } else if (layer.Is<Pool2DBase, BackendCustomLayer>()) {
    EncodePool(writer, layer);
  } else if (layer.Is<ElementWiseBase, ChannelWiseBase, AbsLayer, NegLayer, SquareLayer>()) {
    EncodeFunction(writer, layer);
  } else if (layer.Is<ActivationBase, UnaryMathBase>()) {
    EncodeActivation(writer, layer);
  } else if (const auto* transpose = layer.As<TransposeLayer>()) {
    // EncodeGeometry exchanges rows and columns. Only channels need a stage to be exchanged.
    if (GetPermutationCode(*transpose).value_or(0) & kSwapsChannels) {
      writer.Set(Field::swapsColumns, 1);
    }
  } else if (!layer.Is<BatchToSpaceLayer, ConcatLayer, DepthToSpaceLayer, LoadLayer, StoreLayer,
                       ReshapeLayer, CastLayer, SpaceToBatchLayer, SpaceToDepthLayer>()) {
    writer.Fail("no stage runs this");
  }
}

}  // namespace

bool EncodeCommands(const ci::CommandInfoList& commands, const PackedFilters& filters,
                    llvm::MutableArrayRef<zuna1::CommandRecord> records) {
  bool isSound = true;
  size_t index = 0;
  for (const ci::CommandInfo& command : commands) {
    const size_t groupBegin = index - command.isFusedWithPrevious;
    const size_t groupLast = index + command.isFusedWithNext;
    CommandWriter writer(commands.target, command, records[index]);
    writer.Set(Field::number, ++index);
    EncodeGeometry(writer);
    EncodeFlow(writer, {.isFirst = groupBegin == 0, .isLast = groupLast + 1 == records.size()});
    EncodeTiles(writer);
    if (const auto* composite = command.layer->As<qir::CompositeLayer>()) {
      for (const qir::Layer& member : composite->layers) EncodeStage(writer, member, filters);
    } else {
      EncodeStage(writer, *command.layer, filters);
    }
    isSound &= writer.isSound;
  }

  // The first command of a group writes nothing to memory, but must have the output pitches of the
  // second one.
  for (size_t i = 0; i + 1 < records.size(); ++i) {
    if (records[i].Get(Field::endsGroup)) continue;
    for (const Field pitch :
         {Field::outputBatchPitch, Field::outputRowPitch, Field::outputColumnPitch}) {
      records[i].SetLowBits(pitch, records[i + 1].Get(pitch));
    }
  }
  return isSound;
}

}  // namespace quiren::zuna::V1_X
