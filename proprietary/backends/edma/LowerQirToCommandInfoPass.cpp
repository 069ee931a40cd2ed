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
  explicit Image(const qir::Tensor& tensor) {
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

// Returns in which steps a transfer goes through the image `side`, of which it copies a part.
// `part` has the extents of this part. For the engine, data consists of planes, these consist of
// rows, and a row is a run of bytes. Here, each image of the batch is a plane.
Walk WalkRowByRow(const Image& part, const Image& side) {
  return {.bytes = part.GetRowSize(),
          .rows = part.height,
          .planes = part.batch,
          .rowStride = side.GetRowSize(),
          .planeStride = side.GetRowSize() * side.height};
}

// Returns in which steps a transfer goes through the image `side` if it copies a part pixel by
// pixel. Then each pixel is a row for the engine, and each row of the image is a plane. That
// suffices for a single image, and EDMASupportChecker rejects larger batches.
Walk WalkPixelByPixel(const Image& part, const Image& side) {
  return {.bytes = part.GetPixelSize(),
          .rows = part.width,
          .planes = part.height * part.batch,
          .rowStride = side.GetPixelSize(),
          .planeStride = side.GetRowSize()};
}

// Returns a transfer that copies a part of an image, or copies an image to a part of another one.
// `part` has the extents of the smaller of the two.
StridedCopy CopyPart(const Image& part, const Image& from, Place source, const Image& to,
                     Place destination) {
  // Copy row by row if the pixels of a row lie one behind the other on both sides, and a descriptor
  // can hold the length of the row. Otherwise copy pixel by pixel.
  const bool copiesRows = from.channels == to.channels && part.GetRowSize() <= kMaxCount;
  const auto walk = copiesRows ? WalkRowByRow : WalkPixelByPixel;
  return {.control = StridedCopy::kSlice,
          .source = source,
          .destination = destination,
          .from = walk(part, from),
          .to = walk(part, to)};
}

// Returns how a transfer that changes the number of channels goes through the source or the
// destination of a copy. All images together are one plane. They have 8-bit channels, so a pixel
// takes as many bytes as it has channels in memory.
Walk WalkAsOnePlane(const ImageCopy& copy, const ImageCopy::Side& side) {
  return {.bytes = copy.columns * side.pitch.c,
          .rows = *copy.CountEvenlySpacedRows(),
          .rowStride = side.GetRowStride(),
          .planeStride = copy.images * side.GetImageStride()};
}

// Returns a transfer that copies a part of the images, and converts floats if the copy asks for it.
// The engine takes each pixel for a row of its own, since there can be padding between pixels.
StridedCopy MakePlainTransfer(const ImageCopy& copy, const PlainTransfer& part, Place source,
                              Place destination) {
  const auto walk = [&](const ImageCopy::Side& side) {
    return Walk{.bytes = part.channels * side.elementSize,
                .rows = part.columns,
                .planes = part.rows,
                .rowStride = side.GetPixelStride(),
                .planeStride = side.GetRowStride()};
  };
  return {.control = GetControl(copy.conversion),
          .source = source + part.sourceOffset,
          .destination = destination + part.destinationOffset,
          .from = walk(copy.source),
          .to = walk(copy.destination)};
}

// Returns whether an image, which may be compressed or decompressed, lies inside its frame. Logs an
// error if it doesn't.
bool IsInsideFrame(const FrameStrip& image) {
  const bool compresses = image.direction == FrameStrip::Direction::kCompress;
  const char* operation = compresses ? "Compress" : "Decompress";
  if (uint64_t{image.x} + image.width > image.frameWidth) {
    LogError("{} width out of range: {} + {} > {}", operation, image.x, image.width,
             image.frameWidth);
    return false;
  }
  if (uint64_t{image.y} + image.height > image.frameHeight) {
    LogError("{} height out of range: {} + {} > {}", operation, image.y, image.height,
             image.frameHeight);
    return false;
  }
  return true;
}

// An input or output of a layer that converts between the image of a camera's sensor and an image
// of pixels.
struct BayerOperand {
  Place place;               // where the image begins
  BayerTransfer::Side side;  // how the image is stored
};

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
  // Returns the transfer for a copy that `kind` suits.
  ChannelChange MakeChannelChange(ChannelChange::Kind kind, const ImageCopy& copy, Place source,
                                  Place destination);
  // Lowers a DepthToSpaceLayer or a SpaceToDepthLayer.
  void MoveBlocks(const qir::Layer& layer, BlockTransfer::Kind kind, uint32_t blockSize);
  // Lowers a WaitLayer or a WakeLayer.
  void Synchronise(const qir::Layer& layer, SemaphoreTransfer::Kind kind);
  // Returns false after an error: if the image doesn't lie inside its frame, or if the lowering of
  // an earlier layer has failed.
  bool CheckFrame(const FrameStrip& image);
  // Decompresses an image and removes the fourth channel of its pixels.
  void DecompressToThreeChannels(FrameStrip image, const qir::Tensor& output, CommandInfo& command);
  // Lowers a BayerToRGBLayer or an RGBToBayerLayer.
  template <typename T>
  void ConvertBayer(const T& layer);
  // Declare one of the two images of such a layer. `pixels` has the extents of the part that is
  // converted, and `offset` its position, both in pixels.
  BayerOperand DeclareSensorImage(const qir::Tensor& tensor, const qir::Pitch& pitch,
                                  const NNSize& offset, const Image& pixels,
                                  uint32_t bitsPerSample);
  BayerOperand DeclarePixelImage(const qir::Tensor& tensor, const qir::Pitch& pitch,
                                 const NNSize& offset, const Image& pixels);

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
// copies need only one special transfer, which changes the number of channels. Others are cut into
// parts that are small enough for a transfer.
void Lowering::AddCopy(const ImageCopy& copy, Place source, Place destination,
                       CommandInfo& command) {
  if (const auto kind = FindChannelChange(copy)) {
    command.transfers.push_back(MakeChannelChange(*kind, copy, source, destination));
    return;
  }
  for (const PlainTransfer& part : SplitIntoPlainTransfers(copy)) {
    command.transfers.push_back(MakePlainTransfer(copy, part, source, destination));
  }
}

// Returns the transfer that copies 8-bit images and changes how many channels their pixels have in
// memory.
ChannelChange Lowering::MakeChannelChange(ChannelChange::Kind kind, const ImageCopy& copy,
                                          Place source, Place destination) {
  ChannelChange change{.kind = kind,
                       .source = source,
                       .destination = destination,
                       .secondPlane = {},
                       .from = WalkAsOnePlane(copy, copy.source),
                       .to = WalkAsOnePlane(copy, copy.destination)};
  if (kind == ChannelChange::Kind::kFourToThree) {
    // The plane strides must be 0 for this kind.
    change.from.planeStride = 0;
    change.to.planeStride = 0;
  }
  if (kind == ChannelChange::Kind::kOneToFour) {
    // The engine reads the three channels that are added from a second plane, which is half as
    // large as the images. Nobody uses these channels, so a plane of zeros will do.
    const uint32_t imageSize = copy.images * copy.source.GetImageStride();
    change.secondPlane = {DeclareZeros(context_, imageSize / 2, objects_)};
  }
  return change;
}

// Adds a command that copies a part of the input.
void Lowering::VisitSliceLayer(const qir::SliceLayer& layer) {
  constexpr uint32_t kBegin = 1;  // the operand with the first index in each dimension
  const qir::Tensor &input = *layer.GetInput(0), &output = *layer.GetOutput();
  const Image from(input), to(output);

  // Where the slice begins: image, row, column and channel. If the tensor has fewer than four
  // dimensions, the first of these stay 0.
  uint32_t begin[4] = {};
  const auto values = qir::GetConstantValues<int32_t>(layer.GetInput(kBegin));
  std::copy_backward(values.begin(), values.end(), std::end(begin));
  // EDMASupportChecker only accepts a single image, so begin[0] is 0.
  const uint32_t offset = from.GetOffset(/*row=*/begin[1], /*column=*/begin[2],
                                         /*channel=*/begin[3]);

  DeclareOperands(layer);
  CommandInfo& command = AddCommand(input, output);
  command.transfers.push_back(
      CopyPart(/*part=*/to, from, {input.GetId(), offset}, to, {output.GetId()}));
}

// Adds a command that copies each input to its place in the output.
void Lowering::VisitStoreLayer(const qir::StoreLayer& layer) {
  const qir::Tensor& output = *layer.GetOutput();
  const Image to(output);
  CommandInfo command;
  command.outputs = {output.GetId()};
  for (uint32_t i = 0; i < layer.GetNumInputs(); ++i) {
    const qir::Tensor& input = *layer.GetInput(i);
    const Image from(input);
    const NNTesseract& offset = layer.offsets[i];  // of the input in the output
    const Place destination{output.GetId(), to.GetOffset(offset.h, offset.w, offset.c)};
    DeclareInput(input);
    command.inputs.push_back(input.GetId());
    command.transfers.push_back(CopyPart(/*part=*/from, from, {input.GetId()}, to, destination));
  }
  objects_.Add(output, output.shape.GetByteSize());
  commands_.push_back(std::move(command));
}

// Adds a command for a DepthToSpaceLayer or a SpaceToDepthLayer, which turn each pixel into a
// square of pixels with fewer channels, or back.
void Lowering::MoveBlocks(const qir::Layer& layer, BlockTransfer::Kind kind, uint32_t blockSize) {
  const qir::Tensor &input = *layer.GetInput(0), &output = *layer.GetOutput();
  const Image from(input);
  DeclareOperands(layer);
  CommandInfo& command = AddCommand(input, output);
  command.transfers.push_back(BlockTransfer{.kind = kind,
                                            .source = {input.GetId()},
                                            .destination = {output.GetId()},
                                            .rows = from.height,
                                            .columns = from.width,
                                            .channels = from.channels,
                                            .elementSize = from.elementSize,
                                            .blockSize = blockSize});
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

bool Lowering::CheckFrame(const FrameStrip& image) {
  if (!IsInsideFrame(image)) ok = false;
  return ok;
}

// Adds transfers that compress an image into a frame, that is, a compressed image, or decompress it
// from there. `image` describes the whole image, but the engine can only do a vertical strip of
// limited width at once.
void AddStrips(const FrameStrip& image, CommandInfo& command) {
  const bool compresses = image.direction == FrameStrip::Direction::kCompress;
  const uint32_t maxStripWidth = compresses ? 1024 : 960;  // the engine's limits, in pixels
  for (uint32_t x = 0; x < image.width; x += maxStripWidth) {
    FrameStrip strip = image;
    strip.x = image.x + x;
    strip.width = std::min(image.width - x, maxStripWidth);
    // The strip also begins further to the right in the uncompressed image.
    Place& uncompressed = compresses ? strip.source : strip.destination;
    uncompressed.offset += x * FrameStrip::kPixelSize;
    command.transfers.push_back(strip);
  }
}

// Adds a command that compresses an image into a frame, that is, a compressed image. The layer's
// pitch has the extents of the frame, and its offset the position of the image in the frame.
void Lowering::VisitAfbcCompressLayer(const qir::AfbcCompressLayer& layer) {
  const qir::Tensor &input = *layer.GetInput(0), &output = *layer.GetOutput();
  const Image image(input);
  const auto [w, h, c] = layer.pitch;
  // In memory, the rows of the image are as long as those of the frame. The last argument has the
  // distances, in elements, from one column, row and image to the next.
  objects_.Add(input, uint64_t{w} * h * c, qir::DataType::Invalid, {c, w * c, h * w * c});
  objects_.Add(output, output.shape.GetByteSize());

  const FrameStrip whole{.direction = FrameStrip::Direction::kCompress,
                         .source = {input.GetId()},
                         .destination = {output.GetId()},
                         .frameWidth = w,
                         .frameHeight = h,
                         .lineWidth = w,
                         .x = layer.offset.width,
                         .y = layer.offset.height,
                         .width = image.width,
                         .height = image.height};
  if (!CheckFrame(whole)) return;
  constexpr uint32_t kOffsetAlignment = 32;  // in pixels from the left edge of the frame
  if (whole.x % kOffsetAlignment != 0) {
    return Fail("Width offset should be {} aligned", kOffsetAlignment);
  }
  AddStrips(whole, AddCommand(input, output));
}

// Adds a command that decompresses an image from a frame, that is, a compressed image. The pixels
// get three or four channels.
void Lowering::VisitAfbcDecompressLayer(const qir::AfbcDecompressLayer& layer) {
  const qir::Tensor &input = *layer.GetInput(0), &output = *layer.GetOutput();
  const Image image(output);
  DeclareOperands(layer);
  CommandInfo& command = AddCommand(input, output);
  const FrameStrip whole{.direction = FrameStrip::Direction::kDecompress,
                         .source = {input.GetId()},
                         .destination = {output.GetId()},
                         .frameWidth = layer.pitch.w,
                         .frameHeight = layer.pitch.h,
                         .lineWidth = image.width,
                         .x = layer.offset.width,
                         .y = layer.offset.height,
                         .width = image.width,
                         .height = image.height};
  if (layer.mode != qir::AfbcDecompressMode::kRGBA) {
    DecompressToThreeChannels(whole, output, command);
  } else if (CheckFrame(whole)) {
    AddStrips(whole, command);
  }
}

// Adds transfers that decompress an image to pixels with three channels. The engine always
// decompresses to four channels. So it decompresses to a tensor in between, and removes the fourth
// channel with a second transfer.
void Lowering::DecompressToThreeChannels(FrameStrip image, const qir::Tensor& output,
                                         CommandInfo& command) {
  const uint32_t size = image.width * image.height * FrameStrip::kPixelSize;
  const qir::Tensor* between = context_.CreateTensor({output.shape.type, {size}});
  objects_.Add(*between, size);
  // Listed as an output, since the command writes it. The allocator needs to know when each tensor
  // is in use.
  command.outputs.push_back(between->GetId());
  image.destination = {between->GetId()};
  if (!CheckFrame(image)) return;
  AddStrips(image, command);

  const Image pixels(output);
  const qir::Pitch fourChannels{pixels.width, pixels.height, FrameStrip::kPixelSize};
  const qir::Pitch threeChannels{pixels.width, pixels.height, pixels.channels};
  const ImageCopy removesFourthChannel{.images = 1,
                                       .rows = pixels.height,
                                       .columns = pixels.width,
                                       .channels = pixels.channels,
                                       .source = {fourChannels, pixels.elementSize},
                                       .destination = {threeChannels, pixels.elementSize}};
  AddCopy(removesFourthChannel, image.destination, {output.GetId()}, command);
}

// Adds the image of a camera's sensor to the list of objects. Returns where the part begins that is
// converted, and how it is stored. `offset` and `pixels` have its position and its extents, both in
// pixels. In this image, each pixel covers two rows, with two samples in each. `pitch` is in bytes.
BayerOperand Lowering::DeclareSensorImage(const qir::Tensor& tensor, const qir::Pitch& pitch,
                                          const NNSize& offset, const Image& pixels,
                                          uint32_t bitsPerSample) {
  const uint32_t rowStride = pitch.w * pitch.c;
  objects_.Add(tensor, uint64_t{rowStride} * pitch.h);
  const uint32_t rowsAbove = 2 * offset.height;
  const uint32_t bitsToTheLeft = 2 * bitsPerSample * offset.width;
  return {.place = {tensor.GetId(), rowsAbove * rowStride + bitsToTheLeft / 8},
          .side = {.bits = bitsPerSample,
                   .width = pixels.width,
                   .height = 2 * pixels.height,
                   .rowStride = rowStride,
                   .planeStride = rowStride * pitch.h}};
}

// Adds an image of pixels to the list of objects. Returns where the part begins that is converted,
// and how it is stored. `offset` and `pixels` have its position and its extents. `pitch` is in
// elements.
BayerOperand Lowering::DeclarePixelImage(const qir::Tensor& tensor, const qir::Pitch& pitch,
                                         const NNSize& offset, const Image& pixels) {
  const uint32_t pixelStride = pitch.c * pixels.elementSize;
  const uint32_t rowStride = pitch.w * pixelStride;
  objects_.Add(tensor, uint64_t{rowStride} * pitch.h);
  return {.place = {tensor.GetId(), offset.height * rowStride + offset.width * pixelStride},
          .side = {.bits = 8 * pixels.elementSize,
                   .width = pixels.width,
                   .height = pixels.height,
                   .rowStride = rowStride,
                   .planeStride = rowStride * pitch.h}};
}

// Adds a command that converts the raw image of a camera's sensor to an image of pixels, or back.
// The arrangement of colours in the sensor's image is called Bayer.
template <typename T>
void Lowering::ConvertBayer(const T& layer) {
  const qir::Tensor &input = *layer.GetInput(0), &output = *layer.GetOutput();
  using Mode = decltype(layer.mode);  // each of the two kinds of layers has a type of its own
  const uint32_t bitsPerSample = layer.mode == Mode::kBayer10 ? 10 : 12;
  BayerTransfer::Direction direction;
  BayerOperand from, to;
  if constexpr (std::is_same_v<T, qir::BayerToRGBLayer>) {
    const Image pixels(output);
    direction = BayerTransfer::Direction::kFromSensor;
    from = DeclareSensorImage(input, layer.inputPitch, layer.offset, pixels, bitsPerSample);
    to = DeclarePixelImage(output, layer.outputPitch, layer.offset, pixels);
  } else {
    const Image pixels(input);
    direction = BayerTransfer::Direction::kToSensor;
    from = DeclarePixelImage(input, layer.inputPitch, layer.offset, pixels);
    to = DeclareSensorImage(output, layer.outputPitch, layer.offset, pixels, bitsPerSample);
  }
  CommandInfo& command = AddCommand(input, output);
  command.transfers.push_back(BayerTransfer{direction, from.place, to.place, from.side, to.side});
}

}  // namespace

bool LowerQirToCommandInfoPass::Run(qir::Graph& graph) {
  Lowering lowering(graph.GetContext(), *this);
  for (const qir::Layer& layer : graph) lowering.Visit(layer);
  return lowering.ok;
}

}  // namespace quiren::edma::V3_0
