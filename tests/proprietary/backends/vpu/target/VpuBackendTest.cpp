#include "proprietary/backends/vpu/target/VpuBackend.h"
#include "quiren/proprietary/vpu/Sections.h"
#include "runtime/Device.h"
#include "tests/support/VpuNetwork.h"

namespace quiren::vpu {
namespace {

using namespace qir;
using compiler::TargetId;
using test::VpuNetwork;

const Shape kBytes(DataType::UInt8Asymmetric, {1, 8, 8, 16}, 0.05f, 10);

std::string ToHex(const std::vector<uint8_t>& bytes) {
  std::string text;
  for (const uint8_t byte : bytes) text += fmt::format("{:02x}", byte);
  return text;
}

class VpuBackendTest : public testing::Test {
 protected:
  VpuBackendTest() {
    Tensor* x = network.AddInput(kBytes);
    network.AddOutput(network.builder.Create<ReLU6Layer>(kBytes, x)->GetOutput());
  }
  std::unique_ptr<dla::CompiledResult> Compile() {
    std::ostringstream report;
    auto task = backend.Compile(network.graph, device, report, {});
    return task.TakeResult();
  }

  VpuNetwork network{TargetId::VPU};
  std::unique_ptr<Runtime> runtime = Runtime::CreateDefault();
  Device& device = *runtime->GetOrCreateDevice(TargetId::VPU);
  VpuBackend backend{TargetId::VPU, network.options};
};

TEST_F(VpuBackendTest, Sections) {
  const auto result = Compile();
  ASSERT_TRUE(result);
  ASSERT_EQ(result->mRawSections.size(), 2u);
  const std::string options = ToHex(result->mRawSections[0].mData);
  EXPECT_EQ(options.size(), 2 * 160u);
  EXPECT_THAT(options, testing::StartsWith("9c00000004000000090000000400"
                                           "00003d4e4701"));
  EXPECT_EQ(ToHex(result->mRawSections[1].mData),
            "18000000"
            "14000000"
            "0100000000000000"
            "020000000400"
            "020000000001");
}

TEST_F(VpuBackendTest, DumpsItsCommands) {
  const auto result = Compile();
  ASSERT_TRUE(result);
  testing::internal::CaptureStdout();
  backend.DumpCommands(*result, device);
  const std::string text = testing::internal::GetCapturedStdout();
  EXPECT_THAT(text, testing::HasSubstr("OP Name: RELU\nopType: 4\nUnset inputs = { 0 1 2 3 "));
  EXPECT_THAT(text, testing::HasSubstr("relu_params->reluMax = 130\n"));
}

TEST(VpuCoresTest, EachHasAnEntry) {
  struct Case {
    const char* wanted;  // null: unset
    bool isDual;
    size_t entries;
  };
  for (const Case& c :
       {Case{nullptr, false, 1}, Case{nullptr, true, 2}, Case{"1", true, 1}, Case{"2", false, 2}}) {
    std::optional<test::Variable> variable;
    if (c.wanted) variable.emplace("VYKNN_VPU_SET_SMP_CORE_NUMBER", c.wanted);
    VpuNetwork network(TargetId::VPU);
    const test::Machine machine(c.isDual ? R"({"devices": {"VPU": {"version": 2000000, "amount": 2,
                                           "attributes": {"dual-core": true}}}})"
                                         : R"({"devices": {"VPU": {"version": 2000000}}})");
    Tensor* x = network.AddInput(kBytes);
    network.AddOutput(network.builder.Create<ReLULayer>(kBytes, x)->GetOutput());
    const auto runtime = Runtime::CreateDefault();
    std::ostringstream report;
    auto task = VpuBackend(TargetId::VPU, network.options)
                    .Compile(network.graph, *runtime->GetOrCreateDevice(TargetId::VPU), report, {});
    const auto result = task.TakeResult();
    ASSERT_TRUE(result);
    ASSERT_EQ(result->mCodeInfoTable.size(), c.entries);
    EXPECT_EQ(result->mCodeInfoTable.back().mBindings.mBindings.size(), 2u);
  }
}

TEST_F(VpuBackendTest, ALayerWithoutACommandFailsTheResult) {
  network.AddOutput(
      network.builder.Create<ClipLayer>(kBytes, network.graph.inputs[0], 1.0f, 0.0f)->GetOutput());
  EXPECT_FALSE(Compile());
}

// What passes between the accelerators keeps the type that the graph gave it.
TEST(VpuMixedNetworkTest, SignedBytesAreTheSameToAll) {
  if (!test::kSimulatesConversions) GTEST_SKIP() << "no conversions yet";
  for (const DataType type : {DataType::Int8Asymmetric, DataType::Int8Symmetric}) {
    VpuNetwork network(TargetId::VPU);
    network.options.targets = {TargetId::VPU, TargetId::QVM};
    const Shape shape(type, {2, 5, 7, 3}, 0.05f, IsSymmetric(type) ? 0 : -30);
    Tensor* x = network.AddInput(shape);
    Tensor* relu = network.builder.Create<ReLU1Layer>(shape, x)->GetOutput();
    Tensor* clipped = network.builder.Create<ClipLayer>(shape, relu, 0.5f, -0.25f)->GetOutput();
    network.AddOutput(network.builder.Create<ReLULayer>(shape, clipped)->GetOutput());
    network.AddOutput(relu);
    EXPECT_EQ(network.GetReasons(), " ├ VPU: unsupported operation\n");
    EXPECT_EQ(network.RunAndCompare(), 0);
  }
}

}  // namespace
}  // namespace quiren::vpu
