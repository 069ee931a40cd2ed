#include "proprietary/backends/zuna/v1/ci/ShareBuffer.h"

#include <algorithm>

#include "common/Arithmetic.h"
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
// From this bank on, buffers normally begin at even banks.
constexpr uint32_t kFirstPairedBank = 4;

// A part of the share buffer that one engine writes and the next one reads.
struct Buffer {
  uint64_t size = 0;          // in bytes
  ShrBufConfig::Banks banks;  // set by PlaceBuffers
};

// Returns the layer behind the command's convolution if it is element-wise, such as an activation,
// and nullptr otherwise.
const MemberInfo* FindElementWiseBehindConvolution(const TileLayerInfo& info) {
  const MemberInfo* convolution = info.FindConvolution();
  if (!convolution || convolution == &info.last()) return nullptr;
  const MemberInfo* next = convolution + 1;
  const auto engine = GetEngine(*next);
  return engine && IsElementWise(*engine) ? next : nullptr;
}

// Returns whether the element-wise layers of a command overwrite the result of the convolution
// before them.
bool OverwritesConvolution(const TileLayerInfo& info, const TileEncodeConfig& config) {
  const MemberInfo* next = FindElementWiseBehindConvolution(info);
  if (!next || config.blocks[0].IsWide()) return false;
  return std::none_of(next, info.members.end(),
                      [](const MemberInfo& member) { return member.padsSecondChannels; });
}

// Returns whether all buffers between engines have room for only one result. Otherwise some buffers
// have room for two: an engine can write a result while the next engine still reads the previous
// result.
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

// The second of two fused commands, with its tiles. This command reads the result of the first one
// on the chip.
struct NextCommand {
  const TileLayerInfo& info;
  const TileEncodeConfig& config;
};

// The buffers between the engines of one command, in the order of the engines. A buffer normally
// has the larger of two sizes: what the engine before it writes, and what the engine behind it
// reads.
class CommandBuffers {
 public:
  // If there is no `next` command, the result goes to memory.
  CommandBuffers(TargetId::Kind target, const TileLayerInfo& info, const TileEncodeConfig& config,
                 const NextCommand* next = nullptr)
      : info_(info),
        feedsNext_(next),
        overwritesConvolution_(OverwritesConvolution(info, config)),
        isSingleBuffered_(IsSingleBuffered(target, info, config, feedsNext_)),
        flow_(info, feedsNext_),
        sizes_(info, config, flow_, isSingleBuffered_ ? 1 : 2, feedsNext_) {
    // The first engine that writes to the share buffer is either the convolution or the loader.
    if (info.first().Is<qir::ConvolutionBase>()) {
      convolution_.output = AddOutput(EngineSizes::kConvolutionOutput);
    } else {
      const uint32_t tensors = info.first().Is<qir::ElementWiseBase>() ? 2 : 1;
      load_ = AddOutput(sizes_.GetLoaderOutput(tensors));
    }
    for (const MemberInfo& member : info.members) AddEngine(member);
    result_ = EnlargeLastBuffer(next ? sizes_.GetConvBufferLoaderInput(next->info, next->config)
                                     : sizes_.GetStoreInput());
  }

  llvm::MutableArrayRef<Buffer> buffers() { return buffers_; }
  // The buffer with the command's result. The last engine copies the result from there to memory or
  // to the convolution buffer.
  Buffer& result() { return buffers_[result_]; }
  // Returns the input buffers of the element-wise unit: none, one, or two that must be neighbours,
  // since the command has one range of banks for both.
  std::array<Buffer*, 2> GetOperands() { return {Get(elementWise_.input), Get(secondInput_)}; }

  // Returns where each engine reads and writes, once the buffers have their banks.
  ShrBufConfig GetConfig() const;

 private:
  using Index = std::optional<uint32_t>;  // in buffers_
  // The buffer from which an engine reads, and the one to which it writes.
  struct EngineBuffers {
    Index input, output;
  };

