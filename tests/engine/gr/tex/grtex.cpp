// Textures compared with simple models: queued modifications must have the same result as immediate ones, and a
// device that only gets change notifications must have the same pixels.
#include "engine/gr/core/grdevint.h"
#include "engine/gr/img/imgadj.h"
#include "engine/gr/tex/grtex2dint.h"
#include "engine/gr/tex/grtexddi.h"
#include "engine/gr/tex/grtexsheet.h"
#include "testlib/test.h"
#include <map>
#include <vector>

using Pixels = std::vector<u32>;

static constexpr u32 SIDE = 32;
static constexpr Coord2u DIMS = {SIDE, SIDE};
// Without mip levels there is only one level to compare.
static constexpr u32 FLAGS = GR_TEXTURE_ENABLE_MODIFICATION | GR_TEXTURE_NO_MIPS;

static Pixels MakeRandomPixels(TestRandom & random) {
    Pixels pixels(SIDE * SIDE);
    // Alpha is random too, so blended blits meet many different values.
    random.Fill(pixels.data(), pixels.size() * 4);
    return pixels;
}

static HGrTexture CreateTexture(Pixels & pixels, u32 flags = FLAGS) {
    u8 * levels[] = {reinterpret_cast<u8 *>(pixels.data()), nullptr};
    return GrTextureCreate(levels, GR_FORMAT_ARGB8888, DIMS, 1, flags);
}

// Names the pixels behind a handle, not the handle. Duplicates share an id until one of them is
// changed, so an id taken before a modification may no longer fit after it.
static u32 IdOf(HGrTexture texture) { return GrTextureFromHandle(texture)->Id(); }

static Pixels ReadPixels(HGrTexture texture) {  // like a device
    Coord2u dims;
    u32 levels, flags;
    DdiTextureGetDescription(IdOf(texture), &dims, &levels, &flags);
    Pixels pixels(dims.x * dims.y);
    // Reads level 0 into rows without padding. The result must include modifications that are
    // still queued, since tests compare it right after requesting them.
    DdiTextureBlt(IdOf(texture), pixels.data(), GR_FORMAT_ARGB8888, dims.x * 4, 0);
    return pixels;
}

static ImgBltDest To(u8 ** levels) { return {levels, nullptr, GR_FORMAT_ARGB8888, nullptr}; }
static ImgBltSource From(u8 ** levels) { return {levels, nullptr, GR_FORMAT_ARGB8888, nullptr}; }

