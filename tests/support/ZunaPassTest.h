#pragma once

#include <mlir/Dialect/Func/IR/FuncOps.h>
#include <mlir/Pass/PassManager.h>

#include "proprietary/backends/zuna/v3/passes/FlowBlocks.h"
#include "proprietary/backends/zuna/v3/passes/Passes.h"
#include "tests/support/ZunaFlowModule.h"

namespace quiren::test {

// Bases for tests of the passes over flows of ZUNA 3.0. A flow is the chain of operations, from
// loads to a store, that the engines run for a layer. EnginePassTest has flows like those of real
// layers. CopyPassTest has flows that only copy tensors, for passes that don't depend on what a
// flow computes.

// Adds the functions that both need to a class that builds a module.
template <typename Module>
class PassRunner : public testing::Test, protected Module {
 protected:
  using Module::Module;

  // Runs the pass over the module, or over its function if it is a pass for functions. Returns
  // whether it succeeds.
  bool Run(std::unique_ptr<mlir::Pass> pass) {
    mlir::PassManager manager(this->context.get());
    if (pass->getOpName() == llvm::StringRef("builtin.module")) {
      manager.addPass(std::move(pass));
    } else {
      manager.addNestedPass<mlir::func::FuncOp>(std::move(pass));
    }
    return succeeded(manager.run(*this->module));
  }

  // Returns all operations of class Op, in their order.
  template <typename Op>
  std::vector<Op> FindAll() {
    std::vector<Op> found;
    this->module->walk([&](Op op) { found.push_back(op); });
    return found;
  }
};

// Flows like those of real layers; see ZunaFlowModule.
struct EngineModule : ZunaFlowModule {
  explicit EngineModule(qir::DataType type = qir::DataType::Int8) : ZunaFlowModule(type) {}
};
using EnginePassTest = PassRunner<EngineModule>;

// Flows that only copy tensors, and views between them. Each function adds something to the end.
class CopyModule {
 public:
  using Value = mlir::Value;

  CopyModule() {
    LoadZunaDialects(*context);
    context->getDiagEngine().registerHandler([](mlir::Diagnostic&) { return mlir::success(); });
    module = mlir::ModuleOp::create(builder.getUnknownLoc());
    builder.setInsertionPointToEnd(module->getBody());
    function = Create<mlir::func::FuncOp>("test", builder.getFunctionType({}, {}));
    builder.setInsertionPointToEnd(function.addEntryBlock());
    Create<mlir::func::ReturnOp>();
  }

  template <typename Op, typename... Operands>
  Op Create(Operands&&... operands) {
    return builder.create<Op>(builder.getUnknownLoc(), std::forward<Operands>(operands)...);
  }

  // Inputs, views and outputs are in the last block, behind the flows that were added before them.
  Value Input() {
    Prepare();
    return Create<InputTensorOp>(type, mlir::qir::IOLinkAttr::get(context.get(), {0, 0, true}));
  }
  // Adds a view of the whole tensor, which doesn't copy it.
  Value View(Value tensor) {
    Prepare();
    return Create<TensorLoadViewOp>(type, tensor,
                                    mlir::qir::NNMultiplierAttr::get(context.get(), {}),
                                    mlir::qir::NNTesseractAttr::get(context.get(), {}), nullptr);
  }
  void Output(Value tensor) {
    Prepare();
    Create<OutputTensorOp>(tensor, mlir::qir::IOLinkAttr::get(context.get(), {0, 0, true}),
                           mlir::TypeAttr::get(type));
  }
  // Adds a flow that loads all tensors, and stores a copy of the first one. The flow runs on
  // `core`. `layer` names the layer that it belongs to.
  Value Flow(std::initializer_list<Value> tensors, uint8_t core = 0, const char* layer = nullptr) {
    Prepare();
    mlir::Block& flow = zuna::V3_0::SplitFlowBlock(function.back().back());
    builder.setInsertionPointToStart(&flow);
    const mlir::Location location =
        layer ? mlir::Location(mlir::NameLoc::get(builder.getStringAttr(layer)))
              : builder.getUnknownLoc();
    auto cfg = builder.create<SbldCfgOp>(location);
    Value first;
    for (Value tensor : tensors) {
      if (!first) {
        first = Create<SbldAct1Op>(cfg, tensor);
      } else {
        // Nothing uses the other tensors, so passes would remove their loads without this flag.
        Create<SbldAct2Op>(cfg, tensor)->setAttr(annotations::IsVolatile, builder.getUnitAttr());
      }
    }
    Value result = Create<SteOp>(type, first);
    mlir::Block& end = zuna::V3_0::SplitFlowBlock(flow.back());
    flow.back().erase();
    builder.setInsertionPointToEnd(&flow);
    Create<FlowIndicatorOp>(core, &flow, &end);
    flows.push_back(&flow);
    return result;
  }

  std::unique_ptr<mlir::MLIRContext> context = qir::MakeContext();
  mlir::OpBuilder builder{context.get()};
  mlir::OwningOpRef<mlir::ModuleOp> module;
  mlir::func::FuncOp function;
  std::vector<mlir::Block*> flows;  // a block for each flow, in the order in which they were added
  const mlir::qir::ShapeType type = mlir::qir::ShapeType::get(
      (LoadZunaDialects(*context), context.get()), qir::Shape(qir::DataType::Int8, {1, 4, 4, 16}));

 private:
  // Lets the builder insert operations at the end of the last block, before its terminator.
  void Prepare() { builder.setInsertionPoint(&function.back().back()); }
};
using CopyPassTest = PassRunner<CopyModule>;

}  // namespace quiren::test
