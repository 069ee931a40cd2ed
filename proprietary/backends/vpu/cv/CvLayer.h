#pragma once

#include <map>
#include <optional>
#include <string>

#include "qir/Layers.h"

namespace quiren::vpu {

// What the checks of an operation on pictures look at, and its record is made from: the parameters,
// which a layer carries as a JSON object, and the tensors.
class CvLayer {
 public:
  // `bank` is the size of the smaller bank of local memory, through which tiles pass. Nothing,
  // after a line in the log, when the parameters can't be read.
  static std::optional<CvLayer> Read(const qir::CVCommonLayer& layer, uint32_t bank = 0);

  bool Has(const std::string& parameter) const { return values_.count(parameter) != 0; }
  // What is missing, or of another type, reads as 0 or false. Whole numbers are cut to 32 bits, so
  // that callers can add and double them.
  int64_t operator[](const std::string& parameter) const;
  double GetDouble(const std::string& parameter) const { return Get(parameter).number; }
  // As records have it, and never infinite.
  float GetFloat(const std::string& parameter) const;
  bool GetBool(const std::string& parameter) const { return Get(parameter).isTrue; }

  // Null when there is no such tensor.
  const qir::Shape* GetInput(uint32_t i) const;
  const qir::Shape* GetOutput(uint32_t i) const;

  const qir::CVCommonLayer& qirLayer;
  const uint32_t bankSize;

 private:
  struct Value {
    double number = 0;
    bool isTrue = false;
  };

  CvLayer(const qir::CVCommonLayer& layer, uint32_t bank) : qirLayer(layer), bankSize(bank) {}
  Value Get(const std::string& parameter) const;

  std::map<std::string, Value> values_;
};

}  // namespace quiren::vpu
