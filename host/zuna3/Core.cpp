#include "host/zuna3/Core.h"

#include <utility>

namespace quiren::host::zuna3 {
namespace {

// The commands of engines that work together.
Packet Join(const Packet& packet, const Packet& other) {
  Packet joined = packet;
  joined.commands.insert(joined.commands.end(), other.commands.begin(), other.commands.end());
  return joined;
}

// Where SBLD_ACT1 or SBLD_ACT2 finds a tensor.
template <class Field>
zuna::TensorMemory GetLoaded(const Packet& packet, Field skippedFours, Field skipped, Field pitchH,
                             Field pitchW, Field pitchC, Type type, const Extents& extents) {
  return {4 * packet.Get(skippedFours) + packet.Get(skipped),
          packet.Get(pitchH) * kUnit / static_cast<int64_t>(type.GetSize()), packet.Get(pitchW),
          packet.Get(pitchC), extents};
}

Extents Broadcasted(Extents extents, Broadcast broadcast) {
  if (broadcast == Broadcast::kPixel) extents.rows = extents.columns = 1;
  if (broadcast == Broadcast::kChannel) extents.channels = 1;
  return extents;
}

// The part of a kept tensor that belongs to one behind which rows or columns were left out.
Tensor TakePart(const Packet& packet, const Tensor& tensor, uint32_t firstRow, uint32_t firstColumn,
                const Tensor& met) {
  const Extents& from = tensor.extents;
  const Extents to = {from.batches, met.extents.rows, met.extents.columns, from.channels};
  if (uint64_t{firstRow} + to.rows > from.rows ||
      uint64_t{firstColumn} + to.columns > from.columns) {
    Refuse(packet, SBLD_MH::start_addr1,
           fmt::format("of {} x {} pixels there aren't {} x {} from {}, {} on", from.rows,
                       from.columns, to.rows, to.columns, firstRow, firstColumn));
  }
  Tensor part(tensor.type, to);
  float* row = part.values.data();
  const size_t size = size_t{to.columns} * to.channels;
  for (uint32_t n = 0; n < to.batches; ++n) {
    for (uint32_t r = 0; r < to.rows; ++r, row += size) {
      const uint64_t source = (uint64_t{n} * from.rows + firstRow + r) * from.columns + firstColumn;
      std::copy_n(tensor.GetPixel(source), size, row);
    }
  }
  return part;
}

// The channels of the second one stand behind those of the first.
Tensor Concatenate(const Tensor& first, const Tensor& second) {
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

bool Core::Execute(const Packet& packet) {
  CheckMeaning(packet);
  if (packet.position == 0) batch_ = {};
  if (packet.engine != Engine::CFG && packet.engine != Engine::CTRL &&
      batch_.flow.commands.empty()) {
    throw CommandError("CFG_FLOW is missing");
  }
  switch (packet.engine) {
    case Engine::CFG:
      StartBatch(packet);
      break;
    case Engine::CFLD:
      tables_.Load(packet);
      break;
    case Engine::CBLD:
      batch_.loader = packet;
      break;
    case Engine::SBLD:
      LoadTensors(packet);
      break;
    case Engine::CONV:
      Convolve(packet);
      break;
    case Engine::EWE:
      ApplyFunctions(packet);
      break;
    case Engine::POOL:
      Pool(packet);
      break;
    case Engine::TNPS:
      Transpose(packet);
      break;
    case Engine::HSFL:
      Keep(packet);
      break;
    case Engine::STE:
      Store(packet);
      break;
    default:
      return Control(packet);
  }
  return true;
}

void Core::StartBatch(const Packet& packet) {
  if (!batch_.flow.commands.empty()) throw CommandError("there is a second packet for CFG");
  if (!packet.Find(CommandId::CFG_FLOW)) throw CommandError("CFG_FLOW is missing");
  if (packet.Get(CFG_VER::major_ver) != kMajorVersion) {
    Refuse(packet, CFG_VER::major_ver, fmt::format("this is version {}", kMajorVersion));
  }
  batch_.flow = packet;
}

template <class Field>
const Core::Held& Core::Find(const Packet& packet, Field first, Field last) const {
  const auto found = batch_.buffer.find({packet.Get(first), packet.Get(last)});
  if (found == batch_.buffer.end()) {
    Refuse(packet, first,
           fmt::format("nothing was written to the banks up to {}", packet.Get(last)));
  }
  return found->second;
}

template <class Field>
const Core::Held& Core::Read(const Packet& packet, Field first, Field last) const {
  const Held& held = Find(packet, first, last);
  if (!held.tensor) Refuse(packet, first, "nothing tells how large this tensor is");
  return held;
}

template <class Field>
void Core::Write(const Packet& packet, Field first, Field last, Held held) {
  batch_.buffer.insert_or_assign({packet.Get(first), packet.Get(last)}, std::move(held));
}

// --- Loading ---

void Core::LoadTensors(const Packet& packet) {
  if (packet.Find(CommandId::SBLD_BL)) batch_.resize = packet;
  if (packet.Find(CommandId::SBLD_ACT1)) {
    Write(packet, SBLD_CFG::act1_wsbuf_startaddr, SBLD_CFG::act1_wsbuf_endaddr,
          {Share(LoadFirst(packet))});
  }
  if (packet.Find(CommandId::SBLD_ACT2)) {
    const auto load = [this, packet](const Tensor& met, Broadcast broadcast) {
      return LoadSecond(packet, met, broadcast);
    };
    Write(packet, SBLD_CFG::act2_wsbuf_startaddr, SBLD_CFG::act2_wsbuf_endaddr, {nullptr, load});
  }
  if (packet.Find(CommandId::SBLD_MH)) {
    const auto found = batch_.kept.find(packet.Get(SBLD_MH::start_addr1));
    if (found == batch_.kept.end()) {
      Refuse(packet, SBLD_MH::start_addr1, "nothing was kept there");
    }
    const auto load = [packet, kept = found->second](const Tensor& met, Broadcast) {
      return TakePart(packet, *kept.tensor, kept.firstRow, kept.firstColumn, met);
    };
    Write(packet, SBLD_CFG::act2_wsbuf_startaddr, SBLD_CFG::act2_wsbuf_endaddr, {nullptr, load});
  }
}

template <class Field>
Tensor Core::Load(const zuna::TensorMemory& place, const FieldAddress<Field>& address, Type type) {
  Tensor tensor = place.Read(address, type);
  if (!batch_.pending.empty()) {
    batch_.pending.push_back([=] {
      const Tensor stored = place.Read(address, type);
      const size_t size = tensor.values.size() * sizeof(float);
      if (std::memcmp(stored.values.data(), tensor.values.data(), size) != 0) {
        address.Refuse("the batch has just stored there, and doesn't wait for that");
      }
    });
  }
  return tensor;
}

Tensor Core::LoadFirst(const Packet& packet) {
  const Type type = GetType(batch_.flow, CFG_FLOW::data_type, CFG_FLOW::data_tc_en);
  const bool resizes = packet.Find(CommandId::SBLD_BL) != nullptr;
  const Extents extents = {
      GetNumber(batch_.flow, CFG_FLOW::act_n),
      resizes ? GetNumber(packet, SBLD_BL::input_act_h) : GetNumber(batch_.flow, CFG_FLOW::act_h),
      resizes ? GetNumber(packet, SBLD_BL::input_act_w) : GetNumber(batch_.flow, CFG_FLOW::act_w),
      GetNumber(batch_.flow, CFG_FLOW::act_c)};
  const zuna::TensorMemory place =
      GetLoaded(packet, SBLD_ACT1::invalid_x_size_1c4c, SBLD_ACT1::front_invalid_c_size,
                SBLD_ACT1::pitch_h, SBLD_ACT1::pitch_w, SBLD_ACT1::pitch_c, type, extents);
  return Load(place, FieldAddress(memory_, SBLD_ACT1::addr, packet.Get(SBLD_ACT1::addr)), type);
}

Tensor Core::LoadSecond(const Packet& packet, const Tensor& met, Broadcast broadcast) {
  const bool hasOneChannel =
      static_cast<Broadcast>(packet.Get(SBLD_ACT2::broadcast_mode)) == Broadcast::kChannel;
  if (hasOneChannel != (broadcast == Broadcast::kChannel)) {
    Refuse(packet, SBLD_ACT2::broadcast_mode, "the operation says something else");
  }
  const zuna::TensorMemory place = GetLoaded(
      packet, SBLD_ACT2::invalid_x_size_1c4c, SBLD_ACT2::front_invalid_c_size, SBLD_ACT2::pitch_h,
      SBLD_ACT2::pitch_w, SBLD_ACT2::pitch_c, met.type, Broadcasted(met.extents, broadcast));
  return Load(place, FieldAddress(memory_, SBLD_ACT2::addr, packet.Get(SBLD_ACT2::addr)), met.type);
}

// --- CBLD and CONV ---

// From memory, but for the channels that come from the shared buffer.
Tensor Core::LoadConvolutionInput(const Packet& packet, const Tensor* shared) {
  const Type type = GetInputType(packet);
  Extents extents = {packet.Get(CBLD_CFG::conv3d_en) ? GetNumber(packet, CBLD_CFG::conv3d_di)
                                                     : GetNumber(packet, CFG_FLOW::act_n),
                     GetNumber(packet, CFG_FLOW::act_h), GetNumber(packet, CFG_FLOW::act_w),
                     CountInputChannels(packet)};
  if (shared) {
    const uint32_t all = extents.channels;
    extents = shared->extents;
    if (extents.channels >= all) Refuse(packet, CBLD_WT::wt_c, "no channels come from memory");
    extents.channels = all - extents.channels;
  }
  const int64_t size = type.GetSize(), pitchH = packet.Get(CBLD_ACT::pitch_h);
  const zuna::TensorMemory place = {0, packet.Get(CBLD_CFG::fc_en) ? pitchH : pitchH * kUnit / size,
                                    packet.Get(CBLD_ACT::pitch_w), packet.Get(CBLD_CFG::pitch_c),
                                    extents};
  return Load(place,
              FieldAddress(memory_, CBLD_ACT::baddr, packet.Get(CBLD_ACT::baddr),
                           packet.Get(CBLD_ACT::baddr_3_0)),
              type);
}

std::shared_ptr<const Tensor> Core::GetConvolutionInput(const Packet& packet) {
  const bool isShared = packet.Get(CBLD_CFG::af_src) != 0;
  if (!isShared && !packet.Get(CBLD_CFG::fuse_concat_en)) {
    return Share(LoadConvolutionInput(packet, nullptr));
  }
  const Held& held = Read(packet, CBLD_CFG::rsbuf_startaddr, CBLD_CFG::rsbuf_endaddr);
  if (!packet.Get(CBLD_CFG::fuse_concat_en)) return held.tensor;
  if (!held.tensor->type.StoresLike(GetInputType(packet))) {
    Refuse(packet, CONV_CFG::dde_it_mode, "the input has another type");
  }
  const Tensor loaded = LoadConvolutionInput(packet, held.tensor.get());
  return Share(isShared ? Concatenate(loaded, *held.tensor) : Concatenate(*held.tensor, loaded));
}

void Core::Convolve(const Packet& packet) {
  if (batch_.loader.commands.empty()) throw CommandError("CBLD_CFG is missing");
  const Packet all = Join(Join(packet, std::exchange(batch_.loader, {})), batch_.flow);
  if (all.Get(CBLD_CFG::cbld_dde_w_tr_dist) && all.Get(CFG_FLOW::tile_c) &&
      all.Get(CBLD_WT::wt0_start) == all.Get(CBLD_WT::wt1_start)) {
    Refuse(all, CBLD_WT::wt1_start, "the next part of the filter comes where this one is in use");
  }
  const auto input = GetConvolutionInput(all);
  Held result = {Share(zuna3::Convolve(all, tables_, *input)), {}, GetInterleaving(packet)};
  if (packet.Get(CONV_CFG::rqu_direct2ewe)) {
    batch_.link = std::move(result);
  } else {
    Write(packet, CONV_CFG::rqu_wsbuf_startaddr, CONV_CFG::rqu_wsbuf_endaddr, std::move(result));
  }
}

// --- The engines that read the shared buffer ---

void Core::ApplyFunctions(const Packet& packet) {
  const bool isLinked = packet.Get(EWE_CFG::rqu_acti_link) != 0;
  Held held = isLinked ? std::exchange(batch_.link, {})
                       : Read(packet, EWE_CFG::act1_rsbuf_startaddr, EWE_CFG::act1_rsbuf_endaddr);
  if (!held.tensor) {
    Refuse(packet, EWE_CFG::rqu_acti_link, "no convolution hands its result on");
  }
  const Type result = GetType(packet, EWE_CFG::data_out_type, EWE_CFG::out_tc_en);
  const bool hasBoth = HasOperation(packet) && HasActivation(packet);
  const bool activatesFirst = packet.Get(EWE_CFG::func_order) != 0;
  for (const bool activates : {activatesFirst, !activatesFirst}) {
    if (!(activates ? HasActivation(packet) : HasOperation(packet))) continue;
    // With both, one of them changes the type.
    const bool changesType = !hasBoth || activates == (packet.Get(EWE_CFG::type_conv_in_acti) != 0);
    const Type type = changesType ? result : held.tensor->type;
    if (activates) {
      held.tensor = Share(Activate(packet, tables_, *held.tensor, type));
      continue;
    }
    std::shared_ptr<const Tensor> second;
    if (HasSecondTensor(packet)) {
      const Held& other = Find(packet, EWE_CFG::act2_rsbuf_startaddr, EWE_CFG::act2_rsbuf_endaddr);
      second = other.load
                   ? Share(other.load(*held.tensor,
                                      static_cast<Broadcast>(packet.Get(EWE_CFG::broadcast_mode))))
                   : other.tensor;
    }
    held.tensor = Share(Combine(packet, tables_, *held.tensor, second.get(), type));
  }
  if (!held.tensor->type.StoresLike(result)) {
    Refuse(packet, EWE_CFG::data_out_type, "the tensor has another type");
  }
  Write(packet, EWE_CFG::wsbuf_startaddr, EWE_CFG::wsbuf_endaddr, std::move(held));
}

void Core::Pool(const Packet& packet) {
  Held held = Read(packet, POOL_CFG::rsbuf_startaddr, POOL_CFG::rsbuf_endaddr);
  const Packet all = Join(Join(packet, batch_.resize), batch_.flow);
  held.tensor = Share(zuna3::Pool(all, registers_, *held.tensor));
  Write(packet, POOL_CFG::wsbuf_startaddr, POOL_CFG::wsbuf_endaddr, std::move(held));
}

void Core::Transpose(const Packet& packet) {
  const Held& held = Read(packet, TNPS_CFG::rsbuf_startaddr, TNPS_CFG::rsbuf_endaddr);
  Write(packet, TNPS_CFG::wsbuf_startaddr, TNPS_CFG::wsbuf_endaddr,
        {Share(zuna3::Transpose(*held.tensor))});
}

void Core::Keep(const Packet& packet) {
  const Held& held = Read(packet, HSFL_CFG::rsbuf_startaddr, HSFL_CFG::rsbuf_endaddr);
  const Packet& loader = batch_.loader;
  const bool isRead = (packet.Find(CommandId::HSFL_R) && loader.Find(CommandId::CBLD_LH)) ||
                      (packet.Find(CommandId::HSFL_B) && loader.Find(CommandId::CBLD_TH));
  if (isRead && packet.Get(HSFL_CFG::pitch_c) != loader.Get(CBLD_CFG::pitch_c)) {
    Refuse(packet, HSFL_CFG::pitch_c, "CBLD_CFG, which reads these edges, has another one");
  }
  if (!packet.Find(CommandId::HSFL_M)) return;
  batch_.kept[packet.Get(HSFL_M::start_addr1)] = {held.tensor,
                                                  GetNumber(packet, HSFL_M::first_tile_start_h),
                                                  GetNumber(packet, HSFL_M::first_tile_start_w)};
}

void Core::Store(const Packet& packet) {
  const Held& held = Read(packet, STE_CFG::rsbuf_startaddr, STE_CFG::rsbuf_endaddr);
  batch_.pending.push_back([this, packet, held] {
    zuna3::Store(packet, memory_, held.interleaving, *held.tensor);
    for (const auto field :
         {STE_CFG::wakeup_ste_mrv_id_0, STE_CFG::wakeup_ste_mrv_id_1, STE_CFG::wakeup_ste_mrv_id_2,
          STE_CFG::wakeup_ste_mrv_id_3, STE_CFG::wakeup_ste_mrv_id_4, STE_CFG::wakeup_ste_mrv_id_5,
          STE_CFG::wakeup_ste_mrv_id_6, STE_CFG::wakeup_ste_mrv_id_7}) {
      const uint32_t number = GetNumber(packet, field);
      if (number != kNoSignal) ++signals_[{~0u, number}];
    }
  });
}

void Core::FinishStores() {
  for (const auto& next : std::exchange(batch_.pending, {})) next();
}

// --- Control ---

bool Core::Control(const Packet& packet) {
  if (!TakeSignals(packet)) return false;
  for (const Command& command : packet.commands) {
    if (command.info->id == CommandId::CAL_SF) {
      ComputeScale({packet.batch, packet.position, packet.engine, {command}}, memory_, registers_);
    }
  }
  return true;
}

// All that the packet waits for, or none.
bool Core::TakeSignals(const Packet& packet) {
  soc::Signals needed;
  for (const Command& command : packet.commands) {
    if (command.info->id != CommandId::WAIT_VID) continue;
    for (const auto field :
         {WAIT_VID::mrv_id_0, WAIT_VID::mrv_id_1, WAIT_VID::mrv_id_2, WAIT_VID::mrv_id_3,
          WAIT_VID::mrv_id_4, WAIT_VID::mrv_id_5, WAIT_VID::mrv_id_6, WAIT_VID::mrv_id_7}) {
      const auto number = static_cast<uint32_t>(command.Get(field));
      if (number != kNoSignal) ++needed[{~0u, number}];
    }
  }
  if (!needed.empty()) FinishStores();
  for (const auto& [signal, count] : needed) {
    const auto given = signals_.find(signal);
    if (given == signals_.end() || given->second < count) return false;
  }
  for (const auto& [signal, count] : needed) signals_[signal] -= count;
  return true;
}

}  // namespace quiren::host::zuna3
