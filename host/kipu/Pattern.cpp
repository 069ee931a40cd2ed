#include "host/kipu/Pattern.h"

#include <fmt/core.h>

#include <limits>
#include <stdexcept>

namespace quiren::host::kipu {

using kernels::Fields;
using kernels::List;

namespace {

constexpr uint64_t kAlignment = 16;  // of constants

// Each Walk visits the fields of a record, both to write and to read it.

template <class Archive>
void Walk(Archive& archive, Rows& rows) {
  Fields(archive, rows.buffer, rows.offset, rows.region, rows.pitches);
}

template <class Archive>
void Walk(Archive&, Wait&) {}

template <class Archive>
void Walk(Archive& archive, Copy& copy) {
  Walk(archive, copy.source);
  Walk(archive, copy.target);
  archive.Field(copy.elementBytes);
}

template <class Archive>
void Walk(Archive& archive, Fill& fill) {
  Walk(archive, fill.target);
  List(archive, fill.bytes);
}

template <class Archive>
void Walk(Archive& archive, Kernel& kernel) {
  Walk(archive, kernel.operation);
  archive.Field(kernel.way);
  for (auto* operands : {&kernel.inputs, &kernel.outputs}) {
    List(archive, *operands, sizeof(Rows), [&](Operand& operand) {
      Walk(archive, operand.tensor);
      Walk(archive, operand.rows);
    });
  }
  if constexpr (Archive::kReads) {
    if (kernel.way > kernels::kLastWay) archive.Fail();
  }
}

// Makes `work` a Wait, Copy, Fill or Kernel, depending on the `kind` in a file. Returns false if
// there is no such kind.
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
void Walk(Archive& archive, Command& command) {
  List(archive, command.waits);
  List(archive, command.semaphores);
  auto kind = static_cast<uint32_t>(command.work.index());
  archive.Field(kind);
  if constexpr (Archive::kReads) {
    if (!Emplace(command.work, kind)) return archive.Fail();
  }
  std::visit([&](auto& work) { Walk(archive, work); }, command.work);
}

template <class Archive>
void Walk(Archive& archive, Argument& argument) {
  std::vector<char> name(argument.name.begin(), argument.name.end());
  List(archive, name);
  archive.Field(argument.size);
  argument.name.assign(name.begin(), name.end());
}

// Returns how many bytes there are in rows, without the gaps. Only for rows whose span is valid.
uint64_t CountBytes(const Rows& rows) {
  uint64_t bytes = 1;
  for (const uint32_t extent : rows.region) bytes *= extent;
  return bytes;
}

const char* FindProblem(const Wait&) { return nullptr; }

const char* FindProblem(const Copy& copy) {
  auto source = copy.source.region, target = copy.target.region;
  if (copy.elementBytes > 0) {
    // Compare the number of pixels, which have three elements in the source and four in the target.
    const uint64_t pixel = uint64_t{3} * copy.elementBytes;
    if (source[0] % pixel != 0) return "it copies a part of a pixel";
    source[0] = static_cast<uint32_t>(source[0] / pixel);
    target[0] =
        target[0] % (pixel / 3 * 4) == 0 ? static_cast<uint32_t>(target[0] / (pixel / 3 * 4)) : 0;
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

template <class Archive>
void Pattern::Walk(Archive& archive) {
  archive.Field(header);
  List(archive, addresses);
  archive.Field(isOutOfOrder);
  List(archive, arguments, sizeof(Argument::size),
       [&](Argument& argument) { kipu::Walk(archive, argument); });
  archive.Field(constantBytes_);
  if constexpr (Archive::kReads) {
    const auto size = static_cast<size_t>(std::min<uint64_t>(constantBytes_, archive.Left() + 1));
    constants_ = {{reinterpret_cast<const uint8_t*>(archive.Data(size)), size}};
  } else {
    // Align the constants, as the reader expects it even if there are none.
    archive.Data(nullptr, 0);
    for (const auto& constant : constants_) archive.Data(constant.data(), constant.size());
  }
  constexpr size_t kSmallestCommand = 3 * sizeof(uint32_t);  // two empty lists and a kind
  List(archive, commands, kSmallestCommand,
       [&](Command& command) { kipu::Walk(archive, command); });
}

bool Pattern::Read(std::span<const uint8_t> bytes, std::string& problem) {
  kernels::Reader reader(std::as_bytes(bytes));
  Walk(reader);
  if (header.magic != PatternHeader::kMagic || header.version != PatternHeader::kVersion) {
    problem = "this is no pattern of this version";
    return false;
  }
  if (reader.failed() || reader.Left() > 0 || header.size != bytes.size() ||
      addresses.size() != arguments.size()) {
    problem = "the pattern is damaged";
    return false;
  }

  for (size_t i = 0; i < commands.size(); ++i) {
    const Command& command = commands[i];
    const char* reason = FindProblem(command);
    if (std::ranges::any_of(command.waits, [&](uint32_t other) { return other >= i; })) {
      reason = "it waits for one that comes later";
    }
    ForEachRows(command, [&](const Rows& rows, bool) {
      const bool isConstant = rows.buffer == Rows::kConstants;
      const uint64_t size = isConstant                       ? GetConstants().size()
                            : rows.buffer < arguments.size() ? arguments[rows.buffer].size
                                                             : 0;
      if (!reason && rows.offset + rows.GetSpan() > size) reason = "it reaches beyond an argument";
    });
    if (reason) {
      problem = fmt::format("command {} of {}: {}", i + 1, commands.size(), reason);
      return false;
    }
  }
  return true;
}

void Pattern::Finish() {
  addresses.assign(arguments.size(), 0);
  kernels::Writer counter;
  Walk(counter);
  if (counter.GetSize() > std::numeric_limits<uint32_t>::max()) {
    throw std::length_error("a pattern is too large");
  }
  header.size = static_cast<uint32_t>(counter.GetSize());
}

void Pattern::Write(std::byte* memory) {
  kernels::Writer writer(memory);
  Walk(writer);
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
