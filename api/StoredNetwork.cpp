#include "api/StoredNetwork.h"

#include <algorithm>

#include "common/Log.h"
#include "qir/serialization/BinaryReader.h"
#include "qir/serialization/BlockStreamWriter.h"

namespace quiren {
namespace {

constexpr uint32_t kVersion = 212205;

// A finished model lists all models that it refers to, however deep. So these are stored without
// lists of their own, which would double the size with every level.
void WriteModel(BlockStreamWriter& out, const ModelBuilder& model, bool isReferred) {
  out.BeginBlock();
  out.Write(model.graph);
  out.Write(isReferred ? std::vector<SubgraphRecord>() : model.subgraphs);
  out.BeginBlock();
  const size_t count = isReferred ? 0 : model.referencedModels.size();
  out.WriteU64(count);
  for (size_t i = 0; i < count; ++i) {
    out.BeginBlock();
    WriteModel(out, *model.referencedModels[i], /*isReferred=*/true);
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

void SkipBlock(BinaryReader& in) { in.ReadBytes(in.Read32()); }

bool ReadModel(std::span<const uint8_t> bytes, ModelBuilder& model) {
  BinaryReader in(bytes);
  in.SkipFieldHeader();
  in.Read(model.graph);
  SkipBlock(in);  // subgraphs
  SkipBlock(in);  // the models that they come from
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
  BlockStreamWriter counter;
  WriteModel(counter, model, /*isReferred=*/false);
  out.WriteU64(counter.size());
  WriteModel(out, model, /*isReferred=*/false);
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
  // Something must follow each part.
  const auto modelBytes = in.ReadBytes(in.Read64());
  if (!in.valid() || in.rest().empty() || !ReadModel(modelBytes, model)) return refuse("model");
  const auto settings = in.ReadBytes(in.Read64());
  if (!in.valid() || in.rest().empty()) return refuse("compilation");
  return StoredNetwork{settings, in.rest()};
}

}  // namespace quiren
