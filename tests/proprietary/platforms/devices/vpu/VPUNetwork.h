#pragma once

#include <map>
#include <memory>
#include <optional>
#include <vector>

#include "qir/serialization/BlockStreamWriter.h"
#include "qir/serialization/CompiledResult.h"
#include "quiren/proprietary/vpu/CommandRecord.h"
#include "quiren/proprietary/vpu/Sections.h"

namespace quiren::test {

using Bytes = std::vector<uint8_t>;

// Returns a command for the VPU that limits each element of `batch` images to a range.
inline vpu::CommandRecord MakeRelu(uint8_t min, uint8_t max, uint32_t batch = 1) {
  vpu::CommandRecord record;
  record.opType = vpu::OpType::RELU;
  record.opVersion = 256;  // version 1.0
  vpu::ReluParams params;
  params.structSize = sizeof(params);
  params.input = params.tile = {16, 8, 8};
  params.batch = batch;
  params.reluMin = min;
  params.reluMax = max;
  params.memTileSize = 2 * 16 * 8 * 8;  // for the images that are computed and loaded
  record.Set(params);
  return record;
}

// Returns a command that computes the absolute difference between two images of 32 x 32 pixels.
inline vpu::CommandRecord MakeAbsdiff() {
  constexpr uint32_t kAbsdiff = 23;
  vpu::CommandRecord record;
  record.opType = vpu::OpType::BUILTIN_CV_OP;
  record.opVersion = 512;  // version 2.0
  vpu::CvOperation operation = {.type = kAbsdiff, .version = 256};
  const vpu::AbsdiffParams params = {.structSize = sizeof(params),
                                     .width = 32,
                                     .height = 32,
                                     .src0_pitch = 32,
                                     .src1_pitch = 32,
                                     .dstPitch = 32,
                                     .elemSize = 1};
  std::memcpy(operation.params, &params, sizeof(params));
  record.Set(operation);
  return record;
}

// A network for the VPU, a DSP for images, as the compiler would make it. It computes
// y = |relu(x) - c|, where all elements of c are 100. Tests can change its commands and tensors
// first:
//
//   VPUNetwork network;  // must exist until the network is loaded
//   runtime->SetCompiledNetwork(network.Make());
struct VPUNetwork {
  static constexpr uint32_t kSize = 1024;                // of each tensor, in bytes
  enum Object : uint64_t { kX = 1, kT, kC, kY, kCode };  // kT is relu(x)

  std::unique_ptr<dla::CompiledNetwork> Make() {
    auto network = std::make_unique<dla::CompiledNetwork>();
    network->mGraphs.push_back(std::make_unique<dla::CompiledGraph>());
    AddTo(network->GetFirstGraph());
    return network;
  }

