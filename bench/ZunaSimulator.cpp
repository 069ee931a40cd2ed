// Measures how long the simulated ZUNA takes to execute MobileNet v1, both with the commands of
// ZUNA 1.5 to 2.1 and with those of 3.0. The goals are 0.3 seconds in 8 bits and 1 second in half
// precision.

#include <benchmark/benchmark.h>

#include <cstring>

#include "bench/MobileNet.h"
#include "host/soc/Soc.h"
#include "quiren/proprietary/kolvex/Metadata.h"
#include "quiren/proprietary/zuna1/CommandRecord.h"
#include "quiren/proprietary/zuna3/Commands.h"

namespace quiren::bench {

namespace soc = host::soc;

namespace {

using zuna1::Convolution;
using zuna1::DataClass;
using enum zuna1::Field;

// The upper bound of the clamp in layers with `relu6`. Both generations of commands get the same
// bits, for 8 bits as well as for halves.
constexpr int64_t kLargestHalf = 0x7BFF;  // 65504 in half precision

// The shape of a layer's input. It takes over the output shape of each layer once that layer's
// commands are made.
struct Image {
  int64_t size;  // width and height
  int64_t channels;
};

// Ends the process if a value doesn't fit in its field.
void Set(zuna1::CommandRecord& record,
         std::initializer_list<std::pair<zuna1::Field, int64_t>> fields) {
  for (const auto& [field, value] : fields) {
    // `Set` returns false for a value that it refuses. Going on without that field would measure a
    // different command, so the process ends, also in builds without assertions.
    if (!record.Set(field, value)) std::abort();
  }
}

// Returns a command of ZUNA 1.5 to 2.1 that computes a layer of a network. Every command reads and
// writes the same memory, since the values of the tensors don't matter here.
zuna1::CommandRecord MakeCommand(const Layer& layer, Image from, DataClass type, uint32_t data,
                                 uint32_t filter) {
  // The number of bytes of an element, which only the size of a filter block needs. The pitches
  // are numbers of elements, whatever the type.
  const int64_t size = type == DataClass::kHalf ? 2 : 1, dataClass = static_cast<int>(type);
  zuna1::CommandRecord record;
  // These fields are common to all kinds of layers. One class of data is used from the input to
  // the result, so no step converts between types.
  Set(record, {{endsGroup, 1},
               {inputAddress, data},
               {outputAddress, data},
               {inputBatches, 1},
               {inputRows, from.size},
               {inputColumns, from.size},
               {inputChannels, from.channels},
               {outputBatches, 1},
               {outputRows, layer.size},
               {outputColumns, layer.size},
               {outputChannels, layer.channels},
               {inputRowPitch, from.size * from.channels},
               {inputColumnPitch, from.channels},
               {outputRowPitch, int64_t{layer.size} * layer.channels},
               {outputColumnPitch, layer.channels},
               {inputClass, dataClass},
               {convolvedClass, dataClass},
               {sumsClass, dataClass},
               {operandClass, dataClass},
               {resultClass, dataClass}});
  // A pooling layer averages the whole image, and returns before the fields of convolutions. Its
  // reciprocal is 2^34 divided by the number of pixels, rounded down: 2^34 / 49 = 350609575 for an
  // image of 7 by 7.
  if (layer.kind == Layer::kAveragePool) {
    Set(record, {{poolFunction, static_cast<int>(zuna1::PoolFunction::kAverage)},
                 {poolsWholeImage1, 1},
                 {poolsWholeImage2, 1},
                 {poolsWholeImage3, 1},
                 {reciprocal, (int64_t{1} << 34) / (from.size * from.size)}});
    return record;
  }
  // Any kind of layer that isn't named here becomes a plain convolution. Pooling has already
  // returned, and callers must stop before a softmax.
  const auto kind = layer.kind == Layer::kDepthwise        ? Convolution::kDepthwise
                    : layer.kind == Layer::kFullyConnected ? Convolution::kFullyConnected
                                                           : Convolution::kPlain;
  // The padding goes to the right and bottom edges only. A window of 3 gets 2 pixels, so 112
  // pixels stay 112 with a stride of 1 and become 56 with a stride of 2. A window of 1 gets none.
  const int64_t border = layer.window - 1;
  // A filter block is eight filters, in bytes: a window of 1 with 64 input channels takes 64 * 8 =
  // 512 bytes in 8 bits, and 1024 in halves.
  Set(record, {{convolutionSource, static_cast<int>(zuna1::ConvolutionSource::kInput)},
               {convolution, static_cast<int>(kind)},
               {filterAddress, filter},
               {filterBlockBytes, layer.window * layer.window * from.channels * size * 8},
               {filterOutputs, layer.channels},
               {filterInputs, from.channels},
               {filterHeight, layer.window},
               {filterWidth, layer.window},
               {stepX, layer.stride},
               {stepY, layer.stride},
               {padRight, border},
               {padBottom, border},
               {rescales, 1},
               {multiplies, 1},
               {multiplier, 1 << 30}});
  if (layer.relu6) {
    Set(record, {{activation, static_cast<int>(zuna1::Activation::kClampReLU1)},
                 {activatesFirst, 1},
                 {high, kLargestHalf}});
  }
  return record;
}

// Measures how long the simulated ZUNA takes to execute commands. `buffers` contain the commands,
// in the form in which the accelerators' driver gets them.
void Run(benchmark::State& state, const std::vector<std::span<uint8_t>>& buffers) {
  // The work holds a pointer to these signals, so they have to live until the last job has ended.
  soc::Signals signals;
  const soc::SubCommand work = {soc::AcceleratorType::kZuna, 0, buffers, {}, &signals};
  // The simulator is looked up once, outside the timed loop. If there is none, the first iteration
  // reports an error.
  soc::Simulator* simulator = soc::FindSimulator(work.type);
  for (auto _ : state) {
    // Each iteration starts a new job from the same work, and its start is part of the measured
    // time.
    const auto job = simulator ? simulator->Start(work) : nullptr;
    if (!job || job->Run() != soc::Job::State::kDone) {
      // This leaves only `Run`, so the callers still release their memory after a failure.
      return state.SkipWithError("the commands have failed");
    }
  }
}

// Views `size` bytes from `begin` on, without copying them. For an array, pass its first element
// and the size of the whole array. The view is valid only as long as that memory stays where it
// is.
template <class T>
std::span<uint8_t> BytesOf(T& begin, size_t size) {
  return {reinterpret_cast<uint8_t*>(&begin), size};
}

// Measures MobileNet V1 with the commands of ZUNA 1.5 to 2.1.
void Inference(benchmark::State& state, DataClass type) {
  const soc::Block data = soc::Allocate(8 << 20), filter = soc::Allocate(64 << 20);
  std::vector<zuna1::CommandRecord> commands;
  Image image = {kImageSize, 3};
  for (const Layer& layer : MobileNetV1()) {
    // The network is measured up to its softmax, for which no command is made.
    if (layer.kind == Layer::kSoftmax) break;
    commands.push_back(MakeCommand(layer, image, type, data.address, filter.address));
    // The output of this layer is the input of the next, so the shape changes only after the
    // command is made.
    image = {layer.size, layer.channels};
  }
  // The mark goes on the last command once the list is complete. There must be at least one
  // command.
  Set(commands.back(), {{stops, 1}});

  kolvex::Zuna1Metadata metadata;
  metadata.commandCount = commands.size();
  metadata.codeSize = commands.size() * sizeof commands[0];
  // The order of the buffers matters: metadata first, then all commands, which lie next to each
  // other in the vector. Neither may change or move until `Run` returns.
  Run(state, {BytesOf(metadata, sizeof metadata), BytesOf(commands[0], metadata.codeSize)});
  soc::Release(data.host);
  soc::Release(filter.host);
}

// A stream of commands for ZUNA 3.0. Each layer is a batch of packets.
class Stream {
 public:
  // Batches begin at multiples of four words.
  void BeginBatch() { words_.resize((words_.size() + 3) / 4 * 4), position_ = 0; }

