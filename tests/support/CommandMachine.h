#pragma once

#include <fmt/format.h>

#include <map>
#include <random>
#include <unordered_set>
#include <vector>

#include "proprietary/backends/zuna/ElementSize.h"
#include "proprietary/backends/zuna/v1/ci/CommandInfo.h"
#include "qir/Graph.h"
#include "qir/LayerQueries.h"

// A model of ZUNA 1.5 to 2.1 that shows whether commands read and write the right elements. It runs
// the compiler's descriptions of commands (CommandInfo), before they are encoded. CommandProof.h
// compares its results with those of the layers.
//
// All numbers are integers modulo a prime. A layer doesn't compute its real function, but one that
// depends on every operand, position and weight. So a single element from a wrong place changes the
// result.

namespace quiren::test {

inline constexpr uint32_t kPrime = 65521;  // small enough for products of 32 bits

using Extents = std::array<uint32_t, 4>;  // NHWC

inline Extents ToExtents(const qir::Shape& shape) {
  const qir::Dimensions dims = qir::NormalizeTo4D(shape);
  return {dims[0], dims[1], dims[2], dims[3]};
}

// The elements of a tensor.
struct Numbers {
  explicit Numbers(const Extents& extents = {})
      : dims(extents), data(size_t{dims[0]} * dims[1] * dims[2] * dims[3]) {}

  uint32_t& At(uint32_t n, uint32_t h, uint32_t w, uint32_t c) {
    return data[((size_t{n} * dims[1] + h) * dims[2] + w) * dims[3] + c];
  }
  uint32_t At(uint32_t n, uint32_t h, uint32_t w, uint32_t c) const {
    return const_cast<Numbers*>(this)->At(n, h, w, c);
  }
  // Calls `visit(element, n, h, w, c)` in the order of memory.
  template <typename F>
  void ForEach(F visit) {
    size_t i = 0;
    for (uint32_t n = 0; n < dims[0]; ++n) {
      for (uint32_t h = 0; h < dims[1]; ++h) {
        for (uint32_t w = 0; w < dims[2]; ++w) {
          for (uint32_t c = 0; c < dims[3]; ++c) visit(data[i++], n, h, w, c);
        }
      }
    }
  }

  Extents dims;
  std::vector<uint32_t> data;
};

// Computes layers with made-up functions, as described above.
class CommandMath {
 public:
  // Convolutions that only copy their input. Each of their weights counts as 1 or 0, whatever scale
  // it is stored with.
  std::unordered_set<const qir::Layer*> copies;

  // Returns the second operand of a layer whose first one has these extents.
  using GetOperand = std::function<Numbers(const Extents& extents)>;

  // Returns the result of `layer` for the first operand `x`. Asks `getOperand` for the second one,
  // unless it is the constant of a convolution, a channel-wise layer or a PReLU.
  Numbers Compute(const qir::Layer& layer, Numbers x, const GetOperand& getOperand) const {
    if (const auto* convolution = layer.As<qir::ConvolutionBase>()) {
      return Convolve(*convolution, x, getOperand);
    }
    if (const auto* pool = layer.As<qir::Pool2DBase>()) {
      // Multiply each pixel by a factor that depends on its place in the window. So the result
      // changes if two pixels are exchanged.
      const auto tap = [&](const Window& at, uint32_t c) {
        return uint64_t{at.tap + 2} * x.At(at.n, at.h, at.w, c);
      };
      return Slide(x, ToExtents(layer.GetOutput()->shape), x.dims[3],
                   {pool->filterShape.width, pool->filterShape.height}, pool->stride,
                   /*dilation=*/{1, 1}, pool->padding, tap);
    }
    if (layer.Is<qir::ElementWiseBase, qir::ChannelWiseBase, qir::PReluLayer>()) {
      return Combine(layer, x, getOperand);
    }
    if (const auto* transpose = layer.As<qir::TransposeLayer>()) {
      const auto order = qir::GetConstantValues<int32_t>(transpose->GetInput(1));
      Numbers result({x.dims[order[0]], x.dims[order[1]], x.dims[order[2]], x.dims[order[3]]});
      result.ForEach([&](uint32_t& to, uint32_t n, uint32_t h, uint32_t w, uint32_t c) {
        const Extents at{n, h, w, c};
        Extents from;
        for (size_t i = 0; i < 4; ++i) from[order[i]] = at[i];
        to = x.At(from[0], from[1], from[2], from[3]);
      });
      return result;
    }
    if (const auto* blocks = layer.As<qir::DepthToSpaceLayer>()) {
      const uint32_t block = blocks->blockSize, channels = x.dims[3] / (block * block);
      Numbers result({x.dims[0], x.dims[1] * block, x.dims[2] * block, channels});
      result.ForEach([&](uint32_t& to, uint32_t n, uint32_t h, uint32_t w, uint32_t c) {
        to = x.At(n, h / block, w / block, (h % block * block + w % block) * channels + c);
      });
      return result;
    }
    if (layer.Is<qir::ActivationBase, qir::UnaryMathBase>()) {
      // Each kind of layer has another function.
      for (uint32_t& number : x.data) {
        number = (number * (number + 7) + uint32_t(layer.GetKind())) % kPrime;
      }
    }
    return x;  // other layers only copy
  }

