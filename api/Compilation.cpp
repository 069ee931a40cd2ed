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
#include "compiler/CompilerOptions.h"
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

}  // namespace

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
  // The constructor has chosen the core mode, for all runtimes that follow.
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

QuirenResultCode Compilation::SetPreference(int32_t preference) {
  if (finished_) {
    return Refuse(QUIREN_BAD_STATE,
                  "QuirenCompilation_setPreference can't modify after compilation finished");
  }
  if (preference < QUIREN_PREFER_LOW_POWER || preference > QUIREN_PREFER_TOP_SPEED) {
    return Refuse(QUIREN_BAD_DATA, "QuirenCompilation_setPreference invalid preference {}",
                  preference);
  }
  settings_.preference = preference;
  qosHints_.SetPreference(preference);
  return QUIREN_NO_ERROR;
}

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

QuirenResultCode Compilation::SetOptimizationHint(uint32_t hint) {
  if (runtime_->IsPrepared()) {
    return Refuse(QUIREN_BAD_STATE,
                  "QuirenCompilation_setOptimizationHint can't modify after compilation finished");
  }
  LogInfo("Validate optimization hint code: {}", hint);
  if (hint & QUIREN_OPTIMIZE_BATCH) {
    // The first dimension of the first input is the batch.
    const SubgraphRecord& graph = model_.graph;
    const std::vector<uint32_t> none;
    const std::vector<uint32_t>& dimensions =
        graph.inputIndexes.empty() ? none : graph.operands[graph.inputIndexes[0]].dimensions;
    if (dimensions.empty() || dimensions[0] <= 1) {
      return Refuse(QUIREN_BAD_DATA,
                    "QuirenCompilation_setOptimizationHint can only support BATCH_PROCESSING with "
                    "input shape in batch dimension >= 1");
    }
  }
  if (hint & QUIREN_OPTIMIZE_MULTI_CORE && HwConfig::GetInt({"devices", "ZUNA", "amount"}) < 2) {
    LogInfo("This machine lists no second core of ZUNA: the network isn't spread over several");
  }
  settings_.optimizationHint = hint;
  return QUIREN_NO_ERROR;
}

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

bool Compilation::RecreateRuntime() {
  // The caller's options are parsed alone first, to find a last one that lacks its value. In the
  // whole command line it would take the option behind it for the value.
  std::vector<std::string> callerArguments = {"adapter"};
  callerArguments.insert(callerArguments.end(), optimizationStrings_.begin(),
                         optimizationStrings_.end());
  std::unique_ptr<Runtime> runtime;
  if (GlobalOptions().Parse(callerArguments)) {
    runtime = Runtime::CreateFromOptions(BuildCompilerArguments());
  }
  if (!runtime) {
    LogError("Fail to re-create environment");
    return false;
  }
  SetRuntime(std::move(runtime));
  return true;
}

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

