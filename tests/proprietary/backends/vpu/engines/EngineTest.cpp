#include <gmock/gmock.h>

#include "host/platform/LogRecords.h"
#include "proprietary/backends/vpu/engines/Engine.h"
#include "proprietary/backends/vpu/engines/Operands.h"
#include "tests/support/PluginFolder.h"
#include "tests/support/VpuCommands.h"

namespace quiren::vpu {
namespace {

using namespace qir;

// Tries to build a command for a layer that the DSP can't compute, and returns the last line of the
// log. `text` has the types of the layer's operands and results, see LayerText.h. `set` changes the
// layer's attributes.
template <typename T>
std::string GetLastError(const std::string& text, const std::function<void(T&)>& set = {},
                         const LocalMemory& memory = test::kVpuMemory) {
  qir::Context context;
  GraphBuilder builder(*context.GetModule().AddGraph());
  T& layer = *test::MakeLayer<T>(builder, text);
  if (set) set(layer);
  layer.DeriveParameters();
  dla::ObjectDeclTable objects;
  dla::BindingList bindings;
  Operands operands(context, 0, objects, bindings);
  CommandRecord record;
  host::TakeLogTexts();
  EXPECT_FALSE(BuildCommand(layer, memory, record, operands)) << text;
  const auto log = host::TakeLogTexts();
  return log.empty() ? "" : log.back();
}

// The DSP has several operations for some kinds of layers. The log must tell which one was tried.
TEST(VpuEngineTest, FailuresNameTheEngineThatWasChosen) {
  // The scale of the operand is 4000000 times that of the result. Such a factor can't be stored.
  const std::string tooCoarse = "u8a[1,4,4,1]*4000000 -> u8a[1,8,8,1]";
  EXPECT_EQ(
      GetLastError<ResizeLayer>(tooCoarse, [](ResizeLayer& l) { l.mode = ResizeMode::kNearest; }),
      "ERROR: ResizeNearestEngine: Fail to build command");
  EXPECT_EQ(GetLastError<ResizeLayer>(tooCoarse),
            "ERROR: ResizeBilinearEngine: Fail to build command");
  EXPECT_EQ(GetLastError<ResizeLayer>(tooCoarse, [](ResizeLayer& l) { l.alignCorners = true; }),
            "ERROR: ResizeBilinearV2Engine: Fail to build command");
  EXPECT_EQ(GetLastError<RequantizeLayer>("u8a[4]*4000000 -> u8a[4]"),
            "ERROR: RequantizeEngine: Fail to build command");
  // Other types than UInt8 lead to another operation, which only converts between UInt8 and Int8.
  EXPECT_EQ(GetLastError<RequantizeLayer>("i16s[4] -> u8a[4]"),
            "ERROR: TypeConvert: Fail to build command");

  // Without any local memory, no tile fits.
  const LocalMemory none(0, 0, /*isContiguous=*/true);
  EXPECT_EQ(GetLastError<SqrtLayer>("f16[4] -> f16[4]", {}, none),
            "ERROR: SqrtEngine: Fail to build command");
  // 14336 has the bits of 0.5 in half precision. With this exponent, the layer is a square root.
  EXPECT_EQ(GetLastError<PowLayer>("f16[4] f16{14336} -> f16[4]", {}, none),
            "ERROR: SqrtEngine(Pow^0.5): Fail to build command");

  // A layer for an operation of a plug-in. No plug-in has an operation without a name.
  test::UseTestPlugins();
  EXPECT_EQ(GetLastError<BackendCustomLayer>("u8a[4] -> u8a[4]"), "ERROR: Fail to encode command");
}

}  // namespace
}  // namespace quiren::vpu
