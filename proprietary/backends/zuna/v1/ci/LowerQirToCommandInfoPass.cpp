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
std::array<int32_t, 3> ToArray(const NNMultiplier& steps) {
  return {steps.width, steps.height, steps.channel};
}

// The computed weights of a convolution, of which there is one at most.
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

// One function for each kind or family of layers; the closest one is taken.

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

bool Lower(qir::CompositeLayer& layer, CommandInfoList& list) {
  const auto inputs = InputMapper::GetInputs(layer);
  if (inputs.empty() || !inputs[0]) return false;
  qir::Tensor* second = nullptr;
  if (const auto* function = qir::FindLayer<qir::ElementWiseBase>(layer)) {
    second = function->GetSecondInput();
  } else if (const auto* channelWise = qir::FindLayer<qir::ChannelWiseBase>(layer)) {
    if (!IsConstantChannelWise(*channelWise)) second = channelWise->GetInput(1);
  }
  CommandInfo& command = list.Make(layer, *inputs[0], second);
  SetWeight(layer, command, list);
  if (const auto* first = layer.layers.front().As<qir::FullyConnectedLayer>()) {
    SetFullyConnectedShapes(*first, command);
  }
  return true;
}

bool Lower(qir::ConcatLayer& layer, CommandInfoList& list) {
  const uint32_t rank = layer.GetOutput()->shape.GetRank();
  if (rank > 4 || layer.axis >= rank) {
    LogError("unsupported rank");
    return false;
  }
  uint32_t position = 0;
  for (qir::Tensor* input : layer.GetInputTensors()) {
    CommandInfo& command = list.Make(layer, *input);
    command.outputShape = command.inputShape;
    command.output().offset[4 - rank + layer.axis] = position;
    position += input->shape[layer.axis];
  }
  return true;
}

// A command for as many pictures as one can count.
template <typename F>
bool LowerPictures(qir::Layer& layer, CommandInfoList& list, F edit) {
  const uint32_t pictures = MakeCIShape(layer.GetOutput()->shape).n;
  for (uint32_t n = 0; n < pictures; n += kMaxBatch) {
    CommandInfo& command = list.Make(layer, *layer.GetInput(0));
    command.input().offset[Dimensions::N] = command.output().offset[Dimensions::N] = n;
    command.inputShape.n = command.outputShape.n = std::min(pictures - n, kMaxBatch);
    edit(command);
  }
  return pictures != 0;
}

bool Lower(qir::LoadLayer& layer, CommandInfoList& list) {
  return LowerPictures(layer, list, [&](CommandInfo& command) {
    command.inputShape = command.outputShape;
    command.input().offset = ToArray(layer.offset);
    command.input().offset[Dimensions::N] += command.output().offset[Dimensions::N];
    command.input().pitchMultiplier = ToArray(layer.pitchMultiplier);
  });
}