  // Returns the values of a constant without their zero point.
  static Numbers Read(const qir::Constant& constant) {
    const qir::Shape& shape = constant.shape;
    // The filter of a fully connected layer has neither rows nor columns.
    Numbers result(shape.GetRank() == 2 ? Extents{shape[0], 1, 1, shape[1]} : ToExtents(shape));
    const uint32_t size = qir::GetDataTypeSize(shape.type);
    const int32_t zero = qir::IsAsymmetric(shape.type) ? shape.GetZeroPoint() : 0;
    for (size_t i = 0; i < result.data.size(); ++i) {
      int32_t value = 0;
      std::memcpy(&value, static_cast<const char*>(constant.data) + i * size, size);
      // Extend the sign of a short integer to 32 bits.
      const uint32_t unusedBits = 32 - 8 * size;
      const bool isSigned = qir::BaseType(shape.type) != qir::DataType::UInt8;
      value = isSigned ? value << unusedBits >> unusedBits : value;
      // The remainder of a negative number is negative, too. Adding the prime makes it positive.
      result.data[i] = ((value - zero) % int32_t{kPrime} + int32_t{kPrime}) % kPrime;
    }
    return result;
  }

 private:
  // A pixel of the input that lies under the window, and its place there: row `y` and column `x`,
  // which is the window's pixel number `tap`.
  struct Window {
    uint32_t n, h, w, tap, y, x;
  };
  // Moves a window over `x`, and returns a result with the rows and columns of `output`. Each of
  // its elements is the sum of what `tap(pixel, channel)` returns for the pixels under the window.
  template <typename F>
  static Numbers Slide(const Numbers& x, const Extents& output, uint32_t channels, NNSize window,
                       NNSize stride, NNSize dilation, const NNPadding& padding, F tap) {
    Numbers sums({x.dims[0], output[1], output[2], channels});
    sums.ForEach([&](uint32_t& to, uint32_t n, uint32_t h, uint32_t w, uint32_t c) {
      uint64_t sum = 0;
      for (uint32_t i = 0; i < window.height; ++i) {
        for (uint32_t j = 0; j < window.width; ++j) {
          const uint32_t row = h * stride.height + i * dilation.height - padding.top;
          const uint32_t column = w * stride.width + j * dilation.width - padding.left;
          // Padding adds nothing. Unsigned numbers below 0 are beyond the end, too.
          if (row >= x.dims[1] || column >= x.dims[2]) continue;
          sum += tap(Window{n, row, column, i * window.width + j, i, j}, c) % kPrime;
        }
      }
      to = sum % kPrime;
    });
    return sums;
  }

  // Returns the result of a convolution or fully connected layer.
  Numbers Convolve(const qir::ConvolutionBase& layer, const Numbers& x,
                   const GetOperand& getOperand) const {
    const auto* constant = AsConstant(layer.GetInput(1));
    Numbers filter = constant ? Read(*constant) : getOperand(x.dims);
    if (copies.contains(&layer)) {
      for (uint32_t& weight : filter.data) weight = weight != 0;
    }
    const auto* bias = AsConstant(layer.GetInput(2));
    const Numbers biases = bias ? Read(*bias) : Numbers();
    const bool isDepthwise = layer.Is<qir::DepthwiseConv2DLayer>();
    const uint32_t channels = filter.dims[isDepthwise ? 3 : 0];
    if (x.dims[3] != filter.dims[3]) return Numbers();  // the command reads too much, or too little
    const auto tap = [&](const Window& at, uint32_t c) {
      if (isDepthwise) return uint64_t{filter.At(0, at.y, at.x, c)} * x.At(at.n, at.h, at.w, c);
      uint64_t sum = 0;
      for (uint32_t i = 0; i < x.dims[3]; ++i) {
        sum += uint64_t{filter.At(c, at.y, at.x, i)} * x.At(at.n, at.h, at.w, i);
      }
      return sum;
    };
    Numbers result;
    if (const auto* conv2D = layer.As<qir::Conv2DBase>()) {
      result =
          Slide(x, ToExtents(layer.GetOutput()->shape), channels, {filter.dims[2], filter.dims[1]},
                conv2D->stride, conv2D->dilationRate, conv2D->padding, tap);
    } else {
      result = Slide(x, x.dims, channels, /*window=*/{1, 1}, /*stride=*/{1, 1}, /*dilation=*/{1, 1},
                     /*padding=*/{}, tap);
    }
    result.ForEach([&](uint32_t& sum, uint32_t, uint32_t, uint32_t, uint32_t c) {
      if (c < biases.data.size()) sum = (sum + biases.data[c]) % kPrime;
    });
    return result;
  }

