#pragma once

#include <random>

#include "compiler/allocator/BufferMapping.h"
#include "proprietary/backends/zuna/v1/multicore/Remap.h"
#include "tests/support/CommandReplay.h"

namespace quiren::test {

// A list of ZUNA commands for one core. They compute nothing, but read and write tensors as real
// commands do, in memory that the compiler's allocators have chosen. Tests split such a list over
// two cores, and Replay tells whether both cores still read the right data.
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
    View(uint64_t tensor, uint32_t begin = 0, uint32_t length = 0)  // length 0: the whole tensor
        : id(tensor), offset(begin), size(length) {}
    uint64_t id;
    uint32_t offset, size;
  };

  // Returns the ID of a new tensor with `size` bytes.
  uint64_t AddTensor(uint32_t size, dla::ObjectKind kind = dla::ObjectKind::kTemporary) {
    tensors_.push_back({.kind = kind, .size = size, .dims = {size}});
    return kFirstId + tensors_.size() - 1;
  }
  void MakeOutput(uint64_t id) { tensors_[id - kFirstId].kind = dla::ObjectKind::kOutput; }
  uint32_t GetSize(uint64_t id) const { return tensors_[id - kFirstId].size; }

  // Adds a command that reads up to four operands and writes `result`. The second operand is its
  // weights. If there are `secondWeights`, a second command follows in the same group: it applies
  // them to what the first one computes, and writes `result` instead of the first one.
  void Add(const std::vector<View>& operands, View result,
           std::optional<View> secondWeights = std::nullopt) {
    OrderGraph::Command& scheduled = order_.AppendInSequence();
    scheduled.outputs = {result.id};
    // Lets the last command read or write `view`, whose address will be in `field`.
    const auto addAccess = [&](Field field, View view, bool writes) {
      const uint32_t offset = (code.commands.size() - 1) * sizeof(zuna1::CommandRecord);
      code.bindings.Add(offset + ByteOffset(field), view.id, dla::Binding::k32Bits, view.offset);
      accesses_.back().push_back({field, view.size ? view.size : GetSize(view.id), writes});
      if (!writes) scheduled.inputs.push_back(view.id);
    };
    constexpr Field kOperands[] = {Field::inputAddress, Field::filterAddress,
                                   Field::convolvedSecondAddress, Field::factorsAddress};
    AddRecord(/*endsGroup=*/!secondWeights);
    for (size_t i = 0; i < operands.size(); ++i) {
      addAccess(kOperands[i], operands[i], /*writes=*/false);
    }
    addAccess(Field::outputAddress, result, /*writes=*/true);
    if (!secondWeights) return;

    AddRecord(/*endsGroup=*/true);
    // The first command has the address of the group's result, too, but doesn't write there. So
    // remove this access, which was added last.
    accesses_[code.commands.size() - 2].pop_back();
    addAccess(Field::filterAddress, *secondWeights, /*writes=*/false);
    addAccess(Field::outputAddress, result, /*writes=*/true);
  }

  // Marks the last command as the end of the list, and gives each tensor its memory. `l1Size` is in
  // bytes.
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

  // Returns an empty text if both cores read the right data in `split`, which is this list split
  // over two cores. Otherwise returns what is wrong: see CommandReplay.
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
  static constexpr uint32_t kPageSize = 0x1000, kCallerMemory = 0x80000000;

  // Appends a command without operands. Its tag is its position in this list, by which
  // CommandReplay finds it again after the list was split.
  void AddRecord(bool endsGroup) {
    zuna1::CommandRecord& command = code.commands.emplace_back();
    command.SetLowBits(CommandReplay::kTag, code.commands.size() - 1);
    command.SetLowBits(Field::endsGroup, endsGroup);
    accesses_.emplace_back();
  }

  // Returns the address of an input or output of the network. These lie in the caller's memory, far
  // from the network's buffers, and each has a page of its own.
  static uint32_t GetIOAddress(uint64_t id) { return kCallerMemory + (id - kFirstId) * kPageSize; }

  // Returns the commands of a core with the addresses that a device would give them.
  static std::vector<zuna1::CommandRecord> Load(zuna::V1_X::multicore::CoreCode core,
                                                dla::MemoryMap memory) {
    // Place the buffers one after the other, each from a new page on. So a tensor that reaches
    // beyond its buffer can overlap the next one, and CommandReplay can notice that.
    uint32_t address = kPageSize;
    for (dla::BufferRecord& buffer : memory.mBufferMap) {
      buffer.mapped = true;
      buffer.handle = address;
      address += (buffer.targetSize + kPageSize - 1) & ~(kPageSize - 1);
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

// Returns random commands. Among them are branches, groups, weights that other commands compute,
// and tensors that several commands write slice by slice. Some tensors are read much later than
// others.
inline CommandList MakeRandomCommands(uint32_t seed, uint32_t count) {
  std::mt19937 random(seed);
  // Returns a number from `low` to `high`, both included.
  const auto pick = [&random](uint32_t low, uint32_t high) {
    return low + static_cast<uint32_t>(random() % (high - low + 1));
  };
  CommandList list;
  // Most operands are among the last `usualDistance` tensors.
  const uint32_t usualDistance = pick(1, 8);
  // About one command in `slicedOneIn` begins a tensor that is written in slices, and about one in
  // `furtherOperandOneIn` gets another operand.
  const uint32_t slicedOneIn = pick(4, 30);
  const uint32_t furtherOperandOneIn = pick(4, 60);

  std::vector<uint64_t> tensors = {list.AddTensor(1024, dla::ObjectKind::kInput)};
  std::vector<bool> isRead = {true};      // for each of `tensors`
  std::vector<CommandList::View> slices;  // still to be written, of a tensor that isn't complete
  // Returns one of `tensors`. One operand in 20 can be any of them, however old.
  const auto pickOperand = [&]() -> CommandList::View {
    const uint32_t maxDistance = pick(0, 19) == 0 ? tensors.size() : usualDistance;
    const size_t i = tensors.size() - pick(1, std::min<size_t>(maxDistance, tensors.size()));
    isRead[i] = true;
    return tensors[i];
  };
  while (list.code.commands.size() < count || !slices.empty()) {
    std::vector<CommandList::View> operands = {pickOperand()};
    if (pick(0, 2) == 0) operands.push_back(pickOperand());
    while (operands.size() < 4 && pick(1, furtherOperandOneIn) == 1) {
      operands.push_back(pickOperand());
    }
    std::optional<CommandList::View> secondWeights;
    if (pick(0, 5) == 0) secondWeights = pickOperand();

    // Begin a tensor that is written in slices, or write the next slice, or a whole tensor.
    if (slices.empty() && pick(1, slicedOneIn) == 1) {
      const uint32_t parts = pick(2, 4), size = 256 * pick(1, 3);
      const uint64_t sliced = list.AddTensor(parts * size);
      for (uint32_t i = 0; i < parts; ++i) slices.emplace_back(sliced, i * size, size);
    }
    if (!slices.empty() && pick(0, 1) == 0) {
      const CommandList::View slice = slices.back();
      slices.pop_back();
      list.Add(operands, slice, secondWeights);
      if (!slices.empty()) continue;  // no command may read the tensor yet
      tensors.push_back(slice.id);
    } else {
      const uint64_t result = list.AddTensor(256 * pick(1, 4));
      list.Add(operands, result, secondWeights);
      tensors.push_back(result);
    }
    isRead.push_back(false);
  }
  // Tensors that no command reads are the outputs.
  for (size_t i = 0; i < tensors.size(); ++i) {
    if (!isRead[i]) list.MakeOutput(tensors[i]);
  }
  return list;
}

}  // namespace quiren::test
