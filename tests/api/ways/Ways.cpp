#include "tests/api/ways/Ways.h"

#include <fmt/format.h>
#include <fmt/ranges.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <future>
#include <stdexcept>

#include "common/FileDescriptor.h"
#include "host/platform/LogRecords.h"
#include "tests/support/HardwareBuffer.h"

namespace quiren::test {
namespace {

// Thrown if a call fails that should succeed.
struct Failure : std::runtime_error {
  using std::runtime_error::runtime_error;
};
// Throws a Failure if `result`, which `function` of the C interface has returned, is an error.
void Check(int result, const char* function) {
  if (result != 0) throw Failure(fmt::format("{} returned {}", function, result));
}

// ---- Compilations -------------------------------------------------------------------------------

template <uint32_t hint>
CompilationPtr CreateWithHint(const Model& model) {
  CompilationPtr compilation = Create(model.get());
  // Not every network and machine allows each hint, so an error doesn't matter.
  QuirenCompilation_setOptimizationHint(compilation.get(), hint);
  return compilation;
}

template <int32_t preference>
CompilationPtr CreateWithPreference(const Model& model) {
  CompilationPtr compilation = Create(model.get());
  Check(QuirenCompilation_setPreference(compilation.get(), preference),
        "QuirenCompilation_setPreference");
  return compilation;
}

CompilationPtr CreateWithoutL1(const Model& model) {
  CompilationPtr compilation = Create(model.get());
  Check(QuirenCompilation_setL1MemorySizeKb(compilation.get(), 0),
        "QuirenCompilation_setL1MemorySizeKb");
  return compilation;
}

// Returns a compilation in which ZUNA 1.5 to 2.1 may compute dilated convolutions as plain ones.
CompilationPtr CreateWithoutDilations(const Model& model) {
  CompilationPtr compilation = Create(model.get());
  Check(QuirenCompilation_setSWDilatedConv(compilation.get(), true),
        "QuirenCompilation_setSWDilatedConv");
  return compilation;
}

// Returns a compilation that only uses the machine's first device.
CompilationPtr CreateForFirstDevice(const Model& model) {
  QuirenDevice* device = nullptr;
  QuirenCompilation* compilation = nullptr;
  // A machine with only a CPU has no device.
  if (Quiren_getDevice(0, &device) != 0 ||
      QuirenCompilation_createForDevices(model.get(), &device, 1, &compilation) != 0) {
    return Create(model.get());
  }
  return CompilationPtr(compilation);
}

// Returns the path of a new empty folder, with a slash at the end.
std::string MakeFolder(const char* name) {
  const auto folder = std::filesystem::temp_directory_path() / name / "";
  std::filesystem::remove_all(folder);
  std::filesystem::create_directories(folder);
  return folder;
}

CompilationPtr CreateForDebug(const Model& model) {
  Check(QuirenDebug_setReportPath(model.get(), MakeFolder("reports").c_str()),
        "QuirenDebug_setReportPath");
  QuirenCompilation* compilation = nullptr;
  Check(QuirenCompilation_createForDebug(model.get(), &compilation),
        "QuirenCompilation_createForDebug");
  return CompilationPtr(compilation);
}

// ---- Stored networks ----------------------------------------------------------------------------

Compiled StoreAndRestore(const Model&, const Compiled& compiled) {
  Restored restored(Store(compiled.compilation));
  Check(restored.result, "QuirenModel_restoreFromCompiledNetwork");
  return {std::move(restored.model), std::move(restored.compilation)};
}

// Compiles the model twice with a cache. The second compilation reads what the first has stored.
Compiled CompileFromCache(const Model& model, const Compiled&) {
  const std::string cache = MakeFolder("cache");
  Compiled cached;
  for (int i = 0; i < 2; ++i) {
    cached.compilation = Create(model.get());
    constexpr uint8_t kToken[32] = {1};
    Check(QuirenCompilation_setCaching(cached.compilation.get(), cache.c_str(), kToken),
          "QuirenCompilation_setCaching");
    Check(QuirenCompilation_finish(cached.compilation.get()), "QuirenCompilation_finish");
  }
  return cached;
}

// ---- Inferences on arrays -----------------------------------------------------------------------

ExecutionPtr CreateExecution(const Compiled& compiled) {
  QuirenExecution* execution = nullptr;
  Check(QuirenExecution_create(compiled.compilation.get(), &execution), "QuirenExecution_create");
  // On a busy or emulated machine, a loop can need longer than the default timeout.
  QuirenExecution_setLoopTimeout(execution, Quiren_getMaximumLoopTimeout());
  return ExecutionPtr(execution);
}

void Compute(const ExecutionPtr& execution) {
  Check(QuirenExecution_compute(execution.get()), "QuirenExecution_compute");
}

// Returns a buffer for each output of the network.
Buffers MakeOutputs(const Network& network) {
  Buffers outputs;
  constexpr uint8_t kUnwritten = 0xA5;
  for (const uint32_t output : network.outputs) {
    outputs.emplace_back(CountBytes(network.operands[output]), kUnwritten);
  }
  return outputs;
}

// Set the array for input or output `i`. An execution only needs its type if the batch is dynamic.
void SetInput(const Workload& workload, const ExecutionPtr& execution, uint32_t i,
              const uint8_t* array) {
  const Network& network = workload.network;
  const QuirenOperandType type = MakeOperandType(network.operands[network.inputs[i]]);
  Check(QuirenExecution_setInput(execution.get(), i, workload.dynamicBatch ? &type : nullptr, array,
                                 workload.inputs[i].size()),
        "QuirenExecution_setInput");
}
void SetOutput(const Workload& workload, const ExecutionPtr& execution, uint32_t i,
               uint8_t* array) {
  const Network& network = workload.network;
  const Operand& output = network.operands[network.outputs[i]];
  const QuirenOperandType type = MakeOperandType(output);
  Check(QuirenExecution_setOutput(execution.get(), i, workload.dynamicBatch ? &type : nullptr,
                                  array, CountBytes(output)),
        "QuirenExecution_setOutput");
}

void SetInputs(const Workload& workload, const ExecutionPtr& execution, const Buffers& inputs) {
  for (uint32_t i = 0; i < inputs.size(); ++i) {
    SetInput(workload, execution, i, inputs[i].data());
  }
}
void SetOutputs(const Workload& workload, const ExecutionPtr& execution, Buffers& outputs) {
  for (uint32_t i = 0; i < outputs.size(); ++i) {
    SetOutput(workload, execution, i, outputs[i].data());
  }
}

// Runs an execution with `inputs` in place of the workload's own ones, and returns the outputs.
Buffers ComputeOnArrays(const Workload& workload, const ExecutionPtr& execution,
                        const Buffers& inputs) {
  SetInputs(workload, execution, inputs);
  Buffers outputs = MakeOutputs(workload.network);
  SetOutputs(workload, execution, outputs);
  Compute(execution);
  return outputs;
}

// Throws a Failure if the execution doesn't return the dimensions that the outputs have.
void CheckOutputDimensions(const Network& network, const ExecutionPtr& execution) {
  for (uint32_t i = 0; i < network.outputs.size(); ++i) {
    const Extents& expected = network.operands[network.outputs[i]].dims;
    uint32_t rank = 0;
    Check(QuirenExecution_getOutputOperandRank(execution.get(), i, &rank),
          "QuirenExecution_getOutputOperandRank");
    Extents dims(rank);
    Check(QuirenExecution_getOutputOperandDimensions(execution.get(), i, dims.data()),
          "QuirenExecution_getOutputOperandDimensions");
    if (dims != expected) {
      throw Failure(fmt::format("output {} has the dimensions {}", i, fmt::join(dims, ", ")));
    }
  }
}

Buffers InferOnArrays(const Workload& workload, const Compiled& compiled) {
  return ComputeOnArrays(workload, CreateExecution(compiled), workload.inputs);
}

// Runs an execution with other inputs, and then again with the workload's inputs.
Buffers InferTwice(const Workload& workload, const Compiled& compiled) {
  const ExecutionPtr execution = CreateExecution(compiled);
  ComputeOnArrays(workload, execution, MakeInputs(workload.network, /*seed=*/99));
  return ComputeOnArrays(workload, execution, workload.inputs);
}

// Runs an execution with a batch of a single image, and then with the workload's own batch. The
// buffers of a dynamic batch grow meanwhile, and move to other addresses.
Buffers InferAfterSingleImage(const Workload& workload, const Compiled& compiled) {
  const ExecutionPtr execution = CreateExecution(compiled);
  const Workload single = workload.WithBatch(1);
  try {
    ComputeOnArrays(single, execution, single.inputs);
  } catch (const Failure&) {  // the network only allows its own batch
  }
  Buffers outputs = ComputeOnArrays(workload, execution, workload.inputs);
  CheckOutputDimensions(workload.network, execution);
  return outputs;
}

// Runs the network, and then again with other inputs and without any outputs. The second run must
// leave the arrays of the first one alone.
Buffers InferBeforeRunWithoutOutputs(const Workload& workload, const Compiled& compiled) {
  const Buffers outputs = InferOnArrays(workload, compiled);
  const ExecutionPtr execution = CreateExecution(compiled);
  const Buffers otherInputs = MakeInputs(workload.network, /*seed=*/99);
  SetInputs(workload, execution, otherInputs);
  Compute(execution);
  return outputs;
}

// Runs the network with the first input and the first output in one array, where they overlap.
Buffers InferOverlapping(const Workload& workload, const Compiled& compiled) {
  if (workload.inputs.empty()) return InferOnArrays(workload, compiled);
  Buffers inputs = workload.inputs, outputs = MakeOutputs(workload.network);
  constexpr size_t kOutputOffset = 4;
  std::vector<uint8_t>& shared = inputs[0];
  shared.resize(std::max(shared.size(), kOutputOffset + outputs[0].size()));
  uint8_t* const firstOutput = shared.data() + kOutputOffset;

  const ExecutionPtr execution = CreateExecution(compiled);
  SetInputs(workload, execution, inputs);
  SetOutput(workload, execution, 0, firstOutput);
  for (uint32_t i = 1; i < outputs.size(); ++i) {
    SetOutput(workload, execution, i, outputs[i].data());
  }
  Compute(execution);
  std::copy_n(firstOutput, outputs[0].size(), outputs[0].begin());
  return outputs;
}

// Runs the network several times, while another thread runs the same compilation on other inputs.
Buffers InferInTwoThreads(const Workload& workload, const Compiled& compiled) {
  constexpr int kRuns = 5;
  std::future<void> other = std::async(std::launch::async, [&] {
    const Buffers inputs = MakeInputs(workload.network, /*seed=*/99);
    for (int run = 0; run < kRuns; ++run) {
      ComputeOnArrays(workload, CreateExecution(compiled), inputs);
    }
  });
  const Buffers outputs = InferOnArrays(workload, compiled);
  for (int run = 1; run < kRuns; ++run) {
    if (InferOnArrays(workload, compiled) != outputs) throw Failure("the outputs change");
  }
  other.get();  // throws the Failure of the other thread, if any
  return outputs;
}

// ---- Inferences on memory objects ---------------------------------------------------------------

struct FreeMemory {
  void operator()(QuirenMemory* memory) const { QuirenMemory_free(memory); }
};
using MemoryPtr = std::unique_ptr<QuirenMemory, FreeMemory>;

// Where inputs and outputs may begin in a memory object. Accelerators only use them there without a
// copy, and so in the background, if they begin at multiples of kAligned bytes.
enum Alignment : size_t { kUnaligned = 4, kAligned = 128 };

// The bytes of a memory object that holds all inputs and outputs of a workload, with gaps between
// them.
struct MemoryContent {
  explicit MemoryContent(const Workload& workload, Alignment alignment = kUnaligned)
      : alignment(alignment) {
    for (const auto& input : workload.inputs) inputOffsets.push_back(Append(input));
    for (const auto& output : MakeOutputs(workload.network)) {
      outputOffsets.push_back(Append(output));
    }
  }

