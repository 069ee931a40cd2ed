#include "proprietary/backends/edma/DescriptorWriter.h"

#include "common/Arithmetic.h"

namespace quiren::edma::V3_0 {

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
  // The address of a memory object is only known later. The binding says where it goes.
  if (place.object != 0) {
    bindings.Add((begin_ + addressWord) * sizeof(uint32_t), place.object, dla::Binding::k32Bits,
                 place.offset);
  }
  Word(addressWord) = place.offset;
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
      // The second stream reads the image, which only has the first channel. The first stream reads
      // the other channels from a second plane, which has half as many rows.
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

  // These settings depend on the size of an element and on the number of channels.
  if (transfer.elementSize == 2 || transfer.channels == 16) {
    Word(34) = transfer.elementSize == 2 ? 0x600 : 0x300;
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

  // The output has no padding, so it can be written in rows of any length: as long as those of the
  // source, or ten times as long if that is possible.
  constexpr uint32_t kMaxJoinedRows = 10;
  const bool canJoinRows =
      rows % kMaxJoinedRows == 0 && uint64_t{rowSize} * kMaxJoinedRows <= kMaxCount;
  const uint32_t joinedRows = canJoinRows ? kMaxJoinedRows : 1;
  const uint32_t longRowSize = rowSize * joinedRows;
  SetDestination(destination,
                 {.bytes = longRowSize, .rows = rows / joinedRows, .rowStride = longRowSize});

  const bool isNarrow = columns < 8 && elementSize != 2;
  Word(34) = elementSize == 2 ? 0x60 : 0x30;
  Word(36) = isNarrow ? 0x110011 : 0x330011;
  Word(37) = isNarrow ? 0x30002 : 0x70002;
  Word(38) = kTwoSources;
}

// Appends a descriptor, a command of the copy engine, for each row of the source. It turns each
// pixel of the row into a square with fewer channels. The descriptor describes such a square as a
// plane. What the bits of words 36 and 37 mean isn't known, only which values the engine needs.
void DescriptorWriter::AddRowByRow(const BlockTransfer& transfer, uint32_t job) {
  const auto& [kind, source, destination, rows, columns, channels, elementSize, block] = transfer;
  const uint32_t pixelSize = channels * elementSize, sourceRowSize = columns * pixelSize;
  const uint32_t squareRowSize = block * elementSize;  // one row of a square
  const uint32_t destinationRowSize = columns * squareRowSize;
  const uint32_t rowSizeSetting = ((squareRowSize - 1) & 15) << 16;
  // Each turn writes one descriptor. It reads a row of the source pixel by pixel, and writes each
  // pixel as a square. These squares lie side by side.
  for (uint32_t row = 0; row < rows; ++row) {
    Begin(kExtended, job);
    SetSource(source + row * sourceRowSize, {.bytes = pixelSize,
                                             .rows = columns,
                                             .rowStride = pixelSize,
                                             .planeStride = sourceRowSize});
    SetDestination(destination + row * block * destinationRowSize, {.bytes = squareRowSize,
                                                                    .rows = block,
                                                                    .planes = columns,
                                                                    .rowStride = destinationRowSize,
                                                                    .planeStride = squareRowSize});
    // Two settings also depend on the size of a square's row.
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
// too large. What the bits of words 1 and 16 mean isn't known, only which values the engine needs.
bool DescriptorWriter::Add(const FrameStrip& strip, uint32_t) {
  // A frame is compressed in blocks. So when an image is compressed, extents are rounded up to
  // whole blocks.
  constexpr uint32_t kBlockWidth = 32, kBlockHeight = 8;
  constexpr uint32_t kMaxFrameExtent = 0x7FFF;
  const bool compresses = strip.direction == FrameStrip::Direction::kCompress;
  const auto round = [&](uint32_t extent, uint32_t blockExtent) {
    return compresses ? AlignTo(extent, blockExtent) : extent;
  };
  const uint64_t frameWidth = round(strip.frameWidth, kBlockWidth);
  const uint64_t frameHeight = round(strip.frameHeight, kBlockHeight);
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
  Word(3) = Pair(round(strip.width, kBlockWidth), strip.height);
  Word(4) = Pair(frameWidth, frameHeight);
  Word(5) = Pair(strip.x, strip.y);
  Word(6) = frameWidth * frameHeight / 16;
  Word(16) = 6;
  return true;
}

// Appends a descriptor, a command of the copy engine, that converts the raw image of a camera's
// sensor to pixels, or back. What the bits of words 17 to 37 mean isn't known, only which values
// the engine needs.
bool DescriptorWriter::Add(const BayerTransfer& transfer, uint32_t job) {
  // One of the two images is the sensor's. Its arrangement of colours is named after Bayer.
  using Side = BayerTransfer::Side;
  const bool fromBayer = transfer.direction == BayerTransfer::Direction::kFromSensor;
  const char* function = fromBayer ? "fillDescBayerToRGGB" : "fillDescRGGBToBayer";
  const Side &from = transfer.from, &to = transfer.to, &bayer = fromBayer ? from : to;
  // A sample of the sensor has 10 or 12 bits, one of the other image 16.
  const auto isValid = [&](const Side& side) {
    return &side == &bayer ? side.bits == 10 || side.bits == 12 : side.bits == 16;
  };
  if (!isValid(from)) return Refuse(function, "Invalid input bits = {}", from.bits);
  if (!isValid(to)) return Refuse(function, "Invalid output bits = {}", to.bits);

  // For each pixel, a row of the sensor's image has two packed samples, and a row of the other
  // image four samples of two bytes.
  const auto getRowSize = [&](const Side& side) {
    return &side == &bayer ? side.bits * side.width / 4 : 8 * side.width;
  };
  const uint32_t inputRowSize = getRowSize(from), outputRowSize = getRowSize(to);
  if (inputRowSize > from.rowStride) {
    return Refuse(function, "Invalid input x stride {} > {}", inputRowSize, from.rowStride);
  }
  if (outputRowSize > to.rowStride) {
    return Refuse(function, "Invalid output x stride {} > {}", outputRowSize, to.rowStride);
  }

  // Each of the two streams reads or writes every second row of the sensor's image.
  Begin(kExtended, job);
  const Walk everySecondRow{.bytes = getRowSize(bayer),
                            .rows = bayer.height / 2,
                            .rowStride = 2 * bayer.rowStride,
                            .planeStride = bayer.planeStride};
  const bool has10Bits = bayer.bits == 10;
  if (fromBayer) {
    SetSource(transfer.source, everySecondRow);
    SetSource(transfer.source + bayer.rowStride, everySecondRow, kSecondStream);
    SetDestination(transfer.destination, {.bytes = outputRowSize,
                                          .rows = to.height,
                                          .rowStride = to.rowStride,
                                          .planeStride = to.planeStride});
    Word(33) = has10Bits ? 0x77 : 0xBB;
    Word(34) = 0x60;
    Word(36) = has10Bits ? 0x440011 : 0x550011;
    Word(37) = 0xF0002;
    Word(38) = kTwoSources;
  } else {
    SetSource(transfer.source, {.bytes = inputRowSize,
                                .rows = from.height,
                                .rowStride = from.rowStride,
                                .planeStride = from.planeStride});
    SetDestination(transfer.destination, everySecondRow);
    SetDestination(transfer.destination + bayer.rowStride, everySecondRow, kSecondStream);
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
  return true;
}

}  // namespace quiren::edma::V3_0
