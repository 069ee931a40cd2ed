#include "proprietary/backends/zuna/legalization/Constants.h"

#include <cstring>

namespace quiren::zuna {

qir::Constant* ExpandScalarConstant(qir::Context& context, const qir::Shape& result,
                                    const qir::Constant& source) {
  if (result.IsDynamic()) return nullptr;
  const size_t size = GetDataTypeSize(result.type), bytes = result.GetByteSize();
  auto* const data = static_cast<char*>(context.Allocate(bytes));
  for (size_t i = 0; i < bytes; i += size) std::memcpy(data + i, source.data, size);
  return context.CreateConstant(result, data);
}

ElementWalk WalkAll(const qir::Dimensions& dims) {
  const ptrdiff_t pixel = dims[3], row = dims[2] * pixel, picture = dims[1] * row;
  return {0, {picture, row, pixel, 1}};
}

qir::Constant* CopyFilter(qir::Context& context, const qir::Shape& result,
                          const qir::Constant& source, const ElementWalk& walk,
                          const NNPadding& border) {
  const size_t size = GetDataTypeSize(result.type);
  auto* const data = static_cast<char*>(context.Allocate(result.GetByteSize()));
  char* to = data;
  const auto copy = [&](const void* from, size_t count) {
    std::memcpy(to, from, count * size);
    to += count * size;
  };
  const auto zeroPoints = result.quant.GetZeroPoints();
  for (uint32_t n = 0; n < result[0]; ++n) {
    const int64_t zero = result.IsQuantized() ? zeroPoints[zeroPoints.size() == 1 ? 0 : n] : 0;
    for (uint32_t y = 0; y < result[1]; ++y) {
      for (uint32_t x = 0; x < result[2]; ++x) {
        if (y < border.top || y + border.bottom >= result[1] || x < border.left ||
            x + border.right >= result[2]) {
          for (uint32_t c = 0; c < result[3]; ++c) copy(&zero, 1);
          continue;
        }
        const ptrdiff_t element = walk.first + n * walk.steps[0] +
                                  (y - border.top) * walk.steps[1] +
                                  (x - border.left) * walk.steps[2];
        const auto* from = static_cast<const char*>(source.data) + element * ptrdiff_t(size);
        if (walk.steps[3] == 1) {
          copy(from, result[3]);
        } else {
          for (uint32_t c = 0; c < result[3]; ++c)
            copy(from + c * walk.steps[3] * ptrdiff_t(size), 1);
        }
      }
    }
  }
  return context.CreateConstant(result, data);
}

}  // namespace quiren::zuna
