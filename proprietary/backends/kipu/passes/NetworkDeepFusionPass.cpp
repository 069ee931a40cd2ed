#include <algorithm>
#include <filesystem>

#include "common/Log.h"
#include "common/TuningKeys.h"
#include "proprietary/backends/kipu/Csv.h"
#include "proprietary/backends/kipu/passes/Passes.h"

namespace quiren::kipu {
namespace {

using Group = std::vector<uint32_t>;
using Groups = std::vector<Group>;

bool Contains(const Group& group, int32_t layer) {
  return std::find(group.begin(), group.end(), static_cast<uint32_t>(layer)) != group.end();
}

// Groups neighbouring layers by simple rules. The layers of a group should run together, tile by
// tile.
class AutomaticGroups {
 public:
  AutomaticGroups(const NetworkInfo& network, const std::vector<KipuOp>& operations)
      : network_(network), operations_(operations) {}

  Groups Build() const {
    Groups groups;
    for (uint32_t layer = 0; layer < network_.GetLayerCount(); ++layer) {
      if (!groups.empty() && Joins(layer, groups.back())) {
        groups.back().push_back(layer);
      } else {
        groups.push_back({layer});
      }
    }
    return groups;
  }

 private:
  // Returns whether the layer can join a group. It has to read a result of the group.
  bool Joins(uint32_t layer, const Group& group) const {
    if (CountCutInputs(operations_[layer]) > 1) return false;
    bool isConnected = false;
    for (const Id input : network_.GetLayerInputs(layer)) {
      const int32_t producer = network_.GetProducer(input);
      if (!Contains(group, producer)) continue;
      // `layer` can only join if no other layer reads `input`. For example, a layer outside of the
      // group would only find the last tile of `input`: the group computes `input` tile by tile, in
      // a buffer that has room for one tile.
      if (IsReadByOthers(input, network_.GetLayer(layer))) return false;
      if (!MayFollow(operations_[layer].info, operations_[producer].info)) return false;
      isConnected = true;
    }
    return isConnected;
  }

  // Returns whether an operation may be in the same group as the producer of its input. That
  // mostly depends on the classes that the operation libraries have given to both.
  static bool MayFollow(const OpInfo& consumer, const OpInfo& producer) {
    enum Condition { kAlways, kOneInput, kNoBoxBehindHarris, kNever };
    struct Rule {
      uint32_t consumer, producer;  // values of OpInfo::fusionClass
      Condition condition;
    };
    // Operations of class 1 work element by element, those of class 2 with a sliding window. What
    // the libraries mean by higher classes isn't known. If there is no rule for two classes, the
    // consumer can't join the producer's group.
    static constexpr Rule kRules[] = {
        {1, 1, kAlways},   {1, 2, kOneInput}, {2, 2, kAlways},     {2, 1, kNoBoxBehindHarris},
        {3, 2, kNever},    {100, 1, kAlways}, {100, 2, kOneInput}, {101, 1, kNoBoxBehindHarris},
        {101, 2, kAlways},
    };
    const auto rule = std::find_if(std::begin(kRules), std::end(kRules), [&](const Rule& each) {
      return each.consumer == consumer.fusionClass && each.producer == producer.fusionClass;
    });
    if (rule == std::end(kRules)) return false;
    switch (rule->condition) {
      case kAlways:
        return true;
      case kOneInput:
        return consumer.description.inputs.size() < 2;
      case kNoBoxBehindHarris:
        return consumer.description.name != "qcv_BoxFilter" ||
               producer.description.name != "qcv_MatrixHarris";
      case kNever:
        break;
    }
    return false;
  }

  // Returns how many inputs of the operation can be cut into tiles: those whose smallest tile is
  // smaller than the whole tensor. Returns 0 if the operation doesn't specify a smallest tile for
  // each input in its description.
  static uint32_t CountCutInputs(const KipuOp& operation) {
    const std::vector<KipuTensorDesc>& inputs = operation.info.description.inputs;
    const std::vector<Shape>& tiles = operation.tiling.basicTileShapes;
    if (inputs.size() != tiles.size()) return 0;
    uint32_t count = 0;
    for (size_t i = 0; i < tiles.size(); ++i) {
      const Shape &tile = tiles[i], &whole = inputs[i].dimensions;
      count += tile != whole && tile.size() == whole.size() &&
               std::equal(tile.begin(), tile.end(), whole.begin(), std::less_equal<>());
    }
    return count;
  }

  // Returns whether any layer but `reader` reads the tensor. OutputLayers don't count.
  bool IsReadByOthers(Id tensor, const qir::Layer* reader) const {
    const auto& uses = network_.GetTensor(tensor)->uses;
    return std::any_of(uses.begin(), uses.end(), [&](const qir::InputLink& use) {
      return use.user != reader && !use.user->Is<qir::OutputLayer>();
    });
  }

  const NetworkInfo& network_;
  const std::vector<KipuOp>& operations_;
};

// Reads groups from a file that a developer provides.
class ConfiguredGroups {
 public:
  ConfiguredGroups(const NetworkInfo& network, const std::string& path)
      : network_(network), path_(path) {}

  std::optional<Groups> Build() const {
    Groups groups;
    return Read(groups) && Check(groups) ? std::optional(groups) : std::nullopt;
  }

