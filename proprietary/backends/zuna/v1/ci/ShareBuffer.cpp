#include "proprietary/backends/zuna/v1/ci/ShareBuffer.h"

#include <algorithm>

#include "proprietary/backends/zuna/v1/ci/Engines.h"

namespace quiren::zuna::V1_X::shrbuf {
namespace {

using compiler::TargetId;
using tile::MemberInfo;
using tile::ShrBufConfig;
using tile::TileEncodeConfig;
using tile::TileLayerInfo;

constexpr uint32_t kTotalBytes = 64 * 1024;
constexpr uint32_t kBankBytes = 4 * 1024;
// From this bank on, buffers begin at even banks.
constexpr uint32_t kFirstPairedBank = 4;

// A part of the share buffer that one engine writes and the next one reads.
struct Buffer {
  uint64_t size = 0;          // in bytes
  ShrBufConfig::Banks banks;  // set by PlaceBuffers
  bool isGrouped = false;     // used by PlaceBuffers: whether a group has the buffer
};

// Returns whether an element-wise layer right behind the convolution overwrites the convolution's
// result with its own.
bool WorksInPlace(const TileLayerInfo& info, const TileEncodeConfig& config) {
  bool isInPlace = false, followsConvolution = false;
  for (const MemberInfo& member : info.members) {
    const auto engine = GetEngine(member);
    if (engine && IsElementWise(*engine)) {
      const bool needsRoom = config.blocks[0].IsWide() || member.padsSecondChannels;
      isInPlace = !needsRoom && (isInPlace || followsConvolution);
    }
    followsConvolution = member.Is<qir::ConvolutionBase>();
  }
  return isInPlace;
}

// Returns whether an engine has to wait until the next one has read its last result. Otherwise the
// buffers have room for two results.
bool IsSingleBuffered(TargetId::Kind target, const TileLayerInfo& info,
                      const TileEncodeConfig& config, bool feedsNext) {
  const auto* convolution = info.Find<qir::Conv2DLayer, qir::TransposeConv2DVariant>();
  return !convolution || info.traits.isElementWise ||
         (target < TargetId::ZUNA_2_0 ? feedsNext && info.traits.isPool
                                      : IsFloat(convolution->input.type)) ||
         llvm::any_of(config.blocks, [](const tile::Block& block) { return block.IsWide(); });
}

// A command that gets its input from another one, with which it shares the buffer.
struct NextCommand {
  const TileLayerInfo& info;
  const TileEncodeConfig& config;
};

// The buffers between the engines of one command, in the order of the engines. A buffer has the
// larger of two sizes: what the engine before it writes, and what the engine behind it reads.
class CommandBuffers {
 public:
  // If there is no `next` command, the result goes to memory.
  CommandBuffers(TargetId::Kind target, const TileLayerInfo& info, const TileEncodeConfig& config,
                 const NextCommand* next = nullptr)
      : info_(info),
        feedsNext_(next),
        isInPlace_(WorksInPlace(info, config)),
        isSingleBuffered_(IsSingleBuffered(target, info, config, feedsNext_)),
        flow_(info, feedsNext_),
        sizes_(info, config, flow_, isSingleBuffered_ ? 1 : 2, feedsNext_) {
    // The first engine is the convolution, which reads the convolution buffer, or the loader.
    if (info.first().Is<qir::ConvolutionBase>()) {
      convolution_.output = AddOutput(EngineSizes::kConvolutionOutput);
    } else {
      const uint32_t tensors = info.first().Is<qir::ElementWiseBase>() ? 2 : 1;
      load_ = AddOutput(sizes_.GetLoaderOutput(tensors));
    }
    for (const MemberInfo& member : info.members) AddEngine(member);
    result_ = ReadLastOutput(next ? sizes_.GetConvBufferLoaderInput(next->info, next->config)
                                  : sizes_.GetStoreInput());
  }

