// Operations that networks find objects with. They read boxes, each of which has four coordinates:
// x1, y1, x2, y2.

#include <algorithm>
#include <cmath>
#include <vector>

#include "host/kernels/Call.h"

namespace quiren::kernels {
namespace {

// Returns whether all operands are Float32, which every operation in this file requires.
bool AreFloats(const Call& call) {
  for (Operands operands : {call.inputs, call.outputs}) {
    for (const Tensor* tensor : operands) {
      if (tensor->type != Type::kFloat32) return false;
    }
  }
  return true;
}

// A box: its left, top, right and bottom edge.
struct Corners {
  float x1, y1, x2, y2;
};

double Area(const Corners& box) {
  return std::max(0.0, 1.0 * box.x2 - box.x1) * std::max(0.0, 1.0 * box.y2 - box.y1);
}

// Returns the area that two boxes share, divided by the area that they cover together: from 0 to 1.
double Overlap(const Corners& a, const Corners& b) {
  const double shared = Area(
      {std::max(a.x1, b.x1), std::max(a.y1, b.y1), std::min(a.x2, b.x2), std::min(a.y2, b.y2)});
  return shared > 0 ? shared / (Area(a) + Area(b) - shared) : 0;
}

// The inputs of kBoxTransform.
enum BoxTransformInput : size_t { kBoxes, kDeltas, kImageIndexes, kImageSizes };

// How kBoxTransform moves and resizes a box for a class. The box moves to the right by `moveX`
// times its width, and down by `moveY` times its height. Its width is multiplied by exp(growthX),
// and its height by exp(growthY).
struct Deltas {
  float moveX, moveY, growthX, growthY;
};
struct ImageSize {
  float height, width;
};

}  // namespace

// Returns why kBoxTransform can't be computed on these operands, or nullptr if it can.
const char* CheckBoxTransform(const Call& call) {
  if (!AreFloats(call)) return kWrongTypes;

  const Shape& boxes = call.inputs[kBoxes]->shape;  // [box, 4]
  if (boxes.rank() != 2 || boxes[1] != kCoordinates) return kWrongShapes;

  // The deltas have the shape [box, class * 4], like the result. For each class, four of them tell
  // how to move and resize the box.
  const Shape& deltas = call.inputs[kDeltas]->shape;
  if (deltas.rank() != 2 || deltas[0] != boxes[0]) return kWrongShapes;
  if (deltas[1] % kCoordinates != 0 || call.result().shape != deltas) return kWrongShapes;

  if (call.inputs[kImageIndexes]->Count() != boxes[0]) return kWrongShapes;  // one for each box
  const Shape& imageSizes = call.inputs[kImageSizes]->shape;  // [image, 2]: height and width
  return imageSizes.rank() == 2 && imageSizes[1] == 2 ? nullptr : kWrongShapes;
}

namespace {

// Moves and resizes a box along one dimension, where it reaches from `begin` to `end`, and cuts off
// what is outside the image. The box moves by `move` times its length, and `growth` is the natural
// logarithm of the factor by which its length grows. Returns the new begin and end.
std::pair<float, float> TransformRange(double begin, double end, double move, double growth,
                                       double imageExtent) {
  const double centre = (begin + end) / 2 + move * (end - begin);
  const double halfLength = std::exp(growth) * (end - begin) / 2;
  const auto clampToImage = [&](double coordinate) {
    return static_cast<float>(std::max(0.0, std::min(coordinate, imageExtent)));
  };
  return {clampToImage(centre - halfLength), clampToImage(centre + halfLength)};
}

}  // namespace

// Computes kBoxTransform: a network corrects boxes where it suspects objects. For each class that
// the object may have, four deltas tell how to move and resize the box.
void BoxTransform(const Call& call) {
  const auto* boxes = call.inputs[kBoxes]->As<Corners>();
  const auto* deltas = call.inputs[kDeltas]->As<Deltas>();  // [box][class], like `results`
  const auto* imageIndexes = call.inputs[kImageIndexes]->As<float>();
  const auto* imageSizes = call.inputs[kImageSizes]->As<ImageSize>();
  auto* results = call.result().As<Corners>();

  const int64_t boxCount = call.inputs[kBoxes]->shape[0];
  const int64_t classCount = call.inputs[kDeltas]->shape[1] / kCoordinates;
  const auto lastImage = static_cast<float>(call.inputs[kImageSizes]->shape[0] - 1);
  for (int64_t boxIndex = 0; boxIndex < boxCount; ++boxIndex) {
    const Corners& box = boxes[boxIndex];
    // The index comes from the caller's data. If there is no such image, take the nearest one.
    const float image = std::max(0.0f, std::min(imageIndexes[boxIndex], lastImage));
    const auto [imageHeight, imageWidth] = imageSizes[static_cast<int64_t>(image)];

    for (int64_t classIndex = 0; classIndex < classCount; ++classIndex) {
      const int64_t i = boxIndex * classCount + classIndex;
      const auto [moveX, moveY, growthX, growthY] = deltas[i];
      const auto [x1, x2] = TransformRange(box.x1, box.x2, moveX, growthX, imageWidth);
      const auto [y1, y2] = TransformRange(box.y1, box.y2, moveY, growthY, imageHeight);
      results[i] = {x1, y1, x2, y2};
    }
  }
}

namespace {

// A box with its score. In the inputs of kBoxNms, both are in row `row`, which has a box and a
// score for each class.
struct ScoredBox {
  float score;
  int64_t row, classIndex;
};

// Returns the new score of a box that was compared with a better box of the same class. `overlap`
// tells how far the two boxes overlap, from 0 to 1. `suppression.kind` must be kLinear or
// kGaussian, which lower scores.
float ReduceScore(const Suppression& suppression, float score, double overlap) {
  double factor = 1;
  if (suppression.kind == Suppression::kGaussian) {
    factor = std::exp(-overlap * overlap / suppression.sigma);
  } else if (overlap >= suppression.minOverlap) {
    factor = 1 - overlap;
  }
  return static_cast<float>(score * factor);
}

// Moves the boxes of one class from `pending` to `kept`, the best one first. A box that overlaps a
// better one probably shows the same object. So it is removed, or its score is lowered, as
// `suppression` says. Each row of `boxes` has one box for each of the `classes`.
void SuppressOverlaps(const Suppression& suppression, const Corners* boxes, int64_t classes,
                      std::vector<ScoredBox> pending, std::vector<ScoredBox>& kept) {
  const auto getBox = [&](const ScoredBox& box) {
    return boxes[box.row * classes + box.classIndex];
  };
  while (!pending.empty()) {
    const auto best = std::ranges::max_element(pending, {}, &ScoredBox::score);
    const Corners bestBox = getBox(*best);
    kept.push_back(*best);
    pending.erase(best);

    if (suppression.kind == Suppression::kHard) {
      std::erase_if(pending, [&](const ScoredBox& other) {
        return Overlap(bestBox, getBox(other)) >= suppression.minOverlap;
      });
      continue;
    }

    // For kLinear and kGaussian, compute new scores from the overlaps with `bestBox`, and remove
    // the boxes whose score is then too low.
    for (ScoredBox& other : pending) {
      other.score = ReduceScore(suppression, other.score, Overlap(bestBox, getBox(other)));
    }
    std::erase_if(pending, [&](const ScoredBox& other) {
      return !(other.score >= suppression.minReducedScore);  // also removes a score of NaN
    });
  }
}

}  // namespace

// Returns why kBoxNms can't be computed on these operands, or nullptr if it can.
const char* CheckBoxNms(const Call& call) {
  if (!AreFloats(call)) return kWrongTypes;

  const Shape& scores = call.inputs[0]->shape;   // [row, class]
  const Shape& boxes = call.inputs[1]->shape;    // [row, class * 4]
  const Tensor& imageIndexes = *call.inputs[2];  // one for each row
  if (scores.rank() != 2 || boxes.rank() != 2) return kWrongShapes;
  if (boxes[0] != scores[0] || imageIndexes.Count() != scores[0]) return kWrongShapes;
  if (boxes[1] % kCoordinates != 0 || boxes[1] / kCoordinates != scores[1]) return kWrongShapes;

  // The results must have room for equally many scores, boxes, classes and image indexes.
  const int64_t maxScores = call.outputs[0]->Count();
  const int64_t maxCoordinates = call.outputs[1]->Count();
  const int64_t maxClasses = call.outputs[2]->Count();
  const int64_t maxImageIndexes = call.outputs[3]->Count();
  if (maxCoordinates % kCoordinates != 0) return kWrongShapes;
  const bool haveSameRoom = maxCoordinates / kCoordinates == maxScores && maxClasses == maxScores &&
                            maxImageIndexes == maxScores;
  return haveSameRoom ? nullptr : kWrongShapes;
}

namespace {

// Removes all but the `maxBoxes` boxes with the highest scores. `boxes` must be sorted by class,
// and stays so.
void KeepBestBoxes(size_t maxBoxes, std::vector<ScoredBox>& boxes) {
  if (boxes.size() <= maxBoxes) return;
  std::ranges::stable_sort(boxes, std::greater(), &ScoredBox::score);
  boxes.resize(maxBoxes);
  std::ranges::stable_sort(boxes, {}, &ScoredBox::classIndex);
}

// Writes the results of kBoxNms: for each box its score, corners, class and image index. Writes as
// many as there is room for, and fills the rest with zeros. Each row of `boxes` has one box for
// each of the `classes`. The boxes of a row belong to the same image.
void WriteBoxes(std::span<const ScoredBox> results, const Corners* boxes, int64_t classes,
                const float* imageIndexes, Operands outputs) {
  enum Output : size_t { kScores, kCorners, kClasses, kImages };
  for (const Tensor* output : outputs) {
    std::fill_n(output->As<float>(), output->Count(), 0.0f);
  }
  const size_t count = std::min<size_t>(results.size(), outputs[kScores]->Count());
  for (size_t i = 0; i < count; ++i) {
    const auto& [score, row, classIndex] = results[i];
    outputs[kScores]->As<float>()[i] = score;
    outputs[kCorners]->As<Corners>()[i] = boxes[row * classes + classIndex];
    outputs[kClasses]->As<float>()[i] = static_cast<float>(classIndex);
    outputs[kImages]->As<float>()[i] = imageIndexes[row];
  }
}

}  // namespace

// Computes kBoxNms. A network often finds the same object in several boxes. For each image and each
// class but the background, this keeps the best boxes, and removes those that overlap them or
// lowers their scores.
void BoxNms(const Call& call) {
  const Suppression& suppression = call.attributes.suppression;
  const int64_t rows = call.input().shape[0], classes = call.input().shape[1];
  const auto* scores = call.inputs[0]->As<float>();  // [row][class]
  const auto* boxes = call.inputs[1]->As<Corners>();
  const auto* imageIndexes = call.inputs[2]->As<float>();

  std::vector<ScoredBox> results;
  for (int64_t begin = 0, end; begin < rows; begin = end) {
    // Rows `begin` to `end` - 1 belong to one image.
    end = begin + 1;
    while (end < rows && imageIndexes[end] == imageIndexes[begin]) ++end;

    std::vector<ScoredBox> kept;
    for (int64_t classIndex = 1; classIndex < classes; ++classIndex) {  // 0 is the background
      std::vector<ScoredBox> pending;
      for (int64_t row = begin; row < end; ++row) {
        const float score = scores[row * classes + classIndex];
        if (score >= suppression.minScore) pending.push_back({score, row, classIndex});
      }
      // Append the boxes of this class to `kept`, without those that are suppressed.
      SuppressOverlaps(suppression, boxes, classes, std::move(pending), kept);
    }
    if (suppression.maxBoxes >= 0) KeepBestBoxes(suppression.maxBoxes, kept);
    results.insert(results.end(), kept.begin(), kept.end());
  }
  WriteBoxes(results, boxes, classes, imageIndexes, call.outputs);
}

// Returns why kHeatmapMax can't be computed on these operands, or nullptr if it can.
const char* CheckHeatmapMax(const Call& call) {
  if (!AreFloats(call)) return kWrongTypes;
  const Shape &maps = call.input().shape, &boxes = call.inputs[1]->shape;
  const bool fits = maps.rank() == 4 && boxes == Shape{maps[0], kCoordinates} &&
                    call.result().shape == Shape{maps[0], maps[3]} &&
                    call.outputs[1]->shape == Shape{maps[0], maps[3], 2};
  return fits ? nullptr : kWrongShapes;
}

namespace {

// Returns which row or column of a map to read for the number `index`, which can be one before the
// first or one behind the last. Outside the map lies its mirror image.
int64_t MirrorIndex(int64_t index, int64_t extent) {
  if (extent == 1) return 0;
  if (index < 0) return 1;
  return index == extent ? extent - 2 : index;
}

// A map in which kHeatmapMax finds the peak. The maps of a box are interleaved in memory: first
// come the first elements of all maps, then their second elements, and so on. So neighbours in a
// row of a map are `stride` elements apart.
struct Heatmap {
  const float* first;
  int64_t height, width, stride;

