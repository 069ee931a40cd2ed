#include "proprietary/backends/edma/LowerQirToCommandInfoPass.h"

#include "common/Log.h"
#include "qir/LayerVisitor.h"

namespace quiren::edma::V3_0 {
namespace {

// The engine has special transfers that change the number of channels of an 8-bit image. Returns
// the one that can do the whole copy, or std::nullopt if none can.
std::optional<ChannelChange::Kind> FindChannelChange(const ImageCopy& copy) {
  using Kind = ChannelChange::Kind;
  // One transfer has to do it all, so the rows must follow each other at equal distances.
  const std::optional<uint32_t> rows = copy.CountEvenlySpacedRows();
  const uint32_t columns = copy.columns;
  const bool fits = !copy.hasDynamicBatch && rows && *rows <= kMaxCount && columns <= kMaxCount / 4;
  if (!fits || copy.source.elementSize != 1) return std::nullopt;

  // The engine can drop an unused fourth channel, or add channels that nobody uses.
  const uint32_t from = copy.source.pitch.c, to = copy.destination.pitch.c;
  if (copy.channels == 3 && from == 3 && to == 4) return Kind::kThreeToFour;
  if (copy.channels == 3 && from == 4 && to == 3) return Kind::kFourToThree;

  // To make four channels of one, the engine reads the other three from a second plane, which has
  // half as many rows. It can only do this for images of certain sizes.
  const bool canHaveSecondPlane = columns <= 1024 && columns % 16 == 0 && *rows % 2 == 0;
  if (copy.channels == 1 && from == 1 && to == 4 && canHaveSecondPlane) return Kind::kOneToFour;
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

// The extents of a tensor as an image without padding.
struct Image {
  Image(const qir::Tensor& tensor) {
    const qir::Dimensions view = qir::NormalizeTo4D(tensor.shape);
    batch = view[qir::Dimensions::N];
    height = view[qir::Dimensions::H];
    width = view[qir::Dimensions::W];
    channels = view[qir::Dimensions::C];
    elementSize = qir::GetDataTypeSize(tensor.shape.type);
  }
  // These return sizes and offsets in bytes.
  uint32_t GetPixelSize() const { return channels * elementSize; }
  uint32_t GetRowSize() const { return width * GetPixelSize(); }
  uint32_t GetOffset(uint32_t row, uint32_t column, uint32_t channel) const {
    return row * GetRowSize() + column * GetPixelSize() + channel * elementSize;
  }

  uint32_t batch, height, width, channels, elementSize;
};

// Returns a transfer that copies a part of an image, or copies an image to a part of another one.
// `part` has the extents of the smaller of the two.
StridedCopy CopyPart(const Image& part, const Image& from, Place source, const Image& to,
                     Place destination) {
  // Copy row by row if the pixels of a row lie one behind the other on both sides, and a descriptor
  // can hold the length of the row. Otherwise copy pixel by pixel.
  const bool copiesRows = from.channels == to.channels && part.GetRowSize() <= kMaxCount;
  // Returns in which steps the transfer goes through one of the two images.
  const auto walk = [&](const Image& side) {
    if (copiesRows) {
      return Walk{.bytes = part.GetRowSize(),
                  .rows = part.height,
                  .planes = part.batch,
                  .rowStride = side.GetRowSize(),
                  .planeStride = side.GetRowSize() * side.height};
    }
    return Walk{.bytes = part.GetPixelSize(),
                .rows = part.width,
                .planes = part.height * part.batch,
                .rowStride = side.GetPixelSize(),
                .planeStride = side.GetRowSize()};
  };
  return {StridedCopy::kSlice, source, destination, walk(from), walk(to)};
}

// Adds a command for each layer, except for those that need no transfer, such as an OutputLayer.
class Lowering : public qir::LayerVisitor {
 public:
  Lowering(qir::Context& context, LowerQirToCommandInfoPass& pass)
      : context_(context), objects_(pass.objects), commands_(pass.commands) {}

  bool ok = true;  // false after an error, which is in the log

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

  // Adds a command for a layer with one input and one output. The caller adds the transfers.
  CommandInfo& AddCommand(const qir::Tensor& input, const qir::Tensor& output) {
    return commands_.emplace_back(CommandInfo{{}, {input.GetId()}, {output.GetId()}});
  }

  // These add tensors without padding to the list of objects.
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

  // Lowers a CastLayer or a RelayoutLayer.
  void Convert(const qir::Layer& layer);
  // Adds the transfers that carry out a copy to the command.
  void AddCopy(const ImageCopy& copy, Place source, Place destination, CommandInfo& command);
  // Lowers a DepthToSpaceLayer or a SpaceToDepthLayer.
  void MoveBlocks(const qir::Layer& layer, BlockTransfer::Kind kind, uint32_t blockSize);
  // Lowers a WaitLayer or a WakeLayer.
  void Synchronise(const qir::Layer& layer, SemaphoreTransfer::Kind kind);
  // Splits `whole`, which describes an image of any width, into strips that the engine can compress
  // or decompress. Returns false after an error, for example if the image doesn't lie inside the
  // frame.
  bool AddStrips(const FrameStrip& whole, CommandInfo& command);
  // Lowers a BayerToRGBLayer or an RGBToBayerLayer.
  template <typename T>
  void ConvertBayer(const T& layer);

  qir::Context& context_;
  dla::ObjectDeclTable& objects_;
  std::vector<CommandInfo>& commands_;
};

// Adds a command for a CastLayer or a RelayoutLayer, which convert a tensor to another element type
// or another layout in memory.
void Lowering::Convert(const qir::Layer& layer) {
  const std::optional<ImageCopy> copy = ImageCopy::Make(layer);
  if (!copy) {
    ok = false;
    return;
  }

  // Declare the operands. A RelayoutLayer says how they are padded.
  if (const auto* relayout = layer.As<qir::RelayoutLayer>()) {
    edma::DeclareOperands(*relayout, *copy, objects_);
  } else {
    DeclareOperands(layer);
  }
  const qir::Tensor &input = *layer.GetInput(0), &output = *layer.GetOutput();
  AddCopy(*copy, {input.GetId()}, {output.GetId()}, AddCommand(input, output));
}

// Adds to a command the transfers that copy images from one layout in memory to another. Some
// copies need only one special transfer. Others are cut into parts that are small enough for a
// transfer.
void Lowering::AddCopy(const ImageCopy& copy, Place source, Place destination,
                       CommandInfo& command) {
  // Use a transfer that changes the number of channels, if one suits the whole copy.
  if (const auto kind = FindChannelChange(copy)) {
    const uint32_t rows = *copy.CountEvenlySpacedRows();
    // All images together are one plane. The images have 8-bit channels, so a pixel takes as many
    // bytes as it has channels in memory.
    const auto walk = [&](const ImageCopy::Side& side) {
      return Walk{.bytes = copy.columns * side.pitch.c,
                  .rows = rows,
                  .rowStride = side.GetRowStride(),
                  .planeStride = copy.images * side.GetImageStride()};
    };
    ChannelChange change{*kind, source, destination, {}, walk(copy.source), walk(copy.destination)};
    if (kind == ChannelChange::Kind::kFourToThree) {
      change.from.planeStride = change.to.planeStride = 0;  // this kind has no plane strides
    } else if (kind == ChannelChange::Kind::kOneToFour) {
      // The engine reads the three channels that are added from a second plane, which is half as
      // large as the image. Nobody uses these channels, so a plane of zeros will do.
      change.secondPlane = {DeclareZeros(context_, change.from.planeStride / 2, objects_)};
    }
    command.transfers.push_back(change);
    return;
  }

  // Otherwise copy, or convert, one part after the other. A transfer takes each pixel for a row of
  // its own, since there can be padding between pixels.
  for (const PlainTransfer& part : SplitIntoPlainTransfers(copy)) {
    const auto walk = [&](const ImageCopy::Side& side) {
      return Walk{.bytes = part.channels * side.elementSize,
                  .rows = part.columns,
                  .planes = part.rows,
                  .rowStride = side.GetPixelStride(),
                  .planeStride = side.GetRowStride()};
    };
    command.transfers.push_back(
        StridedCopy{GetControl(copy.conversion),
                    {source.object, source.offset + part.sourceOffset},
                    {destination.object, destination.offset + part.destinationOffset},
                    walk(copy.source),
                    walk(copy.destination)});
  }
}

// Adds a command that copies a part of the input.
void Lowering::VisitSliceLayer(const qir::SliceLayer& layer) {
  const qir::Tensor &input = *layer.GetInput(0), &output = *layer.GetOutput();
  const Image from = input, to = output;
  // Where the slice begins: batch, row, column and channel. If the tensor has fewer than four
  // dimensions, the first of these stay 0.
  uint32_t begin[4] = {};
  constexpr uint32_t kBegin = 1;  // position of the operand
  const auto values = qir::GetConstantValues<int32_t>(layer.GetInput(kBegin));
  std::copy_backward(values.begin(), values.end(), std::end(begin));
  const Place source{input.GetId(), from.GetOffset(begin[1], begin[2], begin[3])};

  DeclareOperands(layer);
  AddCommand(input, output)
      .transfers.push_back(CopyPart(/*part=*/to, from, source, to, {output.GetId()}));
}

// Adds a command that copies each input to its place in the output.
void Lowering::VisitStoreLayer(const qir::StoreLayer& layer) {
  const qir::Tensor& output = *layer.GetOutput();
  const Image to = output;
  CommandInfo command{{}, {}, {output.GetId()}};
  for (uint32_t i = 0; i < layer.GetNumInputs(); ++i) {
    const qir::Tensor& input = *layer.GetInput(i);
    const NNTesseract& offset = layer.offsets[i];
    const Place destination{output.GetId(), to.GetOffset(offset.h, offset.w, offset.c)};
    DeclareInput(input);
    command.inputs.push_back(input.GetId());
    command.transfers.push_back(CopyPart(/*part=*/input, input, {input.GetId()}, to, destination));
  }
  objects_.Add(output, output.shape.GetByteSize());
  commands_.push_back(std::move(command));
}

// Adds a command for a DepthToSpaceLayer or a SpaceToDepthLayer, which turn each pixel into a
// square of pixels with fewer channels, or back.
void Lowering::MoveBlocks(const qir::Layer& layer, BlockTransfer::Kind kind, uint32_t blockSize) {
  const qir::Tensor &input = *layer.GetInput(0), &output = *layer.GetOutput();
  const Image from = input;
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

// Adds a command for a WaitLayer or a WakeLayer, by which the engine and the chip's other
// accelerators wait for each other.
void Lowering::Synchronise(const qir::Layer& layer, SemaphoreTransfer::Kind kind) {
  constexpr int64_t kMaxId = 255;
  // HSE are the chip's hardware semaphores. An earlier pass has chosen one for the layer.
  const qir::AnnotationValue* id = layer.annotations.Find("HSEID");
  if (!id) return LogError("HSE ID is not set in {}", layer.GetKindName());
  if (id->integer < 0 || id->integer > kMaxId) return Fail("Invalid HSE ID {}", id->integer);
  commands_.push_back({{SemaphoreTransfer{kind, static_cast<uint32_t>(id->integer)}}, {}, {}});
}

// Adds transfers that compress an image into a frame, or decompress it from there. `whole`
// describes the whole image, but the engine can only do a strip of limited width at once. Returns
// false and logs an error if the image doesn't lie inside the frame. Also returns false after the
// error of an earlier layer.
bool Lowering::AddStrips(const FrameStrip& whole, CommandInfo& command) {
  const bool compresses = whole.direction == FrameStrip::Direction::kCompress;
  const auto fits = [&](std::string_view axis, uint64_t begin, uint64_t extent, uint64_t frame) {
    if (begin + extent <= frame) return true;
    LogError("{} {} out of range: {} + {} > {}", compresses ? "Compress" : "Decompress", axis,
             begin, extent, frame);
    return false;
  };
  const bool isInside = fits("width", whole.x, whole.width, whole.frameWidth) &&
                        fits("height", whole.y, whole.height, whole.frameHeight);
  ok &= isInside;
  if (!ok) return false;

  // The engine's limits, in pixels.
  const uint32_t maxStripWidth = compresses ? 1024 : 960;
  for (uint32_t x = 0; x < whole.width; x += maxStripWidth) {
    FrameStrip& strip = std::get<FrameStrip>(command.transfers.emplace_back(whole));
    (compresses ? strip.source : strip.destination).offset += x * FrameStrip::kPixelSize;
    strip.x += x;
    strip.width = std::min(whole.width - x, maxStripWidth);
  }
  return true;
}

// Adds a command that compresses an image into a frame. The layer's pitch has the extents of the
// frame, and its offset the position of the image in the frame.
void Lowering::VisitAfbcCompressLayer(const qir::AfbcCompressLayer& layer) {
  constexpr uint32_t kOffsetAlignment = 32;  // in pixels
  const qir::Tensor &input = *layer.GetInput(0), &output = *layer.GetOutput();
  const Image image = input;
  const auto [w, h, c] = layer.pitch;
  // In memory, the rows of the image are as long as those of the frame. The last argument has the
  // distances, in elements, from one column, row and image to the next.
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
                         .width = image.width,
                         .height = image.height};
  if (!AddStrips(strip, AddCommand(input, output))) return;

  // The image must begin at a multiple of 32 pixels from the left edge of the frame.
  const bool isAligned = layer.offset.width % kOffsetAlignment == 0;
  if (!isAligned) Fail("Width offset should be {} aligned", kOffsetAlignment);
}

// Adds a command that decompresses an image from a frame, to pixels with three or four channels.
void Lowering::VisitAfbcDecompressLayer(const qir::AfbcDecompressLayer& layer) {
  const qir::Tensor &input = *layer.GetInput(0), &output = *layer.GetOutput();
  const Image image = output;
  DeclareOperands(layer);
  CommandInfo& command = AddCommand(input, output);
  FrameStrip strip{.direction = FrameStrip::Direction::kDecompress,
                   .source = {input.GetId()},
                   .destination = {output.GetId()},
                   .frameWidth = layer.pitch.w,
                   .frameHeight = layer.pitch.h,
                   .lineWidth = image.width,
                   .x = layer.offset.width,
                   .y = layer.offset.height,
                   .width = image.width,
                   .height = image.height};
  if (layer.mode == qir::AfbcDecompressMode::kRGBA) {
    AddStrips(strip, command);
    return;
  }

  // The engine always decompresses to four channels. For an output with three channels, decompress
  // to a tensor in between, and remove the fourth channel with a second transfer.
  const uint32_t size = image.width * image.height * FrameStrip::kPixelSize;
  const qir::Tensor* between = context_.CreateTensor({output.shape.type, {size}});
  objects_.Add(*between, size);
  command.outputs.push_back(between->GetId());
  strip.destination = {between->GetId()};
  if (!AddStrips(strip, command)) return;

  // The second transfer copies pixels of four channels to pixels of three.
  const auto side = [&](uint32_t channels) {
    return ImageCopy::Side{{image.width, image.height, channels}, image.elementSize};
  };
  AddCopy({.images = 1,
           .rows = image.height,
           .columns = image.width,
           .channels = image.channels,
           .source = side(FrameStrip::kPixelSize),
           .destination = side(image.channels)},
          strip.destination, {output.GetId()}, command);
}

// Adds a command that converts the raw image of a camera's sensor to an image of pixels, or back.
// Names with "Bayer" mean the sensor's image. Its pitch is in bytes, that of the other image in
// elements.
template <typename T>
void Lowering::ConvertBayer(const T& layer) {
  constexpr bool kFromBayer = std::is_same_v<T, qir::BayerToRGBLayer>;
  const qir::Tensor &input = *layer.GetInput(0), &output = *layer.GetOutput();
  const Image pixels = kFromBayer ? output : input;
  const uint32_t bits = layer.mode == decltype(layer.mode)::kBayer10 ? 10 : 12;
  const auto [left, top] = layer.offset;

  // Declares a tensor. Returns where the image begins in it, and how the image is stored.
  const auto addSide = [&](const qir::Tensor& tensor, const qir::Pitch& pitch, bool isBayer) {
    const uint32_t pixelStride = pitch.c * (isBayer ? 1 : pixels.elementSize);
    const uint32_t rowStride = pitch.w * pixelStride;
    objects_.Add(tensor, uint64_t{rowStride} * pitch.h);
    // In the sensor's image, a pixel covers two rows, with two samples of `bits` bits in each. So
    // the image begins 2 * `top` rows from the top, and 2 * `left` samples from the left.
    const uint32_t offset =
        isBayer ? 2 * top * rowStride + 2 * bits * left / 8 : top * rowStride + left * pixelStride;
    return std::pair(Place{tensor.GetId(), offset},
                     BayerTransfer::Side{.bits = isBayer ? bits : 8 * pixels.elementSize,
                                         .width = pixels.width,
                                         .height = isBayer ? 2 * pixels.height : pixels.height,
                                         .rowStride = rowStride,
                                         .planeStride = rowStride * pitch.h});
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
