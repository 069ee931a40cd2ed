#include <fmt/core.h>

#include <algorithm>

#include "host/edma/Descriptors.h"

namespace quiren::host::edma {
namespace {

using edma2::Field;
using enum Field;

constexpr struct {
  edma2::Format from, to;
  const Format* format;
} kFormats[] = {
    {edma2::Format::kBytes, edma2::Format::kBytes, &kCopy},
    {edma2::Format::kFloat32, edma2::Format::kFloat16, &kFloat32ToFloat16},
    {edma2::Format::kFloat16, edma2::Format::kFloat32, &kFloat16ToFloat32},
    {edma2::Format::kThreeBytes, edma2::Format::kFourBytes, &kThreeToFourBytes},
    {edma2::Format::kPlanes, edma2::Format::kFourBytes, &kPairsAndSinglesToFour},
    {edma2::Format::kFourBytes, edma2::Format::kPlanes, &kFirstOfFour},
};

// Refuses a descriptor if a bit in its words 1 and 17 is set that belongs to none of the four
// fields below. Such a bit could ask for something that this simulator doesn't do.
void CheckWords(const edma2::Descriptor& descriptor) {
  edma2::Descriptor known;  // a copy that only has these fields
  for (const Field field : {DespSrcZSizeM1, DespId, DespInFormat, DespOutFormat}) {
    (void)known.Set(field, descriptor.Get(field));
  }
  for (const size_t i : {1, 17}) {
    if (descriptor.words[i] != known.words[i]) {
      Refuse(fmt::format("word {} is {:#x}", i, descriptor.words[i]));
    }
  }
}

}  // namespace

void Execute(const edma2::Descriptor& descriptor, Mover& mover) {
  CheckWords(descriptor);
  const auto get = [&](Field field) { return descriptor.Get(field); };
  const auto getWalk = [&](Field address, Field x, Field y, Field rowDistance,
                           Field planeDistance) -> Walk {
    return {get(address),
            get(x) + 1,
            get(y) + 1,
            get(DespSrcZSizeM1) + 1,
            static_cast<int32_t>(get(rowDistance)),
            static_cast<int32_t>(get(planeDistance))};
  };

  const Walk from =
      getWalk(DespSrcAddr0, DespSrcXSizeM1, DespSrcYSizeM1, DespSrcXStride0, DespSrcYStride0);
  const Walk to =
      getWalk(DespDstAddr0, DespDstXSizeM1, DespDstYSizeM1, DespDstXStride0, DespDstYStride0);

  const auto found = std::ranges::find_if(kFormats, [&](const auto& entry) {
    return static_cast<uint32_t>(entry.from) == get(DespInFormat) &&
           static_cast<uint32_t>(entry.to) == get(DespOutFormat);
  });
  if (found == std::end(kFormats)) {
    Refuse(fmt::format("formats {} and {} are unknown", get(DespInFormat), get(DespOutFormat)));
  }

  if (found->from == edma2::Format::kPlanes) {
    // The source is an image in two planes: `from` has a byte for each pixel, and `pairs` has two
    // bytes for each square of 2 x 2 pixels. The descriptor only has the extents of `from`. A row
    // of `pairs` has as many bytes, but there are half as many rows.
    Walk pairs =
        getWalk(DespSrcAddr1, DespSrcXSizeM1, DespSrcYSizeM1, DespSrcXStride1, DespSrcYStride1);
    pairs.y /= 2;
    CheckPlanes(from, pairs);
    mover.Move(*found->format, {RepeatRows(pairs), from}, {to});
  } else if (found->to == edma2::Format::kPlanes) {
    // The destination is an image in two planes. First write `to`, which has a byte for each pixel,
    // and then `pairs`, which has two bytes for each square of 2 x 2 pixels.
    Walk pairs =
        getWalk(DespDstAddr1, DespDstXSizeM1, DespDstYSizeM1, DespDstXStride1, DespDstYStride1);
    pairs.y /= 2;
    CheckPlanes(to, pairs);
    mover.Move(*found->format, {from}, {to});
    Walk everySecondRow = from;
    everySecondRow.y /= 2;
    everySecondRow.rowDistance *= 2;
    mover.Move(kMiddleOfFour, {everySecondRow}, {pairs});
  } else {
    mover.Move(*found->format, {from}, {to});
  }
}

}  // namespace quiren::host::edma
