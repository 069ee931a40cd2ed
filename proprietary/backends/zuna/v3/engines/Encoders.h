#pragma once

#include <algorithm>

#include "proprietary/backends/zuna/v3/LayerChecks.h"
#include "proprietary/backends/zuna/v3/command/CmdStreamAssembler.h"
#include "proprietary/backends/zuna/v3/dialect/Ops.h"
#include "proprietary/backends/zuna/v3/dialect/Queries.h"

// Functions that the encoders of several engines share. An encoder is the method `encode` of an
// operation, which turns the operation into commands. It also reads annotations, by which earlier
// stages of the compiler have told their decisions (see dialect/Annotations.def).
//
// Commands and their fields have the names of quiren/proprietary/zuna3/Commands.def.

namespace mlir::zuna::V3_0 {

using quiren::zuna::V3_0::CmdStreamAssembler;
using quiren::zuna::V3_0::EngineCmdGroup;
using quiren::zuna3::Engine;

template <typename Command>
using CommandBuilder = quiren::zuna::V3_0::OpBuilder<Command>;

// Reports that `op`, or its mode, has no encoder, and returns a failure.
LogicalResult ReportNoEncoder(Operation* op);

// Returns the number that stands for `type` in commands. quiren::zuna3::DataFormat lists these
// numbers. For a type that ZUNA 3.0 doesn't support, returns a number that is too large for any
// field, so that setting the field fails.
uint32_t GetTypeCode(quiren::qir::DataType type);
// Returns the value of a field that tells whether a type has a sign: false only for unsigned
// integers.
inline bool HasSign(quiren::qir::DataType type) { return !quiren::qir::IsUnsignedInteger(type); }

// Sets each field to the value of its annotation on `op`, or to 0 if `op` doesn't have it.
template <typename Command>
void SetFromAttrs(
    CommandBuilder<Command>& command, Operation* op,
    std::initializer_list<std::pair<typename Command::Field, IntegerAnnotation>> fields) {
  for (const auto& [field, annotation] : fields) command.Set(field, GetIntAttr(op, annotation));
}

// Returns whether one of these annotations of `op` is set. They say for which signals the operation
// waits, and which ones it gives to other engines.
inline bool HasAnySignal(Operation* op, std::initializer_list<IntegerAnnotation> signals) {
  return llvm::any_of(signals,
                      [&](const IntegerAnnotation& signal) { return GetIntAttr(op, signal) != 0; });
}

// Sets the fields for the banks of the share buffer from which an engine reads its input.
template <typename Command>
void SetReadBanks(CommandBuilder<Command>& command, Operation* reader) {
  command.Set(Command::rsbuf_mode, 1);
  SetFromAttrs(command, reader,
               {{Command::rsbuf_startaddr, annotations::RSBufStartAddr},
                {Command::rsbuf_endaddr, annotations::RSBufEndAddr}});
}
// Sets the fields for the banks of the share buffer to which an engine writes its result.
template <typename Command>
void SetWrittenBanks(CommandBuilder<Command>& command, Operation* writer) {
  command.Set(Command::wsbuf_mode, 1);
  SetFromAttrs(command, writer,
               {{Command::wsbuf_startaddr, annotations::WSBufStartAddr},
                {Command::wsbuf_endaddr, annotations::WSBufEndAddr},
                {Command::wsbuf_consumer, annotations::WSBufConsumers}});
}

// Sets the fields for the padding of a convolution or pool. A padding that is negative as a 16-bit
// number becomes 0.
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

// Returns the id of the operation's buffer or signal, which AssignObjectIds has chosen.
uint64_t GetObjectId(Operation* op);

// Sets the field to the address of an element of a tensor. Most fields only tell the line of 16
// bytes in which it lies. `pitch` tells where the tensor lies, and `element` is the position of the
// element in the buffer, counted from the tensor's first one.
template <typename Command>
void SetAddress(CommandBuilder<Command>& command, typename Command::Field field,
                const BufferPitch& pitch, int64_t element = 0) {
  command.SetAddress(field, GetObjectId(pitch.value.getDefiningOp()),
                     (pitch.base + element) * pitch.elemBytes);
}
// Sets the field to the address of a tensor or table.
template <typename Command>
void SetAddress(CommandBuilder<Command>& command, typename Command::Field field, Value tensor) {
  BufferPitch pitch;
  GetPitch(tensor, pitch);
  SetAddress(command, field, pitch);
}
// Memory is read in lines of 16 bytes. Returns how many bytes lie before the tensor in its first
// line.
inline uint32_t GetBytesInLine(const BufferPitch& pitch) {
  return pitch.base * pitch.elemBytes % kLineBytes;
}
// Converts a pitch from elements to whole lines of 16 bytes, since some fields need it like that.
inline int64_t ToLines(const BufferPitch& pitch, int64_t elements) {
  return elements * pitch.elemBytes / kLineBytes;
}

// Sets the fields for a tensor that the shuffler engine keeps for a later operation
// (`zuna.HSFL_M`). If there are several tiles, its buffer has two halves, so that one can be read
// while the other one is written.
template <typename Command>
CommandBuilder<Command>& SetKeptTensor(CommandBuilder<Command>& command, Operation* shuffler) {
  const BufferPitch pitch = GetHistoryPitch(shuffler);
  const uint64_t size = cast<DramBufferInterface>(shuffler).getBufferSize();
  SetAddress(command, Command::start_addr1, pitch);
  command.SetAddress(Command::start_addr2, GetObjectId(shuffler), size / 2);
  return command.Set(Command::pitch_w, pitch.pitchH);
}

// A command has eight fields for signals, and `first` is the first of them. Sets each field to the
// number of one signal, or to kNoSignal if there are fewer signals. The number is the annotation
// `hseId` of an operation in `signals`. If the operation lacks this annotation,
// BindHardwareSemaphores chooses the number later.
inline constexpr size_t kMaxSignalsOfCommand = 8;
template <typename Command>
void SetSignals(CommandBuilder<Command>& command, typename Command::Field first,
                ArrayRef<Operation*> signals) {
  for (size_t i = 0; i < kMaxSignalsOfCommand; ++i) {
    const auto field = static_cast<typename Command::Field>(first + i);
    if (i >= signals.size()) {
      command.Set(field, quiren::zuna3::kNoSignal);
    } else if (signals[i]->hasAttr(annotations::hseId)) {
      command.Set(field, GetIntAttr(signals[i], annotations::hseId));
    } else {
      command.SetAddress(field, GetObjectId(signals[i]));
    }
  }
}

}  // namespace mlir::zuna::V3_0
