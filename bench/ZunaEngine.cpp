// How long the engine that stands in for ZUNA 1.5 to 2.1 takes for the commands of MobileNet v1.
// The goal is 0.3 seconds with 8 bits and 1 second with halves.

#include <benchmark/benchmark.h>

#include <cstring>

#include "bench/MobileNet.h"
#include "host/soc/Soc.h"
#include "quiren/proprietary/kolvex/Metadata.h"
#include "quiren/proprietary/zuna1/CommandRecord.h"

namespace quiren::bench {

namespace soc = host::soc;

namespace {

using zuna1::Convolution;
using zuna1::DataClass;
using enum zuna1::Field;

// The picture that a layer reads, which is square: `size` is both its width and its height. While
// the commands are built, it holds the output shape of the layer before.
struct Image {
  int64_t size, channels;
};

// Fields must take what they get.
void Set(zuna1::CommandRecord& record,
         std::initializer_list<std::pair<zuna1::Field, int64_t>> fields) {
  // The fields are written in the order of the list, and the first one that is refused ends the
  // process. A command with a missing field would still run, but its time would mean nothing.
  for (const auto& [field, value] : fields) {
    if (!record.Set(field, value)) std::abort();
  }
}

// Reads and writes the same memory at each command: its contents don't matter.
zuna1::CommandRecord MakeCommand(const Layer& layer, Image from, DataClass type, uint32_t data,
                                 uint32_t filter) {
  // `size` is the number of bytes of an element. Only `filterBlockBytes` is multiplied by it. The
  // pitches below count elements for both types: an input of 112 by 112 with 32 channels has a row
  // pitch of 3584 and a column pitch of 32.
  const int64_t size = type == DataClass::kHalf ? 2 : 1, dataClass = static_cast<int>(type);
  zuna1::CommandRecord record;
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
  // Pooling has no filter, so its command is complete here and gets none of the fields of a
  // convolution. The reciprocal of the number of pixels has 34 fractional bits and is rounded
  // down: for 7 by 7 pixels it is 2^34 / 49 = 350609575. The shift needs 64 bits.
  if (layer.kind == Layer::kAveragePool) {
    Set(record, {{poolFunction, 1},
                 {wholePicture, 1},
                 {wholePictureAgain, 1},
                 {wholePictureOnceMore, 1},
                 {reciprocal, (int64_t{1} << 34) / (from.size * from.size)}});
    return record;
  }
  const auto kind = layer.kind == Layer::kDepthwise        ? Convolution::kDepthwise
                    : layer.kind == Layer::kFullyConnected ? Convolution::kFullyConnected
                                                           : Convolution::kPlain;
  // All padding is on the right and at the bottom. With it, an output is as large as the input
  // divided by the stride, rounded up: 224 pixels with a window of 3 and a stride of 2 give (224 +
  // 2 - 3) / 2 + 1 = 112.
  const int64_t border = layer.window - 1;
  // `filterBlockBytes` covers eight filters: with a window of 3, 3 input channels and halves, it
  // is 3 * 3 * 3 * 2 * 8 = 432.
  Set(record, {{convolutionSource, 1},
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
  if (layer.relu6) Set(record, {{activation, 4}, {activatesFirst, 1}, {high, 0x7BFF}});
  return record;
}

// Builds the commands once, outside the timed loop, and then runs the whole list as one job per
// iteration.
void Inference(benchmark::State& state, DataClass type) {
  const soc::Block data = soc::Allocate(8 << 20), filter = soc::Allocate(64 << 20);
  std::vector<zuna1::CommandRecord> commands;
  Image image = {kImageSize, 3};
  for (const Layer& layer : MobileNetV1()) {
    // Softmax gets no command, and the list ends there, even if other layers followed.
    if (layer.kind == Layer::kSoftmax) break;
    commands.push_back(MakeCommand(layer, image, type, data.address, filter.address));
    // This has to come after `MakeCommand`, which still needs the shape of this layer's input.
    image = {layer.size, layer.channels};
  }
  // Only the last command may stop the engine, and which one is last is known only after the loop.
  // The list mustn't be empty here.
  Set(commands.back(), {{stops, 1}});

  kolvex::Zuna1Metadata metadata;
  metadata.commandCount = commands.size();
  metadata.codeSize = commands.size() * sizeof commands[0];
  soc::Signals signals;
  const auto bytes = [](void* begin, size_t size) {
    return std::span(static_cast<uint8_t*>(begin), size);
  };
  // The metadata comes first and the commands second. The spans and the pointer to `signals` refer
  // to local variables, so these must outlive the jobs, and `commands` mustn't grow any more.
  const soc::SubCommand work = {
      soc::EngineType::kZuna,
      0,
      {bytes(&metadata, sizeof metadata), bytes(commands.data(), metadata.codeSize)},
      {},
      &signals};
  soc::Engine* engine = soc::FindEngine(work.type);
  for (auto _ : state) {
    // Both starting and running the job are timed. If there is no engine, `job` is null and the
    // benchmark is reported as failed.
    const auto job = engine ? engine->Start(work) : nullptr;
    if (!job || job->Run() != soc::Job::State::kDone) {
      return state.SkipWithError("the commands have failed");
    }
  }
  // A block is released by its host pointer, while the commands use its `address`.
  soc::Release(data.host);
  soc::Release(filter.host);
}

BENCHMARK_CAPTURE(Inference, UInt8, DataClass::kAsymmetric8)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Inference, Halves, DataClass::kHalf)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace quiren::bench

BENCHMARK_MAIN();
