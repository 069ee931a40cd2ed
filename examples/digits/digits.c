// Recognises handwritten digits with a small neural network: first with floats, then quantised,
// with 8-bit integers in place of floats. train.py has trained the network. It wrote digits.bin,
// which has the weights, and images that the training didn't use.

#include <quiren/quiren.h>
#include <stdio.h>
#include <stdlib.h>

enum { kImages = 180, kSide = 8, kPixels = kSide * kSide, kDigits = 10 };
static const float kPixelScale = 1 / 16.f;         // a pixel is a byte from 0 to 16
static const float kProbabilityScale = 1 / 256.f;  // of the quantised results

enum { kConv1, kConv2, kDense, kLayers };  // the layers with weights
enum { kWeights, kResult, kScales };       // what has a scale and a zero point in each of them

// What is in digits.bin.
static struct {
  struct {
    float conv1[16 * 3 * 3 * 1], conv2[32 * 3 * 3 * 16], dense[10 * 128];
    float bias1[16], bias2[32], bias3[10];
  } real;
  struct {
    int32_t bias1[16], bias2[32], bias3[10];
    float scales[kLayers][kScales];
    int32_t zeroPoints[kLayers][kScales];
    uint8_t conv1[16 * 3 * 3 * 1], conv2[32 * 3 * 3 * 16], dense[10 * 128];
  } quantized;
  uint8_t images[kImages][kPixels];
  uint8_t labels[kImages];
} file;

// For each layer. Weights of convolutions are O, H, W, I, and their results are N, H, W, C.
static const uint32_t kWeightDimensions[][4] = {{16, 3, 3, 1}, {32, 3, 3, 16}, {10, 128}};
static const uint32_t kResultDimensions[][4] = {{1, 8, 8, 16}, {1, 4, 4, 32}, {1, 10}};
static const void* const kRealWeights[] = {file.real.conv1, file.real.conv2, file.real.dense};
static const void* const kRealBiases[] = {file.real.bias1, file.real.bias2, file.real.bias3};
static const void* const kQuantizedWeights[] = {file.quantized.conv1, file.quantized.conv2,
                                                file.quantized.dense};
static const void* const kQuantizedBiases[] = {file.quantized.bias1, file.quantized.bias2,
                                               file.quantized.bias3};

static void Check(int result, const char* what) {
  if (result == QUIREN_NO_ERROR) return;
  fprintf(stderr, "%s failed with %d; the log says why\n", what, result);
  exit(1);
}
#define CHECK(call) Check(call, #call)

static const char* options = "";  // for the compiler
static QuirenModel* model;
static uint32_t operandCount;  // of the model

// Returns the number of the new operand.
static uint32_t AddOperand(int32_t type, uint32_t rank, const uint32_t* dimensions, float scale,
                           int32_t zeroPoint) {
  const QuirenOperandType operand = {type, rank, dimensions, scale, zeroPoint};
  CHECK(QuirenModel_addOperand(model, &operand));
  return operandCount++;
}

// Adds a tensor of 8-bit integers, or of floats, which have no scale and no zero point.
static uint32_t AddTensor(bool quantized, uint32_t rank, const uint32_t* dimensions, float scale,
                          int32_t zeroPoint) {
  return quantized ? AddOperand(QUIREN_TENSOR_QUANT8_ASYMM, rank, dimensions, scale, zeroPoint)
                   : AddOperand(QUIREN_TENSOR_FLOAT32, rank, dimensions, 0, 0);
}

// Adds a constant parameter for operations.
static uint32_t AddInt(int32_t value) {
  const uint32_t operand = AddOperand(QUIREN_INT32, 0, NULL, 0, 0);
  CHECK(QuirenModel_setOperandValue(model, operand, &value, sizeof value));
  return operand;
}

static void AddOperation(int32_t type, uint32_t inputCount, const uint32_t* inputs,
                         uint32_t output) {
  CHECK(QuirenModel_addOperation(model, type, inputCount, inputs, 1, &output));
}

typedef struct {
  uint32_t weights, bias, result;
} LayerOperands;

// Adds the operands of a layer with weights. `inputScale` is the scale of its quantised input.
static LayerOperands AddLayerOperands(int layer, bool quantized, float inputScale) {
  const uint32_t rank = layer == kDense ? 2 : 4;
  const uint32_t* dimensions = kWeightDimensions[layer];
  uint32_t weightCount = 1;
  for (uint32_t i = 0; i < rank; ++i) weightCount *= dimensions[i];
  const float* scales = file.quantized.scales[layer];
  const int32_t* zeroPoints = file.quantized.zeroPoints[layer];

  LayerOperands operands;
  operands.weights = AddTensor(quantized, rank, dimensions, scales[kWeights], zeroPoints[kWeights]);
  CHECK(QuirenModel_setOperandValue(model, operands.weights,
                                    quantized ? kQuantizedWeights[layer] : kRealWeights[layer],
                                    weightCount * (quantized ? sizeof(uint8_t) : sizeof(float))));

  // There is a bias of 32 bits for each output channel. A quantised one has the scale of the
  // products that it is added to.
  const int32_t biasType = quantized ? QUIREN_TENSOR_INT32 : QUIREN_TENSOR_FLOAT32;
  operands.bias =
      AddOperand(biasType, 1, &dimensions[0], quantized ? inputScale * scales[kWeights] : 0, 0);
  CHECK(QuirenModel_setOperandValue(model, operands.bias,
                                    quantized ? kQuantizedBiases[layer] : kRealBiases[layer],
                                    dimensions[0] * sizeof(int32_t)));

  operands.result =
      AddTensor(quantized, rank, kResultDimensions[layer], scales[kResult], zeroPoints[kResult]);
  return operands;
}

