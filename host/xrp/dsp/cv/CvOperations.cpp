/*
 * Dispatches a record that holds an image operation to the function that carries it out.
 * RunCvOperation reads the head of the record, looks its type up in a constant table, checks the
 * version and the bank sizes, and only then calls the entry's function. That entry is an instance
 * of RunCv, which finds the parameters behind the head and hands them to the operation together
 * with the call.
 */
#include "host/xrp/dsp/cv/CvOperations.h"

#include <algorithm>
#include <cstddef>

#include "host/xrp/dsp/Operations.h"
#include "host/xrp/dsp/Tiles.h"

namespace quiren::host::xrp {
namespace {

using vpu::CvOpType;

struct CvOperation {
  CvOpType type;
  Function function;
};

// Runs an operation on images by calling function(parameters, call). In its record, the parameters
// come behind a common head.
template <auto function>
void RunCv(const Call& call) {
  RunWithParams(function, call, call.record.params + offsetof(vpu::CvOperation, params));
}

constexpr uint16_t kVersion = 0x100;

// To add an operation, add its type and its function here. The function's name must not be
// overloaded where this table sees it, because the `auto` parameter of RunCv can't choose between
// overloads. The search takes the first entry with a matching type, so a second one for the same
// type would have no effect.
constexpr CvOperation kOperations[] = {
    {CvOpType::qcv_GaussianBlur, RunCv<Blur>},
    {CvOpType::qcv_MedianBlur, RunCv<Median>},
    {CvOpType::qcv_Sobel, RunCv<Differentiate>},
    {CvOpType::qcv_Canny, RunCv<FindEdges>},
    {CvOpType::qcv_Dilate, RunCv<Dilate>},
    {CvOpType::qcv_Erode, RunCv<Erode>},
    {CvOpType::qcv_Integral, RunCv<Integrate>},
    {CvOpType::qcv_BoxFilter, RunCv<BoxFilter>},
    {CvOpType::qcv_BilateralFilter, RunCv<BilateralFilter>},
    {CvOpType::qcv_CalcHist, RunCv<ComputeHistogram>},
    {CvOpType::qcv_PyrDown, RunCv<HalveExtents>},
    {CvOpType::qcv_PyrUp, RunCv<DoubleExtents>},
    {CvOpType::qcv_Resize, RunCv<Resize>},
    {CvOpType::qcv_WarpAffine, RunCv<WarpAffine>},
    {CvOpType::qcv_WarpPerspective, RunCv<WarpPerspective>},
    {CvOpType::qcv_CornerHarris, RunCv<FindCorners>},
    {CvOpType::qcv_RGB2YUV420p, RunCv<RgbToPlanar>},
    {CvOpType::qcv_RGB2YUV420sp, RunCv<RgbToSemiPlanar>},
    {CvOpType::qcv_YUV420p2RGB, RunCv<PlanarToRgb>},
    {CvOpType::qcv_YUV420sp2RGB, RunCv<SemiPlanarToRgb>},
    {CvOpType::qcv_CalcOpticalFlowPyrLK, RunCv<FollowPoints>},
    {CvOpType::qcv_Absdiff, RunCv<AbsoluteDifference>},
    {CvOpType::qcv_ImageDiff, RunCv<Subtract>},
    {CvOpType::qcv_ConnectedComponent, RunCv<NumberRegions>},
    {CvOpType::qcv_Threshold, RunCv<Threshold>},
    {CvOpType::qcv_CellBasedSumExtract, RunCv<SumCells>},
    {CvOpType::qcv_RotateImage, RunCv<Rotate>},
    {CvOpType::qcv_UVResize, RunCv<ResizeChannels>},
};

}  // namespace

void RunCvOperation(const Call& call) {
  const auto head = call.record.Get<vpu::CvOperation>();
  const auto found =
      std::ranges::find(kOperations, static_cast<CvOpType>(head.type), &CvOperation::type);
  // This has to come before `found` is used below, since the end of the table is no entry.
  Require(found != std::end(kOperations), "there is no such operation on pictures",
          Code::kMissingOperation);
  Require(head.version == kVersion, "it is of another version", Code::kOtherVersion);
  LocalMemory(call.bankSizes).ExpectBankSizes("bankSizes", head.bankSizes[0], head.bankSizes[1]);
  found->function(call);
}

}  // namespace quiren::host::xrp
