#include "testlib/fuzz.h"
#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <memory>

// Copies the input to a heap block of its exact size, so that the address sanitizer detects reads after its end.
static void FuzzOne(FuzzProc proc, const std::vector<u8> & input) {
    std::unique_ptr<u8[]> exact(new u8[input.size()]);
    std::copy(input.begin(), input.end(), exact.get());
    proc(exact.get(), input.size());
}

static void FuzzMutate(TestRandom & random, std::vector<u8> & input, const std::vector<u8> & other) {
    static constexpr u32 EDGES[] = {0,      1,      0x7F,       0x80,       0xFF,      0x7FFF,
                                    0x8000, 0xFFFF, 0x7FFFFFFF, 0x80000000, 0xFFFFFFFF};
    for (u32 changes = 1 + random.Below(4); changes; --changes) {
        const u32 size = static_cast<u32>(input.size());
        const u32 at = size ? random.Below(size) : 0;
        switch (random.Below(7)) {
        case 0:
            if (size) input[at] ^= static_cast<u8>(1u << random.Below(8));
            break;
        case 1:
            if (size) input[at] = static_cast<u8>(random.Next());
            break;
        case 2: {  // an edge value as a little-endian word
            const u32 value = EDGES[random.Below(ArrayLength(EDGES))];
            const u32 width = 1u << random.Below(3);
            if (at + width <= size) std::memcpy(&input[at], &value, width);
            break;
        }
        case 3: input.resize(at); break;
        case 4: input.insert(input.begin() + at, 1 + random.Below(16), static_cast<u8>(random.Next())); break;
        case 5:  // inserts a copy of a part of the input
            if (size) {
                const std::vector<u8> piece(input.begin() + at,
                                            input.begin() + std::min(size, at + 1 + random.Below(64)));
                input.insert(input.begin() + random.Below(size), piece.begin(), piece.end());
            }
            break;
        case 6:  // continues with the end of another input
            if (!other.empty()) {
                const u32 from = random.Below(static_cast<u32>(other.size()));
                input.resize(at);
                input.insert(input.end(), other.begin() + from, other.end());
            }
            break;
        }
        if (input.size() > 1u << 20) input.resize(1u << 20);
    }
}

void FuzzRun(const char * name, FuzzProc proc) {
    std::vector<std::vector<u8>> corpus;
    const std::filesystem::path folder = std::filesystem::path("tests/corpus") / name;
    if (std::filesystem::is_directory(folder))
        for (const auto & entry : std::filesystem::directory_iterator(folder))
            corpus.push_back(TestReadFile(entry.path()));
    std::sort(corpus.begin(), corpus.end());
    corpus.push_back({});
    for (const auto & input : corpus) FuzzOne(proc, input);

    TestRandom random;  // the same inputs in each run, so that failures can be reproduced
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(1);
    while (std::chrono::steady_clock::now() < end && !testing::Test::HasFailure()) {
        std::vector<u8> input = corpus[random.Below(static_cast<u32>(corpus.size()))];
        FuzzMutate(random, input, corpus[random.Below(static_cast<u32>(corpus.size()))]);
        FuzzOne(proc, input);
    }
}

#ifdef FUZZ
static std::vector<std::pair<std::string, FuzzProc>> & Targets() {
    static std::vector<std::pair<std::string, FuzzProc>> s_targets;
    return s_targets;
}

void FuzzRegister(const char * name, FuzzProc proc) { Targets().emplace_back(name, proc); }

extern "C" int LLVMFuzzerTestOneInput(const u8 * data, usize bytes) {
    static const FuzzProc s_proc = [] {
        const char * requested = std::getenv("FUZZ_TARGET");
        for (const auto & [name, proc] : Targets())
            if (requested && name == requested) return proc;
        std::fprintf(stderr, "Set FUZZ_TARGET to one of:\n");
        for (const auto & target : Targets()) std::fprintf(stderr, "  %s\n", target.first.c_str());
        std::exit(1);
    }();
    s_proc(data, bytes);
    if (testing::Test::HasFailure()) std::abort();  // libFuzzer saves an input only if the process aborts
    return 0;
}
#endif
