#include "proprietary/backends/zuna/v1/encoding/CommandEncoder.h"

#include "proprietary/backends/zuna/Transpose.h"
#include "proprietary/backends/zuna/v1/encoding/Encoders.h"

namespace quiren::zuna::V1_X {
namespace {

using Field = zuna1::Field;

// Writes the fields of the accelerator's stage that computes this layer. A command can compute
// several layers, for example a convolution and a pool, and has fields for each stage. Layers that
// only move or cast data need no stage, except for some transpositions. `filters` has the filters
// of all convolutions.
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
    // EncodeGeometry has already exchanged rows and columns, by exchanging extents and pitches. To
    // exchange columns and channels, the command needs a stage.
    if (GetPermutationCode(*transpose).value_or(0) & kSwapsChannels) {
      writer.Set(Field::swapsColumns, 1);
    }
  } else if (!layer.Is<BatchToSpaceLayer, ConcatLayer, DepthToSpaceLayer, LoadLayer, StoreLayer,
                       ReshapeLayer, CastLayer, SpaceToBatchLayer, SpaceToDepthLayer>()) {
    writer.Fail("no stage runs this");
  }
}

}  // namespace

// Writes each command as the record that the accelerator executes. Returns false if the accelerator
// can't compute a layer, or if a number doesn't fit into its field. A group is a command that runs
// alone, or two that run together.
bool EncodeCommands(const ci::CommandInfoList& commands, const PackedFilters& filters,
                    llvm::MutableArrayRef<zuna1::CommandRecord> records) {
  bool isSound = true;
  size_t index = 0;
  for (const ci::CommandInfo& command : commands) {
    // Find out whether the command belongs to the first or to the last group.
    const size_t firstOfGroup = command.isFusedWithPrevious ? index - 1 : index;
    const size_t lastOfGroup = command.isFusedWithNext ? index + 1 : index;
    const GroupPosition position = {.isFirst = firstOfGroup == 0,
                                    .isLast = lastOfGroup == records.size() - 1};

    CommandWriter writer(commands.target, command, records[index]);
    ++index;
    writer.Set(Field::number, index);  // the first command has number 1

    // EncodeFlow must come before EncodeStage, which reads the order of the stages from the record.
    EncodeGeometry(writer);
    EncodeFlow(writer, position);
    EncodeTiles(writer);

    // A composite layer has several layers that the command computes one after the other.
    if (const auto* composite = command.layer->As<qir::CompositeLayer>()) {
      for (const qir::Layer& member : composite->layers) EncodeStage(writer, member, filters);
    } else {
      EncodeStage(writer, *command.layer, filters);
    }
    isSound &= writer.isSound;
  }

  // The first of two commands in a group writes nothing to memory, but must have the output pitches
  // of the second one.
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
