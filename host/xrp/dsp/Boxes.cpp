// Operations on boxes. Their corners are halves, or eighths of a pixel in 16 bits; what else they
// read has 8 bits then.

#include "host/xrp/dsp/Floats.h"
#include "host/xrp/dsp/Operations.h"

namespace quiren::host::xrp {
namespace {

constexpr double kCorner = 1.0 / 8;

// Calls f(type of corners, type of other numbers).
template <class F>
void WithTypes(uint8_t elementSize, F&& f) {
  Require(elementSize == 1 || elementSize == 2, "there are no such elements");
  elementSize == 1 ? f(uint16_t{}, uint8_t{}) : f(Float16{}, Float16{});
}

template <class T>
constexpr bool kIsHalf = std::is_same_v<T, Float16>;

template <class Corner>
void ReadCorners(Floats& operands, size_t slot, const Call& call, uint32_t rows, uint32_t columns) {
  operands.Read<Corner>(slot, call, slot, {rows, columns}, 0, kIsHalf<Corner> ? 1 : kCorner);
}
template <class Corner>
void WriteCorners(const Call& call, size_t slot, const Tensor& corners) {
  Write<Corner>(call, slot, corners, 0, 1 / kCorner);
}

uint32_t CountCorners(uint32_t classes) {
  Require(classes <= std::numeric_limits<int32_t>::max() / 4, "it has too many classes");
  return 4 * classes;
}

}  // namespace

void TransformBoxes(const vpu::BoxTransformParams& params, const Call& call) {
  const uint32_t boxes = params.tot_num_rois, corners = CountCorners(params.num_classes);
  const int32_t *images = call.In<int32_t>(2, Count(boxes)), *end = images + boxes;
  Require(std::all_of(images, end, [&](int64_t i) { return i >= 0 && i < params.batch; }),
          "a box lies on no image");
  WithTypes(params.elemSize, [&]<class Corner, class Delta>(Corner, Delta) {
    constexpr bool isHalf = kIsHalf<Delta>;
    Floats operands(4);
    ReadCorners<Corner>(operands, 0, call, boxes, 4);
    operands.Read<Delta>(1, call, 1, {boxes, corners}, isHalf ? 0 : params.delta_zeroPt,
                         isHalf ? 1 : RightShifted(params.delta_scale, params.delta_shift));
    operands.Read<int32_t>(2, call, 2, {boxes});
    operands.Read<Corner>(3, call, 3, {params.batch, 2}, isHalf ? 0 : params.image_dims_zeroPt,
                          isHalf ? 1 : 1 / PowerOfTwo(params.image_dims_shift));
    Floats result(1);
    result.Add(0, {boxes, corners});
    ComputeAll({Op::kBoxTransform}, operands.GetPointers(), result.GetPointers());
    WriteCorners<Corner>(call, 0, result[0]);
  });
}

// The number of boxes is found out here, and stored in the record.
void SelectBoxes(const vpu::BoxNmsParams& params, const Call& call) {
  const uint32_t boxes = params.totNumRois, classes = params.numClasses;
  Require(params.roiDims == 4, "its boxes have no corners");
  WithTypes(params.elemSize, [&]<class Corner, class Score>(Corner, Score) {
    constexpr bool isHalf = kIsHalf<Score>;
    // Scores are compared in the steps that they are stored in.
    const int32_t zeroPoint = isHalf ? 0 : params.inputZeroPoint;
    const kernels::Suppression suppression = {
        .kind = params.softNmsKernel,
        .most = params.detectionsPerImage,
        .lowest = isHalf ? params.F32_scoreThreshold : params.scoreThreshold - zeroPoint,
        .overlap = isHalf ? params.F32_IoUThreshold : params.IoUThreshold / 32768.0f,
        .sigma = params.sigma,
        .lowestReduced = isHalf ? params.F32_nmsThreshold : params.nmsThreshold - zeroPoint};
    Require(suppression.kind <= kernels::Suppression::kGaussian, "there is no such kernel");

    Floats operands(3);
    operands.Read<Score>(0, call, 0, {boxes, classes}, zeroPoint);
    ReadCorners<Corner>(operands, 1, call, boxes, CountCorners(classes));
    operands.Read<int32_t>(2, call, 2, {boxes});
    const auto most = static_cast<uint32_t>(operands[0].Count());
    Floats results(4);
    for (const size_t i : {0, 2, 3}) results.Add(i, {most});
    results.Add(1, {most, 4});
    ComputeAll({Op::kBoxNms, {.suppression = suppression}}, operands.GetPointers(),
               results.GetPointers());
    const auto* found = results[2].As<float>();  // classes, from 1 on
    const auto count = static_cast<uint32_t>(std::find(found, found + most, 0) - found);

    // Behind the boxes come zeros, as far as there is room.
    const size_t sizes[] = {sizeof(Score), 4 * sizeof(Corner), 4, 4};
    size_t room = std::min(most, params.outNumRois);
    for (size_t i = 0; i < 4; ++i) room = std::min(room, call.outputs[i].size() / sizes[i]);
    Require(count <= room, "there are more boxes than there is room for", Code::kOutsideOfBuffer);
    const auto cut = [&](size_t i) {
      Tensor tensor = results[i];
      tensor.shape[0] = static_cast<int32_t>(room);
      return tensor;
    };
    Write<Score>(call, 0, cut(0), isHalf ? 0 : params.outputZeroPoint);
    std::fill_n(call.Out<Score>(0, room) + count, room - count, Score{});
    WriteCorners<Corner>(call, 1, cut(1));
    Write<int32_t>(call, 2, cut(2));
    Write<int32_t>(call, 3, cut(3));
    vpu::BoxNmsParams answer = params;
    answer.outNumRois = count;
    call.record.Set(answer);
  });
}

void FindKeypoints(const vpu::HeatmapParams& params, const Call& call) {
  const auto [points, columns, rows, boxes] = params.input;
  Require(params.output == vpu::Dims4{2, points, boxes, 1}, "its result has other extents");
  WithTypes(params.elemSize, [&]<class Corner, class Score>(Corner, Score) {
    constexpr bool isHalf = kIsHalf<Score>;
    // The DSP multiplies where others divide by the width.
    const double width =
        1.0 * params.oneByHeatmapSizeScale * columns / PowerOfTwo(params.oneByHeatmapSizeShift);
    Require(isHalf || std::abs(width - 1) < 1e-4, "it has another width");
    Floats operands(2), results(2);
    operands.Read<Score>(0, call, 0, {boxes, rows, columns, points},
                         isHalf ? 0 : params.heatMapZeroPt);
    ReadCorners<Corner>(operands, 1, call, boxes, 4);
    results.Add(0, {boxes, points});
    results.Add(1, {boxes, points, 2});
    ComputeAll({Op::kHeatmapMax, {.epsilon = params.fpRtol}}, operands.GetPointers(),
               results.GetPointers());
    Write<Score>(call, 0, results[0], isHalf ? 0 : params.outScoreZeroPt,
                 isHalf ? 1 : LeftShifted(params.outScoreMultiplier, params.outScoreShift));
    WriteCorners<Corner>(call, 1, results[1]);
  });
}

}  // namespace quiren::host::xrp
