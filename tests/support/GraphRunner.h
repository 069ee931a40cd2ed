#pragma once

#include <algorithm>
#include <cmath>
#include <map>
#include <random>
#include <stdexcept>
#include <vector>

#include "host/kernels/Kernels.h"
#include "qir/Float16.h"
#include "qir/LayerQueries.h"

namespace quiren::test {

// Computes a graph layer by layer, for tests that compare other results with it. Some layers use
// the simple functions of host/kernels, others are computed here. All of them are computed in
// float. Each result is then rounded to the numbers that its type can hold.
//
//   const auto before = GraphRunner::Run(graph);
//   pass.Run(graph);
//   EXPECT_EQ(GraphRunner::Run(graph), before);
class GraphRunner {
 public:
  using Values = std::vector<float>;

  // Returns random numbers for each input, which are the same in every call. They lie between `low`
  // and `high`, and within the range of the input's type.
  static std::vector<Values> MakeInputs(const qir::Graph& graph, float low = -1, float high = 1) {
    std::mt19937 random(1);
    std::vector<Values> inputs;
    for (const qir::Input* input : graph.inputs) {
      Values limits{std::numeric_limits<float>::lowest(), std::numeric_limits<float>::max()};
      if (input->shape.IsQuantized()) Round(input->shape, limits);
      std::uniform_real_distribution<float> distribution(std::max(low, limits[0]),
                                                         std::min(high, limits[1]));
      Values& values = inputs.emplace_back(input->shape.GetNumElements());
      for (float& value : values) value = distribution(random);
      Round(input->shape, values);
    }
    return inputs;
  }

  // How functions such as a sigmoid are computed for 16-bit numbers: exactly, or as accelerators
  // do. These have a table with the function's value at every 256th number, and straight lines
  // between.
  enum class Functions { kExact, kInLines };

  // How a resize computes the positions of its pixels in the input:
  // - as the kernels do,
  // - as ZUNA 3.0, which rounds the first position and the step between two pixels to multiples of
  //   2^-23. If the layer makes only a part of an image, the first position can be anywhere.
  // - a bit too far to the left and the top, as some accelerators that get a rounded step. A pixel
  //   that lies exactly on one of the input then comes to lie just before it.
  enum class Pixels { kByKernels, kInSteps, kJustBefore };

  explicit GraphRunner(Functions functions = Functions::kExact, Pixels pixels = Pixels::kByKernels)
      : functions_(functions), pixels_(pixels) {}

  // Returns the outputs for the inputs that MakeInputs makes.
  static std::vector<Values> Run(const qir::Graph& graph, float low = -1, float high = 1,
                                 Functions functions = Functions::kExact,
                                 Pixels pixels = Pixels::kByKernels) {
    return GraphRunner(functions, pixels).Compute(graph, low, high);
  }

  // Returns the outputs without rounding to quantised types, which only cut off numbers beyond
  // their range. So tests can compare graphs that round in different places.
  static std::vector<Values> RunWithinRanges(const qir::Graph& graph, float low, float high) {
    GraphRunner runner;
    runner.rounds_ = false;
    return runner.Compute(graph, low, high);
  }

  // Rounds numbers to those that the type can hold. If channels have different scales, the first
  // one counts for all. Without `toSteps`, quantised types only cut off the numbers beyond their
  // range.
  static void Round(const qir::Shape& shape, Values& values, bool toSteps = true) {
    const auto round = [&](double low, double high) {
      for (float& value : values) {
        double steps = value / shape.GetScale();
        if (toSteps) steps = std::round(steps);
        steps += shape.GetZeroPoint();
        value = shape.GetScale() * (std::clamp(steps, low, high) - shape.GetZeroPoint());
      }
    };
    switch (BaseType(shape.type)) {
      case qir::DataType::Float16:
        for (float& value : values) value = Float16::ToFloat(Float16::FromFloat(value));
        return;
      case qir::DataType::Int16:
        return round(-32768, 32767);
      case qir::DataType::UInt16:
        return round(0, 65535);
      case qir::DataType::Int8:
        return round(-128, 127);
      case qir::DataType::UInt8:
        return round(0, 255);
      case qir::DataType::Boolean:
        for (float& value : values) value = value != 0;
        return;
      default:
        return;
    }
  }

  // Computes one layer, for tests that do so while they build a graph. The layers that it reads
  // must have been computed, and inputs must have been set.
  void Compute(const qir::Layer& layer) {
    if (const auto* lstm = layer.As<qir::QLSTMV2Layer>()) return ComputeLstm(*lstm);
    if (const auto* lstm = layer.As<qir::QLSTMLayer>()) return ComputeQuantisedLstm(*lstm);
    if (const auto* split = layer.As<qir::SplitLayer>()) return ComputeSplit(*split);
    if (const auto* unpack = layer.As<qir::UnpackLayer>()) return ComputeUnpack(*unpack);
    if (layer.Is<qir::TopKLayer>()) return CallForAll(layer, layer.GetInput(0));
    if (layer.Is<qir::BoxNmsLimitLayer, qir::HeatmapMaxKeyLayer>()) {
      return CallForAll(layer, layer.GetInputTensors());
    }
    const qir::Tensor& result = *layer.GetOutput();
    Values& values = values_[&result];  // stays valid when others are added: values_ is a std::map
    values.resize(result.shape.GetNumElements());
    if (const auto* load = layer.As<qir::LoadLayer>()) {
      ComputeLoad(*load);
    } else if (const auto* store = layer.As<qir::StoreLayer>()) {
      ComputeStore(*store);
    } else if (const auto* pool = layer.As<qir::Pool3DBase>()) {
      ComputePool3D(*pool);
    } else if (const auto* conv = layer.As<qir::Conv3DLayer>()) {
      ComputeConv3D(*conv);
    } else if (layer.Is<qir::PowLayer>()) {
      const float exponent = Get(*layer.GetInput(1)).at(0);
      const Values& base = Get(*layer.GetInput(0));
      std::transform(base.begin(), base.end(), values.begin(),
                     [&](float v) { return std::pow(v, exponent); });
    } else if (const auto* crops = layer.As<qir::CropAndResizeLayer>()) {
      ComputeCrops(*crops);
    } else if (const auto* pack = layer.As<qir::PackLayer>()) {
      ComputePack(*pack);
    } else if (layer.Is<qir::ResizeLayer>() && pixels_ == Pixels::kInSteps) {
      ResizeInSteps(*layer.As<qir::ResizeLayer>());
    } else if (ComputeMovement(layer)) {  // this has computed the layer
    } else if (const auto* difference = layer.As<qir::ElementWiseRSubLayer>()) {
      Call({Op::kSub}, {difference->GetSecondInput(), difference->GetFirstInput()}, result);
    } else if (layer.Is<qir::ChannelWiseRSubLayer>()) {
      Call({Op::kSub}, {layer.GetInput(1), layer.GetInput(0)}, result);
    } else if (const auto* comparison = layer.As<qir::ComparisonBase>()) {
      Call({Op::kSub}, {comparison->GetFirstInput(), comparison->GetSecondInput()}, result);
      for (float& value : values) value = IsTrue(layer.GetKind(), value);
    } else if (const auto* binary = layer.As<qir::ElementWiseBase>()) {
      Call(GetOperation(layer), {binary->GetFirstInput(), binary->GetSecondInput()}, result);
    } else if (layer.Is<qir::ConvolutionBase, qir::ConcatLayer, qir::PReluLayer,
                        qir::InstanceNormLayer, qir::ChannelWiseBase, qir::GatherLayer,
                        qir::LogicalAndLayer, qir::LogicalOrLayer, qir::RoiAlignLayer,
                        qir::BboxTransformLayer>()) {
      Call(GetOperation(layer), layer.GetInputTensors(), result);
    } else if (layer.Is<qir::SelectLayer>()) {
      Call({Op::kSelect}, {layer.GetInput(2), layer.GetInput(0), layer.GetInput(1)}, result);
    } else if (layer.Is<qir::FillLayer>()) {
      Call({Op::kFill}, layer.GetInput(1), result);
    } else if (const auto* norm = layer.As<qir::LayerNormLayer>()) {
      Normalize(*norm, values);
    } else if (functions_ == Functions::kInLines && IsLookedUp(layer)) {
      LookUp(layer, Get(*layer.GetInput(0)), values);
    } else if (!ComputeElements(layer, Get(*layer.GetInput(0)), values)) {
      Call(GetOperation(layer), layer.GetInput(0), result);
    }
    if (layer.GetKind() == Kind::SquaredDifferenceLayer) {
      for (float& value : values) value *= value;
    }
    Round(result.shape, values, rounds_);
  }

