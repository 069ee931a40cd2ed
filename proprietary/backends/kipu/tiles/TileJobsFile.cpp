#include "proprietary/backends/kipu/tiles/TileJobsFile.h"

#include "common/Log.h"
#include "proprietary/backends/kipu/Csv.h"
#include "proprietary/backends/kipu/tiles/BufferNeeds.h"
#include "proprietary/backends/kipu/tiles/TileCutting.h"
#include "proprietary/backends/kipu/tiles/TilePropagation.h"
#include "proprietary/backends/kipu/tiles/TileSearch.h"

namespace quiren::kipu {
namespace {

// The columns of the table in which a file describes the tiles of a network. When such a file is
// read, its columns may be in any order.
enum Column {
  kFusion,
  kTile,
  kOp,
  kIsInput,
  kTensor,
  kTileShape,
  kTileOffset,
  kPitch,
  kPadding,
  kDataOffset,
  kLoadData,
  kSaveData,
  kPadValue,
  kPadMode,
  kPreload,
  kColumnCount
};
constexpr const char* kTags[] = {"OP fusion index", "Tile ID",        "OP Index",    "I/O",
                                 "Tensor Index",    "Tile Shape",     "Tile Offset", "Pitch",
                                 "Input Padding",   "IO Data Offset", "Load Data",   "Save Data",
                                 "Pad Value",       "Pad Mode",       "Preload Data"};
constexpr size_t kRequiredColumns = kLoadData;  // without the columns from kLoadData on
constexpr size_t kWrittenColumns = kPreload;    // all but kPreload
constexpr const char* kNotGiven = "NA";

bool HasBorder(const TensorTile& tile) {
  return std::any_of(tile.padding.begin(), tile.padding.end(),
                     [](const auto& sides) { return sides != std::pair(0, 0); });
}

// Reads the file. Each row describes a TensorTile, the part of one tensor that an operation reads
// or writes in one tile. The rows of a TileJob, one operation in one tile, follow each other.
class TableReader {
 public:
  TableReader(const TileContext& context, const std::string& path)
      : context_(context), path_(path) {}

  bool Run(std::vector<OpFusionConfig>& fusions) {
    CsvTable table;
    if (!ReadCsv(path_, table) || table.empty() || !FindColumns(table[0])) return false;
    for (line_ = 2; line_ <= table.size(); ++line_) {  // line 1 has the names of the columns
      row_ = &table[line_ - 1];
      if (!row_->empty() && !ReadRow(fusions)) return false;
    }
    return true;
  }

 private:
  // Finds out which column of the file is which, by the names in its first line. Returns false if a
  // required column is missing.
  bool FindColumns(const std::vector<std::string>& header) {
    std::fill(std::begin(columns_), std::end(columns_), header.size());
    for (size_t i = 0; i < header.size(); ++i) {
      const auto tag = std::find(std::begin(kTags), std::end(kTags), header[i]);
      if (tag == std::end(kTags)) {
        LogWarning("[KPIU Tiling] :BuildByConfig(): Unknown tag: [{}]", header[i]);
      } else {
        columns_[tag - kTags] = i;
      }
    }
    return std::none_of(columns_, columns_ + kRequiredColumns,
                        [&](size_t column) { return column == header.size(); });
  }

  // Logs what is wrong with the current row, and returns false.
  template <typename... Args>
  bool Fail(fmt::format_string<Args...> reason, Args&&... args) const {
    LogError("CONFIG ERROR! file={}, line={}, Reason={}", path_, line_,
             fmt::format(reason, std::forward<Args>(args)...));
    return false;
  }

