// Containers, node pools and handles, compared with the standard library's.
#include "base/rtl/array.h"
#include "base/rtl/handle.h"
#include "base/rtl/hash.h"
#include "bench.h"
#include <chrono>
#include <cstdlib>
#include <memory>
#include <random>
#include <string>
#include <unordered_map>
#include <vector>

// Each round starts with an empty array and reserves nothing, so the cost of growing is part of
// the result on both sides.
BENCH(Array) {
    for (const u32 count : {1000u, 1000000u})
        BenchCompare(("array_append_" + std::to_string(count)).c_str(), 0.9,
                     [count] {
                         TArray<u32> array;
                         for (u32 i = 0; i < count; ++i) array.Add(i);
                         DoNotOptimize(array.Data());
                     },
                     [count] {
                         std::vector<u32> vector;
                         for (u32 i = 0; i < count; ++i) vector.push_back(i);
                         DoNotOptimize(vector.data());
                     });
}

namespace {
// The hash links nodes through a member inside them, while the map allocates its own. The payload
// is never read here and just gives the node a more usual size.
struct Node {
    u32 id;
    u32 payload[6];
    THashLink link;
};
}  // namespace

BENCH(Hash) {
    for (const u32 count : {1000u, 100000u}) {
        // Has its final size from the start. The hash and the map both point into it, so it must
        // not move or shrink.
        std::vector<Node> nodes(count);
        THash<Node, &Node::link, &Node::id> hash;
        std::unordered_map<u32, const Node *> map;
        std::vector<u32> keys;
        u32 state = 1;
        for (Node & node : nodes) {
            // This generator has the full period of 2^32, so all ids differ and no check for
            // duplicates is needed. The id must be set before Add, which files the node under it.
            node.id = state = state * 1664525 + 1013904223;
            hash.Add(&node);
            map.emplace(node.id, &node);
        }
        std::minstd_rand random;  // enough keys to defeat the CPU's branch prediction
        // Each key belongs to a stored node, so both lookups succeed and the map's result can be
        // used without a check.
        for (u32 i = 0; i < 100000; ++i) keys.push_back(nodes[random() % count].id);
        BenchCompare(("hash_find_" + std::to_string(count)).c_str(), 1.5,
                     [&] {
                         for (const u32 key : keys) DoNotOptimize(hash.Find(key));
                     },
                     [&] {
                         for (const u32 key : keys) DoNotOptimize(map.find(key)->second);
                     });
    }
}

// Allocates all 64 nodes before it frees the first. The pool lives through all rounds and is
// emptied once at the end.
BENCH(MemPool) {
    constexpr u32 NODES = 64, NODE_BYTES = 48;
    static void * nodes[NODES];
    MemPool pool;
    BenchCompare(
        "mempool_alloc_free", 5,
        [&] {
            for (void *& node : nodes) node = MemPoolAlloc(&pool, NODE_BYTES);
            for (void * node : nodes) MemPoolFree(&pool, node);
        },
        [] {
            for (void *& node : nodes) node = std::malloc(NODE_BYTES);
            for (void * node : nodes) std::free(node);
        });
    MemPoolFreeAll(&pool);
}

HANDLE_TYPE(HObject);

BENCH(Handle) {
    constexpr u32 KEY = HandleKey("thng");
    struct CObject : CHandleObject {
        u32 value = 7;
    };
    struct SharedObject {
        virtual ~SharedObject() = default;
        u32 value = 7;
    };

    // Stays open for the lookup loop below, and is closed after it.
    const HObject heldHandle = HandleCreate<HObject>(new CObject, KEY);
    BenchCompare(
        "handle_create_close", 1, [] { HandleClose(HandleCreate<HObject>(new CObject, KEY)); },
        [] { DoNotOptimize(std::make_shared<SharedObject>()); });

    constexpr u32 CALLS = 10000000;
    // Lookups have no counterpart in the standard library here, so they are measured against a
    // fixed time.
    constexpr f64 TARGET_NS = 2;
    const auto start = std::chrono::steady_clock::now();
    for (u32 i = 0; i < CALLS; ++i) {
        HObject handle = heldHandle;
        // Hides the handle's value from the compiler, which could otherwise do the lookup once,
        // before the loop.
        DoNotOptimize(handle);
        DoNotOptimize(HandleGetObject<CObject>(handle, KEY)->value);
    }
    const std::chrono::duration<f64, std::nano> taken = std::chrono::steady_clock::now() - start;
    // If the loop takes 20 ms, that is 10,000,000 / 20,000,000 = 0.5 lookups per nanosecond, which
    // equals the reference.
    BenchReport("handle_lookups_per_ns", CALLS / taken.count(), 1 / TARGET_NS, 1);
    HandleClose(heldHandle);
}
