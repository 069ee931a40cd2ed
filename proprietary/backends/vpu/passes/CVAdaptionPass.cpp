#include <nlohmann/json.hpp>

#include "proprietary/backends/vpu/cv/CvLayer.h"
#include "proprietary/backends/vpu/passes/Passes.h"
#include "qir/GraphBuilder.h"

namespace quiren::vpu {

using namespace qir;

namespace {

// Adds a layer that runs an operation on images, such as "qcv_Integral", and returns its result.
Tensor* AddCvOperation(GraphBuilder& builder, const char* name, const Shape& result, Tensor* input,
                       const nlohmann::json& parameters) {
  const std::string text = parameters.dump();
  // The layer keeps the text with its 0 at the end.
  const std::vector<uint8_t> bytes(text.c_str(), text.c_str() + text.size() + 1);
  return builder
      .Create<CVCommonLayer>(result, {input}, std::string(name), std::string("vyk"),
                             std::string("vpu"), bytes)
      ->GetOutput();
}

}  // namespace

// Replaces each layer qcv_CellBasedSum, which divides an image into cells and adds up the pixels of
// each cell. The DSP has no operation for this, but two that do it together: it first computes an
// integral image, and then extracts the sums of the cells.
bool CVAdaptionPass::Run(Graph& graph) {
  for (auto position = graph.begin(); position != graph.end();) {
    Layer& layer = *position++;
    const auto* cellSum = layer.As<CVCommonLayer>();
    if (!cellSum || cellSum->opName != "qcv_CellBasedSum") continue;
    const auto cvLayer = CvLayer::Read(*cellSum);
    if (!cvLayer) return false;
    const CvLayer& given = *cvLayer;  // gives access to the parameters

    // An element of the integral image is the sum of all pixels above and to the left of it. The
    // integral image has one row and one column more than the image.
    const int64_t width = given["width"] + 1, height = given["height"] + 1;
    GraphBuilder builder = GraphBuilder::Before(graph.GetContext(), layer);
    const Shape integralShape(DataType::Int32,
                              {1, static_cast<uint32_t>(height), static_cast<uint32_t>(width), 1});
    Tensor* integral = AddCvOperation(builder, "qcv_Integral", integralShape, cellSum->GetInput(0),
                                      {{"depth", given["src_depth"]},
                                       {"sdepth", given["sum_depth"]},
                                       {"sqdepth", 0},
                                       {"src_step", given["src_step"]},
                                       {"sum_flag", true},
                                       {"sum_step", given["src_step"] + 1},
                                       {"sqsum_flag", false},
                                       {"sqsum_step", 0},
                                       {"tilted_flag", false},
                                       {"tilted_step", 0},
                                       {"width", given["width"]},
                                       {"height", given["height"]},
                                       {"cn", given["cn"]}});

    // The sum of a cell follows from the four elements of the integral image at the cell's corners.
    Tensor* cells =
        AddCvOperation(builder, "qcv_CellBasedSumExtract", cellSum->GetOutput()->shape, integral,
                       {{"src_depth", given["sum_depth"]},
                        {"sum_depth", given["sum_depth"]},
                        {"src_step", width},
                        {"sum_step", given["sum_step"]},
                        {"width", width},
                        {"height", height},
                        {"cn", given["cn"]},
                        {"cell_width", given["cell_width"]},
                        {"cell_height", given["cell_height"]}});
    cellSum->GetOutput()->ReplaceAllUsesWith(cells);
    graph.Erase(&layer);
  }
  return true;
}

}  // namespace quiren::vpu
