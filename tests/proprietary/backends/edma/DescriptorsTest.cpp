#include <gmock/gmock.h>

#include "proprietary/backends/edma/DescriptorWriter.h"
#include "proprietary/backends/edma/LowerQirToCommandInfoPass.h"
#include "qir/Graph.h"
#include "tests/support/LayerText.h"

namespace quiren::edma::V3_0 {
namespace {

using namespace qir;
using test::MakeLayer;

// Compares the descriptors, which are the copy engine's commands, with the words that the engine
// needs. Each expected line is a descriptor, for example of a conversion from f32 to f16:
//
//   "a0 1:3 7:in 8:out 9:c 10:8 11:3c 12:28 13:6000c 14:50005 15:40004"
//
//   a0        the code: a0 is a plain copy, other kinds of transfers have other codes
//   1:3       word 1 is 3, which converts f32 to f16. Positions are decimal, values hexadecimal
//   7, 8      the addresses of the source and the destination
//   9, 10     from one row to the next: 12 bytes in the source, 8 in the padded destination
//   11, 12    from one plane to the next: 60 and 40 bytes
//   13        the size of a row: 12 bytes are read (000c), and 6 are written (0006)
//   14, 15    5 rows in each plane, and 4 planes, again for both sides
//
// A plain copy often takes each pixel for a row, and each row of pixels for a plane, as this one
// does. Words 23 to 31 are like 7 to 15, for a second source or destination. The other words are
// settings that only some kinds of transfers have, see DescriptorWriter.h.

// Prints each descriptor in a line: its code, then the position and the value of each word that
// isn't 0. An address is the name of an object and an offset in it, such as "7:in+1e".
std::string Print(const DescriptorWriter& code, const std::map<uint64_t, std::string>& names) {
  std::map<uint32_t, std::string> addresses;
  for (const dla::Binding& binding : code.bindings.mBindings) {
    const auto name = names.find(binding.mObjId);
    const uint32_t word = binding.mOffset / 4, offset = binding.mOffsetInObject;
    EXPECT_EQ(code.words[word], offset);
    addresses[word] = name == names.end() ? "other" : name->second;
    if (offset != 0) addresses[word] += fmt::format("+{:x}", offset);
  }
  std::string text;
  for (size_t begin = 0; begin < code.words.size();) {
    const uint32_t type = code.words[begin] & 0xFF;
    const size_t size = type == 0xAF ? 64 : type == 0xA5 ? 32 : 16;
    text += fmt::format("{:x}", code.words[begin]);
    for (size_t i = 1; i < size; ++i) {
      const auto address = addresses.find(begin + i);
      if (address != addresses.end()) {
        text += fmt::format(" {}:{}", i, address->second);
      } else if (code.words[begin + i] != 0) {
        text += fmt::format(" {}:{:x}", i, code.words[begin + i]);
      }
    }
    text += "\n";
    begin += size;
  }
  return text;
}

// Returns the printed descriptors of the graph's only layer, "failed" if the layer can't be turned
// into transfers, or "refused" if a transfer can't be turned into descriptors. In the text, "in" is
// the layer's first input, "in1" its second one, and "other" a tensor that the lowering has added.
std::string Lower(Graph& graph) {
  LowerQirToCommandInfoPass pass;
  if (!pass.Run(graph)) return "failed\n";
  std::map<uint64_t, std::string> names;
  const Layer& layer = graph.front();
  for (uint32_t i = layer.GetNumInputs(); i-- > 0;) {
    names[layer.GetInput(i)->GetId()] = i == 0 ? "in" : fmt::format("in{}", i);
  }
  for (const OpResult& output : layer.GetOutputs()) names[output.GetId()] = "out";
  DescriptorWriter code;
  for (const CommandInfo& command : pass.commands) {
    for (const Transfer& transfer : command.transfers) {
      if (!code.Write(transfer, 0)) return "refused\n";
    }
  }
  EXPECT_EQ(code.count, std::ranges::count(Print(code, names), '\n'));
  return Print(code, names);
}

// Returns the printed descriptors of a layer of class T, see Lower(). LayerText.h explains how
// `operands` are written. `parameters` are those of the layer, in their order.
template <typename T>
std::string Describe(const std::string& operands, auto... parameters) {
  Context context;
  Graph& graph = *context.GetModule().AddGraph();
  GraphBuilder builder(graph);
  T& layer = *MakeLayer<T>(builder, operands);
  if constexpr (sizeof...(parameters) != 0) GetParameters(layer) = std::tuple(parameters...);
  return Lower(graph);
}

// Returns the printed descriptors of a transfer from object 1 to object 2.
std::string Describe(const Transfer& transfer) {
  DescriptorWriter code;
  return code.Write(transfer, 0) ? Print(code, {{1, "in"}, {2, "out"}}) : "refused\n";
}

// Converts images between layouts and types. Each conversion needs only one descriptor. The comment
// at the top of this file explains the expected lines.
TEST(EDMADescriptors, ConvertsLayoutsWithOneDescriptor) {
  // The width, height and channels in memory. The images have three channels, so `four` has one
  // channel of padding.
  const Pitch three{5, 4, 3}, four{5, 4, 4};

  // Word 1 is 3 for a conversion from f32 to f16, and 2 for one from f16 to f32.
  EXPECT_EQ(Describe<RelayoutLayer>("f32[1,4,5,3] -> f16[1,4,5,3]", three, four),
            "a0 1:3 7:in 8:out 9:c 10:8 11:3c 12:28 13:6000c 14:50005 15:40004\n");
  EXPECT_EQ(Describe<RelayoutLayer>("f16[1,4,5,3] -> f32[1,4,5,3]", four, three),
            "a0 1:2 7:in 8:out 9:8 10:c 11:28 12:3c 13:c0006 14:50005 15:40004\n");
  EXPECT_EQ(Describe<CastLayer>("f32[4,5,3] -> f16[4,5,3]"),
            "a0 1:3 7:in 8:out 9:c 10:6 11:3c 12:1e 13:6000c 14:50005 15:40004\n");
  // The engine can't convert floats to integers.
  EXPECT_EQ(Describe<RelayoutLayer>("f32[1,4,5,3] -> u8a[1,4,5,3]", three, four), "failed\n");

  // For 8-bit images, there are special descriptors that change the number of channels in memory:
  // a1 from three to four, and af from four to three. The two images are copied like one with eight
  // rows.
  EXPECT_EQ(Describe<RelayoutLayer>("u8a[2,4,5,3] -> u8a[2,4,5,3]", three, four),
            "a1 1:7 2:84218421 7:in 8:out 9:f 10:14 11:78 12:a0 13:14000f 14:80008 15:10001\n");
  EXPECT_EQ(Describe<RelayoutLayer>("u8a[2,4,5,3] -> u8a[2,4,5,3]", four, three),
            "af 7:in 8:out 9:14 10:f 13:f0014 14:80008 15:10001 34:600000 36:f0001 37:b0002 "
            "38:11000011\n");
  // The descriptor a5 changes one channel to four. It also reads a plane of zeros ("other"), which
  // has half as many rows as the image.
  EXPECT_EQ(
      Describe<RelayoutLayer>("u8a[1,4,16,1] -> u8a[1,4,16,1]", Pitch{16, 4, 1}, Pitch{16, 4, 4}),
      "a5 1:8 2:84218142 7:other 8:out 9:10 10:40 11:20 12:100 13:400010 14:40002 15:10001 "
      "17:400 19:4000000 22:400 23:in 25:10 27:40 29:10 30:4 31:1\n");
  // These images need plain copies (a0): a5 needs an even number of rows and at most 1,024 columns,
  // and there is no special descriptor from four channels to one.
  EXPECT_EQ(
      Describe<RelayoutLayer>("u8a[1,3,16,1] -> u8a[1,3,16,1]", Pitch{16, 3, 1}, Pitch{16, 3, 4}),
      "a0 7:in 8:out 9:1 10:4 11:10 12:40 13:10001 14:100010 15:30003\n");
  EXPECT_EQ(Describe<RelayoutLayer>("u8a[1,4,1040,1] -> u8a[1,4,1040,1]", Pitch{1040, 4, 1},
                                    Pitch{1040, 4, 4}),
            "a0 7:in 8:out 9:1 10:4 11:410 12:1040 13:10001 14:4100410 15:40004\n");
  EXPECT_EQ(Describe<RelayoutLayer>("u8a[1,4,1040,1] -> u8a[1,4,1040,1]", Pitch{1040, 4, 4},
                                    Pitch{1040, 4, 1}),
            "a0 7:in 8:out 9:4 10:1 11:1040 12:410 13:10001 14:4100410 15:40004\n");
}

// A descriptor has 16 bits for each extent, so none can be larger than 65,535. Larger conversions
// are split into several descriptors, each with its own offsets in the source and the destination.
// The comment at the top of this file explains the expected lines.
TEST(EDMADescriptors, SplitsALayoutConversionThatIsTooLarge) {
  // 20,000 channels of four bytes. The field for channels counts bytes, so 16,383 fit into the
  // first descriptor, which reads 0xfffc bytes. The second has the other 3,617.
  const Pitch channels{1, 1, 20000};
  EXPECT_EQ(Describe<RelayoutLayer>("f32[1,1,1,20000] -> f16[1,1,1,20000]", channels, channels),
            "a0 1:3 7:in 8:out 9:13880 10:9c40 11:13880 12:9c40 13:7ffefffc 14:10001 15:10001\n"
            "a0 1:3 7:in+fffc 8:out+7ffe 9:13880 10:9c40 11:13880 12:9c40 13:1c423884 14:10001 "
            "15:10001\n");
  // 70,000 columns: 65,535 (0xffff) in the first descriptor, and 4,465 (0x1171) in the second.
  const Pitch columns{70000, 1, 3}, wider{70000, 1, 4};
  EXPECT_EQ(Describe<RelayoutLayer>("u8a[1,1,70000,3] -> u8a[1,1,70000,3]", columns, wider),
            "a0 7:in 8:out 9:3 10:4 11:33450 12:445c0 13:30003 14:ffffffff 15:10001\n"
            "a0 7:in+2fffd 8:out+3fffc 9:3 10:4 11:33450 12:445c0 13:30003 14:11711171 "
            "15:10001\n");
  // Two images of three rows. In the source, a row of padding follows each image, so the six rows
  // aren't evenly spaced, and each image needs a descriptor.
  EXPECT_EQ(Describe<RelayoutLayer>("f16[2,3,2,1] -> f16[2,3,2,1]", Pitch{2, 4, 1}, Pitch{2, 3, 1}),
            "a0 7:in 8:out 9:2 10:2 11:4 12:4 13:20002 14:20002 15:30003\n"
            "a0 7:in+10 8:out+c 9:2 10:2 11:4 12:4 13:20002 14:20002 15:30003\n");
  // With a dynamic batch (?), the device later writes the number of rows of all images into the
  // descriptor. It can only do that for a plain copy (a0), so this conversion from three to four
  // channels doesn't get the special descriptor (a1).
  EXPECT_EQ(Describe<RelayoutLayer>("u8a[?,4,5,3] -> u8a[?,4,5,3]", Pitch{5, 4, 3}, Pitch{5, 4, 4}),
            "a0 7:in 8:out 9:3 10:4 11:f 12:14 13:30003 14:50005 15:40004\n");
  // With a row of padding behind each image, a dynamic batch can't be copied by one descriptor.
  EXPECT_EQ(Describe<RelayoutLayer>("u8a[?,4,5,3] -> u8a[?,4,5,3]", Pitch{5, 5, 3}, Pitch{5, 4, 4}),
            "failed\n");
}

// A SliceLayer copies a part of its input, and a StoreLayer copies each input to a part of its
// output. The comment at the top of this file explains the expected lines.
TEST(EDMADescriptors, CopiesPartsOfTensors) {
  // The second operand is where the slice begins, the third one is its size. The first slice begins
  // at row 1 and column 2, which is byte 1 * 24 + 2 * 3 = 0x1e. With all channels, whole rows are
  // copied.
  EXPECT_EQ(Describe<SliceLayer>("u8a[1,4,8,3] i32{0,1,2,0} i32{1,2,4,3} -> u8a[1,2,4,3]"),
            "a0 1:100 7:in+1e 8:out 9:18 10:c 11:60 12:18 13:c000c 14:20002 15:10001\n");
  // With two of three channels, there are gaps between the pixels. So the engine copies pixel by
  // pixel, and takes each pixel for a row.
  EXPECT_EQ(Describe<SliceLayer>("f16[4,8,3] i32{1,2,1} i32{2,4,2} -> f16[2,4,2]"),
            "a0 1:100 7:in+3e 8:out 9:6 10:4 11:30 12:10 13:40004 14:40004 15:20002\n");

  // Store one input at the start of the output, and the other from column 64 on.
  const std::vector<NNTesseract> offsets{{}, {0, 0, 64, 0}};  // image, row, column, channel
  const std::vector<NNMultiplier> factors(2);                 // steps of 1: without gaps
  EXPECT_EQ(Describe<StoreLayer>("f16[1,2,8,3]x2 -> f16[1,2,72,3]", offsets, factors),
            "a0 1:100 7:in 8:out 9:30 10:1b0 11:60 12:360 13:300030 14:20002 15:10001\n"
            "a0 1:100 7:in1 8:out+180 9:30 10:1b0 11:60 12:360 13:300030 14:20002 15:10001\n");
  // Rows of 64 * 1024 * 2 bytes are too long for a descriptor, so pixels are copied instead.
  EXPECT_EQ(Describe<StoreLayer>("f16[1,2,64,1024]x2 -> f16[1,2,128,1024]", offsets, factors),
            "a0 1:100 7:in 8:out 9:800 10:800 11:20000 12:40000 13:8000800 14:400040 15:20002\n"
            "a0 1:100 7:in1 8:out+20000 9:800 10:800 11:20000 12:40000 13:8000800 14:400040 "
            "15:20002\n");
}

// Depth to space turns each pixel with four channels into a square of 2 x 2 pixels, and space to
// depth does the reverse. The image with one channel has two streams: words 7 to 15 are for its
// even rows, and words 23 to 31 for its odd rows. So the second address is one row after the first,
// as in "out+6" for rows of 6 bytes. The comment at the top of this file explains the expected
// lines.
TEST(EDMADescriptors, MovesBlocksOfPixelsToChannelsAndBack) {
  EXPECT_EQ(Describe<DepthToSpaceLayer>("u8a[1,2,3,4] -> u8a[1,4,6,1]", 2),
            "af 7:in 8:out 9:c 10:c 13:6000c 14:20002 15:10001 24:out+6 26:c 29:60000 30:20000 "
            "31:10000 32:110000 33:1 34:400 36:b0001 37:550022 38:31000021\n");
  EXPECT_EQ(Describe<DepthToSpaceLayer>("f16[1,2,3,4] -> f16[1,4,6,1]", 2),
            "af 7:in 8:out 9:18 10:18 13:c0018 14:20002 15:10001 24:out+c 26:18 29:c0000 30:20000 "
            "31:10000 34:600 36:f0001 37:770022 38:31000021\n");
  // The result is written as long rows, each with the bytes of ten rows of the source: 10 * 6
  // bytes, or 0x3c, in the upper half of word 13.
  EXPECT_EQ(Describe<SpaceToDepthLayer>("u8a[1,20,6,1] -> u8a[1,10,3,4]", 2),
            "af 7:in 8:out 9:c 10:3c 13:3c0006 14:2000a 15:10001 23:in+6 25:c 29:6 30:a 31:1 "
            "34:30 36:110011 37:30002 38:13000012\n");
  // Ten rows of 8,000 bytes are too long for a descriptor, so the result is written in rows of
  // 8,000 bytes (0x1f40).
  EXPECT_EQ(Describe<SpaceToDepthLayer>("f16[1,3000,4000,1] -> f16[1,1500,2000,4]", 2),
            "af 7:in 8:out 9:3e80 10:1f40 13:1f401f40 14:bb805dc 15:10001 23:in+1f40 25:3e80 "
            "29:1f40 30:5dc 31:1 34:60 36:330011 37:70002 38:13000012\n");
}

// By hardware semaphores, the chip's accelerators wait for each other. Word 4 of a descriptor has
// the semaphore to wake, and word 5 the one to wait for. Both have its id, and 0x10000 to say that
// it is used.
TEST(EDMADescriptors, WaitsForSemaphoresAndWakesOthers) {
  // Returns the descriptor of a layer whose semaphore is `id`. The layer has none if `id` is
  // negative.
  const auto describe = [](auto kind, int64_t id) {
    Context context;
    Graph& graph = *context.GetModule().AddGraph();
    auto* layer = GraphBuilder(graph).Create<typename decltype(kind)::type>({}, {});
    const AnnotationValue* note = context.CreateAnnotation(AnnotationKind::UInt32, id);
    if (id >= 0) layer->annotations.Set(context.InternString("HSEID"), note);
    return Lower(graph);
  };
  EXPECT_EQ(describe(std::type_identity<WaitLayer>(), 5), "a2 5:10005 6:1\n");
  EXPECT_EQ(describe(std::type_identity<WakeLayer>(), 5), "a2 4:10005\n");
  EXPECT_EQ(describe(std::type_identity<WakeLayer>(), 300), "failed\n");  // the largest id is 255
  // Without an id, the layer gets no descriptor, but that isn't a failure.
  EXPECT_EQ(describe(std::type_identity<WakeLayer>(), -1), "");
}

// A frame is a compressed image. The engine compresses at most 1,024 columns at once, and
// decompresses at most 960, so wider images need a descriptor for each vertical strip.
// The comment at the top of this file explains the expected lines.
TEST(EDMADescriptors, CompressesAndDecompressesFramesStripByStrip) {
  const Pitch frame{1920, 1081, 4};  // width, height, channels

  // Compress an image of 1,100 columns, in strips of 1,024 and 76, to column 64 and row 8 of the
  // frame. Words 3 to 6 have the extents of the strip and the frame, the strip's position in the
  // frame, and the frame's size. Widths are rounded up to multiples of 32, so 76 becomes 0x60.
  const std::string picture = "u8a[1,600,1100,4] -> raw[9000]";
  EXPECT_EQ(
      Describe<AfbcCompressLayer>(picture, AfbcCompressMode::kRGBA, frame, NNSize{64, 8}),
      "a5 1:1f 2:84218421 3:2580400 4:4400780 5:80040 6:1fe00 7:in 8:out 9:1e00 13:1000 14:258 "
      "15:1 16:6\n"
      "a5 1:1f 2:84218421 3:2580060 4:4400780 5:80440 6:1fe00 7:in+1000 8:out 9:1e00 13:130 "
      "14:258 15:1 16:6\n");
  // From column 832 on, the image would end at column 1,932, outside the frame.
  EXPECT_EQ(Describe<AfbcCompressLayer>(picture, AfbcCompressMode::kRGBA, frame, NNSize{832, 0}),
            "failed\n");

  // Decompress an image with three channels. The engine always writes four, so two strips of 960
  // columns go to a tensor in between ("other"). The last descriptor copies the image from there to
  // the output, without the fourth channel.
  EXPECT_EQ(Describe<AfbcDecompressLayer>("raw[9000] -> u8a[1,600,1920,3]",
                                          AfbcDecompressMode::kRGB, frame, NNSize{}),
            "a5 1:26 2:84218421 3:25803c0 4:4390780 6:1fab8 7:in 8:other 10:1e00 13:f000000 "
            "14:2580000 15:10000 16:6\n"
            "a5 1:26 2:84218421 3:25803c0 4:4390780 5:3c0 6:1fab8 7:in 8:other+f00 10:1e00 "
            "13:f000000 14:2580000 15:10000 16:6\n"
            "af 7:other 8:out 9:1e00 10:1680 13:16801e00 14:2580258 15:10001 34:600000 36:f0001 "
            "37:b0002 38:11000011\n");
  // The descriptor has 15 bits for each extent of a frame, so 32,768 columns are too many.
  EXPECT_EQ(Describe<AfbcDecompressLayer>("raw[9] -> u8a[1,4,32768,4]", AfbcDecompressMode::kRGBA,
                                          Pitch{32768, 4, 4}, NNSize{}),
            "refused\n");
}

// Converts the raw image of a camera's sensor to pixels with four channels, and back. A pixel has
// two samples in one row of the sensor, and two in the next. So there are two streams, one for the
// even rows of the sensor (words 7 to 15) and one for the odd rows (words 23 to 31).
// The comment at the top of this file explains the expected lines.
TEST(EDMADescriptors, ConvertsRawImages) {
  // The image has 20 x 6 pixels. The sensor has 12 rows for them, whose length is in bytes: with 10
  // bits per sample, 20 pixels take 20 * 2 * 10 / 8 = 50 bytes, and with 12 bits 60 bytes. The
  // layers convert 16 x 4 pixels, from column 4 and row 2 on.
  const Pitch pixels{20, 6, 4};
  EXPECT_EQ(Describe<BayerToRGBLayer>("raw[1,8,32,1] -> f16[1,4,16,4]", BayerToRGBMode::kBayer10,
                                      Pitch{50, 12, 1}, pixels, NNSize{4, 2}),
            "af 7:in+d2 8:out+160 9:64 10:a0 11:258 12:3c0 13:800028 14:40004 15:10001 23:in+104 "
            "25:64 27:258 29:28 30:4 31:1 33:77 34:60 36:440011 37:f0002 38:13000012\n");
  EXPECT_EQ(Describe<RGBToBayerLayer>("f16[1,4,16,4] -> raw[1,8,32,1]", RGBToBayerMode::kBayer12,
                                      pixels, Pitch{60, 12, 1}, NNSize{4, 2}),
            "af 2:84218142 7:in+160 8:out+fc 9:a0 10:78 11:3c0 12:2d0 13:300080 14:40004 15:10001 "
            "17:400 19:4000000 21:400 24:out+138 26:78 28:2d0 29:300000 30:40000 31:10000 "
            "32:440000 34:600 36:f0001 37:550022 38:31000021\n");
  // 2,000 pixels with 12 bits per sample take 6,000 bytes, but the rows have only 5,999.
  EXPECT_EQ(
      Describe<BayerToRGBLayer>("raw[1,8,4000,1] -> f16[1,4,2000,4]", BayerToRGBMode::kBayer12,
                                Pitch{5999, 8, 1}, Pitch{2000, 4, 4}, NNSize{}),
      "refused\n");
}

// No layer uses these transfers. It isn't known what the engine does with them, so only their words
// are checked.
TEST(EDMADescriptors, ConvertsColoursAndCopiesBlocks) {
  // The numbers of each side are: bytes of a row, rows, planes, and the distances in bytes from one
  // row and plane to the next.
  EXPECT_EQ(Describe(ColourConversion{{1}, {2}, {32, 3, 1, 32, 96}, {64, 3, 1, 80, 240}}),
            "a5 1:9 2:84218142 7:in 8:out 9:20 10:50 11:60 12:f0 13:400020 14:30003 15:10001 "
            "17:1fff0400 18:1d32059c 19:1e9f0400 20:21d1d25 21:7160400 22:1c740001\n");
  EXPECT_EQ(Describe(BlockCopy{{1}, {2}, /*width=*/32, /*height=*/6}),
            "af 7:in 8:out 9:20 10:40 11:c0 12:180 13:400020 14:60003 15:10001 25:20 32:10000 "
            "35:11 36:30001 37:30002 38:11000011\n");
}

}  // namespace
}  // namespace quiren::edma::V3_0
