#pragma once

#include <chrono>
#include <cstdint>
#include <deque>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "common/Options.h"
#include "runtime/ExecutionOptions.h"
#include "runtime/MemoryManager.h"
#include "runtime/QoSInfo.h"
#include "runtime/RuntimeSettings.h"
#include "runtime/WorkSchedule.h"
#include "runtime/Worker.h"

namespace quiren::dla {
struct CompiledNetwork;
}
namespace quiren::qir {
class Dimensions;
}

namespace quiren {

class Device;
class FenceEvent;
class GraphPass;
class TransitHandler;
struct Frame;
struct PreparedGraph;

using TransitHandlers = std::deque<std::unique_ptr<TransitHandler>>;
using DeviceTable = std::map<uint8_t, std::unique_ptr<Device>>;

// Runs one compiled network, on devices that it creates as the network needs them.
//
// A network is set, prepared, and then run any number of times. Each run binds the caller's buffers
// and ends with Inference, which forgets them again. Executions that share a runtime hold it from
// their first binding to the end of Inference.
class Runtime {
 public:
  // The first argument is a program name; options that the runtime doesn't know are for others.
  // Null when one is given wrongly.
  static std::unique_ptr<Runtime> CreateFromOptions(std::span<const std::string> arguments);
  static std::unique_ptr<Runtime> CreateDefault();
  ~Runtime();
  Runtime(const Runtime&) = delete;
  Runtime& operator=(const Runtime&) = delete;

  const ParsedOptions& GetOptions() const { return options_; }
  RuntimeSettings& GetSettings() { return settings_; }
  QoSInfo& GetQoSInfo() { return qos_; }

  // For one inference. Who waits comes before who has just had it: a single mutex would nearly
  // always go back there, and leave the others waiting for seconds.
  std::unique_lock<std::mutex> Take() {
    const std::lock_guard next(nextInferenceMutex_);
    return std::unique_lock(inferenceMutex_);
  }

  // As it was made, but for its settings: the devices go, too, and with them what they and their
  // drivers keep of all networks so far. To be called before the next one is compiled.
  void Reset();
  // Replaces the network that the runtime held. False for null.
  bool SetCompiledNetwork(std::unique_ptr<dla::CompiledNetwork> network);
  // Sets and prepares a stored network.
  bool RestoreCompiledNetwork(std::span<const uint8_t> blob);
  // Null until one is set, and after it couldn't be prepared.
  dla::CompiledNetwork* GetCompiledNetwork() { return network_.get(); }
  // Appends the network in its stored form. False, with nothing appended, when there is none or it
  // can't be stored.
  bool WriteCompiledNetwork(std::vector<uint8_t>& out);

  // Loads the network onto its devices. When that fails the network is gone.
  bool Prepare();
  bool IsPrepared() const { return prepared_; }
  // Whether an inference can be given a fence record.
  bool IsFencedCapable() const;

  // Bind memory to an input or output of the frame that runs next: the network's own, or one that a
  // device has pushed. False, and a line in the log, when there is no such input or the memory
  // can't serve; PopFrame then drops what was bound so far.
  //
  // An immediate input is copied at once, and stays for the inferences to come.
  bool SetInferenceInput(uint64_t index, const void* address, uint64_t length,
                         const IoBufferDescriptor* descriptor = nullptr, bool immediate = false);
  bool SetInferenceOutput(uint64_t index, void* address, uint64_t length,
                          const IoBufferDescriptor* descriptor = nullptr);
  // Whether an input without a value would be missed.
  bool ReadsInput(uint64_t index) const;
  // Whether the network's own input or output would be such memory, if it is well aligned. Else the
  // device works in a copy: an inference with a fence would make it before its inputs are written,
  // or after its own fence has signalled.
  bool WorksInPlace(bool isInput, uint64_t index, uint64_t length) const;
  // Whether the next inference begins with a copy of an input, or ends with one of an output, as
  // where a device can't reach the caller's memory.
  bool CopiesInputs() const;
  bool CopiesOutputs() const;
  // Whether the network has updated this input itself. Binding it again would lose its state.
  bool HoldsState(uint64_t index) const;
  // The dimensions of an input that the graph leaves open.
  bool SetInferenceInputShape(uint64_t index, const qir::Dimensions& dims);

