#include "proprietary/backends/edma/LowerQirToCommandInfoPass.h"

#include <algorithm>
#include <array>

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

  // To make four channels of one, the engine also reads a second plane, which has half as many
  // rows. It can only do this for images of certain sizes.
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
  // If both images have the same number of channels, the part includes all of them, so there are no
  // gaps between its pixels. Then copy row by row if a descriptor can hold the length of a row.
  // Otherwise copy pixel by pixel.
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

// Returns in which order a transfer goes through its part of the source or the destination. It goes
// pixel by pixel, since there can be padding between pixels.
Walk WalkThroughPart(const PlainTransfer& part, const ImageCopy::Side& side) {
  return WalkThroughPixels({.pixelSize = part.channels * side.elementSize,
                            .columns = part.columns,
                            .rows = part.rows,
                            .pixelStride = side.GetPixelStride(),
                            .rowStride = side.GetRowStride()});
}

// Returns a transfer that copies a part of the images, and converts floats if the copy asks for it.
StridedCopy MakePlainTransfer(const ImageCopy& copy, const PlainTransfer& part, Place source,
                              Place destination) {
  return {.control = GetControl(copy.conversion),
          .source = source + part.sourceOffset,
          .destination = destination + part.destinationOffset,
          .from = WalkThroughPart(part, copy.source),
          .to = WalkThroughPart(part, copy.destination)};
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

// The part of an image that a layer converts. All numbers are in pixels.
struct Area {
  uint32_t x, y, width, height;
};

// Returns the part that a layer converts. `pixels` is the operand that is an image of pixels. Its
// shape has the extents of the part.
Area GetConvertedArea(const qir::Tensor& pixels, const NNSize& offset) {
  const Image part(pixels);
  return {.x = offset.width, .y = offset.height, .width = part.width, .height = part.height};
}

// Where the converted part of an image lies in memory. The image is either that of a camera's
// sensor, or an image of pixels.
struct ImageLocation {
  Place place;               // where the converted part begins
  BayerTransfer::Side side;  // how it is stored
};

// Returns where `area` lies in the image of a camera's sensor. Each pixel consists of two samples
// in one row of this image, and two samples in the next row. For example, with 10 bits per sample,
// 4 pixels take 80 bits, or 10 bytes, of each of their two rows.
ImageLocation FindInSensorImage(const qir::Tensor& image, const qir::Pitch& pitch, const Area& area,
                                uint32_t bitsPerSample) {
  const uint32_t rowStride = pitch.w * pitch.c;  // this pitch is in bytes
  const uint32_t rowsAbove = 2 * area.y;
  const uint32_t bitsToTheLeft = 2 * bitsPerSample * area.x;
  const uint32_t offset = rowsAbove * rowStride + bitsToTheLeft / 8;
  return {.place = {image.GetId(), offset},
          .side = {.bits = bitsPerSample,
                   .width = area.width,        // in pixels
                   .height = 2 * area.height,  // in rows, of which each pixel has two
                   .rowStride = rowStride,
                   .planeStride = rowStride * pitch.h}};
}

// Returns where `area` lies in an image of pixels. `pitch` has the width, height and channels of
// the whole image, with padding.
ImageLocation FindInPixelImage(const qir::Tensor& image, const qir::Pitch& pitch,
                               const Area& area) {
  const uint32_t elementSize = qir::GetDataTypeSize(image.shape.type);
  const uint32_t pixelStride = pitch.c * elementSize;  // in bytes, like the strides below
  const uint32_t rowStride = pitch.w * pixelStride;
  const uint32_t offset = area.y * rowStride + area.x * pixelStride;
  return {.place = {image.GetId(), offset},
          .side = {.bits = 8 * elementSize,
                   .width = area.width,
                   .height = area.height,
                   .rowStride = rowStride,
                   .planeStride = rowStride * pitch.h}};
}

// Adds a command for each layer, except for those that need no transfer, such as an OutputLayer.
class Lowering : public qir::LayerVisitor {
 public:
  Lowering(qir::Context& context, LowerQirToCommandInfoPass& pass)
      : context_(context), objects_(pass.objects), commands_(pass.commands) {}

  bool ok = true;  // false if the lowering has failed; the reason is in the log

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

  // Add tensors without padding to `objects_`.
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
  // Adds a tensor of 8-bit elements to `objects_`. `pitch` has its extents in memory, with padding.
  void DeclarePadded(const qir::Tensor& tensor, const qir::Pitch& pitch) {
    const auto [w, h, c] = pitch;
    // The distances, in elements, from one column, row and image to the next.
    const qir::Dimensions strides{c, w * c, h * w * c};
    objects_.Add(tensor, uint64_t{w} * h * c, qir::DataType::Invalid, strides);
  }

  // Lowers a CastLayer or a RelayoutLayer.
  void Convert(const qir::Layer& layer);
  // Adds to `command` the transfers that carry out a copy.
  void AddCopy(const ImageCopy& copy, Place source, Place destination, CommandInfo& command);
  // Returns a transfer of this kind that does the whole copy.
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
    // A descriptor of this kind has no plane strides: their words must be 0.
    change.from.planeStride = 0;
    change.to.planeStride = 0;
  }
  if (kind == ChannelChange::Kind::kOneToFour) {
    // In this kind of transfer, the engine reads the added channels from a second plane, which has
    // half as many rows as the images. Nobody uses these channels, so a plane of zeros will do.
    const uint32_t imageSize = copy.images * copy.source.GetImageStride();
    change.secondPlane = {DeclareZeros(context_, imageSize / 2, objects_)};
  }
  return change;
}

