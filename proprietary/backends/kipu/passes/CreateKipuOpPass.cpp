#include "common/Log.h"
#include "proprietary/backends/kipu/OpDescription.h"
#include "proprietary/backends/kipu/passes/Passes.h"

namespace quiren::kipu {
namespace {

bool CreateOperation(const KipuOpRegistrationTable& registrations, qir::Context& context,
                     const qir::Layer& layer, MemCtrl& memory, uint32_t index, KipuOp& made) {
  KipuOpDesc description;
  ConvertLayer(context, layer, description);  // what can't be converted isn't found either
  const KipuOpRegistration& operation = registrations.Find(description.type, description.name);
  if (operation.type >= 0) {
    auto owned = std::make_unique<OperationContext>();
    owned->memory = &memory;
    owned->index = index;
    made.context = owned.get();
    operation.CreateKipuOp(
        description.type, description.name, description,
        {owned.release(),
         [](OperationContext* kept) { std::default_delete<OperationContext>()(kept); }},
        made.operation, [&context](size_t size) { return context.Allocate(size); });
  }
  if (made.operation) return true;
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

  for (KipuOp& made : operations) made.operation->Prepare();
  bool isSound = memory.FinishProprietaryConsts();
  for (const auto& [layer, constants] : memory.GetProprietaryConsts()) {
    for (const MemCtrl::ProprietaryConst& constant : constants) {
      isSound &= network.AddProprietaryConst(layer, constant.id, constant.size);
    }
  }
  for (KipuOp& made : operations) {
    if (const OpInfo* info = made.operation->GetOpInfo()) made.info = *info;
    if (const OpTilingInfo* tiling = made.operation->GetTileInfo()) made.tiling = *tiling;
  }
  return isSound;
}

}  // namespace quiren::kipu