  // Returns an empty text if the row or the table has no such column.
  std::string_view GetField(Column column) const {
    return columns_[column] < row_->size() ? std::string_view((*row_)[columns_[column]]) : "";
  }
  bool IsGiven(Column column) const {
    constexpr std::string_view kNames[] = {"", kNotGiven, "N/A", "na", "n/a"};
    return !Contains(kNames, GetField(column));
  }
  // The Read functions return false and log the reason if a field has the wrong form. A field that
  // isn't given is an empty list, but ReadNumber() refuses it.
  bool ReadList(Column column, std::vector<int32_t>& numbers) const {
    numbers.clear();
    if (!IsGiven(column)) return true;
    const auto list = ParseIntList(GetField(column));
    if (!list) return Fail("{} is no list of numbers", kTags[column]);
    numbers = *list;
    return true;
  }
  bool ReadNumber(Column column, int32_t& number) const {
    const auto list = ParseIntList(GetField(column));
    if (!list || list->size() != 1) return Fail("{} is no number", kTags[column]);
    number = list->front();
    return true;
  }
  // Leaves `number` as it is if the field isn't given.
  bool ReadOptional(Column column, int32_t& number) const {
    return !IsGiven(column) || ReadNumber(column, number);
  }
  // Reads `rank` numbers. Those that are missing at the end become 0.
  template <class AnyShape>
  bool ReadShape(Column column, size_t rank, AnyShape& result) const {
    Shape shape;
    if (!ReadList(column, shape)) return false;
    if (shape.size() > rank) return Fail("{} has too many numbers", kTags[column]);
    shape.resize(rank);
    result = std::move(shape);
    return true;
  }

  // Adds the tile that the current row of the file describes to its fusion. Fusions must have the
  // numbers 0, 1, 2 and so on. Within a fusion, the numbers of the tiles must also follow each
  // other, e.g. 5, 6, 7. Only fusion 0 must begin with tile 0.
  bool ReadRow(std::vector<OpFusionConfig>& fusions) {
    int32_t fusion = 0, tile = 0, op = 0, isInput = 0, index = 0;
    if (!ReadNumber(kFusion, fusion) || !ReadNumber(kTile, tile) || !ReadNumber(kOp, op) ||
        !ReadNumber(kIsInput, isInput) || !ReadNumber(kTensor, index)) {
      return false;
    }

    // The first row must belong to fusion 0 and tile 0. Any other number is an error.
    const bool isFirstRow = !job_;
    if (isFirstRow) {
      for (const auto& [number, tag] : {std::pair(fusion, kTags[kFusion]), {tile, kTags[kTile]}}) {
        if (number == 0) continue;
        LogError("CONFIG ERROR! file={}, Reason={} should be start from 0.", path_, tag);
        return false;
      }
    }

    // Each further row belongs to the same tile as the row before, or to the next tile or fusion.
    const bool isNewFusion = isFirstRow || fusion != fusion_;
    const bool isNewTile = isNewFusion || tile != tile_;
    const auto follows = [&](Column column, int64_t number, int64_t last) {
      return number == last + 1 || Fail("{} is incorrect (should be {})", kTags[column], last + 1);
    };
    if (!isFirstRow && isNewFusion && !follows(kFusion, fusion, fusion_)) return false;
    if (!isNewFusion && isNewTile && !follows(kTile, tile, tile_)) return false;
    if (static_cast<size_t>(fusion) >= fusions.size()) return Fail("there is no such fusion");

    // A job is what one operation does in one tile. The file lists all rows of a job one after
    // the other, so a new job begins where the tile or the operation changes.
    std::vector<std::vector<TileJob>>& tiles = fusions[fusion].tileJobs;
    if (isNewTile) tiles.emplace_back();
    if (isNewTile || op != static_cast<int32_t>(job_->op)) {
      if (!Contains(fusions[fusion].ops, static_cast<uint32_t>(op))) {
        return Fail("OP({}) isn't in this fusion", op);
      }
      job_ = &tiles.back().emplace_back();
      job_->op = op;
    }
    fusion_ = fusion;
    tile_ = tile;
    return ReadTile(isInput != 0, index);
  }

