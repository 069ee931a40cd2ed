#pragma once

#include <cstdint>
#include <ostream>

#include "common/StreamFormatter.h"

// The types of layer parameters that are more than a number.

namespace quiren {

struct NNSize {
  uint32_t width = 0, height = 0;
  bool operator==(const NNSize&) const = default;
};

struct NNPadding {
  uint32_t top = 0, right = 0, bottom = 0, left = 0;
  bool IsNonZero() const { return top || right || bottom || left; }
  bool operator==(const NNPadding&) const = default;
};

struct NNSize3D {
  uint32_t depth = 0, height = 0, width = 0;
  bool operator==(const NNSize3D&) const = default;
};

struct NNPadding3D {
  uint32_t front = 0, back = 0, top = 0, right = 0, bottom = 0, left = 0;
  bool operator==(const NNPadding3D&) const = default;
};

// The position of an element in a tensor with the axes N, H, W and C.
struct NNTesseract {
  uint32_t n = 0, h = 0, w = 0, c = 0;
  bool operator==(const NNTesseract&) const = default;
};

// The steps in which a LoadLayer reads a tensor, or a StoreLayer writes one. The names are
// misleading: `width` is the step from row to row, `height` the step from image to image in a
// batch, and `channel` the step from pixel to pixel in a row. For example, if `width` is 2, only
// every second row is read or written. A LoadLayer can also have negative steps: if `width` is -1,
// the rows are read in reverse order.
struct NNMultiplier {
  int32_t width = 1, height = 1, channel = 1;
  bool operator==(const NNMultiplier&) const = default;
};

namespace qir {

// Width, height and channels of the memory that an image takes, padding included. They are at least
// those of the image itself. For the raw data of a camera's sensor, the width is in bytes. For a
// compressed image (AFBC), these are the extents without compression.
struct Pitch {
  uint32_t w = 0, h = 0, c = 0;
  bool operator==(const Pitch&) const = default;
};

// Identifies an input or output of a graph. There are two sorts of links:
//
// - A frontend link is an input or output of the whole network, which the caller sees, or of a
//   graph that an If or While layer runs. `index` is its position there.
// - An internal link connects two of the graphs that a network is split into. It has the bit
//   kSeparator in `linkId`.
struct IOLink {
  static constexpr uint32_t kSeparator = 0x80000000;

  IOLink() = default;
  // `linkId` mustn't contain the bit kSeparator. The constructor adds this bit if `frontend` is
  // false.
  IOLink(uint32_t position, uint32_t linkId, bool frontend);

  // A key holds both numbers of a link, for tables and files.
  static IOLink FromKey(uint64_t key) {
    IOLink link;
    link.index = static_cast<uint32_t>(key);
    link.linkId = static_cast<uint32_t>(key >> 32);
    return link;
  }
  uint64_t GetKey() const { return uint64_t{linkId} << 32 | index; }
  bool IsFrontend() const { return !(linkId & kSeparator); }
  bool operator==(const IOLink&) const = default;

  uint32_t index = 0;
  uint32_t linkId = 0;
};

enum class ActivationMode : uint32_t { kNone, kReLU, kReLU1, kReLU6, kTanh, kSignBit, kSigmoid };
enum class MirrorPadMode : uint32_t { kReflect, kSymmetric };
enum class ResizeMode : uint32_t { kBilinear, kNearest };
enum class AfbcCompressMode : uint32_t { kRGB, kRGBA };
enum class AfbcDecompressMode : uint32_t { kRGB, kRGBA };
enum class BayerToRGBMode : uint32_t { kBayer10, kBayer12 };
enum class RGBToBayerMode : uint32_t { kBayer10, kBayer12 };

// Prints three distances, normally in elements, such as "(H:32, W:8, C:2)". H is the distance from
// one image to the next, W from one row to the next, and C from one pixel to the next. Prints
// "<invalid>" if `w`, `h` and `c` are all 0.
std::ostream& operator<<(std::ostream& os, const Pitch& pitch);
// Prints the number that IOLink::GetKey returns.
std::ostream& operator<<(std::ostream& os, const IOLink& link);

// These print the name of the mode, such as "RELU6", and nothing if the value has no name.
std::ostream& operator<<(std::ostream& os, ActivationMode mode);
std::ostream& operator<<(std::ostream& os, MirrorPadMode mode);
std::ostream& operator<<(std::ostream& os, ResizeMode mode);
std::ostream& operator<<(std::ostream& os, AfbcCompressMode mode);
std::ostream& operator<<(std::ostream& os, AfbcDecompressMode mode);
std::ostream& operator<<(std::ostream& os, BayerToRGBMode mode);
std::ostream& operator<<(std::ostream& os, RGBToBayerMode mode);

}  // namespace qir

std::ostream& operator<<(std::ostream& os, const NNSize& size);          // (W:3, H:2)
std::ostream& operator<<(std::ostream& os, const NNPadding& padding);    // (T:1, R:2, B:3, L:4)
std::ostream& operator<<(std::ostream& os, const NNSize3D& size);        // (D:1, H:2, W:3)
std::ostream& operator<<(std::ostream& os, const NNPadding3D& padding);  // (Front:1, Back:2, T:3, …
std::ostream& operator<<(std::ostream& os, const NNTesseract& offset);   // (N:0, H:1, W:2, C:3)
std::ostream& operator<<(std::ostream& os, const NNMultiplier& factors);  // (W:1, H:2, C:3)

}  // namespace quiren

#define QUIREN_STREAMED(type) \
  template <>                 \
  struct fmt::formatter<type> : quiren::util::StreamFormatter<type> {}
QUIREN_STREAMED(quiren::NNSize);
QUIREN_STREAMED(quiren::NNPadding);
QUIREN_STREAMED(quiren::NNSize3D);
QUIREN_STREAMED(quiren::NNPadding3D);
QUIREN_STREAMED(quiren::NNTesseract);
QUIREN_STREAMED(quiren::NNMultiplier);
QUIREN_STREAMED(quiren::qir::Pitch);
QUIREN_STREAMED(quiren::qir::IOLink);
QUIREN_STREAMED(quiren::qir::ActivationMode);
QUIREN_STREAMED(quiren::qir::MirrorPadMode);
QUIREN_STREAMED(quiren::qir::ResizeMode);
QUIREN_STREAMED(quiren::qir::AfbcCompressMode);
QUIREN_STREAMED(quiren::qir::AfbcDecompressMode);
QUIREN_STREAMED(quiren::qir::BayerToRGBMode);
QUIREN_STREAMED(quiren::qir::RGBToBayerMode);