  float Get(int64_t column, int64_t row) const { return first[(row * width + column) * stride]; }
  // Returns an element like Get, but `column` and `row` may also be one outside the map. Then
  // MirrorIndex chooses one inside instead: in a map with 5 columns, column 1 for column -1.
  float GetMirrored(int64_t column, int64_t row) const {
    return Get(MirrorIndex(column, width), MirrorIndex(row, height));
  }
};

// Returns the column and the row of the greatest element, or of the first one if several are
// equally great.
std::pair<int64_t, int64_t> FindGreatest(const Heatmap& map) {
  int64_t greatestColumn = 0, greatestRow = 0;
  float greatest = map.Get(0, 0);
  for (int64_t row = 0; row < map.height; ++row) {
    for (int64_t column = 0; column < map.width; ++column) {
      const float element = map.Get(column, row);
      if (!(element > greatest)) continue;
      greatest = element;
      greatestColumn = column;
      greatestRow = row;
    }
  }
  return {greatestColumn, greatestRow};
}

// A curved surface that fits an element of a map and its eight neighbours. x and y are distances
// from this element.
struct Surface {
  double centre;                  // the height at the element
  double slopeX, slopeY;          // the first derivatives there
  double curvatureX, curvatureY;  // the second derivatives
  double twist;                   // how the slope along x changes along y

