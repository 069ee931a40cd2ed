// Records batches with the simulated runtime library of the KIPU, the chip's vector processor, and
// plays the patterns that they become. A batch is a list of commands that copy and fill buffers and
// run kernels. A pattern has the same commands in the form that the KIPU executes.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "quiren/proprietary/kipu/Player.h"
#include "tests/support/KipuRuntime.h"

namespace quiren::host::kipu {

using Bytes = std::vector<uint8_t>;

template <class T>
Bytes ToBytes(const std::vector<T>& values) {
  const auto* begin = reinterpret_cast<const uint8_t*>(values.data());
  return Bytes(begin, begin + values.size() * sizeof(T));
}

// A position in a buffer, at which a command begins to read or write. The buffer has the extents
// `extents`, in the order batches, rows, columns and channels; the channels are counted in bytes.
struct Box {
  quiren::kipu::Buffer buffer;
  std::array<uint32_t, 4> extents, begin = {};
};

// A batch that is being recorded.
class Recording {
 public:
  using Buffer = quiren::kipu::Buffer;
  using Event = quiren::kipu::BatchEvent;

  // Commands of a batch that is out of order only wait for the events that they name.
  explicit Recording(bool isOutOfOrder = false);

  // Create a buffer, a constant, or a buffer that is a part of another one. `flags` are
  // quiren::kipu::BufferFlags. Sizes and `origin`, where the part begins, are in bytes.
  Buffer Create(const std::string& name, uint32_t size,
                uint64_t flags = quiren::kipu::kOperandBuffer);
  Buffer CreateConstant(const Bytes& bytes);
  Buffer Carve(const Buffer& parent, uint32_t origin, uint32_t size, uint64_t flags,
               const std::string& name);

  // Copy, Fill and Record record a command, and return the event that tells when it is done. The
  // command waits for the events `waits`. If the runtime refuses the command, it logs why, and the
  // event is null.
  Event Copy(const Box& source, const Box& target, std::array<uint32_t, 4> extents,
             const std::vector<Event>& waits = {});
  // Copies as many bytes as both buffers have.
  Event Copy(const Buffer& source, const Buffer& target, const std::vector<Event>& waits = {});
  // Fills each row with the bytes of `pattern`, again and again.
  Event Fill(const Box& target, std::array<uint32_t, 4> extents, const Bytes& pattern,
             const std::vector<Event>& waits = {});
  Event Record(uint32_t code, const void* command, const std::vector<Event>& waits = {});
  // Lets an event wait for hardware semaphores, or send them. Creates an event if there is none.
  Event SetSemaphores(const Event& event, quiren::kipu::BatchEventProperty property,
                      const std::vector<uint32_t>& ids);

  // Ends the batch and returns its pattern.
  Bytes Finish();
  // Returns the recorded kernels, as "0:<name>_L<layer>_T<tile>:0:<number>", joined by ";".
  std::string GetKernels() const;

  quiren::kipu::KIPURuntimeConfig config;
};

// A pattern in the simulated player. Its arguments are the buffers that its commands name.
class PlayedPattern {
 public:
  // Loads the pattern, and allocates memory for its arguments.
  explicit PlayedPattern(const Bytes& pattern);
  ~PlayedPattern();

  // Returns whether the player has accepted the pattern.
  bool IsValid() const { return pattern_ != nullptr; }
  // Returns the names of the arguments.
  std::vector<std::string> GetNames() const;
  // Returns a list of numbers that the player knows about the pattern. `item` says which: it is a
  // quiren::kipu::PatternInfo, such as kArgumentSizes.
  std::vector<uint32_t> GetList(uint32_t item) const;

  // Executes the pattern. Returns false if that fails.
  bool Play();
  // Write the memory of an argument, and read it.
  void Set(const std::string& argument, const Bytes& bytes);
  Bytes Get(const std::string& argument);

  quiren::kipu::PlayerPattern* Get() const { return pattern_; }

 private:
  quiren::kipu::EngineMemoryRecord* Find(const std::string& argument);

  quiren::kipu::PlayerInstance* player_;
  quiren::kipu::PlayerPattern* pattern_;
  std::vector<quiren::kipu::EngineMemoryRecord*> memory_;  // by argument
};

}  // namespace quiren::host::kipu
