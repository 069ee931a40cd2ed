#include "proprietary/backends/gpu/Recorder.h"

#include <llvm/ADT/SetVector.h>

#include "common/Log.h"
#include "proprietary/backends/gpu/ArmnnLibManager.h"
#include "proprietary/backends/gpu/NetworkConversion.h"
#include "proprietary/backends/gpu/VexlLibManager.h"

namespace quiren::gpu {
namespace {

// The data of several tensors.
using TensorData = std::vector<std::vector<uint8_t>>;

// Returns memory for the tensors, filled with zeros.
TensorData MakeZeros(const std::vector<const qir::Tensor*>& tensors) {
  TensorData data;
  for (const qir::Tensor* tensor : tensors) data.emplace_back(tensor->shape.GetByteSize());
  return data;
}

// The programs that the GPU's commands are recorded into: a root, which comes first, with a child
// for each phase of the run.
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

  // Tells the library at which addresses the commands of `program` read inputs and write outputs,
  // so that an inference can replace these addresses.
  void AttachTensors(VexlProgram* program, TensorData& inputs, TensorData& outputs) const {
    for (uint32_t i = 0; i < inputs.size(); ++i) {
      library_.QJProgram_AttachInputTensor(program, i, inputs[i].data(), inputs[i].size());
    }
    for (uint32_t i = 0; i < outputs.size(); ++i) {
      library_.QJProgram_AttachOutputTensor(program, i, outputs[i].data(), outputs[i].size());
    }
  }

  // All commands that the GPU gets between these two calls are recorded into `program`.
  void BeginRecording(VexlProgram* program) const { library_.QJProgramStack_Push(program); }
  void EndRecording() const { library_.QJProgramStack_Pop(); }

 private:
  const VexlLibManager& library_;
  std::vector<VexlProgram*> programs_;
};

// Runs a graph once in the ArmNN wrapper, a library that computes on the GPU. The run can use the
// wrapper's tuner, which looks for the fastest settings.
class WrapperRun {
 public:
  // `tuningMode` is the mode of the tuner, or std::nullopt for a run without it. `programs` gets
  // the commands of the GPU. If it is nullptr, they aren't recorded.
  WrapperRun(const qir::Graph& graph, const GraphPorts& ports, const CompilerOptions& options,
             std::optional<uint32_t> tuningMode, RecordedPrograms* programs)
      : graph_(graph),
        ports_(ports),
        options_(options),
        tuningMode_(tuningMode),
        programs_(programs),
        inputs_(MakeZeros(ports.inputs)),
        outputs_(MakeZeros(ports.outputs)) {}
  WrapperRun(const WrapperRun&) = delete;
  ~WrapperRun() {
    if (network_) library_->armnn_destroy(network_);
  }

  // Builds the network, runs it and unloads it. Returns false after a failure. The log tells the
  // reason, unless the wrapper refused a layer in a run without the tuner.
  bool Run() { return Create() && Build() && Execute(); }

 private:
  // A function of the wrapper that loads, runs or unloads a network. It returns 0 on failure.
  using NetworkFunction = decltype(ArmnnLibManager::armnn_load_network);

  bool Create();
  bool Build();
  bool Execute();
  bool RunPhase(VexlPhase phase, const NetworkFunction& function);
  // Logs a warning about the run and returns false.
  bool Fail(const char* warning) const {
    LogWarning("{}{}", tuningMode_ ? "CLTuner: " : "ArmNN ", warning);
    return false;
  }

