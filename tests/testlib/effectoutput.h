// effectoutput.h - what an effect or a cloth gives a device to draw.
#pragma once
#include "engine/gr/fx/greffect.h"
#include "engine/gr/model/grdynint.h"
#include "testlib/test.h"

// Writes into memory with a guard on both sides: exactly the counted bytes change.
struct Output {
    std::vector<u8> vertices;
    std::vector<u16> indices;
    GrMatrix world = GR_MATRIX_IDENTITY;
    GrMatrix view = GR_MATRIX_IDENTITY;
    u32 stride = 0;
    bool transformed = false;

    static constexpr u32 GUARD = 64;

    explicit Output(HGrGeoset handle, u32 drawFlags = 0, const GrMatrix * groups = nullptr) {
        auto * geometry = GrIdDeref<GrDynamicGeometry>(handle);
        stride = GrFvfGetStride(geometry->GetFvf());
        const u32 vertexBytes = geometry->GetVertexCount() * stride;
        vertices.assign(vertexBytes + 2 * GUARD, 0xA5);
        indices.assign(geometry->GetIndexCount() + 2 * GUARD, 0xA5A5);
        GrDynasetOutput out = {geometry->GetVertexCount(),
                               vertices.data() + GUARD,
                               geometry->GetFvf(),
                               geometry->GetIndexCount(),
                               indices.data() + GUARD,
                               groups ? groups : &world,
                               &view,
                               drawFlags,
                               false};
        EXPECT_TRUE(geometry->OutputVertices(&out));
        transformed = out.transformed;
        for (u32 i = 0; i < GUARD; ++i) {
            EXPECT_TRUE(vertices[i] == 0xA5 && vertices[vertices.size() - 1 - i] == 0xA5 &&
                        indices[i] == 0xA5A5 && indices[indices.size() - 1 - i] == 0xA5A5);
        }
        for (u32 i = GUARD; i + GUARD < indices.size(); ++i)
            EXPECT_LT(indices[i], geometry->GetVertexCount());
        out.vertexCount += 1;  // what does not fit is not written
        EXPECT_VERIFY(EXPECT_FALSE(geometry->OutputVertices(&out)));
    }
    std::vector<u16> Indices() const { return {indices.begin() + GUARD, indices.end() - GUARD}; }
    Coord3f Position(u32 vertex) const { return MemLoad<Coord3f>(vertices.data() + GUARD + vertex * stride); }
    const GrEffectVertex & operator[](u32 index) const {
        return reinterpret_cast<const GrEffectVertex *>(vertices.data() + GUARD)[index];
    }
    u32 Count() const { return static_cast<u32>((vertices.size() - 2 * GUARD) / sizeof(GrEffectVertex)); }
};
