#pragma once

#include <algorithm>

#include "proprietary/backends/zuna/v3/LayerChecks.h"
#include "proprietary/backends/zuna/v3/command/CmdStreamAssembler.h"
#include "proprietary/backends/zuna/v3/dialect/Ops.h"
#include "proprietary/backends/zuna/v3/dialect/Queries.h"

// Functions that the encoders of several engines share. An encoder is the method `encode` of an
// operation. It turns the operation into commands, with the decisions of earlier stages, which
// stand on operations as notes (see dialect/Notes.def).
//
// The fields of commands have the names of quiren/proprietary/zuna3/Commands.def.

namespace mlir::zuna::V3_0 {

using quiren::zuna::V3_0::CmdStreamAssembler;
using quiren::zuna::V3_0::EngineCmdGroup;
using quiren::zuna3::Engine;

template <typename Command>
using CommandBuilder = quiren::zuna::V3_0::OpBuilder<Command>;

// Reports that `op`, or its mode, has no encoder, and returns a failure.
LogicalResult ReportNoEncoder(Operation* op);

// Returns the quiren::zuna3::DataFormat of the type. For a type that ZUNA 3.0 doesn't support,
// returns a number that is too large for any field, so that the command can't be written.
uint32_t GetTypeCode(quiren::qir::DataType type);
// Returns the value of a field for a type's sign: false for unsigned integers, and true also for
// floats.
inline bool HasSign(quiren::qir::DataType type) { return !quiren::qir::IsUnsignedInteger(type); }

// Sets each field to the value of its note on `op`.
template <typename Command>
void SetFromAttrs(CommandBuilder<Command>& command, Operation* op,
                  std::initializer_list<std::pair<typename Command::Field, IntegerNote>> fields) {
  for (const auto& [field, note] : fields) command.Set(field, GetIntAttr(op, note));
}

// Returns whether `op` has one of these notes with a value other than 0. The dependency analysis
// writes such notes on operations that wait for a signal or give one.
inline bool HasAnyMark(Operation* op, std::initializer_list<IntegerNote> marks) {
  return llvm::any_of(marks, [&](const IntegerNote& mark) { return GetIntAttr(op, mark) != 0; });
}

// Sets the fields for the banks of the share buffer from which an engine reads its input.
template <typename Command>
void SetReadBanks(CommandBuilder<Command>& command, Operation* reader) {
  command.Set(Command::rsbuf_mode, 1);
  SetFromAttrs(command, reader,
               {{Command::rsbuf_startaddr, notes::RSBufStartAddr},
                {Command::rsbuf_endaddr, notes::RSBufEndAddr}});
}
// Sets the fields for the banks of the share buffer to which an engine writes its result.
template <typename Command>
void SetWrittenBanks(CommandBuilder<Command>& command, Operation* writer) {
  command.Set(Command::wsbuf_mode, 1);
  SetFromAttrs(command, writer,
               {{Command::wsbuf_startaddr, notes::WSBufStartAddr},
                {Command::wsbuf_endaddr, notes::WSBufEndAddr},
                {Command::wsbuf_consumer, notes::WSBufConsumers}});
}

// Sets the fields for the padding of a convolution or pool. The padding is negative where the last
// window ends inside of the image. Engines need 0 there.
template <typename Command>
void SetPadding(CommandBuilder<Command>& command, const quiren::NNPadding& padding) {
  const auto set = [&](typename Command::Field field, uint32_t extent) {
    command.Set(field, std::max<int16_t>(static_cast<int16_t>(extent), 0));
  };
  set(Command::pad_left, padding.left);
  set(Command::pad_right, padding.right);
  set(Command::pad_top, padding.top);
  set(Command::pad_bottom, padding.bottom);
}

// Returns the id that AssignObjectIds has given to the operation's buffer or signal.
uint64_t GetObjectId(Operation* op);

// Sets the field to the address of an element. `element` is its distance from the first element
// that `pitch` describes.
template <typename Command>
void SetAddress(CommandBuilder<Command>& command, typename Command::Field field,
                const BufferPitch& pitch, int64_t element = 0) {
  command.SetAddress(field, GetObjectId(pitch.value.getDefiningOp()),
                     (pitch.base + element) * pitch.elemBytes);
}
// Returns how many bytes of its line lie before the first element.
inline uint32_t GetBytesInLine(const BufferPitch& pitch) {
  return pitch.base * pitch.elemBytes % kLineBytes;
}
// Converts a pitch from elements to lines of 16 bytes, which some fields count.
inline int64_t ToLines(const BufferPitch& pitch, int64_t elements) {
  return elements * pitch.elemBytes / kLineBytes;
}

// Sets the fields for a tensor that a `zuna.HSFL_M` keeps. Its buffer has two halves, so that one
// can be read while the other is written.
template <typename Command>
CommandBuilder<Command>& SetKeptTensor(CommandBuilder<Command>& command, Operation* shuffler) {
  const BufferPitch pitch = GetHistoryPitch(shuffler);
  const uint64_t size = cast<DramBufferInterface>(shuffler).getBufferSize();
  SetAddress(command, Command::start_addr1, pitch);
  command.SetAddress(Command::start_addr2, GetObjectId(shuffler), size / 2);
  return command.Set(Command::pitch_w, pitch.pitchH);
}

// Sets the eight fields from `first` on to the numbers of the operations' signals. For an operation
// with the note `hseId`, this is the number. Other numbers are chosen when the network is loaded.
inline constexpr size_t kMaxSignalsOfCommand = 8;
template <typename Command>
void SetSignals(CommandBuilder<Command>& command, typename Command::Field first,
                ArrayRef<Operation*> signals) {
  for (size_t i = 0; i < kMaxSignalsOfCommand; ++i) {
    const auto field = static_cast<typename Command::Field>(first + i);
    if (i >= signals.size()) {
      command.Set(field, quiren::zuna3::kNoSignal);
    } else if (signals[i]->hasAttr(notes::hseId)) {
      command.Set(field, GetIntAttr(signals[i], notes::hseId));
    } else {
      command.SetAddress(field, GetObjectId(signals[i]));
    }
  }
}

}  // namespace mlir::zuna::V3_0
