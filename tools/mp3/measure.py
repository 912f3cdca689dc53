#!/usr/bin/python3
"""Measures the tables of MPEG audio layer III that have no formula: the Huffman codes and the synthesis window.

    apt-get install mpg123 python3-numpy
    tools/mp3/measure.py >src/engine/sound/mp3/mp3measured.cpp

Feeds constructed frames to a decoder and analyses its output. Codes: a prefix is continued with zeros and with ones. If
both give the same values, the prefix is a complete code. Window: each sample is the sum of 16 known values, weighted by
16 entries of the window.
"""
import subprocess
import numpy as np

SILENCE = ("", 0, 0, 0)  # bits of a granule, number of pairs, table, table of quadruples
PAIR_TABLES = [1, 2, 3, 5, 6, 7, 8, 9, 10, 11, 12, 13, 15, 16, 24]  # the others share their codes
SPAN = 2304              # samples of a granule's own frame and the next, which it overlaps


def field(value, bits):
    return format(value, "0%db" % bits)


def frame(granule):
    """One mono frame of 128 kbit/s at 44.1 kHz, its second granule silent."""
    side = field(0, 18)
    for bits, pairs, table, quadruples in (granule, SILENCE):
        side += field(len(bits), 12) + field(pairs, 9) + field(200, 8) + field(0, 5)
        side += field(table, 5) * 3 + field(0, 9) + field(quadruples, 1)
    bits = ("fffb90c0", side + granule[0])
    body = bits[1].ljust((417 - 4) * 8, "0")
    return bytes.fromhex(bits[0]) + int(body, 2).to_bytes(417 - 4, "big")


def play(granules):
    """Returns the decoded samples, one row per granule."""
    stream = b"".join(frame(granule) + frame(SILENCE) for granule in granules) + frame(SILENCE) * 2
    output = subprocess.run(["mpg123", "-q", "-s", "--no-gapless", "--cpu", "generic", "-e", "f32", "-"],
                            input=stream, stdout=subprocess.PIPE, check=True).stdout
    return np.frombuffer(output, "<f4").astype(float)[:len(granules) * SPAN].reshape(-1, SPAN)


def single_line(line):
    """Returns a granule with the value 1 in one line. Quadruple codes of table B are four inverted bits, then signs."""
    return ("1111" * (line // 4) + field(15 - (8 >> line % 4), 4) + "0", 0, 0, 1)


def measure_codes(pairs, table, lines):
    """Returns all codes of a table with their absolute values."""
    shape = play([single_line(line) for line in range(lines)])
    codes, open_codes = [], [""]
    while open_codes:
        heard = play([(code + end * 64, pairs, table, 0) for code in open_codes for end in "01"])
        values = np.abs(np.linalg.lstsq(shape.T, heard.T, rcond=None)[0].T)
        values = np.minimum(np.rint(values ** 0.75), 15).astype(int)
        longer = []
        for code, zeros, ones in zip(open_codes, values[0::2], values[1::2]):
            if (zeros == ones).all():
                codes.append((code, tuple(zeros)))
            else:
                longer += [code + "0", code + "1"]
        open_codes = longer
    assert sum(2.0 ** -len(code) for code, _ in codes) == 1
    assert len({value for _, value in codes}) == len(codes)
    return codes


def vectors(line):
    """Returns the 64 values of each of 54 time slots before windowing, for a granule with the value 1 in one line."""
    x = np.zeros(576)
    x[line] = 2.0 ** ((200 - 210) / 4)
    c = np.array([-0.6, -0.535, -0.33, -0.185, -0.095, -0.041, -0.0142, -0.0037])
    for edge in range(18, 576, 18):
        low, high = x[edge - 8:edge][::-1].copy(), x[edge:edge + 8].copy()
        x[edge - 8:edge] = ((low - high * c) / np.sqrt(1 + c * c))[::-1]
        x[edge:edge + 8] = (high + low * c) / np.sqrt(1 + c * c)
    i, k = np.arange(36)[:, None], np.arange(18)
    slots = np.cos(np.pi / 72 * (2 * i + 19) * (2 * k + 1)) @ x.reshape(32, 18).T
    slots *= np.sin(np.pi / 36 * (i + 0.5))
    slots[1::2, 1::2] *= -1
    i, k = np.arange(64)[:, None], np.arange(32)
    v = slots @ np.cos((16 + i) * (2 * k + 1) * np.pi / 64).T
    return np.vstack([np.zeros((16, 64)), v, np.zeros((18, 64))])


def measure_window():
    lines = range(2, 576, 7)
    heard = play([single_line(line) for line in lines])[:, :54 * 32 - 32 * 2]
    slots = heard.shape[1] // 32
    history = [vectors(line) for line in lines]
    window = np.zeros(512)
    for j in range(32):
        known = np.array([[v[16 + t - age][age % 2 * 32 + j] for age in range(16)] for v in history for t in range(slots)])
        window[j::32] = np.linalg.lstsq(known, heard[:, j::32].reshape(-1), rcond=None)[0]
    whole = np.rint(window * 65536).astype(int)
    assert np.abs(window * 65536 - whole).max() < 0.1, np.abs(window * 65536 - whole).max()
    for i in range(16, 512, 64):  # these are only multiplied by 0
        whole[i] = -whole[512 - i]
    return whole


def write_array(kind, name, items, width):
    print("\n%s %s = {" % (kind, name))
    for at in range(0, len(items), width):
        print("    " + ", ".join(items[at:at + width]) + ",")
    print("};")


def write_book(name, codes):
    items = ["{%d, %d, 0x%x}" % (value, len(code), int(code, 2)) for value, code in codes]
    write_array("static constexpr Mp3Code", name + "[]", items, 8)
    return "{%s, %d}" % (name, len(codes))


def main():
    print("// mp3measured.cpp - written by tools/mp3/measure.py, which describes the method.")
    print('#include "engine/sound/mp3/mp3tables.h"')
    print("\n// clang-format off")
    write_array("const i32", "MP3_WINDOW[512]", [str(value) for value in measure_window()], 16)
    books = []
    for table in PAIR_TABLES:
        codes = [(x << 4 | y, code) for code, (x, y) in measure_codes(1, table, 2)]
        books.append(write_book("CODES_%d" % table, codes))
    codes = [(v << 3 | w << 2 | x << 1 | y, code) for code, (v, w, x, y) in measure_codes(0, 0, 4)]
    books.append(write_book("CODES_QUADRUPLES", codes))
    write_array("const Mp3CodeBook", "MP3_CODE_BOOKS[MP3_BOOKS]", books, 4)
    print("// clang-format on")


main()
