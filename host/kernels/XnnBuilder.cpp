#include "host/kernels/XnnBuilder.h"

#include <algorithm>
#include <optional>

#include "host/kernels/Elements.h"

namespace quiren::kernels {
namespace {

using Setup = XnnOperator::Setup;

// XNNPACK has had other functions since 2024, when this flag came. An operator used to be made for
// a number of channels, and got an image's extents together with the operands. Now it gets the
// extents first, the channels among them, and may want memory to work in. OLD and NEW hold what
// only the functions of one time take.
#ifdef XNN_FLAG_TRANSIENT_INDIRECTION_BUFFER
#define IS_NEW_XNNPACK 1
#define OLD(...)
#define NEW(...) __VA_ARGS__
#define xnn_create_convolution2d_nhwc_qc8 xnn_create_convolution2d_nhwc_qs8_qc8w
#define xnn_reshape_convolution2d_nhwc_qc8 xnn_reshape_convolution2d_nhwc_qs8_qc8w
#define xnn_setup_convolution2d_nhwc_qc8 xnn_setup_convolution2d_nhwc_qs8_qc8w
#else
#define IS_NEW_XNNPACK 0
#define OLD(...) __VA_ARGS__
#define NEW(...)
#endif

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
#define PICK_UNSIGNED(name) Pick<T>(name##_f32, name##_qu8, nullptr)
#define PICK_UNSCALED(name) Pick<T>(name##_f32, name##_u8, name##_s8)
// The functions that set up an operator.
#define SETUP(pick, name) NEW(pick(xnn_reshape_##name), ) pick(xnn_setup_##name)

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
  data.assign(joined.Bytes() + XNN_EXTRA_BYTES, static_cast<uint8_t>(filter.zeroPoint));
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
    if (!(low_ < high_)) return;  // XNNPACK refuses bounds that leave one value, or dies of them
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
      case Op::kSub:
      case Op::kMul:
        return Binary();
      case Op::kElu:
      case Op::kFloor:
      case Op::kHardSwish:
      case Op::kSigmoid:
        return Unary();
      default:
        return;
    }
  }

 private:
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
        flipped.resize(filter.Bytes() + XNN_EXTRA_BYTES);
        std::transform(filter.As<uint8_t>(), filter.As<uint8_t>() + filter.Bytes(), flipped.begin(),
                       [](uint8_t byte) { return byte ^ 0x80; });
        weights = reinterpret_cast<const T*>(flipped.data());
        zero += isSigned ? 128 : -128;
      }
      // XNNPACK itself refuses a sum's unit that is too large for the result's, but dies of one
      // that is too small, unless each channel has its own.
      if (filter.scales.empty() && !(x_->scale * filter.scale / y_->scale >= 0x1.0p-32f)) return;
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
                        depthwise ? XNN_FLAG_DEPTHWISE_CONVOLUTION : 0 NEW(, nullptr, nullptr),
                        &op_);
                 if constexpr (std::is_same_v<T, int8_t>) {
                   if (!filter.scales.empty()) {
                     return SetUp(SETUP(, convolution2d_nhwc_qc8), in[0], in[1], in[2] / joined);
                   }
                 }
                 SetUp(SETUP(PICK, convolution2d_nhwc), in[0], in[1], in[2] / joined);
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
                        filter[0], in[3], filter[0], arguments..., 0 NEW(, nullptr, nullptr), &op_);
               });
    const auto extraHeight = static_cast<uint32_t>(std::max<int64_t>(height, 0));
    const auto extraWidth = static_cast<uint32_t>(std::max<int64_t>(width, 0));
    SetUp(SETUP(PICK, deconvolution2d_nhwc), in[0], in[1], in[2], extraHeight, extraWidth);
  }

  void FullyConnected() {
    const Shape& filter = call_.inputs[1]->shape;
    const size_t outputs = filter[0], inputs = filter[1];
    WithFilter(
        *call_.inputs[1], xnn_create_fully_connected_nc_f32, xnn_create_fully_connected_nc_qu8,
        xnn_create_fully_connected_nc_qs8, nullptr, [&](auto create, auto... arguments) {
          create(inputs, outputs, inputs, outputs, arguments..., 0 NEW(, nullptr, nullptr), &op_);
        });
    SetUp(SETUP(PICK, fully_connected_nc), x_->Count() / inputs);
  }

  void MaxPool() {
    if (kQuantised && !SameQuantisation(*x_, *y_)) return;
    Shape in = x_->shape;
    // XNNPACK lists the pixels of all windows in an image, once for all images. Rows that no window
    // joins are images, too.
    const bool joinsRows = attributes_.window.height > 1 || attributes_.stride.height > 1;
    if (!joinsRows) in[0] *= std::exchange(in[1], 1);
    WithWindow(attributes_.window, [&](auto... window) {
      PICK_UNSCALED(xnn_create_max_pooling2d_nhwc)
      (window..., 1, 1, OLD(in[3], in[3], in[3], ) low_, high_, 0, &op_);
    });
    SetUp(SETUP(PICK_UNSCALED, max_pooling2d_nhwc), in[0], in[1], in[2] NEW(, in[3], in[3], in[3]));
  }

  void AveragePool() {
    const Shape& in = x_->shape;
    const Padding& padding = attributes_.padding;
    Size window = attributes_.window;
    const bool isWhole = padding.top == 0 && padding.left == 0 && y_->shape.Count(1, 3) == 1 &&
                         window.height >= in[1] && window.width >= in[2];
    if (isWhole) window = {in[2], in[1]};
    // Its sums have 32 bits. Those of more pixels would lose digits of floats, and then overflow.
    constexpr int64_t kMostPixels = 1 << 20;
    if (int64_t{std::min(window.height, in[1])} * std::min(window.width, in[2]) > kMostPixels) {
      return;
    }
    // It divides by the result's scale times the pixels, and dies when that is infinite.
    if (kQuantised && std::isinf(y_->scale * kMostPixels)) return;
    // Since 2024 it gets lost where a window reaches over both edges.
    if (IS_NEW_XNNPACK && window.height > in[1]) return;
    const auto create = [&](auto function, auto... arguments) {
      if constexpr (kQuantised) {
        function(arguments..., static_cast<T>(x_->zeroPoint), x_->scale,
                 static_cast<T>(y_->zeroPoint), y_->scale, low_, high_, 0, &op_);
      } else {
        function(arguments..., low_, high_, 0, &op_);
      }
    };
#if !IS_NEW_XNNPACK
    if (isWhole) {
      create(PICK(xnn_create_global_average_pooling_nwc), in[3], in[3], in[3]);
      return SetUp(PICK(xnn_setup_global_average_pooling_nwc), in[0], in.Count(1, 3));
    }
#endif
    if constexpr (!std::is_same_v<T, int8_t>) {
      WithWindow(window,
                 [&](uint32_t top, uint32_t right, uint32_t bottom, uint32_t left, auto... rest) {
                   // It would count the padding as pixels.
                   if (kQuantised && top + right + bottom + left > 0) return;
                   create(PICK_UNSIGNED(xnn_create_average_pooling2d_nhwc), top, right, bottom,
                          left, rest... OLD(, in[3], in[3], in[3]));
                 });
      SetUp(SETUP(PICK_UNSIGNED, average_pooling2d_nhwc), in[0], in[1],
            in[2] NEW(, in[3], in[3], in[3]));
    }
  }

  // Calls create with a pool's padding, window and stride.
  template <class Create>
  void WithWindow(const Size& window, Create create) {
    const Padding& padding = attributes_.padding;
    const Size& stride = attributes_.stride;
    const auto bottom =
        PaddingAfter(x_->shape[1], padding.top, window.height, stride.height, y_->shape[1]);
    const auto right =
        PaddingAfter(x_->shape[2], padding.left, window.width, stride.width, y_->shape[2]);
    if (!bottom || !right) return;
    // It lists every pixel of a window, also in the padding: gigabytes where a large one is nearly
    // nothing else.
    const auto isPadding = [](int32_t window, int32_t image) {
      return window > 16 && window / 2 > image;
    };
    if (isPadding(window.height, x_->shape[1]) || isPadding(window.width, x_->shape[2])) return;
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
    const Shape &in = x_->shape, &out = y_->shape;
    PICK_UNSCALED(xnn_create_resize_bilinear2d_nhwc)
    (OLD(in[3], in[3], in[3]) NEW(out[1], out[2]), XNN_FLAG_TENSORFLOW_LEGACY_MODE, &op_);
    SetUp(SETUP(PICK_UNSCALED, resize_bilinear2d_nhwc), in[0], in[1], in[2],
          OLD(out[1], out[2]) NEW(in[3], in[3], in[3]));
  }

  // Floats are added as fast by the plain kernel.
  void Binary() {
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
#if IS_NEW_XNNPACK
      // It has no bounds, and dies of units that are too far apart.
      const auto fits = [&](float unit) {
        return unit / y_->scale >= 0x1p-10f && unit / y_->scale < 0x1p8f;
      };
      if (call_.op == Op::kMul || low_ > std::numeric_limits<T>::min() ||
          high_ < std::numeric_limits<T>::max() || !fits(x_->scale) || !fits(b->scale)) {
        return;
      }
      const xnn_quantization_params ofX = {x_->zeroPoint, x_->scale},
                                    ofB = {b->zeroPoint, b->scale},
                                    ofY = {y_->zeroPoint, y_->scale};
      xnn_create_binary_elementwise_nd(
          call_.op == Op::kAdd ? xnn_binary_add : xnn_binary_subtract,
          std::is_signed_v<T> ? xnn_datatype_qint8 : xnn_datatype_quint8, &ofX, &ofB, &ofY, 0,
          &op_);
#else
      const auto [create, setUp] =
          call_.op == Op::kAdd ? std::pair(PICK(xnn_create_add_nd), PICK(xnn_setup_add_nd))
          : call_.op == Op::kSub
              ? std::pair(PICK(xnn_create_subtract_nd), PICK(xnn_setup_subtract_nd))
              : std::pair(PICK(xnn_create_multiply_nd), PICK(xnn_setup_multiply_nd));
      create(x_->zeroPoint, x_->scale, b->zeroPoint, b->scale, y_->zeroPoint, y_->scale, low_,
             high_, 0, &op_);
#endif
      setup_ = [=](xnn_operator_t op, const Tensor* x, const Tensor* y, pthreadpool_t pool) {
        size_t first[kMaxRank], second[kMaxRank];
        std::copy(x->shape.begin(), x->shape.end(), first);
        std::copy(b->shape.begin(), b->shape.end(), second);
#if IS_NEW_XNNPACK
        const xnn_status status = xnn_reshape_binary_elementwise_nd(op, x->shape.rank(), first,
                                                                    b->shape.rank(), second, pool);
        if (status != xnn_status_success) return status;
        return xnn_setup_binary_elementwise_nd(op, x->data, b->data, y->data);
#else
        return setUp(op, x->shape.rank(), first, b->shape.rank(), second, x->As<T>(), b->As<T>(),
                     y->As<T>(), pool);
#endif
      };
    }
  }

  // The plain kernels are fast enough with all others.
  void Unary() {
    if constexpr (!kQuantised) {
      // With AVX-512, its sigmoids are NaN beyond 1e26, where masks lie. A plain loop is right, and
      // takes a microsecond for a few elements. For many, it would take eight times as long.
      constexpr int64_t kFew = 1000;
      if (call_.op == Op::kSigmoid && y_->Count() < kFew) return;
#if IS_NEW_XNNPACK
      const xnn_unary_params parameters = {.elu = {attributes_.alpha}};
      const xnn_quantization_params unit = {0, 1};
      xnn_create_unary_elementwise_nc(call_.op == Op::kElu       ? xnn_unary_elu
                                      : call_.op == Op::kFloor   ? xnn_unary_floor
                                      : call_.op == Op::kSigmoid ? xnn_unary_sigmoid
                                                                 : xnn_unary_hardswish,
                                      xnn_datatype_fp32, xnn_datatype_fp32, &parameters, &unit,
                                      &unit, 0, &op_);
      SetUp(xnn_reshape_unary_elementwise_nc, xnn_setup_unary_elementwise_nc, y_->Count(), 1, 1, 1);
#else
      const auto make = [&](auto create, auto setUp, auto... arguments) {
        create(1, 1, 1, arguments..., 0, &op_);
        SetUp(setUp, y_->Count());
      };
      if (call_.op == Op::kElu)
        make(xnn_create_elu_nc_f32, xnn_setup_elu_nc_f32, attributes_.alpha);
      if (call_.op == Op::kFloor) make(xnn_create_floor_nc_f32, xnn_setup_floor_nc_f32);
      if (call_.op == Op::kSigmoid) make(xnn_create_sigmoid_nc_f32, xnn_setup_sigmoid_nc_f32);
      if (call_.op == Op::kHardSwish) make(xnn_create_hardswish_nc_f32, xnn_setup_hardswish_nc_f32);
#endif
    }
  }

  void Softmax() {
    const Shape& shape = x_->shape;
    const auto last = static_cast<int32_t>(shape.rank()) - 1;
    if (attributes_.axis != last && attributes_.axis != -1) return;
    const size_t channels = shape[last], rows = shape.Count(0, last);
    if constexpr (std::is_same_v<T, uint8_t>) {
      constexpr size_t kMost = 512;  // the sum of more can leave XNNPACK's 32 bits
      if (channels > kMost) return;
      xnn_create_softmax_nc_qu8(OLD(channels, channels, channels, ) x_->scale * attributes_.beta,
                                static_cast<uint8_t>(y_->zeroPoint), y_->scale, 0, &op_);
      SetUp(SETUP(, softmax_nc_qu8), NEW(channels, channels, channels, ) rows);
    } else if constexpr (!kQuantised) {
      if (attributes_.beta != 1) return;
      xnn_create_softmax_nc_f32(OLD(channels, channels, channels, ) 0, &op_);
      SetUp(SETUP(, softmax_nc_f32), NEW(channels, channels, channels, ) rows);
    }
  }

  // Called with a SETUP and the extents that it takes.