  // Adds a buffer for what an engine writes, and returns its index.
  uint32_t AddOutput(uint64_t size) {
    buffers_.emplace_back().size = size;
    return buffers_.size() - 1;
  }
  // Gives the buffer that was added last at least this size, and returns its index. An engine that
  // reads the buffer can need more room than the one that writes it.
  uint32_t EnlargeLastBuffer(uint64_t size) { return Enlarge(buffers_.size() - 1, size); }
  uint32_t Enlarge(uint32_t index, uint64_t size) {
    buffers_[index].size = std::max(buffers_[index].size, size);
    return index;
  }
  // Adds a buffer of `outputSize` bytes for the result of an engine. The engine's input is the
  // buffer that was added before, which gets at least `inputSize` bytes. Returns both buffers.
  EngineBuffers ConnectToLastBuffer(uint64_t inputSize, uint64_t outputSize) {
    const uint32_t input = EnlargeLastBuffer(inputSize);
    return {input, AddOutput(outputSize)};
  }
  Buffer* Get(Index index) { return index ? &buffers_[*index] : nullptr; }
  ShrBufConfig::Banks GetBanks(Index index) const {
    return index ? buffers_[*index].banks : ShrBufConfig::Banks{};
  }
  ShrBufConfig::Banks GetElementWiseInputBanks() const;
  ShrBufConfig::Banks GetLoadBanks() const;

  // Adds the buffers of the engine that runs the layer.
  void AddEngine(const MemberInfo& member);
  // Add the buffers of an element-wise layer. AddElementWise is for all such layers. It calls
  // AddFunctionOfOne for a layer with one operand, and AddFunctionOfTwo for a layer with two.
  void AddElementWise(const MemberInfo& member, Engine engine);
  void AddFunctionOfOne(const MemberInfo& member, Engine engine);
  void AddFunctionOfTwo(const MemberInfo& member, Engine engine);
  void AddSecondOperand(const MemberInfo& member);
  void AddSecondOperandInPlace(const MemberInfo& member);
  void AddLoadedOperand(const MemberInfo& member);

  const TileLayerInfo& info_;
  const bool feedsNext_, overwritesConvolution_, isSingleBuffered_;
  const ExecFlow flow_;
  const EngineSizes sizes_;

  llvm::SmallVector<Buffer, 16> buffers_;
  // The buffers of each engine. `elementWise_` is the element-wise unit. No command has both a pool
  // and a resize, so these share a member.
  EngineBuffers convolution_, elementWise_, poolOrResize_, transpose_;
  Index load_, secondInput_;
  uint32_t result_ = 0;
};

// Adds the buffers of the engine that runs the layer. Usually, it reads the buffer to which the
// engine before it writes, and gets a new buffer for its own result.
void CommandBuffers::AddEngine(const MemberInfo& member) {
  const auto engine = GetEngine(member);
  if (!engine) return;  // a convolution, which has its buffer already, or a layer that needs none

  switch (*engine) {
    case Engine::Activation:
    case Engine::Function:
      AddElementWise(member, *engine);
      return;
    case Engine::Pool:
      poolOrResize_ = ConnectToLastBuffer(/*inputSize=*/sizes_.GetPoolInput(member),
                                          /*outputSize=*/sizes_.GetPoolOutput(member));
      return;
    case Engine::Resize:  // no command has both a pool and a resize
      poolOrResize_ = ConnectToLastBuffer(/*inputSize=*/sizes_.GetResizeInput(member),
                                          /*outputSize=*/EngineSizes::kResizeOutput);
      return;
    case Engine::Transpose:
      transpose_ = ConnectToLastBuffer(/*inputSize=*/sizes_.GetTransposeInput(member),
                                       /*outputSize=*/sizes_.GetTransposeOutput(member));
      return;
    default:
      // This is Engine::Loader. It runs transposes that only exchange rows and columns, which it
      // does while it reads the input. That needs no further buffer.
      return;
  }
}

// Adds the buffers of an element-wise layer. An ElementWiseAddLayer, for example, has two operands.
// Activations and channel-wise layers count as having a single one.
void CommandBuffers::AddElementWise(const MemberInfo& member, Engine engine) {
  const bool hasTwoOperands = member.Is<qir::ElementWiseBase>();
  return hasTwoOperands ? AddFunctionOfTwo(member, engine) : AddFunctionOfOne(member, engine);
}

