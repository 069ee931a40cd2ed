#include "host/kernels/XnnBuilder.h"

#include <algorithm>
#include <optional>

#include "host/kernels/Elements.h"

namespace quiren::kernels {
namespace {

using Setup = XnnOperator::Setup;

// This file supports two versions of XNNPACK: that of February 2022, and that of November 2024,
// which has other functions and the flag that is tested here. For example, an average pool takes
// these calls:
//
//   old: create(channels, ...), setup(extents, x, y)
//   new: create(...), reshape(extents and channels), setup(workspace, x, y)
//
// An argument or call in OLD(...) only exists for the old version, one in NEW(...) for the new one.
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

// The greatest padding, stride, dilation and window that are given to XNNPACK. With greater ones
// its 32-bit arithmetic on positions in an image could overflow.
constexpr int32_t kMaxAttribute = 1 << 14;

// Returns the XNNPACK function for elements of type T: `ofFloat`, `ofUnsigned` or `ofSigned`. For
// many operations, XNNPACK has a function for each element type. Its name ends with the type, for
// instance with _f32.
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
// Call Pick with the functions whose names begin with `name`.
#define PICK(name) Pick<T>(name##_f32, name##_qu8, name##_qs8)
#define PICK_UNSIGNED(name) Pick<T>(name##_f32, name##_qu8, nullptr)   // there is none for int8_t
#define PICK_UNSCALED(name) Pick<T>(name##_f32, name##_u8, name##_s8)  // these ignore scales
// Gives the XNNPACK functions that Builder::MakeSetup takes. For example, if T is float,
// SETUP(PICK, convolution2d_nhwc) gives xnn_reshape_convolution2d_nhwc_f32 and
// xnn_setup_convolution2d_nhwc_f32. The old version of XNNPACK only has the second function. `pick`
// is the macro that adds the type, here _f32. Leave `pick` empty if `name` already has a type:
// SETUP(, softmax_nc_f32).
#define SETUP(pick, name) NEW(pick(xnn_reshape_##name), ) pick(xnn_setup_##name)

// Returns how many rows of an image a filter with `taps` rows covers. With a dilation, there are
// gaps between the filter's rows: 3 rows with a dilation of 2 cover 5 rows of the image. Columns
// work in the same way.
int64_t GetFilterExtent(int64_t taps, int64_t dilation) { return (taps - 1) * dilation + 1; }

// For a convolution or pool, XNNPACK computes the height and width of the result itself, from the
// padding. Returns how much padding XNNPACK must get at the bottom or right edge of the image, so
// that the result has the extent `out`. Returns std::nullopt if no padding from 0 to kMaxAttribute
// leads to `out`. `in` is the extent of the image. `window` is the extent of the pool's window, or
// of the filter with its gaps.
std::optional<uint32_t> GetPaddingAfter(int64_t in, int64_t paddingBefore, int64_t window,
                                        int64_t stride, int64_t out) {
  const int64_t paddingAfter = (out - 1) * stride + window - in - paddingBefore;
  if (paddingAfter > kMaxAttribute) return std::nullopt;
  if (paddingAfter >= 0) return paddingAfter;
  // No padding is needed: the last window ends `-paddingAfter` rows or columns before the end of
  // the image. If that is `stride` or more, there is room for another window. XNNPACK would compute
  // it, and the result would be larger than `out`, so return std::nullopt.
  return -paddingAfter < stride ? std::optional<uint32_t>(0) : std::nullopt;
}

// If an 8-bit image has few channels, XNNPACK is faster when every `columns` neighbouring pixels of
// a row are given to it as one pixel, which has the channels of all of them. Returns the filter for
// such an image, and stores its weights in `data`. For example, if `columns` is 2, a filter of 4
// columns and 3 channels becomes one of 2 columns and 6 channels.
Tensor JoinColumns(const Tensor& filter, int32_t columns, std::vector<uint8_t>& data) {
  Tensor joined = filter;  // [output channel, height, width, input channel]
  joined.shape[kWidth] = (filter.shape[kWidth] - 1) / columns + 1;  // rounded up
  joined.shape[kChannel] = filter.shape[kChannel] * columns;

  // Where the width was rounded up, rows get additional weights of 0. So fill the whole filter with
  // the zero point, which stands for 0.
  data.assign(joined.Bytes() + XNN_EXTRA_BYTES, static_cast<uint8_t>(filter.zeroPoint));
  joined.data = data.data();

  // Copy the weights row by row. The weights of a row keep their order in memory: 4 columns with 3
  // channels are the same 12 numbers as 2 columns with 6 channels.
  const int64_t rows = filter.shape.Count(0, kWidth);  // of all output channels
  const int64_t rowSize = filter.shape.Count(kWidth, filter.shape.rank());
  const int64_t joinedRowSize = joined.shape.Count(kWidth, joined.shape.rank());
  for (int64_t row = 0; row < rows; ++row) {
    std::copy_n(filter.As<uint8_t>() + row * rowSize, rowSize,
                joined.As<uint8_t>() + row * joinedRowSize);
  }
  return joined;
}

// Creates the XNNPACK operator for one operation on data of type T. Each kind of operation has a
// function that sets op_ and setup_. It leaves op_ as nullptr if the plain kernel should compute
// the operation, for example because XNNPACK would crash, give wrong results or not be faster.
template <class T>
class Builder {
 public:
  static constexpr bool kQuantised = std::is_integral_v<T>;