  const qir::Graph& graph_;
  const GraphPorts& ports_;
  const CompilerOptions& options_;
  const std::optional<uint32_t> tuningMode_;
  RecordedPrograms* const programs_;
  const ArmnnLibManager* library_ = nullptr;
  ArmnnNetwork* network_ = nullptr;
  // The wrapper keeps the addresses of these vectors, so they must not change during the run.
  TensorData inputs_, outputs_;
};

// Creates an empty network in the wrapper. Returns false and logs the reason on failure.
bool WrapperRun::Create() {
  const bool usesTuner = tuningMode_.has_value();
  library_ = ArmnnLibManager::GetInstance();
  if (!library_) {
    LogWarning("{}ArmnnLibManager cannot get dlopen handle.", usesTuner ? "CLTuner: " : "");
    return false;
  }

  const auto tunerFile = options_.parsed.Get<std::string>("cltuner-file").value_or("");
  network_ = library_->armnn_create(usesTuner, tunerFile.c_str(), tuningMode_.value_or(0),
                                    /*unused=*/false);
  if (network_) return true;
  // This text must stay as it is. It names the tuner, "CLTuner", even if `usesTuner` is false.
  LogWarning("CLTuner: Armnn Create is failed.");
  return false;
}

// Adds the graph's inputs, layers and outputs to the network. Returns false if a layer can't be
// added.
bool WrapperRun::Build() {
  AddArmnnInputs(network_, ports_.inputs);
  for (const qir::Layer& layer : graph_) {
    if (AddArmnnLayer(network_, layer)) continue;
    // Log the failure of a run with the tuner. If a run without the tuner fails, Record() logs it.
    if (tuningMode_) LogWarning("CLTuner: Network conversion is failed.");
    return false;
  }
  AddArmnnOutputs(network_, ports_.outputs);
  return true;
}

// Compiles the network, loads it, runs it once and unloads it. Returns false and logs the reason on
// failure.
bool WrapperRun::Execute() {
  if (!library_->armnn_optimize(network_, options_.relaxFp32)) return Fail("Optimize failed");
  if (!RunPhase(VexlPhase::kInit, library_->armnn_load_network)) {
    return Fail("LoadNetwork is failed.");
  }

  // Tell the network where to read its inputs and where to write its outputs. In this run, all
  // inputs are filled with zeros.
  for (uint32_t i = 0; i < inputs_.size(); ++i) {
    library_->armnn_set_input(network_, i, &inputs_[i]);
  }
  for (uint32_t i = 0; i < outputs_.size(); ++i) {
    library_->armnn_set_output(network_, i, &outputs_[i]);
  }
  if (!RunPhase(VexlPhase::kExecute, library_->armnn_enqueue_workload)) {
    return Fail("EnqueueWorkload failed");
  }
  if (!RunPhase(VexlPhase::kEnd, library_->armnn_unload_network)) {
    return Fail("UnloadNetwork failed");
  }
  return true;
}

// Calls `function`, which loads, runs or unloads the network. If the run is recorded, the GPU's
// commands go to a new program for this phase. Returns false on failure.
bool WrapperRun::RunPhase(VexlPhase phase, const NetworkFunction& function) {
  if (!programs_) return function(network_) != 0;

  VexlProgram* program = programs_->Add(phase);
  if (!program) return false;
  if (phase == VexlPhase::kExecute) programs_->AttachTensors(program, inputs_, outputs_);
  programs_->BeginRecording(program);
  const bool isDone = function(network_) != 0;
  programs_->EndRecording();
  return isDone;
}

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

// Runs the graph once, and records the commands that the GPU gets. Returns std::nullopt if that
// fails.
std::optional<RecordedStream> RecordRun(const VexlLibManager& library, const qir::Graph& graph,
                                        const GraphPorts& ports, const CompilerOptions& options) {
  library.QJConfig_EnableRecord(1);
  // Commands are recorded into programs. Add the root program here. The run attaches others to it,
  // one for each of its phases.
  RecordedPrograms programs(library);
  if (!programs.Add(VexlPhase::kRoot)) return std::nullopt;
  WrapperRun run(graph, ports, options, /*tuningMode=*/std::nullopt, &programs);
  if (!run.Run()) return std::nullopt;

  RecordedStream stream = SaveStream(library, programs.GetRoot(), options);
  if (!stream.data) return std::nullopt;
  return stream;
}

// Runs the graph once with the wrapper's tuner, which looks for the fastest settings and writes
// them to a file. Returns false and logs the reason on failure.
bool RunTuner(const VexlLibManager& library, const qir::Graph& graph, const GraphPorts& ports,
              const CompilerOptions& options, uint32_t tuningMode) {
  library.QJConfig_EnableRecord(0);
  return WrapperRun(graph, ports, options, tuningMode, /*programs=*/nullptr).Run();
}

// Returns the mode of the tuner that the options ask for, or std::nullopt if they don't ask for the
// tuner.
std::optional<uint32_t> GetTuningMode(const CompilerOptions& options) {
  constexpr int kNoTuner = -1;
  const int mode = options.parsed.Get<int8_t>("cltuning-mode").value_or(kNoTuner);
  if (mode == kNoTuner) return std::nullopt;
  return mode == 1 || mode == 2 ? mode : 0;  // all other numbers count as mode 0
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
// and logs the reason on failure.
std::optional<RecordedStream> Record(const qir::Graph& graph, const GraphPorts& ports,
                                     const CompilerOptions& options) {
  const VexlLibManager* library = VexlLibManager::GetInstance();
  if (!library) {
    LogWarning("VexlLibManager cannot get dlopen handle.");
    return std::nullopt;
  }
  std::lock_guard lock(VexlLibManager::GetMutex());

  // If the options ask for the tuner, a run with it comes first, which isn't recorded.
  const std::optional<uint32_t> tuningMode = GetTuningMode(options);
  if (tuningMode && !RunTuner(*library, graph, ports, options, *tuningMode)) {
    LogWarning("CLtuner is failed.");
    return std::nullopt;
  }

  auto stream = RecordRun(*library, graph, ports, options);
  if (!stream) LogWarning("Network conversion is failed.");
  return stream;
}

}  // namespace quiren::gpu
