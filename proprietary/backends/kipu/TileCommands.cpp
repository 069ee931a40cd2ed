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

// Innermost first, the first one in bytes.
using Vector = std::array<uint32_t, 4>;

constexpr size_t kMaxRank = std::tuple_size_v<Vector>;

ClBuffer* GetBuffer(const MemoryObject& memory) {
  return (memory.memoryType == MemoryObject::kL1 ? memory.buffer2 : memory.buffer).get();
}

template <typename... Args>
bool Fail(fmt::format_string<Args...> format, Args&&... args) {
  LogError(format, std::forward<Args>(args)...);
  return false;
}

// One dimension of a copy, or several that both buffers have without gaps.
struct Run {
  uint32_t sourceExtent, targetExtent;
  uint32_t sourceOrigin, targetOrigin;
  uint32_t count;
};

using Runs = llvm::SmallVector<Run, kMaxRank>;

uint64_t GetVolume(const Runs& runs, uint32_t Run::*extent) {
  return std::accumulate(runs.begin(), runs.end(), uint64_t{1},
                         [&](uint64_t volume, const Run& run) { return volume * run.*extent; });
}

Vector GetVector(const Runs& runs, uint32_t Run::*member, uint32_t rest) {
  Vector values;
  values.fill(rest);
  for (size_t i = 0; i < runs.size(); ++i) values[i] = runs[i].*member;
  return values;
}

// The size in bytes of so many inner dimensions, 0 when there are fewer.
uint32_t GetPitch(const Runs& runs, uint32_t Run::*extent, size_t dimensions) {
  if (dimensions > runs.size()) return 0;
  uint32_t pitch = 1;
  for (size_t i = 0; i < dimensions; ++i) pitch *= runs[i].*extent;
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

bool TileCommands::CopyRectVYK(const Side& source, const Side& target, Extents block,
                               uint32_t elementBytes, const std::string& name, bool forceGLSU) {
  if (source.pitch.size() != block.size() || target.pitch.size() != block.size()) {
    return Fail("CopyRectVYK: error, in compatible dimension between src {}, dst {} and target {}",
                source.pitch.size(), target.pitch.size(), block.size());
  }
  constexpr uint64_t kMaxExtent = 65534;
  Runs runs;
  for (size_t i = 0; i < block.size(); ++i) {
    const Run run = {uint32_t(source.pitch[i]), uint32_t(target.pitch[i]),
                     uint32_t(source.offset[i]), uint32_t(target.offset[i]), uint32_t(block[i])};
    const bool isWhole = run.sourceExtent == run.count && run.targetExtent == run.count;
    if (!runs.empty() && isWhole && uint64_t{runs.back().sourceExtent} * run.count <= kMaxExtent &&
        uint64_t{runs.back().targetExtent} * run.count <= kMaxExtent) {
      for (const auto member : {&Run::sourceExtent, &Run::targetExtent, &Run::sourceOrigin,
                                &Run::targetOrigin, &Run::count}) {
        runs.back().*member *= run.count;
      }
    } else {
      runs.push_back(run);
    }
  }
  if (runs.size() > kMaxRank) {
    return Fail("CopyRectVYK() can supprt dimension within 4 only({})!", runs.size());
  }
  for (const auto member : {&Run::sourceExtent, &Run::targetExtent, &Run::sourceOrigin,
                            &Run::targetOrigin, &Run::count}) {
    runs.back().*member *= elementBytes;
  }
  std::reverse(runs.begin(), runs.end());

  constexpr uint64_t kMaxGLSUBytes = 64 << 20;
  const bool isGLSU = forceGLSU && GetVolume(runs, &Run::sourceExtent) < kMaxGLSUBytes &&
                      GetVolume(runs, &Run::targetExtent) < kMaxGLSUBytes;
  const Vector sourceOrigin = GetVector(runs, &Run::sourceOrigin, 0),
               targetOrigin = GetVector(runs, &Run::targetOrigin, 0),
               region = GetVector(runs, &Run::count, 1);
  CopyRectCommand command;
  command.mode = isGLSU ? 2 : 1;
  command.source = GetBuffer(source.memory);
  command.target = GetBuffer(target.memory);
  command.sourceOrigin = sourceOrigin.data();
  command.targetOrigin = targetOrigin.data();
  command.region = region.data();
  command.sourceRowPitch = GetPitch(runs, &Run::sourceExtent, 1);
  command.sourceSlicePitch = GetPitch(runs, &Run::sourceExtent, 2);
  command.sourceThirdPitch = GetPitch(runs, &Run::sourceExtent, 3);
  command.targetRowPitch = GetPitch(runs, &Run::targetExtent, 1);
  command.targetSlicePitch = GetPitch(runs, &Run::targetExtent, 2);
  command.targetThirdPitch = GetPitch(runs, &Run::targetExtent, 3);
  const Status status = BatchCopyBufferAdvance(kCopyRect, &command, name);
  return status == kSuccess || Fail("CopyRectVYK fail {}", status);
}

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
  struct Vectors {
    Vectors(Extents offset, Extents block, Extents pitch, uint32_t pixelBytes)
        : origin{offset[2] * pixelBytes, uint32_t(offset[1]), uint32_t(offset[0]), 0},
          region{block[2] * pixelBytes, uint32_t(block[1]), uint32_t(block[0]), 1},
          pitches{pitch[2] * pixelBytes, pitch[1] * pitch[2] * pixelBytes,
                  pitch[0] * pitch[1] * pitch[2] * pixelBytes, 0} {}
    CopyArgbCommand::Side GetSide(const MemoryObject& memory) const {
      return {GetBuffer(memory), origin.data(), region.data(), pitches.data()};
    }
    Vector origin, region, pitches;
  };
  const Vectors from(copy.srcOffset, block, copy.srcPitch, 3 * copy.elementBytes),
      to(copy.dstOffset, block, copy.dstPitch, 4 * copy.elementBytes);
  CopyArgbCommand command;
  command.elementBytes = copy.elementBytes;
  command.source = from.GetSide(source);
  command.target = to.GetSide(target);
  const Status status = BatchCopyBufferAdvance(kCopyArgb, &command, copy.name);
  return status == kSuccess || Fail("CopyRGB2ARGB fail {}", status);
}

