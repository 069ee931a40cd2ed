#include "proprietary/backends/kipu/tiles/TilePropagation.h"

#include <set>
#include <utility>

#include "common/Log.h"
#include "proprietary/backends/kipu/tiles/BufferNeeds.h"

namespace quiren::kipu {
namespace {

// Tiles meet at the row `position`. Returns how many of the rows above it are also needed by
// windows that reach below it. `border` is the number of rows that are added above the tensor.
int32_t CountSharedRows(const OpTilingInfo& op, int32_t border, int32_t position) {
  const int64_t end = int64_t{position} + border;
  const int64_t kernel = op.kernelH, stride = std::max(op.strideH, 1u);
  // The first row of the first window that doesn't fit into the rows above `position`.
  const int64_t nextWindow = end < kernel ? 0 : ((end - kernel) / stride + 1) * stride;
  // Rows of the border aren't shared: each tile makes its own.
  return std::clamp<int64_t>(end - nextWindow, 0, position);
}

// Sets which rows a tile shares with the tiles above and below. `tile` is one of the first input of
// a sliding window.
void SetSharedRows(const OpTilingInfo& op, Extents fullShape, TensorTile& tile) {
  const int32_t heightDim = GetHeightDimIndex(op.layout, fullShape.size());
  if (heightDim < 0) return;
  const size_t d = heightDim;
  const int32_t border = d < op.pads.size() ? op.pads[d].first : 0;
  const int32_t begin = tile.tileOffset[d], end = begin + tile.tileShape[d];
  if (begin != 0) tile.loadData[d] = CountSharedRows(op, border, begin);
  if (end != fullShape[d]) tile.saveData[d] = CountSharedRows(op, border, end);
}

// Checks and enlarges `pitches`, the extents that an operation wants the buffers of `tiles` to
// have. They become at least as large as `minPitches`, and each row gets `shift` more elements.
// Returns false and logs the reason if the operation's result is impossible.
bool AdjustPitches(uint32_t op, const std::vector<TensorTile>& tiles,
                   const std::vector<Shape>& minPitches, int64_t shift,
                   std::vector<Shape>& pitches) {
  const bool hasRightRanks = std::equal(
      pitches.begin(), pitches.end(), tiles.begin(), tiles.end(),
      [](Extents pitch, const TensorTile& tile) { return pitch.size() == tile.tileShape.size(); });
  if (!hasRightRanks) {
    LogError("OP[{}] doesn't say how large the buffers of its tensors are", op);
    return false;
  }
  for (size_t i = 0; i < pitches.size(); ++i) {
    Widen(pitches[i], minPitches[i]);
    if (pitches[i].empty()) continue;
    const int64_t row = pitches[i].back() + shift;
    if (!std::in_range<int32_t>(row)) {
      LogError("OP[{}] can't have a buffer with rows of {} elements", op, row);
      return false;
    }
    pitches[i].back() = static_cast<int32_t>(row);
  }
  return true;
}

// Finds out what the operations of a fusion read and write in each tile. Begins with the parts of
// the fusion's inputs, and follows them through the operations.
class Propagator {
 public:
  Propagator(const TileContext& context, const OpFusionConfig& fusion)
      : context_(context), fusion_(fusion) {
    for (const Id input : fusion.inputs) {
      const Shape& shape = context.network.GetFullShape(input);
      tensors_[input].part = {shape, TileExtents(shape.size())};
    }
  }

