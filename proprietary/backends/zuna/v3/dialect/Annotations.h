#pragma once

#include <mlir/IR/Operation.h>

// An annotation is an attribute by which one stage of the compiler tells a later stage something
// about an operation. The operation itself doesn't declare it. Annotations.def lists all
// annotations. Each of them is a constant in the namespace `annotations`, which MLIR's own methods
// take as the name of the attribute: op->hasAttr(annotations::WgtCompress)

namespace mlir::zuna::V3_0 {

struct Annotation {
  explicit constexpr Annotation(StringRef annotationName) : name(annotationName) {}
  constexpr operator StringRef() const { return name; }  // NOLINT: MLIR's methods take names
  StringRef name;
};
// An annotation that needs no value: either an operation has it, or it doesn't.
struct FlagAnnotation : Annotation {
  using Annotation::Annotation;
};
struct IntegerAnnotation : Annotation {
  explicit constexpr IntegerAnnotation(StringRef annotationName, uint32_t bits,
                                       bool hasSign = false)
      : Annotation(annotationName), width(bits), isSigned(hasSign) {}
  uint32_t width;
  bool isSigned;
};
struct RealAnnotation : Annotation {
  using Annotation::Annotation;
};

// A channel carries signals from one engine to another, so that the second one can wait for the
// first one. `ste_sbld`, for example, leads from the store engine (STE) to the loader of the share
// buffer (SBLD). Three annotations tell which operations use the channel.
struct Channel {
  bool operator==(const Channel& other) const { return name == other.name; }
  bool operator<(const Channel& other) const { return name < other.name; }
  StringRef name;
  IntegerAnnotation wakeup;  // 1 on an operation that gives a signal when it is done
  IntegerAnnotation wait;    // 1 on an operation that waits for a signal before it begins
  IntegerAnnotation count;   // how many signals of a flow release places
};

namespace annotations {

#define FLAG(name) inline constexpr FlagAnnotation name(#name);
#define UINT(name, width) inline constexpr IntegerAnnotation name(#name, width);
#define SINT(name, width) inline constexpr IntegerAnnotation name(#name, width, /*hasSign=*/true);
#define REAL(name) inline constexpr RealAnnotation name(#name);
#define CUT(name) inline constexpr Annotation name(#name);
#define GRAPH(name) inline constexpr Annotation name("QIR.Meta." #name);
#define CHANNEL(name)                                                         \
  inline constexpr Channel name{#name, IntegerAnnotation("Wakeup_" #name, 1), \
                                IntegerAnnotation("Wait_" #name, 1),          \
                                IntegerAnnotation(#name "_Count", 4)};
#include "proprietary/backends/zuna/v3/dialect/Annotations.def"
#undef FLAG
#undef UINT
#undef SINT
#undef REAL
#undef CUT
#undef GRAPH
#undef CHANNEL

// The annotations for the fields dde_blk_0_cfg to dde_blk_17_cfg of a convolution's command.
inline constexpr IntegerAnnotation kBlocks[] = {Blk0,  Blk1,  Blk2,  Blk3,  Blk4,  Blk5,
                                                Blk6,  Blk7,  Blk8,  Blk9,  Blk10, Blk11,
                                                Blk12, Blk13, Blk14, Blk15, Blk16, Blk17};

}  // namespace annotations

// Returns the annotation's value, or 0 if the operation has no such annotation or it isn't an
// integer.
int64_t GetIntAttr(Operation* op, const Annotation& annotation);
int64_t GetIntAttr(Operation* op, const FlagAnnotation& flag) = delete;  // use op->hasAttr(flag)

// Returns `value` as an MLIR attribute with the width and the sign of the annotation.
Attribute MakeAnnotationAttribute(MLIRContext* context, const IntegerAnnotation& annotation,
                                  uint64_t value);

struct AnnotationValue {
  const IntegerAnnotation& annotation;
  uint64_t value;
};
// Writes several annotations at once. MLIR copies all attributes of an operation with each change,
// so this is faster than one call for each annotation.
void SetAnnotations(Operation* op, ArrayRef<AnnotationValue> values);
void SetFlag(Operation* op, const FlagAnnotation& flag);

}  // namespace mlir::zuna::V3_0
