#include <gmock/gmock.h>
#include <malloc.h>
#include <mlir/AsmParser/AsmParser.h>
#include <mlir/IR/BuiltinOps.h>
#include <mlir/IR/Diagnostics.h>
#include <mlir/Parser/Parser.h>

#include "qir/mlir/Attributes.h"
#include "qir/mlir/Dialect.h"
#include "qir/mlir/Types.h"

namespace mlir::qir {
namespace {

namespace core = quiren::qir;
using core::DataType;
using core::QuantInfo;
using core::Shape;

// Returns the text of a type or an attribute.
template <typename T>
std::string Print(T value) {
  std::string text;
  llvm::raw_string_ostream(text) << value;
  return text;
}

class TypesTest : public testing::Test {
 protected:
  // Parses a type or an attribute. Returns it printed again, or the first error.
  std::string Read(StringRef text) {
    std::string firstError;
    ScopedDiagnosticHandler handler(context.get(), [&](Diagnostic& diagnostic) {
      if (firstError.empty()) firstError = diagnostic.str();
    });
    const std::string operation = ("\"qir.NopLayer\"() {it = " + text + "} : () -> ()").str();
    auto module = parseSourceString<ModuleOp>(operation, context.get());
    return module ? Print(module->getBody()->front().getAttr("it")) : firstError;
  }

