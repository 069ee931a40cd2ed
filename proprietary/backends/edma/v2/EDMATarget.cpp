#include "proprietary/backends/edma/v2/EDMATarget.h"

#include <cstring>
#include <iostream>
#include <optional>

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

// Writes the engine's commands, called descriptors, for each RelayoutLayer of `graph`. The compiler
// has made this graph itself, to convert tensors on their way from one target to another. After the
// passes of BuildQirPipeline(), the graph should only have OutputLayers, and RelayoutLayers that
// compute outputs. Returns false after an error, which is in the log.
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

// Returns whether a field of a descriptor has the address of a source or a destination.
bool IsAddress(edma2::Field field) {
  using enum edma2::Field;
  return field == DespSrcAddr0 || field == DespSrcAddr1 || field == DespDstAddr0 ||
         field == DespDstAddr1;
}

// Prints a descriptor, the engine's command, for developers: the offset of each word in bytes, and
// below it the word's fields.
void Print(std::ostream& os, const edma2::Descriptor& descriptor) {
  std::optional<uint32_t> currentWord;
  for (size_t i = 0; i < std::size(edma2::kFields); ++i) {
    const edma2::FieldInfo& info = edma2::kFields[i];
    const bool beginsNewWord = info.word != currentWord;
    if (beginsNewWord) os << fmt::format("AxuEdma2Desp0{:X}:\n", info.word * 4);
    currentWord = info.word;

    // The fields of a word come from its highest bit down, so the last one has bit 0.
    const bool isLastOfWord = info.bit == 0;
    const auto field = static_cast<edma2::Field>(i);
    const uint32_t value = descriptor.Get(field);
    os << (isLastOfWord ? " └ " : " ├ ") << info.name << ": "
       << (IsAddress(field) ? fmt::format("{:#x}", value) : fmt::format("{}", value)) << "\n";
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
  const compiler::MemoryHints* hints = progress.memoryHints ? &*progress.memoryHints : nullptr;
  // With hints, the compiler has already decided which objects go to L1, the accelerators' fast
  // memory. So no byte of it is free for other objects.
  const uint64_t firstFreeByteOfL1 = hints ? options.l1Size : GetFirstFreeByteOfL1(graph);
  const auto mapping = compiler::CreateBufferMapping({.options = options,
                                                      .objects = progress.objects,
                                                      .schedule = progress.schedule.order,
                                                      .hints = hints,
                                                      .base = firstFreeByteOfL1});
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

// Makes commands of the copy engine for a graph that converts tensors. This is a coroutine: at each
// co_yield, it pauses. During a pause, the compiler can read and change `progress`, to plan the
// memory of all parts of the network together.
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

  // First pause: the compiler learns which memory objects the commands need, and can change them.
  compiler::EmissionProgress progress;
  progress.PublishIOMaps(dla::BuildIOOpndToTensorMap(graph));
  progress.PublishObjects(std::move(transfers.objects));
  co_yield progress;

  // Second pause: the compiler learns which objects are read and written, and can choose places for
  // them.
  progress.PublishSchedule(MakeSchedule(std::move(transfers.inputs), std::move(transfers.outputs)));
  co_yield progress;

  // Choose a place for each memory object, by the compiler's hints if `progress.memoryHints` has
  // any. Then make the compiled result.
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
