// Operations that rotate an image or warp it by a matrix.

#include <algorithm>
#include <cmath>

#include "host/xrp/dsp/cv/CvOperations.h"
#include "host/xrp/dsp/cv/Sampling.h"

namespace quiren::host::xrp {
namespace {

// A 3 x 3 matrix, row by row.
struct Matrix {
  double at[9];
};

// Returns a multiple of the inverse. That is as good as the inverse itself, since the first two
// coordinates of a point are divided by the third one.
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

// Warps an image by a matrix that maps points of the source to points of the result.
void Warp(const vpu::WarpParams& params, const Call& call, const Matrix& matrix) {
  Require(params.cn == 1, "it takes one channel");
  Require(params.borderType != Border::kMirrored, "it doesn't mirror");
  const uint8_t interpolation = params.interpolationType;
  Require(interpolation <= kLinear, "it takes one pixel or four");
  const Element element = ElementOfSize(params.elemSize);
  const Matrix inverse = Invert(matrix);
  const Plane source =
      ReadImage(call, 0, {params.srcWidth, params.srcHeight, params.srcPitch, element}, 2,
                {params.borderType, params.borderValueC1});
  // Pixels beyond an edge repeat the outermost one or have a fixed value. So a position there can
  // be moved to the first pixel beyond the edge.
  const auto getTaps = [&](double position, int64_t extent) {
    return Taps(std::min<double>(std::max(-1.0, position), extent), interpolation);
  };
  const Layout result = {params.dstWidth, params.dstHeight, params.dstPitch, element};
  WriteImage(call, 0, result, [&](int64_t x, int64_t y) {
    const auto multiply = [&](const double* row) { return row[0] * x + row[1] * y + row[2]; };
    const double scale = multiply(&inverse.at[6]);
    return Interpolate(source, getTaps(multiply(&inverse.at[0]) / scale, source.width()),
                       getTaps(multiply(&inverse.at[3]) / scale, source.height()));
  });
}

}  // namespace

void Rotate(const vpu::RotationParams& params, const Call& call) {
  enum : uint8_t { kClockwise, kHalf, kCounterClockwise };
  const uint8_t turn = params.degree;
  Require(turn <= kCounterClockwise, "there is no such turn");
  const Plane source = ReadImage(call, 0, {params.srcWidth, params.srcHeight, params.srcPitch});
  const Layout result = {params.dstWidth, params.dstHeight, params.dstPitch};
  const int64_t width = source.width(), height = source.height();
  Require(turn == kHalf ? result.width == width && result.height == height
                        : result.width == height && result.height == width,
          "the result has other extents");
  WriteImage(call, 0, result, [&](int64_t x, int64_t y) {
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
