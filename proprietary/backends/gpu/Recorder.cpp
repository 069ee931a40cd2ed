#include "proprietary/backends/gpu/Recorder.h"

#include <llvm/ADT/STLFunctionalExtras.h>
#include <llvm/ADT/SetVector.h>

#include "common/Log.h"
#include "proprietary/backends/gpu/ArmnnLibManager.h"
#include "proprietary/backends/gpu/NetworkConversion.h"
#include "proprietary/backends/gpu/VexlLibManager.h"

namespace quiren::gpu {
namespace {

using ByteVectors = std::vector<std::vector<uint8_t>>;

// Memory for the one run, all zeros.
ByteVectors MakeStaging(const std::vector<const qir::Tensor*>& tensors) {
  ByteVectors staging;
  for (const qir::Tensor* tensor : tensors) staging.emplace_back(tensor->shape.GetByteSize());
  return staging;
}

// One run of a graph in the wrapper.
class WrapperRun {
 public:
  // Something that happens in a phase of the recording, if there is one.
  using Step = llvm::function_ref<bool()>;
  using Phase = llvm::function_ref<bool(VexlPhase phase, Step step)>;

  WrapperRun(const qir::Graph& graph, const GraphPorts& ports)
      : inputs(MakeStaging(ports.inputs)),
        outputs(MakeStaging(ports.outputs)),
        graph_(graph),
        ports_(ports) {}
  ~WrapperRun() { Destroy(); }

  // The tuning mode is -1 for a run without the tuner.
  bool Run(const CompilerOptions& options, int tuningMode, Phase during) {
    const bool tunes = tuningMode >= 0;
    const char* prefix = tunes ? "CLTuner: " : "";
    const char* name = tunes ? prefix : "ArmNN ";
    const auto check = [](bool ok, const char* subject, const char* text) {
      if (!ok) LogWarning("{}{}", subject, text);
      return ok;
    };
    library_ = ArmnnLibManager::GetInstance();
    if (!check(library_, prefix, "ArmnnLibManager cannot get dlopen handle.")) return false;
    const auto file = options.parsed.Get<std::string>("cltuner-file").value_or("");
    network_ = library_->armnn_create(tunes, file.c_str(), tunes ? tuningMode : 0, false);
    if (!check(network_, "CLTuner: ", "Armnn Create is failed.")) return false;
    if (!Build()) return tunes && check(false, prefix, "Network conversion is failed.");

    const auto load = [this] { return library_->armnn_load_network(network_) != 0; };
    const auto run = [this] { return library_->armnn_enqueue_workload(network_) != 0; };
    const auto unload = [this] { return library_->armnn_unload_network(network_) != 0; };
    if (!check(library_->armnn_optimize(network_, options.relaxFp32), name, "Optimize failed") ||
        !check(during(VexlPhase::kInit, load), name, "LoadNetwork is failed.")) {
      return false;
    }
    for (uint32_t i = 0; i < inputs.size(); ++i) {
      library_->armnn_set_input(network_, i, &inputs[i]);
    }
    for (uint32_t i = 0; i < outputs.size(); ++i) {
      library_->armnn_set_output(network_, i, &outputs[i]);
    }
    return check(during(VexlPhase::kExecute, run), name, "EnqueueWorkload failed") &&
           check(during(VexlPhase::kEnd, unload), name, "UnloadNetwork failed");
  }

  void Destroy() {
    if (network_) library_->armnn_destroy(std::exchange(network_, nullptr));
  }

  // The wrapper keeps their addresses.
  ByteVectors inputs, outputs;

 private:
  bool Build() {
    AddArmnnInputs(network_, ports_.inputs);
    for (const qir::Layer& layer : graph_) {
      if (!AddArmnnLayer(network_, layer)) return false;
    }
    AddArmnnOutputs(network_, ports_.outputs);
    return true;
  }

  const qir::Graph& graph_;
  const GraphPorts& ports_;
  const ArmnnLibManager* library_ = nullptr;
  ArmnnNetwork* network_ = nullptr;
};

// The programs of one recording: a root with a child for each phase.
class Programs {
 public:
  explicit Programs(const VexlLibManager& library) : library_(library) {}
  Programs(const Programs&) = delete;
  ~Programs() {
    for (; !programs_.empty(); programs_.pop_back()) {
      if (programs_.back()) library_.QJProgram_Release(programs_.back());
    }
  }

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

// What the programs hold, as bytes. Also leaves it in the directory that the options name.
RecordedStream Save(const VexlLibManager& library, VexlProgram* root,
                    const CompilerOptions& options) {
  VexlStream* stream = library.QJStream_Create();
  library.QJStream_Insert(stream, root);
  RecordedStream saved;
  void* data = nullptr;
  uint32_t size = 0;
  if (library.QJStream_SaveToBuffer(stream, &data, &size) == 0 && data) {
    saved.data.reset(data);
    saved.size = size;
  }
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

std::optional<RecordedStream> RecordRun(const VexlLibManager& library, const qir::Graph& graph,
                                        const GraphPorts& ports, const CompilerOptions& options) {
  library.QJConfig_EnableRecord(1);
  Programs programs(library);
  WrapperRun run(graph, ports);
  if (!programs.Add(VexlPhase::kRoot)) return std::nullopt;
  const auto record = [&](VexlPhase phase, WrapperRun::Step step) {
    VexlProgram* program = programs.Add(phase);
    if (!program) return false;
    if (phase == VexlPhase::kExecute) {
      for (uint32_t i = 0; i < run.inputs.size(); ++i) {
        library.QJProgram_AttachInputTensor(program, i, run.inputs[i].data(), run.inputs[i].size());
      }
      for (uint32_t i = 0; i < run.outputs.size(); ++i) {
        library.QJProgram_AttachOutputTensor(program, i, run.outputs[i].data(),
                                             run.outputs[i].size());
      }
    }
    library.QJProgramStack_Push(program);
    const bool ok = step();
    library.QJProgramStack_Pop();
    return ok;
  };
  if (!run.Run(options, /*tuningMode=*/-1, record)) return std::nullopt;
  RecordedStream stream = Save(library, programs.GetRoot(), options);
  run.Destroy();
  if (!stream.data) return std::nullopt;
  return stream;
}

}  // namespace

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

std::optional<RecordedStream> Record(const qir::Graph& graph, const GraphPorts& ports,
                                     const CompilerOptions& options) {
  const VexlLibManager* library = VexlLibManager::GetInstance();
  if (!library) {
    LogWarning("VexlLibManager cannot get dlopen handle.");
    return std::nullopt;
  }
  std::lock_guard lock(VexlLibManager::GetMutex());
  const int mode = options.parsed.Get<int8_t>("cltuning-mode").value_or(-1);
  if (mode != -1) {
    library->QJConfig_EnableRecord(0);
    const auto justDo = [](VexlPhase, WrapperRun::Step step) { return step(); };
    if (!WrapperRun(graph, ports).Run(options, mode == 1 || mode == 2 ? mode : 0, justDo)) {
      LogWarning("CLtuner is failed.");
      return std::nullopt;
    }
  }
  auto stream = RecordRun(*library, graph, ports, options);
  if (!stream) LogWarning("Network conversion is failed.");
  return stream;
}

}  // namespace quiren::gpu
