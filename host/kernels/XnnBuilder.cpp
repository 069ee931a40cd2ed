#include "host/kernels/XnnBuilder.h"

#include <algorithm>
#include <optional>

#include "host/kernels/Elements.h"

namespace quiren::kernels {
namespace {

using Setup = XnnOperator::Setup;

// Beyond this, XNNPACK's 32-bit arithmetic on image positions could overflow.
constexpr int32_t kMaxAttribute = 1 << 14;

// Of XNNPACK's functions for one operation, the one for element type T.
template <class T, class Float, class Unsigned, class Signed>
constexpr auto Pick(Float ofFloat, Unsigned ofUnsigned, Signed ofSigned) {
  if constexpr (std::is_same_v<T, float>) {
    return ofFloat;
  } else if constexpr (std::is_same_v<T, uint8_t>) {
    return ofUnsigned;
  } else {
    return ofSigned;
  }
}
#define PICK(name) Pick<T>(name##_f32, name##_qu8, name##_qs8)
#define PICK_UNSCALED(name) Pick<T>(name##_f32, name##_u8, name##_s8)

// How much of an image's axis a filter covers.
int64_t Reach(int64_t taps, int64_t dilation) { return (taps - 1) * dilation + 1; }

// The padding behind an image that makes XNNPACK derive the extent that the result has.
std::optional<uint32_t> PaddingAfter(int64_t in, int64_t before, int64_t window, int64_t stride,
                                     int64_t out) {
  const int64_t after = (out - 1) * stride + window - in - before;
  if (after > kMaxAttribute) return std::nullopt;
  if (after >= 0) return after;
  // Part of the image is left over; less than a stride makes no further output.
  return -after < stride ? std::optional<uint32_t>(0) : std::nullopt;
}

// The filter as it is when so many neighbouring columns are one pixel of more channels. Rows that
// end within a pixel are filled up with zeros.
Tensor JoinColumns(const Tensor& filter, int32_t columns, std::vector<uint8_t>& data) {
  Tensor joined = filter;
  joined.shape[2] = (filter.shape[2] - 1) / columns + 1;
  joined.shape[3] = filter.shape[3] * columns;
  data.assign(joined.Bytes(), static_cast<uint8_t>(filter.zeroPoint));
  joined.data = data.data();
  const int64_t row = filter.shape.Count(2, 4), joinedRow = joined.shape.Count(2, 4);
  for (int64_t i = 0; i < filter.shape.Count(0, 2); ++i) {
    std::copy_n(filter.As<uint8_t>() + i * row, row, joined.As<uint8_t>() + i * joinedRow);
  }
  return joined;
}

// Builds the XNNPACK operator for one operation on data of type T.
template <class T>
class Builder {
 public:
  static constexpr bool kQuantised = std::is_integral_v<T>;

  explicit Builder(const Call& call)
      : call_(call), attributes_(call.attributes), x_(&call.x()), y_(&call.y()) {
    low_ = high_ = 0;
    if constexpr (kQuantised) {
      low_ = Round<T>(attributes_.low / y_->scale, y_->zeroPoint);
      high_ = Round<T>(attributes_.high / y_->scale, y_->zeroPoint);
    } else {
      low_ = attributes_.low;
      high_ = attributes_.high;
    }
  }

  xnn_operator_t op() const { return op_; }
  Setup setup() { return std::move(setup_); }

  void Build() {
    switch (call_.op) {
      case Op::kConv2D:
      case Op::kDepthwiseConv2D:
        return Convolution();
      case Op::kTransposeConv2D:
        return TransposeConvolution();
      case Op::kFullyConnected:
        return FullyConnected();
      case Op::kMaxPool:
        return MaxPool();
      case Op::kAveragePool:
        return AveragePool();
      case Op::kResizeBilinear:
        return ResizeBilinear();
      case Op::kSoftmax:
        return Softmax();
      case Op::kAdd:
        return Binary(PICK(xnn_create_add_nd), PICK(xnn_setup_add_nd));
      case Op::kSub:
        return Binary(PICK(xnn_create_subtract_nd), PICK(xnn_setup_subtract_nd));
      case Op::kMul:
        return Binary(PICK(xnn_create_multiply_nd), PICK(xnn_setup_multiply_nd));
      default:
        if constexpr (kQuantised)
          return;
        else
          return Float();
    }
  }