  // Runs the network on what is bound. 0 means no limit of time. The status word takes bits of
  // ExecutionStatus.
  bool Inference(uint32_t timeoutMs = 0, uint32_t loopTimeoutMs = 0, uint32_t* status = nullptr,
                 FenceRecord* fence = nullptr);
  // An inference with a fence uses the network's buffers until someone has waited for it. Who
  // starts one leaves it here; who binds next waits for it first. Null when there is none.
  std::shared_ptr<FenceEvent> GetFencedInference() const { return fencedInference_.lock(); }
  void SetFencedInference(std::weak_ptr<FenceEvent> event) { fencedInference_ = std::move(event); }

  // The dimensions of an output of the network in the last inference. Null when there is no such
  // output.
  const qir::Dimensions* GetInferenceOutputShape(uint64_t index);

  // For a device that runs a network which keeps state in its inputs: gives one a new value. Copied
  // at once, it counts from the next run on, since others may still read what the input is now.
  bool UpdateInput(uint64_t index, const void* value, uint64_t length);

  // For a device that runs other graphs of the network from within Execute: push a frame, bind the
  // graph's inputs and outputs, run it, pop it.
  void PushFrame(size_t graph, const ExecutionOptions& options);
  bool RunFrame();
  void PopFrame();

  // Null, and a line in the log, when there can't be one.
  Device* GetOrCreateDevice(uint8_t kind);
  bool HasDevice(uint8_t kind) const { return devices_.contains(kind); }
  // The device must exist.
  Device& GetDevice(uint8_t kind) const;
  const DeviceTable& GetDevices() const { return devices_; }

  // An engine that several devices share, under the kind of the device that brought it. The first
  // one of a kind stays.
  void AddEngine(uint8_t kind, std::unique_ptr<MemoryManager> engine);
  // That of Kolvex 2.0, which must exist.
  MemoryManager& GetHostDevice() const;

  // Asked before those that are there already how to bring an object from one result to another.
  void AddTransitHandler(std::unique_ptr<TransitHandler> handler);
  const TransitHandlers& GetTransitHandlers() const { return transitHandlers_; }

  // Runs over every graph that is loaded from now on.
  void AddGraphPass(std::unique_ptr<GraphPass> pass);
  std::span<const std::unique_ptr<GraphPass>> GetGraphPasses() const { return graphPasses_; }

  // A runtime whose constants this one's devices may use with it. It must live longer, and keep its
  // network.
  void SetParent(Runtime* parent) { parent_ = parent; }
  const Runtime* GetParent() const { return parent_; }

 private:
  using Clock = std::chrono::steady_clock;

  explicit Runtime(ParsedOptions options);

  void Unload();
  void SetUpQoS();

  // The frame that runs next. Null, and a line in the log, when no network is prepared.
  Frame* EnsureFrame();
  bool RunCompiledResults(Frame& frame);
  // True, too, when the network has nothing for them to do.
  bool StartWorkers();
  bool RunInSequence(Frame& frame);
  bool RunInParallel(Frame& frame);
  // Brings in all that the result reads.
  bool RunCompiledResultPrologue(Frame& frame, size_t index);
  bool FetchOutputs(Frame& frame);
  bool ApplyUpdates(const Frame& frame);
  SubgraphQoSInfo* GetSubgraphQoS(Frame& frame, size_t index);
  bool IsPastDeadline() const { return deadline_ && Clock::now() > *deadline_; }

  ParsedOptions options_;
  RuntimeSettings settings_;
  Runtime* parent_ = nullptr;
  QoSInfo qos_;
  TransitHandlers transitHandlers_;
  std::vector<std::unique_ptr<GraphPass>> graphPasses_;

  // Each uses those above it, and goes first.
  std::map<uint8_t, std::unique_ptr<MemoryManager>> engines_;
  DeviceTable devices_;  // by target kind
  std::unique_ptr<dla::CompiledNetwork> network_;
  std::vector<PreparedGraph> graphs_;
  bool prepared_ = false;

  std::mutex nextInferenceMutex_, inferenceMutex_;
  std::weak_ptr<FenceEvent> fencedInference_;
  std::vector<std::unique_ptr<Frame>> frames_;
  size_t frameCount_ = 0;  // of those in use; the last one is the current one
  std::optional<Clock::time_point> deadline_;
  int32_t inferenceCount_ = 0;
  WorkSchedule schedule_;
  WorkerPool workers_;
};

}  // namespace quiren
