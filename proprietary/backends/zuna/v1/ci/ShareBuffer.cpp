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

// Returns whether the element-wise layers of a command overwrite the result of the convolution
// before them with their own. One part of the share buffer, through which the engines of a command
// pass their results, is then enough for all these results.
bool WorksInPlace(const TileLayerInfo& info, const TileEncodeConfig& config) {
  bool isInPlace = false;
  const MemberInfo* previous = nullptr;
  for (const MemberInfo& member : info.members) {
    const bool followsConvolution = previous && previous->Is<qir::ConvolutionBase>();
    previous = &member;
    const auto engine = GetEngine(member);
    if (!engine || !IsElementWise(*engine)) continue;

    // Only the layer directly behind the convolution can begin to overwrite its result. Further
    // element-wise layers go on with that, until one of them needs more room. All need it in wide
    // blocks, which are for up to 4 channels, and so does a layer whose second operand has been
    // padded with channels on both sides.
    const bool needsRoom = config.blocks[0].IsWide() || member.padsSecondChannels;
    if (needsRoom) {
      isInPlace = false;
    } else if (followsConvolution) {
      isInPlace = true;
    }
  }
  return isInPlace;
}

// Returns whether an engine has to wait until the next one has read its last result. Otherwise the
// buffers have room for two results.
bool IsSingleBuffered(TargetId::Kind target, const TileLayerInfo& info,
                      const TileEncodeConfig& config, bool feedsNext) {
  const auto* convolution = info.Find<qir::Conv2DLayer, qir::TransposeConv2DVariant>();
  if (!convolution || info.traits.isElementWise) return true;
  if (llvm::any_of(config.blocks, [](const tile::Block& block) { return block.IsWide(); })) {
    return true;
  }
  if (target >= TargetId::ZUNA_2_0) return IsFloat(convolution->input.type);
  return feedsNext && info.traits.isPool;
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
  // Returns the input buffers of the element-wise unit. There are two only for a layer with two
  // operands behind a convolution, and they must be neighbours then, since the command has one
  // range of banks for both. If the loader reads both operands, it writes them into the first
  // buffer, and the second pointer is nullptr. Both are nullptr if the unit has no input buffer of
  // its own, for example because it works on the result of the convolution.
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

// Adds the buffers of the engine that computes a layer of the command. A buffer is a part of the
// share buffer, the memory through which engines pass on their results. Most engines read the
// buffer that was added last, which the engine before them writes, and write a new one.
void CommandBuffers::AddEngine(const MemberInfo& member) {
  const auto engine = GetEngine(member);
  // A convolution already has its buffer, and layers that only move data need none of their own.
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
    default:  // the loader transposes while it reads, and needs no further buffer
      break;
  }
}

// Adds the buffers of an element-wise layer: the parts of the share buffer from which it reads, and
// to which it writes. Unlike other layers, it can often overwrite the result of the layer before
// it, and then needs no new buffer.
void CommandBuffers::AddElementWise(const MemberInfo& member, Engine engine) {
  const bool hasConvolution = flow_.FindProducer(engine).engine == Engine::Convolution;
  if (member.Is<qir::ElementWiseBase>() && hasConvolution) {
    return AddFunctionBehindConvolution(member);
  }

  const uint64_t output = sizes_.GetElementWiseOutput(member);
  if (hasConvolution && isInPlace_) {
    // The layer overwrites the result of the convolution.
    Enlarge(*convolution_.output, output);
  } else if (flow_.FollowsElementWise(engine) && !member.Is<qir::ElementWiseBase>()) {
    // The layer overwrites the result of the element-wise layer before it.
    Enlarge(*function_.output, output);
  } else {
    // The layer reads the last result, and writes its own to a new buffer.
    function_.input = ReadLastOutput(sizes_.GetElementWiseInput(member));
    function_.output = AddOutput(output);
  }
}

