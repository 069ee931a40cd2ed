#include "proprietary/backends/zuna/v1/weights/AuxData.h"

#include <cstring>

#include "common/Arithmetic.h"
#include "proprietary/backends/zuna/weights/ChannelTables.h"
#include "proprietary/backends/zuna/weights/ConvolutionTables.h"
#include "proprietary/backends/zuna/weights/LookupTable.h"
#include "qir/Float16.h"
#include "qir/LayerQueries.h"
#include "qir/LayerVisitor.h"
#include "quiren/proprietary/zuna1/CommandRecord.h"

namespace quiren::zuna::V1_X {
namespace {

using zuna1::Field;

// An element type as large as T, for the tensor that represents a table with entries of type T.
template <typename T>
constexpr qir::DataType kTypeOf = sizeof(T) == 1   ? qir::DataType::UInt8
                                  : sizeof(T) == 2 ? qir::DataType::Int16
                                                   : qir::DataType::Int32;

// Declares the constants of one command. There is a function for each kind of layer that needs
// constants.
class CommandVisitor : public qir::LayerVisitor {
 public:
  CommandVisitor(qir::Context& context, const ci::CommandInfoList& commands,
                 const ci::CommandInfo& command, uint32_t position, const PackedFilters& filters,
                 dla::ObjectDeclTable& objects, dla::BindingList& bindings)
      : context_(context),
        commands_(commands),
        command_(command),
        position_(position),
        filters_(filters),
        objects_(objects),
        bindings_(bindings),
        // The command may read some channels before the first one that it needs. AddChannels begins
        // each table with entries for these channels, unless the command has a convolution.
        skippedChannels_(qir::FindLayer<qir::ConvolutionBase>(*command.layer)
                             ? 0
                             : command.input().leadingChannels) {}

  // Visits the layers for which there is no other function here. For some of them, such as a
  // sigmoid of integers, the accelerator looks up the results in a table.
  void VisitLayer(const qir::Layer& layer) override {
    if (!IsLookedUp(layer)) return;
    constexpr uint32_t kEntries = 256;
    AddTable<int32_t>(Field::lookupAddress, kEntries, [&layer] { return MakeLookupTable(layer); });
  }

  void VisitCompositeLayer(const qir::CompositeLayer& layer) override {
    for (const qir::Layer& member : layer.layers) Visit(member);
  }

  // Visits layers that combine each channel with a value of its own. If they add constants, or
  // multiply by constants, the command reads these from tables: one of addends, and one of factors.
  void VisitChannelWiseBase(const qir::ChannelWiseBase& layer) override {
    enum Operand : uint32_t { kSecond = 1, kThird = 2 };
    const qir::Constant* second = AsConstant(layer.GetInput(kSecond));
    const bool adds = layer.Is<qir::ChannelWiseAddLayer>();
    const bool multiplies = layer.Is<qir::ChannelWiseMulLayer>();
    const bool doesBoth = layer.Is<qir::ChannelWiseMulAddLayer>();
    if (!second || !(adds || multiplies || doesBoth)) {
      // There is no table, since the command reads the second operand as a tensor. Passes may have
      // replaced the tensor that the layer names, so take that of the command.
      const ci::TensorView& view = command_.second();
      if (view) Bind(Field::factorsAddress, *view.tensor, commands_.GetByteOffset(view));
      return;
    }
    if (multiplies || doesBoth) AddFactors(layer, *second);
    if (adds || doesBoth) AddAddends(layer, *AsConstant(layer.GetInput(adds ? kSecond : kThird)));
  }

  // A PReLU multiplies negative values by a slope, which can differ from channel to channel. If
  // there are several slopes, the command reads them from a table. For integers, it reads two
  // tables: one with the multipliers of all slopes, and one with their shifts.
  void VisitPReluLayer(const qir::PReluLayer& layer) override {
    constexpr uint32_t kSlopes = 1;
    const qir::Constant& slopes = *AsConstant(layer.GetInput(kSlopes));
    const uint32_t channels = slopes.shape.GetNumElements();
    if (channels == 1) return;  // the command itself holds a single slope
    if (qir::IsFloat(layer.GetOutput()->shape.type)) {
      AddChannels<uint16_t>(Field::slopesAddress, channels, [&layer] {
        std::vector<uint16_t> slopes;
        for (const float slope : GetSlopes(layer)) slopes.push_back(Float16::FromFloat(slope));
        return slopes;
      });
    } else {
      AddChannels<int32_t>(Field::slopesAddress, channels,
                           [&layer] { return MakeSlopeTables(layer).multipliers; });
      AddChannels<uint8_t>(Field::slopeShiftsAddress, channels,
                           [&layer] { return MakeSlopeTables(layer).shifts; });
    }
  }

