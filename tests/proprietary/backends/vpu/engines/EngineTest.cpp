#include <gmock/gmock.h>

#include "host/platform/LogRecords.h"
#include "proprietary/backends/vpu/engines/Engine.h"
#include "proprietary/backends/vpu/engines/Operands.h"
#include "tests/support/PluginFolder.h"
#include "tests/support/VpuCommands.h"

namespace quiren::vpu {
namespace {

using namespace qir;

// Tries to build a command that the DSP doesn't have, and returns the last line of the log.
template <typename T>
std::string Fail(const std::string& text, const std::function<void(T&)>& set = {},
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

TEST(VpuEngineTest, FailuresNameTheEngineThatWasChosen) {
  const std::string tooCoarse = "u8a[1,4,4,1]*4000000 -> u8a[1,8,8,1]";
  EXPECT_EQ(Fail<ResizeLayer>(tooCoarse, [](ResizeLayer& l) { l.mode = ResizeMode::kNearest; }),
            "ERROR: ResizeNearestEngine: Fail to build command");
  EXPECT_EQ(Fail<ResizeLayer>(tooCoarse), "ERROR: ResizeBilinearEngine: Fail to build command");
  EXPECT_EQ(Fail<ResizeLayer>(tooCoarse, [](ResizeLayer& l) { l.alignCorners = true; }),
            "ERROR: ResizeBilinearV2Engine: Fail to build command");
  EXPECT_EQ(Fail<RequantizeLayer>("u8a[4]*4000000 -> u8a[4]"),
            "ERROR: RequantizeEngine: Fail to build command");
  EXPECT_EQ(Fail<RequantizeLayer>("i16s[4] -> u8a[4]"),
            "ERROR: TypeConvert: Fail to build command");
  const LocalMemory none(0, 0, true);
  EXPECT_EQ(Fail<SqrtLayer>("f16[4] -> f16[4]", {}, none),
            "ERROR: SqrtEngine: Fail to build command");
  EXPECT_EQ(Fail<PowLayer>("f16[4] f16{14336} -> f16[4]", {}, none),
            "ERROR: SqrtEngine(Pow^0.5): Fail to build command");
  test::UseTestPlugins();
  EXPECT_EQ(Fail<BackendCustomLayer>("u8a[4] -> u8a[4]"), "ERROR: Fail to encode command");
}

}  // namespace
}  // namespace quiren::vpu
