#include <gmock/gmock.h>

#include "tests/support/PluginFolder.h"
#include "tests/support/VpuReasons.h"

namespace quiren::vpu {
namespace {

std::string GetReasons(const std::string& text, const std::string& opName = "conv",
                       const std::string& targetName = "vpu") {
  test::UseTestPlugins();
  return test::GetVpuReasons<qir::BackendCustomLayer>(text, [&](qir::BackendCustomLayer& layer) {
    layer.opName = opName, layer.vendorName = "acme", layer.targetName = targetName;
  });
}

TEST(VpuCustomRulesTest, TheLayerMustBeForTheDsp) {
  EXPECT_EQ(GetReasons("f32[?] -> f32[?]", "conv", "zuna"),
            "qir.GetTargetName() == \"vpu\" Not a custom layer for VPU\n");
}

TEST(VpuCustomRulesTest, Operands) {
  EXPECT_EQ(GetReasons("f32[2,2] i32{1,2} f32[] -> f32[4] f32[4] f32[4]"), "");
  EXPECT_EQ(GetReasons("i32{1} -> f32[?]"),
            "VerifyNoDynamicShape(qir) Dynamic shape not supported.\n"
            "Do not support all inputs as constant\n");
  EXPECT_EQ(GetReasons("f32[2,2]x33 -> f32[1]"), "input number (33)\n");
}

TEST(VpuCustomRulesTest, ThePluginDecides) {
  const std::string unsupported =
      "isSupported custom op callback reports unsupported for opName conv, vendorName acme\n";
  EXPECT_EQ(GetReasons("i32[2,2] -> f32[4]"), unsupported);
  EXPECT_EQ(GetReasons("i32[2,2] raw[2] -> f32[4]"), "unsupported data type: Raw\n" + unsupported);
  EXPECT_EQ(GetReasons("f32[2,2] -> f32[4]", "blur"),
            "false unknown custom op (opName: blur, vendorName: acme)\n");
  // What it can't set up after all isn't compiled.
  EXPECT_EQ(GetReasons("f32[4] -> f32[4]"), "Custom OP KernelSetup callback returned an error.\n");
}

}  // namespace
}  // namespace quiren::vpu
