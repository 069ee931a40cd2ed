#include "host/zuna3/Layouts.h"

#include "host/zuna3/Stages.h"

namespace quiren::host::zuna3 {
namespace {

// Returns where a tensor with the given type and extents lies. `LoadCommand` is SBLD_ACT1 or
// SBLD_ACT2. Their fields have the same names.
template <class LoadCommand>
TensorPlace<typename LoadCommand::Field> GetPlace(const Packet& packet, const soc::Memory& memory,
                                                  Type type, const Extents& extents) {
  // The tensor begins some elements behind the address. One field counts them in fours, and another
  // one counts the rest.
  const int64_t skippedFours = packet.Get(LoadCommand::invalid_x_size_1c4c);
  const int64_t skippedRest = packet.Get(LoadCommand::front_invalid_c_size);

  // The field pitch_c spans the channels of a pixel, so it is the distance from one column to the
  // next. In the same way, pitch_w spans a row, and pitch_h an image. Only pitch_h is in units of
  // 16 bytes, the others are in elements.
  const int64_t columnPitch = packet.Get(LoadCommand::pitch_c);
  const int64_t rowPitch = packet.Get(LoadCommand::pitch_w);
  const int64_t batchPitch = ConvertUnitsToElements(packet.Get(LoadCommand::pitch_h), type);

  return {.address = FieldAddress(memory, LoadCommand::addr, packet.Get(LoadCommand::addr)),
          .layout = {.offset = 4 * skippedFours + skippedRest,
                     .batchPitch = batchPitch,
                     .rowPitch = rowPitch,
                     .columnPitch = columnPitch,
                     .extents = extents},
          .type = type};
}

// Returns the extents of a tensor that is broadcast to `extents`.
Extents GetExtentsBeforeBroadcast(Extents extents, Broadcast broadcast) {
  if (broadcast == Broadcast::kPixel) extents.rows = extents.columns = 1;
  if (broadcast == Broadcast::kChannel) extents.channels = 1;
  return extents;
}

// Returns the extents of the part of a convolution's input that comes from memory. The other
// parameters are those of GetConvolutionPlace.
Extents GetExtentsInMemory(const Packet& packet, const Extents* buffered) {
  const uint32_t allChannels = CountInputChannels(packet);
  if (buffered) {
    Extents extents = *buffered;
    if (extents.channels >= allChannels) {
      Refuse(packet, CBLD_WT::wt_c, "no channels come from memory");
    }
    extents.channels = allChannels - extents.channels;
    return extents;
  }

  // The input of a 3D convolution is a stack of images. The tensor has these images as its batches,
  // and the field conv3d_di holds their number.
  const bool is3D = packet.Get(CBLD_CFG::conv3d_en) != 0;
  return {
      .batches = is3D ? GetNumber(packet, CBLD_CFG::conv3d_di) : GetNumber(packet, CFG_FLOW::act_n),
      .rows = GetNumber(packet, CFG_FLOW::act_h),
      .columns = GetNumber(packet, CFG_FLOW::act_w),
      .channels = allChannels};
}

}  // namespace

TensorPlace<SBLD_ACT1::Field> GetFirstPlace(const Packet& packet, const Packet& flow,
                                            const soc::Memory& memory) {
  const Type type = GetType(flow, CFG_FLOW::data_type, CFG_FLOW::data_tc_en);
  Extents extents = {.batches = GetNumber(flow, CFG_FLOW::act_n),
                     .rows = GetNumber(flow, CFG_FLOW::act_h),
                     .columns = GetNumber(flow, CFG_FLOW::act_w),
                     .channels = GetNumber(flow, CFG_FLOW::act_c)};

  // If the packet has the command SBLD_BL, the tensor is resized after loading. CFG_FLOW then has
  // the height and width of the resized tensor, and SBLD_BL those of the tensor in memory.
  if (packet.Find(CommandId::SBLD_BL)) {
    extents.rows = GetNumber(packet, SBLD_BL::input_act_h);
    extents.columns = GetNumber(packet, SBLD_BL::input_act_w);
  }
  return GetPlace<SBLD_ACT1>(packet, memory, type, extents);
}

TensorPlace<SBLD_ACT2::Field> GetSecondPlace(const Packet& packet, const soc::Memory& memory,
                                             Type type, const Extents& extents,
                                             Broadcast broadcast) {
  return GetPlace<SBLD_ACT2>(packet, memory, type, GetExtentsBeforeBroadcast(extents, broadcast));
}

TensorPlace<CBLD_ACT::Field> GetConvolutionPlace(const Packet& packet, const soc::Memory& memory,
                                                 const Extents* buffered) {
  const Type type = GetInputType(packet);
  const Extents extents = GetExtentsInMemory(packet, buffered);

  // The field pitch_c spans the channels of a pixel, so it is the distance from one column to the
  // next. In the same way, pitch_w spans a row, and pitch_h an image.
  const int64_t columnPitch = packet.Get(CBLD_CFG::pitch_c);
  const int64_t rowPitch = packet.Get(CBLD_ACT::pitch_w);
  int64_t batchPitch = packet.Get(CBLD_ACT::pitch_h);

  // `columnPitch` and `rowPitch` are in elements. `batchPitch` is also in elements if the layer is
  // fully connected. Otherwise the packet has it in units of 16 bytes, so convert it.
  const bool isFullyConnected = packet.Get(CBLD_CFG::fc_en) != 0;
  if (!isFullyConnected) batchPitch = ConvertUnitsToElements(batchPitch, type);

  // The field baddr holds the address in units of 16 bytes, and baddr_3_0 holds its lowest 4 bits.
  return {.address = FieldAddress(memory, CBLD_ACT::baddr, packet.Get(CBLD_ACT::baddr),
                                  /*lowBits=*/packet.Get(CBLD_ACT::baddr_3_0)),
          .layout = {.offset = 0,
                     .batchPitch = batchPitch,
                     .rowPitch = rowPitch,
                     .columnPitch = columnPitch,
                     .extents = extents},
          .type = type};
}

}  // namespace quiren::host::zuna3