TEST(GrTexture, QueuedModificationsMatchImmediateOnes) {
    TestRandom random;
    std::vector<HGrTexture> textures;
    // models[i] holds what textures[i] must contain. Both get the same changes by separate code.
    std::vector<Pixels> models;
    for (u32 i = 0; i < 12; ++i) {
        models.push_back(MakeRandomPixels(random));
        textures.push_back(CreateTexture(models.back()));
    }
    for (u32 step = 0; step < 4000; ++step) {
        const u32 to = random.Below(12), from = random.Below(12);
        u8 * toLevels[] = {reinterpret_cast<u8 *>(models[to].data()), nullptr};
        u8 * fromLevels[] = {reinterpret_cast<u8 *>(models[from].data()), nullptr};
        // The values 4 to 7 share the default case, so half of the steps are blits.
        switch (random.Below(8)) {
        case 0: {  // replaces the owner by a duplicate, so that the next change copies the pixels
            HGrTexture copy = GrTextureDuplicate(textures[from]);
            // The duplicate exists before the old handle is closed, so this also works when to
            // equals from.
            HandleClose(std::exchange(textures[to], copy));
            models[to] = models[from];
            break;
        }
        case 1:
            GrTextureAdjustColor(textures[to], {.brightness = 0.1f, .saturation = 0.5f});
            // Brightness comes before saturation, and the contrast of 1 and hue of 0 change
            // nothing. The order matters, as the matrices are combined.
            ImgColorMatrix matrix;
            ImgMatrixIdentity(&matrix);
            ImgMatrixBrightnessContrast(0.1f, 1, &matrix);
            ImgMatrixHueSaturation(0, 0.5f, 1, &matrix);
            ImgAdjustColors(toLevels, GR_FORMAT_ARGB8888, DIMS, 1, matrix);
            break;
        case 2: {
            // Switches the limit at random and starts a new frame, so that later changes are
            // partly made at once and partly queued.
            GrTextureLimitModifications(random.OneIn(2));
            GrTexture2dData::ResetModificationCost();
            GrTexture2dData::ProcessFrame();
            break;
        }
        case 3: ASSERT_EQ(ReadPixels(textures[to]), models[to]) << step; break;
        default: {
            // Leaves the switch: a texture is not copied onto itself, where source and destination
            // could overlap.
            if (to == from) break;
            const Coord2u destPosition = {random.Below(SIDE), random.Below(SIDE)};
            // Starts at 15 at most and ends between 17 and 32, so the rectangle is at least 2
            // pixels wide and high and lies inside the source.
            const GrRectu rect = {random.Below(16), random.Below(16), 17 + random.Below(16),
                                  17 + random.Below(16)};
            const u32 flags = random.OneIn(2) ? GR_BLT_ALPHA_BLEND : 0;
            GrTextureBltRect(textures[to], destPosition, textures[from], rect, 0, flags);
            // The model needs the part that fits into the destination. With x0 = 4, x1 = 20 and a
            // destination of 25, x1 becomes 32 + 4 - 25 = 11, and 7 columns fill 25 to 31.
            GrRectu clipped = rect;
            clipped.x1 = std::min(rect.x1, SIDE + rect.x0 - destPosition.x);
            clipped.y1 = std::min(rect.y1, SIDE + rect.y0 - destPosition.y);
            ImgBltRect(To(toLevels), destPosition, DIMS, From(fromLevels), clipped, DIMS, 1, flags);
        }
        }
    }
    for (u32 i = 0; i < 12; ++i) ASSERT_EQ(ReadPixels(textures[i]), models[i]);
    for (HGrTexture texture : textures) HandleClose(texture);
    // Neither a replaced texture nor the source of a queued blit may stay alive.
    EXPECT_EQ(IdMgrCountLive(DDI_ID_TEXTURE), 0u);
}

TEST(GrTexture, SharedPixelsAreCopiedOnWrite) {
    TestRandom random;
    Pixels pixels = MakeRandomPixels(random);
    HGrTexture first = CreateTexture(pixels);
    HGrTexture second = GrTextureDuplicate(first);
    // The counter also includes earlier copies, so only its growth is checked.
    const u32 copies = GrTextureGetCopyCount();
    EXPECT_EQ(IdOf(first), IdOf(second));
    GrTextureAdjustColor(second, {.brightness = 1});
    EXPECT_NE(IdOf(first), IdOf(second));
    EXPECT_EQ(GrTextureGetCopyCount(), copies + 1);
    EXPECT_EQ(ReadPixels(first), pixels);
    EXPECT_NE(ReadPixels(second), pixels);
    // By now second is the only owner of its pixels, so they are changed in place.
    GrTextureAdjustColor(second, {.brightness = 1});
    EXPECT_EQ(GrTextureGetCopyCount(), copies + 1);
    HandleClose(first);
    HandleClose(second);
}