  // Reads the tile of input or output number `index` of the current job.
  bool ReadTile(bool isInput, int32_t index) {
    std::vector<TensorTile>& tiles = isInput ? job_->inputs : job_->outputs;
    if (index != static_cast<int64_t>(tiles.size())) {
      return Fail("{} is incorrect (should be {})", kTags[kTensor], tiles.size());
    }
    const NetworkInfo& network = context_.network;
    const std::vector<Id>& tensors =
        isInput ? network.GetLayerInputs(job_->op) : network.GetLayerOutputs(job_->op);
    const size_t count =
        tensors.size() - (isInput ? network.GetProprietaryConsts(job_->op).size() : 0);
    if (tiles.size() >= count) return Fail("OP({}) has no such tensor", job_->op);

    // Where the file gives no offset, it is -1 until FusionChecker finds it out. That only works
    // for results of the fusion, not for its inputs.
    TilePart region;
    const size_t rank = context_.network.GetFullShape(tensors[index]).size();
    if (!ReadShape(kTileShape, rank, region.shape)) return false;
    region.offset.assign(rank, -1);
    if (IsGiven(kTileOffset) && !ReadShape(kTileOffset, rank, region.offset)) return false;
    TensorTile& tile = tiles.emplace_back(tensors[index], region.shape, region.offset);
    if (!ReadShape(kPitch, rank, tile.pitch) || !ReadShape(kDataOffset, rank, tile.dataOffset)) {
      return false;
    }
    int32_t preload = 0;
    if (!ReadOptional(kPreload, preload)) return false;
    tile.preload = preload != 0;
    return !isInput || (ReadShape(kLoadData, rank, tile.loadData) &&
                        ReadShape(kSaveData, rank, tile.saveData) && ReadPadding(index == 0, tile));
  }

  // Reads the border of an input. An operation only says for its first input what the border is
  // filled with.
  bool ReadPadding(bool isFirst, TensorTile& tile) const {
    const size_t rank = tile.tileShape.size();
    Shape sides;
    if (!ReadShape(kPadding, 2 * rank, sides)) return false;
    for (size_t d = 0; d < rank; ++d) tile.padding[d] = {sides[2 * d], sides[2 * d + 1]};

    // Begin with the way in which the operation itself fills the border. The file's columns "Pad
    // Mode" and "Pad Value", and the setting `fillsBorders`, can override it below.
    const OpTilingInfo& op = context_.operations[job_->op].tiling;
    if (isFirst && HasPadding(op)) {
      tile.padMode = op.padMode;
      tile.padValue = op.padValue;
      tile.padEnable = op.padEnable && HasBorder(tile);
    }
    int32_t number = 0;
    if (!ReadOptional(kPadMode, number) || !ReadOptional(kPadValue, tile.padValue)) return false;
    const auto mode = static_cast<uint32_t>(number);
    if (!HasBorder(tile)) return true;
    if (IsGiven(kPadValue) || context_.keys.fillsBorders) {
      tile.padEnable = true;
      tile.padMode = IsGiven(kPadValue) ? kPadWithValue : kPadWithZeroPoint;
    } else if (mode >= kPadWithZeroPoint && mode <= kPadAlternating && mode != tile.padMode) {
      tile.padEnable = true;
      tile.padMode = mode;
    }
    return true;
  }

  const TileContext& context_;
  const std::string& path_;
  size_t columns_[kColumnCount] = {};  // the position of each Column in the file
  size_t line_ = 0;
  const std::vector<std::string>* row_ = nullptr;
  // The fusion, the tile and the job to which the file's previous row belongs.
  int32_t fusion_ = 0, tile_ = 0;
  TileJob* job_ = nullptr;
};

// Returns whether the file gives no offset for a tile. TableReader then sets all numbers of the
// offset to -1.
bool IsNotGiven(Extents offset) {
  return std::all_of(offset.begin(), offset.end(), [](int32_t number) { return number == -1; });
}

// Checks whether a fusion that was read from a developer's file can be computed, and adds what the
// file leaves out. Functions that return a text return the reason why the fusion is wrong, or
// nullptr if it is right.
class FusionChecker {
 public:
  FusionChecker(const TileContext& context, OpFusionConfig& fusion)
      : context_(context), fusion_(fusion) {}

