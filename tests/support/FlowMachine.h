#pragma once

#include <mlir/Dialect/Func/IR/FuncOps.h>
#include <mlir/IR/ImplicitLocOpBuilder.h>

#include "proprietary/backends/zuna/v3/dialect/Queries.h"
#include "tests/support/CommandMachine.h"

// A model of ZUNA 3.0 that shows whether flows read and write the right elements. A flow is the
// chain of operations, from loads to a store, that the engines run for a layer. As in
// CommandMachine.h, numbers are integers modulo a prime, and layers compute made-up functions.
//
//   FlowMachine machine(function);
//   machine.Write(input, numbers);
//   machine.Run();
//   machine.Read(output);
//   EXPECT_EQ(machine.problem, "");

namespace quiren::test {

namespace annotations = mlir::zuna::V3_0::annotations;

namespace flow_machine {

using namespace mlir::zuna::V3_0;  // NOLINT: operations
using mlir::Operation;
using mlir::Value;
using mlir::qir::GetValueShape;
using mlir::qir::ShapeType;

// Returns the layer whose function the element-wise engine computes in this mode.
inline qir::LayerKind GetKind(ActiMode mode) {
  using enum ActiMode;
  using enum qir::LayerKind;
  static const std::map<ActiMode, qir::LayerKind> kKinds = {
      {Sigmoid, SigmoidLayer}, {Tanh, TanhLayer},          {Exp, ExpLayer}, {Relu1, ReLU1Layer},
      {Relu6, ReLU6Layer},     {Relu, ReLULayer},          {Elu, EluLayer}, {Rcp, RecipLayer},
      {Sqrt, SqrtLayer},       {HardSwish, HardSwishLayer}};
  return kKinds.at(mode);
}

// Returns the values of a constant without their zero point. `bytes` is its data.
inline Numbers ReadConstant(const qir::Shape& shape, llvm::ArrayRef<uint8_t> bytes) {
  return CommandMath::Read(qir::Constant(shape, bytes.data()));
}

}  // namespace flow_machine

// Only one view can decide where a tensor lies in memory. If there are several, this gives each of
// the others a copy of the tensor, as a later pass of the compiler would.
inline void CopyForOtherViews(mlir::func::FuncOp function) {
  using namespace flow_machine;  // NOLINT
  llvm::SmallVector<Value> tensors;
  function.walk([&](Operation* op) {
    for (Value result : op->getResults()) {
      if (mlir::isa<mlir::qir::ShapeType>(result.getType()) &&
          CountTensorViews(result, /*most=*/2) > 1) {
        tensors.push_back(result);
      }
    }
  });
  for (Value tensor : tensors) {
    const auto isView = [&](Operation* op) {
      auto view = mlir::dyn_cast<TensorViewInterface>(op);
      return view && view.isViewOf(tensor);
    };
    llvm::SmallVector<mlir::OpOperand*> uses;
    for (mlir::OpOperand& use : tensor.getUses()) {
      if (isView(use.getOwner())) uses.push_back(&use);
    }
    if (!isView(tensor.getDefiningOp())) {
      // One view keeps the tensor itself: a view whose source it is, or else the first one.
      auto* owner = llvm::find_if(uses, [&](mlir::OpOperand* use) {
        return mlir::cast<TensorViewInterface>(use->getOwner()).getSource() == tensor;
      });
      uses.erase(owner == uses.end() ? uses.begin() : owner);
    }
    for (mlir::OpOperand* use : uses) {
      mlir::ImplicitLocOpBuilder builder(use->getOwner()->getLoc(), use->getOwner());
      auto load = builder.create<SbldAct1Op>(builder.create<SbldCfgOp>(), tensor);
      use->set(builder.create<SteOp>(tensor.getType(), load));
    }
  }
}

// Runs the flows of a function on a flat memory.
class FlowMachine {
 public:
  using Value = mlir::Value;
  using Operation = mlir::Operation;