  // A convolution has a filter and normally a table of biases. If the filter is quantised with a
  // scale for each output channel, there are also tables of its zero points and of the factors by
  // which results are scaled.
  void VisitConvolutionBase(const qir::ConvolutionBase& layer) override {
    // Declare the packed filter. `filters_` only has one if the layer's filter is a constant.
    if (const PackedFilters::Entry* packed = filters_.Find(layer)) {
      AddBytes(Field::filterAddress, *packed->data, packed->filter.data);
      if (packed->bitmap) AddBytes(Field::bitmapAddress, *packed->bitmap, packed->filter.bitmap);
    }
    const uint32_t channels = command_.outputShape.c;
    const uint8_t shift = command_.accumulatorShift;
    if (NeedsBiasTable(layer)) {
      AddTable<int32_t>(Field::biasAddress, channels,
                        [&layer, shift] { return MakeBiasTable(layer, shift); });
    }
    constexpr uint32_t kFilter = 1;
    if (!layer.GetInput(kFilter)->shape.IsPerChannelQuantized()) return;
    const compiler::TargetId::Kind target = commands_.target;
    AddTable<uint8_t>(Field::filterZeroPointsAddress, channels,
                      [&layer, channels] { return MakeFilterZeroPoints(layer, channels); });
    AddTable<int32_t>(Field::multipliersAddress, channels, [&layer, target, channels] {
      return MakeMultiplierTable(target, layer, channels);
    });
    AddTable<uint8_t>(Field::shiftsAddress, channels, [&layer, target, channels, shift] {
      return MakeShiftTable(target, layer, channels, shift);
    });
  }

 private:
  // Records that the field takes the address `offset` bytes behind the start of the tensor.
  void Bind(Field field, const qir::Tensor& tensor, uint32_t offset = 0) {
    bindings_.Add(position_ + ByteOffset(field), tensor.GetId(), dla::Binding::k32Bits, offset);
  }

  // Declares a constant that several commands may share.
  void AddBytes(Field field, const qir::Tensor& tensor, llvm::ArrayRef<uint8_t> bytes) {
    Bind(field, tensor);
    objects_.AddConstant(tensor, bytes.size(), [bytes](uint8_t* destination, uint64_t size) {
      std::memcpy(destination, bytes.data(), std::min<uint64_t>(size, bytes.size()));
    });
  }

  // Declares a table of `entries` entries. The first `leading` ones are 0. `make` returns the
  // following ones, and the rest is 0 again.
  template <typename T, typename Make>
  void AddTable(Field field, uint32_t entries, Make make, uint32_t leading = 0) {
    const qir::Tensor& table = *context_.CreateTensor({kTypeOf<T>, {entries}});
    Bind(field, table);
    objects_.AddConstant(table, entries * sizeof(T),
                         [make, leading](uint8_t* destination, uint64_t size) {
                           std::memset(destination, 0, size);
                           const std::vector<T> values = make();
                           const uint64_t first = std::min<uint64_t>(leading * sizeof(T), size);
                           std::memcpy(destination + first, values.data(),
                                       std::min<uint64_t>(values.size() * sizeof(T), size - first));
                         });
  }

  // Declares a table with an entry for each channel, behind `skippedChannels_` entries that are 0.
  // The accelerator reads the entries of 16 channels at a time.
  template <typename T, typename Make>
  void AddChannels(Field field, uint32_t channels, Make make) {
    AddTable<T>(field, AlignTo(channels + skippedChannels_, 16), make, skippedChannels_);
  }

  // Declares the table of factors by which the layer multiplies its channels. They have the form
  // that the type of the input needs: half precision, or integers of 8 or 16 bits.
  void AddFactors(const qir::Layer& layer, const qir::Constant& factors) {
    const uint32_t channels = factors.shape.GetNumElements();
    const qir::DataType type = layer.GetInput(0)->shape.type;
    if (qir::IsFloat(type)) {
      AddChannels<uint16_t>(Field::factorsAddress, channels,
                            [&factors] { return MakeHalfPrecisionTable(factors); });
    } else if (qir::GetDataTypeSize(type) == 1) {
      AddChannels<int8_t>(Field::factorsAddress, channels,
                          [&factors] { return MakeFactors8(factors); });
    } else {
      AddChannels<int16_t>(Field::factorsAddress, channels,
                           [&factors] { return MakeFactors16(factors); });
    }
  }

  // Declares the table of numbers that the layer adds to its channels: in half precision, or as
  // integers of 32 bits.
  void AddAddends(const qir::ChannelWiseBase& layer, const qir::Constant& addends) {
    const uint32_t channels = addends.shape.GetNumElements();
    if (qir::IsFloat(layer.GetInput(0)->shape.type)) {
      AddChannels<uint16_t>(Field::addendsAddress, channels,
                            [&addends] { return MakeHalfPrecisionTable(addends); });
    } else {
      AddChannels<int32_t>(Field::addendsAddress, channels,
                           [&layer] { return MakeAddends(layer); });
    }
  }

  qir::Context& context_;
  const ci::CommandInfoList& commands_;
  const ci::CommandInfo& command_;
  const uint32_t position_;
  const PackedFilters& filters_;
  dla::ObjectDeclTable& objects_;
  dla::BindingList& bindings_;
  const uint32_t skippedChannels_;  // how many entries tables have before that of channel 0
};

}  // namespace

void AuxDataBuilder::Add(const ci::CommandInfo& command, uint32_t position) {
  CommandVisitor(context_, commands_, command, position, filters_, objects_, bindings_)
      .Visit(*command.layer);
}

}  // namespace quiren::zuna::V1_X
