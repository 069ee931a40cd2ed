#include "api/StoredNetwork.h"

#include <algorithm>

#include "common/Log.h"
#include "qir/serialization/BinaryReader.h"
#include "qir/serialization/BlockStreamWriter.h"

namespace quiren {
namespace {

constexpr uint32_t kVersion = 212205;

void WriteConstantsAndSettings(BlockStreamWriter& out, const ModelBuilder& model) {
  out.Write(model.constantCopyPool);
  out.Write(model.finished);
  out.Write(model.relaxFloat32toFloat16);
  out.Write(model.suppressInputConversion);
  out.Write(model.suppressOutputConversion);
}

// Writes a model that the main model refers to, such as the body of a loop. The format is that of
// WriteModel, but with empty lists of further models, since the main model lists them all.
void WriteReferencedModel(BlockStreamWriter& out, const ModelBuilder& model) {
  out.BeginBlock();
  out.Write(model.graph);
  out.Write(std::vector<SubgraphRecord>());  // subgraphs
  out.BeginBlock();
  out.WriteU64(0);  // the number of referencedModels
  out.EndBlock();
  WriteConstantsAndSettings(out, model);
  out.EndBlock();
}

// Writes the main model of a network, and the models that it refers to, such as the body of a loop.
void WriteModel(BlockStreamWriter& out, const ModelBuilder& model) {
  out.BeginBlock();
  out.Write(model.graph);

  // The models that this one refers to are stored twice: first only their graphs, and then the
  // whole models, each with its graph, small constants and settings.
  out.Write(model.subgraphs);
  out.BeginBlock();
  out.WriteU64(model.referencedModels.size());
  for (const ModelBuilder* referencedModel : model.referencedModels) {
    out.BeginBlock();
    WriteReferencedModel(out, *referencedModel);
    out.EndBlock();
  }
  out.EndBlock();

  WriteConstantsAndSettings(out, model);
  out.EndBlock();
}

// Skips a block of the stored bytes: a number of 4 bytes, and then as many bytes as it says.
void SkipBlock(BinaryReader& in) { in.ReadBytes(in.Read32()); }

// Reads what WriteModel has written. Returns false if bytes are missing, or if an input or output
// is no operand of the model.
bool ReadModel(std::span<const uint8_t> bytes, ModelBuilder& model) {
  BinaryReader in(bytes);
  in.SkipFieldHeader();  // the length of the whole model
  in.Read(model.graph);

  // Skip the models that this one refers to, such as the body of a loop. They aren't needed, since
  // the network is stored in compiled form, too.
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
  WriteModel(counter, model);
  out.WriteU64(counter.size());
  WriteModel(out, model);

  out.WriteU64(settings.size());
  out.WriteBytes(settings.data(), settings.size());
  return bytes;
}

// Reads the model of a stored network into `model`, and returns where the settings and the compiled
// network are in `bytes`. Returns std::nullopt if the bytes are obviously damaged or of another
// version.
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
    // `refuse` logs that the size is incorrect, although here only the version is wrong.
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
