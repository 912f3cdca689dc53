// effectoutput.h - the vertices and indices that an effect or a cloth writes for the device.
#pragma once
#include "engine/gr/fx/greffect.h"
#include "engine/gr/model/grdynint.h"
#include "testlib/test.h"

// Guard areas on both sides of the buffers prove that exactly the announced number of items is written.
struct EffectOutput {
    std::vector<u8> vertices;
    std::vector<u16> indices;
    GrMatrix world = GR_MATRIX_IDENTITY;
    GrMatrix view = GR_MATRIX_IDENTITY;
    u32 stride = 0;
    bool isTransformed = false;

    static constexpr u32 GUARD_ITEMS = 64;

    explicit EffectOutput(HGrGeoset handle, u32 drawFlags = 0, const GrMatrix * groups = nullptr) {
        auto * geometry = GrIdDeref<GrDynamicGeometry>(handle);
        stride = GrFvfGetStride(geometry->GetFvf());
        const u32 vertexBytes = geometry->GetVertexCount() * stride;
        vertices.assign(vertexBytes + 2 * GUARD_ITEMS, 0xA5);
        indices.assign(geometry->GetIndexCount() + 2 * GUARD_ITEMS, 0xA5A5);
        GrDynasetOutput out = {geometry->GetVertexCount(),
                               vertices.data() + GUARD_ITEMS,
                               geometry->GetFvf(),
                               geometry->GetIndexCount(),
                               indices.data() + GUARD_ITEMS,
                               groups ? groups : &world,
                               &view,
                               drawFlags,
                               false};
        EXPECT_TRUE(geometry->OutputVertices(&out));
        isTransformed = out.isWorldSpace;
        for (u32 i = 0; i < GUARD_ITEMS; ++i) {
            EXPECT_TRUE(vertices[i] == 0xA5 && vertices[vertices.size() - 1 - i] == 0xA5 &&
                        indices[i] == 0xA5A5 && indices[indices.size() - 1 - i] == 0xA5A5);
        }
        for (u32 i = GUARD_ITEMS; i + GUARD_ITEMS < indices.size(); ++i)
            EXPECT_LT(indices[i], geometry->GetVertexCount());
        out.vertexCount += 1;  // a buffer of the wrong size is refused
        EXPECT_VERIFY(EXPECT_FALSE(geometry->OutputVertices(&out)));
    }
    std::vector<u16> Indices() const { return {indices.begin() + GUARD_ITEMS, indices.end() - GUARD_ITEMS}; }
    Coord3f Position(u32 vertex) const {
        return MemLoad<Coord3f>(vertices.data() + GUARD_ITEMS + vertex * stride);
    }
    const GrEffectVertex & operator[](u32 index) const {
        return reinterpret_cast<const GrEffectVertex *>(vertices.data() + GUARD_ITEMS)[index];
    }
    u32 CountVertices() const {
        return static_cast<u32>((vertices.size() - 2 * GUARD_ITEMS) / sizeof(GrEffectVertex));
    }
};
