#include <gmock/gmock.h>

#include <cstring>
#include <numeric>

#include "host/soc/Soc.h"
#include "proprietary/backends/edma/DescriptorWriter.h"
#include "proprietary/backends/edma/LowerQirToCommandInfoPass.h"
#include "proprietary/platforms/devices/qvm/Kernels.h"
#include "qir/Graph.h"
#include "quiren/proprietary/kolvex/Metadata.h"
#include "tests/support/LayerText.h"

// Lets the simulated engine carry out descriptors, and checks the bytes that it writes.

namespace quiren::edma::V3_0 {
namespace {

using namespace qir;
using host::soc::Block;
using test::MakeLayer;
using Bytes = std::vector<uint8_t>;

// Returns bytes that don't repeat soon. Read as 16-bit or 32-bit floats, they are finite.
Bytes MakeBytes(size_t size) {
  Bytes bytes(size);
  uint32_t state = 1;
  for (uint8_t& byte : bytes) byte = (state = state * 1664525 + 1013904223) >> 25;
  return bytes;
}

class EDMAEngine : public testing::Test {
 protected:
  ~EDMAEngine() override {
    for (const auto& [id, block] : objects_) host::soc::Release(block.host);
  }

  // Creates the object `id`, or replaces it, with these bytes in the simulated chip's memory.
  void Put(uint64_t id, const Bytes& bytes) {
    if (objects_.contains(id)) host::soc::Release(objects_[id].host);
    const Block block = host::soc::Allocate(std::max<size_t>(bytes.size(), 1));
    std::memcpy(block.host, bytes.data(), bytes.size());
    objects_[id] = {block.host, block.address, bytes.size()};
  }
  // Returns the bytes that the object has now.
  Bytes Get(uint64_t id) const {
    const Block& block = objects_.at(id);
    return {block.host, block.host + block.size};
  }

  // Lets the simulated engine carry out the descriptors. Returns whether it succeeded.
  bool Run(DescriptorWriter& code) {
    using namespace host::soc;
    auto* bytes = reinterpret_cast<uint8_t*>(code.words.data());
    for (const dla::Binding& binding : code.bindings.mBindings) {
      binding.Apply(bytes, objects_.at(binding.mObjId).address);
    }
    kolvex::EdmaMetadata metadata;
    metadata.descriptorCount = code.count;
    Signals signals;
    const SubCommand command{AcceleratorType::kEdma,
                             0,
                             {{reinterpret_cast<uint8_t*>(&metadata), sizeof metadata},
                              {bytes, code.words.size() * sizeof(uint32_t)}},
                             Memory(),
                             &signals};
    Simulator* engine = FindSimulator(AcceleratorType::kEdma);
    const std::unique_ptr<Job> job = engine ? engine->Start(command) : nullptr;
    return job && job->Run() == Job::State::kDone;
  }
  // Writes the descriptors of a transfer and lets the engine carry them out. Returns false if the
  // transfer is refused or fails.
  bool Run(const Transfer& transfer) {
    DescriptorWriter code;
    return code.Write(transfer, 0) && Run(code);
  }

  // Compiles a layer, runs it on `inputs`, and returns the bytes of its output.
  template <typename T>
  Bytes Run(const std::string& operands, std::vector<Bytes> inputs, auto... parameters) {
    Context context;
    Graph& graph = *context.GetModule().AddGraph();
    GraphBuilder builder(graph);
    T& layer = *MakeLayer<T>(builder, operands);
    if constexpr (sizeof...(parameters) != 0) GetParameters(layer) = std::tuple(parameters...);
    LowerQirToCommandInfoPass pass;
    EXPECT_TRUE(pass.Run(graph));
    for (const auto& [id, object] : pass.objects) {
      Put(id, Bytes(object.size));
      if (object.fill) object.fill(objects_[id].host, object.size);
    }
    for (size_t i = 0; i < inputs.size(); ++i) {
      EXPECT_EQ(objects_[layer.GetInput(i)->GetId()].size, inputs[i].size());
      Put(layer.GetInput(i)->GetId(), inputs[i]);
    }
    DescriptorWriter code;
    for (const CommandInfo& command : pass.commands) {
      for (const Transfer& transfer : command.transfers) EXPECT_TRUE(code.Write(transfer, 0));
    }
    EXPECT_TRUE(Run(code));
    return Get(layer.GetOutput()->GetId());
  }

