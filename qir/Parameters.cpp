/*
 * Prints layer parameters as short text and builds the links between graphs. Sizes, paddings and
 * steps become labelled numbers in parentheses. The modes go through PrintName, which uses the
 * value as an index, so each list of names must keep the order of its enumeration.
 */
#include "qir/Parameters.h"

#include "common/Log.h"

namespace quiren {
namespace {

// Prints the name of an enumeration's value. `names` has one for each value from 0 on.
template <typename Mode, size_t count>
std::ostream& PrintName(std::ostream& os, Mode mode, const char* const (&names)[count]) {
  const auto i = static_cast<uint32_t>(mode);
  // `count` is deduced from the list, so a value past its end prints nothing instead of reading
  // beyond the array. ResizeMode has two names, so 2 is the first value without one.
  return i < count ? os << names[i] : os;
}

}  // namespace

std::ostream& operator<<(std::ostream& os, const NNSize& size) {
  return os << "(W:" << size.width << ", H:" << size.height << ")";
}
std::ostream& operator<<(std::ostream& os, const NNPadding& padding) {
  return os << "(T:" << padding.top << ", R:" << padding.right << ", B:" << padding.bottom
            << ", L:" << padding.left << ")";
}
std::ostream& operator<<(std::ostream& os, const NNSize3D& size) {
  return os << "(D:" << size.depth << ", H:" << size.height << ", W:" << size.width << ")";
}
std::ostream& operator<<(std::ostream& os, const NNPadding3D& padding) {
  return os << "(Front:" << padding.front << ", Back:" << padding.back << ", T:" << padding.top
            << ", R:" << padding.right << ", B:" << padding.bottom << ", L:" << padding.left << ")";
}
std::ostream& operator<<(std::ostream& os, const NNTesseract& offset) {
  return os << "(N:" << offset.n << ", H:" << offset.h << ", W:" << offset.w << ", C:" << offset.c
            << ")";
}
std::ostream& operator<<(std::ostream& os, const NNMultiplier& factors) {
  return os << "(W:" << factors.width << ", H:" << factors.height << ", C:" << factors.channel
            << ")";
}

namespace qir {

IOLink::IOLink(uint32_t position, uint32_t linkId, bool frontend) : index(position) {
  // IsFrontend tests the top bit, so an ID that already had it would turn a frontend link into an
  // internal one. ID 5 stays 5 for a frontend link and becomes 0x80000005 for an internal one.
  QUIREN_CHECK_LT(linkId, kSeparator);
  this->linkId = frontend ? linkId : linkId | kSeparator;
}

std::ostream& operator<<(std::ostream& os, const Pitch& pitch) {
  if (pitch == Pitch{}) return os << "<invalid>";
  // The extents are multiplied up from the channels. With w = 4, h = 4 and c = 2, a pixel takes 2
  // elements, a row 4 * 2 = 8 and an image 4 * 4 * 2 = 32.
  return os << "(H:" << pitch.w * pitch.h * pitch.c << ", W:" << pitch.w * pitch.c
            << ", C:" << pitch.c << ")";
}
std::ostream& operator<<(std::ostream& os, const IOLink& link) { return os << link.GetKey(); }

std::ostream& operator<<(std::ostream& os, ActivationMode mode) {
  return PrintName(os, mode, {"NONE", "RELU", "RELU1", "RELU6", "TANH", "SIGNBIT", "SIGMOID"});
}
std::ostream& operator<<(std::ostream& os, MirrorPadMode mode) {
  return PrintName(os, mode, {"REFLECT", "SYMMETRIC"});
}
std::ostream& operator<<(std::ostream& os, ResizeMode mode) {
  return PrintName(os, mode, {"BILINEAR", "NEAREST"});
}
std::ostream& operator<<(std::ostream& os, AfbcCompressMode mode) {
  return PrintName(os, mode, {"RGB2ZFBC", "RGBA2ZFBC"});
}
std::ostream& operator<<(std::ostream& os, AfbcDecompressMode mode) {
  return PrintName(os, mode, {"ZFBC2RGB", "ZFBC2RGBA"});
}
std::ostream& operator<<(std::ostream& os, BayerToRGBMode mode) {
  return PrintName(os, mode, {"BAYER_10_TO_RGGB_16", "BAYER_12_TO_RGGB_16"});
}
std::ostream& operator<<(std::ostream& os, RGBToBayerMode mode) {
  return PrintName(os, mode, {"RGGB_16_TO_BAYER_10", "RGGB_16_TO_BAYER_12"});
}

}  // namespace qir
}  // namespace quiren