#if IS_NEW_XNNPACK
  void SetUp(auto reshape, auto setUp, auto... extents) {
    struct alignas(64) Line {
      std::byte bytes[64];
    };
    setup_ = [=, workspace = std::vector<Line>()](xnn_operator_t op, const Tensor* x,
                                                  const Tensor* y, pthreadpool_t pool) mutable {
      // It answers the size and alignment of the workspace, the height and width of the result,
      // both or nothing.
      size_t size = 0, others[3];
      xnn_status status;
      if constexpr (requires { reshape(op, extents..., pool); }) {
        status = reshape(op, extents..., pool);
      } else if constexpr (requires { reshape(op, extents..., &size, others, pool); }) {
        status = reshape(op, extents..., &size, others, pool);
      } else {
        status = reshape(op, extents..., &size, others, others + 1, others + 2, pool);
      }
      if (status != xnn_status_success) return status;
      if constexpr (requires { setUp(op, x->As<T>(), y->As<T>()); }) {
        return setUp(op, x->As<T>(), y->As<T>());
      } else {
        workspace.resize(size / sizeof(Line) + 1);
        return setUp(op, workspace.data(), x->As<T>(), y->As<T>());
      }
    };
  }
#else
  void SetUp(auto setUp, auto... extents) {
    setup_ = [=](xnn_operator_t op, const Tensor* x, const Tensor* y, pthreadpool_t pool) {
      return setUp(op, extents..., x->As<T>(), y->As<T>(), pool);
    };
  }
#endif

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
