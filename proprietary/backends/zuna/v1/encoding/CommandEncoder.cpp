#include "proprietary/backends/zuna/v1/encoding/CommandEncoder.h"

#include "proprietary/backends/zuna/Transpose.h"
#include "proprietary/backends/zuna/v1/encoding/Encoders.h"

namespace quiren::zuna::V1_X {
namespace {

using Field = zuna1::Field;

// Tells the command to exchange columns and channels, if the transposition needs that.
// EncodeGeometry has already exchanged rows and columns where necessary.
void EncodeTranspose(CommandWriter& writer, const qir::TransposeLayer& transpose) {
  const bool swapsColumnsAndChannels = GetPermutationCode(transpose).value_or(0) & kSwapsChannels;
  if (swapsColumnsAndChannels) writer.Set(Field::swapsColumns, 1);
}

// Returns whether EncodeStage has nothing to write for the layer, since it only moves or casts
// data. A transpose isn't among these layers.
bool OnlyMovesData(const qir::Layer& layer) {
  using namespace qir;  // NOLINT: a list of its layers
  return layer.Is<BatchToSpaceLayer, ConcatLayer, DepthToSpaceLayer, LoadLayer, StoreLayer,
                  ReshapeLayer, CastLayer, SpaceToBatchLayer, SpaceToDepthLayer>();
}

// Writes the fields of the accelerator's stage that computes this layer.
void EncodeStage(CommandWriter& writer, const qir::Layer& layer, const PackedFilters& filters) {
  using namespace qir;  // NOLINT: many of its layers
  if (const auto* convolution = layer.As<ConvolutionBase>()) {
    EncodeConvolution(writer, *convolution, filters);
  } else if (const auto* resize = layer.As<ResizeBase>()) {
    EncodeResize(writer, *resize);
  } else if (layer.Is<Pool2DBase, BackendCustomLayer>()) {
    EncodePool(writer, layer);  // the only supported custom layers are pools
  } else if (layer.Is<ElementWiseBase, ChannelWiseBase, AbsLayer, NegLayer, SquareLayer>()) {
    EncodeFunction(writer, layer);
  } else if (layer.Is<ActivationBase, UnaryMathBase>()) {
    EncodeActivation(writer, layer);
  } else if (const auto* transpose = layer.As<TransposeLayer>()) {
    EncodeTranspose(writer, *transpose);
  } else if (!OnlyMovesData(layer)) {
    writer.Fail("no stage runs this");
  }
}

// Returns whether the command belongs to the first or to the last group of the list. A group is a
// command that runs alone, or two fused commands.
GroupPosition GetGroupPosition(const ci::CommandInfo& command, size_t index, size_t listSize) {
  const size_t firstOfGroup = command.isFusedWithPrevious ? index - 1 : index;
  const size_t lastOfGroup = command.isFusedWithNext ? index + 1 : index;
  return {.isFirst = firstOfGroup == 0, .isLast = lastOfGroup == listSize - 1};
}

// Writes what the command computes, and how, into its record.
void EncodeCommand(CommandWriter& writer, GroupPosition position, const PackedFilters& filters) {
  EncodeGeometry(writer);
  EncodeFlow(writer, position);
  EncodeTiles(writer);
  // EncodeStage reads the order of the stages, which EncodeFlow has written.
  for (const qir::Layer* layer : writer.GetLayers()) EncodeStage(writer, *layer, filters);
}

// Gives the first of two fused commands the output pitches of the second one. The first one writes
// nothing to memory, but the accelerator demands these pitches.
void CopyPitchesToFirstOfTwo(llvm::MutableArrayRef<zuna1::CommandRecord> records) {
  for (size_t i = 0; i + 1 < records.size(); ++i) {
    const bool isFirstOfTwo = records[i].Get(Field::endsGroup) == 0;
    if (!isFirstOfTwo) continue;
    for (const Field pitch :
         {Field::outputBatchPitch, Field::outputRowPitch, Field::outputColumnPitch}) {
      records[i].SetLowBits(pitch, records[i + 1].Get(pitch));
    }
  }
}

bool WritesDynamicBatch(const ci::CommandInfo& command) {
  return command.output().tensor->shape.IsDynamic();
}

// If the batch of a network is dynamic, the runtime writes the actual batch into all commands. But
// some of them prepare an operand that has a single image in any case, such as a filter. They would
// go on to images that don't exist, and overwrite other tensors. With a batch pitch of 0, they
// compute their only image several times instead.
void KeepFixedBatchesInPlace(const ci::CommandInfoList& commands,
                             llvm::MutableArrayRef<zuna1::CommandRecord> records) {
  if (llvm::none_of(commands, WritesDynamicBatch)) return;
  size_t index = 0;
  for (const ci::CommandInfo& command : commands) {
    zuna1::CommandRecord& record = records[index++];
    if (WritesDynamicBatch(command)) continue;
    for (const Field pitch :
         {Field::inputBatchPitch, Field::secondBatchPitch, Field::outputBatchPitch}) {
      record.SetLowBits(pitch, 0);
    }
  }
}

}  // namespace

// Writes each command into its record, the 448 bytes that the accelerator reads. Returns false if
// the accelerator can't compute a layer, or if a number doesn't fit into its field.
bool EncodeCommands(const ci::CommandInfoList& commands, const PackedFilters& filters,
                    llvm::MutableArrayRef<zuna1::CommandRecord> records) {
  bool isSound = true;
  size_t index = 0;
  for (const ci::CommandInfo& command : commands) {
    CommandWriter writer(commands.target, command, records[index]);
    writer.Set(Field::number, index + 1);
    // A group is a command that runs alone, or two fused commands.
    const GroupPosition position = GetGroupPosition(command, index, records.size());
    EncodeCommand(writer, position, filters);
    isSound &= writer.isSound;
    ++index;
  }

  // The first of two fused commands writes nothing to memory, but needs the pitches of the second.
  CopyPitchesToFirstOfTwo(records);
  KeepFixedBatchesInPlace(commands, records);
  return isSound;
}

}  // namespace quiren::zuna::V1_X
