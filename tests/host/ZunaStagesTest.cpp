// The stages of a command on the simulator of ZUNA 1.5 to 2.1, each by itself: element-wise
// operations, activations, pools and rearrangements. Expected numbers are computed by hand.

#include "host/zuna/PackedFilter.h"
#include "tests/host/ZunaCommands.h"

namespace quiren::host::zuna {
namespace {

using testing::ElementsAre;
using testing::ElementsAreArray;
using testing::HasSubstr;
using testing::ThrowsMessage;
using zuna1::Activation;
using zuna1::Function;
using zuna1::PoolFunction;
using zuna1::Rearrangement;
using enum zuna1::Field;

using ZunaFunctions = SimulatorTest;
using ZunaPools = SimulatorTest;
using ZunaRearranging = SimulatorTest;

// Returns a number as a field holds it in half precision.
int64_t ToHalfBits(float half) { return Float16::FromFloat(half); }

TEST_F(ZunaFunctions, CombineIntegers) {
  // With their zero points 100 and 50 subtracted, the operands 180 and 110 are 80 and 60. Sums and
  // differences take half of the second one, and products are divided by 256. The result has the
  // zero point 140. The table of addends holds 5, shifted to the left by firstShift.
  const Fields common = {
      {firstMultiplier, 1 << 20}, {firstShift, 9},       {secondMultiplier, 1 << 20},
      {secondShift, 1},           {firstZeroPoint, 100}, {secondZeroPoint, 50},
      {functionZeroPoint, 140},   {hasAddends, 1},       {addendsAddress, Put<int32_t>({5 << 9})}};
  const struct {
    Function function;
    Fields fields;
    float result;
  } kCases[] = {
      {Function::kAddTable, {}, 140 + 80 + 5},
      {Function::kMultiplyTable, {}, 140 + 19},             // 80 * 60 / 256 = 18.75
      {Function::kMultiplyAddTable, {}, 140 + 24},          // 18.75 + 5
      {Function::kAbs, {{firstZeroPoint, 200}}, 140 + 20},  // |180 - 200|
      {Function::kAdd, {}, 140 + 80 + 30},
      {Function::kSubtract, {}, 140 + 80 - 30},
      {Function::kSubtractFrom, {}, 140 + 30 - 80},
      // The first operand is 110 - 100 here, and the second one 180 - 50.
      {Function::kSubtract, {{exchanged, 1}}, 140 + 10 - 65},
      {Function::kMultiply, {}, 140 + 19},  // 18.75
      {Function::kLarger, {}, 140 + 80},
      // With hasOneScale, both operands have the zero point 100, so they are 80 and 10.
      {Function::kLarger, {{hasOneScale, 1}, {exchanged, 1}}, 140 + 80},
      {Function::kSmaller, {}, 140 + 60},
      {Function::kSmaller, {{hasOneScale, 1}}, 140 + 10},
      {Function::kNegate, {}, 140 - 80},
      {Function::kSquare, {}, 255},  // 80 * 80, which isn't divided, is too large for UInt8
  };
  const Tensor a = MakeTensor(kUInt8, {}, {180}), b = MakeTensor(kUInt8, {}, {110});
  for (const auto& [function, fields, result] : kCases) {
    zuna1::CommandRecord record = MakeRecord(common);
    Set(record, {{Field::function, function}});
    Set(record, fields);
    EXPECT_THAT(ApplyElementWise(Command(record, memory), a, &b, kUInt8).values,
                ElementsAre(result))
        << record.ToText();
  }
}

// When ZUNA scales numbers, it shifts them further to the right than the command says. For 16-bit
// numbers, that is by 19 more bits, and by 31 for products of two operands.
TEST_F(ZunaFunctions, The16BitOperationsHaveTheirOwnShifts) {
  const Tensor a = MakeTensor(kInt16, {1, 1, 1, 2}, {1000, -3}),
               b = MakeTensor(kInt16, {1, 1, 1, 2}, {-500, 1});
  zuna1::CommandRecord record = MakeRecord({{function, Function::kAdd},
                                            {firstMultiplier, 1 << 20},
                                            {firstShift, 2},
                                            {secondMultiplier, 1 << 19}});
  // The operands are multiplied by 2^(20 - 2 - 19) = 1/2 and 2^(19 - 2 - 19) = 1/4.
  EXPECT_THAT(ApplyElementWise(Command(record, memory), a, &b, kInt16).values,
              ElementsAre(500 - 125, -1))  // -1.5 + 0.25
      << "shifted by 19 and 2";
  // The products -500000 and -3 are multiplied by 2^(20 - 2 - 31) = 1/8192.
  Set(record, {{function, Function::kMultiply}});
  EXPECT_THAT(ApplyElementWise(Command(record, memory), a, &b, kInt16).values, ElementsAre(-61, 0))
      << "shifted by 31 and 2";
}

TEST_F(ZunaFunctions, CombineHalfPrecisionNumbersWithoutScaling) {
  const Tensor a = MakeTensor(kHalf, {1, 1, 2, 2}, {1, 2, 3, 60000}),
               b = MakeTensor(kHalf, {1, 1, 1, 2}, {0.5, 10000});
  // 2 + 10000 is rounded to 10000: half precision can't represent 10002.
  const zuna1::CommandRecord record = MakeRecord({{function, Function::kAdd}});
  EXPECT_THAT(ApplyElementWise(Command(record, memory), a, &b, kHalf).values,
              ElementsAre(1.5, 10000, 3.5, 65504))
      << "b has a value for each channel; the results are at most 65504";
}

TEST_F(ZunaFunctions, ActivateIntegers) {
  // The input has the zero point -10, and the result 5. The fields for multipliers and shifts stand
  // for the factor 2^(12 - 2 - 11) = 1/2, and 2^(11 - 3 - 11) = 1/8 for negative numbers.
  const Tensor x = MakeTensor(kInt8, {1, 1, 1, 4}, {-100, -9, 20, 100});
  const Fields common = {{activatesFirst, 1},
                         {firstZeroPoint, 0xF6},  // -10
                         {activationZeroPoint, 5},
                         {activationMultiplier, 1 << 12},
                         {activationShift, 2},
                         {negativeMultiplier, 1 << 11},
                         {negativeShift, 3},
                         {low, 0xFFF6},  // -10
                         {high, 60},
                         {rescalesClamped, 1}};

  // A clamp to -10 ... 60.
  zuna1::CommandRecord record = MakeRecord(common);
  Set(record, {{activation, Activation::kClampReLU1}});
  EXPECT_THAT(Activate(Command(record, memory), x, kInt8).values, ElementsAre(5, 6, 20, 40))
      << "half the distance from -10, rounded away from 0";

  // A PReLU with one slope for all channels.
  Set(record, {{activation, Activation::kPReLU}});
  EXPECT_THAT(Activate(Command(record, memory), x, kInt8).values, ElementsAre(-6, 6, 20, 60))
      << "numbers below the zero point are divided by 8";

  // A PReLU with a slope for each channel: 1/2, -2, 0 and 0. Each channel is -20, which is -10
  // without the zero point.
  Set(record, {{perChannelSlopes, 1},
               {hasSlopes, 1},
               {hasSlopeShifts, 1},
               {inputSkipChannels, 2},
               {slopesAddress, Put<int32_t>({0, 0, 1 << 11, -1 << 11, 0, 0})},
               {slopeShiftsAddress, Put<int8_t>({0, 0, 1, -1, 0, 0})}});
  const Tensor below = MakeTensor(kInt8, {1, 1, 1, 4}, {-20, -20, -20, -20});
  EXPECT_THAT(Activate(Command(record, memory), below, kInt8).values, ElementsAre(0, 25, 5, 5))
      << "the tables begin with two entries for skipped channels";
}

// Half precision needs no lookup table. The clamp has the bounds -0.5 and 2. Below 0, the PReLU
// computes 0.25 * x, and the ELU 0.25 * (exp(x) - 1).
TEST_F(ZunaFunctions, ActivateHalfPrecisionNumbers) {
  const Tensor x = MakeTensor(kHalf, {1, 1, 1, 3}, {-1, 0, 4});
  const struct {
    Activation activation;
    std::vector<float> results;
  } kCases[] = {
      {Activation::kSigmoid, {0.26894f, 0.5, 0.98201f}},
      {Activation::kTanh, {-0.76159f, 0, 0.99933f}},
      {Activation::kExp, {0.36788f, 1, 54.598f}},
      {Activation::kClampReLU1, {-0.5, 0, 2}},
      {Activation::kReLU, {0, 0, 4}},
      {Activation::kPReLU, {-0.25, 0, 4}},
      {Activation::kElu, {-0.15803f, 0, 4}},
      {Activation::kReciprocal, {-1, 65504, 0.25}},  // 65504, the largest number, stands for 1 / 0
  };
  for (const auto& [activation, results] : kCases) {
    const zuna1::CommandRecord record = MakeRecord({{Field::activation, activation},
                                                    {low, ToHalfBits(-0.5)},
                                                    {high, ToHalfBits(2)},
                                                    {negativeMultiplier, ToHalfBits(0.25)}});
    EXPECT_THAT(Activate(Command(record, memory), x, kHalf).values,
                testing::Pointwise(testing::FloatNear(0.02f), results))
        << record.ToText();
  }
}

TEST_F(ZunaFunctions, LookUpIntegersInATable) {
  // For 8-bit numbers, the table has an entry for each number. Entry i is 255 - i here.
  std::vector<uint32_t> table(256);
  for (int i = 0; i < 256; ++i) table[i] = 255 - i;
  zuna1::CommandRecord record =
      MakeRecord({{activation, Activation::kSigmoid}, {hasLookup, 1}, {lookupAddress, Put(table)}});
  const auto lookUp = [&](Type type, std::vector<float> values, Type result) {
    const Extents extents = {1, 1, 1, static_cast<uint32_t>(values.size())};
    return Activate(Command(record, memory), MakeTensor(type, extents, values), result).values;
  };
  EXPECT_THAT(lookUp(kUInt8, {0, 255, 30}, kUInt8), ElementsAre(255, 0, 225));
  const Type asymmetric = {zuna1::DataClass::kAsymmetric8, true};
  EXPECT_THAT(lookUp(asymmetric, {0, -1, -128}, kInt8), ElementsAre(-1, 0, 127))
      << "asymmetric types use the stored byte as the index";
  EXPECT_THAT(lookUp(kInt8, {-128, 127}, kUInt8), ElementsAre(255, 0))
      << "the table of a symmetric type begins with -128";

  // For 16-bit numbers, the table has an entry for every 256th number, from -32768 on. Each entry
  // holds the value 100 and, in its upper half, the step -50 to the next one. The last one has the
  // lowest value and the largest step: -32768 and 32767.
  table = std::vector<uint32_t>(256, 0xFFCE0064);
  table[255] = 0x7FFF8000;
  Set(record, {{lookupAddress, Put(table)}});
  EXPECT_THAT(lookUp(kInt16, {-32768, -32768 + 64, -1, 32640}, kInt16),
              ElementsAre(100, 88, 50, -16385))  // 87.5, 50.2, -16384.5
      << "interpolated between the entries";
}

TEST_F(ZunaPools, IgnoreThePartOfAWindowOutsideOfTheImage) {
  // The windows have 2 x 2 pixels, and begin one row above and one column left of the image. So
  // they hold 11; 12, 13; 14, 17; and 15, 16, 18, 19.
  const Tensor x = MakeTensor(kUInt8, {1, 3, 3, 1},
                              {11, 12, 13,  //
                               14, 15, 16,  //
                               17, 18, 19});
  const Fields window = {{windowWidth, 2},   {windowHeight, 2},  {windowStepX, 2},
                         {windowStepY, 2},   {windowPadLeft, 1}, {windowPadTop, 1},
                         {poolZeroPoint, 10}};
  const struct {
    PoolFunction function;
    std::vector<float> results;
  } kCases[] = {
      {PoolFunction::kAverage, {11, 13, 16, 17}},  // 11, 12.5, 15.5, 17
      {PoolFunction::kLargest, {11, 13, 17, 19}},
      {PoolFunction::kSmallest, {11, 12, 14, 15}},
      // Without the zero point, the windows hold 1; 2, 3; 4, 7; and 5, 6, 8, 9.
      {PoolFunction::kRootMeanSquare, {11, 13, 16, 17}},
  };
  for (const auto& [function, results] : kCases) {
    zuna1::CommandRecord record = MakeRecord(window);
    Set(record, {{poolFunction, function}});
    EXPECT_THAT(Pool(Command(record, memory), x, /*rows=*/2, /*columns=*/2).values,
                ElementsAreArray(results))
        << record.ToText();
  }

  // A third row of windows would lie entirely outside of the image.
  zuna1::CommandRecord record = MakeRecord(window);
  Set(record, {{poolFunction, PoolFunction::kAverage}});
  EXPECT_THAT([&] { Pool(Command(record, memory), x, /*rows=*/3, /*columns=*/2); },
              ThrowsMessage<CommandError>(HasSubstr("windowHeight is 0x2")));
}

TEST_F(ZunaPools, CanCoverTheWholeImage) {
  // Two images with four pixels of two channels. The sums of their channels are 16 and 36 in the
  // first image, and 0 and 4 in the second one. The results are in the same order. 65504, the
  // largest number, stands for 1 / 0.
  const Tensor x = MakeTensor(kHalf, {2, 1, 4, 2},
                              {1, 9, 2, 9, 5, 9, 8, 9,  //
                               0, 1, 0, 1, 0, 1, 0, 1});
  const struct {
    PoolFunction function;
    std::vector<float> results;
  } kCases[] = {
      {PoolFunction::kAverage, {4, 9, 0, 1}},
      {PoolFunction::kLargest, {8, 9, 0, 1}},
      {PoolFunction::kReciprocalSum, {1 / 16.f, 1 / 36.f, 65504, 0.25}},
      {PoolFunction::kReciprocalMean, {0.25, 1 / 9.f, 65504, 1}},
      {PoolFunction::kRootSum, {4, 6, 0, 2}},
      {PoolFunction::kRootMean, {2, 3, 0, 1}},
      {PoolFunction::kReciprocalRootSum, {0.25, 1 / 6.f, 65504, 0.5}},
      {PoolFunction::kReciprocalRootMean, {0.5, 1 / 3.f, 65504, 1}},
  };
  for (const auto& [function, results] : kCases) {
    const zuna1::CommandRecord record =
        MakeRecord({{poolFunction, function},
                    {poolsWholeImage1, 1},
                    {poolsWholeImage2, 1},
                    {poolsWholeImage3, 1},
                    {reciprocalHigh, 1}});  // the upper bits of 2^34 / 4 pixels
    EXPECT_THAT(Pool(Command(record, memory), x, /*rows=*/1, /*columns=*/1).values,
                testing::Pointwise(testing::FloatNear(1e-4f), results))
        << record.ToText();
  }
}

TEST_F(ZunaPools, ResizeImages) {
  const Tensor x = MakeTensor(kUInt8, {1, 2, 3, 1},
                              {0, 30, 60,  //
                               100, 130, 160});
  // Resizes 3 columns to 4, with a scale that is slightly too large, and 2 rows to 3, beginning 1/4
  // row above the image. The fields hold positions and distances in units of 2^-23 pixels.
  const int64_t scale = (3 << 23) / 4 + 5, start = -(1 << 21);
  const Fields places = {{scaleX, scale},
                         {scaleY, 1 << 22},
                         {startY, start & 0xFFFFFFFF},
                         {startYHigh, start >> 32 & 15}};
  const struct {
    PoolFunction function;
    std::vector<float> results;
  } kCases[] = {
      // The results lie at the columns 0, 0.75, 1.5, 2.25 and the rows -0.25, 0.25, 0.75. Positions
      // outside of the image are moved to its edge.
      {PoolFunction::kBilinear, {0, 23, 45, 60, 25, 48, 70, 85, 75, 98, 120, 135}},
      // Takes the rows 0, 0, 1 and the columns 0, 1, 2, 2.
      {PoolFunction::kNearestAligned, {0, 30, 60, 60, 0, 30, 60, 60, 100, 130, 160, 160}},
      // Rounds positions down: takes the rows 0, 0, 0 and the columns 0, 0, 1, 2.
      {PoolFunction::kNearest, {0, 0, 30, 60, 0, 0, 30, 60, 0, 0, 30, 60}},
  };
  for (const auto& [function, results] : kCases) {
    zuna1::CommandRecord record = MakeRecord(places);
    Set(record, {{poolFunction, function}});
    EXPECT_THAT(Pool(Command(record, memory), x, /*rows=*/3, /*columns=*/4).values,
                ElementsAreArray(results))
        << record.ToText();
  }

  // In a damaged command, the convolution before the resize can have a result without pixels.
  zuna1::CommandRecord record = MakeRecord(places);
  Set(record, {{poolFunction, PoolFunction::kBilinear}});
  const Tensor empty = MakeTensor(kHalf, {1, 0, 1, 1}, {});
  EXPECT_THAT([&] { Pool(Command(record, memory), empty, /*rows=*/2, /*columns=*/1); },
              ThrowsMessage<CommandError>(HasSubstr("no pixels")));
}

TEST_F(ZunaRearranging, MovesElementsBetweenChannelsColumnsRowsAndBatches) {
  // Two columns with the channels 0, 1, 2, 3 and 4, 5, 6, 7. Extents are batches, rows, columns and
  // channels.
  const Tensor x = MakeTensor(kInt8, {1, 1, 2, 4}, {0, 1, 2, 3, 4, 5, 6, 7});
  const struct {
    Rearrangement rearrangement;
    int64_t swaps;  // 1 to exchange columns and channels
    Extents output;
    std::vector<float> results;
  } kCases[] = {
      {Rearrangement::kNone, 1, {1, 1, 4, 2}, {0, 4, 1, 5, 2, 6, 3, 7}},
      {Rearrangement::kColumnsIntoChannels, 0, {1, 1, 1, 8}, {0, 1, 2, 3, 4, 5, 6, 7}},
      {Rearrangement::kChannelsIntoPixels, 0, {1, 2, 4, 1}, {0, 1, 4, 5, 2, 3, 6, 7}},
      {Rearrangement::kColumnsIntoBatches, 0, {2, 1, 1, 4}, {0, 1, 2, 3, 4, 5, 6, 7}},
  };
  for (const auto& [rearrangement, swaps, output, results] : kCases) {
    const zuna1::CommandRecord record =
        MakeRecord({{rearranges, rearrangement}, {swapsColumns, swaps}});
    const Command command(record, memory);
    EXPECT_EQ(GetExtentsToRearrange(command, /*batches=*/1, /*channels=*/4, output), x.extents)
        << record.ToText();
    EXPECT_THAT(Rearrange(command, x, output).values, ElementsAreArray(results)) << record.ToText();
  }

  // A damaged command can exchange 2 columns and 2 channels of 2 batches, and say that the result
  // has a single batch with 4 columns. That is as many elements, but the batches must stay apart.
  const zuna1::CommandRecord record = MakeRecord({{swapsColumns, 1}});
  const Extents input =
      GetExtentsToRearrange(Command(record, memory), /*batches=*/2, /*channels=*/2, {1, 1, 4, 2});
  EXPECT_NE(input, (Extents{2, 1, 2, 2})) << "the simulator wouldn't refuse the command";
}

}  // namespace
}  // namespace quiren::host::zuna
