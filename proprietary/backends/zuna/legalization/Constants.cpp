#include "proprietary/backends/zuna/legalization/Constants.h"

#include <cstring>

namespace quiren::zuna {

using qir::Dimensions;

ElementWalk WalkAll(const Dimensions& dims) {
  const ptrdiff_t pixel = dims[Dimensions::C], row = dims[Dimensions::W] * pixel,
                  image = dims[Dimensions::H] * row;
  return {0, {image, row, pixel, 1}};
}

qir::Constant* CopyFilter(qir::Context& context, const qir::Shape& result,
                          const qir::Constant& source, const ElementWalk& walk,
                          const NNPadding& border) {
  const size_t size = GetDataTypeSize(result.type);
  auto* const data = static_cast<char*>(context.Allocate(result.GetByteSize()));
  char* to = data;
  const auto append = [&](const void* from, size_t count) {
    std::memcpy(to, from, count * size);
    to += count * size;
  };
  const auto zeroPoints = result.quant.GetZeroPoints();
  for (uint32_t n = 0; n < result[Dimensions::N]; ++n) {
    // The stored value that stands for 0, in its lowest bytes.
    const int64_t zero = result.IsQuantized() ? zeroPoints[zeroPoints.size() == 1 ? 0 : n] : 0;
    for (uint32_t y = 0; y < result[Dimensions::H]; ++y) {
      for (uint32_t x = 0; x < result[Dimensions::W]; ++x) {
        if (y < border.top || y + border.bottom >= result[Dimensions::H] || x < border.left ||
            x + border.right >= result[Dimensions::W]) {
          for (uint32_t c = 0; c < result[Dimensions::C]; ++c) append(&zero, 1);
          continue;
        }

        const ptrdiff_t element = walk.first + n * walk.steps[0] +
                                  (y - border.top) * walk.steps[1] +
                                  (x - border.left) * walk.steps[2];
        const auto* from = static_cast<const char*>(source.data) + element * ptrdiff_t(size);
        if (walk.steps[3] == 1) {
          append(from, result[Dimensions::C]);
        } else {
          for (uint32_t c = 0; c < result[Dimensions::C]; ++c) {
            append(from + c * walk.steps[3] * ptrdiff_t(size), 1);
          }
        }
      }
    }
  }
  return context.CreateConstant(result, data);
}

qir::Constant* WidenRows(qir::Context& context, const qir::Constant& source, uint32_t length) {
  if (!source.data) return nullptr;
  qir::Shape shape = source.shape;
  const uint32_t oldLength = shape.Back(), rows = shape.GetNumElements() / oldLength;
  const size_t size = GetDataTypeSize(shape.type);
  shape[shape.GetRank() - 1] = length;

  // Scales and zero points belong to the outputs, which are the first axis. Only if there is a
  // single output can they belong to the elements of its row: then the new elements need some, too.
  const auto scales = source.shape.quant.GetScales();
  const auto zeroPoints = source.shape.quant.GetZeroPoints();
  const uint32_t outputs = shape.GetRank() > 1 ? shape[0] : 1;
  if (outputs == 1 && scales.size() == oldLength && oldLength > 1) {
    std::vector<float> newScales(scales.begin(), scales.end());
    std::vector<int32_t> newZeroPoints(zeroPoints.begin(), zeroPoints.end());
    newScales.resize(length, newScales.back());
    newZeroPoints.resize(length, newZeroPoints.back());
    shape.quant = qir::QuantInfo(context.CopyArray<float>(newScales),
                                 context.CopyArray<int32_t>(newZeroPoints));
  }

  auto bytes = context.AllocateArray<char>(size_t{rows} * length * size);
  const auto* from = static_cast<const char*>(source.data);
  char* to = bytes.data();
  for (uint32_t row = 0; row < rows; ++row, from += oldLength * size) {
    to = std::copy_n(from, oldLength * size, to);
    const size_t last = zeroPoints.size() - 1, output = row / (rows / outputs);
    const int32_t zero =
        IsAsymmetric(shape.type) ? zeroPoints[outputs == 1 ? last : std::min(output, last)] : 0;
    for (uint32_t i = oldLength; i < length; ++i, to += size) std::memcpy(to, &zero, size);
  }
  return context.CreateConstant(shape, bytes.data());
}

qir::Constant* ExpandConstant(qir::Context& context, const qir::Shape& result,
                              const qir::Constant& source) {
  if (result.IsDynamic() || result.GetRank() > 4) return nullptr;

  // Where the source has a single element, its step stays 0, so the walk reads that element again.
  ElementWalk walk;
  ptrdiff_t step = 1;
  for (size_t fromEnd = 1; fromEnd <= source.shape.size(); ++fromEnd) {
    const uint32_t extent = source.shape[source.shape.size() - fromEnd];
    if (extent != 1) walk.steps[4 - fromEnd] = step;
    step *= extent;
  }
  const qir::Constant* copy = CopyFilter(context, NormalizeTypeTo4D(result), source, walk);
  return context.CreateConstant(result, copy->data);
}

}  // namespace quiren::zuna
