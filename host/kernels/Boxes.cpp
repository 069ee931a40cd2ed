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

}  // namespace

// Returns why kBoxTransform can't be computed on these operands, or nullptr if it can.
const char* CheckBoxTransform(const Call& call) {
  if (!AreFloats(call)) return kWrongTypes;
  const Shape &boxes = call.inputs[0]->shape, &deltas = call.inputs[1]->shape;
  const Tensor& imageIndexes = *call.inputs[2];
  const Shape& imageSizes = call.inputs[3]->shape;
  // There are four deltas for each class, and a height and a width for each image.
  const bool fits = boxes.rank() == 2 && boxes[1] == kCoordinates && deltas.rank() == 2 &&
                    deltas[0] == boxes[0] && deltas[1] % kCoordinates == 0 &&
                    imageIndexes.Count() == boxes[0] && imageSizes.rank() == 2 &&
                    imageSizes[1] == 2 && call.result().shape == deltas;
  return fits ? nullptr : kWrongShapes;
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
  const Tensor& deltas = *call.inputs[1];
  const auto* boxes = call.inputs[0]->As<Corners>();
  const auto* imageIndexes = call.inputs[2]->As<float>();
  const auto* imageSizes = call.inputs[3]->As<float>();  // height, width
  const int64_t classes = deltas.shape[1] / kCoordinates;
  const auto lastImage = static_cast<float>(call.inputs[3]->shape[0] - 1);
  for (int64_t box = 0; box < call.inputs[0]->shape[0]; ++box) {
    // The index comes from the caller's data. If there is no such image, take the nearest one.
    const float image = std::max(0.0f, std::min(imageIndexes[box], lastImage));
    const float* imageSize = imageSizes + 2 * static_cast<int64_t>(image);

    for (int64_t i = box * classes; i < (box + 1) * classes; ++i) {
      // The moves to the right and down, and the growth of the width and of the height.
      const float* delta = deltas.As<float>() + kCoordinates * i;
      const auto [x1, x2] =
          TransformRange(boxes[box].x1, boxes[box].x2, delta[0], delta[2], imageSize[1]);
      const auto [y1, y2] =
          TransformRange(boxes[box].y1, boxes[box].y2, delta[1], delta[3], imageSize[0]);
      call.result().As<Corners>()[i] = {x1, y1, x2, y2};
    }
  }
}

namespace {

// A box with its score. In the inputs of kBoxNms, both are in row `row`, which has a box and a
// score for each class. `column` is the class.
struct ScoredBox {
  float score;
  int64_t row, column;
};

// Moves the boxes of one class from `pending` to `kept`, the best one first. Each of them probably
// shows the same object as the boxes that it overlaps, so it removes these from `pending` or lowers
// their scores, as `suppression` says. Each row of `boxes` has one box for each of the `classes`.
void SuppressOverlaps(const Suppression& suppression, const Corners* boxes, int64_t classes,
                      std::vector<ScoredBox> pending, std::vector<ScoredBox>& kept) {
  const auto getBox = [&](const ScoredBox& box) { return boxes[box.row * classes + box.column]; };
  while (!pending.empty()) {
    const auto best = std::ranges::max_element(pending, {}, &ScoredBox::score);
    const Corners bestBox = getBox(kept.emplace_back(*best));
    pending.erase(best);

    std::erase_if(pending, [&](ScoredBox& other) {
      const double overlap = Overlap(bestBox, getBox(other));
      const bool overlapsTooMuch = overlap >= suppression.minOverlap;
      if (suppression.kind == Suppression::kHard) return overlapsTooMuch;

      double factor = 1;
      if (suppression.kind == Suppression::kGaussian) {
        factor = std::exp(-overlap * overlap / suppression.sigma);
      } else if (overlapsTooMuch) {
        factor = 1 - overlap;
      }
      other.score = static_cast<float>(other.score * factor);
      return !(other.score >= suppression.minReducedScore);  // true for NaN, too
    });
  }
}

}  // namespace

// Returns why kBoxNms can't be computed on these operands, or nullptr if it can.
const char* CheckBoxNms(const Call& call) {
  if (!AreFloats(call)) return kWrongTypes;
  const Shape &scores = call.inputs[0]->shape, &boxes = call.inputs[1]->shape;
  const Tensor& imageIndexes = *call.inputs[2];
  const bool inputsFit = scores.rank() == 2 && boxes.rank() == 2 && boxes[0] == scores[0] &&
                         boxes[1] / kCoordinates == scores[1] && boxes[1] % kCoordinates == 0 &&
                         imageIndexes.Count() == scores[0];

  // The results must have room for equally many scores, boxes, classes and image indexes.
  const int64_t maxResults = call.outputs[0]->Count();
  const int64_t boxCoordinates = call.outputs[1]->Count();
  const bool resultsFit =
      boxCoordinates / kCoordinates == maxResults && boxCoordinates % kCoordinates == 0 &&
      call.outputs[2]->Count() == maxResults && call.outputs[3]->Count() == maxResults;
  return inputsFit && resultsFit ? nullptr : kWrongShapes;
}

