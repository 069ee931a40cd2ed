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
  // Creates an operation that gives a table of `entries` numbers.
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

  // Lets the table serve a convolution, which has only what the table asks for.
  void Convolve(Operation* table, ConvMode mode, uint8_t accumulatorShift = 0) {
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

  // Returns the constant. It must fill its buffer, whatever was there before, and end there.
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

TEST_F(TablesTest, PixelsOfConstantsAreFilledUpToSixteenBytes) {
  const auto constant = Create<ConstTensorOp>(
      qir::ShapeType::get(context.get(), {DataType::Int8Symmetric, {1, 2, 3, 5}}),
      qir::DataCopyAttr::get(context.get(), std::vector<uint8_t>(30, 7)));
  std::vector<uint8_t> expected(96);
  for (size_t pixel = 0; pixel < 6; ++pixel) std::fill_n(&expected[pixel * 16], 5, 7);
  EXPECT_EQ(Read<uint8_t>(constant), expected);
}

// A table has 256 results of a function. For 16-bit numbers, the upper half of an entry is the
// difference to the next one.
TEST_F(TablesTest, LookupTablesHaveTheResultsOfAFunction) {
  const auto look = [&](ActLutMode mode, const Shape& from, const Shape& to, size_t i) {
    return Read<uint32_t>(CreateTable<ActLutConstOp>(256, ActLutModeAttr::get(context.get(), mode),
                                                     Type(from), Type(to)))
        .at(i);
  };
  EXPECT_EQ(look(ActLutMode::Sigmoid, {DataType::UInt8Asymmetric, {8}, 1.0f / 16, 128},
                 {DataType::Int8Asymmetric, {8}, 1.0f / 256, -128}, 128),
            0);
  const Shape wide(DataType::Int16Symmetric, {8}, 0x1p-10f);
  EXPECT_EQ(look(ActLutMode::Recip, wide, wide, 128), 32767);
  EXPECT_EQ(look(ActLutMode::Recip, wide, wide, 129), 4096u | uint32_t(-2048) << 16);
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
    return CreateTable<Op>(2, Type(half), Type(filter), Type(half), Type(half));
  };
  EXPECT_THAT(Read<uint32_t>(create(std::type_identity<ConvRquMulConstOp>())),
              ElementsAre(0x51EB8500, 0x66666680));
  EXPECT_THAT(Read<uint8_t>(create(std::type_identity<ConvRquShiftConstOp>())), ElementsAre(7, 4));
  EXPECT_EQ(
      quiren::zuna::GetSumsFactor(quiren::compiler::TargetId::ZUNA_3_0, {half, filter, half}, 0)
          .exponent,
      27);
  // The bias is added before the sum is multiplied by the filter's scale, so it is divided by that.
  EXPECT_THAT(Read<float>(CreateTable<ConvAddConstOp>(2, Mode(ConvMode::Conv), Data<int8_t>({}),
                                                      Data<float>({0.5f, 0.5f}), Type(filter),
                                                      Type(half), Type(half))),
              ElementsAre(testing::FloatEq(50), testing::FloatEq(5)));
}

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

// The convolution has two phases, each with filters for 17 outputs. In the tables each phase has a
// row, which is filled up to 32 entries.
TEST_F(TablesTest, TablesOfTransposedConvolutionsHaveARowForEachPhase) {
  const Shape byte(DataType::UInt8Asymmetric, {1, 1, 1, 1}, 1, 10);
  const Shape filter(DataType::UInt8Asymmetric, {34, 1, 1, 1}, 1, 3);
  std::vector<uint8_t> weights(34, 4);
  std::fill_n(weights.begin() + 17, 17, 5);
  const std::vector<uint8_t> bias(4 * 17, 0);
  const auto table = CreateTable<ConvAddConstOp>(
      17, Mode(ConvMode::TnpsConv), qir::DataCopyAttr::get(context.get(), weights),
      qir::DataCopyAttr::get(context.get(), bias), Type(filter), Type(byte), Type(byte));
  std::vector<int32_t> expected(64);
  std::fill_n(expected.begin(), 17, -10);
  std::fill_n(expected.begin() + 32, 17, -20);
  EXPECT_EQ(Read<int32_t>(table), expected);

  const auto shifts =
      CreateTable<ConvRquShiftConstOp>(17, Type(byte), Type(filter), Type(byte), Type(byte));
  EXPECT_EQ(Read<uint8_t>(shifts).size(), 17);
  Convolve(shifts, ConvMode::TnpsConv, 3);
  const auto rows = Read<int8_t>(shifts);
  ASSERT_EQ(rows.size(), 64);
  EXPECT_EQ(rows[0], -1 - 3);  // a factor of 1 has a shift of -1, and the sums are shifted by 3
  EXPECT_EQ(rows[17], 0);
  EXPECT_EQ(rows[32 + 16], -4);
}

// The network computes the filter, and the accelerator subtracts the sum of its weights by itself.
// The table adds the bias and, for each weight, the product of both zero points.
TEST_F(TablesTest, AddendsOfAComputedFilterHaveTheZeroPoints) {
  const Shape byte(DataType::UInt8Asymmetric, {1, 2, 2, 3}, 1, 10);
  const Shape filter(DataType::UInt8Asymmetric, {1, 2, 2, 3}, 1, 5);
  const auto add = [&](ConvMode mode, uint32_t outputs, qir::BytesAttr bias) {
    return Read<int32_t>(
        CreateTable<ConvAddOp>(outputs, Mode(mode), bias, Type(filter), Type(byte), Type(byte)));
  };
  EXPECT_THAT(add(ConvMode::Conv, 1, Data({7})), ElementsAre(7 + 12 * 50));
  EXPECT_THAT(add(ConvMode::Dw, 3, Data({1, 2, 3})), ElementsAre(201, 202, 203));
}

// The table has the two slopes of a PReLU. For integers it has multipliers and shifts, for floats
// numbers in half precision.
TEST_F(TablesTest, SlopesAreFilledUpToSixteen) {
  const Shape wide(DataType::Int16Symmetric, {1, 1, 1, 2}), half(DataType::Float16, {1, 1, 1, 2});
  const auto create = [&](auto type, const Shape& result) {
    using Op = typename decltype(type)::type;
    return CreateTable<Op>(2, Type(result), Type({DataType::Float32, {2}}), Data({0.75f, 0.0f}),
                           Type(result));
  };
  const auto multipliers = Read<int32_t>(create(std::type_identity<PreluMulConstOp>(), wide));
  EXPECT_EQ(multipliers.size(), 16);
  EXPECT_EQ(multipliers[0], 3 << 29);
  EXPECT_EQ(Read<uint8_t>(create(std::type_identity<PreluShiftConstOp>(), wide))[0], 12);
  EXPECT_EQ(Read<uint16_t>(create(std::type_identity<PreluMulConstOp>(), half))[0],
            quiren::Float16::FromFloat(0.75f));
}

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
