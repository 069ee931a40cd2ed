#pragma once

#include <mlir/IR/Dialect.h>

#include "proprietary/backends/zuna/v3/dialect/Modes.h"
#include "qir/mlir/Attributes.h"

namespace mlir::zuna::V3_0 {

// The engines of ZUNA 3.0, and the tensors that they read and write.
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

// The dialects `zuna`, `qir` and `std`.
void LoadZunaDialects(MLIRContext& context);

namespace detail {
struct NodeTypeStorage;
}

// "ZUNA hardware node": a value that stays inside of the accelerator.
class NodeType : public Type::TypeBase<NodeType, Type, detail::NodeTypeStorage> {
 public:
  using Base::Base;
  static NodeType get(MLIRContext* context, NodeKind kind);
  NodeKind getKind() const;
};
inline bool IsNode(Type type, NodeKind kind) {
  auto node = type.dyn_cast<NodeType>();
  return node && node.getKind() == kind;
}

// The mode of an engine, such as `#zuna.ConvMode_Dw`.
template <typename Concrete, typename ModeType>
class ModeAttr : public Attribute::AttrBase<Concrete, Attribute, qir::RecordStorage<ModeType>> {
 public:
  using Mode = ModeType;
  using Parent = ModeAttr;
  using Attribute::AttrBase<Concrete, Attribute, qir::RecordStorage<Mode>>::AttrBase;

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
