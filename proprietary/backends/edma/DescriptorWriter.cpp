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

// A stream has nine words:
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
  const uint32_t addressWord = stream + side;
  if (place.object != 0) {
    bindings.Add((begin_ + addressWord) * sizeof(uint32_t), place.object, dla::Binding::k32Bits,
                 place.offset);
  }
  Word(addressWord) = place.offset;
  Word(stream + 2 + side) = walk.rowStride;
  Word(stream + 4 + side) = walk.planeStride;
  uint32_t countWord = stream + 6;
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
      SetSource(change.source, from, kSecondStream);
      SetSource(change.secondPlane,
                {from.bytes, from.rows / 2, 1, from.rowStride, from.planeStride / 2});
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

bool DescriptorWriter::Add(const BlockTransfer& transfer, uint32_t job) {
  switch (transfer.kind) {
    case BlockTransfer::Kind::kDepthToSpace:
      return AddDepthToSpace(transfer, job);
    case BlockTransfer::Kind::kSpaceToDepth:
      AddSpaceToDepth(transfer, job);
      break;
    case BlockTransfer::Kind::kRowByRow:
      AddRowByRow(transfer, job);
      break;
  }
  return true;
}

// Each row of the source becomes two rows, which the two streams write.
bool DescriptorWriter::AddDepthToSpace(const BlockTransfer& transfer, uint32_t job) {
  if (transfer.blockSize >= 3) {
    return Refuse("edma_D2SFast", "edma_D2SFast, not spport block sz = {}", transfer.blockSize);
  }
  Begin(kExtended, job);
  const uint32_t sourceRowSize = transfer.columns * transfer.channels * transfer.elementSize;
  const Walk everySecondRow{sourceRowSize / transfer.blockSize, transfer.rows, 1, sourceRowSize, 0};
  SetSource(transfer.source, {sourceRowSize, transfer.rows, 1, sourceRowSize, 0});
  SetDestination(transfer.destination, everySecondRow);
  SetDestination(transfer.destination + everySecondRow.bytes, everySecondRow, kSecondStream);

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

// Two rows of the source become one row. Each stream reads one of them.
void DescriptorWriter::AddSpaceToDepth(const BlockTransfer& transfer, uint32_t job) {
  Begin(kExtended, job);
  const auto& [kind, source, destination, rows, columns, channels, elementSize, block] = transfer;
  const uint32_t rowSize = columns * channels * elementSize;
  const Walk everySecondRow{rowSize, rows / block, 1, rowSize * block, 0};
  SetSource(source, everySecondRow);
  SetSource(source + rowSize, everySecondRow, kSecondStream);

  // There is no padding between rows, so that several of them can be written as one long row.
  constexpr uint32_t kMaxJoinedRows = 10;
  const bool canJoinRows =
      rows % kMaxJoinedRows == 0 && uint64_t{rowSize} * kMaxJoinedRows <= kMaxCount;
  const uint32_t joinedRows = canJoinRows ? kMaxJoinedRows : 1;
  SetDestination(destination,
                 {rowSize * joinedRows, rows / joinedRows, 1, rowSize * joinedRows, 0});

  const bool isNarrow = columns < 8 && elementSize != 2;
  Word(34) = elementSize == 2 ? 0x60 : 0x30;
  Word(36) = isNarrow ? 0x110011 : 0x330011;
  Word(37) = isNarrow ? 0x30002 : 0x70002;
  Word(38) = kTwoSources;
}

// Each pixel becomes a square of the destination, which the descriptor describes as a plane.
void DescriptorWriter::AddRowByRow(const BlockTransfer& transfer, uint32_t job) {
  const auto& [kind, source, destination, rows, columns, channels, elementSize, block] = transfer;
  const uint32_t pixelSize = channels * elementSize;
  const uint32_t squareRowSize = block * elementSize;
  const uint32_t step = ((squareRowSize - 1) & 15) << 16;
  for (uint32_t row = 0; row < rows; ++row) {
    Begin(kExtended, job);
    SetSource(source + row * columns * pixelSize,
              {pixelSize, columns, 1, pixelSize, columns * pixelSize});
    SetDestination(destination + row * block * columns * squareRowSize,
                   {squareRowSize, block, columns, columns * squareRowSize, squareRowSize});
    Word(36) = step + 1;
    Word(37) = step + 2;
    Word(38) = kOneSourceOneDestination;
  }
}

bool DescriptorWriter::Add(const SemaphoreTransfer& semaphore, uint32_t) {
  // The semaphore to wake is in word 4, the one to wait for in word 5.
  constexpr uint32_t kIsUsed = 0x10000, kIdMask = 31;
  Begin(kSemaphore);
  const bool waits = semaphore.kind == SemaphoreTransfer::Kind::kWait;
  Word(waits ? 5 : 4) = kIsUsed + (semaphore.id & kIdMask);
  Word(6) = waits;
  return true;
}

bool DescriptorWriter::Add(const FrameStrip& strip, uint32_t) {
  // A frame is compressed in blocks, so its extents are rounded up to whole blocks.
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
  const Walk image{FrameStrip::kPixelSize * strip.width, strip.height, 1,
                   FrameStrip::kPixelSize * strip.lineWidth, 0};
  constexpr Walk kFrame{0, 0, 0, 0, 0};  // words 3 to 6 describe it instead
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

bool DescriptorWriter::Add(const BayerTransfer& transfer, uint32_t job) {
  // One side is the sensor's image, whose arrangement of colours is named after Bayer.
  using Side = BayerTransfer::Side;
  const bool fromBayer = transfer.direction == BayerTransfer::Direction::kFromSensor;
  const char* function = fromBayer ? "fillDescBayerToRGGB" : "fillDescRGGBToBayer";
  const Side &from = transfer.from, &to = transfer.to, &bayer = fromBayer ? from : to;
  const auto isValid = [&](const Side& side) {
    return &side == &bayer ? side.bits == 10 || side.bits == 12 : side.bits == 16;
  };
  if (!isValid(from)) return Refuse(function, "Invalid input bits = {}", from.bits);
  if (!isValid(to)) return Refuse(function, "Invalid output bits = {}", to.bits);

  // A row of the sensor has two packed samples for each pixel, a row of the other side four samples
  // of two bytes.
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

  // Each stream has every second row of the sensor.
  Begin(kExtended, job);
  const Walk everySecondRow{getRowSize(bayer), bayer.height / 2, 1, 2 * bayer.rowStride,
                            bayer.planeStride};
  const bool has10Bits = bayer.bits == 10;
  if (fromBayer) {
    SetSource(transfer.source, everySecondRow);
    SetSource(transfer.source + bayer.rowStride, everySecondRow, kSecondStream);
    SetDestination(transfer.destination,
                   {outputRowSize, to.height, 1, to.rowStride, to.planeStride});
    Word(33) = has10Bits ? 0x77 : 0xBB;
    Word(34) = 0x60;
    Word(36) = has10Bits ? 0x440011 : 0x550011;
    Word(37) = 0xF0002;
    Word(38) = kTwoSources;
  } else {
    SetSource(transfer.source, {inputRowSize, from.height, 1, from.rowStride, from.planeStride});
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