  // Checks the whole fusion. Returns the reason why it is wrong, or nullptr.
  const char* Run() {
    // First, check the jobs of each tile.
    for (std::vector<TileJob>& jobs : fusion_.tileJobs) {
      producers_.clear();
      auto next = fusion_.ops.begin();
      for (TileJob& job : jobs) {
        next = std::find(next, fusion_.ops.end(), job.op);
        if (next == fusion_.ops.end()) return "OPs of a tile are out of order";
        ++next;
        const char* fault = CheckInputs(job);
        if (!fault) fault = CheckOutputs(job);
        if (fault) return fault;
      }
    }

    // Then check the fusion as a whole. FindObstacle() needs a list of the inputs that are cut into
    // tiles.
    std::vector<Id> cutInputs;
    for (const Id input : fusion_.inputs) {
      if (isCut_[input]) cutInputs.push_back(input);
    }
    if (const char* obstacle = FindObstacle(context_, fusion_.ops, cutInputs)) return obstacle;
    if (!FitsReaders(context_, fusion_)) return "an OP wants a tensor cut in another way";
    for (const Id output : fusion_.outputs) {
      if (!IsComplete(output)) return "a part of the results is in no tile";
    }
    return nullptr;
  }

 private:
  // Returns whether the tile lies inside its tensor and fits in its buffer. A tile may only have a
  // border at the edges of the tensor.
  bool IsInside(const TensorTile& tile) const {
    constexpr int32_t kMaxPitch = 1 << 30;
    const Shape &fullShape = context_.network.GetFullShape(tile.tensor),
                &tensorShape = context_.network.GetShape(tile.tensor);
    for (size_t d = 0; d < fullShape.size(); ++d) {
      const auto [before, after] = tile.padding[d];
      const int32_t begin = tile.tileOffset[d], loaded = tile.loadData[d], saved = tile.saveData[d],
                    dataOffset = tile.dataOffset[d];
      const int32_t smallest =
          std::min({begin, tile.tileShape[d], loaded, saved, dataOffset, before, after});
      if (smallest < 0) return false;

      const int64_t end = int64_t{begin} + tile.tileShape[d];
      const int64_t rows = int64_t{loaded} + tile.tileShape[d];  // with those of the tile before
      const bool isInTensor = end <= tensorShape[d] && loaded <= begin && saved <= rows;
      const bool hasBorderOnlyAtEdges =
          (before == 0 || begin == loaded) && (after == 0 || end == fullShape[d]);
      const bool fitsBuffer =
          rows + dataOffset + before + after <= tile.pitch[d] && tile.pitch[d] <= kMaxPitch;
      if (!isInTensor || !hasBorderOnlyAtEdges || !fitsBuffer) return false;
    }
    return true;
  }

  // Checks the tiles of an operation's inputs, which were read from a developer's file. The file
  // can leave out the offset of a tile that another operation of the fusion computes, and it
  // doesn't list proprietary constants. This function adds both.
  const char* CheckInputs(TileJob& job) {
    const std::vector<Id>& tensors = context_.network.GetLayerInputs(job.op);
    const std::vector<Id>& constants = context_.network.GetProprietaryConsts(job.op);
    if (job.inputs.size() + constants.size() != tensors.size()) return "an OP lacks an input";
    job.inputs.reserve(tensors.size());  // no reallocation, because `saved_` points to its elements
    for (TensorTile& tile : job.inputs) {
      const TensorTile* producer = producers_[tile.tensor];
      if (producer && IsNotGiven(tile.tileOffset)) tile.tileOffset = producer->tileOffset;
      const Shape& fullShape = context_.network.GetFullShape(tile.tensor);
      if (!IsInside(tile) || CountElements(tile.tileShape) == 0) {
        return "a tile doesn't lie in its tensor and in its buffer";
      }
      // If another operation of the fusion computes the tensor, that operation must write the same
      // tile that this one reads, to the same position in the buffer. Otherwise, the tensor must be
      // an input of the fusion.
      const bool exists = producer ? tile.tileOffset == producer->tileOffset &&
                                         tile.tileShape == producer->tileShape &&
                                         tile.pitch == producer->pitch &&
                                         GetTileOffsetInBuffer(tile) == producer->dataOffset
                                   : Contains(fusion_.inputs, tile.tensor);
      if (!exists) return "an OP reads something else than another one writes";
      isCut_[tile.tensor] |= tile.tileShape != fullShape;
      if (&tile == &job.inputs[0] && !HasWantedBorder(job.op, tile)) return "a border is too small";
      if (!HasKeptRows(tile)) return "Load Data isn't what the tile before saved";
    }
    return AddConstants(job) ? nullptr : "an OP can't be cut like this";
  }

