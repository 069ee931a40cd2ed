#include "proprietary/backends/zuna/v1/target/CommandRecorder.h"

#include "proprietary/backends/zuna/v1/weights/AuxData.h"
#include "proprietary/backends/zuna/weights/ConstantWriter.h"
#include "qir/LayerQueries.h"
#include "quiren/proprietary/zuna1/CommandRecord.h"

namespace quiren::zuna::V1_X {
namespace {

using zuna1::Field;

// Finds out for finished commands which tensors need memory, which fields of the commands hold
// their addresses, and in which order they are used.
class Recorder {
 public:
  Recorder(const ci::CommandInfoList& commands, const ci::PassContext& context,
           RecordedCommands& result)
      : commands_(commands), context_(context), result_(result) {
    result_.order.AddSequence();
  }

  // Goes through all commands, and collects their tensors, addresses and order. Returns false if a
  // constant can't be an operand. A group is a command that runs alone, or two that run together.
  bool Record() {
    AuxDataBuilder tables(context_.context, commands_, context_.filters, result_.objects,
                          result_.bindings);
    std::vector<uint64_t> read;  // the tensors that the current group reads
    for (const ci::CommandInfo& command : commands_) {
      // Declare the constants that the command reads besides its operands: its filter, bias and
      // tables.
      tables.Add(command, position_);

      // The second command of a group reads the result of the first one on the chip.
      if (!command.isFusedWithPrevious) {
        read.clear();
        Bind(Field::inputAddress, command.input());
        read.push_back(command.input().tensor->GetId());
        if (!DeclareOperand(command.input())) return false;
      }

      // The second operand, such as that of an addition.
      if (command.second()) {
        if (qir::FindLayer<qir::ElementWiseBase>(*command.layer)) BindSecond(command);
        read.push_back(command.second().tensor->GetId());
        if (!DeclareOperand(command.second())) return false;
      }

      // A filter that the network computes.
      if (command.weight()) {
        Bind(Field::filterAddress, command.weight());
        read.push_back(command.weight().tensor->GetId());
        if (!DeclareOperand(command.weight())) return false;
      }

      // The first command of a group writes nothing to memory, but must have the address to which
      // the second one writes.
      const ci::TensorView& output =
          command.isFusedWithNext ? std::next(command.getIterator())->output() : command.output();
      Bind(Field::outputAddress, output);

      // The group ends here: now it is known what it reads and writes.
      if (!command.isFusedWithNext) {
        DeclareResult(*command.output().tensor);
        OrderGraph::Command& scheduled = result_.order.AppendInSequence();
        scheduled.inputs = read;
        scheduled.outputs = {command.output().tensor->GetId()};
      }

      position_ += sizeof(zuna1::CommandRecord);
    }
    return true;
  }

 private:
  // Records that a field of the current command holds the address at which the view begins.
  void Bind(Field field, const ci::TensorView& view) {
    result_.bindings.Add(position_ + ByteOffset(field), view.tensor->GetId(), dla::Binding::k32Bits,
                         commands_.GetByteOffset(view));
  }

  // Records which field holds the address of the second operand. If the command also convolves, the
  // usual field has the address of the filter.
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

  // Declares an input of the network or a constant, so that it gets memory. Does nothing for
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

    // A constant also needs a function that writes its elements as they must lie in memory.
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

    // On ZUNA 1.5, an image that is resized needs memory for one more row.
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
  RecordedCommands& result_;
  uint32_t position_ = 0;  // of the current command, in bytes
};

}  // namespace

bool RecordCommands(const ci::CommandInfoList& commands, const ci::PassContext& context,
                    RecordedCommands& result) {
  return Recorder(commands, context, result).Record();
}

}  // namespace quiren::zuna::V1_X