// Adds the buffers of an element-wise layer with a single operand, such as an activation. If the
// layer overwrites the result of the layer before it, it needs no new buffer. Then this function
// only makes sure that the buffer with that result is large enough.
void CommandBuffers::AddFunctionOfOne(const MemberInfo& member, Engine engine) {
  const bool followsConvolution = flow_.FindProducer(engine).engine == Engine::Convolution;
  const uint64_t outputSize = sizes_.GetElementWiseOutput(member);
  if (followsConvolution && overwritesConvolution_) {
    Enlarge(*convolution_.output, outputSize);
  } else if (flow_.FollowsElementWise(engine)) {
    Enlarge(*elementWise_.output, outputSize);
  } else {
    elementWise_ = ConnectToLastBuffer(sizes_.GetElementWiseInput(member), outputSize);
  }
}

// Adds the buffers of an element-wise layer with two operands, such as an addition.
void CommandBuffers::AddFunctionOfTwo(const MemberInfo& member, Engine engine) {
  const bool followsConvolution = flow_.FindProducer(engine).engine == Engine::Convolution;
  if (!followsConvolution) {
    elementWise_ = ConnectToLastBuffer(sizes_.GetElementWiseInput(member),
                                       sizes_.GetElementWiseOutput(member));
    return;
  }
  // The convolution computes one operand, and the loader reads the other.
  return overwritesConvolution_ ? AddSecondOperandInPlace(member) : AddSecondOperand(member);
}

// Adds the buffer into which the loader reads the second operand of an element-wise layer. Both
// operands get buffers of the same size, so this can enlarge the buffer of the first one.
void CommandBuffers::AddLoadedOperand(const MemberInfo& member) {
  const uint64_t size =
      std::max(sizes_.GetElementWiseInput(member), sizes_.GetLoaderOutput(/*tensors=*/1));
  Enlarge(*elementWise_.input, size);
  secondInput_ = AddOutput(Get(elementWise_.input)->size);
}

// Adds two buffers for an element-wise layer that combines the result of a convolution with a
// second operand: one for the second operand, and one for the result of the element-wise layer.
void CommandBuffers::AddSecondOperand(const MemberInfo& member) {
  // Another element-wise layer, such as an activation, can run between the convolution and
  // `member`, and has then already set `elementWise_`. In this case, `member` keeps the buffer
  // `elementWise_.input`. It gets a new `elementWise_.output`, at least as large as the old one.
  const bool followsElementWise = flow_.FollowsElementWise(Engine::Function);
  const uint64_t previousSize = followsElementWise ? Get(elementWise_.output)->size : 0;
  if (!followsElementWise) elementWise_.input = buffers_.size() - 1;

  AddLoadedOperand(member);
  elementWise_.output = AddOutput(std::max(sizes_.GetElementWiseOutput(member), previousSize));
}

// Adds two buffers for an element-wise layer that combines the result of a convolution with a
// second operand, and overwrites the result of the convolution. One buffer is for the second
// operand. The other one becomes `convolution_.output`: the command names its banks for the results
// of both the convolution and the layer. For the layer's first operand, the command names the banks
// of the old `convolution_.output`.
void CommandBuffers::AddSecondOperandInPlace(const MemberInfo& member) {
  elementWise_.input = buffers_.size() - 1;
  AddLoadedOperand(member);
  const uint64_t resultSize = sizes_.GetElementWiseOutput(member);
  convolution_.output = AddOutput(std::max(resultSize, EngineSizes::kConvolutionOutput));
}

// Returns the banks from which the element-wise unit reads: one range for both operands.
ShrBufConfig::Banks CommandBuffers::GetElementWiseInputBanks() const {
  ShrBufConfig::Banks banks = GetBanks(elementWise_.input);
  if (secondInput_) banks.last = GetBanks(secondInput_).last;
  return banks;
}

