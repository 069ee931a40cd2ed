// Descriptions of operations, as the compiler makes them, and what a plain kernel makes of them.
#pragma once

#include "host/kernels/Kernels.h"
#include "tests/host/kipu/OperationRun.h"

namespace quiren::host::kipu {

quiren::kipu::KipuTensorDesc Tensor(DataType type, const Shape& extents, float scale = 1,
                                    int32_t zero = 0);
// With this data, which is kept, or with random ones.
quiren::kipu::KipuTensorDesc Constant(KipuTensorDesc tensor, const Bytes& data);
quiren::kipu::KipuTensorDesc Constant(const KipuTensorDesc& tensor);
quiren::kipu::KipuTensorDesc Integers(const std::vector<int32_t>& values);

template <class Params>
std::shared_ptr<const quiren::kipu::KipuOpParams> Make(
    uint32_t kind, void (*set)(Params&) = [](Params&) {}) {
  auto params = std::make_shared<Params>(kind);
  set(*params);
  return params;
}

KipuOpDesc Describe(int32_t type, std::vector<KipuTensorDesc> inputs,
                    std::vector<KipuTensorDesc> outputs,
                    std::shared_ptr<const quiren::kipu::KipuOpParams> params = nullptr);

// Random data, the same in every process. All inputs that aren't constant.
Bytes MakeData(const KipuTensorDesc& tensor);
std::vector<Bytes> MakeInputs(const KipuOpDesc& description);

// The plain kernel reads these inputs of the description.
std::vector<Bytes> Compute(const KipuOpDesc& description, const kernels::Operation& operation,
                           const std::vector<size_t>& data, std::vector<Bytes> inputs);
// Bytes may be rounded to the next one.
void ExpectNear(const KipuTensorDesc& tensor, const Bytes& actual, const Bytes& expected);

}  // namespace quiren::host::kipu
