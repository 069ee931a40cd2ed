#include <llvm/ADT/ScopeExit.h>

#include <algorithm>
#include <limits>

#include "common/Log.h"
#include "common/Profiler.h"
#include "qir/serialization/CompiledResult.h"
#include "runtime/BufferAllocation.h"
#include "runtime/Frame.h"
#include "runtime/PreparedGraph.h"
#include "runtime/Runtime.h"

// The functions of Runtime that run a frame. A frame is one run of a graph: it has the memory that
// is bound to the graph's inputs and outputs. The compiler has cut the graph into compiled results,
// each for one device. `graph.results` lists them, with their devices, in an order in which they
// can run.

namespace quiren {
namespace {

using util::Profiler;

// If a device has this boost value, its sub-commands keep their own boost values, bandwidth and
// execution time. Real boost values end at 100.
constexpr uint8_t kKeepSubCommandValues = 101;

// Copies what the caller asks of a device, such as how far it may raise its clock, to the record of
// a sub-command, a piece of work that this device runs.
void PassQoSToSubCommand(const DeviceQoSInfo& device, SubCmdQoSInfo& command) {
  const bool hasSuggestedTime = device.executionTime != 0 && device.suggestedTime != 0;

  if (device.boostValue == kKeepSubCommandValues) {
    // Change only the suggested time. If the sub-command took a third of the device's execution
    // time, it gets a third of the device's suggested time.
    if (hasSuggestedTime) {
      command.suggestedTime = command.executionTime * device.suggestedTime / device.executionTime;
    }
    return;
  }

  command.boostValue = device.boostValue;
  command.maxBoostValue = device.maxBoostValue;
  command.minBoostValue = device.minBoostValue;
  command.bandwidth = device.bandwidth;
  // Clear the time that the last run took. The device can measure it again in the new run.
  command.executionTime = 0;
  // The sub-command gets a part of the device's suggested time, in proportion to its own
  // `executionTime`. That is 0 now, so this part is 0, too.
  if (hasSuggestedTime) command.suggestedTime = 0;
}

// Updates the records of all sub-commands with what the caller asks of their device, such as a
// boost value. A device reads these records when it runs the sub-commands.
void PassQoSToSubCommands(QoSInfo& qos) {
  for (SubgraphQoSInfo& subgraph : qos.subgraphs) {
    for (SubCmdQoSInfo& command : subgraph.subCommands) {
      const DeviceQoSInfo* device = qos.GetDeviceQoS(command.kind);
      if (device) PassQoSToSubCommand(*device, command);
    }
  }
}

// Lets each device write the current addresses of its buffers into the commands of its compiled
// results. Before the first run, this also allocates the buffers that have no memory yet, such as
// those of outputs that the caller hasn't bound.
bool MapFrameDeviceMemory(PreparedGraph& graph) {
  for (const auto [result, device] : graph.results) {
    if (!graph.hasAllBuffers) {
      for (dla::BufferRecord& buffer : result->mMemoryMap.mBufferMap) {
        if (!AllocateFrom(device->GetMemoryManager(), buffer, result)) return false;
      }
    }
    device->MapDeviceMemory(*result);
  }
  graph.hasAllBuffers = true;
  return true;
}

// Prepares the buffers of all devices for a run. Returns false if a buffer can't be allocated, or
// still lies in memory that the caller has lent for an earlier run.
bool PrepareBuffers(PreparedGraph& graph) {
  return graph.EndOldLoans() && MapFrameDeviceMemory(graph);
}

// Returns whether the caller's memory is large enough for all outputs with a fixed shape. Outputs
// with a dynamic shape aren't checked here, since their size may be known only after the run.
bool HasRoomForOutputs(const Frame& frame) {
  return std::ranges::all_of(frame.outputs, [](const IOBinding& output) {
    return output.IsDynamic() || output.HasRoomForOutput();
  });
}

// Fetch the tensors that other compiled results have written for `result`. FetchShapes gets only
// their shapes, and FetchTensors gets their data. `afterInputs` tells FillConstantData which of the
// two to fetch.
bool FetchShapes(Device& device, dla::CompiledResult& result, const TransitRecord& transit) {
  return device.FillConstantData(result, transit, /*afterInputs=*/false);
}
bool FetchTensors(Device& device, dla::CompiledResult& result, const TransitRecord& transit) {
  return device.FillConstantData(result, transit, /*afterInputs=*/true);
}

}  // namespace

Frame* Runtime::EnsureFrame() {
  if (!prepared_) {
    LogError("The runtime has no network that is prepared");
    return nullptr;
  }
  if (frameCount_ == 0) PushFrame(/*graph=*/0, {});
  return frames_[frameCount_ - 1].get();
}

// Begins a frame for the graph with the number `graph`, with no memory bound to its inputs and
// outputs yet. The network's own graph is number 0, and If and While layers run the others.
void Runtime::PushFrame(size_t graph, const ExecutionOptions& options) {
  QUIREN_CHECK_LT(graph, graphs_.size());
  // Frames that have ended are used again, so that later runs needn't allocate memory. DiscardFrame
  // has cleared their bindings.
  if (frameCount_ == frames_.size()) frames_.push_back(std::make_unique<Frame>());
  Frame& frame = *frames_[frameCount_++];
  frame.graph = &graphs_[graph];
  frame.options = options;
  // The frame needs a list of inputs for each compiled result of the graph. If it has more lists
  // from an earlier, larger graph, keep them, so that later runs can use their memory again.
  frame.inputs.resize(std::max(frame.inputs.size(), frame.graph->results.size()));
  // A device can give an input a new value for later runs, which is kept in `updates`.
  frame.updates.resize(frame.graph->compiled->mIOMap.mInputMap.mData.size());
}

void Runtime::DiscardFrame() {
  if (frameCount_ == 0) return;
  Frame& frame = *frames_[--frameCount_];
  for (auto& inputs : frame.inputs) inputs.clear();
  frame.outputs.clear();
  for (auto& value : frame.updates) value.clear();
  // The caller has lent memory only for this frame, so the next run of the graph mustn't use it.
  // When that run begins, it ends all loans whose `isCurrent` is false.
  for (PreparedGraph::Loan& loan : frame.graph->loans) loan.isCurrent = false;
}

// Runs the network once with the memory that is bound to its inputs and outputs, and then ends
// these bindings. With a `fence`, may return before the run is done. Returns false if the run
// fails. For some failures, also sets a bit of ExecutionStatus in `status` that tells the reason.
bool Runtime::Inference(uint32_t timeoutMs, uint32_t loopTimeoutMs, uint32_t* status,
                        FenceRecord* fence) {
  if (status) *status = 0;
  Frame* frame = EnsureFrame();
  if (!frame) return false;
  frame->options = {timeoutMs, loopTimeoutMs, status, fence};

  deadline_.reset();
  if (timeoutMs != 0) deadline_ = Clock::now() + std::chrono::milliseconds(timeoutMs);

  if (Profiler::IsEnabled()) Profiler::execution_index = inferenceCount_;
  ++inferenceCount_;
  const auto timer = Profiler::StartTimer(
      {"Inference", "Inference", "Runtime Status (LEVEL 1)", /*per_inference=*/true});
  const auto endBindings = llvm::make_scope_exit([this] {
    // After an exception, this also ends the frames of If and While layers that were running.
    while (frameCount_ > 0) DiscardFrame();
    Profiler::graph_index = -1;
  });
  return RunFrame();
}

// Runs the graph of the current frame: all its compiled results, on their devices. Then copies the
// outputs to the caller's memory, unless the devices have worked there. With a fence, the device
// copies them later.
bool Runtime::RunFrame() {
  Frame& frame = *frames_[frameCount_ - 1];
  if (!HasRoomForOutputs(frame)) {
    frame.options.Report(kStatusOutputTooSmall);
    return false;
  }
  if (!PrepareBuffers(*frame.graph)) return false;

  // Only the network's own graph, in the first frame, has settings for the speed of its devices.
  // The other frames belong to If and While layers, and run within the first one.
  if (frameCount_ == 1) PassQoSToSubCommands(qos_);

  if (!RunCompiledResults(frame) || !FetchOutputs(frame)) return false;

  // Give inputs the new values that devices have set for the next run.
  return ApplyUpdates(frame);
}

// Keeps a copy of `value`, which ApplyUpdates gives to the input when this run has succeeded. In
// this way, a network keeps a state from one inference to the next.
bool Runtime::UpdateInput(uint64_t index, const void* value, uint64_t length) {
  auto& updates = frames_[frameCount_ - 1]->updates;
  // Devices may pass a whole link (see qir::IOLink), whose low half is the input's index.
  const auto input = static_cast<uint32_t>(index);
  if (input >= updates.size()) {
    LogError("The network has no input #{}", input);
    return false;
  }
  const auto* bytes = static_cast<const uint8_t*>(value);
  updates[input].assign(bytes, bytes + length);
  return true;
}

bool Runtime::ApplyUpdates(const Frame& frame) {
  for (size_t i = 0; i < frame.updates.size(); ++i) {
    const std::vector<uint8_t>& value = frame.updates[i];
    if (!value.empty() && !SetInferenceInput(i, value.data(), value.size(), /*descriptor=*/nullptr,
                                             /*immediate=*/true)) {
      return false;
    }
  }
  return true;
}

// Copies the outputs of a run to the memory that the caller has bound to them, unless the device
// has written them there directly. With a fence, copies nothing, but tells the device where to copy
// the outputs later.
bool Runtime::FetchOutputs(Frame& frame) {
  // With a fence, the device may still be computing the outputs, so FenceRecord::wait copies them
  // later. ExecuteFenced only tells the device where to copy the outputs. In spite of its name, it
  // doesn't start a run. A network that runs with a fence has only one compiled result.
  if (frame.options.fence) {
    if (frame.outputs.empty()) return true;
    frame.graph->results.front().device->ExecuteFenced(std::move(frame.outputs));
    return true;
  }
  for (const IOBinding& output : frame.outputs) {
    if (!output.HasRoomForOutput()) {
      frame.options.Report(kStatusOutputTooSmall);
      return false;
    }
    if (!output.FetchOutput(settings_)) {
      LogError("Fail to fetch an output from {}", output.device->GetTypeName());
      return false;
    }
  }
  return true;
}

bool Runtime::RunCompiledResults(Frame& frame) {
  if (!settings_.parallel || graphs_.size() > 1 || frame.options.fence) return RunInSequence(frame);
  return StartWorkers() ? RunInParallel(frame) : RunInSequence(frame);
}

bool Runtime::StartWorkers() {
  const bool areNeeded =
      settings_.parallel && graphs_.size() == 1 && graphs_.front().workGraph.HasParallelItems();
  return !areNeeded || workers_.IsRunning() || workers_.Start(graphs_.front());
}

// Runs the compiled results of the frame's graph one after another, on the caller's thread.
bool Runtime::RunInSequence(Frame& frame) {
  const size_t depth = frameCount_ - 1;  // in how many If and While layers this graph is nested
  for (size_t i = 0; i < frame.graph->results.size(); ++i) {
    const auto [result, device] = frame.graph->results[i];
    if (IsPastDeadline()) {
      LogError("Inference timeout");
      frame.options.Report(kStatusTimeout);
      return false;
    }
    // Tell the device how many milliseconds are left, as far as AbortTime can hold that.
    if (deadline_) {
      const auto left =
          std::chrono::duration_cast<std::chrono::milliseconds>(*deadline_ - Clock::now());
      qos_.AbortTime = std::clamp<int64_t>(left.count(), 0, std::numeric_limits<uint16_t>::max());
    }

    if (!RunCompiledResultPrologue(frame, i)) {
      LogError("RunCompiledResultPrologue() failed at frame = {}, CompiledResult index = {}", depth,
               i);
      return false;
    }
    if (!device->Execute(*result, frame.options, GetSubgraphQoS(frame, i))) {
      LogError("{}::Execute() failed at frame = {}, CompiledResult index = {}",
               device->GetTypeName(), depth, i);
      return false;
    }
  }
  return true;
}

// Runs the compiled results of the frame's graph, several at the same time where that is possible.
bool Runtime::RunInParallel(Frame& frame) {
  const PreparedGraph& graph = *frame.graph;
  schedule_.Start(graph.workGraph);
  // If this function returns early or throws, no worker may continue to use the frame.
  auto stop = llvm::make_scope_exit([this] { workers_.Stop(); });

  // This thread prepares each compiled result, and then the worker thread of its device runs it. A
  // result that can't run at the same time as any other is "inline": this thread runs it itself.
  while (true) {
    // Wait until a compiled result can run, because all results that it depends on are done.
    const int index = schedule_.TakeReadyItem();
    if (index == WorkSchedule::kFailed) return false;
    if (index == WorkSchedule::kDone) break;

    if (!RunCompiledResultPrologue(frame, index)) {
      LogError("RunCompiledResultPrologue() failed. CompiledResult ID = {}", index);
      return false;
    }
    if (IsPastDeadline()) {
      LogError("Inference timeout.");
      frame.options.Report(kStatusTimeout);
      return false;
    }

    const auto [result, device] = graph.results[index];
    SubgraphQoSInfo* qos = GetSubgraphQoS(frame, index);
    if (graph.workGraph.GetItems()[index].isInline) {
      schedule_.OnWorkFinished(index, device->Execute(*result, frame.options, qos));
    } else {
      workers_.Enqueue(*device, {schedule_, static_cast<uint16_t>(index),
                                 graph.profileNumbers[index], *result, frame.options, qos});
    }
  }
  stop.release();  // all results are done, so the workers can wait for the next run
  return true;
}

// Prepares a compiled result for its run: copies the caller's inputs, and the tensors that other
// compiled results have written for it, to its device. Data that already lies in memory where the
// device works isn't copied.
bool Runtime::RunCompiledResultPrologue(Frame& frame, size_t index) {
  Profiler::graph_index = frame.graph->profileNumbers[index];
  const auto timer = Profiler::StartTimer(
      {"transit", "Transit Execute", "Transit Status (LEVEL 2)", /*per_inference=*/true});
  const auto [result, device] = frame.graph->results[index];
  const TransitRecord& transit = frame.graph->transit;

  // If the result has dynamic shapes, first get only the shapes of the tensors that other results
  // have written, and adapt the buffers to them. The tensors' data follows below, because enlarging
  // a buffer loses what is in it.
  if (result->HasDynamicShape()) {
    const bool fits = FetchShapes(*device, *result, transit) && device->FitDynamicShape(*result);
    if (!fits) {
      LogError("Failed to fit for dynamic shape");
      return false;
    }
  }

  // Bring the caller's inputs to the device, and then the data of the tensors that other compiled
  // results have written for this one.
  for (const IOBinding& input : frame.inputs[index]) {
    if (!input.CopyInputToDevice(settings_)) return false;
  }
  return FetchTensors(*device, *result, transit);
}

SubgraphQoSInfo* Runtime::GetSubgraphQoS(Frame& frame, size_t index) {
  // `qos_` only describes the compiled results of the network's own graph. Those of the graphs in
  // If and While layers run with default values.
  if (frameCount_ == 1) return qos_.GetSubgraphQoS(index);
  frame.qos.subCommands.assign(1, {.kind = frame.graph->results[index].result->GetTargetKind()});
  return &frame.qos;
}

}  // namespace quiren