  // Gives each tensor its memory, and writes the constants. All other memory begins with random
  // numbers.
  explicit FlowMachine(mlir::func::FuncOp function) : function_(function) {
    using namespace flow_machine;  // NOLINT
    uint64_t size = 0;
    function.walk([&](DramBufferInterface buffer) {
      if (WalkToInterfaceOp(GetBufferRoot(buffer)) != buffer) return;
      const uint64_t bytes =
          GetBufferBytes(GetValueShape(GetBufferRoot(buffer)), buffer.getBufferCMode());
      places_[buffer] = {size, bytes};
      size += (bytes + 15) / 16 * 16;  // buffers begin at multiples of 16 bytes
    });
    memory_.resize(size);
    for (uint32_t& number : memory_) number = random_() % kPrime;
    function.walk([&](ConstTensorOp constant) {
      Write(constant, ReadConstant(GetValueShape(constant), constant.getValue()));
    });
  }

  // Runs all operations in their order. Sets `problem` if something is wrong with one of them.
  void Run() {
    function_.walk([&](Operation* op) { RunOperation(op); });
  }

  // Returns the elements of a tensor. Each byte of an element holds the element's number. If the
  // first and the last byte differ, something has overwritten a part of the element, which then
  // counts as 1.
  Numbers Read(Value tensor) {
    Numbers numbers(ToExtents(flow_machine::GetValueShape(tensor)));
    Visit(tensor, numbers, [&](uint32_t& number, uint64_t address, uint32_t size) {
      number = memory_[address] == memory_[address + size - 1] ? memory_[address] : 1;
    });
    return numbers;
  }
  // Sets the elements of a tensor.
  void Write(Value tensor, Numbers numbers) {
    Visit(tensor, numbers, [&](uint32_t number, uint64_t address, uint32_t size) {
      for (uint32_t i = 0; i < size; ++i) memory_[address + i] = number;
    });
  }

  // What was wrong with the first operation that failed, or an empty text. For example, it reads
  // memory behind the end of a buffer.
  std::string problem;

 private:
  struct Place {
    uint64_t start, size;  // in bytes
  };

  // Notes `reason` in `problem`, unless an earlier operation has failed.
  void Fail(const char* reason, Operation* op) {
    if (problem.empty())
      problem = fmt::format("{}: {}", op->getName().getStringRef().str(), reason);
  }

  // Calls `visit(number, address, size)` for each element of a tensor, which holds `numbers`.
  // `getOffset(n, h, w, c)` returns how many elements it lies behind the first one.
  template <typename F, typename GetOffset>
  void Visit(Value tensor, Numbers& numbers, const mlir::zuna::V3_0::BufferPitch& pitch,
             GetOffset getOffset, F visit) {
    const auto place = places_.find(mlir::zuna::V3_0::WalkToInterfaceOp(tensor));
    Operation* op = tensor.getDefiningOp();
    if (place == places_.end()) return Fail("no memory", op);
    const uint32_t size = pitch.elemBytes;
    numbers.ForEach([&](uint32_t& number, int64_t n, int64_t h, int64_t w, int64_t c) {
      const int64_t offset = (pitch.base + getOffset(n, h, w, c)) * size;
      if (offset < 0 || uint64_t(offset) + size > place->second.size) {
        return Fail("gets beyond its buffer", op);
      }
      visit(number, place->second.start + offset, size);
    });
  }
  template <typename F>
  void Visit(Value tensor, Numbers& numbers, F visit) {
    mlir::zuna::V3_0::BufferPitch pitch;
    GetPitch(tensor, pitch);
    const auto getOffset = [&](int64_t n, int64_t h, int64_t w, int64_t c) {
      return n * pitch.pitchN + h * pitch.pitchH + w * pitch.pitchW + c;
    };
    Visit(tensor, numbers, pitch, getOffset, visit);
  }

