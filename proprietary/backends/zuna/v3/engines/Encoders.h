#pragma once

#include <algorithm>

#include "proprietary/backends/zuna/v3/LayerChecks.h"
#include "proprietary/backends/zuna/v3/command/CmdStreamAssembler.h"
#include "proprietary/backends/zuna/v3/dialect/Ops.h"
#include "proprietary/backends/zuna/v3/dialect/Queries.h"

// What the encoders of several engines write alike. They are the `encode` methods of operations,
// and read the attributes that tiling, buffers and the dependency analysis have left there.

namespace mlir::zuna::V3_0 {

using quiren::zuna::V3_0::CmdStreamAssembler;
using quiren::zuna::V3_0::EngineCmdGroup;
using quiren::zuna3::Engine;

template <typename Command>
using CommandBuilder = quiren::zuna::V3_0::OpBuilder<Command>;

LogicalResult ReportNoEncoder(Operation* op);

// The number by which commands know a type. Types that ZUNA 3.0 doesn't take fit into no field.
uint32_t GetTypeCode(quiren::qir::DataType type);
// Engines want to be told only of integers without a sign.
inline bool HasSign(quiren::qir::DataType type) { return !quiren::qir::IsUnsignedInteger(type); }

// Sets the fields to these notes.
template <typename Command>
void SetFromAttrs(CommandBuilder<Command>& command, Operation* op,
                  std::initializer_list<std::pair<typename Command::Field, IntegerNote>> fields) {
  for (const auto& [field, note] : fields) command.Set(field, GetIntAttr(op, note));
}

// The dependency analysis marks operations that wait or wake with an integer that isn't 0.
inline bool HasAnyMark(Operation* op, std::initializer_list<IntegerNote> marks) {
  return llvm::any_of(marks, [&](const IntegerNote& mark) { return GetIntAttr(op, mark) != 0; });
}

// The banks of the shared buffer that an engine reads, and those that it writes.
template <typename Command>
void SetReadBanks(CommandBuilder<Command>& command, Operation* reader) {
  command.Set(Command::rsbuf_mode, 1);
  SetFromAttrs(command, reader,
               {{Command::rsbuf_startaddr, notes::RSBufStartAddr},
                {Command::rsbuf_endaddr, notes::RSBufEndAddr}});
}
template <typename Command>
void SetWrittenBanks(CommandBuilder<Command>& command, Operation* writer) {
  command.Set(Command::wsbuf_mode, 1);
  SetFromAttrs(command, writer,
               {{Command::wsbuf_startaddr, notes::WSBufStartAddr},
                {Command::wsbuf_endaddr, notes::WSBufEndAddr},
                {Command::wsbuf_consumer, notes::WSBufConsumers}});
}

// A window that ends inside of the picture has a negative padding there; engines take it as none.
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

// The id that AssignObjectIds has given to the operation: that of its buffer, or of its signal.
uint64_t GetObjectId(Operation* op);

// Makes the field the address of an element, counted from the first one that the pitch describes.
template <typename Command>
void SetAddress(CommandBuilder<Command>& command, typename Command::Field field,
                const BufferPitch& pitch, int64_t element = 0) {
  command.SetAddress(field, GetObjectId(pitch.value.getDefiningOp()),
                     (pitch.base + element) * pitch.elemBytes);
}
// Of the unit of 16 bytes in which the first element lies, how many bytes come before it.
inline uint32_t GetBytesInUnit(const BufferPitch& pitch) {
  return pitch.base * pitch.elemBytes % 16;
}
// Addresses and some pitches count such units.
inline int64_t ToUnits(const BufferPitch& pitch, int64_t elements) {
  return elements * pitch.elemBytes / 16;
}

// A tensor that a `zuna.HSFL_M` keeps. Its buffer has two halves, so that one can be read while
// the other is written.
template <typename Command>
CommandBuilder<Command>& SetKeptTensor(CommandBuilder<Command>& command, Operation* shuffler) {
  const BufferPitch pitch = GetHistoryPitch(shuffler);
  const uint64_t size = cast<DramBufferInterface>(shuffler).getBufferSize();
  SetAddress(command, Command::start_addr1, pitch);
  command.SetAddress(Command::start_addr2, GetObjectId(shuffler), size / 2);
  return command.Set(Command::pitch_w, pitch.pitchH);
}

// The eight fields from `first` on get the signals of these operations. Where an operation has no
// "hseId", the number is written when the network is loaded.
inline constexpr size_t kMostSignals = 8;
template <typename Command>
void SetSignals(CommandBuilder<Command>& command, typename Command::Field first,
                ArrayRef<Operation*> signals) {
  for (size_t i = 0; i < kMostSignals; ++i) {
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