 private:
  // What only exists for floats.
  void Float() {
    switch (call_.op) {
      case Op::kDiv:
        return Binary(xnn_create_divide_nd_f32, xnn_setup_divide_nd_f32);
      case Op::kMaximum:
        return Binary([](float, float, uint32_t flags,
                         xnn_operator_t* op) { return xnn_create_maximum_nd_f32(flags, op); },
                      xnn_setup_maximum_nd_f32);
      case Op::kMinimum:
        return Binary([](float, float, uint32_t flags,
                         xnn_operator_t* op) { return xnn_create_minimum_nd_f32(flags, op); },
                      xnn_setup_minimum_nd_f32);
      case Op::kRelu:
        return Clamp(0, std::numeric_limits<float>::infinity());
      case Op::kRelu1:
        return Clamp(-1, 1);
      case Op::kRelu6:
        return Clamp(0, 6);
      case Op::kElu:
        return Unary(xnn_create_elu_nc_f32, xnn_setup_elu_nc_f32, attributes_.alpha);
      case Op::kSigmoid:
        return Unary(xnn_create_sigmoid_nc_f32, xnn_setup_sigmoid_nc_f32);
      case Op::kHardSwish:
        return Unary(xnn_create_hardswish_nc_f32, xnn_setup_hardswish_nc_f32);
      case Op::kAbs:
        return Unary(xnn_create_abs_nc_f32, xnn_setup_abs_nc_f32);
      case Op::kNeg:
        return Unary(xnn_create_negate_nc_f32, xnn_setup_negate_nc_f32);
      case Op::kSqrt:
        return Unary(xnn_create_square_root_nc_f32, xnn_setup_square_root_nc_f32);
      case Op::kFloor:
        return Unary(xnn_create_floor_nc_f32, xnn_setup_floor_nc_f32);
      default:
        return;
    }
  }

  // Calls create(function, arguments...) with XNNPACK's function for this pair of data and filter,
  // and the arguments that all operations with a filter share.
  template <class OfFloat, class OfUnsigned, class OfSigned, class OfChannels, class Create>
  void WithFilter(const Tensor& filter, OfFloat ofFloat, OfUnsigned ofUnsigned, OfSigned ofSigned,
                  OfChannels ofChannels, Create create) {
    const void* bias = call_.inputs[2]->data;
    if constexpr (!kQuantised) {
      create(ofFloat, filter.As<float>(), static_cast<const float*>(bias), low_, high_);
    } else {
      // Int8 and UInt8 are one type seen twice: with the top bit flipped, a filter of the one is a
      // filter of the other.
      std::vector<uint8_t> flipped;
      const T* weights = filter.As<T>();
      int32_t zero = filter.zeroPoint;
      const bool isSigned = filter.type == Type::kInt8;
      if (isSigned != std::is_signed_v<T>) {
        flipped.resize(filter.Bytes());
        std::transform(filter.As<uint8_t>(), filter.As<uint8_t>() + flipped.size(), flipped.begin(),
                       [](uint8_t byte) { return byte ^ 0x80; });
        weights = reinterpret_cast<const T*>(flipped.data());
        zero += isSigned ? 128 : -128;
      }
      // XNNPACK itself refuses a sum's unit that is too large for the result's, but dies of one
      // that is too small.
      const auto isTooSmall = [&](float scale) {
        return !(x_->scale * scale / y_->scale >= 0x1.0p-32f);
      };
      if (filter.scales.empty() ? isTooSmall(filter.scale)
                                : std::ranges::any_of(filter.scales, isTooSmall)) {
        return;
      }
      const auto in = static_cast<T>(x_->zeroPoint), out = static_cast<T>(y_->zeroPoint);
      const auto* sums = static_cast<const int32_t*>(bias);
      if constexpr (std::is_same_v<T, uint8_t>) {
        if (!filter.scales.empty()) return;
        create(ofUnsigned, in, x_->scale, static_cast<uint8_t>(zero), filter.scale, weights, sums,
               out, y_->scale, low_, high_);
      } else if (zero != 0) {
        return;
      } else if (filter.scales.empty()) {
        create(ofSigned, in, x_->scale, filter.scale, weights, sums, out, y_->scale, low_, high_);
      } else if constexpr (!std::is_null_pointer_v<OfChannels>) {
        create(ofChannels, in, x_->scale, filter.scales.data(), weights, sums, out, y_->scale, low_,
               high_);
      }
    }
  }

  // How many columns a stride passes over at once. Images of few channels take XNNPACK less memory
  // and time when those are one pixel: it looks at eight channels at a time.
  int32_t JoinableColumns() const {
    const int32_t columns = attributes_.stride.width;
    const bool fits = kQuantised && call_.op == Op::kConv2D && attributes_.groups == 1 &&
                      attributes_.dilation.width == 1 && x_->shape[3] <= 8 / columns &&
                      x_->shape[2] % columns == 0 && attributes_.padding.left % columns == 0;
    return fits ? columns : 1;
  }

