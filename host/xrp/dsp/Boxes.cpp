// Operations of the simulated vision DSP on boxes, in which an object detector has found something.
// The record of an operation says which types its tensors have. Either coordinates, scores and
// deltas all have half precision, or coordinates are 16-bit integers in units of 1/8 pixel, and
// scores and deltas are 8-bit integers. Classes and image numbers are always Int32.

#include "host/xrp/dsp/Floats.h"
#include "host/xrp/dsp/Operations.h"
#include "host/xrp/dsp/Tiles.h"

namespace quiren::host::xrp {
namespace {

constexpr double kCornerUnit = 1.0 / 8;  // of a pixel, for corners that are integers

// Returns whether an operation's coordinates, scores and deltas have half precision. Otherwise, all
// of them are integers. `elementSize` is the record's field elemSize.
bool HasFloat16(uint8_t elementSize) {
  Require(elementSize == 1 || elementSize == 2, "there are no such elements");
  return elementSize == 2;
}

// How real numbers are stored as integers: each stands for (integer - zeroPoint) * scale.
struct Quantisation {
  int32_t zeroPoint = 0;
  double scale = 1;
};

// The inputs of an operation, converted to the floats that its kernel takes. Each function reads
// the input number `slot` of the operation, which becomes the input number `slot` of the kernel.
class FloatInputs : public Floats {
 public:
  using Extents = std::initializer_list<uint32_t>;

  FloatInputs(const Call& call, size_t count, bool hasFloat16)
      : Floats(count), call_(call), hasFloat16_(hasFloat16) {}

  // Reads the coordinates of corners, and converts them to pixels.
  void ReadCorners(size_t slot, Extents extents) {
    ReadQuantised<uint16_t>(slot, extents, {.scale = kCornerUnit});
  }
  // Reads numbers that are stored as quantised integers of the type T, or in half precision.
  template <class T>
  void ReadQuantised(size_t slot, Extents extents, const Quantisation& quantisation) {
    if (hasFloat16_) {
      Read<Float16>(slot, call_, slot, extents);
    } else {
      Read<T>(slot, call_, slot, extents, quantisation.zeroPoint, quantisation.scale);
    }
  }
  void ReadInt32(size_t slot, Extents extents) { Read<int32_t>(slot, call_, slot, extents); }

