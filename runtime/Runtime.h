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

// Runs a compiled network, and creates the devices that the network needs.
//
// A network consists of graphs: its own, and those that its If and While layers run. The compiler
// has cut each graph into compiled results, which run on one device each.
//
// First set a network and prepare it, by SetCompiledNetwork and Prepare or by
// RestoreCompiledNetwork. Then, for each inference, bind memory to the inputs and outputs and call
// Inference, which ends these bindings again. If several executions use one runtime, each must call
// LockForInference before it binds memory, and hold the lock until Inference has returned.
class Runtime {
 public:
  // Creates a runtime with the options in `arguments`, which begins with the program's name.
  // Returns nullptr if OptionSet::Parse doesn't accept them.
  static std::unique_ptr<Runtime> CreateFromOptions(std::span<const std::string> arguments);
  static std::unique_ptr<Runtime> CreateDefault();
  ~Runtime();
  Runtime(const Runtime&) = delete;
  Runtime& operator=(const Runtime&) = delete;

  const ParsedOptions& GetOptions() const { return options_; }
  RuntimeSettings& GetSettings() { return settings_; }
  QoSInfo& GetQoSInfo() { return qos_; }

  // Locks the runtime for one inference: from binding memory until Inference has returned.
  //
  // A thread that waits for `inferenceMutex_` holds `nextInferenceMutex_` meanwhile. So the thread
  // that has just released the lock can't get it again before the waiting one. With a single mutex,
  // the same thread could get the lock again and again, while others wait.
  std::unique_lock<std::mutex> LockForInference() {
    const std::lock_guard next(nextInferenceMutex_);
    return std::unique_lock(inferenceMutex_);
  }

  // Removes the network and all devices, and the engines, transit handlers and graph passes that
  // were added, but keeps the settings. Call this before compiling another network, since devices
  // and their drivers keep data of all networks that they have run.
  void Reset();
  // Replaces the network of this runtime. Returns false if `network` is nullptr.
  bool SetCompiledNetwork(std::unique_ptr<dla::CompiledNetwork> network);
  // Reads a stored network from `blob`, calls Reset, and prepares the new network in place of the
  // old one. Returns false if that fails.
  bool RestoreCompiledNetwork(std::span<const uint8_t> blob);
  // Returns the network, or nullptr if none is set or if Prepare has failed since.
  dla::CompiledNetwork* GetCompiledNetwork() { return network_.get(); }
  // Appends the network in its stored form to `out`. Returns false, and appends nothing, if there
  // is no network or it can't be stored. Call this before Prepare, since storing can fail
  // afterwards.
  bool WriteCompiledNetwork(std::vector<uint8_t>& out);

  // Loads the network onto its devices. If that fails, returns false and removes the network.
  bool Prepare();
  bool IsPrepared() const { return prepared_; }
  // Whether Inference can be called with a fence record, that is, return before the work is done.
  bool IsFencedCapable() const;

  // Bind memory to an input or output of the graph that runs next. That is the network's own graph,
  // unless a device has called PushFrame for another one. Both functions return false, and log an
  // error, if that fails, for example because there is no such input or output. Then call
  // DiscardFrame, which ends all bindings that were made for this run.
  //
  // If the memory is too small for an input with a fixed shape, SetInferenceInput fails. If it is
  // too small for an output, or for an input with a dynamic shape, normally only the run fails.
  //
  // An `immediate` input is copied to the device at once, and keeps its value for later inferences.
  bool SetInferenceInput(uint64_t index, const void* address, uint64_t length,
                         const IoBufferDescriptor* descriptor = nullptr, bool immediate = false);
  bool SetInferenceOutput(uint64_t index, void* address, uint64_t length,
                          const IoBufferDescriptor* descriptor = nullptr);
  // Whether the network reads this input, so that it needs a value.
  bool ReadsInput(uint64_t index) const;
  // Returns whether devices may work directly in the caller's memory for this input or output, so
  // that the runtime needn't copy the data. `length` is the size of this memory in bytes. Doesn't
  // check that the memory is aligned and, for accelerators, mapped from a file.
  //
  // An inference with fences must work without copies. Otherwise, the runtime would copy inputs
  // before the caller has written them, and outputs after the fence has signalled that they are
  // complete.
  bool WorksInPlace(bool isInput, uint64_t index, uint64_t length) const;
  // Return whether the runtime will copy any input, or any output, in the next inference, because
  // an accelerator doesn't work in the memory that the caller has bound to it.
  bool CopiesInputs() const;
  bool CopiesOutputs() const;
  // Whether this input keeps its value for later inferences, normally because the network has
  // updated it itself; see UpdateInput. Binding memory to such an input replaces its value.
  bool HoldsState(uint64_t index) const;
  // Sets the dimensions of an input with a dynamic shape for the next inference.
  bool SetInferenceInputShape(uint64_t index, const qir::Dimensions& dims);

  // Runs the network with the memory that is bound to its inputs and outputs. A timeout of 0 means
  // that there is no limit. ExecutionOptions explains the parameters.
  bool Inference(uint32_t timeoutMs = 0, uint32_t loopTimeoutMs = 0, uint32_t* status = nullptr,
                 FenceRecord* fence = nullptr);
  // The last inference with a fence record, or nullptr if there is none or its FenceEvent no longer
  // exists. It can still be running, and then uses the network's buffers until FenceEvent::Wait has
  // returned. So whoever starts such an inference sets it here, and whoever binds memory for the
  // next one waits for it first.
  std::shared_ptr<FenceEvent> GetFencedInference() const { return fencedInference_.lock(); }
  void SetFencedInference(std::weak_ptr<FenceEvent> event) { fencedInference_ = std::move(event); }

