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

TEST_F(PipelineTest, OptionsAddAndRemovePasses) {
  EXPECT_EQ(CountPasses({}), 24);
  EXPECT_EQ(CountPasses({"--num-zuna=2"}), 25);
  EXPECT_EQ(CountPasses({"--zuna-no-wt-early-start"}), 23);
}

}  // namespace
}  // namespace quiren::zuna::V3_0