  // Moves the first input to where the first output will be, so that they overlap.
  void LetFirstInputOverlapOutput(const Workload& workload) {
    if (workload.inputs.empty()) return;
    constexpr size_t kDistance = 4;
    const std::vector<uint8_t>& input = workload.inputs[0];
    inputOffsets[0] = outputOffsets[0] + kDistance;
    bytes.resize(std::max(bytes.size(), inputOffsets[0] + input.size()));
    std::ranges::copy(input, bytes.begin() + inputOffsets[0]);
  }

  // Appends a buffer, and returns its offset.
  size_t Append(const std::vector<uint8_t>& buffer) {
    constexpr size_t kGap = 12;
    const size_t offset = (bytes.size() + kGap + alignment - 1) / alignment * alignment;
    bytes.resize(offset);
    bytes.insert(bytes.end(), buffer.begin(), buffer.end());
    return offset;
  }

  Buffers GetOutputs(const Workload& workload) const {
    Buffers outputs = MakeOutputs(workload.network);
    for (size_t i = 0; i < outputs.size(); ++i) {
      std::copy_n(bytes.begin() + outputOffsets[i], outputs[i].size(), outputs[i].begin());
    }
    return outputs;
  }

  const Alignment alignment;
  std::vector<uint8_t> bytes;
  std::vector<size_t> inputOffsets, outputOffsets;
};

void SetInputsFromMemory(const Workload& workload, const ExecutionPtr& execution,
                         const MemoryPtr& memory, const MemoryContent& content) {
  const Network& network = workload.network;
  for (uint32_t i = 0; i < workload.inputs.size(); ++i) {
    const QuirenOperandType type = MakeOperandType(network.operands[network.inputs[i]]);
    Check(QuirenExecution_setInputFromMemory(execution.get(), i, &type, memory.get(),
                                             content.inputOffsets[i], workload.inputs[i].size()),
          "QuirenExecution_setInputFromMemory");
  }
}

// Returns a new execution whose inputs and outputs are all in `memory`.
ExecutionPtr CreateExecutionInMemory(const Workload& workload, const Compiled& compiled,
                                     const MemoryPtr& memory, const MemoryContent& content) {
  ExecutionPtr execution = CreateExecution(compiled);
  SetInputsFromMemory(workload, execution, memory, content);
  const Network& network = workload.network;
  for (uint32_t i = 0; i < network.outputs.size(); ++i) {
    const Operand& output = network.operands[network.outputs[i]];
    const QuirenOperandType type = MakeOperandType(output);
    Check(QuirenExecution_setOutputFromMemory(execution.get(), i, &type, memory.get(),
                                              content.outputOffsets[i], CountBytes(output)),
          "QuirenExecution_setOutputFromMemory");
  }
  return execution;
}

Buffers InferOnFile(const Workload& workload, const Compiled& compiled) {
  MemoryContent content(workload);
  const ssize_t size = content.bytes.size();
  constexpr size_t kStart = 4096;  // where the memory object begins in the file
  const util::FileDescriptor file(memfd_create("ways", MFD_CLOEXEC));
  if (pwrite(file.Get(), content.bytes.data(), size, kStart) != size) {
    throw Failure("test: a file can't be written");
  }
  QuirenMemory* memory = nullptr;
  Check(QuirenMemory_createFromFd(size, PROT_READ | PROT_WRITE, file.Get(), kStart, &memory),
        "QuirenMemory_createFromFd");
  Compute(CreateExecutionInMemory(workload, compiled, MemoryPtr(memory), content));
  if (pread(file.Get(), content.bytes.data(), size, kStart) != size) {
    throw Failure("test: a file can't be read");
  }
  return content.GetOutputs(workload);
}

HardwareBufferPtr CopyToHardwareBuffer(const MemoryContent& content) {
  HardwareBufferPtr buffer = MakeHardwareBuffer(AHARDWAREBUFFER_FORMAT_BLOB, content.bytes.size());
  const HardwareBufferLock lock(buffer);
  std::ranges::copy(content.bytes, static_cast<uint8_t*>(lock.GetAddress()));
  return buffer;
}

// Updates `content` after an inference has written to the buffer.
void CopyFromHardwareBuffer(const HardwareBufferPtr& buffer, MemoryContent& content) {
  const HardwareBufferLock lock(buffer);
  std::copy_n(static_cast<const uint8_t*>(lock.GetAddress()), content.bytes.size(),
              content.bytes.begin());
}

MemoryPtr MakeMemory(const HardwareBufferPtr& buffer) {
  QuirenMemory* memory = nullptr;
  Check(QuirenMemory_createFromAHardwareBuffer(buffer.get(), &memory),
        "QuirenMemory_createFromAHardwareBuffer");
  return MemoryPtr(memory);
}

struct FreeEvent {
  void operator()(QuirenEvent* event) const { QuirenEvent_free(event); }
};
using EventPtr = std::unique_ptr<QuirenEvent, FreeEvent>;

// Starts the execution as soon as `dependency` has signalled, if there is one. Returns the event
// that signals its end, which must be released before the execution.
EventPtr Start(const ExecutionPtr& execution, const QuirenEvent* dependency) {
  QuirenEvent* event = nullptr;
  Check(QuirenExecution_startComputeWithDependencies(
            execution.get(), &dependency, /*count=*/dependency ? 1 : 0, /*duration=*/0, &event),
        "QuirenExecution_startComputeWithDependencies");
  return EventPtr(event);
}

// Starts the execution, and waits for the event that signals its end.
void ComputeInBackground(const ExecutionPtr& execution) {
  const EventPtr end = Start(execution, /*dependency=*/nullptr);
  Check(QuirenEvent_wait(end.get()), "QuirenEvent_wait");
}

template <void (*compute)(const ExecutionPtr& execution), Alignment alignment,
          bool overlaps = false>
Buffers InferOnHardwareBuffer(const Workload& workload, const Compiled& compiled) {
  MemoryContent content(workload, alignment);
  if (overlaps) content.LetFirstInputOverlapOutput(workload);
  const HardwareBufferPtr buffer = CopyToHardwareBuffer(content);
  compute(CreateExecutionInMemory(workload, compiled, MakeMemory(buffer), content));
  CopyFromHardwareBuffer(buffer, content);
  return content.GetOutputs(workload);
}

// A second compilation of a workload's network, with the default settings.
struct OtherCompilation {
  explicit OtherCompilation(const Workload& workload)
      : described(workload.DescribeNetwork()), model(MakeModel(described)) {
    compiled.compilation = Create(model.get());
    Check(QuirenCompilation_finish(compiled.compilation.get()), "QuirenCompilation_finish");
  }

