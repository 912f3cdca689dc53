// Compares buffers with a simple model: each live allocation must keep its content.
#include "engine/gr/dx9/dx9buffer.h"
#include "dx9fixture.h"
#include <array>

using Dx9BufferTest = Dx9Device;

struct TestAllocation {
    DxBufferAlloc * alloc;
    std::vector<u8> bytes;
    bool dynamic;
    bool indices;
};

// Returns the data that the device would read.
static const u8 * GetDeviceBytes(DxDeviceContext * context, const TestAllocation & allocation) {
    if (allocation.indices) {
        BufferSelectIndices(context, allocation.alloc);
        return DeviceRecordBytes(context->selectedState.indexBuffer) + allocation.alloc->offset;
    }
    BufferSelectVertices(context, allocation.alloc);
    return DeviceRecordBytes(context->selectedState.vertexBuffer) + allocation.alloc->offset;
}

static void ExpectNoOverlap(const std::vector<TestAllocation> & allocations) {
    std::map<std::pair<DxBuffer *, u32>, u32> ends;
    for (const TestAllocation & allocation : allocations) {
        if (!allocation.alloc->buffer) continue;
        ASSERT_EQ(allocation.alloc->offset % allocation.alloc->stride, 0u);
        ends[{allocation.alloc->buffer, allocation.alloc->offset}] =
            allocation.alloc->offset + allocation.alloc->bytes;
    }
    for (auto it = ends.begin(); it != ends.end(); ++it) {
        const auto next = std::next(it);
        if (next != ends.end() && next->first.first == it->first.first)
            ASSERT_LE(it->second, next->first.second);
    }
}

TEST_F(Dx9BufferTest, AllocationsKeepTheirContent) {
    static const u32 STRIDES[] = {12, 20, 24, 32, 36, 2};
    TestRandom random;
    std::vector<TestAllocation> allocations;
    u32 orphans = 0;
    for (u32 round = 0; round < 4000 && !HasFailure(); round++) {
        if (random.OneIn(12)) {  // the end of a frame frees dynamic and released allocations
            BufferEndFrame(context);
            std::erase_if(allocations, [](const TestAllocation & allocation) { return allocation.dynamic; });
        } else if (random.OneIn(3) && !allocations.empty()) {
            const u32 index = random.Below(static_cast<u32>(allocations.size()));
            if (allocations[index].dynamic) continue;
            BufferRelease(context, allocations[index].alloc);
            allocations.erase(allocations.begin() + index);
        } else {
            TestAllocation allocation = {nullptr, {}, random.OneIn(2), false};
            const u32 stride = STRIDES[random.Below(ArrayLength(STRIDES))];
            const u32 count = 1 + random.Below(random.OneIn(10) ? 9000 : 600);
            allocation.indices = stride == 2;
            allocation.alloc = BufferAllocate(context, allocation.indices ? 0 : D3DFVF_XYZ, stride, count,
                                              allocation.dynamic ? DX_DYNAMIC : DX_STATIC);
            ASSERT_TRUE(allocation.alloc);
            allocation.bytes.resize(stride * count);
            random.Fill(allocation.bytes.data(), allocation.bytes.size());
            void * data = BufferLock(context, allocation.alloc);
            ASSERT_TRUE(data);
            memcpy(data, allocation.bytes.data(), allocation.bytes.size());
            BufferUnlock(allocation.alloc);
            allocations.push_back(std::move(allocation));
        }
        if (round % 16) continue;
        ExpectNoOverlap(allocations);
        for (const TestAllocation & allocation : allocations) {
            orphans += !allocation.alloc->buffer;
            if (allocation.alloc->buffer)
                ASSERT_FALSE(memcmp(GetDeviceBytes(context, allocation), allocation.bytes.data(),
                                    allocation.bytes.size()));
        }
    }
    EXPECT_GT(orphans, 0u) << "buffers that are mostly holes are emptied";
}

TEST_F(Dx9BufferTest, OnlyLargeRequestsGetTheirOwnBuffer) {
    const DxBufferAlloc * pooled = BufferAllocate(context, D3DFVF_XYZ, 1, 174761, DX_STATIC);
    const DxBufferAlloc * neighbour = BufferAllocate(context, D3DFVF_XYZ, 32, 100, DX_STATIC);
    const DxBufferAlloc * large = BufferAllocate(context, D3DFVF_XYZ, 1, 174762, DX_STATIC);
    EXPECT_EQ(pooled->buffer, neighbour->buffer);
    EXPECT_EQ(neighbour->offset, 174784u) << "the next multiple of 32";
    EXPECT_NE(large->buffer, pooled->buffer);
    EXPECT_EQ(large->offset, 0u);
}

TEST_F(Dx9BufferTest, IdleBuffersAreDestroyedAndGeosetsRebuilt) {
    core.AddQuad(-1, -1, 1, 1, 0);
    DdiCmdDraw draw = {};
    draw.geometry = 0;
    DxGeometry geometry;
    BufferGetGeoset(context, draw, 0, &geometry);
    ASSERT_TRUE(geometry.vertices && geometry.indices);
    EXPECT_EQ(geometry.indices->elementCount, 6u);
    for (u32 i = 0; i < 601; i++) BufferEndFrame(context);
    EXPECT_TRUE(geometry.vertices->buffer);
    BufferEndFrame(context);
    EXPECT_FALSE(geometry.vertices->buffer);
    DxGeometry rebuilt;
    BufferGetGeoset(context, draw, 0, &rebuilt);
    ASSERT_TRUE(rebuilt.vertices && rebuilt.indices);
    EXPECT_TRUE(rebuilt.vertices->buffer && rebuilt.indices->buffer);
}

TEST(Dx9Geosets, TrianglesAreSortedBackToFront) {
    TestRandom random;
    for (u32 round = 0; round < 300; round++) {
        const u32 mode = 0x20000u << random.Below(3), vertices = 3 + random.Below(400);
        std::vector<f32> depths(vertices);
        for (f32 & depth : depths) depth = static_cast<f32>(static_cast<i32>(random.Below(40)) - 20) / 4;
        // The first round has many triangles, for which the sort uses fewer passes.
        std::vector<u16> indices(3 * (round ? random.Below(900) : 6000));
        for (u16 & index : indices) index = static_cast<u16>(random.Below(vertices));
        using Triangle = std::array<u16, 3>;
        std::vector<Triangle> expected;
        for (usize i = 0; i < indices.size(); i += 3)
            expected.push_back({indices[i], indices[i + 1], indices[i + 2]});
        auto key = [&](const Triangle & t) {
            const f32 a = depths[t[0]], b = depths[t[1]], c = depths[t[2]];
            return mode == 0x20000 ? std::min({a, b, c}) : mode == 0x40000 ? a + b + c : std::max({a, b, c});
        };
        std::stable_sort(expected.begin(), expected.end(), [&](const Triangle & a, const Triangle & b) {
            return key(a) != key(b) ? key(a) > key(b) : a < b;
        });
        BufferSortTriangles(mode, static_cast<u32>(indices.size()), indices.data(), depths.data());
        std::vector<u16> sorted;
        for (const Triangle & triangle : expected)
            sorted.insert(sorted.end(), triangle.begin(), triangle.end());
        ASSERT_EQ(indices, sorted) << "round " << round;
    }
}
