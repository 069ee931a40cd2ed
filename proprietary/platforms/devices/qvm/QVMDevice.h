#pragma once

#include <llvm/ADT/ArrayRef.h>

#include <memory>
#include <optional>
#include <unordered_map>
#include <vector>

#include "proprietary/platforms/devices/qvm/Operands.h"
#include "runtime/Device.h"

namespace quiren {
class Runtime;
}

namespace quiren::platforms::qvm {

// The QVM, the interpreter in this library. It runs programs (see Program.h) on the CPU, on the
// calling thread. They consist of nodes: the If and While layers of a network, and small
// operations, such as conversions between data layouts. The branches of an If, and the condition
// and body of a While, are other graphs of the same network, which the runtime runs.
class QVMDevice : public Device {
 public:
  explicit QVMDevice(Runtime& runtime);

  std::optional<std::string> CheckCompatibility(const dla::CompiledResult&) override { return {}; }
  // Checks the program, which can come from a damaged file, so that Execute needs no checks. With
  // dynamic shapes, FitDynamicShape checks most of it.
  bool PreprocessCompiledResult(dla::CompiledResult& result) override;
  bool Execute(dla::CompiledResult& result, const ExecutionOptions& options,
               SubgraphQoSInfo* qos) override;
  bool FitDynamicShape(dla::CompiledResult& result) override;
  // Does nothing, because the addresses in the program aren't used. See Operand.
  void MapDeviceMemory(dla::CompiledResult&) override {}
  util::StaticString GetTypeName() const override { return util::GetTypeName<QVMDevice>(); }

 private:
  util::ScopedTimer TimeCopy(bool isInput) const override;
  // The memory of an input or output of a graph that an If or While node runs.
  struct Value {
    uint8_t* data;
    uint64_t size;
  };

  // The inputs of a While layer's body, in two sets of buffers: each round reads `current`, and
  // writes the inputs of the next round to `next`. Then the two sets are swapped.
  struct LoopInputs {
    llvm::SmallVector<Value, 8> current, next;
    std::vector<std::unique_ptr<uint8_t[]>> memory;

    uint8_t* Allocate(uint64_t size);
  };
  // Returns the buffers for a While layer whose body changes the first `changedInputs` inputs.
  static LoopInputs MakeLoopInputs(const Operands& operands, size_t changedInputs);

  // Returns the tensors that a node of the program reads and writes. Returns std::nullopt if one of
  // these tensors doesn't exist in `result`, or if the node may not use it. For example, a node may
  // not write to an input of `result`.
  std::optional<Operands> GetOperands(Node& node, const dla::CompiledResult& result) const;

  bool ExecuteNode(Node& node, const Operands& operands, const ExecutionOptions& options);
  bool ExecuteIf(const ControlFlowNode& node, const Operands& operands,
                 const ExecutionOptions& options);
  bool ExecuteWhile(const ControlFlowNode& node, const Operands& operands,
                    const ExecutionOptions& options);
  // Runs another graph of the network. `graph` is its position there.
  bool RunGraph(uint32_t graph, const ExecutionOptions& options, llvm::ArrayRef<Value> inputs,
                llvm::ArrayRef<Value> outputs);

  std::span<uint8_t> GetProgram(const dla::CompiledResult& result) const;
  // Returns whether the operands of all nodes exist and have enough room, and whether all If and
  // While nodes can run their graphs.
  bool CheckProgram(const dla::CompiledResult& result) const;
  // The results of earlier calls of CountLevels, by graph.
  using KnownLevels = std::unordered_map<uint32_t, uint32_t>;
  // Returns whether an If or While node can run its graphs: they and all graphs inside them must
  // exist, and the numbers of their inputs and outputs must fit the node's operands.
  bool CheckGraphs(const ControlFlowNode& node, const Operands& operands,
                   KnownLevels& knownLevels) const;
  // Returns the graphs that the If and While nodes of `graph` run.
  std::vector<uint32_t> ListInnerGraphs(uint32_t graph) const;
  // Returns how many levels of graphs run inside each other if `graph` runs, or std::nullopt if
  // there are more than `maxLevels`, or if one of the graphs doesn't exist.
  std::optional<uint32_t> CountLevels(uint32_t graph, uint32_t maxLevels,
                                      KnownLevels& knownLevels) const;

  Runtime& runtime_;
};

}  // namespace quiren::platforms::qvm
