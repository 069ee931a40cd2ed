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

// Returns the side of a square that consists of `pixels` pixels, such as 3 for 9 pixels. Refuses
// the command if there is no such square.
uint32_t GetSideOfSquare(const Command& command, uint32_t pixels) {
  uint32_t side = 1;
  while (side * side < pixels) ++side;
  if (side * side != pixels) command.Refuse(Field::rearranges, "its blocks aren't square");
  return side;
}

// Returns whether Rearrange exchanges columns and channels. Refuses the command if it then also
// asks for another rearrangement, or if the value of the field swapsColumns is unknown.
bool ExchangesColumnsAndChannels(const Command& command) {
  const int64_t swapsColumns = command[Field::swapsColumns];
  if (swapsColumns == 0) return false;
  if (swapsColumns != 1 || command.As<Rearrangement>(Field::rearranges) != Rearrangement::kNone) {
    command.Refuse(Field::swapsColumns, "that is unknown");
  }
  return true;
}

}  // namespace

// Returns the extents that the input of Rearrange must have, so that the result has the extents
// `output`. The required extents can depend on how many batches and channels the input has, so the
// caller passes these two numbers.
Extents GetExtentsToRearrange(const Command& command, uint32_t batches, uint32_t channels,
                              const Extents& output) {
  if (ExchangesColumnsAndChannels(command)) {
    return {output.batches, output.rows, /*columns=*/output.channels, /*channels=*/output.columns};
  }

  // The input has as many rows and columns as the output, unless a case below changes that.
  Extents input = {batches, output.rows, output.columns, channels};
  switch (command.As<Rearrangement>(Field::rearranges)) {
    case Rearrangement::kNone:
      break;
    case Rearrangement::kColumnsIntoChannels: {
      // Neighbouring columns become one. For example, 2 columns with 3 channels each become one
      // column with 6 channels.
      const uint32_t mergedColumns = Divide(command, output.channels, channels);
      input.columns = output.columns * mergedColumns;
      break;
    }
    case Rearrangement::kChannelsIntoPixels: {
      // Each pixel becomes a square of pixels. For example, a pixel with 12 channels becomes 2 x 2
      // pixels with 3 channels each.
      const uint32_t pixelsOfSquare = Divide(command, channels, output.channels);
      const uint32_t side = GetSideOfSquare(command, pixelsOfSquare);
      input.rows = Divide(command, output.rows, side);
      input.columns = Divide(command, output.columns, side);
      break;
    }
    case Rearrangement::kColumnsIntoBatches:
      // The columns are divided among batches. For example, one batch with 8 columns becomes 2
      // batches with 4 columns each.
      if (batches != 1) command.Refuse(Field::rearranges, "there are batches already");
      input.columns = output.columns * output.batches;
      break;
  }
  return input;
}

namespace {

// The position of an element in a tensor.
struct Position {
  uint32_t batch, row, column, channel;
};

// Returns where `rearrangement` moves the element at `from`. `input` and `output` are the extents
// before and afterwards.
Position GetNewPosition(Rearrangement rearrangement, const Extents& input, const Extents& output,
                        Position from) {
  const auto [batch, row, column, channel] = from;
  switch (rearrangement) {
    case Rearrangement::kColumnsIntoChannels: {
      // Several neighbouring columns become one, which has the channels of all of them.
      const uint32_t merged = input.columns / output.columns;
      const uint32_t indexAmongMerged = column % merged;
      return {batch, row, column / merged, indexAmongMerged * input.channels + channel};
    }
    case Rearrangement::kChannelsIntoPixels: {
      // Each pixel becomes a square of pixels, among which its channels are divided.
      const uint32_t side = output.rows / input.rows;
      const uint32_t indexInSquare = channel / output.channels;
      const uint32_t rowInSquare = indexInSquare / side, columnInSquare = indexInSquare % side;
      return {batch, row * side + rowInSquare, column * side + columnInSquare,
              channel % output.channels};
    }
    case Rearrangement::kColumnsIntoBatches:
      // Neighbouring columns go to different batches.
      return {column % output.batches, row, column / output.batches, channel};
    default:  // kNone: the element stays where it is
      return from;
  }
}

Position ExchangeColumnAndChannel(Position from) {
  return {.batch = from.batch, .row = from.row, .column = from.channel, .channel = from.column};
}

}  // namespace

// Copies each element of `input` to its new position.
Tensor Rearrange(const Command& command, const Tensor& input, const Extents& output) {
  const auto rearrangement = command.As<Rearrangement>(Field::rearranges);
  const bool exchangesColumnsAndChannels = ExchangesColumnsAndChannels(command);
  const Extents& extents = input.extents;
  Tensor result(input.type, output);
  const float* value = input.values.data();  // of the current element
  for (uint32_t batch = 0; batch < extents.batches; ++batch) {
    for (uint32_t row = 0; row < extents.rows; ++row) {
      for (uint32_t column = 0; column < extents.columns; ++column) {
        for (uint32_t channel = 0; channel < extents.channels; ++channel) {
          const Position from = {batch, row, column, channel};
          const Position to = exchangesColumnsAndChannels
                                  ? ExchangeColumnAndChannel(from)
                                  : GetNewPosition(rearrangement, extents, output, from);
          const uint64_t pixel =
              (uint64_t{to.batch} * output.rows + to.row) * output.columns + to.column;
          result.GetPixel(pixel)[to.channel] = *value;
          ++value;
        }
      }
    }
  }
  return result;
}

}  // namespace quiren::host::zuna
