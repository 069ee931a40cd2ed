#include "host/xrp/dsp/Compute.h"
#include "host/xrp/dsp/Operations.h"

namespace quiren::host::xrp {

void Requantize(const vpu::RequantParams& params, const Call& call) {
  const double factor = GetRequantisingFactor(params.outMultiplier, params.outShift);
  Map8Bit(call, Count(params.input, params.batch), [&](int x) {
    return ToUInt8((x - params.zeroPtInput) * factor, params.zeroPtOutput, params.requantMin,
                   params.requantMax);
  });
}

void Quantize(const vpu::QuantizeParams& params, const Call& call) {
  const Tensor x = GetInput(call, 0, params.input, Type::kFloat16);
  Tensor y = GetOutput(call, 0, params.input);
  y.scale = params.QuantData.scale;
  y.zeroPoint = params.QuantData.offset;
  Compute({Op::kConvert}, {&x}, y);
}

void Dequantize(const vpu::DequantizeParams& params, const Call& call) {
  Tensor x = GetInput(call, 0, params.input);
  x.scale = params.DeQuantData.scale;
  x.zeroPoint = params.DeQuantData.offset;
  Compute({Op::kConvert}, {&x}, GetOutput(call, 0, params.input, Type::kFloat16));
}

// Converts a tensor from signed to unsigned 8-bit elements, or the other way round. The zero points
// of the two differ by 128.
void ConvertType(const vpu::TypeConvertParams& params, const Call& call) {
  const auto isByte = [](int32_t type) { return type == kDataUInt8 || type == kDataInt8; };
  Require(isByte(params.inDataType) && isByte(params.outDataType) &&
              params.inDataType != params.outDataType,
          "there is no such conversion");
  Map8Bit(call, Count(params.input, params.batch), [](int x) { return x ^ 0x80; });
}

void Cast(const vpu::CastParams& params, const Call& call) {
  const auto getType = [](int32_t code) {
    constexpr Type kTypes[] = {Type::kUInt8, Type::kFloat16, Type::kFloat32, Type::kInt32};
    Require(code >= kDataUInt8 && code <= kDataInt32, "there are no such elements");
    return kTypes[code];
  };
  const vpu::Dims4 dims = WithBatch(params.input, params.batch);
  const Tensor x = GetInput(call, 0, dims, getType(params.inDataType));
  Compute({Op::kCast}, {&x}, GetOutput(call, 0, dims, getType(params.outDataType)));
}

}  // namespace quiren::host::xrp
