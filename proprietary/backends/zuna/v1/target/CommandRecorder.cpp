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
    std::vector<uint64_t> read;  // by the group so far
    for (const ci::CommandInfo& command : commands_) {
      tables.Add(command, position_);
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
      // The first command of a group writes nothing, but is told where the group's result goes.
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
  void Bind(Field field, const ci::TensorView& view) {
    result_.bindings.Add(position_ + ByteOffset(field), view.tensor->GetId(), dla::Binding::k32Bits,
                         commands_.GetByteOffset(view));
  }

  void BindSecond(const ci::CommandInfo& command) {
    const bool isConvolved = qir::FindLayer<qir::ConvolutionBase>(*command.layer);
    Bind(isConvolved ? Field::convolvedSecondAddress : Field::filterAddress, command.second());
  }

  qir::Dimensions GetStrides(const qir::Tensor& tensor) const {
    const ci::TensorPitch& pitch = commands_.pitches.at(&tensor);
    return {pitch.c, pitch.w * pitch.c, pitch.h * pitch.w * pitch.c};
  }
  // The accelerator keeps floats as halves.
  static qir::DataType GetRawType(const qir::Tensor& tensor) {
    return tensor.shape.type == qir::DataType::Float32 ? qir::DataType::Float16 : tensor.shape.type;
  }

  // Results are declared where they are written.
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
    // ZUNA 1.5 reads a row beyond the picture that it enlarges.
    const bool isEnlarged =
        commands_.target == compiler::TargetId::ZUNA_1_5 &&
        llvm::any_of(commands_.ReadersOf(tensor), [](const ci::CommandInfo* reader) {
          return qir::FindLayer<qir::ResizeLayer>(*reader->layer);
        });
    if (isEnlarged && size != 0) {
      const qir::Dimensions strides = GetStrides(tensor);
      size += uint64_t{strides[1]} *
              (size / (uint64_t{qir::NormalizeTo4D(tensor.shape)[0]} * strides[2]));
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
  uint32_t position_ = 0;
};

}  // namespace

bool RecordCommands(const ci::CommandInfoList& commands, const ci::PassContext& context,
                    RecordedCommands& result) {
  return Recorder(commands, context, result).Record();
}

}  // namespace quiren::zuna::V1_X