  explicit Builder(const Call& call)
      : call_(call), attributes_(call.attributes), x_(&call.input()), y_(&call.result()) {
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
    if (!(low_ < high_)) return;  // XNNPACK would refuse these bounds or crash
    switch (call_.op) {
      case Op::kConv2D:
      case Op::kDepthwiseConv2D:
        return BuildConvolution();
      case Op::kTransposeConv2D:
        return BuildTransposeConvolution();
      case Op::kFullyConnected:
        return BuildFullyConnected();
      case Op::kMaxPool:
        return BuildMaxPool();
      case Op::kAveragePool:
        return BuildAveragePool();
      case Op::kResizeBilinear:
        return BuildResizeBilinear();
      case Op::kSoftmax:
        return BuildSoftmax();
      case Op::kAdd:
      case Op::kSub:
      case Op::kMul:
        return BuildBinary();
      case Op::kElu:
      case Op::kFloor:
      case Op::kHardSwish:
      case Op::kSigmoid:
        return BuildUnary();
      default:
        return;
    }
  }

 private:
  // Calls create(function, arguments...) for an operation with a filter. `function` is the XNNPACK
  // function for the type of the data: `ofFloat`, `ofUnsigned` or `ofSigned`. For signed data and a
  // filter with a scale for each channel, it is `ofChannels`. `arguments` are the filter, the bias
  // and the bounds, and for quantised data also scales and zero points, in the order in which
  // `function` takes them. Doesn't call `create` if XNNPACK doesn't support the filter.
  template <class OfFloat, class OfUnsigned, class OfSigned, class OfChannels, class Create>
  void CreateWithFilter(const Tensor& filter, OfFloat ofFloat, OfUnsigned ofUnsigned,
                        OfSigned ofSigned, OfChannels ofChannels, Create create) {
    const void* bias = call_.inputs[kBias]->data;
    if constexpr (!kQuantised) {
      create(ofFloat, filter.As<float>(), static_cast<const float*>(bias), low_, high_);
    } else {
      // The filter must have the type of the data. To change between Int8 and UInt8, flip the top
      // bit of each weight and move the zero point by 128.
      std::vector<uint8_t> flipped;
      const T* weights = filter.As<T>();
      int32_t zeroPoint = filter.zeroPoint;
      const bool isSigned = filter.type == Type::kInt8;
      if (isSigned != std::is_signed_v<T>) {
        flipped.resize(filter.Bytes() + XNN_EXTRA_BYTES);
        std::transform(filter.As<uint8_t>(), filter.As<uint8_t>() + filter.Bytes(), flipped.begin(),
                       [](uint8_t byte) { return byte ^ 0x80; });
        weights = reinterpret_cast<const T*>(flipped.data());
        zeroPoint += isSigned ? 128 : -128;
      }

      // Products are in units of the input's scale times the filter's. XNNPACK refuses to create an
      // operator if that unit is much greater than the result's scale, but crashes if it is much
      // smaller, unless the filter has a scale for each channel.
      constexpr float kMinRatio = 0x1.0p-32f;
      if (filter.scales.empty() && !(x_->scale * filter.scale / y_->scale >= kMinRatio)) return;

      const auto inZeroPoint = static_cast<T>(x_->zeroPoint);
      const auto outZeroPoint = static_cast<T>(y_->zeroPoint);
      const auto* biases = static_cast<const int32_t*>(bias);
      if constexpr (std::is_same_v<T, uint8_t>) {
        if (!filter.scales.empty()) return;
        create(ofUnsigned, inZeroPoint, x_->scale, static_cast<uint8_t>(zeroPoint), filter.scale,
               weights, biases, outZeroPoint, y_->scale, low_, high_);
      } else if (zeroPoint != 0) {
        return;
      } else if (filter.scales.empty()) {
        create(ofSigned, inZeroPoint, x_->scale, filter.scale, weights, biases, outZeroPoint,
               y_->scale, low_, high_);
      } else if constexpr (!std::is_null_pointer_v<OfChannels>) {
        create(ofChannels, inZeroPoint, x_->scale, filter.scales.data(), weights, biases,
               outZeroPoint, y_->scale, low_, high_);
      }
    }
  }

