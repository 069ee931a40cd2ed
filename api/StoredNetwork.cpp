#include "api/StoredNetwork.h"

#include <algorithm>

#include "common/Log.h"
#include "qir/serialization/BinaryReader.h"
#include "qir/serialization/BlockStreamWriter.h"

namespace quiren {
namespace {

constexpr uint32_t kVersion = 212205;

// Writes a model. If `withReferences` is true, also writes the models that its operands refer to,
// such as the body of a loop, and those that these refer to in turn. A finished model has all of
// them in its own lists, so each of them is written without references.
void WriteModel(BlockStreamWriter& out, const ModelBuilder& model, bool withReferences) {
  out.BeginBlock();
  // First come the graphs: that of the model, and those of the models that it refers to.
  out.Write(model.graph);
  out.Write(withReferences ? model.subgraphs : std::vector<SubgraphRecord>());

  // Then come these models themselves, since they also have constants and settings.
  out.BeginBlock();
  const size_t count = withReferences ? model.referencedModels.size() : 0;
  out.WriteU64(count);
  for (size_t i = 0; i < count; ++i) {
    out.BeginBlock();
    WriteModel(out, *model.referencedModels[i], /*withReferences=*/false);
    out.EndBlock();
  }
  out.EndBlock();

  // At the end, there are the model's own constants and settings.
  out.Write(model.constantCopyPool);
  out.Write(model.finished);
  out.Write(model.relaxFloat32toFloat16);
  out.Write(model.suppressInputConversion);
  out.Write(model.suppressOutputConversion);
  out.EndBlock();
}

// Skips a block of the stored bytes: a number of 4 bytes, and then as many bytes as it says.
void SkipBlock(BinaryReader& in) { in.ReadBytes(in.Read32()); }

// Reads what WriteModel has written. Returns false if the bytes are damaged.
bool ReadModel(std::span<const uint8_t> bytes, ModelBuilder& model) {
  BinaryReader in(bytes);
  in.SkipFieldHeader();
  in.Read(model.graph);

  // Skip the models that this one refers to, such as the body of a loop. Executions only need the
  // model's own graph, which describes the inputs and outputs.
  SkipBlock(in);  // subgraphs
  SkipBlock(in);  // referencedModels
  in.Read(model.constantCopyPool);
  in.Read(model.finished);
  in.Read(model.relaxFloat32toFloat16);
  in.Read(model.suppressInputConversion);
  in.Read(model.suppressOutputConversion);

  // Inputs and outputs are given as indexes of operands, which must exist.
  const auto exists = [&](uint32_t index) { return index < model.graph.operands.size(); };
  return in.valid() && std::ranges::all_of(model.graph.inputIndexes, exists) &&
         std::ranges::all_of(model.graph.outputIndexes, exists);
}

}  // namespace

// Returns the first part of a stored network: a version, the model without its operations, and the
// settings of the compilation. The compiled network has to follow.
std::vector<uint8_t> BeginStoredNetwork(const ModelBuilder& model,
                                        std::span<const uint8_t> settings) {
  std::vector<uint8_t> bytes;
  BlockStreamWriter out(bytes);
  out.WriteU32(kVersion);

  // The model's length comes first. To find it out, write the model to a writer without a vector,
  // which only counts the bytes.
  BlockStreamWriter counter;
  WriteModel(counter, model, /*withReferences=*/true);
  out.WriteU64(counter.size());
  WriteModel(out, model, /*withReferences=*/true);

  out.WriteU64(settings.size());
  out.WriteBytes(settings.data(), settings.size());
  return bytes;
}

// Reads the model of a stored network into `model`, and returns where the settings and the compiled
// network are in `bytes`. Returns std::nullopt if the bytes are damaged or of another version.
std::optional<StoredNetwork> ReadStoredNetwork(std::span<const uint8_t> bytes,
                                               ModelBuilder& model) {
  const auto refuse = [](const char* part) {
    LogError("QuirenCompilation_restoreFromCompiledNetwork incorrect size after {} is deserialized",
             part);
    return std::nullopt;
  };
  BinaryReader in(bytes);
  if (const uint32_t version = in.Read32(); version != kVersion) {
    LogError("Fail to deserialize compiled network (version: {})", version);
    return refuse("model");
  }

  // The model comes first, then the settings, and the compiled network last. So there have to be
  // more bytes after the model, and after the settings.
  const auto modelBytes = in.ReadBytes(in.Read64());
  if (!in.valid() || in.rest().empty() || !ReadModel(modelBytes, model)) return refuse("model");
  const auto settings = in.ReadBytes(in.Read64());
  if (!in.valid() || in.rest().empty()) return refuse("compilation");
  return StoredNetwork{settings, in.rest()};
}

}  // namespace quiren
