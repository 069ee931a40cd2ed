#include "api/Compilation.h"

#include <unistd.h>

#include <fstream>

#include "api/InterfaceFrame.h"
#include "api/ModelCompiler.h"
#include "api/StoredNetwork.h"
#include "api/debug/DebugExecutor.h"
#include "api/mapping/ModelConverter.h"
#include "common/HwConfig.h"
#include "common/Split.h"
#include "common/TuningKeys.h"
#include "qir/passes/Passes.h"
#include "qir/serialization/BinaryReader.h"
#include "qir/serialization/BlockStreamWriter.h"
#include "qir/serialization/CompiledResult.h"
#include "runtime/Runtime.h"

namespace quiren {
namespace {

constexpr char kDefaultReportDirectory[] = "/data/vendor/nn/debug/";

// Logs an error and returns `code`.
template <typename... Args>
QuirenResultCode Refuse(QuirenResultCode code, fmt::format_string<Args...> text, Args&&... args) {
  LogError(text, std::forward<Args>(args)...);
  return code;
}

uint32_t GetMachineL1SizeKb() {
  return static_cast<uint32_t>(HwConfig::GetInt({"global", "tcm_size_kb"}));
}

// Returns whether the first input of a model is known to be a batch of several images. The first
// dimension of an input is the size of the batch, or 0 if that is dynamic.
bool HasBatch(const SubgraphRecord& graph) {
  if (graph.inputIndexes.empty()) return false;
  const std::vector<uint32_t>& dimensions = graph.operands[graph.inputIndexes[0]].dimensions;
  return !dimensions.empty() && dimensions[0] > 1;
}

// Returns whether all constants among the operands have their values. If not, logs an error. A
// constant loses its value, but not the value's length, when the caller also names it as an input
// or output.
bool AllConstantsHaveValues(const std::vector<OperandRecord>& operands) {
  for (size_t i = 0; i < operands.size(); ++i) {
    const bool hadValue = operands[i].valueLength != 0;
    const bool hasValue = operands[i].valuePointer != nullptr;
    if (hadValue && !hasValue) {
      LogError("Operand index {} does not have operand value", i);
      return false;
    }
  }
  return true;
}

// Returns whether the compiler options can be parsed. If not, logs an error.
bool AreValidOptions(const std::vector<std::string>& options) {
  std::vector<std::string> arguments = {"adapter"};  // stands for the program's name
  arguments.insert(arguments.end(), options.begin(), options.end());
  return GlobalOptions().Parse(arguments).has_value();
}

// Returns the memory object of an input or output of the network: the tensor as its accelerator
// stores it. If several parts of the network read an input, returns the object of the first part.
// Returns nullptr if there is none.
const dla::MemoryObject* FindInputOrOutput(const dla::CompiledGraph& graph, bool isInput,
                                           int32_t index) {
  const auto& usesByIndex = (isInput ? graph.mIOMap.mInputMap : graph.mIOMap.mOutputMap).mData;
  if (index < 0 || static_cast<size_t>(index) >= usesByIndex.size()) {
    LogError("Fail to get IOMap, isInput{}, index: {}", int{isInput}, index);
    return nullptr;
  }

  // `uses` lists the parts of the network ("compiled results") that have this input or output. Skip
  // a part that has the input but doesn't read it. Its entry has the index IOEntry::kNoResult.
  const std::vector<dla::IOEntry>& uses = usesByIndex[index];
  const auto firstUse = std::ranges::find_if(uses, [&graph](const dla::IOEntry& use) {
    return use.mCompiledResultIdx < graph.mCompiledResults.size();
  });
  if (firstUse == uses.end()) {
    LogError("the network doesn't use {} {}", isInput ? "input" : "output", index);
    return nullptr;
  }
  const dla::CompiledResult& result = *graph.mCompiledResults[firstUse->mCompiledResultIdx];
  return result.mMemoryMap.FindObject(firstUse->mId);
}

}  // namespace

// Creates a compilation of a finished model for the devices that the caller has chosen. If
// `forDebug` is true, its executions write reports to a folder, and normally run layer by layer. A
// developer can have that for all compilations, by the tuning key EnableDebugger.
std::unique_ptr<QuirenCompilation> Compilation::Create(const ModelBuilder& model,
                                                       DeviceSelection devices, bool forDebug) {
  if (!model.finished) {
    LogError("QuirenModel_finish was not called before QuirenCompilation_create");
    return nullptr;
  }
  std::string reportDirectory;
  if (forDebug || tuning::kEnableDebugger.Get()) reportDirectory = kDefaultReportDirectory;
  if (forDebug && !model.reportPath.empty()) reportDirectory = model.reportPath;
  return std::make_unique<QuirenCompilation>(model, std::move(devices), std::move(reportDirectory));
}

// Creates a compilation with default settings. `reportDirectory` is empty unless executions are to
// write reports for debugging.
Compilation::Compilation(const ModelBuilder& model, DeviceSelection devices,
                         std::string reportDirectory)
    : model_(model),
      devices_(std::move(devices)),
      reportDirectory_(std::move(reportDirectory)),
      l1SizeKb_(GetMachineL1SizeKb()) {
  SetRuntime(Runtime::CreateDefault());
  constexpr uint8_t kSingleCore = 1, kDualCore = 2;
  runtime_->GetSettings().coreMode = tuning::kEnableMultiZUNA.Get() ? kDualCore : kSingleCore;
  qosHints_.showReport = IsDebugging(kDebugExecution);
  if (IsForDebug()) LogInfo("Create DebugCompilation");
}

Compilation::~Compilation() = default;

void Compilation::SetRuntime(std::unique_ptr<Runtime> runtime) {
  // Keep the number of ZUNA cores to use, which the constructor has chosen.
  if (runtime_) runtime->GetSettings().coreMode = runtime_->GetSettings().coreMode;
  runtime->GetQoSInfo().ProcessId = static_cast<uint32_t>(getpid());
  runtime_ = std::move(runtime);
}

QuirenResultCode Compilation::SetCaching(std::string directory, const CacheToken& token) {
  if (finished_) {
    return Refuse(QUIREN_BAD_STATE,
                  "QuirenCompilation_setCaching can't modify after compilation finished");
  }
  if (!IsForDebug()) cache_.emplace(std::move(directory), token);
  return QUIREN_NO_ERROR;
}

// Sets what the caller prefers: low power or speed. `preference` is a QuirenPreference.
QuirenResultCode Compilation::SetPreference(int32_t preference) {
  if (finished_) {
    return Refuse(QUIREN_BAD_STATE,
                  "QuirenCompilation_setPreference can't modify after compilation finished");
  }
  if (preference < QUIREN_PREFER_LOW_POWER || preference > QUIREN_PREFER_TOP_SPEED) {
    return Refuse(QUIREN_BAD_DATA, "QuirenCompilation_setPreference invalid preference {}",
                  preference);
  }

  // `settings_` is stored with the compiled network, and `qosHints_` goes to the accelerators'
  // driver.
  settings_.preference = preference;
  qosHints_.SetPreference(preference);
  return QUIREN_NO_ERROR;
}

// Sets how urgent the inferences are, compared with those of other networks. `priority` is a
// QuirenPriority.
QuirenResultCode Compilation::SetPriority(int32_t priority) {
  if (finished_) {
    return Refuse(QUIREN_BAD_STATE,
                  "QuirenCompilation_setPriority can't modify after compilation finished");
  }
  if (priority != QUIREN_PRIORITY_LOW && priority != QUIREN_PRIORITY_MEDIUM &&
      priority != QUIREN_PRIORITY_HIGH) {
    return Refuse(QUIREN_BAD_DATA, "QuirenCompilation_setPriority invalid priority {}", priority);
  }
  settings_.priority = priority;
  qosHints_.SetPriority(priority);
  return QUIREN_NO_ERROR;
}

QuirenResultCode Compilation::SetL1MemorySizeKb(uint32_t sizeKb) {
  if (sizeKb > GetMachineL1SizeKb()) {
    return Refuse(QUIREN_BAD_DATA,
                  "QuirenCompilation_setL1MemorySizeKb passed {}, but this machine has {}", sizeKb,
                  GetMachineL1SizeKb());
  }
  l1SizeKb_ = sizeKb;
  return QUIREN_NO_ERROR;
}

// Chooses further optimisations of the compiler, such as the use of several cores. `hint` is a sum
// of QuirenOptimizationHint bits.
QuirenResultCode Compilation::SetOptimizationHint(uint32_t hint) {
  if (runtime_->IsPrepared()) {
    return Refuse(QUIREN_BAD_STATE,
                  "QuirenCompilation_setOptimizationHint can't modify after compilation finished");
  }
  LogInfo("Validate optimization hint code: {}", hint);

  // QUIREN_OPTIMIZE_BATCH asks to compute the images of a batch one after the other, so there must
  // be several. The message says ">= 1", but means "> 1".
  const bool wantsBatch = hint & QUIREN_OPTIMIZE_BATCH;
  if (wantsBatch && !HasBatch(model_.graph)) {
    return Refuse(QUIREN_BAD_DATA,
                  "QuirenCompilation_setOptimizationHint can only support BATCH_PROCESSING with "
                  "input shape in batch dimension >= 1");
  }
  if (hint & QUIREN_OPTIMIZE_MULTI_CORE && HwConfig::GetInt({"devices", "ZUNA", "amount"}) < 2) {
    LogInfo("This machine lists no second core of ZUNA: the network isn't spread over several");
  }
  settings_.optimizationHint = hint;
  return QUIREN_NO_ERROR;
}

// Adds compiler options that the caller has written in one text, separated by single spaces.
QuirenResultCode Compilation::AddOptimizationString(const std::string& text) {
  if (runtime_->IsPrepared()) {
    return Refuse(QUIREN_BAD_STATE,
                  "AddOptimizationHintString can't modify after compilation finished");
  }
  if (text.empty()) return QUIREN_NO_ERROR;
  for (std::string& piece : util::Split(text, " ")) {
    optimizationStrings_.push_back(std::move(piece));
  }
  return QUIREN_NO_ERROR;
}

// Replaces the runtime by one that is made from the present settings of this compilation. The
// runtime runs the compiled network and also has the compiler's options, and callers may have
// changed the settings since the last runtime was made.
bool Compilation::RecreateRuntime() {
  // Check the caller's options by themselves, because BuildCompilerArguments appends others. If the
  // caller's last option is "--gno" without its value, the next option would be taken for the
  // value.
  std::unique_ptr<Runtime> runtime;
  if (AreValidOptions(optimizationStrings_)) {
    runtime = Runtime::CreateFromOptions(BuildCompilerArguments());
  }
  if (!runtime) {
    LogError("Fail to re-create environment");
    return false;
  }
  SetRuntime(std::move(runtime));
  return true;
}

// Returns the options to compile the model with. They include the compile targets, which normally
// follow from the devices that the caller has chosen.
CompilerOptions Compilation::GetCompilerOptions() const {
  CompilerOptions options(runtime_->GetOptions());
  const int32_t cores = HwConfig::GetInt({"devices", "ZUNA", "amount"});
  if (cores > 0 && options.zunaCores > cores) {
    LogWarning("{} cores of ZUNA are asked for, but this machine has {}", options.zunaCores, cores);
    options.zunaCores = cores;
  }
  AddTargets(ResolveTargets(devices_), options);
  return options;
}

QuirenResultCode Compilation::Finish() {
  if (cache_ && LoadFromCache()) return QUIREN_NO_ERROR;
  return Compile();
}

// Compiles the model, hands the network to the runtime, and stores it in the cache if there is one.
QuirenResultCode Compilation::Compile() {
  if (finished_) {
    return Refuse(QUIREN_BAD_STATE, "QuirenCompilation_finish called more than once");
  }

  if (!AllConstantsHaveValues(model_.graph.operands)) return QUIREN_BAD_DATA;

  // A runtime keeps the options that it was created with. So create a new one for the caller's
  // present settings. CompileModel then hands the compiled network to it.
  bool isCompiled = RecreateRuntime();
  if (isCompiled) {
    compilerOptions_ = GetCompilerOptions();
    isCompiled = CompileModel(model_, compilerOptions_, *runtime_);
  }
  if (!isCompiled) {
    if (IsForDebug()) LogError("DebugCompilation::Compile error");
    return QUIREN_COMPILE_FAILED;
  }

  if (cache_) {
    cache_->Store({settings_.preference, settings_.priority}, [this](std::vector<uint8_t>& out) {
      return runtime_->WriteCompiledNetwork(out);
    });
  }
  DumpCompiledNetwork();
  finished_ = true;
  return QUIREN_NO_ERROR;
}

// Loads the compiled network onto the devices, unless that has happened already. Returns false if
// that fails.
bool Compilation::EnsureNetworkIsLoaded() {
  const std::lock_guard lock(prepareMutex_);  // several threads can create executions

  // If an earlier call couldn't load the network onto the devices, the runtime has dropped it. Then
  // compile the model again and retry: for instance, more memory may be free now.
  if (!runtime_->GetCompiledNetwork()) {
    CompilerOptions options = GetCompilerOptions();
    if (!CompileModel(model_, options, *runtime_)) return false;
  }
  return runtime_->IsPrepared() || runtime_->Prepare();
}

// Creates an execution, which runs the compiled network on buffers of the caller. Returns nullptr
// if the network can't be loaded onto the devices.
std::unique_ptr<QuirenExecution> Compilation::CreateExecution() {
  if (!EnsureNetworkIsLoaded()) {
    // The log text names two functions that don't exist. It means that the network isn't loaded.
    if (IsForDebug()) LogError("!IsExecutionReady or !NotifyExecutionStart");
    return nullptr;
  }

  // A network that was restored from bytes can't run layer by layer: its model has no operations.
  if (IsForDebug() && !model_.graph.operations.empty()) return CreateDebugExecution();
  return std::make_unique<QuirenExecution>(*runtime_, model_, qosHints_, hmpTimeInfo_);
}

// Creates an execution for debugging, which writes reports, and normally runs the network layer by
// layer.
std::unique_ptr<QuirenExecution> Compilation::CreateDebugExecution() {
  // Convert the model again, because the compiler has changed the graph that it got.
  auto context = std::make_unique<qir::Context>();
  if (!ConvertModel(model_, /*allowUnknown=*/false, context->GetModule())) return nullptr;

  // Remove layers whose results aren't used, as the compiler does. Otherwise, running the network
  // layer by layer would fail if no target can run such a layer.
  qir::DeadCodeEliminationPass().Run(*context->GetModule().GetMainGraph());

  if (IsDebugging(kDebugCompilation)) {
    std::string targets;
    for (const auto kind : ResolveTargets(devices_)) {
      targets += fmt::format("{}, ", compiler::TargetId::KindName(kind));
    }
    LogInfo("CreateDebugExecutor with target:{}", targets);
  }
  return std::make_unique<DebugExecutor>(*runtime_, model_, qosHints_, hmpTimeInfo_,
                                         std::move(context), compilerOptions_, reportDirectory_);
}

// Finishes the compilation with the compiled network and the settings that are in the cache.
// Returns false if that fails, for instance because the cache doesn't have the network.
bool Compilation::LoadFromCache() {
  if (finished_) {
    LogError("QuirenCompilation_finish called more than once");
    return false;
  }
  const auto stored = cache_->Load([this](std::span<const uint8_t> network) {
    return runtime_->RestoreCompiledNetwork(network);
  });
  if (!stored) return false;

  // Take over the settings that the cache has.
  settings_.preference = stored->preference;
  settings_.priority = stored->priority;
  qosHints_.SetPreference(stored->preference);
  qosHints_.SetPriority(stored->priority);
  finished_ = true;
  return true;
}

// Writes the compiled network to a file, if a developer has named one by the tuning key
// AdapterDlaDumpPath.
void Compilation::DumpCompiledNetwork() {
  const std::string path = tuning::kAdapterDlaDumpPath.Get();
  if (path.empty()) return;
  std::ofstream file(path, std::ios::binary);
  if (!file) LogError("Fail to open DLA file");
  std::vector<uint8_t> bytes;
  if (!file || !runtime_->WriteCompiledNetwork(bytes) ||
      !file.write(reinterpret_cast<const char*>(bytes.data()), bytes.size()).flush()) {
    LogError("Failed to store compiled network to {}", path);
  }
}

std::vector<bool> Compilation::GetSupportedOperations() {
  const std::vector<bool> none(model_.graph.operations.size());
  if (!ServesSelection(ResolveTargets(devices_), devices_)) {
    LogError("Wrong desired targets.");
    return none;
  }
  return RecreateRuntime() ? QuerySupportedOperations(model_, GetCompilerOptions()) : none;
}

// Gets the shape that an input or output has in the memory of its accelerator, which may need
// padding. Callers who suppress the conversion of inputs and outputs must use this shape
// themselves.
QuirenResultCode Compilation::GetPaddedShape(bool isInput, int32_t index, PaddedShape& shape) {
  dla::CompiledNetwork* network = runtime_->GetCompiledNetwork();
  if (!finished_ || !network) {
    return Refuse(QUIREN_BAD_STATE, "padded shapes are known once the compilation is finished");
  }

  const dla::MemoryObject* object = FindInputOrOutput(network->GetFirstGraph(), isInput, index);
  if (!object) return QUIREN_BAD_DATA;
  const qir::Dimensions dimensions = object->GetPaddedDimensions();
  std::copy(dimensions.begin(), dimensions.end(), shape.dimensions.begin());
  shape.size = object->GetPaddedSize();
  return QUIREN_NO_ERROR;
}

// Returns QUIREN_BAD_STATE if it is too early or too late to store the compiled network: before the
// compilation is finished, or once the network has been loaded onto the devices.
QuirenResultCode Compilation::CheckStorable(const char* function) const {
  if (!finished_) {
    return Refuse(QUIREN_BAD_STATE, "{} called with unfinished compilation", function);
  }
  if (runtime_->IsPrepared()) {
    return Refuse(QUIREN_BAD_STATE,
                  "{} called with restored compilation or called after QuirenExecution_create",
                  function);
  }
  return QUIREN_NO_ERROR;
}

// Gets the size of the stored network in bytes. To find it out, writes the model, the settings and
// the compiled network into `storedNetwork_`. The caller then allocates a buffer of this size and
// calls StoreCompiledNetwork.
QuirenResultCode Compilation::GetCompiledNetworkSize(size_t& size) {
  constexpr char kFunction[] = "QuirenCompilation_getCompiledNetworkSize";
  if (const auto code = CheckStorable(kFunction); code != QUIREN_NO_ERROR) return code;

  // Write the bytes only once. Later calls only return their number.
  if (storedNetwork_.empty()) {
    // The stored settings also list the operands of each model that this one refers to, such as the
    // body of a loop.
    settings_.subgraphOperands.clear();
    for (const SubgraphRecord& subgraph : model_.subgraphs) {
      settings_.subgraphOperands.push_back(subgraph.operands);
    }
    std::vector<uint8_t> bytes = BeginStoredNetwork(model_, ToBytes(settings_));
    if (!runtime_->WriteCompiledNetwork(bytes)) {
      LogError("Size of generated compiled network is zero");
      return Refuse(QUIREN_BAD_DATA, "{}: Failed to get compiled network", kFunction);
    }
    storedNetwork_ = std::move(bytes);
  }
  size = storedNetwork_.size();
  return QUIREN_NO_ERROR;
}

// Copies `storedNetwork_` into the caller's buffer. Call GetCompiledNetworkSize before: it fills
// `storedNetwork_` and returns the size that the buffer must have.
QuirenResultCode Compilation::StoreCompiledNetwork(std::span<uint8_t> buffer) {
  constexpr char kFunction[] = "QuirenCompilation_getCompiledNetwork";
  if (const auto code = CheckStorable(kFunction); code != QUIREN_NO_ERROR) return code;
  if (buffer.size() != storedNetwork_.size()) {
    return Refuse(QUIREN_BAD_DATA,
                  "{}: user provided size dose not match the buffer size previously returned",
                  kFunction);
  }
  if (storedNetwork_.empty()) {
    return Refuse(QUIREN_BAD_DATA,
                  "Size of generated compiled network is zero. Make sure "
                  "QuirenCompilation_getCompiledNetworkSize is successfully returned");
  }
  std::copy(storedNetwork_.begin(), storedNetwork_.end(), buffer.begin());
  return QUIREN_NO_ERROR;
}

// Finishes the compilation without compiling: takes over the settings and the compiled network that
// an earlier process, for instance, has stored by StoreCompiledNetwork. Unlike LoadFromCache,
// doesn't set `qosHints_`, so inferences run with the default preference and priority.
QuirenResultCode Compilation::Restore(std::span<const uint8_t> settings,
                                      std::span<const uint8_t> network) {
  BinaryReader(settings).Read(settings_);
  if (!runtime_->RestoreCompiledNetwork(network)) {
    return Refuse(QUIREN_BAD_DATA,
                  "QuirenModel_restoreFromCompiledNetwork - Failed to load compiled network from "
                  "the given buffer");
  }
  finished_ = true;
  return QUIREN_NO_ERROR;
}

}  // namespace quiren