 private:
  const Call& call_;
  const bool hasFloat16_;
};

// Writes the coordinates of corners, which are in pixels, to an output of the operation.
void WriteCorners(const Call& call, size_t slot, const Tensor& corners, bool isFloat16) {
  if (isFloat16) {
    Write<Float16>(call, slot, corners);
  } else {
    Write<uint16_t>(call, slot, corners, /*zeroPoint=*/0, /*factor=*/1 / kCornerUnit);
  }
}

// Writes scores to an output of the operation. An 8-bit score becomes score * factor + zeroPoint.
void WriteScores(const Call& call, size_t slot, const Tensor& scores, bool isFloat16,
                 int32_t zeroPoint, double factor = 1) {
  if (isFloat16) {
    Write<Float16>(call, slot, scores);
  } else {
    Write<uint8_t>(call, slot, scores, zeroPoint, factor);
  }
}

// Returns the number of coordinates in a row of boxes. A row has one box for each class, and each
// box has 4 coordinates.
uint32_t CountCoordinates(uint32_t classes) {
  Require(classes <= std::numeric_limits<int32_t>::max() / 4, "it has too many classes");
  return 4 * classes;
}

// Throws a Failure if a record for heat maps contradicts itself.
void CheckHeatmapParams(const vpu::HeatmapParams& params) {
  const uint32_t points = params.input.d, boxes = params.input.n;
  Require(params.output == vpu::Dims4{2, points, boxes, 1}, "its result has other extents");

  // A record for 8-bit heat maps has their width, and also 1 / width.
  if (HasFloat16(params.elemSize)) return;
  const double inverseWidth =
      params.oneByHeatmapSizeScale / PowerOfTwo(params.oneByHeatmapSizeShift);
  constexpr double kTolerance = 1e-4;  // the record's value is rounded
  Require(std::abs(inverseWidth * params.input.w - 1) < kTolerance, "it has another width");
}

// Checks the operation's input number `slot`, which tells for each box on which image the box lies.
// Throws a Failure unless all of these image numbers are from 0 to `images` - 1.
void CheckImageNumbers(const Call& call, size_t slot, uint32_t boxes, int64_t images) {
  const int32_t* numbers = call.GetInput<int32_t>(slot, Count(boxes));
  const auto isImage = [&](int64_t number) { return number >= 0 && number < images; };
  Require(std::all_of(numbers, numbers + boxes, isImage), "a box lies on no image");
}

// Return the zero point and the scale of the deltas, and those of the extents of images. They have
// no meaning if the operation's numbers have half precision.
Quantisation GetDeltaQuantisation(const vpu::BoxTransformParams& params) {
  return {.zeroPoint = params.delta_zeroPt,
          .scale = FactorFromRightShift(params.delta_scale, params.delta_shift)};
}
Quantisation GetExtentQuantisation(const vpu::BoxTransformParams& params) {
  return {.zeroPoint = params.image_dims_zeroPt, .scale = 1 / PowerOfTwo(params.image_dims_shift)};
}

}  // namespace

// Moves and resizes boxes by deltas, which a detector has found for each box and each class. The
// results are limited to the extents of their images.
void TransformBoxes(const vpu::BoxTransformParams& params, const Call& call) {
  enum Input : size_t { kBoxes, kDeltas, kImageNumbers, kImageExtents, kInputs };
  const uint32_t boxes = params.tot_num_rois, images = params.batch;
  const uint32_t coordinates = CountCoordinates(params.num_classes);  // 4 for each class
  CheckImageNumbers(call, kImageNumbers, boxes, images);

  // Read the inputs as floats. They are stored in half precision, or else as integers.
  const bool isFloat16 = HasFloat16(params.elemSize);
  FloatInputs inputs(call, kInputs, isFloat16);
  inputs.ReadCorners(kBoxes, {boxes, 4});
  inputs.ReadQuantised<uint8_t>(kDeltas, {boxes, coordinates}, GetDeltaQuantisation(params));
  inputs.ReadInt32(kImageNumbers, {boxes});
  inputs.ReadQuantised<uint16_t>(kImageExtents, {images, 2}, GetExtentQuantisation(params));

  // Compute the new corners, and write them.
  Floats results(/*count=*/1);
  results.Add(0, {boxes, coordinates});
  ComputeAll({Op::kBoxTransform}, inputs.GetPointers(), results.GetPointers());
  WriteCorners(call, /*slot=*/0, results[0], isFloat16);
}

// Selects the best boxes of a detector by non-maximum suppression: boxes that overlap a better one
// of the same class are left out, or lose a part of their score. Writes the number of selected
// boxes, of all images together, into the record.
void SelectBoxes(const vpu::BoxNmsParams& params, const Call& call) {
  enum Input : size_t { kScores, kBoxes, kImageNumbers, kInputs };
  enum Output : int { kBestScores, kBestBoxes, kBestClasses, kBestImageNumbers, kOutputs };
  const uint32_t boxes = params.totNumRois, classes = params.numClasses;
  Require(params.roiDims == 4, "its boxes have no corners");
  const bool isFloat16 = HasFloat16(params.elemSize);
  // Subtract the zero point from 8-bit scores, and from the record's thresholds for scores. Both
  // have the same scale, so the kernel can compare them without knowing the scale.
  const int32_t zeroPoint = isFloat16 ? 0 : params.inputZeroPoint;
  const kernels::Suppression suppression = {
      .kind = params.softNmsKernel,
      .maxBoxes = params.detectionsPerImage,
      .minScore = isFloat16 ? params.F32_scoreThreshold : params.scoreThreshold - zeroPoint,
      .minOverlap = isFloat16 ? params.F32_IoUThreshold : params.IoUThreshold / 32768.0f,
      .sigma = params.sigma,
      .minReducedScore = isFloat16 ? params.F32_nmsThreshold : params.nmsThreshold - zeroPoint};
  Require(suppression.kind <= kernels::Suppression::kGaussian, "there is no such kernel");

  FloatInputs inputs(call, kInputs, isFloat16);
  inputs.ReadQuantised<uint8_t>(kScores, {boxes, classes}, {.zeroPoint = zeroPoint});
  inputs.ReadCorners(kBoxes, {boxes, CountCoordinates(classes)});
  inputs.ReadInt32(kImageNumbers, {boxes});

  // The outputs have `room` rows. The kernel also needs a row for each score, since it may select
  // all boxes.
  const size_t scoreSize = isFloat16 ? sizeof(Float16) : sizeof(uint8_t);
  const size_t sizes[] = {scoreSize, 4 * sizeof(uint16_t), sizeof(int32_t), sizeof(int32_t)};
  size_t room = params.outNumRois;
  for (size_t i = 0; i < kOutputs; ++i) room = std::min(room, call.outputs[i].size() / sizes[i]);
  const auto maxCount = static_cast<uint32_t>(std::max<size_t>(inputs[kScores].Count(), room));
  Floats results(kOutputs);
  for (const size_t i : {kBestScores, kBestClasses, kBestImageNumbers}) {
    results.Add(i, {maxCount});
  }
  results.Add(kBestBoxes, {maxCount, 4});
  ComputeAll({Op::kBoxNms, {.suppression = suppression}}, inputs.GetPointers(),
             results.GetPointers());

  // The kernel fills the room behind the last box with zeros. Class 0 is the background, which is
  // never selected, so the first 0 among the classes tells how many boxes there are.
  const auto* foundClasses = results[kBestClasses].As<float>();
  const auto count =
      static_cast<uint32_t>(std::find(foundClasses, foundClasses + maxCount, 0) - foundClasses);

  // Write `room` boxes to the outputs: first the selected ones, and then zeros.
  Require(count <= room, "there are more boxes than there is room for", Code::kOutsideOfBuffer);
  const auto cutToRoom = [&](size_t i) {
    Tensor tensor = results[i];
    tensor.shape[0] = static_cast<int32_t>(room);
    return tensor;
  };
  WriteScores(call, kBestScores, cutToRoom(kBestScores), isFloat16, params.outputZeroPoint);
  auto* scoreBytes = static_cast<uint8_t*>(call.GetOutput(kBestScores, room, scoreSize));
  std::fill(scoreBytes + count * scoreSize, scoreBytes + room * scoreSize, uint8_t{0});
  WriteCorners(call, kBestBoxes, cutToRoom(kBestBoxes), isFloat16);
  Write<int32_t>(call, kBestClasses, cutToRoom(kBestClasses));
  Write<int32_t>(call, kBestImageNumbers, cutToRoom(kBestImageNumbers));

  vpu::BoxNmsParams answer = params;
  answer.outNumRois = count;
  call.record.Set(answer);
}

// Finds keypoints, such as the joints of a person, in boxes. For each box and keypoint, there is a
// heat map, whose highest value tells where in the box the point is.
void FindKeypoints(const vpu::HeatmapParams& params, const Call& call) {
  enum Input : size_t { kHeatmaps, kBoxes, kInputs };
  enum Output : size_t { kScores, kPositions, kOutputs };
  const auto [points, columns, rows, boxes] = params.input;
  CheckHeatmapParams(params);

  // Read the inputs as floats. They are stored in half precision, or else as integers.
  const bool isFloat16 = HasFloat16(params.elemSize);
  FloatInputs inputs(call, kInputs, isFloat16);
  inputs.ReadQuantised<uint8_t>(kHeatmaps, {boxes, rows, columns, points},
                                {.zeroPoint = params.heatMapZeroPt});
  inputs.ReadCorners(kBoxes, {boxes, 4});

  // Find the peak of each heat map. It can lie between the elements of the map. But if the map is
  // flatter around its greatest element than `epsilon` allows, the peak is this element.
  const kernels::Attributes attributes{.epsilon = params.fpRtol};
  Floats results(kOutputs);
  results.Add(kScores, {boxes, points});
  results.Add(kPositions, {boxes, points, 2});
  ComputeAll({Op::kHeatmapMax, attributes}, inputs.GetPointers(), results.GetPointers());

  // Write the score of each keypoint, which is the peak of its heat map, and its position. The
  // coordinates of positions are stored like those of the boxes' corners.
  const double scoreFactor = FactorFromLeftShift(params.outScoreMultiplier, params.outScoreShift);
  WriteScores(call, kScores, results[kScores], isFloat16, params.outScoreZeroPt, scoreFactor);
  WriteCorners(call, kPositions, results[kPositions], isFloat16);
}

// ---- Checks of tiles: see Tiles.h ---------------------------------------------------------------

// The first two operations compute all boxes at once, so there is only their memory to check.

void CheckTiles(const vpu::BoxTransformParams& params, const Call& call) {
  const uint64_t boxes = params.tot_num_rois, results = Multiply(boxes, params.num_classes);
  constexpr size_t kBoxSize = 4 * sizeof(uint16_t);
  LocalMemory memory(call.bankSizes);
  const size_t bank = params.bankInd, otherBank = 1 - bank;
  memory.Place(bank, {"deltas", Multiply(results, 4, params.elemSize)});
  memory.Place(bank, {"boxes", Multiply(boxes, kBoxSize)});
  // In half precision, the image numbers lie in another bank than with 8 bits. Their buffer has
  // 1024 bytes more than the numbers need.
  memory.Place(params.elemSize == 2 ? otherBank : bank,
               {"image numbers", Multiply(boxes, sizeof(int32_t)) + 1024});
  memory.Place(otherBank, {"results", Multiply(results, kBoxSize)});
  // The record reserves equally many bytes in both banks.
  memory.ExpectReserved("memTileSize", params.memTileSize, bank);
  memory.ExpectReserved("memTileSize", params.memTileSize, otherBank);
}

void CheckTiles(const vpu::BoxNmsParams& params, const Call& call) {
  const uint64_t boxes = params.totNumRois, kept = params.outNumRois;
  const uint64_t scores = Multiply(boxes, params.numClasses);
  const uint64_t boxSize = Multiply(params.roiDims, sizeof(uint16_t));
  const Buffer buffers[] = {{"scores", Multiply(scores, params.elemSize)},
                            {"boxes", Multiply(scores, boxSize)},
                            {"scratch memory", Multiply(scores, 8)},
                            {"image numbers", Multiply(boxes, sizeof(int32_t))},
                            {"scratch memory", Multiply(boxes, 4)},
                            {"kept classes", kept * sizeof(int32_t)},
                            {"kept scores", kept * params.elemSize},
                            {"kept boxes", kept * boxSize},
                            {"kept image numbers", kept * sizeof(int32_t)}};
  LocalMemory(call.bankSizes).PlaceAsRecorded(params.banksInfo, buffers);
}

// Checks the tiles of FindKeypoints. The input has a heat map for each keypoint of each box:
// the keypoints are its channels, and the boxes are its images. Tiles can't cut a heat map.
void CheckTiles(const vpu::HeatmapParams& params, const Call& call) {
  const Extents tile = ToExtents(params.inTile);
  const Extents counts = CountTiles("inTile", ToExtents(params.input), tile);
  ExpectWholeAxis("inTile", kColumns, counts);
  ExpectWholeAxis("inTile", kRows, counts);
  const uint64_t keypoints = tile[kChannels], boxes = tile[kImages];
  ExpectEqual("outTile", ToExtents(params.outTile), {params.output.d, keypoints, boxes, 1});

  const uint64_t heatMaps = Multiply(keypoints, boxes);
  LocalMemory memory(call.bankSizes);
  const size_t resultBank = memory.GetSmallerBank(), inputBank = 1 - resultBank;
  memory.Place(inputBank, {"inTile", Multiply(GetVolume(tile), params.elemSize)});
  memory.Place(resultBank, {"scores", Multiply(heatMaps, params.elemSize)});
  memory.Place(resultBank, {"boxes", Multiply(boxes, 4 * sizeof(uint16_t))});
  memory.Place(resultBank, {"points", Multiply(heatMaps, params.output.d, sizeof(uint16_t))});
  // This record reserves memory in both banks together.
  ExpectRoom("memTileSize", params.memTileSize, memory.GetUsed(0) + memory.GetUsed(1));
}

}  // namespace quiren::host::xrp
