// Textures from files that are loaded late, in any order, or never. The final image must not depend on that.
#include "base/archive/file.h"
#include "base/rtl/log.h"
#include "engine/gr/core/grdevint.h"
#include "engine/gr/tex/grtex2dint.h"
#include "engine/gr/tex/grtexcubeint.h"
#include "engine/gr/tex/grtexddi.h"
#include "testlib/memops.h"
#include <deque>

static constexpr u32 SIDE = 32;
static constexpr u32 TRANSPARENT = 0x00FFFFFF;

// Gives each test an archive on a simulated disk, so that the test itself decides when a file
// appears and, with RunFrames(), how far loading gets. Errors are collected in static members for
// comparison.
class GrTextureFileTest : public testing::Test {
protected:
    GrTextureFileTest() {
        m_archive = FileOpenArchive(u"C:\\Test.dat", FILE_OPEN_READ | FILE_OPEN_WRITE);
        FileSetDefaultArchive(m_archive);
        GrTextureLimitModifications(true);
        LogAddHandler(NoteError);
    }
    // The test's own objects are gone by now, so a texture id that is still live means a handle
    // was not closed. The archive stops being the default before its handle is closed, and the
    // disk runs once more for operations that are still waiting.
    ~GrTextureFileTest() override {
        GrTextureRegisterDownloads(nullptr);
        LogRemoveHandler(NoteError);
        EXPECT_EQ(IdMgrCountLive(DDI_ID_TEXTURE), 0u);
        FileSetDefaultArchive(nullptr);
        HandleClose(m_archive);
        m_disk.Run();
    }

    static void StoreFile(u32 fileId, const TArray<u8> & content) {
        HFile file = FileOpenId(fileId, FILE_OPEN_WRITE);
        ASSERT_TRUE(FileWrite(file, content.Data(), content.Count()));
        HandleClose(file);
    }
    void RunFrames(u32 count) {  // file reads complete between two frames
        for (; count; --count) {
            m_disk.Run();
            GrTexture2dData::ResetModificationCost();
            GrTexture2dData::ProcessFrame();
            GrTextureCubeProcessFrame();
        }
    }

    static void NoteError(u32 severity, const char16_t * text) {
        if (severity == LOG_ERROR) s_lastError = text, ++s_errors;
    }

    // Static because the log handler and the download callback are functions without an object.
    // The values survive from one test to the next, so a test that counts errors must first set
    // s_errors to 0.
    static inline std::u16string s_lastError;
    static inline u32 s_errors;
    static inline bool s_isDownloading;

    MemOps m_disk;
    HArchive m_archive;
};

static std::u16string ToPath(u32 fileId) {
    char16_t path[FILE_ID_MAX_PATH];
    FileIdToPath(fileId, path);
    return path;
}

static GrTexture2dData * DataOf(HGrTexture texture) {
    return static_cast<GrTexture2dData *>(GrTextureFromHandle(texture)->Data());
}

static u32 IdOf(HGrTexture texture) { return GrTextureFromHandle(texture)->Id(); }

// Reads all mip levels like a device. Empty: files are still missing.
static std::vector<u32> ReadPixels(HGrTexture texture) {
    Coord2u dims;
    u32 levels, flags;
    DdiTextureGetDescription(IdOf(texture), &dims, &levels, &flags);
    std::vector<u32> pixels;
    if (!DataOf(texture)->IsReady()) return pixels;
    for (u32 level = 0; level < levels; ++level) {
        const Coord2u size = ImgCalcLevelDims(dims, level);
        std::vector<u32> read(size.x * size.y);
        DdiTextureBlt(IdOf(texture), read.data(), GR_FORMAT_ARGB8888, size.x * 4, level);
        // Levels are joined from largest to smallest. A 32x32 texture with six levels gives 1024 +
        // 256 + 64 + 16 + 4 + 1 = 1365 values, so comparing two results also notices a different
        // number of levels.
        pixels.insert(pixels.end(), read.begin(), read.end());
    }
    return pixels;
}