  // Returns the dimensions that an output of the network had in the last inference. Before the
  // first successful one, they can still be dynamic. Returns nullptr if no network is prepared, or
  // if it doesn't write such an output.
  const qir::Dimensions* GetInferenceOutputShape(uint64_t index);

  // Gives an input a new value from the next run on, if this run succeeds. Devices call this for
  // networks that keep their state in inputs. `value` is copied at once, but the input doesn't
  // change during this run, since other devices may still read it.
  bool UpdateInput(uint64_t index, const void* value, uint64_t length);

  // Run another graph of the network, which a device does from within Execute for an If or While
  // layer. A frame is one run of a graph, with the memory that is bound to its inputs and outputs.
  // The device begins one with PushFrame, binds memory to the graph's inputs and outputs, and calls
  // RunFrame and DiscardFrame.
  void PushFrame(size_t graph, const ExecutionOptions& options);
  bool RunFrame();
  // Ends the current frame and its bindings, whether it has run or not.
  void DiscardFrame();

  // Returns the device for a target kind, which is created on first use. Returns nullptr, and logs
  // a warning, if this phone has no such device or can't use it.
  Device* GetOrCreateDevice(uint8_t kind);
  bool HasDevice(uint8_t kind) const { return devices_.contains(kind); }
  // Returns the device for a target kind, which must exist already.
  Device& GetDevice(uint8_t kind) const;
  const DeviceTable& GetDevices() const { return devices_; }

  // Keeps an engine, that is a memory manager that several devices can share. `kind` is the target
  // kind of the device that created it. If there already is an engine for `kind`, that one stays,
  // and `engine` is destroyed.
  void AddEngine(uint8_t kind, std::unique_ptr<MemoryManager> engine);
  // Returns the engine that was added for the target kind KOLVEX_2_0: the memory manager that
  // several accelerators behind the second generation of Kolvex share. It must exist.
  MemoryManager& GetHostDevice() const;

  // Adds a handler that moves objects, such as tensors, between devices; see Transit.h. The runtime
  // asks the newest handler first, and an older one only if no newer one can move the object.
  void AddTransitHandler(std::unique_ptr<TransitHandler> handler);
  const TransitHandlers& GetTransitHandlers() const { return transitHandlers_; }

  // Adds a pass that may replace compiled results in every graph that is loaded until the next
  // Reset.
  void AddGraphPass(std::unique_ptr<GraphPass> pass);
  std::span<const std::unique_ptr<GraphPass>> GetGraphPasses() const { return graphPasses_; }

  // Lets devices of this runtime use the constants that `parent` has loaded, if their memory
  // managers can share constants; see MemoryManager::CanShareStaticBuffers. `parent` must outlive
  // this runtime and keep its network.
  void SetParent(Runtime* parent) { parent_ = parent; }
  const Runtime* GetParent() const { return parent_; }

 private:
  using Clock = std::chrono::steady_clock;

  explicit Runtime(ParsedOptions options);

  void Unload();
  void SetUpQoS();

  // Returns the frame that runs next, and creates one for the network's own graph if there is none.
  // Returns nullptr, and logs an error, if no network is prepared.
  Frame* EnsureFrame();
  bool RunCompiledResults(Frame& frame);
  // If compiled results of the network can run at the same time, starts the threads for them,
  // unless these are running already. Returns false if they can't be started.
  bool StartWorkers();
  bool RunInSequence(Frame& frame);
  bool RunInParallel(Frame& frame);
  // Makes sure that a compiled result finds all that it reads on its device: the caller's inputs,
  // and the tensors that other compiled results have written. `index` is its position in the graph.
  bool RunCompiledResultPrologue(Frame& frame, size_t index);
  bool FetchOutputs(Frame& frame);
  // Gives inputs the new values that UpdateInput has kept for them.
  bool ApplyUpdates(const Frame& frame);
  // Returns the record that tells a device how fast to run the compiled result with the position
  // `index` in the graph. The device can write into this record how long the run took. Returns
  // nullptr if there is no record.
  SubgraphQoSInfo* GetSubgraphQoS(Frame& frame, size_t index);
  bool IsPastDeadline() const { return deadline_ && Clock::now() > *deadline_; }

  ParsedOptions options_;
  RuntimeSettings settings_;
  Runtime* parent_ = nullptr;
  QoSInfo qos_;
  TransitHandlers transitHandlers_;
  std::vector<std::unique_ptr<GraphPass>> graphPasses_;

  // The order of these members matters: each uses the ones above it, so it must be destroyed first.
  std::map<uint8_t, std::unique_ptr<MemoryManager>> engines_;
  DeviceTable devices_;  // by target kind
  std::unique_ptr<dla::CompiledNetwork> network_;
  std::vector<PreparedGraph> graphs_;
  bool prepared_ = false;

  std::mutex nextInferenceMutex_, inferenceMutex_;  // see LockForInference
  std::weak_ptr<FenceEvent> fencedInference_;
  // The first `frameCount_` frames are in use, and the last of these is the current one. The others
  // are kept to be used again.
  std::vector<std::unique_ptr<Frame>> frames_;
  size_t frameCount_ = 0;
  std::optional<Clock::time_point> deadline_;  // when the current inference must be done
  int32_t inferenceCount_ = 0;
  WorkSchedule schedule_;
  WorkerPool workers_;
};

}  // namespace quiren
