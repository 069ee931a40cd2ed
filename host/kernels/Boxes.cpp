// Operations on boxes, which are rows of x1, y1, x2, y2.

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

double Area(const Corners& box) {
  return std::max(0.0, 1.0 * box.x2 - box.x1) * std::max(0.0, 1.0 * box.y2 - box.y1);
}

// What two boxes share of what they cover together.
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
  const bool fits = boxes.rank() == 2 && boxes[1] == 4 && deltas.rank() == 2 &&
                    deltas[0] == boxes[0] && deltas[1] % 4 == 0 &&
                    call.inputs[2]->Count() == boxes[0] && sizes.rank() == 2 && sizes[1] == 2 &&
                    call.y().shape == deltas;
  return fits ? nullptr : kWrongShapes;
}

void BoxTransform(const Call& call) {
  const Tensor& deltas = *call.inputs[1];
  const auto* boxes = call.x().As<Corners>();
  const auto* sizes = call.inputs[3]->As<float>();
  const int64_t classes = deltas.shape[1] / 4;
  const auto lastImage = static_cast<float>(call.inputs[3]->shape[0] - 1);
  for (int64_t i = 0; i < call.x().shape[0]; ++i) {
    const float index = call.inputs[2]->As<float>()[i];
    const float* size =
        sizes + 2 * static_cast<int64_t>(std::max(0.0f, std::min(index, lastImage)));
    // Along one dimension: `move` in lengths of the box, `growth` as a logarithm.
    const auto transform = [](double begin, double end, double move, double growth, double extent) {
      const double centre = (begin + end) / 2 + move * (end - begin);
      const double half = std::exp(growth) * (end - begin) / 2;
      const auto cut = [&](double place) {
        return static_cast<float>(std::max(0.0, std::min(place, extent)));
      };
      return std::pair(cut(centre - half), cut(centre + half));
    };
    for (int64_t k = i * classes; k < (i + 1) * classes; ++k) {
      const float* delta = deltas.As<float>() + 4 * k;
      const auto [x1, x2] = transform(boxes[i].x1, boxes[i].x2, delta[0], delta[2], size[1]);
      const auto [y1, y2] = transform(boxes[i].y1, boxes[i].y2, delta[1], delta[3], size[0]);
      call.y().As<Corners>()[k] = {x1, y1, x2, y2};
    }
  }
}

namespace {

struct Found {
  float score;
  int64_t row, column;
};

// Takes the best box again and again, and from those that it overlaps a part of their scores.
void Suppress(const Suppression& suppression, const Corners* boxes, int64_t classes,
              std::vector<Found> pending, std::vector<Found>& found) {
  const auto getBox = [&](const Found& place) { return boxes[place.row * classes + place.column]; };
  while (!pending.empty()) {
    const auto best = std::ranges::max_element(pending, {}, &Found::score);
    const Corners box = getBox(found.emplace_back(*best));
    pending.erase(best);
    std::erase_if(pending, [&](Found& other) {
      const double overlap = Overlap(box, getBox(other));
      const bool isMuch = overlap >= suppression.overlap;
      if (suppression.kind == Suppression::kHard) return isMuch;
      const double rest = suppression.kind == Suppression::kGaussian
                              ? std::exp(-overlap * overlap / suppression.sigma)
                          : isMuch ? 1 - overlap
                                   : 1;
      other.score = static_cast<float>(other.score * rest);
      return !(other.score >= suppression.lowestReduced);
    });
  }
}

}  // namespace

const char* CheckBoxNms(const Call& call) {
  if (!AreFloats(call)) return kWrongTypes;
  const Shape &scores = call.x().shape, &boxes = call.inputs[1]->shape;
  const int64_t room = call.y().Count();
  const bool fits = scores.rank() == 2 && boxes.rank() == 2 && boxes[0] == scores[0] &&
                    boxes[1] / 4 == scores[1] && boxes[1] % 4 == 0 &&
                    call.inputs[2]->Count() == scores[0] && call.outputs[1]->Count() / 4 == room &&
                    call.outputs[1]->Count() % 4 == 0 && call.outputs[2]->Count() == room &&
                    call.outputs[3]->Count() == room;
  return fits ? nullptr : kWrongShapes;
}

