// What every generation makes of every layer: LayerTable.txt shows it at a glance. The numbers must
// stay what they were.

#include <fstream>

#include "tests/api/Surroundings.h"
#include "tests/support/ZunaGraph.h"

namespace quiren::zuna {
namespace {

using compiler::TargetId;
using qir::DataType;
using qir::Tensor;
using test::ZunaGraph;

struct Row {
  const char* name;
  Tensor* (*add)(ZunaGraph&);
  float steps = 1;  // that the numbers may be off
};

const Row kRows[] = {
    {"Conv2D 3 x 3",
     [](ZunaGraph& g) {
       return g.Convolve<qir::Conv2DLayer>(g.AddInput({1, 8, 8, 16}), 16, {});
     }},
    {"Conv2D 1 x 1, stride 2",
     [](ZunaGraph& g) {
       return g.Convolve<qir::Conv2DLayer>(g.AddInput({1, 8, 8, 16}), 16, {1, 1, {2, 2}});
     }},
    {"Conv2D 3 x 3, stride 4",
     [](ZunaGraph& g) {
       return g.Convolve<qir::Conv2DLayer>(g.AddInput({1, 14, 14, 16}), 16, {3, 3, {4, 4}});
     }},
    {"Conv2D 1 x 1, 300 pictures",
     [](ZunaGraph& g) {
       return g.Convolve<qir::Conv2DLayer>(g.AddInput({300, 1, 1, 16}), 16, {1, 1});
     }},
    {"Conv2D 3 x 3, dilation 2, use-sw-dilated-conv",
     [](ZunaGraph& g) {
       g.options.softwareDilatedConv = true;
       return g.Convolve<qir::Conv2DLayer>(g.AddInput({1, 8, 8, 16}), 16,
                                           {3, 3, {1, 1}, {2, 2, 2, 2}, {2, 2}});
     }},
};

struct Generation {
  TargetId::Kind target;
  const char* name;
  const char* device;
};
constexpr Generation kGenerations[] = {
    {TargetId::ZUNA_1_5, "1.5", R"({"devices": {"ZUNA": {"version": 1005000}}})"},
    {TargetId::ZUNA_1_7, "1.7", R"({"devices": {"ZUNA": {"version": 1007000}}})"},
    {TargetId::ZUNA_2_0, "2.0", R"({"devices": {"ZUNA": {"version": 2000000}}})"},
    {TargetId::ZUNA_2_1, "2.1", R"({"devices": {"ZUNA": {"version": 2001000}}})"}};

constexpr DataType kTypes[] = {DataType::Float16, DataType::UInt8Asymmetric,
                               DataType::Int8Asymmetric, DataType::Int16Symmetric};

// "4 Load, Concat", in the order in which kinds come first.
std::string Summarise(const qir::Graph& graph) {
  std::vector<std::pair<std::string, int>> kinds;
  for (const qir::Layer& layer : graph) {
    if (layer.Is<qir::OutputLayer>()) continue;
    std::string kind = layer.GetKindName();
    kind = kind.substr(0, kind.find("Layer"));
    auto known = llvm::find_if(kinds, [&](const auto& entry) { return entry.first == kind; });
    if (known == kinds.end()) known = kinds.insert(known, {kind, 0});
    ++known->second;
  }
  std::string text;
  for (const auto& [kind, count] : kinds) {
    text += (text.empty() ? "" : ", ") + (count > 1 ? std::to_string(count) + " " : "") + kind;
  }
  return text;
}

// Joins the cases that come to the same: "Float16, UInt8 -> ReLU".
using Cases = std::vector<std::pair<std::string, std::string>>;
void Note(Cases& cases, const std::string& name, const std::string& text) {
  for (auto& [names, known] : cases) {
    if (known == text) {
      names += ", " + name;
      return;
    }
  }
  cases.emplace_back(name, text);
}

TEST(Legalize, LayerTable) {
  // For each row what comes out for the types, and on which generations it does.
  std::vector<Cases> table(std::size(kRows));
  for (const Generation& generation : kGenerations) {
    const test::Machine machine(generation.device);
    for (size_t i = 0; i < std::size(kRows); ++i) {
      Cases types;
      for (DataType type : kTypes) {
        ZunaGraph graph(type, generation.target);
        graph.AddOutput(kRows[i].add(graph));
        SCOPED_TRACE(kRows[i].name);
        ASSERT_NO_FATAL_FAILURE(graph.LegalizeAndCompare(kRows[i].steps));
        Note(types, std::string(GetBaseTypeName(type)), Summarise(graph.graph));
      }
      std::string text;
      for (const auto& [names, kinds] : types) {
        text += "    " + (types.size() == 1 ? "" : names + ": ") + kinds + "\n";
      }
      Note(table[i], generation.name, text);
    }
  }
  std::ostringstream text;
  for (size_t i = 0; i < std::size(kRows); ++i) {
    text << kRows[i].name << "\n";
    for (const auto& [generations, kinds] : table[i]) {
      if (table[i].size() != 1) text << "  ZUNA " << generations << "\n";
      text << kinds;
    }
  }
  std::ostringstream expected;
  expected << std::ifstream(QUIREN_TEST_DATA "/LayerTable.txt").rdbuf();
  const std::string path = testing::TempDir() + "LayerTable.txt";
  if (text.str() != expected.str()) std::ofstream(path) << text.str();
  EXPECT_EQ(text.str(), expected.str()) << "If this is as it should be, copy " << path;
}

}  // namespace
}  // namespace quiren::zuna
