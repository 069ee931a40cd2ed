#pragma once

#include <random>

#include "compiler/allocator/BufferMapping.h"
#include "proprietary/backends/zuna/v1/multicore/Remap.h"
#include "tests/support/CommandReplay.h"

namespace quiren::test {

// Commands for one core that compute nothing, but read and write tensors as real ones do. Their
// memory comes from the compiler's allocators.
//
//   CommandList list;
//   const uint64_t x = list.AddTensor(256, dla::ObjectKind::kInput);
//   const uint64_t y = list.AddTensor(256, dla::ObjectKind::kOutput);
//   list.Add({x}, y);
//   list.PlaceTensors();
class CommandList {
 public:
  // A tensor, or a part of it.
  struct View {
    View(uint64_t tensor, uint32_t begin = 0, uint32_t length = 0)  // 0: all of it
        : id(tensor), offset(begin), size(length) {}
    uint64_t id;
    uint32_t offset, size;
  };

  uint64_t AddTensor(uint32_t size, dla::ObjectKind kind = dla::ObjectKind::kTemporary) {
    tensors_.push_back({.kind = kind, .size = size, .dims = {size}});
    return kFirstId + tensors_.size() - 1;
  }
  void MakeOutput(uint64_t id) { tensors_[id - kFirstId].kind = dla::ObjectKind::kOutput; }
  uint32_t GetSize(uint64_t id) const { return tensors_[id - kFirstId].size; }

  // Up to four operands, the second of them the weights. With weights of its own a second command
  // works on what the first one computes.
  void Add(const std::vector<View>& operands, View result,
           std::optional<View> secondWeights = std::nullopt) {
    OrderGraph::Step& step = order_.AppendInSequence();
    step.outputs = {result.id};
    const auto add = [&](Field field, View view, bool writes) {
      const uint32_t offset = (code.commands.size() - 1) * sizeof(zuna1::CommandRecord);
      code.bindings.Add(offset + ByteOffset(field), view.id, dla::Binding::k32Bits, view.offset);
      accesses_.back().push_back({field, view.size ? view.size : GetSize(view.id), writes});
      if (!writes) step.inputs.push_back(view.id);
    };
    constexpr Field kOperands[] = {Field::inputAddress, Field::filterAddress,
                                   Field::convolvedSecondAddress, Field::factorsAddress};
    AddRecord(!secondWeights);
    for (size_t i = 0; i < operands.size(); ++i) add(kOperands[i], operands[i], false);
    add(Field::outputAddress, result, true);
    if (!secondWeights) return;
    AddRecord(true);
    accesses_[code.commands.size() - 2].pop_back();  // it only knows where the group's result goes
    add(Field::filterAddress, *secondWeights, false);
    add(Field::outputAddress, result, true);
  }

  void PlaceTensors(uint32_t l1Size = 0,
                    compiler::BufferMappingMode mode = compiler::BufferMappingMode::kTiered) {
    code.commands.back().SetLowBits(Field::stops, 1);
    CompilerOptions options;
    options.l1Size = l1Size;
    dla::ObjectDeclTable objects;
    for (size_t i = 0; i < tensors_.size(); ++i) objects.Insert(kFirstId + i, tensors_[i]);
    map = compiler::BuildMemoryObjectTable(*compiler::CreateBufferMapping(
        {.options = options, .objects = objects, .schedule = order_, .mode = mode}));
  }

  // What is wrong with the code for two cores, see CommandReplay.
  std::string Replay(const zuna::V1_X::multicore::TwoCoreCode& split) const {
    const std::vector<zuna1::CommandRecord> single = Load(code, map);
    std::vector<CommandReplay::Range> outputs;
    for (size_t i = 0; i < tensors_.size(); ++i) {
      if (tensors_[i].kind != dla::ObjectKind::kOutput) continue;
      outputs.push_back({GetIOAddress(kFirstId + i), GetSize(kFirstId + i)});
    }
    const auto first = Load(split.cores[0], split.memoryMap);
    const auto second = Load(split.cores[1], split.memoryMap);
    return CommandReplay(single, accesses_).Run({first, second}, outputs);
  }

  zuna::V1_X::multicore::CoreCode code;
  dla::MemoryMap map;

