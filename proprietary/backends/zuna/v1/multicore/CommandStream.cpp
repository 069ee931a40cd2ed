#include "proprietary/backends/zuna/v1/multicore/CommandStream.h"

#include <llvm/ADT/STLExtras.h>

#include <cstring>

namespace quiren::zuna::V1_X::multicore {
namespace {

using zuna1::CommandRecord;
using zuna1::Field;

// The fields that can hold the address of a tensor that another command writes. The other addresses
// from which a command reads lead to constants.
constexpr Field kReadFields[] = {Field::inputAddress, Field::filterAddress,
                                 Field::convolvedSecondAddress, Field::factorsAddress};

// Returns whether each command runs alone or in a pair. Returns false if three or more commands
// would run together, or if the last command lacks its partner.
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

// Adds the tensor to `accesses.writes` or `accesses.reads`. `fieldOffset` tells which field of a
// command holds the tensor's address: that of the output, or one of kReadFields. Ignores other
// fields, which only hold addresses of constants.
void AddReadOrWrite(Accesses& accesses, uint32_t fieldOffset, uint32_t tensorIndex) {
  const auto holdsAddress = [=](Field field) { return fieldOffset == ByteOffset(field); };
  if (holdsAddress(Field::outputAddress)) AddOnce(accesses.writes, tensorIndex);
  if (llvm::any_of(kReadFields, holdsAddress)) AddOnce(accesses.reads, tensorIndex);
}

// Returns the position of a tensor in the map's list, or std::nullopt if the map doesn't have it.
std::optional<uint32_t> FindTensorIndex(const dla::MemoryMap& map, uint64_t tensorId) {
  const dla::MemoryObject* tensor = map.FindObject(tensorId);
  if (!tensor) return std::nullopt;
  return static_cast<uint32_t>(tensor - map.mObjectMap.data());
}

// Notes which command reads or writes a tensor. `binding` says where in the code the tensor's
// address must be written. Returns false if the binding is invalid.
bool AddAccess(CommandStream& stream, const dla::Binding& binding, const dla::MemoryMap& map) {
  const std::optional<uint32_t> tensorIndex = FindTensorIndex(map, binding.mObjId);
  const uint32_t command = binding.mOffset / sizeof(CommandRecord);
  if (!tensorIndex || command >= stream.size()) return false;

  // The bytes into which the address is written must all belong to this command.
  const uint64_t endOfCommand = (uint64_t{command} + 1) * sizeof(CommandRecord);
  if (binding.End() > endOfCommand) return false;

  // Two commands can run together, as a group. The element of `stream.accesses` for the first one
  // then has the tensors of both.
  const bool isSecondOfGroup = !stream.StartsGroup(command);
  const uint32_t firstOfGroup = isSecondOfGroup ? command - 1 : command;
  // The field that gets the address tells whether the tensor is read or written.
  const uint32_t fieldOffset = binding.mOffset % sizeof(CommandRecord);
  AddReadOrWrite(stream.accesses[firstOfGroup], fieldOffset, *tensorIndex);
  return true;
}

// Returns whether each tensor lies in a buffer that exists.
bool HasAllBuffers(const dla::MemoryMap& map) {
  return llvm::all_of(map.mObjectMap, [&map](const dla::MemoryObject& object) {
    return object.bufferIdx < map.mBufferMap.size();
  });
}

}  // namespace

// Reads the commands of a compiled network, and finds out which tensors each group of them
// reads and writes. Returns std::nullopt if the code, a binding or the map is invalid.
std::optional<CommandStream> ReadCommandStream(std::span<const uint8_t> code,
                                               const dla::BindingList& bindings,
                                               const dla::MemoryMap& map) {
  if (code.empty() || code.size() % sizeof(CommandRecord) != 0) return std::nullopt;
  CommandStream stream;
  stream.commands.resize(code.size() / sizeof(CommandRecord));
  std::memcpy(stream.commands.data(), code.data(), code.size());

  // A group is a command that runs alone, or two that run together. No group may be incomplete, and
  // the map must have the buffers in which its tensors lie.
  if (!HasWholeGroups(stream) || !HasAllBuffers(map)) return std::nullopt;

  stream.tensorCount = map.mObjectMap.size();
  stream.accesses.resize(stream.commands.size());
  for (const dla::Binding& binding : bindings.mBindings) {
    if (!AddAccess(stream, binding, map)) return std::nullopt;
  }
  return stream;
}

}  // namespace quiren::zuna::V1_X::multicore