  // Returns how many neighbouring pixels of a row can be joined into one: e.g. 2 pixels with 3
  // channels each become 1 pixel with 6 channels. The result is the filter's stride if the image,
  // the padding and the filter allow it, and otherwise 1. With 8-bit data, XNNPACK computes with
  // eight channels at once. So if an image has fewer channels, joining its pixels saves memory and
  // time.
  int32_t CountJoinableColumns() const {
    constexpr int32_t kChannelsAtOnce = 8;
    const int32_t columns = attributes_.stride.width;
    const bool canJoin =
        kQuantised && call_.op == Op::kConv2D && attributes_.groups == 1 &&
        attributes_.dilation.width == 1 && x_->shape[kChannel] <= kChannelsAtOnce / columns &&
        x_->shape[kWidth] % columns == 0 && attributes_.padding.left % columns == 0;
    return canJoin ? columns : 1;
  }

  void BuildConvolution() {
    // From here on, `joined` neighbouring columns of the image count as one.
    const int32_t joined = CountJoinableColumns();
    std::vector<uint8_t> joinedFilter;
    const Tensor filter = joined > 1 ? JoinColumns(*call_.inputs[kFilter], joined, joinedFilter)
                                     : *call_.inputs[kFilter];
    const Shape& in = x_->shape;
    const int32_t height = filter.shape[kHeight], width = filter.shape[kWidth];
    const size_t channels = in[kChannel] * joined, outputs = y_->shape[kChannel];
    const Padding& padding = attributes_.padding;
    const int32_t left = padding.left / joined;
    const Size& dilation = attributes_.dilation;
    const Size stride{attributes_.stride.width / joined, attributes_.stride.height};
    const bool isDepthwise = call_.op == Op::kDepthwiseConv2D;

    const auto bottom =
        GetPaddingAfter(in[kHeight], padding.top, GetFilterExtent(height, dilation.height),
                        stride.height, y_->shape[kHeight]);
    const auto right =
        GetPaddingAfter(in[kWidth] / joined, left, GetFilterExtent(width, dilation.width),
                        stride.width, y_->shape[kWidth]);
    if (!bottom || !right) return;

    const size_t groups = isDepthwise ? in[kChannel] : attributes_.groups;
    CreateWithFilter(
        filter, xnn_create_convolution2d_nhwc_f32, xnn_create_convolution2d_nhwc_qu8,
        xnn_create_convolution2d_nhwc_qs8, xnn_create_convolution2d_nhwc_qc8,
        [&](auto create, auto... arguments) {
          create(padding.top, *right, *bottom, left, height, width, stride.height, stride.width,
                 dilation.height, dilation.width, groups, channels / groups, outputs / groups,
                 channels, outputs, arguments...,
                 isDepthwise ? XNN_FLAG_DEPTHWISE_CONVOLUTION : 0 NEW(, nullptr, nullptr), &op_);
          if constexpr (std::is_same_v<T, int8_t>) {
            if (!filter.scales.empty()) {
              return MakeSetup(SETUP(, convolution2d_nhwc_qc8), in[kBatch], in[kHeight],
                               in[kWidth] / joined);
            }
          }
          MakeSetup(SETUP(PICK, convolution2d_nhwc), in[kBatch], in[kHeight], in[kWidth] / joined);
        });
  }

