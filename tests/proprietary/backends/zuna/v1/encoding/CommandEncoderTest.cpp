#include <gmock/gmock.h>

#include <limits>
#include <sstream>

#include "compiler/CompilerOptions.h"
#include "host/platform/LogRecords.h"
#include "proprietary/backends/zuna/v1/ci/LowerQirToCommandInfoPass.h"
#include "proprietary/backends/zuna/v1/encoding/CommandEncoder.h"
#include "qir/Rewrite.h"
#include "tests/support/ExpectedText.h"
#include "tests/support/LayerText.h"
#include "tests/support/PlannedCommands.h"

namespace quiren::zuna::V1_X {
namespace {

using compiler::TargetId;
using zuna1::CommandRecord;
using zuna1::Field;

class CommandEncoderTest : public testing::Test {
 protected:
  // Makes a layer from a text, see LayerText.h. `parameters` are all that its kind has, in their
  // order.
  template <typename T, typename... Parameters>
  T& Make(const std::string& text, Parameters&&... parameters) {
    T& layer = *test::MakeLayer<T>(builder, text);
    if constexpr (sizeof...(Parameters) != 0) {
      qir::GetParameters(layer) = std::forward_as_tuple(parameters...);
    } else if constexpr (std::is_base_of_v<qir::Conv2DBase, T>) {
      layer.stride = layer.dilationRate = {1, 1};
    } else if constexpr (std::is_same_v<qir::LoadLayer, T>) {
      layer.pitchMultiplier = {1, 1, 1};
    }
    return layer;
  }

  // Returns the commands of these layers. All tensors lie side by side in memory, and each pixel
  // has room for a multiple of 16 channels.
  std::vector<CommandRecord> Encode(std::initializer_list<qir::Layer*> layers,
                                    TargetId::Kind target = TargetId::ZUNA_2_0,
                                    bool expectsSuccess = true) {
    commands = std::make_unique<ci::CommandInfoList>(target);
    for (qir::Layer* layer : layers) EXPECT_TRUE(ci::LowerLayer(*layer, *commands));
    if (const auto* command = test::PlanCommands(*commands, options)) {
      throw std::runtime_error(command->layer->GetKindName());
    }
    EXPECT_TRUE(filters.Pack(context, *commands));
    std::vector<CommandRecord> records(commands->size());
    EXPECT_EQ(EncodeCommands(*commands, filters, records), expectsSuccess);
    return records;
  }
  CommandRecord EncodeOne(qir::Layer& layer, TargetId::Kind target = TargetId::ZUNA_2_0) {
    return Encode({&layer}, target).at(0);
  }