// Returns the position in the input at which a slice begins: image, row, column and channel. If the
// input has fewer than four dimensions, the first of these numbers are 0.
std::array<uint32_t, 4> GetSliceBegin(const qir::SliceLayer& layer) {
  constexpr uint32_t kBegin = 1;  // the operand with the first index in each dimension
  const auto indices = qir::GetConstantValues<int32_t>(layer.GetInput(kBegin));
  std::array<uint32_t, 4> begin = {};
  const size_t missingDimensions = begin.size() - indices.size();
  std::ranges::copy(indices, begin.begin() + missingDimensions);
  return begin;
}

// Adds a command that copies a part of the input.
void Lowering::VisitSliceLayer(const qir::SliceLayer& layer) {
  const qir::Tensor &input = *layer.GetInput(0), &output = *layer.GetOutput();
  const Image inputImage(input), outputImage(output);
  // EDMASupportChecker only accepts a single image, so its index is 0.
  const auto [image, row, column, channel] = GetSliceBegin(layer);
  const Place source{input.GetId(), inputImage.GetOffset(row, column, channel)};
  const Place destination{output.GetId()};

  DeclareOperands(layer);
  CommandInfo& command = AddCommand(input, output);
  // The copied part has the extents of the output.
  command.transfers.push_back(
      CopyPart(/*part=*/outputImage, inputImage, source, outputImage, destination));
}

