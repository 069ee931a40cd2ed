#pragma once

#include <llvm/ADT/ArrayRef.h>

#include <vector>

#include "proprietary/platforms/devices/qvm/Operands.h"
#include "runtime/Device.h"

namespace quiren {
class Runtime;
}

namespace quiren::platforms::qvm {

// Interprets the programs of QVM results on the calling thread. Branches and loops are graphs of
// the same network, which it hands back to the runtime.
class QVMDevice : public Device {
 public:
  explicit QVMDevice(Runtime& runtime);

  std::optional<std::string> CheckCompatibility(const dla::CompiledResult&) override { return {}; }
  // Looks the whole program over once, so that Execute can trust it.
  bool PreprocessCompiledResult(dla::CompiledResult& result) override;
  bool Execute(dla::CompiledResult& result, const ExecutionOptions& options,
               SubgraphQoSInfo* qos) override;
  bool FitDynamicShape(dla::CompiledResult& result) override;
  void MapDeviceMemory(dla::CompiledResult&) override {}  // see Operand
  util::StaticString GetTypeName() const override { return util::GetTypeName<QVMDevice>(); }

 private:
  util::ScopedTimer TimeCopy(bool isInput) const override;
  // A piece of memory that a graph reads as an input or writes as an output.
  struct Value {
    uint8_t* data;
    uint64_t size;
  };

  // Empty when a slot names no object.
  std::optional<Operands> GetOperands(Node& node, const dla::CompiledResult& result) const;

  bool ExecuteNode(Node& node, const Operands& operands, const ExecutionOptions& options);
  bool ExecuteIf(const ControlFlowNode& node, const Operands& operands,
                 const ExecutionOptions& options);
  bool ExecuteWhile(const ControlFlowNode& node, const Operands& operands,
                    const ExecutionOptions& options);
  bool RunGraph(uint32_t graph, const ExecutionOptions& options, llvm::ArrayRef<Value> inputs,
                llvm::ArrayRef<Value> outputs);

  std::span<uint8_t> GetProgram(const dla::CompiledResult& result) const;
  // Whether every node finds operands that are large enough, and graphs that exist.
  bool CheckProgram(const dla::CompiledResult& result) const;
  bool CheckGraphs(const ControlFlowNode& node, const Operands& operands) const;
  // How many graphs run within each other when this one runs: 1 when it runs no other. Too many for
  // one that doesn't exist or runs itself. `depths` keeps the answers by graph; 0 stands for none.
  uint32_t GetDepth(uint32_t graph, uint32_t level, std::vector<uint32_t>& depths) const;

  Runtime& runtime_;
};

}  // namespace quiren::platforms::qvm
