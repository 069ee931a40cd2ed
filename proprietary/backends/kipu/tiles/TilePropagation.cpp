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
    for (const uint32_t op : fusion.ops) answers_.emplace_back(context, op);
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
    for (TileAnswers& answers : answers_) {
      const uint32_t op = fusion_.ops[&answers - answers_.data()];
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
      if (!PlaceInputs(answers, job) || !MakeOutputs(answers, job)) return false;
    }
    return true;
  }

 private:
  // In this tile.
  struct KnownTensor {
    TilePart part;                       // empty: there is none yet
    TensorTile* producer = nullptr;      // null for the fusion's inputs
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
  bool PlaceInputs(TileAnswers& answers, TileJob& job) {
    for (TensorTile& tile : job.inputs) {
      const TensorTile* producer = tensors_.at(tile.tensor).producer;
      tile.pitch = producer ? producer->pitch : TileExtents();
    }
    const std::vector<Shape>* pitches = answers.GetInputPitches(job.inputs);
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

  bool MakeOutputs(TileAnswers& answers, TileJob& job) {
    const std::vector<TileRegion>* regions = answers.GetOutputRegions(job.inputs);
    if (!regions) return false;
    const std::vector<Id>& outputs = context_.network.GetLayerOutputs(job.op);
    job.outputs.reserve(outputs.size());
    for (size_t i = 0; i < outputs.size(); ++i) {
      const auto& [shape, offset] = (*regions)[i];
      TensorTile& tile = job.outputs.emplace_back(outputs[i], shape, offset);
      tensors_[outputs[i]] = {{shape, offset}, &tile};
    }
    const std::vector<Shape>* pitches = answers.GetOutputPitches(job.outputs);
    for (size_t i = 0; pitches && i < pitches->size(); ++i) job.outputs[i].pitch = (*pitches)[i];
    return pitches;
  }

  const TileContext& context_;
  const OpFusionConfig& fusion_;
  std::vector<TileAnswers> answers_;  // by position in the fusion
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

template <class Ask>
const std::vector<Shape>* TileAnswers::GetPitches(const std::vector<TensorTile>& tiles,
                                                  int64_t shift, Pitches& last, const Ask& ask) {
  if (last.answer && last.question == shapes_) return &*last.answer;
  last.answer = ask(*context_.operations[op_].operation, shapes_);
  if (!AdjustPitches(op_, tiles, shapes_, shift, *last.answer)) return nullptr;
  std::swap(last.question, shapes_);
  return &*last.answer;
}

const std::vector<Shape>* TileAnswers::GetInputPitches(const std::vector<TensorTile>& inputs) {
  shapes_.resize(inputs.size());
  for (size_t i = 0; i < inputs.size(); ++i) {
    const TensorTile& tile = inputs[i];
    const TileExtents place = GetTilePlace(tile);
    Shape& shape = shapes_[i];
    shape.assign(place.begin(), place.end());
    for (size_t d = 0; d < shape.size(); ++d) {
      shape[d] += tile.tileShape[d] + tile.padding[d].second;
    }
    Widen(shape, tile.pitch);  // of the one who fills it
  }
  return GetPitches(inputs, context_.keys.inPitchShift, inputs_,
                    [](Operation& op, auto& shapes) { return op.GetInputPitches(shapes); });
}

const std::vector<Shape>* TileAnswers::GetOutputPitches(const std::vector<TensorTile>& outputs) {
  shapes_.resize(outputs.size());
  for (size_t i = 0; i < outputs.size(); ++i) {
    shapes_[i].assign(outputs[i].tileShape.begin(), outputs[i].tileShape.end());
  }
  return GetPitches(outputs, context_.keys.outPitchShift, outputs_,
                    [](Operation& op, auto& shapes) { return op.GetOutputPitches(shapes); });
}

const std::vector<TileRegion>* TileAnswers::GetOutputRegions(
    const std::vector<TensorTile>& inputs) {
  // Those that the operation made itself come last.
  inputRegions_.resize(inputs.size() - context_.network.GetProprietaryConsts(op_).size());
  for (size_t i = 0; i < inputRegions_.size(); ++i) {
    const TensorTile& tile = inputs[i];
    auto& [shape, offset] = inputRegions_[i];
    shape.assign(tile.tileShape.begin(), tile.tileShape.end());
    offset.assign(tile.tileOffset.begin(), tile.tileOffset.end());
    for (size_t d = 0; d < shape.size(); ++d) {
      shape[d] += tile.loadData[d];
      offset[d] -= tile.loadData[d];
    }
  }
  const std::vector<Id>& outputs = context_.network.GetLayerOutputs(op_);
  std::vector<TileRegion>& results = outputRegions_;
  results = context_.operations[op_].operation->GetOutputShapeOffset(inputRegions_);
  if (results.size() != outputs.size()) {
    LogError(
        "OP[{}] return output tensor shape/offset size({}) is not equal to output tensor size({})! "
        "Please impelement op.GetOutputShapeOffset function.",
        op_, results.size(), outputs.size());
    return nullptr;
  }
  for (size_t i = 0; i < outputs.size(); ++i) {
    const Shape& fullShape = context_.network.GetShape(outputs[i]);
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
        op_, i, Bracket(region.shape), Bracket(region.offset), Bracket(fullShape));
    return nullptr;
  }
  return &results;
}

}  // namespace quiren::kipu
