#include <fmt/format.h>

#include <map>
#include <regex>
#include <sstream>
#include <utility>

#include "tests/api/ways/RandomOperations.h"
#include "tests/support/CvExamples.h"
#include "tests/support/LayerText.h"

namespace quiren::test {
namespace {

// Changes the text of an example, so that it is about a smaller image than one with 640 x 480
// pixels. `width` and `height` are multiples of 8, and at most 64.
std::string Shrink(std::string text, uint32_t width, uint32_t height) {
  // The extents in the examples, and what replaces them. 641 and 481 belong to integral images,
  // which have a row and a column more, and 80 and 60 are numbers of cells with 8 x 8 pixels. The
  // extents ascend, so that none of them is equal to a number that has replaced another one.
  const std::pair<uint32_t, uint32_t> extents[] = {
      {60, height / 8},  {80, width / 8},  {120, height / 4}, {160, width / 4},
      {240, height / 2}, {320, width / 2}, {480, height},     {481, height + 1},
      {640, width},      {641, width + 1}, {960, 2 * height}, {1280, 2 * width}};
  for (const auto& [extent, smaller] : extents) {
    const std::regex number(fmt::format("\\b{}\\b", extent));
    text = std::regex_replace(text, number, std::to_string(smaller));
  }
  return text;
}

// Returns the tensors of a text such as "u8a[1,480,640,1] i16s[1,480,640,1]x2".
std::vector<DraftOperand> ParseOperands(const std::string& text) {
  // The scale of 8-bit images makes their numbers small enough for other operations. The numbers of
  // 16-bit images and of sums are too large for most of them.
  static const std::map<std::string, DraftOperand> kTypes = {
      {"u8a", {{.type = QUIREN_TENSOR_QUANT8_ASYMM, .scale = 0.125f, .low = 0, .high = 31.875f}}},
      {"u16a", {{.type = QUIREN_TENSOR_QUANT16_ASYMM, .scale = 1, .low = 0, .high = 65535}}},
      {"i16s", {{.type = QUIREN_TENSOR_QUANT16_SYMM, .scale = 1, .low = -32767, .high = 32767}}},
      {"i32", {{.type = QUIREN_TENSOR_INT32, .low = 0, .high = 1 << 20}}},
      // The matrix of a warp, or positions in an image.
      {"f32", {{.type = QUIREN_TENSOR_FLOAT32, .low = 0, .high = 8}}}};
  std::vector<DraftOperand> operands;
  std::istringstream tokens(text);
  for (std::string token; tokens >> token;) {
    const size_t begin = token.find('['), end = token.find(']');
    DraftOperand operand = kTypes.at(token.substr(0, begin));
    operand.dims = ParseNumbers(token.substr(begin + 1, end - begin - 1));
    operand.isExact = true;
    const bool hasCount = end + 1 < token.size();  // such as x2
    operands.insert(operands.end(), hasCount ? std::stoi(token.substr(end + 2)) : 1, operand);
  }
  return operands;
}

// Adds one of the operations on images that QuirenModel_addOperationExtension adds by name.
void AddImageOperation(Draft& draft, uint32_t x) {
  // Use the size of `x` if that suits Shrink, so that operations can read each other's results.
  const auto isSuitable = [](uint32_t extent) { return extent % 8 == 0 && extent <= 64; };
  uint32_t height = draft[x].dims[kHeight], width = draft[x].dims[kWidth];
  if (!isSuitable(height) || !isSuitable(width)) {
    // qcv_CalcOpticalFlowPyrLK needs 64 x 64 pixels.
    height = draft.Choose({16, 40, 64, 64, 64});
    width = draft.Choose({16, 40, 64, 64, 64});
  }

  const CvExample& example = kCvExamples[draft.DrawNumber(0, std::size(kCvExamples) - 1)];
  const std::string tensors = Shrink(example.tensors, width, height);
  const size_t arrow = tensors.find("->");

  std::vector<uint32_t> inputs;
  for (const DraftOperand& input : ParseOperands(tensors.substr(0, arrow))) {
    // This can be the matrix of a warp, which must have an inverse. If it were an input of the
    // network, the way "in a branch" could replace it by zeros.
    if (input.type == QUIREN_TENSOR_FLOAT32) {
      inputs.push_back(draft.AddConstant(input));
      continue;
    }
    const std::vector<uint32_t> similar = draft.FindSimilar(input);
    const bool isNew = similar.empty() || draft.IsOneIn(4);
    inputs.push_back(isNew ? draft.AddInput(input) : draft.Choose(similar));
  }

  // The last input is a text, with a 0 at its end.
  const std::string parameters = "{" + Shrink(example.parameters, width, height) + "}";
  DraftOperand text = {{.type = QUIREN_TENSOR_QUANT8_ASYMM, .scale = 1}};
  text.value.assign(parameters.c_str(), parameters.c_str() + parameters.size() + 1);
  text.dims = {static_cast<uint32_t>(text.value.size())};
  inputs.push_back(draft.AddOperand(std::move(text)));

  draft.SetOperation({.type = Operation::kExtension, .name = example.name, .vendor = "vyk"});
  draft.Add(inputs, ParseOperands(tensors.substr(arrow + 2)));
}

constexpr RandomOperation kOperations[] = {
    // All operations share a row, so that they are seldom drawn: large images take long.
    {Operation::kExtension, kImage, AddImageOperation},
};

}  // namespace

std::span<const RandomOperation> GetRandomImages() { return kOperations; }

}  // namespace quiren::test
