#include "proprietary/backends/kipu/tiles/TileJobs.h"

#include <filesystem>
#include <numeric>

#include "common/Log.h"
#include "proprietary/backends/kipu/tiles/TileJobsFile.h"
#include "proprietary/backends/kipu/tiles/TileOpWriter.h"
#include "proprietary/backends/kipu/tiles/TileSearch.h"

namespace quiren::kipu {
namespace {

// Checks how many elements developers want to add to each row of a buffer. What counts as a row is
// the innermost dimension, which may have only a few elements, so large numbers would take
// gigabytes. Returns false and logs the reason if a number is too large.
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

// Checks that the network has all operations of `groups`, and that no extent of their tensors is
// dynamic or so large that computing with it could overflow. Returns false and logs the reason
// otherwise.
bool CheckNetwork(const TileContext& context, const std::vector<std::vector<uint32_t>>& groups) {
  constexpr int32_t kMaxExtent = 1 << 30;  // leaves room for a border in 32 bits
  const NetworkInfo& network = context.network;
  for (const std::vector<uint32_t>& group : groups) {
    for (const uint32_t op : group) {
      if (op >= network.GetLayerCount()) {
        LogError("[KPIU Tiling] Unknown OP index({})", op);
        return false;
      }
      // Check the extents of all inputs and outputs.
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

// Returns how many bytes must stay free in each tensor's buffer, in front of the data. For the
// results of an operation, these are as many as for its first input, plus those that the operation
// asks for. The memory requests have 8 bits for this number, so sums beyond 255 wrap around.
std::map<Id, uint8_t> CollectLeadingShifts(const TileContext& context,
                                           const std::vector<OpFusionConfig>& fusions) {
  // OpTilingInfo::extraBytes of 256 or more means that the operation doesn't ask for a certain
  // number.
  constexpr uint32_t kUnspecified = 256, kDefaultForElementWise = 128;
  constexpr uint32_t kAlignmentMask = 15;  // the bytes are rounded down to a multiple of 16
  std::map<Id, uint8_t> shifts;
  for (const OpFusionConfig& fusion : fusions) {
    // A fusion, a group of operations that run together, reads a copy of some inputs. In front of a
    // copy, nothing has to stay free.
    for (const Id input : fusion.inputs) {
      const bool isCopied = fusion.pingPitches.count(input) != 0 ||
                            fusion.pongPitches.count(input) != 0 ||
                            fusion.preloadSizes.count(input) != 0;
      if (isCopied) shifts[input] = 0;
    }

    // An operation comes after those whose results it reads, so the number for its first input is
    // known.
    for (const uint32_t op : fusion.ops) {
      const OpTilingInfo& tiling = context.operations[op].tiling;
      uint32_t added = tiling.extraBytes & ~kAlignmentMask;
      if (added >= kUnspecified) {
        added = tiling.tileType == kElementWise ? kDefaultForElementWise : 0;
      }
      const std::vector<Id>& inputs = context.network.GetLayerInputs(op);
      const uint8_t inherited = inputs.empty() ? 0 : shifts[inputs[0]];
      for (const Id output : context.network.GetLayerOutputs(op)) {
        shifts[output] = inherited + added;
      }
    }
  }
  return shifts;
}

// Widens the lifespan of each memory request, so that it includes all layers that run between its
// first and its last one. This is necessary if a developer's file lets layers run in another order
// than that of their indices. Lifespans are ranges of layer indices, and requests whose ranges
// don't overlap can get the same memory, even though both may be in use at the same time.
void AdaptLifespans(const std::vector<OpFusionConfig>& fusions, MemCtrl& memory) {
  std::vector<int32_t> order;  // the layers in the order in which they run
  for (const OpFusionConfig& fusion : fusions) {
    order.insert(order.end(), fusion.ops.begin(), fusion.ops.end());
  }
  if (std::is_sorted(order.begin(), order.end())) return;

  std::vector<std::pair<Id, Lifespan>> spans;
  for (const auto& [id, request] : memory.GetRequests()) {
    // Find the part of `order` from the first layer that needs the memory to the last one.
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

// Cuts each group of layers into tiles, requests all buffers from `memory`, and lists the copies,
// fills and kernels that compute the tiles. Returns std::nullopt and logs the reason on failure.
std::optional<TileJobPlan> BuildTileJobs(MemCtrl& memory, const std::vector<KipuOp>& operations,
                                         const std::vector<std::vector<uint32_t>>& groups) {
  const TileContext context = {memory.GetNetwork(), operations, memory.GetConfig()};
  if (!CheckPitchShifts(context.keys) || !CheckNetwork(context, groups)) return std::nullopt;

  // Cut the network into tiles. Developers can set them by a file; otherwise search for the best.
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