  void BuildTransposeConvolution() {
    // The code below only supports filters with a single group. The plain kernel computes
    // operations with several groups.
    if (attributes_.groups != 1) return;
    const Shape& in = x_->shape;
    const Shape& filter = call_.inputs[kFilter]->shape;
    const Padding& padding = attributes_.padding;
    const Size &stride = attributes_.stride, &dilation = attributes_.dilation;

    // Each pixel of the input adds to an area of the result that is as large as the filter.
    // `height` is how many rows the result has below the area of the last pixel, and `width` is how
    // many columns it has to the right of this area. A negative number means that the area reaches
    // beyond the result: if `height` is -2, a padding of 2 cuts off the last 2 rows of the area.
    const int64_t height = int64_t{y_->shape[kHeight]} + padding.top -
                           GetFilterExtent(filter[kHeight], dilation.height) -
                           (in[kHeight] - int64_t{1}) * stride.height;
    const int64_t width = int64_t{y_->shape[kWidth]} + padding.left -
                          GetFilterExtent(filter[kWidth], dilation.width) -
                          (in[kWidth] - int64_t{1}) * stride.width;
    if (height >= stride.height || width >= stride.width || -height > kMaxAttribute ||
        -width > kMaxAttribute) {
      return;
    }
    // XNNPACK normally computes the rows 0, stride, 2 * stride, ... together, then those that
    // follow them, and so on, and columns likewise. It makes mistakes if one of these sets is
    // empty.
    if (y_->shape[kHeight] < stride.height || y_->shape[kWidth] < stride.width) return;

    const auto bottom = static_cast<uint32_t>(std::max<int64_t>(-height, 0));
    const auto right = static_cast<uint32_t>(std::max<int64_t>(-width, 0));
    CreateWithFilter(
        *call_.inputs[kFilter], xnn_create_deconvolution2d_nhwc_f32,
        xnn_create_deconvolution2d_nhwc_qu8, xnn_create_deconvolution2d_nhwc_qs8, nullptr,
        [&](auto create, auto... arguments) {
          create(padding.top, right, bottom, padding.left, filter[kHeight], filter[kWidth],
                 stride.height, stride.width, dilation.height, dilation.width,
                 /*groups=*/1, in[kChannel], filter[0], in[kChannel], filter[0], arguments...,
                 /*flags=*/0 NEW(, nullptr, nullptr), &op_);
        });
    const auto extraHeight = static_cast<uint32_t>(std::max<int64_t>(height, 0));
    const auto extraWidth = static_cast<uint32_t>(std::max<int64_t>(width, 0));
    MakeSetup(SETUP(PICK, deconvolution2d_nhwc), in[kBatch], in[kHeight], in[kWidth], extraHeight,
              extraWidth);
  }

  void BuildFullyConnected() {
    const Shape& filter = call_.inputs[kFilter]->shape;
    const size_t outputs = filter[0], inputs = filter[1];
    CreateWithFilter(*call_.inputs[kFilter], xnn_create_fully_connected_nc_f32,
                     xnn_create_fully_connected_nc_qu8, xnn_create_fully_connected_nc_qs8, nullptr,
                     [&](auto create, auto... arguments) {
                       create(inputs, outputs, inputs, outputs, arguments...,
                              /*flags=*/0 NEW(, nullptr, nullptr), &op_);
                     });
    MakeSetup(SETUP(PICK, fully_connected_nc), x_->Count() / inputs);
  }

  void BuildMaxPool() {
    if (kQuantised && !SameQuantisation(*x_, *y_)) return;
    Shape in = x_->shape;
    // XNNPACK keeps a list of the pixels in all windows of an image, and uses it for every image of
    // the batch. If row i of the result only depends on row i of the image, treat each row as
    // an image: the list is shorter.
    const bool spansRows = attributes_.window.height > 1 || attributes_.stride.height > 1;
    if (!spansRows) in[kBatch] *= std::exchange(in[kHeight], 1);
    CreateWithWindow(attributes_.window, [&](auto... window) {
      PICK_UNSCALED(xnn_create_max_pooling2d_nhwc)
      (window..., /*dilationHeight=*/1, /*dilationWidth=*/1,
       OLD(in[kChannel], in[kChannel], in[kChannel], ) low_, high_,
       /*flags=*/0, &op_);
    });
    MakeSetup(SETUP(PICK_UNSCALED, max_pooling2d_nhwc), in[kBatch], in[kHeight],
              in[kWidth] NEW(, in[kChannel], in[kChannel], in[kChannel]));
  }