  // Sets the numbers of a tensor, such as an input.
  void Set(const qir::Tensor& tensor, Values values) { values_[&tensor] = std::move(values); }
  // Returns the numbers of a tensor.
  Values& Get(const qir::Tensor& tensor) {
    auto [found, isNew] = values_.try_emplace(&tensor);
    if (isNew) {
      const qir::Constant* constant = AsConstant(&tensor);
      if (!constant) throw std::invalid_argument("a layer stands before what it reads");
      found->second = Read(*constant);
    }
    return found->second;
  }

  // Returns the real numbers that a constant stands for.
  static Values Read(const qir::Constant& constant) {
    const qir::Shape& shape = constant.shape;
    Values values(shape.GetNumElements());
    for (size_t i = 0; i < values.size(); ++i) {
      values[i] = ReadElement(shape.type, constant.data, i);
      if (!shape.IsQuantized()) continue;
      const auto [scale, zeroPoint] = GetQuantisation(shape, i);
      values[i] = scale * (values[i] - zeroPoint);
    }
    return values;
  }

  // Returns the scale and the zero point of element `i`.
  static std::pair<float, int32_t> GetQuantisation(const qir::Shape& shape, size_t i) {
    const auto scales = shape.quant.GetScales();
    const auto zeroPoints = shape.quant.GetZeroPoints();
    if (scales.size() == 1 && zeroPoints.size() == 1) return {scales[0], zeroPoints[0]};
    // Channels are the outermost axis, but for the filters of depthwise convolutions.
    const size_t channels = std::max(scales.size(), zeroPoints.size());
    const size_t channel =
        shape[0] == channels ? i / (shape.GetNumElements() / channels) : i % shape.Back();
    return {scales[scales.size() == 1 ? 0 : channel],
            zeroPoints[zeroPoints.size() == 1 ? 0 : channel]};
  }

 private:
  using Kind = qir::LayerKind;
  using Op = kernels::Op;

  std::vector<Values> Compute(const qir::Graph& graph, float low, float high) {
    std::vector<Values> inputs = MakeInputs(graph, low, high);
    for (size_t i = 0; i < inputs.size(); ++i) {
      values_[graph.inputs[i]] = std::move(inputs[i]);
    }
    for (const qir::Layer& layer : graph) {
      if (layer.GetNumOutputs() != 0) Compute(layer);
    }
    std::vector<Values> outputs;
    for (const qir::OutputLayer* output : graph.outputs) {
      outputs.push_back(Get(*output->GetInput(0)));
    }
    return outputs;
  }

  static float ReadElement(qir::DataType type, const void* data, size_t i) {
    switch (BaseType(type)) {
      case qir::DataType::Float32:
        return static_cast<const float*>(data)[i];
      case qir::DataType::Float16:
        return Float16::ToFloat(static_cast<const uint16_t*>(data)[i]);
      case qir::DataType::Int32:
        return static_cast<const int32_t*>(data)[i];
      case qir::DataType::Int16:
        return static_cast<const int16_t*>(data)[i];
      case qir::DataType::UInt16:
        return static_cast<const uint16_t*>(data)[i];
      case qir::DataType::Int8:
        return static_cast<const int8_t*>(data)[i];
      case qir::DataType::Boolean:
      case qir::DataType::UInt8:
        return static_cast<const uint8_t*>(data)[i];
      default:
        throw std::invalid_argument("a constant of this type can't be read");
    }
  }

  kernels::Tensor View(const qir::Tensor& tensor) {
    kernels::Shape shape;
    for (uint32_t extent : tensor.shape) shape.Append(extent);
    return {kernels::Type::kFloat32, shape, Get(tensor).data()};
  }

  // Computes an LSTM with the kernel for floats. The kernel has the operands of the layer, and two
  // more at position `kClips`: the limits of the cell state and of the projection, which are
  // parameters of the layer. The layer's operands from there on come two positions later.
  void ComputeLstm(const qir::QLSTMV2Layer& layer) {
    constexpr uint32_t kNumInputs = 26, kClips = 20;
    std::vector<kernels::Tensor> inputs(kNumInputs);
    for (uint32_t i = 0; i < layer.GetNumInputs(); ++i) {
      const qir::Tensor& tensor = *layer.GetInput(i);
      if (!tensor.IsInvalid()) inputs[i < kClips ? i : i + 2] = View(tensor);
    }
    float clips[] = {layer.cellClip, layer.projectionClip};
    for (uint32_t i : {0, 1}) inputs[kClips + i] = {kernels::Type::kFloat32, {1}, &clips[i]};
    for (const qir::OpResult& result : layer.GetOutputs()) {
      values_[&result].resize(result.shape.GetNumElements());
    }
    kernels::Tensor cell = View(*layer.GetOutput(1)), scratch = cell;
    scratch.shape[1] *= 4;  // room for all gates of a cell; the kernel needs it for three at a time
    Values memory(scratch.Count());
    scratch.data = memory.data();
    // The kernel's results: scratch memory, output state, cell state, output. The layer's results
    // are the last three.
    const kernels::Tensor outputs[] = {scratch, View(*layer.GetOutput(0)), cell,
                                       View(*layer.GetOutput(2))};
    std::vector<const kernels::Tensor*> operands, results;
    for (const auto& input : inputs) operands.push_back(input.data ? &input : nullptr);
    for (const auto& output : outputs) results.push_back(&output);
    constexpr auto kTanh = static_cast<int32_t>(kernels::LstmActivation::kTanh);
    const kernels::Operation lstm{Op::kLstm, {.activation = kTanh}};
    if (const char* problem = Check(lstm, operands, results)) throw std::invalid_argument(problem);
    kernels::Compute(lstm, operands, results);
    for (const qir::OpResult& result : layer.GetOutputs()) Round(result.shape, values_[&result]);
  }