void BoxNms(const Call& call) {
  const Suppression& suppression = call.attributes.suppression;
  const int64_t rows = call.x().shape[0], classes = call.x().shape[1];
  const auto* scores = call.x().As<float>();
  const auto* boxes = call.inputs[1]->As<Corners>();
  const auto* images = call.inputs[2]->As<float>();

  std::vector<Found> all;
  for (int64_t begin = 0, end; begin < rows; begin = end) {
    for (end = begin + 1; end < rows && images[end] == images[begin];) ++end;
    std::vector<Found> found;
    for (int64_t column = 1; column < classes; ++column) {
      std::vector<Found> pending;
      for (int64_t row = begin; row < end; ++row) {
        const float score = scores[row * classes + column];
        if (score >= suppression.lowest) pending.push_back({score, row, column});
      }
      Suppress(suppression, boxes, classes, std::move(pending), found);
    }
    if (suppression.most >= 0 && found.size() > static_cast<size_t>(suppression.most)) {
      std::ranges::stable_sort(found, std::greater(), &Found::score);
      found.resize(suppression.most);
      std::ranges::stable_sort(found, {}, &Found::column);
    }
    all.insert(all.end(), found.begin(), found.end());
  }

  const Operands& y = call.outputs;
  all.resize(std::min<size_t>(all.size(), y[0]->Count()));
  for (const Tensor* output : y) {
    std::fill_n(output->As<float>(), output->Count(), 0.0f);
  }
  for (size_t i = 0; i < all.size(); ++i) {
    const auto& [score, row, column] = all[i];
    y[0]->As<float>()[i] = score;
    y[1]->As<Corners>()[i] = boxes[row * classes + column];
    y[2]->As<float>()[i] = static_cast<float>(column);
    y[3]->As<float>()[i] = images[row];
  }
}

const char* CheckHeatmapMax(const Call& call) {
  if (!AreFloats(call)) return kWrongTypes;
  const Shape &maps = call.x().shape, &boxes = call.inputs[1]->shape;
  const bool fits = maps.rank() == 4 && boxes == Shape{maps[0], 4} &&
                    call.y().shape == Shape{maps[0], maps[3]} &&
                    call.outputs[1]->shape == Shape{maps[0], maps[3], 2};
  return fits ? nullptr : kWrongShapes;
}

namespace {

struct Top {
  double x, y, value;
};

// The top of the parabola through a map's greatest element and its neighbours, but at most 1.5
// elements away. Beyond its edge the map is mirrored.
template <class F>
Top FindTop(int64_t column, int64_t row, float epsilon, F&& at) {
  const double centre = at(column, row);
  const double left = at(column - 1, row), right = at(column + 1, row);
  const double above = at(column, row - 1), below = at(column, row + 1);
  const double slopeX = (right - left) / 2, slopeY = (below - above) / 2;
  const double xx = left + right - 2 * centre, yy = above + below - 2 * centre;
  const double xy = (at(column + 1, row + 1) - at(column - 1, row + 1) - at(column + 1, row - 1) +
                     at(column - 1, row - 1)) /
                    4;
  const double determinant = xx * yy - xy * xy;
  double x = 0, y = 0;
  if (std::abs(determinant) > epsilon * (xx * xx + yy * yy)) {
    x = (xy * slopeY - yy * slopeX) / determinant;
    y = (xy * slopeX - xx * slopeY) / determinant;
    const double shorter = std::min(1.0, 1.5 / std::max(std::abs(x), std::abs(y)));
    x *= shorter;
    y *= shorter;
  }
  return {column + x, row + y,
          centre + slopeX * x + slopeY * y + (xx * x * x + yy * y * y) / 2 + xy * x * y};
}

}  // namespace

void HeatmapMax(const Call& call) {
  const Shape& shape = call.x().shape;
  const int64_t height = shape[1], width = shape[2], points = shape[3];
  for (int64_t i = 0; i < shape[0] * points; ++i) {
    const float* map = call.x().As<float>() + i / points * height * width * points + i % points;
    const auto mirror = [](int64_t place, int64_t extent) {
      return extent == 1 ? 0 : place < 0 ? 1 : place == extent ? extent - 2 : place;
    };
    int64_t best = 0;
    for (int64_t k = 1; k < height * width; ++k) {
      if (map[k * points] > map[best * points]) best = k;
    }
    const Top top = FindTop(
        best % width, best / width, call.attributes.epsilon, [&](int64_t column, int64_t row) {
          return map[(mirror(row, height) * width + mirror(column, width)) * points];
        });
    const Corners& box = call.inputs[1]->As<Corners>()[i / points];
    float* position = call.outputs[1]->As<float>() + 2 * i;
    call.y().As<float>()[i] = static_cast<float>(top.value);
    position[0] = static_cast<float>(box.x1 + (top.x + 0.5) / width * (box.x2 - box.x1));
    position[1] = static_cast<float>(box.y1 + (top.y + 0.5) / height * (box.y2 - box.y1));
  }
}

}  // namespace quiren::kernels
