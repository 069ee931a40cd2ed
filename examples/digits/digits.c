// Recognises handwritten digits with a small neural network, in floating point and quantised.
// train.py made the file with its weights and with images that the training never saw.

#include <quiren/quiren.h>
#include <stdio.h>
#include <stdlib.h>

enum { kImages = 180, kPixels = 64, kEachShown = 45 };

static struct {
  struct {
    float conv1[16 * 3 * 3 * 1], conv2[32 * 3 * 3 * 16], dense[10 * 128];
    float bias1[16], bias2[32], bias3[10];
  } real;
  struct {
    int32_t bias1[16], bias2[32], bias3[10];
    // Of the weights and the result of each layer in turn.
    float scales[6];
    int32_t zeroPoints[6];
    uint8_t conv1[16 * 3 * 3 * 1], conv2[32 * 3 * 3 * 16], dense[10 * 128];
  } quantized;
  uint8_t images[kImages][kPixels];  // 0 to 16
  uint8_t labels[kImages];
} digits;

static void Check(int result, const char* what) {
  if (result == QUIREN_NO_ERROR) return;
  fprintf(stderr, "%s failed with %d; the log says why\n", what, result);
  exit(1);
}
#define CHECK(call) Check(call, #call)

static const char* options = "";  // for the compiler
static QuirenModel* model;
static uint32_t operandCount;
static uint32_t AddOperand(int32_t type, uint32_t rank, const uint32_t* dimensions, float scale,
                           int32_t zeroPoint) {
  const QuirenOperandType operand = {type, rank, dimensions, scale, zeroPoint};
  CHECK(QuirenModel_addOperand(model, &operand));
  return operandCount++;
}

static uint32_t AddInt(int32_t value) {
  const uint32_t operand = AddOperand(QUIREN_INT32, 0, NULL, 0, 0);
  CHECK(QuirenModel_setOperandValue(model, operand, &value, sizeof value));
  return operand;
}

// The layers with weights. A filter has as many dimensions as the layer's result; it comes with its
// bias, once as real numbers and once quantised.
static const struct {
  uint32_t rank, filter[4], result[4];
  const void *real[2], *quantized[2];
} kLayers[] = {
    {4,
     {16, 3, 3, 1},
     {1, 8, 8, 16},
     {digits.real.conv1, digits.real.bias1},
     {digits.quantized.conv1, digits.quantized.bias1}},
    {4,
     {32, 3, 3, 16},
     {1, 4, 4, 32},
     {digits.real.conv2, digits.real.bias2},
     {digits.quantized.conv2, digits.quantized.bias2}},
    {2,
     {10, 128},
     {1, 10},
     {digits.real.dense, digits.real.bias3},
     {digits.quantized.dense, digits.quantized.bias3}},
};

// operands: the filter, the bias and the result of layer i.
static void AddLayerOperands(int i, bool quantized, float inputScale, uint32_t operands[3]) {
  const uint32_t rank = kLayers[i].rank, channels = kLayers[i].filter[0];
  uint32_t elements = 1;
  for (uint32_t d = 0; d < rank; ++d) elements *= kLayers[i].filter[d];
  const void* const* weights = quantized ? kLayers[i].quantized : kLayers[i].real;
  const float* scales = digits.quantized.scales + 2 * i;
  const int32_t* zeroPoints = digits.quantized.zeroPoints + 2 * i;
  const int32_t type = quantized ? QUIREN_TENSOR_QUANT8_ASYMM : QUIREN_TENSOR_FLOAT32;
  const int32_t biasType = quantized ? QUIREN_TENSOR_INT32 : QUIREN_TENSOR_FLOAT32;

  operands[0] = AddOperand(type, rank, kLayers[i].filter, quantized ? scales[0] : 0,
                           quantized ? zeroPoints[0] : 0);
  CHECK(QuirenModel_setOperandValue(model, operands[0], weights[0],
                                    elements * (quantized ? 1 : sizeof(float))));
  operands[1] = AddOperand(biasType, 1, &channels, quantized ? inputScale * scales[0] : 0, 0);
  CHECK(QuirenModel_setOperandValue(model, operands[1], weights[1], channels * sizeof(float)));
  operands[2] = AddOperand(type, rank, kLayers[i].result, quantized ? scales[1] : 0,
                           quantized ? zeroPoints[1] : 0);
}

static void AddOperation(int32_t type, uint32_t count, const uint32_t* inputs, uint32_t output) {
  CHECK(QuirenModel_addOperation(model, type, count, inputs, 1, &output));
}

