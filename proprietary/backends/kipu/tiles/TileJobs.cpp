#include "proprietary/backends/kipu/tiles/TileJobs.h"

#include <filesystem>
#include <numeric>

#include "common/Log.h"
#include "proprietary/backends/kipu/tiles/TileJobsFile.h"
#include "proprietary/backends/kipu/tiles/TileOpWriter.h"
#include "proprietary/backends/kipu/tiles/TileSearch.h"

namespace quiren::kipu {
namespace {

// Checks how many elements developers want to add to each row of a buffer. A row is the innermost
// dimension. If it has only a few elements, a buffer can have millions of rows, and many additional
// elements in each row would take gigabytes. Returns false and logs the reason if a number is too
// large.
bool CheckRowPadding(const TileKeys& keys) {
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

// Returns false if an extent is dynamic, or so large that computing with it could overflow.
bool HasUsableExtents(const Shape& shape) {
  constexpr int32_t kMaxExtent = 1 << 30;  // leaves room for a border in 32 bits
  return std::all_of(shape.begin(), shape.end(),
                     [](int32_t extent) { return extent >= 0 && extent <= kMaxExtent; });
}

// Checks that the network has operation `op`, and that the extents of its inputs and outputs are
// neither dynamic nor too large. Returns false and logs the reason otherwise.
bool CheckOperation(const NetworkInfo& network, uint32_t op) {
  if (op >= network.GetLayerCount()) {
    LogError("[KPIU Tiling] Unknown OP index({})", op);
    return false;
  }
  for (const auto* tensors : {&network.GetLayerInputs(op), &network.GetLayerOutputs(op)}) {
    for (const Id tensor : *tensors) {
      const Shape& shape = network.GetShape(tensor);
      if (!HasUsableExtents(shape)) {
        LogError("[KPIU Tiling] OP({}) has a tensor that can't be cut: {}", op, Bracket(shape));
        return false;
      }
    }
  }
  return true;
}

// Checks all operations of `groups`. Returns false and logs the reason if one can't be processed.
bool CheckOperations(const NetworkInfo& network, const std::vector<std::vector<uint32_t>>& groups) {
  for (const std::vector<uint32_t>& group : groups) {
    for (const uint32_t op : group) {
      if (!CheckOperation(network, op)) return false;
    }
  }
  return true;
}

// Returns how many free bytes an operation adds in front of its results. For example, if 16 bytes
// stay free in front of its first input, and this function returns 32, 48 bytes stay free in front
// of each result. The number is a multiple of 16.
uint32_t GetExtraBytes(const OpTilingInfo& tiling) {
  // `extraBytes` is the number that the operation asks for. If it is 256 or more, the operation
  // leaves the choice to the compiler.
  constexpr uint32_t kUnspecified = 256;
  constexpr uint32_t kAlignment = 16, kDefaultForElementWise = 128;
  if (tiling.extraBytes < kUnspecified) return tiling.extraBytes / kAlignment * kAlignment;
  return tiling.tileType == kElementWise ? kDefaultForElementWise : 0;
}

// Returns whether a fusion, a group of operations that run together, should read a copy of its
// input instead of the input itself.
bool ReadsCopy(const OpFusionConfig& fusion, Id input) {
  // Tiles are copied to two buffers in turn, called ping and pong.
  const bool isCopiedByTile =
      fusion.pingPitches.count(input) != 0 || fusion.pongPitches.count(input) != 0;
  const bool isCopiedAsWhole = fusion.preloadSizes.count(input) != 0;
  return isCopiedByTile || isCopiedAsWhole;
}

// Returns for each tensor how many bytes should stay free in its buffer, in front of the data. For
// an operation's results, this is the number of its first input plus the number that the operation
// asks for, modulo 256. For example, 16 bytes for the input and 32 for the operation make 48 for
// each result.
std::map<Id, uint8_t> CollectLeadingShifts(const TileContext& context,
                                           const std::vector<OpFusionConfig>& fusions) {
  std::map<Id, uint8_t> shifts;
  for (const OpFusionConfig& fusion : fusions) {
    // Some inputs are copied to another buffer for this fusion, a group of operations that run
    // together. No bytes have to stay free in front of such a copy.
    for (const Id input : fusion.inputs) {
      if (ReadsCopy(fusion, input)) shifts[input] = 0;
    }

    // The operations are listed in the order in which they run. So if an operation's first input is
    // the result of another operation, `shifts` already has the number of free bytes in front of
    // this input. For any other input, the number is 0.
    for (const uint32_t op : fusion.ops) {
      const std::vector<Id>& inputs = context.network.GetLayerInputs(op);
      const uint32_t inherited = inputs.empty() ? 0 : shifts[inputs[0]];
      const uint32_t sum = inherited + GetExtraBytes(context.operations[op].tiling);
      // The number of free bytes is taken modulo 256. For example, 128 + 128 bytes give 0. This is
      // intended.
      const auto shift = static_cast<uint8_t>(sum % 256);
      for (const Id output : context.network.GetLayerOutputs(op)) shifts[output] = shift;
    }
  }
  return shifts;
}

// Returns the lowest and the highest index of all layers that run while the requested memory is in
// use. `order` has the indices of the layers in the order in which they run. For example, if this
// order is 0, 3, 1, 2, and the layers 0 and 1 need the memory, layer 3 runs in between, and the
// result is {0, 3}. Returns {-1, -1} if no layer needs the memory.
Lifespan FindLayersDuring(const MemoryRequest& request, const std::vector<int32_t>& order) {
  const auto needsMemory = [&](int32_t layer) {
    return layer >= request.first && layer <= request.last;
  };
  const auto begin = std::find_if(order.begin(), order.end(), needsMemory);
  if (begin == order.end()) return {-1, -1};
  // Searches backwards. base() is the position behind the layer that was found.
  const auto end = std::find_if(order.rbegin(), order.rend(), needsMemory).base();
  const auto [lowest, highest] = std::minmax_element(begin, end);
  return {*lowest, *highest};
}

// Corrects the lifespans of memory requests if a developer's file lets layers run in another order
// than that of their indices. A lifespan is a range of layer indices, and requests whose lifespans
// don't overlap can get the same memory. For example, if layers run in the order 0, 3, 1, 2, memory
// for the layers 0 and 1 is also in use while layer 3 runs, so its lifespan becomes 0 to 3.
void AdaptLifespansToLayerOrder(const std::vector<OpFusionConfig>& fusions, MemCtrl& memory) {
  std::vector<int32_t> order;  // the layers in the order in which they run
  for (const OpFusionConfig& fusion : fusions) {
    order.insert(order.end(), fusion.ops.begin(), fusion.ops.end());
  }
  if (std::is_sorted(order.begin(), order.end())) return;

  for (const auto& [id, request] : memory.GetRequests()) {
    // If no layer needs the memory, the result is {-1, -1}, which changes nothing.
    const Lifespan span = FindLayersDuring(request, order);
    memory.ExtendMemoryLifespan(id, span.first, span.last);
  }
}

// Cuts each group of layers into tiles if possible. Developers can set these by a file; otherwise
// the best ones are searched for. Returns false and logs the reason on failure.
bool CutIntoTiles(const TileContext& context, const MemCtrl& memory,
                  const std::vector<std::vector<uint32_t>>& groups,
                  std::vector<OpFusionConfig>& fusions) {
  const std::string path = tuning::kKIPUTileJobsPath.Get();
  std::error_code error;
  const bool usesFile = tuning::kKIPUNDFByConfig.Get() && std::filesystem::exists(path, error);
  if (!usesFile) return RunAutoTiling(context, memory, groups, fusions);
  if (BuildByConfig(context, path, groups, fusions)) return true;
  LogError("[KPIU Tiling] Build OP fusion configuration file failure!");
  return false;
}

}  // namespace

// Cuts each group of layers into tiles if possible, requests all buffers from `memory`, and lists
// the copies, fills and kernels that compute the tiles. Returns std::nullopt and logs the reason on
// failure.
std::optional<TileJobPlan> BuildTileJobs(MemCtrl& memory, const std::vector<KipuOp>& operations,
                                         const std::vector<std::vector<uint32_t>>& groups) {
  const TileContext context = {memory.GetNetwork(), operations, memory.GetConfig()};
  // Developers can add padding to the rows of buffers, but not too much.
  if (!CheckRowPadding(context.keys)) return std::nullopt;
  if (!CheckOperations(context.network, groups)) return std::nullopt;

  // A fusion is a group of layers that run together, tile by tile.
  TileJobPlan plan;
  if (!CutIntoTiles(context, memory, groups, plan.fusions)) return std::nullopt;
  // Tell the operations how large the buffers of their inputs will be.
  for (const OpFusionConfig& fusion : plan.fusions) context.SetOpShapes(fusion);

  // Request the buffers. Leading shifts are bytes that should stay free in front of the data.
  BufferPlanner buffers(context, memory, CollectLeadingShifts(context, plan.fusions));
  for (OpFusionConfig& fusion : plan.fusions) {
    if (buffers.Plan(fusion)) continue;
    LogError("[KPIU Tiling] Build memory handle failure!");
    return std::nullopt;
  }
  // Layers can run in another order than that of their indices, if a developer's file says so. Some
  // buffers are then in use for longer.
  AdaptLifespansToLayerOrder(plan.fusions, memory);

  // List the copies, fills and kernels.
  plan.copyOps = EmitTileJobOps(context, memory, buffers, plan.fusions);
  return plan;
}

}  // namespace quiren::kipu