struct TestImage {
    // Owned, and freed by the destructor. A copy would free the same pixels again, so several
    // images are kept in a std::deque, where emplace_back() builds them in place and does not move
    // the others.
    ImgBits bits;
    TArray<u8> file;

    explicit TestImage(TestRandom * random, Coord2u dims = {SIDE, SIDE})
        : bits(ImgAlloc(GR_FORMAT_ARGB8888, dims, 0, nullptr)) {
        // The list of levels ends with a null pointer. Each level gets its own random pixels, not
        // a reduced copy of the one above, so a level that was generated instead of read from the
        // file shows up as a difference.
        for (u32 level = 0; bits[level]; ++level)
            random->Fill(bits[level], ImgCalcFormatLevelSize(GR_FORMAT_ARGB8888, dims, level));
        EXPECT_TRUE(GrImageEncode(&file, u"dds", bits, nullptr, GR_FORMAT_ARGB8888, dims, 0));
    }
    ~TestImage() { GrImageFree(bits); }
    // The size and level count are fixed, so this is only for images made with the default
    // dimensions.
    HGrTexture CreateTexture(u32 flags) const {
        return GrTextureCreate(bits, GR_FORMAT_ARGB8888, {SIDE, SIDE}, 6, flags);
    }
};

// Each texture from a file has a counterpart with the same pixels from the start. Both get the same modifications.
struct TexturePair {
    HGrTexture late = nullptr, early = nullptr;
    void Close() {
        if (late) HandleClose(late);
        if (early) HandleClose(early);
        *this = {};
    }
};

// Runs the change on the late texture under the limit, where it may have to wait for the file, and
// on the early one without the limit. The change is called twice, so it must not draw random
// numbers itself, or the two textures would get different modifications.
template <class F>
static void ChangeBoth(const TexturePair & textures, const F & change) {
    change(textures.late);
    GrTextureLimitModifications(false);
    change(textures.early);
    GrTextureLimitModifications(true);
}

// Of ten equally likely numbers, six lead to a blt. Blts link the textures with each other, so one
// late file can hold up the results of several.
static void ChangeAtRandom(std::vector<TexturePair> & all, TestRandom * random) {
    const u32 to = random->Below(static_cast<u32>(all.size())),
              from = random->Below(static_cast<u32>(all.size()));
    switch (random->Below(10)) {
    case 0:
        // Closing the target first would release the very handles that are to be duplicated.
        if (to == from) break;
        all[to].Close();
        all[to] = {GrTextureDuplicate(all[from].late), GrTextureDuplicate(all[from].early)};
        break;
    case 1:
        ChangeBoth(all[to],
                   [](HGrTexture t) { GrTextureAdjustColor(t, {.brightness = 0.1f, .saturation = 0.5f}); });
        break;
    case 2: ChangeBoth(all[to], [](HGrTexture t) { GrTextureUnpack(t, 1); }); break;
    case 3:
        if (random->OneIn(10)) ChangeBoth(all[to], [](HGrTexture t) { GrTextureRemoveLevel(t, true); });
        break;
    default:
        if (to == from) break;
        const Coord2u destPosition = {random->Below(12), random->Below(12)};
        // The first two values are at most 5 and the last two at least 7, so the rectangle is
        // never empty. Position, rectangle and flags are drawn once, before the two blts, so that
        // both use the same ones.
        const GrRectu rect = {random->Below(6), random->Below(6), 7 + random->Below(9), 7 + random->Below(9)};
        const u32 flags = random->OneIn(2) ? GR_BLT_ALPHA_BLEND : 0;
        // ChangeBoth() passes a single handle, but a blt needs its source from the same side as
        // its target: late from late, early from early. The source may itself still be waiting for
        // its file.
        GrTextureBltRect(all[to].late, destPosition, all[from].late, rect, 0, flags);
        GrTextureLimitModifications(false);
        GrTextureBltRect(all[to].early, destPosition, all[from].early, rect, 0, flags);
        GrTextureLimitModifications(true);
    }
}

