#pragma once

#include <vector>

#include "qir/LayerVisitor.h"
#include "qir/serialization/MemoryMap.h"
#include "qir/serialization/ObjectDeclTable.h"
#include "quiren/proprietary/qvm/Program.h"

namespace quiren::qvm {

// How the operands of a node lie in memory: densely, unless it is a relayout.
struct Layout {
  qir::Dimensions pitch = {0, 0, 0};
  std::optional<uint64_t> size = std::nullopt;
};

// Writes the program of a graph, and declares the objects and bindings that go with it.
class CodeGenerator : public qir::LayerVisitor {
 public:
  void Generate(const qir::Graph& graph);

  // Only layers that the support checker has passed get here.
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

  std::vector<uint8_t> program;
  dla::ObjectDeclTable objects;
  dla::BindingList bindings;

 private:
  template <typename T>
  void Emit(const qir::Layer& layer, T node, const Layout& inputs = {}, const Layout& outputs = {});
  void EmitControlFlow(const qir::ControlFlowBase& layer, platforms::qvm::NodeKind kind);
  void DeclareInput(const qir::Tensor& tensor, const Layout& layout);
};

}  // namespace quiren::qvm