  // Computes one step of an LSTM without peepholes and projection.
  void ComputeQuantisedLstm(const qir::QLSTMLayer& layer) {
    // The operands. Those with weights and biases are the first of four, one for each gate.
    constexpr uint32_t kX = 0, kInputWeights = 1, kRecurrentWeights = 5, kBias = 9, kState = 13,
                       kOutput = 14;
    enum Gate : uint32_t { kInputGate, kForgetGate, kCellGate, kOutputGate };
    const Values &x = Get(*layer.GetInput(kX)), &state = Get(*layer.GetInput(kState)),
                 &output = Get(*layer.GetInput(kOutput));
    const size_t cells = Get(*layer.GetInput(kBias)).size();
    const size_t inputs = x.size() * cells / state.size();
    Values newState(state.size()), newOutput(state.size());
    for (size_t i = 0; i < state.size(); ++i) {
      const size_t batch = i / cells, cell = i % cells;
      const auto getGate = [&](Gate gate) {
        const Values &w = Get(*layer.GetInput(kInputWeights + gate)),
                     &r = Get(*layer.GetInput(kRecurrentWeights + gate));
        double sum = Get(*layer.GetInput(kBias + gate))[cell];
        for (size_t j = 0; j < inputs; ++j) sum += w[cell * inputs + j] * x[batch * inputs + j];
        for (size_t j = 0; j < cells; ++j) sum += r[cell * cells + j] * output[batch * cells + j];
        return sum;
      };
      const auto sigmoid = [](double v) { return 1 / (1 + std::exp(-v)); };
      newState[i] = sigmoid(getGate(kInputGate)) * std::tanh(getGate(kCellGate)) +
                    sigmoid(getGate(kForgetGate)) * state[i];
      newOutput[i] = sigmoid(getGate(kOutputGate)) * std::tanh(newState[i]);
    }
    values_[layer.GetOutput(0)] = std::move(newState);
    values_[layer.GetOutput(1)] = std::move(newOutput);
    for (const qir::OpResult& result : layer.GetOutputs()) Round(result.shape, values_[&result]);
  }

  // Computes each result as a slice of the input. The next one begins where it ends.
  void ComputeSplit(const qir::SplitLayer& layer) {
    kernels::Operation slice{Op::kStridedSlice};
    const uint32_t rank = layer.GetInput(0)->shape.GetRank();
    slice.attributes.dimensions.assign(rank, 0);
    slice.attributes.steps.assign(rank, 1);
    for (const qir::OpResult& result : layer.GetOutputs()) {
      values_[&result].resize(result.shape.GetNumElements());
      Call(slice, layer.GetInput(0), result);
      slice.attributes.dimensions[layer.axis] += result.shape[layer.axis];
    }
  }

  // Calls `function(position in whole, position in part)` for every element of a part, which begins
  // at `offset` in the whole tensor. In `steps`, `height` is the step from image to image, `width`
  // that from row to row, and `channel` that from column to column.
  template <typename F>
  static void VisitPart(const qir::Shape& whole, const qir::Shape& part, const NNTesseract& offset,
                        const NNMultiplier& steps, F function) {
    const qir::Dimensions outer = NormalizeTo4D(whole), inner = NormalizeTo4D(part);
    const int64_t first[] = {offset.n, offset.h, offset.w, offset.c};
    const int64_t step[] = {steps.height, steps.width, steps.channel, 1};
    const size_t count = inner.GetNumElements();
    for (size_t i = 0; i < count; ++i) {
      size_t position = 0, rest = i, size = count;
      for (size_t axis = 0; axis < 4; ++axis) {
        size /= inner[axis];
        const int64_t index = first[axis] + int64_t(rest / size) * step[axis];
        if (index < 0 || index >= outer[axis]) {
          throw std::invalid_argument("a load or store reaches beyond its tensor");
        }
        position = position * outer[axis] + index;
        rest %= size;
      }
      function(position, i);
    }
  }

  using Index = llvm::SmallVector<uint32_t, 5>;
  // Sets each element of `to` to one of `from`. `find` gets the element's index in `to` and changes
  // it to the index in `from`.
  template <typename F>
  void Move(const qir::Tensor& from, const qir::Tensor& to, F find) {
    const Values& source = Get(from);
    Values& result = Get(to);
    for (size_t i = 0; i < result.size(); ++i) {
      Index index(to.shape.GetRank());
      size_t rest = i, position = 0;
      for (size_t axis = index.size(); axis-- > 0; rest /= to.shape[axis]) {
        index[axis] = rest % to.shape[axis];
      }
      find(index);
      for (size_t axis = 0; axis < index.size(); ++axis) {
        position = position * from.shape[axis] + index[axis];
      }
      result[i] = source.at(position);
    }
  }

  // The positions of a resize's pixels along one axis of its input, in units of 2^-23 pixels.
  struct PixelSteps {
    int64_t first, step;
  };
  static PixelSteps GetPixelSteps(const qir::ResizeLayer& layer, size_t axis) {
    const double from = layer.GetInput(0)->shape[axis], to = layer.GetOutput()->shape[axis];
    double step = from / to;
    if (layer.alignCorners) step = to == 1 ? 0 : (from - 1) / (to - 1);
    double first = layer.halfPixelCenters ? step / 2 : 0;
    if (layer.halfPixelCenters && layer.mode == qir::ResizeMode::kBilinear) first -= 0.5;
    // Layers that make a part of an image have these numbers as an annotation: the first column,
    // the first row, the step between columns and the step between rows.
    if (const auto* part = layer.annotations.Find("ResizeParameter")) {
      first = part->elements[2 - axis]->number;
      step = part->elements[4 - axis]->number;
    }
    const auto toSteps = [](double value) {
      return int64_t(value > 0 ? std::ceil(value * 0x1p23) : std::floor(value * 0x1p23));
    };
    return {toSteps(first), toSteps(step)};
  }

