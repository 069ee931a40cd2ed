#include "proprietary/backends/edma/LowerQirToCommandInfoPass.h"

#include "common/Log.h"
#include "qir/LayerVisitor.h"

namespace quiren::edma::V3_0 {
namespace {

// The descriptor that changes the number of bytes in each pixel, where one fits the whole copy.
std::optional<ChannelChange::Kind> FindChannelChange(const PictureCopy& copy) {
  using Kind = ChannelChange::Kind;
  const uint32_t rows = copy.GetEvenRows().value_or(~0u), columns = copy.columns;
  const bool fits = !copy.openBatch && rows <= kMaxCount && columns <= kMaxCount / 4;
  if (!fits || copy.source.elementSize != 1) return std::nullopt;
  const uint32_t from = copy.source.pitch.c, to = copy.destination.pitch.c;
  if (copy.channels == 3 && from == 3 && to == 4) return Kind::kThreeToFour;
  if (copy.channels == 3 && from == 4 && to == 3) return Kind::kFourToThree;
  const bool hasHalfPlane = columns <= 1024 && columns % 16 == 0 && rows % 2 == 0;
  if (copy.channels == 1 && from == 1 && to == 4 && hasHalfPlane) return Kind::kOneToFour;
  return std::nullopt;
}

StridedCopy::Control GetControl(Conversion conversion) {
  switch (conversion) {
    case Conversion::kFloat16ToFloat32:
      return StridedCopy::kFloat16ToFloat32;
    case Conversion::kFloat32ToFloat16:
      return StridedCopy::kFloat32ToFloat16;
    case Conversion::kNone:
      break;
  }
  return StridedCopy::kCopy;
}

// A picture without padding, or a part of one.
struct Picture {
  Picture(const qir::Tensor& tensor) {
    const qir::Dimensions view = qir::NormalizeTo4D(tensor.shape);
    batch = view[0];
    height = view[1];
    width = view[2];
    channels = view[3];
    elementSize = qir::GetDataTypeSize(tensor.shape.type);
  }
  uint32_t GetPixelSize() const { return channels * elementSize; }
  uint32_t GetRowSize() const { return width * GetPixelSize(); }
  uint32_t GetOffset(uint32_t row, uint32_t column, uint32_t channel) const {
    return row * GetRowSize() + column * GetPixelSize() + channel * elementSize;
  }

  uint32_t batch, height, width, channels, elementSize;
};

// Copies `part`, which is the whole of one side, between two pictures: row by row where whole rows
// of pixels fit, else pixel by pixel.
StridedCopy CopyPart(const Picture& part, const Picture& from, Place source, const Picture& to,
                     Place destination) {
  const bool byRow = from.channels == to.channels && part.GetRowSize() <= kMaxCount;
  const auto walk = [&](const Picture& side) {
    if (byRow) {
      return Walk{part.GetRowSize(), part.height, part.batch, side.GetRowSize(),
                  side.GetRowSize() * side.height};
    }
    return Walk{part.GetPixelSize(), part.width, part.height * part.batch, side.GetPixelSize(),
                side.GetRowSize()};
  };
  return {StridedCopy::kSlice, source, destination, walk(from), walk(to)};
}

// One command for each layer of a kind that the engine knows. The others have nothing to do.
class Lowering : public qir::LayerVisitor {
 public:
  Lowering(qir::Context& context, LowerQirToCommandInfoPass& pass)
      : context_(context), objects_(pass.objects), commands_(pass.commands) {}

  bool ok = true;