  void Convolution() {
    const int32_t joined = JoinableColumns();
    std::vector<uint8_t> joinedFilter;
    const Tensor filter =
        joined > 1 ? JoinColumns(*call_.inputs[1], joined, joinedFilter) : *call_.inputs[1];
    const Shape& in = x_->shape;
    const int32_t height = filter.shape[1], width = filter.shape[2];
    const size_t channels = in[3] * joined, outputs = y_->shape[3];
    const Padding& padding = attributes_.padding;
    const int32_t left = padding.left / joined;
    const Size& dilation = attributes_.dilation;
    const Size stride{attributes_.stride.width / joined, attributes_.stride.height};
    const bool depthwise = call_.op == Op::kDepthwiseConv2D;
    const auto bottom = PaddingAfter(in[1], padding.top, Reach(height, dilation.height),
                                     stride.height, y_->shape[1]);
    const auto right = PaddingAfter(in[2] / joined, left, Reach(width, dilation.width),
                                    stride.width, y_->shape[2]);
    if (!bottom || !right) return;
    const size_t groups = depthwise ? in[3] : attributes_.groups;
    WithFilter(filter, xnn_create_convolution2d_nhwc_f32, xnn_create_convolution2d_nhwc_qu8,
               xnn_create_convolution2d_nhwc_qs8, xnn_create_convolution2d_nhwc_qc8,
               [&](auto create, auto... arguments) {
                 create(padding.top, *right, *bottom, left, height, width, stride.height,
                        stride.width, dilation.height, dilation.width, groups, channels / groups,
                        outputs / groups, channels, outputs, arguments...,
                        depthwise ? XNN_FLAG_DEPTHWISE_CONVOLUTION : 0, &op_);
                 if constexpr (std::is_same_v<T, int8_t>) {
                   if (!filter.scales.empty()) {
                     return SetUpImage(xnn_setup_convolution2d_nhwc_qc8, joined);
                   }
                 }
                 SetUpImage(PICK(xnn_setup_convolution2d_nhwc), joined);
               });
  }

  void TransposeConvolution() {
    const Shape& in = x_->shape;
    const Shape& filter = call_.inputs[1]->shape;
    const Padding& padding = attributes_.padding;
    const Size &stride = attributes_.stride, &dilation = attributes_.dilation;
    // How far the result goes beyond what its inputs reach, or, below 0, falls short of it.
    const int64_t height = int64_t{y_->shape[1]} + padding.top - Reach(filter[1], dilation.height) -
                           (in[1] - int64_t{1}) * stride.height;
    const int64_t width = int64_t{y_->shape[2]} + padding.left - Reach(filter[2], dilation.width) -
                          (in[2] - int64_t{1}) * stride.width;
    if (height >= stride.height || width >= stride.width || -height > kMaxAttribute ||
        -width > kMaxAttribute) {
      return;
    }
    // XNNPACK computes every stride-th column by itself and gets lost where there are none.
    if (y_->shape[1] < stride.height || y_->shape[2] < stride.width) return;
    const auto bottom = static_cast<uint32_t>(std::max<int64_t>(-height, 0));
    const auto right = static_cast<uint32_t>(std::max<int64_t>(-width, 0));
    WithFilter(*call_.inputs[1], xnn_create_deconvolution2d_nhwc_f32,
               xnn_create_deconvolution2d_nhwc_qu8, xnn_create_deconvolution2d_nhwc_qs8, nullptr,
               [&](auto create, auto... arguments) {
                 create(padding.top, right, bottom, padding.left, filter[1], filter[2],
                        stride.height, stride.width, dilation.height, dilation.width, 1, in[3],
                        filter[0], in[3], filter[0], arguments..., 0, &op_);
               });
    const auto extraHeight = static_cast<uint32_t>(std::max<int64_t>(height, 0));
    const auto extraWidth = static_cast<uint32_t>(std::max<int64_t>(width, 0));
    setup_ = [x = x_, y = y_, extraHeight, extraWidth](xnn_operator_t op, pthreadpool_t pool) {
      return PICK(xnn_setup_deconvolution2d_nhwc)(op, x->shape[0], x->shape[1], x->shape[2],
                                                  extraHeight, extraWidth, x->As<T>(), y->As<T>(),
                                                  pool);
    };
  }

