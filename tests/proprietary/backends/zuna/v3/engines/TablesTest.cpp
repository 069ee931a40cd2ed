#include <gmock/gmock.h>

#include <cstring>

#include "proprietary/backends/zuna/v3/dialect/Queries.h"
#include "proprietary/backends/zuna/weights/ConvolutionTables.h"
#include "qir/Float16.h"
#include "qir/mlir/Dialect.h"

namespace mlir::zuna::V3_0 {
namespace {

using quiren::qir::DataType;
using quiren::qir::QuantInfo;
using quiren::qir::Shape;
using testing::ElementsAre;

class TablesTest : public testing::Test {
 protected:
  TablesTest() : context(quiren::qir::MakeContext()), builder(context.get()) {
    LoadZunaDialects(*context);
    module = ModuleOp::create(builder.getUnknownLoc());
    builder.setInsertionPointToEnd(module->getBody());
  }

  template <typename Op, typename... Arguments>
  Op Create(Arguments&&... arguments) {
    return builder.create<Op>(builder.getUnknownLoc(), std::forward<Arguments>(arguments)...);
  }
  // Creates an operation that gives a table of `entries` numbers. `arguments` are its attributes:
  //   ConvAddConstOp: mode, filter, bias, and the types of the filter, the input and the result
  //   ConvAddOp: the same without the filter, which isn't constant
  //   ConvRqu...ConstOp: the types of the input, the filter, the bias and the result
  //   Prelu...ConstOp: the types of the input and the slopes, the slopes, the type of the result
  //   ActLutConstOp: the function, and the types of its input and its result
  template <typename Op, typename... Arguments>
  Op CreateTable(uint32_t entries, Arguments&&... arguments) {
    return Create<Op>(qir::ShapeType::get(context.get(), {DataType::Int32, {entries}}),
                      std::forward<Arguments>(arguments)...);
  }
  TypeAttr Type(const Shape& shape) {
    return TypeAttr::get(qir::ShapeType::get(context.get(), shape));
  }
  template <typename T>
  qir::BytesAttr Data(std::initializer_list<T> values) {
    return qir::DataCopyAttr::get(context.get(), {reinterpret_cast<const uint8_t*>(values.begin()),
                                                  values.size() * sizeof(T)});
  }
  ConvModeAttr Mode(ConvMode mode) { return ConvModeAttr::get(context.get(), mode); }

  // Creates a convolution that uses `table`, since some tables depend on the mode and the
  // accumulator shift of their convolution. All its other attributes and operands are placeholders.
  void UseInConvolution(Operation* table, ConvMode mode, uint8_t accumulatorShift = 0) {
    const auto value = table->getResult(0);
    const auto tables =
        Create<CfldConvTablesOp>(value, value, Value(), Value(), Value()).getResult();
    ConvOp convolution = Create<ConvOp>(
        tables, tables, tables, Mode(mode), qir::NNSizeAttr::get(context.get(), {1, 1}),
        qir::NNPaddingAttr::get(context.get(), {}), qir::NNSizeAttr::get(context.get(), {1, 1}),
        Conv3DInfo(), Type({}), Type({}));
    convolution->setAttr(annotations::Acc40BitShiftLength,
                         builder.getI32IntegerAttr(accumulatorShift));
  }

  // Returns the contents of `constant`. Also expects that these fill the whole buffer, whatever was
  // there before, and that nothing is written behind the buffer.
  template <typename T>
  std::vector<T> Read(DramBufferInterface constant) {
    const auto fill = constant.getConstantData();
    const uint64_t size = constant.getBufferSize();
    std::vector<uint8_t> first(size + 1, 0xFF), second(size + 1, 0x5A);
    fill(first.data(), size);
    fill(second.data(), size);
    EXPECT_EQ(first.back(), 0xFF);
    first.pop_back();
    second.pop_back();
    EXPECT_EQ(first, second);
    std::vector<T> values(size / sizeof(T));
    std::memcpy(values.data(), first.data(), size);
    return values;
  }

