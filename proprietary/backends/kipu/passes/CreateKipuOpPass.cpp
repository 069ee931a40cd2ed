#include "common/Log.h"
#include "proprietary/backends/kipu/OpDescription.h"
#include "proprietary/backends/kipu/passes/Passes.h"

namespace quiren::kipu {
namespace {

// Creates the operation of the layer with this index. Returns false and logs an error if no library
// has one.
bool CreateOperation(const KipuOpRegistrationTable& registrations, qir::Context& context,
                     const qir::Layer& layer, MemCtrl& memory, uint32_t index, KipuOp& created) {
  // If the layer can't be described, `description` stays empty, and no registration fits it.
  KipuOpDesc description;
  ConvertLayer(context, layer, description);
  const KipuOpRegistration& registration = registrations.Find(description.type, description.name);
  if (registration.type >= 0) {
    auto opContext = std::make_unique<OperationContext>();
    opContext->memory = &memory;
    opContext->index = index;
    created.context = opContext.get();
    registration.CreateKipuOp(
        description.type, description.name, description,
        {opContext.release(),
         [](OperationContext* released) { std::default_delete<OperationContext>()(released); }},
        created.operation, [&context](size_t size) { return context.Allocate(size); });
  }
  if (created.operation) return true;
  LogError("the KIPU has no operation for layer {}, {}", index, layer.GetKindName());
  return false;
}

}  // namespace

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

  // While they prepare, operations add their proprietary constants.
  for (KipuOp& op : operations) op.operation->Prepare();
  bool hasAllConstants = memory.FinishProprietaryConsts();
  for (const auto& [layer, constants] : memory.GetProprietaryConsts()) {
    for (const MemCtrl::ProprietaryConst& constant : constants) {
      hasAllConstants &= network.AddProprietaryConst(layer, constant.id, constant.size);
    }
  }

  for (KipuOp& op : operations) {
    if (const OpInfo* info = op.operation->GetOpInfo()) op.info = *info;
    if (const OpTilingInfo* tiling = op.operation->GetTileInfo()) op.tiling = *tiling;
  }
  return hasAllConstants;
}

}  // namespace quiren::kipu
