/*
 * Creates materials from lists of layers, from explicit passes, from programs and from file
 * images, and compares what is derived from them: shader flags, sort order, stages and loaded
 * state. Expected results mostly stand in tables, whose loops create a material, read it back
 * through GrMaterialFromHandle or DdiShaderGetPass, and close it. The TEST bodies declare FakeDdi
 * before Textures, so that the texture handles are closed while FakeDdi still exists. File images
 * are built in memory by MakeMaterialFile, and faulty ones are made by changing single bytes or
 * entries.
 */
#include "engine/gr/mat/grmat.h"
#include "base/archive/file.h"
#include "engine/gr/core/grperf.h"
#include "engine/gr/mat/grmatfile.h"
#include "engine/gr/model/grmodelint.h"
#include "engine/gr/view/grtrans.h"
#include "testlib/fakeddi.h"
#include "testlib/faketexture.h"
#include "testlib/fuzz.h"
#include "testlib/logcapture.h"
#include "testlib/memops.h"
#include <array>

// Owns eight texture handles, of which only the last is a cube map. The destructor closes them, so
// pass it by reference: a copy would close the same handles twice.
struct Textures {
    HGrTexture all[8];
    Textures() {
        for (u32 i = 0; i < 8; ++i) all[i] = FakeTextureCreate(i == 7 ? DDI_TEXTURE_CUBE : DDI_TEXTURE_2D);
    }
    ~Textures() {
        for (HGrTexture texture : all) HandleClose(texture);
    }
};

// Layer i takes textures.all[i], so at most eight numbers may be given. Flags are either empty,
// which passes null, or need one entry for each layer. The caller closes the returned handle.
static HGrMaterial CreateLayered(const Textures & textures, const std::vector<u32> & numbers,
                                 const std::vector<u32> & flags = {}, u32 materialFlags = 0,
                                 u32 sortOrder = 0) {
    std::vector<GrTexOp> ops;
    for (const u32 op : numbers) ops.push_back(static_cast<GrTexOp>(op));
    return GrMaterialCreate(static_cast<u32>(ops.size()), textures.all, ops.data(),
                            flags.empty() ? nullptr : flags.data(), nullptr, nullptr, materialFlags,
                            sortOrder);
}

TEST(GrMaterials, MaterialFlagsSetShaderFlagsAndSortOrder) {
    static constexpr u32 TRANSLUCENT = GR_SHADER_TRANSLUCENT, ORDERED = GR_SHADER_ORDERED,
                         BLENDS = GR_SHADER_BLENDS_BUFFER;
    struct Case {
        std::vector<u32> ops, flags;
        // The expected shaderFlags leave out the cull flag, which the loop adds.
        u32 materialFlags, sortOrder, shaderFlags, finalSortOrder;
    };
    // A sort order of 0 becomes 2 for opaque and 11 for translucent rows. A request from the wrong
    // group is moved: 7 on an opaque material gives 2, and 2 on a translucent one gives 11.
    // Requests of 1, 13 and 16 are kept.
    const Case cases[] = {
        {{0}, {}, 0, 0, 0, 2},
        {{7}, {}, 0, 0, TRANSLUCENT | ORDERED | BLENDS, 11},
        {{7}, {GR_TEXFLAG_HARD_ALPHA}, 0, 0, BLENDS, 2},
        {{3, 3, 3}, {}, 0, 0, TRANSLUCENT | BLENDS, 11},
        {{3, 13}, {}, 0, 0, TRANSLUCENT | ORDERED | BLENDS, 11},
        {{13}, {}, 0, 2, TRANSLUCENT | BLENDS, 11},  // opaque sort group for a translucent material
        {{13}, {}, 0, 16, TRANSLUCENT | BLENDS, 16},
        {{0}, {}, 0, 7, 0, 2},
        {{0}, {}, 0, 13, 0, 13},
        {{0}, {}, 0, 1, GR_SHADER_SORT_FIRST, 1},
        {{7, 0, 13}, {}, 0, 0, 0, 2},  // layer 0 is hidden by layer 1
        {{0}, {}, GR_MATERIAL_STENCIL_DECR, 0, GR_SHADER_STENCIL_DECR, 13},
    };
    FakeDdi ddi;
    Textures textures;
    for (const Case & each : cases) {
        HGrMaterial handle =
            CreateLayered(textures, each.ops, each.flags, each.materialFlags, each.sortOrder);
        const GrMaterial * material = GrMaterialFromHandle(handle);
        // Materials that decrement the stencil cull the opposite winding, so the expected cull
        // flag follows from the request instead of being repeated in each row.
        const u32 cull =
            each.materialFlags & GR_MATERIAL_STENCIL_DECR ? GR_SHADER_CULL_CW : GR_SHADER_CULL_CCW;
        EXPECT_EQ(material->Shader().Flags(), each.shaderFlags | cull)
            << each.ops[0] << ' ' << each.sortOrder;
        EXPECT_EQ(material->SortOrder(), each.finalSortOrder) << each.ops[0] << ' ' << each.sortOrder;
        HandleClose(handle);
    }
    // The table shows that 16 is still accepted, so 17 tests the first value above it.
    EXPECT_VERIFY(EXPECT_EQ(CreateLayered(textures, {GR_TEXOP_LOAD}, {}, 0, 17), nullptr));
    // Invalid requests are reported, and replaced by the closest valid ones.
    EXPECT_VERIFY(HandleClose(CreateLayered(textures, {GR_TEXOP_LOAD, GR_TEXOP_KEEP})));
    // Unlike KEEP in a later layer, a number that is not below GR_TEXOPS has no replacement, and
    // the result is null.
    EXPECT_VERIFY(EXPECT_EQ(CreateLayered(textures, {GR_TEXOP_LOAD, GR_TEXOPS}), nullptr));
}