// Adds the buffers of an element-wise layer with two operands, behind a convolution. The
// convolution computes one operand, and the loader reads the other into a buffer of the same size
// beside it.
void CommandBuffers::AddFunctionBehindConvolution(const MemberInfo& member) {
  // Whether no other element-wise layer lies between the convolution and this one.
  const bool isFirst = !flow_.FollowsElementWise(Engine::Function);
  const uint64_t outputSize = sizes_.GetElementWiseOutput(member);
  const uint64_t inputSize =
      std::max(sizes_.GetElementWiseInput(member), sizes_.GetLoaderOutput(/*tensors=*/1));

  // The operands. The first one is the last result, or lies where the element-wise layer before
  // this one has read its own operand.
  if (isFirst || isInPlace_) function_.input = buffers_.size() - 1;
  Enlarge(*function_.input, inputSize);
  load_ = secondInput_ = AddOutput(Get(function_.input)->size);

  // The result. If element-wise layers overwrite the result of the convolution, both use the buffer
  // that is added here.
  if (isInPlace_) {
    convolution_.output = AddOutput(std::max(outputSize, EngineSizes::kConvolutionOutput));
  } else {
    const uint64_t previousSize = isFirst ? 0 : Get(function_.output)->size;
    function_.output = AddOutput(std::max(outputSize, previousSize));
  }
}

// Returns the banks that each engine reads and writes, as the command names them. A bank is a part
// of the share buffer, the memory through which the engines pass on their results.
ShrBufConfig CommandBuffers::GetConfig() const {
  ShrBufConfig config;
  // The last engine passes the result to the convolution of the next command, or stores it.
  (feedsNext_ ? config.convolutionLoad : config.store) = GetBanks(result_);
  config.convolution = GetBanks(convolution_.output);

  // An element-wise layer ("function") has one range of banks for all of its operands. If a
  // convolution computes one of them, and the loader reads the other, the loader has the same
  // range.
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

// Returns the buffers of all commands except `result`, in the order in which they get their places
// in the share buffer: the smallest groups first. Where the two operands of an element-wise layer
// have a buffer each, these form a group, since they must be neighbours. Every other buffer is a
// group of its own.
llvm::SmallVector<Group, 32> SortBuffers(llvm::ArrayRef<CommandBuffers*> commands, Buffer& result) {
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

  result.isGrouped = true;  // so that it isn't added
  for (CommandBuffers* command : commands) {
    if (command->GetOperands()[0]) addGroup(command->GetOperands());
  }
  for (CommandBuffers* command : commands) {
    for (Buffer& buffer : command->buffers()) {
      if (!buffer.isGrouped) addGroup({&buffer, nullptr});
    }
  }
  return groups;
}

// The two operands of an element-wise layer must be neighbours. Where a free bank lies between
// them, moves the first one next to the second.
void CloseGapsBetweenOperands(llvm::ArrayRef<CommandBuffers*> commands) {
  for (CommandBuffers* command : commands) {
    const auto [first, second] = command->GetOperands();
    if (!second || first->banks.last + 1 == second->banks.first) continue;
    ++first->banks.first;
    ++first->banks.last;
  }
}

// Gives the buffers of one command, or of two fused ones, their banks: the parts of 4 KB of which
// the share buffer consists. The smallest buffers come first. The result of the last command gets
// all the banks that are left. Returns false if there isn't enough room.
bool PlaceBuffers(llvm::ArrayRef<CommandBuffers*> commands) {
  // Places a buffer behind the one before. From kFirstPairedBank on, each begins at an even bank.
  // Returns false if the buffer ends behind the share buffer.
  uint64_t end = 0;  // of the places that are taken, in bytes
  const auto place = [&end](Buffer& buffer) {
    buffer.banks.first = end / kBankBytes;
    end += buffer.size;
    buffer.banks.last = (end - 1) / kBankBytes;
    const uint32_t unit = end <= kFirstPairedBank * kBankBytes ? kBankBytes : 2 * kBankBytes;
    end = (end + unit - 1) / unit * unit;
    return end <= kTotalBytes;
  };

  Buffer& result = commands.back()->result();
  for (const Group& group : SortBuffers(commands, result)) {
    for (Buffer* buffer : group.members) {
      if (buffer && !place(*buffer)) return false;
    }
  }

  // The result comes last, and so can have the rest.
  if (!place(result)) return false;
  result.banks.last = kTotalBytes / kBankBytes - 1;

  // The two operands of an element-wise layer must be neighbours. Since some buffers begin at even
  // banks, there can be a gap between them.
  CloseGapsBetweenOperands(commands);
  return true;
}

}  // namespace

