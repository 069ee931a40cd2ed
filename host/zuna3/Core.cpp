// Executes the packets for each engine: finds the tensors that they name, and calls the function of
// Stages.h that computes.

#include "host/zuna3/Core.h"

#include <utility>

namespace quiren::host::zuna3 {
namespace {

// In the keys of soc::Signals, this number stands for a hardware semaphore in place of a sending
// core. The second part of the key is the number of the semaphore.
constexpr uint32_t kHardwareSemaphore = ~0u;

// Returns a packet with the commands of both packets. Some engines need settings that were sent to
// another engine.
Packet Join(const Packet& packet, const Packet& other) {
  Packet joined = packet;
  joined.commands.insert(joined.commands.end(), other.commands.begin(), other.commands.end());
  return joined;
}

// Returns where the elements of a tensor lie that SBLD_ACT1 or SBLD_ACT2 loads. The fields of these
// two commands have the same names but different types, so the caller passes the fields.
// `skippedFours` and `skipped` say how many elements to skip at the beginning: four times the first
// number plus the second one.
template <class Field>
zuna::TensorMemory GetLoadLayout(const Packet& packet, Field skippedFours, Field skipped,
                                 Field pitchH, Field pitchW, Field pitchC, Type type,
                                 const Extents& extents) {
  return {.offset = 4 * packet.Get(skippedFours) + packet.Get(skipped),
          .batchPitch = packet.Get(pitchH) * kUnitBytes / static_cast<int64_t>(type.GetSize()),
          .rowPitch = packet.Get(pitchW),
          .columnPitch = packet.Get(pitchC),
          .extents = extents};
}

// Returns the extents of a tensor that is broadcast to `extents`.
Extents GetExtentsBeforeBroadcast(Extents extents, Broadcast broadcast) {
  if (broadcast == Broadcast::kPixel) extents.rows = extents.columns = 1;
  if (broadcast == Broadcast::kChannel) extents.channels = 1;
  return extents;
}

// Returns the part of a kept tensor that an element-wise operation combines with `first`. It begins
// at `firstRow` and `firstColumn`, and has as many rows and columns as `first`.
Tensor TakePart(const Packet& packet, const Tensor& tensor, uint32_t firstRow, uint32_t firstColumn,
                const Tensor& first) {
  const Extents& from = tensor.extents;
  const Extents to = {from.batches, first.extents.rows, first.extents.columns, from.channels};
  if (uint64_t{firstRow} + to.rows > from.rows ||
      uint64_t{firstColumn} + to.columns > from.columns) {
    Refuse(packet, SBLD_MH::start_addr1,
           fmt::format("of {} x {} pixels there aren't {} x {} from {}, {} on", from.rows,
                       from.columns, to.rows, to.columns, firstRow, firstColumn));
  }

  Tensor part(tensor.type, to);
  float* row = part.values.data();
  const size_t size = size_t{to.columns} * to.channels;  // elements in a row of the part
  for (uint32_t n = 0; n < to.batches; ++n) {
    for (uint32_t r = 0; r < to.rows; ++r, row += size) {
      const uint64_t source = (uint64_t{n} * from.rows + firstRow + r) * from.columns + firstColumn;
      std::copy_n(tensor.GetPixel(source), size, row);
    }
  }
  return part;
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

std::shared_ptr<const Tensor> Share(Tensor tensor) {
  return std::make_shared<const Tensor>(std::move(tensor));
}

}  // namespace

// Calls the function that executes packets for this engine.
bool Core::Execute(const Packet& packet) {
  CheckIsUnderstood(packet);
  if (packet.position == 0) batch_ = {};  // a new batch begins
  if (packet.engine != Engine::CFG && packet.engine != Engine::CTRL &&
      batch_.flow.commands.empty()) {
    throw CommandError("CFG_FLOW is missing");
  }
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
    case Engine::HSFL:  // keeps tensors on the chip
      Keep(packet);
      break;
    case Engine::STE:  // stores tensors in memory
      Store(packet);
      break;
    default:
      return Control(packet);
  }
  return true;
}

// Remembers the settings for all engines, with which each batch begins.
void Core::StartBatch(const Packet& packet) {
  if (!batch_.flow.commands.empty()) throw CommandError("there is a second packet for CFG");
  if (!packet.Find(CommandId::CFG_FLOW)) throw CommandError("CFG_FLOW is missing");
  if (packet.Get(CFG_VER::major_ver) != kMajorVersion) {
    Refuse(packet, CFG_VER::major_ver, fmt::format("this is version {}", kMajorVersion));
  }
  batch_.flow = packet;
}

// Returns the tensor that was last written to the banks which two fields of the packet name.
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

// Puts the tensors that an operation reads into the share buffer. SBLD_ACT1 loads the first one
// from memory. The second one comes from memory if there is SBLD_ACT2, and with SBLD_MH it is a
// tensor that HSFL_M has kept on the chip.
void Core::LoadTensors(const Packet& packet) {
  if (packet.Find(CommandId::SBLD_BL)) batch_.resize = packet;
  if (packet.Find(CommandId::SBLD_ACT1)) {
    WriteBuffer(packet, SBLD_CFG::act1_wsbuf_startaddr, SBLD_CFG::act1_wsbuf_endaddr,
                {Share(LoadFirst(packet))});
  }

  // How large a second tensor is turns out only when the operation is executed. Until then, the
  // buffer has a function that loads it.
  if (packet.Find(CommandId::SBLD_ACT2)) {
    const auto load = [this, packet](const Tensor& first, Broadcast broadcast) {
      return LoadSecond(packet, first, broadcast);
    };
    WriteBuffer(packet, SBLD_CFG::act2_wsbuf_startaddr, SBLD_CFG::act2_wsbuf_endaddr,
                {/*tensor=*/nullptr, load});
  }
  if (packet.Find(CommandId::SBLD_MH)) {
    const auto found = batch_.kept.find(packet.Get(SBLD_MH::start_addr1));
    if (found == batch_.kept.end()) {
      Refuse(packet, SBLD_MH::start_addr1, "nothing was kept there");
    }
    const auto load = [packet, kept = found->second](const Tensor& first, Broadcast) {
      return TakePart(packet, *kept.tensor, kept.firstRow, kept.firstColumn, first);
    };
    WriteBuffer(packet, SBLD_CFG::act2_wsbuf_startaddr, SBLD_CFG::act2_wsbuf_endaddr,
                {/*tensor=*/nullptr, load});
  }
}

// Reads a tensor from memory. If stores are still delayed, makes sure that none of them changes
// what was read: a device could have read the old or the new data.
template <class Field>
Tensor Core::Load(const zuna::TensorMemory& layout, const FieldAddress<Field>& address, Type type) {
  Tensor tensor = layout.Read(address, type);
  if (!batch_.pending.empty()) {
    // FinishStores calls this after the stores that are pending now.
    batch_.pending.push_back([=] {
      const Tensor stored = layout.Read(address, type);
      const size_t size = tensor.values.size() * sizeof(float);
      if (std::memcmp(stored.values.data(), tensor.values.data(), size) != 0) {
        address.Refuse("the batch has just stored there, and doesn't wait for that");
      }
    });
  }
  return tensor;
}

// Loads the first tensor of an operation. The batch's settings tell its type and extents. If the
// packet has the command SBLD_BL, the tensor is resized later: then the settings hold the extents
// of the resized tensor, and SBLD_BL those of the tensor in memory.
Tensor Core::LoadFirst(const Packet& packet) {
  const Type type = GetType(batch_.flow, CFG_FLOW::data_type, CFG_FLOW::data_tc_en);
  const bool resizes = packet.Find(CommandId::SBLD_BL) != nullptr;
  const Extents extents = {
      GetNumber(batch_.flow, CFG_FLOW::act_n),
      resizes ? GetNumber(packet, SBLD_BL::input_act_h) : GetNumber(batch_.flow, CFG_FLOW::act_h),
      resizes ? GetNumber(packet, SBLD_BL::input_act_w) : GetNumber(batch_.flow, CFG_FLOW::act_w),
      GetNumber(batch_.flow, CFG_FLOW::act_c)};
  const zuna::TensorMemory layout =
      GetLoadLayout(packet, SBLD_ACT1::invalid_x_size_1c4c, SBLD_ACT1::front_invalid_c_size,
                    SBLD_ACT1::pitch_h, SBLD_ACT1::pitch_w, SBLD_ACT1::pitch_c, type, extents);
  return Load(layout, FieldAddress(memory_, SBLD_ACT1::addr, packet.Get(SBLD_ACT1::addr)), type);
}

// Loads the second tensor of an element-wise operation. It has the type of the first one, and the
// same extents unless it is broadcast.
Tensor Core::LoadSecond(const Packet& packet, const Tensor& first, Broadcast broadcast) {
  const bool hasOneChannel =
      static_cast<Broadcast>(packet.Get(SBLD_ACT2::broadcast_mode)) == Broadcast::kChannel;
  if (hasOneChannel != (broadcast == Broadcast::kChannel)) {
    Refuse(packet, SBLD_ACT2::broadcast_mode, "the operation says something else");
  }

  const zuna::TensorMemory layout =
      GetLoadLayout(packet, SBLD_ACT2::invalid_x_size_1c4c, SBLD_ACT2::front_invalid_c_size,
                    SBLD_ACT2::pitch_h, SBLD_ACT2::pitch_w, SBLD_ACT2::pitch_c, first.type,
                    GetExtentsBeforeBroadcast(first.extents, broadcast));
  return Load(layout, FieldAddress(memory_, SBLD_ACT2::addr, packet.Get(SBLD_ACT2::addr)),
              first.type);
}

// --- CBLD, which loads the input of a convolution, and CONV, which computes it ---

// Loads the input of a convolution from memory. If some of its channels come from the share buffer,
// loads only the others.
Tensor Core::LoadConvolutionInput(const Packet& packet, const Tensor* buffered) {
  const Type type = GetInputType(packet);
  Extents extents = {packet.Get(CBLD_CFG::conv3d_en) ? GetNumber(packet, CBLD_CFG::conv3d_di)
                                                     : GetNumber(packet, CFG_FLOW::act_n),
                     GetNumber(packet, CFG_FLOW::act_h), GetNumber(packet, CFG_FLOW::act_w),
                     CountInputChannels(packet)};
  if (buffered) {
    // The channels in the buffer and those in memory are `allChannels` together.
    const uint32_t allChannels = extents.channels;
    extents = buffered->extents;
    if (extents.channels >= allChannels) {
      Refuse(packet, CBLD_WT::wt_c, "no channels come from memory");
    }
    extents.channels = allChannels - extents.channels;
  }

  // For fully connected layers, the field pitch_h counts elements instead of units of 16 bytes.
  const int64_t size = type.GetSize(), pitchH = packet.Get(CBLD_ACT::pitch_h);
  const zuna::TensorMemory layout = {
      .offset = 0,
      .batchPitch = packet.Get(CBLD_CFG::fc_en) ? pitchH : pitchH * kUnitBytes / size,
      .rowPitch = packet.Get(CBLD_ACT::pitch_w),
      .columnPitch = packet.Get(CBLD_CFG::pitch_c),
      .extents = extents};
  return Load(layout,
              FieldAddress(memory_, CBLD_ACT::baddr, packet.Get(CBLD_ACT::baddr),
                           packet.Get(CBLD_ACT::baddr_3_0)),
              type);
}

// Returns what a convolution reads: a tensor from memory, one from the share buffer, or with
// fuse_concat_en a concatenation of both.
std::shared_ptr<const Tensor> Core::GetConvolutionInput(const Packet& packet) {
  const bool readsBuffer = packet.Get(CBLD_CFG::af_src) != 0;
  const bool concatenates = packet.Get(CBLD_CFG::fuse_concat_en) != 0;
  if (!readsBuffer && !concatenates) {
    return Share(LoadConvolutionInput(packet, /*buffered=*/nullptr));
  }
  const BufferedTensor& buffered =
      ReadBuffer(packet, CBLD_CFG::rsbuf_startaddr, CBLD_CFG::rsbuf_endaddr);
  if (!concatenates) return buffered.tensor;

  // If af_src is set, the channels from the share buffer come last, otherwise first.
  if (!buffered.tensor->type.StoresLike(GetInputType(packet))) {
    Refuse(packet, CONV_CFG::dde_it_mode, "the input has another type");
  }
  const Tensor loaded = LoadConvolutionInput(packet, buffered.tensor.get());
  return Share(readsBuffer ? ConcatenateChannels(loaded, *buffered.tensor)
                           : ConcatenateChannels(*buffered.tensor, loaded));
}

// Executes a convolution. CONV computes it, but the engine CBLD has got a packet before, which
// tells where the input and the filter are.
void Core::Convolve(const Packet& packet) {
  if (batch_.loader.commands.empty()) throw CommandError("CBLD_CFG is missing");
  const Packet joined = Join(Join(packet, std::exchange(batch_.loader, {})), batch_.flow);

  // While CONV uses one part of the filter, CBLD can already load the next one. Check that this
  // doesn't overwrite the first one, although the simulator itself has no such parts.
  const bool loadsAhead = joined.Get(CBLD_CFG::cbld_dde_w_tr_dist) && joined.Get(CFG_FLOW::tile_c);
  if (loadsAhead && joined.Get(CBLD_WT::wt0_start) == joined.Get(CBLD_WT::wt1_start)) {
    Refuse(joined, CBLD_WT::wt1_start,
           "the next part of the filter comes where this one is in use");
  }

  // The result goes to the share buffer, or directly to the engine EWE.
  const auto input = GetConvolutionInput(joined);
  BufferedTensor result = {Share(zuna3::Convolve(joined, tables_, *input)), /*load=*/{},
                           GetInterleaving(packet)};
  if (packet.Get(CONV_CFG::rqu_direct2ewe)) {
    batch_.link = std::move(result);
  } else {
    WriteBuffer(packet, CONV_CFG::rqu_wsbuf_startaddr, CONV_CFG::rqu_wsbuf_endaddr,
                std::move(result));
  }
}

// --- The engines that read the share buffer ---

// Executes a packet for EWE: an element-wise operation, an activation function, or both in either
// order. The first tensor comes from the share buffer, or directly from the convolution before.
void Core::ApplyFunctions(const Packet& packet) {
  const bool isLinked = packet.Get(EWE_CFG::rqu_acti_link) != 0;
  BufferedTensor buffered =
      isLinked ? std::exchange(batch_.link, {})
               : ReadBuffer(packet, EWE_CFG::act1_rsbuf_startaddr, EWE_CFG::act1_rsbuf_endaddr);
  if (!buffered.tensor) {
    Refuse(packet, EWE_CFG::rqu_acti_link, "no convolution hands its result on");
  }

  const Type result = GetType(packet, EWE_CFG::data_out_type, EWE_CFG::out_tc_en);
  const bool hasBoth = HasOperation(packet) && HasActivation(packet);
  const bool activatesFirst = packet.Get(EWE_CFG::func_order) != 0;

  // Apply what comes first, and then what comes second. Either can be missing.
  for (const bool activates : {activatesFirst, !activatesFirst}) {
    if (!(activates ? HasActivation(packet) : HasOperation(packet))) continue;

    // If there is an operation and an activation, a field says which of them converts its result to
    // the final type.
    const bool changesType = !hasBoth || activates == (packet.Get(EWE_CFG::type_conv_in_acti) != 0);
    const Type type = changesType ? result : buffered.tensor->type;
    if (activates) {
      buffered.tensor = Share(Activate(packet, tables_, *buffered.tensor, type));
      continue;
    }

    // Load the second tensor if SBLD couldn't do so yet.
    std::shared_ptr<const Tensor> second;
    if (HasSecondTensor(packet)) {
      const auto broadcast = static_cast<Broadcast>(packet.Get(EWE_CFG::broadcast_mode));
      const BufferedTensor& other =
          FindInBuffer(packet, EWE_CFG::act2_rsbuf_startaddr, EWE_CFG::act2_rsbuf_endaddr);
      second = other.load ? Share(other.load(*buffered.tensor, broadcast)) : other.tensor;
    }
    buffered.tensor = Share(Combine(packet, tables_, *buffered.tensor, second.get(), type));
  }
  if (!buffered.tensor->type.StoresLike(result)) {
    Refuse(packet, EWE_CFG::data_out_type, "the tensor has another type");
  }
  WriteBuffer(packet, EWE_CFG::wsbuf_startaddr, EWE_CFG::wsbuf_endaddr, std::move(buffered));
}

void Core::Pool(const Packet& packet) {
  BufferedTensor buffered = ReadBuffer(packet, POOL_CFG::rsbuf_startaddr, POOL_CFG::rsbuf_endaddr);
  const Packet joined = Join(Join(packet, batch_.resize), batch_.flow);
  buffered.tensor = Share(zuna3::Pool(joined, registers_, *buffered.tensor));
  WriteBuffer(packet, POOL_CFG::wsbuf_startaddr, POOL_CFG::wsbuf_endaddr, std::move(buffered));
}

void Core::Transpose(const Packet& packet) {
  const BufferedTensor& buffered =
      ReadBuffer(packet, TNPS_CFG::rsbuf_startaddr, TNPS_CFG::rsbuf_endaddr);
  WriteBuffer(packet, TNPS_CFG::wsbuf_startaddr, TNPS_CFG::wsbuf_endaddr,
              {Share(zuna3::Transpose(*buffered.tensor))});
}

// Executes a packet for HSFL, which keeps tensors on the chip that are needed again.
void Core::Keep(const Packet& packet) {
  const BufferedTensor& buffered =
      ReadBuffer(packet, HSFL_CFG::rsbuf_startaddr, HSFL_CFG::rsbuf_endaddr);

  // HSFL_R and HSFL_B keep the edges of a tile for the convolution of the next tile, which CBLD_LH
  // and CBLD_TH load. Since packets here compute whole tensors, the edges aren't needed.
  const Packet& loader = batch_.loader;
  const bool keepsLoadedEdges =
      (packet.Find(CommandId::HSFL_R) && loader.Find(CommandId::CBLD_LH)) ||
      (packet.Find(CommandId::HSFL_B) && loader.Find(CommandId::CBLD_TH));
  if (keepsLoadedEdges && packet.Get(HSFL_CFG::pitch_c) != loader.Get(CBLD_CFG::pitch_c)) {
    Refuse(packet, HSFL_CFG::pitch_c, "CBLD_CFG, which reads these edges, has another one");
  }

  // HSFL_M keeps a whole tensor, which a later SBLD_MH reads.
  if (!packet.Find(CommandId::HSFL_M)) return;
  batch_.kept[packet.Get(HSFL_M::start_addr1)] = {buffered.tensor,
                                                  GetNumber(packet, HSFL_M::first_tile_start_h),
                                                  GetNumber(packet, HSFL_M::first_tile_start_w)};
}

// Leaves it to FinishStores to store a tensor in memory, and to send the signals that say so. On a
// device, too, later packets may read the memory before the tensor is stored.
void Core::Store(const Packet& packet) {
  const BufferedTensor& buffered =
      ReadBuffer(packet, STE_CFG::rsbuf_startaddr, STE_CFG::rsbuf_endaddr);
  batch_.pending.push_back([this, packet, buffered] {
    zuna3::Store(packet, memory_, buffered.interleaving, *buffered.tensor);
    for (const auto field :
         {STE_CFG::wakeup_ste_mrv_id_0, STE_CFG::wakeup_ste_mrv_id_1, STE_CFG::wakeup_ste_mrv_id_2,
          STE_CFG::wakeup_ste_mrv_id_3, STE_CFG::wakeup_ste_mrv_id_4, STE_CFG::wakeup_ste_mrv_id_5,
          STE_CFG::wakeup_ste_mrv_id_6, STE_CFG::wakeup_ste_mrv_id_7}) {
      const uint32_t number = GetNumber(packet, field);
      if (number != kNoSignal) ++signals_[{kHardwareSemaphore, number}];
    }
  });
}

void Core::FinishStores() {
  for (const auto& next : std::exchange(batch_.pending, {})) next();
}

// --- CTRL, which waits for signals and computes registers ---

bool Core::Control(const Packet& packet) {
  if (!TakeSignals(packet)) return false;
  for (const Command& command : packet.commands) {
    if (command.info->id == CommandId::CAL_SF) {
      ComputeScale({packet.batch, packet.position, packet.engine, {command}}, memory_, registers_);
    }
  }
  return true;
}

// Takes the signals that the commands WAIT_VID name. Stores that came before must be done by then.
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

  // Take either all of them or none.
  for (const auto& [signal, count] : needed) {
    const auto available = signals_.find(signal);
    if (available == signals_.end() || available->second < count) return false;
  }
  for (const auto& [signal, count] : needed) signals_[signal] -= count;
  return true;
}

}  // namespace quiren::host::zuna3