  // Lists the jobs of tile number `index`. Returns false and logs the reason if an operation
  // returns an impossible result.
  bool Run(uint32_t index, std::vector<TileJob>& jobs) {
    for (auto& [tensor, known] : tensors_) {
      if (known.producer) known = {};
    }
    for (const auto& [tensor, cut] : fusion_.atResult.atTensorCfgs) {
      tensors_[tensor].part = cut.tileCfgs[index];
    }

    jobs.reserve(fusion_.ops.size());  // no reallocation, because `tensors_` points to its elements
    for (const uint32_t op : fusion_.ops) {
      // An operation has nothing to do if an earlier one had too few rows for a result.
      const std::vector<Id>& inputs = context_.network.GetLayerInputs(op);
      const bool isReady = std::all_of(inputs.begin(), inputs.end(), [&](Id input) {
        const KnownTensor* known = FindValue(tensors_, input);
        return known && !known->part.shape.empty() && CountElements(known->part.shape) != 0;
      });
      if (!isReady) continue;

      TileJob& job = jobs.emplace_back();
      job.op = op;
      job.inputs.reserve(inputs.size());
      for (const Id input : inputs) AddInput(job, input);
      if (!SetInputPitches(job) || !AddOutputs(job)) return false;
    }
    return true;
  }

 private:
  // What is known of a tensor in the current tile.
  struct KnownTensor {
    TilePart part;  // the part that exists; empty until an operation has computed it
    // The output that computes the tensor; nullptr for an input of the fusion.
    TensorTile* producer = nullptr;
  };

  void AddInput(TileJob& job, Id tensor) const {
    const bool isFirst = job.inputs.empty();
    const OpTilingInfo& tiling = context_.operations[job.op].tiling;
    const TilePart& part = tensors_.at(tensor).part;
    TensorTile& tile = job.inputs.emplace_back(tensor, part.shape, part.offset);
    const Shape& fullShape = context_.network.GetFullShape(tensor);
    if (isFirst && tiling.tileType == kSlidingWindow) SetSharedRows(tiling, fullShape, tile);
    if (isFirst && HasPadding(tiling)) SetInputPadding(tiling, fullShape, tile);
    tile.preload = context_.keys.preloadsPropConst && context_.network.IsProprietaryConst(tensor);
  }

  // Sets the extents of the inputs' buffers, as the operation wants them. If another operation of
  // the fusion computes an input, its output gets the same extents and the same position in the
  // buffer.
  bool SetInputPitches(TileJob& job) {
    for (TensorTile& tile : job.inputs) {
      const TensorTile* producer = tensors_.at(tile.tensor).producer;
      tile.pitch = producer ? producer->pitch : TileExtents();
    }
    const auto pitches = GetInputPitches(context_, job.op, job.inputs);
    if (!pitches) return false;

    for (size_t i = 0; i < pitches->size(); ++i) {
      TensorTile& tile = job.inputs[i];
      tile.pitch = (*pitches)[i];
      // If the operation reads the same tensor twice, both inputs share one buffer.
      for (size_t j = 0; j < i; ++j) {
        if (job.inputs[j].tensor != tile.tensor) continue;
        Widen(job.inputs[j].pitch, tile.pitch);
        tile.pitch = job.inputs[j].pitch;
        tile.dataOffset = GetTileOffsetInBuffer(job.inputs[j]);
      }
    }

    for (const TensorTile& tile : job.inputs) {
      TensorTile* producer = tensors_.at(tile.tensor).producer;
      if (!producer) continue;
      producer->dataOffset = GetTileOffsetInBuffer(tile);
      producer->pitch = tile.pitch;
    }
    return true;
  }

  // Adds the outputs that follow from the job's inputs.
  bool AddOutputs(TileJob& job) {
    const auto regions = GetOutputRegions(context_, job.op, job.inputs);
    if (!regions) return false;

    const std::vector<Id>& outputs = context_.network.GetLayerOutputs(job.op);
    job.outputs.reserve(outputs.size());
    std::vector<Shape> shapes;
    shapes.reserve(outputs.size());
    for (size_t i = 0; i < outputs.size(); ++i) {
      const auto& [shape, offset] = (*regions)[i];
      TensorTile& tile = job.outputs.emplace_back(outputs[i], shape, offset);
      tensors_[outputs[i]] = {{shape, offset}, &tile};
      shapes.push_back(shape);
    }

    std::vector<Shape> pitches = context_.operations[job.op].operation->GetOutputPitches(shapes);
    if (!AdjustPitches(job.op, job.outputs, shapes, context_.keys.outPitchShift, pitches)) {
      return false;
    }
    for (size_t i = 0; i < pitches.size(); ++i) job.outputs[i].pitch = pitches[i];
    return true;
  }

