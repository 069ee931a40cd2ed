// A pattern is a compiled program for the KIPU: commands, and the constants that they read. All
// other buffers that the commands use are the pattern's arguments. Each run can use other memory
// for the arguments, so commands refer to them by number.
//
// 1. A ClBatch (in runtime/) records commands in a Pattern.
// 2. Pattern::Finish and Pattern::Write turn the Pattern into bytes.
// 3. The player (in player/) writes the addresses of the arguments into these bytes.
// 4. The simulated KIPU (in core/) reads the bytes by Pattern::Read, and executes the commands.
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

// The bytes of a buffer that a command reads or writes. They lie in rows, which don't overlap.
// Several rows make a slice, and several slices make a block.
struct Rows {
  static constexpr uint32_t kConstants = ~0u;
  static constexpr uint64_t kInvalidSpan = ~uint64_t{0};

  // Returns the number of bytes from the start of the first row to the end of the last one, gaps
  // included. Returns kInvalidSpan if the rows are empty, if a row, slice or block begins before
  // the end of the previous one, or if the number has more than 32 bits.
  uint64_t GetSpan() const;
  // Returns whether there are no gaps between the rows.
  bool IsDense() const;
  bool operator==(const Rows&) const = default;

  // The buffer's number: the index of an argument of the pattern, or kConstants. While a ClBatch
  // still records commands, it is an index in ClBatch::buffers_ instead.
  uint32_t buffer = 0;
  uint32_t offset = 0;  // of the first row in the buffer, in bytes
  // The number of bytes in a row, rows in a slice, slices in a block, and blocks.
  std::array<uint32_t, 4> region = {1, 1, 1, 1};
  // The distance from a row, slice or block to the next one, in bytes.
  std::array<uint32_t, 3> pitches = {};
};

// The four things that a command can do: copy rows (Copy), fill them (Fill), run a kernel (Kernel),
// or only wait for signals of other accelerators (Wait).
struct Copy {
  Rows source, target;
  // 0 for a plain copy. Otherwise, each pixel has three elements of this size, and the copy adds a
  // fourth one, which is 0.
  uint32_t elementBytes = 0;
};
struct Fill {
  Rows target;
  std::vector<uint8_t> bytes;  // each row is filled with these bytes, again and again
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
  // The numbers of earlier commands that must be done before this one starts.
  std::vector<uint32_t> waits = {};
  // The numbers of hardware semaphores, by which accelerators wait for each other. A Wait waits for
  // a signal of each of them. Any other command sends a signal to each of them when it is done.
  std::vector<uint32_t> semaphores = {};
  std::variant<Wait, Copy, Fill, Kernel> work = {};
};

struct Argument {
  std::string name;
  uint32_t size = 0;  // in bytes
};

// The start of a stored pattern. The number of arguments and their device addresses follow. The
// player writes these addresses, and the fields `counters` and `counterBytes`, before a run.
struct PatternHeader {
  static constexpr uint32_t kMagic = 0x4E545056, kVersion = 1;  // "VPTN"

  uint32_t magic = kMagic, version = kVersion;
  uint32_t size = 0;  // of the whole pattern, in bytes
  // The device address and size of the memory for CounterRecords, which tell when kernels ran.
  uint32_t counters = 0, counterBytes = 0;
};
// The offset of the first argument's device address in a stored pattern.
inline constexpr size_t kOffsetOfAddresses = sizeof(PatternHeader) + sizeof(uint32_t);

class Pattern {
 public:
  // Reads a stored pattern. Returns false, and the reason in `problem`, if something is wrong with
  // it: for example, if a command would reach beyond the end of an argument. The address of `bytes`
  // must be a multiple of 16. They are needed as long as the pattern, because it doesn't copy its
  // constants or the scales of its tensors.
  bool Read(std::span<const uint8_t> bytes, std::string& problem);

  // Sets header.size to the size of the stored pattern, and fills `addresses` with zeros. This must
  // be called when everything else is complete, and before `Write`.
  void Finish();
  // Writes the pattern to `memory`, which must have room for header.size bytes.
  void Write(std::byte* memory);

  // Adds a constant to a new pattern, and returns its offset, for Rows::offset. `bytes` must still
  // exist when `Write` copies them.
  uint32_t AddConstant(std::span<const uint8_t> bytes);
  // Returns the memory of all constants of a pattern that `Read` has read. Must not be called for a
  // new pattern: constants that were added by AddConstant don't lie together in memory.
  std::span<const uint8_t> GetConstants() const { return constants_.front(); }

  PatternHeader header;
  std::vector<uint32_t> addresses;  // device addresses, by argument
  std::vector<Argument> arguments;
  // Whether the KIPU may run commands in any order, as long as each waits for those in
  // Command::waits.
  bool isOutOfOrder = false;
  std::vector<Command> commands;

 private:
  template <class Archive>
  void ReadOrWriteFields(Archive& archive);

  std::vector<std::span<const uint8_t>> constants_;
  uint64_t constantBytes_ = 0;
};

// Calls f(rows, isWritten) for each Rows of a command, that is, for everything that it reads or
// writes.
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

// Returns what is wrong with a command, or nullptr if nothing is. This checks neither what the
// command waits for, nor whether its buffers exist and are large enough.
const char* FindProblem(const Command& command);

}  // namespace quiren::host::kipu
