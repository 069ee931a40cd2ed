#pragma once

#include <array>

#include "proprietary/backends/zuna/v1/ci/TileEncodeConfig.h"
#include "proprietary/backends/zuna/v1/ci/TileLayerInfo.h"

// The engines that run a command, and how many bytes of the share buffer each of them reads and
// writes at a time.

namespace quiren::zuna::V1_X::shrbuf {

enum class Engine : uint8_t {
  Activation,  // looks its results up
  ConvBufferLoader,
  Convolution,
  Loader,  // also transposes that keep the channels
  Function,
  Pool,
  Resize,
  Store,
  Transpose
};
// Works on single elements, in the unit that both share.
constexpr bool IsElementWise(Engine engine) {
  return engine == Engine::Activation || engine == Engine::Function;
}

// The engine that runs a layer; nothing for convolutions, which begin every command that has one,
// and for layers that are a matter of where data is read and written.
std::optional<Engine> GetEngine(const tile::MemberInfo& member);

// In which order the engines of a command hand on their data.
class ExecFlow {
 public:
  struct Step {
    Engine engine = Engine::Loader;
    const tile::MemberInfo* member = nullptr;
  };

  // It ends in the convolution buffer, for the next command, or in memory.
  ExecFlow(const tile::TileLayerInfo& info, bool feedsNext);

  // What an engine reads from. Of an engine that works twice, the first time counts.
  const Step& GetPrevious(Engine engine) const { return previous_[static_cast<size_t>(engine)]; }
  // The nearest engine before it that doesn't work on single elements.
  const Step& FindProducer(Engine engine) const;
  bool FollowsElementWise(Engine engine) const { return IsElementWise(GetPrevious(engine).engine); }

 private:
  std::array<Step, 9> previous_;
};

// Bytes that the engines of one command need, the most over its classes of tiles. Engines walk
// through the channels of a tile first, but not where the command has a pool or feeds the next one.
class EngineSizes {
 public:
  // `buffering` is 2 when an engine writes the next part while another still reads the last.
  EngineSizes(const tile::TileLayerInfo& info, const tile::TileEncodeConfig& config,
              const ExecFlow& flow, uint32_t buffering, bool feedsNext)
      : info_(info), config_(config), flow_(flow), buffering_(buffering), feedsNext_(feedsNext) {}

  static constexpr uint64_t kConvolutionOutput = 4096;
  static constexpr uint64_t kResizeOutput = 4096;

  uint64_t GetLoaderOutput(uint32_t tensors) const;
  uint64_t GetStoreInput() const;
  // Into the convolution buffer, for a command with these tiles.
  uint64_t GetConvBufferLoaderInput(const tile::TileLayerInfo& next,
                                    const tile::TileEncodeConfig& nextConfig) const;
  uint64_t GetElementWiseInput(const tile::MemberInfo& member) const;
  uint64_t GetElementWiseOutput(const tile::MemberInfo& member) const;
  uint64_t GetPoolInput(const tile::MemberInfo& pool) const;
  uint64_t GetPoolOutput(const tile::MemberInfo& pool) const;
  uint64_t GetResizeInput(const tile::MemberInfo& resize) const;
  uint64_t GetTransposeInput(const tile::MemberInfo& transpose) const;
  uint64_t GetTransposeOutput(const tile::MemberInfo& transpose) const;

 private:
  template <typename F>
  uint64_t GetLargest(F getBytes) const;
  uint64_t GetElementWiseBytes(const tile::MemberInfo& member, const TileSize& tile, uint32_t bytes,
                               uint32_t otherBytes) const;

  const tile::TileLayerInfo& info_;
  const tile::TileEncodeConfig& config_;
  const ExecFlow& flow_;
  const uint32_t buffering_;
  const bool feedsNext_;
};

}  // namespace quiren::zuna::V1_X::shrbuf
