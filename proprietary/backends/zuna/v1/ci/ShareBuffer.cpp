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

struct Buffer {
  uint64_t size = 0;
  ShrBufConfig::Banks banks;
  bool isGrouped = false;
};

// Whether a function right behind the convolution works where that one writes.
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

// Whether an engine waits until the next one has read what it wrote.
bool IsSingleBuffered(TargetId::Kind target, const TileLayerInfo& info,
                      const TileEncodeConfig& config, bool feedsNext) {
  const auto* convolution = info.Find<qir::Conv2DLayer, qir::TransposeConv2DVariant>();
  return !convolution || info.traits.isElementWise ||
         (target < TargetId::ZUNA_2_0 ? feedsNext && info.traits.isPool
                                      : IsFloat(convolution->input.type)) ||
         llvm::any_of(config.blocks, [](const tile::Block& block) { return block.IsWide(); });
}

// A command that reads its input from the share buffer of the one before it.
struct NextCommand {
  const TileLayerInfo& info;
  const TileEncodeConfig& config;
};

// The buffers of one command, in the order of its engines. Each engine reads what the one before it
// wrote, so the two agree on the larger size.
class CommandBuffers {
 public:
  // Without a next command the result is stored.
  CommandBuffers(TargetId::Kind target, const TileLayerInfo& info, const TileEncodeConfig& config,
                 const NextCommand* next = nullptr)
      : info_(info),
        feedsNext_(next),
        isInPlace_(WorksInPlace(info, config)),
        isSingleBuffered_(IsSingleBuffered(target, info, config, feedsNext_)),
        flow_(info, feedsNext_),
        sizes_(info, config, flow_, isSingleBuffered_ ? 1 : 2, feedsNext_) {
    if (info.first().Is<qir::ConvolutionBase>()) {
      convolution_.output = Write(EngineSizes::kConvolutionOutput);
    } else {
      load_ = Write(sizes_.GetLoaderOutput(info.first().Is<qir::ElementWiseBase>() ? 2 : 1));
    }
    for (const MemberInfo& member : info.members) Add(member);
    result_ = Read(next ? sizes_.GetConvBufferLoaderInput(next->info, next->config)
                        : sizes_.GetStoreInput());
  }

  llvm::MutableArrayRef<Buffer> buffers() { return buffers_; }
  Buffer& result() { return buffers_[result_]; }
  // What the function reads, which has to lie side by side. Null for operands that there aren't.
  std::array<Buffer*, 2> GetOperands() { return {Get(function_.input), Get(secondInput_)}; }

  ShrBufConfig GetConfig() const;

 private:
  using Position = std::optional<uint32_t>;
  struct Port {
    Position input, output;
  };

  uint32_t Write(uint64_t size) {
    buffers_.emplace_back().size = size;
    return buffers_.size() - 1;
  }
  uint32_t Read(uint64_t size) { return Grow(buffers_.size() - 1, size); }
  uint32_t Grow(uint32_t position, uint64_t size) {
    buffers_[position].size = std::max(buffers_[position].size, size);
    return position;
  }
  Buffer* Get(Position position) { return position ? &buffers_[*position] : nullptr; }
  ShrBufConfig::Banks GetBanks(Position position) const {
    return position ? buffers_[*position].banks : ShrBufConfig::Banks{};
  }

  void Add(const MemberInfo& member);
  void AddElementWise(const MemberInfo& member, Engine engine);
  void AddFunctionOfTwo(const MemberInfo& member);

  const TileLayerInfo& info_;
  const bool feedsNext_, isInPlace_, isSingleBuffered_;
  const ExecFlow flow_;
  const EngineSizes sizes_;

  llvm::SmallVector<Buffer, 16> buffers_;
  Port convolution_, function_, pool_, transpose_;
  Position load_, secondInput_;
  uint32_t result_ = 0;
};

void CommandBuffers::Add(const MemberInfo& member) {
  const auto engine = GetEngine(member);
  if (!engine) return;
  switch (*engine) {
    case Engine::Pool:
      pool_.input = Read(sizes_.GetPoolInput(member));
      pool_.output = Write(sizes_.GetPoolOutput(member));
      break;
    case Engine::Resize:
      pool_.input = Read(sizes_.GetResizeInput(member));
      pool_.output = Write(EngineSizes::kResizeOutput);
      break;
    case Engine::Transpose:
      transpose_.input = Read(sizes_.GetTransposeInput(member));
      transpose_.output = Write(sizes_.GetTransposeOutput(member));
      break;
    case Engine::Activation:
    case Engine::Function:
      AddElementWise(member, *engine);
      break;
    default:
      break;
  }
}

