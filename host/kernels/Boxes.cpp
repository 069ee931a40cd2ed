// Operations on boxes, which are rows of four coordinates: x1, y1, x2, y2.

#include <algorithm>
#include <cmath>
#include <vector>

#include "host/kernels/Call.h"

namespace quiren::kernels {
namespace {

bool AreFloats(const Call& call) {
  for (Operands operands : {call.inputs, call.outputs}) {
    for (const Tensor* tensor : operands) {
      if (tensor->type != Type::kFloat32) return false;
    }
  }
  return true;
}

struct Corners {
  float x1, y1, x2, y2;
};
constexpr int32_t kCoordinates = 4;  // of a box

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

const char* CheckBoxTransform(const Call& call) {
  if (!AreFloats(call)) return kWrongTypes;
  const Shape &boxes = call.x().shape, &deltas = call.inputs[1]->shape;
  const Shape& sizes = call.inputs[3]->shape;
  const bool fits = boxes.rank() == 2 && boxes[1] == kCoordinates && deltas.rank() == 2 &&
                    deltas[0] == boxes[0] && deltas[1] % kCoordinates == 0 &&
                    call.inputs[2]->Count() == boxes[0] && sizes.rank() == 2 && sizes[1] == 2 &&
                    call.y().shape == deltas;
  return fits ? nullptr : kWrongShapes;
}

void BoxTransform(const Call& call) {
  const Tensor& deltas = *call.inputs[1];
  const auto* boxes = call.x().As<Corners>();
  const auto* imageSizes = call.inputs[3]->As<float>();  // height, width
  const int64_t classes = deltas.shape[1] / kCoordinates;
  const auto lastImage = static_cast<float>(call.inputs[3]->shape[0] - 1);
  for (int64_t i = 0; i < call.x().shape[0]; ++i) {
    const float image = call.inputs[2]->As<float>()[i];
    const float* imageSize =
        imageSizes + 2 * static_cast<int64_t>(std::max(0.0f, std::min(image, lastImage)));

    // Moves and resizes a box along one dimension, and cuts off what is outside the image. `move`
    // is in lengths of the box, and `growth` is the logarithm of a factor.
    const auto transform = [](double begin, double end, double move, double growth,
                              double imageExtent) {
      const double centre = (begin + end) / 2 + move * (end - begin);
      const double halfLength = std::exp(growth) * (end - begin) / 2;
      const auto cut = [&](double coordinate) {
        return static_cast<float>(std::max(0.0, std::min(coordinate, imageExtent)));
      };
      return std::pair(cut(centre - halfLength), cut(centre + halfLength));
    };

    for (int64_t k = i * classes; k < (i + 1) * classes; ++k) {
      const float* delta = deltas.As<float>() + kCoordinates * k;
      const auto [x1, x2] = transform(boxes[i].x1, boxes[i].x2, delta[0], delta[2], imageSize[1]);
      const auto [y1, y2] = transform(boxes[i].y1, boxes[i].y2, delta[1], delta[3], imageSize[0]);
      call.y().As<Corners>()[k] = {x1, y1, x2, y2};
    }
  }
}

namespace {

// A box with its score: the one for class `column` in row `row` of kBoxNms's inputs.
struct ScoredBox {
  float score;
  int64_t row, column;
};

// Moves boxes of one class from `pending` to `kept`, the best first. Each of them removes the
// pending boxes that it overlaps, or lowers their scores, as `suppression` says.
void SuppressOverlaps(const Suppression& suppression, const Corners* boxes, int64_t classes,
                      std::vector<ScoredBox> pending, std::vector<ScoredBox>& kept) {
  const auto getBox = [&](const ScoredBox& box) { return boxes[box.row * classes + box.column]; };
  while (!pending.empty()) {
    const auto best = std::ranges::max_element(pending, {}, &ScoredBox::score);
    const Corners bestBox = getBox(kept.emplace_back(*best));
    pending.erase(best);
    std::erase_if(pending, [&](ScoredBox& other) {
      const double overlap = Overlap(bestBox, getBox(other));
      const bool isTooLarge = overlap >= suppression.overlap;
      if (suppression.kind == Suppression::kHard) return isTooLarge;
      const double factor = suppression.kind == Suppression::kGaussian
                                ? std::exp(-overlap * overlap / suppression.sigma)
                            : isTooLarge ? 1 - overlap
                                         : 1;
      other.score = static_cast<float>(other.score * factor);
      return !(other.score >= suppression.lowestReduced);  // true for NaN, too
    });
  }
}

}  // namespace

const char* CheckBoxNms(const Call& call) {
  if (!AreFloats(call)) return kWrongTypes;
  const Shape &scores = call.x().shape, &boxes = call.inputs[1]->shape;
  const int64_t maxResults = call.y().Count();
  const bool fits = scores.rank() == 2 && boxes.rank() == 2 && boxes[0] == scores[0] &&
                    boxes[1] / kCoordinates == scores[1] && boxes[1] % kCoordinates == 0 &&
                    call.inputs[2]->Count() == scores[0] &&
                    call.outputs[1]->Count() / kCoordinates == maxResults &&
                    call.outputs[1]->Count() % kCoordinates == 0 &&
                    call.outputs[2]->Count() == maxResults &&
                    call.outputs[3]->Count() == maxResults;
  return fits ? nullptr : kWrongShapes;
}

void BoxNms(const Call& call) {
  const Suppression& suppression = call.attributes.suppression;
  const int64_t rows = call.x().shape[0], classes = call.x().shape[1];
  const auto* scores = call.x().As<float>();
  const auto* boxes = call.inputs[1]->As<Corners>();
  const auto* images = call.inputs[2]->As<float>();

  std::vector<ScoredBox> results;
  for (int64_t begin = 0, end; begin < rows; begin = end) {
    // Rows `begin` to `end` - 1 belong to one image.
    for (end = begin + 1; end < rows && images[end] == images[begin];) ++end;

    std::vector<ScoredBox> kept;
    for (int64_t column = 1; column < classes; ++column) {  // class 0 is the background
      std::vector<ScoredBox> pending;
      for (int64_t row = begin; row < end; ++row) {
        const float score = scores[row * classes + column];
        if (score >= suppression.lowest) pending.push_back({score, row, column});
      }
      SuppressOverlaps(suppression, boxes, classes, std::move(pending), kept);
    }

    // If there are too many boxes, keep the best ones, again in the order of their classes.
    if (suppression.most >= 0 && kept.size() > static_cast<size_t>(suppression.most)) {
      std::ranges::stable_sort(kept, std::greater(), &ScoredBox::score);
      kept.resize(suppression.most);
      std::ranges::stable_sort(kept, {}, &ScoredBox::column);
    }
    results.insert(results.end(), kept.begin(), kept.end());
  }

  const Operands& y = call.outputs;  // scores, boxes, classes, images
  results.resize(std::min<size_t>(results.size(), y[0]->Count()));
  for (const Tensor* output : y) {
    std::fill_n(output->As<float>(), output->Count(), 0.0f);
  }
  for (size_t i = 0; i < results.size(); ++i) {
    const auto& [score, row, column] = results[i];
    y[0]->As<float>()[i] = score;
    y[1]->As<Corners>()[i] = boxes[row * classes + column];
    y[2]->As<float>()[i] = static_cast<float>(column);
    y[3]->As<float>()[i] = images[row];
  }
}

const char* CheckHeatmapMax(const Call& call) {
  if (!AreFloats(call)) return kWrongTypes;
  const Shape &maps = call.x().shape, &boxes = call.inputs[1]->shape;
  const bool fits = maps.rank() == 4 && boxes == Shape{maps[0], kCoordinates} &&
                    call.y().shape == Shape{maps[0], maps[3]} &&
                    call.outputs[1]->shape == Shape{maps[0], maps[3], 2};
  return fits ? nullptr : kWrongShapes;
}

namespace {

struct Peak {
  double x, y, value;
};

// Returns the highest point of a map, which can lie between its elements: the peak of the parabolic
// surface through the greatest element, at `column` and `row`, and its eight neighbours. getElement
// must also return elements just outside the map.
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
  double x = 0, y = 0;  // from the greatest element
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

}  // namespace

void HeatmapMax(const Call& call) {
  const Shape& shape = call.x().shape;
  const int64_t height = shape[1], width = shape[2], points = shape[3];
  for (int64_t i = 0; i < shape[0] * points; ++i) {
    // The maps of a box are interleaved: neighbours in one map are `points` elements apart.
    const float* map = call.x().As<float>() + i / points * height * width * points + i % points;
    int64_t greatest = 0;
    for (int64_t k = 1; k < height * width; ++k) {
      if (map[k * points] > map[greatest * points]) greatest = k;
    }

    // Outside the map lies its mirror image.
    const auto mirror = [](int64_t index, int64_t extent) {
      return extent == 1 ? 0 : index < 0 ? 1 : index == extent ? extent - 2 : index;
    };
    const Peak peak =
        FindPeak(greatest % width, greatest / width, call.attributes.epsilon,
                 [&](int64_t column, int64_t row) {
                   return map[(mirror(row, height) * width + mirror(column, width)) * points];
                 });

    // The map covers the box. The centre of its first element is half an element from the edge.
    const Corners& box = call.inputs[1]->As<Corners>()[i / points];
    float* position = call.outputs[1]->As<float>() + 2 * i;
    call.y().As<float>()[i] = static_cast<float>(peak.value);
    position[0] = static_cast<float>(box.x1 + (peak.x + 0.5) / width * (box.x2 - box.x1));
    position[1] = static_cast<float>(box.y1 + (peak.y + 0.5) / height * (box.y2 - box.y1));
  }
}

}  // namespace quiren::kernels
