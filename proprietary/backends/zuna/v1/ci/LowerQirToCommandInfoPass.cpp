#include "proprietary/backends/zuna/v1/ci/LowerQirToCommandInfoPass.h"

#include <algorithm>

#include "common/Arithmetic.h"
#include "common/Log.h"
#include "proprietary/backends/zuna/FullyConnected.h"
#include "proprietary/backends/zuna/InputMapper.h"
#include "proprietary/backends/zuna/Transpose.h"
#include "proprietary/backends/zuna/legalization/Rewriter.h"
#include "qir/Dump.h"
#include "qir/LayerQueries.h"

namespace quiren::zuna::V1_X::ci {
namespace {

using qir::Dimensions;
using qir::GetConstantValues;

std::array<uint32_t, 4> ToArray(const NNTesseract& offset) {
  return {offset.n, offset.h, offset.w, offset.c};
}
// Returns the steps over rows, batch and columns, in this order. The members of NNMultiplier have
// misleading names: `width` is the step over rows, `height` the step over the batch, and `channel`
// the step over columns.
std::array<int32_t, 3> ToArray(const NNMultiplier& steps) {
  return {steps.width, steps.height, steps.channel};
}

// Gives the command its fourth operand, the filter, if the layer has a convolution whose filter is
// no constant.
void SetWeight(const qir::Layer& layer, CommandInfo& command, CommandInfoList& list) {
  const auto* convolution = qir::FindLayer<qir::ConvolutionBase>(layer);
  if (!convolution || !convolution->HasDynamicWeight()) return;
  command.weight().tensor = convolution->GetInput(1);
  list.AddWeightUser(command);
}

void SetFullyConnectedShapes(const qir::FullyConnectedLayer& layer, CommandInfo& command) {
  command.inputShape = MakeCIShape(MakeFullyConnectedInput4DType(layer));
  command.outputShape = {command.outputShape.type, command.inputShape.n, 1, 1,
                         layer.GetInput(1)->shape[0]};
}

// The overloads of Lower append the commands of a layer to the list, and return false if they find
// that no command can compute it. Each is for a kind of layer or a family of kinds. This one is for
// all kinds without an overload of their own: it makes one command, which reads the whole input and
// writes the whole result.
bool Lower(qir::Layer& layer, CommandInfoList& list) {
  const auto inputs = InputMapper::GetInputs(layer);
  if (inputs.empty() || !inputs[0] || layer.GetNumOutputs() == 0) return false;
  CommandInfo& command = list.Make(layer, *inputs[0], inputs.size() > 1 ? inputs[1] : nullptr);
  SetWeight(layer, command, list);
  return true;
}

bool Lower(qir::OutputLayer&, CommandInfoList&) { return true; }

bool Lower(qir::ChannelWiseBase& layer, CommandInfoList& list) {
  list.Make(layer, *layer.GetInput(0), IsConstantChannelWise(layer) ? nullptr : layer.GetInput(1));
  return true;
}

bool Lower(qir::FullyConnectedLayer& layer, CommandInfoList& list) {
  CommandInfo& command = list.Make(layer, *layer.GetInput(0));
  SetWeight(layer, command, list);
  SetFullyConnectedShapes(layer, command);
  return true;
}

// Returns the second tensor that the command of a composite layer reads, such as the other operand
// of an addition, or nullptr if there is none.
qir::Tensor* FindSecondInput(const qir::CompositeLayer& layer) {
  if (const auto* function = qir::FindLayer<qir::ElementWiseBase>(layer)) {
    return function->GetSecondInput();
  }
  const auto* channelWise = qir::FindLayer<qir::ChannelWiseBase>(layer);
  const bool readsTensor = channelWise && !IsConstantChannelWise(*channelWise);
  return readsTensor ? channelWise->GetInput(1) : nullptr;
}

// Appends the command for a composite layer, which consists of layers that one command computes
// together, such as a convolution and its activation.
bool Lower(qir::CompositeLayer& layer, CommandInfoList& list) {
  const auto inputs = InputMapper::GetInputs(layer);
  if (inputs.empty() || !inputs[0]) return false;
  CommandInfo& command = list.Make(layer, *inputs[0], FindSecondInput(layer));
  SetWeight(layer, command, list);
  if (const auto* first = layer.layers.front().As<qir::FullyConnectedLayer>()) {
    SetFullyConnectedShapes(*first, command);
  }
  return true;
}

// Appends a command for each input of a concatenation. It copies the input to its place in the
// result.
bool Lower(qir::ConcatLayer& layer, CommandInfoList& list) {
  const uint32_t rank = layer.GetOutput()->shape.GetRank();
  if (rank > 4 || layer.axis >= rank) {
    LogError("unsupported rank");
    return false;
  }

  const uint32_t axis4D = 4 - rank + layer.axis;  // offsets always have four axes
  uint32_t position = 0;
  for (qir::Tensor* input : layer.GetInputTensors()) {
    CommandInfo& command = list.Make(layer, *input);
    command.outputShape = command.inputShape;
    command.output().offset[axis4D] = position;
    position += input->shape[layer.axis];
  }
  return true;
}

// Appends one command if the batch has up to kMaxBatch elements. That is the most that a command
// can compute, so a larger batch gets several commands. `edit` completes each command.
template <typename F>
bool LowerInBatches(qir::Layer& layer, CommandInfoList& list, F edit) {
  const uint32_t batch = MakeCIShape(layer.GetOutput()->shape).n;
  for (uint32_t n = 0; n < batch; n += kMaxBatch) {
    CommandInfo& command = list.Make(layer, *layer.GetInput(0));
    command.input().offset[Dimensions::N] = command.output().offset[Dimensions::N] = n;
    command.inputShape.n = command.outputShape.n = std::min(batch - n, kMaxBatch);
    edit(command);
  }
  return batch != 0;
}

// Appends the commands that copy a part of the input. The part begins at an offset, and can leave
// out rows or columns.
bool Lower(qir::LoadLayer& layer, CommandInfoList& list) {
  return LowerInBatches(layer, list, [&](CommandInfo& command) {
    command.inputShape = command.outputShape;
    command.input().offset = ToArray(layer.offset);
    command.input().offset[Dimensions::N] += command.output().offset[Dimensions::N];
    command.input().pitchMultiplier = ToArray(layer.pitchMultiplier);
  });
}

// Appends a command for each input of a StoreLayer, which puts a tensor together from its inputs.
// The command can write, for example, only every second row, so that another input fills the rest.
bool Lower(qir::StoreLayer& layer, CommandInfoList& list) {
  const uint32_t inputs = layer.GetNumInputs();
  if (layer.offsets.size() != inputs || layer.pitchMultipliers.size() != inputs) return false;
  for (uint32_t i = 0; i < inputs; ++i) {
    CommandInfo& command = list.Make(layer, *layer.GetInput(i));
    command.outputShape = command.inputShape;
    command.output().offset = ToArray(layer.offsets[i]);
    command.output().pitchMultiplier = ToArray(layer.pitchMultipliers[i]);
  }
  return true;
}

// A reshape's input has `inputRows` rows in all of its feature maps together, and its result has
// `resultRows`. Returns the smallest number of feature maps into which both can be divided evenly,
// with at most 65,535 rows in each: 2 for 100,000 and 50,000 rows, for example. Returns 1 if no
// number up to kMaxBatch is possible.
uint32_t FindSmallestBatch(uint64_t inputRows, uint64_t resultRows) {
  for (uint32_t batch = 1; batch <= kMaxBatch; ++batch) {
    if (inputRows % batch == 0 && resultRows % batch == 0 &&
        std::max(inputRows, resultRows) / batch <= UINT16_MAX) {
      return batch;
    }
  }
  return 1;
}

// Returns whether a command can read and write tensors with these batches: it writes as many
// feature maps as it reads, and at most kMaxBatch.
bool HaveSameValidBatch(const Dimensions& input, const Dimensions& result) {
  const uint32_t batch = input[Dimensions::N];
  return batch == result[Dimensions::N] && batch <= kMaxBatch;
}

// Returns the number of rows of all feature maps together.
uint64_t CountRows(const Dimensions& dims) {
  return uint64_t{dims[Dimensions::N]} * dims[Dimensions::H];
}

// Changes the number of feature maps in `dims` to `batch`, and their height accordingly. For
// example, 4 feature maps with 3 rows become 2 feature maps with 6 rows.
void RegroupRows(Dimensions& dims, uint32_t batch) {
  const uint64_t rows = CountRows(dims) / batch;
  dims[Dimensions::N] = batch;
  // A number beyond 32 bits would wrap around, and could then look valid to later checks.
  dims[Dimensions::H] = std::min<uint64_t>(rows, UINT32_MAX);
}

// Gives a reshape's input and its result the same number of feature maps, since a command writes as
// many feature maps as it reads. For example, an input of 2 feature maps with 6 rows and a result
// of 4 feature maps with 3 rows both become 1 feature map with 12 rows.
void MakeBatchesEqual(Dimensions& input, Dimensions& result) {
  if (input.IsDynamic() || result.IsDynamic()) return;
  if (HaveSameValidBatch(input, result)) return;
  const uint32_t batch = FindSmallestBatch(CountRows(input), CountRows(result));
  RegroupRows(input, batch);
  RegroupRows(result, batch);
}

// Appends a command that copies the input, and reshapes the copy while it writes it.
bool Lower(qir::ReshapeLayer& layer, CommandInfoList& list) {
  const qir::Shape &input = layer.GetInput(0)->shape, &result = layer.GetOutput()->shape;
  auto inputDims = qir::TryNormalizeTo4D(input), resultDims = qir::TryNormalizeTo4D(result);
  if (!inputDims || !resultDims) return false;  // more than four axes, and one is dynamic
  MakeBatchesEqual(*inputDims, *resultDims);    // a command writes as many feature maps as it reads

  CommandInfo& command = list.Make(layer, *layer.GetInput(0));
  command.inputShape = MakeCIShape({input.type, *inputDims});
  command.outputShape = command.inputShape;  // the copy before it is reshaped
  command.reshapeShape = MakeCIShape({result.type, *resultDims});
  return true;
}

// Returns the row or the column of an image with which a box begins. `start` is the box's edge: 0
// for the first row or column, and 1 for the last. `extent` is the image's height or width.
uint32_t GetFirstPixelOfBox(float start, uint16_t extent) {
  // EncodeResize calculates the same position to write its fraction into the command, so both must
  // round in the same way. Positions in commands have 23 bits behind the point.
  constexpr double kSmallestStep = 0x1p-23;
  const float position = start * static_cast<float>(extent - 1) + kSmallestStep;
  return SaturatingCast<uint32_t>(position);
}

// Lets the command begin to read its image at the first row and column of a box. `top` and `left`
// are the edges of the box: 0 for the first row or column of the image, and 1 for the last.
void BeginAtBox(CommandInfo& command, float top, float left) {
  // `inputShape` keeps the extents of the whole image, since the scale is calculated from them.
  // Later, EncodeInputExtents subtracts the rows and columns before the box from these extents.
  command.rowsBeforeBox = GetFirstPixelOfBox(top, command.inputShape.h);
  command.columnsBeforeBox = GetFirstPixelOfBox(left, command.inputShape.w);
  command.input().offset[Dimensions::H] = command.rowsBeforeBox;
  command.input().offset[Dimensions::W] = command.columnsBeforeBox;
}

// Appends a command for each box that the layer cuts out of an image. The command resizes the box,
// and writes it as one element of the result's batch.
bool Lower(qir::CropAndResizeLayer& layer, CommandInfoList& list) {
  enum Operand : uint32_t { kInput, kBoxes, kImageOfBox };
  const auto boxes = GetConstantValues<float>(layer.GetInput(kBoxes));
  const auto images = GetConstantValues<int32_t>(layer.GetInput(kImageOfBox));
  if (images.empty() || boxes.size() != 4 * images.size()) return false;

  for (uint32_t box = 0; box < images.size(); ++box) {
    CommandInfo& command = list.Make(layer, *layer.GetInput(kInput));
    command.boxIndex = box;
    command.inputShape.n = command.outputShape.n = 1;
    command.input().offset[Dimensions::N] = images[box];
    command.output().offset[Dimensions::N] = box;

    // A box has four values: top, left, bottom and right. The last two are only needed later, to
    // calculate the scale.
    const float top = boxes[4 * box], left = boxes[4 * box + 1];
    BeginAtBox(command, top, left);
  }
  return true;
}

// Appends the commands of a layer that moves blocks of `blockRows` rows into channels or into the
// batch: one for each row of a block. The command for row `i` reads rows i, i + blockRows, and so
// on. `setOutput` sets where it writes them.
template <typename F>
void LowerRowsOfBlocks(qir::Layer& layer, uint32_t blockRows, CommandInfoList& list, F setOutput) {
  for (uint32_t i = 0; i < blockRows; ++i) {
    CommandInfo& command = list.Make(layer, *layer.GetInput(0));
    command.input().pitchMultiplier[0] = blockRows;
    command.input().offset[Dimensions::H] = i;
    command.inputShape.h /= blockRows;
    setOutput(i, command);
  }
}

// Appends a command for each row of a block. It moves the pixels of that row into the channels of
// the result, behind those of the rows before.
bool Lower(qir::SpaceToDepthLayer& layer, CommandInfoList& list) {
  if (layer.blockSize < 1) return false;
  const uint32_t block = layer.blockSize;
  LowerRowsOfBlocks(layer, block, list, [&](uint32_t row, CommandInfo& command) {
    command.outputShape.c = command.inputShape.c * block;
    command.output().offset[Dimensions::C] = row * command.outputShape.c;
  });
  return true;
}

// Appends a command for each row of a block. Each pixel of a block goes to a different element of
// the batch. With blocks of 2 rows and 3 columns, for example, the first command writes the
// elements 0 to 2 of the batch, and the second command writes the elements 3 to 5.
bool Lower(qir::SpaceToBatchLayer& layer, CommandInfoList& list) {
  const auto block = GetConstantValues<int32_t>(layer.GetInput(1));  // rows, columns
  if (block.size() != 2 || block[0] < 1 || block[1] < 1) return false;
  LowerRowsOfBlocks(layer, block[0], list, [&](uint32_t row, CommandInfo& command) {
    command.outputShape.n = block[1];
    command.output().offset[Dimensions::N] = row * block[1];
  });
  return true;
}

// Appends the commands that transpose a tensor. A command can exchange rows and columns while it
// reads and while it writes and, from ZUNA 2.0 on, columns and channels in between. Returns false
// for other orders.
bool Lower(qir::TransposeLayer& layer, CommandInfoList& list) {
  const auto order = GetConstantValues<int32_t>(layer.GetInput(1));
  if (order.size() > 4) LogError("Cannot support 5D+ transpose");
  const auto steps = GetPermutationCode(order);
  return steps && LowerInBatches(layer, list, [&](CommandInfo& command) {
           command.readsTransposed = *steps & kSwapsRowsFirst;
           command.writesTransposed = *steps & kSwapsRowsLast;
         });
}

}  // namespace

bool IsConstantChannelWise(const qir::ChannelWiseBase& layer) {
  const auto isConstant = [&](uint32_t i) { return layer.GetInput(i)->IsConstant(); };
  if (layer.Is<qir::ChannelWiseMulAddLayer>()) return isConstant(1) && isConstant(2);
  return layer.Is<qir::ChannelWiseAddLayer, qir::ChannelWiseMulLayer>() && isConstant(1);
}

bool LowerLayer(qir::Layer& layer, CommandInfoList& list) {
  return qir::Dispatch(layer, [&](auto& l) { return Lower(l, list); });
}

bool LowerQirToCommandInfoPass::Run(qir::Graph& graph) {
  for (qir::Layer& layer : graph) {
    if (LowerLayer(layer, commands)) continue;
    LogError("No command computes {}", qir::GetLayerLabel(layer));
    return false;
  }
  return true;
}

}  // namespace quiren::zuna::V1_X::ci
