#pragma once

#include <array>
#include <cstdint>
#include <span>

namespace quiren::compiler {

// What a layer does when the accelerator runs it in one go with its neighbours.
enum class FusionStage : uint8_t {
  kNone = 0,
  kCw = 1,    // channel-wise arithmetic
  kConv = 2,  // convolution, transposed convolution, fully connected
  kEw = 5,    // element-wise arithmetic
  kUn = 6,    // abs, neg, square
  kAct = 7,   // activation without parameters of its own
  kPRelu = 8,
  kPool = 10,  // two-dimensional pooling
  kResize = 12,
};

// The stages of two to four layers that follow one another, first layer first.
using FusionPattern = std::array<FusionStage, 4>;

namespace fusion_internal {

using enum FusionStage;

// Each generation runs all that the one before it could. Where several patterns fit, the first
// counts.
// clang-format off
inline constexpr FusionPattern kPatterns[] = {
    {kConv, kCw}, {kConv, kUn}, {kConv, kAct}, {kConv, kPRelu}, {kConv, kPool}, {kEw, kPool},
    {kUn, kPool}, {kCw, kPool}, {kEw, kAct}, {kCw, kAct}, {kUn, kAct}, {kCw, kPRelu}, {kUn, kPRelu},
    {kAct, kCw}, {kAct, kUn}, {kPRelu, kCw}, {kPRelu, kUn}, {kAct, kPool}, {kPRelu, kPool},
    {kPool, kCw}, {kPool, kUn}, {kPool, kAct}, {kPool, kPRelu}, {kResize, kCw}, {kResize, kUn},
    {kResize, kAct}, {kResize, kPRelu},
    {kConv, kCw, kAct}, {kConv, kUn, kAct}, {kConv, kCw, kPRelu}, {kConv, kUn, kPRelu},
    {kConv, kCw, kPool}, {kConv, kUn, kPool}, {kConv, kAct, kPool}, {kConv, kPRelu, kPool},
    {kConv, kAct, kCw}, {kConv, kAct, kUn}, {kConv, kPRelu, kCw}, {kConv, kPRelu, kUn},
    {kConv, kPool, kAct}, {kConv, kPool, kPRelu}, {kConv, kPool, kCw}, {kConv, kPool, kUn},
    {kEw, kAct, kPool}, {kUn, kAct, kPool}, {kCw, kAct, kPool}, {kCw, kPRelu, kPool},
    {kUn, kPRelu, kPool}, {kAct, kCw, kPool}, {kAct, kUn, kPool}, {kPRelu, kCw, kPool},
    {kPRelu, kUn, kPool}, {kPool, kCw, kAct}, {kPool, kUn, kAct}, {kPool, kCw, kPRelu},
    {kPool, kUn, kPRelu}, {kPool, kAct, kCw}, {kPool, kPRelu, kCw}, {kPool, kPRelu, kUn},
    {kResize, kCw, kAct}, {kResize, kUn, kAct}, {kResize, kCw, kPRelu}, {kResize, kUn, kPRelu},
    {kResize, kAct, kCw}, {kResize, kPRelu, kCw}, {kResize, kPRelu, kUn},
    {kConv, kCw, kAct, kPool}, {kConv, kUn, kAct, kPool}, {kConv, kCw, kPRelu, kPool},
    {kConv, kUn, kPRelu, kPool}, {kConv, kAct, kCw, kPool}, {kConv, kAct, kUn, kPool},
    {kConv, kPRelu, kCw, kPool}, {kConv, kPRelu, kUn, kPool}, {kConv, kPool, kCw, kAct},
    {kConv, kPool, kUn, kAct}, {kConv, kPool, kCw, kPRelu}, {kConv, kPool, kUn, kPRelu},
    {kConv, kPool, kAct, kCw}, {kConv, kPool, kAct, kUn}, {kConv, kPool, kPRelu, kCw},
    {kConv, kPool, kPRelu, kUn},
    // since ZUNA 1.7
    {kConv, kEw},
    {kConv, kEw, kAct}, {kConv, kEw, kPRelu},
    // since ZUNA 2.0
    {kConv, kAct, kEw}, {kConv, kPRelu, kEw},
};
// clang-format on
static_assert(std::size(kPatterns) == 87);

}  // namespace fusion_internal

inline constexpr std::span<const FusionPattern> kFusionPatterns2_0 = fusion_internal::kPatterns;
inline constexpr auto kFusionPatterns1_7 = kFusionPatterns2_0.first(85);
inline constexpr auto kFusionPatterns1_5 = kFusionPatterns2_0.first(82);

}  // namespace quiren::compiler
