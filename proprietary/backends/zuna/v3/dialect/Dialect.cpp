#include "proprietary/backends/zuna/v3/dialect/Dialect.h"

#include <mlir/Dialect/Func/IR/FuncOps.h>
#include <mlir/IR/DialectImplementation.h>

#include "qir/mlir/Dialect.h"

namespace mlir::zuna::V3_0 {
namespace {

constexpr StringLiteral kNodePrefix = "node.";  // as in `!zuna.node.ConvResult`

constexpr unsigned kDepthBits = 4;  // of each field of a Conv3DInfo, as in the commands

template <typename... Attrs>
struct AttributeList {};
// All mode attributes, in the order in which ParseMode tries their prefixes.
using ModeAttrs = AttributeList<TileWalkModeAttr, BlkWalkModeAttr, ActLutModeAttr, ConvModeAttr,
                                ConvWeightModeAttr, ActiModeAttr, ElwModeAttr, PoolModeAttr>;

// Returns the attribute of the type `Attr` for a value of its enumeration, such as "Dw" for a
// ConvModeAttr. Returns null if the enumeration has no such value.
template <typename Attr>
Attribute ParseValue(MLIRContext* context, StringRef value) {
  const auto mode = Attr::Symbolize(value);
  return mode ? Attr::get(context, *mode) : Attr();
}

// Returns the attribute that `keyword` stands for, or null if there is none. The keyword consists
// of the name of an enumeration and of a value, such as "ConvMode_Dw".
template <typename... Attrs>
Attribute ParseMode(MLIRContext* context, StringRef keyword, AttributeList<Attrs...>) {
  struct Enumeration {
    StringRef prefix;  // such as "ConvMode_"
    Attribute (*parseValue)(MLIRContext* context, StringRef value);
  };
  const Enumeration enumerations[] = {{Attrs::kPrefix, ParseValue<Attrs>}...};
  for (const Enumeration& enumeration : enumerations) {
    if (!keyword.starts_with(enumeration.prefix)) continue;
    return enumeration.parseValue(context, keyword.drop_front(enumeration.prefix.size()));
  }
  return {};
}

// Prints a mode as the keyword that ParseMode reads.
template <typename... Attrs>
void PrintMode(Attribute attribute, DialectAsmPrinter& printer, AttributeList<Attrs...>) {
  auto print = [&](auto mode) {
    if (mode) printer << mode.kPrefix << mode.Stringify(mode.getValue());
  };
  (print(dyn_cast<Attrs>(attribute)), ...);
}

}  // namespace

namespace detail {

struct NodeTypeStorage : TypeStorage {
  using KeyTy = NodeKind;

  explicit NodeTypeStorage(NodeKind key) : kind(key) {}
  bool operator==(NodeKind key) const { return kind == key; }
  static llvm::hash_code hashKey(NodeKind key) { return llvm::hash_value(key); }
  static NodeTypeStorage* construct(TypeStorageAllocator& allocator, NodeKind key) {
    return new (allocator.allocate<NodeTypeStorage>()) NodeTypeStorage(key);
  }

  NodeKind kind;
};

}  // namespace detail

// Returns whether the attribute is a Conv3DInfo, which describes a 3-D convolution along its depth
// axis. A Conv3DInfo is a dictionary with exactly the four fields below. MLIR calls this function
// when it casts an attribute to Conv3DInfo.
bool Conv3DInfo::classof(Attribute attribute) {
  const DictionaryAttr fields = llvm::dyn_cast<DictionaryAttr>(attribute);
  return fields && fields.size() == 4 &&
         llvm::all_of(std::initializer_list<StringRef>{"input_depth", "filter_depth", "pad_front",
                                                       "pad_back"},
                      [&](StringRef name) {
                        const auto field = fields.getAs<IntegerAttr>(name);
                        return field && field.getType().isUnsignedInteger(kDepthBits);
                      });
}

// Returns the attribute that describes a 3-D convolution along its depth axis. It is a dictionary
// with an unsigned integer of 4 bits for each of the four numbers.
Conv3DInfo Conv3DInfo::get(MLIRContext* context, uint32_t inputDepth, uint32_t filterDepth,
                           uint32_t padFront, uint32_t padBack) {
  const auto type = IntegerType::get(context, kDepthBits, IntegerType::Unsigned);
  const auto field = [&](StringRef name, uint32_t value) {
    return NamedAttribute(StringAttr::get(context, name), IntegerAttr::get(type, value));
  };
  return llvm::cast<Conv3DInfo>(DictionaryAttr::get(
      context, {field("input_depth", inputDepth), field("filter_depth", filterDepth),
                field("pad_front", padFront), field("pad_back", padBack)}));
}
uint32_t Conv3DInfo::Get(StringRef field) const {
  return getAs<IntegerAttr>(field).getValue().getZExtValue();
}

NodeType NodeType::get(MLIRContext* context, NodeKind kind) { return Base::get(context, kind); }
NodeKind NodeType::getKind() const { return getImpl()->kind; }

ZUNADialect::ZUNADialect(MLIRContext* context)
    : Dialect(getDialectNamespace(), context, TypeID::get<ZUNADialect>()) {
  [this]<typename... Attrs>(AttributeList<Attrs...>) { addAttributes<Attrs...>(); }(ModeAttrs());
  addTypes<NodeType>();
  initialize();
}

// Reads the type of a value inside of the accelerator, such as "node.ConvResult". MLIR calls this
// when it reads a module from text. Returns a null type if there is no such type.
Type ZUNADialect::parseType(DialectAsmParser& parser) const {
  const llvm::SMLoc location = parser.getCurrentLocation();
  StringRef keyword;
  if (parser.parseKeyword(&keyword)) return {};
  if (!keyword.starts_with(kNodePrefix)) {
    parser.emitError(location, "expected vaild ZUNA Node, got: ") << keyword;
    return {};
  }
  const auto kind = symbolizeNodeKind(keyword.drop_front(kNodePrefix.size()));
  return kind ? NodeType::get(getContext(), *kind) : Type();
}

void ZUNADialect::printType(Type type, DialectAsmPrinter& printer) const {
  printer << kNodePrefix << stringifyNodeKind(cast<NodeType>(type).getKind());
}

Attribute ZUNADialect::parseAttribute(DialectAsmParser& parser, Type) const {
  StringRef keyword;
  if (parser.parseKeyword(&keyword)) return {};
  return ParseMode(getContext(), keyword, ModeAttrs());
}

void ZUNADialect::printAttribute(Attribute attribute, DialectAsmPrinter& printer) const {
  PrintMode(attribute, printer, ModeAttrs());
}

void LoadZunaDialects(MLIRContext& context) {
  context.loadDialect<ZUNADialect, qir::QIRDialect, func::FuncDialect>();
}

}  // namespace mlir::zuna::V3_0