// Reads pass 0 of the material's shader. The count goes in as the capacity of the stage array and
// comes back as the number of records, so it must be set before each call.
static GrStageDef GetFirstStage(HGrMaterial material) {
    GrStageDef stages[7];
    u32 count = ArrayLength(stages), flags;
    bool last;
    EXPECT_TRUE(
        DdiShaderGetPass(GrMaterialFromHandle(material)->Shader().Id(), 0, &count, stages, &flags, &last));
    return stages[0];
}

// Icons select their cell of a texture sheet by transform 0, without passing an index.
TEST(GrMaterials, LayersUseDefaultTransform) {
    FakeDdi ddi;
    Textures textures;
    // The value 4 is the index of the fifth transform, which makes the expected range 5.
    const i32 fifth = 4, absurd = 0x7FFFFFFF;
    struct Case {
        u32 flags;
        const i32 * given;
        i32 transform;
        u32 range;
    };
    // The range is the highest transform index plus one: index 4 gives 5, and the default index 0
    // gives 1. Without the flag the given index is ignored, leaving -1 and range 0. The largest
    // i32 stays in the stage as it is, but the range stops at GR_MAX_TEX_TRANSFORMS, where adding
    // one to the index would overflow.
    const Case cases[] = {{GR_TEXFLAG_TRANSFORM, nullptr, 0, 1},
                          {GR_TEXFLAG_TRANSFORM, &fifth, 4, 5},
                          {0, &fifth, -1, 0},
                          {GR_TEXFLAG_TRANSFORM, &absurd, absurd, GR_MAX_TEX_TRANSFORMS}};
    const GrTexOp load = GR_TEXOP_LOAD;
    // This one value serves as the program's code, as the number of layers in the pass and as the
    // layer's argument.
    const u32 one = 1;
    const HGrMaterialProgram program =
        GrMaterialProgramCreate(GR_PROGRAM_PIXEL, sizeof(one), &one, 0, nullptr);
    for (const Case & each : cases) {
        // The same layer is requested in three ways, which must all resolve its transform alike.
        const HGrMaterial kinds[] = {
            GrMaterialCreate(1, textures.all, &load, &each.flags, nullptr, each.given, 0, 0),
            GrMaterialCreateMultipass(
                {1, &load, &one, 1, &one, textures.all, &load, &load, &each.flags, nullptr, each.given}, 0,
                0),
            GrMaterialCreateFromProgram(
                {1, &program, nullptr, &one, textures.all, &each.flags, nullptr, each.given, &load}, 0, 0)};
        for (const HGrMaterial material : kinds) {
            EXPECT_EQ(GetFirstStage(material).texTransform, each.transform);
            EXPECT_EQ(GrMaterialFromHandle(material)->Shader().TexTransformRange(), each.range);
            HandleClose(material);
        }
    }
    HandleClose(program);
}