TEST_F(GrTextureFileTest, LateFilesGiveTheSameResult) {
    static constexpr u32 FLAGS = GR_TEXTURE_ENABLE_MODIFICATION;
    TestRandom random;
    // File ids move on by 8 in each round (1 to 8, then 9 to 16), so that a new round does not
    // find files of an earlier one.
    for (u32 round = 0, fileId = 1; round < 40; ++round, fileId += 8) {
        std::deque<TestImage> images;
        for (u32 i = 0; i < 8; ++i) images.emplace_back(&random);
        const auto open = [&](u32 index) {
            return TexturePair{GrTextureCreateFromFile(ToPath(fileId + index).c_str(), FLAGS),
                               images[index].CreateTexture(FLAGS)};
        };
        std::vector<TexturePair> all;
        for (u32 i = 0; i < 8; ++i) all.push_back(open(i));
        // Opened without modifications from the same file as the first pair. Changes to other
        // textures of that file must not show in it, which is checked after the loop.
        HGrTexture untouched = GrTextureCreateFromFile(ToPath(fileId).c_str());
        // One bit per file that is not stored yet. The loop goes on until all are stored, and for
        // at least 100 steps. A given file is stored in about one of 12 * 8 = 96 steps.
        u32 missing = 0xFF;
        for (u32 step = 0; missing || step < 100; ++step) {
            ChangeAtRandom(all, &random);
            const u32 pick = random.Below(8);
            if (random.OneIn(15)) {  // another texture from the same file, perhaps while it is loading
                all[pick].Close();
                all[pick] = open(random.Below(8));
            }
            if (random.OneIn(12) && missing >> pick & 1) {
                StoreFile(fileId + pick, images[pick].file);
                missing &= ~(1u << pick);
            }
            // Between 0 and 11 frames, so that changes can fall before as well as after the next
            // attempt to open a file, which comes ten frames later.
            if (random.OneIn(3)) RunFrames(random.Below(12));
            if (random.OneIn(8)) {
                const std::vector<u32> pixels = ReadPixels(all[pick].late);
                if (!pixels.empty()) ASSERT_EQ(pixels, ReadPixels(all[pick].early)) << round << ' ' << step;
            }
        }
        RunFrames(30);
        for (u32 i = 0; i < 8; ++i) {
            while (ReadPixels(all[i].late).empty()) RunFrames(1);  // the last file is still being read
            ASSERT_EQ(ReadPixels(all[i].late), ReadPixels(all[i].early)) << round << ' ' << i;
        }
        HGrTexture original = images[0].CreateTexture(0);
        EXPECT_EQ(ReadPixels(untouched), ReadPixels(original));
        HandleClose(original);
        HandleClose(untouched);
        for (TexturePair & textures : all) textures.Close();
    }
}

// Files are tried again after ten frames. After a large file, no other one is decoded in the same frame.
TEST_F(GrTextureFileTest, DecodingIsSpreadOverFrames) {
    TestRandom random;
    const TestImage large(&random, {128, 128});
    for (const char16_t * path : {u"c:\\a", u"c:\\b"})
        m_disk.File(path).SetContent(large.file.Data(), large.file.Count());
    const HGrTexture textures[] = {GrTextureCreateFromFile(u"C:\\a"), GrTextureCreateFromFile(u"C:\\b")};
    // In frames 1 to 9 neither texture is ready, in frame 10 only the first one is, and in frame
    // 11 both are. If both were decoded in the same frame, the second check would fail at frame
    // 10.
    for (u32 frame = 1; frame <= 11; ++frame) {
        RunFrames(1);
        EXPECT_EQ(DataOf(textures[0])->IsReady(), frame >= 10);
        EXPECT_EQ(DataOf(textures[1])->IsReady(), frame >= 11);
    }
    for (HGrTexture texture : textures) HandleClose(texture);
}

