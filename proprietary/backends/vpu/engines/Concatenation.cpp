#include <fmt/format.h>

#include "proprietary/backends/vpu/engines/Engine.h"

// Layers that join, pad or reshape their operands. All of their commands have the parameter record
// of a concatenation, ConcatParams. It has no fields for tiles.

namespace quiren::vpu {

using namespace qir;

namespace {

constexpr uint32_t kMaxInputs = 6;  // the record has room for so many
constexpr char kTooLarge[] = "Concat kernelSetup: extents or paddings are too large";

// Writes four extents into the field `output` of the record, the innermost one first. Despite the
// name of the field, a pad and a reshape need the extents of the operand there.
void SetOutputField(const Dimensions& nhwc, CheckedNarrowing& narrow, ConcatParams& params) {
  for (uint32_t i = 0; i < 4; ++i) params.output[i] = narrow(nhwc[3 - i]);
}

// Returns a record for joining `count` operands. `zeroPoint` is that of the result. The caller adds
// the other fields, such as the axis and the extents.
ConcatParams MakeConcatParams(uint32_t count, int32_t zeroPoint) {
  ConcatParams params;
  params.numInputs = count;
  params.padValue = params.zeroPtOutput = zeroPoint;
  params.Max = 255;  // the largest 8-bit result

  // If the layer has fewer operands than the record has room for, the others keep these values.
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
// along one of their axes. A PackLayer joins them along a new axis (`isNewAxis`), which only the
// result has. `name` begins the messages about failures.
Failure PlanJoin(const Job& job, uint32_t axis, bool isNewAxis, const char* name,
                 CommandRecord& record) {
  const Shape& output = job.layer.GetOutput()->shape;
  const uint32_t count = job.layer.GetNumInputs(), rank = output.GetRank();
  if (count > kMaxInputs || axis >= rank || rank > 4) {
    return fmt::format("{} kernelSetup: too many inputs or axes", name);
  }

  ConcatParams params = MakeConcatParams(count, output.GetZeroPoint());
  CheckedNarrowing narrow;
  SetOutputField(NormalizeTo4D(output), narrow, params);
  params.axis = rank - 1 - axis;      // the record counts the axes from the innermost one
  params.left_shift = kRescaleShift;  // for operands with another scale than the result

  for (uint32_t i = 0; i < count; ++i) {
    const Shape& input = job.layer.GetInput(i)->shape;
    const uint32_t extentAlongAxis = isNewAxis ? 1 : input[axis];
    params.input[i] = narrow(extentAlongAxis);
    if (!SetConversion(input, output, i, params)) {
      return fmt::format("{} kernelSetup: failed re-quantization setup", name);
    }
  }
  if (!narrow.allFit) return kTooLarge;
  SetOperation(record, OpType::CONCAT, params);
  return {};
}

// Writes into the record how many elements a pad adds along each axis. `paddings` has two numbers
// for each axis, the outermost axis first: how many elements to add before the tensor's own
// elements, and how many behind them.
void SetPaddings(llvm::ArrayRef<int32_t> paddings, CheckedNarrowing& narrow, ConcatParams& params) {
  const uint32_t rank = paddings.size() / 2;
  for (uint32_t i = 0; i < rank; ++i) {
    const uint32_t axis = rank - 1 - i;  // the record has the innermost axis first
    params.output_pad_low[i] = narrow(paddings[2 * axis]);
    params.output_pad_high[i] = narrow(paddings[2 * axis + 1]);
  }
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

// Writes the command for a PadLayer into `record`. The DSP reads the parameters of a pad from the
// same type of record as those of a concatenation, which has fields for the paddings. Returns a
// message if this fails, for example because a number is too large for the record.
Failure PlanPad(const Job& job, CommandRecord& record) {
  enum Operand : uint32_t { kInput, kPaddings, kValue };
  constexpr uint8_t kNoAxis = 10;  // what the record of a pad has as its axis
  const Shape& input = job.layer.GetInput(kInput)->shape;
  const auto paddings = GetConstantValues<int32_t>(job.layer.GetInput(kPaddings));
  if (paddings.size() != 2 * input.GetRank() || input.GetRank() > 4) {
    return "Pad: Paddings should NOT be nullptr.";
  }

  ConcatParams params;
  CheckedNarrowing narrow;
  params.numInputs = 1;
  params.axis = kNoAxis;

  // For a pad, the field `output` has the extents without the paddings: those of the operand.
  SetOutputField(NormalizeTo4D(input), narrow, params);
  SetPaddings(paddings, narrow, params);
  if (!narrow.allFit) return kTooLarge;

  // The value of the new elements. If the layer has no constant for it, they get the zero point.
  const auto value = GetConstantValues<uint8_t>(job.layer.GetInput(kValue));
  params.padValue = value.empty() ? input.GetZeroPoint() : value[0];
  SetOperation(record, OpType::PAD, params);
  return {};
}

// Writes the command for a ReshapeLayer into `record`. A reshape doesn't change the order of the
// elements, so the DSP only copies them, as if it concatenated a single operand along the innermost
// axis. Returns a message if an extent is too large for the record.
Failure PlanReshape(const Job& job, CommandRecord& record) {
  const Shape input = job.GetInput();
  ConcatParams params = MakeConcatParams(/*count=*/1, job.GetOutput().GetZeroPoint());
  params.zeroPtInput[0] = input.GetZeroPoint();

  // The record has the extents of the operand. The DSP needn't know the extents of the reshaped
  // result, because it only copies the elements.
  CheckedNarrowing narrow;
  SetOutputField(input, narrow, params);
  params.input[0] = narrow(input[Dimensions::C]);  // along the innermost axis
  if (!narrow.allFit) return kTooLarge;
  SetOperation(record, OpType::RESHAPE, params);
  return {};
}

}  // namespace quiren::vpu
