#include <nlohmann/json.hpp>

#include "proprietary/backends/vpu/cv/CvLayer.h"
#include "proprietary/backends/vpu/passes/Passes.h"
#include "qir/GraphBuilder.h"

namespace quiren::vpu {

using namespace qir;

namespace {

Tensor* AddOperation(GraphBuilder& builder, const char* name, const Shape& result, Tensor* input,
                     const nlohmann::json& parameters) {
  const std::string text = parameters.dump();
  const std::vector<uint8_t> bytes(text.c_str(), text.c_str() + text.size() + 1);
  return builder
      .Create<CVCommonLayer>(result, {input}, std::string(name), std::string("vyk"),
                             std::string("vpu"), bytes)
      ->GetOutput();
}

}  // namespace

bool CVAdaptionPass::Run(Graph& graph) {
  for (auto position = graph.begin(); position != graph.end();) {
    Layer& layer = *position++;
    const auto* sum = layer.As<CVCommonLayer>();
    if (!sum || sum->opName != "qcv_CellBasedSum") continue;
    const auto given = CvLayer::Read(*sum);
    if (!given) return false;

    const CvLayer& old = *given;
    const int64_t width = old["width"] + 1, height = old["height"] + 1;
    GraphBuilder builder = GraphBuilder::Before(graph.GetContext(), layer);
    const Shape integral(DataType::Int32,
                         {1, static_cast<uint32_t>(height), static_cast<uint32_t>(width), 1});
    Tensor* sums = AddOperation(builder, "qcv_Integral", integral, sum->GetInput(0),
                                {{"depth", old["src_depth"]},
                                 {"sdepth", old["sum_depth"]},
                                 {"sqdepth", 0},
                                 {"src_step", old["src_step"]},
                                 {"sum_flag", true},
                                 {"sum_step", old["src_step"] + 1},
                                 {"sqsum_flag", false},
                                 {"sqsum_step", 0},
                                 {"tilted_flag", false},
                                 {"tilted_step", 0},
                                 {"width", old["width"]},
                                 {"height", old["height"]},
                                 {"cn", old["cn"]}});
    Tensor* cells = AddOperation(builder, "qcv_CellBasedSumExtract", sum->GetOutput()->shape, sums,
                                 {{"src_depth", old["sum_depth"]},
                                  {"sum_depth", old["sum_depth"]},
                                  {"src_step", width},
                                  {"sum_step", old["sum_step"]},
                                  {"width", width},
                                  {"height", height},
                                  {"cn", old["cn"]},
                                  {"cell_width", old["cell_width"]},
                                  {"cell_height", old["cell_height"]}});
    sum->GetOutput()->ReplaceAllUsesWith(cells);
    graph.Erase(&layer);
  }
  return true;
}

}  // namespace quiren::vpu
