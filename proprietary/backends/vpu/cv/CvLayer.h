#pragma once

#include <map>
#include <optional>
#include <string>

#include "qir/Layers.h"

namespace quiren::vpu {

// An operation on images, in the form that its checks and its engine need. The layer of the graph
// has the parameters as the text of a JSON object; this class gives access to each by its name.
class CvLayer {
 public:
  // Returns std::nullopt, and logs an error, if the parameters aren't valid JSON. `bank` is the
  // size of the smaller bank of the DSP's local memory; only qcv_UVResize needs it.
  static std::optional<CvLayer> Read(const qir::CVCommonLayer& layer, uint32_t bank = 0);

  bool Has(const std::string& parameter) const { return values_.count(parameter) != 0; }

  // The functions below return 0 or false for a parameter that is missing or has another type.

  // Returns a number without its fraction, for example layer["width"]. It is clamped to the range
  // of int32_t, so that callers can add and double it without an overflow.
  int64_t operator[](const std::string& parameter) const;
  double GetDouble(const std::string& parameter) const { return Get(parameter).number; }
  // Clamps the number to the range of float.
  float GetFloat(const std::string& parameter) const;
  bool GetBool(const std::string& parameter) const { return Get(parameter).isTrue; }

  // Return nullptr if there is no such tensor.
  const qir::Shape* GetInput(uint32_t i) const;
  const qir::Shape* GetOutput(uint32_t i) const;

  const qir::CVCommonLayer& qirLayer;
  const uint32_t bankSize;  // the argument `bank` of Read()

 private:
  // The value of a parameter. If it is a number, `isTrue` is false; if it is a boolean, `number` is
  // 0.
  struct Value {
    double number = 0;
    bool isTrue = false;
  };

  CvLayer(const qir::CVCommonLayer& layer, uint32_t bank) : qirLayer(layer), bankSize(bank) {}
  Value Get(const std::string& parameter) const;

  std::map<std::string, Value> values_;
};

}  // namespace quiren::vpu
