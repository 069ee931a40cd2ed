#pragma once

#include <mlir/IR/Operation.h>

// A note is an attribute that one stage of the compiler leaves on an operation for a later stage,
// and that the operation doesn't declare. Notes.def lists them all. In code a note is a constant in
// `notes`, which MLIR's own methods take as the attribute's name: op->hasAttr(notes::WgtCompress)

namespace mlir::zuna::V3_0 {

struct Note {
  explicit constexpr Note(StringRef noteName) : name(noteName) {}
  constexpr operator StringRef() const { return name; }  // NOLINT: MLIR's methods take names
  StringRef name;
};
// A note without a value: an operation has it or not.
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

// A channel carries signals from one engine to another. `ste_sbld`, for example, leads from the
// store engine (STE) to the loader of the share buffer (SBLD).
struct Channel {
  bool operator==(const Channel& other) const { return name == other.name; }
  bool operator<(const Channel& other) const { return name < other.name; }
  StringRef name;
  IntegerNote wakeup;  // 1 on an operation that gives a signal when it is done
  IntegerNote wait;    // 1 on an operation that waits for a signal before it begins
  IntegerNote count;   // how many signals the channel may hold at once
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

// The notes for the fields dde_blk_0_cfg to dde_blk_17_cfg of a convolution's command.
inline constexpr IntegerNote kBlocks[] = {Blk0,  Blk1,  Blk2,  Blk3,  Blk4,  Blk5,
                                          Blk6,  Blk7,  Blk8,  Blk9,  Blk10, Blk11,
                                          Blk12, Blk13, Blk14, Blk15, Blk16, Blk17};

}  // namespace notes

// Returns the note's value, or 0 if the operation has no such note or it isn't an integer.
int64_t GetIntAttr(Operation* op, const Note& note);
int64_t GetIntAttr(Operation* op, const MarkNote& mark) = delete;  // use op->hasAttr(mark)

// Returns the attribute that represents `value` in this note, with the note's width and sign.
Attribute MakeNote(MLIRContext* context, const IntegerNote& note, uint64_t value);

struct NoteValue {
  const IntegerNote& note;
  uint64_t value;
};
// Writes all these notes at once. MLIR copies an operation's attributes with each change, so this
// is faster than one call for each note.
void SetNotes(Operation* op, ArrayRef<NoteValue> values);
void SetMark(Operation* op, const MarkNote& mark);

}  // namespace mlir::zuna::V3_0
