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

// Lets an operation library create the operation for layer number `index`. `registration` has the
// library's functions. Returns false if the library can't do that.
bool CreateByLibrary(const KipuOpRegistration& registration, const KipuOpDesc& description,
                     qir::Context& context, MemCtrl& memory, uint32_t index, KipuOp& created) {
  Handle<OperationContext> opContext = MakeContext(memory, index);
  created.context = opContext.get();  // exists as long as the operation
  // The library can call `allocate` to get memory that lasts until the compilation ends.
  const auto allocate = [&context](size_t size) { return context.Allocate(size); };
  // The library expects the type and the name also as arguments of their own.
  registration.CreateKipuOp(description.type, description.name, description, std::move(opContext),
                            created.operation, allocate);
  return created.operation != nullptr;  // the library leaves it null on failure
}

// Creates the operation that computes layer number `index`: an operation library does this, from a
// description of the layer. Returns false and logs an error on failure.
bool CreateOperation(const KipuOpRegistrationTable& registrations, qir::Context& context,
                     const qir::Layer& layer, MemCtrl& memory, uint32_t index, KipuOp& created) {
  KipuOpDesc description;
  bool isCreated = false;
  if (ConvertLayer(context, layer, description)) {
    const KipuOpRegistration& registration = registrations.Find(description.type, description.name);
    const bool exists = registration.IsInLibrary();  // false if no library has such an operation
    if (exists) {
      isCreated = CreateByLibrary(registration, description, context, memory, index, created);
    }
  }
  if (!isCreated) {
    LogError("the KIPU has no operation for layer {}, {}", index, layer.GetKindName());
  }
  return isCreated;
}

}  // namespace

// Creates an operation for each layer of the graph, lets it prepare its constants, and then stores
// its OpInfo and its OpTilingInfo in `operations`. Returns false if there is no operation for a
// layer, or if a constant of an operation couldn't be stored.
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

  // In Prepare(), operations store their proprietary constants, which they make for themselves, in
  // `memory`. Each of these constants becomes a further input of its layer.
  for (KipuOp& op : operations) op.operation->Prepare();
  bool hasAllConstants = memory.FinishProprietaryConsts();
  for (const auto& [layer, constants] : memory.GetProprietaryConsts()) {
    for (const MemCtrl::ProprietaryConst& constant : constants) {
      hasAllConstants &= network.AddProprietaryConst(layer, constant.id, constant.size);
    }
  }

  // Store the descriptions that the operations give of themselves and of their tiles.
  for (KipuOp& op : operations) {
    if (const OpInfo* info = op.operation->GetOpInfo()) op.info = *info;
    if (const OpTilingInfo* tiling = op.operation->GetTileInfo()) op.tiling = *tiling;
  }
  return hasAllConstants;
}

}  // namespace quiren::kipu
