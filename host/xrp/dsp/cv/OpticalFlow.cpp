// Finds points of one image in the next one, by the method of Lucas and Kanade. Both images come as
// a pyramid: at several sizes, each half as large as the one before. The search begins in the
// smallest images, where points have moved by few pixels, and is refined in larger and larger ones.

#include <algorithm>
#include <cmath>

#include "host/xrp/dsp/cv/CvOperations.h"
#include "host/xrp/dsp/cv/Image.h"

namespace quiren::host::xrp {
namespace {

struct Point {
  double x, y;
};
Point operator+(Point a, Point b) { return {a.x + b.x, a.y + b.y}; }
Point operator*(Point a, double factor) { return {a.x * factor, a.y * factor}; }

bool Contains(const Plane& plane, Point point) {
  return point.x >= 0 && point.x < plane.width() && point.y >= 0 && point.y < plane.height();
}

// The part of an image around a point, interpolated between its pixels.
class Window {
 public:
  Window(int64_t width, int64_t height) : width_(width), height_(height), pixels_(width * height) {}

  // Fills the window with the part of `plane` around `center`, which must lie in it.
  void CopyFrom(const Plane& plane, Point center) {
    const double left = center.x - (width_ - 1) / 2.0, top = center.y - (height_ - 1) / 2.0;
    const auto x = static_cast<int64_t>(std::floor(left)),
               y = static_cast<int64_t>(std::floor(top));
    // The weights of the right one of two pixels, and of the lower one.
    const double right = left - x, low = top - y;
    for (int64_t j = 0; j < height_; ++j) {
      const double *row = plane.Row(y + j) + x, *next = plane.Row(y + j + 1) + x;
      for (int64_t i = 0; i < width_; ++i) {
        pixels_[j * width_ + i] = (1 - low) * ((1 - right) * row[i] + right * row[i + 1]) +
                                  low * ((1 - right) * next[i] + right * next[i + 1]);
      }
    }
  }
  const double* Row(int64_t y) const { return &pixels_[y * width_]; }

 private:
  int64_t width_, height_;
  std::vector<double> pixels_;
};

// Finds points in images of one size.
class Tracker {
 public:
  explicit Tracker(const vpu::OpticalFlowParams& params)
      : width_(params.winWidth),
        height_(params.winHeight),
        maxSteps_(params.maxIters),
        precision_(params.criteria_epsilon),
        minEigenvalue_(std::max(1e-6, double{params.minEigThreshold})),
        previousWindow_(width_ + 2, height_ + 2),
        nextWindow_(width_, height_) {}

  // Moves `to`, a first guess, to the position in the image `next` that looks as `previous` does at
  // `from`. Returns false, and doesn't move it, if the window has too little contrast, or if the
  // point leaves the image.
  bool Follow(const Plane& previous, const Plane& next, Point from, Point& to) {
    if (!Contains(previous, from)) return false;
    previousWindow_.CopyFrom(previous, from);

    // The matrix of the slopes' products. Unless both of its eigenvalues are large enough, the
    // window looks the same when it is moved in some direction.
    double xx = 0, xy = 0, yy = 0;
    ForEachPixel([&](Point slope, double, double) {
      xx += slope.x * slope.x;
      xy += slope.x * slope.y;
      yy += slope.y * slope.y;
    });
    const double smallerEigenvalue = (xx + yy - std::hypot(xx - yy, 2 * xy)) / 2;
    if (smallerEigenvalue < minEigenvalue_ * width_ * height_) return false;

    // Each step solves the equation matrix * step = mismatch.
    Point point = to;
    for (int i = 0; i < maxSteps_; ++i) {
      if (!Contains(next, point)) return false;
      nextWindow_.CopyFrom(next, point);
      Point mismatch = {0, 0};
      ForEachPixel([&](Point slope, double before, double now) {
        mismatch = mismatch + slope * (before - now);
      });
      const double determinant = xx * yy - xy * xy;
      const Point step = {(yy * mismatch.x - xy * mismatch.y) / determinant,
                          (xx * mismatch.y - xy * mismatch.x) / determinant};
      point = point + step;
      if (std::hypot(step.x, step.y) < precision_) break;
    }
    if (!Contains(next, point)) return false;
    to = point;
    return true;
  }

 private:
  // Calls f(slope, before, now) for each pixel of the window: the slope and the value of the
  // previous image, and the value of the next image.
  template <class F>
  void ForEachPixel(F&& f) const {
    for (int64_t y = 0; y < height_; ++y) {
      const double *above = previousWindow_.Row(y) + 1, *row = previousWindow_.Row(y + 1) + 1,
                   *below = previousWindow_.Row(y + 2) + 1, *next = nextWindow_.Row(y);
      for (int64_t x = 0; x < width_; ++x) {
        f(Point{(row[x + 1] - row[x - 1]) / 2, (below[x] - above[x]) / 2}, row[x], next[x]);
      }
    }
  }

  int64_t width_, height_;  // of the window
  int maxSteps_;
  double precision_;  // a step shorter than this is the last one
  double minEigenvalue_;
  Window previousWindow_;  // with one more pixel on each side, for the slopes
  Window nextWindow_;
};

}  // namespace

// The inputs are the images of both pyramids, each with the largest image first, and the points.
void FollowPoints(const vpu::OpticalFlowParams& params, const Call& call) {
  constexpr int32_t kMaxWindow = 29;
  Require(params.winWidth > 0 && params.winWidth <= kMaxWindow && params.winHeight > 0 &&
              params.winHeight <= kMaxWindow,
          "there is no window of this size");
  const size_t levels = params.numPryLevels;
  Require(levels > 0 && levels <= 10, "there is no pyramid of this height");
  std::vector<Plane> previous, next;
  Layout layout = {params.width, params.height, params.srcPitch, ElementOfSize(params.elemSize)};
  for (size_t i = 0; i < levels; ++i) {
    const auto read = [&](size_t slot) {
      return ReadImage(call, slot, layout, kMaxWindow / 2 + 3, {params.borderType});
    };
    previous.push_back(read(i));
    next.push_back(read(levels + i));
    layout.width = layout.pitch = (layout.width + 1) / 2;
    layout.height = (layout.height + 1) / 2;
  }

  Require(params.numPoints > 0, "there are no points");
  const uint64_t count = params.numPoints;
  const float* points = call.In<float>(2 * levels, 2 * count);
  float* results = call.Out<float>(0, 2 * count);
  uint8_t* areFollowed = call.Out(1, count);
  Tracker tracker(params);
  for (uint64_t i = 0; i < count; ++i) {
    const Point start = {points[2 * i], points[2 * i + 1]};
    // At each level, coordinates are twice those of the level before.
    Point point = start * std::ldexp(1, -static_cast<int>(levels));
    bool isFollowed = false;
    for (size_t level = levels; level-- > 0;) {
      point = point * 2;
      const Point from = start * std::ldexp(1, -static_cast<int>(level));
      isFollowed = tracker.Follow(previous[level], next[level], from, point);
    }
    results[2 * i] = static_cast<float>(point.x);
    results[2 * i + 1] = static_cast<float>(point.y);
    areFollowed[i] = isFollowed;
  }
}

}  // namespace quiren::host::xrp
