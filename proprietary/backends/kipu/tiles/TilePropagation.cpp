#include "proprietary/backends/kipu/tiles/TilePropagation.h"

#include <set>
#include <utility>

#include "common/Log.h"
#include "proprietary/backends/kipu/tiles/BufferNeeds.h"

namespace quiren::kipu {
namespace {

// Returns how many rows above a tile its sliding windows also need. The tile begins at row
// `position`. For example, if it begins at row 8, and windows have 3 rows and a stride of 1, the
// tile also needs the rows 6 and 7, so the result is 2. `border` is the number of rows that are
// added above the tensor.
int32_t CountSharedRows(const OpTilingInfo& op, int32_t border, int32_t position) {
  const int64_t tileBegin = int64_t{position} + border;  // counted from the top of the border
  const int64_t kernel = op.kernelH, stride = std::max(op.strideH, 1u);
  // Find the first window that reads the tile's first row or a row below it. `windowBegin` is the
  // row where this window begins, also counted from the top of the border.
  const int64_t windowBegin = tileBegin < kernel ? 0 : ((tileBegin - kernel) / stride + 1) * stride;
  // Return how many rows of the tensor this window reads above the tile. If the window begins in
  // the border, these are all `position` rows above the tile. If it begins in the tile, there are
  // none.
  return std::clamp<int64_t>(tileBegin - windowBegin, 0, position);
}

// Sets how many rows are passed on from tile to tile, because a sliding window can begin in one
// tile and end in the next. `tile.loadData` is the number of rows that `tile` takes over from the
// tile above. `tile.saveData` is the number of rows that `tile` keeps for the tile below. `op` is a
// sliding window, and `tile` a part of its first input.
void SetSharedRows(const OpTilingInfo& op, Extents fullShape, TensorTile& tile) {
  const int32_t heightDim = GetHeightDimIndex(op.layout, fullShape.size());
  if (heightDim < 0) return;
  const size_t d = heightDim;
  const int32_t border = d < op.pads.size() ? op.pads[d].first : 0;
  const int32_t begin = tile.tileOffset[d], end = begin + tile.tileShape[d];
  if (begin != 0) tile.loadData[d] = CountSharedRows(op, border, begin);
  if (end != fullShape[d]) tile.saveData[d] = CountSharedRows(op, border, end);
}

// Returns whether `pitches` has one pitch for each of `tiles`, and each pitch has as many
// dimensions as its tile.
bool HasPitchesFor(const std::vector<TensorTile>& tiles, const std::vector<Shape>& pitches) {
  return std::equal(
      pitches.begin(), pitches.end(), tiles.begin(), tiles.end(),
      [](Extents pitch, const TensorTile& tile) { return pitch.size() == tile.tileShape.size(); });
}

// Makes the rows of a buffer longer by `extraElements`. `shape` is the shape of the buffer, and
// `op` the operation that uses it. Returns false and logs the reason if the rows would be too long.
bool LengthenRows(uint32_t op, int64_t extraElements, Shape& shape) {
  if (shape.empty()) return true;  // a single number, which has no rows
  const int64_t rowLength = shape.back() + extraElements;
  if (!std::in_range<int32_t>(rowLength)) {
    LogError("OP[{}] can't have a buffer with rows of {} elements", op, rowLength);
    return false;
  }
  shape.back() = static_cast<int32_t>(rowLength);
  return true;
}

// Returns the shapes of the buffers for `tiles`. These are the shapes that operation `op` wants,
// but at least `minShapes`. Developers can make the rows longer by `extraElements`. Returns
// std::nullopt and logs the reason if `op` hasn't given all shapes, or if a row gets too long.
std::optional<std::vector<Shape>> GetBufferShapes(uint32_t op, const std::vector<TensorTile>& tiles,
                                                  std::vector<Shape> wantedShapes,
                                                  const std::vector<Shape>& minShapes,
                                                  int64_t extraElements) {
  if (!HasPitchesFor(tiles, wantedShapes)) {
    LogError("OP[{}] doesn't say how large the buffers of its tensors are", op);
    return std::nullopt;
  }

  std::vector<Shape> shapes = std::move(wantedShapes);
  for (size_t i = 0; i < shapes.size(); ++i) {
    Widen(shapes[i], minShapes[i]);
    if (!LengthenRows(op, extraElements, shapes[i])) return std::nullopt;
  }
  return shapes;
}

// Finds out what the operations of a fusion read and write in each tile. Begins with the tiles into
// which the fusion's inputs are cut, and follows them through the operations.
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
    // Forget what operations have computed in the previous tile, and take the next part of each
    // input that is cut.
    for (auto& [tensor, known] : tensors_) {
      if (known.producer) known = {};
    }
    for (const auto& [tensor, cut] : fusion_.atResult.atTensorCfgs) {
      tensors_[tensor].part = cut.tileCfgs[index];
    }

