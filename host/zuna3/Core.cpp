// Executes the packets for each engine: finds the tensors that they name, and calls the function of
// Stages.h that computes.

#include "host/zuna3/Core.h"

#include <utility>

namespace quiren::host::zuna3 {
namespace {

// soc::Signals counts the signals of a hardware semaphore under the key {kHardwareSemaphore, number
// of the semaphore}.
constexpr uint32_t kHardwareSemaphore = ~0u;

// A part of a tensor, which has some of its rows and columns.
struct Part {
  uint32_t firstRow, firstColumn, rows, columns;
};

// Returns a part of a tensor that HSFL has kept. It has all batches and channels. Refuses
// the packet if the part reaches beyond the tensor.
Tensor TakePart(const Packet& packet, const Tensor& tensor, const Part& part) {
  const Extents& from = tensor.extents;
  if (uint64_t{part.firstRow} + part.rows > from.rows ||
      uint64_t{part.firstColumn} + part.columns > from.columns) {
    // The text means, for example: in a tensor of 8 x 8 pixels, no part of 4 x 4 pixels begins at
    // row 6 and column 0.
    Refuse(packet, SBLD_MH::start_addr1,
           fmt::format("of {} x {} pixels there aren't {} x {} from {}, {} on", from.rows,
                       from.columns, part.rows, part.columns, part.firstRow, part.firstColumn));
  }

  // Copy the part row by row.
  Tensor result(tensor.type, {from.batches, part.rows, part.columns, from.channels});
  const size_t elementsOfRow = size_t{part.columns} * from.channels;
  float* next = result.values.data();
  for (uint32_t batch = 0; batch < from.batches; ++batch) {
    for (uint32_t row = 0; row < part.rows; ++row) {
      const uint64_t rowInTensor = uint64_t{batch} * from.rows + part.firstRow + row;
      const uint64_t firstPixel = rowInTensor * from.columns + part.firstColumn;
      next = std::copy_n(tensor.GetPixel(firstPixel), elementsOfRow, next);
    }
  }
  return result;
}

// Returns a tensor with the channels of `first`, followed by those of `second`.
Tensor ConcatenateChannels(const Tensor& first, const Tensor& second) {
  Extents extents = first.extents;
  extents.channels += second.extents.channels;
  Tensor result(first.type, extents);
  for (uint64_t i = 0; i < extents.CountPixels(); ++i) {
    float* next = std::copy_n(first.GetPixel(i), first.extents.channels, result.GetPixel(i));
    std::copy_n(second.GetPixel(i), second.extents.channels, next);
  }
  return result;
}

std::shared_ptr<const Tensor> MakeShared(Tensor tensor) {
  return std::make_shared<const Tensor>(std::move(tensor));
}

// Returns whether two tensors of the same size have the same values, bit by bit.
bool HaveSameValues(const Tensor& a, const Tensor& b) {
  return std::memcmp(a.values.data(), b.values.data(), a.values.size() * sizeof(float)) == 0;
}

// Sends a signal to each semaphore whose number is in `packet`, which is for the engine STE.
void SendSignals(const Packet& packet, soc::Signals& signals) {
  for (const auto field :
       {STE_CFG::wakeup_ste_mrv_id_0, STE_CFG::wakeup_ste_mrv_id_1, STE_CFG::wakeup_ste_mrv_id_2,
        STE_CFG::wakeup_ste_mrv_id_3, STE_CFG::wakeup_ste_mrv_id_4, STE_CFG::wakeup_ste_mrv_id_5,
        STE_CFG::wakeup_ste_mrv_id_6, STE_CFG::wakeup_ste_mrv_id_7}) {
    const uint32_t number = GetNumber(packet, field);
    if (number != kNoSignal) ++signals[{kHardwareSemaphore, number}];
  }
}

}  // namespace

// Calls the function that executes packets for this engine. Returns false if the packet must wait
// for a signal, and be executed again later.
bool Core::Execute(const Packet& packet) {
  CheckIsUnderstood(packet);
  if (packet.position == 0) batch_ = {};  // a new batch begins
  if (packet.engine != Engine::CFG && packet.engine != Engine::CTRL &&
      batch_.flow.commands.empty()) {
    throw CommandError("CFG_FLOW is missing");
  }
  if (soc::OnlyFollowsSchedules() && packet.engine != Engine::CFG) return ExchangeSignals(packet);
  switch (packet.engine) {
    case Engine::CFG:  // settings for the whole batch
      StartBatch(packet);
      break;
    case Engine::CFLD:  // loads tables of constants
      tables_.Load(packet);
      break;
    case Engine::CBLD:         // loads what a convolution reads
      batch_.loader = packet;  // executed together with the convolution
      break;
    case Engine::SBLD:  // loads tensors into the share buffer
      LoadTensors(packet);
      break;
    case Engine::CONV:  // convolves
      Convolve(packet);
      break;
    case Engine::EWE:  // element-wise operations and activations
      ApplyFunctions(packet);
      break;
    case Engine::POOL:  // pools and resizes
      Pool(packet);
      break;
    case Engine::TNPS:  // exchanges columns and channels
      Transpose(packet);
      break;
    case Engine::HSFL:  // keeps tensors for later
      KeepForLater(packet);
      break;
    case Engine::STE:  // stores tensors in memory
      Store(packet);
      break;
    default:  // CTRL: waits for signals, and computes the scales of resizes
      return Control(packet);
  }
  return true;
}

// Takes or sends the packet's signals, and computes nothing else.
bool Core::ExchangeSignals(const Packet& packet) {
  if (packet.engine == Engine::CTRL) return TakeSignals(packet);
  if (packet.engine == Engine::STE) {
    batch_.pending.push_back([this, packet] { SendSignals(packet, signals_); });
  }
  return true;
}

// Remembers the batch's settings for all engines.
void Core::StartBatch(const Packet& packet) {
  if (!batch_.flow.commands.empty()) throw CommandError("there is a second packet for CFG");
  if (!packet.Find(CommandId::CFG_FLOW)) throw CommandError("CFG_FLOW is missing");
  if (packet.Get(CFG_VER::major_ver) != kMajorVersion) {
    Refuse(packet, CFG_VER::major_ver, fmt::format("this is version {}", kMajorVersion));
  }
  batch_.flow = packet;
}

// Returns the tensor that was last written to exactly the banks from `first` to `last`. These are
// fields of the packet.
template <class Field>
const Core::BufferedTensor& Core::FindInBuffer(const Packet& packet, Field first,
                                               Field last) const {
  const auto found = batch_.buffer.find({packet.Get(first), packet.Get(last)});
  if (found == batch_.buffer.end()) {
    Refuse(packet, first,
           fmt::format("nothing was written to the banks up to {}", packet.Get(last)));
  }
  return found->second;
}

template <class Field>
const Core::BufferedTensor& Core::ReadBuffer(const Packet& packet, Field first, Field last) const {
  const BufferedTensor& buffered = FindInBuffer(packet, first, last);
  if (!buffered.tensor) Refuse(packet, first, "nothing tells how large this tensor is");
  return buffered;
}

template <class Field>
void Core::WriteBuffer(const Packet& packet, Field first, Field last, BufferedTensor buffered) {
  batch_.buffer.insert_or_assign({packet.Get(first), packet.Get(last)}, std::move(buffered));
}

// --- SBLD, which loads tensors into the share buffer ---

// Executes a packet for the engine SBLD. This engine loads tensors into the share buffer, where
// other engines read them.
void Core::LoadTensors(const Packet& packet) {
  // The command SBLD_BL has parameters of a resize, which the engine POOL reads later.
  if (packet.Find(CommandId::SBLD_BL)) batch_.resize = packet;

  // The command SBLD_ACT1 loads the first tensor of an operation.
  if (packet.Find(CommandId::SBLD_ACT1)) {
    WriteBuffer(packet, SBLD_CFG::act1_wsbuf_startaddr, SBLD_CFG::act1_wsbuf_endaddr,
                {.tensor = MakeShared(Load(GetFirstPlace(packet, batch_.flow, memory_)))});
  }

  // The packet can also load the second tensor of an operation. The packet doesn't hold the extents
  // of this tensor, which depend on the first tensor. So the tensor can't be loaded yet. Put a
  // function into the buffer instead, which loads the tensor when the operation is executed.
  if (SecondTensorLoader loader = GetSecondTensorLoader(packet)) {
    WriteBuffer(packet, SBLD_CFG::act2_wsbuf_startaddr, SBLD_CFG::act2_wsbuf_endaddr,
                {.tensor = nullptr, .load = std::move(loader)});
  }
}

// Returns a function that loads the second tensor of an operation, or nullptr if the packet loads
// no second tensor. It can't be loaded yet, because its extents depend on the operation's first
// tensor.
Core::SecondTensorLoader Core::GetSecondTensorLoader(const Packet& packet) {
  // The command SBLD_MH takes a tensor that the command HSFL_M has kept.
  if (packet.Find(CommandId::SBLD_MH)) {
    const auto found = batch_.kept.find(packet.Get(SBLD_MH::start_addr1));
    if (found == batch_.kept.end()) {
      Refuse(packet, SBLD_MH::start_addr1, "nothing was kept there");
    }
    return [packet, kept = found->second](const Tensor& first, Broadcast) {
      return TakePart(packet, *kept.tensor,
                      {.firstRow = kept.firstRow,
                       .firstColumn = kept.firstColumn,
                       .rows = first.extents.rows,
                       .columns = first.extents.columns});
    };
  }

  // The command SBLD_ACT2 loads a tensor from memory.
  if (packet.Find(CommandId::SBLD_ACT2)) {
    return [this, packet](const Tensor& first, Broadcast broadcast) {
      return LoadSecond(packet, first, broadcast);
    };
  }
  return nullptr;
}

// Reads a tensor from memory. Stores of earlier packets can still be delayed. On a device, such a
// store could happen before or after this read, so it must not change the tensor. If a store does
// change the tensor, FinishStores throws CommandError.
template <class Field>
Tensor Core::Load(const TensorPlace<Field>& place) {
  Tensor tensor = place.layout.Read(place.address, place.type);
  const bool hasDelayedStores = !batch_.pending.empty();
  if (!hasDelayedStores) return tensor;

  // The delayed stores are functions in `pending`, which FinishStores will call in their order. Add
  // a function behind them that reads the tensor again, and throws if a store has changed it.
  batch_.pending.push_back([=] {
    const Tensor tensorAfterStores = place.layout.Read(place.address, place.type);
    if (!HaveSameValues(tensor, tensorAfterStores)) {
      place.address.Refuse("the batch has just stored there, and doesn't wait for that");
    }
  });
  return tensor;
}

// Loads the second tensor of an element-wise operation from memory. It has the type of the first
// tensor, and the same extents unless the operation broadcasts it, as `broadcast` says.
Tensor Core::LoadSecond(const Packet& packet, const Tensor& first, Broadcast broadcast) {
  // The load command also says whether a single channel is repeated, and must agree with the
  // operation.
  const auto loadedBroadcast = static_cast<Broadcast>(packet.Get(SBLD_ACT2::broadcast_mode));
  const bool loadsOneChannel = loadedBroadcast == Broadcast::kChannel;
  const bool needsOneChannel = broadcast == Broadcast::kChannel;
  if (loadsOneChannel != needsOneChannel) {
    Refuse(packet, SBLD_ACT2::broadcast_mode, "the operation says something else");
  }

  return Load(GetSecondPlace(packet, memory_, first.type, first.extents, broadcast));
}

// --- CBLD, which loads the input of a convolution, and CONV, which convolves it ---

// Returns the input of a convolution that reads some channels from memory, and the others from the
// share buffer.
Tensor Core::ConcatenateConvolutionInput(const Packet& packet) {
  const std::shared_ptr<const Tensor> buffered =
      ReadBuffer(packet, CBLD_CFG::rsbuf_startaddr, CBLD_CFG::rsbuf_endaddr).tensor;
  if (!buffered->type.StoresLike(GetInputType(packet))) {
    Refuse(packet, CONV_CFG::dde_it_mode, "the input has another type");
  }
  // `buffered` has some channels of the input. Load the other channels from memory. They have as
  // many rows and columns as `buffered`.
  const Tensor loaded = Load(GetConvolutionPlace(packet, memory_, &buffered->extents));

  // With a concatenation, af_src says which channels come last.
  const bool bufferedComesLast = packet.Get(CBLD_CFG::af_src) != 0;
  return bufferedComesLast ? ConcatenateChannels(loaded, *buffered)
                           : ConcatenateChannels(*buffered, loaded);
}

// Returns the tensor that a convolution reads. It comes from memory, from the share buffer, through
// which engines pass on their results, or from both.
std::shared_ptr<const Tensor> Core::GetConvolutionInput(const Packet& packet) {
  const bool comesFromBoth = packet.Get(CBLD_CFG::fuse_concat_en) != 0;
  if (comesFromBoth) return MakeShared(ConcatenateConvolutionInput(packet));

  // Without a concatenation, af_src says where the whole input comes from.
  const bool comesFromShareBuffer = packet.Get(CBLD_CFG::af_src) != 0;
  if (comesFromShareBuffer) {
    return ReadBuffer(packet, CBLD_CFG::rsbuf_startaddr, CBLD_CFG::rsbuf_endaddr).tensor;
  }
  return MakeShared(Load(GetConvolutionPlace(packet, memory_, /*buffered=*/nullptr)));
}

// Executes a packet for the engine CONV, which computes a convolution. Before, the engine CBLD has
// got a packet that says where the input and the filter are.
void Core::Convolve(const Packet& packet) {
  if (batch_.loader.commands.empty()) throw CommandError("CBLD_CFG is missing");
  const Packet loader = std::exchange(batch_.loader, {});  // the packet for CBLD, used only once

  // The functions below need settings from three packets: `packet` for CONV, `loader` for CBLD, and
  // batch_.flow for the whole batch. Put the commands of all three into one packet.
  const Packet joined = Join(Join(packet, loader), batch_.flow);

  // Load the input, and convolve it. zuna3::Convolve reads the filter from memory by itself.
  // `tables_` has constants that the engine CFLD has loaded before, such as the bias.
  const std::shared_ptr<const Tensor> input = GetConvolutionInput(joined);
  Tensor output = zuna3::Convolve(joined, tables_, *input);
  BufferedTensor result = {.tensor = MakeShared(std::move(output)),
                           .interleaving = GetInterleaving(packet)};

  // Hand the result directly to the engine EWE, or put it into the share buffer.
  if (packet.Get(CONV_CFG::rqu_direct2ewe)) {
    batch_.directResult = std::move(result);
  } else {
    WriteBuffer(packet, CONV_CFG::rqu_wsbuf_startaddr, CONV_CFG::rqu_wsbuf_endaddr,
                std::move(result));
  }
}

// --- The engines that read the share buffer ---

// Executes a packet for the engine EWE: an element-wise operation such as an addition, an
// activation function, or both.
void Core::ApplyFunctions(const Packet& packet) {
  // The input comes directly from the convolution before, or from the share buffer.
  BufferedTensor buffered;
  if (packet.Get(EWE_CFG::rqu_acti_link)) {
    buffered = std::exchange(batch_.directResult, {});
    if (!buffered.tensor) {
      Refuse(packet, EWE_CFG::rqu_acti_link, "no convolution hands its result on");
    }
  } else {
    buffered = ReadBuffer(packet, EWE_CFG::act1_rsbuf_startaddr, EWE_CFG::act1_rsbuf_endaddr);
  }

  // The packet can lack the activation or the element-wise operation. The function for it then
  // returns the tensor as it is.
  const Type resultType = GetType(packet, EWE_CFG::data_out_type, EWE_CFG::out_tc_en);
  const bool activatesFirst = packet.Get(EWE_CFG::func_order) != 0;
  if (activatesFirst) {
    buffered.tensor = ApplyActivation(packet, buffered.tensor, resultType);
    buffered.tensor = ApplyOperation(packet, buffered.tensor, resultType);
  } else {
    buffered.tensor = ApplyOperation(packet, buffered.tensor, resultType);
    buffered.tensor = ApplyActivation(packet, buffered.tensor, resultType);
  }

  // If the packet has neither an activation nor an element-wise operation, nothing has converted
  // the tensor to `resultType`.
  if (!buffered.tensor->type.StoresLike(resultType)) {
    Refuse(packet, EWE_CFG::data_out_type, "the tensor has another type");
  }
  WriteBuffer(packet, EWE_CFG::wsbuf_startaddr, EWE_CFG::wsbuf_endaddr, std::move(buffered));
}

// Applies the packet's activation function to `input`. Returns `input` itself if there is none.
std::shared_ptr<const Tensor> Core::ApplyActivation(const Packet& packet,
                                                    const std::shared_ptr<const Tensor>& input,
                                                    Type resultType) const {
  if (!HasActivation(packet)) return input;

  // The activation converts its result to `resultType` if the packet has no element-wise operation,
  // or if type_conv_in_acti is set. Otherwise the operation converts its own result.
  const bool converts = !HasOperation(packet) || packet.Get(EWE_CFG::type_conv_in_acti) != 0;
  return MakeShared(Activate(packet, tables_, *input, converts ? resultType : input->type));
}

// Applies the packet's element-wise operation to `input`, and to a second tensor if the operation
// has one. Returns `input` itself if there is no operation.
std::shared_ptr<const Tensor> Core::ApplyOperation(const Packet& packet,
                                                   const std::shared_ptr<const Tensor>& input,
                                                   Type resultType) const {
  if (!HasOperation(packet)) return input;

  // The operation converts its result to `resultType` if the packet has no activation, or if
  // type_conv_in_acti is 0. Otherwise the activation converts its own result.
  const bool converts = !HasActivation(packet) || packet.Get(EWE_CFG::type_conv_in_acti) == 0;
  const Type type = converts ? resultType : input->type;
  std::shared_ptr<const Tensor> second;
  if (HasSecondTensor(packet)) second = GetSecondTensor(packet, *input);
  return MakeShared(Combine(packet, tables_, *input, second.get(), type));
}

// Returns the second tensor of an element-wise operation, whose first tensor is `first`. Loads it
// now if LoadTensors has left that to the operation.
std::shared_ptr<const Tensor> Core::GetSecondTensor(const Packet& packet,
                                                    const Tensor& first) const {
  const BufferedTensor& second =
      FindInBuffer(packet, EWE_CFG::act2_rsbuf_startaddr, EWE_CFG::act2_rsbuf_endaddr);
  if (!second.load) return second.tensor;
  const auto broadcast = static_cast<Broadcast>(packet.Get(EWE_CFG::broadcast_mode));
  return MakeShared(second.load(first, broadcast));
}

void Core::Pool(const Packet& packet) {
  BufferedTensor buffered = ReadBuffer(packet, POOL_CFG::rsbuf_startaddr, POOL_CFG::rsbuf_endaddr);
  const Packet joined = Join(Join(packet, batch_.resize), batch_.flow);
  buffered.tensor = MakeShared(zuna3::Pool(joined, registers_, *buffered.tensor));
  WriteBuffer(packet, POOL_CFG::wsbuf_startaddr, POOL_CFG::wsbuf_endaddr, std::move(buffered));
}

void Core::Transpose(const Packet& packet) {
  const BufferedTensor& buffered =
      ReadBuffer(packet, TNPS_CFG::rsbuf_startaddr, TNPS_CFG::rsbuf_endaddr);
  WriteBuffer(packet, TNPS_CFG::wsbuf_startaddr, TNPS_CFG::wsbuf_endaddr,
              {MakeShared(zuna3::Transpose(*buffered.tensor))});
}

// Executes a packet for the engine HSFL, which keeps tensors for later operations.
void Core::KeepForLater(const Packet& packet) {
  const BufferedTensor& buffered =
      ReadBuffer(packet, HSFL_CFG::rsbuf_startaddr, HSFL_CFG::rsbuf_endaddr);

  // HSFL also has commands that keep the edges of a tile for later tiles. The simulator computes
  // whole tensors and doesn't need these edges. InferTiles checks such commands.

  // For the command HSFL_M, the accelerator only keeps the part of the tensor that begins at
  // `firstRow` and `firstColumn`. The simulator keeps the whole tensor. If the command SBLD_MH
  // loads the part later, TakePart cuts it out of this tensor.
  const bool keepsTensor = packet.Find(CommandId::HSFL_M) != nullptr;
  if (keepsTensor) {
    const int64_t addressOnChip = packet.Get(HSFL_M::start_addr1);
    batch_.kept[addressOnChip] = {.tensor = buffered.tensor,
                                  .firstRow = GetNumber(packet, HSFL_M::first_tile_start_h),
                                  .firstColumn = GetNumber(packet, HSFL_M::first_tile_start_w)};
  }
}

// Executes a packet for the engine STE, which stores a tensor in memory and then sends signals.
void Core::Store(const Packet& packet) {
  const BufferedTensor& buffered =
      ReadBuffer(packet, STE_CFG::rsbuf_startaddr, STE_CFG::rsbuf_endaddr);

  // A real accelerator can execute the next packets before the tensor is in memory. So the
  // simulator delays the store: FinishStores will call this function.
  batch_.pending.push_back([this, packet, buffered] {
    zuna3::Store(packet, memory_, buffered.interleaving, *buffered.tensor);
    SendSignals(packet, signals_);
  });
}

void Core::FinishStores() {
  for (const auto& next : std::exchange(batch_.pending, {})) next();
}

// --- CTRL, which waits for signals, and computes the scales of resizes ---

bool Core::Control(const Packet& packet) {
  if (!TakeSignals(packet)) return false;
  for (const Command& command : packet.commands) {
    if (command.info->id == CommandId::CAL_SF) {
      ComputeScale({packet.batch, packet.position, packet.engine, {command}}, memory_, registers_);
    }
  }
  return true;
}

// Takes the signals that the packet's WAIT_VID commands name. If there are any, calls FinishStores
// first: stores that are still pending send their signals only then.
bool Core::TakeSignals(const Packet& packet) {
  // Count how many signals are needed from each semaphore.
  soc::Signals needed;
  for (const Command& command : packet.commands) {
    if (command.info->id != CommandId::WAIT_VID) continue;
    for (const auto field :
         {WAIT_VID::mrv_id_0, WAIT_VID::mrv_id_1, WAIT_VID::mrv_id_2, WAIT_VID::mrv_id_3,
          WAIT_VID::mrv_id_4, WAIT_VID::mrv_id_5, WAIT_VID::mrv_id_6, WAIT_VID::mrv_id_7}) {
      const auto number = static_cast<uint32_t>(command.Get(field));
      if (number != kNoSignal) ++needed[{kHardwareSemaphore, number}];
    }
  }
  if (!needed.empty()) FinishStores();

  // Take the needed signals only if all of them are available.
  for (const auto& [signal, count] : needed) {
    const auto available = signals_.find(signal);
    if (available == signals_.end() || available->second < count) return false;
  }
  for (const auto& [signal, count] : needed) signals_[signal] -= count;
  return true;
}

}  // namespace quiren::host::zuna3
