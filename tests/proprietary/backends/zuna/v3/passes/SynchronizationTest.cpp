#include "tests/support/ZunaPassTest.h"

// Passes that make cores, flows and engines wait for each other.

namespace quiren::zuna::V3_0 {
namespace {

using mlir::Value;
using testing::ElementsAre;
using testing::IsEmpty;

class InsertHSEOperationsPassTest : public test::CopyPassTest {
 protected:
  // Returns all waits, in the order of the function. "2 after 1 0" means that flow 2 waits for the
  // signals of flows 1 and 0.
  std::vector<std::string> Synchronize(uint32_t cores, bool hasBarriers = false) {
    std::vector<mlir::Operation*> ends;
    for (mlir::Block* flow : flows) ends.push_back(&flow->back());
    EXPECT_TRUE(Run(CreateInsertHSEOperationsPass(cores, hasBarriers)));
    const auto getNumber = [&](mlir::Block* block) {
      return std::to_string(llvm::find(ends, &block->back()) - ends.begin());
    };
    std::vector<std::string> waits;
    for (test::WaitOp wait : FindAll<test::WaitOp>()) {
      mlir::Block* const waiting = wait->getBlock()->getSuccessor(0);
      EXPECT_EQ(wait.getCoreId(), GetFlow(*waiting).getCoreId());
      std::string text = getNumber(waiting) + " after";
      for (Value signal : wait.getInputs()) text += " " + getNumber(signal.getParentBlock());
      waits.push_back(std::move(text));
    }
    return waits;
  }
};

// Core 0 runs its flows in order: when the second one is done, so is the first one.
TEST_F(InsertHSEOperationsPassTest, WaitsOnlyForTheLaterOfTwoFlows) {
  const Value input = Input();
  const Value first = Flow({input}), second = Flow({input});
  Flow({first, second}, 1);
  Flow({first}, 1);
  EXPECT_THAT(Synchronize(2), ElementsAre("2 after 1"));
}

TEST_F(InsertHSEOperationsPassTest, FlowsOfOneCoreNeedNoSignals) {
  Flow({Flow({Input()})});
  EXPECT_THAT(Synchronize(2), IsEmpty());
}

TEST_F(InsertHSEOperationsPassTest, AFlowCanWaitForSeveralCores) {
  const Value input = Input();
  const Value a = Flow({input}, 2), b = Flow({input}, 0), c = Flow({View(a), b}, 1);
  Flow({c, a}, 2);
  EXPECT_THAT(Synchronize(3), ElementsAre("2 after 1 0", "3 after 2"));
}

// The pass remembers up to 15 flows that another core hasn't waited for yet. After that it knows
// only the latest one, so the first reader waits for all.
TEST_F(InsertHSEOperationsPassTest, WaitsForTheLatestOfMoreThanFifteenFlows) {
  const Value input = Input();
  std::vector<Value> results;
  for (int i = 0; i < 16; ++i) results.push_back(Flow({input}));
  for (const Value result : results) Flow({result}, 1);
  EXPECT_THAT(Synchronize(2), ElementsAre("16 after 15"));
}

// With barriers, both cores end a layer before either goes on.
TEST_F(InsertHSEOperationsPassTest, CoresMeetAfterALayerThatTheyShare) {
  const Value input = Input();
  for (const char* layer : {"1", "2"}) {
    Flow({input}, 0, layer);
    Flow({input}, 1, layer);
    Flow({input}, 1);  // belongs to no layer
  }
  EXPECT_THAT(Synchronize(2, /*hasBarriers=*/true),
              testing::UnorderedElementsAre("3 after 1", "4 after 0"));
}

class WaitFlowAnalysisPassTest : public test::EnginePassTest {
 protected:
  // Annotates which banks of the share buffer the operation writes.
  static void SetBanks(mlir::Operation* op, uint32_t first, uint32_t last) {
    test::SetAnnotations(op,
                         {{annotations::WSBufStartAddr, first}, {annotations::WSBufEndAddr, last}});
  }
  static void SetSecondBanks(mlir::Operation* loader, uint32_t first, uint32_t last) {
    test::SetAnnotations(
        loader, {{annotations::WSBufStartAddr2, first}, {annotations::WSBufEndAddr2, last}});
  }
  // Engines as commands number them.
  static constexpr int64_t kNone = 0, kPool = 3, kLoader = 5;