  llvm::MutableArrayRef<Buffer> buffers() { return buffers_; }
  // The buffer that the last engine reads.
  Buffer& result() { return buffers_[result_]; }
  // The buffers that the element-wise unit reads: nullptr for an operand that the command doesn't
  // have. They must be neighbours, since the command has one range of banks for both.
  std::array<Buffer*, 2> GetOperands() { return {Get(function_.input), Get(secondInput_)}; }

  // Returns where each engine reads and writes, once the buffers have their banks.
  ShrBufConfig GetConfig() const;

 private:
  using Index = std::optional<uint32_t>;  // in buffers_
  struct Port {
    Index input, output;
  };

  // Adds a buffer for what an engine writes, and returns its index.
  uint32_t AddOutput(uint64_t size) {
    buffers_.emplace_back().size = size;
    return buffers_.size() - 1;
  }
  // Gives the last buffer at least the size that an engine reads, and returns its index.
  uint32_t ReadLastOutput(uint64_t size) { return Enlarge(buffers_.size() - 1, size); }
  uint32_t Enlarge(uint32_t index, uint64_t size) {
    buffers_[index].size = std::max(buffers_[index].size, size);
    return index;
  }
  Buffer* Get(Index index) { return index ? &buffers_[*index] : nullptr; }
  ShrBufConfig::Banks GetBanks(Index index) const {
    return index ? buffers_[*index].banks : ShrBufConfig::Banks{};
  }

  // Adds the buffers of the engine that runs the layer.
  void AddEngine(const MemberInfo& member);
  void AddElementWise(const MemberInfo& member, Engine engine);
  void AddFunctionBehindConvolution(const MemberInfo& member);

  const TileLayerInfo& info_;
  const bool feedsNext_, isInPlace_, isSingleBuffered_;
  const ExecFlow flow_;
  const EngineSizes sizes_;

