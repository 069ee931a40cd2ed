#include "proprietary/backends/zuna/v1/multicore/CommandStream.h"

#include <llvm/ADT/STLExtras.h>

#include <cstring>

namespace quiren::zuna::V1_X::multicore {
namespace {

using zuna1::CommandRecord;
using zuna1::Field;

// The fields that hold the address of a tensor that the command reads.
constexpr Field kReadFields[] = {Field::inputAddress, Field::filterAddress,
                                 Field::convolvedSecondAddress, Field::factorsAddress};

// Returns whether each group has one or two commands, also the last one.
bool HasWholeGroups(const CommandStream& stream) {
  for (uint32_t i = 0; i < stream.size(); i += stream.GroupSize(i)) {
    if (stream.GroupSize(i) == 1) continue;
    if (i + 1 == stream.size() || stream.GroupSize(i + 1) != 1) return false;
  }
  return true;
}

template <typename List>
void AddOnce(List& list, uint32_t object) {
  if (!llvm::is_contained(list, object)) list.push_back(object);
}

// Notes that a command reads or writes the tensor. Which of the two follows from the field that
// holds the tensor's address: the one that begins `offset` bytes behind the start of the command.
void AddAccess(Accesses& accesses, uint32_t offset, uint32_t tensor) {
  const auto holdsAddress = [offset](Field field) { return offset == ByteOffset(field); };
  if (holdsAddress(Field::outputAddress)) AddOnce(accesses.writes, tensor);
  if (llvm::any_of(kReadFields, holdsAddress)) AddOnce(accesses.reads, tensor);
}

}  // namespace

// Reads the commands of a compiled network, and finds out which tensors each of them reads and
// writes. `bindings` tells that, since it says which address goes into which field of a command.
// Returns std::nullopt if the code or a binding is invalid.
std::optional<CommandStream> ReadCommandStream(std::span<const uint8_t> code,
                                               const dla::BindingList& bindings,
                                               const dla::MemoryMap& map) {
  if (code.empty() || code.size() % sizeof(CommandRecord) != 0) return std::nullopt;
  CommandStream stream;
  stream.commands.resize(code.size() / sizeof(CommandRecord));
  std::memcpy(stream.commands.data(), code.data(), code.size());
  if (!HasWholeGroups(stream)) return std::nullopt;

  // Each tensor must lie in a buffer that exists.
  const auto hasBuffer = [&map](const dla::MemoryObject& object) {
    return object.bufferIdx < map.mBufferMap.size();
  };
  if (!llvm::all_of(map.mObjectMap, hasBuffer)) return std::nullopt;

  // Find out which command each binding belongs to, and whether it reads or writes the tensor.
  stream.accesses.resize(stream.size());
  for (const dla::Binding& binding : bindings.mBindings) {
    const dla::MemoryObject* object = map.FindObject(binding.mObjId);
    if (binding.End() > code.size() || !object) return std::nullopt;
    const auto tensor = static_cast<uint32_t>(object - map.mObjectMap.data());

    uint32_t command = binding.mOffset / sizeof(CommandRecord);
    const uint32_t offset = binding.mOffset % sizeof(CommandRecord);
    // An address must not reach into the next command, which may go to the other core.
    if ((binding.End() - 1) / sizeof(CommandRecord) != command) return std::nullopt;

    // The accesses of both commands of a group are stored for the first one.
    if (!stream.StartsGroup(command)) --command;
    AddAccess(stream.accesses[command], offset, tensor);
  }
  return stream;
}

}  // namespace quiren::zuna::V1_X::multicore
