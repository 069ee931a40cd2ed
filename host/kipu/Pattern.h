// A pattern: all that the KIPU has to do, and nothing that points out of it but numbers of
// arguments.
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

// Rows of bytes in a buffer, none of which overlap.
struct Rows {
  static constexpr uint32_t kConstants = ~0u;

  // Where the last one ends, counted from the first. A region that can't be is endless.
  uint64_t GetReach() const;
  // Whether they lie behind one another without a gap.
  bool IsDense() const;
  bool operator==(const Rows&) const = default;

  uint32_t buffer = 0;  // the number of an argument, or kConstants
  uint32_t offset = 0;
  std::array<uint32_t, 4> region = {1, 1, 1, 1};  // bytes of a row; rows; slices; and so on
  std::array<uint32_t, 3> pitches = {};  // from one to the next; of rows, slices, and so on
};

struct Copy {
  Rows source, target;
  // Where it isn't 0, pixels of three such elements become pixels of four, the last one 0.
  uint32_t elementBytes = 0;
};
struct Fill {
  Rows target;
  std::vector<uint8_t> bytes;  // again and again in each row, from the first one on
};
struct Operand {
  kernels::Tensor tensor;  // without data
  Rows rows;
};
struct Kernel {
  kernels::Operation operation;
  kernels::Way way = kernels::Way::kByWork;
  std::vector<Operand> inputs, outputs;
};
struct Wait {};

struct Command {
  std::vector<uint32_t> waits = {};  // for commands before it
  // A Wait takes one of each as soon as all are there. Others send them when they are done.
  std::vector<uint32_t> semaphores = {};
  std::variant<Wait, Copy, Fill, Kernel> work = {};
};

struct Argument {
  std::string name;
  uint32_t size = 0;
};

// What a pattern begins with. Behind it come the number of arguments and their device addresses.
// The player fills them in, and where the records of kernels go.
struct PatternHeader {
  static constexpr uint32_t kMagic = 0x4E545056, kVersion = 1;  // "VPTN"

  uint32_t magic = kMagic, version = kVersion;
  uint32_t size = 0;  // of the pattern
  uint32_t counters = 0, counterBytes = 0;
};
inline constexpr size_t kPlaceOfAddresses = sizeof(PatternHeader) + sizeof(uint32_t);

class Pattern {
 public:
  // The bytes begin at a multiple of 16, and have to stay where they are. False, with a word about
  // it, unless whatever the commands do stays inside their arguments.
  bool Read(std::span<const uint8_t> bytes, std::string& problem);
  // Nothing changes any more: from now on its header knows the size, and it can be written.
  void Finish();
  void Write(std::byte* memory);

  // The answer is where it begins, for Rows::offset. The bytes are read when the pattern is
  // written.
  uint32_t AddConstant(std::span<const uint8_t> bytes);
  // All of them, in a pattern that was read.
  std::span<const uint8_t> GetConstants() const { return constants_.front(); }

  PatternHeader header;
  std::vector<uint32_t> addresses;  // of the arguments
  std::vector<Argument> arguments;
  bool isOutOfOrder = false;
  std::vector<Command> commands;

 private:
  template <class Archive>
  void Walk(Archive& archive);

  std::vector<std::span<const uint8_t>> constants_;
  uint64_t constantBytes_ = 0;
};

// Calls f(rows, whether they are written) for each operand.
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

// What is wrong with a command by itself, or null.
const char* FindProblem(const Command& command);

}  // namespace quiren::host::kipu
