/*
 * Measures CmpCompress and CmpDecompress against zlib, and decompression also against libdeflate.
 * CompareFile takes a whole sample, packs it once with both coders to compare the sizes, and then
 * times both directions. Its decompression rounds read the buffers that the compression rounds
 * filled. SmallFiles cuts the same samples into pieces and goes through all of them in each round.
 */
#include "base/compress/cmp.h"
#include "bench.h"
#include <algorithm>
#include <filesystem>
#include <fstream>
#include <libdeflate.h>
#include <string>
#include <vector>
#include <zlib.h>

using Bytes = std::vector<u8>;

// A file that cannot be opened adds nothing, so the sample just becomes smaller.
static void Append(Bytes * bytes, const std::filesystem::path & path) {
    std::ifstream file(path, std::ios::binary);
    bytes->insert(bytes->end(), std::istreambuf_iterator<char>(file), std::istreambuf_iterator<char>());
}

// Sample data of typical sizes: text that each Debian system has, and this program.
static Bytes TextFile() {
    Bytes text;
    for (const auto * name : {"GPL-3", "LGPL-2.1", "MPL-2.0", "Apache-2.0", "GFDL-1.3"})
        Append(&text, std::filesystem::path("/usr/share/common-licenses") / name);
    return text;
}
static Bytes ProgramFile() {
    Bytes program;
    Append(&program, "/proc/self/exe");
    // Takes at most the first 524,288 bytes, so the time for a round does not grow with the
    // program.
    program.resize(std::min<usize>(program.size(), 1 << 19));
    return program;
}

static u32 ZlibCompress(Bytes * output, const Bytes & source) {
    // zlib reads the buffer's capacity from this variable and then stores the packed size in it,
    // so it must be set again for each call.
    uLongf bytes = output->size();
    compress2(output->data(), &bytes, source.data(), source.size(), 7);
    return static_cast<u32>(bytes);
}

static void CompareFile(const std::string & name, const Bytes & file) {
    const u32 bytes = static_cast<u32>(file.size());
    // All buffers are allocated before the timing. The one for zlib has the size that
    // compressBound gives for the worst case, while the one for CmpCompress is as large as the
    // source.
    Bytes packed(bytes), deflated(compressBound(bytes)), unpacked(bytes);
    u32 packedBytes;
    CmpCompress(packed.data(), &packedBytes, file.data(), bytes);
    const u32 deflatedBytes = ZlibCompress(&deflated, file);

    // Uses inverse sizes, so that a higher number is better, as with speeds. With 1010 bytes
    // against 1000 from zlib, the ratio is about 0.99.
    BenchReport(("compressed_size_" + name).c_str(), 1.0 / packedBytes, 1.0 / deflatedBytes, 0.99);
    BenchCompare(("compress_" + name + "_zlib7").c_str(), 1.0,
                 [&] { CmpCompress(packed.data(), &packedBytes, file.data(), bytes); },
                 [&] { ZlibCompress(&deflated, file); });
    const auto unpack = [&] {
        DoNotOptimize(CmpDecompress(unpacked.data(), bytes, packed.data(), packedBytes));
    };
    BenchCompare(("decompress_" + name + "_zlib").c_str(), 1.3, unpack, [&] {
        // uncompress overwrites the size, so each round starts with the full capacity.
        uLongf size = bytes;
        DoNotOptimize(uncompress(unpacked.data(), &size, deflated.data(), deflatedBytes));
    });
    // Made once, outside the timed code. With a null pointer for the resulting size, libdeflate
    // accepts only data that unpacks to exactly the given number of bytes.
    libdeflate_decompressor * decompressor = libdeflate_alloc_decompressor();
    BenchCompare(("decompress_" + name + "_libdeflate").c_str(), 0.6, unpack, [&] {
        DoNotOptimize(libdeflate_zlib_decompress(decompressor, deflated.data(), deflatedBytes,
                                                 unpacked.data(), bytes, nullptr));
    });
    libdeflate_free_decompressor(decompressor);
}

// Most stored files are small and different. With a single one, the CPU's branch prediction would learn it.
BENCH(SmallFiles) {
    constexpr u32 FILE_BYTES = 20000;
    struct Small {
        Bytes packed;
        Bytes deflated;
    };
    std::vector<Small> files;
    for (const Bytes & source : {TextFile(), ProgramFile()})
        for (usize at = 0; at + FILE_BYTES <= source.size(); at += FILE_BYTES) {
            const Bytes file(&source[at], &source[at] + FILE_BYTES);
            Small small = {Bytes(FILE_BYTES), Bytes(compressBound(FILE_BYTES))};
            u32 packedBytes;
            CmpCompress(small.packed.data(), &packedBytes, file.data(), FILE_BYTES);
            // From here on, the vector's size is the packed size, which the timed loop passes to
            // CmpDecompress.
            small.packed.resize(packedBytes);
            // The compression runs before the resize, while the buffer still has its full
            // capacity.
            small.deflated.resize(ZlibCompress(&small.deflated, file));
            files.push_back(small);
        }
    Bytes unpacked(FILE_BYTES);
    BenchCompare(
        "decompress_20k_files_zlib", 1.3,
        [&] {
            for (const Small & file : files)
                DoNotOptimize(CmpDecompress(unpacked.data(), FILE_BYTES, file.packed.data(),
                                            static_cast<u32>(file.packed.size())));
        },
        [&] {
            for (const Small & file : files) {
                uLongf size = FILE_BYTES;
                DoNotOptimize(uncompress(unpacked.data(), &size, file.deflated.data(), file.deflated.size()));
            }
        });
}

BENCH(Compression) {
    CompareFile("text", TextFile());
    CompareFile("program", ProgramFile());
}