std::optional<ShrBufConfig> PlanSingle(TargetId::Kind target, const TileLayerInfo& info,
                                       const TileEncodeConfig& config) {
  CommandBuffers command(target, info, config);
  if (!PlaceBuffers(&command)) return std::nullopt;
  return command.GetConfig();
}

// Returns which banks of the share buffer the engines of two fused commands use, or std::nullopt if
// there isn't enough room for both. Fused commands run at the same time: `producer` hands its
// result to `consumer` on the chip, and the engines of both pass their data through this buffer.
std::optional<std::pair<ShrBufConfig, ShrBufConfig>> PlanFusedPair(
    TargetId::Kind target, const TileLayerInfo& producer, const TileEncodeConfig& producerConfig,
    const TileLayerInfo& consumer, const TileEncodeConfig& consumerConfig) {
  const NextCommand next{consumer, consumerConfig};
  CommandBuffers producerBuffers(target, producer, producerConfig, &next);
  CommandBuffers consumerBuffers(target, consumer, consumerConfig);
  if (!PlaceBuffers({&producerBuffers, &consumerBuffers})) return std::nullopt;

  // Only the producer uses the engine that feeds the next convolution, and only the consumer the
  // one that writes to memory. But both commands must name the banks of both engines.
  ShrBufConfig producerBanks = producerBuffers.GetConfig();
  ShrBufConfig consumerBanks = consumerBuffers.GetConfig();
  producerBanks.store = consumerBanks.store;
  consumerBanks.convolutionLoad = producerBanks.convolutionLoad;
  return std::pair(producerBanks, consumerBanks);
}

// Returns false if the engines of one command, or of two fused ones, certainly need more banks than
// the share buffer has. A bank has 4 KB. This is a quick test: if it fails, the tile search skips
// larger tiles, too.
bool MayFitShareBuffer(TargetId::Kind target, llvm::ArrayRef<TileLayerInfo> commands,
                       llvm::ArrayRef<TileEncodeConfig> configs) {
  uint64_t banks = 0;
  uint64_t oddBuffers = 0;  // buffers that have an odd number of banks
  const auto countBanks = [&](CommandBuffers&& command) {
    for (const Buffer& buffer : command.buffers()) {
      const uint64_t banksOfBuffer = (buffer.size + kBankBytes - 1) / kBankBytes;
      banks += banksOfBuffer;
      oddBuffers += banksOfBuffer % 2;
    }
  };

  // The first of two commands hands its result to the second.
  if (commands.size() == 2) {
    const NextCommand next{commands[1], configs[1]};
    countBanks(CommandBuffers(target, commands[0], configs[0], &next));
  }
  countBanks(CommandBuffers(target, commands.back(), configs.back()));

  // From kFirstPairedBank on, buffers begin at even banks, so that one with an odd number of banks
  // wastes a bank. At most kFirstPairedBank of these buffers can lie before that bank.
  const uint64_t wasted = oddBuffers > kFirstPairedBank ? oddBuffers - kFirstPairedBank : 0;
  return banks + wasted <= kTotalBytes / kBankBytes;
}

// Writes into a command which banks of the share buffer each engine reads and writes. `record` is
// the command as the accelerator reads it.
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