  void VisitLayer(const qir::Layer&) override {}
  void VisitCastLayer(const qir::CastLayer& layer) override { Convert(layer); }
  void VisitRelayoutLayer(const qir::RelayoutLayer& layer) override { Convert(layer); }
  void VisitSliceLayer(const qir::SliceLayer& layer) override;
  void VisitStoreLayer(const qir::StoreLayer& layer) override;
  void VisitDepthToSpaceLayer(const qir::DepthToSpaceLayer& layer) override {
    MoveBlocks(layer, BlockTransfer::Kind::kDepthToSpace, layer.blockSize);
  }
  void VisitSpaceToDepthLayer(const qir::SpaceToDepthLayer& layer) override {
    MoveBlocks(layer, BlockTransfer::Kind::kSpaceToDepth, layer.blockSize);
  }
  void VisitWaitLayer(const qir::WaitLayer& layer) override {
    Synchronise(layer, SemaphoreTransfer::Kind::kWait);
  }
  void VisitWakeLayer(const qir::WakeLayer& layer) override {
    Synchronise(layer, SemaphoreTransfer::Kind::kWake);
  }
  void VisitAfbcCompressLayer(const qir::AfbcCompressLayer& layer) override;
  void VisitAfbcDecompressLayer(const qir::AfbcDecompressLayer& layer) override;
  void VisitBayerToRGBLayer(const qir::BayerToRGBLayer& layer) override { ConvertBayer(layer); }
  void VisitRGBToBayerLayer(const qir::RGBToBayerLayer& layer) override { ConvertBayer(layer); }

 private:
  template <typename... Args>
  void Fail(fmt::format_string<Args...> format, Args&&... args) {
    LogError(format, std::forward<Args>(args)...);
    ok = false;
  }

  CommandInfo& AddCommand(const qir::Tensor& input, const qir::Tensor& output) {
    return commands_.emplace_back(CommandInfo{{}, {input.GetId()}, {output.GetId()}});
  }
  void DeclareInput(const qir::Tensor& tensor) {
    if (const qir::Constant* constant = qir::AsConstant(&tensor)) {
      objects_.AddConstant(*constant, constant->size);
    } else {
      objects_.Add(tensor, tensor.shape.GetByteSize());
    }
  }
  void DeclareOperands(const qir::Layer& layer) {
    DeclareInput(*layer.GetInput(0));
    objects_.Add(*layer.GetOutput(), layer.GetOutput()->shape.GetByteSize());
  }

  void Convert(const qir::Layer& layer);
  void AddCopy(const PictureCopy& copy, Place source, Place destination, CommandInfo& command);
  void MoveBlocks(const qir::Layer& layer, BlockTransfer::Kind kind, uint32_t blockSize);
  void Synchronise(const qir::Layer& layer, SemaphoreTransfer::Kind kind);
  bool AddStrips(const FrameStrip& all, CommandInfo& command);
  template <typename T>
  void ConvertBayer(const T& layer);

