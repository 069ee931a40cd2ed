#include "proprietary/backends/zuna/v1/ci/CommandInfo.h"

#include "proprietary/backends/zuna/ElementSize.h"
#include "proprietary/backends/zuna/v1/ci/TileEncodeConfig.h"

namespace quiren::zuna::V1_X::ci {

// Returns the type and the four extents with which a command reads or writes a tensor. Extents that
// a command can't have become 0, and the command is refused later. A dynamic batch counts as 1,
// since the runtime writes the real one into the command.
CIShape MakeCIShape(const qir::Shape& shape) {
  using qir::Dimensions;
  // The extents as batch (N), rows (H), columns (W) and channels (C). A tensor with a dynamic
  // extent among more than four can't be seen like this.
  const auto dims = qir::TryNormalizeTo4D(shape);
  if (!dims) return {shape.type};

  // All but the channels must fit 16 bits.
  const auto getExtent = [&](Dimensions::Index axis) -> uint16_t {
    const uint32_t extent = (*dims)[axis];
    return extent <= UINT16_MAX ? extent : 0;
  };
  const bool isBatchDynamic = (*dims)[Dimensions::N] == qir::kDynamic;
  const uint32_t channels = (*dims)[Dimensions::C];
  return {shape.type, isBatchDynamic ? uint16_t{1} : getExtent(Dimensions::N),
          getExtent(Dimensions::H), getExtent(Dimensions::W),
          channels == qir::kDynamic ? 0 : channels};
}

CommandInfo::CommandInfo() = default;
CommandInfo::~CommandInfo() = default;

// Appends a command for the layer, and returns it. It reads the tensor `first` and, unless that is
// nullptr, `second`, and writes the layer's first result. At first it covers these tensors as a
// whole. The caller can then limit it to parts of them.
CommandInfo& CommandInfoList::Make(qir::Layer& layer, qir::Tensor& first, qir::Tensor* second) {
  auto* command = new CommandInfo;
  commands_.push_back(command);
  command->input().tensor = &first;
  command->second().tensor = second;
  command->output().tensor = layer.GetOutput();
  command->layer = &layer;
  command->inputShape = MakeCIShape(first.shape);
  command->outputShape = MakeCIShape(layer.GetOutput()->shape);

  // Passes look up which commands read or write a tensor.
  AddReaders(*command);
  AddWriter(*command);
  return *command;
}

// Removes the command from the list, and from the indexes that say which commands read or write a
// tensor. Returns the command that followed it.
CommandInfoList::iterator CommandInfoList::Erase(CommandInfo& command) {
  for (const qir::Tensor* tensor : command.indexedTensors_) {
    for (Index* index : {&readers_, &writers_, &weightUsers_}) {
      const auto entry = index->find(tensor);
      if (entry != index->end()) llvm::erase(entry->second, &command);
    }
  }
  return commands_.erase(command);
}

uint64_t CommandInfoList::GetByteSize(const qir::Tensor& tensor) const {
  if (tensor.shape.IsDynamic()) return 0;
  const TensorPitch& pitch = pitches.at(&tensor);
  return uint64_t{qir::NormalizeTo4D(tensor.shape)[0]} * pitch.w * pitch.h * pitch.c *
         GetElementByteSize(tensor.shape.type);
}

uint32_t CommandInfoList::GetByteOffset(const TensorView& view) const {
  const auto& [n, h, w, c] = view.offset;
  const TensorPitch& pitch = pitches.at(view.tensor);
  return (((n * pitch.h + h) * pitch.w + w) * pitch.c + c) *
         GetElementByteSize(view.tensor->shape.type);
}

void CommandInfoList::AddToIndex(Index& index, const TensorView& view, CommandInfo& command) {
  if (!view) return;
  auto& commands = index[view.tensor];
  if (llvm::is_contained(commands, &command)) return;
  commands.push_back(&command);
  command.indexedTensors_.push_back(view.tensor);
}

llvm::ArrayRef<CommandInfo*> CommandInfoList::Find(const Index& index, const qir::Tensor& tensor) {
  const auto entry = index.find(&tensor);
  return entry == index.end() ? llvm::ArrayRef<CommandInfo*>() : entry->second;
}

}  // namespace quiren::zuna::V1_X::ci