// Returns the banks that the command names for the loader, which copies tensors from memory to the
// share buffer.
ShrBufConfig::Banks CommandBuffers::GetLoadBanks() const {
  // In a command with a convolution, the loader only copies the second operand of an element-wise
  // layer. But the command must name the banks of both operands for the loader.
  const bool loadsSecondOperand = convolution_.output && info_.traits.isElementWise;
  return loadsSecondOperand ? GetElementWiseInputBanks() : GetBanks(load_);
}

// Returns the banks of the share buffer that each engine reads and writes.
ShrBufConfig CommandBuffers::GetConfig() const {
  ShrBufConfig config;
  config.load = GetLoadBanks();  // for what the loader reads from memory
  config.convolution = GetBanks(convolution_.output);
  config.poolInput = GetBanks(poolOrResize_.input);
  config.poolResult = GetBanks(poolOrResize_.output);

  // The fields `function...` are for element-wise layers, and the fields `swap...` for a transpose.
  config.functionInput = GetElementWiseInputBanks();
  config.functionResult =
      overwritesConvolution_ ? config.convolution : GetBanks(elementWise_.output);
  config.swapInput = GetBanks(transpose_.input);
  config.swapResult = GetBanks(transpose_.output);

  // The last engine takes the command's result from these banks. It copies the result to the
  // convolution buffer, another memory on the chip, if the next command reads it there. Otherwise
  // it writes the result to memory.
  if (feedsNext_) {
    config.convolutionLoad = GetBanks(result_);
  } else {
    config.store = GetBanks(result_);
  }
  config.singleBuffered = isSingleBuffered_;
  config.inPlace = overwritesConvolution_;
  return config;
}

// One buffer, or two that must be neighbours. A member is nullptr if there is none.
struct Group {
  std::array<Buffer*, 2> members;
  uint64_t size = 0;
};

// Returns the buffers of all commands in groups, the smallest group first. Leaves out the buffer
// `result`. If the two operands of an element-wise layer have a buffer each, these two buffers form
// a group, since they must be neighbours. Every other buffer is a group by itself.
llvm::SmallVector<Group, 32> SortBuffers(llvm::ArrayRef<CommandBuffers*> commands,
                                         const Buffer& result) {
  llvm::SmallVector<Group, 32> groups;
  for (CommandBuffers* command : commands) {
    const auto [first, second] = command->GetOperands();
    if (first) groups.push_back({{first, second}, first->size + (second ? second->size : 0)});
  }

  // Each buffer that isn't an operand of an element-wise layer forms a group by itself. `result` is
  // left out, since GetPlacementOrder adds it behind all groups.
  for (CommandBuffers* command : commands) {
    const std::array<Buffer*, 2> operands = command->GetOperands();
    for (Buffer& buffer : command->buffers()) {
      const bool isOperand = llvm::is_contained(operands, &buffer);
      if (!isOperand && &buffer != &result) groups.push_back({{&buffer, nullptr}, buffer.size});
    }
  }

  // Groups of the same size keep their order.
  llvm::stable_sort(groups, [](const Group& a, const Group& b) { return a.size < b.size; });
  return groups;
}

// The two operands of an element-wise layer must be neighbours. Where a free bank lies between
// them, moves the first one up by a bank, next to the second.
void CloseGapsBetweenOperands(llvm::ArrayRef<CommandBuffers*> commands) {
  for (CommandBuffers* command : commands) {
    const auto [first, second] = command->GetOperands();
    if (!second || first->banks.last + 1 == second->banks.first) continue;
    ++first->banks.first;
    ++first->banks.last;
  }
}

// Returns all buffers in the order in which they are placed.
llvm::SmallVector<Buffer*, 32> GetPlacementOrder(llvm::ArrayRef<CommandBuffers*> commands) {
  Buffer& result = commands.back()->result();
  llvm::SmallVector<Buffer*, 32> order;
  for (const Group& group : SortBuffers(commands, result)) {
    for (Buffer* buffer : group.members) {
      if (buffer) order.push_back(buffer);
    }
  }
  order.push_back(&result);  // the last one, since it gets all the room that is left
  return order;
}

