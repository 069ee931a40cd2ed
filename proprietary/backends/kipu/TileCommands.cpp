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

// The position or the extents of a block, as the runtime's commands have them: the innermost
// dimension comes first, and is counted in bytes.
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

// Multiplies all extents and positions of a dimension by `factor`. This is necessary when its steps
// become smaller, for example bytes instead of elements.
void Multiply(CopyDimension& dimension, uint32_t factor) {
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
// one. If the copy takes all of a dimension in both buffers, that is merged into the one around it,
// unless the result would be too large: a copy of 5 whole rows of 8 elements becomes one dimension
// of 40.
CopyDimensions MergeDimensions(Extents block, const BufferPart& source, const BufferPart& target) {
  CopyDimensions dimensions;
  for (size_t i = 0; i < block.size(); ++i) {
    // The pitch of a buffer is its whole extent, of which the copy takes `block[i]`.
    const CopyDimension dimension = {.sourceExtent = uint32_t(source.pitch[i]),
                                     .targetExtent = uint32_t(target.pitch[i]),
                                     .sourceOrigin = uint32_t(source.offset[i]),
                                     .targetOrigin = uint32_t(target.offset[i]),
                                     .count = uint32_t(block[i])};
    if (!dimensions.empty() && CanMerge(/*outer=*/dimensions.back(), /*inner=*/dimension)) {
      Multiply(dimensions.back(), dimension.count);
    } else {
      dimensions.push_back(dimension);
    }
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

// The distances in bytes from one row, slice or larger part of a buffer to the next. Those of
// dimensions that the buffer doesn't have are 0.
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

// One side of a copy from an image with three channels to one with four, in the form of the
// runtime's command: the innermost dimension comes first, and columns are counted in bytes. The
// command only has pointers to these arrays.
struct ImageSide {
  // `offset` is where the copied block begins in the buffer. `block` and `bufferShape` are the
  // extents of both. All have the dimensions NHWC.
  ImageSide(Extents offset, Extents block, Extents bufferShape, uint32_t pixelBytes) {
    enum { kN, kH, kW };
    const uint32_t rowBytes = bufferShape[kW] * pixelBytes;
    const uint32_t imageBytes = bufferShape[kH] * rowBytes;
    const uint32_t batchBytes = bufferShape[kN] * imageBytes;
    pitches = {rowBytes, imageBytes, batchBytes, 0};
    origin = {offset[kW] * pixelBytes, uint32_t(offset[kH]), uint32_t(offset[kN]), 0};
    region = {block[kW] * pixelBytes, uint32_t(block[kH]), uint32_t(block[kN]), 1};
  }
  // Returns pointers to this object, which must exist until the command is recorded.
  CopyArgbCommand::Side GetPointers(const MemoryObject& memory) const {
    return {GetBuffer(memory), origin.data(), region.data(), pitches.data()};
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
// is the kind of command, and `command` has its parameters. The command waits for `events`. Its own
// event then takes their place, so that the next command can wait for this one. This function is
// named after the runtime's, which records fills, too.
Status TileCommands::BatchCopyBufferAdvance(BatchCommand code, const void* command,
                                            const std::string& name,
                                            std::vector<BatchEvent>& events) {
  std::vector<ClBatchEvent*> waits;
  for (const BatchEvent& each : events) waits.push_back(each.get());
  ClBatchEvent* event = nullptr;
  const Status status = clBatchCopyBufferAdvanceVYK(&batch_, code, command, waits.size(),
                                                    waits.empty() ? nullptr : waits.data(), &event,
                                                    name.empty() ? nullptr : name.c_str());
  if (status != kSuccess) return status;
  events = {Own(event)};
  if (names_) names_->push_back(name);
  return kSuccess;
}

// Records a command that copies a block from one buffer to another. With `forceGLSU`, the KIPU's
// own copy unit, the GLSU, copies instead of DMA if it can. The command waits for `events`, and its
// own event takes their place. Returns false and logs the reason on failure.
bool TileCommands::CopyRectVYK(const Side& source, const Side& target, Extents block,
                               uint32_t elementBytes, const std::string& name, bool forceGLSU,
                               std::vector<BatchEvent>& events) {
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
  Multiply(dimensions.back(), elementBytes);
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
      forceGLSU && FitsGLSU(dimensions) ? CopyRectCommand::kByGLSU : CopyRectCommand::kByDMA;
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
  const Status status = BatchCopyBufferAdvance(kCopyRect, &command, name, events);
  return status == kSuccess || Fail("CopyRectVYK fail {}", status);
}

// Records a command that copies an image with three channels to a buffer with four. Before the
// call, `copy.done` has the events that the command must wait for. Afterwards, it has the command's
// own event. Returns false and logs the reason on failure.
bool TileCommands::CopyRGB2ARGB(DmaCopyOp& copy, const MemoryObject& source,
                                const MemoryObject& target) {
  const TileExtents& block = copy.copyShape;
  // In this message, "target" means the copied block, not the buffer `target`.
  if (copy.srcShape.size() != block.size() || copy.dstShape.size() != block.size()) {
    return Fail("CopyRGB2ARGB: error, in compatible dimension between src {}, dst {} and target {}",
                copy.srcShape.size(), copy.dstShape.size(), block.size());
  }
  if (block.size() != 4) {
    return Fail("CopyRGB2ARGB: error, shape dimension should be 4, now is {}",
                copy.dstShape.size());
  }

  // Bring both sides into the form that the command needs. It only points to them, so they must
  // exist until it is recorded.
  const uint32_t sourcePixelBytes = kRGBChannels * copy.elementBytes;
  const uint32_t targetPixelBytes = kARGBChannels * copy.elementBytes;
  const ImageSide sourceSide(copy.srcOffset, block, copy.srcPitch, sourcePixelBytes);
  const ImageSide targetSide(copy.dstOffset, block, copy.dstPitch, targetPixelBytes);
  CopyArgbCommand command;
  command.elementBytes = copy.elementBytes;
  command.source = sourceSide.GetPointers(source);
  command.target = targetSide.GetPointers(target);
  // This replaces the events in `copy.done` by the command's own event.
  const Status status = BatchCopyBufferAdvance(kCopyArgb, &command, copy.name, copy.done);
  return status == kSuccess || Fail("CopyRGB2ARGB fail {}", status);
}

// Records the command for a copy, which waits for the events `waits`. `copy.done` gets the
// command's own event. Returns false and logs the reason on failure.
bool TileCommands::Emit(DmaCopyOp& copy, std::vector<BatchEvent> waits) {
  const MemoryObject source = memory_.GetMemoryObject(copy.srcHandle, /*offset=*/0);
  const MemoryObject target = memory_.GetMemoryObject(copy.dstHandle, /*offset=*/0);

  // The functions below expect the events to wait for in `copy.done`, and replace them by the
  // command's own event.
  copy.done = std::move(waits);
  if (enableArgb_ && IsCopyToArgb(copy)) return CopyRGB2ARGB(copy, source, target);

  // Rows that a tile keeps for the next one should be copied by the KIPU's own copy unit, the GLSU.
  // A setting can ask for that in all other copies, too.
  const bool copiesKeptRows =
      copy.copyKind == DmaCopyOp::kSave || copy.copyKind == DmaCopyOp::kLoad;
  const bool forceGLSU = forceGLSU_ || copiesKeptRows;
  return CopyRectVYK({source, copy.srcPitch, copy.srcOffset},
                     {target, copy.dstPitch, copy.dstOffset}, copy.copyShape, copy.elementBytes,
                     copy.name, forceGLSU, copy.done);
}

// Returns whether DMA should copy to a border in this buffer, and not the KIPU's own copy unit, the
// GLSU. `padType` is the setting for that, a PadUnit.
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

  // The functions below expect the events to wait for in `pad.done`, and replace them by the event
  // of the last command.
  pad.done = std::move(waits);

  // If DMA is chosen, a constant may be written 4 bytes at a time, and otherwise only element by
  // element.
  const bool isConstant = pad.padMode == kPadWithValue || pad.padMode == kPadWithZeroPoint;
  if (isConstant) return FillBorder(pad, memory, /*mayFillWords=*/usesDMA);

  // Without DMA, the KIPU's own copy unit, the GLSU, should copy the rows.
  return CopyBorder(pad, memory, /*forceGLSU=*/!usesDMA);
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

// Fills a border with copies of the data's rows, for example mirrored ones. A row is one step along
// a dimension, with the buffer's whole extent in all others. The dimensions are filled one after
// the other, so that later ones also copy the border of earlier ones into the corners.
bool TileCommands::CopyBorder(PadOp& pad, const MemoryObject& memory, bool forceGLSU) {
  for (size_t d = 0; d < pad.padding.size(); ++d) {
    // The data lies between the two parts of the border. For example, a region of 10 rows from row
    // 0 on, with a border of 2 rows on each side, has data in the rows 2 to 7.
    const auto [before, after] = pad.padding[d];
    const int32_t rowCount = pad.regionShape[d] - before - after;
    const int32_t firstRow = pad.dataOffset[d] + before;
    const int32_t lastRow = firstRow + rowCount - 1;

    TileExtents rowShape = pad.pitch;
    rowShape[d] = 1;
    TileExtents sourceOffset(rowShape.size()), targetOffset(rowShape.size());
    const auto copyRow = [&](int32_t dataRow, int32_t borderRow, const std::string& name) {
      if (dataRow < firstRow || dataRow > lastRow) {
        return Fail("[KIPU Backend flow] {}: a border repeats more than {} rows", pad.name,
                    rowCount);
      }
      sourceOffset[d] = dataRow;
      targetOffset[d] = borderRow;
      return CopyRectVYK({memory, pad.pitch, sourceOffset}, {memory, pad.pitch, targetOffset},
                         rowShape, pad.elementBytes, name, forceGLSU, pad.done);
    };

    // Fill both parts from the data outwards: in the example, the rows 1 and 0, and then 8 and 9.
    // `distance` tells how far the copied row lies from the outermost row of the data.
    for (int32_t k = 0; k < before; ++k) {
      const int32_t distance = GetRepeatedRow(pad.padMode, /*isBefore=*/true, k);
      const int32_t dataRow = firstRow + distance;
      const int32_t borderRow = firstRow - 1 - k;
      if (!copyRow(dataRow, borderRow, fmt::format("{}_D{}_L{}", pad.name, d, k))) return false;
    }
    for (int32_t k = 0; k < after; ++k) {
      const int32_t distance = GetRepeatedRow(pad.padMode, /*isBefore=*/false, k);
      const int32_t dataRow = lastRow - distance;
      const int32_t borderRow = lastRow + 1 + k;
      if (!copyRow(dataRow, borderRow, fmt::format("{}_D{}_R{}", pad.name, d, k))) return false;
    }
  }
  return true;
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
// tensor. `mayFillWords` allows commands that write 4 bytes at a time. Returns false and logs the
// reason on failure.
bool TileCommands::FillBorder(PadOp& pad, const MemoryObject& memory, bool mayFillWords) {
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

      // In all other dimensions, the part covers the data and its border, which together begin at
      // `dataOffset`. The command needs the innermost dimension first, and counts it in bytes.
      Vector origin = {0, 0, 0, 0}, region = {1, 1, 1, 1};
      for (size_t d = 0; d < rank; ++d) {
        origin[rank - 1 - d] = d == dimension ? part.begin : pad.dataOffset[d];
        region[rank - 1 - d] = d == dimension ? part.extent : pad.regionShape[d];
      }
      origin[0] *= elementBytes;
      region[0] *= elementBytes;
      command.origin = origin.data();
      command.region = region.data();

      const bool fillsWords = mayFillWords && region[0] % pattern.size() == 0;
      command.mode = fillsWords ? FillCommand::kByWord : FillCommand::kByElement;
      command.patternSize = fillsWords ? pattern.size() : elementBytes;
      const std::string name = fmt::format("{}_D{}_{}_SZ_{}x{}x{}x{}", pad.name, dimension,
                                           part.side, region[3], region[2], region[1], region[0]);
      const Status status = BatchCopyBufferAdvance(kFill, &command, name, pad.done);
      if (status != kSuccess) return Fail("Fill4DBufferVYK fail {}", status);
    }
  }
  return true;
}

}  // namespace quiren::kipu
