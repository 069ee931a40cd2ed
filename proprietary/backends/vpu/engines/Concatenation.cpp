#include <fmt/format.h>

#include "proprietary/backends/vpu/engines/Engine.h"

// Copies in the record of a concatenation. The DSP finds their tiles itself.

namespace quiren::vpu {

using namespace qir;

namespace {

constexpr uint32_t kMaxInputs = 6;
constexpr char kTooLarge[] = "Concat kernelSetup: extents or paddings are too large";

// Innermost first.
void SetExtents(const Dimensions& nhwc, FieldCheck& fit, ConcatParams& params) {
  for (uint32_t i = 0; i < 4; ++i) params.output[i] = fit(nhwc[3 - i]);
}

// `name` is that of the kind, without "Layer".
Failure PlanJoin(const Job& job, uint32_t axis, bool isNewAxis, const char* name,
                 CommandRecord& record) {
  const Shape output = job.GetOutput();
  const uint32_t count = job.layer.GetNumInputs(), rank = job.layer.GetOutput()->shape.GetRank();
  if (count > kMaxInputs || axis >= rank || rank > 4) {
    return fmt::format("{} kernelSetup: too many inputs or axes", name);
  }

  ConcatParams params;
  FieldCheck fit;
  params.numInputs = count;
  params.axis = rank - 1 - axis;
  params.padValue = params.zeroPtOutput = output.GetZeroPoint();
  params.left_shift = kRescaleShift;
  params.Max = 255;
  SetExtents(output, fit, params);
  for (uint32_t i = 0; i < kMaxInputs; ++i) {
    params.input[i] = 1;
    params.multiplierInp[i] = 1;
    if (i >= count) continue;
    const Shape& input = job.layer.GetInput(i)->shape;
    if (!isNewAxis) params.input[i] = fit(input[axis]);
    params.zeroPtInput[i] = input.GetZeroPoint();
    if (HasSameQuantization(input, output)) continue;
    const auto factor = QuantizeRescaling(input.GetScale(), output.GetScale());
    if (!factor) return fmt::format("{} kernelSetup: failed re-quantization setup", name);
    params.reQuantFlags[i] = 1;
    params.multiplierInp[i] = factor->multiplier;
    params.shiftInp[i] = factor->shift;
  }
  if (!fit.ok) return kTooLarge;
  SetOperation(record, OpType::CONCAT, params);
  return {};
}

}  // namespace

Failure PlanConcat(const Job& job, CommandRecord& record) {
  const auto& layer = static_cast<const ConcatLayer&>(job.layer);
  return PlanJoin(job, layer.axis, /*isNewAxis=*/false, "Concat", record);
}

Failure PlanPack(const Job& job, CommandRecord& record) {
  const auto& layer = static_cast<const PackLayer&>(job.layer);
  return PlanJoin(job, layer.axis, /*isNewAxis=*/true, "Pack", record);
}

Failure PlanPad(const Job& job, CommandRecord& record) {
  const Shape& input = job.layer.GetInput(0)->shape;
  const uint32_t rank = input.GetRank();
  const auto paddings = GetConstantValues<int32_t>(job.layer.GetInput(1));
  if (paddings.size() != 2 * rank || rank > 4) return "Pad: Paddings should NOT be nullptr.";

  ConcatParams params;
  FieldCheck fit;
  params.numInputs = 1;
  params.axis = 10;
  SetExtents(job.GetInput(), fit, params);
  for (uint32_t i = 0; i < rank; ++i) {
    params.output_pad_low[i] = fit(paddings[2 * (rank - 1 - i)]);
    params.output_pad_high[i] = fit(paddings[2 * (rank - 1 - i) + 1]);
  }
  if (!fit.ok) return kTooLarge;
  const auto value = GetConstantValues<uint8_t>(job.layer.GetInput(2));
  params.padValue = value.empty() ? input.GetZeroPoint() : value[0];
  SetOperation(record, OpType::PAD, params);
  return {};
}

Failure PlanReshape(const Job& job, CommandRecord& record) {
  const Shape input = job.GetInput();
  ConcatParams params;
  FieldCheck fit;
  params.numInputs = 1;
  SetExtents(input, fit, params);
  if (!fit.ok) return kTooLarge;
  for (uint32_t i = 0; i < kMaxInputs; ++i) {
    params.input[i] = i == 0 ? params.output[0] : 1;
    params.multiplierInp[i] = 1;
  }
  params.padValue = params.zeroPtOutput = job.GetOutput().GetZeroPoint();
  params.zeroPtInput[0] = input.GetZeroPoint();
  params.Max = 255;
  SetOperation(record, OpType::RESHAPE, params);
  return {};
}

}  // namespace quiren::vpu
