#include <llvm/ADT/StringExtras.h>
#include <mlir/IR/BuiltinTypeInterfaces.h>
#include <mlir/IR/DialectImplementation.h>

#include <array>
#include <bit>
#include <cmath>

#include "qir/mlir/Attributes.h"
#include "qir/mlir/Dialect.h"
#include "qir/mlir/Types.h"

// Prints and parses the types and attributes of the dialect. MLIR itself handles the "!qir." or
// "#qir." before their text. Examples:
//
//   !qir.shape<[1x2x!qir.asymmetric.UInt8], !qir.qscales<{5.000000e-01}>, !qir.qoffsets<{128}>>
//   #qir.size<height : 3, width : 3>

namespace mlir::qir {
namespace {

namespace core = quiren::qir;

// Parses an integer of any length.
ParseResult ParseAnyInteger(AsmParser& parser, APInt& value) {
  const SMLoc location = parser.getCurrentLocation();
  const OptionalParseResult result = parser.parseOptionalInteger(value);
  return result.has_value() ? *result : parser.emitError(location, "expected integer value");
}

// Parses an integer that must fit into T, or into its lowest `bits` bits. MLIR has a function
// parseInteger of its own, but that one takes 2^64-1 for -1.
template <typename T>
ParseResult ParseInteger(AsmParser& parser, T& result, uint32_t bits = 8 * sizeof(T)) {
  const SMLoc location = parser.getCurrentLocation();
  APInt value;
  if (ParseAnyInteger(parser, value)) return failure();
  const bool fits =
      std::is_signed_v<T> ? value.isSignedIntN(bits) : !value.isNegative() && value.isIntN(bits);
  if (!fits) return parser.emitError(location, "integer value too large");
  result = static_cast<T>(value.sextOrTrunc(64).getZExtValue());
  return success();
}

// Parses the extents of a tensor, with an "x" behind each and "?" for a dynamic one: "1x?x64x". A
// scalar has "*x".
ParseResult ParseExtents(AsmParser& parser, core::Dimensions& dims) {
  if (succeeded(parser.parseOptionalStar())) return parser.parseKeyword("x");
  const SMLoc location = parser.getCurrentLocation();
  SmallVector<int64_t, 5> extents;
  if (parser.parseDimensionList(extents)) return failure();
  for (const int64_t extent : extents) {
    const bool isDynamic = ShapedType::isDynamic(extent);  // a "?"
    if (!isDynamic && extent >= core::kDynamic) {
      return parser.emitError(location, "integer value too large");
    }
    dims.push_back(isDynamic ? core::kDynamic : static_cast<uint32_t>(extent));
  }
  return success();
}

// Parses a type, and reports an error if it isn't a T. The error calls T by `name`.
template <typename T>
ParseResult ParseTypeOfKind(AsmParser& parser, StringRef name, T& result) {
  const SMLoc location = parser.getCurrentLocation();
  Type type;
  if (parser.parseType(type)) return failure();
  result = dyn_cast<T>(type);
  if (result) return success();
  return parser.emitError(location, "expected qir ") << name << ", got: " << type;
}

// Parses what follows "!qir.shape": extents, element type and quantisation of a tensor, for example
//   <[1x2x!qir.asymmetric.UInt8], !qir.qscales<{5.000000e-01}>, !qir.qoffsets<{128}>>
Type ParseShape(AsmParser& parser) {
  core::Dimensions dims;
  DataTypeType element;
  if (parser.parseLess() || parser.parseLSquare() || ParseExtents(parser, dims) ||
      ParseTypeOfKind(parser, "DataType", element) || parser.parseRSquare()) {
    return {};
  }

  // A quantised type is followed by scales, and an asymmetric one also by zero points.
  const core::DataType dataType = element.getDataType();
  ArrayRef<float> scales;
  ArrayRef<int32_t> zeroPoints;
  if (core::IsQuantized(dataType)) {
    QuantScalesType type;
    if (parser.parseComma() || ParseTypeOfKind(parser, "QuantScales", type)) return {};
    scales = type.getScales();
  }
  if (core::IsAsymmetric(dataType)) {
    QuantOffsetsType type;
    if (parser.parseComma() || ParseTypeOfKind(parser, "QuantOffsets", type)) return {};
    zeroPoints = type.getZeroPoints();
  }
  if (parser.parseGreater()) return {};
  return ShapeType::get(parser.getContext(),
                        core::Shape(dataType, dims, core::QuantInfo(scales, zeroPoints)));
}

// Parses a list such as "<{1, 2}>" with at least one value. `parseValue` parses each.
template <typename T, typename F>
ParseResult ParseValues(AsmParser& parser, SmallVectorImpl<T>& values, F&& parseValue) {
  const auto parseElement = [&] { return parseValue(values.emplace_back()); };
  return failure(parser.parseLess() || parser.parseLBrace() ||
                 parser.parseCommaSeparatedList(parseElement) || parser.parseRBrace() ||
                 parser.parseGreater());
}

// Parses what follows "!qir.qscales", such as "<{5.000000e-01, 0x3F800000}>": the scales of a
// tensor, or of its channels.
Type ParseScales(AsmParser& parser) {
  SmallVector<float> scales;
  const auto parseScale = [&](float& scale) -> ParseResult {
    const SMLoc location = parser.getCurrentLocation();
    // MLIR prints some floats as their bits, in hexadecimal. Its own parser would take them for the
    // bits of a double.
    if (StringRef(location.getPointer(), 2) == "0x") {
      uint32_t bits;
      if (ParseInteger(parser, bits)) return failure();
      scale = std::bit_cast<float>(bits);
    } else {
      double value;
      if (parser.parseFloat(value)) return failure();
      scale = static_cast<float>(value);
    }
    return std::isfinite(scale) ? success() : parser.emitError(location, "expected finite scale");
  };
  if (ParseValues(parser, scales, parseScale)) return {};
  return QuantScalesType::get(parser.getContext(), scales);
}

// Parses what follows "!qir.qoffsets", such as "<{128}>": the zero point of a tensor, or those of
// its channels.
Type ParseOffsets(AsmParser& parser) {
  SmallVector<int32_t> zeroPoints;
  const auto parseZeroPoint = [&](int32_t& zeroPoint) -> ParseResult {
    APInt value;
    if (ParseAnyInteger(parser, value)) return failure();
    zeroPoint = static_cast<int32_t>(value.sextOrTrunc(32).getSExtValue());
    return success();
  };
  if (ParseValues(parser, zeroPoints, parseZeroPoint)) return {};
  return QuantOffsetsType::get(parser.getContext(), zeroPoints);
}

// Returns the element type with this name, such as "Float32" or "symmetric.Int8". Reports an error
// at `location` if its base type, here Float32 or Int8, doesn't exist.
Type ParseElementType(AsmParser& parser, SMLoc location, StringRef name) {
  const bool symmetric = name.consume_front("symmetric.");
  const bool asymmetric = name.consume_front("asymmetric.");
  core::DataType type = core::ParseDataType({name.data(), name.size()});
  if (type == core::DataType::Invalid) {
    parser.emitError(location, "expected vaild DataType, got: ") << name;
    return {};
  }
  if (asymmetric) type = core::Asymmetric(type);
  if (symmetric) type = core::Symmetric(type);
  return DataTypeType::get(parser.getContext(), type);
}

// A record attribute is a list of named numbers, such as "#qir.size<height : 3, width : 3>". A
// Field is one of them: its name in this text, and a pointer to its number.
template <typename T>
struct Field {
  StringRef name;
  T* value;
};

// Return the fields of a record, in the order in which they are printed.
auto GetFields(core::Pitch& pitch) {
  return std::array{Field{"height", &pitch.h}, Field{"width", &pitch.w},
                    Field{"channel", &pitch.c}};
}
auto GetFields(quiren::NNSize& size) {
  return std::array{Field{"height", &size.height}, Field{"width", &size.width}};
}
auto GetFields(quiren::NNSize3D& size) {
  return std::array{Field{"depth", &size.depth}, Field{"height", &size.height},
                    Field{"width", &size.width}};
}
auto GetFields(quiren::NNTesseract& offset) {
  return std::array{Field{"n", &offset.n}, Field{"height", &offset.h}, Field{"width", &offset.w},
                    Field{"channel", &offset.c}};
}
auto GetFields(quiren::NNPadding& padding) {
  return std::array{Field{"top", &padding.top}, Field{"right", &padding.right},
                    Field{"bottom", &padding.bottom}, Field{"left", &padding.left}};
}
auto GetFields(quiren::NNPadding3D& padding) {
  return std::array{Field{"front", &padding.front},   Field{"back", &padding.back},
                    Field{"top", &padding.top},       Field{"right", &padding.right},
                    Field{"bottom", &padding.bottom}, Field{"left", &padding.left}};
}
auto GetFields(quiren::NNMultiplier& factors) {
  return std::array{Field{"height", &factors.height}, Field{"width", &factors.width},
                    Field{"channel", &factors.channel}};
}

// Parses a field of `record`, such as "height : 3".
template <typename Record>
ParseResult ParseField(AsmParser& parser, Record& record) {
  const SMLoc location = parser.getCurrentLocation();
  StringRef name;
  if (parser.parseKeyword(&name)) return failure();
  for (const auto& field : GetFields(record)) {
    if (field.name != name) continue;
    if (parser.parseColon()) break;  // gives two errors: its own, and the one below
    return ParseInteger(parser, *field.value);
  }
  return parser.emitError(location, "expected field name, got: ") << name;
}

// Parses the fields of a record attribute, such as "<height : 3, width : 2>", in any order. Fields
// that are left out are 0.
template <typename T>
Attribute ParseRecord(AsmParser& parser) {
  typename T::Record record;
  for (const auto& field : GetFields(record)) *field.value = 0;
  const auto parseField = [&] { return ParseField(parser, record); };
  if (parser.parseLess() || parser.parseCommaSeparatedList(parseField) || parser.parseGreater()) {
    return {};
  }
  return T::get(parser.getContext(), record);
}

// Prints the fields of a record attribute of the class T, such as "<height : 3, width : 2>".
template <typename T>
void PrintRecord(AsmPrinter& printer, Attribute attribute) {
  auto record = cast<T>(attribute).getRecord();
  printer << "<";
  StringRef separator;
  for (const auto& field : GetFields(record)) {
    printer << separator << field.name << " : " << *field.value;
    separator = ", ";
  }
  printer << ">";
}

// A kind of record attribute: its keyword in the text, and the functions for its class.
struct RecordKind {
  StringRef keyword;
  bool (*isKindOf)(Attribute attribute);
  Attribute (*parse)(AsmParser& parser);  // what follows the keyword
  void (*print)(AsmPrinter& printer, Attribute attribute);
};
template <typename T>
constexpr RecordKind MakeRecordKind(StringRef keyword) {
  return {keyword, [](Attribute attribute) { return isa<T>(attribute); }, ParseRecord<T>,
          PrintRecord<T>};
}
constexpr RecordKind kRecordKinds[] = {
    MakeRecordKind<PitchAttr>("pitch"),           MakeRecordKind<NNSizeAttr>("size"),
    MakeRecordKind<NNSize3DAttr>("size3d"),       MakeRecordKind<CubeAttr>("cube"),
    MakeRecordKind<NNTesseractAttr>("tesseract"), MakeRecordKind<NNPaddingAttr>("padding"),
    MakeRecordKind<NNPadding3DAttr>("padding3d"), MakeRecordKind<NNMultiplierAttr>("multiplier"),
};

// The bit of an IOLink's key that is set for links between two graphs of a network. MLIR's text
// shows this bit as the word "internal", for example in "#qir.iolink<internal : 2>".
constexpr uint64_t kInternalLink = uint64_t{core::IOLink::kSeparator} << 32;

// Parses what follows "#qir.iolink", such as "<frontend : 2>" or "<internal : 2>": an IOLink, which
// identifies an input or output of a graph. The number is its key without the bit kInternalLink.
Attribute ParseLink(AsmParser& parser) {
  if (parser.parseLess()) return {};
  const SMLoc location = parser.getCurrentLocation();
  StringRef side;
  if (parser.parseKeyword(&side)) return {};
  if (side != "frontend" && side != "internal") {
    parser.emitError(location, "expected 'frontend' or 'internal', got: ") << side;
    return {};
  }
  uint64_t key = 0;
  if (parser.parseColon() || ParseInteger(parser, key, /*bits=*/63) || parser.parseGreater()) {
    return {};
  }
  if (side == "internal") key |= kInternalLink;
  return IOLinkAttr::get(parser.getContext(), core::IOLink::FromKey(key));
}

// Parses what follows "#qir.data", such as "<value_0A1B>": the bytes of a constant, as hexadecimal
// digits. If the number of digits is odd, the first one is a byte by itself.
Attribute ParseData(AsmParser& parser) {
  StringRef text;
  if (parser.parseLess() || parser.parseKeyword(&text) || parser.parseGreater()) return {};

  // The text isn't checked. Whatever stands in the place of "value_" is skipped, and the bytes end
  // where the digits aren't hexadecimal.
  StringRef digits = text.substr(StringRef("value_").size());
  SmallVector<uint8_t> bytes;
  size_t digitsOfByte = digits.size() % 2 == 0 ? 2 : 1;  // of the first byte
  while (!digits.empty()) {
    uint8_t byte;
    const bool hasError = digits.take_front(digitsOfByte).getAsInteger(/*Radix=*/16, byte);
    if (hasError) break;
    bytes.push_back(byte);
    digits = digits.drop_front(digitsOfByte);
    digitsOfByte = 2;
  }
  return DataCopyAttr::get(parser.getContext(), bytes);
}

template <typename Values>
void PrintValues(AsmPrinter& printer, StringRef keyword, Values values) {
  printer << keyword << "<{";
  llvm::interleaveComma(values, printer);
  printer << "}>";
}

// Prints the text that ParseShape reads, with the keyword "shape" in front.
void PrintShape(AsmPrinter& printer, const core::Shape& shape, MLIRContext* context) {
  printer << "shape<[";
  if (shape.empty()) printer << "*x";
  for (const uint32_t extent : shape) {
    if (extent == core::kDynamic) {
      printer << "?x";
    } else {
      printer << extent << "x";
    }
  }
  printer << DataTypeType::get(context, shape.type) << "]";
  if (core::IsQuantized(shape.type)) {
    printer << ", " << QuantScalesType::get(context, shape.quant.GetScales());
  }
  if (core::IsAsymmetric(shape.type)) {
    printer << ", " << QuantOffsetsType::get(context, shape.quant.GetZeroPoints());
  }
  printer << ">";
}

}  // namespace

// Parses a type of the dialect. The keyword at its beginning tells which kind of type it is.
Type QIRDialect::parseType(DialectAsmParser& parser) const {
  const SMLoc location = parser.getCurrentLocation();
  StringRef keyword;
  if (parser.parseKeyword(&keyword)) return {};
  if (keyword == "shape") return ParseShape(parser);
  if (keyword == "qscales") return ParseScales(parser);
  if (keyword == "qoffsets") return ParseOffsets(parser);
  return ParseElementType(parser, location, keyword);
}

// Prints a type of the dialect, such as "asymmetric.UInt8". MLIR has printed the "!qir." in front
// of it.
void QIRDialect::printType(Type type, DialectAsmPrinter& printer) const {
  if (const auto shape = dyn_cast<ShapeType>(type)) {
    PrintShape(printer, shape.getShape(), getContext());
  } else if (const auto scales = dyn_cast<QuantScalesType>(type)) {
    PrintValues(printer, "qscales",
                llvm::map_range(scales.getScales(), [](float scale) { return APFloat(scale); }));
  } else if (const auto offsets = dyn_cast<QuantOffsetsType>(type)) {
    PrintValues(printer, "qoffsets", offsets.getZeroPoints());
  } else if (const auto element = dyn_cast<DataTypeType>(type)) {
    const core::DataType dataType = element.getDataType();
    if (core::IsSymmetric(dataType)) printer << "symmetric.";
    if (core::IsAsymmetric(dataType)) printer << "asymmetric.";
    printer << StringRef(core::GetBaseTypeName(dataType));
  }
}

// Parses an attribute of the dialect, such as "size<height : 3, width : 3>". MLIR has parsed the
// "#qir." in front of it.
Attribute QIRDialect::parseAttribute(DialectAsmParser& parser, Type) const {
  const SMLoc location = parser.getCurrentLocation();
  StringRef keyword;
  if (parser.parseKeyword(&keyword)) return {};
  if (keyword == "iolink") return ParseLink(parser);
  if (keyword == "data") return ParseData(parser);
  for (const RecordKind& kind : kRecordKinds) {
    if (kind.keyword == keyword) return kind.parse(parser);
  }
  parser.emitError(location, "expected attribute name, got: ") << keyword;
  return {};
}

// Prints an attribute of the dialect, such as "size<height : 3, width : 3>". MLIR has printed the
// "#qir." in front of it.
void QIRDialect::printAttribute(Attribute attribute, DialectAsmPrinter& printer) const {
  if (const auto data = dyn_cast<BytesAttr>(attribute)) {
    printer << "data<value_" << llvm::toHex(data.getBytes()) << ">";
    return;
  }
  if (const auto link = dyn_cast<IOLinkAttr>(attribute)) {
    // The number is the link's key without the bit kInternalLink: the word "internal" tells that.
    const uint64_t number = link->GetKey() & ~kInternalLink;
    const StringRef side = link->IsFrontend() ? "frontend" : "internal";
    printer << "iolink<" << side << " : " << number << ">";
    return;
  }

  // All other attributes are records.
  for (const RecordKind& kind : kRecordKinds) {
    if (!kind.isKindOf(attribute)) continue;
    printer << kind.keyword;
    kind.print(printer, attribute);
  }
}

}  // namespace mlir::qir
