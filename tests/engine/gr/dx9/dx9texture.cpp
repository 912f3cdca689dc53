// Tests of textures: formats, uploads, and the video memory budget.
#include "engine/gr/dx9/dx9texture.h"
#include "dx9fixture.h"

using Dx9TextureTest = Dx9Device;

TEST_F(Dx9TextureTest, FirstSupportedFormatIsUsed) {
    core.AddTexture({8, 8}, GR_FORMAT_P8);
    core.textures[0].standIns = {GR_FORMAT_AL8, GR_FORMAT_ARGB8888, GR_FORMAT_XRGB8888};
    core.AddTexture({8, 8}, GR_FORMAT_P8);
    EXPECT_EQ(TextureGetOrCreate(context, 0)->format, GR_FORMAT_ARGB8888);
    EXPECT_EQ(core.textures[0].uploads, 1u);
    const DxTexture * none = TextureGetOrCreate(context, 1);
    EXPECT_EQ(none->format, GR_FORMATS);
    EXPECT_TRUE(none->deviceTexture) << "a stand-in, so that the material can be drawn";
    EXPECT_EQ(core.textures[1].uploads, 0u);
}

TEST_F(Dx9TextureTest, PixelsAreDiscardedOnlyAfterCompleteUpload) {
    const u32 id = core.AddTexture({16, 16}, GR_FORMAT_ARGB8888, 5, DDI_TEXTURE_TRANSFER_DEVICE);
    DeviceRecordFail(4, D3DERR_OUTOFVIDEOMEMORY);  // the lock of a middle level fails
    DxTexture * texture = TextureGetOrCreate(context, id);
    EXPECT_TRUE(DeviceRecordFailed());
    EXPECT_FALSE(texture->isReady);
    EXPECT_EQ(core.textures[id].discards, 0u);
    context->frame++;
    TextureGetOrCreate(context, id);
    EXPECT_TRUE(texture->isReady);
    EXPECT_EQ(core.textures[id].discards, 1u);
}

TEST_F(Dx9TextureTest, FailedTextureUnbindsThePreviousOne) {
    const u32 good = core.AddTexture({16, 16}, GR_FORMAT_ARGB8888),
              bad = core.AddTexture({16, 16}, GR_FORMAT_ARGB8888);
    TextureBind(context, 1, &good, 1);
    EXPECT_TRUE(DeviceRecordGetBound().textures[0]);
    TestVerifyScope expected;
    DeviceRecordFail(1, D3DERR_OUTOFVIDEOMEMORY);
    TextureBind(context, 1, &bad, 1);
    EXPECT_FALSE(DeviceRecordGetBound().textures[0]);
}

// Per frame, at most four textures may lose a level, and one may regain one. In the end, textures must fit into the
// budget, and not change any more.
TEST_F(Dx9TextureTest, DetailFollowsTheBudgetWithoutThrashing) {
    std::vector<u32> all;
    for (u32 i = 0; i < 40; i++)
        all.push_back(
            core.AddTexture({256, 256}, GR_FORMAT_ARGB8888, 9, i < 4 ? GR_TEXTURE_NO_DETAIL_REDUCTION : 0));
    auto frame = [&](u32 used) {  // uses the last textures, which are the farthest
        const u32 first = 40 - used;
        for (u32 i = first; i < 40; i++) {
            TextureBind(context, 1, &all[i], static_cast<f32>(i));
            TextureUnbindAll(context);
        }
        u32 skips[40], losses = 0, gains = 0;
        for (u32 i = first; i < 40; i++) skips[i] = TextureGetOrCreate(context, all[i])->skippedLevels;
        const u32 bytes = context->textures.frameBytes;
        TextureEndFrame(context, 0);
        context->textures.frameBytes = 0;
        context->frame++;
        for (u32 i = first; i < 40; i++) {
            const u32 skip = TextureGetOrCreate(context, all[i])->skippedLevels;
            losses += skip > skips[i], gains += skip < skips[i];
        }
        EXPECT_LE(losses, 4u);
        EXPECT_LE(gains, 1u);
        return std::tuple(bytes, losses, gains);
    };
    context->videoMemory = 6 << 20;
    for (u32 i = 0; i < 100; i++) frame(40);
    const auto [bytes, losses, gains] = frame(40);
    EXPECT_LE(bytes, context->videoMemory);
    EXPECT_EQ(losses + gains, 0u);
    for (u32 i = 0; i < 4; i++)
        EXPECT_EQ(TextureGetOrCreate(context, all[i])->skippedLevels, 0u) << "never reduced";
    EXPECT_GT(TextureGetOrCreate(context, all[39])->skippedLevels,
              TextureGetOrCreate(context, all[5])->skippedLevels)
        << "far textures lose first";

    // With fewer textures, detail is restored after a while, the nearest textures first.
    const auto skipOf = [&](u32 i) { return TextureGetOrCreate(context, all[i])->skippedLevels; };
    ASSERT_EQ(skipOf(34), 1u);
    u32 waited = 0;
    while (waited < 1000 && !std::get<2>(frame(6))) waited++;
    EXPECT_GT(waited, 400u);
    EXPECT_EQ(skipOf(34), 0u);
    EXPECT_EQ(skipOf(39), 1u);
    for (u32 i = 0; i < 5; i++) frame(6);
    EXPECT_EQ(skipOf(39), 0u);
}