  // Computes a resize for Pixels::kInSteps.
  void ResizeInSteps(const qir::ResizeLayer& layer) {
    const qir::Dimensions &in = layer.GetInput(0)->shape, &out = layer.GetOutput()->shape;
    const Values& x = Get(*layer.GetInput(0));
    Values& y = Get(*layer.GetOutput());
    const PixelSteps rows = GetPixelSteps(layer, 1), columns = GetPixelSteps(layer, 2);
    const size_t channels = out[3];
    for (size_t i = 0; i < y.size(); ++i) {
      const size_t image = i / channels / out[2] / out[1];
      const int64_t row = rows.first + int64_t(i / channels / out[2] % out[1]) * rows.step;
      const int64_t column = columns.first + int64_t(i / channels % out[2]) * columns.step;
      const auto get = [&](int64_t h, int64_t w) {
        h = std::clamp<int64_t>(h, 0, in[1] - 1);
        w = std::clamp<int64_t>(w, 0, in[2] - 1);
        return x[((image * in[1] + h) * in[2] + w) * channels + i % channels];
      };
      if (layer.mode != qir::ResizeMode::kBilinear) {
        // With aligned corners, take the nearest pixel: add half a pixel, and round down.
        const int64_t half = layer.alignCorners ? 1 << 22 : 0;
        y[i] = get((row + half) >> 23, (column + half) >> 23);
        continue;
      }
      // Mix four pixels by the fractions of the position, which are its low 23 bits.
      const float down = (row & 0x7FFFFF) * 0x1p-23f, right = (column & 0x7FFFFF) * 0x1p-23f;
      const auto mix = [&](int64_t h) {
        return get(h, column >> 23) * (1 - right) + get(h, (column >> 23) + 1) * right;
      };
      y[i] = mix(row >> 23) * (1 - down) + mix((row >> 23) + 1) * down;
    }
  }

  // Computes layers that only move elements, and for which there is no kernel. Returns false for
  // other layers.
  bool ComputeMovement(const qir::Layer& layer) {
    const qir::Tensor &x = *layer.GetInput(0), &y = *layer.GetOutput();
    if (layer.Is<qir::ReverseLayer>()) {
      Move(x, y, [&, axes = GetInts(layer, 1)](Index& index) {
        for (int32_t i : axes) {
          const size_t axis = i < 0 ? i + index.size() : i;
          index[axis] = x.shape[axis] - 1 - index[axis];
        }
      });
    } else if (const auto* mirror = layer.As<qir::MirrorPadLayer>()) {
      // Symmetric padding repeats the element at the edge, while reflected padding leaves it out.
      const int64_t edge = mirror->mode == qir::MirrorPadMode::kSymmetric;
      Move(x, y, [&, pads = GetInts(layer, 1)](Index& index) {
        for (size_t axis = 0; axis < index.size(); ++axis) {
          const int64_t extent = x.shape[axis], position = int64_t(index[axis]) - pads[2 * axis];
          index[axis] = position < 0         ? -position - edge
                        : position >= extent ? 2 * (extent - 1) - position + edge
                                             : position;
        }
      });
    } else if (const auto* shuffle = layer.As<qir::ChannelShuffleLayer>()) {
      const size_t axis = shuffle->axis, groups = shuffle->numGroups;
      Move(x, y, [=, size = x.shape[axis] / groups](Index& index) {
        index[axis] = index[axis] % groups * size + index[axis] / groups;
      });
    } else {
      return false;
    }
    return true;
  }

  // Returns the result of a comparison, for the difference of its operands.
  static bool IsTrue(Kind comparison, float difference) {
    switch (comparison) {
      case Kind::LessLayer:
        return difference < 0;
      case Kind::LessEqualLayer:
        return difference <= 0;
      case Kind::GreaterLayer:
        return difference > 0;
      case Kind::GreaterEqualLayer:
        return difference >= 0;
      case Kind::EqualLayer:
        return difference == 0;
      default:
        return difference != 0;
    }
  }

  // Computes a pool of 3-D images, whose axes are N, D, H, W and C. Padding doesn't count.
  void ComputePool3D(const qir::Pool3DBase& layer) {
    const qir::Shape &in = layer.GetInput(0)->shape, &out = layer.GetOutput()->shape;
    const Values& x = Get(*layer.GetInput(0));
    Values& y = Get(*layer.GetOutput());
    const auto& [depth, height, width] = layer.filterShape;
    const NNSize3D& stride = layer.stride;
    const NNPadding3D& padding = layer.padding;
    for (size_t i = 0; i < y.size(); ++i) {
      const uint32_t channel = i % out[4], column = i / out[4] % out[3];
      const uint32_t row = i / out[4] / out[3] % out[2],
                     plane = i / out[4] / out[3] / out[2] % out[1];
      const size_t volume = i / out[4] / out[3] / out[2] / out[1];
      std::vector<float> window;
      for (uint32_t d = 0; d < depth; ++d) {
        for (uint32_t h = 0; h < height; ++h) {
          for (uint32_t w = 0; w < width; ++w) {
            // Unsigned: positions in the padding before 0 are beyond the end, too.
            const uint32_t z = plane * stride.depth + d - padding.front;
            const uint32_t v = row * stride.height + h - padding.top;
            const uint32_t u = column * stride.width + w - padding.left;
            if (z >= in[1] || v >= in[2] || u >= in[3]) continue;
            window.push_back(x[(((volume * in[1] + z) * in[2] + v) * in[3] + u) * in[4] + channel]);
          }
        }
      }
      if (layer.Is<qir::MaxPool3DLayer>()) {
        y[i] = *std::max_element(window.begin(), window.end());
      } else if (layer.Is<qir::MinPool3DLayer>()) {
        y[i] = *std::min_element(window.begin(), window.end());
      } else {
        const bool isL2 = layer.Is<qir::L2Pool3DLayer>();
        double sum = 0;
        for (float value : window) sum += isL2 ? value * value : value;
        y[i] = isL2 ? std::sqrt(sum / window.size()) : sum / window.size();
      }
    }
  }