// Of several in a row, the later ones work where the first one writes.
void CommandBuffers::AddElementWise(const MemberInfo& member, Engine engine) {
  const bool isConvolved = flow_.FindProducer(engine).engine == Engine::Convolution;
  if (member.Is<qir::ElementWiseBase>() && isConvolved) return AddFunctionOfTwo(member);
  const uint64_t output = sizes_.GetElementWiseOutput(member);
  if (isConvolved && isInPlace_) {
    Grow(*convolution_.output, output);
  } else if (flow_.FollowsElementWise(engine) && !member.Is<qir::ElementWiseBase>()) {
    Grow(*function_.output, output);
  } else {
    function_.input = Read(sizes_.GetElementWiseInput(member));
    function_.output = Write(output);
  }
}

// One operand comes from the convolution, the other one is loaded beside it.
void CommandBuffers::AddFunctionOfTwo(const MemberInfo& member) {
  const bool isFirst = !flow_.FollowsElementWise(Engine::Function);
  const uint64_t output = sizes_.GetElementWiseOutput(member);
  const uint64_t input =
      std::max(sizes_.GetElementWiseInput(member), sizes_.GetLoaderOutput(/*tensors=*/1));
  if (isFirst || isInPlace_) function_.input = buffers_.size() - 1;
  const uint64_t size = buffers_[Grow(*function_.input, input)].size;
  load_ = secondInput_ = Write(size);
  if (isInPlace_) {
    convolution_.output = Write(std::max(output, EngineSizes::kConvolutionOutput));
  } else {
    function_.output = Write(isFirst ? output : std::max(output, Get(function_.output)->size));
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

// Buffers that lie side by side.
struct Group {
  std::array<Buffer*, 2> members;
  uint64_t size = 0;
};

// Small groups first; what is left belongs to the result of the last command. Buffers take whole
// banks, and above 16 KB pairs of them. False when there isn't enough room.
bool Place(llvm::ArrayRef<CommandBuffers*> commands) {
  llvm::SmallVector<Group, 32> groups;
  const auto add = [&](std::array<Buffer*, 2> members) {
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
    if (command->GetOperands()[0]) add(command->GetOperands());
  }
  for (CommandBuffers* command : commands) {
    for (Buffer& buffer : command->buffers()) {
      if (!buffer.isGrouped) add({&buffer, nullptr});
    }
  }

  uint64_t end = 0;
  const auto place = [&end](Buffer& buffer) {
    buffer.banks.first = end / kBankBytes;
    end += buffer.size;
    buffer.banks.last = (end - 1) / kBankBytes;
    const uint32_t unit = end <= 4 * kBankBytes ? kBankBytes : 2 * kBankBytes;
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
  if (!Place(&command)) return std::nullopt;
  return command.GetConfig();
}

std::optional<std::pair<ShrBufConfig, ShrBufConfig>> PlanFusedPair(
    TargetId::Kind target, const TileLayerInfo& producer, const TileEncodeConfig& producerConfig,
    const TileLayerInfo& consumer, const TileEncodeConfig& consumerConfig) {
  const NextCommand next{consumer, consumerConfig};
  CommandBuffers first(target, producer, producerConfig, &next);
  CommandBuffers second(target, consumer, consumerConfig);
  if (!Place({&first, &second})) return std::nullopt;
  auto configs = std::pair(first.GetConfig(), second.GetConfig());
  configs.first.store = configs.second.store;
  configs.second.convolutionLoad = configs.first.convolutionLoad;
  return configs;
}

bool MayPlan(TargetId::Kind target, llvm::ArrayRef<TileLayerInfo> commands,
             llvm::ArrayRef<TileEncodeConfig> configs) {
  // Above 16 KB a buffer with an odd number of banks wastes one.
  uint64_t banks = 0, odd = 0;
  const auto add = [&](CommandBuffers&& command) {
    for (const Buffer& buffer : command.buffers()) {
      const uint64_t own = (buffer.size + kBankBytes - 1) / kBankBytes;
      banks += own;
      odd += own % 2;
    }
  };
  if (commands.size() == 2) {
    const NextCommand next{commands[1], configs[1]};
    add(CommandBuffers(target, commands[0], configs[0], &next));
  }
  add(CommandBuffers(target, commands.back(), configs.back()));
  return banks + (odd > 4 ? odd - 4 : 0) <= kTotalBytes / kBankBytes;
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