TEST_F(Dx9TextureTest, OnlyTheChangedAreaIsUploaded) {
    const u32 id = core.AddTexture({64, 32}, GR_FORMAT_ARGB8888);
    u32 written = 0;
    TextureGetOrCreate(context, id);
    core.textures[id].pixel = [&](u32 x, u32 y, u32) {
        EXPECT_TRUE(x >= 60 && x < 64 && y >= 5 && y < 7) << x << ", " << y;
        return ++written;
    };
    TextureUpdateRect(context, id, {60, 5, 100, 7});
    EXPECT_EQ(written, 8u);
    for (const GrRectu & nothing : {GrRectu{0, 0, 0, 0}, GrRectu{64, 0, 70, 32}, GrRectu{9, 9, 3, 12}})
        TextureUpdateRect(context, id, nothing);
    EXPECT_EQ(written, 8u);

    core.textures[id].pixel = [](u32, u32, u32) { return 0u; };
    DeviceRecordFail(1, D3DERR_OUTOFVIDEOMEMORY);
    EXPECT_VERIFY(TextureUpdateRect(context, id, {0, 0, 1, 1}));
    context->frame++;
    TextureGetOrCreate(context, id);
    EXPECT_EQ(core.textures[id].uploads, 2u) << "a change that the device has missed is not lost";
}

TEST_F(Dx9TextureTest, QualitySettingSkipsTheLargestLevels) {
    const u32 oneLess = 0x8;
    const struct {
        Coord2u dims;
        u32 levels, flags, skip;
    } CASES[] = {{{64, 64}, 7, 0, 2}, {{64, 64}, 7, oneLess, 1},
                 {{64, 64}, 2, 0, 1}, {{64, 64}, 7, GR_TEXTURE_NO_DETAIL_REDUCTION, 0},
                 {{4, 4}, 3, 0, 0},   {{5, 4}, 3, 0, 2}};
    for (const auto & row : CASES) {
        TextureSetMipBias(context, 0);
        const DxTexture * oldTexture =
            TextureGetOrCreate(context, core.AddTexture(row.dims, GR_FORMAT_ARGB8888, row.levels, row.flags));
        TextureSetMipBias(context, 2);
        const DxTexture * newTexture =
            TextureGetOrCreate(context, core.AddTexture(row.dims, GR_FORMAT_ARGB8888, row.levels, row.flags));
        EXPECT_EQ(oldTexture->deviceTexture->SetLOD(0), row.skip) << &row - CASES;
        EXPECT_EQ(newTexture->deviceTexture->SetLOD(0), row.skip) << &row - CASES;
    }
}

TEST_F(Dx9TextureTest, AllCubeFacesAreUploaded) {
    const u32 id = core.AddTexture({16, 16}, GR_FORMAT_ARGB8888, 5, GR_TEXTURE_PRELOAD),
              plain = core.AddTexture({16, 16}, GR_FORMAT_ARGB8888, 5);
    core.textures[id].type = core.textures[plain].type = DDI_TEXTURE_CUBE;
    EXPECT_TRUE(TextureGetOrCreate(context, id)->isReady);
    EXPECT_EQ(core.textures[id].uploads, 6u * 5);
    context->desc.caps &= ~GR_CAP_CUBE_MIPS;
    EXPECT_TRUE(TextureGetOrCreate(context, plain)->isReady);
    EXPECT_EQ(core.textures[plain].uploads, 6u) << "a device that cannot blend cube levels gets one";
    DxSurface surface;
    EXPECT_VERIFY(EXPECT_EQ(TextureGetSurface(context, id, DX_COPY_INTO, &surface), DDI_NOT_POSSIBLE));
}
