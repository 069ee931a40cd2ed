#pragma once

#include <deque>
#include <random>

#include "proprietary/backends/kipu/NetworkInfo.h"
#include "qir/GraphBuilder.h"
#include "tests/proprietary/backends/kipu/TestOperation.h"

namespace quiren::kipu::test {

// A random network of TestOperations, for a KIPU whose memory may be far too small. It also sets
// random tuning keys, until it is destroyed.
class RandomNetwork {
 public:
  explicit RandomNetwork(uint32_t seed);
  ~RandomNetwork();

  // Returns a function that computes a tile of an operation.
  Kernel GetKernel() const;
  // Returns the contents of the graph's outputs, computed operation by operation on whole tensors.
  std::map<Id, std::vector<uint8_t>> Compute() const;
  // Returns a text with all that was drawn, for messages about faults.
  const std::string& Describe() const { return text_; }

  NetworkInfo network;
  KIPURuntimeConfig config;  // has the sizes of the KIPU's memory
  std::vector<KipuOp> operations;
  std::vector<std::vector<uint32_t>> groups;    // the operations that run together, by index
  std::map<Id, std::vector<uint8_t>> contents;  // of inputs and constants

 private:
  using Window = TestOperation::Window;

  // Returns a random number between `from` and `to`, or one of these two.
  int32_t Draw(int32_t from, int32_t to);
  // Returns `true` in one of `count` cases.
  bool DrawOneIn(int32_t count) { return Draw(1, count) == 1; }

  void DrawMemory();
  void DrawKeys();
  void SetKey(const char* name, int32_t value);
  qir::Shape DrawType(const Shape& shape);
  qir::Tensor* DrawOperand();
  void AddInput();
  std::vector<qir::Tensor*> DrawOperands(TestOperation::Kind kind);
  void AddOperation();
  uint32_t DrawPadMode(const TestOperation& operation);
  void DrawTiling(TestOperation& operation, uint32_t elementBytes);
  Window DrawWindow(int32_t extent);
  Shape DrawTile(const Shape& whole, TestOperation::Kind kind);
  void AddOutputs();
  void AddConstants();
  void DrawGroups();

  std::mt19937 random_;
  qir::Context context_;
  qir::Graph& graph_ = *context_.GetModule().AddGraph();
  std::vector<qir::Tensor*> tensors_;  // that operations may read
  std::deque<TestOperation> made_;
  std::deque<OperationContext> contexts_;
  uint32_t layout_ = 0;  // as in OpTilingInfo: 0 and 1 mean channels last, 2 means channels first
  size_t rank_ = 4;      // of the graph's tensors
  // Whether each operation reads the latest tensor, so that more operations can run together.
  bool isChain_ = false;
  std::optional<Window> window_;  // if set, all operations have this window where it fits
  std::string text_;
};

}  // namespace quiren::kipu::test