TEST(GrMaterials, TranslucencyFollowsFromPasses) {
    // These sets are nested: ORDERED contains TRANSLUCENT, which contains BLENDS. In the first
    // test the same names stand for single flags.
    static constexpr u32 BLENDS = GR_SHADER_BLENDS_BUFFER, TRANSLUCENT = BLENDS | GR_SHADER_TRANSLUCENT,
                         ORDERED = TRANSLUCENT | GR_SHADER_ORDERED;
    struct Case {
        GrTexOp bufferOps[2];
        u32 texFlags, expected;
    };
    // A LOAD in either pass overwrites the frame buffer, so the material counts as opaque even if
    // an ADD comes first. Two ADD passes give the same sum in either order and need no sorting
    // among themselves, but ADD with MODULATE does. Hard alpha turns blending by alpha from
    // ORDERED into BLENDS alone.
    static constexpr Case cases[] = {
        {{GR_TEXOP_LOAD, GR_TEXOP_ADD}, 0, 0},
        {{GR_TEXOP_ADD, GR_TEXOP_LOAD}, 0, 0},
        {{GR_TEXOP_ADD, GR_TEXOP_ADD}, 0, TRANSLUCENT},
        {{GR_TEXOP_ADD, GR_TEXOP_MODULATE}, 0, ORDERED},
        {{GR_TEXOP_LOAD_IF_ALPHA, GR_TEXOP_KEEP}, 0, BLENDS},
        {{GR_TEXOP_BLEND_ALPHA, GR_TEXOP_BLEND_ALPHA}, 0, ORDERED},
        {{GR_TEXOP_BLEND_ALPHA, GR_TEXOP_BLEND_ALPHA}, GR_TEXFLAG_HARD_ALPHA, BLENDS},
    };
    FakeDdi ddi;
    Textures textures;
    for (const Case & each : cases) {
        // Both passes load one plain layer, so that only the buffer operations and the texture
        // flags decide the result. The array of ones gives both the layers per pass and the
        // arguments.
        const GrTexOp loads[] = {GR_TEXOP_LOAD, GR_TEXOP_LOAD};
        const u32 ones[] = {1, 1}, flags[] = {each.texFlags, each.texFlags};
        const HGrMaterial handle = GrMaterialCreateMultipass(
            {2, each.bufferOps, ones, 2, ones, textures.all, loads, loads, flags, nullptr, nullptr}, 0, 0);
        EXPECT_EQ(GrMaterialFromHandle(handle)->Shader().Flags(), each.expected | GR_SHADER_CULL_CCW)
            << &each - cases;
        HandleClose(handle);
    }
}

// Equal requests always return the same object, in any order of creation and destruction. At the end, none is left.
TEST(GrMaterials, EqualRequestsShareOneObject) {
    FakeDdi ddi;
    TestRandom random;
    {
        // The textures are closed at the end of this scope, before live ids are counted.
        Textures textures;
        // The map holds the one object expected for each request, while the vector holds every
        // open handle, with several entries for a request that was repeated.
        std::map<std::vector<u32>, GrMaterial *> known;
        std::vector<std::pair<std::vector<u32>, HGrMaterial>> open;
        for (u32 i = 0; i < 20000; ++i) {
            if (!open.empty() && random.OneIn(2)) {
                const u32 index = random.Below(static_cast<u32>(open.size()));
                HandleClose(open[index].second);
                // The key is copied because the erase below destroys the entry that holds it.
                const auto key = open[index].first;
                open.erase(open.begin() + index);
                // Once the last handle of a request is closed, a later equal request may get a new
                // object at another address, so the old pointer must be forgotten.
                if (std::none_of(open.begin(), open.end(),
                                 [&](const auto & other) { return other.first == key; }))
                    known.erase(key);
                continue;
            }
            // Four operations, two flag values, two material flags and three kinds make only 48
            // different requests, so repeats are frequent in 20000 steps.
            const auto op = static_cast<GrTexOp>(random.Below(4) + GR_TEXOP_ADD);
            const std::vector<u32> ops = {0, op}, flags = {0, random.OneIn(2) ? 0u : 0x9u};
            const u32 materialFlags = random.OneIn(2) ? GR_MATERIAL_NO_FOG : 0, kind = random.Below(3);
            HGrMaterial handle;
            std::vector<u32> key = {kind, op, flags[1], materialFlags};
            if (kind == 0) {
                handle = CreateLayered(textures, ops, flags, materialFlags);
            } else {
                // Kinds 1 and 2 differ only in their first texture, through textures.all + kind,
                // and must therefore not share an object.
                const GrTexOp buffer = GR_TEXOP_LOAD, alphaOps[] = {GR_TEXOP_KEEP, GR_TEXOP_KEEP};
                const u32 count = 2, args[] = {1, 1};
                const i32 sets[] = {0, 0};
                const GrTexOp colorOps[] = {GR_TEXOP_LOAD, op};
                GrMaterialPasses passes = {
                    1,        &buffer,  &count,       2,    args,   textures.all + kind,
                    colorOps, alphaOps, flags.data(), sets, nullptr};
                handle = GrMaterialCreateMultipass(passes, materialFlags, 0);
            }
            ASSERT_NE(handle, nullptr);
            GrMaterial * material = GrMaterialFromHandle(handle);
            // If the key is already known, emplace leaves the old entry in place, so the
            // comparison below is with the object from the earlier request.
            const auto found = known.emplace(key, material);
            ASSERT_EQ(found.first->second, material) << i;
            open.emplace_back(key, handle);
        }
        for (const auto & each : open) HandleClose(each.second);
    }
    for (u32 type = 0; type < DDI_IDS; ++type) EXPECT_EQ(IdMgrCountLive(type), 0u) << type;
}

