#include <gmock/gmock.h>

#include "host/platform/LogRecords.h"
#include "proprietary/backends/edma/DescriptorWriter.h"
#include "proprietary/backends/edma/LowerQirToCommandInfoPass.h"
#include "qir/Graph.h"
#include "tests/support/LayerText.h"

namespace quiren::edma::V3_0 {
namespace {

using namespace qir;
using test::MakeLayer;

// Each descriptor in a line: its code, then the words that aren't 0, by position. Addresses are the
// object's name and where in it: "7:in+1e".
std::string Print(const DescriptorWriter& code, const std::map<uint64_t, std::string>& names) {
  std::map<uint32_t, std::string> addresses;
  for (const dla::Binding& binding : code.bindings.mBindings) {
    const auto name = names.find(binding.mObjId);
    const uint32_t word = binding.mOffset / 4, offset = binding.mOffsetInObject;
    EXPECT_EQ(code.words[word], offset);
    addresses[word] = name == names.end() ? "other" : name->second;
    if (offset != 0) addresses[word] += fmt::format("+{:x}", offset);
  }
  std::string text;
  for (size_t begin = 0; begin < code.words.size();) {
    const uint32_t type = code.words[begin] & 0xFF;
    const size_t size = type == 0xAF ? 64 : type == 0xA5 ? 32 : 16;
    text += fmt::format("{:x}", code.words[begin]);
    for (size_t i = 1; i < size; ++i) {
      const auto address = addresses.find(begin + i);
      if (address != addresses.end()) {
        text += fmt::format(" {}:{}", i, address->second);
      } else if (code.words[begin + i] != 0) {
        text += fmt::format(" {}:{:x}", i, code.words[begin + i]);
      }
    }
    text += "\n";
    begin += size;
  }
  return text;
}

class DescriptorsTest : public testing::Test {
 protected:
  // The layer's descriptors.
  template <typename T>
  std::string Describe(const std::string& operands, auto... parameters) {
    Context context;
    Graph& graph = *context.GetModule().AddGraph();
    GraphBuilder builder(graph);
    T& layer = *MakeLayer<T>(builder, operands);
    if constexpr (sizeof...(parameters) != 0) GetParameters(layer) = std::tuple(parameters...);
    LowerQirToCommandInfoPass pass;
    if (!pass.Run(graph)) return "failed\n";
    std::map<uint64_t, std::string> names;
    for (uint32_t i = layer.GetNumInputs(); i-- > 0;) {
      names[layer.GetInput(i)->GetId()] = i == 0 ? "in" : fmt::format("in{}", i);
    }
    for (const OpResult& output : layer.GetOutputs()) names[output.GetId()] = "out";
    DescriptorWriter code;
    for (const CommandInfo& command : pass.commands) {
      for (const Transfer& transfer : command.transfers) {
        if (!code.Write(transfer, 0)) return "refused\n";
      }
    }
    EXPECT_EQ(code.count, std::ranges::count(Print(code, names), '\n'));
    return Print(code, names);
  }
};

TEST_F(DescriptorsTest, Relayouts) {
  const Pitch three{5, 4, 3}, four{5, 4, 4};
  EXPECT_EQ(Describe<RelayoutLayer>("f32[1,4,5,3] -> f16[1,4,5,3]", three, four),
            "a0 1:3 7:in 8:out 9:c 10:8 11:3c 12:28 13:6000c 14:50005 15:40004\n");
  EXPECT_EQ(Describe<RelayoutLayer>("f16[1,4,5,3] -> f32[1,4,5,3]", four, three),
            "a0 1:2 7:in 8:out 9:8 10:c 11:28 12:3c 13:c0006 14:50005 15:40004\n");
  EXPECT_EQ(Describe<CastLayer>("f32[4,5,3] -> f16[4,5,3]"),
            "a0 1:3 7:in 8:out 9:c 10:6 11:3c 12:1e 13:6000c 14:50005 15:40004\n");
  EXPECT_EQ(Describe<RelayoutLayer>("f32[1,4,5,3] -> u8a[1,4,5,3]", three, four), "failed\n");

  // Bytes: from three to four a pixel and back, of two pictures.
  EXPECT_EQ(Describe<RelayoutLayer>("u8a[2,4,5,3] -> u8a[2,4,5,3]", three, four),
            "a1 1:7 2:84218421 7:in 8:out 9:f 10:14 11:78 12:a0 13:14000f 14:80008 15:10001\n");
  EXPECT_EQ(Describe<RelayoutLayer>("u8a[2,4,5,3] -> u8a[2,4,5,3]", four, three),
            "af 7:in 8:out 9:14 10:f 13:f0014 14:80008 15:10001 34:600000 36:f0001 37:b0002 "
            "38:11000011\n");
  // From one to four, where the picture has as many rows and columns as a plane of half the size
  // takes.
  EXPECT_EQ(
      Describe<RelayoutLayer>("u8a[1,4,16,1] -> u8a[1,4,16,1]", Pitch{16, 4, 1}, Pitch{16, 4, 4}),
      "a5 1:8 2:84218142 7:other 8:out 9:10 10:40 11:20 12:100 13:400010 14:40002 15:10001 "
      "17:400 19:4000000 22:400 23:in 25:10 27:40 29:10 30:4 31:1\n");
  EXPECT_EQ(
      Describe<RelayoutLayer>("u8a[1,3,16,1] -> u8a[1,3,16,1]", Pitch{16, 3, 1}, Pitch{16, 3, 4}),
      "a0 7:in 8:out 9:1 10:4 11:10 12:40 13:10001 14:100010 15:30003\n");
  EXPECT_EQ(Describe<RelayoutLayer>("u8a[1,4,1040,1] -> u8a[1,4,1040,1]", Pitch{1040, 4, 1},
                                    Pitch{1040, 4, 4}),
            "a0 7:in 8:out 9:1 10:4 11:410 12:1040 13:10001 14:4100410 15:40004\n");
  EXPECT_EQ(Describe<RelayoutLayer>("u8a[1,4,1040,1] -> u8a[1,4,1040,1]", Pitch{1040, 4, 4},
                                    Pitch{1040, 4, 1}),
            "a0 7:in 8:out 9:4 10:1 11:1040 12:410 13:10001 14:4100410 15:40004\n");
}

TEST_F(DescriptorsTest, RelayoutsBeyondOneDescriptor) {
  // 20,000 channels: 16,383 of four bytes fit.
  const Pitch channels{1, 1, 20000};
  EXPECT_EQ(Describe<RelayoutLayer>("f32[1,1,1,20000] -> f16[1,1,1,20000]", channels, channels),
            "a0 1:3 7:in 8:out 9:13880 10:9c40 11:13880 12:9c40 13:7ffefffc 14:10001 15:10001\n"
            "a0 1:3 7:in+fffc 8:out+7ffe 9:13880 10:9c40 11:13880 12:9c40 13:1c423884 14:10001 "
            "15:10001\n");
  // 70,000 columns.
  const Pitch columns{70000, 1, 3}, wider{70000, 1, 4};
  EXPECT_EQ(Describe<RelayoutLayer>("u8a[1,1,70000,3] -> u8a[1,1,70000,3]", columns, wider),
            "a0 7:in 8:out 9:3 10:4 11:33450 12:445c0 13:30003 14:ffffffff 15:10001\n"
            "a0 7:in+2fffd 8:out+3fffc 9:3 10:4 11:33450 12:445c0 13:30003 14:11711171 "
            "15:10001\n");
  // Two pictures of three rows, with one of padding behind each.
  EXPECT_EQ(Describe<RelayoutLayer>("f16[2,3,2,1] -> f16[2,3,2,1]", Pitch{2, 4, 1}, Pitch{2, 3, 1}),
            "a0 7:in 8:out 9:2 10:2 11:4 12:4 13:20002 14:20002 15:30003\n"
            "a0 7:in+10 8:out+c 9:2 10:2 11:4 12:4 13:20002 14:20002 15:30003\n");
  // The device multiplies the rows of an open batch, which only a plain transfer has in one place.
  EXPECT_EQ(Describe<RelayoutLayer>("u8a[?,4,5,3] -> u8a[?,4,5,3]", Pitch{5, 4, 3}, Pitch{5, 4, 4}),
            "a0 7:in 8:out 9:3 10:4 11:f 12:14 13:30003 14:50005 15:40004\n");
  EXPECT_EQ(Describe<RelayoutLayer>("u8a[?,4,5,3] -> u8a[?,4,5,3]", Pitch{5, 5, 3}, Pitch{5, 4, 4}),
            "failed\n");
}

TEST_F(DescriptorsTest, SlicesAndStores) {
  EXPECT_EQ(Describe<SliceLayer>("u8a[1,4,8,3] i32{0,1,2,0} i32{1,2,4,3} -> u8a[1,2,4,3]"),
            "a0 1:100 7:in+1e 8:out 9:18 10:c 11:60 12:18 13:c000c 14:20002 15:10001\n");
  // Some of the channels, of a tensor with three extents.
  EXPECT_EQ(Describe<SliceLayer>("f16[4,8,3] i32{1,2,1} i32{2,4,2} -> f16[2,4,2]"),
            "a0 1:100 7:in+3e 8:out 9:6 10:4 11:30 12:10 13:40004 14:40004 15:20002\n");
  const std::vector<NNTesseract> offsets{{}, {0, 0, 64, 0}};
  const std::vector<NNMultiplier> factors(2);
  EXPECT_EQ(Describe<StoreLayer>("f16[1,2,8,3]x2 -> f16[1,2,72,3]", offsets, factors),
            "a0 1:100 7:in 8:out 9:30 10:1b0 11:60 12:360 13:300030 14:20002 15:10001\n"
            "a0 1:100 7:in1 8:out+180 9:30 10:1b0 11:60 12:360 13:300030 14:20002 15:10001\n");
  // Rows of 131,072 bytes.
  EXPECT_EQ(Describe<StoreLayer>("f16[1,2,64,1024]x2 -> f16[1,2,128,1024]", offsets, factors),
            "a0 1:100 7:in 8:out 9:800 10:800 11:20000 12:40000 13:8000800 14:400040 15:20002\n"
            "a0 1:100 7:in1 8:out+20000 9:800 10:800 11:20000 12:40000 13:8000800 14:400040 "
            "15:20002\n");
}

TEST_F(DescriptorsTest, Blocks) {
  EXPECT_EQ(Describe<DepthToSpaceLayer>("u8a[1,2,3,4] -> u8a[1,4,6,1]", 2),
            "af 7:in 8:out 9:c 10:c 13:6000c 14:20002 15:10001 24:out+6 26:c 29:60000 30:20000 "
            "31:10000 32:110000 33:1 34:400 36:b0001 37:550022 38:31000021\n");
  EXPECT_EQ(Describe<DepthToSpaceLayer>("f16[1,2,3,4] -> f16[1,4,6,1]", 2),
            "af 7:in 8:out 9:18 10:18 13:c0018 14:20002 15:10001 24:out+c 26:18 29:c0000 30:20000 "
            "31:10000 34:600 36:f0001 37:770022 38:31000021\n");
  EXPECT_EQ(Describe<SpaceToDepthLayer>("u8a[1,20,6,1] -> u8a[1,10,3,4]", 2),
            "af 7:in 8:out 9:c 10:3c 13:3c0006 14:2000a 15:10001 23:in+6 25:c 29:6 30:a 31:1 "
            "34:30 36:110011 37:30002 38:13000012\n");
  // Ten rows of 8,000 bytes don't fit.
  EXPECT_EQ(Describe<SpaceToDepthLayer>("f16[1,3000,4000,1] -> f16[1,1500,2000,4]", 2),
            "af 7:in 8:out 9:3e80 10:1f40 13:1f401f40 14:bb805dc 15:10001 23:in+1f40 25:3e80 "
            "29:1f40 30:5dc 31:1 34:60 36:330011 37:70002 38:13000012\n");
}

}  // namespace
}  // namespace quiren::edma::V3_0
