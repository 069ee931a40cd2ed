// Makes descriptions of operations for the KIPU's operation libraries, as the compiler does, and
// computes the expected results with the plain kernels.
#pragma once

#include "host/kernels/Kernels.h"
#include "tests/host/kipu/OperationRun.h"

namespace quiren::host::kipu {

// Returns a tensor that isn't constant.
quiren::kipu::KipuTensorDesc Tensor(DataType type, const Shape& extents, float scale = 1,
                                    int32_t zero = 0);
// Return a constant tensor with a copy of `data`, or with random data.
quiren::kipu::KipuTensorDesc Constant(KipuTensorDesc tensor, const Bytes& data);
quiren::kipu::KipuTensorDesc Constant(const KipuTensorDesc& tensor);
// Returns a constant Int32 tensor with one dimension.
quiren::kipu::KipuTensorDesc Integers(const std::vector<int32_t>& values);

// Returns the parameters of an operation. `kind` is the value of KipuOpParams::kind that belongs to
// the operation, and set(parameters) changes those that don't have their default value.
template <class Params>
std::shared_ptr<const quiren::kipu::KipuOpParams> Make(
    uint32_t kind, void (*set)(Params&) = [](Params&) {}) {
  auto params = std::make_shared<Params>(kind);
  set(*params);
  return params;
}

// `type` is a quiren::kipu::op::Type.
KipuOpDesc Describe(int32_t type, std::vector<KipuTensorDesc> inputs,
                    std::vector<KipuTensorDesc> outputs,
                    std::shared_ptr<const quiren::kipu::KipuOpParams> params = nullptr);

// Return random data, which is the same in every process: for one tensor, or for each input that
// isn't constant.
Bytes MakeData(const KipuTensorDesc& tensor);
std::vector<Bytes> MakeInputs(const KipuOpDesc& description);

// Returns the results of a plain kernel, which reads the inputs of the description with the indices
// `operands`. `inputs` has the data of those that aren't constant.
std::vector<Bytes> Compute(const KipuOpDesc& description, const kernels::Operation& operation,
                           const std::vector<size_t>& operands, std::vector<Bytes> inputs);
// Compares results. 8-bit numbers may differ by 1, floating-point numbers by a rounding error, and
// others not at all.
void ExpectNear(const KipuTensorDesc& tensor, const Bytes& actual, const Bytes& expected);

}  // namespace quiren::host::kipu
