#pragma once

#include <vector>

#include "qir/LayerVisitor.h"
#include "qir/serialization/MemoryMap.h"
#include "qir/serialization/ObjectDeclTable.h"
#include "quiren/proprietary/qvm/Program.h"

namespace quiren::qvm {

// How an operand lies in memory. The default is a layout without padding.
struct Layout {
  qir::Dimensions pitch = {0, 0, 0};            // as in ObjectDecl
  std::optional<uint64_t> size = std::nullopt;  // in bytes, with padding
};

// Compiles a graph into a program for the QVM.
class CodeGenerator : public qir::LayerVisitor {
 public:
  void Generate(const qir::Graph& graph);

  // Called for a layer that the QVM has no node for. Logs an error and ends the process, since the
  // support checker should have rejected the layer.
  void VisitLayer(const qir::Layer& layer) override;
  void VisitOutputLayer(const qir::OutputLayer&) override {}
  void VisitConcatLayer(const qir::ConcatLayer& layer) override;
  void VisitIfLayer(const qir::IfLayer& layer) override;
  void VisitWhileLayer(const qir::WhileLayer& layer) override;
  void VisitInitOnceLayer(const qir::InitOnceLayer& layer) override;
  void VisitRequantizeLayer(const qir::RequantizeLayer& layer) override;
  void VisitCastLayer(const qir::CastLayer& layer) override;
  void VisitRelayoutLayer(const qir::RelayoutLayer& layer) override;
  void VisitIdentityLayer(const qir::IdentityLayer& layer) override;
  void VisitUpdateInputLayer(const qir::UpdateInputLayer& layer) override;

  std::vector<uint8_t> program;  // Program.h describes the layout
  dla::ObjectDeclTable objects;  // the operands of all nodes
  dla::BindingList bindings;     // where in the program their addresses go

 private:
  // Appends the record of a layer to the program, and declares the layer's operands.
  template <typename T>
  void Emit(const qir::Layer& layer, T node, const Layout& inputLayout = {},
            const Layout& outputLayout = {});
  void EmitControlFlow(const qir::ControlFlowBase& layer, platforms::qvm::NodeKind kind);
  // Writes the slot of an operand to the program, at `offset`, and adds a binding for it.
  void WriteSlot(uint32_t offset, const qir::Tensor& operand);
  void DeclareOutput(const qir::Tensor& tensor, const Layout& layout);
  void DeclareInput(const qir::Tensor& tensor, const Layout& layout);
};

}  // namespace quiren::qvm
