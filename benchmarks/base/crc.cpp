/*
 * Compares Crc32 with libdeflate_crc32 on the first 65,536 and 1,024 bytes of one buffer, whose
 * content is the same in each run.
 */
#include "base/rtl/crc.h"
#include "bench.h"
#include <libdeflate.h>
#include <vector>

BENCH(Crc32) {
    std::vector<u8> data(65536);
    for (usize i = 0; i < data.size(); ++i) data[i] = static_cast<u8>(i * i >> 5);
    for (const auto & [name, bytes] : {std::pair{"crc32_64k", 65536u}, std::pair{"crc32_1k", 1024u}})
        BenchCompare(
            name, 0.8, [&] { DoNotOptimize(Crc32(0, data.data(), bytes)); },
            [&] { DoNotOptimize(libdeflate_crc32(0, data.data(), bytes)); });
}
