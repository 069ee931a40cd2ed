#include <llvm/ADT/StringExtras.h>
#include <mlir/IR/BuiltinTypeInterfaces.h>
#include <mlir/IR/DialectImplementation.h>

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
// at `location` if there is none.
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

// The functions ForEachField call `function` for each field of a record, with its name in the text
// and a reference to it. The order is that in which fields are printed.
template <typename F>
void ForEachField(core::Pitch& pitch, F&& function) {
  function("height", pitch.h), function("width", pitch.w), function("channel", pitch.c);
}
template <typename F>
void ForEachField(quiren::NNSize& size, F&& function) {
  function("height", size.height), function("width", size.width);
}
template <typename F>
void ForEachField(quiren::NNSize3D& size, F&& function) {
  function("depth", size.depth), function("height", size.height), function("width", size.width);
}
template <typename F>
void ForEachField(quiren::NNTesseract& offset, F&& function) {
  function("n", offset.n), function("height", offset.h), function("width", offset.w);
  function("channel", offset.c);
}
template <typename F>
void ForEachField(quiren::NNPadding& padding, F&& function) {
  function("top", padding.top), function("right", padding.right);
  function("bottom", padding.bottom), function("left", padding.left);
}
template <typename F>
void ForEachField(quiren::NNPadding3D& padding, F&& function) {
  function("front", padding.front), function("back", padding.back), function("top", padding.top);
  function("right", padding.right), function("bottom", padding.bottom);
  function("left", padding.left);
}
template <typename F>
void ForEachField(quiren::NNMultiplier& factors, F&& function) {
  function("height", factors.height), function("width", factors.width);
  function("channel", factors.channel);
}

// Calls `function` for each kind of record attribute until it returns true. Its arguments are the
// keyword of this kind in the text, and an empty attribute, whose type tells the kind. Returns
// false if `function` never returned true.
template <typename F>
bool FindRecordKind(F&& function) {
  return function("pitch", PitchAttr()) || function("size", NNSizeAttr()) ||
         function("size3d", NNSize3DAttr()) || function("cube", CubeAttr()) ||
         function("tesseract", NNTesseractAttr()) || function("padding", NNPaddingAttr()) ||
         function("padding3d", NNPadding3DAttr()) || function("multiplier", NNMultiplierAttr());
}

// Parses the fields of a record attribute, such as "<height : 3, width : 2>", in any order. Fields
// that are left out are 0.
template <typename T>
Attribute ParseRecord(AsmParser& parser) {
  typename T::Record record;
  ForEachField(record, [](StringRef, auto& value) { value = 0; });

  // Parses a name, and the number behind it into the field with this name.
  const auto parseField = [&]() -> ParseResult {
    const SMLoc location = parser.getCurrentLocation();
    StringRef name;
    if (parser.parseKeyword(&name)) return failure();

    // Look for the field with this name, and parse the colon and the number behind the name.
    // `found` stays false if there is no such field or no colon. `result` is a failure if the
    // number isn't valid: ParseInteger has reported that error already.
    bool found = false;
    ParseResult result = success();
    ForEachField(record, [&](StringRef field, auto& value) {
      if (field != name) return;
      // A missing colon gives two errors: one here, and then the one for an unknown name.
      if (parser.parseColon()) return;
      found = true;
      result = ParseInteger(parser, value);
    });
    return found ? result : parser.emitError(location, "expected field name, got: ") << name;
  };
  if (parser.parseLess() || parser.parseCommaSeparatedList(parseField) || parser.parseGreater()) {
    return {};
  }
  return T::get(parser.getContext(), record);
}

// Parses an IOLink, which identifies an input or output of a graph: "<frontend : 2>" or "<internal
// : 2>". The number is the link's key, whose upper 32 bits are `linkId`. Only the bit kSeparator of
// `linkId` isn't in the number, since the word "internal" stands for it.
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
  core::IOLink link = core::IOLink::FromKey(key);
  if (side == "internal") link.linkId |= core::IOLink::kSeparator;
  return IOLinkAttr::get(parser.getContext(), link);
}

// Parses the bytes of a constant as hexadecimal digits, such as "<value_0A1B>", up to the first
// character that isn't such a digit. If the number of digits is odd, the first one is a byte by
// itself.
Attribute ParseData(AsmParser& parser) {
  StringRef digits;
  if (parser.parseLess() || parser.parseKeyword(&digits) || parser.parseGreater()) return {};
  digits = digits.drop_front(std::min(digits.size(), StringRef("value_").size()));
  SmallVector<uint8_t> bytes;
  size_t digitsOfByte = digits.size() % 2 == 0 ? 2 : 1;  // of the first byte
  while (!digits.empty()) {
    uint8_t byte;
    if (digits.take_front(digitsOfByte).getAsInteger(/*Radix=*/16, byte)) break;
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
  Attribute result;
  const bool known = FindRecordKind([&](StringRef name, auto kind) {
    if (name != keyword) return false;
    result = ParseRecord<decltype(kind)>(parser);
    return true;
  });
  if (!known) parser.emitError(location, "expected attribute name, got: ") << keyword;
  return result;
}

// Prints an attribute of the dialect, such as "size<height : 3, width : 3>". MLIR has printed the
// "#qir." in front of it.
void QIRDialect::printAttribute(Attribute attribute, DialectAsmPrinter& printer) const {
  if (const auto data = dyn_cast<BytesAttr>(attribute)) {
    printer << "data<value_" << llvm::toHex(data.getBytes()) << ">";
    return;
  }
  if (const auto link = dyn_cast<IOLinkAttr>(attribute)) {
    // Print the link's key without the bit kSeparator, since the word "internal" stands for it.
    printer << "iolink<" << (link->IsFrontend() ? "frontend" : "internal") << " : "
            << (link->GetKey() & ~(uint64_t{core::IOLink::kSeparator} << 32)) << ">";
    return;
  }

  // All other attributes are records. FindRecordKind calls the lambda for each kind of record, with
  // its keyword and an empty attribute of its type, until the type is that of `attribute`. Then the
  // lambda prints the keyword and each field with its name.
  FindRecordKind([&](StringRef name, auto kind) {
    const auto typed = dyn_cast<decltype(kind)>(attribute);
    if (!typed) return false;
    auto record = typed.getRecord();
    printer << name << "<";
    StringRef separator;
    ForEachField(record, [&](StringRef field, auto value) {
      printer << separator << field << " : " << value;
      separator = ", ";
    });
    printer << ">";
    return true;
  });
}

}  // namespace mlir::qir
