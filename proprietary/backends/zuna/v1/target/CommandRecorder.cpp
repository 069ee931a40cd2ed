#include "proprietary/backends/zuna/v1/target/CommandRecorder.h"

#include "proprietary/backends/zuna/v1/weights/AuxData.h"
#include "proprietary/backends/zuna/weights/ConstantWriter.h"
#include "qir/LayerQueries.h"
#include "quiren/proprietary/zuna1/CommandRecord.h"

namespace quiren::zuna::V1_X {
namespace {

using zuna1::Field;

// Goes over finished commands, and finds out which tensors need memory, which fields of the
// commands hold their addresses, and in which order the tensors are used.
class Recorder {
 public:
  Recorder(const ci::CommandInfoList& commands, const ci::PassContext& context,
           CollectedTensors& result)
      : commands_(commands), context_(context), result_(result) {
    result_.order.AddSequence();
  }

  // Goes through all commands, and records their tensors, the fields for the addresses of these
  // tensors, and the order of the commands. In this order, two fused commands count as one. Returns
  // false if a command has a constant operand that the accelerator can't read, such as one with
  // 32-bit integers.
  bool Record() {
    AuxDataBuilder tables(context_.context, commands_, context_.filters, result_.objects,
                          result_.bindings);
    for (const ci::CommandInfo& command : commands_) {
      tables.Add(command, position_);  // the filter, the bias and the tables of constants
      if (!RecordOperands(command)) return false;
      RecordResult(command);
      position_ += sizeof(zuna1::CommandRecord);
    }
    return true;
  }

 private:
  // Records which tensors the command reads, and which fields hold their addresses. Returns false
  // for a constant that the accelerator can't read.
  bool RecordOperands(const ci::CommandInfo& command) {
    // The second command of a group reads the result of the first one on the chip.
    if (!command.isFusedWithPrevious) {
      readTensors_.clear();
      Bind(Field::inputAddress, command.input());
      if (!AddOperand(command.input())) return false;
    }
    if (command.second()) {
      if (qir::FindLayer<qir::ElementWiseBase>(*command.layer)) BindSecond(command);
      if (!AddOperand(command.second())) return false;
    }
    if (command.weight()) {
      Bind(Field::filterAddress, command.weight());
      if (!AddOperand(command.weight())) return false;
    }
    return true;
  }

  bool AddOperand(const ci::TensorView& view) {
    readTensors_.push_back(view.tensor->GetId());
    return DeclareOperand(view);
  }

  // Records where the command writes its result and, at the end of a group, what the group reads
  // and writes.
  void RecordResult(const ci::CommandInfo& command) {
    if (command.isFusedWithNext) {
      // This command writes nothing to memory, but needs the address to which the next one writes.
      Bind(Field::outputAddress, std::next(command.getIterator())->output());
      return;
    }
    Bind(Field::outputAddress, command.output());
    DeclareResult(*command.output().tensor);
    OrderGraph::Command& scheduled = result_.order.AppendInSequence();
    scheduled.inputs = readTensors_;
    scheduled.outputs = {command.output().tensor->GetId()};
  }

  // Records that a field of the current command holds the address at which the view begins.
  void Bind(Field field, const ci::TensorView& view) {
    result_.bindings.Add(position_ + ByteOffset(field), view.tensor->GetId(), dla::Binding::k32Bits,
                         commands_.GetByteOffset(view));
  }

  // Records which field holds the address of the second operand. If the command has a convolution,
  // `filterAddress` is for the filter, and the second operand has `convolvedSecondAddress`.
  // Otherwise, the second operand has `filterAddress`.
  void BindSecond(const ci::CommandInfo& command) {
    const bool isConvolved = qir::FindLayer<qir::ConvolutionBase>(*command.layer);
    Bind(isConvolved ? Field::convolvedSecondAddress : Field::filterAddress, command.second());
  }

  // Returns how many elements lie from one column, row and image of the batch to the next.
  qir::Dimensions GetStrides(const qir::Tensor& tensor) const {
    const ci::TensorPitch& pitch = commands_.pitches.at(&tensor);
    return {pitch.c, pitch.w * pitch.c, pitch.h * pitch.w * pitch.c};
  }
  // The accelerator stores 32-bit floats in half precision.
  static qir::DataType GetRawType(const qir::Tensor& tensor) {
    return tensor.shape.type == qir::DataType::Float32 ? qir::DataType::Float16 : tensor.shape.type;
  }

  // Declares an input of the graph or a constant, so that it gets memory. Does nothing for
  // results of commands, which DeclareResult declares. Returns false for a constant that the
  // accelerator can't read.
  bool DeclareOperand(const ci::TensorView& view) {
    const qir::Tensor& tensor = *view.tensor;
    if (tensor.GetProducer() || result_.objects.Find(tensor.GetId())) return true;

    const qir::Constant* constant = AsConstant(&tensor);
    if (!constant) {
      result_.objects.Add(tensor, commands_.GetByteSize(tensor), GetRawType(tensor),
                          GetStrides(tensor));
      return true;
    }

    // A constant is declared with a function that writes its elements as they must lie in memory.
    if (!CanWriteConstant(*constant)) return false;
    const ci::TensorPitch pitch = commands_.pitches.at(&tensor);
    const uint64_t row = uint64_t{pitch.w} * pitch.c;
    const ConstantPitches pitches = {pitch.c, row, pitch.h * row};
    result_.objects.AddConstant(tensor, commands_.GetByteSize(tensor),
                                [constant, pitches](uint8_t* destination, uint64_t size) {
                                  WriteConstant(constant->shape, *constant, pitches, destination,
                                                size);
                                });
    return true;
  }

  // Declares the result of a command, so that it gets memory. Results that leave the graph also get
  // a type and strides.
  void DeclareResult(const qir::Tensor& tensor) {
    uint64_t size = commands_.GetByteSize(tensor);

    // On ZUNA 1.5, a result that a ResizeLayer reads gets memory for one more row.
    const bool needsExtraRow =
        commands_.target == compiler::TargetId::ZUNA_1_5 &&
        llvm::any_of(commands_.ReadersOf(tensor), [](const ci::CommandInfo* reader) {
          return qir::FindLayer<qir::ResizeLayer>(*reader->layer);
        });
    if (needsExtraRow && size != 0) {
      const qir::Dimensions strides = GetStrides(tensor);
      const uint64_t rowElements = strides[1], imageElements = strides[2];
      const uint64_t elements = qir::NormalizeTo4D(tensor.shape)[0] * imageElements;
      size += rowElements * (size / elements);  // times the size of an element
    }

    if (tensor.IsGraphOutput()) {
      result_.objects.Add(tensor, size, GetRawType(tensor), GetStrides(tensor));
    } else {
      result_.objects.Add(tensor, size);
    }
  }

  const ci::CommandInfoList& commands_;
  const ci::PassContext& context_;
  CollectedTensors& result_;
  uint32_t position_ = 0;              // of the current command, in bytes
  std::vector<uint64_t> readTensors_;  // the ids of those that the current group reads
};

}  // namespace

bool CollectTensors(const ci::CommandInfoList& commands, const ci::PassContext& context,
                    CollectedTensors& result) {
  return Recorder(commands, context, result).Record();
}

}  // namespace quiren::zuna::V1_X
