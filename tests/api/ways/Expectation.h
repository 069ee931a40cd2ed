#pragma once

#include <memory>
#include <string>
#include <vector>

#include "tests/api/ways/Network.h"

namespace quiren::test {

// Knows what a network should compute, and how much rounding can change that.
//
// GraphRunner computes the reference outputs. An accelerator rounds numbers in other places, and
// later layers can make such a difference much larger. So GraphRunner also computes the network
// several times with random errors, each as small as a rounding error. How far these move the
// outputs becomes the tolerance.
//
// The layers that GraphRunner computes come from the library's ConvertModel. So this class can't
// notice if ConvertModel makes the wrong layers of an operation.
class Expectation {
 public:
  // `network` must outlive the object.
  Expectation(const Network& network, const Buffers& inputs);
  ~Expectation();

  // Returns false if there are no reference outputs, for instance because GraphRunner lacks an
  // operation of the network.
  bool IsKnown() const { return !reference_.empty(); }

  // Compare outputs with the reference, or with other outputs of the network. Return a text about
  // the first difference that rounding can't explain, or an empty text if there is none. IsKnown
  // must be true.
  std::string Compare(const Buffers& outputs);
  std::string Compare(const Buffers& outputs, const Buffers& others);

 private:
  class ReferenceNetwork;
  using Numbers = std::vector<std::vector<float>>;  // the elements of each output
  // What changes the numbers of the reference network: nothing, only that they are rounded to those
  // that an accelerator can hold, or random errors as well.
  enum class Errors { kNone, kRounding, kRandom };

  Numbers Decode(const Buffers& outputs) const;
  std::string CompareNumbers(const Numbers& numbers, const Numbers& others);
  std::string FindDifference(const Numbers& numbers, const Numbers& others) const;
  // Computes the network `runs` times with `errors`, and raises `tolerances_` where an output has
  // moved further than before.
  void MeasureErrors(Errors errors, int runs);

  const Network& network_;
  std::unique_ptr<ReferenceNetwork> referenceNetwork_;
  Numbers reference_;
  std::vector<float> tolerances_;  // of each output: how far rounding may move its elements
};

}  // namespace quiren::test