  // Runs an operation. Stores write to memory, and other operations leave their result in `nodes_`.
  void RunOperation(Operation* op) {
    using namespace flow_machine;  // NOLINT
    const auto first = [&] { return nodes_.at(op->getOperand(0)); };
    if (auto second = mlir::dyn_cast<SbldAct2Op>(op)) {
      nodes_[second] = ReadPart(second);
    } else if (mlir::isa<SbldAct1Op, CfldBnOp>(op)) {
      nodes_[op->getResult(0)] = Read(op->getOperand(1));
    } else if (mlir::isa<SbToEweAct1Op, SbToEweAct2Op, EweToSbOp, ConvToSbOp>(op)) {
      nodes_[op->getResult(0)] = first();
    } else if (auto conv = mlir::dyn_cast<ConvOp>(op)) {
      nodes_[conv] = Convolve(conv);
    } else if (auto elw = mlir::dyn_cast<EweElwOp>(op)) {
      nodes_[elw] = Combine(elw, first());
    } else if (auto acti = mlir::dyn_cast<EweActiOp>(op)) {
      nodes_[acti] = Activate(acti, first());
    } else if (auto pool = mlir::dyn_cast<PoolOp>(op)) {
      nodes_[pool] = Pool(pool, first());
    } else if (mlir::isa<TnpsOp>(op)) {
      const Numbers x = first();
      Numbers result({x.dims[0], x.dims[1], x.dims[3], x.dims[2]});
      result.ForEach([&](uint32_t& to, uint32_t n, uint32_t h, uint32_t w, uint32_t c) {
        to = x.At(n, h, c, w);
      });
      nodes_[op->getResult(0)] = std::move(result);
    } else if (auto store = mlir::dyn_cast<SteOp>(op)) {
      Store(store, first());
    } else if (auto reshape = mlir::dyn_cast<SteReshapeOp>(op)) {
      StoreGroups(reshape, first());
    }
  }

  // Returns what the loader of second operands reads. Its annotations can cut off elements at each
  // end of each axis.
  Numbers ReadPart(mlir::zuna::V3_0::SbldAct2Op loader) {
    const auto getCut = [&](const mlir::zuna::V3_0::Annotation& annotation) {
      auto cut = loader->getAttrOfType<mlir::qir::NNTesseractAttr>(annotation);
      return cut ? cut.getRecord() : NNTesseract();
    };
    const NNTesseract begin = getCut(annotations::SliceBeginSizes),
                      end = getCut(annotations::SliceEndSizes);
    const Numbers whole = Read(loader.getInput());
    const auto& [n, h, w, c] = whole.dims;
    Numbers part(
        {n - begin.n - end.n, h - begin.h - end.h, w - begin.w - end.w, c - begin.c - end.c});
    part.ForEach([&](uint32_t& to, uint32_t i, uint32_t j, uint32_t k, uint32_t l) {
      to = whole.At(begin.n + i, begin.h + j, begin.w + k, begin.c + l);
    });
    return part;
  }

  // Writes the result of a flow. After a transposed or dilated convolution, the store engine
  // spreads the pixels: neighbouring rows then lie `pitchNCopy` apart, and neighbouring columns
  // `pitchN`. `pitchH` and `pitchW` are the distances of rows and columns that are `spread` apart.
  void Store(mlir::zuna::V3_0::SteOp store, Numbers x) {
    using namespace flow_machine;  // NOLINT
    if (x.dims != ToExtents(GetValueShape(store)))
      return Fail("other extents than computed", store);
    mlir::zuna::V3_0::BufferPitch pitch;
    GetPitch(store, pitch);
    NNSize spread{1, 1};
    if (auto move = store.getInput().getDefiningOp<ConvToSbOp>()) {
      auto conv = move.getInput().getDefiningOp<ConvOp>();
      spread = conv.getMode() == ConvMode::TnpsConv ? conv.getStride() : conv.getDilationRate();
    }
    if (pitch.interleaved && x.dims[0] != 1) return Fail("spreads several images", store);
    const auto getOffset = [&](int64_t n, int64_t h, int64_t w, int64_t c) {
      if (!pitch.interleaved) return n * pitch.pitchN + h * pitch.pitchH + w * pitch.pitchW + c;
      return h % spread.height * pitch.pitchNCopy + h / spread.height * pitch.pitchH +
             w % spread.width * pitch.pitchN + w / spread.width * pitch.pitchW + c;
    };
    Visit(store, x, pitch, getOffset, [&](uint32_t number, uint64_t address, uint32_t size) {
      for (uint32_t i = 0; i < size; ++i) memory_[address + i] = number;
    });
  }