// Adds a command that copies each input to its place in the output.
void Lowering::VisitStoreLayer(const qir::StoreLayer& layer) {
  const qir::Tensor& output = *layer.GetOutput();
  const Image outputImage(output);
  CommandInfo command;
  command.outputs = {output.GetId()};
  for (uint32_t i = 0; i < layer.GetNumInputs(); ++i) {
    const qir::Tensor& input = *layer.GetInput(i);
    const Image inputImage(input);
    const NNTesseract& offset = layer.offsets[i];  // of the input in the output
    const Place source{input.GetId()};
    const Place destination{output.GetId(), outputImage.GetOffset(offset.h, offset.w, offset.c)};
    DeclareInput(input);
    command.inputs.push_back(input.GetId());
    // The copied part is the whole input.
    command.transfers.push_back(
        CopyPart(/*part=*/inputImage, inputImage, source, outputImage, destination));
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
  // HSE are the chip's hardware semaphores. An earlier pass has chosen one for the layer. A layer
  // without an id gets no command, but the lowering doesn't fail.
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

// Adds a command that compresses an image into a frame, that is, a compressed image. The frame can
// be larger than the image.
void Lowering::VisitAfbcCompressLayer(const qir::AfbcCompressLayer& layer) {
  const qir::Tensor &input = *layer.GetInput(0), &output = *layer.GetOutput();
  const Image image(input);
  const qir::Pitch& frame = layer.pitch;  // the extents of the frame
  // In memory, the rows of the uncompressed image are padded to the width of the frame.
  const uint32_t paddedImageWidth = frame.w;
  // Describe the whole image as one strip. AddStrips() cuts it if it is too wide for the engine.
  const FrameStrip wholeImage{.direction = FrameStrip::Direction::kCompress,
                              .source = {input.GetId()},
                              .destination = {output.GetId()},
                              .frameWidth = frame.w,
                              .frameHeight = frame.h,
                              .lineWidth = paddedImageWidth,
                              .x = layer.offset.width,
                              .y = layer.offset.height,
                              .width = image.width,
                              .height = image.height};
  if (!CheckFrame(wholeImage)) return;
  constexpr uint32_t kOffsetAlignment = 32;  // in pixels
  if (wholeImage.x % kOffsetAlignment != 0) {
    return Fail("Width offset should be {} aligned", kOffsetAlignment);
  }

  DeclarePadded(input, frame);
  objects_.Add(output, output.shape.GetByteSize());
  AddStrips(wholeImage, AddCommand(input, output));
}

// Adds a command that decompresses an image from a frame, that is, a compressed image. The pixels
// get three or four channels.
void Lowering::VisitAfbcDecompressLayer(const qir::AfbcDecompressLayer& layer) {
  const qir::Tensor &input = *layer.GetInput(0), &output = *layer.GetOutput();
  const Image image(output);
  const qir::Pitch& frame = layer.pitch;  // the extents of the frame
  const FrameStrip whole{.direction = FrameStrip::Direction::kDecompress,
                         .source = {input.GetId()},
                         .destination = {output.GetId()},
                         .frameWidth = frame.w,
                         .frameHeight = frame.h,
                         .lineWidth = image.width,
                         .x = layer.offset.width,
                         .y = layer.offset.height,
                         .width = image.width,
                         .height = image.height};
  if (!CheckFrame(whole)) return;

  DeclareOperands(layer);
  CommandInfo& command = AddCommand(input, output);
  if (layer.mode == qir::AfbcDecompressMode::kRGBA) {
    AddStrips(whole, command);
  } else {
    DecompressToThreeChannels(whole, output, command);
  }
}

// Adds transfers that decompress an image to pixels with three channels. The engine always
// decompresses to four channels. So it decompresses to a tensor in between, and removes the fourth
// channel with a second transfer. `image` tells which part of the frame to decompress.
void Lowering::DecompressToThreeChannels(FrameStrip image, const qir::Tensor& output,
                                         CommandInfo& command) {
  const uint32_t size = image.width * image.height * FrameStrip::kPixelSize;
  const qir::Tensor* between = context_.CreateTensor({output.shape.type, {size}});
  objects_.Add(*between, size);
  // Listed as an output, since the command writes it. The allocator needs to know when each tensor
  // is in use.
  command.outputs.push_back(between->GetId());
  image.destination = {between->GetId()};
  AddStrips(image, command);

  // Copy the pixels from the tensor in between, where they have four channels, to the output.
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

// Adds a command that converts the raw image of a camera's sensor to an image of pixels, or back.
// The arrangement of colours in the sensor's image is called Bayer.
template <typename T>
void Lowering::ConvertBayer(const T& layer) {
  const qir::Tensor &input = *layer.GetInput(0), &output = *layer.GetOutput();
  using Mode = decltype(layer.mode);  // each of the two kinds of layers has a type of its own
  const uint32_t bitsPerSample = layer.mode == Mode::kBayer10 ? 10 : 12;
  BayerTransfer::Direction direction;
  ImageLocation from, to;
  if constexpr (std::is_same_v<T, qir::BayerToRGBLayer>) {
    const Area area = GetConvertedArea(/*pixels=*/output, layer.offset);
    direction = BayerTransfer::Direction::kFromSensor;
    from = FindInSensorImage(input, layer.inputPitch, area, bitsPerSample);
    to = FindInPixelImage(output, layer.outputPitch, area);
  } else {
    const Area area = GetConvertedArea(/*pixels=*/input, layer.offset);
    direction = BayerTransfer::Direction::kToSensor;
    from = FindInPixelImage(input, layer.inputPitch, area);
    to = FindInSensorImage(output, layer.outputPitch, area, bitsPerSample);
  }

  objects_.Add(input, uint64_t{from.side.rowStride} * layer.inputPitch.h);
  objects_.Add(output, uint64_t{to.side.rowStride} * layer.outputPitch.h);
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