  const Network described;  // must outlive the model
  const Model model;
  Compiled compiled;
};

// Runs a second compilation of the network on other inputs, and lets the network's own run wait for
// the end of that. Both write their outputs to the same memory.
Buffers InferBehindAnother(const Workload& workload, const Compiled& compiled) {
  MemoryContent content(workload, kAligned);
  const HardwareBufferPtr buffer = CopyToHardwareBuffer(content);
  Workload otherWorkload = workload;
  otherWorkload.inputs = MakeInputs(workload.network, /*seed=*/99);
  const MemoryContent otherContent(otherWorkload, kAligned);
  const HardwareBufferPtr otherBuffer = CopyToHardwareBuffer(otherContent);
  const OtherCompilation other(workload);

  const MemoryPtr memory = MakeMemory(buffer), otherMemory = MakeMemory(otherBuffer);
  const ExecutionPtr otherExecution =
      CreateExecutionInMemory(workload, other.compiled, memory, content);
  SetInputsFromMemory(workload, otherExecution, otherMemory, otherContent);
  const ExecutionPtr execution = CreateExecutionInMemory(workload, compiled, memory, content);

  const EventPtr otherEnd = Start(otherExecution, /*dependency=*/nullptr);
  const EventPtr end = Start(execution, otherEnd.get());
  Check(QuirenEvent_wait(end.get()), "QuirenEvent_wait");
  Check(QuirenEvent_wait(otherEnd.get()), "QuirenEvent_wait for the other");
  CopyFromHardwareBuffer(buffer, content);
  return content.GetOutputs(workload);
}

// Runs the network several times, while another thread runs a second compilation of it. Both read
// their inputs from the same hardware buffer.
Buffers InferBesideAnother(const Workload& workload, const Compiled& compiled) {
  MemoryContent content(workload);
  const HardwareBufferPtr buffer = CopyToHardwareBuffer(content);
  const OtherCompilation other(workload);

  constexpr int kRuns = 5;
  std::future<Buffers> otherOutputs = std::async(std::launch::async, [&] {
    const ExecutionPtr execution = CreateExecution(other.compiled);
    const MemoryPtr memory = MakeMemory(buffer);
    SetInputsFromMemory(workload, execution, memory, content);
    Buffers outputs = MakeOutputs(workload.network);
    SetOutputs(workload, execution, outputs);
    for (int run = 0; run < kRuns; ++run) {
      Check(QuirenExecution_compute(execution.get()), "QuirenExecution_compute of the other");
    }
    return outputs;
  });
  for (int run = 0; run < kRuns; ++run) {
    Compute(CreateExecutionInMemory(workload, compiled, MakeMemory(buffer), content));
  }
  const Buffers others = otherOutputs.get();  // throws the Failure of the other thread, if any
  CopyFromHardwareBuffer(buffer, content);
  Buffers outputs = content.GetOutputs(workload);
  if (others != outputs) throw Failure("the two compilations compute different bytes");
  return outputs;
}

// ---- All ways -----------------------------------------------------------------------------------

constexpr Way kWays[] = {
    // Other networks that compute the same.
    {.name = "with a dynamic batch",
     .agreement = Way::kUpToRounding,
     .mayRefuse = true,
     .rewrite = MakeBatchDynamic},
    {.name = "with a dynamic batch that grows",
     .agreement = Way::kUpToRounding,
     .mayRefuse = true,
     .rewrite = MakeBatchDynamic,
     .infer = InferAfterSingleImage},
    {.name = "in a branch", .agreement = Way::kUpToRounding, .rewrite = MoveIntoBranch},
    {.name = "in a branch of a number",
     .agreement = Way::kUpToRounding,
     .rewrite = MoveIntoBranchOfInteger},
    {.name = "in a loop", .agreement = Way::kUpToRounding, .rewrite = MoveIntoLoop},
    {.name = "with computed constants",
     .agreement = Way::kUpToRounding,
     .rewrite = ComputeConstants},
    {.name = "with constants as inputs",
     .agreement = Way::kUpToRounding,
     .mayRefuse = true,
     .rewrite = TurnConstantsIntoInputs},
    {.name = "with an input as a constant",
     .agreement = Way::kUpToRounding,
     .mayRefuse = true,
     .rewrite = TurnInputIntoConstant},

    // Other settings of the compiler.
    {.name = "with --opt=0", .agreement = Way::kUpToRounding, .options = "--opt=0"},
    {.name = "with --opt=1", .agreement = Way::kUpToRounding, .options = "--opt=1"},
    {.name = "with --opt=3", .agreement = Way::kUpToRounding, .options = "--opt=3"},
    {.name = "with --opt-bw", .agreement = Way::kUpToRounding, .options = "--opt-bw"},
    {.name = "on several cores",
     .agreement = Way::kUpToRounding,
     .create = CreateWithHint<QUIREN_OPTIMIZE_MULTI_CORE>},
    {.name = "depth first",
     .agreement = Way::kUpToRounding,
     .create = CreateWithHint<QUIREN_OPTIMIZE_DEPTH_FIRST>},
    {.name = "image by image",
     .agreement = Way::kUpToRounding,
     .create = CreateWithHint<QUIREN_OPTIMIZE_BATCH>},
    {.name = "with low power", .create = CreateWithPreference<QUIREN_PREFER_LOW_POWER>},
    {.name = "with top speed", .create = CreateWithPreference<QUIREN_PREFER_TOP_SPEED>},
    {.name = "without L1", .agreement = Way::kUpToRounding, .create = CreateWithoutL1},
    {.name = "without dilations",
     .agreement = Way::kUpToRounding,
     .create = CreateWithoutDilations},
    {.name = "on a single device",
     .agreement = Way::kUpToRounding,
     .mayRefuse = true,
     .create = CreateForFirstDevice},
    {.name = "for debugging", .agreement = Way::kUpToRounding, .create = CreateForDebug},

    // The network is stored, and comes back from the caller's memory or from a file.
    {.name = "stored and restored", .restore = StoreAndRestore},
    {.name = "from the cache", .restore = CompileFromCache},

    // Other memory for inputs and outputs, or other inferences before or beside this one.
    {.name = "the second time", .infer = InferTwice},
    {.name = "before a run without outputs", .infer = InferBeforeRunWithoutOutputs},
    {.name = "on a file", .infer = InferOnFile},
    {.name = "on a hardware buffer", .infer = InferOnHardwareBuffer<Compute, kUnaligned>},
    {.name = "on a hardware buffer, with an output over an input",
     .infer = InferOnHardwareBuffer<Compute, kUnaligned, /*overlaps=*/true>},
    {.name = "in the background", .infer = InferOnHardwareBuffer<ComputeInBackground, kAligned>},
    {.name = "behind another network", .infer = InferBehindAnother},
    {.name = "with an output over an input", .infer = InferOverlapping},
    {.name = "in two threads", .infer = InferInTwoThreads},
    {.name = "beside another network", .infer = InferBesideAnother},
};

// Returns the result for a network that didn't compile. The library's log tells why.
RunResult MakeRefusal() {
  std::vector<std::string> errors = host::TakeLogTexts();
  std::erase_if(errors, [](const std::string& line) { return !line.starts_with("ERROR"); });
  if (errors.empty()) throw Failure("refused without a reason in the log");
  const bool isUnsupported = std::ranges::count(errors, "ERROR: Compile error: NoExecPlan") != 0;
  return {RunResult::kRefused, {}, errors[0], isUnsupported};
}

}  // namespace

std::span<const Way> GetWays() { return kWays; }

RunResult Run(const Workload& workload, const Way& way) {
  const Network described = workload.DescribeNetwork();  // must outlive the model
  const Model model = MakeModel(described);
  try {
    Compiled compiled = {.compilation = way.create ? way.create(model) : Create(model.get())};
    Check(QuirenCompilation_setOptimizationString(compiled.compilation.get(), way.options),
          "QuirenCompilation_setOptimizationString");
    host::TakeLogTexts();  // forgets what was logged before
    const int result = QuirenCompilation_finish(compiled.compilation.get());
    if (result == QUIREN_COMPILE_FAILED) return MakeRefusal();
    Check(result, "QuirenCompilation_finish");
    if (way.restore) compiled = way.restore(model, compiled);
    const auto infer = way.infer ? way.infer : InferOnArrays;
    return {RunResult::kComputed, infer(workload, compiled)};
  } catch (const Failure& failure) {
    return {RunResult::kFailed, {}, failure.what()};
  }
}

}  // namespace quiren::test