// Once a device has all pixels, the core may discard them. When they are needed again, they are loaded from the file.
TEST_F(GrTextureFileTest, DiscardedPixelsAreReloaded) {
    TestRandom random;
    const TestImage image(&random);
    StoreFile(1, image.file);
    HGrTexture original = image.CreateTexture(0);
    HGrTexture texture = GrTextureCreateFromFile(ToPath(1).c_str());
    HGrTexture copy = GrTextureCreateBlank(GR_FORMAT_ARGB8888, {SIDE, SIDE}, 0, 0);
    u32 levels, flags;
    Coord2u dims;
    // Waits until the texture has its pixels, then drops them from memory. While the file is
    // loading, ReadPixels() returns an empty vector, which never equals the original, so the loop
    // goes on.
    const auto discard = [&] {
        while (ReadPixels(texture) != ReadPixels(original)) RunFrames(1);
        DdiTextureDiscardBits(IdOf(texture));
        EXPECT_EQ(DataOf(texture)->Bits(), nullptr);
    };
    discard();
    GrTextureBlt(copy, {0, 0}, texture, 0);
    while (ReadPixels(copy) != ReadPixels(original)) RunFrames(1);
    discard();
    HGrTexture grey = GrTextureCreateFromFile(ToPath(1).c_str(), GR_TEXTURE_ENABLE_MODIFICATION);
    GrTextureAdjustColor(grey, {.saturation = 0});
    DdiTextureGetDescription(IdOf(grey), &dims, &levels, &flags);
    EXPECT_EQ(dims, (Coord2u{SIDE, SIDE})) << "what is on the screen changes, and is not gone meanwhile";
    // Opening the same file with this other flag gives the same texture, so the flag takes effect
    // on the shared one. Its discarded pixels are read again and then stay in memory.
    HGrTexture kept = GrTextureCreateFromFile(ToPath(1).c_str(), GR_TEXTURE_BLIT_SOURCE);
    EXPECT_EQ(IdOf(kept), IdOf(texture));
    while (ReadPixels(kept) != ReadPixels(original)) RunFrames(1);
    DdiTextureGetDescription(IdOf(kept), &dims, &levels, &flags);
    EXPECT_FALSE(flags & DDI_TEXTURE_TRANSFER_DEVICE);  // pixels are now kept in memory
    for (HGrTexture each : {original, texture, copy, grey, kept}) HandleClose(each);
}

// The file and the texture have fewer mip levels than possible. Removing the largest one keeps the others unchanged.
TEST_F(GrTextureFileTest, LargestLevelIsRemoved) {
    static constexpr u32 FLAGS = GR_TEXTURE_ENABLE_MODIFICATION | GR_TEXTURE_FORCE_MIP_LEVELS;
    TestRandom random;
    const TestImage image(&random);
    TArray<u8> file;
    ASSERT_TRUE(GrImageEncode(&file, u"dds", image.bits, nullptr, GR_FORMAT_ARGB8888, {SIDE, SIDE}, 3));
    StoreFile(1, file);
    HGrTexture texture = GrTextureCreateFromFile(ToPath(1).c_str(), FLAGS);
    GrTextureRemoveLevel(texture, true);
    while (!DataOf(texture)->IsReady()) RunFrames(1);
    const std::vector<u32> pixels = ReadPixels(texture);
    // 16x16 and 8x8 remain, 256 + 64 = 320 pixels. This has to be an ASSERT because the
    // comparisons below read at these offsets.
    ASSERT_EQ(pixels.size(), 16u * 16 + 8 * 8);
    EXPECT_EQ(memcmp(&pixels[0], image.bits[1], 16 * 16 * 4), 0);
    EXPECT_EQ(memcmp(&pixels[16 * 16], image.bits[2], 8 * 8 * 4), 0);

    // Load the saved texture again. The last level cannot be removed.
    ASSERT_TRUE(GrTextureSave(texture, u"C:\\smaller.dds"));
    HGrTexture saved = GrTextureCreateFromFile(u"C:\\smaller.dds", FLAGS);
    while (!DataOf(saved)->IsReady()) RunFrames(1);
    EXPECT_EQ(ReadPixels(saved), pixels);
    // The first call leaves only the 8x8 level. The second is refused with an error and changes
    // nothing, so 64 pixels remain.
    for (u32 i = 0; i < 2; ++i) GrTextureRemoveLevel(texture, true);
    EXPECT_EQ(s_lastError, u"ProcessRemoveLevel(): Attempted to remove last level");
    EXPECT_EQ(ReadPixels(texture).size(), 8u * 8);
    GrTextureBltRect(saved, {0, 0}, texture, {0, 0, 4, 4}, 1, 0);
    EXPECT_EQ(s_lastError, u"ProcessBlt(): Level offset beyond available level data");
    EXPECT_EQ(ReadPixels(saved), pixels);
    HandleClose(saved);
    HandleClose(texture);
}

