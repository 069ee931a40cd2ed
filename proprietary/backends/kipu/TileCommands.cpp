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
constexpr uint32_t CopyDimension::* kMembers[] = {
    &CopyDimension::sourceExtent, &CopyDimension::targetExtent, &CopyDimension::sourceOrigin,
    &CopyDimension::targetOrigin, &CopyDimension::count};

using CopyDimensions = llvm::SmallVector<CopyDimension, kMaxRank>;

// Returns the dimensions of a copy with the extents `block`, as few as possible, from the outermost
// to the innermost one. The other arguments have the extents of both buffers, and where in them the
// block begins.
CopyDimensions MergeDimensions(Extents block, Extents sourcePitch, Extents sourceOffset,
                               Extents targetPitch, Extents targetOffset) {
  constexpr uint64_t kMaxExtent = 65534;  // of a merged dimension
  CopyDimensions dimensions;
  for (size_t i = 0; i < block.size(); ++i) {
    const CopyDimension inner = {uint32_t(sourcePitch[i]), uint32_t(targetPitch[i]),
                                 uint32_t(sourceOffset[i]), uint32_t(targetOffset[i]),
                                 uint32_t(block[i])};
    // If the block takes all of this dimension in both buffers, there are no gaps. So the dimension
    // can be merged into the one outside of it, unless that becomes too large.
    const bool isWhole = inner.sourceExtent == inner.count && inner.targetExtent == inner.count;
    const bool canMerge = !dimensions.empty() && isWhole &&
                          uint64_t{dimensions.back().sourceExtent} * inner.count <= kMaxExtent &&
                          uint64_t{dimensions.back().targetExtent} * inner.count <= kMaxExtent;
    if (canMerge) {
      for (const auto member : kMembers) dimensions.back().*member *= inner.count;
    } else {
      dimensions.push_back(inner);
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

// Returns the size in bytes of the `count` innermost dimensions, or 0 if there are fewer.
uint32_t GetPitch(const CopyDimensions& dimensions, uint32_t CopyDimension::* extent,
                  size_t count) {
  if (count > dimensions.size()) return 0;
  uint32_t pitch = 1;
  for (size_t i = 0; i < count; ++i) pitch *= dimensions[i].*extent;
  return pitch;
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

// Records a command of the kind `code` in the batch, the runtime's list of commands. `command` has
// its parameters. The command waits for the events `waits_`. Its own event becomes the only one in
// `waits_`, so that the next command waits for this one.
Status TileCommands::BatchCopyBufferAdvance(BatchCommand code, const void* command,
                                            const std::string& name) {
  std::vector<ClBatchEvent*> waits;
  for (const BatchEvent& event : waits_) waits.push_back(event.get());
  ClBatchEvent* event = nullptr;
  const Status status = clBatchCopyBufferAdvanceVYK(&batch_, code, command, waits.size(),
                                                    waits.empty() ? nullptr : waits.data(), &event,
                                                    name.empty() ? nullptr : name.c_str());
  if (status != kSuccess) return status;
  waits_ = {Own(event)};
  if (names_) names_->push_back(name);
  return kSuccess;
}

// Records a command that copies a block from one buffer to another. Returns false and logs the
// reason on failure.
bool TileCommands::CopyRectVYK(const Side& source, const Side& target, Extents block,
                               uint32_t elementBytes, const std::string& name, bool forceGLSU) {
  if (source.pitch.size() != block.size() || target.pitch.size() != block.size()) {
    return Fail("CopyRectVYK: error, in compatible dimension between src {}, dst {} and target {}",
                source.pitch.size(), target.pitch.size(), block.size());
  }

  // A command has only four dimensions, so merge as many as possible.
  CopyDimensions dimensions =
      MergeDimensions(block, source.pitch, source.offset, target.pitch, target.offset);
  if (dimensions.size() > kMaxRank) {
    return Fail("CopyRectVYK() can supprt dimension within 4 only({})!", dimensions.size());
  }

  // The command counts the innermost dimension in bytes, and has it first.
  for (const auto member : kMembers) dimensions.back().*member *= elementBytes;
  std::reverse(dimensions.begin(), dimensions.end());

  // The GLSU, the KIPU's own copy unit, only copies between buffers of less than 64 MB.
  constexpr uint64_t kMaxGLSUBytes = 64 << 20;
  const bool isGLSU = forceGLSU &&
                      GetVolume(dimensions, &CopyDimension::sourceExtent) < kMaxGLSUBytes &&
                      GetVolume(dimensions, &CopyDimension::targetExtent) < kMaxGLSUBytes;
  const Vector sourceOrigin = GetVector(dimensions, &CopyDimension::sourceOrigin, 0),
               targetOrigin = GetVector(dimensions, &CopyDimension::targetOrigin, 0),
               region = GetVector(dimensions, &CopyDimension::count, 1);

  // Fill in the command. A pitch is the distance, in bytes, from one row, slice or larger part to
  // the next.
  CopyRectCommand command;
  command.mode = isGLSU ? CopyRectCommand::kByGLSU : CopyRectCommand::kByDMA;
  command.source = GetBuffer(source.memory);
  command.target = GetBuffer(target.memory);
  command.sourceOrigin = sourceOrigin.data();
  command.targetOrigin = targetOrigin.data();
  command.region = region.data();
  command.sourceRowPitch = GetPitch(dimensions, &CopyDimension::sourceExtent, 1);
  command.sourceSlicePitch = GetPitch(dimensions, &CopyDimension::sourceExtent, 2);
  command.sourceThirdPitch = GetPitch(dimensions, &CopyDimension::sourceExtent, 3);
  command.targetRowPitch = GetPitch(dimensions, &CopyDimension::targetExtent, 1);
  command.targetSlicePitch = GetPitch(dimensions, &CopyDimension::targetExtent, 2);
  command.targetThirdPitch = GetPitch(dimensions, &CopyDimension::targetExtent, 3);
  const Status status = BatchCopyBufferAdvance(kCopyRect, &command, name);
  return status == kSuccess || Fail("CopyRectVYK fail {}", status);
}

// Records a command that copies an image with three channels to a buffer with four. The runtime has
// a command of its own for that. Returns false and logs the reason on failure.
bool TileCommands::CopyRGB2ARGB(const DmaCopyOp& copy, const MemoryObject& source,
                                const MemoryObject& target) {
  const TileExtents& block = copy.copyShape;
  if (copy.srcShape.size() != block.size() || copy.dstShape.size() != block.size()) {
    return Fail("CopyRGB2ARGB: error, in compatible dimension between src {}, dst {} and target {}",
                copy.srcShape.size(), copy.dstShape.size(), block.size());
  }
  if (block.size() != 4) {
    return Fail("CopyRGB2ARGB: error, shape dimension should be 4, now is {}",
                copy.dstShape.size());
  }

  // Describes one side of the copy, that is, the source or the target. The arguments have the
  // dimensions NHWC. The command needs the innermost dimension first, and counts columns in bytes.
  enum { kN, kH, kW };
  struct Vectors {
    Vectors(Extents offset, Extents block, Extents pitch, uint32_t pixelBytes)
        : origin{offset[kW] * pixelBytes, uint32_t(offset[kH]), uint32_t(offset[kN]), 0},
          region{block[kW] * pixelBytes, uint32_t(block[kH]), uint32_t(block[kN]), 1},
          pitches{pitch[kW] * pixelBytes, pitch[kH] * pitch[kW] * pixelBytes,
                  pitch[kN] * pitch[kH] * pitch[kW] * pixelBytes, 0} {}
    CopyArgbCommand::Side GetSide(const MemoryObject& memory) const {
      return {GetBuffer(memory), origin.data(), region.data(), pitches.data()};
    }
    Vector origin, region, pitches;
  };
  const Vectors from(copy.srcOffset, block, copy.srcPitch, kRGBChannels * copy.elementBytes),
      to(copy.dstOffset, block, copy.dstPitch, kARGBChannels * copy.elementBytes);
  CopyArgbCommand command;
  command.elementBytes = copy.elementBytes;
  command.source = from.GetSide(source);
  command.target = to.GetSide(target);
  const Status status = BatchCopyBufferAdvance(kCopyArgb, &command, copy.name);
  return status == kSuccess || Fail("CopyRGB2ARGB fail {}", status);
}

// Records the command for a copy. It waits for the events `waits`. Returns false and logs the
// reason on failure.
bool TileCommands::Emit(DmaCopyOp& copy, std::vector<BatchEvent> waits) {
  waits_ = std::move(waits);
  const MemoryObject source = memory_.GetMemoryObject(copy.srcHandle, 0),
                     target = memory_.GetMemoryObject(copy.dstHandle, 0);

  // An image with three channels can lie in a buffer with four. The command for that copies whole
  // pixels, so the copy must include all three channels.
  const auto isImage = [](Extents pitch, int32_t channels) {
    return pitch.size() == 4 && pitch.back() == channels;
  };
  const bool isArgb = enableArgb_ && isImage(copy.srcPitch, kRGBChannels) &&
                      isImage(copy.dstPitch, kARGBChannels) &&
                      isImage(copy.copyShape, kRGBChannels) && copy.dstOffset.back() == 0;

  // Rows that a tile keeps for the next one should be copied by the KIPU's own copy unit, the GLSU.
  const bool copiesKeptRows =
      copy.copyKind == DmaCopyOp::kSave || copy.copyKind == DmaCopyOp::kLoad;
  const bool isWritten =
      isArgb ? CopyRGB2ARGB(copy, source, target)
             : CopyRectVYK({source, copy.srcPitch, copy.srcOffset},
                           {target, copy.dstPitch, copy.dstOffset}, copy.copyShape,
                           copy.elementBytes, copy.name, forceGLSU_ || copiesKeptRows);
  copy.done = std::move(waits_);  // by now, the event of the recorded command
  return isWritten;
}

// Records the commands that fill the border around the data in a buffer: with a constant, or with
// copies of the data's rows. The first command waits for the events `waits`. Returns false and logs
// the reason on failure.
bool TileCommands::Emit(PadOp& pad, std::vector<BatchEvent> waits) {
  if (pad.padMode >= kPadModeCount) {
    return Fail("[KIPU Backend flow] Not supported padding mode: {}", pad.padMode);
  }
  waits_ = std::move(waits);
  const MemoryObject memory = memory_.GetMemoryObject(pad.handle, 0);
  const bool usesDMA = padType_ == kPadByDMA ||
                       (padType_ == kPadByMemory && memory.memoryType == MemoryObject::kDram);
  // The modes before kPadWithEdge fill the border with a constant, all others repeat rows.
  const bool isWritten = pad.padMode < kPadWithEdge
                             ? FillBorder(pad, memory, /*mayFillWords=*/usesDMA)
                             : CopyBorder(pad, memory, /*forceGLSU=*/!usesDMA);
  pad.done = std::move(waits_);  // by now, the event of the last command
  return isWritten;
}

// Returns which row of the data is copied to row `k` of the border. Both are counted from the line
// where data and border meet. `isBefore` tells that the border is in front of the data.
static int32_t GetRepeatedRow(uint32_t padMode, bool isBefore, int32_t k) {
  switch (padMode) {
    case kPadWithEdge:
      return 0;
    case kPadSymmetric:
      return k;
    case kPadReflected:
      return k + 1;
    case kPadReflectedStart:
      return isBefore ? k + 1 : 0;
    default:  // kPadAlternating
      return k % 2 == 0 ? 1 : 0;
  }
}

// Fills a border with copies of the data's rows, for example mirrored ones. Goes through the
// dimensions one after the other, and copies row by row. Here, a row is one step along the
// dimension, with the buffer's whole extent in all others. So the corners of the border are filled,
// too: a later dimension copies the border of earlier ones.
bool TileCommands::CopyBorder(const PadOp& pad, const MemoryObject& memory, bool forceGLSU) {
  for (size_t d = 0; d < pad.padding.size(); ++d) {
    const auto [before, after] = pad.padding[d];
    // In this dimension, the data consists of `extent` rows, from `first` to `last`.
    const int32_t extent = pad.regionShape[d] - before - after, first = pad.dataOffset[d] + before,
                  last = first + extent - 1;
    TileExtents row = pad.pitch, from(row.size()), to(row.size());
    row[d] = 1;
    // Copies a row of the data to row `k` of the border, which lies in front of the data or behind
    // it.
    const auto copyRow = [&](bool isBefore, int32_t k) {
      const int32_t sourceRow = GetRepeatedRow(pad.padMode, isBefore, k);
      if (sourceRow >= extent) {
        return Fail("[KIPU Backend flow] {}: a border repeats more than {} rows", pad.name, extent);
      }
      from[d] = isBefore ? first + sourceRow : last - sourceRow;
      to[d] = isBefore ? first - 1 - k : last + 1 + k;
      return CopyRectVYK({memory, pad.pitch, from}, {memory, pad.pitch, to}, row, pad.elementBytes,
                         fmt::format("{}_D{}_{}{}", pad.name, d, isBefore ? "L" : "R", k),
                         forceGLSU);
    };
    for (int32_t k = 0; k < before; ++k) {
      if (!copyRow(/*isBefore=*/true, k)) return false;
    }
    for (int32_t k = 0; k < after; ++k) {
      if (!copyRow(/*isBefore=*/false, k)) return false;
    }
  }
  return true;
}

// Fills a border with a constant: with the element `padValue`, or with the zero point of the
// tensor.
bool TileCommands::FillBorder(const PadOp& pad, const MemoryObject& memory, bool mayFillWords) {
  const uint32_t elementBytes = pad.elementBytes;
  if (pad.quant.perChannel) {
    return Fail("Fill4DBufferVYK fail: Don't support per channel quant");
  }
  if (elementBytes != 1 && elementBytes != 2 && elementBytes != 4) {
    return Fail("Fill4DBufferVYK fail: Don't support element size ({}) padding.", elementBytes);
  }
  const size_t rank = pad.pitch.size();
  if (rank > kMaxRank) return Fail("Fill4DBufferVYK fail: Don't support {} dimensions", rank);

  // Repeats the element until the pattern has 4 bytes. The low bytes of `value` are the element,
  // and come first in memory.
  const int32_t value = pad.padMode == kPadWithValue ? pad.padValue : pad.quant.zeroPoints.at(0);
  std::array<uint8_t, 4> pattern;
  for (size_t i = 0; i < pattern.size(); ++i) pattern[i] = uint32_t(value) >> i % elementBytes * 8;

  FillCommand command;
  command.buffer = GetBuffer(memory);
  command.pattern = pattern.data();
  command.rowPitch = pad.pitch.back() * elementBytes;
  command.slicePitch = command.rowPitch * (rank > 1 ? pad.pitch[rank - 2] : 1);
  command.thirdPitch = command.slicePitch * (rank > 2 ? pad.pitch[rank - 3] : 1);

  // Fills the border on one side of the data. Along `dimension`, it begins at `offset` and has
  // `extent` elements.
  const auto fill = [&](size_t dimension, const char* side, int32_t offset, int32_t extent) {
    if (extent == 0) return true;
    Vector origin = {0, 0, 0, 0}, region = {1, 1, 1, 1};
    for (size_t d = 0; d < rank; ++d) {
      origin[rank - 1 - d] = d == dimension ? offset : pad.dataOffset[d];
      region[rank - 1 - d] = d == dimension ? extent : pad.regionShape[d];
    }
    origin[0] *= elementBytes;
    region[0] *= elementBytes;

    const bool fillsWords = mayFillWords && region[0] % pattern.size() == 0;
    command.mode = fillsWords ? FillCommand::kByWord : FillCommand::kByElement;
    command.patternSize = fillsWords ? pattern.size() : elementBytes;
    command.origin = origin.data();
    command.region = region.data();
    const Status status =
        BatchCopyBufferAdvance(kFill, &command,
                               fmt::format("{}_D{}_{}_SZ_{}x{}x{}x{}", pad.name, dimension, side,
                                           region[3], region[2], region[1], region[0]));
    return status == kSuccess || Fail("Fill4DBufferVYK fail {}", status);
  };

  for (size_t d = 0; d < pad.padding.size(); ++d) {
    const auto [before, after] = pad.padding[d];
    const int32_t begin = pad.dataOffset[d];
    if (!fill(d, "L", begin, before) || !fill(d, "R", begin + pad.regionShape[d] - after, after)) {
      return false;
    }
  }
  return true;
}

}  // namespace quiren::kipu