QuirenResultCode Compilation::Compile() {
  if (finished_) {
    return Refuse(QUIREN_BAD_STATE, "QuirenCompilation_finish called more than once");
  }
  for (size_t i = 0; i < model_.graph.operands.size(); ++i) {
    const OperandRecord& operand = model_.graph.operands[i];
    if (operand.valueLength != 0 && !operand.valuePointer) {
      return Refuse(QUIREN_BAD_DATA, "Operand index {} does not have operand value", i);
    }
  }
  if (!RecreateRuntime() || !CompileModel(model_, GetCompilerOptions(), *runtime_)) {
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

std::unique_ptr<QuirenExecution> Compilation::CreateExecution() {
  {
    const std::lock_guard lock(prepareMutex_);
    // The runtime drops a network that it couldn't load. That may have been for lack of memory
    // only, so the model is compiled and loaded once more.
    const bool hasNetwork =
        runtime_->GetCompiledNetwork() || CompileModel(model_, GetCompilerOptions(), *runtime_);
    if (!hasNetwork || (!runtime_->IsPrepared() && !runtime_->Prepare())) {
      if (IsForDebug()) LogError("!IsExecutionReady or !NotifyExecutionStart");
      return nullptr;
    }
  }
  // A network that was restored from bytes can't run layer by layer: its model has no operations.
  if (IsForDebug() && !model_.graph.operations.empty()) return CreateDebugExecution();
  return std::make_unique<QuirenExecution>(*runtime_, model_, qosHints_, hmpTimeInfo_);
}

std::unique_ptr<QuirenExecution> Compilation::CreateDebugExecution() {
  // The model is converted again, because the compiler has taken the first graph apart.
  auto context = std::make_unique<qir::Context>();
  if (!ConvertModel(model_, /*allowUnknown=*/false, context->GetModule())) return nullptr;
  // Remove layers whose results aren't used. The compiler has removed them, too, so perhaps no
  // target can run them.
  qir::DeadCodeEliminationPass().Run(*context->GetModule().GetMainGraph());

  CompilerOptions options(runtime_->GetOptions());
  if (IsDebugging(kDebugCompilation)) {
    std::string targets;
    for (const auto kind : ResolveTargets(devices_)) {
      targets += fmt::format("{}, ", compiler::TargetId::KindName(kind));
    }
    LogInfo("CreateDebugExecutor with target:{}", targets);
  }
  return std::make_unique<DebugExecutor>(*runtime_, model_, qosHints_, hmpTimeInfo_,
                                         std::move(context), std::move(options), reportDirectory_);
}

bool Compilation::LoadFromCache() {
  if (finished_) {
    // Finish calls Compile next, which logs the same line again. Whoever reads the log by a script
    // may count on both.
    LogError("QuirenCompilation_finish called more than once");
    return false;
  }
  const auto stored = cache_->Load([this](std::span<const uint8_t> network) {
    return runtime_->RestoreCompiledNetwork(network);
  });
  if (!stored) return false;
  settings_.preference = stored->preference;
  settings_.priority = stored->priority;
  qosHints_.SetPreference(stored->preference);
  qosHints_.SetPriority(stored->priority);
  finished_ = true;
  return true;
}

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

QuirenResultCode Compilation::GetPaddedShape(bool isInput, int32_t index, PaddedShape& shape) {
  dla::CompiledNetwork* network = runtime_->GetCompiledNetwork();
  if (!finished_ || !network) {
    return Refuse(QUIREN_BAD_STATE, "padded shapes are known once the compilation is finished");
  }

  // Find which parts of the network, called compiled results, use the input or output.
  const dla::CompiledGraph& graph = network->GetFirstGraph();
  const auto& usesByIndex = (isInput ? graph.mIOMap.mInputMap : graph.mIOMap.mOutputMap).mData;
  if (index < 0 || static_cast<size_t>(index) >= usesByIndex.size()) {
    return Refuse(QUIREN_BAD_DATA, "Fail to get IOMap, isInput{}, index: {}", int{isInput}, index);
  }
  const auto& uses = usesByIndex[index];
  if (uses.empty() || uses[0].mCompiledResultIdx >= graph.mCompiledResults.size()) {
    return Refuse(QUIREN_BAD_DATA, "the network doesn't use {} {}", isInput ? "input" : "output",
                  index);
  }

  // The first one tells the shape. If several parts read an input, they all need the same shape.
  const auto& result = *graph.mCompiledResults[uses[0].mCompiledResultIdx];
  const dla::MemoryObject* object = result.mMemoryMap.FindObject(uses[0].mId);
  if (!object) return QUIREN_BAD_DATA;
  const qir::Dimensions dimensions = object->GetPaddedDimensions();
  std::copy(dimensions.begin(), dimensions.end(), shape.dimensions.begin());
  shape.size = object->GetPaddedSize();
  return QUIREN_NO_ERROR;
}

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

QuirenResultCode Compilation::GetCompiledNetworkSize(size_t& size) {
  constexpr char kFunction[] = "QuirenCompilation_getCompiledNetworkSize";
  if (const auto code = CheckStorable(kFunction); code != QUIREN_NO_ERROR) return code;
  if (storedNetwork_.empty()) {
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
