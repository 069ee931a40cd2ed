#include <gtest/gtest.h>

#include <functional>
#include <sstream>

#include "host/platform/LogRecords.h"
#include "proprietary/backends/zuna/v3/SBCtx.h"

namespace quiren::zuna::V3_0 {
namespace {

// Kinds of blocks in which pools write their results: one for 8-bit and one for 16-bit data.
constexpr uint8_t kPoolBlock8Bit = 26, kPoolBlock16Bit = 30;

// Returns a valid description: a convolution writes a region of the share buffer, which a pool and
// the element-wise engine read.
SBCtx MakeContext() {
  SBCtx context;
  context.producer = kConv;
  context.producerData = ConvData{};
  context.consumers = kPool | kEwe;
  context.consumerData = {PoolData{.filterHeight = 2}, EweData{}};
  context.tile = {.w = 8, .h = 4, .c = 16};
  context.block = kPoolBlock8Bit;
  return context;
}

// An SBCtx describes how one engine passes data to others through the share buffer. Each case
// changes the valid description of MakeContext. `warning` is what the log must say: "" if nothing.
TEST(SBCtx, FindsDescriptionsThatContradictThemselves) {
  EXPECT_TRUE(IsValidSBCtx(MakeContext(), /*isComplete=*/true));

  // The element-wise engine (EWE) can only get its first operand from a connection that it reads.
  static const SBCtx readByEwe = MakeContext();
  static const SBCtx readByPool = [] {
    SBCtx context = MakeContext();
    context.consumers = kPool;
    context.consumerData = {PoolData{.filterHeight = 2}};
    return context;
  }();

  const struct {
    const char* name;
    std::function<void(SBCtx&)> change;
    const char* warning = "";
    bool isValid = false;
  } cases[] = {
      {"no tile", [](SBCtx& c) { c.tile.h = 0; }},
      {"no block", [](SBCtx& c) { c.block = 0; }},
      {"16-bit data in an 8-bit block", [](SBCtx& c) { c.is16Bit = true; },
       "16Bit data cannot use 8Bit pool block."},
      {"8-bit data in a 16-bit block", [](SBCtx& c) { c.block = kPoolBlock16Bit; },
       "8Bit data cannot use 16Bit pool block."},
      {"16-bit data in a 16-bit block",
       [](SBCtx& c) { c.is16Bit = c.isX2Mode = true, c.block = kPoolBlock16Bit; }, "", true},
      {"X2 mode with 8-bit data", [](SBCtx& c) { c.isX2Mode = true; }, "X2 mode only for 16-bit"},
      // A convolution supports strides from 1 to 4, and 8.
      {"vertical stride of 5", [](SBCtx& c) { c.producerData = ConvData{.strideY = 5}; }},
      {"horizontal stride of 8", [](SBCtx& c) { c.producerData = ConvData{.strideX = 8}; }, "",
       true},
      {"pool without a window", [](SBCtx& c) { c.consumerData[0] = PoolData{}; }},

      // The description must have one producer, and parameters for the engines that it names, but
      // for no others.
      {"two pools", [](SBCtx& c) { c.consumerData[1] = c.consumerData[0]; }},
      {"no data of a consumer", [](SBCtx& c) { c.consumers |= kSte; }},
      {"data without a consumer", [](SBCtx& c) { c.consumers = kPool; }},
      {"data of another producer", [](SBCtx& c) { c.producer = kPool; }},
      {"two producers", [](SBCtx& c) { c.producer |= kAdec; }},
      {"no producer", [](SBCtx& c) { c.producer = 0; }},

      // Only EWE can get data straight from the convolution, without the share buffer.
      {"direct link to a pool", [](SBCtx& c) { c.isDirectLink = true; }},
      {"direct link",
       [](SBCtx& c) { c.isDirectLink = true, c.consumers = kEwe, c.consumerData = {EweData{}}; },
       "", true},

      // Data that is never stored mustn't go to the store engine.
      {"fused with a store",
       [](SBCtx& c) {
         c.isNeverStored = true, c.consumers |= kSte;
         c.consumerData.push_back(SteData{});
       }},

      // EWE can only get its second operand from a pool or the loader. It can only broadcast the
      // second operand.
      {"second input from a convolution",
       [](SBCtx& c) { c.consumerData[1] = EweData{.isSecondInput = true}; }},
      {"second input from a loader",
       [](SBCtx& c) {
         c.producer = kSbl;
         c.consumerData[1] = EweData{.broadcastsChannel = true, .isSecondInput = true};
       },
       "", true},
      {"broadcast first input",
       [](SBCtx& c) { c.consumerData[1] = EweData{.broadcastsChannel = true}; },
       "Broadcasting C only happends on 2nd Ewe input"},

      // If EWE is the producer, `firstInput` must be a connection that EWE reads.
      {"element-wise without input",
       [](SBCtx& c) { c.producer = kEwe, c.producerData = EweData{}; }},
      {"element-wise after a pool's input",
       [](SBCtx& c) { c.producer = kEwe, c.producerData = EweData{.firstInput = &readByPool}; }},
      {"element-wise",
       [](SBCtx& c) { c.producer = kEwe, c.producerData = EweData{.firstInput = &readByEwe}; }, "",
       true},
  };
  for (const auto& c : cases) {
    SBCtx context = MakeContext();
    c.change(context);
    host::TakeLogTexts();  // forget earlier texts
    EXPECT_EQ(IsValidSBCtx(context, /*isComplete=*/true), c.isValid) << c.name;
    const auto texts = host::TakeLogTexts();
    const std::string text = texts.empty() ? "" : texts[0];
    EXPECT_EQ(text, *c.warning ? std::string("WARNING: ") + c.warning : "") << c.name;
  }
}

// The log shows the parameters of the engines at both ends of a connection. Each engine has a form
// of its own. Pairs such as "stride:(1, 2)" have the vertical number first.
TEST(SBCtx, PrintsTheParametersOfEngines) {
  const std::pair<EngineData, const char*> cases[] = {
      {{}, "[[No data]]"},
      {AencData{.dramBlkMode = 2}, "[[AencData: DramBlkMode:2]]"},
      {ConvData{.strideX = 2, .paddingX = 3, .isDepthwise = true, .effY = true},
       "[[ConvData: actMode:0 Dw effY fcBatch:0 stride:(1, 2) pad:(0, 3) hist:(0, 0) ]]"},
      {PoolData{.filterHeight = 2, .isGlobal = true, .isProducer = true},
       "[[PoolData: filterH:2 AsProducer GlbPool ]]"},
      {PoolData{.hasNoXyTiling = true}, "[[PoolData: filterH:0  NormalPool NoXyTiling ]]"},
      {ReszData{.scaleFactorH = 1.5f}, "[[ReszData: scaleFactorH:1.5]]"},
      {SteData{.movesDepthToSpace = true}, "[[SteData: D2S16to4 ]]"},
  };
  for (const auto& [data, text] : cases) {
    std::ostringstream os;
    PrintEngineData(os, data);
    EXPECT_EQ(os.str(), text);
  }
}

}  // namespace
}  // namespace quiren::zuna::V3_0
