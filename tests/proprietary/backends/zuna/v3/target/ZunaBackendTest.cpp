#include <gmock/gmock.h>

#include "api/Registrations.h"
#include "bench/MobileNetGraph.h"
#include "compiler/Compiler.h"
#include "host/platform/LogRecords.h"
#include "proprietary/backends/zuna/v3/target/ZunaBackend.h"
#include "qir/serialization/CompiledResult.h"
#include "runtime/Runtime.h"
#include "tests/api/Surroundings.h"

namespace quiren::zuna::V3_0 {
namespace {

using compiler::CompileStatus;
using compiler::TargetId;

class ZunaBackendTest : public testing::Test {
 protected:
  ZunaBackendTest() { RegisterAll(); }

  // Compiles for the accelerator, and for the processor what that doesn't take.
  std::unique_ptr<Runtime> Compile(qir::Module& module, CompilerOptions options) {
    options.targets = {TargetId::ZUNA_3_0, TargetId::NEON};
    auto runtime = Runtime::CreateDefault();
    const auto status = compiler::Compile(module, options, *runtime);
    return status == CompileStatus::kSuccess ? std::move(runtime) : nullptr;
  }

 private:
  const test::Machine machine_{R"({
      "global": {"kolvex_present": true, "kolvex_version": 2000000},
      "devices": {"NEON": {"version": 1000000}, "ZUNA": {"version": 3000000, "amount": 2}}})"};
};

size_t CountResults(Runtime& runtime, TargetId::Kind target) {
  return llvm::count_if(runtime.GetCompiledNetwork()->GetFirstGraph().mCompiledResults,
                        [=](const auto& result) { return result->GetTargetKind() == target; });
}

// Whole networks, stored, and loaded by another runtime. Only the softmax may be left to the
// processor.
TEST_F(ZunaBackendTest, TakesMobileNets) {
  const test::Variable logsCommands("QUIREN_HOST_COMMANDS", "1");
  const auto v1 = bench::MobileNetV1(), v2 = bench::MobileNetV2();
  for (const auto* layers : {&v1, &v2}) {
    for (const auto type : {qir::DataType::UInt8Asymmetric, qir::DataType::Float32}) {
      for (uint8_t cores = 1; cores <= 2; ++cores) {
        bench::MobileNetGraph network(*layers, type);
        CompilerOptions options;
        options.relaxFp32 = true;
        options.zunaCores = cores;
        const auto compiled = Compile(network.context.GetModule(), options);
        ASSERT_TRUE(compiled);
        EXPECT_EQ(CountResults(*compiled, TargetId::ZUNA_3_0), 1u);
        EXPECT_LE(CountResults(*compiled, TargetId::NEON), 1u);

        std::vector<uint8_t> stored;
        ASSERT_TRUE(compiled->WriteCompiledNetwork(stored));
        host::TakeLogTexts();
        ASSERT_TRUE(Runtime::CreateDefault()->RestoreCompiledNetwork(stored));
        // Chains of flows stay on one core: the first network in bytes is one.
        const bool isChain = layers == &v1 && type == qir::DataType::UInt8Asymmetric;
        const auto log = host::TakeLogTexts();
        EXPECT_EQ(llvm::count_if(log,
                                 [](const std::string& line) {
                                   return line.find("type 2, parameters") != std::string::npos;
                                 }),
                  isChain ? 1 : cores);
      }
    }
  }
}

}  // namespace
}  // namespace quiren::zuna::V3_0