  // Adds the compiled result to a network that can have others. Its position there is also the
  // number of its input and output, unless `inputLink` and `outputLink` say something else.
  void AddTo(dla::CompiledGraph& graph) {
    using dla::BufferType;
    const size_t position = graph.mCompiledResults.size();
    const uint64_t firstId = 10 * position;
    std::map<uint64_t, dla::ObjectEntry> objects;
    std::vector<dla::BufferRecord> buffers;
    const auto add = [&](uint64_t id, BufferType type, const qir::Dimensions& dims) {
      const uint32_t buffer = buffers.size();
      const uint64_t size = dims.IsDynamic() ? 0 : kSize;
      buffers.push_back({.targetSize = size,
                         .id = buffer,
                         .bufferType = type,
                         .memoryAffinity = dla::MemoryAffinity::kDram,
                         .addrGroupId = {}});
      objects[firstId + id] = {.objSize = size,
                               .dims = dims,
                               .bufferId = buffer,
                               .dataType = qir::DataType::UInt8,
                               .rawDataType = qir::DataType::UInt8};
    };
    add(kX, BufferType::kInput, xDims);
    add(kT, BufferType::kTemporary, {1, 8, 8, 16});
    add(kC, BufferType::kStatic, {1, 32, 32, 1});
    add(kY, BufferType::kOutput, yDims);
    dla::MemoryMap map = dla::MemoryMap::Build(objects, buffers);
    const uint32_t codeSize = commands.size() * sizeof(vpu::CommandRecord);
    const uint64_t code = codeId.value_or(firstId + kCode);
    map.AddCodeObject(code, codeSize, dla::kNoHandle);

    dla::IOOpndToTensorMap operands;
    operands.mInputMap[inputLink.value_or(position)] = {{.mId = firstId + kX}};
    operands.mOutputMap[outputLink.value_or(position)] = {{.mId = firstId + kY}};
    dla::CodeInfo codeInfo = {code, bindings};
    for (dla::Binding& binding : codeInfo.mBindings.mBindings) binding.mObjId += firstId;
    auto result = std::make_unique<dla::CompiledResult>(
        compiler::TargetId::VPU, std::vector(cores, codeInfo), std::move(map), operands);
    result->mStaticData[firstId + kC] = constant;
    result->mStaticData[code] = {reinterpret_cast<const uint8_t*>(commands.data()), codeSize};
    result->mRawSections = {{vpu::kOptionsSection, ToBytes(options)},
                            {vpu::kOpVersionsSection, ToBytes(operations)}};
    dla::SetIOMapResultIndex(*result, position);
    graph.AddCompiledResult(std::move(result));
  }

  // Returns the offset in the commands where input number `slot` of a command refers to its tensor.
  static uint32_t Input(uint32_t command, uint32_t slot) {
    return command * sizeof(vpu::CommandRecord) + offsetof(vpu::CommandRecord, inputIndexes) +
           slot * sizeof(uint16_t);
  }
  // Returns the offset in the commands where output number `slot` of a command refers to its
  // tensor.
  static uint32_t Output(uint32_t command, uint32_t slot) {
    return Input(command, vpu::kSlots + slot);
  }

  // Returns bindings that write the numbers of the tensors' buffers to these offsets in the
  // commands.
  static dla::BindingList Bind(const std::vector<std::pair<uint32_t, uint64_t>>& places) {
    constexpr uint32_t k16Bits = 1;
    dla::BindingList list;
    for (const auto& [offset, object] : places) list.Add(offset, object, k16Bits);
    return list;
  }

  std::vector<vpu::CommandRecord> commands = {MakeRelu(/*min=*/10, /*max=*/130), MakeAbsdiff()};
  // Command 0 computes kT from kX, and command 1 computes kY from kT and kC.
  dla::BindingList bindings = Bind({{Input(0, 0), kX},
                                    {Output(0, 0), kT},
                                    {Input(1, 0), kT},
                                    {Input(1, 1), kC},
                                    {Output(1, 0), kY}});
  // Command 1 reads the 8 x 8 x 16 elements of kT as an image of 32 x 32 pixels.
  qir::Dimensions xDims = {1, 8, 8, 16};
  qir::Dimensions yDims = {1, 32, 32, 1};
  Bytes constant = Bytes(kSize, 100);
  size_t cores = 1;
  // The id of the code, which is also the number of the command. Normally differs for each result.
  std::optional<uint64_t> codeId;
  std::optional<uint64_t> inputLink, outputLink;
  // What the network needs of the DSP: free bytes in each bank of its own memory, and commands with
  // 256 bytes of parameters, 32 inputs and 32 outputs.
  vpu::VPUCompiledOptions options = {.flags = vpu::VPUCompiledOptions::kBankContiguous,
                                     .bankFreeSpace = {101040, 104448},
                                     .recordLimits = {256, 32, 32}};
  // The versions of the operations: 1.0 of RELU, which is number 4, and 2.0 of BUILTIN_CV_OP.
  vpu::VPUOpInfo operations = {{{4, 256}, {15002, 512}}};
};

}  // namespace quiren::test
