#include "proprietary/backends/zuna/v1/target/CommandRecorder.h"

#include "proprietary/backends/zuna/v1/weights/AuxData.h"
#include "proprietary/backends/zuna/weights/ConstantWriter.h"
#include "qir/LayerQueries.h"
#include "quiren/proprietary/zuna1/CommandRecord.h"

namespace quiren::zuna::V1_X {
namespace {

using zuna1::Field;

class Recorder {
 public:
  Recorder(const ci::CommandInfoList& commands, const ci::PassContext& context,
           RecordedCommands& result)
      : commands_(commands), context_(context), result_(result) {
    result_.order.AddSequence();
  }

  bool Record() {
    AuxDataBuilder tables(context_.context, commands_, context_.filters, result_.objects,
                          result_.bindings);
    std::vector<uint64_t> read;  // the tensors that the current group reads
    for (const ci::CommandInfo& command : commands_) {
      tables.Add(command, position_);

      // The second command of a group reads the result of the first one on the chip.
      if (!command.isFusedWithPrevious) {
        read.clear();
        Bind(Field::inputAddress, command.input());
        read.push_back(command.input().tensor->GetId());
        if (!DeclareOperand(command.input())) return false;
      }
      if (command.second()) {
        if (qir::FindLayer<qir::ElementWiseBase>(*command.layer)) BindSecond(command);
        read.push_back(command.second().tensor->GetId());
        if (!DeclareOperand(command.second())) return false;
      }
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
      if (!command.isFusedWithNext) {
        DeclareResult(*command.output().tensor);
        OrderGraph::Step& step = result_.order.AppendInSequence();
        step.inputs = read;
        step.outputs = {command.output().tensor->GetId()};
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

  void BindSecond(const ci::CommandInfo& command) {
    const bool isConvolved = qir::FindLayer<qir::ConvolutionBase>(*command.layer);
    Bind(isConvolved ? Field::convolvedSecondAddress : Field::filterAddress, command.second());
  }

  // Returns how many elements lie between two columns, rows and batches.
  qir::Dimensions GetStrides(const qir::Tensor& tensor) const {
    const ci::TensorPitch& pitch = commands_.pitches.at(&tensor);
    return {pitch.c, pitch.w * pitch.c, pitch.h * pitch.w * pitch.c};
  }
  // The accelerator stores 32-bit floats in half precision.
  static qir::DataType GetRawType(const qir::Tensor& tensor) {
    return tensor.shape.type == qir::DataType::Float32 ? qir::DataType::Float16 : tensor.shape.type;
  }

  // Declares an input of the network or a constant. Results of commands are declared by
  // DeclareResult.
  bool DeclareOperand(const ci::TensorView& view) {
    const qir::Tensor& tensor = *view.tensor;
    if (tensor.GetProducer() || result_.objects.Find(tensor.GetId())) return true;
    const qir::Constant* constant = AsConstant(&tensor);
    if (!constant) {
      result_.objects.Add(tensor, commands_.GetByteSize(tensor), GetRawType(tensor),
                          GetStrides(tensor));
      return true;
    }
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

  void DeclareResult(const qir::Tensor& tensor) {
    uint64_t size = commands_.GetByteSize(tensor);
    // When ZUNA 1.5 resizes an image, it can read a row beyond its end.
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
