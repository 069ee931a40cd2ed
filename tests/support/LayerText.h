#pragma once

#include <map>
#include <regex>
#include <sstream>
#include <string>
#include <vector>

#include "qir/GraphBuilder.h"

// Layers from a line of text, for tables of cases:
//
//   MakeLayer<TransposeLayer>(builder, "f32[2,3,4] i32{0,2,1} -> f32[2,4,3]")
//
// f32[2,?]        a tensor with a dynamic extent; f32 is a scalar
// i32{0,2,1}      a constant vector; i32[2,2]{0,0,1,1} has two dimensions
// u8a[8]*0.5+128  a quantised tensor with its scale and zero point
// f32[16,8]x4     four tensors of the same shape
// _               an operand that is left out
//
// ParseType has the names of all types: "s" at the end means symmetric, and "a" asymmetric.

namespace quiren::test {

inline qir::DataType ParseType(const std::string& name) {
  using enum qir::DataType;
  static const std::map<std::string, qir::DataType> kTypes{{"bool", Boolean},
                                                           {"raw", Raw},
                                                           {"f16", Float16},
                                                           {"f32", Float32},
                                                           {"i8", Int8},
                                                           {"i32", Int32},
                                                           {"i8s", Int8Symmetric},
                                                           {"i8a", Int8Asymmetric},
                                                           {"i16s", Int16Symmetric},
                                                           {"i32s", Int32Symmetric},
                                                           {"i16", Int16},
                                                           {"u8", UInt8},
                                                           {"u16", UInt16},
                                                           {"u8s", UInt8Symmetric},
                                                           {"u8a", UInt8Asymmetric},
                                                           {"u16a", UInt16Asymmetric}};
  return kTypes.at(name);
}

// Returns the numbers of a list such as "2,?,3", where "?" stands for a dynamic extent.
inline std::vector<uint32_t> ParseNumbers(const std::string& text) {
  std::vector<uint32_t> numbers;
  std::istringstream stream(text);
  for (std::string number; std::getline(stream, number, ',');) {
    numbers.push_back(number == "?" ? qir::kDynamic : static_cast<uint32_t>(std::stoll(number)));
  }
  return numbers;
}

// Makes a constant whose elements are the low bits of `values`.
inline qir::Constant* MakeConstant(qir::Context& context, const qir::Shape& shape,
                                   const std::vector<uint32_t>& values) {
  const auto make = [&]<typename T>(T) {
    return context.CreateConstant<T>(shape, std::vector<T>(values.begin(), values.end()));
  };
  switch (qir::GetDataTypeSize(shape.type)) {
    case 1:
      return make(uint8_t());
    case 2:
      return make(uint16_t());
    default:
      return make(uint32_t());
  }
}

// Returns the tensors that `text` describes. Throws an exception if it has a mistake.
inline std::vector<qir::Tensor*> ParseTensors(qir::Context& context, const std::string& text) {
  // A type, and what may follow it: [extents], {}, *scale, +zero point, and x with a count.
  static const std::regex kTensor(
      R"((\w+?)(\[([^\]]*)\])?(\{\})?(\*([^+ ]+?))?(\+(-?\d+))?(x(\d+))?)");
  std::vector<qir::Tensor*> tensors;
  std::istringstream stream(text);
  for (std::string token; stream >> token;) {
    // Take out the values between the braces: many would be too much for the regular expression.
    const size_t begin = std::min(token.find('{'), token.size());
    const std::string valueText = token.substr(begin, token.find('}', begin) - begin).erase(0, 1);
    if (!valueText.empty()) token.erase(begin + 1, valueText.size());
    std::smatch match;
    if (!std::regex_match(token, match, kTensor)) throw std::invalid_argument(token);
    // The numbers of the groups in `kTensor`.
    enum { kType = 1, kBrackets, kExtents, kBraces, kScale = 6, kZeroPoint = 8, kCount = 10 };
    const uint32_t count = match[kCount].matched ? std::stoul(match[kCount]) : 1;
    if (match[kType] == "_") {
      tensors.insert(tensors.end(), count, context.CreateInvalidTensor());
      continue;
    }

    const auto values = ParseNumbers(valueText);
    auto extents = ParseNumbers(match[kExtents]);
    const bool isConstant = match[kBraces].matched;
    // Without extents, a constant is a vector of its values.
    if (!match[kBrackets].matched && isConstant) extents = {static_cast<uint32_t>(values.size())};
    const qir::Shape shape(ParseType(match[kType]), qir::Dimensions(extents),
                           match[kScale].matched ? std::stof(match[kScale]) : 1.0f,
                           match[kZeroPoint].matched ? std::stoi(match[kZeroPoint]) : 0);
    for (uint32_t i = 0; i < count; ++i) {
      tensors.push_back(isConstant ? MakeConstant(context, shape, values)
                                   : context.CreateTensor(shape));
    }
  }
  return tensors;
}

// Adds a layer of class T at the end of the builder's graph. `text` has its operands, "->", and its
// results. Parameters keep their defaults.
template <typename T>
T* MakeLayer(qir::GraphBuilder& builder, const std::string& text) {
  const size_t arrow = text.find("->");
  std::vector<qir::Shape> results;
  for (const qir::Tensor* result : ParseTensors(builder.context, text.substr(arrow + 2))) {
    results.push_back(result->shape);
  }
  return builder.Create<T>(results, ParseTensors(builder.context, text.substr(0, arrow)));
}

}  // namespace quiren::test