  // Returns the result of a layer that combines each element of `x` with one of a second operand:
  // an element-wise or channel-wise layer, or a PReLU.
  static Numbers Combine(const qir::Layer& layer, Numbers x, const GetOperand& getOperand) {
    const auto* binary = layer.As<qir::ElementWiseBase>();
    const auto* constant = binary ? nullptr : AsConstant(layer.GetInput(1));
    const Numbers y = constant ? Read(*constant) : getOperand(x.dims);
    x.ForEach([&](uint32_t& a, uint32_t n, uint32_t h, uint32_t w, uint32_t c) {
      // A second tensor can have a single image or channel, which then goes for all of them. A
      // constant can lack the last channels, if a convolution before has computed more than the
      // layer has. No other layer reads those.
      const uint32_t b = binary ? y.At(y.dims[0] == 1 ? 0 : n, h, w, y.dims[3] == 1 ? 0 : c)
                         : c < y.data.size() ? y.data[c]
                                             : 0;
      if (layer.Is<qir::ElementWiseMulLayer, qir::ChannelWiseMulLayer>()) {
        a = uint64_t{a} * b % kPrime;
      } else if (layer.Is<qir::ElementWiseSubLayer>()) {
        a = (a + kPrime - b) % kPrime;
      } else if (layer.Is<qir::ElementWiseRSubLayer>()) {
        a = (b + kPrime - a) % kPrime;
      } else {  // all other functions count as additions
        a = (a + b) % kPrime;
      }
    });
    return x;
  }
};

// Runs commands on a flat memory. Before the first command, the test calls Resize, and says in
// `places` where each tensor lies.
class CommandMachine {
 public:
  using CommandInfo = zuna::V1_X::ci::CommandInfo;
  using CommandInfoList = zuna::V1_X::ci::CommandInfoList;
  using TensorView = zuna::V1_X::ci::TensorView;

  CommandMachine(const CommandInfoList& list, const CommandMath& commandMath)
      : commands(list), math(commandMath) {}

  // How many bytes lie between neighbouring images, rows and columns.
  struct Steps {
    int64_t batch, row, column;
  };

  // Sets the size of the memory in bytes, and fills it with random numbers.
  void Resize(uint64_t size) {
    memory_.resize(size);
    for (uint32_t& number : memory_) number = random_() % kPrime;
  }

  // Each byte of an element holds the element's whole number. Load returns 1 if the bytes come from
  // different elements, which makes the results wrong.
  uint32_t Load(uint64_t address, uint32_t size) const {
    return memory_[address] == memory_[address + size - 1] ? memory_[address] : 1;
  }
  void Store(uint64_t address, uint32_t size, uint32_t number) {
    for (uint32_t i = 0; i < size; ++i) memory_[address + i] = number;
  }

  // Runs the next command. Sets `problem` if it uses memory outside its tensors, or writes other
  // extents than it computes.
  void Run(const CommandInfo& command) {
    const TensorView &first = command.input(), &second = command.second();
    const auto& [type, n, h, w, c] = command.inputShape;
    Extents extents{n, h, w, c};
    // A read that isn't aligned begins `leadingChannels` channels early, and the engine drops
    // these.
    extents[3] -= first.leadingChannels;
    Numbers x = command.isFusedWithPrevious ? TakeFromChip(extents) : Read(first, extents);

    // Replaces `x` by the result that `layer` computes from it. The inner function reads the second
    // operand from memory, if `math` asks for it.
    const auto run = [&](const qir::Layer& layer) {
      x = math.Compute(layer, std::move(x), [&](const Extents& firstExtents) {
        if (layer.Is<qir::ConvolutionBase>()) {
          return Read(command.weight(), ToExtents(command.weight().tensor->shape));
        }
        if (layer.Is<qir::ElementWiseBase>()) return Read(second, firstExtents);
        return Read(second, {1, 1, 1, firstExtents[3]});  // a number for each channel
      });
    };
    if (const auto* group = command.layer->As<qir::CompositeLayer>()) {
      for (const qir::Layer& member : group->layers) run(member);
    } else if (command.layer->Is<qir::SpaceToDepthLayer>()) {
      // The command takes neighbouring columns as channels of one pixel.
      const uint32_t block = command.outputShape.c / command.inputShape.c;
      x.dims = {n, h, w / block, c * block};
    } else {
      run(*command.layer);
    }

    // The extents of the result can include the dropped channels.
    const auto& result = command.outputShape;
    const uint32_t dropped = result.c == x.dims[3] ? 0 : first.leadingChannels;
    if (x.dims != Extents{result.n, result.h, result.w, result.c - dropped}) {
      return Fail("it computes other extents than it writes", command.output());
    }
    if (command.isFusedWithNext) {
      onChip_ = std::move(x);
    } else {
      Write(command, x);
    }
  }