TEST(GrMaterials, MultipassAndShaders) {
    FakeDdi ddi;
    Textures textures;
    // Invalid textures are ignored. The buffer operation is replaced by its form for the frame buffer.
    const HGrTexture texture[] = {textures.all[0], nullptr, textures.all[7]};
    const GrTexOp buffer[] = {GR_TEXOP_BLEND_INV_ALPHA_REV, GR_TEXOP_ADD},
                  ops[] = {GR_TEXOP_LOAD, GR_TEXOP_MODULATE, GR_TEXOP_LOAD},
                  alpha[] = {GR_TEXOP_LOAD, GR_TEXOP_KEEP, GR_TEXOP_KEEP};
    // Pass 0 takes layers 0 and 1, and pass 1 takes layer 2, as counts are used up in order.
    const u32 counts[] = {2, 1}, args[] = {0x1, 0x10, 0x1};
    HGrMaterial handle = GrMaterialCreateMultipass(
        {2, buffer, counts, 3, args, texture, ops, alpha, nullptr, nullptr, nullptr}, 0, 0);
    GrMaterial * material = GrMaterialFromHandle(handle);
    // The null texture gets no place in the collage, so the cube map moves from index 2 to index
    // 1, and its bit in the mask is 1 << 1 = 2.
    EXPECT_EQ(material->Collage().GetTextureIds().Count(), 2u);
    EXPECT_EQ(material->Collage().CubeMask(), 2u);
    EXPECT_TRUE(material->Shader().Flags() & GR_SHADER_LIT);
    // One capacity for each pass, indexed by the pass number. A call replaces its entry by the
    // number of records written.
    u32 count[2] = {7, 7}, flags;
    GrStageDef stages[8];
    bool last;
    ASSERT_TRUE(DdiShaderGetPass(material->Shader().Id(), 0, count, stages, &flags, &last));
    // Two layers and the closing record for the buffer operation make three.
    EXPECT_EQ(count[0], 3u);
    EXPECT_FALSE(last);
    EXPECT_EQ(stages[1].slot, GR_STAGE_NO_TEXTURE);
    EXPECT_EQ(stages[2].colorOp, u32{GR_TEXOP_BLEND_ALPHA});
    ASSERT_TRUE(DdiShaderGetPass(material->Shader().Id(), 1, count, stages, &flags, &last));
    // The third layer refers to slot 1, its place in the collage after the null texture was
    // dropped.
    EXPECT_EQ(stages[0].slot, 1);
    EXPECT_TRUE(last);
    // Pass 0 needs three records, so the call fails. It still fills in a pass and sets last, which
    // lets loops that run until last come to an end.
    count[0] = 2;  // too small: returns the plain pass
    EXPECT_FALSE(DdiShaderGetPass(material->Shader().Id(), 0, count, stages, &flags, &last));
    EXPECT_EQ(stages[0].args, GR_STAGE_VERTEX_COLOR);
    EXPECT_TRUE(last);
    HandleClose(handle);

    // Programs with different constants are different objects.
    const u32 code[] = {0xFFFF0101, 0x0000FFFF};
    const char * const names[2][1] = {{"grFogColor"}, {"grCamera"}};
    // The first two requests are equal and share one program, which leaves two pixel programs and
    // one vertex program alive. Each of the four handles must still be closed.
    HGrMaterialProgram programs[] = {GrMaterialProgramCreate(GR_PROGRAM_PIXEL, 8, code, 1, names[0]),
                                     GrMaterialProgramCreate(GR_PROGRAM_PIXEL, 8, code, 1, names[0]),
                                     GrMaterialProgramCreate(GR_PROGRAM_PIXEL, 8, code, 1, names[1]),
                                     GrMaterialProgramCreate(GR_PROGRAM_VERTEX, 8, code, 0, nullptr)};
    EXPECT_EQ(IdMgrCountLive(DDI_ID_PIXEL_PROGRAM), 2u);
    EXPECT_EQ(IdMgrCountLive(DDI_ID_VERTEX_PROGRAM), 1u);
    const u32 one = 1;
    const GrTexOp blend = GR_TEXOP_BLEND_ALPHA;
    handle = GrMaterialCreateFromProgram(
        {1, programs, programs + 3, &one, texture, nullptr, nullptr, nullptr, &blend}, 0, 0);
    // The flags are read again for the comparison with the lit material, so handle must stay open
    // until then.
    const GrMaterialShader & shader = GrMaterialFromHandle(handle)->Shader();
    EXPECT_EQ(shader.Flags(), GR_SHADER_PROGRAM | GR_SHADER_VERTEX_PROGRAM | GR_SHADER_TRANSLUCENT |
                                  GR_SHADER_ORDERED | GR_SHADER_CULL_CCW);
    // The capacity was lowered to 2 above and must be restored.
    count[0] = 7;
    ASSERT_TRUE(DdiShaderGetPass(shader.Id(), 0, count, stages, &flags, &last));
    DdiProgram program;
    // The record after the single layer carries the pixel program.
    ASSERT_TRUE(ddi.callbacks == nullptr && DdiPixelProgramGet(stages[1].pixelProgram, &program));
    EXPECT_STREQ(program.constants[0], "grFogColor");
    // Whether a program reads lights is only known from the request.
    HGrMaterial lit = GrMaterialCreateFromProgram(
        {1, programs, programs + 3, &one, texture, nullptr, nullptr, nullptr, &blend},
        GR_MATERIAL_PROGRAM_LIT, 0);
    EXPECT_EQ(GrMaterialFromHandle(lit)->Shader().Flags(), shader.Flags() | GR_SHADER_LIT);
    HandleClose(lit);
    HandleClose(handle);
    for (HGrMaterialProgram each : programs) HandleClose(each);

    const u32 index = GrMaterialConstantRegister("waves", 4);
    EXPECT_EQ(GrMaterialConstantGetIndex("waves"), index);
    EXPECT_STREQ(GrMaterialConstantGetName(index), "waves");
    // An unknown index gives an empty string and not null, which EXPECT_STREQ tells apart.
    EXPECT_STREQ(GrMaterialConstantGetName(~0u), "");
}

