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

// Returns how many bytes an operation wants to stay free in front of its results, in addition to
// those in front of its first input. The number is a multiple of 16.
uint32_t GetExtraBytes(const OpTilingInfo& tiling) {
  // From this value on, `extraBytes` means that the operation doesn't ask for a certain number.
  constexpr uint32_t kUnspecified = 256;
  constexpr uint32_t kAlignment = 16, kDefaultForElementWise = 128;
  if (tiling.extraBytes < kUnspecified) return tiling.extraBytes / kAlignment * kAlignment;
  return tiling.tileType == kElementWise ? kDefaultForElementWise : 0;
}

// Returns for each tensor how many bytes must stay free in its buffer, in front of the data. For an
// operation's results, this is the number of its first input plus the number that the operation
// asks for. For example, 16 bytes for the input and 32 for the operation make 48 for each result.
std::map<Id, uint8_t> CollectLeadingShifts(const TileContext& context,
                                           const std::vector<OpFusionConfig>& fusions) {
  std::map<Id, uint8_t> shifts;
  for (const OpFusionConfig& fusion : fusions) {
    // A fusion, a group of operations that run together, reads a copy of some inputs. In front of a
    // copy, no bytes have to stay free.
    for (const Id input : fusion.inputs) {
      const bool isCopiedByTile =
          fusion.pingPitches.count(input) != 0 || fusion.pongPitches.count(input) != 0;
      const bool isCopiedAsWhole = fusion.preloadSizes.count(input) != 0;
      if (isCopiedByTile || isCopiedAsWhole) shifts[input] = 0;
    }

    // An operation comes after those whose results it reads, so the number for its first input is
    // known.
    for (const uint32_t op : fusion.ops) {
      const std::vector<Id>& inputs = context.network.GetLayerInputs(op);
      const uint32_t inherited = inputs.empty() ? 0 : shifts[inputs[0]];
      const uint32_t sum = inherited + GetExtraBytes(context.operations[op].tiling);
      // Memory requests have 8 bits for this number, so 128 + 128 becomes 0.
      for (const Id output : context.network.GetLayerOutputs(op)) {
        shifts[output] = static_cast<uint8_t>(sum);
      }
    }
  }
  return shifts;
}

// Corrects the lifespans of memory requests if a developer's file lets layers run in another order
// than that of their indices. A lifespan is a range of layer indices, and requests whose lifespans
// don't overlap can get the same memory. For example, if layers run in the order 0, 3, 1, 2, memory
// for the layers 0 and 1 is also in use while layer 3 runs, so its lifespan becomes 0 to 3.
void AdaptLifespans(const std::vector<OpFusionConfig>& fusions, MemCtrl& memory) {
  std::vector<int32_t> order;  // the layers in the order in which they run
  for (const OpFusionConfig& fusion : fusions) {
    order.insert(order.end(), fusion.ops.begin(), fusion.ops.end());
  }
  if (std::is_sorted(order.begin(), order.end())) return;

  std::vector<std::pair<Id, Lifespan>> spans;
  for (const auto& [id, request] : memory.GetRequests()) {
    // Find the part of `order` from the first layer that needs the memory to the last one.
    size_t begin = 0, end = 0;  // positions in `order`, not layer indices
    for (size_t i = 0; i < order.size(); ++i) {
      const int32_t layer = order[i];
      const bool needsMemory = layer >= request.first && layer <= request.last;
      if (!needsMemory) continue;
      if (end == 0) begin = i;
      end = i + 1;
    }
    if (end == 0) continue;  // none of these layers runs

    // The lifespan must include the smallest and the largest layer index in this part.
    const auto [first, last] = std::minmax_element(order.begin() + begin, order.begin() + end);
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
  // Tell the operations how large the buffers of their inputs will be.
  for (const OpFusionConfig& fusion : plan.fusions) context.SetOpShapes(fusion);

  // Request the buffers. Leading shifts are bytes that must stay free in front of a buffer's data.
  BufferPlanner buffers(context, memory, CollectLeadingShifts(context, plan.fusions));
  for (OpFusionConfig& fusion : plan.fusions) {
    if (buffers.Plan(fusion)) continue;
    LogError("[KPIU Tiling] Build memory handle failure!");
    return std::nullopt;
  }
  AdaptLifespans(plan.fusions, memory);

  // List the copies, fills and kernels.
  plan.copyOps = EmitTileJobOps(context, memory, buffers, plan.fusions);
  return plan;
}

}  // namespace quiren::kipu
