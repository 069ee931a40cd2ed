// All operations of the simulated vision DSP on images. Their records all have the operation type
// BUILTIN_CV_OP, and a vpu::CvOperation as parameters: its field `type` tells which operation it
// is, and its field `params` holds the parameters that the functions below take.
#pragma once

#include "host/xrp/dsp/Operation.h"

namespace quiren::host::xrp {

// Pixels.cpp
void AbsoluteDifference(const vpu::AbsdiffParams& params, const Call& call);
void Subtract(const vpu::SubtractParams& params, const Call& call);
void Threshold(const vpu::ThresholdParams& params, const Call& call);

// Filters.cpp
void Blur(const vpu::GaussianParams& params, const Call& call);
void BoxFilter(const vpu::BoxFilterParams& params, const Call& call);
void Median(const vpu::MedianParams& params, const Call& call);
void Dilate(const vpu::MorphologyParams& params, const Call& call);
void Erode(const vpu::MorphologyParams& params, const Call& call);
void BilateralFilter(const vpu::BilateralParams& params, const Call& call);

// Edges.cpp
void Differentiate(const vpu::SobelParams& params, const Call& call);
void FindEdges(const vpu::CannyParams& params, const Call& call);
void FindCorners(const vpu::CornerHarrisParams& params, const Call& call);

// Counts.cpp
void ComputeHistogram(const vpu::HistogramParams& params, const Call& call);
void Integrate(const vpu::IntegralParams& params, const Call& call);
void SumCells(const vpu::CellSumParams& params, const Call& call);
void NumberRegions(const vpu::ComponentParams& params, const Call& call);

// Sizes.cpp
void HalveExtents(const vpu::PyramidDownParams& params, const Call& call);
void DoubleExtents(const vpu::PyramidUpParams& params, const Call& call);
void Resize(const vpu::ImageResizeParams& params, const Call& call);
void ResizeChannels(const vpu::UvResizeParams& params, const Call& call);
// Checks the tiles of ResizeChannels: see Tiles.h. The records of all other operations on images
// have no tiles, because the DSP cuts the images by itself.
void CheckTiles(const vpu::UvResizeParams& params, const Call& call);

// Colors.cpp
void RgbToPlanar(const vpu::ColorConversionParams& params, const Call& call);
void RgbToSemiPlanar(const vpu::ColorConversionParams& params, const Call& call);
void PlanarToRgb(const vpu::ColorConversionParams& params, const Call& call);
void SemiPlanarToRgb(const vpu::ColorConversionParams& params, const Call& call);

// Transforms.cpp
void Rotate(const vpu::RotationParams& params, const Call& call);
void WarpAffine(const vpu::WarpParams& params, const Call& call);
void WarpPerspective(const vpu::WarpParams& params, const Call& call);

// OpticalFlow.cpp
void FollowPoints(const vpu::OpticalFlowParams& params, const Call& call);

}  // namespace quiren::host::xrp
