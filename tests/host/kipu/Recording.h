// Records batches by hand, and plays patterns.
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

// An NHWC box of bytes in a buffer of these extents.
struct Box {
  quiren::kipu::Buffer buffer;
  std::array<uint32_t, 4> extents, begin = {};
};

class Recording {
 public:
  using Buffer = quiren::kipu::Buffer;
  using Event = quiren::kipu::BatchEvent;

  explicit Recording(bool isOutOfOrder = false);

  Buffer Create(const std::string& name, uint32_t size,
                uint64_t flags = quiren::kipu::kOperandBuffer);
  Buffer CreateConstant(const Bytes& bytes);
  Buffer Carve(const Buffer& parent, uint32_t origin, uint32_t size, uint64_t flags,
               const std::string& name);

  // An event without a command, and a line in the log, when the runtime refuses it.
  Event Copy(const Box& source, const Box& target, std::array<uint32_t, 4> extents,
             const std::vector<Event>& waits = {});
  // One buffer into another, as far as both go.
  Event Copy(const Buffer& source, const Buffer& target, const std::vector<Event>& waits = {});
  Event Fill(const Box& target, std::array<uint32_t, 4> extents, const Bytes& pattern,
             const std::vector<Event>& waits = {});
  Event Record(uint32_t code, const void* command, const std::vector<Event>& waits = {});
  Event SetSemaphores(const Event& event, quiren::kipu::BatchEventProperty property,
                      const std::vector<uint32_t>& ids);

  Bytes Finish();
  std::string GetKernels() const;

  quiren::kipu::KIPURuntimeConfig config;
};

class PlayedPattern {
 public:
  explicit PlayedPattern(const Bytes& pattern);
  ~PlayedPattern();

  bool IsValid() const { return pattern_ != nullptr; }
  std::vector<std::string> GetNames() const;
  std::vector<uint32_t> GetList(uint32_t item) const;

  // Gives every argument memory of its own, and plays. False when that fails.
  bool Play();
  // Before and after playing.
  void Set(const std::string& argument, const Bytes& bytes);
  Bytes Get(const std::string& argument);

  quiren::kipu::PlayerPattern* Get() const { return pattern_; }

 private:
  quiren::kipu::EngineMemoryRecord* Find(const std::string& argument);

  quiren::kipu::PlayerInstance* player_;
  quiren::kipu::PlayerPattern* pattern_;
  std::vector<quiren::kipu::EngineMemoryRecord*> memory_;
};

}  // namespace quiren::host::kipu
