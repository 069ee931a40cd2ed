#!/usr/bin/python3
"""Trains the network of digits.c and writes digits.bin: weights, quantised weights, test images.

Needs Debian's python3-sklearn, which ships the 8x8 digits. The fields of the file and their order
are those of the struct in digits.c.
"""

import pathlib

import numpy as np
from sklearn.datasets import load_digits

rng = np.random.default_rng(7)

digits = load_digits()
images = (digits.images / 16).astype(np.float32)[..., None]  # N, H, W, C; from 0 to 1
held_out = np.arange(len(images)) % 10 == 0  # a tenth of the images, for the test
train_x, train_y = images[~held_out], digits.target[~held_out]
test_x, test_y = images[held_out], digits.target[held_out]


def patches(x):
    """Returns the 3x3 surroundings of each pixel, with zeros beyond the border: N, H, W, 9 * C.

    A convolution is then a product of matrices.
    """
    n, h, w, c = x.shape
    padded = np.pad(x, ((0, 0), (1, 1), (1, 1), (0, 0)))
    return np.concatenate([padded[:, i:i + h, j:j + w] for i in range(3) for j in range(3)], 3)


def unpatch(grad, channels):
    """Returns the gradient of x, given that of patches(x)."""
    n, h, w, _ = grad.shape
    padded = np.zeros((n, h + 2, w + 2, channels), np.float32)
    for k, part in enumerate(np.split(grad, 9, 3)):
        padded[:, k // 3:k // 3 + h, k % 3:k % 3 + w] += part
    return padded[:, 1:-1, 1:-1]


def pool(x):
    """Returns the maximum of each 2x2 square."""
    n, h, w, c = x.shape
    return x.reshape(n, h // 2, 2, w // 2, 2, c).max((2, 4))


def unpool(grad, x, pooled):
    """Returns the gradient of x, given that of pooled = pool(x)."""
    spread = lambda a: a.repeat(2, 1).repeat(2, 2)
    return spread(grad) * (x == spread(pooled))


# Two convolutions and a dense layer: each has a matrix of inputs x outputs, and a bias.
weights = [rng.normal(0, np.sqrt(2 / fan_in), (fan_in, out)).astype(np.float32)
           for fan_in, out in ((9, 16), (9 * 16, 32), (4 * 32, 10))]
params = weights + [np.zeros(w.shape[1], np.float32) for w in weights]


def forward(x):
    """Returns the results of all steps. The last one, the logits, has a number for each digit."""
    w1, w2, w3, b1, b2, b3 = params
    p1 = patches(x)
    a1 = np.maximum(p1 @ w1 + b1, 0)
    m1 = pool(a1)
    p2 = patches(m1)
    a2 = np.maximum(p2 @ w2 + b2, 0)
    m2 = pool(a2)
    return p1, a1, m1, p2, a2, m2, m2.reshape(len(x), -1) @ w3 + b3


def gradients(x, y):
    """Returns the gradients of params for the images x with the labels y."""
    p1, a1, m1, p2, a2, m2, logits = forward(x)
    # The gradient of the logits is their softmax, minus 1 for the right digit.
    g = np.exp(logits - logits.max(1, keepdims=True))
    g /= g.sum(1, keepdims=True)
    g[np.arange(len(y)), y] -= 1
    g /= len(y)
    flat = m2.reshape(len(x), -1)
    g2 = unpool((g @ params[2].T).reshape(m2.shape), a2, m2) * (a2 > 0)
    g1 = unpool(unpatch(g2 @ params[1].T, 16), a1, m1) * (a1 > 0)
    outer = lambda p, grad: p.reshape(-1, p.shape[-1]).T @ grad.reshape(-1, grad.shape[-1])
    return [outer(p1, g1), outer(p2, g2), flat.T @ g, g1.sum((0, 1, 2)), g2.sum((0, 1, 2)), g.sum(0)]


# The training method is Adam, with its usual decays of 0.9 and 0.999, and a learning rate of 0.002.
mean = [np.zeros_like(p) for p in params]
square = [np.zeros_like(p) for p in params]
step = 0
for epoch in range(40):
    order = rng.permutation(len(train_x))
    for batch in np.array_split(order, len(order) // 32):
        step += 1
        for p, g, m, s in zip(params, gradients(train_x[batch], train_y[batch]), mean, square):
            m += 0.1 * (g - m)
            s += 0.001 * (g * g - s)
            p -= 0.002 * (m / (1 - 0.9**step)) / (np.sqrt(s / (1 - 0.999**step)) + 1e-8)

correct = (forward(test_x)[-1].argmax(1) == test_y).mean()
print(f"{correct:.1%} of {len(test_y)} test images")


def quantize(values, low, high):
    """Returns the values as bytes that cover low to high, with their scale and zero point."""
    low, high = min(low, 0), max(high, 0)  # so that 0 has a byte of its own
    scale = (high - low) / 255
    zero_point = round(-low / scale)
    return np.clip(np.round(values / scale) + zero_point, 0, 255).astype(np.uint8), scale, zero_point


# In the library's order: convolution filters are O, H, W, I, and dense weights O, I.
filters = [weights[0].T, weights[1].T, weights[2].T]
biases = params[3:]

# The results of the training images tell which range each layer's bytes have to cover.
_, a1, _, _, a2, _, logits = forward(train_x)
input_scale = 1 / 16  # a quantised image holds the digits' own values from 0 to 16

blob = [f.astype("<f4").tobytes() for f in filters] + [b.astype("<f4").tobytes() for b in biases]
quantized_filters, quantized_biases, scales, zero_points = [], [], [], []
for f, b, activation in zip(filters, biases, (a1, a2, logits)):
    values, scale, zero_point = quantize(f, f.min(), f.max())
    _, output_scale, output_zero_point = quantize(activation, activation.min(), activation.max())
    quantized_filters.append(values.tobytes())
    quantized_biases.append(np.round(b / (input_scale * scale)).astype("<i4").tobytes())
    scales += [scale, output_scale]
    zero_points += [zero_point, output_zero_point]
    input_scale = output_scale
blob += quantized_biases
blob += [np.array(scales, "<f4").tobytes(), np.array(zero_points, "<i4").tobytes()]
blob += quantized_filters
blob += [(test_x * 16).astype(np.uint8).tobytes(), test_y.astype(np.uint8).tobytes()]
pathlib.Path(__file__).with_name("digits.bin").write_bytes(b"".join(blob))
