// The last stage of ZUNA 1.5 to 2.1, which moves elements from one dimension to another.

#include "host/zuna/Stages.h"

namespace quiren::host::zuna {
namespace {

using zuna1::Rearrangement;

// Returns how many times `part` fits into `whole`. Refuses the command if a rest is left.
uint32_t Divide(const Command& command, uint32_t whole, uint32_t part) {
  if (part == 0 || whole % part != 0) {
    command.Refuse(Field::rearranges, "extents aren't multiples of each other");
  }
  return whole / part;
}

// Returns the side of a square block of `count` pixels.
uint32_t GetSide(const Command& command, uint32_t count) {
  uint32_t side = 1;
  while (side * side < count) ++side;
  if (side * side != count) command.Refuse(Field::rearranges, "its blocks aren't square");
  return side;
}

}  // namespace

// Computes the extents from those of the output, by reversing what Rearrange does.
Extents GetExtentsToRearrange(const Command& command, uint32_t batches, uint32_t channels,
                              const Extents& output) {
  Extents input = {batches, output.rows, output.columns, channels};
  const auto rearrangement = command.As<Rearrangement>(Field::rearranges);
  // The field swapsColumns is 0 or 1, and never set together with another rearrangement.
  const int64_t maxSwapsColumns = rearrangement == Rearrangement::kNone ? 1 : 0;
  if (command[Field::swapsColumns] > maxSwapsColumns) {
    command.Refuse(Field::swapsColumns, "that is unknown");
  }
  switch (rearrangement) {
    case Rearrangement::kNone:
      // If columns and channels change places, the input has a column for each channel of the
      // output.
      if (command[Field::swapsColumns]) input.columns = output.channels;
      break;
    case Rearrangement::kColumnsIntoChannels:
      input.columns *= Divide(command, output.channels, channels);
      break;
    case Rearrangement::kChannelsIntoPixels: {
      const uint32_t block = GetSide(command, Divide(command, channels, output.channels));
      input.rows = Divide(command, output.rows, block);
      input.columns = Divide(command, output.columns, block);
      break;
    }
    case Rearrangement::kColumnsIntoBatches:
      if (batches != 1) command.Refuse(Field::rearranges, "there are batches already");
      input.columns *= output.batches;
      break;
  }
  return input;
}

// Copies each element of `input` to its new place.
Tensor Rearrange(const Command& command, const Tensor& input, const Extents& output) {
  const Extents& from = input.extents;
  // Returns the batch, row, column and channel of the result to which the element in batch `n`, row
  // `r`, column `c` and channel `k` goes.
  const auto getTarget = [&](uint32_t n, uint32_t r, uint32_t c, uint32_t k) -> Extents {
    switch (command.As<Rearrangement>(Field::rearranges)) {
      case Rearrangement::kColumnsIntoChannels: {
        // `block` neighbouring columns become one, with all their channels.
        const uint32_t block = from.columns / output.columns;
        return {n, r, c / block, c % block * from.channels + k};
      }
      case Rearrangement::kChannelsIntoPixels: {
        // The channels of a pixel become a square of `block` * `block` pixels.
        const uint32_t block = output.rows / from.rows, pixel = k / output.channels;
        return {n, r * block + pixel / block, c * block + pixel % block, k % output.channels};
      }
      case Rearrangement::kColumnsIntoBatches:
        // Neighbouring columns go to different batches.
        return {c % output.batches, r, c / output.batches, k};
      default:  // swapsColumns: columns and channels change places
        return {n, r, k, c};
    }
  };

  Tensor result(input.type, output);
  const float* number = input.values.data();
  for (uint32_t n = 0; n < from.batches; ++n) {
    for (uint32_t r = 0; r < from.rows; ++r) {
      for (uint32_t c = 0; c < from.columns; ++c) {
        for (uint32_t k = 0; k < from.channels; ++k) {
          const Extents to = getTarget(n, r, c, k);
          const uint64_t pixel =
              (uint64_t{to.batches} * output.rows + to.rows) * output.columns + to.columns;
          result.values[pixel * output.channels + to.channels] = *number++;
        }
      }
    }
  }
  return result;
}

}  // namespace quiren::host::zuna
