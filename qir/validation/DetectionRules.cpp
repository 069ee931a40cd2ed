#include "qir/validation/Checks.h"
#include "qir/validation/Rules.h"

// The rules for layers that detect objects in images, or cut out and resize parts of them. A region
// of interest (ROI) is a box around an object.

namespace quiren::qir::validation {
namespace {

constexpr uint32_t kPointCoordinates = 2;  // x and y
constexpr uint32_t kBoxCoordinates = 4;    // x and y of two opposite corners

bool IsDynamicOrMultiple(uint32_t extent, uint32_t divisor) {
  return extent == kDynamic || extent % divisor == 0;
}

// Returns true if the first extent of all three tensors is known, which is the number of regions.
bool IsRegionCountKnown(const Shape& a, const Shape& b, const Shape& c) {
  return a[0] != kDynamic && b[0] != kDynamic && c[0] != kDynamic;
}

bool CheckResize(const ResizeBase& layer) {
  return CheckRanks(layer, /*inputRank=*/4, /*outputRank=*/4);
}

}  // namespace

// Checks a layer that thins out boxes which overlap others with a higher score, and limits their
// number. Scores and boxes have a row for each region, and `batch` holds the number of the image in
// which the region lies.
bool Check(const BoxNmsLimitLayer& layer) {
  const Shape &scores = InputShape(layer, 0), &boxes = InputShape(layer, 1),
              &batch = InputShape(layer, 2);
  if (!Require(scores.GetRank() == 2, "Input score rank should be 2.") ||
      !Require(boxes.GetRank() == 2, "Input box rank should be 2.") ||
      !Require(batch.GetRank() == 1, "Input batch index rank should be 1.") ||
      !Require(IsDynamicOrMultiple(boxes[1], kBoxCoordinates),
               "Input box dimension 1 should be multiple of 4")) {
    return false;
  }

  // The numbers of regions can be compared only if all of them are known.
  const bool known = IsRegionCountKnown(scores, boxes, batch);
  const Shape& resultBoxes = OutputShape(layer, 1);
  const uint32_t coordinates = GetExtent(resultBoxes, 1);
  return Require(!known || boxes[0] == scores[0],
                 "Input box should have the same ROI number as input score.") &&
         Require(!known || batch[0] == scores[0],
                 "Batch index info should have the same ROI number as input score.") &&
         Require(coordinates != kDynamic, "Box coordinate's dimension 1 should be fixed.") &&
         Require(coordinates == kBoxCoordinates, "Box coordinate's dimension 1 should be 4");
}

// Checks a layer that moves and resizes boxes: `rois` holds the boxes, `deltas` by how much they
// change, `batch` the number of the image in which each box lies, and `image` the sizes of the
// images.
bool Check(const BboxTransformLayer& layer) {
  const Shape &rois = InputShape(layer, 0), &deltas = InputShape(layer, 1),
              &batch = InputShape(layer, 2), &image = InputShape(layer, 3);

  // If the boxes are quantised, the deltas have 8 bits. Otherwise they have the type of the boxes.
  const bool isDeltaType =
      rois.type == DataType::UInt16Asymmetric
          ? deltas.type == DataType::UInt8Asymmetric || deltas.type == DataType::Int8Asymmetric
          : deltas.type == rois.type;
  if (!Require(rois.type == OutputShape(layer).type, "Data type of ROIs is invalid.") ||
      !Require(batch.type == DataType::Int32, "Data type of batch idx should be Int32.") ||
      !Require(image.type == rois.type, "Data type of image dims is invalid.") ||
      !Require(isDeltaType, "Data type of bbox delta is invalid.") ||
      !Require(rois.GetRank() == 2, "ROI proposals' rank should be two.") ||
      !Require(deltas.GetRank() == 2, "Box delta rank should be two.") ||
      !Require(batch.GetRank() == 1, "Batch index rank should be one.") ||
      !Require(image.GetRank() == 2, "Image dimension info's rank should be two.")) {
    return false;
  }

  // The ranks are right, so the extents can be checked. The numbers of boxes can be compared only
  // if all of them are known.
  const bool known = IsRegionCountKnown(rois, deltas, batch);
  return Require(rois[1] != kDynamic, "ROI proposal's dimension 1 should be fixed.") &&
         Require(rois[1] == kBoxCoordinates, "ROI proposal's dimension 1 should be 4") &&
         Require(IsDynamicOrMultiple(deltas[1], kBoxCoordinates),
                 "Box delta dimension 1 should be multiple of 4") &&
         Require(image[1] != kDynamic, "Image dimension info's dimension 1 should be fixed.") &&
         Require(image[1] == 2, "Image dimension info's dimension 1 should be 2.") &&
         Require(!known || deltas[0] == rois[0],
                 "Box delta dimension 0 should be same as number of ROIs") &&
         Require(!known || batch[0] == rois[0],
                 "Batch index dimension 0 should be same as number of ROIs") &&
         Require(OutputShape(layer).dims() == deltas.dims(),
                 "The output tensor should have the same shape as box delta.");
}

// Checks a layer that proposes regions in which objects may lie. For each pixel of a feature map
// and each of several standard boxes, the `anchors`, it reads a score and by how much the box must
// change.
bool Check(const GenerateProposalsLayer& layer) {
  const Shape &scores = InputShape(layer, 0), &deltas = InputShape(layer, 1),
              &anchors = InputShape(layer, 2), &image = InputShape(layer, 3);
  const Shape &outScores = OutputShape(layer, 0), &outBoxes = OutputShape(layer, 1),
              &outBatch = OutputShape(layer, 2);
  const bool isU8 = scores.type == DataType::UInt8Asymmetric;

  // If scores are unsigned 8-bit numbers, anchors and image sizes have 16 bits.
  return Require(scores.type == outScores.type,
                 "Input scores data type should be equal to output scores.") &&
         Require(deltas.type == scores.type,
                 "Input scores data type should be equal to input bbox delta.") &&
         Require(image.type == outBoxes.type,
                 "Input image data type should be equal to output bbox.") &&
         Require(!isU8 || anchors.type == DataType::Int16Symmetric,
                 "Input anchors data type should be S16 when input scores is U8.") &&
         Require(!isU8 || image.type == DataType::UInt16Asymmetric,
                 "Input image data type should be U16 when input scores is U8.") &&
         Require(scores.GetRank() == 4, "Input scores rank should be equal to 4.") &&
         Require(deltas.GetRank() == 4, "Input bbox delta rank should be equal to 4.") &&
         Require(anchors.GetRank() == 2, "Input anchors rank should be equal to 2.") &&
         Require(image.GetRank() == 2, "Input image sizes rank should be equal to 2.") &&
         Require(outBatch.type == DataType::Int32,
                 "Output batch index data type should be int32.") &&
         Require(outScores.GetRank() == 1, "Output scores rank should be equal to 1.") &&
         Require(outBoxes.GetRank() == 2, "Output bbox rank should be equal to 2.") &&
         Require(outBatch.GetRank() == 1, "Output batch index rank should be equal to 1.");
}

// Checks a layer that finds the highest value in each channel of a heat map, and where it lies.
// There is a heat map for each box, and each channel is for one kind of point.
bool Check(const HeatmapMaxKeyLayer& layer) {
  const Shape &heat = InputShape(layer, 0), &boxes = InputShape(layer, 1),
              &scores = OutputShape(layer, 0), &points = OutputShape(layer, 1);
  const uint32_t coordinates = GetExtent(points, 2);

  // The axes of `heat` are the box, the row, the column and the kind of point. The maps must be
  // square, and have at least two rows. The axes of `scores` are the box and the kind of point, and
  // `points` has a third axis for the two coordinates.
  return Require(heat.type == scores.type, "Invalid input data type.") &&
         Require(boxes.type == points.type, "Invalid boxes data type.") &&
         Require(heat.GetRank() == 4, kInputRank) &&
         Require(boxes.GetRank() == 2, "Boxes rank should be 2.") &&
         Require(heat.type != DataType::UInt8Asymmetric || boxes.type == DataType::UInt16Asymmetric,
                 "Invalid boxes data type.") &&
         Require(DimsBothDynamicOrEqual(heat, 0, boxes, 0),
                 "The dimension 0 of input shape and boxes should be both dynamic, "
                 "or both non-dynamic and equal.") &&
         Require(boxes[1] != kDynamic,
                 "The dimension 1 of boxes in HeatmapMaxKeyLayer should not be dynamic.") &&
         Require(boxes[1] == kBoxCoordinates, "Size of boxes is invalid.") &&
         Require(DimsBothDynamicOrEqual(heat, 1, heat, 2),
                 "The dimension 1 and 2 of input shape should be both dynamic, "
                 "or both non-dynamic and equal.") &&
         Require(heat[1] > 1, "Invalid input size.") &&
         Require(DimsBothDynamicOrEqual(heat, 0, scores, 0),
                 "The dimension 0 of input shape and the shape for the first output "
                 "should be both dynamic, or both non-dynamic and equal.") &&
         Require(DimsBothDynamicOrEqual(heat, 3, scores, 1),
                 "The dimension 3 of input shape and dimension 1 of the shape for the "
                 "first output should be both dynamic, or both non-dynamic and equal.") &&
         Require(DimsBothDynamicOrEqual(heat, 0, points, 0),
                 "The dimension 0 of input shape and dimension 0 of the shape for the "
                 "second output should be both dynamic, or both non-dynamic and equal.") &&
         Require(DimsBothDynamicOrEqual(heat, 3, points, 1),
                 "The dimension 3 of input shape and dimension 1 of the shape for the "
                 "second output should be both dynamic, or both non-dynamic and equal.") &&
         Require(coordinates == kDynamic || coordinates == kPointCoordinates,
                 "Invalid output size.");
}

// Checks a layer that cuts regions out of images and brings them all to the same size. `rois` holds
// the regions, and `batch` the number of the image in which each one lies.
bool Check(const RoiAlignLayer& layer) {
  const Shape &input = InputShape(layer, 0), &rois = InputShape(layer, 1),
              &batch = InputShape(layer, 2), &out = OutputShape(layer);

  // The regions, the numbers of their images and the result must have the same first extent, as far
  // as it is known.
  return CheckOutputTypeMatchesInput(layer) &&
         Require(batch.type == DataType::Int32, "The data type of BatchIdx should be Int32.") &&
         Require(input.type != DataType::UInt8Asymmetric || rois.type == DataType::UInt16Asymmetric,
                 "ROI should be Asymmetric UInt16 when input is Asymmetric UInt8.") &&
         Require(input.GetRank() == 4, kInputRank) &&
         Require(rois.GetRank() == 2, "Roi rank should be 2.") &&
         Require(batch.GetRank() == 1, "Batch index rank should be 1.") &&
         Require(rois[1] != kDynamic, "ROI coordinate dimension 1 must be fixed.") &&
         Require(rois[1] == kBoxCoordinates, "ROI coordinate dimension 1 must be 4.") &&
         Require(rois[0] == kDynamic || batch[0] == kDynamic || batch[0] == rois[0],
                 "Input ROI number should be equal to batch index number.") &&
         Require(out.GetRank() == 4, kOutputRank) &&
         Require(rois[0] == kDynamic || out[0] == kDynamic || out[0] == rois[0],
                 "Input ROI number should be equal to output ROI number.");
}

// Checks a layer that cuts boxes out of images and brings them all to the same size. `boxIndex`
// holds the number of the image in which each box lies.
bool Check(const CropAndResizeLayer& layer) {
  const Shape &boxes = InputShape(layer, 1), &boxIndex = InputShape(layer, 2);

  // If `boxes` has a dynamic extent, its extents aren't checked. Otherwise each box must have four
  // coordinates, an image number and a result, as far as the extents of the last two are known.
  return CheckResize(layer) && CheckOutputTypeMatchesInput(layer) &&
         Require(boxIndex.GetRank() == 1, "Rank of the box index should be 1.") &&
         Require(boxIndex.type == DataType::Int32, "The box index type should be int32.") &&
         (boxes.IsDynamic() ||
          (Require(boxIndex.IsDynamic() || boxIndex[0] == GetExtent(boxes, 0),
                   "Box index size should be equal to batch size.") &&
           Require(layer.HasDynamicOutput() || GetExtent(boxes, 0) == OutputShape(layer)[0],
                   "Box number should be batch size.") &&
           Require(GetExtent(boxes, 1) == kBoxCoordinates,
                   "Box is a 2-D float tensor of shape [num_boxes, 4].")));
}

// Checks a layer that changes the height and the width of images. Their number and their channels
// stay the same.
bool Check(const ResizeLayer& layer) {
  const Shape &input = InputShape(layer), &out = OutputShape(layer);
  const bool known = !layer.HasDynamicOutput() && !input.IsDynamic();
  return CheckResize(layer) && CheckOutputTypeMatchesInput(layer) &&
         Require(!known || out[0] == input[0],
                 "The output shape should have the same batch and channel size with the input "
                 "shape.") &&
         Require(!known || out[3] == input[3], "Input channel should be equal to output channel.");
}

}  // namespace quiren::qir::validation