  const TileContext& context_;
  const OpFusionConfig& fusion_;
  std::map<Id, KnownTensor> tensors_;
};

}  // namespace

TensorTile::TensorTile(Id id, Extents shape, Extents offset)
    : tensor(id),
      tileShape(shape),
      tileOffset(offset),
      pitch(shape),
      dataOffset(shape.size()),
      padding(shape.size()),
      loadData(shape.size()),
      saveData(shape.size()) {}

bool HasResults(const TileJob& job) {
  return std::any_of(job.outputs.begin(), job.outputs.end(),
                     [](const TensorTile& tile) { return CountElements(tile.tileShape) != 0; });
}

TileExtents GetTileOffsetInBuffer(const TensorTile& tile) {
  TileExtents offset = tile.dataOffset;
  for (size_t d = 0; d < offset.size(); ++d) offset[d] += tile.padding[d].first + tile.loadData[d];
  return offset;
}

void ComputeFusionIO(const TileContext& context, OpFusionConfig& fusion) {
  const NetworkInfo& network = context.network;
  std::set<Id> read, written;
  for (const uint32_t op : fusion.ops) {
    const std::vector<Id>&inputs = network.GetLayerInputs(op),
          &outputs = network.GetLayerOutputs(op);
    read.insert(inputs.begin(), inputs.end());
    written.insert(outputs.begin(), outputs.end());
  }

  // Lists the tensors that `getTensors` returns for the fusion's operations, except those in
  // `inner`, and the operations that have such a tensor.
  const auto collect = [&](const auto& getTensors, const std::set<Id>& inner, std::vector<Id>& ids,
                           std::vector<uint32_t>& ops) {
    std::set<Id> seen;
    ids.clear();
    ops.clear();
    for (const uint32_t op : fusion.ops) {
      bool hasSharedTensor = false;
      for (const Id id : getTensors(op)) {
        if (inner.count(id) != 0) continue;
        hasSharedTensor = true;
        if (seen.insert(id).second) ids.push_back(id);
      }
      if (hasSharedTensor) ops.push_back(op);
    }
  };
  collect(
      [&](uint32_t op) -> auto& { return network.GetLayerInputs(op); }, written, fusion.inputs,
      fusion.inputOps);
  collect(
      [&](uint32_t op) -> auto& { return network.GetLayerOutputs(op); }, read, fusion.outputs,
      fusion.outputOps);
}

bool PropagateTiles(const TileContext& context, OpFusionConfig& fusion) {
  fusion.tileJobs.clear();
  fusion.tileJobs.reserve(fusion.atResult.tileNum);
  Propagator propagator(context, fusion);
  std::set<uint32_t> opsWithJobs;
  for (uint32_t i = 0; i < fusion.atResult.tileNum; ++i) {
    std::vector<TileJob>& jobs = fusion.tileJobs.emplace_back();
    if (!propagator.Run(i, jobs)) return false;
    for (const TileJob& job : jobs) opsWithJobs.insert(job.op);
  }
  for (const uint32_t op : fusion.ops) {
    if (opsWithJobs.count(op) != 0) continue;
    LogError("[KPIU Tiling] OP[{}] has nothing to do in any tile", op);
    return false;
  }
  return true;
}

bool BuildSingleOpFusion(const TileContext& context, uint32_t op, OpFusionConfig& fusion) {
  fusion.ops = {op};
  ComputeFusionIO(context, fusion);
  fusion.atResult.tileNum = 1;
  if (!PropagateTiles(context, fusion)) return false;
  CollectFusionBuffers(context, fusion);
  return true;
}

bool HasPadding(const OpTilingInfo& op) {
  return op.tileType == kSlidingWindow || (op.tileType == kElementWise && op.padEnable);
}

void SetInputPadding(const OpTilingInfo& op, Extents fullShape, TensorTile& tile) {
  bool hasBorder = false;
  for (size_t d = 0; d < std::min(fullShape.size(), op.pads.size()); ++d) {
    // The tile's data begins with the rows that were kept from the tile before.
    const bool isAtStart = tile.tileOffset[d] == tile.loadData[d];
    const bool isAtEnd = tile.tileOffset[d] + tile.tileShape[d] == fullShape[d];
    tile.padding[d] = {isAtStart ? op.pads[d].first : 0, isAtEnd ? op.pads[d].second : 0};
    hasBorder |= tile.padding[d] != std::pair(0, 0);
  }
  tile.padMode = op.padMode;
  tile.padValue = op.padValue;
  tile.padEnable = op.padEnable && hasBorder;
}

std::optional<std::vector<Shape>> GetInputPitches(const TileContext& context, uint32_t op,
                                                  const std::vector<TensorTile>& inputs) {
  std::vector<Shape> shapes;
  shapes.reserve(inputs.size());
  for (const TensorTile& tile : inputs) {
    Shape& shape = shapes.emplace_back(GetTileOffsetInBuffer(tile));
    for (size_t d = 0; d < shape.size(); ++d) {
      shape[d] += tile.tileShape[d] + tile.padding[d].second;
    }
    Widen(shape, tile.pitch);  // the operation that computes this tile may need a larger buffer
  }
  std::vector<Shape> pitches = context.operations[op].operation->GetInputPitches(shapes);
  if (!AdjustPitches(op, inputs, shapes, context.keys.inPitchShift, pitches)) return std::nullopt;
  return pitches;
}

std::optional<std::vector<TileRegion>> GetOutputRegions(const TileContext& context, uint32_t op,
                                                        const std::vector<TensorTile>& inputs) {
  // The operation isn't asked about its proprietary constants, which are the last inputs.
  std::vector<TileRegion> regions(inputs.size() - context.network.GetProprietaryConsts(op).size());
  for (size_t i = 0; i < regions.size(); ++i) {
    const TensorTile& tile = inputs[i];
    auto& [shape, offset] = regions[i];
    shape = tile.tileShape;
    offset = tile.tileOffset;
    for (size_t d = 0; d < shape.size(); ++d) {
      shape[d] += tile.loadData[d];
      offset[d] -= tile.loadData[d];
    }
  }

  const std::vector<Id>& outputs = context.network.GetLayerOutputs(op);
  std::vector<TileRegion> results = context.operations[op].operation->GetOutputShapeOffset(regions);
  if (results.size() != outputs.size()) {
    LogError(
        "OP[{}] return output tensor shape/offset size({}) is not equal to output tensor size({})! "
        "Please impelement op.GetOutputShapeOffset function.",
        op, results.size(), outputs.size());
    return std::nullopt;
  }

  // Each region must lie inside its tensor.
  for (size_t i = 0; i < outputs.size(); ++i) {
    const Shape& fullShape = context.network.GetShape(outputs[i]);
    const TileRegion& region = results[i];
    bool isInside =
        region.shape.size() == fullShape.size() && region.offset.size() == fullShape.size();
    for (size_t d = 0; isInside && d < fullShape.size(); ++d) {
      isInside = region.shape[d] >= 0 && region.offset[d] >= 0 &&
                 int64_t{region.shape[d]} + region.offset[d] <= fullShape[d];
    }
    if (isInside) continue;
    LogError(
        "OP[{}].at({}) output tensor tile shape:{} + offset:{} is larger than original output "
        "tensor dims!{}\nPlease check op.GetOutputShapeOffset function.",
        op, i, Bracket(region.shape), Bracket(region.offset), Bracket(fullShape));
    return std::nullopt;
  }
  return results;
}

}  // namespace quiren::kipu
