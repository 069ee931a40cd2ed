#include "proprietary/backends/kipu/TileCommands.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <numeric>

#include "common/Log.h"
#include "common/TuningKeys.h"
#include "proprietary/backends/kipu/platform/Runtime.h"

namespace quiren::kipu {
namespace {

// A number for each dimension, such as the position or the extents of a block, as the runtime's
// commands have them: the innermost dimension comes first, and is counted in bytes.
using Vector = std::array<uint32_t, 4>;

constexpr size_t kMaxRank = std::tuple_size_v<Vector>;

constexpr int32_t kRGBChannels = 3, kARGBChannels = 4;

ClBuffer* GetBuffer(const MemoryObject& memory) {
  return (memory.memoryType == MemoryObject::kL1 ? memory.buffer2 : memory.buffer).get();
}

template <typename... Args>
bool Fail(fmt::format_string<Args...> format, Args&&... args) {
  LogError(format, std::forward<Args>(args)...);
  return false;
}

// One dimension of a copy. The runtime's command has only four. So adjacent dimensions are merged
// into one if the copy includes all of the inner one, and if the result isn't too large.
struct CopyDimension {
  uint32_t sourceExtent, targetExtent;  // of the buffers
  uint32_t sourceOrigin, targetOrigin;
  uint32_t count;  // how much is copied
};

using CopyDimensions = llvm::SmallVector<CopyDimension, kMaxRank>;

// Converts all numbers in `dimension` to a smaller unit, for example from elements to bytes.
// `factor` tells how many new units make an old one, such as 4 for elements of 4 bytes.
void CountInSmallerUnit(CopyDimension& dimension, uint32_t factor) {
  dimension.sourceExtent *= factor;
  dimension.targetExtent *= factor;
  dimension.sourceOrigin *= factor;
  dimension.targetOrigin *= factor;
  dimension.count *= factor;
}

// Returns whether `inner` can be merged into `outer`, the dimension around it. That is possible if
// the copy takes all of `inner` in both buffers, so that there are no gaps, and if the merged
// dimension isn't too large.
bool CanMerge(const CopyDimension& outer, const CopyDimension& inner) {
  constexpr uint64_t kMaxMergedExtent = 65534;
  const bool isWhole = inner.sourceExtent == inner.count && inner.targetExtent == inner.count;
  return isWhole && uint64_t{outer.sourceExtent} * inner.count <= kMaxMergedExtent &&
         uint64_t{outer.targetExtent} * inner.count <= kMaxMergedExtent;
}

// The extents of a buffer, and where in it a copied block begins.
struct BufferPart {
  Extents pitch, offset;
};

// Returns the dimensions of a copy with the extents `block`, from the outermost to the innermost
// one. Merges dimensions where possible: a copy of 5 whole rows of 8 elements becomes a copy of 40
// elements.
CopyDimensions MergeDimensions(Extents block, const BufferPart& source, const BufferPart& target) {
  CopyDimensions dimensions;
  for (size_t i = 0; i < block.size(); ++i) {
    // The pitch of a buffer is its whole extent, of which the copy takes `block[i]`.
    const CopyDimension inner = {.sourceExtent = uint32_t(source.pitch[i]),
                                 .targetExtent = uint32_t(target.pitch[i]),
                                 .sourceOrigin = uint32_t(source.offset[i]),
                                 .targetOrigin = uint32_t(target.offset[i]),
                                 .count = uint32_t(block[i])};
    if (dimensions.empty() || !CanMerge(/*outer=*/dimensions.back(), inner)) {
      dimensions.push_back(inner);
      continue;
    }
    // Merge `inner` into the dimension around it, `dimensions.back()`. For example, if `inner` has
    // the 8 elements of a row, and the dimension around it 5 rows, the result has 40 elements.
    CountInSmallerUnit(dimensions.back(), /*factor=*/inner.count);
  }
  return dimensions;
}

// Returns the size of a buffer in bytes. `extent` tells which one: it is the member `sourceExtent`
// or `targetExtent`.
uint64_t GetVolume(const CopyDimensions& dimensions, uint32_t CopyDimension::* extent) {
  return std::accumulate(
      dimensions.begin(), dimensions.end(), uint64_t{1},
      [&](uint64_t volume, const CopyDimension& each) { return volume * each.*extent; });
}

// Returns the value that `member` has in each dimension, or `missing` for dimensions that don't
// exist.
Vector GetVector(const CopyDimensions& dimensions, uint32_t CopyDimension::* member,
                 uint32_t missing) {
  Vector values;
  values.fill(missing);
  for (size_t i = 0; i < dimensions.size(); ++i) values[i] = dimensions[i].*member;
  return values;
}

// The sizes in bytes of a whole row of a buffer, of a slice, which consists of rows, and of a group
// of slices (`third`). If a copy has only two dimensions after merging, `third` is 0. If it has
// only one, `slice` is 0, too.
struct Pitches {
  uint32_t row = 0, slice = 0, third = 0;
};

// Returns the pitches of a buffer. `dimensions` begins with the innermost one, in bytes. `extent`
// tells which buffer is meant: it is the member `sourceExtent` or `targetExtent`.
Pitches GetPitches(const CopyDimensions& dimensions, uint32_t CopyDimension::* extent) {
  Pitches pitches;
  if (dimensions.size() > 0) pitches.row = dimensions[0].*extent;
  if (dimensions.size() > 1) pitches.slice = pitches.row * dimensions[1].*extent;
  if (dimensions.size() > 2) pitches.third = pitches.slice * dimensions[2].*extent;
  return pitches;
}

// Returns whether the GLSU, the KIPU's own copy unit, can do this copy. Both buffers must have less
// than 64 MB.
bool FitsGLSU(const CopyDimensions& dimensions) {
  constexpr uint64_t kMaxBytes = 64 << 20;
  return GetVolume(dimensions, &CopyDimension::sourceExtent) < kMaxBytes &&
         GetVolume(dimensions, &CopyDimension::targetExtent) < kMaxBytes;
}

// Where a copied block lies in the source or in the target of a copy, both of which are images. The
// arrays have the form that the runtime's command expects: the innermost dimension comes first.
// Columns and pitches are counted in bytes.
struct BlockInImage {
  // `offset` is where the copied block begins in the buffer. `block` and `bufferShape` are the
  // extents of both. All have the dimensions NHWC.
  BlockInImage(Extents offset, Extents block, Extents bufferShape, uint32_t pixelBytes) {
    enum { kN, kH, kW };
    const uint32_t rowBytes = bufferShape[kW] * pixelBytes;
    const uint32_t imageBytes = bufferShape[kH] * rowBytes;
    const uint32_t batchBytes = bufferShape[kN] * imageBytes;
    pitches = {rowBytes, imageBytes, batchBytes, 0};
    origin = {offset[kW] * pixelBytes, uint32_t(offset[kH]), uint32_t(offset[kN]), 0};
    region = {block[kW] * pixelBytes, uint32_t(block[kH]), uint32_t(block[kN]), 1};
  }
  // Returns a description of this block for the command. `image` has the buffer in which the block
  // lies. The description has pointers to this object, which must exist until the command is
  // recorded.
  CopyArgbCommand::Side MakeSide(const MemoryObject& image) const {
    return {GetBuffer(image), origin.data(), region.data(), pitches.data()};
  }