// If the source of a blt has only one level, the smaller levels of the target are generated.
TEST_F(GrTextureFileTest, BltFromOneLevelGeneratesTheOthers) {
    static constexpr u32 COLOR = 0xFF336699;
    // With a single colour, averaging neighbours gives the same colour again, so the generated
    // levels have one exact expected value.
    const std::vector<u32> pixels(SIDE * SIDE, COLOR);
    TArray<u8> file;
    ImgBits bits = ImgAlloc(GR_FORMAT_ARGB8888, {SIDE, SIDE}, 1, nullptr);
    std::copy(pixels.begin(), pixels.end(), reinterpret_cast<u32 *>(bits[0]));
    ASSERT_TRUE(GrImageEncode(&file, u"tga", bits, nullptr, GR_FORMAT_ARGB8888, {SIDE, SIDE}, 1));
    GrImageFree(bits);
    StoreFile(1, file);
    HGrTexture source =
        GrTextureCreateFromFile(ToPath(1).c_str(), GR_TEXTURE_NO_MIPS | GR_TEXTURE_BLIT_SOURCE);
    HGrTexture dest = GrTextureCreateBlank(GR_FORMAT_ARGB8888, {SIDE * 2, SIDE * 2}, 0, 0);
    GrTextureBlt(dest, {SIDE, SIDE}, source, 0);
    while (!DataOf(dest)->IsReady()) RunFrames(1);
    // Stops at 2x2, because the 1x1 level covers both the blank part and the coloured quarter. In
    // the 64x64 level the checks read index 0, which is blank, index 32 * 64 + 32 = 2080, the
    // first pixel of the quarter, and the last pixel. At 2x2 the latter two are the same, index 3.
    for (u32 level = 0, side = SIDE * 2; side > 1; ++level, side /= 2) {
        std::vector<u32> read(side * side);
        DdiTextureBlt(IdOf(dest), read.data(), GR_FORMAT_ARGB8888, side * 4, level);
        EXPECT_EQ(read[0], 0u);
        EXPECT_EQ(read[side / 2 * side + side / 2], COLOR) << level;
        EXPECT_EQ(read.back(), COLOR) << level;
    }
    HandleClose(dest);
    HandleClose(source);
}

// Textures are invisible until their file is downloaded. Missing files are logged, but may still arrive later.
TEST_F(GrTextureFileTest, MissingFilesAreLoggedOnce) {
    TestRandom random;
    const TestImage image(&random);
    s_isDownloading = true;
    GrTextureRegisterDownloads([] { return s_isDownloading; });
    HGrTexture original = image.CreateTexture(0), texture = GrTextureCreateFromFile(ToPath(0x12F).c_str());
    // Reads level 0 of the placeholder, 4x4 pixels with rows of 16 bytes. ReadPixels() is no use
    // here, as it returns nothing until the texture is ready.
    const auto read = [&] {
        std::vector<u32> pixels(16);
        DdiTextureBlt(IdOf(texture), pixels.data(), GR_FORMAT_ARGB8888, 16, 0);
        return pixels;
    };
    s_errors = 0;
    RunFrames(200);
    EXPECT_EQ(read(), std::vector<u32>(16, TRANSPARENT));
    EXPECT_FALSE(GrTextureHasImage(texture));
    EXPECT_EQ(s_errors, 0u);
    s_isDownloading = false;
    RunFrames(200);
    EXPECT_EQ(s_errors, 1u);
    EXPECT_EQ(s_lastError, u"Texture '0x00012f' file not found");
    EXPECT_EQ(read(), std::vector<u32>(16, TRANSPARENT));
    EXPECT_FALSE(GrTextureHasImage(texture));
    StoreFile(0x12F, image.file);
    while (!GrTextureHasImage(texture)) RunFrames(1);
    EXPECT_EQ(ReadPixels(texture), ReadPixels(original));
    HandleClose(texture);
    HandleClose(original);
}

