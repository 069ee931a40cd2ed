#pragma once

#include <array>

#include "proprietary/backends/zuna/v1/ci/TileEncodeConfig.h"
#include "proprietary/backends/zuna/v1/ci/TileLayerInfo.h"

// The engines that run a command, and how many bytes of the share buffer each of them needs. The
// share buffer is memory on the chip through which one engine hands its results to the next.

namespace quiren::zuna::V1_X::shrbuf {

enum class Engine : uint8_t {
  Activation,        // the element-wise unit for activations, exp, 1/x and square roots
  ConvBufferLoader,  // copies the result into the convolution buffer, for the next command
  Convolution,
  Loader,    // reads from memory, and can exchange rows with columns
  Function,  // the element-wise unit for all its other layers
  Pool,
  Resize,
  Store,     // writes to memory
  Transpose  // exchanges columns with channels
};
constexpr size_t kEngines = 9;

constexpr bool IsElementWise(Engine engine) {
  return engine == Engine::Activation || engine == Engine::Function;
}

// Returns the engine that runs a layer. Returns std::nullopt for layers that need no engine of
// their own, such as LoadLayer. Also returns std::nullopt for convolutions: the callers handle
// Engine::Convolution separately.
std::optional<Engine> GetEngine(const tile::MemberInfo& member);

// The order in which the engines of a command hand on their data.
class ExecFlow {
 public:
  // An engine, and the layer that it runs, or nullptr if it runs none.
  struct EngineUse {
    Engine engine = Engine::Loader;
    const tile::MemberInfo* member = nullptr;
  };

  // With `feedsNext` the last engine is the ConvBufferLoader, else it is Store.
  ExecFlow(const tile::TileLayerInfo& info, bool feedsNext);

  // Returns the engine whose result `engine` reads. If a command uses `engine` twice, returns what
  // comes before its first use.
  const EngineUse& GetPrevious(Engine engine) const {
    return previous_[static_cast<size_t>(engine)];
  }
  // Goes back from `engine` by GetPrevious, and returns the first engine that isn't element-wise.
  const EngineUse& FindProducer(Engine engine) const;
  bool FollowsElementWise(Engine engine) const { return IsElementWise(GetPrevious(engine).engine); }

 private:
  std::array<EngineUse, kEngines> previous_;  // by Engine
};

// Calculates how many bytes of the share buffer each engine of a command needs for what it reads or
// writes. Tiles at the edges can have blocks of another shape than the rest. Each size is
// sufficient for whichever of these shapes needs the most room.
class EngineSizes {
 public:
  // `bufferedResults` is how many results of an engine have room at a time: 2 if it can write its
  // next result while the following engine still reads the last one, else 1.
  EngineSizes(const tile::TileLayerInfo& info, const tile::TileEncodeConfig& config,
              const ExecFlow& flow, uint32_t bufferedResults, bool feedsNext)
      : info_(info),
        config_(config),
        flow_(flow),
        bufferedResults_(bufferedResults),
        feedsNext_(feedsNext) {}

  static constexpr uint64_t kConvolutionOutput = 4096;
  static constexpr uint64_t kResizeOutput = 4096;

  // `tensors` is how many inputs the loader reads for the command.
  uint64_t GetLoaderOutput(uint32_t tensors) const;
  uint64_t GetStoreInput() const;
  // Returns how many bytes of the share buffer the command's result needs if the next command reads
  // it on the chip. `next` describes the next command, and `nextConfig` its tiles.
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
  // Returns the largest result of `getBytes` for any block of the command.
  template <typename F>
  uint64_t GetMaxForAnyBlock(F getBytes) const;
  // Returns how many bytes the store engine needs for its input. `block` is the shape of the blocks
  // in which the command is computed.
  uint64_t GetStoreInputOf(const tile::Block& block) const;
  // Return how many bytes a pool needs for its input. `block` is the shape of the input's blocks
  // or, if `bufferedResults_` is 2, of two blocks, one below the other. GetGlobalPoolInput is for
  // pools whose `isGlobalOnlyPool` is true, and GetMovingPoolInput for all others.
  uint64_t GetGlobalPoolInput(const tile::MemberInfo& pool, const tile::Block& block) const;
  uint64_t GetMovingPoolInput(const tile::MemberInfo& pool, const tile::Block& block) const;
  // Returns how many bytes an element-wise layer needs for its input, or for its result. For the
  // input, `bytes` is the size of an element of the input, and `otherBytes` that of an element of
  // the result. For the result, it is the other way round. GetElementWiseInput normally uses
  // another formula for layers with two operands, such as an addition.
  uint64_t GetElementWiseBytes(const tile::MemberInfo& member, const TileSize& tile, uint32_t bytes,
                               uint32_t otherBytes) const;
  uint64_t GetConvertedBytes(const TileSize& tile, bool followsPool) const;

  const tile::TileLayerInfo& info_;
  const tile::TileEncodeConfig& config_;
  const ExecFlow& flow_;
  const uint32_t bufferedResults_;
  const bool feedsNext_;
};

}  // namespace quiren::zuna::V1_X::shrbuf