 private:
  using Field = zuna1::Field;
  static constexpr uint64_t kFirstId = 1000;

  void AddRecord(bool endsGroup) {
    zuna1::CommandRecord& command = code.commands.emplace_back();
    command.SetLowBits(CommandReplay::kTag, code.commands.size() - 1);
    command.SetLowBits(Field::endsGroup, endsGroup);
    accesses_.emplace_back();
  }

  // Inputs and outputs are a caller's memory.
  static uint32_t GetIOAddress(uint64_t id) { return 0x80000000 + (id - kFirstId) * 0x1000; }

  static std::vector<zuna1::CommandRecord> Load(zuna::V1_X::multicore::CoreCode core,
                                                dla::MemoryMap memory) {
    uint32_t end = 0x1000;  // a tensor that leaves its buffer comes to the next one's
    for (dla::BufferRecord& buffer : memory.mBufferMap) {
      buffer.mapped = true;
      buffer.handle = end;
      end += (buffer.targetSize + 0xFFF) & ~0xFFFu;
    }
    for (const dla::MemoryObject& object : memory.mObjectMap) {
      dla::BufferRecord& buffer = memory.mBufferMap[object.bufferIdx];
      if (buffer.bufferType != dla::BufferType::kTemporary) {
        buffer.handle = GetIOAddress(object.objId);
      }
    }
    memory.MapBuffers(core.bindings, reinterpret_cast<uint8_t*>(core.commands.data()),
                      [](uint64_t handle) { return handle; });
    return std::move(core.commands);
  }

  std::vector<dla::ObjectDecl> tensors_;
  std::vector<std::vector<MemoryAccess>> accesses_;  // by command
  OrderGraph order_ = [] {
    OrderGraph graph;
    graph.AddSequence();
    return graph;
  }();
};

// Branches, groups, weights that other commands compute, and slices of what is joined. Some tensors
// are read much later.
inline CommandList MakeRandomCommands(uint32_t seed, uint32_t count) {
  std::mt19937 random(seed);
  const auto pick = [&random](uint32_t low, uint32_t high) {
    return low + static_cast<uint32_t>(random() % (high - low + 1));
  };
  CommandList list;
  const uint32_t reach = pick(1, 8);  // how far back most operands are
  const uint32_t joinsOneIn = pick(4, 30);
  const uint32_t weightsOneIn = pick(4, 60);
  std::vector<uint64_t> tensors = {list.AddTensor(1024, dla::ObjectKind::kInput)};
  std::vector<bool> isRead = {true};
  std::vector<CommandList::View> slices;  // that are still to be written, the last one first
  const auto pickOperand = [&]() -> CommandList::View {
    const uint32_t back = pick(0, 19) == 0 ? tensors.size() : reach;
    const size_t i = tensors.size() - pick(1, std::min<size_t>(back, tensors.size()));
    isRead[i] = true;
    return tensors[i];
  };
  while (list.code.commands.size() < count || !slices.empty()) {
    std::vector<CommandList::View> operands = {pickOperand()};
    if (pick(0, 2) == 0) operands.push_back(pickOperand());
    while (operands.size() < 4 && pick(1, weightsOneIn) == 1) operands.push_back(pickOperand());
    std::optional<CommandList::View> secondWeights;
    if (pick(0, 5) == 0) secondWeights = pickOperand();

    if (slices.empty() && pick(1, joinsOneIn) == 1) {
      const uint32_t parts = pick(2, 4), size = 256 * pick(1, 3);
      const uint64_t joined = list.AddTensor(parts * size);
      for (uint32_t i = 0; i < parts; ++i) slices.emplace_back(joined, i * size, size);
    }
    if (!slices.empty() && pick(0, 1) == 0) {
      const CommandList::View slice = slices.back();
      slices.pop_back();
      list.Add(operands, slice, secondWeights);
      if (!slices.empty()) continue;
      tensors.push_back(slice.id);
    } else {
      const uint64_t result = list.AddTensor(256 * pick(1, 4));
      list.Add(operands, result, secondWeights);
      tensors.push_back(result);
    }
    isRead.push_back(false);
  }
  for (size_t i = 0; i < tensors.size(); ++i) {
    if (!isRead[i]) list.MakeOutput(tensors[i]);
  }
  return list;
}

}  // namespace quiren::test
