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

// The functions of Runtime that run a frame, which is one run of a graph.

namespace quiren {
namespace {

using util::Profiler;

// This boost value of a device means that its sub-commands keep theirs.
constexpr uint8_t kKeepBoostValue = 101;

// Asks of each sub-command what the caller asks of its device.
void PassQoSToSubCommands(QoSInfo& qos) {
  for (SubgraphQoSInfo& subgraph : qos.subgraphs) {
    for (SubCmdQoSInfo& command : subgraph.subCommands) {
      const DeviceQoSInfo* device = qos.GetDeviceQoS(command.kind);
      if (!device) continue;
      if (device->boostValue != kKeepBoostValue) {
        command.boostValue = device->boostValue;
        command.maxBoostValue = device->maxBoostValue;
        command.minBoostValue = device->minBoostValue;
        command.bandwidth = device->bandwidth;
        command.executionTime = 0;
      }
      // The device's suggested time is divided in proportion to the sub-commands' times.
      if (device->executionTime != 0 && device->suggestedTime != 0) {
        command.suggestedTime =
            command.executionTime * device->suggestedTime / device->executionTime;
      }
    }
  }
}

// Updates the addresses of buffers in the code of all results. Before the first run, this also
// allocates the buffers that have no memory yet, such as those of outputs that the caller hasn't
// bound.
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

}  // namespace

Frame* Runtime::EnsureFrame() {
  if (!prepared_) {
    LogError("The runtime has no network that is prepared");
    return nullptr;
  }
  if (frameCount_ == 0) PushFrame(/*graph=*/0, {});
  return frames_[frameCount_ - 1].get();
}

void Runtime::PushFrame(size_t graph, const ExecutionOptions& options) {
  QUIREN_CHECK_LT(graph, graphs_.size());
  if (frameCount_ == frames_.size()) frames_.push_back(std::make_unique<Frame>());
  Frame& frame = *frames_[frameCount_++];
  frame.graph = &graphs_[graph];
  frame.options = options;
  // The frame may have run another graph. Lists that this graph doesn't need keep their memory.
  frame.inputs.resize(std::max(frame.inputs.size(), frame.graph->results.size()));
  frame.updates.resize(frame.graph->compiled->mIOMap.mInputMap.mData.size());
}

void Runtime::PopFrame() {
  if (frameCount_ == 0) return;
  Frame& frame = *frames_[--frameCount_];
  for (auto& inputs : frame.inputs) inputs.clear();
  frame.outputs.clear();
  for (auto& value : frame.updates) value.clear();
  // If the frame hasn't run, its buffers return to their own memory when the graph runs next.
  for (PreparedGraph::Loan& loan : frame.graph->loans) loan.isCurrent = false;
}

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
    while (frameCount_ > 0) PopFrame();
    Profiler::graph_index = -1;
  });
  return RunFrame();
}

bool Runtime::RunFrame() {
  Frame& frame = *frames_[frameCount_ - 1];
  // The size of a dynamic output is checked after the run; see FetchOutputs.
  const bool haveRoom = std::ranges::all_of(frame.outputs, [](const IOBinding& output) {
    return output.IsDynamic() || output.HasRoomForOutput();
  });
  if (!haveRoom) {
    frame.options.Report(kStatusOutputTooSmall);
    return false;
  }

  frame.graph->EndOldLoans();
  if (!MapFrameDeviceMemory(*frame.graph)) return false;
  if (frameCount_ == 1) PassQoSToSubCommands(qos_);
  return RunCompiledResults(frame) && FetchOutputs(frame) && ApplyUpdates(frame);
}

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

bool Runtime::FetchOutputs(Frame& frame) {
  // With a fence, the device may still be at work. It copies the outputs itself when it is done.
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
      settings_.parallel && graphs_.size() == 1 && graphs_.front().workGraph.HasParallelWorks();
  return !areNeeded || workers_.IsRunning() || workers_.Start(graphs_.front());
}

bool Runtime::RunInSequence(Frame& frame) {
  const size_t depth = frameCount_ - 1;
  for (size_t i = 0; i < frame.graph->results.size(); ++i) {
    const auto [result, device] = frame.graph->results[i];
    if (IsPastDeadline()) {
      LogError("Inference timeout");
      frame.options.Report(kStatusTimeout);
      return false;
    }
    // Tell the device how many milliseconds are left.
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

bool Runtime::RunInParallel(Frame& frame) {
  const PreparedGraph& graph = *frame.graph;
  schedule_.Start(graph.workGraph);
  // If this function returns early or throws, no worker may continue to use the frame.
  auto stop = llvm::make_scope_exit([this] { workers_.Stop(); });

  // This thread prepares each result. Then a worker runs it, unless nothing else can run meanwhile.
  int index;
  while ((index = schedule_.TakeReadyWork()) >= 0) {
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
    if (graph.workGraph.GetWorks()[index].isInline) {
      schedule_.OnWorkFinished(index, device->Execute(*result, frame.options, qos));
    } else {
      workers_.Enqueue(*device, {schedule_, static_cast<uint16_t>(index),
                                 graph.profileNumbers[index], *result, frame.options, qos});
    }
  }
  if (index == WorkSchedule::kFailed) return false;
  stop.release();
  return true;
}

bool Runtime::RunCompiledResultPrologue(Frame& frame, size_t index) {
  Profiler::graph_index = frame.graph->profileNumbers[index];
  const auto timer = Profiler::StartTimer(
      {"transit", "Transit Execute", "Transit Status (LEVEL 2)", /*per_inference=*/true});
  const auto [result, device] = frame.graph->results[index];
  const TransitRecord& transit = frame.graph->transit;

  // Passing on the shapes comes before the data, since FitDynamicShape may reallocate buffers.
  if (result->HasDynamicShape() &&
      !(device->FillConstantData(*result, transit, /*afterInputs=*/false) &&
        device->FitDynamicShape(*result))) {
    LogError("Failed to fit for dynamic shape");
    return false;
  }
  for (const IOBinding& input : frame.inputs[index]) {
    if (!input.PrepareInput(settings_)) return false;
  }
  return device->FillConstantData(*result, transit, /*afterInputs=*/true);
}

SubgraphQoSInfo* Runtime::GetSubgraphQoS(Frame& frame, size_t index) {
  // QoSInfo only describes the results of the network's own graph.
  if (frameCount_ == 1) return qos_.GetSubgraphQoS(index);
  frame.qos.subCommands.assign(1, {.kind = frame.graph->results[index].result->GetTargetKind()});
  return &frame.qos;
}

}  // namespace quiren
