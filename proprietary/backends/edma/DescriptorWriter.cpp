#include "proprietary/backends/edma/DescriptorWriter.h"

#include "common/Arithmetic.h"

namespace quiren::edma::V3_0 {
namespace {

// The settings of each kind of transfer. What their bits mean isn't known, only which values the
// engine needs.
constexpr Setting kThreeToFourChannels[] = {{1, 7}};
constexpr Setting kOneToFourChannels[] = {{1, 8}, {17, 0x400}, {19, 0x4000000}, {22, 0x400}};
constexpr Setting kFourToThreeChannels[] = {{34, 0x600000}, {36, 0xF0001}, {37, 0xB0002}};

constexpr Setting kDepthToSpace16Bits[] = {{34, 0x600}, {36, 0xF0001}, {37, 0x770022}};
constexpr Setting kDepthToSpace16Channels[] = {{34, 0x300}, {36, 0xF0001}, {37, 0x770022}};
constexpr Setting kDepthToSpace[] = {
    {32, 0x110000}, {33, 1}, {34, 0x400}, {36, 0xB0001}, {37, 0x550022}};

constexpr Setting kSpaceToDepth16Bits[] = {{34, 0x60}, {36, 0x330011}, {37, 0x70002}};
constexpr Setting kSpaceToDepthNarrow[] = {{34, 0x30}, {36, 0x110011}, {37, 0x30002}};
constexpr Setting kSpaceToDepth[] = {{34, 0x30}, {36, 0x330011}, {37, 0x70002}};

constexpr Setting kCompressStrip[] = {{1, 0x1F}, {16, 6}};
constexpr Setting kDecompressStrip[] = {{1, 0x26}, {16, 6}};

constexpr Setting kBayer10ToPixels[] = {{33, 0x77}, {34, 0x60}, {36, 0x440011}, {37, 0xF0002}};
constexpr Setting kBayer12ToPixels[] = {{33, 0xBB}, {34, 0x60}, {36, 0x550011}, {37, 0xF0002}};
constexpr Setting kPixelsToBayer10[] = {{17, 0x400}, {19, 0x4000000}, {21, 0x400},   {32, 0x220000},
                                        {34, 0x600}, {36, 0xF0001},   {37, 0x440022}};
constexpr Setting kPixelsToBayer12[] = {{17, 0x400}, {19, 0x4000000}, {21, 0x400},   {32, 0x440000},
                                        {34, 0x600}, {36, 0xF0001},   {37, 0x550022}};

// Returns how the engine writes `rows` rows of `rowSize` bytes that lie in memory without gaps. If
// possible, it takes ten of them for one long row.
Walk WalkWithoutGaps(uint32_t rows, uint32_t rowSize) {
  constexpr uint32_t kJoinedRows = 10;
  const bool canJoinRows = rows % kJoinedRows == 0 && uint64_t{rowSize} * kJoinedRows <= kMaxCount;
  if (canJoinRows) {
    rows /= kJoinedRows;
    rowSize *= kJoinedRows;
  }
  return {.bytes = rowSize, .rows = rows, .rowStride = rowSize};
}

// The extents of a frame, that is, a compressed image, and of a strip of it, as the engine needs
// them. All extents are in pixels.
struct FrameExtents {
  uint64_t frameWidth, frameHeight, stripWidth;
};
FrameExtents GetFrameExtents(const FrameStrip& strip) {
  if (strip.direction == FrameStrip::Direction::kDecompress) {
    return {strip.frameWidth, strip.frameHeight, strip.width};
  }
  // To compress, the engine needs widths that are multiples of 32, and a frame height that is a
  // multiple of 8.
  return {AlignTo(strip.frameWidth, 32), AlignTo(strip.frameHeight, 8), AlignTo(strip.width, 32)};
}

// Returns whether a sample can have this many bits: 10 or 12 in the image of a camera's sensor, and
// 16 in an image of pixels.
bool IsValidSampleSize(uint32_t bits, bool isSensor) {
  return isSensor ? bits == 10 || bits == 12 : bits == 16;
}

// Returns the size of a row in bytes. For each pixel, a row of the sensor's image has two packed
// samples, and a row of the other image has four samples of two bytes.
uint32_t GetRowSize(const BayerTransfer::Side& side, bool isSensor) {
  return isSensor ? side.bits * side.width / 4 : 8 * side.width;
}

// Returns how a stream goes through every second row of the sensor's image.
Walk GetEverySecondRow(const BayerTransfer::Side& sensor) {
  return {.bytes = GetRowSize(sensor, /*isSensor=*/true),
          .rows = sensor.height / 2,
          .rowStride = 2 * sensor.rowStride,
          .planeStride = sensor.planeStride};
}

// Returns how a stream goes through all rows of an image of pixels.
Walk GetAllRows(const BayerTransfer::Side& pixels) {
  return {.bytes = GetRowSize(pixels, /*isSensor=*/false),
          .rows = pixels.height,
          .rowStride = pixels.rowStride,
          .planeStride = pixels.planeStride};
}

}  // namespace

bool DescriptorWriter::Write(const Transfer& transfer, uint8_t job) {
  if (!std::visit([&](const auto& kind) { return Add(kind, job); }, transfer)) return false;
  if (!fits_) LogError("An extent is too large for an eDMA descriptor");
  return fits_;
}

void DescriptorWriter::Begin(Code code, uint32_t job) {
  const size_t size = code == kExtended ? 64 : code == kPlanes ? 32 : 16;
  begin_ = words.size();
  words.resize(begin_ + size);
  Word(0) = code | (job & 0xFF) << 8;
  ++count;
}

// Sets where a stream of the last descriptor reads its data, or where it writes it. `stream` is the
// first of the stream's nine words:
//
//   words 0 and 1   the addresses of the source and the destination
//   words 2 and 3   their row strides
//   words 4 and 5   their plane strides
//   word 6          the number of bytes in a row
//   word 7          the number of rows in a plane
//   word 8          the number of planes
//
// Words 6 to 8 have the source's number in the lower half and the destination's in the upper half.
void DescriptorWriter::SetSide(uint32_t stream, Side side, const Place& place, const Walk& walk) {
  // `side` is 0 for the source and 1 for the destination.
  constexpr uint32_t kRowStrides = 2, kPlaneStrides = 4, kCounts = 6;
  const uint32_t addressWord = stream + side;
  // Without a memory object, `offset` is the complete address. The address of an object is only
  // known later. Then the binding replaces this word by that address plus `offset`.
  Word(addressWord) = place.offset;
  if (place.object != 0) {
    bindings.Add((begin_ + addressWord) * sizeof(uint32_t), place.object, dla::Binding::k32Bits,
                 place.offset);
  }
  Word(stream + kRowStrides + side) = walk.rowStride;
  Word(stream + kPlaneStrides + side) = walk.planeStride;

  // Write this side's half of words 6 to 8. Begin() has set these words to 0, so |= adds this half
  // and keeps the other side's.
  const uint32_t shift = side == kSource ? 0 : 16;
  uint32_t countWord = stream + kCounts;
  for (const uint32_t count : {walk.bytes, walk.rows, walk.planes}) {
    Word(countWord) |= count << shift;
    ++countWord;
    fits_ &= count <= kMaxCount;
  }
}

bool DescriptorWriter::Add(const StridedCopy& copy, uint32_t job) {
  Begin(kBasic, job);
  Word(1) = copy.control;
  Word(2) = copy.pattern;
  SetSource(copy.source, copy.from);
  SetDestination(copy.destination, copy.to);
  return true;
}

// Appends a descriptor, a command of the copy engine, that copies an 8-bit image and changes how
// many channels its pixels have in memory. Each kind of change needs its own code, and settings
// whose meaning isn't known.
bool DescriptorWriter::Add(const ChannelChange& change, uint32_t job) {
  switch (change.kind) {
    case ChannelChange::Kind::kThreeToFour:
      Begin(kPattern, job);
      Word(kChannelPattern) = kPixelPattern;
      ApplySettings(kThreeToFourChannels);
      SetSource(change.source, change.from);
      break;
    case ChannelChange::Kind::kOneToFour:
      Begin(kPlanes, job);
      Word(kChannelPattern) = kPlanePattern;
      ApplySettings(kOneToFourChannels);
      SetSourcesOfFourChannels(change);
      break;
    case ChannelChange::Kind::kFourToThree:
      Begin(kExtended, job);
      Word(kStreams) = kOneSourceOneDestination;
      ApplySettings(kFourToThreeChannels);
      SetSource(change.source, change.from);
      break;
  }
  SetDestination(change.destination, change.to);
  return true;
}

// Sets the sources of a transfer that makes four channels of one. The engine reads the first
// channel from the image. For the others, it also reads a second plane, which has half as many
// rows.
void DescriptorWriter::SetSourcesOfFourChannels(const ChannelChange& change) {
  const Walk& image = change.from;
  const Walk secondPlane{.bytes = image.bytes,
                         .rows = image.rows / 2,
                         .rowStride = image.rowStride,
                         .planeStride = image.planeStride / 2};
  // The engine needs the image in the second stream, and the second plane in the first stream.
  SetSource(change.source, image, kSecondStream);
  SetSource(change.secondPlane, secondPlane, kFirstStream);
}

// Appends the descriptors, which are commands of the copy engine, of a transfer that turns each
// pixel into a square of pixels with fewer channels (depth to space), or each square into one pixel
// (space to depth). Returns false if the engine can't do it.
bool DescriptorWriter::Add(const BlockTransfer& transfer, uint32_t job) {
  switch (transfer.kind) {
    case BlockTransfer::Kind::kDepthToSpace:
      return AddDepthToSpace(transfer, job);
    case BlockTransfer::Kind::kSpaceToDepth:
      AddSpaceToDepth(transfer, job);
      break;
    case BlockTransfer::Kind::kRowByRow:
      // Another kind of depth to space, for squares of any size.
      AddRowByRow(transfer, job);
      break;
  }
  return true;
}

// Appends a descriptor, a command of the copy engine, that turns each pixel into a square of 2 x 2
// pixels with fewer channels. So each row of the source becomes two rows of the destination.
bool DescriptorWriter::AddDepthToSpace(const BlockTransfer& transfer, uint32_t job) {
  if (transfer.blockSize > 2) {
    return Refuse("edma_D2SFast", "edma_D2SFast, not spport block sz = {}", transfer.blockSize);
  }
  Begin(kExtended, job);
  const uint32_t sourceRowSize = transfer.columns * transfer.channels * transfer.elementSize;
  SetSource(transfer.source,
            {.bytes = sourceRowSize, .rows = transfer.rows, .rowStride = sourceRowSize});

  // One row of the source has as many bytes as the two rows that it becomes. `blockSize` is 2,
  // since EDMASupportChecker rejects layers with another one.
  const uint32_t sizeOfTwoRows = sourceRowSize;
  const uint32_t rowSize = sourceRowSize / transfer.blockSize;

  // The engine writes two streams of data: the even rows (0, 2, 4, ...) and the odd rows. So the
  // descriptor has two destinations.
  const Walk everySecondRow{.bytes = rowSize, .rows = transfer.rows, .rowStride = sizeOfTwoRows};
  const Place evenRows = transfer.destination, oddRows = transfer.destination + rowSize;
  SetDestination(evenRows, everySecondRow, kFirstStream);
  SetDestination(oddRows, everySecondRow, kSecondStream);
  Word(kStreams) = kTwoDestinations;

  // 16-bit elements and 16 channels need other settings. What these mean isn't known.
  if (transfer.elementSize == 2) {
    ApplySettings(kDepthToSpace16Bits);
  } else if (transfer.channels == 16) {
    ApplySettings(kDepthToSpace16Channels);
  } else {
    ApplySettings(kDepthToSpace);
  }
  return true;
}

// Appends a descriptor, a command of the copy engine, that turns each square of 2 x 2 pixels into
// one pixel with more channels. So two rows of the source become one row of the destination.
// `blockSize` is 2, since EDMASupportChecker rejects layers with another one.
void DescriptorWriter::AddSpaceToDepth(const BlockTransfer& transfer, uint32_t job) {
  Begin(kExtended, job);
  const uint32_t rowSize = transfer.columns * transfer.channels * transfer.elementSize;

  // The engine reads two streams of data: the even rows (0, 2, 4, ...) and the odd rows. So the
  // descriptor has two sources.
  const Walk everySecondRow{.bytes = rowSize,
                            .rows = transfer.rows / transfer.blockSize,
                            .rowStride = rowSize * transfer.blockSize};
  const Place evenRows = transfer.source, oddRows = transfer.source + rowSize;
  SetSource(evenRows, everySecondRow, kFirstStream);
  SetSource(oddRows, everySecondRow, kSecondStream);
  Word(kStreams) = kTwoSources;

  // The destination has as many bytes as the source, and no gaps.
  SetDestination(transfer.destination, WalkWithoutGaps(transfer.rows, rowSize));

  // 16-bit elements and narrow images need other settings. What these mean isn't known.
  if (transfer.elementSize == 2) {
    ApplySettings(kSpaceToDepth16Bits);
  } else if (transfer.columns < 8) {
    ApplySettings(kSpaceToDepthNarrow);
  } else {
    ApplySettings(kSpaceToDepth);
  }
}

// Appends a descriptor, a command of the copy engine, for each row of the source. The descriptor
// turns each pixel of the row into a square of `blockSize` x `blockSize` pixels with one channel.
void DescriptorWriter::AddRowByRow(const BlockTransfer& transfer, uint32_t job) {
  const uint32_t columns = transfer.columns, blockSize = transfer.blockSize;
  const uint32_t pixelSize = transfer.channels * transfer.elementSize;  // of the source
  const uint32_t sourceRowSize = columns * pixelSize;
  // The squares lie side by side in the destination. For example, if `blockSize` is 2, a row of 3
  // pixels becomes 3 squares, which fill 2 rows of 6 pixels.
  const uint32_t squareRowSize = blockSize * transfer.elementSize;
  const uint32_t destinationRowSize = columns * squareRowSize;

  // Read one row, pixel by pixel.
  const Walk pixelByPixel = WalkThroughPixels({.pixelSize = pixelSize,
                                               .columns = columns,
                                               .rows = 1,
                                               .pixelStride = pixelSize,
                                               .rowStride = sourceRowSize});
  // Write a square for each of these pixels. For the engine, each square is a plane.
  const Walk squareBySquare{.bytes = squareRowSize,
                            .rows = blockSize,
                            .planes = columns,
                            .rowStride = destinationRowSize,
                            .planeStride = squareRowSize};
  for (uint32_t row = 0; row < transfer.rows; ++row) {
    Begin(kExtended, job);
    SetSource(transfer.source + row * sourceRowSize, pixelByPixel);
    SetDestination(transfer.destination + row * blockSize * destinationRowSize, squareBySquare);
    SetWrittenRowSize(squareRowSize);
    Word(kStreams) = kOneSourceOneDestination;
  }
}

void DescriptorWriter::SetWrittenRowSize(uint32_t bytes) {
  // The engine needs the last four bits of `bytes - 1`.
  const uint32_t setting = (bytes - 1) & 15;
  Word(36) = Pair(1, setting);
  Word(37) = Pair(2, setting);
}

// Appends a descriptor that lets the engine wait for a hardware semaphore, or wake one. By these
// semaphores, the chip's accelerators wait for each other.
bool DescriptorWriter::Add(const SemaphoreTransfer& semaphore, uint32_t) {
  // The semaphore to wake is in word 4, the one to wait for in word 5.
  constexpr uint32_t kIsUsed = 0x10000, kIdMask = 31;
  Begin(kSemaphore);
  const bool waits = semaphore.kind == SemaphoreTransfer::Kind::kWait;
  Word(waits ? 5 : 4) = kIsUsed + (semaphore.id & kIdMask);
  Word(6) = waits;
  return true;
}

// Appends a descriptor, a command of the copy engine, that compresses a strip of an image into a
// frame, that is, a compressed image, or decompresses it from there. Returns false if the frame is
// too large.
bool DescriptorWriter::Add(const FrameStrip& strip, uint32_t) {
  // To compress, the engine needs these extents rounded up.
  const auto [frameWidth, frameHeight, stripWidth] = GetFrameExtents(strip);
  constexpr uint32_t kMaxFrameExtent = 0x7FFF;  // the descriptor has 15 bits for each extent
  if (frameWidth > kMaxFrameExtent || frameHeight > kMaxFrameExtent) {
    return Refuse("fillDescZFBC", "frames of {} x {} pixels are too large", strip.frameWidth,
                  strip.frameHeight);
  }

  // Append a descriptor of 32 words, and describe the frame and where the strip lies in it.
  Begin(kPlanes);
  Word(kChannelPattern) = kPixelPattern;
  Word(3) = Pair(stripWidth, strip.height);
  Word(4) = Pair(frameWidth, frameHeight);
  Word(5) = Pair(strip.x, strip.y);
  Word(6) = frameWidth * frameHeight / 16;  // the size of the frame, in units of 16 pixels

  // Describe how the rows of the uncompressed image lie in memory. The frame only needs an address
  // here.
  const Walk image{.bytes = FrameStrip::kPixelSize * strip.width,
                   .rows = strip.height,
                   .rowStride = FrameStrip::kPixelSize * strip.lineWidth};
  constexpr Walk kOnlyAddress{.rows = 0, .planes = 0};
  if (strip.direction == FrameStrip::Direction::kCompress) {
    ApplySettings(kCompressStrip);
    SetSource(strip.source, image);
    SetDestination(strip.destination, kOnlyAddress);
  } else {
    ApplySettings(kDecompressStrip);
    SetSource(strip.source, kOnlyAddress);
    SetDestination(strip.destination, image);
  }
  return true;
}

// Appends a descriptor, a command of the copy engine, that converts the raw image of a camera's
// sensor to pixels, or back. Prints the reason and returns false if the transfer is invalid.
bool DescriptorWriter::Add(const BayerTransfer& transfer, uint32_t job) {
  const bool fromSensor = transfer.direction == BayerTransfer::Direction::kFromSensor;
  const bool toSensor = !fromSensor;
  const BayerTransfer::Side &from = transfer.from, &to = transfer.to;
  const char* function = fromSensor ? "fillDescBayerToRGGB" : "fillDescRGGBToBayer";  // for the log

  if (!IsValidSampleSize(from.bits, /*isSensor=*/fromSensor)) {
    return Refuse(function, "Invalid input bits = {}", from.bits);
  }
  if (!IsValidSampleSize(to.bits, /*isSensor=*/toSensor)) {
    return Refuse(function, "Invalid output bits = {}", to.bits);
  }

  // A row must not be longer than the distance from one row to the next.
  const uint32_t inputRowSize = GetRowSize(from, /*isSensor=*/fromSensor);
  const uint32_t outputRowSize = GetRowSize(to, /*isSensor=*/toSensor);
  if (inputRowSize > from.rowStride) {
    return Refuse(function, "Invalid input x stride {} > {}", inputRowSize, from.rowStride);
  }
  if (outputRowSize > to.rowStride) {
    return Refuse(function, "Invalid output x stride {} > {}", outputRowSize, to.rowStride);
  }

  Begin(kExtended, job);
  if (fromSensor) {
    SetBayerToPixels(transfer);
  } else {
    SetPixelsToBayer(transfer);
  }
  return true;
}

// Sets the words of a descriptor that converts the image of a camera's sensor to pixels.
void DescriptorWriter::SetBayerToPixels(const BayerTransfer& transfer) {
  // The descriptor has two sources: the even rows (0, 2, 4, ...) of the sensor's image, and the odd
  // rows.
  const BayerTransfer::Side& sensor = transfer.from;
  const Place evenRows = transfer.source, oddRows = transfer.source + sensor.rowStride;
  const Walk everySecondRow = GetEverySecondRow(sensor);
  SetSource(evenRows, everySecondRow, kFirstStream);
  SetSource(oddRows, everySecondRow, kSecondStream);
  Word(kStreams) = kTwoSources;

  const BayerTransfer::Side& pixels = transfer.to;
  SetDestination(transfer.destination, GetAllRows(pixels));

  // The engine needs other settings for samples of 10 bits than for 12 bits.
  if (sensor.bits == 10) {
    ApplySettings(kBayer10ToPixels);
  } else {
    ApplySettings(kBayer12ToPixels);
  }
}

// Sets the words of a descriptor that converts pixels to the image of a camera's sensor.
void DescriptorWriter::SetPixelsToBayer(const BayerTransfer& transfer) {
  const BayerTransfer::Side& pixels = transfer.from;
  SetSource(transfer.source, GetAllRows(pixels));

  // The descriptor has two destinations: the even rows (0, 2, 4, ...) of the sensor's image, and
  // the odd rows.
  const BayerTransfer::Side& sensor = transfer.to;
  const Place evenRows = transfer.destination, oddRows = transfer.destination + sensor.rowStride;
  const Walk everySecondRow = GetEverySecondRow(sensor);
  SetDestination(evenRows, everySecondRow, kFirstStream);
  SetDestination(oddRows, everySecondRow, kSecondStream);
  Word(kStreams) = kTwoDestinations;
  // Only this direction needs a channel pattern. SetBayerToPixels() leaves the word at 0.
  Word(kChannelPattern) = kPlanePattern;

  // The engine needs other settings for samples of 10 bits than for 12 bits.
  if (sensor.bits == 10) {
    ApplySettings(kPixelsToBayer10);
  } else {
    ApplySettings(kPixelsToBayer12);
  }
}

}  // namespace quiren::edma::V3_0