// Up to 60 modifications per frame, in the order of their requests.
TEST(GrTexture, ModificationsAboveTheBudgetAreQueued) {
    TestRandom random;
    Pixels pixels = MakeRandomPixels(random);
    HGrTexture first = CreateTexture(pixels), second = CreateTexture(pixels);
    const auto isReady = [](HGrTexture texture) { return GrTextureFromHandle(texture)->Data()->IsReady(); };
    const auto adjust = [](HGrTexture texture, u32 times) {
        for (; times; --times) GrTextureAdjustColor(texture, {.contrast = 1.01f});
    };
    // The cost is reset first, as the queue could otherwise find the budget of the frame already
    // spent.
    const auto frame = [] {
        GrTexture2dData::ResetModificationCost();
        GrTexture2dData::ProcessFrame();
    };
    GrTextureLimitModifications(true);
    // Starts with a full budget, whatever was used before.
    frame();
    adjust(first, 60);
    EXPECT_TRUE(isReady(first));
    // 121 requests wait. The next frame makes 60 of the first 100, the one after it the remaining
    // 40 and 20 of the 21 for second, and the third the last one.
    adjust(first, 100);
    adjust(second, 21);
    frame();
    EXPECT_FALSE(isReady(first));
    frame();
    EXPECT_TRUE(isReady(first));
    EXPECT_FALSE(isReady(second));  // one modification is left
    frame();
    EXPECT_TRUE(isReady(second));
    HandleClose(first);
    HandleClose(second);
}

// A fake device that updates its copies only by commands.
static std::map<u32, Pixels> s_copies;

static DdiResult CopyingBackEnd(u32, u32 bytes, const void * records) {
    // The records lie one after another, each as long as its size says. Types that are not handled
    // here are skipped in the same way.
    for (const u8 *position = static_cast<const u8 *>(records), *end = position + bytes; position < end;) {
        const auto * command = reinterpret_cast<const GrCommand *>(position);
        if (command->type == DdiCmdFree::TYPE) {
            // An id that is used again must not find old pixels; the test then makes a new copy.
            s_copies.erase(static_cast<const DdiCmdFree *>(command)->id);
        } else if (command->type == DdiCmdTextureRect::TYPE) {
            const auto & changed = *static_cast<const DdiCmdTextureRect *>(command);
            // Throws if there is no copy, so changes may only be reported for textures that the
            // test has marked as resident.
            Pixels & copy = s_copies.at(changed.texture);
            void * levels[] = {copy.data()};
            // Fetches only the changed rectangle, to the same place in the copy. A rectangle
            // reported too small leaves old pixels, which the comparison finds.
            DdiTextureBltRect(changed.texture, levels, GR_FORMAT_ARGB8888, {changed.rect.x0, changed.rect.y0},
                              DIMS, nullptr, changed.rect, 1);
        }
        position += command->size;
    }
    return DDI_OK;
}

TEST(GrTexture, DeviceCopiesStayUpToDate) {
    // Set before the device is created, so that its commands arrive here from the start.
    DdiSetBackEnd(CopyingBackEnd);
    HGrDevice device = GrDeviceCreate(GR_INTERFACE_DX9);
    TestRandom random;
    std::vector<HGrTexture> textures;
    for (u32 i = 0; i < 6; ++i) {
        Pixels pixels = MakeRandomPixels(random);
        textures.push_back(CreateTexture(pixels));
    }
    for (u32 step = 0; step < 500; ++step) {
        for (u32 changes = random.Below(4); changes; --changes) {
            // Adds 1 to 5 and wraps, so from is never equal to to: 4 + 1 + 3 = 8 becomes 2.
            const u32 to = random.Below(6), from = (to + 1 + random.Below(5)) % 6;
            GrTextureBltRect(textures[to], {random.Below(SIDE), random.Below(SIDE)}, textures[from],
                             {0, 0, 9, 7}, 0, 0);
            if (random.OneIn(20)) GrTextureAdjustColor(textures[to], {.contrast = 1.1f});
        }
        // Dirty rectangles must become commands before the commands are sent, or the copies would
        // be compared without the latest changes.
        GrTexture2dData::FlushDirty();
        GrDeviceFlush(GrDeviceGetDefault());
        for (HGrTexture texture : textures) {
            const u32 id = IdOf(texture);
            // The first time, the whole texture is read and marked as resident. From then on only
            // commands change the copy.
            if (!s_copies.count(id)) {
                s_copies[id] = ReadPixels(texture);
                DdiIdMarkResident(GrDeviceGetDefaultId(), DDI_ID_TEXTURE, id);
            }
            ASSERT_EQ(s_copies[id], ReadPixels(texture)) << step;
        }
    }
    for (HGrTexture texture : textures) HandleClose(texture);
    HandleClose(device);
}

