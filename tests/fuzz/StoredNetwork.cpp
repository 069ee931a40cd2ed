// Changes stored networks, but mostly keeps their form, and runs them on the simulated accelerators
// as a caller would. An input is a byte that chooses the machine, and a stored network.

#include "api/StoredNetwork.h"

#include <algorithm>
#include <deque>
#include <random>

#include "api/ModelTypes.h"
#include "api/Registrations.h"
#include "qir/serialization/GraphRecords.h"
#include "qir/serialization/GraphSerializer.h"
#include "tests/api/RandomModel.h"
#include "tests/fuzz/StoredValue.h"
#include "tests/support/AcceleratorTest.h"
#include "tests/support/EveryLayer.h"

extern "C" size_t LLVMFuzzerMutate(uint8_t* data, size_t size, size_t maxSize);

namespace quiren::test {
namespace {

using Random = std::minstd_rand;

// Each has a CPU, too.
constexpr const char* kMachines[] = {
    R"("ZUNA": {"version": 1005000, "amount": 2}, "EDMA": {"version": 2000000})",
    R"("ZUNA": {"version": 1007000, "amount": 2})",
    R"("ZUNA": {"version": 2000000, "amount": 2}, "EDMA": {"version": 3000000})",
    R"("ZUNA": {"version": 2001000, "amount": 2}, "GPU": {})",
    R"("ZUNA": {"version": 3000000, "amount": 5})",
    R"("GPU": {})",
    R"("IMG": {})",
    R"("KIPU": {})",
    R"("VPU": {"version": 2000000, "attributes": {"fpu": true}})",
    R"("VPU": {"version": 3000000, "attributes": {"fpu": true, "microp-support": true}})",
};

struct Machines : AcceleratorTest {
  static void Use(uint8_t number) {
    // A network may name any accelerator, and what happens mustn't depend on earlier ones.
    [[maybe_unused]] static const bool areRegistered = [] {
      for (const char* devices : kMachines) Load(devices);
      return true;
    }();
    static int current = -1;
    number %= std::size(kMachines);
    if (std::exchange(current, number) != number) Load(kMachines[number]);
  }

 private:
  static void Load(const char* devices) {
    RegisterOn(fmt::format(R"({{"global": {{"kolvex_present": true, "kolvex_version": 2000000}},
                                "devices": {{"NEON": {{}}, {}}}}})",
                           devices)
                   .c_str(),
               RegisterAll);
  }
};

// One entry less, or one more, which may come from another network.
void ChangeList(StoredValue& list, const StoredValue& other, Random& random) {
  const size_t size = list.entrySize;
  const auto pick = [&](auto& parts) {
    return parts.begin() + random() % (parts.size() / size) * size;
  };
  if (random() % 2 || other.entrySize != size || other.parts.empty()) {
    const auto entry = pick(list.parts);
    list.parts.erase(entry, entry + size);
  } else {
    const auto entry = pick(other.parts);
    list.parts.insert(pick(list.parts), entry, entry + size);
  }
}

// A number, or one among others.
void ChangeNumber(Bytes& bytes, Random& random) {
  const size_t size = std::min<size_t>(bytes.size(), 1 << random() % 4);
  uint8_t* number = &bytes[random() % (bytes.size() / size) * size];
  switch (random() % 4) {
    case 0:
      std::fill_n(number, size, 0);
      break;
    case 1:
      std::fill_n(number, size, 0xFF);
      break;
    default:
      LLVMFuzzerMutate(number, size, size);
  }
}

// One value of the network, perhaps to what the other one says.
void Change(StoredValue& network, StoredValue& other, Random& random) {
  std::vector<StoredValue*> values, others;
  network.Collect(values);
  other.Collect(others);
  StoredValue& value = *values[random() % values.size()];
  // Numbers also go where others of their size belong.
  const bool isNumber = value.parts.empty() && random() % 2;
  std::erase_if(others, [&](const StoredValue* from) {
    return isNumber ? !from->parts.empty() || from->bytes.size() != value.bytes.size()
                    : from->place != value.place;
  });
  const StoredValue from = others.empty() ? value : *others[random() % others.size()];
  if (value.entrySize != 0 && !value.parts.empty() && random() % 4) {
    ChangeList(value, from, random);
  } else if (value.bytes.empty() || random() % 2) {
    value = from;
  } else {
    ChangeNumber(value.bytes, random);
  }
}

// A machine's number, and what is stored.
struct TestInput {
  static std::optional<TestInput> Read(std::span<const uint8_t> bytes) {
    if (bytes.empty()) return std::nullopt;
    ModelBuilder model;
    const auto stored = ReadStoredNetwork(bytes.subspan(1), model);
    if (!stored) return std::nullopt;
    const size_t start = stored->network.data() - bytes.data();
    return TestInput{bytes[0], StoredValue(bytes.subspan(1, start - 1)),
                     StoredValue(stored->network)};
  }
  // Answers the size, or 0 when there isn't as much room.
  size_t Write(uint8_t* out, size_t maxSize) const {
    Bytes bytes = {machine};
    model.Write(bytes);
    network.Write(bytes);
    if (bytes.size() > maxSize) return 0;
    std::ranges::copy(bytes, out);
    return bytes.size();
  }

  uint8_t machine;
  StoredValue model;  // with the settings
  StoredValue network;
};