  // Computes a convolution of 3-D images, whose axes are N, D, H, W and C. If the filter has fewer
  // channels than the input, the channels form groups, each with `perGroup` output channels.
  void ComputeConv3D(const qir::Conv3DLayer& layer) {
    const qir::Shape &in = layer.GetInput(0)->shape, &taps = layer.GetInput(1)->shape,
                     &out = layer.GetOutput()->shape;
    const Values &x = Get(*layer.GetInput(0)), &filter = Get(*layer.GetInput(1)),
                 &bias = Get(*layer.GetInput(2));
    Values& y = Get(*layer.GetOutput());
    const NNSize3D &stride = layer.stride, &rate = layer.dilationRate;
    const NNPadding3D& padding = layer.padding;
    const uint32_t channels = taps[4], perGroup = out[4] / (in[4] / channels);
    size_t i = 0;
    for (uint32_t volume = 0; volume < out[0]; ++volume) {
      for (uint32_t pixel = 0; pixel < out[1] * out[2] * out[3]; ++pixel) {
        const uint32_t plane = pixel / out[3] / out[2], row = pixel / out[3] % out[2];
        for (uint32_t output = 0; output < out[4]; ++output) {
          double sum = bias[output];
          for (uint32_t tap = 0; tap < taps[1] * taps[2] * taps[3]; ++tap) {
            const uint32_t d = tap / taps[3] / taps[2], h = tap / taps[3] % taps[2];
            // Unsigned: positions in the padding before 0 are beyond the end, too.
            const uint32_t z = plane * stride.depth + d * rate.depth - padding.front;
            const uint32_t v = row * stride.height + h * rate.height - padding.top;
            const uint32_t u =
                pixel % out[3] * stride.width + tap % taps[3] * rate.width - padding.left;
            if (z >= in[1] || v >= in[2] || u >= in[3]) continue;
            const float* from = &x[(((volume * in[1] + z) * in[2] + v) * in[3] + u) * in[4] +
                                   output / perGroup * channels];
            const float* weights =
                &filter[(size_t{output} * taps[1] * taps[2] * taps[3] + tap) * channels];
            for (uint32_t c = 0; c < channels; ++c) sum += double{from[c]} * weights[c];
          }
          y[i++] = sum;
        }
      }
    }
  }

  // Cuts boxes out of images and resizes them. A box has relative coordinates: 0 is the centre of
  // the image's first pixel, and 1 that of its last one. The corners of the box become the centres
  // of the first and last pixel of the result.
  void ComputeCrops(const qir::CropAndResizeLayer& layer) {
    const qir::Shape &in = layer.GetInput(0)->shape, &out = layer.GetOutput()->shape;
    const Values &x = Get(*layer.GetInput(0)), &boxes = Get(*layer.GetInput(1));
    const Values& images = Get(*layer.GetInput(2));  // the image that each box belongs to
    for (const float image : images) {
      if (image < 0 || image >= in[0]) throw std::invalid_argument("there is no such image");
    }
    for (size_t i = 0; i < boxes.size(); i += 4) {
      const float top = boxes[i], left = boxes[i + 1], bottom = boxes[i + 2], right = boxes[i + 3];
      const bool isInImage = top >= 0 && top <= bottom && bottom <= 1 &&  //
                             left >= 0 && left <= right && right <= 1;
      if (!isInImage) throw std::invalid_argument("a box has wrong corners");
    }
    Values& y = Get(*layer.GetOutput());
    // Returns where row or column `i` of the result lies in the image.
    const auto getPosition = [](float begin, float end, uint32_t extent, uint32_t i,
                                uint32_t count) {
      const double step = count == 1 ? 0 : (end - begin) * double{extent - 1.0} / (count - 1);
      return begin * double{extent - 1.0} + i * step;
    };
    for (size_t i = 0; i < y.size(); ++i) {
      const uint32_t channel = i % out[3], column = i / out[3] % out[2];
      const uint32_t row = i / out[3] / out[2] % out[1], crop = i / out[3] / out[2] / out[1];
      const float* box = &boxes[4 * crop];
      const double h = getPosition(box[0], box[2], in[1], row, out[1]),
                   w = getPosition(box[1], box[3], in[2], column, out[2]);
      const auto get = [&](double atRow, double atColumn) {
        const size_t inputRow = size_t(images[crop]) * in[1] + std::min<size_t>(atRow, in[1] - 1);
        return x[(inputRow * in[2] + std::min<size_t>(atColumn, in[2] - 1)) * in[3] + channel];
      };
      if (layer.mode == qir::ResizeMode::kNearest) {
        y[i] = get(std::round(h), std::round(w));
      } else {
        const auto getRow = [&](double at) {
          return std::lerp(get(at, w), get(at, w + 1), w - std::floor(w));
        };
        y[i] = std::lerp(getRow(h), getRow(h + 1), h - std::floor(h));
      }
    }
  }

  // Joins tensors along a new axis, where each has one position.
  void ComputePack(const qir::PackLayer& layer) {
    const qir::Tensor& y = *layer.GetOutput();
    Values& result = Get(y);
    size_t inner = 1;
    for (size_t axis = layer.axis + 1; axis < y.shape.size(); ++axis) inner *= y.shape[axis];
    for (size_t i = 0; i < result.size(); ++i) {
      const size_t outer = i / inner / layer.GetNumInputs();
      const Values& source = Get(*layer.GetInput(i / inner % layer.GetNumInputs()));
      result[i] = source.at(outer * inner + i % inner);
    }
  }

  // Cuts a tensor into its positions along an axis, which the results then lack.
  void ComputeUnpack(const qir::UnpackLayer& layer) {
    for (const qir::OpResult& result : layer.GetOutputs()) {
      values_[&result].resize(result.shape.GetNumElements());
      Move(*layer.GetInput(0), result, [&](Index& index) {
        index.insert(index.begin() + layer.axis, result.GetOutputIndex());
      });
    }
  }

  // Copies a part of a tensor.
  void ComputeLoad(const qir::LoadLayer& layer) {
    const qir::Tensor &from = *layer.GetInput(0), &to = *layer.GetOutput();
    const Values& source = Get(from);
    Values& result = Get(to);
    VisitPart(from.shape, to.shape, layer.offset, layer.pitchMultiplier,
              [&](size_t whole, size_t part) { result[part] = source[whole]; });
  }

  // Puts a tensor together from parts. Throws if they overlap or leave a gap.
  void ComputeStore(const qir::StoreLayer& layer) {
    const qir::Tensor& to = *layer.GetOutput();
    Values& result = Get(to);
    std::vector<bool> isWritten(result.size());
    for (uint32_t i = 0; i < layer.GetNumInputs(); ++i) {
      const qir::Tensor& from = *layer.GetInput(i);
      const Values& source = Get(from);
      VisitPart(to.shape, from.shape, layer.offsets[i], layer.pitchMultipliers[i],
                [&](size_t whole, size_t part) {
                  if (isWritten[whole]) throw std::invalid_argument("a store writes twice");
                  isWritten[whole] = true;
                  result[whole] = source[part];
                });
    }
    if (std::find(isWritten.begin(), isWritten.end(), false) != isWritten.end()) {
      throw std::invalid_argument("a store leaves a gap");
    }
  }