  // Writes the result of a flow in other extents. The elements fill groups one after the other.
  // Each has the rows, columns and channels of the store's result.
  void StoreGroups(mlir::zuna::V3_0::SteReshapeOp store, Numbers x) {
    const Extents group = ToExtents(flow_machine::GetValueShape(store));
    const uint32_t size = group[1] * group[2] * group[3];
    if (x.data.size() % size != 0) return Fail("leaves a group unfinished", store);
    x.dims = {uint32_t(x.data.size() / size), group[1], group[2], group[3]};
    mlir::zuna::V3_0::BufferPitch pitch;
    GetPitch(store, pitch);
    const auto getOffset = [&](int64_t n, int64_t h, int64_t w, int64_t c) {
      return n * pitch.pitchNCopy + h * pitch.pitchH + w * pitch.pitchW + c;
    };
    Visit(store, x, pitch, getOffset, [&](uint32_t number, uint64_t address, uint32_t bytes) {
      for (uint32_t i = 0; i < bytes; ++i) memory_[address + i] = number;
    });
  }

  // Computes an element-wise operation, whose first operand is `x`. If there is a second one, it
  // can have a single image or channel, which is repeated. If it comes from a table
  // (`isChannelWise`), it has a number for each channel, or a single one for all.
  Numbers Combine(mlir::zuna::V3_0::EweElwOp op, Numbers x) {
    using enum mlir::zuna::V3_0::ElwMode;
    const auto mode = op.getMode();
    if (!op.getAct2()) {
      const std::map<mlir::zuna::V3_0::ElwMode, qir::LayerKind> kinds = {
          {ELW_Abs, qir::LayerKind::AbsLayer},
          {ELW_Neg, qir::LayerKind::NegLayer},
          {ELW_Sqr, qir::LayerKind::SquareLayer}};
      return Apply(std::move(x), kinds.at(mode));
    }
    const Numbers& y = nodes_.at(op.getAct2());
    const bool isChannelWise = op.getAct2().getDefiningOp<mlir::zuna::V3_0::CfldBnOp>() != nullptr;
    const bool repeatsChannels = op->hasAttr(annotations::enableCBroadcast);
    const bool repeatsImages =
        !isChannelWise && op.getAct2().getDefiningOp()->getOperand(0).getDefiningOp()->hasAttr(
                              annotations::enableNBroadcast);
    x.ForEach([&](uint32_t& a, uint32_t n, uint32_t h, uint32_t w, uint32_t c) {
      const uint32_t b = isChannelWise ? y.data[y.data.size() == 1 ? 0 : c]
                                       : y.At(repeatsImages ? 0 : n, h, w, repeatsChannels ? 0 : c);
      if (mode == ELW_Mul) {
        a = uint64_t{a} * b % kPrime;
      } else if (mode == ELW_Sub12) {
        a = (a + kPrime - b) % kPrime;
      } else if (mode == ELW_Sub21) {
        a = (b + kPrime - a) % kPrime;
      } else {
        a = (a + b) % kPrime;
      }
    });
    return x;
  }

  // Applies the made-up function of a layer with one operand, as CommandMath does.
  static Numbers Apply(Numbers x, qir::LayerKind kind) {
    for (uint32_t& number : x.data) number = (number * (number + 7) + uint32_t(kind)) % kPrime;
    return x;
  }

