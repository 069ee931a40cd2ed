#include "compiler/CompilerOptions.h"
#include "proprietary/backends/zuna/v3/passes/Pipeline.h"
#include "tests/support/ZunaPassTest.h"

namespace quiren::zuna::V3_0 {
namespace {

class PipelineTest : public test::CopyPassTest {
 protected:
  struct Counter : mlir::PassInstrumentation {
    explicit Counter(int& passes) : count(passes) {}
    // Counts our passes and the canonicaliser, but not MLIR's own pass that runs those of a
    // function.
    void runBeforePass(mlir::Pass* pass, mlir::Operation*) override {
      count += pass->getName().ends_with("Pass") || pass->getArgument() == "canonicalize";
    }
    int& count;
  };

  // Runs the passes that turn layers into flows, as these compiler options ask for them. Returns
  // how many passes have run.
  int CountPasses(std::vector<std::string> arguments) {
    arguments.insert(arguments.begin(), "test");
    const CompilerOptions options(*GlobalOptions().Parse(arguments));
    int count = 0;
    mlir::PassManager manager(context.get());
    manager.addInstrumentation(std::make_unique<Counter>(count));
    AddPasses(manager, options, options.zunaCores);
    EXPECT_TRUE(succeeded(manager.run(*module)));
    return count;
  }
};

// If you add a pass to AddPasses, or remove one, change kDefaultPasses.
TEST_F(PipelineTest, OptionsAddAndRemovePasses) {
  constexpr int kDefaultPasses = 24;  // some passes run several times, and count each time
  EXPECT_EQ(CountPasses({}), kDefaultPasses);
  // With several cores, a pass lets them wait for each other.
  EXPECT_EQ(CountPasses({"--num-zuna=2"}), kDefaultPasses + 1);
  // This option removes the pass that lets filters be loaded before their flow begins.
  EXPECT_EQ(CountPasses({"--zuna-no-wt-early-start"}), kDefaultPasses - 1);
}

}  // namespace
}  // namespace quiren::zuna::V3_0
