/*
 * Decodes the bytes of a command stream and notes which memory objects each group of commands
 * reads and writes. ReadCommandStream copies the bytes into records and checks how they are
 * grouped. It then maps object ids to positions in the memory map, and each binding's offset tells
 * the command and the field that it belongs to. Input that doesn't add up gives std::nullopt, not
 * a partial stream.
 */
#include "proprietary/backends/zuna/multicore/CommandStream.h"

#include <llvm/ADT/STLExtras.h>

#include <cstring>
#include <unordered_map>

namespace quiren::zuna::V1_X::multicore {
namespace {

using zuna1::CommandRecord;
using zuna1::Field;

constexpr Field kReadFields[] = {Field::inputAddress, Field::filterAddress,
                                 Field::convolvedSecondAddress, Field::factorsAddress};

// A command that opens a larger group needs a successor whose own group size is 1: sizes 2, 1, 1
// pass, but 2, 2 or a 2 at the end fail.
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

}  // namespace

std::optional<CommandStream> ReadCommandStream(std::span<const uint8_t> code,
                                               const dla::BindingList& bindings,
                                               const dla::MemoryMap& map) {
  if (code.empty() || code.size() % sizeof(CommandRecord) != 0) return std::nullopt;
  CommandStream stream;
  stream.commands.resize(code.size() / sizeof(CommandRecord));
  std::memcpy(stream.commands.data(), code.data(), code.size());
  if (!HasWholeGroups(stream)) return std::nullopt;

  std::unordered_map<uint64_t, uint32_t> positions;
  positions.reserve(map.mObjectMap.size());
  for (const dla::MemoryObject& object : map.mObjectMap) {
    if (object.bufferIdx >= map.mBufferMap.size()) return std::nullopt;
    // The value is the index in mObjectMap, worked out from the address, so the loop must go by
    // reference.
    positions.emplace(object.objId, &object - map.mObjectMap.data());
  }
  stream.accesses.resize(stream.size());
  for (const dla::Binding& binding : bindings.mBindings) {
    const auto object = positions.find(binding.mObjId);
    if (binding.End() > code.size() || object == positions.end()) return std::nullopt;
    uint32_t command = binding.mOffset / sizeof(CommandRecord);
    const uint32_t field = binding.mOffset % sizeof(CommandRecord);
    // Accesses of a group's second command are kept at the index of its first one.
    if (!stream.StartsGroup(command)) --command;
    Accesses& accesses = stream.accesses[command];
    if (field == ByteOffset(Field::outputAddress)) AddOnce(accesses.writes, object->second);
    const auto isField = [field](Field known) { return field == ByteOffset(known); };
    if (llvm::any_of(kReadFields, isField)) AddOnce(accesses.reads, object->second);
  }
  return stream;
}

}  // namespace quiren::zuna::V1_X::multicore
