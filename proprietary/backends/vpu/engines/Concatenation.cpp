#include <fmt/format.h>

#include "proprietary/backends/vpu/engines/Engine.h"

// Layers that join, pad or reshape their operands. All of their commands have the parameter record
// of a concatenation, ConcatParams. It has no fields for tiles.

namespace quiren::vpu {

using namespace qir;

namespace {

constexpr uint32_t kMaxInputs = 6;  // the record has room for so many
constexpr char kTooLarge[] = "Concat kernelSetup: extents or paddings are too large";

// Writes four extents into the field `output` of the record, which has the innermost axis first.
// For a pad or a reshape, these are the extents of the operand.
void SetOutputField(const Dimensions& nhwc, CheckedNarrowing& narrow, ConcatParams& params) {
  for (uint32_t i = 0; i < 4; ++i) params.output[i] = narrow(nhwc[3 - i]);
}

// Returns a record in which all kMaxInputs operands have an extent and a multiplier of 1. These
// remain for the operands that the layer doesn't have.
ConcatParams MakeJoinParams() {
  ConcatParams params;
  for (uint32_t i = 0; i < kMaxInputs; ++i) {
    params.input[i] = 1;
    params.multiplierInp[i] = 1;
  }
  return params;
}

// Writes into the record how the DSP converts operand `i` to the scale and the zero point of the
// result. Returns false if the factor can't be stored.
bool SetConversion(const Shape& input, const Shape& output, uint32_t i, ConcatParams& params) {
  params.zeroPtInput[i] = input.GetZeroPoint();
  if (HasSameQuantization(input, output)) return true;  // nothing to convert
  const auto factor = QuantizeRescaling(input.GetScale(), output.GetScale());
  if (!factor) return false;
  params.reQuantFlags[i] = 1;
  params.multiplierInp[i] = factor->multiplier;
  params.shiftInp[i] = factor->shift;
  return true;
}

// Writes the command that joins the operands along `axis` into `record`. A ConcatLayer joins them
// along one of their axes, a PackLayer along a new one (`isNewAxis`). Operands with another scale
// or zero point than the result are converted. `name` begins the messages about failures.
Failure PlanJoin(const Job& job, uint32_t axis, bool isNewAxis, const char* name,
                 CommandRecord& record) {
  const Shape output = job.GetOutput();
  const uint32_t count = job.layer.GetNumInputs(), rank = job.layer.GetOutput()->shape.GetRank();
  if (count > kMaxInputs || axis >= rank || rank > 4) {
    return fmt::format("{} kernelSetup: too many inputs or axes", name);
  }

  ConcatParams params = MakeJoinParams();
  CheckedNarrowing narrow;
  params.numInputs = count;
  params.axis = rank - 1 - axis;  // 0 is the innermost axis
  params.padValue = params.zeroPtOutput = output.GetZeroPoint();
  params.left_shift = kRescaleShift;
  params.Max = 255;  // of an 8-bit result
  SetOutputField(output, narrow, params);

  // Each operand has its own extent along the axis. If the axis is new, the extent is 1, which
  // MakeJoinParams() has written.
  for (uint32_t i = 0; i < count; ++i) {
    const Shape& input = job.layer.GetInput(i)->shape;
    if (!isNewAxis) params.input[i] = narrow(input[axis]);
    if (!SetConversion(input, output, i, params)) {
      return fmt::format("{} kernelSetup: failed re-quantization setup", name);
    }
  }
  if (!narrow.allFit) return kTooLarge;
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

// Writes the command for a PadLayer into `record`. The operand kPaddings has two numbers for each
// axis, the outermost first: how many elements to add before and behind the input's. The optional
// operand kValue has the value of the new elements. Without it, they get the zero point.
Failure PlanPad(const Job& job, CommandRecord& record) {
  enum Operand : uint32_t { kInput, kPaddings, kValue };
  constexpr uint8_t kNoAxis = 10;  // tells the DSP that there is nothing to join
  const Shape& input = job.layer.GetInput(kInput)->shape;
  const uint32_t rank = input.GetRank();
  const auto paddings = GetConstantValues<int32_t>(job.layer.GetInput(kPaddings));
  if (paddings.size() != 2 * rank || rank > 4) return "Pad: Paddings should NOT be nullptr.";

  ConcatParams params;
  CheckedNarrowing narrow;
  params.numInputs = 1;
  params.axis = kNoAxis;

  // The field `output` always has four extents. If the operand has fewer axes, GetInput() adds
  // outer ones with an extent of 1.
  const Shape inputWithFourAxes = job.GetInput();
  SetOutputField(inputWithFourAxes, narrow, params);

  // The record has the paddings of the innermost axis first.
  for (uint32_t i = 0; i < rank; ++i) {
    const uint32_t axis = rank - 1 - i;
    params.output_pad_low[i] = narrow(paddings[2 * axis]);
    params.output_pad_high[i] = narrow(paddings[2 * axis + 1]);
  }
  if (!narrow.allFit) return kTooLarge;

  const auto value = GetConstantValues<uint8_t>(job.layer.GetInput(kValue));
  params.padValue = value.empty() ? input.GetZeroPoint() : value[0];
  SetOperation(record, OpType::PAD, params);
  return {};
}

// Writes the command for a ReshapeLayer into `record`. A reshape changes only the extents, so for
// the DSP it is the concatenation of a single operand. Returns a message if an extent is too large
// for the record.
Failure PlanReshape(const Job& job, CommandRecord& record) {
  const Shape input = job.GetInput();
  ConcatParams params = MakeJoinParams();
  CheckedNarrowing narrow;
  params.numInputs = 1;
  SetOutputField(input, narrow, params);

  // The operand is "joined" along the innermost axis, so the record has its extent along this axis.
  params.input[0] = narrow(input[Dimensions::C]);
  if (!narrow.allFit) return kTooLarge;

  params.padValue = params.zeroPtOutput = job.GetOutput().GetZeroPoint();
  params.zeroPtInput[0] = input.GetZeroPoint();
  params.Max = 255;
  SetOperation(record, OpType::RESHAPE, params);
  return {};
}

}  // namespace quiren::vpu
