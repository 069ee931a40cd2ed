#include "proprietary/backends/gpu/Recorder.h"

#include <llvm/ADT/STLFunctionalExtras.h>
#include <llvm/ADT/SetVector.h>

#include "common/Log.h"
#include "proprietary/backends/gpu/ArmnnLibManager.h"
#include "proprietary/backends/gpu/NetworkConversion.h"
#include "proprietary/backends/gpu/VexlLibManager.h"

namespace quiren::gpu {
namespace {

// The tuning mode of a run without the tuner, which looks for the fastest settings. The tuner's own
// modes are 0, 1 and 2.
constexpr int kNoTuner = -1;

// The data of several tensors.
using TensorData = std::vector<std::vector<uint8_t>>;

// Returns memory for the tensors, filled with zeros.
TensorData MakeZeros(const std::vector<const qir::Tensor*>& tensors) {
  TensorData data;
  for (const qir::Tensor* tensor : tensors) data.emplace_back(tensor->shape.GetByteSize());
  return data;
}

// Runs a graph once in the ArmNN wrapper.
class WrapperRun {
 public:
  // A part of the run that makes the GPU do something: it loads the network, computes or unloads
  // the network. Returns false if it fails.
  using Action = llvm::function_ref<bool()>;
  // Calls an action and returns its result. A recording uses this to record the action's commands.
  using ActionRunner = llvm::function_ref<bool(VexlPhase phase, Action action)>;

  WrapperRun(const qir::Graph& graph, const GraphPorts& ports)
      : inputs(MakeZeros(ports.inputs)),
        outputs(MakeZeros(ports.outputs)),
        graph_(graph),
        ports_(ports) {}
  ~WrapperRun() { Destroy(); }

  // Builds the network, runs it and unloads it. `tuningMode` is a mode of the tuner, or kNoTuner.
  // Returns false after a failure. The log tells the reason, unless the wrapper refused a layer in
  // a run without the tuner.
  bool Run(const CompilerOptions& options, int tuningMode, ActionRunner runAction) {
    const bool tunes = tuningMode != kNoTuner;
    // The beginning of most warnings tells the tuner's run from the other one.
    return Create(options, tuningMode) && Build(tunes) &&
           Execute(options, tunes ? "CLTuner: " : "ArmNN ", runAction);
  }

  void Destroy() {
    if (network_) library_->armnn_destroy(std::exchange(network_, nullptr));
  }

  // The wrapper keeps the addresses of these vectors, so they must not change during the run.
  TensorData inputs, outputs;

 private:
  // Creates an empty network.
  bool Create(const CompilerOptions& options, int tuningMode);
  // Adds the graph's inputs, layers and outputs to the network.
  bool Build(bool tunes);
  // Loads the network, runs it once and unloads it. Each warning begins with `prefix`.
  bool Execute(const CompilerOptions& options, const char* prefix, ActionRunner runAction);

  const qir::Graph& graph_;
  const GraphPorts& ports_;
  const ArmnnLibManager* library_ = nullptr;
  ArmnnNetwork* network_ = nullptr;
};

bool WrapperRun::Create(const CompilerOptions& options, int tuningMode) {
  const bool tunes = tuningMode != kNoTuner;
  library_ = ArmnnLibManager::GetInstance();
  if (!library_) {
    LogWarning("{}ArmnnLibManager cannot get dlopen handle.", tunes ? "CLTuner: " : "");
    return false;
  }
  const auto tunerFile = options.parsed.Get<std::string>("cltuner-file").value_or("");
  network_ = library_->armnn_create(tunes, tunerFile.c_str(), tunes ? tuningMode : 0,
                                    /*unused=*/false);
  if (network_) return true;
  LogWarning("CLTuner: Armnn Create is failed.");  // the same text for a run without the tuner
  return false;
}

bool WrapperRun::Build(bool tunes) {
  AddArmnnInputs(network_, ports_.inputs);
  for (const qir::Layer& layer : graph_) {
    if (AddArmnnLayer(network_, layer)) continue;
    // In a run without the tuner, Record() logs this.
    if (tunes) LogWarning("CLTuner: Network conversion is failed.");
    return false;
  }
  AddArmnnOutputs(network_, ports_.outputs);
  return true;
}

bool WrapperRun::Execute(const CompilerOptions& options, const char* prefix,
                         ActionRunner runAction) {
  const auto check = [prefix](bool ok, const char* warning) {
    if (!ok) LogWarning("{}{}", prefix, warning);
    return ok;
  };
  const auto load = [this] { return library_->armnn_load_network(network_) != 0; };
  const auto run = [this] { return library_->armnn_enqueue_workload(network_) != 0; };
  const auto unload = [this] { return library_->armnn_unload_network(network_) != 0; };

  const bool isOptimized = library_->armnn_optimize(network_, options.relaxFp32) != 0;
  if (!check(isOptimized, "Optimize failed")) return false;
  if (!check(runAction(VexlPhase::kInit, load), "LoadNetwork is failed.")) return false;
  for (uint32_t i = 0; i < inputs.size(); ++i) library_->armnn_set_input(network_, i, &inputs[i]);
  for (uint32_t i = 0; i < outputs.size(); ++i) {
    library_->armnn_set_output(network_, i, &outputs[i]);
  }
  if (!check(runAction(VexlPhase::kExecute, run), "EnqueueWorkload failed")) return false;
  return check(runAction(VexlPhase::kEnd, unload), "UnloadNetwork failed");
}

// The programs of one recording: a root, which comes first, with a child for each phase.
class RecordedPrograms {
 public:
  explicit RecordedPrograms(const VexlLibManager& library) : library_(library) {}
  RecordedPrograms(const RecordedPrograms&) = delete;
  ~RecordedPrograms() {
    for (; !programs_.empty(); programs_.pop_back()) {
      if (programs_.back()) library_.QJProgram_Release(programs_.back());
    }
  }