// --- Material files -------------------------------------------------------------------------------

template <class T>
static void Append(std::vector<u8> & out, const T & value) {
    // Copies the value in the byte order of the host. On a little-endian machine 0x54414D59
    // becomes 59 4D 41 54, which reads "YMAT". Types with padding would put undefined bytes into
    // the image.
    const u8 * bytes = reinterpret_cast<const u8 *>(&value);
    out.insert(out.end(), bytes, bytes + sizeof(T));
}

// Builds a header of 8 bytes, a GRMT chunk whose body starts at byte 16, and a GRSN chunk with its
// count at byte 48, five offsets from byte 52 and the layer data from byte 72. Tests change bytes
// by these positions, so a change to the layout must be carried over to them.
static std::vector<u8> MakeMaterialFile(const std::vector<std::array<i32, 5>> & layers, u8 textures = 2,
                                        u8 sortCode = 4) {
    std::vector<u8> out;
    Append(out, 0x54414D59u);  // "YMAT"
    Append(out, 4u);
    Append(out, 0x544D5247u);  // "GRMT"
    Append(out, 24u);
    for (const u8 byte : {u8{1}, textures, u8{1}, sortCode}) Append(out, byte);
    Append(out, u16{1 << 7});
    Append(out, u16{0});
    for (const u32 mask : {1u, 1u, 3u, 3u}) Append(out, mask);
    Append(out, 0x4E535247u);  // "GRSN"
    const u32 count = static_cast<u32>(layers.size());
    // The size covers the count with 4 bytes, the offsets with 20, and five values of 4 bytes for
    // each layer.
    Append(out, 24 + count * 20);
    Append(out, count);
    // Offset i stands at byte 52 + 4i, so adding 20 - 4i leads to byte 72, where the data begins,
    // and i * count * 4 skips the columns before it. With one layer, offset 1 stands at 56 and
    // holds 20, which gives 76.
    for (u32 i = 0; i < 5; ++i)
        Append(out, 20 - i * 4 + i * count * 4);  // relative to the offset's own position
    // Values are stored by column: the operations of all layers come first, then all coordinates,
    // and so on.
    for (u32 i = 0; i < 5; ++i) {
        for (const auto & layer : layers) Append(out, layer[i]);
    }
    return out;
}