  // Returns for each flow the engine that it waits for in the flow before it.
  std::vector<int64_t> Analyze() {
    EXPECT_TRUE(Run(CreateWaitFlowAnalysisPass(2)));
    std::vector<int64_t> engines;
    for (test::FlowIndicatorOp flow : FindAll<test::FlowIndicatorOp>()) {
      engines.push_back(test::GetIntAttr(flow, annotations::WaitPrevFlowEngineId));
      EXPECT_EQ(flow->hasAttr(annotations::WaitPrevFlowDone), engines.back() != 0);
    }
    return engines;
  }
};

// After a pool, activations write banks 3, 3 and 4. The last one runs on another core.
TEST_F(WaitFlowAnalysisPassTest, WaitsIfTheFlowBeforeWroteOtherBanks) {
  const Value pooled = Pool(AddInput({1, 8, 8, 16}), 2, 2);
  SetBanks(pooled.getDefiningOp()->getOperand(0).getDefiningOp(), 2, 2);
  for (const int bank : {3, 3, 4}) {
    const Value active = Activate(pooled);
    SetBanks(active.getDefiningOp()->getOperand(0).getDefiningOp(), bank, bank);
  }
  flows.back()->back().setAttr("coreId",
                               builder.getIntegerAttr(builder.getIntegerType(8, false), 1));
  EXPECT_THAT(Analyze(), ElementsAre(kNone, kPool, kNone, kNone));
}

TEST_F(WaitFlowAnalysisPassTest, WaitsForTheLoaderOfASecondOperand) {
  const Value input = AddInput({1, 8, 8, 16});
  Add(input, input);
  SetSecondBanks(*flows.back()->getOps<test::SbldCfgOp>().begin(), 2, 2);
  SetBanks(Pool(input, 2, 2).getDefiningOp()->getOperand(0).getDefiningOp(), 2, 2);
  EXPECT_THAT(Analyze(), ElementsAre(kNone, kLoader));
}

// The pooling engine also resizes, but writes the banks in another way then.
TEST_F(WaitFlowAnalysisPassTest, WaitsIfAnEngineChangesFromResizingToPooling) {
  const Value input = AddInput({1, 8, 8, 16});
  for (const Value& result : {Enlarge(input), Enlarge(input), Pool(input, 2, 2)}) {
    SetBanks(result.getDefiningOp()->getOperand(0).getDefiningOp(), 2, 3);
  }
  EXPECT_THAT(Analyze(), ElementsAre(kNone, kNone, kPool));
}

// A flow of three multiplications by a factor for each channel. The tables with the factors are
// loaded again for each tile.
class DependencyAnalysisPassTest : public test::EnginePassTest {
 protected:
  // Returns a 1 for each table whose loader waits, and then one for each multiplication that tells
  // when it has read its table: "100 100". With `loadsBeforehand` all tables are loaded before the
  // first multiplication, otherwise each one just before its own.
  std::string Analyze(bool loadsBeforehand) {
    const Value input = AddInput({1, 8, 8, 16}), factors = AddInput({1, 1, 1, 16});
    for (int i = 0; i < 3; ++i) Scale(input, factors);
    mlir::Block* const flow = flows[0];
    for (mlir::Block* other : {flows[1], flows[2]}) {
      flow->back().setSuccessor(other->back().getSuccessor(1), 1);
      other->back().erase();
      flow->getOperations().splice(std::prev(flow->end()), other->getOperations());
      other->erase();
    }
    flow->back().setAttr(annotations::UseConstReload, builder.getUnitAttr());
    const auto loaders = llvm::to_vector<3>(flow->getOps<test::CfldBnOp>());
    for (test::CfldBnOp loader : llvm::reverse(loaders)) {
      if (!loadsBeforehand) break;
      loader->moveBefore(&flow->front());
      loader.getCfg().getDefiningOp()->moveBefore(loader);
    }
    EXPECT_TRUE(Run(CreateDependencyAnalysisPass()));
    std::string waits, wakes;
    for (test::CfldBnOp loader : loaders) {
      waits += loader->hasAttr(annotations::ewe_cfld_const.wait) ? '1' : '0';
      wakes += test::GetFirstUser(loader)->hasAttr(annotations::ewe_cfld_const.wakeup) ? '1' : '0';
    }
    return waits + " " + wakes;
  }
};

TEST_F(DependencyAnalysisPassTest, EachTableWaitsForAnEarlierOneToBeRead) {
  EXPECT_EQ(Analyze(/*loadsBeforehand=*/false), "111 111");
}
TEST_F(DependencyAnalysisPassTest, TablesThatAreLoadedTogetherWaitOnce) {
  EXPECT_EQ(Analyze(/*loadsBeforehand=*/true), "100 100");
}

}  // namespace
}  // namespace quiren::zuna::V3_0
