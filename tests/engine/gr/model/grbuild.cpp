#include "engine/gr/model/grbuild.h"
#include "engine/gr/model/grgeoint.h"
#include "engine/gr/model/grmodelint.h"
#include "engine/gr/tex/grtex.h"
#include "engine/gr/tex/grtex2d.h"
#include "engine/gr/tex/grtexddi.h"
#include "testlib/test.h"
#include <cstdio>
#include <map>

// Checks that a mesh is closed and consistently wound: its triangles use each edge equally often in both directions.
static void ExpectClosed(HGrGeoset handle, u32 vertices, u32 indices) {
    const GrGeosetData & data = GrIdDeref<GrGeoset>(handle)->Data();
    std::map<std::pair<std::string, std::string>, i32> edges;
    const auto formatPosition =
        [&](u32 i) {  // compares positions, because vertices are duplicated at the texture seam
            const auto p = MemLoad<Coord3f>(data.vertices.Data() + data.indices[i] * data.stride);
            char text[64];
            std::snprintf(text, sizeof(text), "%.3f %.3f %.3f", p.x + 0.0f, p.y + 0.0f, p.z + 0.0f);
            return std::string(text);
        };
    for (u32 i = 0; i < data.indices.Count(); i += 3)
        for (u32 k = 0; k < 3; ++k) {
            const std::string from = formatPosition(i + k), to = formatPosition(i + (k + 1) % 3);
            ++edges[{from, to}];
            --edges[{to, from}];
        }
    for (const auto & edge : edges)
        ASSERT_EQ(edge.second, 0) << edge.first.first << " to " << edge.first.second;
    EXPECT_EQ(data.storedVertexCount, vertices);
    EXPECT_EQ(data.indices.Count(), indices);
    HandleClose(handle);
}

TEST(GrBuild, BoxesAndCylindersAreClosed) {
    ExpectClosed(GrBuildBoxGeoset({1, 2, 3}, {2, 4, 6}), 26, 48);
    ExpectClosed(GrBuildCylinderGeoset({1, 1}, 2, 0, 3, 3), 18, 36);
    ExpectClosed(GrBuildCylinderGeoset({1, 1}, 2, 0, 3, 20), 86, 240);
    EXPECT_VERIFY(EXPECT_FALSE(GrBuildBoxGeoset({1, 2, 3}, {2, 1, 6})));
    EXPECT_VERIFY(EXPECT_FALSE(GrBuildCylinderGeoset({1, 1}, 2, 0, 3, 2)));
}

TEST(GrBuild, ModelsUseGivenMaterial) {
    const HGrMaterial material = GrMaterialCreateSolid(0x80FF0000);
    for (HGrModel model : {GrBuildDisc({0, 0, 0}, 1, 8, GR_BUILD_UV_COVER, material),
                           GrBuildCylinder({0, 0}, 1, 0, 2, 8, material),
                           GrBuildQuad({0, 0, 1, 1}, 0, GR_BUILD_UV_COVER, material)}) {
        ASSERT_TRUE(model);
        EXPECT_EQ(GrModelFromHandle(model)->SubmodelCount(), 1u);
        HandleClose(model);
    }
    EXPECT_VERIFY(EXPECT_FALSE(GrBuildQuad({0, 0, 1, 1}, 0, GR_BUILD_UV_COVER, nullptr)));
    HandleClose(material);
    HandleClose(GrTextureCubeCreateSolid(0xFF102030, 0));
    EXPECT_EQ(IdMgrCountLive(DDI_ID_GEOSET) + IdMgrCountLive(DDI_ID_TEXTURE), 0u);
}

TEST(GrBuild, SolidTexturesHaveRequestedColour) {
    for (const u32 color : {0x00FF0000u, 0x80FF0000u, 0xFFFF0000u, 0xFF3060C0u}) {
        HGrTexture texture = GrTextureCreateSolid(color);
        u32 pixels[16];
        DdiTextureBlt(GrTextureFromHandle(texture)->Id(), pixels, GR_FORMAT_ARGB8888, 16, 0);
        if (color >> 24 == 0x80) EXPECT_NEAR(GrTextureSampleAlpha(texture, {0.4f, 0.9f}, 7), 0x80, 1);
        for (const u32 pixel : pixels)
            for (u32 shift = 0; shift < 32; shift += 8)
                if (color >> 24 || shift == 24)
                    ASSERT_NEAR(i32(pixel >> shift & 0xFF), i32(color >> shift & 0xFF), 3);
        HandleClose(texture);
    }
}