// Image, 3x3 convolution, 2x2 max pool, the same again, dense layer, softmax.
static QuirenCompilation* CompileNetwork(bool quantized) {
  static const uint32_t kImage[] = {1, 8, 8, 1}, kClasses[] = {1, 10};
  static const uint32_t kPooled[2][4] = {{1, 4, 4, 16}, {1, 2, 2, 32}};
  const int32_t type = quantized ? QUIREN_TENSOR_QUANT8_ASYMM : QUIREN_TENSOR_FLOAT32;
  CHECK(QuirenModel_create(&model));
  operandCount = 0;
  const uint32_t image = AddOperand(type, 4, kImage, quantized ? 1 / 16.f : 0, 0);
  const uint32_t one = AddInt(1), two = AddInt(2), none = AddInt(QUIREN_FUSED_NONE);
  const uint32_t relu = AddInt(QUIREN_FUSED_RELU), same = AddInt(QUIREN_PADDING_SAME);
  const uint32_t beta = AddOperand(QUIREN_FLOAT32, 0, NULL, 0, 0);
  CHECK(QuirenModel_setOperandValue(model, beta, &(float){1}, sizeof(float)));

  uint32_t value = image, operands[3];
  float scale = 1 / 16.f;
  for (int i = 0; i < 2; ++i) {
    AddLayerOperands(i, quantized, scale, operands);
    AddOperation(QUIREN_CONV_2D, 7,
                 (uint32_t[]){value, operands[0], operands[1], same, one, one, relu}, operands[2]);
    scale = digits.quantized.scales[2 * i + 1];
    value = AddOperand(type, 4, kPooled[i], quantized ? scale : 0,
                       quantized ? digits.quantized.zeroPoints[2 * i + 1] : 0);
    AddOperation(QUIREN_MAX_POOL_2D, 7, (uint32_t[]){operands[2], same, two, two, two, two, none},
                 value);
  }
  AddLayerOperands(2, quantized, scale, operands);
  AddOperation(QUIREN_FULLY_CONNECTED, 4, (uint32_t[]){value, operands[0], operands[1], none},
               operands[2]);
  const uint32_t classes = AddOperand(type, 2, kClasses, quantized ? 1 / 256.f : 0, 0);
  AddOperation(QUIREN_SOFTMAX, 2, (uint32_t[]){operands[2], beta}, classes);

  CHECK(QuirenModel_identifyInputsAndOutputs(model, 1, &image, 1, &classes));
  CHECK(QuirenModel_finish(model));
  QuirenCompilation* compilation;
  CHECK(QuirenCompilation_create(model, &compilation));
  CHECK(QuirenCompilation_setOptimizationString(compilation, options));
  CHECK(QuirenCompilation_finish(compilation));
  return compilation;
}

static void Show(int image, int digit, float probability) {
  for (int y = 0; y < 8; ++y) {
    printf("    ");
    for (int x = 0; x < 8; ++x) {
      const int shade = " .:-=+*#%@"[digits.images[image][8 * y + x] * 9 / 16];
      printf("%c%c", shade, shade);
    }
    if (y == 3) printf("   a %d, %.1f %% sure", digit, 100 * probability);
    printf(y == 7 ? "\n\n" : "\n");
  }
}

static void Recognise(bool quantized) {
  QuirenCompilation* compilation = CompileNetwork(quantized);
  QuirenExecution* execution;
  CHECK(QuirenExecution_create(compilation, &execution));
  float pixels[kPixels], real[10];
  uint8_t bytes[10];
  int correct = 0;
  for (int i = 0; i < kImages; ++i) {
    for (int p = 0; p < kPixels; ++p) pixels[p] = digits.images[i][p] / 16.f;
    if (quantized) {
      CHECK(QuirenExecution_setInput(execution, 0, NULL, digits.images[i], kPixels));
      CHECK(QuirenExecution_setOutput(execution, 0, NULL, bytes, sizeof bytes));
    } else {
      CHECK(QuirenExecution_setInput(execution, 0, NULL, pixels, sizeof pixels));
      CHECK(QuirenExecution_setOutput(execution, 0, NULL, real, sizeof real));
    }
    CHECK(QuirenExecution_compute(execution));
    int best = 0;
    for (int c = 0; c < 10; ++c) {
      if (quantized) real[c] = bytes[c] / 256.f;
      if (real[c] > real[best]) best = c;
    }
    correct += best == digits.labels[i];
    if (!quantized && i % kEachShown == 4) Show(i, best, real[best]);
  }
  printf("%s: %d of %d digits are right (%.1f %%)\n", quantized ? "quantised" : "float", correct,
         kImages, 100.0 * correct / kImages);
  QuirenExecution_free(execution);
  QuirenCompilation_free(compilation);
  QuirenModel_free(model);
}

int main(int argc, char** argv) {
  FILE* file = argc == 2 || argc == 3 ? fopen(argv[1], "rb") : NULL;
  if (!file || fread(&digits, sizeof digits, 1, file) != 1) {
    fprintf(stderr, "usage: %s digits.bin [options of the compiler]\n", argv[0]);
    return 2;
  }
  fclose(file);
  if (argc == 3) options = argv[2];
  Recognise(false);
  Recognise(true);
}