  Vector origin, region, pitches;
};

// Returns whether the copy takes whole pixels of an image with three channels to a buffer with four
// channels. The runtime has a command of its own for that.
bool IsCopyToArgb(const DmaCopyOp& copy) {
  const auto hasChannels = [](Extents image, int32_t channels) {
    return image.size() == 4 && image.back() == channels;
  };
  return hasChannels(copy.srcPitch, kRGBChannels) && hasChannels(copy.dstPitch, kARGBChannels) &&
         hasChannels(copy.copyShape, kRGBChannels) && copy.dstOffset.back() == 0;
}

// Returns whether all shapes of a copy between images have four dimensions. Logs an error if not.
bool HasImageShapes(const DmaCopyOp& copy) {
  const size_t rank = copy.copyShape.size();
  if (copy.srcShape.size() != rank || copy.dstShape.size() != rank) {
    // In this message, "target" means the copied block.
    return Fail("CopyRGB2ARGB: error, in compatible dimension between src {}, dst {} and target {}",
                copy.srcShape.size(), copy.dstShape.size(), rank);
  }
  return rank == 4 ||
         Fail("CopyRGB2ARGB: error, shape dimension should be 4, now is {}", copy.dstShape.size());
}

// Calls clBatchCopyBufferAdvanceVYK, which adds a command to a batch. Despite the name, that can
// also be a fill, not only a copy. The command waits for the events `waits`. `done` gets the event
// that tells when it has finished.
Status BatchCopyBufferAdvance(ClBatch& batch, BatchCommand code, const void* command,
                              const std::vector<BatchEvent>& waits, const std::string& name,
                              ClBatchEvent*& done) {
  std::vector<ClBatchEvent*> handles;
  for (const BatchEvent& each : waits) handles.push_back(each.get());
  // The runtime expects nullptr for an empty list or name.
  return clBatchCopyBufferAdvanceVYK(&batch, code, command, handles.size(),
                                     handles.empty() ? nullptr : handles.data(), &done,
                                     name.empty() ? nullptr : name.c_str());
}

}  // namespace

TileCommands::TileCommands(ClBatch& batch, MemoryController& memory,
                           std::vector<std::string>* names)
    : batch_(batch),
      memory_(memory),
      forceGLSU_(tuning::kKIPUForceGLSUCopy.Get()),
      enableArgb_(tuning::kKIPUEnableARGB.Get()),
      padType_(tuning::kKIPUBEPadType.Get()),
      names_(names) {}

// Records a command, such as a copy or a fill, in the batch, the runtime's list of commands. `code`
// is the kind of command, and `command` has its parameters. The command waits for the events
// `waits`. Its own event then replaces the content of `done`, which can be the same list as
// `waits`.
Status TileCommands::RecordCommand(BatchCommand code, const void* command, const std::string& name,
                                   const std::vector<BatchEvent>& waits,
                                   std::vector<BatchEvent>& done) {
  ClBatchEvent* event = nullptr;
  const Status status = BatchCopyBufferAdvance(batch_, code, command, waits, name, event);
  if (status != kSuccess) return status;
  done = {Own(event)};
  if (names_) names_->push_back(name);
  return kSuccess;
}

// Records a command that copies a block to another buffer, or to another place in the same buffer.
// It waits for the events `waits`, and its own event replaces the content of `done`. Returns false
// and logs the reason on failure.
bool TileCommands::CopyRectVYK(const RectCopy& copy, const std::vector<BatchEvent>& waits,
                               std::vector<BatchEvent>& done) {
  const auto& [source, target, block, elementBytes, name, prefersGLSU] = copy;
  if (source.pitch.size() != block.size() || target.pitch.size() != block.size()) {
    return Fail("CopyRectVYK: error, in compatible dimension between src {}, dst {} and target {}",
                source.pitch.size(), target.pitch.size(), block.size());
  }

  // A command has only four dimensions, so merge as many as possible.
  CopyDimensions dimensions =
      MergeDimensions(block, {source.pitch, source.offset}, {target.pitch, target.offset});
  if (dimensions.size() > kMaxRank) {
    return Fail("CopyRectVYK() can supprt dimension within 4 only({})!", dimensions.size());
  }

  // The command counts the innermost dimension in bytes, and has it first.
  CountInSmallerUnit(dimensions.back(), elementBytes);
  std::reverse(dimensions.begin(), dimensions.end());

  // Where the block begins in both buffers, and how large it is. The command only has pointers to
  // these arrays, so they must exist until it is recorded.
  const Vector sourceOrigin = GetVector(dimensions, &CopyDimension::sourceOrigin, /*missing=*/0),
               targetOrigin = GetVector(dimensions, &CopyDimension::targetOrigin, /*missing=*/0),
               region = GetVector(dimensions, &CopyDimension::count, /*missing=*/1);

  // The distances in bytes from one row or slice of a buffer to the next.
  const Pitches sourcePitches = GetPitches(dimensions, &CopyDimension::sourceExtent),
                targetPitches = GetPitches(dimensions, &CopyDimension::targetExtent);

  CopyRectCommand command;
  command.mode =
      prefersGLSU && FitsGLSU(dimensions) ? CopyRectCommand::kByGLSU : CopyRectCommand::kByDMA;
  command.source = GetBuffer(source.memory);
  command.target = GetBuffer(target.memory);
  command.sourceOrigin = sourceOrigin.data();
  command.targetOrigin = targetOrigin.data();
  command.region = region.data();
  command.sourceRowPitch = sourcePitches.row;
  command.sourceSlicePitch = sourcePitches.slice;
  command.sourceThirdPitch = sourcePitches.third;
  command.targetRowPitch = targetPitches.row;
  command.targetSlicePitch = targetPitches.slice;
  command.targetThirdPitch = targetPitches.third;
  const Status status = RecordCommand(kCopyRect, &command, name, waits, done);
  return status == kSuccess || Fail("CopyRectVYK fail {}", status);
}

// Records a command that copies a block of an image with three channels to an image with four. The
// command waits for the events `waits`, and its own event replaces the content of `copy.done`.
// Returns false and logs the reason on failure.
bool TileCommands::CopyRGB2ARGB(DmaCopyOp& copy, const MemoryObject& source,
                                const MemoryObject& target, const std::vector<BatchEvent>& waits) {
  if (!HasImageShapes(copy)) return false;
  // Where the block lies in both images. `command` has pointers to these two objects.
  const BlockInImage sourceBlock(copy.srcOffset, copy.copyShape, copy.srcPitch,
                                 /*pixelBytes=*/kRGBChannels * copy.elementBytes);
  const BlockInImage targetBlock(copy.dstOffset, copy.copyShape, copy.dstPitch,
                                 /*pixelBytes=*/kARGBChannels * copy.elementBytes);
  CopyArgbCommand command;
  command.elementBytes = copy.elementBytes;
  command.source = sourceBlock.MakeSide(source);
  command.target = targetBlock.MakeSide(target);
  const Status status = RecordCommand(kCopyArgb, &command, copy.name, waits, copy.done);
  return status == kSuccess || Fail("CopyRGB2ARGB fail {}", status);
}

// Records the command for a copy, which waits for the events `waits`. `copy.done` gets the
// command's own event. Returns false and logs the reason on failure.
bool TileCommands::Emit(DmaCopyOp& copy, std::vector<BatchEvent> waits) {
  const MemoryObject source = memory_.GetMemoryObject(copy.srcHandle, /*offset=*/0);
  const MemoryObject target = memory_.GetMemoryObject(copy.dstHandle, /*offset=*/0);

  // A copy from three channels to four has a command of its own, which a setting can switch off.
  if (enableArgb_ && IsCopyToArgb(copy)) return CopyRGB2ARGB(copy, source, target, waits);

  // The KIPU's own copy unit, the GLSU, should copy the rows that a tile keeps for the next one. If
  // `forceGLSU_` is set, which is the default, the GLSU is preferred for whatever is copied here.
  const bool copiesKeptRows =
      copy.copyKind == DmaCopyOp::kSave || copy.copyKind == DmaCopyOp::kLoad;
  return CopyRectVYK({.source = {source, copy.srcPitch, copy.srcOffset},
                      .target = {target, copy.dstPitch, copy.dstOffset},
                      .block = copy.copyShape,
                      .elementBytes = copy.elementBytes,
                      .name = copy.name,
                      .prefersGLSU = forceGLSU_ || copiesKeptRows},
                     waits, copy.done);
}

// Returns whether DMA should fill the border around the data in this buffer. Otherwise, the KIPU's
// own copy unit, the GLSU, should do it. `padType` is the setting for that, a PadUnit.
static bool IsPaddedByDMA(int64_t padType, const MemoryObject& memory) {
  const bool isInDram = memory.memoryType == MemoryObject::kDram;
  return padType == kPadByDMA || (padType == kPadByMemory && isInDram);
}

// Records the commands that fill the border around the data in a buffer: with a constant, or with
// copies of the data's rows. The first command waits for the events `waits`, and `pad.done` gets
// the event of the last one. Returns false and logs the reason on failure.
bool TileCommands::Emit(PadOp& pad, std::vector<BatchEvent> waits) {
  if (pad.padMode >= kPadModeCount) {
    return Fail("[KIPU Backend flow] Not supported padding mode: {}", pad.padMode);
  }
  const MemoryObject memory = memory_.GetMemoryObject(pad.handle, /*offset=*/0);
  const bool usesDMA = IsPaddedByDMA(padType_, memory);

  // The commands run one after the other: each waits for the events `latest`, which are then
  // replaced by its own event.
  std::vector<BatchEvent> latest = std::move(waits);
  const bool isConstant = pad.padMode == kPadWithValue || pad.padMode == kPadWithZeroPoint;
  const bool isRecorded = isConstant ? FillBorder(pad, memory, usesDMA, latest)
                                     : CopyBorder(pad, memory, usesDMA, latest);
  pad.done = std::move(latest);
  return isRecorded;
}

// Returns which row of the data is copied to row `k` of the border. Both are counted from the line
// where data and border meet. `isBefore` tells that the border is in front of the data. The
// examples show the rows a to d with a border of three rows on both sides.
static int32_t GetRepeatedRow(uint32_t padMode, bool isBefore, int32_t k) {
  switch (padMode) {
    case kPadWithEdge:  // a a a | a b c d | d d d
      return 0;
    case kPadSymmetric:  // c b a | a b c d | d c b
      return k;
    case kPadReflected:  // d c b | a b c d | c b a
      return k + 1;
    case kPadReflectedStart:  // d c b | a b c d | d d d
      return isBefore ? k + 1 : 0;
    default:  // kPadAlternating: b a b | a b c d | c d c
      return k % 2 == 0 ? 1 : 0;
  }
}

// Fills a border with copies of the data's rows, for example mirrored ones. Records a command for
// each row of the border. The first command waits for the events `latest`, and each further one
// waits for the command before it. In the end, `latest` has the event of the last command. Returns
// false and logs the reason on failure.
bool TileCommands::CopyBorder(const PadOp& pad, const MemoryObject& memory, bool usesDMA,
                              std::vector<BatchEvent>& latest) {
  // Fill the border in one dimension after the other. In an image, for example, first copy rows to
  // the border above and below the data. Then copy columns to the border on the left and right.
  // These columns include the border above and below, so the corners are filled, too.
  for (size_t d = 0; d < pad.padding.size(); ++d) {
    const auto [before, after] = pad.padding[d];
    for (const bool isBefore : {true, false}) {
      const int32_t rowCount = isBefore ? before : after;
      for (int32_t i = 0; i < rowCount; ++i) {
        const BorderRow row = {.dimension = d, .isBefore = isBefore, .index = i};
        if (!CopyBorderRow(pad, memory, row, usesDMA, /*waits=*/latest, /*done=*/latest)) {
          return false;
        }
      }
    }
  }
  return true;
}

// Returns the first and the last row of the data within a border. For example, the data and its
// border fill the rows 0 to 9 of the buffer, and the border has 2 rows on each side. The result is
// then {2, 7}.
static std::pair<int32_t, int32_t> GetDataRows(const PadOp& pad, size_t dimension) {
  const auto [before, after] = pad.padding[dimension];
  const int32_t begin = pad.dataOffset[dimension], end = begin + pad.regionShape[dimension];
  return {begin + before, end - after - 1};
}

// Records a command that copies a row of the data to a row of the border. A row is one step along a
// dimension, with the buffer's whole extent in all others. The command waits for the events
// `waits`, and its own event replaces the content of `done`. Returns false and logs the reason on
// failure.
bool TileCommands::CopyBorderRow(const PadOp& pad, const MemoryObject& memory, const BorderRow& row,
                                 bool usesDMA, const std::vector<BatchEvent>& waits,
                                 std::vector<BatchEvent>& done) {
  // Find out which row of the buffer is copied (`dataRow`), and to which row (`borderRow`). Both
  // `repeatedRow` and `row.index` count from the line where data and border meet. For example, the
  // border has the rows 0 and 1 of the buffer, and the data begins with row 2. Then `repeatedRow` 0
  // stands for row 2 of the buffer, and `row.index` 0 for row 1.
  const size_t d = row.dimension;
  const auto [firstRow, lastRow] = GetDataRows(pad, d);
  const int32_t repeatedRow = GetRepeatedRow(pad.padMode, row.isBefore, row.index);
  int32_t borderRow = 0, dataRow = 0;
  if (row.isBefore) {
    borderRow = firstRow - 1 - row.index;
    dataRow = firstRow + repeatedRow;
  } else {
    borderRow = lastRow + 1 + row.index;
    dataRow = lastRow - repeatedRow;
  }
  if (dataRow < firstRow || dataRow > lastRow) {
    return Fail("[KIPU Backend flow] {}: a border repeats more than {} rows", pad.name,
                lastRow - firstRow + 1);
  }

  TileExtents rowShape = pad.pitch;
  rowShape[d] = 1;
  TileExtents sourceOffset(rowShape.size()), targetOffset(rowShape.size());
  sourceOffset[d] = dataRow;
  targetOffset[d] = borderRow;
  return CopyRectVYK(
      {.source = {memory, pad.pitch, sourceOffset},
       .target = {memory, pad.pitch, targetOffset},
       .block = rowShape,
       .elementBytes = pad.elementBytes,
       .name = fmt::format("{}_D{}_{}{}", pad.name, d, row.isBefore ? "L" : "R", row.index),
       .prefersGLSU = !usesDMA},
      waits, done);
}

// Returns the element that consists of the low bytes of `value`, repeated until there are 4 bytes.
static std::array<uint8_t, 4> RepeatElement(int32_t value, uint32_t elementBytes) {
  std::array<uint8_t, 4> bytes;
  for (size_t i = 0; i < bytes.size(); ++i) {
    const size_t byteOfElement = i % elementBytes;
    bytes[i] = static_cast<uint32_t>(value) >> (byteOfElement * 8);
  }
  return bytes;
}

// Fills a border with a constant: with the element `padValue`, or with the zero point of the
// tensor. Records a command for each side of the border. The first command waits for the events
// `latest`, and each further one waits for the command before it. In the end, `latest` has the
// event of the last command. Returns false and logs the reason on failure.
bool TileCommands::FillBorder(const PadOp& pad, const MemoryObject& memory, bool usesDMA,
                              std::vector<BatchEvent>& latest) {
  const uint32_t elementBytes = pad.elementBytes;
  if (pad.quant.perChannel) {
    return Fail("Fill4DBufferVYK fail: Don't support per channel quant");
  }
  if (elementBytes != 1 && elementBytes != 2 && elementBytes != 4) {
    return Fail("Fill4DBufferVYK fail: Don't support element size ({}) padding.", elementBytes);
  }
  const size_t rank = pad.pitch.size();
  if (rank > kMaxRank) return Fail("Fill4DBufferVYK fail: Don't support {} dimensions", rank);

  const int32_t value = pad.padMode == kPadWithValue ? pad.padValue : pad.quant.zeroPoints.at(0);
  const std::array<uint8_t, 4> pattern = RepeatElement(value, elementBytes);
  FillCommand command;
  command.buffer = GetBuffer(memory);
  command.pattern = pattern.data();
  command.rowPitch = pad.pitch.back() * elementBytes;
  command.slicePitch = command.rowPitch * (rank > 1 ? pad.pitch[rank - 2] : 1);
  command.thirdPitch = command.slicePitch * (rank > 2 ? pad.pitch[rank - 3] : 1);

  // The border has two parts in each dimension, in front of the data and behind it.
  struct Part {
    const char* side;
    int32_t begin, extent;
  };
  for (size_t dimension = 0; dimension < pad.padding.size(); ++dimension) {
    const auto [before, after] = pad.padding[dimension];
    const int32_t begin = pad.dataOffset[dimension], end = begin + pad.regionShape[dimension];
    for (const Part& part : {Part{"L", begin, before}, Part{"R", end - after, after}}) {
      if (part.extent == 0) continue;

      // Fill this part of the border. Along `dimension`, the part is `part.extent` wide. Along all
      // other dimensions, it is as wide as the whole region, that is, the data with its border.
      // Despite its name, `dataOffset` is where this region begins. The command needs the innermost
      // dimension first, and counts it in bytes.
      Vector origin = {0, 0, 0, 0}, region = {1, 1, 1, 1};
      for (size_t d = 0; d < rank; ++d) {
        origin[rank - 1 - d] = d == dimension ? part.begin : pad.dataOffset[d];
        region[rank - 1 - d] = d == dimension ? part.extent : pad.regionShape[d];
      }
      origin[0] *= elementBytes;
      region[0] *= elementBytes;
      command.origin = origin.data();
      command.region = region.data();

      // If DMA is chosen for borders, the command may write 4 bytes at a time.
      const bool fillsWords = usesDMA && region[0] % pattern.size() == 0;
      command.mode = fillsWords ? FillCommand::kByWord : FillCommand::kByElement;
      command.patternSize = fillsWords ? pattern.size() : elementBytes;
      const std::string name = fmt::format("{}_D{}_{}_SZ_{}x{}x{}x{}", pad.name, dimension,
                                           part.side, region[3], region[2], region[1], region[0]);
      const Status status = RecordCommand(kFill, &command, name, /*waits=*/latest, /*done=*/latest);
      if (status != kSuccess) return Fail("Fill4DBufferVYK fail {}", status);
    }
  }
  return true;
}

}  // namespace quiren::kipu