  // Returns whether the border is at least as wide as the operation needs it.
  bool HasWantedBorder(uint32_t op, const TensorTile& tile) const {
    const OpTilingInfo& tiling = context_.operations[op].tiling;
    if (!HasPadding(tiling)) return true;
    TensorTile wanted = tile;
    SetInputPadding(tiling, context_.network.GetFullShape(tile.tensor), wanted);
    return std::equal(tile.padding.begin(), tile.padding.end(), wanted.padding.begin(),
                      [](const auto& given, const auto& needed) {
                        return given.first >= needed.first && given.second >= needed.second;
                      });
  }

  // Returns false if `tile` needs rows of the previous tile (`loadData`) that weren't kept for it.
  // Also returns false if `loadData` or `saveData` is nonzero in several dimensions. If `tile`
  // keeps rows for the next tile (`saveData`), stores a pointer to `tile` in `saved_`.
  bool HasKeptRows(const TensorTile& tile) {
    const auto countNonZero = [](Extents rows) {
      return std::count_if(rows.begin(), rows.end(), [](int32_t number) { return number != 0; });
    };
    if (countNonZero(tile.loadData) > 1 || countNonZero(tile.saveData) > 1) return false;
    const TensorTile*& latest = saved_[tile.tensor];
    if (HasNonZero(tile.loadData) && (!latest || !CanTakeRows(*latest, tile))) return false;
    if (HasNonZero(tile.saveData)) latest = &tile;
    return true;
  }

  // Returns whether `tile` can take the rows that it needs (`tile.loadData`) from `before`, an
  // earlier tile of the same tensor, which has kept rows (`before.saveData`).
  static bool CanTakeRows(const TensorTile& before, const TensorTile& tile) {
    // The number of rows that `before` keeps (`saveData`) must be the number that `tile` takes
    // (`loadData`). In the innermost dimension, the buffers of both tiles must have the same
    // extent, and each tile must begin at the same position in its buffer.
    if (before.saveData != tile.loadData || before.pitch.back() != tile.pitch.back() ||
        GetTileOffsetInBuffer(before).back() != GetTileOffsetInBuffer(tile).back()) {
      return false;
    }
    // In the dimension in which rows were kept, `tile` must begin where `before` ends. In all other
    // dimensions, both tiles must cover the same range.
    for (size_t d = 0; d < tile.loadData.size(); ++d) {
      const bool isBehind = before.tileOffset[d] + before.tileShape[d] == tile.tileOffset[d],
                 isBeside = before.tileOffset[d] == tile.tileOffset[d] &&
                            before.tileShape[d] == tile.tileShape[d];
      if (tile.loadData[d] != 0 ? !isBehind : !isBeside) return false;
    }
    return true;
  }

  // Adds the operation's proprietary constants, which it made for itself, to the inputs of `job`.
  // The other inputs were read from a developer's file, which doesn't list these constants. Returns
  // false if GetInputPitches() fails.
  bool AddConstants(TileJob& job) const {
    const std::vector<Id>& constants = context_.network.GetProprietaryConsts(job.op);
    for (const Id constant : constants) {
      const Shape& shape = context_.network.GetFullShape(constant);
      job.inputs.emplace_back(constant, shape, Shape(shape.size())).preload =
          context_.keys.preloadsPropConst;
    }
    if (constants.empty()) return true;

    // Ask the operation how large the buffers of these constants must be.
    const auto pitches = GetInputPitches(context_, job.op, job.inputs);
    for (size_t i = job.inputs.size() - constants.size(); pitches && i < pitches->size(); ++i) {
      job.inputs[i].pitch = (*pitches)[i];
    }
    return pitches.has_value();
  }

