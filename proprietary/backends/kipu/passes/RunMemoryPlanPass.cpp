#include <algorithm>
#include <cstring>
#include <limits>

#include "common/Log.h"
#include "common/TuningKeys.h"
#include "proprietary/backends/kipu/MemoryDump.h"
#include "proprietary/backends/kipu/MemoryPlan.h"
#include "proprietary/backends/kipu/passes/Passes.h"

namespace quiren::kipu {
namespace {

using dla::BufferType;
using dla::MemoryAffinity;

// Creates the buffers of tensors and memory requests, and tells `memory` which buffer belongs to
// which of them. Proprietary constants, which operations make for themselves, have buffers already.
class BufferMaker {
 public:
  BufferMaker(RunMemoryPlanPass& pass, MemCtrl& memory) : pass_(pass), memory_(memory) {}

  // Plans where everything lies in memory, and creates the buffers. Returns false on failure.
  bool Run() {
    // If developers ask for it, log how much memory the requests would take if L1 and L2 had no
    // limits.
    if (tuning::kKIPUDumpMemoryPeak.Get()) {
      const MemoryPlan peak = RunMemoryPlan(memory_, kUnlimited, kUnlimited);
      LogInfo("[KIPU MemCtrl] without limits: L1 {}, L2 {}, DRAM {}", peak.l1Peak, peak.l2Peak,
              peak.dramTotal);
    }
    const MemoryPlan plan =
        RunMemoryPlan(memory_, pass_.config.l1Capacity, pass_.config.l2Capacity);
    // Buffers get their numbers and handles in this order.
    const bool isComplete = MakeTensors(BufferType::kStatic) && MakeTensors(BufferType::kInput) &&
                            MakePlanned(plan) && MakeTensors(BufferType::kOutput);
    if (!isComplete) return false;
    std::sort(placed_.begin(), placed_.end());
    if (pass_.options.showMemorySummary || tuning::kKIPUDumpTempBuffers.Get() ||
        tuning::kKIPUDumpDebugInfo.Get()) {
      DumpMemory(memory_, placed_);
    }
    pass_.memoryMap = dla::MemoryMap::Build(objects_, std::move(buffers_));
    return true;
  }

 private:
  // Allocates a buffer, and returns its handle. Returns std::nullopt and logs the reason on
  // failure.
  std::optional<uint64_t> Allocate(uint64_t size, BufferType type, MemoryAffinity level) {
    const uint64_t handle = pass_.manager.Allocate(pass_.config, size, type, level);
    if (handle == dla::kNoHandle) return std::nullopt;
    pass_.handles.push_back(handle);
    return handle;
  }

  // Creates a buffer for each constant (kStatic), graph input or graph output, in the order in
  // which the layers use them.
  bool MakeTensors(BufferType type) {
    const NetworkInfo& network = memory_.GetNetwork();
    const auto isWanted = [&](Id id) {
      if (type == BufferType::kInput) return network.IsGraphInput(id);
      if (type == BufferType::kOutput) return network.IsGraphOutput(id);
      return network.IsConstant(id);
    };
    for (uint32_t layer = 0; layer < network.GetLayerCount(); ++layer) {
      for (const Id id : type == BufferType::kOutput ? network.GetLayerOutputs(layer)
                                                     : network.GetLayerInputs(layer)) {
        // Proprietary constants, and tensors that an earlier layer uses, have their buffer already.
        if (isWanted(id) && !memory_.HasMemoryObject(id) && !MakeTensor(id, type)) return false;
      }
    }
    return true;
  }

  // Creates the buffer of one tensor, in DRAM. Copies the data of a constant there.
  bool MakeTensor(Id id, BufferType type) {
    const qir::Tensor& tensor = *memory_.GetNetwork().GetTensor(id);
    const uint64_t size =
        tensor.shape.GetByteSize64().value_or(std::numeric_limits<uint64_t>::max());
    const auto handle = Allocate(size, type, MemoryAffinity::kDram);
    if (!handle) return false;
    const MemoryObject object = pass_.manager.GetMemoryObject(*handle);
    memory_.SetMemoryObject(id, object);
    placed_.push_back(id);
    const uint32_t bufferId = nextBufferId_++;
    if (type == BufferType::kStatic) return FillConstant(object, *AsConstant(&tensor));

    // The tensor is an input or output of the graph. Add it and its buffer to the lists from which
    // Run() builds the memory map of the compiled network.
    dla::BufferRecord& record = buffers_.emplace_back();
    record.targetSize = size;
    record.handle = *handle;
    record.id = bufferId;
    record.bufferType = type;
    record.memoryAffinity = MemoryAffinity::kDram;
    record.alwaysRebind = true;
    record.mapped = true;
    dla::ObjectEntry& entry = objects_[id];
    entry.objSize = size;
    entry.dims = tensor.shape;
    entry.bufferId = bufferId;
    entry.dataType = entry.rawDataType = tensor.shape.type;
    return true;
  }

