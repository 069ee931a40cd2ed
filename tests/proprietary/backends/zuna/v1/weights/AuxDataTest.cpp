#include <gmock/gmock.h>

#include "proprietary/backends/zuna/v1/ci/LowerQirToCommandInfoPass.h"
#include "proprietary/backends/zuna/v1/ci/TileEncodeConfig.h"
#include "proprietary/backends/zuna/v1/weights/AuxData.h"
#include "tests/support/LayerText.h"

namespace quiren::zuna::V1_X {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

constexpr uint32_t kCommandBytes = 448;

// Commands read constants beside their operands: filters, biases and tables. AuxDataBuilder
// declares them, and binds their addresses to the commands.
class AuxDataTest : public testing::Test {
 protected:
  template <typename T>
  T& Lower(const std::string& text) {
    T& layer = *test::MakeLayer<T>(builder, text);
    EXPECT_TRUE(ci::LowerLayer(layer, commands));
    return layer;
  }

  // Declares the constants of all commands. Returns the offsets in the code at which an address
  // belongs.
  std::vector<uint32_t> Build() {
    for (ci::CommandInfo& command : commands) {
      command.tiling = std::make_unique<tile::TilingResult>();
      command.tiling->candidates.emplace_back();
    }
    EXPECT_TRUE(filters.Pack(context, commands));
    AuxDataBuilder aux(context, commands, filters, objects, bindings);
    uint32_t position = 0;
    for (const ci::CommandInfo& command : commands) {
      aux.Add(command, position);
      position += kCommandBytes;
    }
    std::vector<uint32_t> offsets;
    for (const dla::Binding& binding : bindings.mBindings) offsets.push_back(binding.mOffset);
    return offsets;
  }

  // Returns the bytes of the table to which this binding leads. It must write all of them, and none
  // behind.
  std::vector<uint8_t> Fill(size_t binding) {
    const dla::ObjectDecl& object = *objects.Find(bindings.mBindings[binding].mObjId);
    std::vector<uint8_t> bytes(object.size + 1, 0xEE);
    object.fill(bytes.data(), object.size);
    EXPECT_EQ(bytes.back(), 0xEE);
    bytes.pop_back();
    return bytes;
  }

  qir::Context context;
  qir::GraphBuilder builder{*context.GetModule().AddGraph()};
  ci::CommandInfoList commands{compiler::TargetId::ZUNA_2_0};
  PackedFilters filters;
  dla::ObjectDeclTable objects;
  dla::BindingList bindings;
};

// All three layers have the same filter. One row of input needs another layout than four.
TEST_F(AuxDataTest, FiltersArePackedOnceForEachLayout) {
  auto& one = Lower<qir::FullyConnectedLayer>("f16[1,2] f16[1,2]{1,2} f16{0} -> f16[1,1]");
  auto& four = Lower<qir::FullyConnectedLayer>("f16[4,2] f16[1,2]{1,2} f16{0} -> f16[4,1]");
  auto& again = Lower<qir::FullyConnectedLayer>("f16[4,2] f16[1,2]{1,2} f16{0} -> f16[4,1]");
  four.SetInput(1, one.GetInput(1));
  again.SetInput(1, one.GetInput(1));
  // Each command takes the addresses of a filter and of a bitmap.
  EXPECT_THAT(Build(), ElementsAre(4, 180, kCommandBytes + 4, kCommandBytes + 180,
                                   2 * kCommandBytes + 4, 2 * kCommandBytes + 180));
  EXPECT_NE(filters.Find(one), filters.Find(four));
  EXPECT_EQ(filters.Find(four), filters.Find(again));
  EXPECT_EQ(objects.size(), 4);
}

// Passes can make copies of a filter. Another zero point makes another filter: it fills up the last
// pair of channels where their number is odd.
TEST_F(AuxDataTest, EqualFiltersArePackedOnce) {
  auto& one = Lower<qir::FullyConnectedLayer>("u8a[1,1] u8a[1,1]{5}*1+3 i32s{0} -> u8a[1,1]");
  auto& equal = Lower<qir::FullyConnectedLayer>("u8a[1,1] u8a[1,1]{5}*1+3 i32s{0} -> u8a[1,1]");
  auto& other = Lower<qir::FullyConnectedLayer>("u8a[1,1] u8a[1,1]{5}*1+4 i32s{0} -> u8a[1,1]");
  Build();
  EXPECT_EQ(filters.Find(one), filters.Find(equal));
  EXPECT_NE(filters.Find(one), filters.Find(other));
}

TEST_F(AuxDataTest, LayersWithComputedFiltersStillHaveABiasTable) {
  Lower<qir::Conv2DLayer>("i8s[1,1,1,4] i8s[2,1,1,4] i32s{1,2} -> i8s[1,1,1,2]");
  EXPECT_THAT(Build(), ElementsAre(84));
  EXPECT_THAT(Fill(0), ElementsAre(1, 0, 0, 0, 2, 0, 0, 0));
}

// The command begins to read two channels early, where an address is aligned. The table must begin
// early, too.
TEST_F(AuxDataTest, SkippedChannelsHaveEntriesInTheTable) {
  Lower<qir::ChannelWiseMulLayer>("i8s[1,1,1,3] i8s{1,2,3} -> i8s[1,1,1,3]");
  commands.begin()->input().leadingChannels = 2;
  EXPECT_THAT(Build(), ElementsAre(212));
  EXPECT_THAT(Fill(0), ElementsAre(0, 0, 1, 2, 3, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0));
}

// Passes can make a command read another tensor than its layer does, such as that in front of a
// reshape. No command writes the layer's own operand then.
TEST_F(AuxDataTest, ComputedFactorsAreReadFromTheTensorOfTheCommand) {
  Lower<qir::ChannelWiseMulLayer>("i8s[1,1,1,3] i8s[3] -> i8s[1,1,1,3]");
  ci::TensorView& factors = commands.begin()->second();
  factors.tensor = context.CreateTensor({qir::DataType::Int8Symmetric, {1, 1, 1, 4}});
  factors.offset = {0, 0, 0, 1};
  commands.pitches[factors.tensor] = {1, 1, 4};
  EXPECT_THAT(Build(), ElementsAre(212));
  EXPECT_EQ(bindings.mBindings[0].mObjId, factors.tensor->GetId());
  EXPECT_EQ(bindings.mBindings[0].mOffsetInObject, 1);
}

// Integers would find the results of a sigmoid in a table.
TEST_F(AuxDataTest, ActivationsOfFloatsNeedNoTable) {
  Lower<qir::SigmoidLayer>("f16[1,1,1,3] -> f16[1,1,1,3]");
  EXPECT_THAT(Build(), IsEmpty());
}

}  // namespace
}  // namespace quiren::zuna::V1_X