  // Checks the tiles of an operation's outputs, which were read from a developer's file. Each tile
  // must have the shape and the offset that follow from the tiles of the operation's inputs. If the
  // file gives no offset for a tile, this function sets it.
  const char* CheckOutputs(TileJob& job) {
    if (job.outputs.size() != context_.network.GetLayerOutputs(job.op).size()) {
      return "an OP lacks an output";
    }
    const auto regions = GetOutputRegions(context_, job.op, job.inputs);
    if (!regions) return "an OP can't be cut like this";
    for (size_t i = 0; i < job.outputs.size(); ++i) {
      TensorTile& tile = job.outputs[i];
      if (IsNotGiven(tile.tileOffset)) tile.tileOffset = (*regions)[i].offset;
      if (tile.tileShape != (*regions)[i].shape || tile.tileOffset != (*regions)[i].offset) {
        return "an OP makes another tile of its inputs";
      }
      if (!IsInside(tile)) return "a tile doesn't lie in its tensor and in its buffer";
      producers_[tile.tensor] = &tile;
    }
    return nullptr;
  }

  // Returns whether the tiles cover the whole output. Cuts each tile out of the tensor, and checks
  // that no piece of it is left.
  bool IsComplete(Id output) const {
    constexpr size_t kMaxPieces = 10000;  // returns false if there are more, to bound the run time
    const Shape& fullShape = context_.network.GetFullShape(output);
    std::vector<TileRegion> pieces = {{fullShape, Shape(fullShape.size())}};
    for (const std::vector<TileJob>& jobs : fusion_.tileJobs) {
      for (const TileJob& job : jobs) {
        for (const TensorTile& tile : job.outputs) {
          if (tile.tensor != output || CountElements(tile.tileShape) == 0) continue;
          std::vector<TileRegion> remaining;
          for (TileRegion& piece : pieces) Subtract(std::move(piece), tile, remaining);
          pieces = std::move(remaining);
          if (pieces.size() > kMaxPieces) return false;
        }
      }
    }
    return pieces.empty();
  }

  // Appends to `remaining` the pieces of `piece` that lie outside of the tile.
  static void Subtract(TileRegion piece, const TensorTile& tile,
                       std::vector<TileRegion>& remaining) {
    const size_t rank = piece.shape.size();
    for (size_t d = 0; d < rank; ++d) {
      const int32_t begin = piece.offset[d], end = begin + piece.shape[d];
      if (tile.tileOffset[d] >= end || tile.tileOffset[d] + tile.tileShape[d] <= begin) {
        remaining.push_back(std::move(piece));  // they don't overlap
        return;
      }
    }

    // In each dimension, cut off the parts of `piece` that lie before and behind the tile, and add
    // them to `remaining`. The part in between stays in `piece`, and is cut in the next dimension.
    for (size_t d = 0; d < rank; ++d) {
      const int32_t begin = piece.offset[d], end = begin + piece.shape[d],
                    from = std::max(begin, tile.tileOffset[d]),
                    to = std::min(end, tile.tileOffset[d] + tile.tileShape[d]);
      for (const auto& [first, last] : {std::pair(begin, from), {to, end}}) {
        if (first == last) continue;
        piece.offset[d] = first;
        piece.shape[d] = last - first;
        remaining.push_back(piece);
      }
      piece.offset[d] = from;
      piece.shape[d] = to - from;
    }
  }