  const CommandInfoList& commands;
  const CommandMath& math;
  struct Place {
    uint64_t start, size;  // in bytes
  };
  std::map<const qir::Tensor*, Place> places;
  std::string problem;  // the first one that a command had

 private:
  static uint32_t GetSize(const TensorView& view) {
    return zuna::GetElementByteSize(view.tensor->shape.type);
  }
  Steps GetSteps(const TensorView& view) const {
    const int64_t column = int64_t{view.pitch->c} * GetSize(view), row = column * view.pitch->w;
    const auto& [rows, batches, columns] = view.pitchMultiplier;
    return {row * view.pitch->h * batches, row * rows, column * columns};
  }
  void Fail(const char* reason, const TensorView& view) {
    if (problem.empty()) problem = fmt::format("{}: %{}", reason, view.tensor->GetId());
  }
  // Calls `visit(address)` if `offset` lies in the memory of the view's tensor.
  template <typename F>
  void Access(const TensorView& view, int64_t offset, F visit) {
    const auto place = places.find(view.tensor);
    if (place == places.end()) return Fail("it has no memory", view);
    if (offset < 0 || offset + GetSize(view) > int64_t(place->second.size)) {
      return Fail("a command gets beyond its end", view);
    }
    visit(place->second.start + offset);
  }

  // Returns the elements that a command reads from memory.
  Numbers Read(const TensorView& view, const Extents& extents) {
    Numbers result(extents);
    TensorView whole = view;
    if (!whole.pitch) whole.pitch = commands.pitches.at(view.tensor);
    const Steps steps = GetSteps(whole);
    const int64_t start = commands.GetByteOffset(view);
    const uint32_t size = GetSize(view);
    result.ForEach([&](uint32_t& to, uint32_t n, uint32_t h, uint32_t w, uint32_t c) {
      const int64_t offset = start + n * steps.batch + h * steps.row +
                             (w + view.leadingColumns) * steps.column +
                             (c + view.leadingChannels) * size;
      Access(view, offset, [&](uint64_t address) { to = Load(address, size); });
    });
    return result;
  }

  // Returns the result of the command before, which never went to memory. Channels that it hasn't
  // made can hold anything.
  Numbers TakeFromChip(const Extents& extents) {
    Numbers result(extents);
    const bool isWhole = std::equal(extents.begin(), extents.end() - 1, onChip_.dims.begin());
    result.ForEach([&](uint32_t& to, uint32_t n, uint32_t h, uint32_t w, uint32_t c) {
      to = isWhole && c < onChip_.dims[3] ? onChip_.At(n, h, w, c) : random_() % kPrime;
    });
    return result;
  }

  // Writes `x`, the result of `command`, to memory.
  void Write(const CommandInfo& command, Numbers x) {
    const TensorView& view = command.output();
    const auto& reshaped = command.reshapeShape;
    if (reshaped.type != qir::DataType::Invalid) {
      x.dims = {reshaped.n, reshaped.h, reshaped.w, reshaped.c};
      if (Numbers(x.dims).data.size() != x.data.size()) return Fail("it loses elements", view);
    }
    const Steps steps = GetSteps(view);
    const int64_t start = commands.GetByteOffset(view);
    const uint32_t size = GetSize(view);
    int64_t denseOffset = start;
    x.ForEach([&](uint32_t number, uint32_t n, uint32_t h, uint32_t w, uint32_t c) {
      const int64_t offset = start + n * steps.batch + h * steps.row + w * steps.column + c * size;
      Access(view, command.writesDensely ? denseOffset : offset,
             [&](uint64_t address) { Store(address, size, number); });
      denseOffset += size;
    });
  }

  std::vector<uint32_t> memory_;
  std::minstd_rand random_{7};
  Numbers onChip_;  // the result of the last command that was fused with the next one
};

}  // namespace quiren::test
