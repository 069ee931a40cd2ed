#include "runtime/Runtime.h"

#include <llvm/ADT/ScopeExit.h>

#include "common/Log.h"
#include "common/Profiler.h"
#include "common/TargetId.h"
#include "qir/serialization/CompiledNetworkLoader.h"
#include "qir/serialization/CompiledNetworkWriter.h"
#include "runtime/DeviceFactory.h"
#include "runtime/FenceEvent.h"
#include "runtime/Frame.h"
#include "runtime/GraphPass.h"
#include "runtime/PreparedGraph.h"

namespace quiren {

using compiler::TargetId;

std::unique_ptr<Runtime> Runtime::CreateFromOptions(std::span<const std::string> arguments) {
  std::optional<ParsedOptions> options = GlobalOptions().Parse(arguments);
  if (!options) return nullptr;
  return std::unique_ptr<Runtime>(new Runtime(std::move(*options)));
}

std::unique_ptr<Runtime> Runtime::CreateDefault() {
  return std::unique_ptr<Runtime>(new Runtime(ParsedOptions()));
}

Runtime::Runtime(ParsedOptions options) : options_(std::move(options)), settings_{this} {
  settings_.parallel = !options_.Given("no-parallel");
  settings_.cmodel = options_.Given("cmodel");
  settings_.predictor = options_.Given("predictor");
  AddTransitHandler(std::make_unique<DefaultTransitHandler>());
}

Runtime::~Runtime() {
  workers_.Stop();
  if (inferenceCount_ > 0 && settings_.printsReports) util::Profiler::PrintReports(inferenceCount_);
}

void Runtime::Reset() {
  Unload();
  devices_.clear();
  engines_.clear();
  graphPasses_.clear();
  // Remove all transit handlers but the last one, the default one that the constructor has added.
  transitHandlers_.erase(transitHandlers_.begin(), transitHandlers_.end() - 1);
}

bool Runtime::SetCompiledNetwork(std::unique_ptr<dla::CompiledNetwork> network) {
  if (!network) {
    LogError("Cannot set a nullptr compiled network.");
    return false;
  }
  Unload();
  network_ = std::move(network);
  return true;
}

bool Runtime::RestoreCompiledNetwork(std::span<const uint8_t> blob) {
  std::unique_ptr<dla::CompiledNetwork> network = CompiledNetworkLoader::Load(blob);
  if (network) Reset();
  return SetCompiledNetwork(std::move(network)) && Prepare();
}

bool Runtime::WriteCompiledNetwork(std::vector<uint8_t>& out) {
  const auto hostAddress = [this](uint8_t kind, uint64_t handle) {
    return HasDevice(kind) ? GetDevice(kind).GetMemoryManager().GetHostPtr(handle) : nullptr;
  };
  return network_ && dla::WriteCompiledNetwork(*network_, hostAddress, out);
}

// Loads the compiled network onto its devices, so that inferences can run.
bool Runtime::Prepare() {
  // Unless this succeeds, remove the network, since one that is half loaded can't be loaded again.
  auto unload = llvm::make_scope_exit([this] { Unload(); });

  // Load the network, unless that has happened before. Its flags contain settings that it was
  // compiled with, and that also apply to its inferences. If a network suppresses the conversion of
  // inputs or outputs, this conversion stays suppressed for networks that are loaded later.
  if (!prepared_ && network_ && !network_->mGraphs.empty()) {
    const dla::NetworkFlags flags = network_->mHeader.GetFlags();
    settings_.suppressInputConversion |= flags.suppressInputConversion;
    settings_.suppressOutputConversion |= flags.suppressOutputConversion;
    settings_.networkScratchBytes = flags.scratchKilobytes * 1024;
    if (auto graphs = LoadCompiledNetwork(*this, *network_)) {
      graphs_ = std::move(*graphs);
      prepared_ = true;
    }
  }

  if (!prepared_) {
    LogError("Cannot prepare execution.");
    return false;
  }

  // If the network was prepared before, SetUpQoS makes the records of its compiled results anew,
  // and StartWorkers keeps the threads that run already.
  SetUpQoS();
  StartWorkers();
  unload.release();
  return true;
}

// Removes the network, but keeps the devices.
void Runtime::Unload() {
  // An inference that was started with a fence can still be using the network.
  if (const auto running = GetFencedInference()) running->Wait();
  workers_.Stop();  // there is one for each device that this network needs a thread for
  prepared_ = false;
  frameCount_ = 0;
  frames_.clear();
  graphs_.clear();
  network_.reset();
}

// Creates the records of quality of service, which say how fast devices should run and how long
// they took. There is one for each compiled result of the network's own graph. It lists the
// result's sub-commands, the pieces of work that it consists of. There is also one for each device
// that runs a sub-command.
void Runtime::SetUpQoS() {
  qos_.subgraphs.clear();
  for (const auto& [result, device] : graphs_.front().results) {
    // If the device doesn't list the sub-commands, the result counts as a single one.
    const std::vector<uint8_t> kinds =
        device->GetSubCommandKinds(*result).value_or(std::vector<uint8_t>{result->GetTargetKind()});
    SubgraphQoSInfo& subgraph = qos_.subgraphs.emplace_back();
    for (uint8_t kind : kinds) {
      subgraph.subCommands.push_back({.kind = kind});
      // `kind` tells which device the sub-command is for. Create the record of this device, unless
      // it exists already.
      qos_.GetOrCreateDeviceQoS(kind);
    }
  }
}

bool Runtime::IsFencedCapable() const {
  return graphs_.size() == 1 && graphs_.front().results.size() == 1 &&
         graphs_.front().results.front().device->SupportsFencedExecution();
}

// Returns the device for a target kind, such as TargetId::ZUNA_2_0. Creates it on first use.
// Returns nullptr if this machine has no such device, or can't use it.
Device* Runtime::GetOrCreateDevice(uint8_t kind) {
  if (HasDevice(kind)) return devices_.at(kind).get();

  const DeviceFactory* factory = FindDeviceFactory(kind);
  std::unique_ptr<Device> device = factory ? (*factory)(*this) : nullptr;
  // A factory may ask the runtime for other devices that it needs. If that has led to another
  // device of this kind, the factory is faulty, since there must be only one.
  const bool wasCreatedMeanwhile = HasDevice(kind);
  if (!device || !device->IsValid() || wasCreatedMeanwhile) {
    LogWarning("Cannot create device for {}", TargetId::KindName(kind));
    return nullptr;
  }
  return (devices_[kind] = std::move(device)).get();
}

Device& Runtime::GetDevice(uint8_t kind) const {
  const auto device = devices_.find(kind);
  QUIREN_CHECK(device != devices_.end()) << "no device for " << TargetId::KindName(kind);
  return *device->second;
}

void Runtime::AddEngine(uint8_t kind, std::unique_ptr<MemoryManager> engine) {
  engines_.try_emplace(kind, std::move(engine));
}

MemoryManager& Runtime::GetHostDevice() const {
  const auto engine = engines_.find(TargetId::KOLVEX_2_0);
  QUIREN_CHECK(engine != engines_.end()) << "no engine for KOLVEX_2_0";
  return *engine->second;
}

void Runtime::AddTransitHandler(std::unique_ptr<TransitHandler> handler) {
  transitHandlers_.push_front(std::move(handler));
}

void Runtime::AddGraphPass(std::unique_ptr<GraphPass> pass) {
  graphPasses_.push_back(std::move(pass));
}

}  // namespace quiren