    jobs.reserve(fusion_.ops.size());
    for (const uint32_t op : fusion_.ops) {
      // Skip the operation if one of its inputs has no data in this tile. For example, the tile may
      // have too few rows for the sliding window that computes this input.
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
    // The entry for this part in TileJob::outputs, if an operation of the fusion has computed the
    // part. Otherwise nullptr, for example for an input of the fusion.
    TensorTile* producer = nullptr;
  };

  // Adds the part of `tensor` that exists in the current tile to the inputs of the job.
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
    // If another operation of the fusion computes an input, both operations use the same buffer. So
    // begin with the pitch that the buffer already has. GetInputPitches() can enlarge it.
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

    // If an earlier operation of the fusion computes an input of this job, that operation must
    // write the input to the position in the buffer where this job reads it.
    for (const TensorTile& tile : job.inputs) {
      TensorTile* producer = tensors_.at(tile.tensor).producer;
      if (!producer) continue;
      producer->dataOffset = GetTileOffsetInBuffer(tile);
      producer->pitch = tile.pitch;
    }
    return true;
  }

  // Adds the outputs of the job: the parts that its operation can compute from the job's inputs.
  bool AddOutputs(TileJob& job) {
    const auto regions = GetOutputRegions(context_, job.op, job.inputs);
    if (!regions) return false;

    const std::vector<Id>& outputs = context_.network.GetLayerOutputs(job.op);
    job.outputs.reserve(outputs.size());  // `tensors_` points to its elements
    std::vector<Shape> shapes;
    shapes.reserve(outputs.size());
    for (size_t i = 0; i < outputs.size(); ++i) {
      const auto& [shape, offset] = (*regions)[i];
      TensorTile& tile = job.outputs.emplace_back(outputs[i], shape, offset);
      tensors_[outputs[i]] = {{shape, offset}, &tile};
      shapes.push_back(shape);
    }

    // Ask the operation how large the buffers of these outputs must be.
    const auto pitches = GetBufferShapes(
        job.op, job.outputs, context_.operations[job.op].operation->GetOutputPitches(shapes),
        /*minShapes=*/shapes, context_.keys.outPitchShift);
    if (!pitches) return false;
    for (size_t i = 0; i < pitches->size(); ++i) job.outputs[i].pitch = (*pitches)[i];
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

// Returns those of `tensors` that aren't in `excluded`.
static llvm::SmallVector<Id, 4> Exclude(const std::set<Id>& excluded,
                                        const std::vector<Id>& tensors) {
  llvm::SmallVector<Id, 4> rest;
  for (const Id tensor : tensors) {
    if (excluded.count(tensor) == 0) rest.push_back(tensor);
  }
  return rest;
}

// Appends those of `tensors` to `list` that it doesn't have yet.
static void AppendNew(llvm::ArrayRef<Id> tensors, std::vector<Id>& list) {
  for (const Id tensor : tensors) {
    if (!Contains(list, tensor)) list.push_back(tensor);
  }
}

// Finds the inputs of a fusion, a group of operations that run together: the tensors that it reads
// but doesn't compute. Also finds its outputs, which it computes but doesn't read, and lists which
// of its operations read or write these tensors. A result that the fusion itself reads isn't an
// output, even if other operations read it, too.
void ComputeFusionIO(const TileContext& context, OpFusionConfig& fusion) {
  const NetworkInfo& network = context.network;
  std::set<Id> read, computed;  // by any operation of the fusion
  for (const uint32_t op : fusion.ops) {
    const std::vector<Id>&inputs = network.GetLayerInputs(op),
          &outputs = network.GetLayerOutputs(op);
    read.insert(inputs.begin(), inputs.end());
    computed.insert(outputs.begin(), outputs.end());
  }

  fusion.inputs.clear();
  fusion.inputOps.clear();
  fusion.outputs.clear();
  fusion.outputOps.clear();
  for (const uint32_t op : fusion.ops) {
    // Tensors that the operation reads, but that the fusion doesn't compute, are inputs of the
    // fusion.
    const auto inputs = Exclude(computed, network.GetLayerInputs(op));
    if (!inputs.empty()) fusion.inputOps.push_back(op);
    AppendNew(inputs, fusion.inputs);

    // Results of the operation that the fusion doesn't read are outputs of the fusion.
    const auto outputs = Exclude(read, network.GetLayerOutputs(op));
    if (!outputs.empty()) fusion.outputOps.push_back(op);
    AppendNew(outputs, fusion.outputs);
  }
}

// Finds out which parts of their tensors the operations of a fusion read and write in each tile,
// and stores this as jobs in `fusion.tileJobs`. Returns false and logs the reason if an operation
// has no job in any tile, or names a part that lies outside of its tensor, for example.
bool PropagateTiles(const TileContext& context, OpFusionConfig& fusion) {
  const uint32_t tileCount = fusion.atResult.tileNum;
  fusion.tileJobs.clear();
  fusion.tileJobs.reserve(tileCount);
  std::set<uint32_t> opsWithJobs;

  // Follow each tile of the fusion's inputs through the operations.
  Propagator propagator(context, fusion);
  for (uint32_t i = 0; i < tileCount; ++i) {
    std::vector<TileJob>& jobs = fusion.tileJobs.emplace_back();
    if (!propagator.Run(i, jobs)) return false;
    for (const TileJob& job : jobs) opsWithJobs.insert(job.op);
  }

  // An operation that does nothing in any tile would never compute its results.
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

// Returns whether a tile reaches the beginning of its tensor in dimension `d`. Data that was kept
// from the tile before counts as a part of the tile: one that begins at row 2 reaches row 0 if 2
// rows were kept.
static bool BeginsAtEdge(const TensorTile& tile, size_t d) {
  const int32_t keptExtent = tile.loadData[d];
  return tile.tileOffset[d] - keptExtent == 0;
}

// Sets the border of a tile, which is a part of the operation's first input. The border surrounds
// the whole tensor, so a tile only has it on the sides where it reaches the tensor's edge.
void SetInputPadding(const OpTilingInfo& op, Extents fullShape, TensorTile& tile) {
  const Borders& tensorBorder = op.pads;
  bool hasBorder = false;
  for (size_t d = 0; d < std::min(fullShape.size(), tensorBorder.size()); ++d) {
    const bool endsAtEdge = tile.tileOffset[d] + tile.tileShape[d] == fullShape[d];
    const int32_t before = BeginsAtEdge(tile, d) ? tensorBorder[d].first : 0;
    const int32_t after = endsAtEdge ? tensorBorder[d].second : 0;
    tile.padding[d] = {before, after};
    hasBorder |= before != 0 || after != 0;
  }
  tile.padMode = op.padMode;
  tile.padValue = op.padValue;
  tile.padEnable = op.padEnable && hasBorder;
}

// Returns the smallest extents that the buffer of an input can have. It needs room for the tile,
// its border, and rows that were kept from the tile before.
static Shape GetMinPitch(const TensorTile& tile) {
  const TileExtents sizeBefore = GetTileOffsetInBuffer(tile);  // the kept rows and the border
  Shape pitch(sizeBefore.size());
  for (size_t d = 0; d < pitch.size(); ++d) {
    const int32_t borderBehind = tile.padding[d].second;
    pitch[d] = sizeBefore[d] + tile.tileShape[d] + borderBehind;
  }
  Widen(pitch, tile.pitch);  // the operation that computes this tile may need a larger buffer
  return pitch;
}

// Asks operation `op` which extents the buffers of its inputs must have, for it to read these
// tiles. Returns std::nullopt and logs the reason if the answer is impossible.
std::optional<std::vector<Shape>> GetInputPitches(const TileContext& context, uint32_t op,
                                                  const std::vector<TensorTile>& inputs) {
  std::vector<Shape> minPitches;
  minPitches.reserve(inputs.size());
  for (const TensorTile& tile : inputs) minPitches.push_back(GetMinPitch(tile));
  return GetBufferShapes(op, inputs, context.operations[op].operation->GetInputPitches(minPitches),
                         minPitches, context.keys.inPitchShift);
}

// Returns which part of its tensor an operation can read in this tile. The part includes the rows
// that were kept from the tile before.
static TileRegion GetReadableRegion(const TensorTile& tile) {
  TileRegion region{tile.tileShape, tile.tileOffset};
  for (size_t d = 0; d < region.shape.size(); ++d) {
    region.shape[d] += tile.loadData[d];
    region.offset[d] -= tile.loadData[d];
  }
  return region;
}

// Returns whether the region lies inside a tensor of this shape.
static bool IsInside(const TileRegion& region, const Shape& fullShape) {
  if (region.shape.size() != fullShape.size() || region.offset.size() != fullShape.size()) {
    return false;
  }
  for (size_t d = 0; d < fullShape.size(); ++d) {
    const int32_t begin = region.offset[d], extent = region.shape[d];
    if (begin < 0 || extent < 0 || int64_t{begin} + extent > fullShape[d]) return false;
  }
  return true;
}

// Returns a region for each output of operation `op`: the part that `op` can compute from `inputs`,
// the tiles of its inputs. Returns std::nullopt and logs the reason if `op` gives an invalid
// answer, for example a region that lies outside of its output.
std::optional<std::vector<TileRegion>> GetOutputRegions(const TileContext& context, uint32_t op,
                                                        const std::vector<TensorTile>& inputs) {
  // List the regions of the inputs that the operation can read. Leave out its last inputs, the
  // constants that it made for itself.
  std::vector<TileRegion> regions(inputs.size() - context.network.GetProprietaryConsts(op).size());
  for (size_t i = 0; i < regions.size(); ++i) regions[i] = GetReadableRegion(inputs[i]);

  // Ask the operation which region of each output it can compute from these regions of its inputs.
  const std::vector<Id>& outputs = context.network.GetLayerOutputs(op);
  std::vector<TileRegion> results = context.operations[op].operation->GetOutputShapeOffset(regions);
  if (results.size() != outputs.size()) {
    LogError(
        "OP[{}] return output tensor shape/offset size({}) is not equal to output tensor size({})! "
        "Please impelement op.GetOutputShapeOffset function.",
        op, results.size(), outputs.size());
    return std::nullopt;
  }

  // Each region must lie inside its output.
  for (size_t i = 0; i < outputs.size(); ++i) {
    const Shape& fullShape = context.network.GetShape(outputs[i]);
    const TileRegion& region = results[i];
    if (IsInside(region, fullShape)) continue;
    LogError(
        "OP[{}].at({}) output tensor tile shape:{} + offset:{} is larger than original output "
        "tensor dims!{}\nPlease check op.GetOutputShapeOffset function.",
        op, i, Bracket(region.shape), Bracket(region.offset), Bracket(fullShape));
    return std::nullopt;
  }
  return results;
}

}  // namespace quiren::kipu
