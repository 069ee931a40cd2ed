#pragma once

#include <mlir/IR/Operation.h>

// The notes of Notes.def. MLIR's own methods take them as names: op->hasAttr(notes::WgtCompress).

namespace mlir::zuna::V3_0 {

struct Note {
  explicit constexpr Note(StringRef noteName) : name(noteName) {}
  constexpr operator StringRef() const { return name; }  // NOLINT: a note is a name
  StringRef name;
};
struct MarkNote : Note {
  using Note::Note;
};
struct IntegerNote : Note {
  explicit constexpr IntegerNote(StringRef noteName, uint32_t bits, bool hasSign = false)
      : Note(noteName), width(bits), isSigned(hasSign) {}
  uint32_t width;
  bool isSigned;
};
struct RealNote : Note {
  using Note::Note;
};

// A way for signals from one engine to another, by the notes of those who wake and wait.
struct Channel {
  bool operator==(const Channel& other) const { return name == other.name; }
  bool operator<(const Channel& other) const { return name < other.name; }
  StringRef name;
  IntegerNote wakeup, wait;
  IntegerNote count;  // how many signals may be on their way
};

namespace notes {

#define MARK(name) inline constexpr MarkNote name(#name);
#define UINT(name, width) inline constexpr IntegerNote name(#name, width);
#define SINT(name, width) inline constexpr IntegerNote name(#name, width, /*hasSign=*/true);
#define REAL(name) inline constexpr RealNote name(#name);
#define CUT(name) inline constexpr Note name(#name);
#define GRAPH(name) inline constexpr Note name("QIR.Meta." #name);
#define CHANNEL(name)                                                   \
  inline constexpr Channel name{#name, IntegerNote("Wakeup_" #name, 1), \
                                IntegerNote("Wait_" #name, 1), IntegerNote(#name "_Count", 4)};
#include "proprietary/backends/zuna/v3/dialect/Notes.def"
#undef MARK
#undef UINT
#undef SINT
#undef REAL
#undef CUT
#undef GRAPH
#undef CHANNEL

inline constexpr IntegerNote kBlocks[] = {Blk0,  Blk1,  Blk2,  Blk3,  Blk4,  Blk5,
                                          Blk6,  Blk7,  Blk8,  Blk9,  Blk10, Blk11,
                                          Blk12, Blk13, Blk14, Blk15, Blk16, Blk17};

}  // namespace notes

// 0 when there is none, or no integer.
int64_t GetIntAttr(Operation* op, const Note& note);
int64_t GetIntAttr(Operation* op, const MarkNote& mark) = delete;  // ask hasAttr

// What stands on an operation for the value.
Attribute MakeNote(MLIRContext* context, const IntegerNote& note, uint64_t value);

struct NoteValue {
  const IntegerNote& note;
  uint64_t value;
};
void SetNotes(Operation* op, ArrayRef<NoteValue> values);
void SetMark(Operation* op, const MarkNote& mark);

}  // namespace mlir::zuna::V3_0
