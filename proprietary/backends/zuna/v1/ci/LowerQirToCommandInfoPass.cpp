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
// Returns the steps over rows, batch and columns. An NNMultiplier names each of them by the next
// inner axis: `width` is the step over rows.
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

// The overloads of Lower append the commands of a layer to the list, and return false if no command
// can compute it. Each is for a kind of layer or a family of kinds. This one is for all kinds
// without an overload of their own: it makes one command, which reads the whole input and writes
// the whole result.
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

// Appends the command for a composite layer, which consists of layers that one command computes
// together, such as a convolution and its activation. Returns false if the first of them has no
// input.
bool Lower(qir::CompositeLayer& layer, CommandInfoList& list) {
  const auto inputs = InputMapper::GetInputs(layer);
  if (inputs.empty() || !inputs[0]) return false;

  // One of the members can have a second operand, such as an addition.
  qir::Tensor* second = nullptr;
  if (const auto* function = qir::FindLayer<qir::ElementWiseBase>(layer)) {
    second = function->GetSecondInput();
  } else if (const auto* channelWise = qir::FindLayer<qir::ChannelWiseBase>(layer)) {
    if (!IsConstantChannelWise(*channelWise)) second = channelWise->GetInput(1);
  }

  CommandInfo& command = list.Make(layer, *inputs[0], second);
  SetWeight(layer, command, list);

  // The command sees each element of the batch as one pixel, whatever extents the tensors have.
  if (const auto* first = layer.layers.front().As<qir::FullyConnectedLayer>()) {
    SetFullyConnectedShapes(*first, command);
  }
  return true;
}

// Appends a command for each input of a concatenation. It copies the input to its place in the
// result, along the axis on which the inputs are joined. A later pass removes such a command where
// another one can write the input to that place at once.
bool Lower(qir::ConcatLayer& layer, CommandInfoList& list) {
  const uint32_t rank = layer.GetOutput()->shape.GetRank();
  if (rank > 4 || layer.axis >= rank) {
    LogError("unsupported rank");
    return false;
  }

  const uint32_t axis4D = 4 - rank + layer.axis;  // offsets always have four axes
  uint32_t position = 0;                          // of the next input in the result
  for (qir::Tensor* input : layer.GetInputTensors()) {
    // The command writes only as much of the result as it reads.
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
// The command copies the input to its place in the result: from an offset on and, for example, only
// into every second row, so that another input can fill the rest.
bool Lower(qir::StoreLayer& layer, CommandInfoList& list) {
  // Each input needs an offset, and its steps over rows and columns.
  if (layer.offsets.size() != layer.GetNumInputs() ||
      layer.pitchMultipliers.size() != layer.GetNumInputs()) {
    return false;
  }
  for (uint32_t i = 0; i < layer.GetNumInputs(); ++i) {
    CommandInfo& command = list.Make(layer, *layer.GetInput(i));
    command.outputShape = command.inputShape;
    command.output().offset = ToArray(layer.offsets[i]);
    command.output().pitchMultiplier = ToArray(layer.pitchMultipliers[i]);
  }
  return true;
}

// Returns the smallest batch into which all rows can be divided, both those of a reshape's input
// and those of its result, so that a command can count the rows of each feature map in 16 bits.
// Returns 1 if there is none.
uint32_t FindSmallestBatch(uint64_t inputRows, uint64_t resultRows) {
  for (uint32_t batch = 1; batch <= kMaxBatch; ++batch) {
    if (inputRows % batch == 0 && resultRows % batch == 0 &&
        std::max(inputRows, resultRows) / batch <= UINT16_MAX) {
      return batch;
    }
  }
  return 1;
}

// Gives the input and the result of a reshape the same batch, and divides their rows among it.
void ShareRowsAmongNewBatch(Dimensions& input, Dimensions& result) {
  const auto countRows = [](const Dimensions& dims) {
    return uint64_t{dims[Dimensions::N]} * dims[Dimensions::H];
  };
  const uint32_t batch = FindSmallestBatch(countRows(input), countRows(result));
  for (Dimensions* dims : {&input, &result}) {
    const uint64_t rows = countRows(*dims) / batch;
    (*dims)[Dimensions::N] = batch;
    (*dims)[Dimensions::H] = std::min<uint64_t>(rows, qir::kDynamic);
  }
}

// Appends a command that copies the input, and writes it with the extents of the result. Returns
// false for tensors of more than four axes if one of their extents is dynamic.
bool Lower(qir::ReshapeLayer& layer, CommandInfoList& list) {
  CommandInfo& command = list.Make(layer, *layer.GetInput(0));
  auto from = qir::TryNormalizeTo4D(layer.GetInput(0)->shape);
  auto to = qir::TryNormalizeTo4D(layer.GetOutput()->shape);
  if (!from || !to) return false;

  // A command writes as many feature maps as it reads, and no more than kMaxBatch. Where the batch
  // changes or is larger, the rows of all feature maps are divided among another batch.
  const bool isDynamic = from->IsDynamic() || to->IsDynamic();
  const bool keepsBatch = (*from)[Dimensions::N] == (*to)[Dimensions::N];
  const bool isTooLarge = (*from)[Dimensions::N] > kMaxBatch;
  if (!isDynamic && (!keepsBatch || isTooLarge)) ShareRowsAmongNewBatch(*from, *to);

  // A command has three shapes: what it reads, what it computes from that, here the same, and how
  // it reshapes this result while it writes it.
  command.inputShape = MakeCIShape({layer.GetInput(0)->shape.type, *from});
  command.outputShape = command.inputShape;
  command.reshapeShape = MakeCIShape({layer.GetOutput()->shape.type, *to});
  return true;
}

// Appends a command for each box that the layer cuts out of an image. The layer resizes all boxes
// to the same extents. A command begins to read where its box starts. Where the box ends follows
// from the scale and the size of the result.
bool Lower(qir::CropAndResizeLayer& layer, CommandInfoList& list) {
  enum Operand : uint32_t { kInput, kBoxes, kImageOfBox };
  // Four numbers for each box: y1, x1, y2, x2. They are fractions of the image's extents.
  const auto boxes = GetConstantValues<float>(layer.GetInput(kBoxes));
  const auto images = GetConstantValues<int32_t>(layer.GetInput(kImageOfBox));
  if (images.empty() || boxes.size() != 4 * images.size()) return false;

  for (uint32_t i = 0; i < images.size(); ++i) {
    CommandInfo& command = list.Make(layer, *layer.GetInput(kInput));
    command.inputShape.n = command.outputShape.n = 1;
    command.boxIndex = i;

    const auto getStart = [](float start, uint16_t extent) {
      // The box starts at this pixel or behind it. EncodeResize calculates the same position to
      // write its fraction into the command, so both must round in the same way.
      return SaturatingCast<uint32_t>(
          static_cast<float>(start * static_cast<float>(extent - 1) + 0x1p-23));
    };
    command.boxStart = {getStart(boxes[4 * i + 1], command.inputShape.w),
                        getStart(boxes[4 * i], command.inputShape.h)};

    // Read the box's image from there on, and write the result at the box's place in the batch.
    command.input().offset = {static_cast<uint32_t>(images[i]), command.boxStart.height,
                              command.boxStart.width, 0};
    command.output().offset[Dimensions::N] = i;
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

// Appends a command for each row of a block. It moves each pixel of that row into another element
// of the batch, behind those of the rows before.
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
// reads and while it writes, and columns and channels in between. Returns false for other orders.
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
