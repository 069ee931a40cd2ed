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
// Where a command has the addresses of its constants, in bytes from its start.
constexpr uint32_t kFilterAddress = 4, kBiasAddress = 84, kBitmapAddress = 180,
                   kFactorsAddress = 212;

// Commands read constants beside their operands: filters, biases and tables. AuxDataBuilder
// declares them, and binds their addresses to the commands.
class AuxDataTest : public testing::Test {
 protected:
  // Makes a layer from text, see LayerText.h, and appends its command to `commands`.
  template <typename T>
  T& Lower(const std::string& text) {
    T& layer = *test::MakeLayer<T>(builder, text);
    EXPECT_TRUE(ci::LowerLayer(layer, commands));
    return layer;
  }

  // Declares the constants of all commands, which follow each other in memory. Returns where
  // addresses of constants must be written, in bytes from the start of the first command.
  std::vector<uint32_t> DeclareConstants() {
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

  // Returns the bytes of the table for `bindings.mBindings[binding]`. Also checks that nothing is
  // written behind them.
  std::vector<uint8_t> GetTableBytes(size_t binding) {
    constexpr uint8_t kUntouched = 0xEE;
    const dla::ObjectDecl& object = *objects.Find(bindings.mBindings[binding].mObjId);
    std::vector<uint8_t> bytes(object.size + 1, kUntouched);
    object.fill(bytes.data(), object.size);
    EXPECT_EQ(bytes.back(), kUntouched);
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

// All three layers have the same filter. The accelerator reads it in one layout for an input with
// one row, and in another layout for an input with several rows.
TEST_F(AuxDataTest, FiltersArePackedOnceForEachLayout) {
  auto& one = Lower<qir::FullyConnectedLayer>("f16[1,2] f16[1,2]{1,2} f16{0} -> f16[1,1]");
  auto& four = Lower<qir::FullyConnectedLayer>("f16[4,2] f16[1,2]{1,2} f16{0} -> f16[4,1]");
  auto& again = Lower<qir::FullyConnectedLayer>("f16[4,2] f16[1,2]{1,2} f16{0} -> f16[4,1]");
  constexpr uint32_t kFilter = 1;  // the operand's index
  four.SetInput(kFilter, one.GetInput(kFilter));
  again.SetInput(kFilter, one.GetInput(kFilter));

  // Each command needs the address of its packed filter. These filters are compressed, so it also
  // needs the address of a bitmap, which tells which weights were left out.
  EXPECT_THAT(DeclareConstants(),
              ElementsAre(kFilterAddress, kBitmapAddress,                                  //
                          kCommandBytes + kFilterAddress, kCommandBytes + kBitmapAddress,  //
                          2 * kCommandBytes + kFilterAddress, 2 * kCommandBytes + kBitmapAddress));
  EXPECT_NE(filters.Find(one), filters.Find(four));
  EXPECT_EQ(filters.Find(four), filters.Find(again));
  EXPECT_EQ(objects.size(), 4);  // a filter and a bitmap for each of the two layouts
}

// Passes can make copies of a filter, so filters with the same bytes must be recognised. But
// filters with different zero points are packed differently: 8-bit weights are packed in pairs, and
// if the number of channels is odd, the zero point fills up the last pair.
TEST_F(AuxDataTest, EqualFiltersArePackedOnce) {
  // Each filter has the weight 5 and the scale 1. The zero points are 3, 3 and 4.
  auto& one = Lower<qir::FullyConnectedLayer>("u8a[1,1] u8a[1,1]{5}*1+3 i32s{0} -> u8a[1,1]");
  auto& equal = Lower<qir::FullyConnectedLayer>("u8a[1,1] u8a[1,1]{5}*1+3 i32s{0} -> u8a[1,1]");
  auto& other = Lower<qir::FullyConnectedLayer>("u8a[1,1] u8a[1,1]{5}*1+4 i32s{0} -> u8a[1,1]");
  DeclareConstants();
  EXPECT_EQ(filters.Find(one), filters.Find(equal));
  EXPECT_NE(filters.Find(one), filters.Find(other));
}

// The network computes this filter itself, so only the biases 1 and 2 are constants. The table has
// them as little-endian 32-bit integers.
TEST_F(AuxDataTest, LayersWithComputedFiltersStillHaveABiasTable) {
  Lower<qir::Conv2DLayer>("i8s[1,1,1,4] i8s[2,1,1,4] i32s{1,2} -> i8s[1,1,1,2]");
  EXPECT_THAT(DeclareConstants(), ElementsAre(kBiasAddress));
  EXPECT_THAT(GetTableBytes(0), ElementsAre(1, 0, 0, 0, 2, 0, 0, 0));
}

// Reads should begin at an aligned address, so a command may read some channels before the first
// one that it needs: here two. The table of factors must then begin with two entries for these
// channels. It is filled up to 16 entries, since the accelerator reads 16 at a time.
TEST_F(AuxDataTest, SkippedChannelsHaveEntriesInTheTable) {
  Lower<qir::ChannelWiseMulLayer>("i8s[1,1,1,3] i8s{1,2,3} -> i8s[1,1,1,3]");
  commands.begin()->input().leadingChannels = 2;
  EXPECT_THAT(DeclareConstants(), ElementsAre(kFactorsAddress));
  EXPECT_THAT(GetTableBytes(0), ElementsAre(0, 0, 1, 2, 3, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0));
}

// The factors are computed by the network, so the command reads them from a tensor. Passes can make
// the command read another tensor than its layer names, such as the input of a reshape instead of
// its result. The address must then be that of the command's tensor, since no command writes the
// one that the layer names.
TEST_F(AuxDataTest, ComputedFactorsAreReadFromTheTensorOfTheCommand) {
  Lower<qir::ChannelWiseMulLayer>("i8s[1,1,1,3] i8s[3] -> i8s[1,1,1,3]");
  ci::TensorView& factors = commands.begin()->second();
  factors.tensor = context.CreateTensor({qir::DataType::Int8Symmetric, {1, 1, 1, 4}});
  factors.offset = {0, 0, 0, 1};  // the factors begin with the second of the four channels
  commands.pitches[factors.tensor] = {.w = 1, .h = 1, .c = 4};
  EXPECT_THAT(DeclareConstants(), ElementsAre(kFactorsAddress));
  EXPECT_EQ(bindings.mBindings[0].mObjId, factors.tensor->GetId());
  EXPECT_EQ(bindings.mBindings[0].mOffsetInObject, 1);  // in bytes
}

// The accelerator looks up the sigmoid of integers in a table, but not that of floats.
TEST_F(AuxDataTest, ActivationsOfFloatsNeedNoTable) {
  Lower<qir::SigmoidLayer>("f16[1,1,1,3] -> f16[1,1,1,3]");
  EXPECT_THAT(DeclareConstants(), IsEmpty());
}

}  // namespace
}  // namespace quiren::zuna::V1_X