  std::unique_ptr<MLIRContext> context;
  OpBuilder builder;
  OwningOpRef<ModuleOp> module;
};

// The constant has 2 x 3 pixels with 5 channels of one byte. In memory, 11 zeros follow each pixel.
TEST_F(TablesTest, PixelsOfConstantsAreFilledUpToSixteenBytes) {
  const auto constant = Create<ConstTensorOp>(
      qir::ShapeType::get(context.get(), {DataType::Int8Symmetric, {1, 2, 3, 5}}),
      qir::DataCopyAttr::get(context.get(), std::vector<uint8_t>(6 * 5, 7)));
  std::vector<uint8_t> expected(6 * 16);
  for (size_t pixel = 0; pixel < 6; ++pixel) std::fill_n(&expected[pixel * 16], 5, 7);
  EXPECT_EQ(Read<uint8_t>(constant), expected);
}

// A table has the results of a function for 256 inputs: for all 8-bit integers, or for every 256th
// 16-bit integer. With these types, it begins with the lowest input. The entries for 16-bit
// integers have a result in their lower half. Their upper half is the difference to the next
// result, since the engine interpolates.
TEST_F(TablesTest, LookupTablesHaveTheResultsOfAFunction) {
  // Returns entry `i` of the table for a function with an input and a result of these types.
  const auto getEntry = [&](ActLutMode mode, const Shape& from, const Shape& to, size_t i) {
    return Read<uint32_t>(CreateTable<ActLutConstOp>(256, ActLutModeAttr::get(context.get(), mode),
                                                     Type(from), Type(to)))
        .at(i);
  };

  // Entry 128 is for the integer 128, which is the zero point of the input and stands for 0. The
  // sigmoid of 0 is 0.5, or 128 steps of 1/256. With the zero point -128, it is stored as 0.
  EXPECT_EQ(getEntry(ActLutMode::Sigmoid, {DataType::UInt8Asymmetric, {8}, 1.0f / 16, 128},
                     {DataType::Int8Asymmetric, {8}, 1.0f / 256, -128}, 128),
            0);

  // Here, too, entry 128 is for the input 0. 1 / 0 becomes the largest integer, and the difference
  // is 0, so that the engine doesn't interpolate there.
  const Shape wide(DataType::Int16Symmetric, {8}, 0x1p-10f);
  EXPECT_EQ(getEntry(ActLutMode::Recip, wide, wide, 128), 32767);
  // Entry 129 is for the integer 256, which stands for 0.25. The result 4 is stored as 4096. The
  // next entry is for 0.5, and has the result 2, which is less by 2048.
  EXPECT_EQ(getEntry(ActLutMode::Recip, wide, wide, 129), 4096u | uint32_t(-2048) << 16);
}

// The filter has two outputs with different scales. The engine multiplies the sums of each output
// by its scale, as a multiplier and a shift.
TEST_F(TablesTest, HalfPrecisionTimesAnInt8FilterHasAFactorForEachOutput) {
  const float scales[] = {0.01f, 0.1f};
  const int32_t zeroPoints[] = {0, 0};
  const Shape half(DataType::Float16, {1, 1, 1, 2});
  const Shape filter(DataType::Int8Symmetric, {2, 1, 1, 2}, QuantInfo(scales, zeroPoints));
  const auto create = [&](auto type) {
    using Op = typename decltype(type)::type;
    return CreateTable<Op>(/*entries=*/2, Type(half), Type(filter), Type(half), Type(half));
  };

  // The scales are 0.64 * 2^-6 and 0.8 * 2^-3. The multipliers are 0.64 * 2^31 and 0.8 * 2^31,
  // rounded to the 24 bits of a float.
  EXPECT_THAT(Read<uint32_t>(create(std::type_identity<ConvRquMulConstOp>())),
              ElementsAre(0x51EB8500, 0x66666680));
  // The accelerator first multiplies these sums by 2^-7, which is a shift of 7 bits to the right.
  // The second scale has an exponent that is larger by 3, so its output is shifted by 3 bits less.
  EXPECT_THAT(Read<uint8_t>(create(std::type_identity<ConvRquShiftConstOp>())), ElementsAre(7, 4));
  // A command also has an exponent, but only that of the first output. The shifts above are right
  // for this exponent. TwoStageRequantMultiplier explains how it is encoded.
  EXPECT_EQ(
      quiren::zuna::GetSumsFactor(quiren::compiler::TargetId::ZUNA_3_0, {half, filter, half}, 0)
          .exponent,
      27);

  // The bias is added before the sum is multiplied by the filter's scale, so it is divided by that:
  // 0.5 / 0.01 and 0.5 / 0.1.
  EXPECT_THAT(Read<float>(CreateTable<ConvAddConstOp>(2, Mode(ConvMode::Conv), Data<int8_t>({}),
                                                      Data<float>({0.5f, 0.5f}), Type(filter),
                                                      Type(half), Type(half))),
              ElementsAre(testing::FloatEq(50), testing::FloatEq(5)));
}

// The bias of a network can have 32-bit floats or half precision. The table has 32-bit floats in
// both cases.
TEST_F(TablesTest, HalfPrecisionHasABiasOfFloats) {
  const Shape half(DataType::Float16, {1, 1, 1, 1});
  const auto add = [&](qir::BytesAttr bias) {
    return Read<uint32_t>(CreateTable<ConvAddConstOp>(1, Mode(ConvMode::Conv), Data<uint16_t>({0}),
                                                      bias, Type(half), Type(half), Type(half)));
  };
  constexpr uint32_t kBits = 0x3FC00000;  // of 1.5 as a float
  EXPECT_THAT(add(Data({1.5f})), ElementsAre(kBits));
  EXPECT_THAT(add(Data({quiren::Float16::FromFloat(1.5f)})), ElementsAre(kBits));
}

// The convolution has two phases, each with a filter for 17 outputs. In its tables, each phase has
// a row of 17 entries, which is filled up with zeros to a multiple of 16, that is, 32.
TEST_F(TablesTest, TablesOfTransposedConvolutionsHaveARowForEachPhase) {
  const Shape byte(DataType::UInt8Asymmetric, {1, 1, 1, 1}, /*scale=*/1, /*zeroPoint=*/10);
  const Shape filter(DataType::UInt8Asymmetric, {2 * 17, 1, 1, 1}, /*scale=*/1, /*zeroPoint=*/3);
  // Each output has a single weight: 4 in the first phase, and 5 in the second one.
  std::vector<uint8_t> weights(2 * 17, 4);
  std::fill_n(weights.begin() + 17, 17, 5);
  const std::vector<uint8_t> bias(sizeof(int32_t) * 17, 0);
  const auto table = CreateTable<ConvAddConstOp>(
      17, Mode(ConvMode::TnpsConv), qir::DataCopyAttr::get(context.get(), weights),
      qir::DataCopyAttr::get(context.get(), bias), Type(filter), Type(byte), Type(byte));

  // The bias is 0, so the table only makes up for the input's zero point, 10. Each entry is this
  // zero point times the weight without its own zero point, 3, and negative.
  std::vector<int32_t> expected(2 * 32);
  std::fill_n(expected.begin(), 17, -10 * (4 - 3));
  std::fill_n(expected.begin() + 32, 17, -10 * (5 - 3));
  EXPECT_EQ(Read<int32_t>(table), expected);

  // The table of shifts has a single row until a transposed convolution uses it.
  const auto shifts =
      CreateTable<ConvRquShiftConstOp>(17, Type(byte), Type(filter), Type(byte), Type(byte));
  EXPECT_EQ(Read<uint8_t>(shifts).size(), 17);
  UseInConvolution(shifts, ConvMode::TnpsConv, /*accumulatorShift=*/3);
  const auto rows = Read<int8_t>(shifts);
  ASSERT_EQ(rows.size(), 2 * 32);
  EXPECT_EQ(rows[0], -1 - 3);    // a factor of 1 has a shift of -1, and the sums are shifted by 3
  EXPECT_EQ(rows[17], 0);        // the first entry behind the 17 outputs
  EXPECT_EQ(rows[32 + 16], -4);  // the last output of the second phase
}

// A convolution adds the entries of this table to its sums. An entry has the bias and what makes up
// for the input's zero point. Here the network computes the filter, so the weights aren't known
// yet, and the accelerator makes up for the part that depends on them. The table only has the bias
// and, for each weight of the output, the product of both zero points.
TEST_F(TablesTest, AddendsOfAComputedFilterHaveTheZeroPoints) {
  const Shape byte(DataType::UInt8Asymmetric, {1, 2, 2, 3}, /*scale=*/1, /*zeroPoint=*/10);
  const Shape filter(DataType::UInt8Asymmetric, {1, 2, 2, 3}, /*scale=*/1, /*zeroPoint=*/5);
  constexpr int32_t kZeroPoints = 10 * 5;
  const auto add = [&](ConvMode mode, uint32_t outputs, qir::BytesAttr bias) {
    return Read<int32_t>(
        CreateTable<ConvAddOp>(outputs, Mode(mode), bias, Type(filter), Type(byte), Type(byte)));
  };
  // The only output has all 2 * 2 * 3 weights.
  EXPECT_THAT(add(ConvMode::Conv, /*outputs=*/1, Data({7})), ElementsAre(7 + 12 * kZeroPoints));
  // In a depthwise convolution, each of the three outputs has 2 * 2 weights.
  EXPECT_THAT(add(ConvMode::Dw, /*outputs=*/3, Data({1, 2, 3})),
              ElementsAre(1 + 4 * kZeroPoints, 2 + 4 * kZeroPoints, 3 + 4 * kZeroPoints));
}

// A PReLU has a slope for each of its two channels, 0.75 and 0. For integers, a slope becomes a
// multiplier and a shift, which have a table each. For floats, there is one table, in half
// precision. Tables are filled up to 16 entries.
TEST_F(TablesTest, SlopesAreFilledUpToSixteen) {
  const Shape wide(DataType::Int16Symmetric, {1, 1, 1, 2}), half(DataType::Float16, {1, 1, 1, 2});
  const auto create = [&](auto type, const Shape& result) {
    using Op = typename decltype(type)::type;
    return CreateTable<Op>(2, Type(result), Type({DataType::Float32, {2}}), Data({0.75f, 0.0f}),
                           Type(result));
  };
  const auto multipliers = Read<int32_t>(create(std::type_identity<PreluMulConstOp>(), wide));
  EXPECT_EQ(multipliers.size(), 16);
  // 0.75 is 0.75 * 2^31, shifted to the right by 31 bits. For 16-bit results, the accelerator
  // always shifts by 19 bits, so the table only has the other 12.
  EXPECT_EQ(multipliers[0], 3 << 29);
  EXPECT_EQ(Read<uint8_t>(create(std::type_identity<PreluShiftConstOp>(), wide))[0], 31 - 19);
  EXPECT_EQ(Read<uint16_t>(create(std::type_identity<PreluMulConstOp>(), half))[0],
            quiren::Float16::FromFloat(0.75f));
}

// The accelerator doesn't support 64-bit integers, and looks up activations only for integers. So
// there is no function that would write the data of these two constants.
TEST_F(TablesTest, TypesWithoutATableHaveNoData) {
  const Shape large(DataType::Int64, {1}), half(DataType::Float16, {1});
  EXPECT_FALSE(Create<ConstTensorOp>(qir::ShapeType::get(context.get(), large), Data<int64_t>({1}))
                   .getConstantData());
  EXPECT_FALSE(CreateTable<ActLutConstOp>(256, ActLutModeAttr::get(context.get(), ActLutMode::Exp),
                                          Type(half), Type(half))
                   .getConstantData());
}

}  // namespace
}  // namespace mlir::zuna::V3_0
