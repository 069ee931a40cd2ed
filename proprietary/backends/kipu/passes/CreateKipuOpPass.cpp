#include "common/Log.h"
#include "proprietary/backends/kipu/OpDescription.h"
#include "proprietary/backends/kipu/passes/Passes.h"

namespace quiren::kipu {
namespace {

// Creates the context through which the operation of layer `index` has access to the compiler's
// memory. The operation will own it, but comes from another library. So the result includes the
// function that deletes the context.
Handle<OperationContext> MakeContext(MemCtrl& memory, uint32_t index) {
  auto context = std::make_unique<OperationContext>();
  context->memory = &memory;
  context->index = index;
  return {context.release(), [](OperationContext* released) { delete released; }};
}

// Creates the operation that computes layer number `index`. The operation libraries do this, from a
// description of the layer. Returns false and logs an error if no library has an operation for it.
bool CreateOperation(const KipuOpRegistrationTable& registrations, qir::Context& context,
                     const qir::Layer& layer, MemCtrl& memory, uint32_t index, KipuOp& created) {
  // If the layer can't be described, `description` stays empty, and no registration fits it.
  KipuOpDesc description;
  ConvertLayer(context, layer, description);
  const KipuOpRegistration& registration = registrations.Find(description.type, description.name);
  if (registration.type >= 0) {
    Handle<OperationContext> opContext = MakeContext(memory, index);
    created.context = opContext.get();  // exists as long as the operation
    // The operation itself lies in memory that lasts until the compilation ends.
    const auto allocate = [&context](size_t size) { return context.Allocate(size); };
    registration.CreateKipuOp(description.type, description.name, description, std::move(opContext),
                              created.operation, allocate);
  }
  if (created.operation) return true;
  LogError("the KIPU has no operation for layer {}, {}", index, layer.GetKindName());
  return false;
}

}  // namespace

// Creates an operation for each layer of the graph, and keeps what the operations say about
// themselves. Returns false if there is no operation for a layer, or if a constant of an operation
// couldn't be stored.
bool CreateKipuOpPass::Run(qir::Graph& graph) {
  MemCtrl& memory = *qir::FindCompletedPass<CreateMemCtrlPass>(completedPasses)->memory;
  NetworkInfo& network = qir::FindCompletedPass<ParseQirNetworkPass>(completedPasses)->network;
  operations.clear();
  operations.resize(network.GetLayerCount());
  for (uint32_t i = 0; i < operations.size(); ++i) {
    if (!CreateOperation(registrations, graph.GetContext(), *network.GetLayer(i), memory, i,
                         operations[i])) {
      return false;
    }
  }

  // In Prepare(), operations add their proprietary constants, which they make for themselves.
  for (KipuOp& op : operations) op.operation->Prepare();
  bool hasAllConstants = memory.FinishProprietaryConsts();
  for (const auto& [layer, constants] : memory.GetProprietaryConsts()) {
    for (const MemCtrl::ProprietaryConst& constant : constants) {
      hasAllConstants &= network.AddProprietaryConst(layer, constant.id, constant.size);
    }
  }

  // Keep what each operation says about itself, and about its tiles.
  for (KipuOp& op : operations) {
    if (const OpInfo* info = op.operation->GetOpInfo()) op.info = *info;
    if (const OpTilingInfo* tiling = op.operation->GetTileInfo()) op.tiling = *tiling;
  }
  return hasAllConstants;
}

}  // namespace quiren::kipu
