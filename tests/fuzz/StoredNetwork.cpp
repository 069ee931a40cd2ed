// Hands any bytes to the loader of stored networks and does with what comes back what a runtime and
// its devices do, up to the first inference.

#include "common/Log.h"
#include "qir/ShapeDerivation.h"
#include "qir/serialization/BlockStreamWriter.h"
#include "qir/serialization/CompiledNetworkLoader.h"
#include "qir/serialization/GraphSerializer.h"
#include "tests/support/EveryLayer.h"
#include "tests/support/TestNetwork.h"

namespace quiren {
namespace {

using Bytes = std::vector<uint8_t>;

// Two results that share a tensor. The first has a graph with every kind of layer.
Bytes MakeNetwork() {
  static const Bytes code(16);
  test::TestNetwork network;
  auto& first = network.Add(compiler::TargetId::QVM, {{0}}, {{test::Transit(1)}});
  auto& second = network.Add(compiler::TargetId::NEON, {{test::Transit(1)}}, {{0}});
  for (dla::CompiledResult* result : {&first, &second}) {
    result->mStaticData[result->GetCodeObjectId(0)] = code;
  }

  qir::Context context;
  qir::Graph& graph = *context.GetModule().AddGraph();
  const qir::Shape shape(qir::DataType::Float32, {1, 4, 4, 8});
  qir::Input* input = graph.AddInput(shape, qir::IOLink(0, 0, true));
  test::AddEveryLayer(graph, *input);
  auto* composite = graph.PushBack(context.CreateLayer<qir::CompositeLayer>({}, {}));
  qir::GraphBuilder(context, composite->layers).Create<qir::ReLULayer>(shape, {input});
  QUIREN_CHECK(qir::SerializeGraph(first, graph));
  platforms::OpOriginMap origins;
  origins.Add(1, {2, "conv"});
  platforms::WriteOpOriginSection(first, origins);
  return ToBytes(*network);
}

// Gives every buffer memory, fills it and writes the addresses into the code.
void PutIntoMemory(dla::CompiledResult& result) {
  dla::MemoryMap& map = result.mMemoryMap;
  uint64_t size = 0;
  for (const dla::BufferRecord& buffer : map.mBufferMap) {
    if (buffer.targetSize > (1 << 20) - size) return;  // a device would refuse
    size += buffer.targetSize;
  }
  std::vector<Bytes> memory;
  for (dla::BufferRecord& buffer : map.mBufferMap) {
    buffer.handle = reinterpret_cast<uint64_t>(memory.emplace_back(buffer.targetSize).data());
    buffer.mapped = true;
  }
  for (const auto& [id, data] : result.mStaticData) {
    std::copy(data.begin(), data.end(), memory[map.GetObject(id).bufferIdx].begin());
  }
  for (dla::CodeInfo& code : result.mCodeInfoTable) {
    code.mBindings.MakeAllPending();
    map.MapBuffers(code.mBindings, memory[map.GetObject(code.mCodeObjId).bufferIdx].data(),
                   [](uint64_t handle) { return handle; });
  }
}

// FitIOShapes ends at the first layer that has no answer: here each one is asked.
void DeriveShapes(const qir::Graph& graph) {
  for (const qir::Layer& layer : graph) {
    llvm::SmallVector<qir::Dimensions, 4> inputs;
    for (const qir::Tensor* input : layer.GetInputTensors()) inputs.push_back(input->shape.dims());
    qir::DeriveOutputShapes(layer, inputs);
  }
}

void Run(std::span<const uint8_t> bytes) {
  const auto network = CompiledNetworkLoader::Load(bytes);
  if (!network) return;
  for (const auto& graph : network->mGraphs) {
    dla::BuildTransitMap(graph->mCompiledResults);
    for (const auto& result : graph->mCompiledResults) {
      PutIntoMemory(*result);
      result->mTargetData = std::make_unique<platforms::LoadedSections>();
      for (const SectionRecord& section : result->mRawSections) {
        qir::DeserializeGraph(*result->mTargetData, section);
      }
      result->FitIOShapes();
      if (result->mTargetData->mGraph) DeriveShapes(result->mTargetData->mGraph->graph);
    }
  }
}

}  // namespace
}  // namespace quiren

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  quiren::Run({data, size});
  return 0;
}

extern "C" size_t LLVMFuzzerMutate(uint8_t* data, size_t size, size_t maxSize);

// Nothing gets past the header by chance: what is too short to be a network starts from a sound
// one.
extern "C" size_t LLVMFuzzerCustomMutator(uint8_t* data, size_t size, size_t maxSize, unsigned) {
  static const quiren::Bytes network = quiren::MakeNetwork();
  if (size < 44 && network.size() <= maxSize) {
    std::copy(network.begin(), network.end(), data);
    size = network.size();
  }
  return LLVMFuzzerMutate(data, size, maxSize);
}