  // Adds commands for one engine, each with its fields.
  template <class... Commands>
  void AddPacket(const Commands&... commands) {
    // The header holds the length and the engine of the packet, which are known only after its
    // commands are added. So a word is reserved here and filled in at the end. Its place is kept
    // as an index, because the vector may move its contents when it grows.
    const size_t header = words_.size();
    words_.push_back(0);
    // The commands are added from left to right, and the header gets the engine of the last one.
    // All commands of a packet must therefore belong to the same engine.
    zuna3::Engine engine = {};
    ((engine = AddCommand(commands)), ...);
    // The length counts the words after the header: with the header at index 8 and 14 words in
    // all, it is 14 - 8 - 1 = 5. Packets are numbered from 0 in each batch.
    words_[header] =
        zuna3::PacketHeader{static_cast<uint32_t>(words_.size() - header - 1), engine, position_++}
            .Encode();
  }

  // The size is in bytes, four for each word. Adding more packets can invalidate the view, and the
  // stream mustn't be empty.
  std::span<uint8_t> GetBytes() { return BytesOf(words_[0], words_.size() * 4); }

 private:
  template <class Field>
  zuna3::Engine AddCommand(const std::vector<std::pair<Field, int64_t>>& fields) {
    // The type of the fields alone determines the command, not their values. So an empty list
    // still adds a command, with its opcode and no field set.
    const zuna3::CommandInfo& info = InfoOf(CommandOf(Field{}));
    const size_t first = words_.size();
    // The new words are zero, so fields that aren't listed stay 0. The opcode goes into the first
    // word, which `info.words` includes.
    words_.resize(first + info.words);
    words_[first] = info.opcode;
    for (const auto& [field, value] : fields) {
      // The address is taken only after the vector has grown, since growing may move the words.
      if (!InfoOf(field).Write(&words_[first], value)) std::abort();
    }
    return info.engine;
  }

