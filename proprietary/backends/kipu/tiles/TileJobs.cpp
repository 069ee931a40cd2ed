#include "proprietary/backends/kipu/tiles/TileJobs.h"

#include <filesystem>
#include <numeric>

#include "common/Log.h"
#include "proprietary/backends/kipu/tiles/TileJobsFile.h"
#include "proprietary/backends/kipu/tiles/TileOpWriter.h"
#include "proprietary/backends/kipu/tiles/TileSearch.h"

namespace quiren::kipu {
namespace {

// Limits how many elements developers can add to each row of a buffer. The innermost dimension of
// an image has only a few elements, so large numbers would take gigabytes.
bool CheckPitchShifts(const TileKeys& keys) {
  constexpr int64_t kMaxShift = 4096;
  for (const auto& [name, shift] :
       {std::pair(tuning::kKIPUInPitchShift.environment, keys.inPitchShift),
        std::pair(tuning::kKIPUOutPitchShift.environment, keys.outPitchShift)}) {
    if (shift <= kMaxShift) continue;
    LogError("[KPIU Tiling] {} is {}, but can't be more than {}", name, shift, kMaxShift);
    return false;
  }
  return true;
}

// Checks that all operations exist, and that no extent is dynamic or so large that it could
// overflow.
bool CheckNetwork(const TileContext& context, const std::vector<std::vector<uint32_t>>& groups) {
  constexpr int32_t kMaxExtent = 1 << 30;  // leaves room for a border in 32 bits
  const NetworkInfo& network = context.network;
  for (const std::vector<uint32_t>& group : groups) {
    for (const uint32_t op : group) {
      if (op >= network.GetLayerCount()) {
        LogError("[KPIU Tiling] Unknown OP index({})", op);
        return false;
      }
      for (const auto* tensors : {&network.GetLayerInputs(op), &network.GetLayerOutputs(op)}) {
        for (const Id tensor : *tensors) {
          const Shape& shape = network.GetShape(tensor);
          if (std::all_of(shape.begin(), shape.end(),
                          [](int32_t extent) { return extent >= 0 && extent <= kMaxExtent; })) {
            continue;
          }
          LogError("[KPIU Tiling] OP({}) has a tensor that can't be cut: {}", op, Bracket(shape));
          return false;
        }
      }
    }
  }
  return true;
}

// Returns how many bytes must stay free in front of each tensor's buffer. For the results of an
// operation, these are the bytes of its first input and those that the operation asks for itself.
// The sum is taken modulo 256.
std::map<Id, uint8_t> CollectLeadingShifts(const TileContext& context,
                                           const std::vector<OpFusionConfig>& fusions) {
  // OpTilingInfo::extraBytes of 256 and more mean that the operation doesn't specify a number.
  constexpr uint32_t kUnspecified = 256, kDefaultForElementWise = 128;
  constexpr uint32_t kAlignmentMask = 15;
  std::map<Id, uint8_t> shifts;
  for (const OpFusionConfig& fusion : fusions) {
    for (const Id input : fusion.inputs) {
      const bool isCopied = fusion.pingPitches.count(input) != 0 ||
                            fusion.pongPitches.count(input) != 0 ||
                            fusion.preloadSizes.count(input) != 0;
      if (isCopied) shifts[input] = 0;
    }
    for (const uint32_t op : fusion.ops) {
      const OpTilingInfo& tiling = context.operations[op].tiling;
      uint32_t own = tiling.extraBytes & ~kAlignmentMask;
      if (own >= kUnspecified) own = tiling.tileType == kElementWise ? kDefaultForElementWise : 0;
      const std::vector<Id>& inputs = context.network.GetLayerInputs(op);
      const uint8_t inherited = inputs.empty() ? 0 : shifts[inputs[0]];
      for (const Id output : context.network.GetLayerOutputs(op)) shifts[output] = inherited + own;
    }
  }
  return shifts;
}

// Lifespans are ranges of layer indices, and memory is shared by requests whose ranges don't
// overlap. If a developer's file lets layers run in another order than that of their indices, this
// could give the same memory to requests that are alive at the same time. So each lifespan is
// widened to include all layers that run between its first and its last one.
void AdaptLifespans(const std::vector<OpFusionConfig>& fusions, MemCtrl& memory) {
  std::vector<int32_t> order;
  for (const OpFusionConfig& fusion : fusions) {
    order.insert(order.end(), fusion.ops.begin(), fusion.ops.end());
  }
  if (std::is_sorted(order.begin(), order.end())) return;

  std::vector<std::pair<Id, Lifespan>> spans;
  for (const auto& [id, request] : memory.GetRequests()) {
    const auto isAlive = [&, span = Lifespan{request.first, request.last}](int32_t layer) {
      return layer >= span.first && layer <= span.last;
    };
    const auto begin = std::find_if(order.begin(), order.end(), isAlive);
    const auto end = std::find_if(order.rbegin(), order.rend(), isAlive).base();
    if (begin >= end) continue;
    const auto [first, last] = std::minmax_element(begin, end);
    spans.push_back({id, {*first, *last}});
  }
  for (const auto& [id, span] : spans) memory.ExtendMemoryLifespan(id, span.first, span.last);
}

}  // namespace

std::optional<TileJobPlan> BuildTileJobs(MemCtrl& memory, const std::vector<KipuOp>& operations,
                                         const std::vector<std::vector<uint32_t>>& groups) {
  const TileContext context = {memory.GetNetwork(), operations, memory.GetConfig()};
  if (!CheckPitchShifts(context.keys) || !CheckNetwork(context, groups)) return std::nullopt;

  // Cut the network, by a developer's file if there is one.
  TileJobPlan plan;
  const std::string path = tuning::kKIPUTileJobsPath.Get();
  std::error_code error;
  if (tuning::kKIPUNDFByConfig.Get() && std::filesystem::exists(path, error)) {
    if (!BuildByConfig(context, path, groups, plan.fusions)) {
      LogError("[KPIU Tiling] Build OP fusion configuration file failure!");
      return std::nullopt;
    }
  } else if (!RunAutoTiling(context, memory, groups, plan.fusions)) {
    return std::nullopt;
  }
  for (const OpFusionConfig& fusion : plan.fusions) context.SetOpShapes(fusion);

  // Request the buffers, and list what has to be done.
  BufferPlanner buffers(context, memory, CollectLeadingShifts(context, plan.fusions));
  for (OpFusionConfig& fusion : plan.fusions) {
    if (buffers.Plan(fusion)) continue;
    LogError("[KPIU Tiling] Build memory handle failure!");
    return std::nullopt;
  }
  AdaptLifespans(plan.fusions, memory);
  plan.copyOps = EmitTileJobOps(context, memory, buffers, plan.fusions);
  return plan;
}

}  // namespace quiren::kipu