bool TileCommands::Emit(DmaCopyOp& copy, std::vector<BatchEvent> waits) {
  waits_ = std::move(waits);
  const MemoryObject source = memory_.GetMemoryObject(copy.srcHandle, 0),
                     target = memory_.GetMemoryObject(copy.dstHandle, 0);
  const auto isPicture = [](Extents pitch, int32_t channels) {
    return pitch.size() == 4 && pitch.back() == channels;
  };
  // It moves whole pixels.
  const bool isArgb = enableArgb_ && isPicture(copy.srcPitch, 3) && isPicture(copy.dstPitch, 4) &&
                      isPicture(copy.copyShape, 3) && copy.dstOffset.back() == 0;
  const bool isInside = copy.copyKind == DmaCopyOp::kSave || copy.copyKind == DmaCopyOp::kLoad;
  const bool isWritten = isArgb
                             ? CopyRGB2ARGB(copy, source, target)
                             : CopyRectVYK({source, copy.srcPitch, copy.srcOffset},
                                           {target, copy.dstPitch, copy.dstOffset}, copy.copyShape,
                                           copy.elementBytes, copy.name, forceGLSU_ || isInside);
  copy.done = std::move(waits_);
  return isWritten;
}

bool TileCommands::Emit(PadOp& pad, std::vector<BatchEvent> waits) {
  constexpr uint32_t kFillModes = 2, kModes = 7;
  if (pad.padMode >= kModes) {
    return Fail("[KIPU Backend flow] Not supported padding mode: {}", pad.padMode);
  }
  waits_ = std::move(waits);
  const MemoryObject memory = memory_.GetMemoryObject(pad.handle, 0);
  const bool usesDMA = padType_ == 2 || (padType_ == 0 && memory.memoryType == MemoryObject::kDram);
  const bool isWritten = pad.padMode < kFillModes ? FillBorder(pad, memory, usesDMA)
                                                  : CopyBorder(pad, memory, !usesDMA);
  pad.done = std::move(waits_);
  return isWritten;
}

// Row by row, inside of the buffer. Later dimensions copy the corners along.
bool TileCommands::CopyBorder(const PadOp& pad, const MemoryObject& memory, bool forceGLSU) {
  // How far from the border's neighbour the k-th row of the border has its source.
  const auto getDistance = [&](bool isBefore, int32_t k) {
    switch (pad.padMode) {
      case 2:
        return 0;
      case 3:
        return k;
      case 4:
        return k + 1;
      case 5:
        return isBefore ? k + 1 : 0;
      default:
        return k % 2 == 0 ? 1 : 0;
    }
  };
  for (size_t d = 0; d < pad.padding.size(); ++d) {
    const auto [before, after] = pad.padding[d];
    const int32_t extent = pad.regionShape[d] - before - after, first = pad.dataOffset[d] + before,
                  last = first + extent - 1;
    TileExtents row = pad.pitch, from(row.size()), to(row.size());
    row[d] = 1;
    const auto copy = [&](bool isBefore, int32_t k) {
      const int32_t distance = getDistance(isBefore, k);
      if (distance >= extent) {
        return Fail("[KIPU Backend flow] {}: a border repeats more than {} rows", pad.name, extent);
      }
      from[d] = isBefore ? first + distance : last - distance;
      to[d] = isBefore ? first - 1 - k : last + 1 + k;
      return CopyRectVYK({memory, pad.pitch, from}, {memory, pad.pitch, to}, row, pad.elementBytes,
                         fmt::format("{}_D{}_{}{}", pad.name, d, isBefore ? "L" : "R", k),
                         forceGLSU);
    };
    for (int32_t k = 0; k < before; ++k) {
      if (!copy(true, k)) return false;
    }
    for (int32_t k = 0; k < after; ++k) {
      if (!copy(false, k)) return false;
    }
  }
  return true;
}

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

  // Little-endian: the value's low bytes are the element.
  const int32_t value = pad.padMode == 0 ? pad.padValue : pad.quant.zeroPoints.at(0);
  std::array<uint8_t, 4> pattern;
  for (size_t i = 0; i < pattern.size(); ++i) pattern[i] = uint32_t(value) >> i % elementBytes * 8;

  FillCommand command;
  command.buffer = GetBuffer(memory);
  command.pattern = pattern.data();
  command.rowPitch = pad.pitch.back() * elementBytes;
  command.slicePitch = command.rowPitch * (rank > 1 ? pad.pitch[rank - 2] : 1);
  command.thirdPitch = command.slicePitch * (rank > 2 ? pad.pitch[rank - 3] : 1);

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
    command.mode = fillsWords ? 1 : 2;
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
