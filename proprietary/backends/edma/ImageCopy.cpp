#include "proprietary/backends/edma/ImageCopy.h"

#include <llvm/Support/MathExtras.h>

#include <algorithm>
#include <cstring>
#include <limits>

#include "common/Arithmetic.h"
#include "common/Log.h"
#include "qir/Context.h"

namespace quiren::edma {
namespace {

// Returns how the engine converts elements from one type to the other, or std::nullopt if it can't.
// Between types of the same size, it copies elements as they are.
std::optional<Conversion> GetConversion(qir::DataType from, qir::DataType to) {
  using qir::DataType;
  if (from == DataType::Float16 && to == DataType::Float32) return Conversion::kFloat16ToFloat32;
  if (from == DataType::Float32 && to == DataType::Float16) return Conversion::kFloat32ToFloat16;
  const uint32_t size = qir::GetDataTypeSize(from);
  if (size == 0 || size != qir::GetDataTypeSize(to)) return std::nullopt;
  return Conversion::kNone;
}

// Returns the size of the images in bytes, with padding.
uint64_t GetSize(const ImageCopy::Side& side, uint32_t images) {
  uint64_t size = images;
  for (const uint32_t extent : {side.pitch.w, side.pitch.h, side.pitch.c, side.elementSize}) {
    size = llvm::SaturatingMultiply<uint64_t>(size, extent);
  }
  return size;
}

// Returns the copy that a CastLayer or a RelayoutLayer asks for. `extents` are those of its output.
ImageCopy MakeCopyForLayer(const qir::Layer& layer, const qir::Dimensions& extents,
                           Conversion conversion) {
  using enum qir::Dimensions::Index;
  const bool hasDynamicBatch = extents[N] == qir::kDynamic;
  ImageCopy copy{.conversion = conversion,
                 .hasDynamicBatch = hasDynamicBatch,
                 .images = hasDynamicBatch ? 1 : extents[N],
                 .rows = extents[H],
                 .columns = extents[W],
                 .channels = extents[C],
                 .source = {},
                 .destination = {}};

  // A RelayoutLayer says how its operands are padded. Those of a CastLayer have no padding.
  if (const auto* relayout = layer.As<qir::RelayoutLayer>()) {
    copy.source.pitch = relayout->inputPitch;
    copy.destination.pitch = relayout->outputPitch;
  } else {
    const qir::Pitch withoutPadding{extents[W], extents[H], extents[C]};
    copy.source.pitch = withoutPadding;
    copy.destination.pitch = withoutPadding;
  }
  copy.source.elementSize = qir::GetDataTypeSize(layer.GetInput(0)->shape.type);
  copy.destination.elementSize = qir::GetDataTypeSize(layer.GetOutput()->shape.type);
  return copy;
}

// Returns whether the engine can copy the images. Logs an error if it can't, either because they
// take 2 GB or more, or because a dynamic batch has padding between its images. `shape` is only for
// the log.
bool IsPossible(const ImageCopy& copy, const qir::Dimensions& shape) {
  // A binding, which later puts an address into a descriptor, stores an offset into an object as a
  // signed number of 32 bits.
  constexpr uint64_t kMaxSize = std::numeric_limits<int32_t>::max();
  if (GetSize(copy.source, copy.images) > kMaxSize ||
      GetSize(copy.destination, copy.images) > kMaxSize) {
    LogError("eDMA can't copy pictures of shape {}: they are too large", shape);
    return false;
  }
  // For a dynamic batch, the device writes the number of rows of all images into a descriptor. So
  // the rows of all images must follow each other at equal distances. If they don't,
  // CountEvenlySpacedRows() returns std::nullopt.
  if (copy.hasDynamicBatch && !copy.CountEvenlySpacedRows()) {
    LogError("eDMA can't copy an open batch of pictures with padding between them");
    return false;
  }
  return true;
}

// A part of an axis.
struct Range {
  uint32_t begin, size;
};
// Cuts an axis of `extent` elements into ranges of `maxSize` elements. The last one can be smaller.
std::vector<Range> CutAxis(uint32_t extent, uint32_t maxSize) {
  std::vector<Range> ranges;
  for (uint32_t begin = 0; begin < extent; begin += maxSize) {
    ranges.push_back({begin, std::min(extent - begin, maxSize)});
  }
  return ranges;
}

// Returns how many descriptors must share the rows of an image, so that none copies too many.
uint32_t CountRowShares(const ImageCopy& copy, uint32_t numRows) {
  // For a dynamic batch, the device later writes the number of rows of the whole batch into the
  // descriptors. Among the accelerators, only ZUNA 1.5 to 2.1 compute such batches, of at most 255
  // images. The QVM can cast larger ones. If these have too many rows, the inference fails.
  constexpr uint32_t kMaxDynamicBatch = 255;
  const uint32_t maxRows = copy.hasDynamicBatch ? kMaxCount / kMaxDynamicBatch : kMaxCount;
  return static_cast<uint32_t>(DivideCeil(numRows, maxRows));
}

// Splits the copy of one image with `numRows` rows into blocks that fit descriptors. These have
// fields of 16 bits for the extents of a block.
std::vector<PlainTransfer> SplitImage(const ImageCopy& copy, uint32_t numRows) {
  const ImageCopy::Side &from = copy.source, &to = copy.destination;
  // The field for the channels counts bytes.
  const uint32_t maxChannels = kMaxCount / std::max(from.elementSize, to.elementSize);
  const std::vector<Range> columnRanges = CutAxis(copy.columns, kMaxCount);
  const std::vector<Range> channelRanges = CutAxis(copy.channels, maxChannels);

  // If two descriptors share the rows, one copies rows 0, 2, 4 and so on, and the other one rows 1,
  // 3, 5 and so on. Unlike an upper and a lower half, these begin at the same place for any batch.
  const uint32_t shares = CountRowShares(copy, numRows);
  std::vector<PlainTransfer> blocks;
  for (uint32_t firstRow = 0; firstRow < shares; ++firstRow) {
    for (const Range& columns : columnRanges) {
      for (const Range& channels : channelRanges) {
        blocks.push_back(
            {.channels = channels.size,
             .columns = columns.size,
             .rows = static_cast<uint32_t>(DivideCeil(numRows - firstRow, shares)),
             .rowStep = shares,
             .sourceOffset = from.GetOffset(firstRow, columns.begin, channels.begin),
             .destinationOffset = to.GetOffset(firstRow, columns.begin, channels.begin)});
      }
    }
  }
  return blocks;
}

}  // namespace

// Returns the copy that a CastLayer or a RelayoutLayer asks for: how many pixels there are, how
// both sides lie in memory, and whether elements are converted.
std::optional<ImageCopy> ImageCopy::Make(const qir::Layer& layer) {
  const qir::Shape &from = layer.GetInput(0)->shape, &to = layer.GetOutput()->shape;
  const std::optional<Conversion> conversion = GetConversion(from.type, to.type);
  if (!conversion) {
    // The message calls a RelayoutLayer "composite". This text must stay as it is.
    const bool isRelayout = layer.Is<qir::RelayoutLayer>();
    LogError("Unsupported eDMA data type conversion for {} layer",
             isRelayout ? "composite" : "cast");
    return std::nullopt;
  }
  const std::optional<qir::Dimensions> extents = qir::TryNormalizeTo4D(to);
  if (!extents) {
    LogError("eDMA can't copy pictures of shape {}", to.dims());
    return std::nullopt;
  }

  const ImageCopy copy = MakeCopyForLayer(layer, *extents, *conversion);
  if (!IsPossible(copy, to.dims())) return std::nullopt;  // the reason is in the log
  return copy;
}

std::optional<uint32_t> ImageCopy::CountEvenlySpacedRows() const {
  const bool hasNoPaddingBetweenImages = source.pitch.h == rows && destination.pitch.h == rows;
  if (hasNoPaddingBetweenImages || (images == 1 && !hasDynamicBatch)) return images * rows;
  return std::nullopt;
}

// Splits a copy into blocks that are small enough for a descriptor, a command of the copy engine.
// Usually a single block is enough.
std::vector<PlainTransfer> SplitIntoPlainTransfers(const ImageCopy& copy) {
  // If there is no padding between the images, copy them like a single image with more rows.
  if (const std::optional<uint32_t> rowsOfAllImages = copy.CountEvenlySpacedRows()) {
    return SplitImage(copy, *rowsOfAllImages);
  }

  // Otherwise, copy one image after the other. Each one needs the same blocks.
  const std::vector<PlainTransfer> blocks = SplitImage(copy, copy.rows);
  std::vector<PlainTransfer> transfers;
  for (uint32_t image = 0; image < copy.images; ++image) {
    for (PlainTransfer block : blocks) {
      block.sourceOffset += image * copy.source.GetImageStride();
      block.destinationOffset += image * copy.destination.GetImageStride();
      transfers.push_back(block);
    }
  }
  return transfers;
}

Walk WalkAsOnePlane(const ImageCopy& copy, const ImageCopy::Side& side) {
  return {.bytes = copy.columns * side.GetPixelStride(),
          .rows = *copy.CountEvenlySpacedRows(),
          .rowStride = side.GetRowStride(),
          .planeStride = copy.images * side.GetImageStride()};
}

Walk WalkThroughPart(const PlainTransfer& part, const ImageCopy::Side& side) {
  return {.bytes = part.channels * side.elementSize,
          .rows = part.columns,
          .planes = part.rows,
          .rowStride = side.GetPixelStride(),
          .planeStride = part.rowStep * side.GetRowStride()};
}

void DeclareOperands(const qir::RelayoutLayer& layer, const ImageCopy& copy,
                     dla::ObjectDeclTable& objects) {
  const auto declare = [&](const qir::Tensor& tensor, const ImageCopy::Side& side) {
    // The last argument has the distances, in elements, from one column, row and image to the next.
    const auto [w, h, c] = side.pitch;
    objects.Add(tensor, GetSize(side, copy.images), qir::DataType::Invalid, {c, w * c, h * w * c});
  };
  declare(*layer.GetInput(0), copy.source);
  declare(*layer.GetOutput(), copy.destination);
}

uint64_t DeclareZeros(qir::Context& context, uint32_t size, dla::ObjectDeclTable& objects) {
  const qir::Tensor* zeros = context.CreateTensor({qir::DataType::UInt8, {size}});
  objects.AddConstant(*zeros, size,
                      [](uint8_t* memory, uint64_t capacity) { std::memset(memory, 0, capacity); });
  return zeros->GetId();
}

}  // namespace quiren::edma
