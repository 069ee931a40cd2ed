// Operations of the simulated vision DSP that rotate an image, or warp it by a matrix.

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

// Returns the inverse of a 3 x 3 matrix, multiplied by the matrix's determinant. To warp an image,
// that is as good as the inverse itself: the first two coordinates of each point are divided by the
// third one, so a common factor has no effect.
Matrix Invert(const Matrix& matrix) {
  const auto& [a, b, c,  //
               d, e, f,  //
               g, h, i] = matrix.at;
  const Matrix inverse = {e * i - f * h, c * h - b * i, b * f - c * e,   //
                          f * g - d * i, a * i - c * g, c * d - a * f,   //
                          d * h - e * g, b * g - a * h, a * e - b * d};  //

  // `inverse` is the inverse matrix times the determinant. So the determinant is the product of the
  // first row of `matrix` and the first column of `inverse`.
  const double determinant = a * inverse.at[0] + b * inverse.at[3] + c * inverse.at[6];
  Require(determinant != 0 && std::isfinite(determinant), "the matrix has no inverse",
          Code::kSingularTransform);
  return inverse;
}

// Returns the pixels of a row or column from which the value at `position` is interpolated, and
// their weights. The row or column has `extent` pixels.
//
// All pixels beyond an end have the same value. So a position further away is moved to the first
// pixel beyond the end, which gives the same result.
Taps GetTapsNearImage(double position, int64_t extent, uint8_t interpolation) {
  const double notBefore = std::max(-1.0, position);  // -1 if `position` is a NaN
  return Taps(std::min<double>(notBefore, extent), interpolation);
}

// Warps an image, for instance turns or tilts it. `matrix` maps points of the source to points of
// the result. So its inverse tells where in the source each pixel of the result comes from.
void Warp(const vpu::WarpParams& params, const Call& call, const Matrix& matrix) {
  Require(params.cn == 1, "it takes one channel");
  Require(params.borderType != Border::kMirrored, "it doesn't mirror");
  const uint8_t interpolation = params.interpolationType;
  Require(interpolation <= kLinear, "it takes one pixel or four");
  const Element element = GetElementOfSize(params.elemSize);
  const Matrix inverse = Invert(matrix);

  // A pixel of the result can come from outside the source. GetTapsNearImage then chooses pixels in
  // the margin, at most 2 pixels beyond an edge.
  constexpr int64_t kMargin = 2;
  const Plane source =
      ReadImage(call, 0, {params.srcWidth, params.srcHeight, params.srcPitch, element}, kMargin,
                {params.borderType, params.borderValueC1});

  const Layout result = {params.dstWidth, params.dstHeight, params.dstPitch, element};
  WriteImage(call, 0, result, [&](int64_t x, int64_t y) {
    // Multiply the inverse by the vector (x, y, 1), and divide the first two coordinates by the
    // third.
    const auto multiplyRow = [&](int row) {
      const double* factors = &inverse.at[3 * row];
      return factors[0] * x + factors[1] * y + factors[2];
    };
    const double divisor = multiplyRow(2);
    const double sourceX = multiplyRow(0) / divisor, sourceY = multiplyRow(1) / divisor;
    return Interpolate(source, GetTapsNearImage(sourceX, source.width(), interpolation),
                       GetTapsNearImage(sourceY, source.height(), interpolation));
  });
}

}  // namespace

// Rotates an image by 90, 180 or 270 degrees.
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
  // Find the pixel of the source that comes to (x, y).
  WriteImage(call, 0, result, [&](int64_t x, int64_t y) {
    if (turn == kHalf) return source.Row(height - 1 - y)[width - 1 - x];
    return turn == kClockwise ? source.Row(height - 1 - x)[y] : source.Row(x)[width - 1 - y];
  });
}

void WarpAffine(const vpu::WarpParams& params, const Call& call) {
  const float* matrix = call.GetInput<float>(1, 6);
  Matrix whole = {{0, 0, 0, 0, 0, 0, 0, 0, 1}};
  std::copy_n(matrix, 6, whole.at);
  Warp(params, call, whole);
}

void WarpPerspective(const vpu::WarpParams& params, const Call& call) {
  Matrix matrix;
  std::copy_n(call.GetInput<float>(1, 9), 9, matrix.at);
  Warp(params, call, matrix);
}

}  // namespace quiren::host::xrp