TEST(GrMaterials, FilesDefineMaterials) {
    FakeDdi ddi;
    Textures textures;
    // Layers in the file index this array, so transform 0 in the file becomes 6 in the stage.
    const i32 transforms[] = {6};
    // op, coordinates, transform, flags, slot
    const std::vector<u8> file = MakeMaterialFile({{6, 0, 0, 0x400, 1}, {13, -5, -1, 0x1 | 0x4 | 0x10, 0}});
    const auto create = [&](const std::vector<u8> & image, u32 textureCount, u32 transformCount = 1) {
        return GrMaterialCreateFromData(static_cast<u32>(image.size()), image.data(), textureCount,
                                        textures.all, transformCount, transforms, 0);
    };
    HGrMaterial handle = create(file, 2);
    GrMaterial * material = GrMaterialFromHandle(handle);
    EXPECT_TRUE(material->IsReady());
    // The sort code 4 in the file stands for sort order 7.
    EXPECT_EQ(material->SortOrder(), 7u);
    // The comparison is exact: unlike the layered materials above, this one has neither a cull
    // flag nor GR_SHADER_BLENDS_BUFFER.
    EXPECT_EQ(material->Shader().Flags(), GR_SHADER_TRANSLUCENT);
    EXPECT_EQ(material->Shader().GetTextureUseMask(0), 1u);
    // The file has only four masks. An index far beyond them gives 3, the same as the last one.
    EXPECT_EQ(material->Shader().GetTextureUseMask(77), 3u);
    u32 count = 7, flags;
    GrStageDef stages[8];
    bool last;
    ASSERT_TRUE(DdiShaderGetPass(material->Shader().Id(), 0, &count, stages, &flags, &last));
    EXPECT_EQ(stages[0].slot, 1);  // the slot from the file, not the layer's index
    EXPECT_EQ(stages[0].texTransform, 6);
    EXPECT_EQ(stages[count - 1].colorOp, u32{GR_TEXOP_BLEND_ALPHA});  // 6 in files
    EXPECT_FALSE(stages[0].flags & DDI_TEXFLAG_PROCEDURAL_3D);
    const HGrMaterial mirror = create(MakeMaterialFile({{6, -1, 0, 0x400 | 0x800, 1}}), 2);
    // The previous call replaced the capacity by its record count, so it is set again.
    count = 7;
    ASSERT_TRUE(
        DdiShaderGetPass(GrMaterialFromHandle(mirror)->Shader().Id(), 0, &count, stages, &flags, &last));
    EXPECT_TRUE(stages[0].flags & DDI_TEXFLAG_PROCEDURAL_3D) << "generated coordinates have three parts";
    EXPECT_TRUE(stages[0].flags & GR_TEXFLAG_PROCEDURAL_3D_COORDS);
    HandleClose(mirror);

    // The first handle must still be open here, as otherwise there would be no living object to
    // share.
    HGrMaterial same = create(file, 2);
    EXPECT_EQ(GrMaterialFromHandle(same), material);
    HandleClose(same);
    HandleClose(handle);

    // Usable and unusable files. The version is not checked for data in memory.
    auto old = file;
    // Byte 4 is the low byte of the version, which follows the signature.
    old[4] = 3;
    struct Case {
        std::vector<u8> image;
        u32 textures, transforms;
        bool ready;
        const char * logged;
    };
    // Surplus textures are only logged and the material is still usable, while too few textures or
    // transforms make it fail. An image too short for its header fails without a message.
    const Case cases[] = {
        {file, 3, 1, true, "Material expected 2 textures but got 3.|"},
        {file, 1, 1, false, "Material expected 2 textures but got 1.|"},
        {file, 2, 0, false, "Material (embedded) expected 1 texture transform indices but got 0.|"},
        {old, 2, 1, true, ""},
        {{'Y'}, 2, 1, false, ""},
    };
    LogCapture log;
    for (const Case & each : cases) {
        handle = create(each.image, each.textures, each.transforms);
        EXPECT_EQ(GrMaterialIsLoaded(handle), each.ready) << &each - cases;
        // Take also empties the log, so each row sees only its own messages, each of which ends in
        // a bar.
        EXPECT_EQ(log.Take(), each.logged);
        HandleClose(handle);
    }
}

// Layers with invalid references are replaced by the plain pass.
TEST(GrMaterials, InvalidLayersInFilesGiveThePlainPass) {
    FakeDdi ddi;
    Textures textures;
    const i32 transform = 0;
    const std::array<i32, 5> valid = {0, 0, 0, 0, 1};  // op, coordinates, transform, flags, slot
    auto truncated = MakeMaterialFile({valid}), badOffset = truncated;
    // The last byte belongs to the slot of the only layer, so the last column is one byte short.
    truncated.pop_back();
    // The offset counts from its own position, so it now points to byte 252 of an image of 92
    // bytes.
    badOffset[52] = 200;  // offset of the operations
    // The invalid layers refer to coordinates 8, to transform 1 where only one is given, and to
    // slot 2 where there are two textures. The last two images have no layers and one layer too
    // many.
    const std::vector<u8> images[] = {MakeMaterialFile({valid}),
                                      truncated,
                                      badOffset,
                                      MakeMaterialFile({{0, 8, 0, 0, 1}}),
                                      MakeMaterialFile({{0, 0, 1, 0, 1}}),
                                      MakeMaterialFile({{0, 0, 0, 0, 2}}),
                                      MakeMaterialFile({}),
                                      MakeMaterialFile(std::vector(GR_MAX_LAYERS + 1, valid))};
    for (const std::vector<u8> & image : images) {
        const HGrMaterial handle = GrMaterialCreateFromData(static_cast<u32>(image.size()), image.data(), 2,
                                                            textures.all, 1, &transform, 0);
        GrStageDef stages[7];
        u32 count = ArrayLength(stages), flags;
        bool last;
        // Success is expected for the first image only, so the valid one must stay at the front.
        EXPECT_EQ(
            DdiShaderGetPass(GrMaterialFromHandle(handle)->Shader().Id(), 0, &count, stages, &flags, &last),
            &image == images)
            << &image - images;
        HandleClose(handle);
    }
}