  void FullyConnected() {
    const Shape& filter = call_.inputs[1]->shape;
    const size_t outputs = filter[0], inputs = filter[1];
    WithFilter(*call_.inputs[1], xnn_create_fully_connected_nc_f32,
               xnn_create_fully_connected_nc_qu8, xnn_create_fully_connected_nc_qs8, nullptr,
               [&](auto create, auto... arguments) {
                 create(inputs, outputs, inputs, outputs, arguments..., 0, &op_);
               });
    SetUpRows(PICK(xnn_setup_fully_connected_nc), x_->Count() / inputs);
  }

  void MaxPool() {
    if (kQuantised && !SameQuantisation(*x_, *y_)) return;
    WithWindow([&](auto... window) {
      PICK_UNSCALED(xnn_create_max_pooling2d_nhwc)
      (window..., 1, 1, x_->shape[3], x_->shape[3], x_->shape[3], low_, high_, 0, &op_);
    });
    SetUpImage(PICK_UNSCALED(xnn_setup_max_pooling2d_nhwc));
  }

  void AveragePool() {
    const Shape& in = x_->shape;
    const size_t channels = in[3];
    const Padding& padding = attributes_.padding;
    const Size& window = attributes_.window;
    // Its sums have 32 bits. Those of more pixels would lose digits of floats, and then overflow.
    constexpr int64_t kMostPixels = 1 << 20;
    if (int64_t{std::min(window.height, in[1])} * std::min(window.width, in[2]) > kMostPixels) {
      return;
    }
    const auto quantised = [&](auto create, auto... arguments) {
      create(arguments..., static_cast<T>(x_->zeroPoint), x_->scale, static_cast<T>(y_->zeroPoint),
             y_->scale, low_, high_, 0, &op_);
    };
    if (padding.top == 0 && padding.left == 0 && y_->shape.Count(1, 3) == 1 &&
        window.height >= in[1] && window.width >= in[2]) {
      if constexpr (kQuantised) {
        quantised(PICK(xnn_create_global_average_pooling_nwc), channels, channels, channels);
      } else {
        xnn_create_global_average_pooling_nwc_f32(channels, channels, channels, low_, high_, 0,
                                                  &op_);
      }
      setup_ = [x = x_, y = y_](xnn_operator_t op, pthreadpool_t pool) {
        return PICK(xnn_setup_global_average_pooling_nwc)(op, x->shape[0], x->shape.Count(1, 3),
                                                          x->As<T>(), y->As<T>(), pool);
      };
      return;
    }
    if constexpr (!std::is_same_v<T, int8_t>) {
      WithWindow([&](uint32_t top, uint32_t right, uint32_t bottom, uint32_t left, auto... rest) {
        if constexpr (kQuantised) {
          // It would count the padding as pixels.
          if (top + right + bottom + left > 0) return;
          quantised(xnn_create_average_pooling2d_nhwc_qu8, top, right, bottom, left, rest...,
                    channels, channels, channels);
        } else {
          xnn_create_average_pooling2d_nhwc_f32(top, right, bottom, left, rest..., channels,
                                                channels, channels, low_, high_, 0, &op_);
        }
      });
      SetUpImage(Pick<T>(xnn_setup_average_pooling2d_nhwc_f32, xnn_setup_average_pooling2d_nhwc_qu8,
                         nullptr));
    }
  }

  // Calls create with a pool's padding, window and stride.
  template <class Create>
  void WithWindow(Create create) {
    const Padding& padding = attributes_.padding;
    const Size &stride = attributes_.stride, &window = attributes_.window;
    const auto bottom =
        PaddingAfter(x_->shape[1], padding.top, window.height, stride.height, y_->shape[1]);
    const auto right =
        PaddingAfter(x_->shape[2], padding.left, window.width, stride.width, y_->shape[2]);
    if (!bottom || !right) return;
    // A window that lies in the padding altogether is none of XNNPACK's.
    if (std::max<int64_t>(padding.top, *bottom) >= window.height ||
        std::max<int64_t>(padding.left, *right) >= window.width) {
      return;
    }
    create(padding.top, *right, *bottom, padding.left, window.height, window.width, stride.height,
           stride.width);
  }

  void ResizeBilinear() {
    const Sampling& sampling = attributes_.sampling;
    const bool isPlain = !sampling.alignCorners && !sampling.halfPixelCenters &&
                         sampling.widthRatio == 0 && sampling.heightRatio == 0 &&
                         std::isinf(attributes_.low) && std::isinf(attributes_.high);
    if (!isPlain || (kQuantised && !SameQuantisation(*x_, *y_))) return;
    const size_t channels = x_->shape[3];
    PICK_UNSCALED(xnn_create_resize_bilinear2d_nhwc)
    (channels, channels, channels, XNN_FLAG_TENSORFLOW_LEGACY_MODE, &op_);
    setup_ = [x = x_, y = y_](xnn_operator_t op, pthreadpool_t pool) {
      return PICK_UNSCALED(xnn_setup_resize_bilinear2d_nhwc)(op, x->shape[0], x->shape[1],
                                                             x->shape[2], y->shape[1], y->shape[2],
                                                             x->As<T>(), y->As<T>(), pool);
    };
  }