TEST_F(GrTextureFileTest, UnusableFilesAreTransparent) {
    TestRandom random;
    const auto image = [&](Coord2u dims, const char16_t * kind) {
        TArray<u8> file;
        ImgBits bits = ImgAlloc(GR_FORMAT_ARGB8888, dims, 1, nullptr);
        random.Fill(bits[0], ImgCalcFormatLevelSize(GR_FORMAT_ARGB8888, dims));
        EXPECT_TRUE(GrImageEncode(&file, kind, bits, nullptr, GR_FORMAT_ARGB8888, dims, 1));
        GrImageFree(bits);
        return file;
    };
    StoreFile(1, image({2, 512}, u"tga"));
    StoreFile(2, image({48, 64}, u"tga"));
    StoreFile(3, image({64, 64}, u"raw"));
    StoreFile(4, image({64, 64}, u"tga"));
    // The placeholder is 4x4, so a full chain has the three levels 4, 2 and 1. Without mip levels,
    // or as a cursor, there is only one.
    const struct {
        std::u16string path;
        u32 flags;
        u32 levels;
        const char16_t * error;
    } CASES[] = {
        {u"C:\\none.tga", 0, 3, u"Texture 'C:\\none.tga' file not found"},
        {ToPath(1), GR_TEXTURE_NO_MIPS, 1, u"Texture '0x000001' dimensions too small"},
        {ToPath(2), GR_TEXTURE_ENABLE_MODIFICATION, 3, u"Texture '0x000002' dimensions not a power of two"},
        {ToPath(3), 0, 3, u"Texture '0x000003' format unrecognized"},
        {ToPath(4), GR_TEXTURE_CURSOR, 1, u"Cursor dimensions must be 32x32"},  // without any pixels
    };
    for (const auto & c : CASES) {
        HGrTexture texture = GrTextureCreateFromFile(c.path.c_str(), c.flags);
        if (c.flags & GR_TEXTURE_ENABLE_MODIFICATION) GrTextureAdjustColor(texture, {.brightness = 1});
        RunFrames(11);
        Coord2u dims;
        u32 levels, flags;
        DdiTextureGetDescription(IdOf(texture), &dims, &levels, &flags);
        EXPECT_EQ(dims, GR_PLACEHOLDER_DIMS);
        EXPECT_EQ(levels, c.levels);
        EXPECT_EQ(s_lastError, c.error);
        u32 pixels[16], bitsPerPixel;
        GrFormat format;
        EXPECT_TRUE(DdiTextureGetFormat(IdOf(texture), 0, &format, &bitsPerPixel));
        EXPECT_EQ(format, GR_PLACEHOLDER_FORMAT);
        DdiTextureBlt(IdOf(texture), pixels, GR_FORMAT_ARGB8888, 16, 0);
        EXPECT_EQ(pixels[0], TRANSPARENT);
        HandleClose(texture);
    }
}

