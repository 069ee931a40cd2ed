// Pictures are turned, moved and distorted.

#include <algorithm>
#include <cmath>

#include "host/xrp/dsp/cv/CvOperations.h"
#include "host/xrp/dsp/cv/Sampling.h"

namespace quiren::host::xrp {
namespace {

// Row by row.
struct Matrix {
  double at[9];
};

// Some multiple of it: with a division by the third coordinate, that's as good.
Matrix Invert(const Matrix& matrix) {
  const auto& m = matrix.at;
  const Matrix inverse = {
      m[4] * m[8] - m[5] * m[7], m[2] * m[7] - m[1] * m[8], m[1] * m[5] - m[2] * m[4],
      m[5] * m[6] - m[3] * m[8], m[0] * m[8] - m[2] * m[6], m[2] * m[3] - m[0] * m[5],
      m[3] * m[7] - m[4] * m[6], m[1] * m[6] - m[0] * m[7], m[0] * m[4] - m[1] * m[3]};
  const auto& i = inverse.at;
  const double determinant = m[0] * i[0] + m[1] * i[3] + m[2] * i[6];
  Require(determinant != 0 && std::isfinite(determinant), "the matrix has no inverse",
          Code::kSingularTransform);
  return inverse;
}

// The matrix leads from the source to the destination.
void Warp(const vpu::WarpParams& params, const Call& call, const Matrix& matrix) {
  Require(params.cn == 1, "it takes one channel");
  Require(params.borderType != Border::kMirrored, "it doesn't mirror");
  const uint8_t interpolation = params.interpolationType;
  Require(interpolation <= kLinear, "it takes one pixel or four");
  const Element element = OfSize(params.elemSize);
  const Matrix inverse = Invert(matrix);
  const Plane source = Read(call, 0, {params.srcWidth, params.srcHeight, params.srcPitch, element},
                            2, {params.borderType, params.borderValueC1});
  // One pixel behind the border it looks the same as anywhere behind it, or nowhere.
  const auto find = [&](double place, int64_t count) {
    return Taps(std::min<double>(std::max(-1.0, place), count), interpolation);
  };
  const Layout result = {params.dstWidth, params.dstHeight, params.dstPitch, element};
  Draw(call, 0, result, [&](int64_t x, int64_t y) {
    const auto get = [&](const double* row) { return row[0] * x + row[1] * y + row[2]; };
    const double scale = get(&inverse.at[6]);
    return Sample(source, find(get(&inverse.at[0]) / scale, source.width()),
                  find(get(&inverse.at[3]) / scale, source.height()));
  });
}

}  // namespace

void Rotate(const vpu::RotationParams& params, const Call& call) {
  enum : uint8_t { kClockwise, kHalf, kCounterClockwise };
  const uint8_t turn = params.degree;
  Require(turn <= kCounterClockwise, "there is no such turn");
  const Plane source = Read(call, 0, {params.srcWidth, params.srcHeight, params.srcPitch});
  const Layout result = {params.dstWidth, params.dstHeight, params.dstPitch};
  const int64_t width = source.width(), height = source.height();
  Require(turn == kHalf ? result.width == width && result.height == height
                        : result.width == height && result.height == width,
          "the result has other extents");
  Draw(call, 0, result, [&](int64_t x, int64_t y) {
    if (turn == kHalf) return source.Row(height - 1 - y)[width - 1 - x];
    return turn == kClockwise ? source.Row(height - 1 - x)[y] : source.Row(x)[width - 1 - y];
  });
}

void WarpAffine(const vpu::WarpParams& params, const Call& call) {
  const float* matrix = call.In<float>(1, 6);
  Matrix whole = {{0, 0, 0, 0, 0, 0, 0, 0, 1}};
  std::copy_n(matrix, 6, whole.at);
  Warp(params, call, whole);
}

void WarpPerspective(const vpu::WarpParams& params, const Call& call) {
  Matrix matrix;
  std::copy_n(call.In<float>(1, 9), 9, matrix.at);
  Warp(params, call, matrix);
}

}  // namespace quiren::host::xrp