TEST(GrTexture, AlphaIsSampledFromRequestedLevel) {
    // A block has 4 x 4 pixels and 16 bytes, so level 0 has two blocks and level 1 has one. The
    // zeroed index bits make every pixel use the first alpha value.
    ImgBits bits = ImgAlloc(GR_FORMAT_DXT5, {8, 4}, 2, nullptr, MEM_FLAG_ZERO);
    bits[0][0] = 10;  // first alpha value of each block, used by all of its pixels
    bits[0][16] = 20;
    bits[1][0] = 30;
    HGrTexture texture = GrTextureCreate(bits, GR_FORMAT_DXT5, {8, 4}, 2,
                                         GR_TEXTURE_TRANSFER_OWNERSHIP | GR_TEXTURE_FORCE_MIP_LEVELS);
    EXPECT_EQ(GrTextureSampleAlpha(texture, {0.1f, 0.5f}, 0), 10u);
    // A coordinate of 1 means the last pixel and does not wrap to the first block, which would
    // give 10.
    EXPECT_EQ(GrTextureSampleAlpha(texture, {1, 1}, 0), 20u);
    EXPECT_EQ(GrTextureSampleAlpha(texture, {1, 1}, 9), 30u);  // clamped to the last level
    HandleClose(texture);
}

TEST(GrTexture, SubstituteFormats) {
    static const struct {
        GrFormat format;
        std::vector<u32> candidates;
    } CASES[] = {
        {GR_FORMAT_DXT1, {GR_FORMAT_DXT3, GR_FORMAT_ARGB1555, GR_FORMAT_ARGB4444, GR_FORMAT_ARGB8888}},
        {GR_FORMAT_RGB888,
         {GR_FORMAT_ARGB8888, GR_FORMAT_RGB565, GR_FORMAT_RGB555, GR_FORMAT_ARGB1555, GR_FORMAT_ARGB4444}},
        {GR_FORMAT_L8,
         {GR_FORMAT_AL88, GR_FORMAT_RGB565, GR_FORMAT_RGB555, GR_FORMAT_ARGB1555, GR_FORMAT_ARGB4444,
          GR_FORMAT_RGB888, GR_FORMAT_XRGB8888, GR_FORMAT_ARGB8888}},
        {GR_FORMAT_VU88, {}},
    };
    for (const auto & c : CASES) {
        std::vector<u32> found;
        // Candidates are numbered from 1, and GR_FORMATS marks the end. The comparison includes
        // their order.
        for (u32 n = 1; GrTextureCandidateFormat(c.format, n) != GR_FORMATS; ++n)
            found.push_back(GrTextureCandidateFormat(c.format, n));
        EXPECT_EQ(found, c.candidates) << c.format;
    }
}