namespace {

// Removes all but the `maxBoxes` boxes with the highest scores. The others stay in the order of
// their classes.
void KeepBestBoxes(size_t maxBoxes, std::vector<ScoredBox>& boxes) {
  if (boxes.size() <= maxBoxes) return;
  std::ranges::stable_sort(boxes, std::greater(), &ScoredBox::score);
  boxes.resize(maxBoxes);
  std::ranges::stable_sort(boxes, {}, &ScoredBox::column);
}

// Writes the results of kBoxNms: for each box its score, corners, class and image index. Writes as
// many as there is room for, and fills the rest with zeros.
void WriteBoxes(std::span<const ScoredBox> results, const Corners* boxes, int64_t classes,
                const float* imageIndexes, Operands outputs) {
  enum Output : size_t { kScores, kBoxes, kClasses, kImageIndexes };
  for (const Tensor* output : outputs) {
    std::fill_n(output->As<float>(), output->Count(), 0.0f);
  }
  const size_t count = std::min<size_t>(results.size(), outputs[kScores]->Count());
  for (size_t i = 0; i < count; ++i) {
    const auto& [score, row, column] = results[i];
    outputs[kScores]->As<float>()[i] = score;
    outputs[kBoxes]->As<Corners>()[i] = boxes[row * classes + column];
    outputs[kClasses]->As<float>()[i] = static_cast<float>(column);
    outputs[kImageIndexes]->As<float>()[i] = imageIndexes[row];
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
    for (int64_t column = 1; column < classes; ++column) {  // class 0 is the background
      std::vector<ScoredBox> pending;
      for (int64_t row = begin; row < end; ++row) {
        const float score = scores[row * classes + column];
        if (score >= suppression.minScore) pending.push_back({score, row, column});
      }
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

struct Peak {
  double x, y, value;
};

// Returns the highest point of a map, which can lie between its elements: the peak of a parabolic
// surface that fits the greatest element, at `column` and `row`, and its eight neighbours.
// getElement(column, row) must also return elements just outside the map. `epsilon` is how flat the
// surface may be. If it is flatter, its peak is taken to be at the greatest element.
template <class F>
Peak FindPeak(int64_t column, int64_t row, float epsilon, F&& getElement) {
  const double centre = getElement(column, row);
  const double left = getElement(column - 1, row), right = getElement(column + 1, row);
  const double above = getElement(column, row - 1), below = getElement(column, row + 1);

  // The first and second derivatives of the surface at the greatest element.
  const double slopeX = (right - left) / 2, slopeY = (below - above) / 2;
  const double xx = left + right - 2 * centre, yy = above + below - 2 * centre;
  const double xy = (getElement(column + 1, row + 1) - getElement(column - 1, row + 1) -
                     getElement(column + 1, row - 1) + getElement(column - 1, row - 1)) /
                    4;

  // The peak is where both slopes are 0. That is found by solving two linear equations, unless the
  // surface is so flat that the solution means nothing.
  const double determinant = xx * yy - xy * xy;
  double x = 0, y = 0;  // the distance of the peak from the greatest element
  if (std::abs(determinant) > epsilon * (xx * xx + yy * yy)) {
    x = (xy * slopeY - yy * slopeX) / determinant;
    y = (xy * slopeX - xx * slopeY) / determinant;
    // A peak farther away than this is moved closer.
    constexpr double kMaxDistance = 1.5;
    const double factor = std::min(1.0, kMaxDistance / std::max(std::abs(x), std::abs(y)));
    x *= factor;
    y *= factor;
  }
  return {column + x, row + y,
          centre + slopeX * x + slopeY * y + (xx * x * x + yy * y * y) / 2 + xy * x * y};
}

// Returns which row or column of a map to read for the number `index`, which can be one before the
// first or one behind the last. Outside the map lies its mirror image.
int64_t MirrorIndex(int64_t index, int64_t extent) {
  if (extent == 1) return 0;
  if (index < 0) return 1;
  return index == extent ? extent - 2 : index;
}

}  // namespace

// Computes kHeatmapMax. A network that finds points of an object, such as the joints of a person,
// gives a map for each point: the greater an element, the more likely the point is there. This
// finds the peak of each map, and where it lies in the object's box.
void HeatmapMax(const Call& call) {
  const Shape& shape = call.input().shape;  // [box, row, column, point]
  const int64_t boxes = shape[0], height = shape[1], width = shape[2], points = shape[3];
  for (int64_t i = 0; i < boxes * points; ++i) {
    const int64_t boxIndex = i / points, point = i % points;

    // The maps of a box are interleaved: neighbours in one map are `points` elements apart.
    const float* map = call.input().As<float>() + boxIndex * height * width * points + point;
    int64_t greatest = 0;
    for (int64_t k = 1; k < height * width; ++k) {
      if (map[k * points] > map[greatest * points]) greatest = k;
    }

    // The peak can lie between the elements of the map. Outside the map lies its mirror image.
    const auto getElement = [&](int64_t column, int64_t row) {
      return map[(MirrorIndex(row, height) * width + MirrorIndex(column, width)) * points];
    };
    const Peak peak =
        FindPeak(greatest % width, greatest / width, call.attributes.epsilon, getElement);

    // The map covers the box. The centre of its first element is half an element from the edge.
    const Corners& box = call.inputs[1]->As<Corners>()[boxIndex];
    float* position = call.outputs[1]->As<float>() + 2 * i;  // x and y
    call.result().As<float>()[i] = static_cast<float>(peak.value);
    position[0] = static_cast<float>(box.x1 + (peak.x + 0.5) / width * (box.x2 - box.x1));
    position[1] = static_cast<float>(box.y1 + (peak.y + 0.5) / height * (box.y2 - box.y1));
  }
}

}  // namespace quiren::kernels
