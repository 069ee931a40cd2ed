#include "host/kipu/Pattern.h"

#include <fmt/core.h>

#include <limits>
#include <stdexcept>

namespace quiren::host::kipu {

using kernels::Fields;
using kernels::List;

namespace {

constexpr uint64_t kAlignment = 16;  // of constants

// Each function Serialize goes through the fields of a record of the stored format. `archive`
// writes or reads them, so both are done by the same code.

template <class Archive>
void Serialize(Archive& archive, Rows& rows) {
  Fields(archive, rows.buffer, rows.offset, rows.region, rows.pitches);
}

template <class Archive>
void Serialize(Archive&, Wait&) {}

template <class Archive>
void Serialize(Archive& archive, Copy& copy) {
  Serialize(archive, copy.source);
  Serialize(archive, copy.target);
  archive.Field(copy.elementBytes);
}

template <class Archive>
void Serialize(Archive& archive, Fill& fill) {
  Serialize(archive, fill.target);
  List(archive, fill.bytes);
}

// Writes or reads the inputs or the outputs of a kernel: for each of them, the description of its
// tensor, and the rows of a buffer where the tensor's elements lie.
template <class Archive>
void ReadOrWriteOperands(Archive& archive, std::vector<Operand>& operands) {
  // A damaged pattern can have a list with an impossible length. The function List refuses the list
  // if fewer than kMinBytes bytes are left for each element.
  constexpr size_t kMinBytes = sizeof(Operand::rows);
  List(archive, operands, kMinBytes, [&](Operand& operand) {
    Serialize(archive, operand.tensor);
    Serialize(archive, operand.rows);
  });
}

// Writes or reads a kernel: its operation, `way`, inputs and outputs.
template <class Archive>
void Serialize(Archive& archive, Kernel& kernel) {
  Serialize(archive, kernel.operation);
  archive.Field(kernel.way);
  ReadOrWriteOperands(archive, kernel.inputs);
  ReadOrWriteOperands(archive, kernel.outputs);
  // `way` selects one of the kernel's algorithms. When a kernel is read from a damaged file, `way`
  // can be a number that stands for no algorithm.
  if constexpr (Archive::kReads) {
    if (kernel.way > kernels::kLastWay) archive.Fail();
  }
}

// Makes `work` a Wait, Copy, Fill or Kernel. `kind` is the number that a stored pattern has for it.
// Returns false if there is no such kind.
template <size_t i = 0>
bool Emplace(decltype(Command::work)& work, uint32_t kind) {
  if constexpr (i == std::variant_size_v<decltype(Command::work)>) {
    return false;
  } else {
    if (kind != i) return Emplace<i + 1>(work, kind);
    work.emplace<i>();
    return true;
  }
}

template <class Archive>
void Serialize(Archive& archive, Command& command) {
  List(archive, command.waits);
  List(archive, command.semaphores);
  auto kind = static_cast<uint32_t>(command.work.index());
  archive.Field(kind);
  if constexpr (Archive::kReads) {
    if (!Emplace(command.work, kind)) return archive.Fail();
  }
  std::visit([&](auto& work) { Serialize(archive, work); }, command.work);
}

template <class Archive>
void Serialize(Archive& archive, Argument& argument) {
  std::vector<char> name(argument.name.begin(), argument.name.end());
  List(archive, name);
  archive.Field(argument.size);
  argument.name.assign(name.begin(), name.end());
}

// Reads or writes the arguments of a pattern.
template <class Archive>
void ReadOrWriteArguments(Archive& archive, std::vector<Argument>& arguments) {
  // A damaged pattern can have a list with an impossible length. The function List refuses the list
  // if fewer than kMinBytes bytes are left for each element.
  constexpr size_t kMinBytes = sizeof(Argument::size);
  List(archive, arguments, kMinBytes, [&](Argument& argument) { Serialize(archive, argument); });
}

// Reads or writes the commands of a pattern.
template <class Archive>
void ReadOrWriteCommands(Archive& archive, std::vector<Command>& commands) {
  // A damaged pattern can have a list with an impossible length. The function List refuses the list
  // if fewer than kMinBytes bytes are left for each command. The smallest command is a Wait: it is
  // stored as three numbers, the lengths of two empty lists and a kind.
  constexpr size_t kMinBytes = 3 * sizeof(uint32_t);
  List(archive, commands, kMinBytes, [&](Command& command) { Serialize(archive, command); });
}

// Returns the constants of a stored pattern, which have `size` bytes. The reader fails if fewer are
// left, which happens if the pattern is damaged.
std::span<const uint8_t> ReadConstants(kernels::Reader& reader, uint64_t size) {
  if (size > reader.BytesLeft()) {
    reader.Fail();
    return {};
  }
  const std::byte* constants = reader.Data(static_cast<size_t>(size));
  return {reinterpret_cast<const uint8_t*>(constants), static_cast<size_t>(size)};
}

// Writes constants in the form that ReadConstants reads.
void WriteConstants(kernels::Writer& writer,
                    const std::vector<std::span<const uint8_t>>& constants) {
  // ReadConstants expects zeros up to a multiple of 16 bytes before the constants, even if there
  // are no constants. This call writes only these zeros.
  writer.Data(nullptr, /*size=*/0);
  for (const auto& constant : constants) writer.Data(constant.data(), constant.size());
}

// Returns how many bytes the rows have together, without the gaps between them. The rows must be
// valid, that is, GetSpan must not return kInvalidSpan.
uint64_t CountBytes(const Rows& rows) {
  uint64_t bytes = 1;
  for (const uint32_t extent : rows.region) bytes *= extent;
  return bytes;
}

const char* FindProblem(const Wait&) { return nullptr; }

// Returns what is wrong with a command that copies rows, or nullptr if the command is valid. Its
// source and its target must have the same extents. Normally, the length of a row is compared in
// bytes. But if the copy adds a fourth element to pixels of three, it is compared in pixels.
const char* FindProblem(const Copy& copy) {
  auto source = copy.source.region, target = copy.target.region;
  if (copy.elementBytes > 0) {
    const uint64_t sourcePixel = uint64_t{3} * copy.elementBytes;
    const uint64_t targetPixel = uint64_t{4} * copy.elementBytes;
    if (source[0] % sourcePixel != 0) return "it copies a part of a pixel";
    source[0] = static_cast<uint32_t>(source[0] / sourcePixel);
    target[0] = target[0] % targetPixel == 0 ? static_cast<uint32_t>(target[0] / targetPixel) : 0;
  }
  return source != target ? "its source and its target differ in size" : nullptr;
}

const char* FindProblem(const Fill& fill) {
  return fill.bytes.empty() ? "it fills with nothing" : nullptr;
}

const char* FindProblem(const Kernel& kernel) {
  std::vector<const kernels::Tensor*> inputs, outputs;
  for (const auto& [operands, tensors] :
       {std::pair(&kernel.inputs, &inputs), std::pair(&kernel.outputs, &outputs)}) {
    for (const auto& [tensor, rows] : *operands) {
      if (tensor.Bytes() != CountBytes(rows)) return "an operand isn't as large as its part";
      tensors->push_back(&tensor);
    }
  }
  return kernels::Check(kernel.operation, inputs, outputs);
}

}  // namespace

uint64_t Rows::GetSpan() const {
  uint64_t span = region[0];
  if (span == 0) return kInvalidSpan;
  for (size_t i = 0; i < pitches.size(); ++i) {
    if (region[i + 1] == 1) continue;
    if (region[i + 1] == 0 || pitches[i] < span) return kInvalidSpan;
    span += uint64_t{pitches[i]} * (region[i + 1] - 1);
    if (span > std::numeric_limits<uint32_t>::max()) return kInvalidSpan;
  }
  return span;
}

bool Rows::IsDense() const { return GetSpan() == CountBytes(*this); }

const char* FindProblem(const Command& command) {
  const char* problem = nullptr;
  ForEachRows(command, [&](const Rows& rows, bool isWritten) {
    if (rows.GetSpan() == Rows::kInvalidSpan)
      problem = "its rows are empty, overlap or have no end";
    if (isWritten && rows.buffer == Rows::kConstants) problem = "it writes into a constant";
  });
  if (problem) return problem;
  return std::visit([](const auto& work) { return FindProblem(work); }, command.work);
}

// Reads all fields of the pattern if `archive` is a Reader, and writes them if it is a Writer. One
// function does both, so that both use the same format.
template <class Archive>
void Pattern::ReadOrWriteFields(Archive& archive) {
  archive.Field(header);
  List(archive, addresses);
  archive.Field(isOutOfOrder);
  ReadOrWriteArguments(archive, arguments);
  archive.Field(constantBytes_);
  if constexpr (Archive::kReads) {
    constants_ = {ReadConstants(archive, constantBytes_)};
  } else {
    WriteConstants(archive, constants_);
  }
  ReadOrWriteCommands(archive, commands);
}

namespace {

// Returns the size of the buffer that commands know by this number, or 0 if there is none.
uint64_t GetBufferSize(const Pattern& pattern, uint32_t buffer) {
  if (buffer == Rows::kConstants) return pattern.GetConstants().size();
  return buffer < pattern.arguments.size() ? pattern.arguments[buffer].size : 0;
}

// Returns what is wrong with command number `index` of a pattern, or nullptr if nothing is. Each
// command must be sound, only wait for earlier ones, and not reach beyond the end of a buffer.
const char* FindProblemInPattern(const Pattern& pattern, size_t index) {
  const Command& command = pattern.commands[index];
  const auto isEarlier = [&](uint32_t other) { return other < index; };
  if (!std::ranges::all_of(command.waits, isEarlier)) return "it waits for one that comes later";
  if (const char* problem = FindProblem(command)) return problem;

  // A command reads and writes rows of bytes in buffers. Check that each buffer has all of them.
  bool fits = true;
  ForEachRows(command, [&](const Rows& rows, bool /*isWritten*/) {
    const uint64_t end = rows.offset + rows.GetSpan();
    if (end > GetBufferSize(pattern, rows.buffer)) fits = false;
  });
  // This error text says "an argument" even if the buffer is that of the constants.
  return fits ? nullptr : "it reaches beyond an argument";
}

}  // namespace

// Reads a stored pattern, that is, a program for the KIPU. It can come from a file, so all commands
// are checked. Returns false, and the reason in `problem`, if something is wrong.
bool Pattern::Read(std::span<const uint8_t> bytes, std::string& problem) {
  kernels::Reader reader(std::as_bytes(bytes));
  ReadOrWriteFields(reader);  // reads them, because it gets a Reader
  if (header.magic != PatternHeader::kMagic || header.version != PatternHeader::kVersion) {
    problem = "this is no pattern of this version";
    return false;
  }
  if (reader.failed() || reader.BytesLeft() > 0 || header.size != bytes.size() ||
      addresses.size() != arguments.size()) {
    problem = "the pattern is damaged";
    return false;
  }

  for (size_t i = 0; i < commands.size(); ++i) {
    if (const char* reason = FindProblemInPattern(*this, i)) {
      problem = fmt::format("command {} of {}: {}", i + 1, commands.size(), reason);
      return false;
    }
  }
  return true;
}

void Pattern::Finish() {
  addresses.assign(arguments.size(), 0);
  kernels::Writer counter;  // without memory, it only counts the bytes
  ReadOrWriteFields(counter);
  if (counter.GetSize() > std::numeric_limits<uint32_t>::max()) {
    throw std::length_error("a pattern is too large");
  }
  header.size = static_cast<uint32_t>(counter.GetSize());
}

void Pattern::Write(std::byte* memory) {
  kernels::Writer writer(memory);
  ReadOrWriteFields(writer);
}

uint32_t Pattern::AddConstant(std::span<const uint8_t> bytes) {
  const uint64_t offset = (constantBytes_ + kAlignment - 1) / kAlignment * kAlignment;
  if (offset + bytes.size() > std::numeric_limits<uint32_t>::max()) {
    throw std::length_error("constants are too large");
  }
  constants_.push_back(bytes);
  constantBytes_ = offset + bytes.size();
  return static_cast<uint32_t>(offset);
}

}  // namespace quiren::host::kipu
