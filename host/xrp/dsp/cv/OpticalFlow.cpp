// Follows points from one image of a video to the next one, by the method of Lucas and Kanade. Both
// images come as pyramids, that is, in several sizes, each half as large as the one before. The
// search begins in the smallest images, where points have moved by few pixels, and is refined in
// larger and larger ones.

#include <algorithm>
#include <cmath>
#include <optional>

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

// A copy of the part of an image around a point. The point can lie between pixels, so they are
// interpolated.
class Window {
 public:
  Window(int64_t width, int64_t height) : width_(width), height_(height), pixels_(width * height) {}

  // Copies the pixels around `center`. The margin of `plane` must be wide enough for them, and for
  // one more row and column, which the interpolation reads.
  void CopyFrom(const Plane& plane, Point center) {
    const double left = center.x - (width_ - 1) / 2.0, top = center.y - (height_ - 1) / 2.0;
    const auto x = static_cast<int64_t>(std::floor(left)),
               y = static_cast<int64_t>(std::floor(top));
    // To interpolate, the right one of two pixels has the weight `right`, and the lower one has the
    // weight `low`.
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

// Finds points of one image in the next one. Both have the same size.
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

  // Returns the position in the image `next` that looks like `previous` at `from`. The search
  // begins at `guess`. Returns std::nullopt if `from` lies outside `previous`, if there is too
  // little contrast around it in some direction, or if the search leaves `next`.
  std::optional<Point> Follow(const Plane& previous, const Plane& next, Point from, Point guess) {
    if (!Contains(previous, from)) return std::nullopt;
    previousWindow_.CopyFrom(previous, from);

    // A matrix of products of the window's slopes. If one of its eigenvalues is small, the window
    // looks nearly the same when it is moved in a certain direction, and the point can't be found.
    double xx = 0, xy = 0, yy = 0;
    ForEachPixel([&](Point slope, double, double) {
      xx += slope.x * slope.x;
      xy += slope.x * slope.y;
      yy += slope.y * slope.y;
    });
    const double smallerEigenvalue = (xx + yy - std::hypot(xx - yy, 2 * xy)) / 2;
    if (smallerEigenvalue < minEigenvalue_ * width_ * height_) return std::nullopt;

    // Move the point step by step. Each step is the solution of the equation matrix * step =
    // mismatch.
    Point point = guess;
    for (int i = 0; i < maxSteps_; ++i) {
      if (!Contains(next, point)) return std::nullopt;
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
    if (!Contains(next, point)) return std::nullopt;
    return point;
  }

 private:
  // Calls f(slope, before, now) for each pixel of the window. `slope` and `before` are the slope
  // and the value there in `previousWindow_`, and `now` is the value in `nextWindow_`.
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

constexpr int32_t kMaxWindow = 29;  // extent of the part of an image that is compared, in pixels

// The two images, each in several sizes. Index 0 is the largest size.
struct Pyramids {
  std::vector<Plane> previous, next;
};

// Reads the images from the operation's inputs. The first inputs are the previous image in all its
// sizes, and the following ones are the next image in the same sizes.
Pyramids ReadPyramids(const vpu::OpticalFlowParams& params, const Call& call) {
  // Half of a window can lie beyond the edge of an image. The slopes and the interpolation at the
  // window's own edge need a few pixels more.
  constexpr int64_t kMargin = kMaxWindow / 2 + 3;
  const size_t levels = params.numPryLevels;
  Pyramids pyramids;
  Layout layout = {params.width, params.height, params.srcPitch, GetElementOfSize(params.elemSize)};
  for (size_t level = 0; level < levels; ++level) {
    const size_t previousSlot = level, nextSlot = levels + level;
    pyramids.previous.push_back(
        ReadImage(call, previousSlot, layout, kMargin, {params.borderType}));
    pyramids.next.push_back(ReadImage(call, nextSlot, layout, kMargin, {params.borderType}));

    // The images of the next level have half the extents, rounded up, and no gaps between rows.
    layout.width = layout.pitch = (layout.width + 1) / 2;
    layout.height = (layout.height + 1) / 2;
  }
  return pyramids;
}

// Returns the size of the images at a level, compared with those at level 0. Each level has half
// the size of the one before.
double GetScale(size_t level) { return std::ldexp(1, -static_cast<int>(level)); }

// A position in the next image. It is only a guess if the point wasn't found.
struct FollowedPoint {
  Point position;
  bool isFound;
};

// Returns where a point of the previous image lies in the next one. `start` and the result are
// positions in the largest images.
FollowedPoint FollowPoint(Tracker& tracker, const Pyramids& pyramids, Point start) {
  // Begin with the smallest images, and with the guess that the point hasn't moved.
  const size_t levels = pyramids.previous.size();
  Point guess = start * GetScale(levels - 1);
  bool isFound = false;
  for (size_t level = levels; level-- > 0;) {
    // Improve the guess with the images of this level.
    const Point from = start * GetScale(level);
    const std::optional<Point> found =
        tracker.Follow(pyramids.previous[level], pyramids.next[level], from, guess);
    isFound = found.has_value();
    if (isFound) guess = *found;

    if (level > 0) guess = guess * 2;  // coordinates are twice as large at level - 1
  }
  // `isFound` now tells whether the point was found in the largest images, which came last. It
  // doesn't matter whether it was found in the smaller ones.
  return {.position = guess, .isFound = isFound};
}

}  // namespace

// Executes the operation: follows points from one image to the next one. The inputs are the images
// of both pyramids, each with the largest image first, the points, and another input, which is
// ignored here. The outputs are the new positions, and whether each point was found.
void FollowPoints(const vpu::OpticalFlowParams& params, const Call& call) {
  Require(params.winWidth > 0 && params.winWidth <= kMaxWindow && params.winHeight > 0 &&
              params.winHeight <= kMaxWindow,
          "there is no window of this size");
  const size_t levels = params.numPryLevels;
  Require(levels > 0 && levels <= 10, "there is no pyramid of this height");
  const Pyramids pyramids = ReadPyramids(params, call);

  // Positions are pairs of floats, x and y.
  Require(params.numPoints > 0, "there are no points");
  const uint64_t count = params.numPoints;
  const float* points = call.GetInput<float>(2 * levels, 2 * count);
  float* results = call.GetOutput<float>(0, 2 * count);
  uint8_t* areFound = call.GetOutput(1, count);

  Tracker tracker(params);
  for (uint64_t i = 0; i < count; ++i) {
    const Point start = {points[2 * i], points[2 * i + 1]};
    const FollowedPoint followed = FollowPoint(tracker, pyramids, start);
    results[2 * i] = static_cast<float>(followed.position.x);
    results[2 * i + 1] = static_cast<float>(followed.position.y);
    areFound[i] = followed.isFound;
  }
}

}  // namespace quiren::host::xrp