  // Computes a layer with several results.
  void CallForAll(const qir::Layer& layer, llvm::ArrayRef<qir::Tensor*> operands) {
    std::vector<const qir::Tensor*> results;
    for (const qir::OpResult& result : layer.GetOutputs()) {
      values_[&result].resize(result.shape.GetNumElements());
      results.push_back(&result);
    }
    Call(GetOperation(layer), operands, results);
    for (const qir::OpResult& result : layer.GetOutputs()) Round(result.shape, values_[&result]);
  }

  // A tensor for a kernel. Here all numbers are floats, but kernels have integers as indexes, and
  // booleans as conditions.
  struct Operand {
    kernels::Tensor floats;        // refers to the numbers in `values_`
    kernels::Tensor typed;         // the same numbers in the type that the kernel needs
    std::vector<uint32_t> memory;  // of `typed`, unless that has floats, too
  };
  Operand MakeOperand(const qir::Tensor& tensor, kernels::Type type) {
    Operand operand{View(tensor), {}, {}};
    operand.typed = operand.floats;
    if (type == kernels::Type::kFloat32) return operand;
    operand.memory.resize(operand.floats.Count());
    operand.typed.type = type;
    operand.typed.data = operand.memory.data();
    kernels::Compute({Op::kCast}, {&operand.floats}, {&operand.typed});
    return operand;
  }
  // Return the type that the kernel needs for input or result `i`.
  static kernels::Type GetInputType(Op op, size_t i) {
    if (op == Op::kSelect && i == 0) return kernels::Type::kBool;
    const bool isIndex = (op == Op::kGather && i == 1) || (op == Op::kRoiAlign && i == 2);
    return isIndex ? kernels::Type::kInt32 : kernels::Type::kFloat32;
  }
  static kernels::Type GetResultType(Op op, size_t i) {
    const bool isIndex = op == Op::kArgMax || op == Op::kArgMin || (op == Op::kTopK && i == 1);
    return isIndex ? kernels::Type::kInt32 : kernels::Type::kFloat32;
  }

  // Run a kernel on the numbers of `operands`, and set those of its results. Throw if the kernel
  // refuses them.
  void Call(const kernels::Operation& operation, llvm::ArrayRef<qir::Tensor*> operands,
            const qir::Tensor& result) {
    const qir::Tensor* const results[] = {&result};
    Call(operation, operands, results);
  }
  void Call(const kernels::Operation& operation, llvm::ArrayRef<qir::Tensor*> operands,
            llvm::ArrayRef<const qir::Tensor*> results) {
    std::vector<Operand> all;
    for (size_t i = 0; i < operands.size(); ++i) {
      all.push_back(MakeOperand(*operands[i], GetInputType(operation.op, i)));
    }
    for (size_t i = 0; i < results.size(); ++i) {
      all.push_back(MakeOperand(*results[i], GetResultType(operation.op, i)));
    }
    std::vector<const kernels::Tensor*> views;
    for (const Operand& operand : all) views.push_back(&operand.typed);
    const kernels::Operands inputs(views.data(), operands.size());
    const kernels::Operands outputs(views.data() + operands.size(), results.size());
    if (const char* problem = Check(operation, inputs, outputs)) {
      throw std::invalid_argument(problem);
    }
    kernels::Compute(operation, inputs, outputs);
    for (size_t i = operands.size(); i < all.size(); ++i) {
      kernels::Compute({Op::kCast}, {&all[i].typed}, {&all[i].floats});
    }
  }

  // Returns whether Functions::kInLines concerns the layer.
  static bool IsLookedUp(const qir::Layer& layer) {
    return BaseType(layer.GetInput(0)->shape.type) == qir::DataType::Int16 &&
           layer.GetOutput()->shape.IsQuantized() &&
           layer.Is<qir::SigmoidLayer, qir::TanhLayer, qir::ExpLayer, qir::EluLayer,
                    qir::HardSwishLayer, qir::RecipLayer, qir::SqrtLayer>();
  }

  // Computes a function for Functions::kInLines. `codes` are the real numbers that every 256th
  // 16-bit integer stands for, and `table` has the function's values there.
  static void LookUp(const qir::Layer& layer, const Values& x, Values& y) {
    constexpr int kStep = 256, kLowest = -32768, kHighest = 32767;
    const qir::Shape &from = layer.GetInput(0)->shape, &to = layer.GetOutput()->shape;
    Values codes(65536 / kStep + 1), table(codes.size());
    for (size_t i = 0; i < codes.size(); ++i) {
      codes[i] = from.GetScale() * (static_cast<int>(i) * kStep + kLowest - from.GetZeroPoint());
    }
    ComputeElements(layer, codes, table);
    Round(to, table);
    for (size_t i = 0; i < x.size(); ++i) {
      const int64_t number = std::lround(x[i] / from.GetScale()) + from.GetZeroPoint();
      const int code = std::clamp<int64_t>(number, kLowest, kHighest) - kLowest;
      const float value = table[code / kStep], difference = table[code / kStep + 1] - value;
      // The difference between two numbers of the table is limited to 16 bits, too.
      y[i] = value + std::clamp(difference, kLowest * to.GetScale(), kHighest * to.GetScale()) *
                         (code % kStep) / kStep;
    }
  }

  // Computes layers whose results each depend on a single element. Returns false for other layers.
  static bool ComputeElements(const qir::Layer& layer, const Values& x, Values& y) {
    const auto map = [&](auto function) {
      std::transform(x.begin(), x.end(), y.begin(), function);
      return true;
    };
    switch (layer.GetKind()) {
      case Kind::IdentityLayer:
      case Kind::ReshapeLayer:
      case Kind::QuantizeLayer:
      case Kind::DequantizeLayer:
      case Kind::RequantizeLayer:
        return map([](float v) { return v; });
      case Kind::CastLayer:
      case Kind::RelayoutLayer: {  // keep the stored numbers, whatever the types make of them
        const qir::Shape &from = layer.GetInput(0)->shape, &to = layer.GetOutput()->shape;
        return map([&](float v) {
          float stored = v / from.GetScale() + from.GetZeroPoint();
          if (from.IsQuantized()) stored = std::round(stored);
          return (stored - to.GetZeroPoint()) * to.GetScale();
        });
      }
      case Kind::ReLULayer:
        return map([](float v) { return std::max(v, 0.0f); });
      case Kind::ReLU1Layer:
        return map([](float v) { return std::clamp(v, -1.0f, 1.0f); });
      case Kind::FloorLayer:
        return map([](float v) { return std::floor(v); });
      case Kind::ReLU6Layer:
        return map([](float v) { return std::clamp(v, 0.0f, 6.0f); });
      case Kind::SigmoidLayer:
        return map([](float v) { return 1 / (1 + std::exp(-v)); });
      case Kind::TanhLayer:
        return map([](float v) { return std::tanh(v); });
      case Kind::ClipLayer: {
        const auto* clip = layer.As<qir::ClipLayer>();
        return map([&](float v) { return std::clamp(v, clip->floor, clip->ceiling); });
      }
      case Kind::EluLayer: {
        const float alpha = layer.As<qir::EluLayer>()->alpha;
        return map([&](float v) { return v > 0 ? v : alpha * std::expm1(v); });
      }
      case Kind::HardSwishLayer:
        return map([](float v) { return v * std::clamp(v + 3, 0.0f, 6.0f) / 6; });
      case Kind::ExpLayer:
        return map([](float v) { return std::exp(v); });
      case Kind::RecipLayer:
        return map([](float v) { return 1 / v; });
      case Kind::LogicalNotLayer:
        return map([](float v) { return 1 - v; });
      case Kind::NegLayer:
        return map([](float v) { return -v; });
      case Kind::AbsLayer:
        return map([](float v) { return std::abs(v); });
      case Kind::LogLayer:
        return map([](float v) { return std::log(v); });
      case Kind::RSqrtLayer:
        return map([](float v) { return 1 / std::sqrt(v); });
      case Kind::SqrtLayer:
        return map([](float v) { return std::sqrt(v); });
      case Kind::SquareLayer:
        return map([](float v) { return v * v; });
      default:
        return false;
    }
  }