TEST(GrMaterials, UnusableFilesAreLogged) {
    MemOps disk;
    FakeDdi ddi;
    Textures textures;
    LogCapture log;
    const i32 transform = 0;
    const auto valid = MakeMaterialFile({{0, 0, 0, 0, 1}});
    std::vector<u8> old = valid, other = valid;
    old[4] = 3;
    other[0] = 'X';
    const auto create = [&] {
        const HGrMaterial handle =
            GrMaterialCreateFromFile(u"c:\\surface", 2, textures.all, 1, &transform, 0);
        // Waiting here completes the load before the handle is returned, so its messages are in
        // the log when Take is called.
        GrMaterialFromHandle(handle)->Resolve(GR_WAIT_FOR_FILE);
        return handle;
    };
    const HGrMaterial missing = create();  // must not be reused when the file exists later
    EXPECT_EQ(log.Take(), "Material 'c:\\surface' file not found|");
    // Here the version does matter, unlike for data in memory. The four bytes of the third row
    // have a correct signature but nothing after it.
    const std::pair<std::vector<u8>, std::string> cases[] = {
        {old, "Incorrect version"},
        {other, "Incorrect signature"},
        {{'Y', 'M', 'A', 'T'}, "No or insufficient data"},
        {valid, ""}};
    // Each round puts new content under the same path. The handle is closed at the end of a round,
    // so the next create cannot share the failed object.
    for (const auto & [image, fault] : cases) {
        disk.File(u"c:\\surface").SetContent(image.data(), image.size());
        const HGrMaterial handle = create();
        EXPECT_EQ(GrMaterialIsLoaded(handle), fault.empty());
        EXPECT_EQ(log.Take(),
                  fault.empty() ? "" : "Failed to load material from 'c:\\surface': " + fault + "|");
        HandleClose(handle);
    }
    // The path has been loaded successfully by now, but the object whose load failed stays as it
    // was.
    EXPECT_FALSE(GrMaterialIsLoaded(missing));
    HandleClose(missing);
}

