#include "api/StoredNetwork.h"

#include <algorithm>

#include "common/Log.h"
#include "qir/serialization/BinaryReader.h"
#include "qir/serialization/BlockStreamWriter.h"

namespace quiren {
namespace {

constexpr uint32_t kVersion = 212205;

// Writes a model. `isReferenced` is true for a model that the stored one refers to. Such models are
// written without those that they refer to in turn: the stored model lists all of them itself, and
// writing them again at every level would double the size with each.
void WriteModel(BlockStreamWriter& out, const ModelBuilder& model, bool isReferenced) {
  out.BeginBlock();
  out.Write(model.graph);
  out.Write(isReferenced ? std::vector<SubgraphRecord>() : model.subgraphs);

  out.BeginBlock();
  const size_t count = isReferenced ? 0 : model.referencedModels.size();
  out.WriteU64(count);
  for (size_t i = 0; i < count; ++i) {
    out.BeginBlock();
    WriteModel(out, *model.referencedModels[i], /*isReferenced=*/true);
    out.EndBlock();
  }
  out.EndBlock();

  out.Write(model.constantCopyPool);
  out.Write(model.finished);
  out.Write(model.relaxFloat32toFloat16);
  out.Write(model.suppressInputConversion);
  out.Write(model.suppressOutputConversion);
  out.EndBlock();
}

// A block is its length, then as many bytes.
void SkipBlock(BinaryReader& in) { in.ReadBytes(in.Read32()); }

// Reads what WriteModel has written. Returns false if the bytes are damaged.
bool ReadModel(std::span<const uint8_t> bytes, ModelBuilder& model) {
  BinaryReader in(bytes);
  in.SkipFieldHeader();
  in.Read(model.graph);
  SkipBlock(in);  // subgraphs
  SkipBlock(in);  // referencedModels
  in.Read(model.constantCopyPool);
  in.Read(model.finished);
  in.Read(model.relaxFloat32toFloat16);
  in.Read(model.suppressInputConversion);
  in.Read(model.suppressOutputConversion);
  const auto exists = [&](uint32_t index) { return index < model.graph.operands.size(); };
  return in.valid() && std::ranges::all_of(model.graph.inputIndexes, exists) &&
         std::ranges::all_of(model.graph.outputIndexes, exists);
}

}  // namespace

std::vector<uint8_t> BeginStoredNetwork(const ModelBuilder& model,
                                        std::span<const uint8_t> settings) {
  std::vector<uint8_t> bytes;
  BlockStreamWriter out(bytes);
  out.WriteU32(kVersion);

  // The model's length stands before it, so the model is written twice. A writer without a vector
  // only counts the bytes.
  BlockStreamWriter counter;
  WriteModel(counter, model, /*isReferenced=*/false);
  out.WriteU64(counter.size());
  WriteModel(out, model, /*isReferenced=*/false);

  out.WriteU64(settings.size());
  out.WriteBytes(settings.data(), settings.size());
  return bytes;
}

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

  // After each of the two parts there have to be more bytes, since the network comes last.
  const auto modelBytes = in.ReadBytes(in.Read64());
  if (!in.valid() || in.rest().empty() || !ReadModel(modelBytes, model)) return refuse("model");
  const auto settings = in.ReadBytes(in.Read64());
  if (!in.valid() || in.rest().empty()) return refuse("compilation");
  return StoredNetwork{settings, in.rest()};
}

}  // namespace quiren