  void BuildAveragePool() {
    const Shape& in = x_->shape;
    const Padding& padding = attributes_.padding;
    Size window = attributes_.window;
    const bool coversImage = padding.top == 0 && padding.left == 0 &&
                             y_->shape.Count(kHeight, kChannel) == 1 &&
                             window.height >= in[kHeight] && window.width >= in[kWidth];
    if (coversImage) window = {in[kWidth], in[kHeight]};

    // XNNPACK's sums have 32 bits. The more pixels are added up, the less accurate floats become,
    // and in the end integers overflow. This limit is well below that.
    constexpr int64_t kMaxPixels = 1 << 20;
    if (int64_t{std::min(window.height, in[kHeight])} * std::min(window.width, in[kWidth]) >
        kMaxPixels) {
      return;
    }
    // XNNPACK divides by the result's scale times the number of pixels, and crashes if that is
    // infinite.
    if (kQuantised && std::isinf(y_->scale * kMaxPixels)) return;
    // XNNPACK's new version makes mistakes if a window reaches beyond both the top and the bottom
    // edge.
    if (IS_NEW_XNNPACK && window.height > in[kHeight]) return;

    const auto create = [&](auto function, auto... arguments) {
      if constexpr (kQuantised) {
        function(arguments..., static_cast<T>(x_->zeroPoint), x_->scale,
                 static_cast<T>(y_->zeroPoint), y_->scale, low_, high_, /*flags=*/0, &op_);
      } else {
        function(arguments..., low_, high_, /*flags=*/0, &op_);
      }
    };
#if !IS_NEW_XNNPACK
    if (coversImage) {
      create(PICK(xnn_create_global_average_pooling_nwc), in[kChannel], in[kChannel], in[kChannel]);
      return MakeSetup(PICK(xnn_setup_global_average_pooling_nwc), in[kBatch],
                       in.Count(kHeight, kChannel));
    }
#endif
    if constexpr (!std::is_same_v<T, int8_t>) {
      CreateWithWindow(
          window, [&](uint32_t top, uint32_t right, uint32_t bottom, uint32_t left, auto... rest) {
            // For quantised data, XNNPACK would include the padding in the averages.
            if (kQuantised && top + right + bottom + left > 0) return;
            create(PICK_UNSIGNED(xnn_create_average_pooling2d_nhwc), top, right, bottom, left,
                   rest... OLD(, in[kChannel], in[kChannel], in[kChannel]));
          });
      MakeSetup(SETUP(PICK_UNSIGNED, average_pooling2d_nhwc), in[kBatch], in[kHeight],
                in[kWidth] NEW(, in[kChannel], in[kChannel], in[kChannel]));
    }
  }

  // Calls create(padding, window, stride), with four numbers for the padding and two for each of
  // the others. Doesn't call it if XNNPACK isn't suited to this pool: a plain kernel computes it
  // then.
  template <class Create>
  void CreateWithWindow(const Size& window, Create create) {
    const Padding& padding = attributes_.padding;
    const Size& stride = attributes_.stride;
    const auto bottom = GetPaddingAfter(x_->shape[kHeight], padding.top, window.height,
                                        stride.height, y_->shape[kHeight]);
    const auto right = GetPaddingAfter(x_->shape[kWidth], padding.left, window.width, stride.width,
                                       y_->shape[kWidth]);
    if (!bottom || !right) return;

    // XNNPACK's list of the pixels in all windows includes the padding. If large windows consist of
    // little else, it can take gigabytes.
    const auto isMostlyPadding = [](int32_t window, int32_t image) {
      constexpr int32_t kLargeWindow = 16;
      return window > kLargeWindow && window / 2 > image;
    };
    if (isMostlyPadding(window.height, x_->shape[kHeight]) ||
        isMostlyPadding(window.width, x_->shape[kWidth])) {
      return;
    }

    // XNNPACK can't compute windows that lie completely in the padding.
    if (std::max<int64_t>(padding.top, *bottom) >= window.height ||
        std::max<int64_t>(padding.left, *right) >= window.width) {
      return;
    }
    create(padding.top, *right, *bottom, padding.left, window.height, window.width, stride.height,
           stride.width);
  }

