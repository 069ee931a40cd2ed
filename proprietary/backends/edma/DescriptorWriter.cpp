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

// Extents share their words with those of the other side.
void DescriptorWriter::SetSide(uint32_t stream, uint32_t side, const Place& place,
                               const Walk& walk) {
  const uint32_t address = stream + side;
  if (place.object != 0) {
    bindings.Add((begin_ + address) * sizeof(uint32_t), place.object, dla::Binding::k32Bits,
                 place.offset);
  }
  Word(address) = place.offset;
  Word(stream + 2 + side) = walk.rowStride;
  Word(stream + 4 + side) = walk.planeStride;
  uint32_t extent = stream + 6;
  for (const uint32_t count : {walk.bytes, walk.rows, walk.planes}) {
    Word(extent++) |= count << 16 * side;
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
      SetSource(change.source, from, kSecond);
      SetSource(change.secondPlane,
                {from.bytes, from.rows / 2, 1, from.rowStride, from.planeStride / 2});
      break;
    case ChannelChange::Kind::kFourToThree:
      Begin(kExtended, job);
      Word(34) = 0x600000;
      Word(36) = 0xF0001;
      Word(37) = 0xB0002;
      Word(38) = kCopyAll;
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

// Each row becomes two, which are written in turn.
bool DescriptorWriter::AddDepthToSpace(const BlockTransfer& transfer, uint32_t job) {
  if (transfer.blockSize >= 3) {
    return Refuse("edma_D2SFast", "edma_D2SFast, not spport block sz = {}", transfer.blockSize);
  }
  Begin(kExtended, job);
  const uint32_t row = transfer.columns * transfer.channels * transfer.elementSize;
  const Walk half{row / transfer.blockSize, transfer.rows, 1, row, 0};
  SetSource(transfer.source, {row, transfer.rows, 1, row, 0});
  SetDestination(transfer.destination, half);
  SetDestination(transfer.destination + half.bytes, half, kSecond);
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
  Word(38) = 0x31000021;
  return true;
}

// Two rows are read in turn.
void DescriptorWriter::AddSpaceToDepth(const BlockTransfer& transfer, uint32_t job) {
  Begin(kExtended, job);
  const auto& [kind, source, destination, rows, columns, channels, elementSize, block] = transfer;
  const uint32_t row = columns * channels * elementSize;
  const uint32_t together = rows % 10 == 0 && uint64_t{row} * 10 <= kMaxCount ? 10 : 1;
  const Walk half{row, rows / block, 1, row * block, 0};
  SetSource(source, half);
  SetSource(source + row, half, kSecond);
  SetDestination(destination, {row * together, rows / together, 1, row * together, 0});
  const bool isNarrow = columns < 8 && elementSize != 2;
  Word(34) = elementSize == 2 ? 0x60 : 0x30;
  Word(36) = isNarrow ? 0x110011 : 0x330011;
  Word(37) = isNarrow ? 0x30002 : 0x70002;
  Word(38) = 0x13000012;
}

// Every pixel becomes a plane: a square of the picture.
void DescriptorWriter::AddRowByRow(const BlockTransfer& transfer, uint32_t job) {
  const auto& [kind, source, destination, rows, columns, channels, elementSize, block] = transfer;
  const uint32_t pixel = channels * elementSize, square = block * elementSize;
  const uint32_t step = ((square - 1) & 15) << 16;
  for (uint32_t row = 0; row < rows; ++row) {
    Begin(kExtended, job);
    SetSource(source + row * columns * pixel, {pixel, columns, 1, pixel, columns * pixel});
    SetDestination(destination + row * block * columns * square,
                   {square, block, columns, columns * square, square});
    Word(36) = step + 1;
    Word(37) = step + 2;
    Word(38) = kCopyAll;
  }
}

bool DescriptorWriter::Add(const SemaphoreTransfer& semaphore, uint32_t) {
  Begin(kSemaphore);
  const bool waits = semaphore.kind == SemaphoreTransfer::Kind::kWait;
  Word(waits ? 5 : 4) = 0x10000 + (semaphore.id & 31);
  Word(6) = waits;
  return true;
}

bool DescriptorWriter::Add(const FrameStrip& strip, uint32_t) {
  constexpr uint32_t kMaxFrameExtent = 0x7FFF;
  const bool compresses = strip.direction == FrameStrip::Direction::kCompress;
  const auto round = [&](uint32_t extent, uint32_t unit) {
    return compresses ? AlignTo(extent, unit) : extent;
  };
  const uint64_t frameWidth = round(strip.frameWidth, 32),
                 frameHeight = round(strip.frameHeight, 8);
  if (frameWidth > kMaxFrameExtent || frameHeight > kMaxFrameExtent) {
    return Refuse("fillDescZFBC", "frames of {} x {} pixels are too large", strip.frameWidth,
                  strip.frameHeight);
  }
  Begin(kPlanes);
  const Walk picture{4 * strip.width, strip.height, 1, 4 * strip.lineWidth, 0},
      frame{0, 0, 0, 0, 0};
  SetSource(strip.source, compresses ? picture : frame);
  SetDestination(strip.destination, compresses ? frame : picture);
  Word(1) = compresses ? 0x1F : 0x26;
  Word(2) = kPixelPattern;
  Word(3) = Pair(round(strip.width, 32), strip.height);
  Word(4) = Pair(frameWidth, frameHeight);
  Word(5) = Pair(strip.x, strip.y);
  Word(6) = frameWidth * frameHeight / 16;
  Word(16) = 6;
  return true;
}

bool DescriptorWriter::Add(const BayerTransfer& transfer, uint32_t job) {
  using Side = BayerTransfer::Side;
  const bool fromBayer = transfer.direction == BayerTransfer::Direction::kFromSensor;
  const char* function = fromBayer ? "fillDescBayerToRGGB" : "fillDescRGGBToBayer";
  const Side &from = transfer.from, &to = transfer.to, &bayer = fromBayer ? from : to;
  const auto isValid = [&](const Side& side) {
    return &side == &bayer ? side.bits == 10 || side.bits == 12 : side.bits == 16;
  };
  if (!isValid(from)) return Refuse(function, "Invalid input bits = {}", from.bits);
  if (!isValid(to)) return Refuse(function, "Invalid output bits = {}", to.bits);
  // The sensor has two samples for each pixel of a row.
  const auto getRowSize = [&](const Side& side) {
    return &side == &bayer ? side.bits * side.width / 4 : 8 * side.width;
  };
  const uint32_t input = getRowSize(from), output = getRowSize(to);
  if (input > from.rowStride) {
    return Refuse(function, "Invalid input x stride {} > {}", input, from.rowStride);
  }
  if (output > to.rowStride) {
    return Refuse(function, "Invalid output x stride {} > {}", output, to.rowStride);
  }

  Begin(kExtended, job);
  const Walk everySecondRow{getRowSize(bayer), bayer.height / 2, 1, 2 * bayer.rowStride,
                            bayer.planeStride};
  const bool has10Bits = bayer.bits == 10;
  if (fromBayer) {
    SetSource(transfer.source, everySecondRow);
    SetSource(transfer.source + bayer.rowStride, everySecondRow, kSecond);
    SetDestination(transfer.destination, {output, to.height, 1, to.rowStride, to.planeStride});
    Word(33) = has10Bits ? 0x77 : 0xBB;
    Word(34) = 0x60;
    Word(36) = has10Bits ? 0x440011 : 0x550011;
    Word(37) = 0xF0002;
    Word(38) = 0x13000012;
  } else {
    SetSource(transfer.source, {input, from.height, 1, from.rowStride, from.planeStride});
    SetDestination(transfer.destination, everySecondRow);
    SetDestination(transfer.destination + bayer.rowStride, everySecondRow, kSecond);
    Word(2) = kPlanePattern;
    Word(17) = 0x400;
    Word(19) = 0x4000000;
    Word(21) = 0x400;
    Word(32) = has10Bits ? 0x220000 : 0x440000;
    Word(34) = 0x600;
    Word(36) = 0xF0001;
    Word(37) = has10Bits ? 0x440022 : 0x550022;
    Word(38) = 0x31000021;
  }
  return true;
}

}  // namespace quiren::edma::V3_0
