#include "tests/support/ZunaPassTest.h"

// Passes that make cores, flows and engines wait for each other. A flow is the work of the engines
// of one core for a layer, and each core runs its flows in order.

namespace quiren::zuna::V3_0 {
namespace {

using mlir::Value;
using testing::ElementsAre;
using testing::IsEmpty;

class InsertHSEOperationsPassTest : public test::CopyPassTest {
 protected:
  // Lets the cores wait for each other's results. Returns all waits, in the order of the function:
  // "2 after 1 0" means that flow 2 waits for the signals of flows 1 and 0. Flow 0 is the one that
  // the test has added first.
  std::vector<std::string> AddAndListWaits(uint32_t cores, bool hasBarriers = false) {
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

// Flows 2 and 3 on core 1 read the results of flows 0 and 1 on core 0. Core 0 runs its flows in
// order: when flow 1 is done, so is flow 0. So flow 2 only waits for flow 1, and flow 3 needn't
// wait again.
TEST_F(InsertHSEOperationsPassTest, WaitsOnlyForTheLaterOfTwoFlows) {
  const Value input = Input();
  const Value first = Flow({input}), second = Flow({input});
  Flow({first, second}, /*core=*/1);
  Flow({first}, /*core=*/1);
  EXPECT_THAT(AddAndListWaits(/*cores=*/2), ElementsAre("2 after 1"));
}

TEST_F(InsertHSEOperationsPassTest, FlowsOfOneCoreNeedNoSignals) {
  Flow({Flow({Input()})});  // both on core 0
  EXPECT_THAT(AddAndListWaits(/*cores=*/2), IsEmpty());
}

// Flow 2 on core 1 reads results of cores 2 and 0. Flow 3 reads the results of flows 2 and 0, but
// only waits for flow 2, since flow 0 runs on the same core as flow 3.
TEST_F(InsertHSEOperationsPassTest, AFlowCanWaitForSeveralCores) {
  const Value input = Input();
  const Value a = Flow({input}, /*core=*/2), b = Flow({input}, /*core=*/0);
  const Value c = Flow({View(a), b}, /*core=*/1);
  Flow({c, a}, /*core=*/2);
  EXPECT_THAT(AddAndListWaits(/*cores=*/3), ElementsAre("2 after 1 0", "3 after 2"));
}

// The pass remembers up to 15 flows that another core hasn't waited for yet. After that it knows
// only the latest one. Here, flows 0 to 15 run on core 0, and flows 16 to 31 on core 1 read one
// result each. So flow 16 waits for flow 15, although it only reads the result of flow 0. The flows
// after it needn't wait again.
TEST_F(InsertHSEOperationsPassTest, WaitsForTheLatestOfMoreThanFifteenFlows) {
  const Value input = Input();
  std::vector<Value> results;
  for (int i = 0; i < 16; ++i) results.push_back(Flow({input}));
  for (const Value result : results) Flow({result}, /*core=*/1);
  EXPECT_THAT(AddAndListWaits(/*cores=*/2), ElementsAre("16 after 15"));
}

// With barriers, both cores end a layer before either goes on to the next one. Flows 0 and 1
// compute layer "1", and flows 3 and 4 compute layer "2". So flow 3 on core 0 waits for flow 1 on
// core 1, and flow 4 on core 1 waits for flow 0 on core 0. Flows 2 and 5 belong to no layer.
TEST_F(InsertHSEOperationsPassTest, CoresMeetAfterALayerThatTheyShare) {
  const Value input = Input();
  for (const char* layer : {"1", "2"}) {
    Flow({input}, /*core=*/0, layer);
    Flow({input}, /*core=*/1, layer);
    Flow({input}, /*core=*/1);
  }
  EXPECT_THAT(AddAndListWaits(/*cores=*/2, /*hasBarriers=*/true),
              testing::UnorderedElementsAre("3 after 1", "4 after 0"));
}

// Engines pass their results to each other through the banks of the share buffer, a memory on the
// chip. A flow can begin while the flow before it on the same core still runs. But it must wait if
// the two flows divide the banks among the engines in different ways.
class WaitFlowAnalysisPassTest : public test::EnginePassTest {
 protected:
  // Returns the operation that writes the result of a flow into the share buffer, from where the
  // flow stores it in memory.
  static mlir::Operation* GetWriter(Value result) {
    return result.getDefiningOp()->getOperand(0).getDefiningOp();
  }
  // Annotates which banks of the share buffer the operation writes, from `first` to `last`.
  static void SetBanks(mlir::Operation* op, uint32_t first, uint32_t last) {
    test::SetAnnotations(op,
                         {{annotations::WSBufStartAddr, first}, {annotations::WSBufEndAddr, last}});
  }
  // Annotates into which banks a loader writes the second operand of an operation.
  static void SetSecondBanks(mlir::Operation* loader, uint32_t first, uint32_t last) {
    test::SetAnnotations(
        loader, {{annotations::WSBufStartAddr2, first}, {annotations::WSBufEndAddr2, last}});
  }
  // Engines as commands number them. The pooling engine also resizes images.
  static constexpr int64_t kNone = 0, kPool = 3, kLoader = 5;

  // Runs the pass. Returns for each flow the engine that it waits for in the flow before it, or
  // kNone.
  std::vector<int64_t> GetAwaitedEngines() {
    EXPECT_TRUE(Run(CreateWaitFlowAnalysisPass(/*cores=*/2)));
    std::vector<int64_t> engines;
    for (test::FlowIndicatorOp flow : FindAll<test::FlowIndicatorOp>()) {
      engines.push_back(test::GetIntAttr(flow, annotations::WaitPrevFlowEngineId));
      EXPECT_EQ(flow->hasAttr(annotations::WaitPrevFlowDone), engines.back() != 0);
    }
    return engines;
  }
};

// After a pool, which writes bank 2, three activations write banks 3, 3 and 4. The first one waits
// for the pool, and the second one uses the same bank as the first. The last one runs on another
// core, where no flow comes before it.
TEST_F(WaitFlowAnalysisPassTest, WaitsIfTheFlowBeforeWroteOtherBanks) {
  const Value pooled = Pool(AddInput({1, 8, 8, 16}), /*kernel=*/2, /*stride=*/2);
  SetBanks(GetWriter(pooled), 2, 2);
  for (const int bank : {3, 3, 4}) {
    SetBanks(GetWriter(Activate(pooled)), bank, bank);
  }
  // Move the last flow to core 1.
  flows.back()->back().setAttr(
      "coreId", builder.getIntegerAttr(builder.getIntegerType(8, /*isSigned=*/false), 1));
  EXPECT_THAT(GetAwaitedEngines(), ElementsAre(kNone, kPool, kNone, kNone));
}

// In the first flow, the loader writes the second operand of a sum into bank 2. In the second flow,
// the pooling engine writes this bank.
TEST_F(WaitFlowAnalysisPassTest, WaitsForTheLoaderOfASecondOperand) {
  const Value input = AddInput({1, 8, 8, 16});
  Add(input, input);
  SetSecondBanks(*flows.back()->getOps<test::SbldCfgOp>().begin(), 2, 2);
  SetBanks(GetWriter(Pool(input, /*kernel=*/2, /*stride=*/2)), 2, 2);
  EXPECT_THAT(GetAwaitedEngines(), ElementsAre(kNone, kLoader));
}

// The same engine resizes and pools, but counts as another one for each. All three flows write the
// same banks. The second one resizes as the first one does, so it needn't wait. The third one
// pools.
TEST_F(WaitFlowAnalysisPassTest, WaitsIfAnEngineChangesFromResizingToPooling) {
  const Value input = AddInput({1, 8, 8, 16});
  for (const Value& result :
       {Enlarge(input), Enlarge(input), Pool(input, /*kernel=*/2, /*stride=*/2)}) {
    SetBanks(GetWriter(result), 2, 3);
  }
  EXPECT_THAT(GetAwaitedEngines(), ElementsAre(kNone, kNone, kPool));
}

// A flow of three multiplications by a factor for each channel. The tables with the factors are
// loaded again for each tile, so their loaders must wait until the old tables have been read.
class DependencyAnalysisPassTest : public test::EnginePassTest {
 protected:
  // Runs the pass, and returns six digits, such as "100 100". The first three stand for the loaders
  // of the tables: 1 for a loader that waits. The others stand for the multiplications: 1 for one
  // that gives a signal when it has read its table. With `loadsBeforehand` all tables are loaded
  // before the first multiplication, otherwise each one just before its own.
  std::string GetWaitsAndSignals(bool loadsBeforehand) {
    const Value input = AddInput({1, 8, 8, 16}), factors = AddInput({1, 1, 1, 16});
    for (int i = 0; i < 3; ++i) Scale(input, factors);

    // Each multiplication is a flow of its own. Join them: move the operations of the other two
    // flows to the first one.
    mlir::Block* const flow = flows[0];
    for (mlir::Block* other : {flows[1], flows[2]}) {
      flow->back().setSuccessor(other->back().getSuccessor(1), 1);
      other->back().erase();
      flow->getOperations().splice(std::prev(flow->end()), other->getOperations());
      other->erase();
    }
    flow->back().setAttr(annotations::UseConstReload, builder.getUnitAttr());  // for each tile

    // With `loadsBeforehand`, move all loaders to the beginning. They keep their order.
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
  EXPECT_EQ(GetWaitsAndSignals(/*loadsBeforehand=*/false), "111 111");
}

// If several loaders wait one right after the other, only the first wait stays, with its signal.
TEST_F(DependencyAnalysisPassTest, TablesThatAreLoadedTogetherWaitOnce) {
  EXPECT_EQ(GetWaitsAndSignals(/*loadsBeforehand=*/true), "100 100");
}

// Tiles of the second convolution also need the bottom edge of the tile above, which the shuffler
// writes to memory. Here, all tiles lie one below the other, so that edge belongs to the tile that
// was computed just before.
TEST_F(DependencyAnalysisPassTest, ConvolutionsWaitForTheEdgeOfTheTileBefore) {
  Value x = AddInput({1, 160, 16, 64});
  for (int i = 0; i < 2; ++i) x = Convolve(x, /*kernel=*/3, /*stride=*/1, /*padding=*/1, 64);
  AddOutput(x);
  ASSERT_TRUE(Run(CreateDLFPass(/*level=*/3)) && Run(CreateDependencyAnalysisPass()));

  auto edges = FindAll<mlir::zuna::V3_0::CbldThOp>();
  ASSERT_EQ(edges.size(), 1);
  EXPECT_TRUE(edges[0].getCfgOp()->hasAttr(annotations::hsfl_b_cbld.wait));
}

}  // namespace
}  // namespace quiren::zuna::V3_0