  qir::Context context;
  qir::GraphBuilder builder{*context.GetModule().AddGraph()};
  CompilerOptions options;
  PackedFilters filters;
  std::unique_ptr<ci::CommandInfoList> commands;
};

// Compares the words of the second of three commands. It has a command before it and one behind it,
// so both `depends` and `nextDepends` are set. The filter isn't constant, so it isn't compressed.
// CommandFields.def explains the fields that are named behind each word.
TEST_F(CommandEncoderTest, EncodesTheWordsOfAConvolution) {
  auto& layer = Make<qir::Conv2DLayer>(
      "i8s[1,4,4,16]*0.0625 i8s[16,3,3,16]*0.03125 i32s{1,1,1,1,1,1,1,1,1,1,1,1,1,1,1,1} "
      "-> i8s[1,4,4,16]*0.125");
  layer.padding = {1, 1, 1, 1};
  const struct {
    uint32_t word, value;
    // The bits to compare. Most others only serve scheduling.
    uint32_t mask = ~0u;
  } words[] = {{3, 0x00040001},  // inputRows, inputBatches
               {4, 4},           // inputColumns
               {5, 0x100},       // inputChannels: 16 << 4
               {6, 0x00030010},  // filterHeight, filterOutputs
               {7, 0x00100003},  // filterInputs, filterWidth
               {8, 0x00040001},  // outputRows, outputBatches
               {9, 0x00100004},  // outputChannels, outputColumns
               {10, 0x100},      // outputBatchPitch: 4 rows * 4 columns * 16 channels
               {11, 0x40},       // outputRowPitch: 4 columns * 16 channels
               {12, 0x10},       // outputColumnPitch: 16 channels
               {13, 0x100},      // inputBatchPitch
               {14, 0x40},       // inputRowPitch
               {15, 0x10},       // inputColumnPitch
               {19, 0x500},      // filterBlockBytes
               // The scales make a factor of 0.0625 * 0.03125 / 0.125 = 2^-6 = 2^30 * 2^(-31 - 5).
               {22, 0x40000000},              // multiplier: 2^30
               {23, 0x6500},                  // shift: 5 << 8; convolvedSignedAgain, sumsSigned
               {28, 0xF0011000, 0xFFFFF000},  // always15, hasBias, endsGroup
               {43, 1, 0xF},                  // convolutionSource: the command's input
               {47, 0x20000001, 0xF000000F},  // biasIsNonZero; convolution: a plain one
               {48, 0x11},                    // stepY, stepX
               {49, 0x1111},                  // padBottom, padTop, padRight, padLeft
               {50, 0xF},                     // multiplies, rescales, filterSigned, convolvedSigned
               {51, 0xC0},                    // resultSigned, operandSigned
               {63, 1},                       // inputSigned
               {70, 1, 0xF},                  // stores
               {87, 0x20018000}};             // always1, depends, nextDepends
  const auto records = Encode({&layer, &layer, &layer});
  for (const auto& [word, value, mask] : words) {
    EXPECT_EQ(records[1].words[word] & mask, value) << "word " << word;
  }
  // On ZUNA 1.5, the field oldDataPath is set, too: 1 << 10.
  EXPECT_EQ(Encode({&layer, &layer, &layer}, TargetId::ZUNA_1_5)[1].words[87], 0x20018400);
}

// A clip without an upper bound has the largest float in its place. In half precision, which the
// command holds, that becomes infinity.
TEST_F(CommandEncoderTest, ClipsHalfPrecisionFromBelow) {
  const auto clip = EncodeOne(Make<qir::ClipLayer>("f16[1,1,1,8] -> f16[1,1,1,8]",
                                                   /*ceiling=*/std::numeric_limits<float>::max(),
                                                   /*floor=*/-1.0f));
  EXPECT_EQ(clip.Get(Field::low), 0xBC00u);   // -1
  EXPECT_EQ(clip.Get(Field::high), 0x7C00u);  // infinity
}

// The accelerator brings integers to the scale of the result by a factor: multiplier * 2^(-shift).
// It always shifts by a fixed number of bits, 11 for 8-bit integers and 19 for 16-bit ones. The
// command only says how many more.
TEST_F(CommandEncoderTest, IntegersHaveAMultiplierAndAShift) {
  // Both scales are the same, so the factor is 1 = 2^30 * 2^(-30).
  const auto relu = EncodeOne(Make<qir::ReLULayer>("i16s[1,1,1,8]*0.02 -> i16s[1,1,1,8]*0.02"));
  EXPECT_EQ(relu.words[56], 0x1006);      // rescalesClamped; activation: 6, a ReLU
  EXPECT_EQ(relu.words[58], 0x160000);    // activationShift: (30 - 19) << 17
  EXPECT_EQ(relu.words[59], 0x7FFF0000);  // the bounds `high` and `low`: INT16_MAX and 0
  EXPECT_EQ(relu.words[60], 0x40000000);  // activationMultiplier: 2^30

  // The factor is 0.0625^2 / 0.015625 = 0.25 = 2^30 * 2^(-32).
  const auto square =
      EncodeOne(Make<qir::SquareLayer>("i8s[1,1,1,8]*0.0625 -> i8s[1,1,1,8]*0.015625"));
  EXPECT_EQ(square.Get(Field::firstMultiplier), 0x40000000);
  EXPECT_EQ(square.Get(Field::firstShift), 32 - 11);

  // A very small factor would need a larger shift than 31, the most that the field can hold. The
  // shift stays at 31, and doesn't overwrite other fields of its word. The operand with this factor
  // must be the second one in the command, so the operands are exchanged.
  const auto sum = EncodeOne(
      Make<qir::ElementWiseAddLayer>("i8s[1,1,1,8]*1e-12 i8s[1,1,1,8]*1 -> i8s[1,1,1,8]*1"));
  EXPECT_EQ(sum.Get(Field::exchanged), 1);
  EXPECT_EQ(sum.Get(Field::secondShift), 31);

  // The product of these scales is a little less than 1, which makes the shift 31 - 19 = 12. (For
  // products, the fixed shift of 8-bit integers is 19.) As a float, the product would be 1, with a
  // shift of 30 - 19, which would not suit the table of addends.
  const auto both = EncodeOne(Make<qir::ChannelWiseMulAddLayer>(
      "i8s[1,1,1,8]*1.0001192093 i8s{1,1,1,1,1,1,1,1}*0.9998807907 i8s{1,1,1,1,1,1,1,1} -> "
      "i8s[1,1,1,8]*1"));
  EXPECT_EQ(both.Get(Field::firstShift), 12);
}

// A dummy convolution: it multiplies by 1 to convert 16-bit integers to half precision. For a float
// result, the accelerator multiplies the sums by a power of two, here 2^0, and by a second factor,
// here 0.99999988 * 2^-15. The fields `multiplier` and `exponent` hold the second one.
TEST_F(CommandEncoderTest, SmallScalesOfFloatResultsHaveAnExponent) {
  auto records = Encode({&Make<qir::DepthwiseConv2DLayer>(
      "i16s[1,1,1,16]*0.000030517578125 i16s[1,1,1,16]*0.99999988 i32s[16] -> f16[1,1,1,16]")});

  // Let the accelerator shift the sums right by a bit before it adds the bias. The power of two
  // must make up for that: its shift becomes -1, for which the field holds -1 + 32.
  commands->begin()->accumulatorShift = 1;
  EXPECT_TRUE(EncodeCommands(*commands, filters, records));
  const CommandRecord& record = records[0];
  EXPECT_EQ(record.Get(Field::multiplier), 0x7FFFFF00);  // 0.99999988 * 2^31
  // The factor is 0x7FFFFF00 * 2^(-30 - 16), for which the field holds 27 - 16.
  EXPECT_EQ(record.Get(Field::exponent), 11);
  EXPECT_EQ(record.Get(Field::shiftIsNegative), 1);
  EXPECT_EQ(record.Get(Field::shift), 31);
}

// The layer takes every second row and every third column.
TEST_F(CommandEncoderTest, StepsMultiplyThePitches) {
  auto& layer = Make<qir::LoadLayer>("i8s[1,4,8,16] -> i8s[1,2,2,16]");
  layer.pitchMultiplier = {2, 1, 3};
  const auto record = EncodeOne(layer);
  EXPECT_EQ(record.Get(Field::inputRowPitch), 256);    // 2 rows * 8 columns * 16 channels
  EXPECT_EQ(record.Get(Field::inputColumnPitch), 48);  // 3 columns * 16 channels
}

// One command runs the activation, and then the sum that reads its result. The operand of the sum
// with the larger scale comes first in the command. Here that is the other one.
TEST_F(CommandEncoderTest, AnActivationCanRunBeforeAFunction) {
  auto& relu = Make<qir::ReLULayer>("u8a[1,1,1,8]*1+5 -> u8a[1,1,1,8]*0.25+10");
  auto& sum =
      Make<qir::ElementWiseAddLayer>("u8a[1,1,1,8]*0.25+10 u8a[1,1,1,8]*1+20 -> u8a[1,1,1,8]*1");
  sum.SetInput(0, relu.GetOutput());

  // Let one command run both layers.
  qir::CompositeLayer* both = builder.Create<qir::CompositeLayer>({}, {});
  qir::SpliceLayers(*both, relu, 2);
  qir::SetBackPointers(*both);
  const auto record = EncodeOne(*both);
  EXPECT_EQ(record.Get(Field::activatesFirst), 1);
  EXPECT_EQ(record.Get(Field::firstZeroPoint), 5);  // of the ReLU's input
  EXPECT_EQ(record.Get(Field::exchanged), 1);
  EXPECT_EQ(record.Get(Field::activationZeroPoint), 20);  // of the sum's other operand
  EXPECT_EQ(record.Get(Field::secondZeroPoint), 10);      // of the ReLU's result
}

TEST_F(CommandEncoderTest, RefusesAndLogsValuesThatDontFitTheirField) {
  auto& layer = Make<qir::ReLULayer>("i8s[1,4,4,16] -> i8s[1,4,4,16]");
  Encode({&layer});
  // This number goes into the field inputSkipChannels, which has 4 bits.
  commands->begin()->input().leadingChannels = 16;
  host::TakeLogTexts();  // discards the messages so far
  std::vector<CommandRecord> records(1);
  EXPECT_FALSE(EncodeCommands(*commands, filters, records));
  EXPECT_THAT(host::TakeLogTexts(), testing::Contains(testing::HasSubstr("inputSkipChannels")));
}

// Encodes an example of every kind of command, and compares the names and values of its fields with
// those in Commands.txt.
TEST_F(CommandEncoderTest, EncodesEveryKind) {
  using namespace qir;  // NOLINT: many of its layers
  std::stringstream text;
  const auto add = [&](const char* name, Layer& layer) {
    text << "== " << name << "\n";
    for (const auto& record : Encode({&layer})) text << record.ToText() << "\n";
  };
  const std::string oneOperand = "u8a[1,8,8,16]*0.5+128 -> u8a[1,8,8,16]*0.25+10";
  const std::string twoOperands =
      "u8a[1,8,8,16]*0.5+128 u8a[1,8,8,16]*0.25+3 -> u8a[1,8,8,16]*1+10";
  const std::string halfPrecision = "f16[1,8,8,16] -> f16[1,8,8,16]";
  auto& conv = Make<Conv2DLayer>("f16[1,8,8,4] f16[32,3,3,4] f16[32] -> f16[1,4,4,32]");
  conv.stride = {2, 2};
  conv.padding = {1, 1, 1, 1};
  add("Conv2D, stride 2, halves", conv);
  auto& dilated = Make<Conv2DLayer>("i8s[1,8,8,16] i8s[16,3,3,16] i32s[16] -> i8s[1,8,8,16]");
  dilated.dilationRate = {2, 2};
  dilated.padding = {2, 2, 2, 2};
  add("Conv2D, dilation 2", dilated);
  auto& large =
      Make<Conv2DLayer>("i8s[1,66,66,256] i8s[512,3,3,256] i32s[512] -> i8s[1,64,64,512]");
  add("Conv2D, tiles of the image and of the filter", large);
  add("DepthwiseConv2D, tiles of two sizes",
      Make<DepthwiseConv2DLayer>(
          "u8a[1,62,62,40]*1+128 u8a[1,3,3,40]*1+7 i32s[40] -> u8a[1,60,60,40]"));
  add("FullyConnected, 4 rows",
      Make<FullyConnectedLayer>("f16[4,32] f16[64,32] f16[64] -> f16[4,64]"));
  add("MaxPool2D", Make<MaxPool2DLayer>("i8a[1,8,8,16]*1+-3 -> i8a[1,4,4,16]*1+-3", NNSize{2, 2},
                                        NNSize{2, 2}, NNPadding{}));
  add("AvgPool2D over the image", Make<AvgPool2DLayer>("u8a[1,16,16,16]*1+3 -> u8a[1,1,1,16]*1+3",
                                                       NNSize{16, 16}, NNSize{1, 1}, NNPadding{}));
  add("Resize", Make<ResizeLayer>("f16[1,4,4,16] -> f16[1,8,8,16]"));
  add("Add", Make<ElementWiseAddLayer>(twoOperands));
  add("Mul", Make<ElementWiseMulLayer>(twoOperands));
  add("ChannelWiseMul, a table",
      Make<ChannelWiseMulLayer>("f16[1,8,8,4] f16{1,2,3,4} -> f16[1,8,8,4]"));
  add("ChannelWiseMul, a tensor", Make<ChannelWiseMulLayer>("f16[1,8,8,4] f16[4] -> f16[1,8,8,4]"));
  add("ReLU6", Make<ReLU6Layer>(oneOperand));
  add("Sigmoid", Make<SigmoidLayer>(oneOperand));
  add("Sigmoid, halves", Make<SigmoidLayer>(halfPrecision));
  add("PReLU, one slope", Make<PReluLayer>("i16s[1,8,8,16] i16s{1}*0.25 -> i16s[1,8,8,16]"));
  add("DepthToSpace", Make<DepthToSpaceLayer>("f16[1,4,4,16] -> f16[1,8,8,4]", 2));
  add("Transpose", Make<TransposeLayer>("f16[1,8,4,16] i32{0,2,1,3} -> f16[1,4,8,16]"));

  test::ExpectText(text.str(), QUIREN_TEST_DATA "/Commands.txt");
}

}  // namespace
}  // namespace quiren::zuna::V1_X
