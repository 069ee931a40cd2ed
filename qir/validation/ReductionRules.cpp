#include "qir/validation/Checks.h"
#include "qir/validation/Rules.h"

namespace quiren::qir::validation {
namespace {

// Checks that `gamma` has the extents that `input` has from the negative axis `beginAxis` on. The
// last ones can be missing: if the axis is -2 and the input 8x6x4, `gamma` can be 6x4 or 6.
bool CheckGamma(const Dimensions& gamma, const Dimensions& input, int32_t beginAxis) {
  const auto expected = input.extents().take_back(-beginAxis);
  const bool fits =
      gamma.GetRank() <= expected.size() && gamma.extents() == expected.take_front(gamma.GetRank());
  return Require(fits,
                 "Gamma dimension must be equal to dimension of the corresponding input axis");
}

}  // namespace

bool Check(const ReduceBase& layer) {
  return CheckOutputTypeMatchesInput(layer) &&
         Require(InputShape(layer, kAxes).GetRank() <= 1, "Axis should be scalar or 1-D tensor") &&
         Require(InputShape(layer, kAxes).type == DataType::Int32, "Type of axis should be int32.");
}

bool Check(const MeanLayer& layer) {
  return CheckOutputTypeMatchesInput(layer) &&
         Require(InputShape(layer, kAxes).GetRank() == 1, "The axis should be a 1-D tensor.") &&
         Require(InputShape(layer, kAxes).type == DataType::Int32,
                 "The data type of axis should be Int32.");
}

bool Check(const SumLayer& layer) {
  return CheckOutputTypeMatchesInput(layer) &&
         Require(InputShape(layer, kAxes).type == DataType::Int32, "Type of axis should be int32");
}

bool Check(const TopKLayer& layer) {
  return Require(InputShape(layer, kCount).type == DataType::Int32,
                 "Data type of K should be Int32.") &&
         Require(InputShape(layer, kCount).GetRank() == 0, "Rank of K is invalid.");
}

bool Check(const L2NormLayer& layer) {
  return CheckOutputTypeMatchesInput(layer) &&
         Require(InputShape(layer, kAxes).GetRank() <= 1, "Rank of axis should be 0 or 1.");
}

bool Check(const LRNLayer& layer) { return CheckOutputTypeMatchesInput(layer); }

bool Check(const InstanceNormLayer& layer) {
  const Dimensions &gamma = InputShape(layer, kGamma), &beta = InputShape(layer, kBeta);
  return Require(gamma == beta, "Gamma dimension should be equal to beta dimension.") &&
         Require(!layer.perChannel || gamma.Back() == InputShape(layer).Back(),
                 "Gamma dimension should be equal to channel size for per-channel.");
}

// Checks a layer that normalises its input: it makes the mean 0 and the variance 1 over the axes
// from `beginNormAxis` on. Then it multiplies by `gamma` and adds `beta`. Both begin at the axis
// `beginParamsAxis` of the input. For example, if this axis is -2 and the input 8x6x4, `gamma` and
// `beta` can be 6x4.
bool Check(const LayerNormLayer& layer) {
  const Dimensions &input = InputShape(layer), &gamma = InputShape(layer, kGamma),
                   &beta = InputShape(layer, kBeta);
  const int64_t rank = input.GetRank();

  // When a LayerNormLayer is created, its positive axes are replaced by negative ones, which count
  // from the end. An axis 0 stays 0. First check that the input has both axes. Then check that
  // `beginParamsAxis` is negative: only `beginNormAxis` can be 0.
  return Require(rank < 128, "Rank is out of int8 range, type conversion cannot be done.") &&
         Require(HasAxis(rank, layer.beginNormAxis),
                 "The range of beginNormAxis should be [-inputRank, inputRank).") &&
         Require(HasAxis(rank, layer.beginParamsAxis),
                 "The range of beginParamsAxis should be [-inputRank, inputRank).") &&
         Require(layer.beginParamsAxis < 0, "Begin parameter axis should be less than zero.") &&
         Require(gamma == beta, "Gamma Dimension should be equal to beta dimension.") &&
         CheckGamma(gamma, input, layer.beginParamsAxis);
}

}  // namespace quiren::qir::validation