static TArray<u8> MakeCubeFile(const std::deque<TestImage> & faces) {
    // Offsets in a dds file: a signature of 4 bytes and a header of 124 make 128, and the second
    // field of capabilities is at 112. 0xFE00 is the cube bit 0x200 together with the six face
    // bits 0xFC00.
    static constexpr u32 CAPS2 = 112, HEADER = 128, CUBE_WITH_ALL_FACES = 0xFE00;
    TArray<u8> file;
    // A cube file has one header, followed by all levels of the first face, then those of the
    // second, and so on. The header is taken from face 0, so all faces must have the same size and
    // level count.
    file.AddArray(faces[0].file.Data(), HEADER);
    for (const TestImage & face : faces) file.AddArray(face.file.Data() + HEADER, face.file.Count() - HEADER);
    MemStore(file.Data() + CAPS2, CUBE_WITH_ALL_FACES);
    return file;
}

// One generator fills all faces, so they differ and a mix-up is noticed. The deque is returned as
// a whole, without copying the images, which own their pixels.
static std::deque<TestImage> MakeCubeFaces(Coord2u dims) {
    TestRandom random;
    std::deque<TestImage> faces;
    for (u32 face = 0; face < IMG_CUBE_FACES; ++face) faces.emplace_back(&random, dims);
    return faces;
}

TEST_F(GrTextureFileTest, CubesHaveSixFaces) {
    const std::deque<TestImage> faces = MakeCubeFaces({SIDE, SIDE});
    HGrTextureCube cube = GrTextureCubeCreateFromFile(ToPath(1).c_str(), 0);
    HGrTextureCube same = GrTextureCubeCreateFromFile(ToPath(1).c_str(), 0);
    StoreFile(1, MakeCubeFile(faces));
    GrTexture * texture = HandleGetObject<GrTexture>(cube, GrTexture::ACCESS_KEY);
    EXPECT_EQ(texture, HandleGetObject<GrTexture>(same, GrTexture::ACCESS_KEY));
    while (!texture->Data()->IsReady()) RunFrames(1);
    for (u32 face = 0; face < IMG_CUBE_FACES; ++face)
        for (u32 level = 0; level < 6; ++level) {
            const Coord2u dims = ImgCalcLevelDims({SIDE, SIDE}, level);
            std::vector<u32> pixels(dims.x * dims.y);
            DdiTextureCubeBlt(texture->Id(), face, pixels.data(), GR_FORMAT_ARGB8888, dims.x * 4, level);
            EXPECT_EQ(memcmp(pixels.data(), faces[face].bits[level], pixels.size() * 4), 0) << face << level;
        }
    HandleClose(cube);
    HandleClose(same);
}

// Devices allocate square faces from the width, so a file with another height must not be used.
TEST_F(GrTextureFileTest, InvalidCubesAreTransparent) {
    StoreFile(1, MakeCubeFile(MakeCubeFaces({4, 256})));
    StoreFile(2, MakeCubeFile(MakeCubeFaces({2, 2})));
    StoreFile(3, MakeCubeFaces({SIDE, SIDE})[0].file);
    static constexpr const char16_t * ERRORS[] = {u"Cube texture '0x000001' dimensions not square",
                                                  u"Cube texture '0x000002' dimensions too small",
                                                  u"Cube texture '0x000003' format unrecognized"};
    for (u32 i = 0; i < ArrayLength(ERRORS); ++i) {
        HGrTextureCube cube = GrTextureCubeCreateFromFile(ToPath(i + 1).c_str(), 0);
        Coord2u dims;
        u32 levels, flags;
        // No frame runs in this test. The error and the placeholder are expected as soon as the
        // description has been requested.
        DdiTextureGetDescription(IdOf(cube), &dims, &levels, &flags);
        EXPECT_EQ(s_lastError, ERRORS[i]);
        ASSERT_EQ(dims, GR_PLACEHOLDER_DIMS);
        // Starts as opaque white, so the transparent value can only come from the blt, which reads
        // the last face.
        std::vector<u32> pixels(dims.x * dims.x, ~0u);
        DdiTextureCubeBlt(IdOf(cube), IMG_CUBE_FACES - 1, pixels.data(), GR_FORMAT_ARGB8888, dims.x * 4, 0);
        EXPECT_EQ(pixels[0], TRANSPARENT);
        HandleClose(cube);
    }
}