  qir::Context& context_;
  dla::ObjectDeclTable& objects_;
  std::vector<CommandInfo>& commands_;
};

void Lowering::Convert(const qir::Layer& layer) {
  const std::optional<PictureCopy> copy = PictureCopy::Make(layer);
  if (!copy) {
    ok = false;
    return;
  }
  if (const auto* relayout = layer.As<qir::RelayoutLayer>()) {
    edma::DeclareOperands(*relayout, *copy, objects_);
  } else {
    DeclareOperands(layer);
  }
  const qir::Tensor &input = *layer.GetInput(0), &output = *layer.GetOutput();
  AddCopy(*copy, {input.GetId()}, {output.GetId()}, AddCommand(input, output));
}

void Lowering::AddCopy(const PictureCopy& copy, Place source, Place destination,
                       CommandInfo& command) {
  if (const auto kind = FindChannelChange(copy)) {
    const uint32_t rows = *copy.GetEvenRows();
    const auto walk = [&](const PictureCopy::Side& side) {
      return Walk{copy.columns * side.pitch.c, rows, 1, side.GetRowStride(),
                  copy.pictures * side.GetPictureStride()};
    };
    ChannelChange change{*kind, source, destination, {}, walk(copy.source), walk(copy.destination)};
    if (kind == ChannelChange::Kind::kFourToThree) {
      change.from.planeStride = change.to.planeStride = 0;
    } else if (kind == ChannelChange::Kind::kOneToFour) {
      change.secondPlane = {DeclareZeros(context_, change.from.planeStride / 2, objects_)};
    }
    command.transfers.push_back(change);
    return;
  }
  for (const PlainTransfer& part : SplitIntoPlainTransfers(copy)) {
    const auto walk = [&](const PictureCopy::Side& side) {
      return Walk{part.channels * side.elementSize, part.columns, part.rows, side.GetPixelStride(),
                  side.GetRowStride()};
    };
    command.transfers.push_back(
        StridedCopy{GetControl(copy.conversion),
                    {source.object, source.offset + part.sourceOffset},
                    {destination.object, destination.offset + part.destinationOffset},
                    walk(copy.source),
                    walk(copy.destination)});
  }
}

void Lowering::VisitSliceLayer(const qir::SliceLayer& layer) {
  const qir::Tensor &input = *layer.GetInput(0), &output = *layer.GetOutput();
  const Picture from = input, to = output;
  uint32_t begin[4] = {};
  const auto values = qir::GetConstantValues<int32_t>(layer.GetInput(1));
  std::copy_backward(values.begin(), values.end(), std::end(begin));
  DeclareOperands(layer);
  AddCommand(input, output)
      .transfers.push_back(CopyPart(to, from,
                                    {input.GetId(), from.GetOffset(begin[1], begin[2], begin[3])},
                                    to, {output.GetId()}));
}

void Lowering::VisitStoreLayer(const qir::StoreLayer& layer) {
  const qir::Tensor& output = *layer.GetOutput();
  const Picture to = output;
  CommandInfo command{{}, {}, {output.GetId()}};
  for (uint32_t i = 0; i < layer.GetNumInputs(); ++i) {
    const qir::Tensor& input = *layer.GetInput(i);
    const NNTesseract& at = layer.offsets[i];
    DeclareInput(input);
    command.inputs.push_back(input.GetId());
    command.transfers.push_back(CopyPart(input, input, {input.GetId()}, to,
                                         {output.GetId(), to.GetOffset(at.h, at.w, at.c)}));
  }
  objects_.Add(output, output.shape.GetByteSize());
  commands_.push_back(std::move(command));
}

void Lowering::MoveBlocks(const qir::Layer& layer, BlockTransfer::Kind kind, uint32_t blockSize) {
  const qir::Tensor &input = *layer.GetInput(0), &output = *layer.GetOutput();
  const Picture from = input;
  DeclareOperands(layer);
  AddCommand(input, output)
      .transfers.push_back(BlockTransfer{kind,
                                         {input.GetId()},
                                         {output.GetId()},
                                         from.height,
                                         from.width,
                                         from.channels,
                                         from.elementSize,
                                         blockSize});
}

void Lowering::Synchronise(const qir::Layer& layer, SemaphoreTransfer::Kind kind) {
  constexpr int64_t kMaxId = 255;
  const qir::AnnotationValue* id = layer.annotations.Find("HSEID");
  if (!id) return LogError("HSE ID is not set in {}", layer.GetKindName());
  if (id->integer < 0 || id->integer > kMaxId) return Fail("Invalid HSE ID {}", id->integer);
  commands_.push_back({{SemaphoreTransfer{kind, static_cast<uint32_t>(id->integer)}}, {}, {}});
}

// Cuts the part of a picture that `all` describes into strips. False, and an ERROR line, when it
// doesn't lie inside the frame.
bool Lowering::AddStrips(const FrameStrip& all, CommandInfo& command) {
  const bool compresses = all.direction == FrameStrip::Direction::kCompress;
  const auto fits = [&](std::string_view axis, uint64_t begin, uint64_t extent, uint64_t frame) {
    if (begin + extent <= frame) return true;
    LogError("{} {} out of range: {} + {} > {}", compresses ? "Compress" : "Decompress", axis,
             begin, extent, frame);
    return false;
  };
  ok = fits("width", all.x, all.width, all.frameWidth) &&
       fits("height", all.y, all.height, all.frameHeight) && ok;
  if (!ok) return false;
  const uint32_t most = compresses ? 1024 : 960;
  for (uint32_t x = 0; x < all.width; x += most) {
    FrameStrip& strip = std::get<FrameStrip>(command.transfers.emplace_back(all));
    (compresses ? strip.source : strip.destination).offset += x * FrameStrip::kPixelSize;
    strip.x += x;
    strip.width = std::min(all.width - x, most);
  }
  return true;
}

void Lowering::VisitAfbcCompressLayer(const qir::AfbcCompressLayer& layer) {
  constexpr uint32_t kUnit = 32;
  const qir::Tensor &input = *layer.GetInput(0), &output = *layer.GetOutput();
  const Picture picture = input;
  const auto [w, h, c] = layer.pitch;
  objects_.Add(input, uint64_t{w} * h * c, qir::DataType::Invalid, {c, w * c, h * w * c});
  objects_.Add(output, output.shape.GetByteSize());
  const FrameStrip strip{.direction = FrameStrip::Direction::kCompress,
                         .source = {input.GetId()},
                         .destination = {output.GetId()},
                         .frameWidth = w,
                         .frameHeight = h,
                         .lineWidth = w,
                         .x = layer.offset.width,
                         .y = layer.offset.height,
                         .width = picture.width,
                         .height = picture.height};
  if (AddStrips(strip, AddCommand(input, output)) && layer.offset.width % kUnit != 0) {
    Fail("Width offset should be {} aligned", kUnit);
  }
}

void Lowering::VisitAfbcDecompressLayer(const qir::AfbcDecompressLayer& layer) {
  const qir::Tensor &input = *layer.GetInput(0), &output = *layer.GetOutput();
  const Picture picture = output;
  DeclareOperands(layer);
  CommandInfo& command = AddCommand(input, output);
  FrameStrip strip{.direction = FrameStrip::Direction::kDecompress,
                   .source = {input.GetId()},
                   .destination = {output.GetId()},
                   .frameWidth = layer.pitch.w,
                   .frameHeight = layer.pitch.h,
                   .lineWidth = picture.width,
                   .x = layer.offset.width,
                   .y = layer.offset.height,
                   .width = picture.width,
                   .height = picture.height};
  if (layer.mode == qir::AfbcDecompressMode::kRGBA) {
    AddStrips(strip, command);
    return;
  }
  // The fourth channel goes in a second step.
  const uint32_t size = picture.width * picture.height * FrameStrip::kPixelSize;
  const qir::Tensor* between = context_.CreateTensor({output.shape.type, {size}});
  objects_.Add(*between, size);
  command.outputs.push_back(between->GetId());
  strip.destination = {between->GetId()};
  if (!AddStrips(strip, command)) return;
  const auto side = [&](uint32_t channels) {
    return PictureCopy::Side{{picture.width, picture.height, channels}, picture.elementSize};
  };
  AddCopy({.pictures = 1,
           .rows = picture.height,
           .columns = picture.width,
           .channels = picture.channels,
           .source = side(FrameStrip::kPixelSize),
           .destination = side(picture.channels)},
          strip.destination, {output.GetId()}, command);
}

// The pixels' side has padding and elements, the sensor's is counted in bytes.
template <typename T>
void Lowering::ConvertBayer(const T& layer) {
  constexpr bool kFromBayer = std::is_same_v<T, qir::BayerToRGBLayer>;
  const qir::Tensor &input = *layer.GetInput(0), &output = *layer.GetOutput();
  const Picture pixels = kFromBayer ? output : input;
  const uint32_t bits = layer.mode == decltype(layer.mode)::kBayer10 ? 10 : 12;
  const auto [left, top] = layer.offset;
  const auto addSide = [&](const qir::Tensor& tensor, const qir::Pitch& pitch, bool isBayer) {
    const uint32_t pixel = pitch.c * (isBayer ? 1 : pixels.elementSize), row = pitch.w * pixel;
    objects_.Add(tensor, uint64_t{row} * pitch.h);
    // A pixel takes two samples of each of two rows.
    const uint32_t offset =
        isBayer ? 2 * top * row + 2 * bits * left / 8 : top * row + left * pixel;
    return std::pair(
        Place{tensor.GetId(), offset},
        BayerTransfer::Side{isBayer ? bits : 8 * pixels.elementSize, pixels.width,
                            isBayer ? 2 * pixels.height : pixels.height, row, row * pitch.h});
  };
  const auto [source, from] = addSide(input, layer.inputPitch, kFromBayer);
  const auto [destination, to] = addSide(output, layer.outputPitch, !kFromBayer);
  using enum BayerTransfer::Direction;
  AddCommand(input, output)
      .transfers.push_back(
          BayerTransfer{kFromBayer ? kFromSensor : kToSensor, source, destination, from, to});
}

}  // namespace

bool LowerQirToCommandInfoPass::Run(qir::Graph& graph) {
  Lowering lowering(graph.GetContext(), *this);
  for (const qir::Layer& layer : graph) lowering.Visit(layer);
  return lowering.ok;
}

}  // namespace quiren::edma::V3_0
