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
      // A fixed text, which needn't fit the code: there is no DataTypeConvertLayer.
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

// Compiles a graph that converts tensors. This is a coroutine: it stops at each co_yield, so that
// the compiler can place the memory of all parts of the network together.
compiler::Task EDMATarget::Compile(qir::Graph& graph, Device& device) {
  const uint32_t packId = GetPackId(graph).value_or(0);
  if (!RunQirPipeline(graph).ok) co_return nullptr;
  TransferWriter transfers(graph.GetContext());
  if (!WriteTransfers(graph, transfers)) co_return nullptr;

  MemoryManager& manager = device.GetMemoryManager();
  auto program = WriteProgram(manager, transfers.descriptors, std::move(transfers.bindings));
  if (!program) co_return nullptr;

  // Tell the compiler which objects the transfers need, and when. After the last co_yield, it may
  // have decided where to place them.
  compiler::EmissionProgress progress;
  progress.PublishIOMaps(dla::BuildIOOpndToTensorMap(graph));
  progress.PublishObjects(std::move(transfers.objects));
  co_yield progress;

  BufferTables schedule;
  schedule.order.AddSequence();
  OrderGraph::Command& scheduled = schedule.order.AppendInSequence();
  scheduled.inputs = std::move(transfers.inputs);
  scheduled.outputs = std::move(transfers.outputs);
  progress.PublishSchedule(std::move(schedule));
  co_yield progress;

  // Place the objects in memory. If the compiler has decided which of them go to L1, the
  // accelerators' fast memory, `hints` lists these. No others may go there, so nothing of L1 counts
  // as free. Otherwise the graph tells from where on it is free.
  const compiler::MemoryHints* hints = progress.memoryHints ? &*progress.memoryHints : nullptr;
  const uint64_t freeL1Begin = hints ? options.l1Size : GetCustomVlmEnd(graph);
  const auto mapping = compiler::CreateBufferMapping({.options = options,
                                                      .objects = progress.objects,
                                                      .schedule = progress.schedule.order,
                                                      .hints = hints,
                                                      .base = freeL1Begin});
  auto result =
      MakeResult(graph.GetContext(), manager, progress.objects,
                 compiler::BuildMemoryObjectTable(*mapping), *program, std::move(progress.ioMaps));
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