  // Computes an activation. A PReLU adds the slope of the channel, which is another made-up
  // function.
  static Numbers Activate(mlir::zuna::V3_0::EweActiOp op, Numbers x) {
    using namespace flow_machine;  // NOLINT
    if (op.getMode() != ActiMode::Prelu) return Apply(std::move(x), GetKind(op.getMode()));
    auto factors =
        op.getSlope().getDefiningOp<CfldPreluOp>().getMul().getDefiningOp<PreluMulConstOp>();
    const Numbers slopes =
        ReadConstant(mlir::cast<ShapeType>(factors.getAlphaType()).getShape(), factors.getAlpha());
    x.ForEach([&](uint32_t& a, uint32_t, uint32_t, uint32_t, uint32_t c) {
      a = (a + slopes.data[c]) % kPrime;
    });
    return x;
  }

  // Returns how many windows fit along an axis.
  static uint32_t CountWindows(uint32_t extent, uint32_t padding, uint32_t window,
                               uint32_t stride) {
    return extent + padding < window ? 0 : (extent + padding - window) / stride + 1;
  }

  // Computes a made-up pool: the sum of the pixels in a window, each times a factor that depends on
  // its place there.
  Numbers Pool(mlir::zuna::V3_0::PoolOp op, const Numbers& x) {
    const NNSize window = op.getFilterShape(), stride = op.getStride();
    const NNPadding& padding = op.getPadding();
    Numbers result(
        {x.dims[0],
         CountWindows(x.dims[1], padding.top + padding.bottom, window.height, stride.height),
         CountWindows(x.dims[2], padding.left + padding.right, window.width, stride.width),
         x.dims[3]});
    result.ForEach([&](uint32_t& to, uint32_t n, uint32_t h, uint32_t w, uint32_t c) {
      uint64_t sum = 0;
      for (uint32_t i = 0; i < window.height; ++i) {
        for (uint32_t j = 0; j < window.width; ++j) {
          // Unsigned: positions in the padding before 0 are beyond the end, too.
          const uint32_t row = h * stride.height + i - padding.top;
          const uint32_t column = w * stride.width + j - padding.left;
          if (row >= x.dims[1] || column >= x.dims[2]) continue;
          sum += uint64_t{i * window.width + j + 2} * x.At(n, row, column, c) % kPrime;
        }
      }
      to = sum % kPrime;
    });
    return result;
  }

  // Returns the input of a convolution. It can consist of two tensors, whose channels are joined.
  Numbers ReadInput(Value tensor) {
    auto concat = tensor.getDefiningOp<mlir::zuna::V3_0::FusedConcatOp>();
    if (!concat) return Read(tensor);
    const Numbers first = Read(concat.getFirst()), second = Read(concat.getSecond());
    Numbers both(ToExtents(flow_machine::GetValueShape(tensor)));
    both.ForEach([&](uint32_t& to, uint32_t n, uint32_t h, uint32_t w, uint32_t c) {
      to = c < first.dims[3] ? first.At(n, h, w, c) : second.At(n, h, w, c - first.dims[3]);
    });
    return both;
  }

  // Returns the filter of a convolution, which is a constant or another tensor in memory.
  Numbers ReadFilter(Value tensor) {
    auto constant = tensor.getDefiningOp<mlir::zuna::V3_0::ConstTensorOp>();
    if (!constant) return Read(tensor);
    return flow_machine::ReadConstant(flow_machine::GetValueShape(tensor), constant.getValue());
  }

