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

class BufferMaker {
 public:
  BufferMaker(RunMemoryPlanPass& pass, MemCtrl& memory) : pass_(pass), memory_(memory) {}

  bool Run() {
    if (tuning::kKIPUDumpMemoryPeak.Get()) {
      const MemoryPlan peak = RunMemoryPlan(memory_, kUnlimited, kUnlimited);
      LogInfo("[KIPU MemCtrl] without limits: L1 {}, L2 {}, DRAM {}", peak.l1Peak, peak.l2Peak,
              peak.dramTotal);
    }
    const MemoryPlan plan =
        RunMemoryPlan(memory_, pass_.config.l1Capacity, pass_.config.l2Capacity);
    // Constants and inputs come before what was planned, outputs behind it.
    const bool isMade = MakeTensors(BufferType::kStatic) && MakeTensors(BufferType::kInput) &&
                        MakePlanned(plan) && MakeTensors(BufferType::kOutput);
    if (!isMade) return false;
    std::sort(placed_.begin(), placed_.end());
    if (pass_.options.showMemorySummary || tuning::kKIPUDumpTempBuffers.Get() ||
        tuning::kKIPUDumpDebugInfo.Get()) {
      DumpMemory(memory_, placed_);
    }
    pass_.memoryMap = dla::MemoryMap::Build(objects_, std::move(buffers_));
    return true;
  }

 private:
  // Nothing, and a line in the log, when there is no memory.
  std::optional<uint64_t> Allocate(uint64_t size, BufferType type, MemoryAffinity level) {
    const uint64_t handle = pass_.manager.Allocate(pass_.config, size, type, level);
    if (handle == dla::kNoHandle) return std::nullopt;
    pass_.handles.push_back(handle);
    return handle;
  }

  // Each gets a buffer of its own, in the order in which the graph names them first.
  bool MakeTensors(BufferType type) {
    const NetworkInfo& network = memory_.GetNetwork();
    const auto isWanted = [&](Id id) {
      if (type == BufferType::kInput) return network.IsGraphInput(id);
      if (type == BufferType::kOutput) return network.IsGraphOutput(id);
      return network.IsConstant(id);  // those that operations made have buffers already
    };
    for (uint32_t layer = 0; layer < network.GetLayerCount(); ++layer) {
      for (const Id id : type == BufferType::kOutput ? network.GetLayerOutputs(layer)
                                                     : network.GetLayerInputs(layer)) {
        if (isWanted(id) && !memory_.HasMemoryObject(id) && !MakeTensor(id, type)) return false;
      }
    }
    return true;
  }

  bool MakeTensor(Id id, BufferType type) {
    const qir::Tensor& tensor = *memory_.GetNetwork().GetTensor(id);
    const uint64_t size =
        tensor.shape.GetByteSize64().value_or(std::numeric_limits<uint64_t>::max());
    const auto handle = Allocate(size, type, MemoryAffinity::kDram);
    if (!handle) return false;
    const MemoryObject object = pass_.manager.GetMemoryObject(*handle);
    memory_.SetMemoryObject(id, object);
    placed_.push_back(id);
    const uint32_t buffer = nextBuffer_++;
    if (type == BufferType::kStatic) return Fill(object, *AsConstant(&tensor));

    dla::BufferRecord& record = buffers_.emplace_back();
    record.targetSize = size;
    record.handle = *handle;
    record.id = buffer;
    record.bufferType = type;
    record.memoryAffinity = MemoryAffinity::kDram;
    record.alwaysRebind = true;
    record.mapped = true;
    dla::ObjectEntry& entry = objects_[id];
    entry.objSize = size;
    entry.dims = tensor.shape;
    entry.bufferId = buffer;
    entry.dataType = entry.rawDataType = tensor.shape.type;
    return true;
  }

  bool Fill(const MemoryObject& object, const qir::Constant& constant) {
    void* mapped = MapCLBuffer(pass_.config, object.buffer, object.size);
    if (!mapped) return false;
    std::memcpy(mapped, constant.data, constant.size);
    return UnMapCLBuffer(pass_.config, object.buffer, mapped);
  }

  bool MakePlanned(const MemoryPlan& plan) {
    nextBuffer_ += plan.places.size();
    const auto makeArena = [&](uint64_t size, MemoryAffinity level) {
      return size == 0 ? std::optional(dla::kNoHandle)
                       : Allocate(size, BufferType::kTemporary, level);
    };
    const auto l1 = makeArena(plan.l1Peak, MemoryAffinity::kL1),
               l2 = makeArena(plan.l2Peak, MemoryAffinity::kL2);
    if (!l1 || !l2) return false;

    struct Block {
      uint64_t handle = dla::kNoHandle;
      uint32_t tenants = 0;
    };
    std::vector<Block> blocks(plan.places.size());
    bool isMade = true;
    for (const auto& [id, request] : memory_.GetRequests()) {
      if (request.size == 0) continue;
      const auto found = plan.placeOfRequest.find(id);
      if (found == plan.placeOfRequest.end()) {  // the planner has said so
        isMade = false;
        continue;
      }
      const MemoryPlan::Place& place = plan.places[found->second];
      const auto origin = static_cast<uint32_t>(place.offset + request.leadingShift);
      const platforms::kipu_dev::KIPUMemoryMgr::Part part = {origin, request.size, request.access,
                                                             request.name};
      MemoryObject object;
      if (place.level == MemoryObject::kDram) {
        Block& block = blocks[found->second];
        if (block.tenants == 0) {
          const auto handle = Allocate(place.size, BufferType::kTemporary, MemoryAffinity::kDram);
          if (!handle) return false;
          block.handle = *handle;
        }
        object = pass_.manager.AllocateSubBuffer(block.handle, block.tenants++, part);
      } else {
        object = pass_.manager.AllocateArenaBuffer(
            pass_.config, place.level == MemoryObject::kL1 ? *l1 : *l2, part);
      }
      if (!object.buffer) return false;
      memory_.SetMemoryObject(id, object);
      placed_.push_back(id);
    }
    return isMade;
  }

  RunMemoryPlanPass& pass_;
  MemCtrl& memory_;
  std::vector<Id> placed_;
  uint32_t nextBuffer_ = 0;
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
