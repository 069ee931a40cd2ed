// Finds points of one picture in the next one, after Lucas and Kanade: first in pictures of a few
// pixels, where everything is near, then in larger and larger ones.

#include <algorithm>
#include <cmath>

#include "host/xrp/dsp/cv/CvOperations.h"
#include "host/xrp/dsp/cv/Picture.h"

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

// What a picture shows around a point, which lies in it.
class Window {
 public:
  Window(int64_t width, int64_t height) : width_(width), height_(height), pixels_(width * height) {}

  void Cut(const Plane& plane, Point center) {
    const double left = center.x - (width_ - 1) / 2.0, top = center.y - (height_ - 1) / 2.0;
    const auto x = static_cast<int64_t>(std::floor(left)),
               y = static_cast<int64_t>(std::floor(top));
    const double right = left - x, low = top - y;  // what the second of two pixels weighs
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

class Tracker {
 public:
  explicit Tracker(const vpu::OpticalFlowParams& params)
      : width_(params.winWidth),
        height_(params.winHeight),
        count_(params.maxIters),
        precision_(params.criteria_epsilon),
        // Below, a window is as good as plain.
        leastSlope_(std::max(1e-6, double{params.minEigThreshold})),
        framed_(width_ + 2, height_ + 2),
        found_(width_, height_) {}

  // Moves `to`, a first guess, to where the next picture shows what the previous one shows at
  // `from`. False, and no move: there is nothing to hold on to, or it leaves the picture.
  bool Follow(const Plane& previous, const Plane& next, Point from, Point& to) {
    if (!Contains(previous, from)) return false;
    framed_.Cut(previous, from);
    double xx = 0, xy = 0, yy = 0;
    ForEach([&](Point slope, double, double) {
      xx += slope.x * slope.x;
      xy += slope.x * slope.y;
      yy += slope.y * slope.y;
    });
    const double smaller = (xx + yy - std::hypot(xx - yy, 2 * xy)) / 2;
    if (smaller < leastSlope_ * width_ * height_) return false;

    Point point = to;
    for (int i = 0; i < count_; ++i) {
      if (!Contains(next, point)) return false;
      found_.Cut(next, point);
      Point pull = {0, 0};
      ForEach(
          [&](Point slope, double before, double now) { pull = pull + slope * (before - now); });
      const double determinant = xx * yy - xy * xy;
      const Point step = {(yy * pull.x - xy * pull.y) / determinant,
                          (xx * pull.y - xy * pull.x) / determinant};
      point = point + step;
      if (std::hypot(step.x, step.y) < precision_) break;
    }
    if (!Contains(next, point)) return false;
    to = point;
    return true;
  }

 private:
  // Hands over the slope of the previous picture, its pixel, and that of the next picture.
  template <class F>
  void ForEach(F&& f) const {
    for (int64_t y = 0; y < height_; ++y) {
      const double *above = framed_.Row(y) + 1, *row = framed_.Row(y + 1) + 1,
                   *below = framed_.Row(y + 2) + 1, *found = found_.Row(y);
      for (int64_t x = 0; x < width_; ++x) {
        f(Point{(row[x + 1] - row[x - 1]) / 2, (below[x] - above[x]) / 2}, row[x], found[x]);
      }
    }
  }

  int64_t width_, height_;
  int count_;
  double precision_, leastSlope_;
  Window framed_, found_;  // the first with a pixel more on each side
};

}  // namespace

// Inputs are the pictures of both pyramids, the largest first, and the points.
void FollowPoints(const vpu::OpticalFlowParams& params, const Call& call) {
  constexpr int32_t kLargest = 29;
  Require(params.winWidth > 0 && params.winWidth <= kLargest && params.winHeight > 0 &&
              params.winHeight <= kLargest,
          "there is no window of this size");
  const size_t levels = params.numPryLevels;
  Require(levels > 0 && levels <= 10, "there is no pyramid of this height");
  std::vector<Plane> previous, next;
  Layout layout = {params.width, params.height, params.srcPitch, OfSize(params.elemSize)};
  for (size_t i = 0; i < levels; ++i) {
    const auto read = [&](size_t slot) {
      return Read(call, slot, layout, kLargest / 2 + 3, {params.borderType});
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
