#include "proprietary/backends/zuna/v1/ci/CommandInfo.h"

#include "proprietary/backends/zuna/ElementSize.h"
#include "proprietary/backends/zuna/v1/ci/TileEncodeConfig.h"

namespace quiren::zuna::V1_X::ci {

// Returns the extent if it is known and fits 16 bits, and 0 otherwise.
static uint16_t GetShortExtent(uint32_t extent) {
  return extent != qir::kDynamic && extent <= UINT16_MAX ? extent : 0;
}

// Returns the type and the four extents with which a command reads or writes a tensor. Replaces an
// extent by 0 if no command can have it.
CIShape MakeCIShape(const qir::Shape& shape) {
  const auto dims = qir::TryNormalizeTo4D(shape);
  if (!dims) return {shape.type};
  const uint32_t batch = (*dims)[0], channels = (*dims)[3];
  return {.type = shape.type,
          // The runtime replaces a dynamic batch by the real one.
          .n = batch == qir::kDynamic ? uint16_t{1} : GetShortExtent(batch),
          .h = GetShortExtent((*dims)[1]),
          .w = GetShortExtent((*dims)[2]),
          .c = channels == qir::kDynamic ? 0 : channels};
}

CommandInfo::CommandInfo() = default;
CommandInfo::~CommandInfo() = default;

// Appends a command for the layer, and returns it. The command reads the tensor `first` and, if it
// isn't nullptr, `second`, and writes the layer's first result. It covers these tensors as a whole
// until the caller limits it to parts of them.
CommandInfo& CommandInfoList::Make(qir::Layer& layer, qir::Tensor& first, qir::Tensor* second) {
  commands_.push_back(new CommandInfo);  // the list owns its commands, and deletes them
  CommandInfo& command = commands_.back();
  command.layer = &layer;
  command.input().tensor = &first;
  command.second().tensor = second;
  command.output().tensor = layer.GetOutput();
  command.inputShape = MakeCIShape(first.shape);
  command.outputShape = MakeCIShape(layer.GetOutput()->shape);

  // Add the command to the indexes that tell which commands read or write a tensor.
  AddReaders(command);
  AddWriter(command);
  return command;
}

// Deletes the command, and removes it from the list and from the indexes that say which commands
// use a tensor. Returns the position of the command that followed it, or end().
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