// Returns where the next buffer begins if the previous one ends at `end`. Both positions are in
// bytes from the start of the share buffer. The next buffer begins at the start of a bank. From
// bank kFirstPairedBank on, this must be a bank with an even number.
uint64_t GetNextStart(uint64_t end) {
  const bool isBehindSingleBanks = end > kFirstPairedBank * kBankBytes;
  return AlignTo(end, isBehindSingleBanks ? 2 * kBankBytes : kBankBytes);
}

// Places the buffers one after the other in the share buffer, which consists of 16 banks. A
// buffer normally begins at the next free bank or, from bank 4 on, at the next free one with an
// even number. Returns false if there isn't enough room.
bool PlaceBuffers(llvm::ArrayRef<CommandBuffers*> commands) {
  uint64_t start = 0;  // in bytes
  for (Buffer* buffer : GetPlacementOrder(commands)) {
    const uint64_t end = start + buffer->size;
    if (end > kTotalBytes) return false;
    buffer->banks.first = start / kBankBytes;
    buffer->banks.last = DivideCeil(end, kBankBytes) - 1;
    start = GetNextStart(end);
  }
  // The result of the last command was placed last, and gets all banks that are left.
  commands.back()->result().banks.last = kTotalBytes / kBankBytes - 1;

  // The two operands of an element-wise layer must lie in adjacent banks. But if the first operand
  // ends in bank 6, for example, the second one begins in bank 8, since buffers begin at even banks
  // from bank 4 on. CloseGapsBetweenOperands then moves the first operand up by a bank.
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
// there isn't enough room. The consumer reads the result of the producer, which stays on the chip.
std::optional<std::pair<ShrBufConfig, ShrBufConfig>> PlanFusedPair(
    TargetId::Kind target, const TileLayerInfo& producer, const TileEncodeConfig& producerConfig,
    const TileLayerInfo& consumer, const TileEncodeConfig& consumerConfig) {
  const NextCommand next{consumer, consumerConfig};
  CommandBuffers producerBuffers(target, producer, producerConfig, &next);
  CommandBuffers consumerBuffers(target, consumer, consumerConfig);
  if (!PlaceBuffers({&producerBuffers, &consumerBuffers})) return std::nullopt;

  ShrBufConfig producerBanks = producerBuffers.GetConfig();
  ShrBufConfig consumerBanks = consumerBuffers.GetConfig();

  // The pair has two results: the producer's, which goes to the convolution buffer, and the
  // consumer's, which goes to memory. Both commands have to state the banks of both results.
  for (ShrBufConfig* banks : {&producerBanks, &consumerBanks}) {
    banks->convolutionLoad = producerBuffers.result().banks;
    banks->store = consumerBuffers.result().banks;
  }
  return std::pair(producerBanks, consumerBanks);
}

// How many banks some buffers take, and how many of the buffers take an odd number.
struct BankCount {
  void Add(CommandBuffers&& command) {
    for (const Buffer& buffer : command.buffers()) {
      const uint64_t banksOfBuffer = DivideCeil(buffer.size, kBankBytes);
      banks += banksOfBuffer;
      oddBuffers += banksOfBuffer % 2;
    }
  }
  // Returns how many banks are certainly wasted. From bank 4 on (kFirstPairedBank), buffers begin
  // at even banks, so a buffer of 3 banks takes up 4. Up to 4 buffers can begin before bank 4, and
  // these needn't waste a bank.
  uint64_t GetLeastWaste() const {
    return oddBuffers > kFirstPairedBank ? oddBuffers - kFirstPairedBank : 0;
  }

  uint64_t banks = 0, oddBuffers = 0;
};

// Returns false if the engines of one command, or of two fused ones, certainly need more banks than
// the share buffer has.
bool MayFitShareBuffer(TargetId::Kind target, llvm::ArrayRef<TileLayerInfo> commands,
                       llvm::ArrayRef<TileEncodeConfig> configs) {
  BankCount count;
  if (commands.size() == 2) {
    const NextCommand next{commands[1], configs[1]};
    count.Add(CommandBuffers(target, commands[0], configs[0], &next));
  }
  count.Add(CommandBuffers(target, commands.back(), configs.back()));
  return count.banks + count.GetLeastWaste() <= kTotalBytes / kBankBytes;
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