  const TileContext& context_;
  OpFusionConfig& fusion_;
  // For each tensor that an operation has computed in the current tile, its entry in
  // TileJob::outputs. For other tensors, nullptr.
  std::map<Id, TensorTile*> producers_;
  std::map<Id, const TensorTile*> saved_;  // by tensor, the latest tile that keeps rows, or nullptr
  std::map<Id, bool> isCut_;               // whether any operation reads only a part of the tensor
};

std::string DescribePadValue(const TensorTile& tile) {
  return tile.padEnable && tile.padMode == kPadWithValue ? std::to_string(tile.padValue)
                                                         : kNotGiven;
}

// Fills in the columns that only make sense for inputs.
void DescribeBorderAndKeptRows(const TensorTile& input, std::vector<std::string>& row) {
  row[kLoadData] = JoinInts(input.loadData);  // rows that the tile takes from the one before
  row[kSaveData] = JoinInts(input.saveData);  // rows that it keeps for the next one
  row[kPadValue] = DescribePadValue(input);
  row[kPadMode] = std::to_string(input.padMode);
}

// Returns one row of the table that WriteTileJobs writes to a file. It tells which part of a tensor
// an operation reads or writes in one tile. The tensor is input or output number `index` of the
// operation. The caller has to fill in the columns kFusion and kTile.
std::vector<std::string> DescribeTile(const OpFusionConfig& fusion, const TileJob& job,
                                      bool isInput, size_t index) {
  const TensorTile& tile = isInput ? job.inputs[index] : job.outputs[index];
  std::vector<std::string> row(kWrittenColumns, kNotGiven);
  row[kOp] = std::to_string(job.op);
  row[kIsInput] = isInput ? "1" : "0";
  row[kTensor] = std::to_string(index);
  row[kTileShape] = JoinInts(tile.tileShape);
  row[kPitch] = JoinInts(tile.pitch);
  row[kPadding] = JoinPairs(tile.padding);
  row[kDataOffset] = JoinInts(tile.dataOffset);

  if (isInput) {
    DescribeBorderAndKeptRows(tile, row);
  } else {
    row[kPadMode] = "0";  // an output has no border
  }

  // Results that operations of the fusion pass to each other get no offset here. It is computed
  // when the file is read.
  const std::vector<Id>& outerTensors = isInput ? fusion.inputs : fusion.outputs;
  if (Contains(outerTensors, tile.tensor)) row[kTileOffset] = JoinInts(tile.tileOffset);
  return row;
}

}  // namespace

// Writes a table of what each operation reads and writes in each tile, with one row for each
// tensor. Developers can change the file and let the next compilation use it. Constants that
// operations made for themselves are left out, because BuildByConfig adds them when it reads the
// file. It also expects the table's rows in the order in which the tiles are processed.
void WriteTileJobs(const std::string& path, const NetworkInfo& network,
                   const std::vector<OpFusionConfig>& fusions) {
  // The first line has the names of the columns. The last column, kPreload, is never written.
  CsvTable table = {{kTags, kTags + kWrittenColumns}};
  for (size_t f = 0; f < fusions.size(); ++f) {
    const OpFusionConfig& fusion = fusions[f];
    for (size_t t = 0; t < fusion.tileJobs.size(); ++t) {
      const auto addRow = [&](std::vector<std::string> row) {
        row[kFusion] = std::to_string(f);
        row[kTile] = std::to_string(t);
        table.push_back(std::move(row));
      };
      for (const TileJob& job : fusion.tileJobs[t]) {
        for (size_t i = 0; i < job.inputs.size(); ++i) {
          if (network.IsProprietaryConst(job.inputs[i].tensor)) continue;
          addRow(DescribeTile(fusion, job, /*isInput=*/true, i));
        }
        for (size_t i = 0; i < job.outputs.size(); ++i) {
          addRow(DescribeTile(fusion, job, /*isInput=*/false, i));
        }
      }
    }
  }
  WriteCsv(path, table);
}

// Reads the tiles of the whole network from a file that a developer has written. This replaces the
// automatic search for tiles. Each group of layers becomes a fusion, which says how they run
// together, tile by tile. Returns false if the file can't be read or doesn't fit the network.
bool BuildByConfig(const TileContext& context, const std::string& path,
                   const std::vector<std::vector<uint32_t>>& groups,
                   std::vector<OpFusionConfig>& fusions) {
  // The groups say which operations and tensors belong to each fusion. The file only has their
  // tiles.
  fusions.resize(groups.size());
  for (size_t i = 0; i < groups.size(); ++i) {
    fusions[i].ops = groups[i];
    ComputeFusionIO(context, fusions[i]);
  }

  // Read the tiles, check them, and find out which buffers they need.
  if (!TableReader(context, path).Run(fusions)) return false;
  for (size_t i = 0; i < fusions.size(); ++i) {
    if (const char* fault = FusionChecker(context, fusions[i]).Run()) {
      LogError("CONFIG ERROR! file={}, OP fusion index={}, Reason={}", path, i, fault);
      return false;
    }
    CollectFusionBuffers(context, fusions[i]);
  }
  return true;
}

}  // namespace quiren::kipu