  // The words of all batches, including the zeros that fill up the gaps between them.
  std::vector<uint32_t> words_;
  uint32_t position_ = 0;  // of the next packet in its batch
};

// Names the type of a list of fields. `AddPacket` can't deduce its template arguments from bare
// braces, so each list has to be spelled out with this type.
template <class Field>
using Fields = std::vector<std::pair<Field, int64_t>>;

// Adds the commands of ZUNA 3.0 that compute a layer: a packet for each engine that takes part,
// from the one that loads the input to the one that stores the result.
void AddBatch(Stream& stream, const Layer& layer, Image from, zuna3::DataFormat format,
              uint32_t data, uint32_t filter, bool isLast) {
  using namespace zuna3;
  const bool isHalfPrecision = format == DataFormat::kHalf;
  const bool isDepthwise = layer.kind == Layer::kDepthwise;
  const int64_t type = static_cast<int>(format), border = layer.window - 1;
  // This must precede the packets of a layer: it aligns the batch and restarts the numbering. A
  // pooling layer then has packets 0 to 3, and a convolution with `relu6` has packets 0 to 4.
  stream.BeginBatch();
  // The first packet describes the input that the rest of the batch works on: one square image,
  // with its channels and its type.
  stream.AddPacket(Fields<CFG_FLOW::Field>{{CFG_FLOW::act_n, 1},
                                           {CFG_FLOW::act_h, from.size},
                                           {CFG_FLOW::act_w, from.size},
                                           {CFG_FLOW::act_c, from.channels},
                                           {CFG_FLOW::data_type, type}},
                   Fields<CFG_VER::Field>{{CFG_VER::major_ver, kMajorVersion}});
  // The two kinds of layers load their input through different engines: `SBLD` feeds the pooling,
  // and `CBLD` feeds the convolution and also loads its filter.
  if (layer.kind == Layer::kAveragePool) {
    stream.AddPacket(Fields<SBLD_CFG::Field>{},
                     Fields<SBLD_ACT1::Field>{{SBLD_ACT1::addr, data},
                                              {SBLD_ACT1::pitch_w, from.size * from.channels},
                                              {SBLD_ACT1::pitch_c, from.channels}});
    // Here the reciprocal has 36 fractional bits, two more than in the older commands: 2^36 / 49 =
    // 1402438300 for 7 by 7 pixels. The quotient is below 2^32 only for sizes from 5 on.
    stream.AddPacket(Fields<POOL_CFG::Field>{
        {POOL_CFG::func, static_cast<int>(PoolFunction::kAverage)},
        {POOL_CFG::global, 1},
        {POOL_CFG::pool_recip_31_0, (int64_t{1} << 36) / (from.size * from.size)}});
  } else {
    const auto function = isDepthwise ? ConvolutionFunction::kDepthwise
                          : layer.kind == Layer::kFullyConnected
                              ? ConvolutionFunction::kFullyConnected
                              : ConvolutionFunction::kPlain;
    // With 8 bits, input channels are counted in groups of four, rounded up: 3 channels make 1
    // group and 64 make 16. A depthwise filter has a single channel, and so 1 group.
    const int64_t packs = isDepthwise ? 1 : (from.channels + 3) / (isHalfPrecision ? 2 : 4);
    // Output channels are rounded up to groups of 64 for a fully connected layer, and of 16
    // otherwise. 1000 outputs from 1024 inputs in 8 bits give 16 * 256 = 4096. A window of 3 with
    // 32 outputs and 3 inputs gives 2 * 1 * 9 = 18.
    const int64_t rows = layer.kind == Layer::kFullyConnected
                             ? (layer.channels + 63) / 64 * packs
                             : (layer.channels + 15) / 16 * packs * layer.window * layer.window;
    // One packet loads both the input and the filter. For a depthwise layer, the channels of the
    // filter are those of the output, as each channel has its own window.
    stream.AddPacket(
        Fields<CBLD_CFG::Field>{{CBLD_CFG::wt_src, 1},
                                {CBLD_CFG::pad_right, border},
                                {CBLD_CFG::pad_bottom, border},
                                {CBLD_CFG::pitch_c, from.channels}},
        Fields<CBLD_ACT::Field>{{CBLD_ACT::baddr, data},
                                {CBLD_ACT::pitch_w, from.size * from.channels}},
        Fields<CBLD_WT::Field>{{CBLD_WT::wt_baddr, filter},
                               {CBLD_WT::wt_bank_pitch, rows},
                               {CBLD_WT::wt_c, isDepthwise ? layer.channels : from.channels}});
    // Input and result have the same type. The scale is switched on only for 8 bits, although the
    // multiplier is written for halves too.
    stream.AddPacket(Fields<CONV_CFG::Field>{{CONV_CFG::dde_func, static_cast<int>(function)},
                                             {CONV_CFG::dde_conv_weight_mode, isDepthwise ? 3 : 0},
                                             {CONV_CFG::dde_it_mode, type},
                                             {CONV_CFG::dde_wt_k, layer.channels},
                                             {CONV_CFG::dde_wt_h, layer.window},
                                             {CONV_CFG::dde_wt_w, layer.window},
                                             {CONV_CFG::dde_stride_h, layer.stride},
                                             {CONV_CFG::dde_stride_w, layer.stride},
                                             {CONV_CFG::rqu_data_out_type, type},
                                             {CONV_CFG::rqu_use_scale, !isHalfPrecision},
                                             {CONV_CFG::rqu_mul_const, 1 << 30}});
    // Without `relu6` the batch has no packet for this engine, and the one that stores the result
    // follows the convolution directly.
    if (layer.relu6) {
      stream.AddPacket(Fields<EWE_CFG::Field>{{EWE_CFG::acti_func,
                                               static_cast<int>(ActivationFunction::kClampReLU1)},
                                              {EWE_CFG::func_order, 1},
                                              {EWE_CFG::data_out_type, type}},
                       Fields<EWE_ACT_RELU::Field>{{EWE_ACT_RELU::acti_relu_max, kLargestHalf}});
    }
  }
  // The result overwrites the input, at the same address, which is fine since no values are
  // checked. Only the last layer sets `flow_end_int_en`.
  stream.AddPacket(
      Fields<STE_CFG::Field>{{STE_CFG::flow_end_int_en, isLast},
                             {STE_CFG::act_addr, data},
                             {STE_CFG::act_pitch_w, int64_t{layer.size} * layer.channels},
                             {STE_CFG::act_pitch_c, layer.channels}});
}

// Measures MobileNet V1 with the commands of ZUNA 3.0.
void Inference3(benchmark::State& state, zuna3::DataFormat format) {
  const soc::Block data = soc::Allocate(8 << 20), filter = soc::Allocate(64 << 20);
  Stream stream;
  Image image = {kImageSize, 3};
  for (const Layer& layer : MobileNetV1()) {
    if (layer.kind == Layer::kSoftmax) break;
    // The fully connected layer counts as the last one. A network measured here needs exactly one,
    // right before its softmax.
    const bool isLast = layer.kind == Layer::kFullyConnected;
    // These commands take addresses in units of 16 bytes, unlike the older ones. Both blocks must
    // begin at multiples of 16, or the division would lose the remainder.
    AddBatch(stream, layer, image, format, data.address / 16, filter.address / 16, isLast);
    image = {layer.size, layer.channels};
  }
  kolvex::Zuna3Metadata metadata;
  uint8_t answer[16];
  // There are three buffers here: the metadata, 16 bytes for an answer, and then the commands. The
  // view of the stream is taken only after its last batch has been added.
  Run(state, {BytesOf(metadata, sizeof metadata), answer, stream.GetBytes()});
  // The commands refer to both blocks by address, so they're released only after the last job.
  soc::Release(data.host);
  soc::Release(filter.host);
}

// The second argument becomes part of the benchmark's name, as in `Inference/UInt8`, by which a
// filter on the command line can select it.
BENCHMARK_CAPTURE(Inference, UInt8, DataClass::kAsymmetric8)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Inference, Halves, DataClass::kHalf)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Inference3, UInt8, zuna3::DataFormat::kAsymmetric8)
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Inference3, Halves, zuna3::DataFormat::kHalf)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace quiren::bench

// This defines `main`, so it must stand outside the namespaces.
BENCHMARK_MAIN();