// Where shapes are open, a graph travels with its result. Accelerators take few kinds of layers,
// but a file can have any: it gets one more.
void AddLayer(StoredValue& network, Random& random) {
  std::vector<StoredValue*> values;
  network.Collect(values);
  for (StoredValue* value : values) {
    if (value->parts.size() != 3 || value->bytes.size() != sizeof(qir::kStoredGraphVersion)) {
      continue;
    }
    SectionRecord section(SectionRecord::kGraph, {});
    value->Write(section.mData);
    platforms::LoadedSections loaded;
    qir::DeserializeGraph(loaded, section);
    if (!loaded.mGraph) continue;
    qir::Graph& graph = loaded.mGraph->graph;
    if (graph.inputs.empty() || graph.inputs[0]->shape.size() != 4) continue;
    AddEveryLayer(graph, *graph.inputs[0]);
    const StoredValue all(qir::StoreGraph(graph)->mData);
    std::vector<StoredValue>& layers = value->parts[1].parts;
    const size_t own = layers.size();
    layers.push_back(all.parts[1].parts[own + random() % (all.parts[1].parts.size() - own)]);
    return;
  }
}

// A new network. Nothing where the machine takes none of the operations.
std::optional<TestInput> MakeInput(Random& random) {
  const uint8_t machine = random() % std::size(kMachines);
  Machines::Use(machine);
  const uint32_t depth = random() % 4 == 0 ? 2 : 0, batch = random() % 3;
  RandomModel network(random(), depth);
  if (!network.KeepSupported(batch)) return std::nullopt;
  const ModelPtr model = network.MakeModel(batch);
  const CompilationPtr compilation = Create(model);
  if (random() % 2) {
    QuirenCompilation_setOptimizationHint(compilation.get(), QUIREN_OPTIMIZE_MULTI_CORE);
  }
  if (QuirenCompilation_finish(compilation.get()) != QUIREN_NO_ERROR) return std::nullopt;
  Bytes stored = Store(compilation);
  stored.insert(stored.begin(), machine);
  std::optional<TestInput> input = TestInput::Read(stored);
  if (random() % 2) AddLayer(input->network, random);
  return input;
}

struct Operand {
  Operand(const OperandRecord& record, uint32_t openExtent) : dims(record.dimensions) {
    const OperandTypeInfo* info = FindOperandType(record.type);
    uint64_t size = info ? info->elementSize : 1;
    for (uint32_t& extent : dims) {
      if (extent == 0) extent = openExtent;
      size = std::min<uint64_t>(size * extent, 1 << 20);
    }
    buffer.resize(size, 3);
    type = {record.type, uint32_t(dims.size()), dims.data(), record.scale, record.zeroPoint};
  }

  std::vector<uint32_t> dims;
  Bytes buffer;
  QuirenOperandType type;
};

// Whether any inference worked.
bool Run(std::span<const uint8_t> stored) {
  const Restored restored(stored);
  const ExecutionPtr execution = Start(restored.compilation);
  if (!execution) return false;
  bool works = false;
  const SubgraphRecord& graph = restored.model->graph;
  std::deque<Operand> operands;  // where a new one is refused, the one before stays in use
  for (const uint32_t batch : {1, 3, 2}) {
    for (size_t i = 0; i < graph.inputIndexes.size(); ++i) {
      Operand& input = operands.emplace_back(graph.operands[graph.inputIndexes[i]], batch);
      QuirenExecution_setInput(execution.get(), i, &input.type, input.buffer.data(),
                               input.buffer.size());
    }
    for (size_t i = 0; i < graph.outputIndexes.size(); ++i) {
      Operand& output = operands.emplace_back(graph.operands[graph.outputIndexes[i]], batch);
      QuirenExecution_setOutput(execution.get(), i, &output.type, output.buffer.data(),
                                output.buffer.size());
    }
    works |= QuirenExecution_compute(execution.get()) == QUIREN_NO_ERROR;
  }
  return works;
}

}  // namespace
}  // namespace quiren::test

using namespace quiren::test;  // NOLINT: the program ends here

// What only asks for too much gets none. LLVM's allocator, where our code instantiates it, forbids
// memory that LLVM's archives then use.
extern "C" const char* __asan_default_options() {
  return "allocator_may_return_null=1:max_allocation_size_mb=1024:allow_user_poisoning=0";
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  if (size < 2) return 0;  // the first of all, which leads to new networks
  Machines::Use(data[0]);
  // Only what still works is worth another change.
  return Run({data + 1, size - 1}) ? 0 : -1;
}

extern "C" size_t LLVMFuzzerCustomMutator(uint8_t* data, size_t size, size_t maxSize,
                                          unsigned seed) {
  Random random(seed);
  if (random() % 32 == 0) return LLVMFuzzerMutate(data, size, maxSize);  // the form, too
  // What libFuzzer keeps gets ever smaller, and little is handed on in small networks: half of the
  // time one is changed as it was compiled.
  static std::optional<TestInput> compiled;
  if (random() % 32 == 0) compiled.reset();
  while (!compiled) compiled = MakeInput(random);
  TestInput input = *compiled, other = TestInput::Read({data, size}).value_or(input);
  if (random() % 2) std::swap(input, other);
  if (random() % 64 == 0) input.machine = random();
  for (uint32_t changes = 1 + random() % 3; changes != 0; --changes) {
    if (random() % 8 == 0) {
      Change(input.model, other.model, random);
    } else {
      Change(input.network, other.network, random);
    }
  }
  return input.Write(data, maxSize);
}
