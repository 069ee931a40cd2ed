// A fuzzer, which looks for stored networks that make the library crash. It changes stored
// networks, but mostly keeps their form, and runs them on the simulated accelerators as a caller
// would.
//
// libFuzzer calls the functions at the end of this file. It keeps a collection of inputs. An input
// is a byte that chooses the machine, and a stored network.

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

// The accelerators of the machines on which networks run. Each machine has a CPU, too.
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
  // Lets networks run on the machine with this number, modulo the number of machines.
  static void Use(uint8_t number) {
    // A stored network can name any accelerator, even one that the machine lacks. What happens then
    // mustn't depend on the machines that were used before. So register the accelerators of all
    // machines first.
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

// Removes an entry from the list, or inserts a copy of an entry of `other`, a value that may come
// from another network.
void ChangeList(StoredValue& list, const StoredValue& other, Random& random) {
  const size_t size = list.entrySize;
  // Returns an iterator to the first part of a random entry.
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

// Changes a number of random size in `bytes`: sets all of its bits to 0 or to 1, or lets libFuzzer
// change it.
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

// Changes a random value of the network, often to a value of `other`, which is another network.
void Change(StoredValue& network, StoredValue& other, Random& random) {
  std::vector<StoredValue*> values, others;
  network.Collect(values);
  other.Collect(others);
  StoredValue& value = *values[random() % values.size()];

  // Choose a value of the other network. Normally it has the same place there, such as the type of
  // a tensor. But a number can also come from any place where a number of the same size is.
  const bool isNumber = value.parts.empty() && random() % 2;
  std::erase_if(others, [&](const StoredValue* from) {
    return isNumber ? !from->parts.empty() || from->bytes.size() != value.bytes.size()
                    : from->place != value.place;
  });
  const StoredValue from = others.empty() ? value : *others[random() % others.size()];

  // Change an entry of a list, copy the other value, or change a number.
  if (value.entrySize != 0 && !value.parts.empty() && random() % 4) {
    ChangeList(value, from, random);
  } else if (value.bytes.empty() || random() % 2) {
    value = from;
  } else {
    ChangeNumber(value.bytes, random);
  }
}

// An input of the fuzzer, taken apart: the number of a machine, and the two parts of a stored
// network.
struct TestInput {
  // Returns std::nullopt if the bytes don't have the form of an input.
  static std::optional<TestInput> Read(std::span<const uint8_t> bytes) {
    if (bytes.empty()) return std::nullopt;
    ModelBuilder model;
    const auto stored = ReadStoredNetwork(bytes.subspan(1), model);
    if (!stored) return std::nullopt;
    const size_t start = stored->network.data() - bytes.data();
    return TestInput{bytes[0], StoredValue(bytes.subspan(1, start - 1)),
                     StoredValue(stored->network)};
  }
  // Writes the input to `out`, and returns its size. Returns 0 if it is larger than `maxSize`.
  size_t Write(uint8_t* out, size_t maxSize) const {
    Bytes bytes = {machine};
    model.Write(bytes);
    network.Write(bytes);
    if (bytes.size() > maxSize) return 0;
    std::ranges::copy(bytes, out);
    return bytes.size();
  }

  uint8_t machine;
  StoredValue model;    // with the settings of the compilation
  StoredValue network;  // the compiled network
};

// Adds a layer of a random kind to a graph that is stored in the network. There is such a graph if
// a compiled result has dynamic extents. Accelerators support few kinds of layers, so the compiler
// stores only these, but a changed file can have any.
void AddLayer(StoredValue& network, Random& random) {
  std::vector<StoredValue*> values;
  network.Collect(values);
  for (StoredValue* value : values) {
    // Look for a stored graph. It has a version and three parts: tensors, layers, and a list of
    // composites.
    if (value->parts.size() != 3 || value->bytes.size() != sizeof(qir::kStoredGraphVersion)) {
      continue;
    }

    // Load the graph, and add a layer of each kind.
    SectionRecord section(SectionRecord::kGraph, {});
    value->Write(section.mData);
    platforms::LoadedSections loaded;
    qir::DeserializeGraph(loaded, section);
    if (!loaded.mGraph) continue;
    qir::Graph& graph = loaded.mGraph->graph;
    if (graph.inputs.empty() || graph.inputs[0]->shape.size() != 4) continue;
    AddEveryLayer(graph, *graph.inputs[0]);

    // Store the graph again, and copy one of the new layers from there. They come behind the layers
    // that the graph had before.
    const StoredValue all(qir::StoreGraph(graph)->mData);
    std::vector<StoredValue>& layers = value->parts[1].parts;
    const size_t own = layers.size();
    layers.push_back(all.parts[1].parts[own + random() % (all.parts[1].parts.size() - own)]);
    return;
  }
}

// Compiles a random network for a random machine. Returns std::nullopt if the machine supports none
// of its operations, or if it can't be compiled.
std::optional<TestInput> MakeInput(Random& random) {
  const uint8_t machine = random() % std::size(kMachines);
  Machines::Use(machine);
  const uint32_t depth = random() % 4 == 0 ? 2 : 0;  // how deep branches and loops can be nested
  const uint32_t batch = random() % 3;               // 0 if it is dynamic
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

// An input or output for an inference, with memory of at most 1 MB. Dynamic extents, which are
// stored as 0, become `dynamicExtent`.
struct Operand {
  Operand(const OperandRecord& record, uint32_t dynamicExtent) : dims(record.dimensions) {
    const OperandTypeInfo* info = FindOperandType(record.type);
    uint64_t size = info ? info->elementSize : 1;
    for (uint32_t& extent : dims) {
      if (extent == 0) extent = dynamicExtent;
      size = std::min<uint64_t>(size * extent, 1 << 20);
    }
    buffer.resize(size, /*value=*/3);
    type = {record.type, uint32_t(dims.size()), dims.data(), record.scale, record.zeroPoint};
  }

  std::vector<uint32_t> dims;
  Bytes buffer;
  QuirenOperandType type;
};

// Restores a stored network, and runs it with several batch sizes. Returns whether any inference
// has succeeded.
bool Run(std::span<const uint8_t> stored) {
  const Restored restored(stored);
  const ExecutionPtr execution = Start(restored.compilation);
  if (!execution) return false;
  bool works = false;
  const SubgraphRecord& graph = restored.model->graph;
  // Keep the operands of all inferences: if the execution refuses a new one, it goes on using the
  // memory of the one before.
  std::deque<Operand> operands;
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

// Returns options for AddressSanitizer, which finds wrong uses of memory. A changed network can ask
// for very much memory. That alone is no fault, so allocations of more than 1 GB may return
// nullptr.
//
// LLVM's allocator marks memory as forbidden ("poisons" it) where our code instantiates it, but
// LLVM's own libraries then use this memory. So the last option turns these marks off.
extern "C" const char* __asan_default_options() {
  return "allocator_may_return_null=1:max_allocation_size_mb=1024:allow_user_poisoning=0";
}

// Runs an input. Returns 0 if libFuzzer may keep it in its collection, or -1 if not.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  // libFuzzer begins with an input that has no network. It must keep this one, to make others of
  // it.
  if (size < 2) return 0;
  Machines::Use(data[0]);
  // Only a network that still works is worth another change.
  return Run({data + 1, size - 1}) ? 0 : -1;
}

// Makes a new input of the one in `data`, which can take `maxSize` bytes. Returns its size.
extern "C" size_t LLVMFuzzerCustomMutator(uint8_t* data, size_t size, size_t maxSize,
                                          unsigned seed) {
  Random random(seed);
  // Now and then, change any bytes. That can also destroy the form of the network.
  if (random() % 32 == 0) return LLVMFuzzerMutate(data, size, maxSize);

  // The networks that libFuzzer keeps get ever smaller. So half of the time, change a network as it
  // was compiled instead. The same one is used for about 32 inputs.
  static std::optional<TestInput> compiled;
  if (random() % 32 == 0) compiled.reset();
  while (!compiled) compiled = MakeInput(random);

  // Change `input`. The new values often come from `other`.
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
