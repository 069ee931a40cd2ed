#include <gmock/gmock.h>

#include "tests/api/Surroundings.h"
#include "tests/support/CvExamples.h"
#include "tests/support/PluginFolder.h"
#include "tests/support/VpuReasons.h"

namespace quiren::vpu {
namespace {

// Returns the reasons why the DSP doesn't support an operation of the vendor "acme", or an empty
// text if it does. There is a plug-in for the operation "conv", tests/support/NamedPlugin.c. It
// refuses layers whose first operand is Int32.
std::string GetReasons(const std::string& text, const std::string& opName = "conv",
                       const std::string& targetName = "vpu") {
  test::UseTestPlugins();
  return test::GetVpuReasons<qir::BackendCustomLayer>(text, [&](qir::BackendCustomLayer& layer) {
    layer.opName = opName, layer.vendorName = "acme", layer.targetName = targetName;
  });
}

TEST(VpuCustomRulesTest, TheLayerMustBeForTheDsp) {
  EXPECT_EQ(GetReasons("f32[?] -> f32[?]", "conv", /*targetName=*/"zuna"),
            "qir.GetTargetName() == \"vpu\" Not a custom layer for VPU\n");
}

TEST(VpuCustomRulesTest, ReasonsAgainstOperands) {
  EXPECT_EQ(GetReasons("f32[2,2] i32{1,2} f32[] -> f32[4] f32[4] f32[4]"), "");
  EXPECT_EQ(GetReasons("i32{1} -> f32[?]"),
            "VerifyNoDynamicShape(qir) Dynamic shape not supported.\n"
            "Do not support all inputs as constant\n");
  // A command has 32 slots for operands.
  EXPECT_EQ(GetReasons("f32[2,2]x33 -> f32[1]"), "input number (33)\n");
}

TEST(VpuCustomRulesTest, ThePluginDecides) {
  const std::string unsupported =
      "isSupported custom op callback reports unsupported for opName conv, vendorName acme\n";
  EXPECT_EQ(GetReasons("i32[2,2] -> f32[4]"), unsupported);
  EXPECT_EQ(GetReasons("i32[2,2] raw[2] -> f32[4]"), "unsupported data type: Raw\n" + unsupported);

  // No plug-in has this operation.
  EXPECT_EQ(GetReasons("f32[2,2] -> f32[4]", /*opName=*/"blur"),
            "false unknown custom op (opName: blur, vendorName: acme)\n");

  // The plug-in supports this layer, but then can't make its parameters, because the operand has a
  // single axis. So the layer isn't supported.
  EXPECT_EQ(GetReasons("f32[4] -> f32[4]"), "Custom OP KernelSetup callback returned an error.\n");
}

TEST(VpuCustomRulesTest, ReasonsAgainstOperationsOnImages) {
  const test::CvExample& example = test::FindCvExample("qcv_GaussianBlur");
  // Returns the reasons against a Gaussian blur with valid parameters.
  const auto getReasons = [&](const std::string& tensors, const std::string& vendor) {
    return test::GetVpuReasons<qir::CVCommonLayer>(tensors, [&](qir::CVCommonLayer& layer) {
      const std::string text = "{" + example.parameters + "}";
      layer.opName = example.name, layer.vendorName = vendor;
      layer.customData.assign(text.begin(), text.end());
    });
  };
  const std::string unsupported = "false Unsupported op parameters for qcv_GaussianBlur\n";

  // Operations on images are only supported if the configuration of the machine says so.
  EXPECT_EQ(getReasons(test::kSameSize, "vyk"), "false VPU does not enable CV OP support\n");
  const test::Machine machine(R"({"devices": {"VPU": {"attributes": {"cv-support": true}}}})");
  EXPECT_EQ(getReasons(test::kSameSize, "vyk"), "");

  // All operations on images are of the vendor "vyk".
  EXPECT_EQ(getReasons(test::kSameSize, "acme"), "false Unsupported vendorName: acme\n");
  // With a dynamic extent, nothing else is checked, not even the vendor.
  EXPECT_EQ(getReasons("u8a[1,?,640,1] -> u8a[1,480,640,1]", "acme"),
            "VerifyNoDynamicShape(qir) Dynamic shape not supported.\n");
  EXPECT_EQ(getReasons("u8a[1,480,640,1,1]x33 -> u8a[1,480,640,1]", "vyk"),
            "input number (33)\n" + unsupported);
}

}  // namespace
}  // namespace quiren::vpu