  template <class Create, class SetUp>
  void Binary(Create create, SetUp setup) {
    const Tensor* b = call_.inputs[1];
    // XNNPACK derives the result's extents: the larger ones of the operands.
    const Shape& result = y_->shape;
    for (size_t i = 0; i < result.rank(); ++i) {
      const auto extent = [&](const Shape& shape) {
        const size_t missing = result.rank() - shape.rank();
        return i < missing ? 1 : shape[i - missing];
      };
      if (std::max(extent(x_->shape), extent(b->shape)) != result[i]) return;
    }
    if constexpr (kQuantised) {
      create(static_cast<T>(x_->zeroPoint), x_->scale, static_cast<T>(b->zeroPoint), b->scale,
             static_cast<T>(y_->zeroPoint), y_->scale, low_, high_, 0, &op_);
    } else {
      create(low_, high_, 0, &op_);
    }
    setup_ = [x = x_, b, y = y_, setup](xnn_operator_t op, pthreadpool_t pool) {
      size_t first[kMaxRank], second[kMaxRank];
      std::copy(x->shape.begin(), x->shape.end(), first);
      std::copy(b->shape.begin(), b->shape.end(), second);
      return setup(op, x->shape.rank(), first, b->shape.rank(), second, x->As<T>(), b->As<T>(),
                   y->As<T>(), pool);
    };
  }

  template <class Create, class SetUp, class... Arguments>
  void Unary(Create create, SetUp setup, Arguments... arguments) {
    create(1, 1, 1, arguments..., 0, &op_);
    SetUpRows(setup, y_->Count());
  }

  void Clamp(float low, float high) {
    Unary(xnn_create_clamp_nc_f32, xnn_setup_clamp_nc_f32, low, high);
  }

  void Softmax() {
    const Shape& shape = x_->shape;
    const auto last = static_cast<int32_t>(shape.rank()) - 1;
    if (attributes_.axis != last && attributes_.axis != -1) return;
    const size_t channels = shape[last], rows = shape.Count(0, last);
    if constexpr (std::is_same_v<T, uint8_t>) {
      constexpr size_t kMost = 512;  // the sum of more can leave XNNPACK's 32 bits
      if (channels > kMost) return;
      xnn_create_softmax_nc_qu8(channels, channels, channels, x_->scale * attributes_.beta,
                                static_cast<uint8_t>(y_->zeroPoint), y_->scale, 0, &op_);
      SetUpRows(xnn_setup_softmax_nc_qu8, rows);
    } else if constexpr (!kQuantised) {
      if (attributes_.beta != 1) return;
      xnn_create_softmax_nc_f32(channels, channels, channels, 0, &op_);
      SetUpRows(xnn_setup_softmax_nc_f32, rows);
    }
  }

  template <class SetUp>
  void SetUpImage(SetUp setup, int32_t joined = 1) {
    setup_ = [x = x_, y = y_, setup, joined](xnn_operator_t op, pthreadpool_t pool) {
      return setup(op, x->shape[0], x->shape[1], x->shape[2] / joined, x->As<T>(), y->As<T>(),
                   pool);
    };
  }

  template <class SetUp>
  void SetUpRows(SetUp setup, size_t rows) {
    setup_ = [x = x_, y = y_, setup, rows](xnn_operator_t op, pthreadpool_t pool) {
      return setup(op, rows, x->As<T>(), y->As<T>(), pool);
    };
  }

  const Call& call_;
  const Attributes& attributes_;
  const Tensor* x_;
  const Tensor* y_;
  T low_, high_;
  xnn_operator_t op_ = nullptr;
  Setup setup_;
};

}  // namespace

BuiltOperator BuildXnnOperator(const Call& call) {
  const Attributes& a = call.attributes;
  BuiltOperator result;
  if (std::max({a.padding.top, a.padding.left, a.stride.width, a.stride.height, a.dilation.width,
                a.dilation.height, a.window.width, a.window.height}) > kMaxAttribute) {
    return result;
  }
  WithElements<float, uint8_t, int8_t>(call.x(), [&]<class T>(Elements<T>) {
    if (call.y().type != call.x().type) return;
    Builder<T> builder(call);
    builder.Build();
    result = {builder.op(), builder.setup()};
  });
  return result;
}

}  // namespace quiren::kernels