  bool FillConstant(const MemoryObject& object, const qir::Constant& constant) {
    void* mapped = MapCLBuffer(pass_.config, object.buffer, object.size);
    if (!mapped) return false;
    std::memcpy(mapped, constant.data, constant.size);
    return UnMapCLBuffer(pass_.config, object.buffer, mapped);
  }

  using Part = platforms::kipu_dev::KIPUMemoryMgr::Part;
  // A buffer in DRAM, and how many requests use it so far.
  struct DramBuffer {
    uint64_t handle = dla::kNoHandle;
    uint32_t requestCount = 0;
  };

  // Creates the buffer of one memory request in DRAM. This buffer is a part of `whole`, a buffer
  // that several requests can use one after the other. The first call for `whole` also creates
  // `whole` itself, with `size` bytes. Returns an empty object and logs the reason on failure.
  MemoryObject MakeInDram(DramBuffer& whole, uint64_t size, const Part& part) {
    if (whole.requestCount == 0) {
      const auto handle = Allocate(size, BufferType::kTemporary, MemoryAffinity::kDram);
      if (!handle) return {};
      whole.handle = *handle;
    }
    return pass_.manager.AllocateSubBuffer(whole.handle, whole.requestCount++, part);
  }

  // Creates the buffers of all memory requests that aren't empty.
  bool MakePlanned(const MemoryPlan& plan) {
    nextBufferId_ += plan.places.size();

    // L1 and L2 are one buffer each, of which the requests get parts.
    const auto makeArena = [&](uint64_t size, MemoryAffinity level) {
      return size == 0 ? std::optional(dla::kNoHandle)
                       : Allocate(size, BufferType::kTemporary, level);
    };
    const auto l1 = makeArena(plan.l1Peak, MemoryAffinity::kL1),
               l2 = makeArena(plan.l2Peak, MemoryAffinity::kL2);
    if (!l1 || !l2) return false;

    std::vector<DramBuffer> dramBuffers(plan.places.size());  // by the index of the place
    bool isComplete = true;
    for (const auto& [id, request] : memory_.GetRequests()) {
      if (request.size == 0) continue;
      const auto found = plan.placeOfRequest.find(id);
      if (found == plan.placeOfRequest.end()) {  // RunMemoryPlan has logged the reason
        isComplete = false;
        continue;
      }

      const MemoryPlan::Place& place = plan.places[found->second];
      const auto origin = static_cast<uint32_t>(place.offset + request.leadingShift);
      const Part part = {origin, request.size, request.access, request.name};
      MemoryObject object;
      if (place.level == MemoryObject::kDram) {
        object = MakeInDram(dramBuffers[found->second], place.size, part);
      } else {
        const uint64_t arena = place.level == MemoryObject::kL1 ? *l1 : *l2;
        object = pass_.manager.AllocateArenaBuffer(pass_.config, arena, part);
      }
      if (!object.buffer) return false;
      memory_.SetMemoryObject(id, object);
      placed_.push_back(id);
    }
    return isComplete;
  }

  RunMemoryPlanPass& pass_;
  MemCtrl& memory_;
  std::vector<Id> placed_;  // the tensors and requests that have got a buffer
  uint32_t nextBufferId_ = 0;
  // The inputs and outputs of the graph, by tensor, and their buffers.
  std::map<uint64_t, dla::ObjectEntry> objects_;
  std::vector<dla::BufferRecord> buffers_;
};

}  // namespace

RunMemoryPlanPass::~RunMemoryPlanPass() {
  for (const uint64_t handle : handles) manager.Release(handle);
}

bool RunMemoryPlanPass::Run(qir::Graph&) {
  return BufferMaker(*this, *qir::FindCompletedPass<CreateMemCtrlPass>(completedPasses)->memory)
      .Run();
}

}  // namespace quiren::kipu