// The network is a 3x3 convolution and a 2x2 max pool, both of them once more, a dense layer and a
// softmax, which gives a probability for each digit.
static QuirenCompilation* CompileNetwork(bool quantized) {
  static const uint32_t kImage[] = {1, kSide, kSide, 1}, kProbabilities[] = {1, kDigits};
  static const uint32_t kPooled[][4] = {{1, 4, 4, 16}, {1, 2, 2, 32}};
  CHECK(QuirenModel_create(&model));
  operandCount = 0;
  const uint32_t image = AddTensor(quantized, 4, kImage, kPixelScale, 0);
  const uint32_t one = AddInt(1), two = AddInt(2), none = AddInt(QUIREN_FUSED_NONE);
  const uint32_t relu = AddInt(QUIREN_FUSED_RELU), same = AddInt(QUIREN_PADDING_SAME);
  const uint32_t beta = AddOperand(QUIREN_FLOAT32, 0, NULL, 0, 0);
  CHECK(QuirenModel_setOperandValue(model, beta, &(float){1}, sizeof(float)));

  // quiren.h lists the inputs of each operation.
  uint32_t input = image;
  float inputScale = kPixelScale;
  for (int layer = kConv1; layer <= kConv2; ++layer) {
    const LayerOperands conv = AddLayerOperands(layer, quantized, inputScale);
    AddOperation(QUIREN_CONV_2D, 7,
                 (uint32_t[]){input, conv.weights, conv.bias, same, one, one, relu}, conv.result);
    inputScale = file.quantized.scales[layer][kResult];
    input = AddTensor(quantized, 4, kPooled[layer], inputScale,
                      file.quantized.zeroPoints[layer][kResult]);
    AddOperation(QUIREN_MAX_POOL_2D, 7, (uint32_t[]){conv.result, same, two, two, two, two, none},
                 input);
  }
  const LayerOperands dense = AddLayerOperands(kDense, quantized, inputScale);
  AddOperation(QUIREN_FULLY_CONNECTED, 4, (uint32_t[]){input, dense.weights, dense.bias, none},
               dense.result);
  const uint32_t probabilities = AddTensor(quantized, 2, kProbabilities, kProbabilityScale, 0);
  AddOperation(QUIREN_SOFTMAX, 2, (uint32_t[]){dense.result, beta}, probabilities);

  CHECK(QuirenModel_identifyInputsAndOutputs(model, 1, &image, 1, &probabilities));
  CHECK(QuirenModel_finish(model));
  QuirenCompilation* compilation;
  CHECK(QuirenCompilation_create(model, &compilation));
  CHECK(QuirenCompilation_setOptimizationString(compilation, options));
  CHECK(QuirenCompilation_finish(compilation));
  return compilation;
}

// Prints an image, each pixel as two characters, and what was recognised.
static void Show(const uint8_t* image, int digit, float probability) {
  static const char kShades[] = " .:-=+*#%@";
  for (int y = 0; y < kSide; ++y) {
    printf("    ");
    for (int x = 0; x < kSide; ++x) {
      const char shade = kShades[image[kSide * y + x] * 9 / 16];
      printf("%c%c", shade, shade);
    }
    if (y == 3) printf("   a %d, %.1f %% sure", digit, 100 * probability);
    printf("\n");
  }
  printf("\n");
}

// Runs the network on all images, shows four of them, and prints how many digits are right.
static void Recognise(bool quantized) {
  QuirenCompilation* compilation = CompileNetwork(quantized);
  QuirenExecution* execution;
  CHECK(QuirenExecution_create(compilation, &execution));

  int correct = 0;
  for (int i = 0; i < kImages; ++i) {
    float pixels[kPixels], probabilities[kDigits];
    uint8_t quantizedProbabilities[kDigits];
    for (int p = 0; p < kPixels; ++p) pixels[p] = file.images[i][p] * kPixelScale;
    if (quantized) {
      CHECK(QuirenExecution_setInput(execution, 0, NULL, file.images[i], kPixels));
      CHECK(QuirenExecution_setOutput(execution, 0, NULL, quantizedProbabilities, kDigits));
    } else {
      CHECK(QuirenExecution_setInput(execution, 0, NULL, pixels, sizeof pixels));
      CHECK(QuirenExecution_setOutput(execution, 0, NULL, probabilities, sizeof probabilities));
    }
    CHECK(QuirenExecution_compute(execution));

    int best = 0;
    for (int d = 0; d < kDigits; ++d) {
      if (quantized) probabilities[d] = quantizedProbabilities[d] * kProbabilityScale;
      if (probabilities[d] > probabilities[best]) best = d;
    }
    correct += best == file.labels[i];
    if (!quantized && i % 45 == 4) Show(file.images[i], best, probabilities[best]);  // four of them
  }
  printf("%s: %d of %d digits are right (%.1f %%)\n", quantized ? "quantised" : "float", correct,
         kImages, 100.0 * correct / kImages);

  QuirenExecution_free(execution);
  QuirenCompilation_free(compilation);
  QuirenModel_free(model);
}

int main(int argc, char** argv) {
  FILE* stream = argc == 2 || argc == 3 ? fopen(argv[1], "rb") : NULL;
  if (!stream || fread(&file, sizeof file, 1, stream) != 1) {
    fprintf(stderr, "usage: %s digits.bin [options of the compiler]\n", argv[0]);
    return 2;
  }
  fclose(stream);
  if (argc == 3) options = argv[2];
  Recognise(false);
  Recognise(true);
}
