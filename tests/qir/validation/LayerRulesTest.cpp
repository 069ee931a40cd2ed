#include <gmock/gmock.h>

#include "host/platform/LogRecords.h"
#include "qir/Validation.h"
#include "tests/support/LayerText.h"

namespace quiren::qir {
namespace {

using host::TakeLogTexts;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;

// Validates a layer that `text` describes as in LayerText.h, and returns the first line of each log
// record: none if the layer is valid. `set` sets its parameters.
template <typename T>
std::vector<std::string> Validate(const std::string& text,
                                  const std::function<void(T&)>& set = {}) {
  Context context;
  GraphBuilder builder(*context.GetModule().AddGraph());
  T* layer = test::MakeLayer<T>(builder, text);
  if (set) set(*layer);
  TakeLogTexts();
  const bool valid = ValidateLayer(*layer);
  std::vector<std::string> log = TakeLogTexts();
  EXPECT_EQ(valid, log.empty());
  for (std::string& record : log) {
    record =
        std::regex_replace(record.substr(0, record.find('\n')), std::regex("Id: [0-9]+"), "Id");
  }
  return log;
}

// Expects that the layer `accepted` is valid, and that `refused` isn't, with this warning. `set`
// sets the parameters of both layers, `spoil` then changes them in the second. Both layers are
// described as in LayerText.h: "f32[2,3] -> f32[6]" has an operand of 2 x 3 floats, and a result of
// 6 floats.
template <typename T>
void Expect(const std::string& accepted, const std::string& refused, const std::string& warning,
            const std::function<void(T&)>& set = {}, const std::function<void(T&)>& spoil = {}) {
  SCOPED_TRACE(GetLayerKindName(T::kKind));
  EXPECT_THAT(Validate<T>(accepted, set), ElementsAre());
  const auto setAndSpoil = [&](T& layer) {
    if (set) set(layer);
    if (spoil) spoil(layer);
  };
  EXPECT_THAT(Validate<T>(refused, setAndSpoil),
              ElementsAre("WARNING: " + warning, StartsWith("ERROR: Invalid ")));
}

constexpr char kInputType[] = "input type is invalid";
constexpr char kInputTypes[] = "input types are incompatible with each other";
constexpr char kInputShapes[] = "input shapes are incompatible with each other";
constexpr char kOutputType[] = "output type is incompatible with inputs";
constexpr char kOutputShape[] = "output shape is incompatible with inputs";

// clang-format off

// In the tests up to "clang-format on", each case has a valid layer, an invalid one, and the
// warning for the latter; see Expect.

TEST(LayerRules, AcceptOnlyValidElementWiseLayers) {
  Expect<SigmoidLayer>("f32[1,8] -> f16[1,8]", "f32[1,8] -> f32[8]", kOutputShape);
  Expect<PReluLayer>("f32[1,4,4,8] f32[8] -> f32[1,4,4,8]",
                     "f32[1,4,4,8] f32[3] -> f32[1,4,4,8]", kInputShapes);
  Expect<SoftMaxLayer>("f32[2,3] -> f32[2,3]", "f32[3] -> f32[3]", "Axis must be in the range [-n, n).",
                       [](auto& l) { l.axis = 1; });
  Expect<ArgMaxLayer>("f32[2,3] -> i32[2]", "f32[3] -> i32", "Axis must be in the range [-n, n).",
                      [](auto& l) { l.axis = 1; });
  Expect<ChannelWiseAddLayer>("f32[1,2,2,8] f32[1,1,1,8] -> f32[1,2,2,8]",
                              "f32[1,8] f32[4] -> f32[1,8]",
                              "Two inputs should be channelwise. Input1: [Auxiliary TensorId]");
  Expect<ChannelWiseMulAddLayer>("f32[1,8] f32[8] f32 -> f32[1,8]",
                                 "f32[1,8] f32[8] i32 -> f32[1,8]", kOutputType);
  // Symmetric and asymmetric tensors go together, but signed and unsigned ones don't.
  Expect<ElementWiseAddLayer>("u8a[2,3] u8s[3] -> u8a[2,3]", "u8a[2,3] i8a[3] -> u8a[2,3]", kInputTypes);
  // Extents are compared only if one of the operands has those of the result.
  Expect<ElementWiseSubLayer>("f32[2] f32[3] -> f32[4]", "f32[2,3] f32[2] -> f32[2,3]", kInputShapes);
  Expect<LessLayer>("f32[2,3] f32[3] -> bool[2,3]", "f32[2,3] i8[3] -> i32[2,3]",
                    "The output data type should be boolean.");
  Expect<LogicalNotLayer>("bool[2] -> bool[2]", "i8[2] -> bool[2]",
                          "The data type of input should be boolean.");
  Expect<LogicalAndLayer>("bool[2] bool -> bool[2]", "bool[2] i8 -> bool[2]",
                          "The data type of input2 should be boolean.");
  Expect<AbsLayer>("u8a[2] -> u8s[2]", "u8a[2] -> i8[2]", kOutputType);
  Expect<PowLayer>("f32[2] f32 -> f32[2]", "f32[2] f16 -> f32[2]", kInputTypes);
  Expect<SelectLayer>("f32[2] f32[2] bool[2] -> f32[2]", "f32[2] f32[2] i8[2] -> f32[2]",
                      "Condition should be boolean.");
  Expect<CastLayer>("f32[2] -> i8[2]", "f32[2] -> i8[3]", kOutputShape);
  Expect<QuantizeLayer>("f32[2] -> u8a[2]", "f32[2] -> i8[2]", "output type is invalid");
  Expect<DequantizeLayer>("u8a[2] -> f32[2]", "i8[2] -> f32[2]", kInputType);
  Expect<RequantizeLayer>("f32[2] -> f16[2]", "f32[2] -> u8a[2]", "output type is invalid");
  Expect<RequantizeLayer>("u8a[2] -> i8a[2]", "i32[2] -> i8a[2]", kInputType);
  // The refused layer would change the scale from 0.5 to 0.25.
  Expect<IdentityLayer>("u8a[2]*0.5 -> u8a[2]*0.5", "u8a[2]*0.5 -> u8a[2]*0.25",
                        "The input and output tensors should have the same shape.");
  Expect<InitOnceLayer>("f32[2] f32[2] -> f32[2]", "f32[2] f32[3] -> f32[2]", kInputShapes);
  Expect<UpdateInputLayer>("f32[2] ->", "f32[2] ->", "Link should be frontend link.", {},
                           [](auto& l) { l.link = IOLink(/*position=*/0, /*linkId=*/0, /*frontend=*/false); });
}

TEST(LayerRules, AcceptOnlyValidReductions) {
  Expect<ReduceMaxLayer>("f32[2,3] i32 -> f32[3]", "f32[2,3] i32[1,1] -> f32[3]",
                         "Axis should be scalar or 1-D tensor");
  Expect<MeanLayer>("f32[2,3] i32[1] -> f32[3]", "f32[2,3] i32[1,1] -> f32[3]",
                    "The axis should be a 1-D tensor.");
  Expect<SumLayer>("f32[2,3] i32[1,1] -> f32[3]", "f32[2,3] f32[1] -> f32[3]",
                   "Type of axis should be int32");
  Expect<TopKLayer>("f32[9] i32 -> f32[3] i32[3]", "f32[9] i32[1] -> f32[3] i32[3]",
                    "Rank of K is invalid.");
  Expect<L2NormLayer>("f32[2,3] i32 -> f32[2,3]", "f32[2,3] i32[1,1] -> f32[2,3]",
                      "Rank of axis should be 0 or 1.");
  Expect<LRNLayer>("f32[2,3] -> f32[2,3]", "f32[2,3] -> f16[2,3]", kOutputType);
  Expect<InstanceNormLayer>("f32[1,2,2,8] f32[8] f32[8] -> f32[1,2,2,8]",
                            "f32[1,2,2,8] f32[4] f32[4] -> f32[1,2,2,8]",
                            "Gamma dimension should be equal to channel size for per-channel.");

  // With these parameters, gamma and beta belong to the last axis of the input, which has 4
  // elements.
  const auto lastAxis = [](LayerNormLayer& l) { l.beginNormAxis = l.beginParamsAxis = -1; };
  Expect<LayerNormLayer>("f32[2,3,4] f32[4] f32[4] -> f32[2,3,4]",
                         "f32[2,3,4] f32[4,1] f32[4,1] -> f32[2,3,4]",
                         "Gamma dimension must be equal to dimension of the corresponding input axis",
                         lastAxis);
  Expect<LayerNormLayer>("f32[2,3,4] f32[4] f32[4] -> f32[2,3,4]",
                         "f32[2,3,4] f32[4] f32[4] -> f32[2,3,4]",
                         "Begin parameter axis should be less than zero.", lastAxis,
                         [](auto& l) { l.beginParamsAxis = 0; });
}

// The operands of a convolution are its input, its weights and its bias. The weights normally have
// a filter for each channel of the result.
TEST(LayerRules, AcceptOnlyValidConvolutions) {
  const auto dense = [](Conv2DBase& l) { l.dilationRate = {1, 1}; };
  // There are 32 filters, but the result has 31 channels.
  Expect<Conv2DLayer>("f32[1,8,8,16] f32[32,3,3,16] f32[32] -> f32[1,6,6,32]",
                      "f32[1,8,8,16] f32[32,3,3,16] f32[31] -> f32[1,6,6,31]", kOutputShape, dense);
  // Of the input's extents, only the channels must be known. Weights may be quantised even if the
  // input isn't.
  Expect<Conv2DLayer>("f32[?,?,?,3] i8s[2,3,3,3] f32[2] -> f32[?,?,?,2]",
                      "f32[1,8,8,?] f32[2,3,3,3] f32[2] -> f32[1,6,6,2]", "Unknown input channel.", dense);
  Expect<Conv2DLayer>("f32[1,8,8,3] f32[1,3,3,3] f32[1] -> f32[1,6,6,1]",
                      "f32[1,8,8,3] f32[1,3,3,3] f32 -> f32[1,6,6,1]", "The bias should be 1-D.", dense);
  // The result must have a multiple of the input's 8 channels.
  Expect<DepthwiseConv2DLayer>("f32[1,8,8,8] f32[1,3,3,24] f32[24] -> f32[1,6,6,24]",
                               "f32[1,8,8,8] f32[1,3,3,20] f32[20] -> f32[1,6,6,20]", kInputShapes, dense);
  // Each filter reads a group of 4 channels. It can't read a group of none.
  Expect<GroupConv2DLayer>("f32[1,8,8,16] f32[32,3,3,4] f32[32] -> f32[1,6,6,32]",
                           "f32[1,8,8,16] f32[32,3,3,0] f32[32] -> f32[1,6,6,32]", kInputShapes, dense);
  // Each filter reads 2 of 4 channels. So there are 2 groups, which can't share 5 filters equally.
  Expect<Conv3DLayer>("f32[1,4,8,8,4] f32[6,1,3,3,2] f32[6] -> f32[1,4,6,6,6]",
                      "f32[1,4,8,8,4] f32[5,1,3,3,2] f32[5] -> f32[1,4,6,6,5]",
                      "Invalid number of filters.", [](auto& l) { l.dilationRate = {1, 1, 1}; });
  // The input has 2 * 3 * 4 elements, and a filter has 12, so the result has 2 rows.
  Expect<FullyConnectedLayer>("f32[2,3,4] f32[10,12] f32[10] -> f32[2,10]",
                              "f32[2,3,4] f32[10,12] f32[10] -> f32[3,10]",
                              "FC batch should be equal to input_size / filter_channel.");
  // Products of input and weights have the scale 2^-32. With this scale, a bias of 32 bits can't
  // exceed 0.5. The results go up to 2, so a larger bias matters.
  const std::string products = "i16s[1,2]*0x1p-16 i16s[1,2]*0x1p-16 ", result = " -> i16s[1,1]*0x1p-14";
  Expect<FullyConnectedLayer>(products + "i32s{262144}*0x1p-20" + result,
                              products + "i32s{1048576}*0x1p-20" + result,
                              "Bias is too large for 32 bits with the scale input_scale * weight_scale.");
  Expect<BatchMatMulLayer>("f32[2,3,4] f32[2,4,5] -> f32[2,3,5]", "f32[2,3,4] f32[3,4,5] -> f32[2,3,5]",
                           "The dimensions 0 of input1(2) and input2(3) should be the same.");
  // Both matrices are transposed before they are multiplied: 3 x 4 by 4 x 5.
  Expect<BatchMatMulLayer>("f32[4,3] f32[5,4] -> f32[3,5]", "f32[4,3] f32[4,5] -> f32[3,5]", kInputShapes,
                           [](auto& l) { l.adj_x = l.adj_y = true; });
  Expect<MaxPool2DLayer>("f32[1,8,8,3] -> f32[1,4,4,3]", "f32[1,8,8,3] -> i8[1,4,4,3]", kOutputType);
  Expect<AvgPool2DLayer>("f32[1,8,8,3] -> f32[1,4,4,3]", "f32[1,1,8,8,3] -> f32[1,1,4,4,3]",
                         "input rank is invalid");
  Expect<MaxPool3DLayer>("f32[1,2,8,8,3] -> f32[1,1,4,4,3]", "f32[1,2,8,8,3] -> f32[1,4,4,3]",
                         "output rank is invalid");
}

TEST(LayerRules, AcceptOnlyValidLayersThatMoveElements) {
  const auto axis0 = [](auto& l) { l.axis = 0; };
  const auto axis1 = [](auto& l) { l.axis = 1; };
  Expect<ConcatLayer>("f32[1,2,4] f32[1,3,4] -> f32[1,5,4]", "f32[1,2,4] f32[1,3,4] -> f32[1,6,4]",
                      "The size of the axis dimension mismatch for input and output.", axis1);
  // Extents along the axis aren't compared if one of them is unknown.
  Expect<ConcatLayer>("f32[1,2,4] f32[1,?,4] -> f32[1,6,4]", "f32[1,2,4] f32[1,3,5] -> f32[1,5,4]",
                      "The dimensions except axis should be the same.", axis1);
  Expect<PackLayer>("f32[2,3]x2 -> f32[2,2,3]", "f32[2,3]x2 -> f32[2,2,4]",
                    "The dimensions except packed axis should be the same i: 1 -> 3 j: 2 -> 4", axis0);
  Expect<UnpackLayer>("f32[2,3] -> f32[2]x3", "f32[2,3] -> f32[3]x3",
                      "The dimensions except unpacked axis should be the same", axis1);
  Expect<UnpackLayer>("f32[2,3] -> f32[2]x3", "f32[2,3] -> f32[2]x4", "There are too many results", axis1);
  Expect<SplitLayer>("f32[2,4] -> f32[2,2]x2", "f32[4] -> f32[2]x2", "Axis should be less than input rank",
                     [](SplitLayer& l) { l.axis = 1; });
  Expect<SplitLayer>("f32[4] -> f32[2]x2", "f32[4] -> f32[1] f32[3]", "Tensor should be split into equal size",
                     [](auto& l) { l.equalSize = true; });
  Expect<ReshapeLayer>("f32[2,3] -> f32[6]", "f32[2,3] -> f32[5]",
                       "The size of input and output shapes must be the same.QIR[0]: ReshapeLayer");
  // A reshape can't change the scale.
  Expect<ReshapeLayer>("f32[2,3] -> f32[?]", "u8a[2]*0.5 -> u8a[2]*0.25",
                       "requant output tensor is unsupported");
  // The constant is the permutation: the axis of the input that each axis of the result comes from.
  Expect<TransposeLayer>("f32[2,3,4] i32{2,0,1} -> f32[4,2,3]", "f32[2,3,4] i32{0,2,2} -> f32[2,4,4]",
                         "Given permutation is invalid");
  Expect<TransposeLayer>("f32[2,?] i32{1,0} -> f32[3,2]", "f32[2,3] i32{1,0} -> f32[2,3]", kOutputShape);
  Expect<TransposeLayer>("f32[2,3] i32{1,0} -> f32[3,2]", "f32[2,3] i32[2] -> f32[3,2]",
                         "Input 1 should be a constant with 2 values");
  Expect<TransposeLayer>("f32[2,3] i32{1,0} -> f32[?,2]", "f32[2,3] i32{1,0} -> f32[6]",
                         "output rank is invalid");
  Expect<TileLayer>("f32[2,3] i32{1,2} -> f32[2,6]", "f32[2,3] i32{1,2} -> f32[2,3]",
                    "Output shape should be equal to input shape * multiples");
  Expect<FillLayer>("i32[2] f32 -> f32[2,3]", "i32[2] f32[2] -> f32[2,3]", "Value should be a scalar.");
  Expect<ReverseLayer>("f32[2,3] i32{-2} -> f32[2,3]", "f32[2,3] i32{2} -> f32[2,3]",
                       "Axis should be in the range [-rank(input), rank(input)).");
  Expect<ReverseLayer>("f32[2,3] i32{-2,1} -> f32[2,3]", "f32[2,3] i32{-2,0} -> f32[2,3]",
                       "No axis should be given twice.");
  Expect<GatherLayer>("f32[5,8] i32[2] -> f32[2,8]", "f32[5,8] f32[2] -> f32[2,8]",
                      "The data type of indices should be Int32.");
  Expect<ChannelShuffleLayer>("f32[1,6] -> f32[1,6]", "f32[1,5] -> f32[1,5]",
                              "The size of output's axis dimension must be the multiple of groups' number.",
                              [](auto& l) { l.axis = 1, l.numGroups = 3; });
  // The constants tell where the slice begins, and how many elements it has. With -1, it has all
  // that follow: 7 of 10 elements if it begins at 3. 4294967295 in the second warning is kDynamic.
  Expect<SliceLayer>("f32[10] i32{3} i32{-1} -> f32[7]", "f32[10] i32{3} i32{-1} -> f32[6]",
                     "The offset of slice size axis 0 should be equal to output size: 6, now got 7");
  Expect<SliceLayer>("f32[?] i32{3} i32{-1} -> f32[?]", "f32[?] i32{3} i32{-1} -> f32[6]",
                     "The offset of slice size axis 0 should be equal to output size: 6, now got 4294967295");
  Expect<SliceLayer>("f32[10] i32{3} i32{2} -> f32[2]", "f32[10] i32{-1} i32{2} -> f32[2]",
                     "Invalid begin[0] : -1");
  Expect<StridedSliceLayer>("f32[10] i32{1} i32{3} -> f32[3]", "f32[10] i32{1} i32{3,3} -> f32[3]", kInputShapes);
  // The constant tells how many elements are added in front and behind. They are those of the input
  // in reverse order. The default mode, kReflect, leaves out the element at the edge, so only 3 of
  // 4 can be added on each side.
  Expect<MirrorPadLayer>("f32[4] i32[1,2]{3,3} -> f32[10]", "f32[4] i32[1,2]{4,0} -> f32[8]",
                         "Reflect paddings must be less than the dimension size");
  Expect<MirrorPadLayer>("f32[4] i32[1,2]{4,0} -> f32[8]", "f32[4] i32[1,2]{5,0} -> f32[9]",
                         "Symmetric paddings must be less equal than the dimension size",
                         [](auto& l) { l.mode = MirrorPadMode::kSymmetric; });
  Expect<PadLayer>("f32[4] i32[1,2]{1,1} f32[7] -> f32[6]", "f32[4] i32[1,2]{1,1} i32{0} -> f32[6]",
                   "The data type of pad value must have the same type as input.");
  Expect<RepeatPadLayer>("f32[4] i32[1,2]{1,1} -> f32[6]", "f32[4] i32[1,2]{5,-1} -> f32[8]",
                         "Paddings must be non-negative");
  // Only known extents are compared: 0 + 4 + 1 is 5.
  Expect<PadLayer>("f32[?,4] i32[2,2]{1,1,0,1} -> f32[6,5]", "f32[4] i32[1,2]{1,1} -> f32[4]", kOutputShape);
}

TEST(LayerRules, AcceptOnlyValidLayersThatMoveBlocksOrChangeMemoryLayouts) {
  // The pixels of a block of 2 x 2 move to the batch or to the channels, or back.
  const auto block2 = [](auto& l) { l.blockSize = 2; };
  Expect<BatchToSpaceLayer>("f32[8,2,3,5] i32{2,2} i32[2,2] -> f32[2,4,6,5]",
                            "f32[8,2,3,5] i32{0,2} i32[2,2] -> f32[2,4,6,5]", "Invalid block size");
  Expect<SpaceToBatchLayer>("f32[2,4,5,5] i32{2,2} i32[2,2]{0,0,0,1} -> f32[8,2,3,5]",
                            "f32[2,4,5,5] i32{2,2} i32[2,2]{0,0,0,1} -> f32[8,3,3,5]",
                            "Output height multiplied by block height should be input height plus padding.");
  Expect<DepthToSpaceLayer>("f32[1,2,2,8] -> f32[1,4,4,2]", "f32[1,2,2,8] -> f32[1,4,2,2]",
                            "Invalid block size.", block2);
  Expect<SpaceToDepthLayer>("f32[1,4,4,2] -> f32[1,2,2,8]", "f32[1,5,4,2] -> f32[1,2,2,8]",
                            "Invalid block size.", block2);

  // A LoadLayer reads a part of its input. With an offset of 1, it can read only 3 of 4 channels.
  Expect<LoadLayer>("f32[1,2,2,4] -> f32[1,2,2,3]", "f32[1,2,2,4] -> f32[1,2,2,4]", "Invalid input offset.",
                    [](auto& l) { l.offset.c = 1; });

  // A StoreLayer writes its input into the result. If `width` is 2, it leaves a gap behind each
  // row. Two rows of 6 elements then take 18, but the result has room for 12.
  const auto place = [](StoreLayer& l) { l.offsets.resize(1), l.pitchMultipliers.resize(1); };
  Expect<StoreLayer>("f32[1,2,2,3] -> f32[1,2,2,3]", "f32[1,2,2,3] -> f32[1,2,2,3]",
                     "The last pixel must be in the output range.", place,
                     [](auto& l) { l.pitchMultipliers[0].width = 2; });
  // The result has 18 elements. With the two multipliers exchanged, the last pixel would lie behind
  // them: the input would take 21.
  Expect<StoreLayer>("f32[2,3,2,1] -> f32[2,3,3,1]", "f32[2,3,2,1] -> f32[2,3,3,1]",
                     "The last pixel must be in the output range.",
                     [](auto& l) { l.offsets = {{}}, l.pitchMultipliers = {{.width = 2, .height = 1, .channel = 3}}; },
                     [](auto& l) { std::swap(l.pitchMultipliers[0].width, l.pitchMultipliers[0].channel); });
  // The second row would begin at 32768 * 65536 * 2, which is 2^32. Counted with 32 bits, that
  // would wrap to 0, and the row would seem to lie within the result.
  Expect<StoreLayer>("f32[?,2,2,3] -> f32[?,2,2,3]", "f32[1,2,65536,2] -> f32[1,2,65536,2]",
                     "The last pixel must be in the output range.", place,
                     [](auto& l) { l.pitchMultipliers[0].width = 32768; });

  // The pitch has room for 2 channels, but the image has 3. The warning prints distances in
  // elements: W is that from row to row, 4 pixels with 2 channels each.
  Expect<RelayoutLayer>("f32[1,4,4,3] -> f32[1,4,4,3]", "f32[1,4,4,3] -> f32[1,4,4,3]",
                        "Invalid output pitch: (H:32, W:8, C:2) smaller than (H:48, W:12, C:3)",
                        [](auto& l) { l.inputPitch = l.outputPitch = {4, 4, 3}; },
                        [](auto& l) { l.outputPitch = {4, 4, 2}; });
}

TEST(LayerRules, AcceptOnlyValidIfAndWhileLayers) {
  Context context;
  // Returns a graph with these inputs and outputs, but without layers that compute the outputs.
  const auto makeGraph = [&](const std::string& text) {
    Graph* graph = context.GetModule().AddGraph();
    const size_t arrow = text.find("->");
    for (Tensor* tensor : test::ParseTensors(context, text.substr(0, arrow))) {
      graph->inputs.push_back(context.CreateInput(tensor->shape, {}));
    }
    for (Tensor* tensor : test::ParseTensors(context, text.substr(arrow + 2))) {
      graph->AddOutput(tensor, {uint32_t(graph->outputs.size()), 0, true});
    }
    return graph;
  };

  // A WhileLayer has a condition and a body. Both must have an input for each operand of the layer.
  Graph* condition = makeGraph("f32[2]x3 -> bool[1]");
  Graph* body = makeGraph("f32[2]x3 -> f32[2]x3");
  Graph* shortBody = makeGraph("f32[2]x2 -> f32[2]x3");
  Expect<WhileLayer>("f32[2]x3 -> f32[2]x2", "f32[2]x3 -> f32[2]x2", "Incorrect number of body graph inputs.",
                     [&](auto& l) { l.subgraphs.first.Set(condition), l.subgraphs.second.Set(body); },
                     [&](auto& l) { l.subgraphs.second.Set(shortBody); });

  // An IfLayer has two branches. They have an input for each operand but the first, which decides
  // between them.
  Expect<IfLayer>("bool f32[2]x3 -> f32[2]x3", "bool f32[2]x3 -> f32[2]x2", "Incorrect number of subgraph outputs.",
                  [&](auto& l) { l.subgraphs.first.Set(body), l.subgraphs.second.Set(body); });
  Expect<IfLayer>("bool f32[2]x3 -> f32[2]x3", "bool f32[2]x3 -> f32[2]x3", "Incorrect number of subgraph inputs.",
                  [&](auto& l) { l.subgraphs.first.Set(body), l.subgraphs.second.Set(body); },
                  [&](auto& l) { l.subgraphs.second.Set(nullptr); });

  // The inputs and outputs of a subgraph must have the type and the number of elements that the
  // layer's operands and results have. `copy` returns its input. `go` is a condition for a
  // WhileLayer.
  Graph* copy = makeGraph("f32[2] ->");
  copy->AddOutput(copy->inputs[0], {0, 0, true});
  Graph* go = makeGraph("f32[2] -> bool[1]");
  const auto branches = [&](IfLayer& l) { l.subgraphs.first.Set(copy), l.subgraphs.second.Set(copy); };
  Expect<IfLayer>("bool f32[2] -> f32[1,2]", "bool i32[2] -> f32[2]", "Input 1 doesn't fit its subgraph.", branches);
  Expect<IfLayer>("bool f32[?] -> f32[?]", "bool f32[2] -> f32[3]", "Output 0 doesn't fit its subgraph.", branches);
  Expect<IfLayer>("u8a[1]*0.5+0 f32[2] -> f32[2]", "u8a[1]*0.5+3 f32[2] -> f32[2]",
                  "The zero point of the condition should be 0.", branches);
  Expect<WhileLayer>("f32[2] -> f32[2]", "f32[3] -> f32[2]", "Output 0 doesn't fit the input that it replaces.",
                     [&](auto& l) { l.subgraphs.first.Set(go), l.subgraphs.second.Set(copy); });

  // Nothing converts numbers between a layer and its subgraphs. So the scales must be the same, too.
  Graph* half = makeGraph("u8a[2]*0.5+3 ->");
  half->AddOutput(half->inputs[0], {0, 0, true});
  Expect<IfLayer>("bool u8a[2]*0.5+3 -> u8a[2]*0.5+3", "bool u8a[2]*0.25+3 -> u8a[2]*0.5+3",
                  "Input 1 doesn't fit its subgraph.",
                  [&](auto& l) { l.subgraphs.first.Set(half), l.subgraphs.second.Set(half); });

  // In the next round, the outputs of the body replace the layer's first operands, even those that the
  // layer doesn't return. `order` lists which of its inputs a body returns.
  const auto makeBody = [&](const std::string& inputs, std::vector<uint32_t> order) {
    Graph* graph = makeGraph(inputs + " ->");
    for (uint32_t i : order) graph->AddOutput(graph->inputs[i], {uint32_t(graph->outputs.size()), 0, true});
    return graph;
  };
  const std::string scales = "f32[2] u8a[2]*0.5+3 u8a[2]*0.25+3";
  Expect<WhileLayer>(scales + " -> f32[2]", scales + " -> f32[2]",
                     "Output 1 of the body graph doesn't fit the input that it replaces.",
                     [&](auto& l) { l.subgraphs.first.Set(makeGraph(scales + " -> bool[1]")), l.subgraphs.second.Set(makeBody(scales, {0, 1, 2})); },
                     [&](auto& l) { l.subgraphs.second.Set(makeBody(scales, {0, 2, 1})); });
  // The second operand can be replaced by data of another type, since nothing reads it.
  const std::string types = "f32[2] i32[2]";
  Expect<WhileLayer>(types + " -> f32[2]", types + " -> f32[2]",
                     "The body graph should not have more outputs than inputs.",
                     [&](auto& l) { l.subgraphs.first.Set(makeGraph(types + " -> bool[1]")), l.subgraphs.second.Set(makeBody(types, {0, 0})); },
                     [&](auto& l) { l.subgraphs.second.Set(makeBody(types, {0, 0, 0})); });
}

TEST(LayerRules, AcceptOnlyValidDetections) {
  // The operands are scores, boxes with 4 coordinates each, and the number of the image for each
  // row.
  Expect<BoxNmsLimitLayer>("f32[9,2] f32[9,8] i32[9] -> f32[?] f32[?,4] i32[?] i32[?]",
                           "f32[9,2] f32[9,6] i32[9] -> f32[?] f32[?,4] i32[?] i32[?]",
                           "Input box dimension 1 should be multiple of 4");
  // If one number of rows is unknown, 9 and 8 aren't compared. Result 1 needs a second axis.
  Expect<BoxNmsLimitLayer>("f32[?,2] f32[9,8] i32[8] -> f32[?] f32[?,4] i32[?] i32[?]",
                           "f32[9,2] f32[9,8] i32[9] -> f32[?] f32[4] i32[?] i32[?]",
                           "Box coordinate's dimension 1 should be 4");
  // Operand 1 has the deltas by which boxes change. They have the type of the boxes, or 8 bits if
  // the boxes have the type u16a.
  Expect<BboxTransformLayer>("u16a[5,4] i8a[5,8] i32[5] u16a[1,2] -> u16a[5,8]",
                             "f32[5,4] f16[5,8] i32[5] f32[1,2] -> f32[5,8]",
                             "Data type of bbox delta is invalid.");
  Expect<BboxTransformLayer>("f32[5,4] f32[5,8] i32[5] f32[1,2] -> f32[5,8]",
                             "f32[5,4] f32[5,8] i32[5] f32[1,?] -> f32[5,8]",
                             "Image dimension info's dimension 1 should be fixed.");
  Expect<GenerateProposalsLayer>("u8a[1,4,4,3] u8a[1,4,4,12] i16s[3,4] u16a[1,2] -> u8a[?] u16a[?,4] i32[?]",
                                 "u8a[1,4,4,3] u8a[1,4,4,12] u16a[3,4] u16a[1,2] -> u8a[?] u16a[?,4] i32[?]",
                                 "Input anchors data type should be S16 when input scores is U8.");
  Expect<HeatmapMaxKeyLayer>("f32[?,56,56,17] f32[?,4] -> f32[?,17] f32[?,17,2]",
                             "f32[?,56,56,17] f32[?,4] -> f32[5,17] f32[5,17,2]",
                             "The dimension 0 of input shape and the shape for the first output should be "
                             "both dynamic, or both non-dynamic and equal.");
  Expect<RoiAlignLayer>("f32[1,8,8,3] f32[5,4] i32[5] -> f32[5,2,2,3]",
                        "f32[1,8,8,3] f32[5,4] i32[4] -> f32[5,2,2,3]",
                        "Input ROI number should be equal to batch index number.");
  Expect<CropAndResizeLayer>("f32[1,8,8,3] f32[5,4] i32[5] -> f32[5,2,2,3]",
                             "f32[1,8,8,3] f32[5] i32[5] -> f32[5,2,2,3]",
                             "Box is a 2-D float tensor of shape [num_boxes, 4].");
  Expect<ResizeLayer>("f32[1,8,8,3] -> f32[1,4,4,3]", "f32[1,8,8,3] -> f32[1,4,4,4]",
                      "Input channel should be equal to output channel.");
}

TEST(LayerRules, AcceptOnlyValidConversionsOfImageFormats) {
  // The compressed image has 8 x 8 pixels with 4 channels.
  const auto rgba = [](auto& l) { l.mode = decltype(l.mode)::kRGBA, l.pitch = {8, 8, 4}; };
  Expect<AfbcCompressLayer>("i8[1,8,8,4] -> i8[256]", "i8[1,8,8,3] -> i8[256]",
                            "The input channel of RGBA2ZFBC must be 4", rgba);
  // With 32 bits, the sum of this offset and the width would wrap to 7, and seem to be in range.
  Expect<AfbcDecompressLayer>("i8[256] -> i8[1,8,8,4]", "i8[256] -> i8[1,8,8,4]",
                              "Output width offset out of range.", rgba, [](auto& l) { l.offset = {0xFFFFFFFF, 0}; });
  // Samples have 10 bits. A row of 4 samples fills 5 bytes. One of 6 samples doesn't fill whole
  // bytes.
  Expect<BayerToRGBLayer>("raw[1,4,4,1] -> f16[1,2,2,4]", "raw[1,4,6,1] -> f16[1,2,3,4]",
                          "Input width must be byte align",
                          [](auto& l) { l.inputPitch = {6, 4, 1}, l.outputPitch = {3, 2, 4}; });
  // The layer converts the whole image, so it can't begin at an offset.
  Expect<RGBToBayerLayer>("f16[1,2,2,4] -> raw[1,4,4,1]", "f16[1,2,2,4] -> raw[1,4,4,1]",
                          "Invalid offset: (W:1, H:0)",
                          [](auto& l) { l.inputPitch = {2, 2, 4}, l.outputPitch = {4, 4, 1}; },
                          [](auto& l) { l.offset = {1, 0}; });
}

TEST(LayerRules, AcceptOnlyValidRecurrentLayers) {
  // An LSTMLayer has 26 operands, of which "_" leaves out optional ones. Between `lstm` and
  // `results` are two limits, for the cell state and the projection. They must be scalars of the
  // input's type.
  const std::string lstm = "f32[2,8] _ f32[16,8]x3 _ f32[16,4]x3 _x4 f32[16]x3 _x2 f32[2,4] f32[2,16] ";
  const std::string results = " _x4 -> f32[2,48] f32[2,4] f32[2,16] f32[2,4]";
  Expect<LSTMLayer>(lstm + "f32x2" + results, lstm + "f32 f16" + results, kInputType);
  Expect<LSTMLayer>(lstm + "f32x2" + results, lstm + "f32 f32[1]" + results, "input rank is invalid");

  // A QLSTMLayer needs fixed scales: 2^-11 for the cell state, and 2^-7 for its input and output.
  // Its biases need that of the input times that of the weights, which is 1 here.
  const std::string weights = " u8a[4,4]x8 i32s[4]*0.0078125x4 ";
  const std::string cell = "i16s[2,4]*0.00048828125", state = "u8a[2,4]*0.0078125+128";
  const std::string rest = " " + state + " -> " + cell + " " + state;
  Expect<QLSTMLayer>(state + weights + cell + rest, "u8a[2,4]*0.5+128" + weights + cell + rest,
                     "Invalid input scale.");
  Expect<QLSTMLayer>(state + weights + cell + rest, state + " u8a[4,4]x8 i32s[4]x4 " + cell + rest,
                     "Bias scale should be close to input_scale * weight_scale.");
  // For a wrong scale of the cell state, here 2^-10, there is an error without a warning.
  EXPECT_THAT(Validate<QLSTMLayer>(state + weights + "i16s[2,4]*0.0009765625" + rest),
              ElementsAre(HasSubstr("Invalid QLSTMLayer")));

  // Operand 1 of a QLSTMV2Layer has optional weights.
  const std::string others = " i8s[4,4]x3 _ i8s[4,4]x3 _x4 i32s[4]x3 _x2 i8a[2,4] ";
  const std::string outputs = " _x4 -> i8a[2,4] " + cell + " i8a[2,4]";
  Expect<QLSTMV2Layer>("i8a[2,4] _" + others + cell + outputs, "i8a[2,4] i16s[4,4]" + others + cell + outputs,
                       "Input2InputWeight should be I8.");
}

// clang-format on

// The cell state of a QLSTMV2Layer should have the scale 2^-11, which is 0.00048828125. The
// previous cell state has 0.001 here.
TEST(LayerRules, AWrongScaleOfACellStateIsLoggedButAccepted) {
  Context context;
  GraphBuilder builder(*context.GetModule().AddGraph());
  auto* layer = test::MakeLayer<QLSTMV2Layer>(
      builder,
      "i8a[2,4] _ i8s[4,4]x3 _ i8s[4,4]x3 _x4 i32s[4]x3 _x2 i8a[2,4] i16s[2,4]*0.001 _x4 -> "
      "i8a[2,4] i16s[2,4]*0.00048828125 i8a[2,4]");
  TakeLogTexts();
  EXPECT_TRUE(ValidateLayer(*layer));
  EXPECT_THAT(TakeLogTexts(),
              ElementsAre("WARNING: PrevCellState scale = 0.001, it should be 0.000488281"));
}

// The weights have 8 scales, so the result must have 8 channels. The bias is added to products of
// input and weights, so it must have their scales. The input has the scale 1.
TEST(LayerRules, TheScalesOfAConvolutionMustFitTogether) {
  Context context;
  GraphBuilder builder(*context.GetModule().AddGraph());
  const std::vector<float> scales{1, 2, 3, 4, 5, 6, 7, 8};
  // Returns the log of validating a convolution. Its result has `channels` channels. `bias` and
  // `result` are the quantisation of these two tensors.
  const auto validate = [&](uint32_t channels, const QuantInfo& bias,
                            const QuantInfo& result = {}) {
    const Shape input(DataType::UInt8Asymmetric, {1, 8, 8, 3});
    const Shape output(DataType::UInt8Asymmetric, {1, 8, 8, channels}, result);
    const Shape weight(DataType::Int8Symmetric, {channels, 1, 1, 3}, QuantInfo(scales, {}));
    auto* conv = builder.Create<Conv2DLayer>(
        output,
        {context.CreateTensor(input), context.CreateTensor(weight),
         context.CreateTensor({DataType::Int32Symmetric, {channels}, bias})},
        NNSize{1, 1}, NNPadding{}, NNSize{1, 1});
    TakeLogTexts();
    ValidateLayer(*conv);
    return TakeLogTexts();
  };
  EXPECT_THAT(validate(8, QuantInfo(scales, {})), ElementsAre());

  // There are 8 scales for 16 channels.
  EXPECT_THAT(
      validate(16, QuantInfo(scales, {})),
      ElementsAre(
          "WARNING: Size of scales should equal size of last dimension: 8",
          "WARNING: Weight scale or offset is invalid",
          "ERROR: Invalid Conv2DLayer: check the messages above for the cause of the error"));

  // The result has a scale for each channel, too.
  EXPECT_THAT(validate(8, QuantInfo(scales, {}), QuantInfo(scales, {})),
              ElementsAre("WARNING: Output cannot be per-channel quantization.", testing::_));

  // The last scale of the bias is 9 in place of 8.
  const std::vector<float> others{1, 2, 3, 4, 5, 6, 7, 9};
  EXPECT_THAT(validate(8, QuantInfo(others, {})),
              ElementsAre("WARNING: Bias scale should be close to input_scale * weight_scale.",
                          testing::_));
}

// The convolution gets only one of three operands, and the builder adds nullptr for the other two.
// The addition has no operands at all.
TEST(LayerRules, ALayerWithMissingOperandsIsRefused) {
  Context context;
  GraphBuilder builder(*context.GetModule().AddGraph());
  const Shape shape(DataType::Float32, {1, 8, 8, 3});
  TakeLogTexts();
  EXPECT_FALSE(ValidateLayer(*builder.Create<Conv2DLayer>(shape, {context.CreateTensor(shape)})));
  EXPECT_FALSE(ValidateLayer(*context.CreateLayer<ElementWiseAddLayer>(shape, {})));
  EXPECT_THAT(TakeLogTexts(),
              ElementsAre("WARNING: An input is missing", testing::_,
                          "WARNING: Unexpected number of inputs or results: 0 and 1", testing::_));
}

}  // namespace
}  // namespace quiren::qir