  // Returns the new program, or nullptr if the library couldn't create it.
  VexlProgram* Add(VexlPhase phase) {
    VexlProgram* program = library_.QJProgram_Create(phase);
    if (!programs_.empty()) library_.QJProgram_AttachProgram(programs_.front(), program);
    programs_.push_back(program);
    return program;
  }
  VexlProgram* GetRoot() const { return programs_.front(); }

 private:
  const VexlLibManager& library_;
  std::vector<VexlProgram*> programs_;
};

// Converts the recorded programs into bytes. If the options name a directory for it, also writes
// the recording to files there.
RecordedStream SaveStream(const VexlLibManager& library, VexlProgram* root,
                          const CompilerOptions& options) {
  // Turn the root program into bytes, and with it the programs of all phases.
  VexlStream* stream = library.QJStream_Create();
  library.QJStream_Insert(stream, root);
  RecordedStream saved;
  void* data = nullptr;
  uint32_t size = 0;
  if (library.QJStream_SaveToBuffer(stream, &data, &size) == 0 && data) {
    saved.data.reset(data);
    saved.size = size;
  }

  // Developers can have the recording written to files, too.
  if (const auto directory = options.parsed.Get<std::string>("vexl-dir")) {
    LogInfo("vexlDumpDir({})", *directory);
    library.QJProgram_DumpJsonFile(root, (*directory + "/vexl_compiler.json").c_str());
    if (library.QJStream_SaveToFile(stream, (*directory + "/vexl.bin").c_str()) != 0) {
      LogWarning("Save Vexl bin failed");
    }
  }
  library.QJStream_Release(stream);
  return saved;
}

// Tells the command-list library which recorded addresses are those of inputs and outputs, so that
// an inference can replace them.
void AttachTensors(const VexlLibManager& library, VexlProgram* program, WrapperRun& run) {
  for (uint32_t i = 0; i < run.inputs.size(); ++i) {
    library.QJProgram_AttachInputTensor(program, i, run.inputs[i].data(), run.inputs[i].size());
  }
  for (uint32_t i = 0; i < run.outputs.size(); ++i) {
    library.QJProgram_AttachOutputTensor(program, i, run.outputs[i].data(), run.outputs[i].size());
  }
}

// Runs the graph once in the ArmNN wrapper library, and records the commands that the GPU gets. The
// command-list library keeps them in programs: a root, with a child for each phase of the run.
// Returns std::nullopt if that fails.
std::optional<RecordedStream> RecordRun(const VexlLibManager& library, const qir::Graph& graph,
                                        const GraphPorts& ports, const CompilerOptions& options) {
  library.QJConfig_EnableRecord(1);
  RecordedPrograms programs(library);
  WrapperRun run(graph, ports);
  if (!programs.Add(VexlPhase::kRoot)) return std::nullopt;

  // The run calls this function for each of its phases: to load the network, to compute and to
  // unload it. `action` does the work, and its commands are recorded into a program of their own.
  const auto recordPhase = [&](VexlPhase phase, WrapperRun::Action action) {
    VexlProgram* program = programs.Add(phase);
    if (!program) return false;
    if (phase == VexlPhase::kExecute) AttachTensors(library, program, run);
    // Commands are recorded into the program on top of the library's stack.
    library.QJProgramStack_Push(program);
    const bool ok = action();
    library.QJProgramStack_Pop();
    return ok;
  };
  if (!run.Run(options, kNoTuner, recordPhase)) return std::nullopt;

  RecordedStream stream = SaveStream(library, programs.GetRoot(), options);
  run.Destroy();
  if (!stream.data) return std::nullopt;
  return stream;
}

}  // namespace

// Returns the inputs that the layers of a graph read, and the outputs of the graph. Each tensor is
// listed once.
GraphPorts GraphPorts::Collect(const qir::Graph& graph) {
  llvm::SetVector<const qir::Tensor*> inputs, outputs;
  for (const qir::Layer& layer : graph) {
    for (const qir::InputLink& input : layer.GetInputs()) {
      if (input.Get() && input.Get()->IsInput()) inputs.insert(input.Get());
    }
    if (layer.Is<qir::OutputLayer>()) outputs.insert(layer.GetInput(0));
  }
  return {{inputs.begin(), inputs.end()}, {outputs.begin(), outputs.end()}};
}

// Runs the graph once on the GPU, and returns the commands that the GPU got. Returns std::nullopt
// and logs why if that fails.
std::optional<RecordedStream> Record(const qir::Graph& graph, const GraphPorts& ports,
                                     const CompilerOptions& options) {
  const VexlLibManager* library = VexlLibManager::GetInstance();
  if (!library) {
    LogWarning("VexlLibManager cannot get dlopen handle.");
    return std::nullopt;
  }
  std::lock_guard lock(VexlLibManager::GetMutex());

  // If the options ask for it, run the graph with the tuner first, which isn't recorded.
  const int option = options.parsed.Get<int8_t>("cltuning-mode").value_or(kNoTuner);
  if (option != kNoTuner) {
    const int mode = option == 1 || option == 2 ? option : 0;  // other numbers count as mode 0
    const auto runWithoutRecording = [](VexlPhase, WrapperRun::Action action) { return action(); };
    library->QJConfig_EnableRecord(0);
    if (!WrapperRun(graph, ports).Run(options, mode, runWithoutRecording)) {
      LogWarning("CLtuner is failed.");
      return std::nullopt;
    }
  }

  auto stream = RecordRun(*library, graph, ports, options);
  if (!stream) LogWarning("Network conversion is failed.");
  return stream;
}

}  // namespace quiren::gpu
