#include "proprietary/backends/edma/DescriptorWriter.h"

#include "common/Arithmetic.h"

namespace quiren::edma::V3_0 {
namespace {

// The settings of some kinds of transfers. What their bits mean isn't known, only which values the
// engine needs.
constexpr Setting kThreeToFourChannels[] = {{1, 7}, {2, 0x84218421}};
constexpr Setting kOneToFourChannels[] = {
    {1, 8}, {2, 0x84218142}, {17, 0x400}, {19, 0x4000000}, {22, 0x400}};
constexpr Setting kFourToThreeChannels[] = {{34, 0x600000}, {36, 0xF0001}, {37, 0xB0002}};

constexpr Setting kDepthToSpace16Bits[] = {{34, 0x600}, {36, 0xF0001}, {37, 0x770022}};
constexpr Setting kDepthToSpace16Channels[] = {{34, 0x300}, {36, 0xF0001}, {37, 0x770022}};
constexpr Setting kDepthToSpace[] = {
    {32, 0x110000}, {33, 1}, {34, 0x400}, {36, 0xB0001}, {37, 0x550022}};

constexpr Setting kSpaceToDepth16Bits[] = {{34, 0x60}, {36, 0x330011}, {37, 0x70002}};
constexpr Setting kSpaceToDepthNarrow[] = {{34, 0x30}, {36, 0x110011}, {37, 0x30002}};
constexpr Setting kSpaceToDepth[] = {{34, 0x30}, {36, 0x330011}, {37, 0x70002}};

constexpr Setting kCompress[] = {{1, 0x1F}, {2, 0x84218421}, {16, 6}};
constexpr Setting kDecompress[] = {{1, 0x26}, {2, 0x84218421}, {16, 6}};

constexpr Setting kBayer10ToPixels[] = {{33, 0x77}, {34, 0x60}, {36, 0x440011}, {37, 0xF0002}};
constexpr Setting kBayer12ToPixels[] = {{33, 0xBB}, {34, 0x60}, {36, 0x550011}, {37, 0xF0002}};
constexpr Setting kPixelsToBayer10[] = {{2, 0x84218142}, {17, 0x400},    {19, 0x4000000},
                                        {21, 0x400},     {32, 0x220000}, {34, 0x600},
                                        {36, 0xF0001},   {37, 0x440022}};
constexpr Setting kPixelsToBayer12[] = {{2, 0x84218142}, {17, 0x400},    {19, 0x4000000},
                                        {21, 0x400},     {32, 0x440000}, {34, 0x600},
                                        {36, 0xF0001},   {37, 0x550022}};

// Return the settings for a transfer that turns each pixel into a square of pixels, or each square
// into a pixel. The engine needs other settings for 16-bit elements than for 8-bit elements, for
// example. The reason isn't known.
std::span<const Setting> GetDepthToSpaceSettings(const BlockTransfer& transfer) {
  if (transfer.elementSize == 2) return kDepthToSpace16Bits;
  if (transfer.channels == 16) return kDepthToSpace16Channels;
  return kDepthToSpace;
}
std::span<const Setting> GetSpaceToDepthSettings(const BlockTransfer& transfer) {
  if (transfer.elementSize == 2) return kSpaceToDepth16Bits;
  if (transfer.columns < 8) return kSpaceToDepthNarrow;
  return kSpaceToDepth;
}

// Returns how the engine writes `rows` rows of `rowSize` bytes that lie in memory without gaps. If
// possible, the engine treats every ten rows as a single long row.
Walk WalkWithoutGaps(uint32_t rows, uint32_t rowSize) {
  constexpr uint32_t kJoinedRows = 10;
  const bool canJoinRows = rows % kJoinedRows == 0 && uint64_t{rowSize} * kJoinedRows <= kMaxCount;
  if (canJoinRows) {
    rows /= kJoinedRows;
    rowSize *= kJoinedRows;
  }
  return {.bytes = rowSize, .rows = rows, .rowStride = rowSize};
}

// The extents that the engine needs to compress or decompress an image. All are in pixels.
struct FrameExtents {
  uint64_t frameWidth, frameHeight, imageWidth;
};
FrameExtents GetFrameExtents(const FrameTransfer& transfer) {
  if (transfer.direction == FrameTransfer::Direction::kDecompress) {
    return {transfer.frameWidth, transfer.frameHeight, transfer.width};
  }
  // To compress, the engine needs widths that are multiples of 32, and a frame height that is a
  // multiple of 8.
  return {AlignTo(transfer.frameWidth, 32), AlignTo(transfer.frameHeight, 8),
          AlignTo(transfer.width, 32)};
}

// Returns whether the engine supports samples of this many bits. In the raw image of a camera's
// sensor, a sample has 10 or 12 bits. In an image of pixels, which have four channels, it has 16.
bool IsValidSampleSize(uint32_t bits, bool isSensor) {
  return isSensor ? bits == 10 || bits == 12 : bits == 16;
}

// Returns in which order the engine goes through all rows of an image.
Walk WalkThroughAllRows(const BayerTransfer::Part& image) {
  return {.bytes = image.rowSize,
          .rows = image.rows,
          .rowStride = image.rowStride,
          .planeStride = image.planeStride};
}

// Returns in which order the engine goes through every second row of an image. The caller chooses
// where the engine begins: at row 0 for the even rows (0, 2, 4, ...), or at row 1 for the odd rows.
Walk WalkThroughEverySecondRow(const BayerTransfer::Part& image) {
  return {.bytes = image.rowSize,
          .rows = image.rows / 2,
          .rowStride = 2 * image.rowStride,
          .planeStride = image.planeStride};
}

}  // namespace

bool DescriptorWriter::Write(const Transfer& transfer, uint8_t job) {
  job_ = job;
  isRefused_ = false;
  std::visit([&](const auto& kind) { Add(kind); }, transfer);
  if (isRefused_) return false;  // Refuse() has printed the reason
  if (!fits_) LogError("An extent is too large for an eDMA descriptor");
  return fits_;
}

void DescriptorWriter::Begin(Code code, uint32_t job) {
  const size_t size = code == kExtended ? 64 : code == kLong ? 32 : 16;
  begin_ = words.size();
  words.resize(begin_ + size);
  Word(0) = code | (job & 0xFF) << 8;
  ++count;
}

// Sets where the last descriptor reads data. `stream` is kFirstStream, or kSecondStream for the
// second source of a transfer that has two.
void DescriptorWriter::SetSource(const Place& place, const Walk& walk, uint32_t stream) {
  SetAddress(stream + kSourceAddress, place);
  Word(stream + kSourceRowStride) = walk.rowStride;
  Word(stream + kSourcePlaneStride) = walk.planeStride;
  // Each of these words holds two numbers: the lower half is for the source, the upper half for the
  // destination.
  SetLowerHalf(stream + kRowSizes, walk.bytes);
  SetLowerHalf(stream + kRowCounts, walk.rows);
  SetLowerHalf(stream + kPlaneCounts, walk.planes);
}

// Sets where the last descriptor writes data. `stream` is kFirstStream, or kSecondStream for the
// second destination of a transfer that has two.
void DescriptorWriter::SetDestination(const Place& place, const Walk& walk, uint32_t stream) {
  SetAddress(stream + kDestinationAddress, place);
  Word(stream + kDestinationRowStride) = walk.rowStride;
  Word(stream + kDestinationPlaneStride) = walk.planeStride;
  // Each of these words holds two numbers: the lower half is for the source, the upper half for the
  // destination.
  SetUpperHalf(stream + kRowSizes, walk.bytes);
  SetUpperHalf(stream + kRowCounts, walk.rows);
  SetUpperHalf(stream + kPlaneCounts, walk.planes);
}

// Sets a word of the last descriptor to an address.
void DescriptorWriter::SetAddress(uint32_t word, const Place& place) {
  // Without a memory object, `offset` is the complete address.
  Word(word) = place.offset;
  if (place.object == 0) return;
  // The address of an object is only known later. Then the binding replaces the word by that
  // address plus `offset`.
  const size_t byteOffset = (begin_ + word) * sizeof(uint32_t);
  bindings.Add(byteOffset, place.object, dla::Binding::k32Bits, place.offset);
}

// Sets the lower 16 bits of a word of the last descriptor. They must still be 0.
void DescriptorWriter::SetLowerHalf(uint32_t word, uint32_t value) {
  Word(word) |= value;
  if (value > kMaxCount) fits_ = false;
}

// Sets the upper 16 bits of a word of the last descriptor. They must still be 0.
void DescriptorWriter::SetUpperHalf(uint32_t word, uint32_t value) {
  Word(word) |= value << 16;
  if (value > kMaxCount) fits_ = false;
}

void DescriptorWriter::Add(const StridedCopy& copy) {
  Begin(kBasic, job_);
  Word(1) = copy.control;
  Word(2) = copy.pattern;
  SetSource(copy.source, copy.sourceWalk);
  SetDestination(copy.destination, copy.destinationWalk);
}

// Appends a descriptor, a command of the copy engine, that copies an 8-bit image and changes how
// many channels its pixels have in memory. Each kind of change has its own kind of descriptor, and
// its own settings. These are fixed numbers that the engine needs. What their bits mean isn't
// known.
void DescriptorWriter::Add(const ChannelChange& change) {
  switch (change.kind) {
    case ChannelChange::Kind::kThreeToFour:
      Begin(kPattern, job_);
      ApplySettings(kThreeToFourChannels);
      SetSource(change.source, change.sourceWalk);
      break;
    case ChannelChange::Kind::kOneToFour:
      Begin(kLong, job_);
      ApplySettings(kOneToFourChannels);
      SetSourcesOfFourChannels(change);
      break;
    case ChannelChange::Kind::kFourToThree:
      BeginExtended(kOneSourceOneDestination, job_);
      ApplySettings(kFourToThreeChannels);
      SetSource(change.source, change.sourceWalk);
      break;
  }
  SetDestination(change.destination, change.destinationWalk);
}

// Sets the sources of a transfer that converts an image from one channel to four. Besides the
// image, the engine reads a second plane of data, which has half as many rows.
void DescriptorWriter::SetSourcesOfFourChannels(const ChannelChange& change) {
  const Walk& image = change.sourceWalk;
  const Walk secondPlane{.bytes = image.bytes,
                         .rows = image.rows / 2,
                         .rowStride = image.rowStride,
                         .planeStride = image.planeStride / 2};
  // The engine expects the second plane first. So the second plane is the first source here, and
  // the image is the second source.
  SetSecondSource(change.source, image);
  SetSource(change.secondPlane, secondPlane);
}

// Appends the descriptors, which are commands of the copy engine, of a transfer that turns each
// pixel into a square of pixels with fewer channels (depth to space), or each square into one pixel
// (space to depth).
void DescriptorWriter::Add(const BlockTransfer& transfer) {
  switch (transfer.kind) {
    case BlockTransfer::Kind::kDepthToSpace:
      AddDepthToSpace(transfer);
      break;
    case BlockTransfer::Kind::kSpaceToDepth:
      AddSpaceToDepth(transfer);
      break;
    case BlockTransfer::Kind::kRowByRow:
      // Turn each pixel into a square of `blockSize` x `blockSize` pixels. That takes a descriptor
      // for each row of the source.
      for (uint32_t row = 0; row < transfer.rows; ++row) AddRowOfSquares(transfer, row);
      break;
  }
}

// Appends a descriptor, a command of the copy engine, that turns each pixel into a square of 2 x 2
// pixels with fewer channels. So each row of the source becomes two rows of the destination.
void DescriptorWriter::AddDepthToSpace(const BlockTransfer& transfer) {
  // This is only a safeguard: EDMASupportChecker accepts no block size but 2.
  if (transfer.blockSize > 2) {
    return Refuse("edma_D2SFast", "edma_D2SFast, not spport block sz = {}", transfer.blockSize);
  }
  BeginExtended(kTwoDestinations, job_);
  ApplySettings(GetDepthToSpaceSettings(transfer));

  const uint32_t sourceRowSize = transfer.columns * transfer.channels * transfer.elementSize;
  SetSource(transfer.source,
            {.bytes = sourceRowSize, .rows = transfer.rows, .rowStride = sourceRowSize});

  // The engine writes the even rows (0, 2, 4, ...) to its first destination, and the odd rows to
  // its second. Both destinations are in the same image, where even and odd rows alternate.
  const uint32_t rowSize = sourceRowSize / 2;
  const Walk everySecondRow{.bytes = rowSize, .rows = transfer.rows, .rowStride = 2 * rowSize};
  const Place evenRows = transfer.destination, oddRows = transfer.destination + rowSize;
  SetDestination(evenRows, everySecondRow);
  SetSecondDestination(oddRows, everySecondRow);
}

// Appends a descriptor, a command of the copy engine, that turns each square of 2 x 2 pixels into
// one pixel with more channels. So two rows of the source become one row of the destination.
void DescriptorWriter::AddSpaceToDepth(const BlockTransfer& transfer) {
  BeginExtended(kTwoSources, job_);
  ApplySettings(GetSpaceToDepthSettings(transfer));

  // Read the even rows (0, 2, 4, ...) from the first source, and the odd rows from the second. The
  // engine joins two pixels of an even row and the two pixels below them into one pixel.
  const uint32_t rowSize = transfer.columns * transfer.channels * transfer.elementSize;
  const Walk everySecondRow{.bytes = rowSize, .rows = transfer.rows / 2, .rowStride = 2 * rowSize};
  const Place evenRows = transfer.source, oddRows = transfer.source + rowSize;
  SetSource(evenRows, everySecondRow);
  SetSecondSource(oddRows, everySecondRow);

  // Write the result from beginning to end. It has as many bytes as the source, and no gaps.
  SetDestination(transfer.destination, WalkWithoutGaps(transfer.rows, rowSize));
}

// Appends a descriptor, a command of the copy engine, that turns each pixel in a row of the source
// into a square of pixels with one channel. For example, if `blockSize` is 2, a row of 3 pixels
// with 4 channels becomes 2 rows of 6 pixels.
void DescriptorWriter::AddRowOfSquares(const BlockTransfer& transfer, uint32_t row) {
  BeginExtended(kOneSourceOneDestination, job_);

  // Read the row pixel by pixel.
  const uint32_t pixelSize = transfer.channels * transfer.elementSize;
  const uint32_t sourceRowSize = transfer.columns * pixelSize;
  const PixelGrid pixels{.pixelSize = pixelSize,
                         .columns = transfer.columns,
                         .rows = 1,
                         .pixelStride = pixelSize,
                         .rowStride = sourceRowSize};
  SetSource(transfer.source + row * sourceRowSize, WalkThroughPixels(pixels));

  // Write each pixel as a square of `blockSize` x `blockSize` pixels. The squares lie side by side.
  // The engine only knows planes that consist of rows, so it gets each square as a plane.
  const uint32_t squareWidth = transfer.blockSize * transfer.elementSize;  // in bytes
  const uint32_t rowSize = transfer.columns * squareWidth;
  const Walk squares{.bytes = squareWidth,
                     .rows = transfer.blockSize,
                     .planes = transfer.columns,
                     .rowStride = rowSize,
                     .planeStride = squareWidth};
  const uint32_t firstRow = row * transfer.blockSize;
  SetPiecewiseDestination(transfer.destination + firstRow * rowSize, squares);
}

void DescriptorWriter::SetPiecewiseDestination(const Place& place, const Walk& pieces) {
  SetDestination(place, pieces);
  // Words 36 and 37 also depend on the size of a piece: their upper halves have the last four bits
  // of `bytes - 1`.
  const uint32_t setting = (pieces.bytes - 1) & 15;
  Word(36) = Pair(1, setting);
  Word(37) = Pair(2, setting);
}

// Appends a descriptor, a command of the copy engine, that waits for a hardware semaphore, or wakes
// one. By these semaphores, the chip's accelerators wait for each other.
void DescriptorWriter::Add(const SemaphoreTransfer& semaphore) {
  constexpr uint32_t kWokenSemaphore = 4, kAwaitedSemaphore = 5, kWaits = 6;  // indices of words
  constexpr uint32_t kIsUsed = 0x10000, kIdMask = 31;
  const uint32_t usedSemaphore = kIsUsed + (semaphore.id & kIdMask);

  Begin(kSemaphore);
  if (semaphore.kind == SemaphoreTransfer::Kind::kWait) {
    Word(kAwaitedSemaphore) = usedSemaphore;
    Word(kWaits) = 1;
  } else {
    Word(kWokenSemaphore) = usedSemaphore;
  }
}

// Appends a descriptor, a command of the copy engine, that compresses or decompresses an image, or
// a vertical strip of it. The compressed image is called a frame.
void DescriptorWriter::Add(const FrameTransfer& transfer) {
  const FrameExtents extents = GetFrameExtents(transfer);  // rounded up for a compression
  constexpr uint32_t kMaxFrameExtent = 0x7FFF;  // the descriptor has 15 bits for each extent
  if (extents.frameWidth > kMaxFrameExtent || extents.frameHeight > kMaxFrameExtent) {
    return Refuse("fillDescZFBC", "frames of {} x {} pixels are too large", transfer.frameWidth,
                  transfer.frameHeight);
  }
  Begin(kLong);
  SetFrame(transfer);

  // Tell the engine how the rows of the uncompressed image lie in memory. For the frame, that is,
  // the compressed image, only the address is set below.
  const Walk imageRows{.bytes = FrameTransfer::kPixelSize * transfer.width,
                       .rows = transfer.height,
                       .rowStride = FrameTransfer::kPixelSize * transfer.rowStride};
  if (transfer.direction == FrameTransfer::Direction::kCompress) {
    ApplySettings(kCompress);
    SetSource(transfer.source, imageRows);
    SetDestinationAddress(transfer.destination);
  } else {
    ApplySettings(kDecompress);
    SetSourceAddress(transfer.source);
    SetDestination(transfer.destination, imageRows);
  }
}

// Tells the engine how large a frame is, and where in the frame the image lies.
void DescriptorWriter::SetFrame(const FrameTransfer& transfer) {
  constexpr uint32_t kImageExtents = 3, kFrameExtents = 4, kImagePosition = 5, kFrameSize = 6;
  const auto [frameWidth, frameHeight, imageWidth] = GetFrameExtents(transfer);
  Word(kImageExtents) = Pair(imageWidth, transfer.height);
  Word(kFrameExtents) = Pair(frameWidth, frameHeight);
  Word(kImagePosition) = Pair(transfer.x, transfer.y);
  Word(kFrameSize) = frameWidth * frameHeight / 16;  // in units of 16 pixels
}

// Appends a descriptor, a command of the copy engine, that converts the raw image of a camera's
// sensor to pixels, or back.
void DescriptorWriter::Add(const BayerTransfer& transfer) {
  const bool fromSensor = transfer.direction == BayerTransfer::Direction::kFromSensor;
  const BayerTransfer::Part& input = fromSensor ? transfer.sensor : transfer.pixels;
  const BayerTransfer::Part& output = fromSensor ? transfer.pixels : transfer.sensor;
  const char* function = fromSensor ? "fillDescBayerToRGGB" : "fillDescRGGBToBayer";  // in messages

  if (!IsValidSampleSize(input.bitsPerSample, /*isSensor=*/fromSensor)) {
    return Refuse(function, "Invalid input bits = {}", input.bitsPerSample);
  }
  if (!IsValidSampleSize(output.bitsPerSample, /*isSensor=*/!fromSensor)) {
    return Refuse(function, "Invalid output bits = {}", output.bitsPerSample);
  }
  // A row must not be longer than the distance from one row to the next.
  if (input.rowSize > input.rowStride) {
    return Refuse(function, "Invalid input x stride {} > {}", input.rowSize, input.rowStride);
  }
  if (output.rowSize > output.rowStride) {
    return Refuse(function, "Invalid output x stride {} > {}", output.rowSize, output.rowStride);
  }

  if (fromSensor) {
    AddBayerToPixels(transfer);
  } else {
    AddPixelsToBayer(transfer);
  }
}

// Appends a descriptor that converts the image of a camera's sensor to pixels.
void DescriptorWriter::AddBayerToPixels(const BayerTransfer& transfer) {
  const BayerTransfer::Part &sensor = transfer.sensor, &pixels = transfer.pixels;
  BeginExtended(kTwoSources, job_);

  // Read the even rows (0, 2, 4, ...) of the sensor's image from the first source, and the odd rows
  // from the second.
  const Walk everySecondRow = WalkThroughEverySecondRow(sensor);
  const Place evenRows = sensor.begin, oddRows = sensor.begin + sensor.rowStride;
  SetSource(evenRows, everySecondRow);
  SetSecondSource(oddRows, everySecondRow);
  SetDestination(pixels.begin, WalkThroughAllRows(pixels));

  // The engine needs other settings for samples of 10 bits than for 12 bits.
  if (sensor.bitsPerSample == 10) {
    ApplySettings(kBayer10ToPixels);
  } else {
    ApplySettings(kBayer12ToPixels);
  }
}

// Appends a descriptor that converts pixels to the image of a camera's sensor.
void DescriptorWriter::AddPixelsToBayer(const BayerTransfer& transfer) {
  const BayerTransfer::Part &pixels = transfer.pixels, &sensor = transfer.sensor;
  BeginExtended(kTwoDestinations, job_);
  SetSource(pixels.begin, WalkThroughAllRows(pixels));

  // Write the even rows (0, 2, 4, ...) of the sensor's image to the first destination, and the odd
  // rows to the second.
  const Walk everySecondRow = WalkThroughEverySecondRow(sensor);
  const Place evenRows = sensor.begin, oddRows = sensor.begin + sensor.rowStride;
  SetDestination(evenRows, everySecondRow);
  SetSecondDestination(oddRows, everySecondRow);

  // The engine needs other settings for samples of 10 bits than for 12 bits.
  if (sensor.bitsPerSample == 10) {
    ApplySettings(kPixelsToBayer10);
  } else {
    ApplySettings(kPixelsToBayer12);
  }
}

}  // namespace quiren::edma::V3_0
