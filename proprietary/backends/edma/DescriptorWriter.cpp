#include "proprietary/backends/edma/DescriptorWriter.h"

#include "common/Arithmetic.h"

namespace quiren::edma::V3_0 {
namespace {

// A space-to-depth descriptor writes the destination, which has no padding, in rows of any length.
// Returns how many times as long as a row of the source they are: ten times if that is possible,
// otherwise once. `rows` and `rowSize` are the number and the size of the source's rows.
uint32_t CountJoinedRows(uint32_t rows, uint32_t rowSize) {
  constexpr uint32_t kMaxJoinedRows = 10;
  const uint64_t longRowSize = uint64_t{rowSize} * kMaxJoinedRows;
  const bool canJoinRows = rows % kMaxJoinedRows == 0 && longRowSize <= kMaxCount;
  return canJoinRows ? kMaxJoinedRows : 1;
}

// Returns whether a sample of a camera's sensor can have this many bits.
bool IsSensorSample(uint32_t bits) { return bits == 10 || bits == 12; }

// Return the size of a row in bytes. For each pixel, a row of the sensor's image has two packed
// samples, and a row of the other image has four samples of two bytes.
uint32_t GetSensorRowSize(const BayerTransfer::Side& sensor) {
  return sensor.bits * sensor.width / 4;
}
uint32_t GetPixelRowSize(const BayerTransfer::Side& pixels) { return 8 * pixels.width; }

// Returns how a stream goes through every second row of the sensor's image.
Walk GetEverySecondRow(const BayerTransfer::Side& sensor) {
  return {.bytes = GetSensorRowSize(sensor),
          .rows = sensor.height / 2,
          .rowStride = 2 * sensor.rowStride,
          .planeStride = sensor.planeStride};
}

Walk GetAllPixels(const BayerTransfer::Side& pixels) {
  return {.bytes = GetPixelRowSize(pixels),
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

  // The upper and the lower halves of words 6 to 8 have the counts of the two sides.
  uint32_t countWord = stream + kCounts;
  for (const uint32_t count : {walk.bytes, walk.rows, walk.planes}) {
    Word(countWord++) |= count << 16 * side;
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
// many channels its pixels have in memory. Each kind of change needs a kind of descriptor of its
// own. What the bits of most words mean isn't known, only which values the engine needs.
bool DescriptorWriter::Add(const ChannelChange& change, uint32_t job) {
  const Walk& from = change.from;
  switch (change.kind) {
    case ChannelChange::Kind::kThreeToFour:
      Begin(kPattern, job);
      Word(1) = 7;
      Word(2) = kPixelPattern;
      SetSource(change.source, from);
      break;
    case ChannelChange::Kind::kOneToFour:
      Begin(kPlanes, job);
      Word(1) = 8;
      Word(2) = kPlanePattern;
      Word(17) = 0x400;
      Word(19) = 0x4000000;
      Word(22) = 0x400;
      // The engine takes the first channel from one plane, and the other three from a second plane
      // with half as many rows. The second stream must read the plane with the first channel, which
      // is the image, and the first stream must read the other plane.
      SetSource(change.source, from, kSecondStream);
      SetSource(change.secondPlane, {.bytes = from.bytes,
                                     .rows = from.rows / 2,
                                     .rowStride = from.rowStride,
                                     .planeStride = from.planeStride / 2});
      break;
    case ChannelChange::Kind::kFourToThree:
      Begin(kExtended, job);
      Word(34) = 0x600000;
      Word(36) = 0xF0001;
      Word(37) = 0xB0002;
      Word(38) = kOneSourceOneDestination;
      SetSource(change.source, from);
      break;
  }
  SetDestination(change.destination, change.to);
  return true;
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
// pixels with fewer channels. So each row of the source becomes two rows, one for each of the
// descriptor's two streams. What the bits of words 32 to 37 mean isn't known, only which values the
// engine needs.
bool DescriptorWriter::AddDepthToSpace(const BlockTransfer& transfer, uint32_t job) {
  if (transfer.blockSize >= 3) {
    return Refuse("edma_D2SFast", "edma_D2SFast, not spport block sz = {}", transfer.blockSize);
  }
  Begin(kExtended, job);
  const uint32_t sourceRowSize = transfer.columns * transfer.channels * transfer.elementSize;
  const uint32_t rowSize = sourceRowSize / transfer.blockSize;  // of the destination
  SetSource(transfer.source,
            {.bytes = sourceRowSize, .rows = transfer.rows, .rowStride = sourceRowSize});
  // Each stream writes every second row of the destination. Two such rows are as long as one row of
  // the source, so that is the distance from one to the next.
  const Walk everySecondRow{.bytes = rowSize, .rows = transfer.rows, .rowStride = sourceRowSize};
  SetDestination(transfer.destination, everySecondRow);
  SetDestination(transfer.destination + rowSize, everySecondRow, kSecondStream);

  // The settings differ for elements of two bytes, for 16 channels of one byte, and for all others.
  if (transfer.elementSize == 2) {
    Word(34) = 0x600;
    Word(36) = 0xF0001;
    Word(37) = 0x770022;
  } else if (transfer.channels == 16) {
    Word(34) = 0x300;
    Word(36) = 0xF0001;
    Word(37) = 0x770022;
  } else {
    Word(32) = 0x110000;
    Word(33) = 1;
    Word(34) = 0x400;
    Word(36) = 0xB0001;
    Word(37) = 0x550022;
  }
  Word(38) = kTwoDestinations;
  return true;
}

// Appends a descriptor, a command of the copy engine, that turns each square of 2 x 2 pixels into
// one pixel with more channels. So two rows of the source become one row, and each of the
// descriptor's two streams reads one of them. What the bits of words 34 to 37 mean isn't known,
// only which values the engine needs.
void DescriptorWriter::AddSpaceToDepth(const BlockTransfer& transfer, uint32_t job) {
  Begin(kExtended, job);
  const auto& [kind, source, destination, rows, columns, channels, elementSize, block] = transfer;
  const uint32_t rowSize = columns * channels * elementSize;
  // Each stream reads every second row of the source.
  const Walk everySecondRow{.bytes = rowSize, .rows = rows / block, .rowStride = rowSize * block};
  SetSource(source, everySecondRow);
  SetSource(source + rowSize, everySecondRow, kSecondStream);

  // There is no padding between the rows of the destination. So they can be described as rows of
  // another length, and the same bytes are written.
  const uint32_t joinedRows = CountJoinedRows(rows, rowSize);
  const uint32_t longRowSize = rowSize * joinedRows;
  SetDestination(destination,
                 {.bytes = longRowSize, .rows = rows / joinedRows, .rowStride = longRowSize});

  // The settings depend on the size of an element and on the width of the source.
  const bool isNarrow = columns < 8 && elementSize != 2;
  Word(34) = elementSize == 2 ? 0x60 : 0x30;
  Word(36) = isNarrow ? 0x110011 : 0x330011;
  Word(37) = isNarrow ? 0x30002 : 0x70002;
  Word(38) = kTwoSources;
}

// Appends a descriptor, a command of the copy engine, for each row of the source. It turns each
// pixel of the row into a square of `blockSize` x `blockSize` pixels with one channel. What the
// bits of words 36 and 37 mean isn't known, only which values the engine needs.
void DescriptorWriter::AddRowByRow(const BlockTransfer& transfer, uint32_t job) {
  const uint32_t columns = transfer.columns, blockSize = transfer.blockSize;
  const uint32_t pixelSize = transfer.channels * transfer.elementSize;  // of the source
  const uint32_t sourceRowSize = columns * pixelSize;
  // The squares lie side by side in the destination. Their pixels have a single element.
  const uint32_t squareRowSize = blockSize * transfer.elementSize;
  const uint32_t destinationRowSize = columns * squareRowSize;
  // Words 36 and 37 contain the last four bits of the square's row size minus 1.
  const uint32_t rowSizeSetting = ((squareRowSize - 1) & 15) << 16;

  for (uint32_t row = 0; row < transfer.rows; ++row) {
    Begin(kExtended, job);
    // Read pixel by pixel: for the engine, each pixel is a row.
    SetSource(transfer.source + row * sourceRowSize, {.bytes = pixelSize,
                                                      .rows = columns,
                                                      .rowStride = pixelSize,
                                                      .planeStride = sourceRowSize});
    // Write square by square: for the engine, each square is a plane.
    SetDestination(transfer.destination + row * blockSize * destinationRowSize,
                   {.bytes = squareRowSize,
                    .rows = blockSize,
                    .planes = columns,
                    .rowStride = destinationRowSize,
                    .planeStride = squareRowSize});
    Word(36) = rowSizeSetting + 1;
    Word(37) = rowSizeSetting + 2;
    Word(38) = kOneSourceOneDestination;
  }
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
// too large. What words 6 and 16 and the bits of word 1 mean isn't known, only which values the
// engine needs.
bool DescriptorWriter::Add(const FrameStrip& strip, uint32_t) {
  constexpr uint32_t kMaxFrameExtent = 0x7FFF;
  // To compress, the engine needs the widths of the frame and the strip rounded up to a multiple of
  // 32, and the height of the frame to a multiple of 8. To decompress, it needs them as they are.
  const bool compresses = strip.direction == FrameStrip::Direction::kCompress;
  const uint32_t widthAlignment = compresses ? 32 : 1, heightAlignment = compresses ? 8 : 1;
  const uint64_t frameWidth = AlignTo(strip.frameWidth, widthAlignment);
  const uint64_t frameHeight = AlignTo(strip.frameHeight, heightAlignment);
  if (frameWidth > kMaxFrameExtent || frameHeight > kMaxFrameExtent) {
    return Refuse("fillDescZFBC", "frames of {} x {} pixels are too large", strip.frameWidth,
                  strip.frameHeight);
  }

  Begin(kPlanes);
  // The uncompressed image is described by its rows in memory, the frame by words 3 to 6.
  const Walk image{.bytes = FrameStrip::kPixelSize * strip.width,
                   .rows = strip.height,
                   .rowStride = FrameStrip::kPixelSize * strip.lineWidth};
  constexpr Walk kFrame{.rows = 0, .planes = 0};  // words 3 to 6 describe it instead
  SetSource(strip.source, compresses ? image : kFrame);
  SetDestination(strip.destination, compresses ? kFrame : image);
  Word(1) = compresses ? 0x1F : 0x26;
  Word(2) = kPixelPattern;
  Word(3) = Pair(AlignTo(strip.width, widthAlignment), strip.height);
  Word(4) = Pair(frameWidth, frameHeight);
  Word(5) = Pair(strip.x, strip.y);
  Word(6) = frameWidth * frameHeight / 16;
  Word(16) = 6;
  return true;
}

// Appends a descriptor, a command of the copy engine, that converts the raw image of a camera's
// sensor to pixels, or back. The sensor's image is called a Bayer image, after its arrangement of
// colours. Prints the reason and returns false if the transfer is invalid.
bool DescriptorWriter::Add(const BayerTransfer& transfer, uint32_t job) {
  const bool fromSensor = transfer.direction == BayerTransfer::Direction::kFromSensor;
  const char* function = fromSensor ? "fillDescBayerToRGGB" : "fillDescRGGBToBayer";
  const BayerTransfer::Side &from = transfer.from, &to = transfer.to;

  // A sample of the sensor has 10 or 12 bits, one of the other image 16.
  const bool hasValidInput = fromSensor ? IsSensorSample(from.bits) : from.bits == 16;
  const bool hasValidOutput = fromSensor ? to.bits == 16 : IsSensorSample(to.bits);
  if (!hasValidInput) return Refuse(function, "Invalid input bits = {}", from.bits);
  if (!hasValidOutput) return Refuse(function, "Invalid output bits = {}", to.bits);

  // The rows must fit the distance from one to the next.
  const uint32_t inputRowSize = fromSensor ? GetSensorRowSize(from) : GetPixelRowSize(from);
  const uint32_t outputRowSize = fromSensor ? GetPixelRowSize(to) : GetSensorRowSize(to);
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

// Sets the words of a descriptor that converts the image of a camera's sensor to pixels. Each of
// its two streams reads every second row of the sensor's image. What the bits of words 33 to 37
// mean isn't known, only which values the engine needs.
void DescriptorWriter::SetBayerToPixels(const BayerTransfer& transfer) {
  const BayerTransfer::Side& sensor = transfer.from;
  SetSource(transfer.source, GetEverySecondRow(sensor));
  SetSource(transfer.source + sensor.rowStride, GetEverySecondRow(sensor), kSecondStream);
  SetDestination(transfer.destination, GetAllPixels(transfer.to));

  const bool has10Bits = sensor.bits == 10;
  Word(33) = has10Bits ? 0x77 : 0xBB;
  Word(34) = 0x60;
  Word(36) = has10Bits ? 0x440011 : 0x550011;
  Word(37) = 0xF0002;
  Word(38) = kTwoSources;
}

// Sets the words of a descriptor that converts pixels to the image of a camera's sensor. Each of
// its two streams writes every second row of the sensor's image. What the bits of words 17 to 37
// mean isn't known, only which values the engine needs.
void DescriptorWriter::SetPixelsToBayer(const BayerTransfer& transfer) {
  const BayerTransfer::Side& sensor = transfer.to;
  SetSource(transfer.source, GetAllPixels(transfer.from));
  SetDestination(transfer.destination, GetEverySecondRow(sensor));
  SetDestination(transfer.destination + sensor.rowStride, GetEverySecondRow(sensor), kSecondStream);

  const bool has10Bits = sensor.bits == 10;
  Word(2) = kPlanePattern;
  Word(17) = 0x400;
  Word(19) = 0x4000000;
  Word(21) = 0x400;
  Word(32) = has10Bits ? 0x220000 : 0x440000;
  Word(34) = 0x600;
  Word(36) = 0xF0001;
  Word(37) = has10Bits ? 0x440022 : 0x550022;
  Word(38) = kTwoDestinations;
}

}  // namespace quiren::edma::V3_0