  // Returns the bias of each output channel, or zeros if the convolution has none.
  static Numbers ReadBias(mlir::zuna::V3_0::ConvOp op, uint32_t outputs) {
    using namespace flow_machine;  // NOLINT
    auto tables =
        op.getTables() ? op.getTables().getDefiningOp<CfldConvTablesOp>() : CfldConvTablesOp();
    if (!tables || !tables.getAdd()) return Numbers({1, 1, 1, outputs});
    auto constant = tables.getAdd().getDefiningOp<ConvAddConstOp>();
    const llvm::ArrayRef<uint8_t> bytes =
        constant ? constant.getBias() : tables.getAdd().getDefiningOp<ConvAddOp>().getBias();
    const bool isHalf = bytes.size() / outputs == 2;  // two bytes for each channel
    const qir::DataType type = isHalf ? qir::DataType::Float16 : qir::DataType::Int32Symmetric;
    return ReadConstant({type, {outputs}}, bytes);
  }

  // Computes a convolution modulo kPrime.
  Numbers Convolve(mlir::zuna::V3_0::ConvOp op) {
    using namespace flow_machine;  // NOLINT
    const Numbers x = ReadInput(op.getAct().getDefiningOp<CbldActOp>().getInput());
    const Numbers filter = ReadFilter(op.getWeight().getDefiningOp<CbldWtOp>().getInput());
    const bool isDepthwise = op.getMode() == ConvMode::Dw;
    const bool isTransposed = op.getMode() == ConvMode::TnpsConv;
    // A transposed convolution computes as many pixels for each place of the window as its stride
    // has. The filter holds their weights one after the other, like those of further channels.
    const NNSize phases = isTransposed ? op.getStride() : NNSize{1, 1};
    const NNSize stride = isTransposed ? NNSize{1, 1} : op.getStride();
    const NNSize dilation = op.getDilationRate();
    const NNPadding& padding = op.getPadding();
    const uint32_t channels =
        isDepthwise ? filter.dims[3] : filter.dims[0] / phases.width / phases.height;
    const Numbers bias = ReadBias(op, channels);
    if (!isDepthwise && x.dims[3] != filter.dims[3]) {
      Fail("another number of channels than the filter has", op);
      return Numbers();
    }
    // Returns for how many places of the window there is room along an axis.
    const auto count = [&](size_t axis, uint32_t pad, uint32_t rate, uint32_t step) {
      return CountWindows(x.dims[axis], pad, (filter.dims[axis] - 1) * rate + 1, step);
    };
    Numbers result(
        {x.dims[0],
         count(1, padding.top + padding.bottom, dilation.height, stride.height) * phases.height,
         count(2, padding.left + padding.right, dilation.width, stride.width) * phases.width,
         channels});
    result.ForEach([&](uint32_t& to, uint32_t n, uint32_t h, uint32_t w, uint32_t c) {
      const uint32_t phase = h % phases.height * phases.width + w % phases.width;
      const uint32_t output = phase * channels + c;
      uint64_t sum = bias.data[c];
      for (uint32_t i = 0; i < filter.dims[1]; ++i) {
        for (uint32_t j = 0; j < filter.dims[2]; ++j) {
          const uint32_t row =
              h / phases.height * stride.height + i * dilation.height - padding.top;
          const uint32_t column =
              w / phases.width * stride.width + j * dilation.width - padding.left;
          if (row >= x.dims[1] || column >= x.dims[2]) continue;
          if (isDepthwise) {
            const uint32_t input = c / (channels / x.dims[3]);
            sum += uint64_t{filter.At(0, i, j, c)} * x.At(n, row, column, input) % kPrime;
            continue;
          }
          for (uint32_t k = 0; k < x.dims[3]; ++k) {
            sum += uint64_t{filter.At(output, i, j, k)} * x.At(n, row, column, k) % kPrime;
          }
        }
      }
      to = sum % kPrime;
    });
    return result;
  }

  struct Hash {
    size_t operator()(Value value) const { return mlir::hash_value(value); }
  };

  mlir::func::FuncOp function_;
  std::vector<uint32_t> memory_;  // for each byte, the number of the element that it is part of
  std::map<Operation*, Place> places_;  // the memory of each buffer, by the operation that owns it
  std::unordered_map<Value, Numbers, Hash> nodes_;  // what engines hand to each other
  std::minstd_rand random_{7};
};

}  // namespace quiren::test