bool Lower(qir::StoreLayer& layer, CommandInfoList& list) {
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

// How few pictures can hold all rows, before and after; one where none can.
uint32_t CountPictures(uint64_t before, uint64_t after) {
  for (uint32_t pictures = 1; pictures <= kMaxBatch; ++pictures) {
    if (before % pictures == 0 && after % pictures == 0 &&
        std::max(before, after) / pictures <= UINT16_MAX) {
      return pictures;
    }
  }
  return 1;
}

// A copy whose result is written with other extents.
bool Lower(qir::ReshapeLayer& layer, CommandInfoList& list) {
  CommandInfo& command = list.Make(layer, *layer.GetInput(0));
  auto from = qir::TryNormalizeTo4D(layer.GetInput(0)->shape);
  auto to = qir::TryNormalizeTo4D(layer.GetOutput()->shape);
  if (!from || !to) return false;
  const bool isOpen = from->IsDynamic() || to->IsDynamic();
  const bool keepsBatches = (*from)[Dimensions::N] == (*to)[Dimensions::N];
  if (!isOpen && (!keepsBatches || (*from)[Dimensions::N] > kMaxBatch)) {
    const auto countRows = [](const Dimensions& dims) {
      return uint64_t{dims[Dimensions::N]} * dims[Dimensions::H];
    };
    const uint32_t pictures = CountPictures(countRows(*from), countRows(*to));
    for (Dimensions* dims : {&*from, &*to}) {
      const uint64_t rows = countRows(*dims) / pictures;
      (*dims)[Dimensions::N] = pictures;
      (*dims)[Dimensions::H] = std::min<uint64_t>(rows, qir::kDynamic);
    }
  }
  command.inputShape = MakeCIShape({layer.GetInput(0)->shape.type, *from});
  command.outputShape = command.inputShape;
  command.reshapeShape = MakeCIShape({layer.GetOutput()->shape.type, *to});
  return true;
}

// A command for each box. It begins where the box does, and finds out itself where that ends.
bool Lower(qir::CropAndResizeLayer& layer, CommandInfoList& list) {
  const auto boxes = GetConstantValues<float>(layer.GetInput(1));  // y1, x1, y2, x2
  const auto images = GetConstantValues<int32_t>(layer.GetInput(2));
  if (images.empty() || boxes.size() != 4 * images.size()) return false;
  for (uint32_t i = 0; i < images.size(); ++i) {
    CommandInfo& command = list.Make(layer, *layer.GetInput(0));
    command.inputShape.n = command.outputShape.n = 1;
    command.boxIndex = i;
    const auto getStart = [](float start, uint16_t extent) {
      // The encoder rounds this sum, too, and keeps only what lies behind the point.
      return SaturatingCast<uint32_t>(
          static_cast<float>(start * static_cast<float>(extent - 1) + 0x1p-23));
    };
    command.boxStart = {getStart(boxes[4 * i + 1], command.inputShape.w),
                        getStart(boxes[4 * i], command.inputShape.h)};
    command.input().offset = {static_cast<uint32_t>(images[i]), command.boxStart.height,
                              command.boxStart.width, 0};
    command.output().offset[Dimensions::N] = i;
  }
  return true;
}

// A command for each row of a block. It reads every so many rows, and `spread` sets what it writes.
template <typename F>
void LowerRowPhases(qir::Layer& layer, uint32_t rows, CommandInfoList& list, F spread) {
  for (uint32_t i = 0; i < rows; ++i) {
    CommandInfo& command = list.Make(layer, *layer.GetInput(0));
    command.input().pitchMultiplier[0] = rows;
    command.input().offset[Dimensions::H] = i;
    command.inputShape.h /= rows;
    spread(i, command);
  }
}

bool Lower(qir::SpaceToDepthLayer& layer, CommandInfoList& list) {
  if (layer.blockSize < 1) return false;
  const uint32_t block = layer.blockSize;
  LowerRowPhases(layer, block, list, [&](uint32_t row, CommandInfo& command) {
    command.outputShape.c = command.inputShape.c * block;
    command.output().offset[Dimensions::C] = row * command.outputShape.c;
  });
  return true;
}

bool Lower(qir::SpaceToBatchLayer& layer, CommandInfoList& list) {
  const auto block = GetConstantValues<int32_t>(layer.GetInput(1));
  if (block.size() != 2 || block[0] < 1 || block[1] < 1) return false;
  LowerRowPhases(layer, block[0], list, [&](uint32_t row, CommandInfo& command) {
    command.outputShape.n = block[1];
    command.output().offset[Dimensions::N] = row * block[1];
  });
  return true;
}

bool Lower(qir::TransposeLayer& layer, CommandInfoList& list) {
  const auto order = GetConstantValues<int32_t>(layer.GetInput(1));
  if (order.size() > 4) LogError("Cannot support 5D+ transpose");
  const auto steps = GetPermutationCode(order);
  return steps && LowerPictures(layer, list, [&](CommandInfo& command) {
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
