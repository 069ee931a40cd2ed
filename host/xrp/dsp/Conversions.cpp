#include "host/xrp/dsp/Compute.h"
#include "host/xrp/dsp/Operations.h"

namespace quiren::host::xrp {

void Requantize(const vpu::RequantParams& params, const Call& call) {
  const double factor = RequantisingFactor(params.outMultiplier, params.outShift);
  MapBytes(call, Count(params.input, params.batch), [&](int x) {
    return ToByte((x - params.zeroPtInput) * factor, params.zeroPtOutput, params.requantMin,
                  params.requantMax);
  });
}

void Quantize(const vpu::QuantizeParams& params, const Call& call) {
  const Tensor x = In(call, 0, params.input, Type::kFloat16);
  Tensor y = Out(call, 0, params.input);
  y.scale = params.QuantData.scale;
  y.zeroPoint = params.QuantData.offset;
  Compute({Op::kConvert}, {&x}, y);
}

void Dequantize(const vpu::DequantizeParams& params, const Call& call) {
  Tensor x = In(call, 0, params.input);
  x.scale = params.DeQuantData.scale;
  x.zeroPoint = params.DeQuantData.offset;
  Compute({Op::kConvert}, {&x}, Out(call, 0, params.input, Type::kFloat16));
}

// Converts between signed and unsigned 8-bit integers, whose zero points differ by 128.
void ConvertType(const vpu::TypeConvertParams& params, const Call& call) {
  const auto isByte = [](int32_t type) { return type == kDataUInt8 || type == kDataInt8; };
  Require(isByte(params.inDataType) && isByte(params.outDataType) &&
              params.inDataType != params.outDataType,
          "there is no such conversion");
  MapBytes(call, Count(params.input, params.batch), [](int x) { return x ^ 0x80; });
}

void Cast(const vpu::CastParams& params, const Call& call) {
  const auto getType = [](int32_t code) {
    constexpr Type kTypes[] = {Type::kUInt8, Type::kFloat16, Type::kFloat32, Type::kInt32};
    Require(code >= kDataUInt8 && code <= kDataInt32, "there are no such elements");
    return kTypes[code];
  };
  const vpu::Dims4 dims = WithBatch(params.input, params.batch);
  const Tensor x = In(call, 0, dims, getType(params.inDataType));
  Compute({Op::kCast}, {&x}, Out(call, 0, dims, getType(params.outDataType)));
}

}  // namespace quiren::host::xrp