  std::unique_ptr<MLIRContext> context = core::MakeContext();
};

// Each case has a text to parse, and what is then printed: "" stands for the same text again, and
// some texts give an error.
TEST_F(TypesTest, AreParsedAndPrinted) {
  const std::pair<const char*, const char*> cases[] = {
      // Types. "*x" marks a scalar, and may be left out.
      {"!qir.Float32", ""},
      {"!qir.symmetric.Int8", ""},
      {"!qir.shape<[1x?x0x!qir.Float32]>", ""},
      {"!qir.shape<[*x!qir.Raw]>", ""},
      {"!qir.shape<[!qir.Raw]>", "!qir.shape<[*x!qir.Raw]>"},
      {"!qir.shape<[2x!qir.symmetric.Int16], !qir.qscales<{1.000000e-01, 2.500000e-01}>>", ""},
      {"!qir.shape<[2x!qir.asymmetric.UInt8], !qir.qscales<{0.333333343}>, !qir.qoffsets<{-7, "
       "128}>>",
       ""},
      // MLIR prints some floats as their bits, so these can be parsed, too. 0x41200000 is 10, and
      // 0x7F800000 is infinite. 1.0e39 is too large for a float.
      {"!qir.qscales<{0x4B38850D}>", ""},
      {"!qir.qscales<{0x41200000}>", "!qir.qscales<{1.000000e+01}>"},
      {"!qir.qscales<{0x7F800000}>", "expected finite scale"},
      {"!qir.qscales<{1.0, 1.0e39}>", "expected finite scale"},
      // Of a zero point, here 2^32 + 1, only the lower 32 bits are kept.
      {"!qir.qoffsets<{4294967297}>", "!qir.qoffsets<{1}>"},
      {"!qir.float32", "expected vaild DataType, got: float32"},
      {"!qir.asymmetric.Int9", "expected vaild DataType, got: Int9"},
      // An extent must be less than 2^32 - 1, which stands for a dynamic one.
      {"!qir.shape<[4294967295x!qir.Raw]>", "integer value too large"},
      {"!qir.shape<[4294967296x!qir.Raw]>", "integer value too large"},
      {"!qir.shape<[2xi32]>", "expected qir DataType, got: 'i32'"},
      // Scales must follow a quantised type, and zero points, too, if it is asymmetric.
      {"!qir.shape<[!qir.symmetric.Int8]>", "expected ','"},
      {"!qir.shape<[!qir.symmetric.Int8], !qir.Raw>", "expected qir QuantScales, got: '!qir.Raw'"},
      {"!qir.shape<[!qir.asymmetric.Int8], !qir.qscales<{1.0}>, i8>",
       "expected qir QuantOffsets, got: 'i8'"},

      // Records of a layer's parameters. Their fields can have any order. Those that are left out
      // are 0.
      {"#qir.size<height : 2, width : 4>", ""},
      {"#qir.size<width : 4, height : 2>", "#qir.size<height : 2, width : 4>"},
      {"#qir.size<height : 2, height : 5>", "#qir.size<height : 5, width : 0>"},
      {"#qir.size3d<depth : 1, height : 2, width : 4294967295>", ""},
      {"#qir.cube<height : 1, width : 2, channel : 3>", ""},
      {"#qir.pitch<height : 1, width : 2, channel : 3>", ""},
      {"#qir.padding<top : 1, right : 2, bottom : 3, left : 4>", ""},
      {"#qir.padding3d<front : 1, back : 2, top : 3, right : 4, bottom : 5, left : 6>", ""},
      {"#qir.tesseract<n : 1, height : 2, width : 3, channel : 4>", ""},
      {"#qir.multiplier<height : -2147483648, width : 2, channel : 3>", ""},
      {"#qir.multiplier<width : -1>", "#qir.multiplier<height : 0, width : -1, channel : 0>"},
      {"#qir.multiplier<width : 18446744073709551615>", "integer value too large"},
      {"#qir.size<height : -1, width : 2>", "integer value too large"},
      {"#qir.size<height : 4294967296>", "integer value too large"},
      {"#qir.size<height : x>", "expected integer value"},
      {"#qir.size<depth : 1>", "expected field name, got: depth"},
      {"#qir.sizes<depth : 1>", "expected attribute name, got: sizes"},

      // Links of inputs and outputs. Their number has 63 bits.
      {"#qir.iolink<frontend : 4294967298>", ""},
      {"#qir.iolink<internal : 4294967298>", ""},
      {"#qir.iolink<middle : 1>", "expected 'frontend' or 'internal', got: middle"},
      {"#qir.iolink<frontend : 9223372036854775808>", "integer value too large"},
      {"#qir.iolink<frontend : -1>", "integer value too large"},

      // Bytes of a constant, which end where a digit isn't hexadecimal.
      {"#qir.data<value_0AFF>", ""},
      {"#qir.data<value_>", ""},
      {"#qir.data<value_aBc>", "#qir.data<value_0ABC>"},
      {"#qir.data<value_12G4>", "#qir.data<value_12>"},
      {"#qir.data<val>", "#qir.data<value_>"},
  };
  for (const auto& [text, expected] : cases) {
    EXPECT_EQ(Read(text), *expected ? expected : text) << text;
  }
}

// The lower 32 bits of the number are the position of the input or output, and the upper ones its
// `linkId`: 4294967298 is 2^32 * 1 + 2.
TEST_F(TypesTest, ALinkIsWrittenAsOneNumber) {
  const auto link = parseAttribute("#qir.iolink<internal : 4294967298>", context.get());
  EXPECT_EQ(link, IOLinkAttr::get(context.get(), core::IOLink(/*position=*/2, /*linkId=*/1,
                                                              /*frontend=*/false)));
}

// The arrays from which the type was made are gone when it is printed.
TEST_F(TypesTest, AShapeHoldsItsOwnCopyOfExtentsAndScales) {
  ShapeType type;
  {
    std::vector<float> scales(8, 0.5f);
    std::vector<int32_t> zeroPoints(8, 3);
    scales[7] = 0.25f;
    zeroPoints[0] = 4;
    type = ShapeType::get(context.get(), Shape(DataType::Int8Asymmetric, {1, 2, 3, 4, 5, 6, 7, 8},
                                               QuantInfo(scales, zeroPoints)));
  }
  EXPECT_EQ(Print(type),
            "!qir.shape<[1x2x3x4x5x6x7x8x!qir.asymmetric.Int8], "
            "!qir.qscales<{5.000000e-01, 5.000000e-01, 5.000000e-01, 5.000000e-01, 5.000000e-01, "
            "5.000000e-01, 5.000000e-01, 2.500000e-01}>, !qir.qoffsets<{4, 3, 3, 3, 3, 3, 3, 3}>>");
}

// Elsewhere, scales that nearly agree count as equal. Here it would depend on their hashes whether
// such shapes become one type.
TEST_F(TypesTest, ShapesAreEqualOnlyIfAllTheirBitsAre) {
  const auto get = [&](DataType type, QuantInfo quant) {
    return ShapeType::get(context.get(), Shape(type, {1, 2}, quant));
  };
  const float near = std::nextafter(0.1f, 1.0f);
  // A single scale stands for the same scale in all channels.
  EXPECT_EQ(get(DataType::Int8Symmetric, QuantInfo(0.1f)),
            get(DataType::Int8Symmetric, QuantInfo({0.1f, 0.1f}, {0, 0})));
  EXPECT_NE(get(DataType::Int8Symmetric, QuantInfo(0.1f)),
            get(DataType::Int8Symmetric, QuantInfo(near)));
  EXPECT_NE(get(DataType::Int8Symmetric, QuantInfo(0.1f)),
            get(DataType::Int8Asymmetric, QuantInfo(0.1f)));
  // The scale of a type that isn't quantised isn't printed, but code can read it.
  EXPECT_NE(get(DataType::Int32, QuantInfo(0.1f)), get(DataType::Int32, QuantInfo(near)));
}

// MLIR looks a new type or attribute up in a hash table, and compares it with those that it meets
// there. So if the comparison left out a field, two that differ only in this field could become
// one. Thousands of them in the table make that likely.
TEST_F(TypesTest, DifferentTypesAndAttributesNeverBecomeOne) {
  const std::vector<uint8_t> bytes(20000);
  for (uint32_t i = 1; i < bytes.size(); ++i) {
    const auto get = [&](const core::Dimensions& dims, float scale, int32_t zeroPoint) {
      const Shape shape(DataType::Int16Asymmetric, dims, scale, zeroPoint);
      return ShapeType::get(context.get(), shape).getShape();
    };
    // Each line makes types or attributes that differ in one field only, and reads it back.
    ASSERT_EQ(get({1}, 1, i).GetZeroPoint(), int32_t(i));
    ASSERT_EQ(get({1}, i, 0).GetScale(), i);
    ASSERT_EQ(get({i}, 1, 0)[0], i);
    ASSERT_EQ(DataRefAttr::get(context.get(), {bytes.data(), i}).getBytes().size(), i);
  }
}

TEST_F(TypesTest, AShapeCanBeBroughtToFourAxes) {
  const auto get = [&](core::Dimensions dims) {
    return ShapeType::get(context.get(), Shape(DataType::Int8Symmetric, dims, 0.5f));
  };
  EXPECT_EQ(get({2, 3}).NormalizeTo4D(), get({1, 1, 2, 3}));
  EXPECT_EQ(get({2, 3}).ToFullyConnected4D(), get({2, 1, 1, 3}));
  EXPECT_EQ(get({2, 1, 1, 3}).ToFullyConnected4D(), get({2, 1, 1, 3}));
}

// Constants with the same bytes must stay two attributes. If attributes were compared by their
// bytes, such constants would become one in some contexts and not in others: that depends on which
// attributes MLIR meets in its hash table when it looks for an equal one. So the test tries many
// contexts.
TEST(DataAttributes, ConstantsWithTheSameBytesStayDifferent) {
  constexpr size_t kContexts = 2000, kSize = 64;
  const std::vector<uint8_t> bytes(2 * kContexts * kSize);
  for (size_t i = 0; i < kContexts; ++i) {
    const auto context = core::MakeContext();
    // Add 40 other attributes. The fuller the hash table is, the more attributes MLIR meets when it
    // looks for `second`, and `first` is more likely to be among them.
    for (size_t size = 1; size <= 40; ++size) DataRefAttr::get(context.get(), {bytes.data(), size});

    // Two constants whose bytes are all 0. In each context, they lie at other addresses.
    const ArrayRef<uint8_t> first(&bytes[2 * i * kSize], kSize);
    const ArrayRef<uint8_t> second(first.end(), kSize);
    ASSERT_NE(DataRefAttr::get(context.get(), first), DataRefAttr::get(context.get(), second));
    ASSERT_EQ(DataRefAttr::get(context.get(), first), DataRefAttr::get(context.get(), first));
    // Attributes that own their bytes never equal each other.
    ASSERT_NE(DataCopyAttr::get(context.get(), first), DataCopyAttr::get(context.get(), first));
    ASSERT_NE(DataAttr::get(context.get(), kSize), DataAttr::get(context.get(), kSize));
  }
}

// After malloc has freed a large block, it returns less memory to the system. So large attributes
// must not come from malloc.
TEST(DataAttributes, ALargeAttributeTakesNoMemoryFromMalloc) {
  const auto context = core::MakeContext();
  const size_t before = mallinfo2().hblkhd;  // bytes in large blocks that malloc has mapped
  EXPECT_NE(DataAttr::get(context.get(), /*size=*/40 << 20).getBuffer().data(), nullptr);
  EXPECT_EQ(mallinfo2().hblkhd, before);
}

// An attribute with a function that writes its bytes calls it for each copy, until getBytes has
// stored them.
TEST(DataAttributes, BytesCanBeMadeWhereTheyAreCopiedTo) {
  const auto context = core::MakeContext();
  std::vector<uint8_t*> written;  // the address that each call has written to
  const BytesAttr data = DataAttr::get(context.get(), 2, [&](uint8_t* destination) {
    written.push_back(destination);
    destination[0] = 3, destination[1] = 4;
  });
  EXPECT_EQ(data.getSize(), 2u);

  // The first copy is written directly to its destination.
  std::vector<uint8_t> copy(2);
  data.copyTo(copy.data());
  EXPECT_EQ(written, std::vector{copy.data()});

  // getBytes makes the bytes once more, and stores them. From then on, they are only copied.
  EXPECT_EQ(data.getBytes(), ArrayRef<uint8_t>(copy));
  std::vector<uint8_t> again(2);
  data.copyTo(again.data());
  EXPECT_EQ(again, copy);
  EXPECT_EQ(written.size(), 2u) << "bytes that are stored needn't be made again";
}

}  // namespace
}  // namespace mlir::qir
