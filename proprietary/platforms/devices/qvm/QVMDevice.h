#pragma once

#include <llvm/ADT/ArrayRef.h>

#include <vector>

#include "proprietary/platforms/devices/qvm/Operands.h"
#include "runtime/Device.h"

namespace quiren {
class Runtime;
}

namespace quiren::platforms::qvm {

// Interprets the programs of QVM results (see Program.h) on the calling thread. They have the
// branches and loops of a network, and small operations such as conversions between data layouts. A
// branch or the body of a loop is another graph of the same network, which the runtime runs.
class QVMDevice : public Device {
 public:
  explicit QVMDevice(Runtime& runtime);

  std::optional<std::string> CheckCompatibility(const dla::CompiledResult&) override { return {}; }
  // Checks the whole program, which comes from a file, so that Execute needn't.
  bool PreprocessCompiledResult(dla::CompiledResult& result) override;
  bool Execute(dla::CompiledResult& result, const ExecutionOptions& options,
               SubgraphQoSInfo* qos) override;
  bool FitDynamicShape(dla::CompiledResult& result) override;
  // Does nothing: the program's addresses aren't used, see Operand.
  void MapDeviceMemory(dla::CompiledResult&) override {}
  util::StaticString GetTypeName() const override { return util::GetTypeName<QVMDevice>(); }

 private:
  util::ScopedTimer TimeCopy(bool isInput) const override;
  // The memory of an input or output of a graph that runs inside of a node.
  struct Value {
    uint8_t* data;
    uint64_t size;
  };

  // Returns std::nullopt if a slot of the node refers to a tensor that the result doesn't have.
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
  // Returns whether all nodes have operands with enough room, and only run graphs that exist.
  bool CheckProgram(const dla::CompiledResult& result) const;
  // Returns whether the inputs and outputs of the graphs that an If or While node runs fit the
  // node's operands.
  bool CheckGraphs(const ControlFlowNode& node, const Operands& operands) const;
  // Returns how deeply graphs are nested if this one runs: 1 if it runs no other graph. Returns
  // more than kMaxNestedGraphs for a graph that doesn't exist or runs itself.
  //
  // `level` is how deeply this graph is nested itself. `depths` keeps the results of earlier calls
  // by graph, and 0 for graphs that haven't been looked at.
  uint32_t GetDepth(uint32_t graph, uint32_t level, std::vector<uint32_t>& depths) const;

  Runtime& runtime_;
};

}  // namespace quiren::platforms::qvm
