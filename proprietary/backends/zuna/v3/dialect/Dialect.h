#pragma once

#include <mlir/IR/BuiltinAttributes.h>
#include <mlir/IR/Dialect.h>

#include "proprietary/backends/zuna/v3/dialect/Modes.h"
#include "qir/mlir/Attributes.h"

namespace mlir::zuna::V3_0 {

// The MLIR dialect `zuna`: operations for the engines of ZUNA 3.0, and for the tensors that they
// read and write.
class ZUNADialect : public Dialect {
 public:
  explicit ZUNADialect(MLIRContext* context);
  static constexpr StringLiteral getDialectNamespace() { return "zuna"; }

  Type parseType(DialectAsmParser& parser) const override;
  void printType(Type type, DialectAsmPrinter& printer) const override;
  Attribute parseAttribute(DialectAsmParser& parser, Type) const override;
  void printAttribute(Attribute attribute, DialectAsmPrinter& printer) const override;

 private:
  void initialize();  // registers the operations
};

// The extents and the padding of a 3-D convolution along its depth axis. In a module this is a
// dictionary: {filter_depth = 3 : ui4, input_depth = 4 : ui4, pad_back = 1 : ui4, pad_front = ...}
class Conv3DInfo : public DictionaryAttr {
 public:
  using DictionaryAttr::DictionaryAttr;
  static bool classof(Attribute attribute);
  static Conv3DInfo get(MLIRContext* context, uint32_t inputDepth, uint32_t filterDepth,
                        uint32_t padFront, uint32_t padBack);

  uint32_t GetInputDepth() const { return Get("input_depth"); }
  uint32_t GetFilterDepth() const { return Get("filter_depth"); }
  uint32_t GetPadFront() const { return Get("pad_front"); }
  uint32_t GetPadBack() const { return Get("pad_back"); }

 private:
  uint32_t Get(StringRef field) const;
};

// Loads the dialects `zuna`, `qir` and `func`. A module can't have their operations before that.
void LoadZunaDialects(MLIRContext& context);

namespace detail {
struct NodeTypeStorage;
}

// The type of a value inside of the accelerator, such as the configuration of an engine, or data
// that one engine passes to another. MLIR's messages call it a "ZUNA hardware node". Tensors in
// memory have the type qir::ShapeType instead.
class NodeType : public Type::TypeBase<NodeType, Type, detail::NodeTypeStorage> {
 public:
  using Base::Base;
  static constexpr auto name = quiren::util::GetTypeName<NodeType>();
  static NodeType get(MLIRContext* context, NodeKind kind);
  NodeKind getKind() const;
};
// Returns whether `type` is a NodeType of this kind.
inline bool IsNode(Type type, NodeKind kind) {
  auto node = dyn_cast<NodeType>(type);
  return node && node.getKind() == kind;
}

// The attribute for one of the enumerations in Modes.def: ConvModeAttr holds a ConvMode. In the
// text of an MLIR module, the value `Dw` of this attribute is written `#zuna.ConvMode_Dw`.
template <typename Concrete, typename ModeType>
class ModeAttr : public Attribute::AttrBase<Concrete, Attribute, qir::RecordStorage<ModeType>> {
 public:
  using Mode = ModeType;
  using Parent = ModeAttr;
  using Attribute::AttrBase<Concrete, Attribute, qir::RecordStorage<Mode>>::AttrBase;
  static constexpr auto name = quiren::util::GetTypeName<Concrete>();

  static Concrete get(MLIRContext* context, Mode mode) {
    return ModeAttr::Base::get(context, mode);
  }
  Mode getValue() const { return this->getImpl()->record; }
};

#define ZUNA_MODE_ATTR(mode)                            \
  struct mode##Attr : ModeAttr<mode##Attr, mode> {      \
    using Parent::Parent;                               \
    static constexpr StringLiteral kPrefix = #mode "_"; \
    static constexpr auto Stringify = stringify##mode;  \
    static constexpr auto Symbolize = symbolize##mode;  \
  }
ZUNA_MODE_ATTR(TileWalkMode);
ZUNA_MODE_ATTR(BlkWalkMode);
ZUNA_MODE_ATTR(ActLutMode);
ZUNA_MODE_ATTR(ConvMode);
ZUNA_MODE_ATTR(ConvWeightMode);
ZUNA_MODE_ATTR(ActiMode);
ZUNA_MODE_ATTR(ElwMode);
ZUNA_MODE_ATTR(PoolMode);
#undef ZUNA_MODE_ATTR

}  // namespace mlir::zuna::V3_0
