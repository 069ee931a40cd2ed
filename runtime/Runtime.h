#pragma once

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

namespace quiren::dla {
struct CompiledNetwork;
}
namespace quiren::qir {
class Dimensions;
}

namespace quiren {

class Device;
class TransitHandler;
class WorkerPool;
struct Frame;
struct LoadedGraph;

// Runs one compiled network, on devices that it creates as the network needs them.
//
// A network is set, prepared, and then run any number of times. Each run binds the caller's buffers
// and ends with Inference, which forgets them again. Executions that share a runtime hold its
// inference mutex from their first binding to the end of Inference.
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
  std::mutex& GetInferenceMutex() { return inferenceMutex_; }

  // Replaces the network that the runtime held. False for null.
  bool SetCompiledNetwork(std::unique_ptr<dla::CompiledNetwork> network);
  // Sets and prepares a stored network. The bytes must outlive it.
  bool RestoreCompiledNetwork(std::span<const uint8_t> blob);
  // Null until one is set, and after it couldn't be prepared.
  dla::CompiledNetwork* GetCompiledNetwork() { return network_.get(); }

  // Loads the network onto its devices. When that fails the network is gone.
  bool Prepare();
  bool IsPrepared() const { return prepared_; }
  // Whether an inference can be given a fence record.
  bool IsFencedCapable();

  // Bind memory to an input or output of the frame that runs next: the network's own, or one that a
  // device has pushed. False, and a line in the log, when there is no such input or the memory
  // can't serve.
  //
  // An immediate input is copied at once, and stays for the inferences to come: so a network
  // updates its own state.
  bool SetInferenceInput(uint64_t index, const void* address, uint64_t length,
                         const IoBufferDescriptor* descriptor = nullptr, bool immediate = false);
  bool SetInferenceOutput(uint64_t index, void* address, uint64_t length,
                          const IoBufferDescriptor* descriptor = nullptr);
  // The dimensions of an input that the graph leaves open.
  bool SetInferenceInputShape(uint64_t index, const qir::Dimensions& dims);

  // Runs the network on what is bound. 0 means no limit of time. The status word takes bits of
  // ExecutionStatus.
  bool Inference(uint32_t timeoutMs = 0, uint32_t loopTimeoutMs = 0, uint32_t* status = nullptr,
                 FenceRecord* fence = nullptr);
  // The dimensions of an output of the network in the last inference. Null when there is no such
  // output.
  const qir::Dimensions* GetInferenceOutputShape(uint64_t index);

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

  // An engine that several devices share, under the kind of the device that brought it. The first
  // one of a kind stays.
  void AddEngine(uint8_t kind, std::unique_ptr<MemoryManager> engine);
  // That of Kolvex 2.0, which must exist.
  MemoryManager& GetHostDevice() const;

  // Asked before those that are there already how to bring an object from one result to another.
  void AddTransitHandler(std::unique_ptr<TransitHandler> handler);

 private:
  explicit Runtime(ParsedOptions options);

  ParsedOptions options_;
  RuntimeSettings settings_;
  QoSInfo qos_;
  std::mutex inferenceMutex_;
  std::deque<std::unique_ptr<TransitHandler>> transitHandlers_;
  bool prepared_ = false;

  // Each uses those above it, and goes first.
  std::map<uint8_t, std::unique_ptr<MemoryManager>> engines_;
  std::map<uint8_t, std::unique_ptr<Device>> devices_;
  std::unique_ptr<dla::CompiledNetwork> network_;
};

}  // namespace quiren