  void BuildResizeBilinear() {
    const Sampling& sampling = attributes_.sampling;
    const bool isPlain = !sampling.alignCorners && !sampling.halfPixelCenters &&
                         sampling.widthRatio == 0 && sampling.heightRatio == 0 &&
                         std::isinf(attributes_.low) && std::isinf(attributes_.high);
    if (!isPlain || (kQuantised && !SameQuantisation(*x_, *y_))) return;
    const Shape &in = x_->shape, &out = y_->shape;
    // With XNN_FLAG_TENSORFLOW_LEGACY_MODE, the centres of the first pixels of the input and the
    // result coincide, as in the plain kernel.
    PICK_UNSCALED(xnn_create_resize_bilinear2d_nhwc)
    (OLD(in[kChannel], in[kChannel], in[kChannel]) NEW(out[kHeight], out[kWidth]),
     XNN_FLAG_TENSORFLOW_LEGACY_MODE, &op_);
    MakeSetup(SETUP(PICK_UNSCALED, resize_bilinear2d_nhwc), in[kBatch], in[kHeight], in[kWidth],
              OLD(out[kHeight], out[kWidth]) NEW(in[kChannel], in[kChannel], in[kChannel]));
  }

  // Supports only quantised data. Floats are left to the plain kernel.
  void BuildBinary() {
    const Tensor* b = call_.inputs[1];
    // XNNPACK expects that the result is as large as the larger input, along each dimension. Return
    // if that isn't so: the plain kernel then computes the operation.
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
      // XNNPACK's new version can't clamp the results to bounds, and crashes if an input's scale
      // differs too much from the result's.
      const auto isScaleClose = [&](float scale) {
        return scale / y_->scale >= 0x1p-10f && scale / y_->scale < 0x1p8f;
      };
      if (call_.op == Op::kMul || low_ > std::numeric_limits<T>::min() ||
          high_ < std::numeric_limits<T>::max() || !isScaleClose(x_->scale) ||
          !isScaleClose(b->scale)) {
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
             high_, /*flags=*/0, &op_);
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

  // Supports only floats. For large 8-bit tensors, the plain kernel looks results up in a table.
  void BuildUnary() {
    if constexpr (!kQuantised) {
      // On machines with AVX-512, XNNPACK's sigmoid of numbers beyond 1e26 is NaN. Networks use
      // such numbers as masks. The plain loop has no such error, but is slower, so only small
      // tensors are left to it.
      constexpr int64_t kMinElements = 1000;
      if (call_.op == Op::kSigmoid && y_->Count() < kMinElements) return;
#if IS_NEW_XNNPACK
      const xnn_unary_params parameters = {.elu = {attributes_.alpha}};
      const xnn_quantization_params unit = {0, 1};
      xnn_create_unary_elementwise_nc(call_.op == Op::kElu       ? xnn_unary_elu
                                      : call_.op == Op::kFloor   ? xnn_unary_floor
                                      : call_.op == Op::kSigmoid ? xnn_unary_sigmoid
                                                                 : xnn_unary_hardswish,
                                      xnn_datatype_fp32, xnn_datatype_fp32, &parameters, &unit,
                                      &unit, /*flags=*/0, &op_);
      MakeSetup(xnn_reshape_unary_elementwise_nc, xnn_setup_unary_elementwise_nc, y_->Count(), 1, 1,
                1);
#else
      // XNNPACK expects rows of channels. Give it each element as a row with one channel.
      const auto make = [&](auto create, auto setUp, auto... arguments) {
        create(/*channels=*/1, /*inputStride=*/1, /*outputStride=*/1, arguments..., /*flags=*/0,
               &op_);
        MakeSetup(setUp, y_->Count());
      };
      if (call_.op == Op::kElu)
        make(xnn_create_elu_nc_f32, xnn_setup_elu_nc_f32, attributes_.alpha);
      if (call_.op == Op::kFloor) make(xnn_create_floor_nc_f32, xnn_setup_floor_nc_f32);
      if (call_.op == Op::kSigmoid) make(xnn_create_sigmoid_nc_f32, xnn_setup_sigmoid_nc_f32);
      if (call_.op == Op::kHardSwish) make(xnn_create_hardswish_nc_f32, xnn_setup_hardswish_nc_f32);
#endif
    }
  }

  void BuildSoftmax() {
    const Shape& shape = x_->shape;
    const auto last = static_cast<int32_t>(shape.rank()) - 1;
    if (attributes_.axis != last && attributes_.axis != -1) return;
    const size_t channels = shape[last], rows = shape.Count(0, last);
    if constexpr (std::is_same_v<T, uint8_t>) {
      constexpr size_t kMaxChannels = 512;  // the sum of more can overflow XNNPACK's 32 bits
      if (channels > kMaxChannels) return;
      xnn_create_softmax_nc_qu8(OLD(channels, channels, channels, ) x_->scale * attributes_.beta,
                                static_cast<uint8_t>(y_->zeroPoint), y_->scale, /*flags=*/0, &op_);
      MakeSetup(SETUP(, softmax_nc_qu8), NEW(channels, channels, channels, ) rows);
    } else if constexpr (!kQuantised) {
      if (attributes_.beta != 1) return;
      xnn_create_softmax_nc_f32(OLD(channels, channels, channels, ) 0, &op_);
      MakeSetup(SETUP(, softmax_nc_f32), NEW(channels, channels, channels, ) rows);
    }
  }

  // Sets setup_ to a function that tells XNNPACK the shapes and the data of the operands. XNNPACK's
  // new version has two functions for that, `reshape` and `setUp`. The old version only has
  // `setUp`. Callers normally pass these functions by the macro SETUP. `extents` are the arguments
  // that describe the shapes.
#if IS_NEW_XNNPACK
  void MakeSetup(auto reshape, auto setUp, auto... extents) {
    constexpr size_t kAlignment = 64;  // of the workspace
    struct alignas(kAlignment) Line {
      std::byte bytes[kAlignment];
    };
    setup_ = [=, workspace = std::vector<Line>()](xnn_operator_t op, const Tensor* x,
                                                  const Tensor* y, pthreadpool_t pool) mutable {
      // Some of XNNPACK's functions for `reshape` return the size and alignment of a workspace,
      // some the height and width of the result, some all four numbers, and some nothing. Only the
      // size of the workspace is needed. For a function that only returns the height and width,
      // `size` gets the height, and isn't used.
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
  void MakeSetup(auto setUp, auto... extents) {
    setup_ = [=](xnn_operator_t op, const Tensor* x, const Tensor* y, pthreadpool_t pool) {
      return setUp(op, extents..., x->As<T>(), y->As<T>(), pool);
    };
  }
#endif

  const Call& call_;
  const Attributes& attributes_;
  const Tensor* x_;
  const Tensor* y_;
  T low_, high_;  // the bounds of the result, as it is stored
  xnn_operator_t op_ = nullptr;
  Setup setup_;
};

// Creates the XNNPACK operator for a call whose input and result have elements of type T.
template <class T>
BuiltOperator BuildForType(const Call& call) {
  Builder<T> builder(call);
  builder.Build();
  return {builder.op(), builder.setup()};
}

}  // namespace

// Creates the XNNPACK operator for a call. If there is none, the `op` that is returned is nullptr.
BuiltOperator BuildXnnOperator(const Call& call) {
  const Padding& padding = call.attributes.padding;
  const Size &stride = call.attributes.stride, &dilation = call.attributes.dilation,
             &window = call.attributes.window;
  // With greater attributes, XNNPACK's positions in an image could overflow.
  if (std::max({padding.top, padding.left, stride.width, stride.height, dilation.width,
                dilation.height, window.width, window.height}) > kMaxAttribute) {
    return {};
  }

  // Builder only supports operations whose result has the same type as their input.
  if (call.result().type != call.input().type) return {};
  switch (call.input().type) {
    case Type::kFloat32:
      return BuildForType<float>(call);
    case Type::kUInt8:
      return BuildForType<uint8_t>(call);
    case Type::kInt8:
      return BuildForType<int8_t>(call);
    default:
      return {};
  }
}

}  // namespace quiren::kernels
