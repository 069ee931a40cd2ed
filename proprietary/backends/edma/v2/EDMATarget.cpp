#include "proprietary/backends/edma/v2/EDMATarget.h"

#include <cstring>
#include <iostream>

#include "common/Log.h"
#include "compiler/EmissionProgress.h"
#include "compiler/allocator/BufferMapping.h"
#include "proprietary/backends/DirectCouple.h"
#include "proprietary/backends/edma/GraphAnnotations.h"
#include "proprietary/backends/edma/v2/TransferWriter.h"
#include "qir/SupportChecker.h"
#include "qir/passes/Passes.h"
#include "runtime/Device.h"

namespace quiren::edma::V2_0 {
namespace {

// Rejects every layer. This engine only runs conversions, which the compiler inserts itself without
// asking whether they are supported.
struct Checker : SupportChecker {
  using SupportChecker::SupportChecker;
  void VisitLayer(const qir::Layer&) override { Report(*this).RejectSilently(); }
};

// Writes the engine's commands, called descriptors, for each layer. The compiler makes these graphs
// itself, to convert tensors on their way from one target to another. So a graph only has
// RelayoutLayers that compute its outputs, and the OutputLayers that mark these. Returns false
// after an error, which is in the log.
bool WriteTransfers(const qir::Graph& graph, TransferWriter& transfers) {
  for (const qir::Layer& layer : graph) {
    if (layer.Is<qir::OutputLayer>()) continue;
    const auto* relayout = layer.As<qir::RelayoutLayer>();
    const bool isConversion = relayout && relayout->GetOutput()->IsGraphOutput();
    if (!isConversion) {
      // This message must stay as it is, although there is no DataTypeConvertLayer.
      LogError("EDMATarget can only deal with RelayoutLayer and DataTypeConvertLayer.");
      return false;
    }
    if (!transfers.Write(*relayout)) return false;
  }
  return true;
}

// Prints a descriptor, the engine's command, for developers: the offset of each word in bytes, and
// below it the word's fields.
void Print(std::ostream& os, const edma2::Descriptor& descriptor) {
  for (size_t i = 0; i < std::size(edma2::kFields); ++i) {
    const auto [name, word, bit, width] = edma2::kFields[i];
    const bool isFirst = i == 0 || edma2::kFields[i - 1].word != word;
    const bool isLast = i + 1 == std::size(edma2::kFields) || edma2::kFields[i + 1].word != word;
    // The words from the first source address to the last destination address are addresses.
    const bool isAddress = word >= edma2::InfoOf(edma2::Field::DespSrcAddr0).word &&
                           word <= edma2::InfoOf(edma2::Field::DespDstAddr1).word;
    const uint32_t value = descriptor.Get(static_cast<edma2::Field>(i));
    if (isFirst) os << fmt::format("AxuEdma2Desp0{:X}:\n", word * 4);
    os << (isLast ? " └ " : " ├ ") << name << ": "
       << (isAddress ? fmt::format("{:#x}", value) : fmt::format("{}", value)) << "\n";
  }
}

// Returns a schedule with a single command, which reads `inputs` and writes `outputs`. Both are ids
// of memory objects.
BufferTables MakeSchedule(std::vector<uint64_t> inputs, std::vector<uint64_t> outputs) {
  BufferTables schedule;
  schedule.order.AddSequence();
  OrderGraph::Command& command = schedule.order.AppendInSequence();
  command.inputs = std::move(inputs);
  command.outputs = std::move(outputs);
  return schedule;
}

// Finds a place in memory for each of the objects that `progress` lists.
dla::MemoryMap PlaceObjects(const compiler::EmissionProgress& progress, const qir::Graph& graph,
                            const CompilerOptions& options) {
  // L1, or VLM, is the accelerators' fast memory. If the compiler has already decided which objects
  // go there, no others may, so the free part of L1 is empty: it begins where L1 ends. Otherwise an
  // annotation of the graph tells where the free part begins.
  const bool hasDecisions = progress.memoryHints.has_value();
  const uint64_t freeL1Begin = hasDecisions ? options.l1Size : GetCustomVlmEnd(graph);
  const auto mapping =
      compiler::CreateBufferMapping({.options = options,
                                     .objects = progress.objects,
                                     .schedule = progress.schedule.order,
                                     .hints = hasDecisions ? &*progress.memoryHints : nullptr,
                                     .base = freeL1Begin});
  return compiler::BuildMemoryObjectTable(*mapping);
}

}  // namespace

std::unique_ptr<SupportChecker> EDMATarget::MakeSupportChecker(const qir::Graph& graph) const {
  return std::make_unique<Checker>("EDMA", options, graph);
}

qir::PassPipeline EDMATarget::BuildQirPipeline() const {
  qir::PassPipeline pipeline{.name = "eDMA QIR Passes", .passes = {}};
  pipeline.Add<qir::NormalizeShapePass>();
  pipeline.Add<qir::CastRelayoutFusionPass>();
  return pipeline;
}

// Makes commands of the copy engine for a graph that converts tensors. This is a coroutine: it
// pauses at each co_yield, so that the compiler can plan the memory of all parts of the network
// together.
compiler::Task EDMATarget::Compile(qir::Graph& graph, Device& device) {
  // Layers that exchange tiles with the camera's image processor (direct couple) form a pack.
  const uint32_t packId = GetPackId(graph).value_or(0);
  if (!RunQirPipeline(graph).ok) co_return nullptr;

  // Write the commands into the device's memory. The addresses in them are still missing. Bindings
  // tell where these go.
  TransferWriter transfers(graph.GetContext());
  if (!WriteTransfers(graph, transfers)) co_return nullptr;
  MemoryManager& manager = device.GetMemoryManager();
  auto program = WriteProgram(manager, transfers.descriptors, std::move(transfers.bindings));
  if (!program) co_return nullptr;

  // Tell the compiler which memory objects the commands read and write. `progress` also carries its
  // answers: during each pause, the compiler can change the objects in it.
  compiler::EmissionProgress progress;
  progress.PublishIOMaps(dla::BuildIOOpndToTensorMap(graph));
  progress.PublishObjects(std::move(transfers.objects));
  co_yield progress;

  // Tell it when the commands use these objects. During this pause, the compiler can decide where
  // objects go, and set `progress.memoryHints` for PlaceObjects().
  progress.PublishSchedule(MakeSchedule(std::move(transfers.inputs), std::move(transfers.outputs)));
  co_yield progress;

  dla::MemoryMap places = PlaceObjects(progress, graph, options);
  auto result = MakeResult(graph.GetContext(), manager, progress.objects, std::move(places),
                           *program, std::move(progress.ioMaps));
  if (result) WriteDirectCoupleSection(*result, options, packId);
  co_return result;
}

void EDMATarget::DumpCommands(const dla::CompiledResult& result, Device& device) const {
  const dla::BufferRecord& buffer = result.GetCodeBuffer(0);
  const uint8_t* code = device.GetMemoryManager().GetHostPtr(buffer.handle);
  for (uint64_t i = 0; i < buffer.targetSize / sizeof(edma2::Descriptor); ++i) {
    edma2::Descriptor descriptor;
    std::memcpy(&descriptor, code + i * sizeof(descriptor), sizeof(descriptor));
    Print(std::cout, descriptor);
  }
}

}  // namespace quiren::edma::V2_0
