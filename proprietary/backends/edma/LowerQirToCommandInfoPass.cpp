#include "proprietary/backends/edma/LowerQirToCommandInfoPass.h"

#include <algorithm>
#include <array>

#include "common/Log.h"
#include "qir/LayerVisitor.h"

namespace quiren::edma::V3_0 {
namespace {

// Returns whether the engine can convert an image of this size from one channel to four. `rows`
// must be even, since the engine also reads a second plane of data with half as many rows. Why
// `columns` is limited isn't known.
bool CanMakeFourChannels(uint32_t columns, uint32_t rows) {
  return columns <= 1024 && columns % 16 == 0 && rows % 2 == 0;
}

// Returns the special transfer that can do the whole copy by changing the number of channels of an
// 8-bit image, or std::nullopt if none can.
std::optional<ChannelChange::Kind> FindChannelChange(const ImageCopy& copy) {
  using Kind = ChannelChange::Kind;
  if (copy.hasDynamicBatch || copy.source.elementSize != 1) return std::nullopt;

  // One transfer has to copy all rows, so they must follow each other at equal distances. A row can
  // have at most kMaxCount bytes, and a pixel takes up to four bytes.
  const std::optional<uint32_t> rows = copy.CountEvenlySpacedRows();
  const uint32_t columns = copy.columns;
  if (!rows || *rows > kMaxCount || columns > kMaxCount / 4) return std::nullopt;

  // Compare how many channels the pixels have in memory. A copy of three channels can drop an
  // unused fourth one, or add one that nobody uses.
  const uint32_t from = copy.source.pitch.c, to = copy.destination.pitch.c;
  if (copy.channels == 3 && from == 3 && to == 4) return Kind::kThreeToFour;
  if (copy.channels == 3 && from == 4 && to == 3) return Kind::kFourToThree;
  if (copy.channels == 1 && from == 1 && to == 4 && CanMakeFourChannels(columns, *rows)) {
    return Kind::kOneToFour;
  }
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

// Returns the order in which a transfer goes through a part of `image`, row by row. `part` has the
// extents of this part. The engine only knows planes that consist of rows. Here, each image of the
// batch is a plane.
Walk WalkRowByRow(const Image& part, const Image& image) {
  return {.bytes = part.GetRowSize(),
          .rows = part.height,
          .planes = part.batch,
          .rowStride = image.GetRowSize(),
          .planeStride = image.GetRowSize() * image.height};
}

// Returns the order in which a transfer goes through a part of `image`, pixel by pixel. `part` has
// the extents of this part. Each pixel becomes a row of the Walk, and each row of pixels becomes a
// plane. `part.batch` is always 1 here, because EDMASupportChecker rejects larger batches.
Walk WalkPixelByPixel(const Image& part, const Image& image) {
  return {.bytes = part.GetPixelSize(),
          .rows = part.width,
          .planes = part.height * part.batch,
          .rowStride = image.GetPixelSize(),
          .planeStride = image.GetRowSize()};
}

// An image that a transfer reads or writes, and the place in it where the transfer begins.
struct TransferSide {
  Image image;
  Place begin;
};

// Returns a transfer that copies a part of an image, or copies an image to a part of another one.
// `part` has the extents of the smaller of the two.
StridedCopy CopyPart(const Image& part, const TransferSide& source,
                     const TransferSide& destination) {
  StridedCopy copy{.control = StridedCopy::kSlice,
                   .source = source.begin,
                   .destination = destination.begin,
                   .sourceWalk = {},
                   .destinationWalk = {}};
  // If the part has all channels of both images, there are no gaps between its pixels. Then copy
  // whole rows, unless they are too long for a descriptor.
  const bool hasAllChannels = source.image.channels == destination.image.channels;
  if (hasAllChannels && part.GetRowSize() <= kMaxCount) {
    copy.sourceWalk = WalkRowByRow(part, source.image);
    copy.destinationWalk = WalkRowByRow(part, destination.image);
  } else {
    copy.sourceWalk = WalkPixelByPixel(part, source.image);
    copy.destinationWalk = WalkPixelByPixel(part, destination.image);
  }
  return copy;
}

// Returns a transfer that copies a part of the images, and converts floats if the copy asks for it.
StridedCopy MakePlainTransfer(const ImageCopy& copy, const PlainTransfer& part, Place source,
                              Place destination) {
  return {.control = GetControl(copy.conversion),
          .source = source + part.sourceOffset,
          .destination = destination + part.destinationOffset,
          .sourceWalk = WalkThroughPart(part, copy.source),
          .destinationWalk = WalkThroughPart(part, copy.destination)};
}

// Checks a transfer that compresses an image into a frame, or decompresses it from a frame. Returns
// whether the image lies inside the frame, and logs an error if it doesn't.
bool IsInsideFrame(const FrameTransfer& image) {
  const bool compresses = image.direction == FrameTransfer::Direction::kCompress;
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

// Returns which part of an image is converted by a BayerToRGBLayer or an RGBToBayerLayer. One
// tensor of such a layer is a camera's raw image, and the other one is `pixels`. The part begins at
// `offset`, and has the width and height of `pixels`.
Area GetConvertedArea(const qir::Tensor& pixels, const NNSize& offset) {
  const Image part(pixels);
  return {.x = offset.width, .y = offset.height, .width = part.width, .height = part.height};
}

// Returns where `area` lies in the image of a camera's sensor. This image has two rows for each row
// of pixels, and each pixel has two samples in each of them. For example, with 10 bits per sample,
// 4 pixels take 80 bits, or 10 bytes, of each of their two rows.
BayerTransfer::Part FindInSensorImage(const qir::Tensor& image, const qir::Pitch& pitch,
                                      const Area& area, uint32_t bitsPerSample) {
  // EDMASupportChecker has made sure that the area begins and ends with a whole byte.
  const uint32_t bitsPerPixelInRow = 2 * bitsPerSample;  // a pixel has 2 samples in each of 2 rows
  const uint32_t firstByte = area.x * bitsPerPixelInRow / 8;
  const uint32_t firstRow = 2 * area.y;
  const uint32_t rowStride = pitch.w * pitch.c;  // this pitch is in bytes
  return {.begin = {image.GetId(), firstRow * rowStride + firstByte},
          .bitsPerSample = bitsPerSample,
          .rowSize = area.width * bitsPerPixelInRow / 8,
          .rows = 2 * area.height,
          .rowStride = rowStride,
          .planeStride = rowStride * pitch.h};
}

// Returns where `area` lies in an image of pixels, which have four channels. `pitch` has the width,
// height and channels of the whole image, with padding.
BayerTransfer::Part FindInPixelImage(const qir::Tensor& image, const qir::Pitch& pitch,
                                     const Area& area) {
  const uint32_t elementSize = qir::GetDataTypeSize(image.shape.type);
  const uint32_t pixelSize = 4 * elementSize;  // without padding
  const uint32_t pixelStride = pitch.c * elementSize;
  const uint32_t rowStride = pitch.w * pixelStride;
  return {.begin = {image.GetId(), area.y * rowStride + area.x * pixelStride},
          .bitsPerSample = 8 * elementSize,
          .rowSize = area.width * pixelSize,
          .rows = area.height,
          .rowStride = rowStride,
          .planeStride = rowStride * pitch.h};
}

// Adds commands for the kinds of layers below, and skips all others, such as an OutputLayer.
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
  void VisitBayerToRGBLayer(const qir::BayerToRGBLayer& layer) override;
  void VisitRGBToBayerLayer(const qir::RGBToBayerLayer& layer) override;

 private:
  template <typename... Args>
  void Fail(fmt::format_string<Args...> format, Args&&... args) {
    LogError(format, std::forward<Args>(args)...);
    ok = false;
  }

  // Adds a command that reads `input` and writes `output`. The caller adds the transfers.
  CommandInfo& AddCommand(const qir::Tensor& input, const qir::Tensor& output) {
    return commands_.emplace_back(CommandInfo{{}, {input.GetId()}, {output.GetId()}});
  }

  // Add tensors to `objects_`, with memory for their elements but not for padding.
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
  // Returns a transfer of this kind that does the whole copy. A transfer of the kind kOneToFour
  // also reads a plane of zeros. This function adds that plane to `objects_`.
  ChannelChange MakeChannelChange(ChannelChange::Kind kind, const ImageCopy& copy, Place source,
                                  Place destination);
  // Lowers a DepthToSpaceLayer or a SpaceToDepthLayer.
  void MoveBlocks(const qir::Layer& layer, BlockTransfer::Kind kind, uint32_t blockSize);
  // Lowers a WaitLayer or a WakeLayer.
  void Synchronise(const qir::Layer& layer, SemaphoreTransfer::Kind kind);
  // Checks whether an image lies at a valid place in its frame. After an error, logs it and sets
  // `ok` to false. Returns `ok`, which is also false if an earlier layer has failed.
  bool CheckFrame(const FrameTransfer& transfer);
  // Decompresses an image and removes the fourth channel of its pixels.
  void DecompressToThreeChannels(FrameTransfer transfer, const qir::Tensor& output,
                                 CommandInfo& command);
  // Creates a tensor for data that passes from one transfer of `command` to a later one.
  Place AddTensorBetweenTransfers(qir::DataType type, uint32_t size, CommandInfo& command);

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
                       .sourceWalk = WalkAsOnePlane(copy, copy.source),
                       .destinationWalk = WalkAsOnePlane(copy, copy.destination)};
  if (kind == ChannelChange::Kind::kFourToThree) {
    // Descriptors of this kind leave the distance between planes at 0.
    change.sourceWalk.planeStride = 0;
    change.destinationWalk.planeStride = 0;
  }
  if (kind == ChannelChange::Kind::kOneToFour) {
    // To make four channels, the engine also reads a second plane, half as large as the source. The
    // layer only needs the first channel and the others are padding, so a plane of zeros will do.
    const uint32_t sourceSize = copy.images * copy.source.GetImageStride();
    change.secondPlane = {DeclareZeros(context_, /*size=*/sourceSize / 2, objects_)};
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
  const uint32_t offset = inputImage.GetOffset(row, column, channel);
  const TransferSide source{.image = inputImage, .begin = {input.GetId(), offset}};
  const TransferSide destination{.image = outputImage, .begin = {output.GetId()}};

  DeclareOperands(layer);
  CommandInfo& command = AddCommand(input, output);
  // The copied part has the extents of the output.
  command.transfers.push_back(CopyPart(/*part=*/outputImage, source, destination));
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
    const NNTesseract& position = layer.offsets[i];  // of the input in the output
    const uint32_t offset = outputImage.GetOffset(position.h, position.w, position.c);
    const TransferSide source{.image = inputImage, .begin = {input.GetId()}};
    const TransferSide destination{.image = outputImage, .begin = {output.GetId(), offset}};
    DeclareInput(input);
    command.inputs.push_back(input.GetId());
    // The copied part is the whole input.
    command.transfers.push_back(CopyPart(/*part=*/inputImage, source, destination));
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
  // An earlier pass normally stores the id of a hardware semaphore (HSE) in the layer's
  // annotations. If the id is missing, the layer gets no command, but the lowering can still
  // succeed.
  const qir::AnnotationValue* id = layer.annotations.Find("HSEID");
  if (!id) return LogError("HSE ID is not set in {}", layer.GetKindName());
  if (id->integer < 0 || id->integer > kMaxId) return Fail("Invalid HSE ID {}", id->integer);
  commands_.push_back({{SemaphoreTransfer{kind, static_cast<uint32_t>(id->integer)}}, {}, {}});
}

bool Lowering::CheckFrame(const FrameTransfer& transfer) {
  if (!IsInsideFrame(transfer)) ok = false;
  if (!ok) return false;
  // Compression also has a rule for the column in which the image begins.
  constexpr uint32_t kOffsetAlignment = 32;  // in pixels
  const bool compresses = transfer.direction == FrameTransfer::Direction::kCompress;
  if (compresses && transfer.x % kOffsetAlignment != 0) {
    Fail("Width offset should be {} aligned", kOffsetAlignment);
  }
  return ok;
}

// Adds transfers that compress or decompress an image. The engine can only do a vertical strip of
// limited width at once. So this function cuts `image`, the transfer of the whole image, into
// strips.
void AddStripByStrip(const FrameTransfer& image, CommandInfo& command) {
  const bool compresses = image.direction == FrameTransfer::Direction::kCompress;
  const uint32_t maxStripWidth = compresses ? 1024 : 960;  // the engine's limits, in pixels
  for (uint32_t x = 0; x < image.width; x += maxStripWidth) {
    FrameTransfer strip = image;
    strip.x = image.x + x;
    strip.width = std::min(image.width - x, maxStripWidth);
    // The engine finds the strip in the frame by `strip.x`, but in the uncompressed image by an
    // address. So move this address on by `x` pixels, to the first pixel of the strip.
    Place& uncompressed = compresses ? strip.source : strip.destination;
    uncompressed.offset += x * FrameTransfer::kPixelSize;
    command.transfers.push_back(strip);
  }
}

// Adds a command that compresses an image into a frame. A frame holds compressed pixels, and can
// have more rows and columns than the image.
void Lowering::VisitAfbcCompressLayer(const qir::AfbcCompressLayer& layer) {
  const qir::Tensor &input = *layer.GetInput(0), &output = *layer.GetOutput();
  const Image image(input);
  const qir::Pitch& frame = layer.pitch;  // the extents of the frame
  const NNSize& position = layer.offset;  // of the image in the frame
  // In memory, the rows of the uncompressed image are padded to the width of the frame.
  const uint32_t rowStride = frame.w;
  const FrameTransfer transfer{.direction = FrameTransfer::Direction::kCompress,
                               .source = {input.GetId()},
                               .destination = {output.GetId()},
                               .frameWidth = frame.w,
                               .frameHeight = frame.h,
                               .x = position.width,
                               .y = position.height,
                               .width = image.width,
                               .height = image.height,
                               .rowStride = rowStride};
  if (!CheckFrame(transfer)) return;

  DeclarePadded(input, frame);
  objects_.Add(output, output.shape.GetByteSize());
  AddStripByStrip(transfer, AddCommand(input, output));
}

// Adds a command that decompresses an image from a frame. A frame holds compressed pixels, and can
// have more rows and columns than the image.
void Lowering::VisitAfbcDecompressLayer(const qir::AfbcDecompressLayer& layer) {
  const qir::Tensor &input = *layer.GetInput(0), &output = *layer.GetOutput();
  const Image image(output);
  const qir::Pitch& frame = layer.pitch;  // the extents of the frame
  const NNSize& position = layer.offset;  // of the image in the frame
  const FrameTransfer transfer{.direction = FrameTransfer::Direction::kDecompress,
                               .source = {input.GetId()},
                               .destination = {output.GetId()},
                               .frameWidth = frame.w,
                               .frameHeight = frame.h,
                               .x = position.width,
                               .y = position.height,
                               .width = image.width,
                               .height = image.height,
                               .rowStride = image.width};
  if (!CheckFrame(transfer)) return;

  DeclareOperands(layer);
  CommandInfo& command = AddCommand(input, output);
  // The engine always decompresses to pixels with four channels.
  if (layer.mode == qir::AfbcDecompressMode::kRGBA) {
    AddStripByStrip(transfer, command);
  } else {
    DecompressToThreeChannels(transfer, output, command);
  }
}

// Returns the copy that removes the fourth channel of an image. `image` is the result, which has
// three channels.
ImageCopy RemoveFourthChannel(const Image& image) {
  const qir::Pitch fourChannels{image.width, image.height, 4};
  const qir::Pitch threeChannels{image.width, image.height, image.channels};
  return {.images = 1,
          .rows = image.height,
          .columns = image.width,
          .channels = image.channels,
          .source = {fourChannels, image.elementSize},
          .destination = {threeChannels, image.elementSize}};
}

// Adds transfers that decompress an image to pixels with three channels. The engine always
// decompresses to four channels. So it decompresses to a tensor in between, and then copies the
// image from there to the output, without the fourth channel.
void Lowering::DecompressToThreeChannels(FrameTransfer transfer, const qir::Tensor& output,
                                         CommandInfo& command) {
  const Image image(output);
  const uint32_t sizeWithFourChannels = image.width * image.height * FrameTransfer::kPixelSize;
  const Place between = AddTensorBetweenTransfers(output.shape.type, sizeWithFourChannels, command);

  transfer.destination = between;
  AddStripByStrip(transfer, command);
  AddCopy(RemoveFourthChannel(image), between, {output.GetId()}, command);
}

// Creates a tensor for data that passes from one transfer of `command` to a later one. The tensor
// has `size` elements of one byte.
Place Lowering::AddTensorBetweenTransfers(qir::DataType type, uint32_t size, CommandInfo& command) {
  const qir::Tensor* tensor = context_.CreateTensor({type, {size}});
  objects_.Add(*tensor, size);
  // Add the tensor to the command's outputs, since the command writes it. From the inputs and
  // outputs of all commands, the allocator knows when each tensor needs its memory.
  command.outputs.push_back(tensor->GetId());
  return {tensor->GetId()};
}

// Adds a command that converts the raw image of a camera's sensor to an image of pixels. The
// arrangement of colours in the sensor's image is called Bayer.
void Lowering::VisitBayerToRGBLayer(const qir::BayerToRGBLayer& layer) {
  const qir::Tensor &sensorImage = *layer.GetInput(0), &pixelImage = *layer.GetOutput();
  const qir::Pitch &sensorPitch = layer.inputPitch, &pixelPitch = layer.outputPitch;
  const uint32_t bitsPerSample = layer.mode == qir::BayerToRGBMode::kBayer10 ? 10 : 12;
  const Area area = GetConvertedArea(pixelImage, layer.offset);
  const BayerTransfer transfer{
      .direction = BayerTransfer::Direction::kFromSensor,
      .sensor = FindInSensorImage(sensorImage, sensorPitch, area, bitsPerSample),
      .pixels = FindInPixelImage(pixelImage, pixelPitch, area)};

  objects_.Add(sensorImage, uint64_t{transfer.sensor.rowStride} * sensorPitch.h);
  objects_.Add(pixelImage, uint64_t{transfer.pixels.rowStride} * pixelPitch.h);
  AddCommand(sensorImage, pixelImage).transfers.push_back(transfer);
}

// Adds a command that converts an image of pixels to the raw image of a camera's sensor. The
// arrangement of colours in the sensor's image is called Bayer.
void Lowering::VisitRGBToBayerLayer(const qir::RGBToBayerLayer& layer) {
  const qir::Tensor &pixelImage = *layer.GetInput(0), &sensorImage = *layer.GetOutput();
  const qir::Pitch &pixelPitch = layer.inputPitch, &sensorPitch = layer.outputPitch;
  const uint32_t bitsPerSample = layer.mode == qir::RGBToBayerMode::kBayer10 ? 10 : 12;
  const Area area = GetConvertedArea(pixelImage, layer.offset);
  const BayerTransfer transfer{
      .direction = BayerTransfer::Direction::kToSensor,
      .sensor = FindInSensorImage(sensorImage, sensorPitch, area, bitsPerSample),
      .pixels = FindInPixelImage(pixelImage, pixelPitch, area)};

  objects_.Add(pixelImage, uint64_t{transfer.pixels.rowStride} * pixelPitch.h);
  objects_.Add(sensorImage, uint64_t{transfer.sensor.rowStride} * sensorPitch.h);
  AddCommand(pixelImage, sensorImage).transfers.push_back(transfer);
}

}  // namespace

bool LowerQirToCommandInfoPass::Run(qir::Graph& graph) {
  Lowering lowering(graph.GetContext(), *this);
  for (const qir::Layer& layer : graph) lowering.Visit(layer);
  return lowering.ok;
}

}  // namespace quiren::edma::V3_0
