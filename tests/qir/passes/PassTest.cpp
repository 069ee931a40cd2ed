#include <gmock/gmock.h>

#include "host/platform/LogRecords.h"
#include "qir/Graph.h"
#include "qir/passes/Pass.h"

namespace quiren::qir {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::IsNull;
using testing::NotNull;

// Adds its value to the total of the last CountPass before it. A pass of value 0 provides no
// result.
struct CountPass : Pass {
  explicit CountPass(int passValue) : value(passValue) {}
  bool Run(Graph&) override {
    const auto* earlier = FindCompletedPass<CountPass>(completedPasses);
    total = value + (earlier ? earlier->total : 0);
    return true;
  }
  bool ProvidesResult() const override { return value != 0; }
  int value;
  int total = 0;
};

struct FailingPass : Pass {
  bool Run(Graph&) override { return false; }
};

// A pass that can only run on all graphs of a network together.
struct NetworkPass : ModulePass {
  bool Run(Module&) override { return true; }
};

class PassTest : public testing::Test {
 protected:
  PassTest() { host::TakeLogRecords(); }

  Context context;
  Graph& graph = *context.GetModule().AddGraph();
};

// Each pass adds its value to the total of an earlier one, which gives 1, 1, 3 and 7. The second
// pass, whose value is 0, provides no result, so the third one adds its value to the first total.
TEST_F(PassTest, LaterPassesAndTheCallerCanReadResults) {
  PassPipeline pipeline;
  for (int value : {1, 0, 2, 4}) pipeline.Add<CountPass>(value);
  const PassRunResult result = PassManager::Run(pipeline, graph);
  EXPECT_TRUE(result.ok);
  EXPECT_EQ(result.completed.size(), 3u);  // all passes but the second
  EXPECT_EQ(FindCompletedPass<CountPass>(result.completed)->total, 7);
  EXPECT_THAT(FindCompletedPass<NetworkPass>(result.completed), IsNull());  // there was none
  EXPECT_THAT(host::TakeLogTexts(), IsEmpty());
}

TEST_F(PassTest, StopsAtTheFirstFailure) {
  PassPipeline pipeline{.name = "Test Passes", .verbose = true, .passes = {}};
  pipeline.Add<CountPass>(1);
  pipeline.Add<FailingPass>();
  pipeline.Add<CountPass>(1);
  const PassRunResult result = PassManager::Run(pipeline, context.GetModule());
  EXPECT_FALSE(result.ok);
  EXPECT_THAT(result.completed, ElementsAre(NotNull()));  // the first pass
  // The first pass has left nullptr in its place. The pass that failed and those behind it stay in
  // the pipeline.
  EXPECT_THAT(pipeline.passes, ElementsAre(IsNull(), NotNull(), NotNull()));
  EXPECT_THAT(host::TakeLogTexts(),
              ElementsAre("INFO: ------ Test Passes ------", "INFO: CountPass", "INFO: FailingPass",
                          "ERROR: Fail to run FailingPass"));
}

// Running a ModulePass on a single graph is a mistake in our own code, and aborts the process.
TEST_F(PassTest, ModulePassesNeedAModule) {
  PassPipeline pipeline;
  pipeline.Add<NetworkPass>();
  EXPECT_DEATH(PassManager::Run(pipeline, graph),
               "Using ModulePass in Graph pipeline is invalid: NetworkPass");
  EXPECT_TRUE(PassManager::Run(pipeline, context.GetModule()).ok);
}

}  // namespace
}  // namespace quiren::qir