  // Computes a LayerNormLayer: makes the mean 0 and the variance 1 over the axes from
  // `beginNormAxis` on, then multiplies by `gamma` and adds `beta`.
  void Normalize(const qir::LayerNormLayer& layer, Values& y) {
    const Values &x = Get(*layer.GetInput(0)), &gamma = Get(*layer.GetInput(1)),
                 &beta = Get(*layer.GetInput(2));
    // Returns the product of the extents from an axis on.
    const auto countFrom = [&](int32_t axis) {
      const auto extents = layer.GetInput(0)->shape.extents();
      return qir::Dimensions(extents.drop_front(axis < 0 ? axis + extents.size() : axis))
          .GetNumElements();
    };
    const size_t count = countFrom(layer.beginNormAxis), block = countFrom(layer.beginParamsAxis);
    for (size_t row = 0; row < x.size(); row += count) {
      double sum = 0, squares = 0;
      for (size_t i = row; i < row + count; ++i) sum += x[i];
      const double mean = sum / count;
      for (size_t i = row; i < row + count; ++i) squares += (x[i] - mean) * (x[i] - mean);
      // If all numbers are equal, their distance from the mean is 0.
      const double factor =
          squares > 0 ? 1 / std::sqrt(squares / count + qir::GetEpsilon(layer)) : 0;
      for (size_t i = row; i < row + count; ++i) {
        // `gamma` and `beta` go for a block. With fewer numbers than it has, each goes for several.
        const size_t parameter = i % block * gamma.size() / block;
        y[i] = (x[i] - mean) * factor * gamma[parameter] + beta[parameter];
      }
    }
  }

  // Returns the integers of a constant operand. qir/Operands.h tells what each operand is for.
  static std::vector<int32_t> GetInts(const qir::Layer& layer, uint32_t operand) {
    return qir::GetConstantValues<int32_t>(layer.GetInput(operand)).vec();
  }

  // Returns the parameters of the kernel that computes the layer.
  kernels::Attributes GetAttributes(const qir::Layer& layer) const {
    kernels::Attributes attributes;
    const auto size = [](const NNSize& s) {
      return kernels::Size{int32_t(s.width), int32_t(s.height)};
    };
    const auto padding = [](const NNPadding& p) {
      return kernels::Padding{int32_t(p.top), int32_t(p.bottom), int32_t(p.left), int32_t(p.right)};
    };
    if (const auto* conv = layer.As<qir::Conv2DBase>()) {
      attributes.stride = size(conv->stride);
      attributes.padding = padding(conv->padding);
      attributes.dilation = size(conv->dilationRate);
      if (const auto* group = layer.As<qir::GroupConv2DLayer>()) {
        attributes.groups = group->numGroups;
      }
      if (const auto* variant = layer.As<qir::TransposeConv2DVariant>()) {
        attributes.stride = size({variant->deconvRate.width + 1, variant->deconvRate.height + 1});
        attributes.padding = padding(GetComplementPadding(*variant));
      }
    } else if (const auto* pool = layer.As<qir::Pool2DBase>()) {
      attributes.stride = size(pool->stride);
      attributes.padding = padding(pool->padding);
      attributes.window = size(pool->filterShape);
      if (pool->stride == NNSize()) {  // one window over the whole image
        const qir::Shape& image = layer.GetInput(0)->shape;
        attributes.stride = {};
        attributes.window = size({image[2], image[1]});
      }
    } else if (const auto* softMax = layer.As<qir::SoftMaxLayer>()) {
      attributes.axis = softMax->axis;
      attributes.beta = softMax->beta;
    } else if (const auto* logarithm = layer.As<qir::LogSoftMaxLayer>()) {
      attributes.axis = logarithm->axis;
      attributes.beta = logarithm->beta;
    } else if (layer.Is<qir::L2NormLayer>()) {
      attributes.axis = GetInts(layer, 1)[0];
    } else if (const auto* concat = layer.As<qir::ConcatLayer>()) {
      attributes.axis = concat->axis;
    } else if (const auto* norm = layer.As<qir::InstanceNormLayer>()) {
      attributes.epsilon = norm->epsilon;
    } else if (const auto* depth = layer.As<qir::DepthToSpaceLayer>()) {
      attributes.block = {depth->blockSize, depth->blockSize};
    } else if (const auto* space = layer.As<qir::SpaceToDepthLayer>()) {
      attributes.block = {space->blockSize, space->blockSize};
    } else if (layer.Is<qir::BatchToSpaceLayer, qir::SpaceToBatchLayer>()) {
      const auto block = GetInts(layer, 1);
      attributes.block = {block[1], block[0]};
      const auto around = GetInts(layer, 2);
      attributes.padding = {around[0], around[1], around[2], around[3]};
    } else if (layer.Is<qir::PadLayer>()) {
      // The operand has two numbers for each axis: how many elements to add before and behind the
      // input. The kernel only needs the first.
      const auto around = GetInts(layer, 1);
      for (size_t i = 0; i < around.size(); i += 2) attributes.dimensions.push_back(around[i]);
      const qir::Constant* value = AsConstant(layer.GetInput(2));
      if (value) attributes.padValue = Read(*value)[0];
    } else if (const auto* extreme = layer.As<qir::ArgMinMaxBase>()) {
      attributes.axis = extreme->axis;
    } else if (const auto* gather = layer.As<qir::GatherLayer>()) {
      attributes.axis = gather->axis;
    } else if (const auto* resize = layer.As<qir::ResizeLayer>()) {
      attributes.sampling = {resize->alignCorners, resize->halfPixelCenters};
      if (pixels_ == Pixels::kJustBefore) {
        const auto getStep = [&](size_t axis) {
          const float from = layer.GetInput(0)->shape[axis], to = layer.GetOutput()->shape[axis];
          const float step = resize->alignCorners && to > 1 ? (from - 1) / (to - 1) : from / to;
          return std::nextafter(step, 0.0f);
        };
        attributes.sampling.heightRatio = getStep(1);
        attributes.sampling.widthRatio = getStep(2);
      }
    } else if (const auto* regions = layer.As<qir::RoiAlignLayer>()) {
      attributes.window = {regions->samplingWidth, regions->samplingHeight};
      attributes.sampling = {.widthRatio = regions->widthRatio,
                             .heightRatio = regions->heightRatio};
    } else if (const auto* nms = layer.As<qir::BoxNmsLimitLayer>()) {
      attributes.suppression = {nms->kernelKind,   nms->maxNumBox, nms->scoreThreshold,
                                nms->IoUThreshold, nms->sigma,     nms->nmsScoreThreshold};
    } else if (layer.Is<qir::HeatmapMaxKeyLayer>()) {
      attributes.epsilon = 1e-5;
    } else if (layer.Is<qir::ReduceBase, qir::TransposeLayer>()) {
      attributes.dimensions = GetInts(layer, 1);
    } else if (layer.Is<qir::SliceFamilyBase>()) {
      attributes.dimensions = GetInts(layer, 1);
      attributes.steps = layer.Is<qir::StridedSliceLayer>()
                             ? GetInts(layer, 2)
                             : std::vector<int32_t>(attributes.dimensions.size(), 1);
    }
    return attributes;
  }

