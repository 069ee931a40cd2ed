#include <gmock/gmock.h>

#include <bit>

#include "host/platform/LogRecords.h"
#include "proprietary/backends/vpu/CustomOps.h"
#include "tests/support/LayerText.h"
#include "tests/support/PluginFolder.h"

namespace quiren::vpu {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Pair;
using testing::SizeIs;

// The name of a test plug-in says what it offers: operation, vendor, and bytes of parameters. "-"
// stands for a missing name. Parameters may have at most 252 bytes.
TEST(VpuCustomOpsTest, UnusablePluginsAreSkipped) {
  const test::PluginFolder folder(
      {"-,acme,8", "conv,-,8", "conv,acme,252", "conv,other,253", "pool,acme,0"});

  // Add a plug-in that other users can change, one that is cut off after 100 bytes, and a folder
  // with the name of a plug-in.
  const std::string writable = folder.Add("writable,acme,8"), cut = folder.Add("text,acme,8");
  std::filesystem::permissions(writable, std::filesystem::perms::group_write,
                               std::filesystem::perm_options::add);
  std::filesystem::resize_file(cut, 100);
  std::filesystem::create_directory(folder.path + "/libtarnivelle_axu_custom_op_folder.so");

  // Only two plug-ins are usable. Their key is the operation's name followed by the vendor's.
  host::TakeLogTexts();  // forget earlier messages
  EXPECT_THAT(LoadCustomOps(folder.path),
              ElementsAre(Pair("convacme", testing::_), Pair("poolacme", testing::_)));
  const auto log = host::TakeLogTexts();
  for (const std::string expected :
       {"ERROR: Bad custom OP info: opName is NULL, skipping.",
        "ERROR: Bad custom OP info: vendorName is NULL, skipping.",
        "ERROR: Bad custom OP info: paramsSize too big, skipping.", "_op_folder.so is no file that",
        "_op_writable,acme,8.so is no file that", "ERROR: Cannot open ",
        "INFO: Found conv by acme"}) {
    EXPECT_THAT(log, Contains(HasSubstr(expected)));
  }
}

// The operation "con" of the vendor "vacme" and the operation "conv" of "acme" have the same key,
// "convacme". Plug-ins are loaded in the order of their file names.
TEST(VpuCustomOpsTest, OfPluginsWithTheSameNameTheLastWins) {
  const test::PluginFolder folder({"con,vacme,8", "conv,acme,12"});
  const CustomOpRegistry registry = LoadCustomOps(folder.path);
  ASSERT_THAT(registry, SizeIs(1));
  EXPECT_EQ(registry.at("convacme").paramsSize, 12u);  // that of "conv,acme,12"
}

TEST(VpuCustomOpsTest, MoreThan256PluginsAreAllIgnored) {
  const test::PluginFolder folder;
  for (int i = 0; i < 256; ++i) folder.Add("op" + std::to_string(i) + ",acme,8");
  EXPECT_THAT(LoadCustomOps(folder.path), SizeIs(256));

  folder.Add("last,acme,8");
  host::TakeLogTexts();
  EXPECT_THAT(LoadCustomOps(folder.path), SizeIs(0));
  EXPECT_THAT(host::TakeLogTexts(),
              ElementsAre("ERROR: Max number of custom op allowed is 256, skip "
                          "register custom ops."));

  // A folder that doesn't exist has no plug-ins either, but another message.
  EXPECT_THAT(LoadCustomOps(folder.path + "/nowhere"), SizeIs(0));
  EXPECT_THAT(host::TakeLogTexts(),
              ElementsAre(HasSubstr("ERROR: Glob didn't find file matching glob pattern ")));
}

// The compiler describes a layer's tensors to a plug-in by the struct CustomOpTensorDesc.
TEST(VpuCustomOpsTest, TensorsAreDescribed) {
  qir::Context context;
  qir::GraphBuilder builder(*context.GetModule().AddGraph());
  // LayerText.h explains this text. The operands are two inputs, two constant scalars and a
  // constant vector.
  const qir::Layer& layer = *test::MakeLayer<qir::BackendCustomLayer>(
      builder,
      "u8a[1,8,8,3]*0.5+128 i8a[7]*0.5+3 f16[]{15872} bool[]{1} i32{5,6} -> f32[2,3] u8a[1]");
  const auto inputs = MakeCustomOpInputDescs(layer), outputs = MakeCustomOpOutputDescs(layer);
  ASSERT_THAT(inputs, SizeIs(5));
  ASSERT_THAT(outputs, SizeIs(1));  // only the first result is described

  EXPECT_EQ(inputs[0].dataType, CUSTOM_OP_TENSOR_UINT8);
  EXPECT_EQ(inputs[0].location, CUSTOM_OP_INPUT);
  EXPECT_THAT(inputs[0].dims, ElementsAre(1, 8, 8, 3));
  EXPECT_THAT(inputs[0].dimProducts, ElementsAre(1, 1 * 8, 1 * 8 * 8));  // without the last extent
  EXPECT_EQ(inputs[0].scale, 0.5f);
  EXPECT_EQ(inputs[0].zeroPoint, 128);

  EXPECT_EQ(inputs[1].dataType, CUSTOM_OP_TENSOR_INT8);
  EXPECT_THAT(inputs[1].dims, ElementsAre(7, 0, 0, 0));
  EXPECT_THAT(inputs[1].dimProducts, ElementsAre(7, 0, 0));
  EXPECT_EQ(inputs[1].scale, 0);  // plug-ins only learn the scales of UInt8 tensors

  EXPECT_EQ(inputs[2].dataType, CUSTOM_OP_FLOAT16);
  EXPECT_EQ(inputs[2].location, CUSTOM_OP_CONSTANT_SCALAR);
  EXPECT_EQ(inputs[2].data.real, 1.5f);  // 15872 has the bits of 1.5 in half precision
  EXPECT_EQ(inputs[3].dataType, CUSTOM_OP_BOOL);
  EXPECT_EQ(inputs[3].data.integer, 1u);

  EXPECT_EQ(inputs[4].location, CUSTOM_OP_CONSTANT_TENSOR);
  EXPECT_EQ(static_cast<const int32_t*>(inputs[4].data.tensor)[1], 6);  // of {5, 6}

  EXPECT_EQ(outputs[0].dataType, CUSTOM_OP_TENSOR_FLOAT32);
  EXPECT_EQ(outputs[0].location, CUSTOM_OP_OUTPUT);
  EXPECT_THAT(outputs[0].dimProducts, ElementsAre(2, 0, 0));
}

}  // namespace
}  // namespace quiren::vpu
