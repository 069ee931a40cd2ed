#include <fmt/format.h>

#include "proprietary/backends/vpu/engines/Engine.h"

// Layers that copy their operands. All use the record of a concatenation, ConcatParams. It has no
// tiles, because the DSP finds them itself.

namespace quiren::vpu {

using namespace qir;

namespace {

constexpr uint32_t kMaxInputs = 6;  // for which the record has room
constexpr char kTooLarge[] = "Concat kernelSetup: extents or paddings are too large";

// Writes the extents of the result, the innermost first.
void SetExtents(const Dimensions& nhwc, FieldCheck& toField, ConcatParams& params) {
  for (uint32_t i = 0; i < 4; ++i) params.output[i] = toField(nhwc[3 - i]);
}

// Plans a ConcatLayer or, if `isNewAxis`, a PackLayer. `name` is the layer's name in messages.
Failure PlanJoin(const Job& job, uint32_t axis, bool isNewAxis, const char* name,
                 CommandRecord& record) {
  const Shape output = job.GetOutput();
  const uint32_t count = job.layer.GetNumInputs(), rank = job.layer.GetOutput()->shape.GetRank();
  if (count > kMaxInputs || axis >= rank || rank > 4) {
    return fmt::format("{} kernelSetup: too many inputs or axes", name);
  }

  ConcatParams params;
  FieldCheck toField;
  params.numInputs = count;
  params.axis = rank - 1 - axis;  // 0 is the innermost axis
  params.padValue = params.zeroPtOutput = output.GetZeroPoint();
  params.left_shift = kRescaleShift;
  params.Max = 255;
  SetExtents(output, toField, params);

  // Inputs that the layer doesn't have get an extent and a multiplier of 1.
  for (uint32_t i = 0; i < kMaxInputs; ++i) {
    params.input[i] = 1;
    params.multiplierInp[i] = 1;
    if (i >= count) continue;
    const Shape& input = job.layer.GetInput(i)->shape;
    if (!isNewAxis) params.input[i] = toField(input[axis]);
    params.zeroPtInput[i] = input.GetZeroPoint();
    if (HasSameQuantization(input, output)) continue;
    const auto factor = QuantizeRescaling(input.GetScale(), output.GetScale());
    if (!factor) return fmt::format("{} kernelSetup: failed re-quantization setup", name);
    params.reQuantFlags[i] = 1;
    params.multiplierInp[i] = factor->multiplier;
    params.shiftInp[i] = factor->shift;
  }
  if (!toField.ok) return kTooLarge;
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

// The paddings are two numbers for each axis, the outermost first: how many elements to add before
// and after the others. The value of these elements is optional.
Failure PlanPad(const Job& job, CommandRecord& record) {
  enum Operand : uint32_t { kInput, kPaddings, kValue };
  constexpr uint8_t kNoAxis = 10;  // there is nothing to join
  const Shape& input = job.layer.GetInput(kInput)->shape;
  const uint32_t rank = input.GetRank();
  const auto paddings = GetConstantValues<int32_t>(job.layer.GetInput(kPaddings));
  if (paddings.size() != 2 * rank || rank > 4) return "Pad: Paddings should NOT be nullptr.";

  ConcatParams params;
  FieldCheck toField;
  params.numInputs = 1;
  params.axis = kNoAxis;
  SetExtents(job.GetInput(), toField, params);
  for (uint32_t i = 0; i < rank; ++i) {
    const uint32_t axis = rank - 1 - i;
    params.output_pad_low[i] = toField(paddings[2 * axis]);
    params.output_pad_high[i] = toField(paddings[2 * axis + 1]);
  }
  if (!toField.ok) return kTooLarge;
  const auto value = GetConstantValues<uint8_t>(job.layer.GetInput(kValue));
  params.padValue = value.empty() ? input.GetZeroPoint() : value[0];
  SetOperation(record, OpType::PAD, params);
  return {};
}

Failure PlanReshape(const Job& job, CommandRecord& record) {
  const Shape input = job.GetInput();
  ConcatParams params;
  FieldCheck toField;
  params.numInputs = 1;
  SetExtents(input, toField, params);
  if (!toField.ok) return kTooLarge;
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