// Files from the archive may be downloaded long after their material was created. Files on disk are loaded when a
// model needs them.
TEST(GrMaterials, MaterialsAreCompletedByLateFiles) {
    static constexpr u32 FILE_ID = 77;
    MemOps disk;
    // The archive is opened outside the inner scope and closed after it, so it outlasts the device
    // and the materials that read from it.
    const HArchive archive = FileOpenArchive(u"c:\\game.dat", FILE_OPEN_READ | FILE_OPEN_WRITE);
    FileSetDefaultArchive(archive);
    {
        FakeDdi ddi;
        HGrDevice device = GrDeviceCreate(GR_INTERFACE_DX9);
        Textures textures;
        const i32 transforms[] = {6};
        auto image = MakeMaterialFile({{0, 0, 0, 0x400, 1}});
        // Byte 16 starts the GRMT body and four single bytes come first, so this changes the low
        // byte of the 16-bit field after them from 0x80 to 1.
        image[16 + 4] = 1;  // bump maps
        disk.File(u"c:\\surface").SetContent(image.data(), image.size());

        struct Vertex {
            Coord3f position;
            Coord2f texture;
        };
        const Vertex corners[] = {{{0, 0, 5}, {0, 0}}, {{0, 1, 5}, {0, 1}}, {{1, 1, 5}, {1, 1}}};
        const u16 indices[] = {0, 1, 2};
        const HGrGeoset geoset =
            GrGeosetCreate({3, GR_FVF_POSITION | GR_FVF_TEXCOORDS(1), corners, 3, indices});
        char16_t path[FILE_ID_MAX_PATH];
        // Gives the path that stands for file 77, which has no content in the archive until it is
        // written below.
        FileIdToPath(FILE_ID, path);
        const auto create = [&](const char16_t * name) {
            return GrMaterialCreateFromFile(name, 2, textures.all, 1, transforms, GR_MATERIAL_NEEDS_TEXTURES);
        };
        // In order: a file that arrives late, one that is on disk, and one that never appears.
        const HGrMaterial materials[] = {create(path), create(u"c:\\surface"), create(u"c:\\missing")};
        EXPECT_FALSE(GrMaterialIsLoaded(materials[0]));
        EXPECT_FALSE(GrMaterialIsLoaded(materials[2]));
        // Validation loads the material from disk, so only index 1 succeeds, and only that one
        // sends a command to the device.
        for (u32 i = 0; i < 3; ++i) EXPECT_EQ(GrDeviceValidateMaterial(nullptr, materials[i]), i == 1) << i;
        EXPECT_EQ(ddi.All<DdiCmdValidateShader>().size(), 1u);

        // Merged submodels keep the coordinates that the material will need once it is loaded.
        const GrModelPart part = {geoset, {{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}}, {1, 0, 0}, {0, 1, 0}};
        // Models 0 and 3 use the late material, 1 and 4 the one on disk, and 2 the missing one.
        // The draw counts below follow from this.
        HGrModel models[] = {GrModelCreate(1, &geoset, materials, nullptr, nullptr),
                             GrModelCreate(1, &geoset, materials + 1, nullptr, nullptr),
                             GrModelCreate(1, &geoset, materials + 2, nullptr, nullptr),
                             GrModelCreateCombined(1, &part, materials[0], 0),
                             GrModelCreateCombined(1, &part, materials[1], 0)};
        // The camera stands at the origin and looks along positive z, so that the triangle at z =
        // 5 is in view and only the materials decide what is drawn.
        GrTransformPerspective(GR_TRANSFORM_CAMERA, 1.2f, 1000, 1, GR_PERSPECTIVE_VERTICAL);
        GrTransformLookAt(GR_TRANSFORM_VIEW, {0, 0, 0}, {0, 0, 1}, {0, 1, 0});
        GrTransformIdentity(GR_TRANSFORM_MODEL);
        for (HGrModel model : models) {
            GrModelSetTransform(model);
            GrModelCaptureTransform(model);
            const GrSubmodel * submodel = GrModelFromHandle(model)->Submodel(0);
            EXPECT_TRUE(submodel->geoset->Data().fvf & GR_FVF_TEXCOORD_MASK);
        }
        // Returns how many submodels one frame adds to the counter. The counter is read before the
        // frame ends, as it belongs to the current period.
        const auto draws = [&] {
            const u32 oldCount = GrPerfGetCounter(GR_COUNTER_SUBMODELS_VISIBLE, GR_PERIOD_CURRENT);
            GrDeviceDrawModels(nullptr, ArrayLength(models), models, 0);
            const u32 count = GrPerfGetCounter(GR_COUNTER_SUBMODELS_VISIBLE, GR_PERIOD_CURRENT) - oldCount;
            GrDeviceEndFrame(nullptr);
            return count;
        };
        // Only models 1 and 4 have a loaded material.
        EXPECT_EQ(draws(), 2u);
        // Writing the content under the id takes the place of a finished download.
        const HFile file = FileOpenId(FILE_ID, FILE_OPEN_WRITE);
        FileWrite(file, image.data(), static_cast<u32>(image.size()));
        HandleClose(file);
        // Draws and disk.Run alternate, so that file work started by one frame can go on before
        // the next.
        for (u32 frame = 0; frame < 3; ++frame) {
            draws();
            disk.Run();
        }
        // Models 0 and 3 have joined 1 and 4, while model 2 is still left out.
        EXPECT_EQ(draws(), 4u);
        EXPECT_TRUE(GrMaterialIsLoaded(materials[0]));
        const GrModel * model = GrModelFromHandle(models[0]);
        EXPECT_TRUE(GrMaterialFromHandle(materials[0])->Shader().Flags() & GR_SHADER_BUMP_ENV);
        // Index 6 needs seven transforms. The model was created before its material was loaded, so
        // it must have grown since.
        EXPECT_EQ(model->TexTransforms(1).Count(), 7u);
        for (HGrModel each : models) HandleClose(each);
        for (HGrMaterial material : materials) HandleClose(material);
        HandleClose(geoset);
        HandleClose(device);
    }
    HandleClose(archive);
}

FUZZ_TARGET(GrMaterialFile) {
    // The textures are static and thus shared by all runs. With eight textures and eight
    // transforms, more references in the input are valid and reach the packing code.
    static Textures textures;
    static const i32 transforms[8] = {0, 1, 2, 3, 4, 5, 6, 7};
    if (!bytes) return;
    FakeDdi ddi;
    HGrMaterial handle =
        GrMaterialCreateFromData(static_cast<u32>(bytes), data, 8, textures.all, 8, transforms, 0);
    const u32 shader = GrMaterialFromHandle(handle)->Shader().Id();
    DdiChunk chunk;
    // Hashing reads the whole chunk, so a length beyond its memory can be noticed by a memory
    // checker.
    if (DdiShaderGetChunk(shader, 0x53395844, &chunk)) HashBytes(chunk.data, chunk.bytes);
    // Nine capacities are listed. If GR_MAX_PASSES became larger than 8, the remaining entries
    // would be zero.
    u32 counts[GR_MAX_PASSES + 1] = {7, 7, 7, 7, 7, 7, 7, 7, 7}, flags;
    bool last = !GrMaterialIsLoaded(handle);  // then no device uses it
    for (u32 pass = 0; !last; ++pass) {
        GrStageDef stages[7];
        // The result is not needed, since a failed call also sets last and ends the loop.
        DdiShaderGetPass(shader, pass, counts, stages, &flags, &last);
        // Records without a texture have a negative slot, which passes this check as well.
        for (u32 i = 0; i < counts[pass]; ++i) ASSERT_LT(stages[i].slot, 8);
    }
    HandleClose(handle);
}