  llvm::SmallVector<Buffer, 16> buffers_;
  // The buffers of each engine. `function_` is the element-wise unit, `pool_` also a resize.
  Port convolution_, function_, pool_, transpose_;
  Index load_, secondInput_;
  uint32_t result_ = 0;
};

void CommandBuffers::AddEngine(const MemberInfo& member) {
  const auto engine = GetEngine(member);
  if (!engine) return;
  switch (*engine) {
    case Engine::Pool:
      pool_.input = ReadLastOutput(sizes_.GetPoolInput(member));
      pool_.output = AddOutput(sizes_.GetPoolOutput(member));
      break;
    case Engine::Resize:
      pool_.input = ReadLastOutput(sizes_.GetResizeInput(member));
      pool_.output = AddOutput(EngineSizes::kResizeOutput);
      break;
    case Engine::Transpose:
      transpose_.input = ReadLastOutput(sizes_.GetTransposeInput(member));
      transpose_.output = AddOutput(sizes_.GetTransposeOutput(member));
      break;
    case Engine::Activation:
    case Engine::Function:
      AddElementWise(member, *engine);
      break;
    default:
      break;
  }
}

void CommandBuffers::AddElementWise(const MemberInfo& member, Engine engine) {
  const bool hasConvolution = flow_.FindProducer(engine).engine == Engine::Convolution;
  if (member.Is<qir::ElementWiseBase>() && hasConvolution) {
    return AddFunctionBehindConvolution(member);
  }

  const uint64_t output = sizes_.GetElementWiseOutput(member);
  if (hasConvolution && isInPlace_) {
    Enlarge(*convolution_.output, output);
  } else if (flow_.FollowsElementWise(engine) && !member.Is<qir::ElementWiseBase>()) {
    // It overwrites the result of the element-wise layer before it.
    Enlarge(*function_.output, output);
  } else {
    function_.input = ReadLastOutput(sizes_.GetElementWiseInput(member));
    function_.output = AddOutput(output);
  }
}

// Adds the buffers of an element-wise layer with two operands. The convolution computes one of
// them, and the loader reads the other into a buffer beside it.
void CommandBuffers::AddFunctionBehindConvolution(const MemberInfo& member) {
  const bool isFirst = !flow_.FollowsElementWise(Engine::Function);
  const uint64_t output = sizes_.GetElementWiseOutput(member);
  const uint64_t input =
      std::max(sizes_.GetElementWiseInput(member), sizes_.GetLoaderOutput(/*tensors=*/1));
  if (isFirst || isInPlace_) function_.input = buffers_.size() - 1;
  const uint64_t size = buffers_[Enlarge(*function_.input, input)].size;
  load_ = secondInput_ = AddOutput(size);
  if (isInPlace_) {
    convolution_.output = AddOutput(std::max(output, EngineSizes::kConvolutionOutput));
  } else {
    function_.output = AddOutput(isFirst ? output : std::max(output, Get(function_.output)->size));
  }
}

ShrBufConfig CommandBuffers::GetConfig() const {
  ShrBufConfig config;
  (feedsNext_ ? config.convolutionLoad : config.store) = GetBanks(result_);
  config.convolution = GetBanks(convolution_.output);
  config.functionInput = GetBanks(function_.input);
  if (secondInput_) config.functionInput.last = GetBanks(secondInput_).last;
  config.functionResult = isInPlace_ ? config.convolution : GetBanks(function_.output);
  const bool loadsOperand = info_.traits.isElementWise && convolution_.output;
  config.load = loadsOperand ? config.functionInput : GetBanks(load_);
  config.poolInput = GetBanks(pool_.input);
  config.poolResult = GetBanks(pool_.output);
  config.swapInput = GetBanks(transpose_.input);
  config.swapResult = GetBanks(transpose_.output);
  config.singleBuffered = isSingleBuffered_;
  config.inPlace = isInPlace_;
  return config;
}

// One buffer, or two that must be neighbours. A member is nullptr if there is none.
struct Group {
  std::array<Buffer*, 2> members;
  uint64_t size = 0;
};

// Gives the buffers of one command, or of two fused ones, their banks. The smallest come first. The
// result of the last command gets all the banks that are left. Returns false if there isn't enough
// room.
bool PlaceBuffers(llvm::ArrayRef<CommandBuffers*> commands) {
  // Sort the buffers by size, except the last result.
  llvm::SmallVector<Group, 32> groups;
  const auto addGroup = [&](std::array<Buffer*, 2> members) {
    Group group{members};
    for (Buffer* buffer : members) {
      if (!buffer) continue;
      group.size += buffer->size;
      buffer->isGrouped = true;
    }
    groups.insert(llvm::upper_bound(groups, group,
                                    [](const Group& a, const Group& b) { return a.size < b.size; }),
                  group);
  };
  Buffer& result = commands.back()->result();
  result.isGrouped = true;
  for (CommandBuffers* command : commands) {
    if (command->GetOperands()[0]) addGroup(command->GetOperands());
  }
  for (CommandBuffers* command : commands) {
    for (Buffer& buffer : command->buffers()) {
      if (!buffer.isGrouped) addGroup({&buffer, nullptr});
    }
  }

  // Place one buffer after the other.
  uint64_t end = 0;
  const auto place = [&end](Buffer& buffer) {
    buffer.banks.first = end / kBankBytes;
    end += buffer.size;
    buffer.banks.last = (end - 1) / kBankBytes;
    const uint32_t unit = end <= kFirstPairedBank * kBankBytes ? kBankBytes : 2 * kBankBytes;
    end = (end + unit - 1) / unit * unit;
    return end <= kTotalBytes;
  };
  for (const Group& group : groups) {
    for (Buffer* buffer : group.members) {
      if (buffer && !place(*buffer)) return false;
    }
  }
  if (!place(result)) return false;
  result.banks.last = kTotalBytes / kBankBytes - 1;

  // Where a free bank lies between two operands, move the first one next to the second.
  for (CommandBuffers* command : commands) {
    const auto [first, second] = command->GetOperands();
    if (!second || first->banks.last + 1 == second->banks.first) continue;
    ++first->banks.first;
    ++first->banks.last;
  }
  return true;
}

}  // namespace

std::optional<ShrBufConfig> PlanSingle(TargetId::Kind target, const TileLayerInfo& info,
                                       const TileEncodeConfig& config) {
  CommandBuffers command(target, info, config);
  if (!PlaceBuffers(&command)) return std::nullopt;
  return command.GetConfig();
}

std::optional<std::pair<ShrBufConfig, ShrBufConfig>> PlanFusedPair(
    TargetId::Kind target, const TileLayerInfo& producer, const TileEncodeConfig& producerConfig,
    const TileLayerInfo& consumer, const TileEncodeConfig& consumerConfig) {
  const NextCommand next{consumer, consumerConfig};
  CommandBuffers first(target, producer, producerConfig, &next);
  CommandBuffers second(target, consumer, consumerConfig);
  if (!PlaceBuffers({&first, &second})) return std::nullopt;
  auto configs = std::pair(first.GetConfig(), second.GetConfig());
  // Each record also names the banks of the engine that only the other command uses.
  configs.first.store = configs.second.store;
  configs.second.convolutionLoad = configs.first.convolutionLoad;
  return configs;
}

bool MayPlan(TargetId::Kind target, llvm::ArrayRef<TileLayerInfo> commands,
             llvm::ArrayRef<TileEncodeConfig> configs) {
  uint64_t banks = 0;
  uint64_t oddBuffers = 0;  // those with an odd number of banks
  const auto countBanks = [&](CommandBuffers&& command) {
    for (const Buffer& buffer : command.buffers()) {
      const uint64_t own = (buffer.size + kBankBytes - 1) / kBankBytes;
      banks += own;
      oddBuffers += own % 2;
    }
  };
  if (commands.size() == 2) {
    const NextCommand next{commands[1], configs[1]};
    countBanks(CommandBuffers(target, commands[0], configs[0], &next));
  }
  countBanks(CommandBuffers(target, commands.back(), configs.back()));

  // Where banks are used in pairs, a buffer with an odd number of them wastes one. At most
  // kFirstPairedBank such buffers can lie before that.
  const uint64_t wasted = oddBuffers > kFirstPairedBank ? oddBuffers - kFirstPairedBank : 0;
  return banks + wasted <= kTotalBytes / kBankBytes;
}

void EncodeShrBufConfig(const ShrBufConfig& config, zuna1::CommandRecord& record) {
  using zuna1::Field;
  const struct {
    Field first, last;
    ShrBufConfig::Banks banks;
  } fields[] = {
      {Field::convolutionLoadBankFirst, Field::convolutionLoadBankLast, config.convolutionLoad},
      {Field::convolutionBankFirst, Field::convolutionBankLast, config.convolution},
      {Field::storeBankFirst, Field::storeBankLast, config.store},
      {Field::loadBankFirst, Field::loadBankLast, config.load},
      {Field::functionInputBankFirst, Field::functionInputBankLast, config.functionInput},
      {Field::functionResultBankFirst, Field::functionResultBankLast, config.functionResult},
      {Field::poolInputBankFirst, Field::poolInputBankLast, config.poolInput},
      {Field::poolResultBankFirst, Field::poolResultBankLast, config.poolResult},
      {Field::swapInputBankFirst, Field::swapInputBankLast, config.swapInput},
      {Field::swapResultBankFirst, Field::swapResultBankLast, config.swapResult},
  };
  for (const auto& [first, last, banks] : fields) {
    record.SetLowBits(first, banks.first);
    record.SetLowBits(last, banks.last);
  }
  record.SetLowBits(Field::singleBuffered, config.singleBuffered);
  record.SetLowBits(Field::inPlace, config.inPlace);
}

}  // namespace quiren::zuna::V1_X::shrbuf