 private:
  template <typename... Args>
  static bool Fail(fmt::format_string<Args...> format, Args&&... args) {
    LogError("[OP Fusion][Config] {}", fmt::format(format, std::forward<Args>(args)...));
    return false;
  }

  // Reads a table in which each row has the index of a group and the list of its layers. Returns
  // false and logs the reason if the file can't be read or is malformed.
  bool Read(Groups& groups) const {
    constexpr int32_t kMaxIndex = 65535;
    CsvTable table;
    if (!ReadCsv(path_, table) || table.empty()) return Fail("{} CSV file format error!", path_);

    // Finds the two columns by their names in the first row. If a name occurs twice, the last one
    // counts.
    const std::vector<std::string>& header = table.front();
    size_t columns[2];
    for (const auto& [column, name] :
         {std::pair(&columns[0], "OP fusion index"), std::pair(&columns[1], "OP list")}) {
      const auto found = std::find(header.rbegin(), header.rend(), name);
      if (found == header.rend()) return Fail("Can't find [{}] column in {}!", name, path_);
      *column = header.rend() - found - 1;
    }

    // Each row after the header is a group. Groups may come in any order.
    if (table.size() == 1) return Fail("Illegal fusion index({})!", -1);
    for (size_t i = 1; i < table.size(); ++i) {
      const std::vector<std::string>& row = table[i];
      if (row.size() <= std::max(columns[0], columns[1])) {
        return Fail("{} CSV file format error!", path_);
      }
      const auto index = ParseIntList(row[columns[0]]), layers = ParseIntList(row[columns[1]]);
      if (!index || index->size() != 1 || index->front() < 0 || index->front() > kMaxIndex) {
        return Fail("Illegal fusion index({})!", row[columns[0]]);
      }
      if (!layers) return Fail("Illegal OP list({})!", row[columns[1]]);
      const auto position = static_cast<size_t>(index->front());
      if (position >= groups.size()) groups.resize(position + 1);
      groups[position] = Group(layers->begin(), layers->end());
    }
    return true;
  }

  // Checks that the groups contain each layer once, and in an order in which it can be computed.
  bool Check(const Groups& groups) const {
    for (size_t i = 0; i < groups.size(); ++i) {
      if (groups[i].empty()) LogWarning("[OP Fusion][Config] Fusion [{}] is empty!", i);
    }

    constexpr int32_t kMissing = -1;
    std::vector<int32_t> positions(network_.GetLayerCount(), kMissing);  // of each layer
    int32_t nextPosition = 0;
    for (const Group& group : groups) {
      for (const uint32_t layer : group) {
        if (layer >= positions.size()) return Fail("Unknown OP index({})", layer);
        if (positions[layer] != kMissing) {
          return Fail("Config error! OP({}) is listed more than once!", layer);
        }
        positions[layer] = nextPosition++;
      }
    }

    bool isValid = true;
    for (uint32_t layer = 0; layer < positions.size(); ++layer) {
      if (positions[layer] == kMissing) {
        LogWarning("[OP Fusion][Config] Can't find OP({}) in fusion group!", layer);
        isValid = false;
        continue;
      }
      for (const Id input : network_.GetLayerInputs(layer)) {
        const int32_t producer = network_.GetProducer(input);
        if (producer >= 0 && positions[producer] > positions[layer]) {
          isValid = Fail("Config error! OP({}) stands before OP({}), whose result it reads!", layer,
                         producer);
        }
      }
    }
    return isValid;
  }

  const NetworkInfo& network_;
  const std::string& path_;
};

}  // namespace

// Decides which layers should run together, tile by tile, and tells each layer's operation which
// layers these are. Returns false if a developer's file with groups has errors.
bool NetworkDeepFusionPass::Run(qir::Graph&) {
  const NetworkInfo& network =
      qir::FindCompletedPass<ParseQirNetworkPass>(completedPasses)->network;
  const std::vector<KipuOp>& operations =
      qir::FindCompletedPass<CreateKipuOpPass>(completedPasses)->operations;

  // If a setting allows it, and a developer's file with groups exists, the file determines the
  // groups. Otherwise, layers are grouped automatically, or each layer is a group of its own if
  // that is switched off.
  groups.clear();
  const std::string path = tuning::kKIPUOpFusionPath.Get();
  std::error_code error;
  if (tuning::kKIPUNDFByConfig.Get() && std::filesystem::exists(path, error)) {
    auto configured = ConfiguredGroups(network, path).Build();
    if (!configured) {
      LogError("[OP Fusion][Config] OP fusion by configuration failure!");
      return false;
    }
    groups = std::move(*configured);
  } else if (tuning::kKIPUAutoFusion.Get()) {
    groups = AutomaticGroups(network, operations).Build();
  } else {
    for (uint32_t layer = 0; layer < network.GetLayerCount(); ++layer) groups.push_back({layer});
  }

  // Tell each operation which layers should run together with its own.
  for (const Group& group : groups) {
    for (const uint32_t layer : group) operations[layer].context->group = group;
  }

  // Developers can have the groups written to the log.
  if (!tuning::kKIPUDumpDebugInfo.Get()) return true;
  LogInfo("[OP Fusion] Fusion result:");
  for (size_t i = 0; i < groups.size(); ++i) {
    LogInfo("  FusionList[{}] = {} ", i, JoinInts(groups[i]));
  }
  return true;
}

}  // namespace quiren::kipu
