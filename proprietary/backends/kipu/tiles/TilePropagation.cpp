#include "proprietary/backends/kipu/tiles/TilePropagation.h"

#include <set>
#include <utility>

#include "common/Log.h"
#include "proprietary/backends/kipu/tiles/BufferNeeds.h"

namespace quiren::kipu {
namespace {

// How many of the rows before `position` are also read by windows that end behind it.
int32_t CountSharedRows(const OpTilingInfo& op, int32_t border, int32_t position) {
  const int64_t end = int64_t{position} + border;
  const int64_t kernel = op.kernelH, stride = std::max(op.strideH, 1u);
  const int64_t next = end < kernel ? 0 : ((end - kernel) / stride + 1) * stride;
  return std::clamp<int64_t>(end - next, 0, position);  // the rest lies in the border
}

// Only the first input of a sliding window shares rows with its neighbours above and below.
void SetSharedRows(const OpTilingInfo& op, Extents fullShape, TensorTile& tile) {
  const int32_t height = GetHeightDimIndex(op.layout, fullShape.size());
  if (height < 0) return;
  const size_t d = height;
  const int32_t border = d < op.pads.size() ? op.pads[d].first : 0;
  const int32_t begin = tile.tileOffset[d], end = begin + tile.tileShape[d];
  if (begin != 0) tile.loadData[d] = CountSharedRows(op, border, begin);
  if (end != fullShape[d]) tile.saveData[d] = CountSharedRows(op, border, end);
}

// Extents of a buffer, as an operation wants them to be.
bool AdjustPitches(uint32_t op, const std::vector<TensorTile>& tiles,
                   const std::vector<Shape>& least, int64_t shift, std::vector<Shape>& pitches) {
  const bool isSound = std::equal(
      pitches.begin(), pitches.end(), tiles.begin(), tiles.end(),
      [](Extents pitch, const TensorTile& tile) { return pitch.size() == tile.tileShape.size(); });
  if (!isSound) {
    LogError("OP[{}] doesn't say how large the buffers of its tensors are", op);
    return false;
  }
  for (size_t i = 0; i < pitches.size(); ++i) {
    Widen(pitches[i], least[i]);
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

// The tiles of a fusion, one after the other.
class Propagator {
 public:
  Propagator(const TileContext& context, const OpFusionConfig& fusion)
      : context_(context), fusion_(fusion) {
    for (const Id input : fusion.inputs) {
      const Shape& shape = context.network.GetFullShape(input);
      tensors_[input].part = {shape, TileExtents(shape.size())};
    }
  }

  bool Run(uint32_t index, std::vector<TileJob>& jobs) {
    for (auto& [tensor, known] : tensors_) {
      if (known.producer) known = {};
    }
    for (const auto& [tensor, cut] : fusion_.atResult.atTensorCfgs) {
      tensors_[tensor].part = cut.tileCfgs[index];
    }
    jobs.reserve(fusion_.ops.size());  // tensors_ points into it
    for (const uint32_t op : fusion_.ops) {
      const std::vector<Id>& inputs = context_.network.GetLayerInputs(op);
      const bool isReady = std::all_of(inputs.begin(), inputs.end(), [&](Id input) {
        const KnownTensor* known = Find(tensors_, input);
        return known && !known->part.shape.empty() && CountElements(known->part.shape) != 0;
      });
      if (!isReady) continue;
      TileJob& job = jobs.emplace_back();
      job.op = op;
      job.inputs.reserve(inputs.size());
      for (const Id input : inputs) AddInput(job, input);
      if (!PlaceInputs(job) || !MakeOutputs(job)) return false;
    }
    return true;
  }

 private:
  // In this tile.
  struct KnownTensor {
    TilePart part;                   // empty: there is none yet
    TensorTile* producer = nullptr;  // null for the fusion's inputs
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

  // Asks for the extents of the buffers, and tells those who fill them.
  bool PlaceInputs(TileJob& job) {
    for (TensorTile& tile : job.inputs) {
      const TensorTile* producer = tensors_.at(tile.tensor).producer;
      tile.pitch = producer ? producer->pitch : TileExtents();
    }
    const auto pitches = GetInputPitches(context_, job.op, job.inputs);
    if (!pitches) return false;
    for (size_t i = 0; i < pitches->size(); ++i) {
      TensorTile& tile = job.inputs[i];
      tile.pitch = (*pitches)[i];
      // A tensor that comes twice lies in one buffer, in one place.
      for (size_t j = 0; j < i; ++j) {
        if (job.inputs[j].tensor != tile.tensor) continue;
        Widen(job.inputs[j].pitch, tile.pitch);
        tile.pitch = job.inputs[j].pitch;
        tile.dataOffset = GetTilePlace(job.inputs[j]);
      }
    }
    for (const TensorTile& tile : job.inputs) {
      TensorTile* producer = tensors_.at(tile.tensor).producer;
      if (!producer) continue;
      producer->dataOffset = GetTilePlace(tile);
      producer->pitch = tile.pitch;
    }
    return true;
  }

  bool MakeOutputs(TileJob& job) {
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

TileExtents GetTilePlace(const TensorTile& tile) {
  TileExtents place = tile.dataOffset;
  for (size_t d = 0; d < place.size(); ++d) place[d] += tile.padding[d].first + tile.loadData[d];
  return place;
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
  // Tensors that aren't in `inner`, in the order in which the operations name them.
  const auto collect = [&](const auto& getTensors, const std::set<Id>& inner, std::vector<Id>& ids,
                           std::vector<uint32_t>& ops) {
    std::set<Id> seen;
    ids.clear();
    ops.clear();
    for (const uint32_t op : fusion.ops) {
      bool isBorder = false;
      for (const Id id : getTensors(op)) {
        if (inner.count(id) != 0) continue;
        isBorder = true;
        if (seen.insert(id).second) ids.push_back(id);
      }
      if (isBorder) ops.push_back(op);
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
  Propagator tiles(context, fusion);
  std::set<uint32_t> busy;
  for (uint32_t i = 0; i < fusion.atResult.tileNum; ++i) {
    std::vector<TileJob>& jobs = fusion.tileJobs.emplace_back();
    if (!tiles.Run(i, jobs)) return false;
    for (const TileJob& job : jobs) busy.insert(job.op);
  }
  for (const uint32_t op : fusion.ops) {
    if (busy.count(op) != 0) continue;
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
    const bool isFirst = tile.tileOffset[d] == tile.loadData[d];
    const bool isLast = tile.tileOffset[d] + tile.tileShape[d] == fullShape[d];
    tile.padding[d] = {isFirst ? op.pads[d].first : 0, isLast ? op.pads[d].second : 0};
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
    Shape& shape = shapes.emplace_back(GetTilePlace(tile));
    for (size_t d = 0; d < shape.size(); ++d) {
      shape[d] += tile.tileShape[d] + tile.padding[d].second;
    }
    Widen(shape, tile.pitch);  // of the one who fills it
  }
  std::vector<Shape> pitches = context.operations[op].operation->GetInputPitches(shapes);
  if (!AdjustPitches(op, inputs, shapes, context.keys.inPitchShift, pitches)) return std::nullopt;
  return pitches;
}

std::optional<std::vector<TileRegion>> GetOutputRegions(const TileContext& context, uint32_t op,
                                                        const std::vector<TensorTile>& inputs) {
  // Those that the operation made itself come last.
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
  for (size_t i = 0; i < outputs.size(); ++i) {
    const Shape& fullShape = context.network.GetShape(outputs[i]);
    const TileRegion& region = results[i];
    bool isSound =
        region.shape.size() == fullShape.size() && region.offset.size() == fullShape.size();
    for (size_t d = 0; isSound && d < fullShape.size(); ++d) {
      isSound = region.shape[d] >= 0 && region.offset[d] >= 0 &&
                int64_t{region.shape[d]} + region.offset[d] <= fullShape[d];
    }
    if (isSound) continue;
    LogError(
        "OP[{}].at({}) output tensor tile shape:{} + offset:{} is larger than original output "
        "tensor dims!{}\nPlease check op.GetOutputShapeOffset function.",
        op, i, Bracket(region.shape), Bracket(region.offset), Bracket(fullShape));
    return std::nullopt;
  }
  return results;
}

}  // namespace quiren::kipu