  // Returns the kernel that computes the layer, with its parameters. Throws if there is none.
  kernels::Operation GetOperation(const qir::Layer& layer) const {
    static const std::map<Kind, Op> kOperations = {
        {Kind::Conv2DLayer, Op::kConv2D},
        {Kind::GroupConv2DLayer, Op::kConv2D},
        {Kind::DepthwiseConv2DLayer, Op::kDepthwiseConv2D},
        {Kind::TransposeConv2DLayer, Op::kTransposeConv2D},
        {Kind::TransposeConv2DVariant, Op::kTransposeConv2D},
        {Kind::FullyConnectedLayer, Op::kFullyConnected},
        {Kind::AvgPool2DLayer, Op::kAveragePool},
        {Kind::MaxPool2DLayer, Op::kMaxPool},
        {Kind::L2Pool2DLayer, Op::kL2Pool},
        {Kind::MinPool2DLayer, Op::kMinPool},
        {Kind::InstanceNormLayer, Op::kInstanceNorm},
        {Kind::L2NormLayer, Op::kL2Norm},
        {Kind::DepthToSpaceLayer, Op::kDepthToSpace},
        {Kind::SpaceToDepthLayer, Op::kSpaceToDepth},
        {Kind::BatchToSpaceLayer, Op::kBatchToSpace},
        {Kind::SpaceToBatchLayer, Op::kSpaceToBatch},
        {Kind::ElementWiseAddLayer, Op::kAdd},
        {Kind::ChannelWiseAddLayer, Op::kAdd},
        {Kind::ChannelWiseSubLayer, Op::kSub},
        {Kind::ChannelWiseMulLayer, Op::kMul},
        {Kind::ChannelWiseMaxLayer, Op::kMaximum},
        {Kind::ChannelWiseMinLayer, Op::kMinimum},
        {Kind::ElementWiseSubLayer, Op::kSub},
        {Kind::SquaredDifferenceLayer, Op::kSub},  // squared afterwards
        {Kind::ElementWiseMulLayer, Op::kMul},
        {Kind::ElementWiseDivLayer, Op::kDiv},
        {Kind::ElementWiseMaxLayer, Op::kMaximum},
        {Kind::ElementWiseMinLayer, Op::kMinimum},
        {Kind::LogicalAndLayer, Op::kMinimum},
        {Kind::LogicalOrLayer, Op::kMaximum},
        {Kind::PReluLayer, Op::kPRelu},
        {Kind::SoftMaxLayer, Op::kSoftmax},
        {Kind::LogSoftMaxLayer, Op::kLogSoftmax},
        {Kind::MeanLayer, Op::kMean},
        {Kind::SumLayer, Op::kReduceSum},
        {Kind::ReduceMaxLayer, Op::kReduceMax},
        {Kind::ReduceMinLayer, Op::kReduceMin},
        {Kind::ReduceAnyLayer, Op::kReduceMax},
        {Kind::ArgMaxLayer, Op::kArgMax},
        {Kind::ArgMinLayer, Op::kArgMin},
        {Kind::RoiAlignLayer, Op::kRoiAlign},
        {Kind::BboxTransformLayer, Op::kBoxTransform},
        {Kind::BoxNmsLimitLayer, Op::kBoxNms},
        {Kind::HeatmapMaxKeyLayer, Op::kHeatmapMax},
        {Kind::TopKLayer, Op::kTopK},
        {Kind::GatherLayer, Op::kGather},
        {Kind::TileLayer, Op::kTile},
        {Kind::ConcatLayer, Op::kConcat},
        {Kind::TransposeLayer, Op::kTranspose},
        {Kind::PadLayer, Op::kPad},
        {Kind::SliceLayer, Op::kStridedSlice},
        {Kind::StridedSliceLayer, Op::kStridedSlice},
    };
    if (const auto* resize = layer.As<qir::ResizeLayer>()) {
      return {resize->mode == qir::ResizeMode::kBilinear ? Op::kResizeBilinear : Op::kResizeNearest,
              GetAttributes(layer)};
    }
    // The legalization for ZUNA makes such layers, which pool a whole image.
    if (const auto* custom = layer.As<qir::BackendCustomLayer>()) {
      const qir::Shape& image = layer.GetInput(0)->shape;
      const kernels::Size window{int32_t(image[2]), int32_t(image[1])};
      return {custom->opName == "Recip2DSum" ? Op::kRecipSumPool : Op::kRecipRootPool,
              {.window = window}};
    }
    const auto operation = kOperations.find(layer.GetKind());
    if (operation == kOperations.end()) {
      throw std::invalid_argument(std::string("no kernel for ") + layer.GetKindName());
    }
    return {operation->second, GetAttributes(layer)};
  }

  std::map<const qir::Tensor*, Values> values_;
  Functions functions_;
  Pixels pixels_;
  bool rounds_ = true;
};

}  // namespace quiren::test
