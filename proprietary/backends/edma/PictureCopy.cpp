#include "proprietary/backends/edma/PictureCopy.h"

#include <llvm/Support/MathExtras.h>

#include <algorithm>
#include <cstring>
#include <limits>

#include "common/Log.h"
#include "qir/Context.h"

namespace quiren::edma {
namespace {

std::optional<Conversion> GetConversion(qir::DataType from, qir::DataType to) {
  using qir::DataType;
  if (from == DataType::Float16 && to == DataType::Float32) return Conversion::kFloat16ToFloat32;
  if (from == DataType::Float32 && to == DataType::Float16) return Conversion::kFloat32ToFloat16;
  const uint32_t size = qir::GetDataTypeSize(from);
  if (size == 0 || size != qir::GetDataTypeSize(to)) return std::nullopt;
  return Conversion::kNone;
}

uint64_t GetSize(const PictureCopy::Side& side, uint32_t pictures) {
  uint64_t size = pictures;
  for (const uint32_t extent : {side.pitch.w, side.pitch.h, side.pitch.c, side.elementSize}) {
    size = llvm::SaturatingMultiply<uint64_t>(size, extent);
  }
  return size;
}

}  // namespace

std::optional<PictureCopy> PictureCopy::Make(const qir::Layer& layer) {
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
  const auto extent = [&](size_t i) { return (*view)[i]; };
  const qir::Pitch dense{extent(2), extent(1), extent(3)};
  const bool openBatch = extent(0) == qir::kDynamic;
  const PictureCopy copy{
      .conversion = *conversion,
      .openBatch = openBatch,
      .pictures = openBatch ? 1 : extent(0),
      .rows = extent(1),
      .columns = extent(2),
      .channels = extent(3),
      .source = {relayout ? relayout->inputPitch : dense, qir::GetDataTypeSize(from.type)},
      .destination = {relayout ? relayout->outputPitch : dense, qir::GetDataTypeSize(to.type)}};
  // So far a binding reaches into an object.
  constexpr uint64_t kMaxSize = std::numeric_limits<int32_t>::max();
  if (GetSize(copy.source, copy.pictures) > kMaxSize ||
      GetSize(copy.destination, copy.pictures) > kMaxSize) {
    LogError("eDMA can't copy pictures of shape {}: they are too large", to.dims());
    return std::nullopt;
  }
  if (openBatch && !copy.GetEvenRows()) {
    LogError("eDMA can't copy an open batch of pictures with padding between them");
    return std::nullopt;
  }
  return copy;
}

std::optional<uint32_t> PictureCopy::GetEvenRows() const {
  const bool follow = source.pitch.h == rows && destination.pitch.h == rows;
  if (follow || (pictures == 1 && !openBatch)) return pictures * rows;
  return std::nullopt;
}

std::vector<PlainTransfer> SplitIntoPlainTransfers(const PictureCopy& copy) {
  const PictureCopy::Side &from = copy.source, &to = copy.destination;
  const std::optional<uint32_t> evenRows = copy.GetEvenRows();
  const uint32_t pictures = evenRows ? 1 : copy.pictures;
  const uint32_t rows = evenRows.value_or(copy.rows);
  // The device sets the number of rows once it knows the batch, and has to reach all of them.
  const uint32_t mostRows = copy.openBatch ? std::max(rows, 1u) : kMaxCount;
  const uint32_t mostChannels = kMaxCount / std::max(from.elementSize, to.elementSize);

  std::vector<PlainTransfer> transfers;
  for (uint32_t picture = 0; picture < pictures; ++picture) {
    for (uint32_t row = 0; row < rows; row += mostRows) {
      for (uint32_t column = 0; column < copy.columns; column += kMaxCount) {
        for (uint32_t channel = 0; channel < copy.channels; channel += mostChannels) {
          const auto offset = [&](const PictureCopy::Side& side) {
            return picture * side.GetPictureStride() + row * side.GetRowStride() +
                   column * side.GetPixelStride() + channel * side.elementSize;
          };
          transfers.push_back({.channels = std::min(copy.channels - channel, mostChannels),
                               .columns = std::min(copy.columns - column, kMaxCount),
                               .rows = std::min(rows - row, mostRows),
                               .sourceOffset = offset(from),
                               .destinationOffset = offset(to)});
        }
      }
    }
  }
  return transfers;
}

void DeclareOperands(const qir::RelayoutLayer& layer, const PictureCopy& copy,
                     dla::ObjectDeclTable& objects) {
  const auto declare = [&](const qir::Tensor& tensor, const PictureCopy::Side& side) {
    const auto [w, h, c] = side.pitch;
    objects.Add(tensor, GetSize(side, copy.pictures), qir::DataType::Invalid,
                {c, w * c, h * w * c});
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