TEST(GrTextureSheet, RectanglesNeverOverlapAndAreMergedWhenFree) {
    GrRectangleSheet sheet({256, 256});
    std::vector<GrRectangleSheet::Node *> held;
    // A map of the sheet with 1 for texels in use, kept independently of its nodes.
    std::vector<u8> texels(256 * 256);
    TestRandom random;
    u32 taken = 0;
    const auto fill = [&](const GrRectu & rect, u8 from, u8 to) {
        for (u32 y = rect.y0; y < rect.y1; ++y)
            for (u32 x = rect.x0; x < rect.x1; ++x) {
                // Finds an overlap when a rectangle is taken and a changed rectangle when it is
                // freed. A failure leaves only the lambda, not the test.
                ASSERT_EQ(texels[y * 256 + x], from);
                texels[y * 256 + x] = to;
            }
        // Freeing relies on unsigned wrapping: adding 0 - 50 lowers taken by 50.
        taken +=
            to ? (rect.x1 - rect.x0) * (rect.y1 - rect.y0) : 0u - (rect.x1 - rect.x0) * (rect.y1 - rect.y0);
    };
    for (u32 step = 0; step < 100000; ++step) {
        if (random.OneIn(2)) {
            const Coord2u dims = {1 + random.Below(40), 1 + random.Below(40)};
            // Asked before Alloc, since the answer must predict whether this very call succeeds.
            const bool fits = sheet.CanFit(dims);
            auto * node = sheet.Alloc(dims);
            ASSERT_EQ(fits, node != nullptr);
            if (!node) continue;
            fill(node->rect, 0, 1);
            held.push_back(node);
        } else if (!held.empty()) {
            // Moves a random node to the end, where it can be removed cheaply. The rectangle is
            // read before Free, while the node is still held.
            std::swap(held[random.Below(static_cast<u32>(held.size()))], held.back());
            fill(held.back()->rect, 1, 0);
            sheet.Free(held.back());
            held.pop_back();
        }
        ASSERT_EQ(sheet.FreeTexels(), 256 * 256 - taken);
    }
    for (auto * node : held) sheet.Free(node);
    EXPECT_TRUE(sheet.IsEmpty());
}

// Lines of text have few different heights, so they must form rows without gaps.
TEST(GrTextureSheet, EqualHeightsFormFullRows) {
    GrRectangleSheet sheet({256, 256});
    // In the order of the requests. Widths 128, 64 and 64 fill the row of height 24, although
    // other heights come between them; 256 fills the next row, and 100 and 156 the last. The
    // heights 24, 100 and 132 add up to 256, so nothing is left.
    static constexpr GrRectu RECTS[] = {{0, 0, 128, 24},    {0, 24, 256, 124}, {128, 0, 192, 24},
                                        {0, 124, 100, 256}, {192, 0, 256, 24}, {100, 124, 256, 256}};
    for (const GrRectu & expected : RECTS) {
        const auto * node = sheet.Alloc({expected.x1 - expected.x0, expected.y1 - expected.y0});
        ASSERT_TRUE(node);
        EXPECT_EQ(node->rect, expected);
    }
    EXPECT_EQ(sheet.FreeTexels(), 0u);
}

TEST(GrTextureSheet, RectanglesOutliveTheirSheet) {
    HGrTextureSheet sheet = GrTextureSheetCreate({256, 256});
    // Four squares of 128 fill the sheet completely.
    HGrTexture parts[4];
    GrRectu rect;
    for (HGrTexture & part : parts) part = GrTextureSheetAlloc(sheet, {128, 128}, &rect);
    EXPECT_TRUE(GrTextureSheetIsFull(sheet));
    // This handle is separate from those of the parts and must be closed too. The parts have the
    // same id because they share one texture.
    HGrTexture sheetTexture = GrTextureSheetGetTexture(sheet);
    EXPECT_EQ(IdOf(sheetTexture), IdOf(parts[3]));
    HandleClose(sheetTexture);
    EXPECT_EQ(GrTextureSheetAlloc(sheet, {1, 1}, &rect), nullptr);
    // Closing a part gives its rectangle back to the sheet.
    HandleClose(parts[0]);
    EXPECT_TRUE(GrTextureSheetCanFit(sheet, {128, 128}));
    // Three parts are still open here. They must keep the texture alive, and the last of them must
    // release it.
    HandleClose(sheet);
    for (u32 i = 1; i < 4; ++i) HandleClose(parts[i]);
    EXPECT_EQ(IdMgrCountLive(DDI_ID_TEXTURE), 0u);
}
