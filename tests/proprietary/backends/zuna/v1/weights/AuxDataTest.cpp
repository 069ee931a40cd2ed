#include <gmock/gmock.h>

#include "proprietary/backends/zuna/v1/ci/LowerQirToCommandInfoPass.h"
#include "proprietary/backends/zuna/v1/ci/TileEncodeConfig.h"
#include "proprietary/backends/zuna/v1/weights/AuxData.h"
#include "tests/support/LayerText.h"

namespace quiren::zuna::V1_X {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

class AuxDataTest : public testing::Test {
 protected:
  template <typename T>
  T& Lower(const std::string& text) {
    T& layer = *test::MakeLayer<T>(builder, text);
    EXPECT_TRUE(ci::LowerLayer(layer, commands));
    return layer;
  }

  // The bytes of the commands that take an address.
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
      position += 448;
    }
    std::vector<uint32_t> offsets;
    for (const dla::Binding& binding : bindings.mBindings) offsets.push_back(binding.mOffset);
    return offsets;
  }

  // What a table holds, in memory that held something else.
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

TEST_F(AuxDataTest, FiltersArePackedOnceForEachLayout) {
  auto& one = Lower<qir::FullyConnectedLayer>("f16[1,2] f16[1,2]{1,2} f16{0} -> f16[1,1]");
  auto& four = Lower<qir::FullyConnectedLayer>("f16[4,2] f16[1,2]{1,2} f16{0} -> f16[4,1]");
  auto& again = Lower<qir::FullyConnectedLayer>("f16[4,2] f16[1,2]{1,2} f16{0} -> f16[4,1]");
  four.SetInput(1, one.GetInput(1));
  again.SetInput(1, one.GetInput(1));
  EXPECT_THAT(Build(), ElementsAre(4, 180, 448 + 4, 448 + 180, 896 + 4, 896 + 180));
  EXPECT_NE(filters.Find(one), filters.Find(four));
  EXPECT_EQ(filters.Find(four), filters.Find(again));
  EXPECT_EQ(objects.size(), 4);
}

// As passes make them for layers that share one. The zero point fills up an odd last pair.
TEST_F(AuxDataTest, EqualFiltersArePackedOnce) {
  auto& one = Lower<qir::FullyConnectedLayer>("u8a[1,1] u8a[1,1]{5}*1+3 i32s{0} -> u8a[1,1]");
  auto& equal = Lower<qir::FullyConnectedLayer>("u8a[1,1] u8a[1,1]{5}*1+3 i32s{0} -> u8a[1,1]");
  auto& other = Lower<qir::FullyConnectedLayer>("u8a[1,1] u8a[1,1]{5}*1+4 i32s{0} -> u8a[1,1]");
  Build();
  EXPECT_EQ(filters.Find(one), filters.Find(equal));
  EXPECT_NE(filters.Find(one), filters.Find(other));
}

TEST_F(AuxDataTest, ComputedFiltersHaveTheirBiasAllTheSame) {
  Lower<qir::Conv2DLayer>("i8s[1,1,1,4] i8s[2,1,1,4] i32s{1,2} -> i8s[1,1,1,2]");
  EXPECT_THAT(Build(), ElementsAre(84));
  EXPECT_THAT(Fill(0), ElementsAre(1, 0, 0, 0, 2, 0, 0, 0));
}

TEST_F(AuxDataTest, ChannelsThatAreSkippedHaveEntries) {
  Lower<qir::ChannelWiseMulLayer>("i8s[1,1,1,3] i8s{1,2,3} -> i8s[1,1,1,3]");
  commands.begin()->input().invalidC = 2;
  EXPECT_THAT(Build(), ElementsAre(212));
  EXPECT_THAT(Fill(0), ElementsAre(0, 0, 1, 2, 3, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0));
}

// A reshape between the two was removed, so that nobody writes the layer's own operand.
TEST_F(AuxDataTest, ComputedFactorsAreThoseOfTheCommand) {
  Lower<qir::ChannelWiseMulLayer>("i8s[1,1,1,3] i8s[3] -> i8s[1,1,1,3]");
  ci::TensorView& factors = commands.begin()->second();
  factors.tensor = context.CreateTensor({qir::DataType::Int8Symmetric, {1, 1, 1, 4}});
  factors.offset = {0, 0, 0, 1};
  commands.pitches[factors.tensor] = {1, 1, 4};
  EXPECT_THAT(Build(), ElementsAre(212));
  EXPECT_EQ(bindings.mBindings[0].mObjId, factors.tensor->GetId());
  EXPECT_EQ(bindings.mBindings[0].mOffsetInObject, 1);
}

TEST_F(AuxDataTest, FloatsAreComputed) {
  Lower<qir::SigmoidLayer>("f16[1,1,1,3] -> f16[1,1,1,3]");
  EXPECT_THAT(Build(), IsEmpty());
}

}  // namespace
}  // namespace quiren::zuna::V1_X