  std::map<uint64_t, Block> objects_;
};

// Converts images from one memory layout to another, and between 16-bit and 32-bit floats. Expects
// the bytes that the QVM, the library's interpreter, computes for the same conversion.
TEST_F(EDMAEngine, ConvertsLikeTheInterpreter) {
  namespace qvm = platforms::qvm;
  const struct {
    Dimensions dims;  // images, rows, columns, channels
    Pitch from, to;   // columns, rows and channels in memory, with padding
  } kPictures[] = {
      // From three channels in memory to four, and back. For 8-bit images, there are special
      // descriptors for that.
      {{1, 4, 5, 3}, {5, 4, 3}, {5, 4, 4}},
      {{2, 4, 5, 3}, {5, 4, 4}, {5, 4, 3}},
      // Padding in each dimension of the source, also between the images.
      {{3, 4, 5, 3}, {8, 5, 16}, {6, 4, 3}},
      // From one channel to four. 8-bit images have a special descriptor for that, too.
      {{1, 4, 16, 1}, {16, 4, 1}, {16, 4, 4}},
      {{2, 3, 1024, 1}, {1040, 3, 1}, {1024, 3, 4}},
      // The same without that descriptor, which needs an even number of rows and at most 1,024
      // columns.
      {{1, 3, 16, 1}, {16, 3, 1}, {16, 3, 4}},
      {{1, 4, 1040, 1}, {1040, 4, 1}, {1040, 4, 4}},
      // From four channels to one.
      {{1, 4, 1040, 1}, {1040, 4, 4}, {1040, 4, 1}},
      // More channels, columns or rows than a descriptor can hold, so the copy is split. The limit
      // is 65,535, in bytes for the channels: 20,000 are only too many with 32-bit floats.
      {{1, 1, 1, 20000}, {1, 1, 20000}, {1, 1, 20000}},
      {{1, 1, 76725, 90}, {76725, 1, 90}, {76725, 1, 96}},
      {{1, 70000, 2, 3}, {2, 70000, 3}, {2, 70000, 4}},
      // 16,384 pixels of four bytes are one too many for the special descriptors.
      {{1, 2, 16384, 3}, {16384, 2, 3}, {16384, 2, 4}},
      // Many images with padding between them, which needs a descriptor for each image.
      {{300, 1, 7, 33}, {7, 2, 48}, {8, 1, 33}},
  };
  const struct {
    std::string from, to;
    qvm::Conversion conversion;
    uint32_t size;  // of an element of the source, in bytes
  } kTypes[] = {{"u8a", "u8a", qvm::Conversion::kNone, 1},
                {"f16", "f16", qvm::Conversion::kNone, 2},
                {"f16", "f32", qvm::Conversion::kFloat16ToFloat32, 2},
                {"f32", "f16", qvm::Conversion::kFloat32ToFloat16, 4}};
  for (const auto& [dims, from, to] : kPictures) {
    for (const auto& [source, destination, conversion, size] : kTypes) {
      // Convert large images only from 32-bit to 16-bit floats.
      const bool isLarge = dims.GetNumElements() > 1 << 20;
      if (isLarge && conversion != qvm::Conversion::kFloat32ToFloat16) continue;

      // Let the interpreter convert the image.
      const auto getSize = [&](const Pitch& pitch, uint32_t elementSize) {
        return size_t{dims[0]} * pitch.w * pitch.h * pitch.c * elementSize;
      };
      const auto getStrides = [&](const Pitch& pitch, uint32_t(&strides)[8]) {
        strides[0] = 1;
        strides[1] = pitch.c;
        strides[2] = pitch.c * pitch.w;
        strides[3] = pitch.c * pitch.w * pitch.h;
      };
      uint32_t sourceStrides[8] = {}, destinationStrides[8] = {};
      getStrides(from, sourceStrides);
      getStrides(to, destinationStrides);
      const Bytes input = MakeBytes(getSize(from, qvm::GetInputElementSize(conversion, size)));
      Bytes expected(getSize(to, qvm::GetOutputElementSize(conversion, size)));
      qvm::Relayout(conversion, size, dims, input.data(), sourceStrides, expected.data(),
                    destinationStrides);

      // Let the engine do the same.
      const std::string extents = fmt::format("[{},{},{},{}]", dims[0], dims[1], dims[2], dims[3]);
      const Bytes output =
          Run<RelayoutLayer>(source + extents + " -> " + destination + extents, {input}, from, to);
      EXPECT_TRUE(output == expected) << source << " to " << destination << " " << extents;
    }
  }
}

TEST_F(EDMAEngine, CopiesSlicesAndJoinsTensors) {
  Bytes input(4 * 8 * 3);
  std::iota(input.begin(), input.end(), 0);

  // Each byte of the input is its own index. The second operand is where the slice begins, the
  // third one is its size. So the first slice begins with byte (1 * 8 + 2) * 3 = 30, at row 1 and
  // column 2.
  EXPECT_THAT(Run<SliceLayer>("u8a[1,4,8,3] i32{0,1,2,0} i32{1,2,2,3} -> u8a[1,2,2,3]", {input}),
              testing::ElementsAre(30, 31, 32, 33, 34, 35, 54, 55, 56, 57, 58, 59));
  EXPECT_THAT(Run<SliceLayer>("u8a[4,8,3] i32{1,2,1} i32{2,2,2} -> u8a[2,2,2]", {input}),
              testing::ElementsAre(31, 32, 34, 35, 55, 56, 58, 59));

  // This StoreLayer copies its first input to column 0 of the output, and its second one to row 1
  // and column 1. No input covers the last two pixels of row 0, which stay 0.
  const std::vector<NNTesseract> offsets{{}, {0, 1, 1, 0}};  // image, row, column, channel
  EXPECT_THAT(Run<StoreLayer>("u8a[1,2,1,2] u8a[1,1,2,2] -> u8a[1,2,3,2]",
                              {{1, 2, 3, 4}, {5, 6, 7, 8}}, offsets, std::vector<NNMultiplier>(2)),
              testing::ElementsAre(1, 2, 0, 0, 0, 0, 3, 4, 5, 6, 7, 8));

  // Put two copies of an image side by side. Its rows of 131,072 bytes are too long for a
  // descriptor, so they are copied pixel by pixel.
  const Bytes wide = MakeBytes(2 * 64 * 1024 * 2);  // rows, columns, channels, bytes of an element
  const Bytes output =
      Run<StoreLayer>("f16[1,2,64,1024]x2 -> f16[1,2,128,1024]", {wide, wide},
                      std::vector<NNTesseract>{{}, {0, 0, 64, 0}}, std::vector<NNMultiplier>(2));
  const size_t row = wide.size() / 2;
  // The output has row 0 of the image twice, and then row 1 twice.
  for (size_t i : {0, 1, 2, 3}) {
    EXPECT_EQ(std::memcmp(&output[i * row], &wide[i / 2 * row], row), 0);
  }
}

// Returns the element (y, x, c) of an image whose elements have `size` bytes.
auto GetElement(const Bytes& picture, uint32_t width, uint32_t channels, uint32_t size, uint32_t y,
                uint32_t x, uint32_t c) {
  const auto begin = picture.begin() + ((size_t{y} * width + x) * channels + c) * size;
  return Bytes(begin, begin + size);
}

// Turns each pixel with four channels into a square of 2 x 2 pixels with one channel (depth to
// space), and back (space to depth).
TEST_F(EDMAEngine, MovesBlocksOfPixelsToChannelsAndBack) {
  const struct {
    std::string type;
    uint32_t size, height, width;  // bytes of an element, and the extents of the deep image
  } kCases[] = {{"u8a", 1, 2, 3}, {"u8a", 1, 20, 16}, {"f16", 2, 5, 4}, {"f16", 2, 10, 2000}};
  for (const auto& [type, size, height, width] : kCases) {
    const std::string deep = fmt::format("{}[1,{},{},4]", type, height, width);
    const std::string flat = fmt::format("{}[1,{},{},1]", type, 2 * height, 2 * width);
    const Bytes pixels = MakeBytes(height * width * 4 * size);
    const Bytes picture = Run<DepthToSpaceLayer>(deep + " -> " + flat, {pixels}, 2);
    // Channels 0 and 1 of a pixel are the upper row of its square, channels 2 and 3 the lower row.
    bool equal = true;
    for (uint32_t y = 0; y < 2 * height; ++y) {
      for (uint32_t x = 0; x < 2 * width; ++x) {
        equal &= GetElement(picture, 2 * width, 1, size, y, x, 0) ==
                 GetElement(pixels, width, 4, size, y / 2, x / 2, y % 2 * 2 + x % 2);
      }
    }
    EXPECT_TRUE(equal) << deep;
    EXPECT_TRUE(Run<SpaceToDepthLayer>(flat + " -> " + deep, {picture}, 2) == pixels) << flat;

    // Do depth to space again, by a transfer that takes a descriptor for each row. Its numbers are
    // the source's rows, columns and channels, the bytes of an element, and the width of a square.
    Put(1, pixels);
    Put(2, Bytes(picture.size()));
    EXPECT_TRUE(
        Run(BlockTransfer{BlockTransfer::Kind::kRowByRow, {1}, {2}, height, width, 4, size, 2}));
    EXPECT_EQ(Get(2), picture);
  }
}

// Converts pixels with four 16-bit channels to the raw image of a camera's sensor, whose samples
// have 10 or 12 bits without gaps between them. Then converts the raw image back.
TEST_F(EDMAEngine, PacksRawImagesAndUnpacksThem) {
  // The image has six rows of ten pixels. The layers only convert three rows of eight, from row 1
  // and column 2 on.
  const Pitch pixels{10, 6, 4};
  const NNSize offset{2, 1};  // column, row
  const struct {
    uint32_t bits;
    BayerToRGBMode unpack;
    RGBToBayerMode pack;
  } kCases[] = {{10, BayerToRGBMode::kBayer10, RGBToBayerMode::kBayer10},
                {12, BayerToRGBMode::kBayer12, RGBToBayerMode::kBayer12}};
  for (const auto& [bits, unpack, pack] : kCases) {
    // Make any samples that fit in so many bits.
    std::vector<uint16_t> samples(10 * 6 * 4);
    for (size_t i = 0; i < samples.size(); ++i) samples[i] = i * 37 % (1 << bits);
    Bytes input(samples.size() * 2);
    std::memcpy(input.data(), samples.data(), input.size());

    // Pack them. The sensor has two rows for each row of pixels, with two samples of each pixel. So
    // the ten pixels of a row take 10 * 2 * bits / 8 bytes of each of their two rows.
    const Pitch bayer{bits * 10 / 4, 12, 1};
    const Bytes packed =
        Run<RGBToBayerLayer>("f16[1,3,8,4] -> raw[1,6,16,1]", {input}, pack, pixels, bayer, offset);

    // Check some samples of the first pixels that were converted. The first row has the first two
    // samples of each pixel, the next row has the other two.
    const uint8_t* row = &packed[2 * bayer.w + 2 * bits * offset.width / 8];
    // Returns the sample `i` of a row that begins at `bytes`.
    const auto unpackSample = [&](const uint8_t* bytes, uint32_t i) {
      uint32_t word;
      std::memcpy(&word, bytes + i * bits / 8, sizeof word);
      return word >> i * bits % 8 & ((1 << bits) - 1);
    };
    const uint16_t* pixel = &samples[(10 * 1 + 2) * 4];  // at row 1 and column 2
    EXPECT_EQ(unpackSample(row, 0), pixel[0]);
    EXPECT_EQ(unpackSample(row, 1), pixel[1]);
    EXPECT_EQ(unpackSample(row, 3), pixel[5]);  // the second sample of the next pixel
    EXPECT_EQ(unpackSample(row + bayer.w, 0), pixel[2]);
    EXPECT_EQ(unpackSample(row + bayer.w, 1), pixel[3]);

    // Unpack them. Outside the part that the layer converts, the output stays 0.
    const Bytes output = Run<BayerToRGBLayer>("raw[1,6,16,1] -> f16[1,3,8,4]", {packed}, unpack,
                                              bayer, pixels, offset);
    for (uint32_t y = 0; y < 6; ++y) {
      for (uint32_t x = 0; x < 10; ++x) {
        const bool isInside = y >= 1 && y < 4 && x >= 2;
        // Take each pixel of four 16-bit samples for a single element of 8 bytes.
        EXPECT_EQ(GetElement(output, 10, 1, 8, y, x, 0),
                  isInside ? GetElement(input, 10, 1, 8, y, x, 0) : Bytes(8))
            << y << " " << x;
      }
    }
  }
}

TEST_F(EDMAEngine, RotatesImages) {
  // The engine rotates tiles of at most 64 rows of 256 bytes. This image needs several tiles.
  constexpr uint32_t kWidth = 70, kHeight = 65;
  using Angle = Rotation::Angle;
  for (const uint32_t pixel : {2, 4}) {  // the size of a pixel in bytes
    const Bytes picture = MakeBytes(kWidth * kHeight * pixel);
    const auto get = [&](const Bytes& bytes, uint32_t width, uint32_t y, uint32_t x) {
      return GetElement(bytes, width, 1, pixel, y, x, 0);
    };
    for (const Angle angle : {Angle::kRight, Angle::kHalf, Angle::kLeft}) {
      Put(1, picture);
      Put(2, Bytes(picture.size()));
      ASSERT_TRUE(Run(Rotation{angle, {1}, {2}, kWidth, kHeight, pixel}));
      const Bytes turned = Get(2);

      // Look up each pixel at its new place. For a turn to the right, for example, the first row
      // becomes the last column.
      bool equal = true;
      for (uint32_t y = 0; y < kHeight; ++y) {
        for (uint32_t x = 0; x < kWidth; ++x) {
          const uint32_t right = kWidth - 1 - x, below = kHeight - 1 - y;
          equal &= get(picture, kWidth, y, x) ==
                   (angle == Angle::kRight  ? get(turned, kHeight, x, below)
                    : angle == Angle::kHalf ? get(turned, kWidth, below, right)
                                            : get(turned, kHeight, right, y));
        }
      }
      EXPECT_TRUE(equal) << pixel << " bytes, angle " << static_cast<int>(angle);
    }
  }
}

TEST_F(EDMAEngine, PutsBordersAroundImages) {
  // The image has two rows of three pixels. In memory, its rows have four bytes, and 9 is padding
  // that mustn't be copied.
  const Bytes picture{1, 2, 3, 9, 4, 5, 6, 9};
  // Returns the image with a border of one pixel on the right and above, and of `left` and `bottom`
  // pixels on the other sides. The destination has five rows of eight bytes, which are 0 at first.
  const auto pad = [&](BorderedCopy::Mode mode, uint32_t left, uint32_t bottom) {
    Put(1, picture);
    Put(2, Bytes(8 * 5));
    EXPECT_TRUE(Run(BorderedCopy{.mode = mode,
                                 .source = {1},
                                 .destination = {2},
                                 .elementSize = 1,
                                 .width = 3,
                                 .height = 2,
                                 .left = left,
                                 .right = 1,
                                 .top = 1,
                                 .bottom = bottom,
                                 .sourcePitch = 4,
                                 .sourceRows = 2,
                                 .destinationPitch = 8,
                                 .destinationRows = 5,
                                 .value = 7}));
    return Get(2);
  };
  // A border of the constant 7.
  EXPECT_EQ(pad(BorderedCopy::Mode::kConstant, 2, 2),  //
            (Bytes{7, 7, 7, 7, 7, 7, 0, 0,             //
                   7, 7, 1, 2, 3, 7, 0, 0,             //
                   7, 7, 4, 5, 6, 7, 0, 0,             //
                   7, 7, 7, 7, 7, 7, 0, 0,             //
                   7, 7, 7, 7, 7, 7, 0, 0}));
  // A border that repeats the outermost pixels of the image.
  EXPECT_EQ(pad(BorderedCopy::Mode::kEdge, 2, 2),  //
            (Bytes{1, 1, 1, 2, 3, 3, 0, 0,         //
                   1, 1, 1, 2, 3, 3, 0, 0,         //
                   4, 4, 4, 5, 6, 6, 0, 0,         //
                   4, 4, 4, 5, 6, 6, 0, 0,         //
                   4, 4, 4, 5, 6, 6, 0, 0}));
  // The same without a border on the left and below.
  EXPECT_EQ(pad(BorderedCopy::Mode::kEdge, 0, 0),  //
            (Bytes{1, 2, 3, 3, 0, 0, 0, 0,         //
                   1, 2, 3, 3, 0, 0, 0, 0,         //
                   4, 5, 6, 6, 0, 0, 0, 0,         //
                   0, 0, 0, 0, 0, 0, 0, 0,         //
                   0, 0, 0, 0, 0, 0, 0, 0}));
}

// A descriptor can hold rows of up to 65,535 bytes. Larger data is copied in rows of 1,024 bytes,
// so its size must be a multiple of 1,024.
TEST_F(EDMAEngine, CopiesDataOfManySizes) {
  for (const uint32_t size : {1u, 65535u, 65536u, 1u << 20}) {
    const Bytes data = MakeBytes(size);
    Put(1, data);
    Put(2, Bytes(size));
    EXPECT_TRUE(Run(DataCopy{{1}, {2}, size}));
    EXPECT_TRUE(Get(2) == data) << size;
  }
  EXPECT_FALSE(Run(DataCopy{{1}, {2}, 65537}));  // not a multiple of 1,024
}

}  // namespace
}  // namespace quiren::edma::V3_0
