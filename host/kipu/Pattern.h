// A pattern is a compiled program of the KIPU: commands, and the constants that they read. The
// buffers that it gets anew for each execution are its arguments. Commands refer to them by number.
//
//   a batch ─► Finish, Write ─► bytes ─► Read ─► the player, and the KIPU
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string>
#include <variant>
#include <vector>

#include "host/kernels/Once.h"
#include "host/kernels/Storage.h"

namespace quiren::host::kipu {

// Rows of bytes in a buffer, which don't overlap. Rows make up slices, and slices make up blocks.
struct Rows {
  static constexpr uint32_t kConstants = ~0u;
  static constexpr uint64_t kInvalidSpan = ~uint64_t{0};

  // Returns the number of bytes from the start of the first row to the end of the last one, gaps
  // included. Returns kInvalidSpan if the rows are empty or overlap, or if 32 bits can't hold the
  // number.
  uint64_t GetSpan() const;
  // Returns whether there are no gaps.
  bool IsDense() const;
  bool operator==(const Rows&) const = default;

  uint32_t buffer = 0;  // the number of an argument, or kConstants
  uint32_t offset = 0;  // of the first row in the buffer, in bytes
  // The number of bytes in a row, rows in a slice, slices in a block, and blocks.
  std::array<uint32_t, 4> region = {1, 1, 1, 1};
  // The distance from a row, slice or block to the next one, in bytes.
  std::array<uint32_t, 3> pitches = {};
};

// What a command can do: copy rows, fill them, run a kernel, or only wait.
struct Copy {
  Rows source, target;
  // Usually 0, for a plain copy. Otherwise pixels of three elements of this size become pixels of
  // four, the last of which is 0.
  uint32_t elementBytes = 0;
};
struct Fill {
  Rows target;
  std::vector<uint8_t> bytes;  // repeated in each row, from its start on
};
struct Operand {
  kernels::Tensor tensor;  // without data
  Rows rows;               // where its elements lie
};
struct Kernel {
  kernels::Operation operation;
  kernels::Way way = kernels::Way::kByWork;
  std::vector<Operand> inputs, outputs;
};
struct Wait {};

struct Command {
  // The numbers of earlier commands that have to be done first.
  std::vector<uint32_t> waits = {};
  // Hardware semaphores. A Wait starts when all of them were sent, and takes them. Any other
  // command sends them when it is done.
  std::vector<uint32_t> semaphores = {};
  std::variant<Wait, Copy, Fill, Kernel> work = {};
};

struct Argument {
  std::string name;
  uint32_t size = 0;  // in bytes
};

// The start of a pattern's bytes. The number of arguments and their device addresses follow. Before
// an execution, the player writes these addresses, and `counters`, into the bytes.
struct PatternHeader {
  static constexpr uint32_t kMagic = 0x4E545056, kVersion = 1;  // "VPTN"

  uint32_t magic = kMagic, version = kVersion;
  uint32_t size = 0;  // of the whole pattern, in bytes
  // The device address and size of the memory for CounterRecords, which tell when kernels ran.
  uint32_t counters = 0, counterBytes = 0;
};
// Where the first argument's device address lies.
inline constexpr size_t kOffsetOfAddresses = sizeof(PatternHeader) + sizeof(uint32_t);

class Pattern {
 public:
  // Reads a pattern that may be damaged. Returns false, with the reason in `problem`, if a command
  // could reach beyond its arguments. The bytes must begin at a multiple of 16. The pattern uses
  // its constants where they lie in there.
  bool Read(std::span<const uint8_t> bytes, std::string& problem);

  // Sets the size in the header. Must be called before `Write`, when everything else is complete.
  void Finish();
  // Writes header.size bytes.
  void Write(std::byte* memory);

  // Adds a constant and returns its offset, for Rows::offset. Its bytes are only read by `Write`.
  uint32_t AddConstant(std::span<const uint8_t> bytes);
  // Returns the memory of all constants. Only for patterns that were read.
  std::span<const uint8_t> GetConstants() const { return constants_.front(); }

  PatternHeader header;
  std::vector<uint32_t> addresses;  // device addresses, by argument
  std::vector<Argument> arguments;
  bool isOutOfOrder = false;  // whether commands only wait for those in Command::waits
  std::vector<Command> commands;

 private:
  template <class Archive>
  void Walk(Archive& archive);

  std::vector<std::span<const uint8_t>> constants_;
  uint64_t constantBytes_ = 0;
};

// Calls f(rows, isWritten) for all rows that a command reads or writes.
template <class AnyCommand, class F>
void ForEachRows(AnyCommand& command, F&& f) {
  std::visit(
      [&](auto& work) {
        if constexpr (requires { work.inputs; }) {
          for (auto& input : work.inputs) f(input.rows, false);
          for (auto& output : work.outputs) f(output.rows, true);
        }
        if constexpr (requires { work.source; }) f(work.source, false);
        if constexpr (requires { work.target; }) f(work.target, true);
      },
      command.work);
}

// Returns what is wrong with a command, or nullptr. Doesn't check the arguments that it refers to.
const char* FindProblem(const Command& command);

}  // namespace quiren::host::kipu
