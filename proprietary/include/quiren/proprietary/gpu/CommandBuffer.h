#pragma once

#include <cstdint>
#include <cstring>
#include <optional>
#include <span>

namespace quiren::gpu {

// The compiled form of a network for the GPU:
//
//   CommandHeader | addresses of the outputs | addresses of the inputs | u32 stream size | stream
//
// The stream is a recording of GPU commands, see Vexl.h. The addresses take 64 bits each, and are
// written before an inference.
struct CommandHeader {
  uint32_t headerSize = 0;  // of this structure and the addresses, in bytes
  uint32_t reserved = 0;
  uint32_t numInputs = 0;
  uint32_t numOutputs = 0;
};
static_assert(sizeof(CommandHeader) == 16);

// The parts of a network that is compiled for the GPU, in the form shown above CommandHeader.
struct CommandBuffer {
  // Returns the size in bytes of the CommandHeader and the addresses behind it.
  static constexpr uint64_t GetHeaderSize(uint64_t numInputs, uint64_t numOutputs) {
    return sizeof(CommandHeader) + sizeof(uint64_t) * (numInputs + numOutputs);
  }

  // Splits `code`, a compiled network, into the addresses and the stream of GPU commands. Returns
  // std::nullopt if `code` ends too early, or if the size in its header is wrong.
  static std::optional<CommandBuffer> Parse(std::span<const uint8_t> code) {
    CommandHeader header;
    uint32_t streamSize;
    if (code.size() < sizeof(header)) return std::nullopt;
    std::memcpy(&header, code.data(), sizeof(header));
    if (header.headerSize != GetHeaderSize(header.numInputs, header.numOutputs) ||
        header.headerSize > code.size() || code.size() - header.headerSize < sizeof(streamSize)) {
      return std::nullopt;
    }
    std::memcpy(&streamSize, code.data() + header.headerSize, sizeof(streamSize));
    const auto stream = code.subspan(header.headerSize + sizeof(streamSize));
    if (streamSize > stream.size()) return std::nullopt;

    return CommandBuffer{header.numInputs, header.numOutputs,
                         code.subspan(sizeof(header), header.headerSize - sizeof(header)),
                         stream.first(streamSize)};
  }

  // Return the address of output i or input i.
  uint64_t GetOutput(uint32_t i) const { return GetAddress(i); }
  uint64_t GetInput(uint32_t i) const { return GetAddress(numOutputs + i); }

  uint32_t numInputs;
  uint32_t numOutputs;
  std::span<const uint8_t> addresses;
  std::span<const uint8_t> stream;

 private:
  uint64_t GetAddress(uint32_t i) const {
    uint64_t address;
    std::memcpy(&address, addresses.data() + i * sizeof(address), sizeof(address));
    return address;
  }
};

}  // namespace quiren::gpu
