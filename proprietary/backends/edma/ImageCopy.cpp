#include "proprietary/backends/edma/ImageCopy.h"

#include <llvm/Support/MathExtras.h>

#include <algorithm>
#include <cstring>
#include <limits>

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

}  // namespace

// Describes the copy that a CastLayer or a RelayoutLayer asks for: how many pixels there are, how
// both sides lie in memory, and whether elements are converted. Returns std::nullopt and logs an
// error if the copy engine can't do it.
std::optional<ImageCopy> ImageCopy::Make(const qir::Layer& layer) {
  const qir::Shape &from = layer.GetInput(0)->shape, &to = layer.GetOutput()->shape;
  const auto* relayout = layer.As<qir::RelayoutLayer>();
  const std::optional<Conversion> conversion = GetConversion(from.type, to.type);
  if (!conversion) {
    LogError("Unsupported eDMA data type conversion for {} layer", relayout ? "composite" : "cast");
    return std::nullopt;
  }
  const std::optional<qir::Dimensions> view = qir::TryNormalizeTo4D(to);
  if (!view) {
    LogError("eDMA can't copy pictures of shape {}", to.dims());
    return std::nullopt;
  }

  // A RelayoutLayer says how its operands are padded. Those of a CastLayer have no padding.
  using enum qir::Dimensions::Index;
  const auto extent = [&](qir::Dimensions::Index i) { return (*view)[i]; };
  const qir::Pitch dense{extent(W), extent(H), extent(C)};
  const bool hasDynamicBatch = extent(N) == qir::kDynamic;
  const ImageCopy copy{
      .conversion = *conversion,
      .hasDynamicBatch = hasDynamicBatch,
      .images = hasDynamicBatch ? 1 : extent(N),
      .rows = extent(H),
      .columns = extent(W),
      .channels = extent(C),
      .source = {relayout ? relayout->inputPitch : dense, qir::GetDataTypeSize(from.type)},
      .destination = {relayout ? relayout->outputPitch : dense, qir::GetDataTypeSize(to.type)}};

  // A binding stores an offset into an object as a signed number of 32 bits.
  constexpr uint64_t kMaxSize = std::numeric_limits<int32_t>::max();
  if (GetSize(copy.source, copy.images) > kMaxSize ||
      GetSize(copy.destination, copy.images) > kMaxSize) {
    LogError("eDMA can't copy pictures of shape {}: they are too large", to.dims());
    return std::nullopt;
  }
  if (hasDynamicBatch && !copy.CountEvenlySpacedRows()) {
    LogError("eDMA can't copy an open batch of pictures with padding between them");
    return std::nullopt;
  }
  return copy;
}

std::optional<uint32_t> ImageCopy::CountEvenlySpacedRows() const {
  const bool hasNoPaddingBetweenImages = source.pitch.h == rows && destination.pitch.h == rows;
  if (hasNoPaddingBetweenImages || (images == 1 && !hasDynamicBatch)) return images * rows;
  return std::nullopt;
}

// Splits a copy into blocks of channels, columns and rows. A descriptor, a command of the copy
// engine, copies one block, and has fields of 16 bits for its extents. Mostly a single block is
// enough.
std::vector<PlainTransfer> SplitIntoPlainTransfers(const ImageCopy& copy) {
  const ImageCopy::Side &from = copy.source, &to = copy.destination;

  // If there is no padding between the images, take them for a single image.
  const std::optional<uint32_t> evenRows = copy.CountEvenlySpacedRows();
  const uint32_t images = evenRows ? 1 : copy.images;
  const uint32_t rows = evenRows.value_or(copy.rows);

  // With a dynamic batch the device will multiply the number of rows, so they can't be split.
  const uint32_t maxRows = copy.hasDynamicBatch ? std::max(rows, 1u) : kMaxCount;
  const uint32_t maxChannels = kMaxCount / std::max(from.elementSize, to.elementSize);

  // Make a transfer for each block.
  std::vector<PlainTransfer> transfers;
  for (uint32_t image = 0; image < images; ++image) {
    for (uint32_t row = 0; row < rows; row += maxRows) {
      for (uint32_t column = 0; column < copy.columns; column += kMaxCount) {
        for (uint32_t channel = 0; channel < copy.channels; channel += maxChannels) {
          // Returns where the block begins in the source or in the destination.
          const auto offset = [&](const ImageCopy::Side& side) {
            return image * side.GetImageStride() + row * side.GetRowStride() +
                   column * side.GetPixelStride() + channel * side.elementSize;
          };
          transfers.push_back({.channels = std::min(copy.channels - channel, maxChannels),
                               .columns = std::min(copy.columns - column, kMaxCount),
                               .rows = std::min(rows - row, maxRows),
                               .sourceOffset = offset(from),
                               .destinationOffset = offset(to)});
        }
      }
    }
  }
  return transfers;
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