  double GetHeight(double x, double y) const {
    return centre + slopeX * x + slopeY * y + (curvatureX * x * x + curvatureY * y * y) / 2 +
           twist * x * y;
  }
};

// The distance from an element of a map to a point that can lie between the elements.
struct Distance {
  double x, y;
};

// Returns a quadratic surface that approximates the map around the element at `column` and `row`.
// Its slopes and curvatures come from the differences between neighbouring elements.
Surface FitSurface(const Heatmap& map, int64_t column, int64_t row) {
  const auto getNeighbour = [&](int x, int y) { return map.GetMirrored(column + x, row + y); };
  const double centre = getNeighbour(0, 0);
  const double left = getNeighbour(-1, 0), right = getNeighbour(1, 0);
  const double above = getNeighbour(0, -1), below = getNeighbour(0, 1);
  const double twist =
      (getNeighbour(1, 1) - getNeighbour(-1, 1) - getNeighbour(1, -1) + getNeighbour(-1, -1)) / 4;
  return {.centre = centre,
          .slopeX = (right - left) / 2,
          .slopeY = (below - above) / 2,
          .curvatureX = left + right - 2 * centre,
          .curvatureY = above + below - 2 * centre,
          .twist = twist};
}

// Returns the peak of a surface that FitSurface has fitted to an element and its neighbours, as the
// distance from this element. If the surface is flatter than `epsilon` allows, returns {0, 0}, that
// is, the element itself.
Distance FindPeak(const Surface& surface, float epsilon) {
  const auto& [centre, slopeX, slopeY, curvatureX, curvatureY, twist] = surface;
  const double determinant = curvatureX * curvatureY - twist * twist;
  const bool isCurved =
      std::abs(determinant) > epsilon * (curvatureX * curvatureX + curvatureY * curvatureY);
  if (!isCurved) return {0, 0};

  // Find the point where both slopes are 0. It is the peak or, in some surfaces, a saddle point,
  // which is returned like a peak. Solve these equations for x and y:
  //   slopeX + curvatureX * x + twist * y = 0
  //   slopeY + twist * x + curvatureY * y = 0
  const double x = (twist * slopeY - curvatureY * slopeX) / determinant;
  const double y = (twist * slopeX - curvatureX * slopeY) / determinant;

  // The peak may be at most kMaxDistance from the element that the surface was fitted to, along x
  // and along y. If it is farther away, move it straight towards this element.
  constexpr double kMaxDistance = 1.5;
  const double factor = std::min(1.0, kMaxDistance / std::max(std::abs(x), std::abs(y)));
  return {x * factor, y * factor};
}

// The peak of a map. x and y tell where it is: 0 is the left or top edge of the map, and 1 the
// right or bottom edge.
struct MapPeak {
  double value, x, y;
};

// Finds the peak of a map. It can lie between the elements, near the greatest one.
MapPeak FindMapPeak(const Heatmap& map, float epsilon) {
  const auto [column, row] = FindGreatest(map);
  const Surface surface = FitSurface(map, column, row);
  const Distance distance = FindPeak(surface, epsilon);
  // The centre of an element is half an element from its left and top edge.
  return {.value = surface.GetHeight(distance.x, distance.y),
          .x = (column + distance.x + 0.5) / map.width,
          .y = (row + distance.y + 0.5) / map.height};
}

}  // namespace

// Computes kHeatmapMax. A network that finds points of an object, such as the joints of a person,
// gives a map for each point: the greater an element, the more likely the point is there. This
// finds the peak of each map, and its position in the same coordinates as the object's box.
void HeatmapMax(const Call& call) {
  struct Position {
    float x, y;
  };
  const Shape& shape = call.input().shape;  // [box, row, column, point]
  const int64_t boxCount = shape[0], height = shape[1], width = shape[2], points = shape[3];
  const auto* boxes = call.inputs[1]->As<Corners>();
  const auto* maps = call.input().As<float>();        // [box][row][column][point]
  auto* peakValues = call.result().As<float>();       // [box][point]
  auto* positions = call.outputs[1]->As<Position>();  // [box][point]

  for (int64_t boxIndex = 0; boxIndex < boxCount; ++boxIndex) {
    const Corners& box = boxes[boxIndex];
    const float* mapsOfBox = maps + boxIndex * height * width * points;
    for (int64_t point = 0; point < points; ++point) {
      // The maps of a box are interleaved: each position has an element of every map.
      const Heatmap map = {mapsOfBox + point, height, width, /*stride=*/points};
      const MapPeak peak = FindMapPeak(map, call.attributes.epsilon);

      // The map covers the box: `peak.x` is 0 at the left edge of the box, and 1 at its right edge.
      // Convert the position to the coordinates in which the box's corners are given.
      const int64_t i = boxIndex * points + point;
      peakValues[i] = static_cast<float>(peak.value);
      positions[i] = {static_cast<float>(box.x1 + peak.x * (box.x2 - box.x1)),
                      static_cast<float>(box.y1 + peak.y * (box.y2 - box.y1))};
    }
  }
}

}  // namespace quiren::kernels
