#pragma once

#include <array>
#include <cstdint>
#include <deque>
#include <memory>
#include <vector>

#include "qir/serialization/CompiledResult.h"

namespace quiren::test {

using compiler::TargetId;

// Returns the link of a tensor that one compiled result hands to another. The test chooses a number
// for each of these tensors. Bit 63 tells such links from those of the graph's inputs and outputs.
constexpr uint64_t Transit(uint32_t number) { return uint64_t{1} << 63 | number; }

// A compiled network for tests of the runtime, as backends would make it. TestDevice and
// AddingSimulator run it: its code is only a list of the addresses of outputs, inputs and
// constants, in this order.
//
//   TestNetwork network;
//   network.Add(TargetId::QVM, /*inputs=*/{{0}}, /*outputs=*/{{Transit(1)}});
//   network.Add(TargetId::NEON, {{Transit(1)}}, {{0}}, /*constants=*/{{1, 2, 3, 4}});
//
// Here the QVM reads input 0 of the network, and NEON reads what the QVM has computed, and a
// constant with four elements. NEON writes output 0 of the network.
//
// It owns the constants, and thus must exist until the network is loaded.
class TestNetwork {
 public:
  struct Operand {
    uint64_t link;  // the number of an input or output of the graph, or a Transit
    qir::Dimensions dims = {4};
    qir::DataType type = qir::DataType::Int32;
    uint64_t bufferSize = 0;  // in bytes; only needed if larger than the tensor
  };
  using Constant = std::array<int32_t, 4>;

  // Begins another graph, to which the next results belong. The first graph can run it.
  void AddGraph() { network_->mGraphs.push_back(std::make_unique<dla::CompiledGraph>()); }

  // Adds a compiled result for a target: its part of the network.
  dla::CompiledResult& Add(TargetId::Kind kind, const std::vector<Operand>& inputs,
                           const std::vector<Operand>& outputs,
                           const std::vector<Constant>& constants = {}) {
    if (network_->mGraphs.empty()) AddGraph();
    dla::CompiledGraph& graph = *network_->mGraphs.back();

    std::map<uint64_t, dla::ObjectEntry> objects;
    std::vector<dla::BufferRecord> buffers;
    dla::BindingList bindings;
    dla::IOOpndToTensorMap operands;

    // Gives an operand an object, a buffer, and a place in the code for its address.
    const auto add = [&](const Operand& operand, dla::BufferType type, dla::IOOpndMap& links) {
      const uint64_t size = qir::BasicShape(operand.type, operand.dims).GetByteSize64().value_or(0);
      const uint32_t buffer = buffers.size();
      buffers.push_back({.targetSize = std::max(operand.bufferSize, size),
                         .id = buffer,
                         .bufferType = type,
                         .memoryAffinity = dla::MemoryAffinity::kDram,
                         .addrGroupId = {}});
      const uint64_t id = nextId_++;
      objects[id] = {.objSize = size,
                     .dims = operand.dims,
                     .bufferId = buffer,
                     .dataType = operand.type,
                     .rawDataType = operand.type};
      links[operand.link].push_back({.mId = id});
      bindings.Add(kAddressSize * buffer, id, dla::Binding::k64Bits);
    };

    // Add the operands in the order in which the code has their addresses.
    for (const Operand& output : outputs) {
      add(output, dla::BufferType::kOutput, operands.mOutputMap);
    }
    for (const Operand& input : inputs) add(input, dla::BufferType::kInput, operands.mInputMap);
    dla::IOOpndMap unused;  // constants have no links
    const uint64_t firstConstant = nextId_;
    for (size_t i = 0; i < constants.size(); ++i) add({i}, dla::BufferType::kStatic, unused);

    // Make the compiled result, with room for an address of each buffer in its code.
    dla::MemoryMap map = dla::MemoryMap::Build(objects, buffers);
    const uint64_t code = nextId_++;
    map.AddCodeObject(code, kAddressSize * buffers.size(), dla::kNoHandle);
    auto result = std::make_unique<dla::CompiledResult>(kind, std::move(bindings), std::move(map),
                                                        std::move(operands), code);
    for (size_t i = 0; i < constants.size(); ++i) {
      const auto data = reinterpret_cast<const uint8_t*>(&constants_.emplace_back(constants[i]));
      result->mStaticData[firstConstant + i] = {data, sizeof(Constant)};
    }
    dla::SetIOMapResultIndex(*result, graph.mCompiledResults.size());
    graph.AddCompiledResult(std::move(result));
    return *graph.mCompiledResults.back();
  }

  dla::CompiledNetwork& operator*() { return *network_; }
  std::unique_ptr<dla::CompiledNetwork> Take() { return std::move(network_); }

 private:
  static constexpr uint32_t kAddressSize = 8;  // in bytes

  std::unique_ptr<dla::CompiledNetwork> network_ = std::make_unique<dla::CompiledNetwork>();
  uint64_t nextId_ = 1;
  std::deque<Constant> constants_;
};

}  // namespace quiren::test
