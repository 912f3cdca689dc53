/*
 * Drives the renderer through thousands of random operations while a fake driver watches the
 * commands that come out. The test keeps lists of handles and picks from them at random, so
 * objects get shared, changed and closed while others still use them. Draw batches reach
 * CachingDevice through the onCommand callback, which reads each referenced object back through
 * the driver callbacks and compares a hash of its content with the one it stored earlier. At the
 * end the handles are closed, a last frame is ended, and both the objects held by the fake driver
 * and the live ids must be down to zero.
 */
#include "engine/gr/core/grdevint.h"
#include "engine/gr/model/grdyn.h"
#include "engine/gr/model/grgeo.h"
#include "engine/gr/model/grlight.h"
#include "engine/gr/model/grmodelint.h"
#include "engine/gr/tex/grtex2d.h"
#include "engine/gr/tex/grtexsheet.h"
#include "engine/gr/view/grtrans.h"
#include "testlib/fakeddi.h"

// A fake device that caches objects like a real one. At each draw, it queries all objects that the draw refers to,
// and compares its copies with the renderer's current data.
class CachingDevice {
public:
    // The callback captures this, so the object must stay at its address and onCommand must be
    // reset before it is destroyed.
    explicit CachingDevice(FakeDdi * ddi) : m_ddi(ddi) {
        ddi->onCommand = [this](u32 device, const GrCommand * command) { Execute(device, command); };
    }
    // Counts geoset and dynaset draws; shader and collage records return before the increment.
    u32 draws = 0;

private:
    // A batch is a header followed by records, and batchBytes is measured from the start of the
    // header. With a header of 16 bytes and batchBytes of 64, the records fill bytes 16 to 63.
    // Each record is stepped over by its own size, which must not be zero or the loop would not
    // end.
    void Execute(u32 device, const GrCommand * command) {
        if (command->type == DDI_CMD_FREE) {
            const auto * free = static_cast<const DdiCmdFree *>(command);
            m_copies.erase({free->idType, free->id});
        }
        if (command->type == DDI_CMD_TEXTURE_RECT)  // updates the copy
            m_copies.erase({DDI_ID_TEXTURE, static_cast<const DdiCmdTextureRect *>(command)->texture});
        if (command->type != DDI_CMD_BATCH) return;
        const u8 * record = reinterpret_cast<const u8 *>(command) + command->size;
        const u8 * end =
            reinterpret_cast<const u8 *>(command) + static_cast<const DdiCmdBatch *>(command)->batchBytes;
        for (; record < end; record += reinterpret_cast<const GrCommand *>(record)->size)
            Draw(device, reinterpret_cast<const GrCommand *>(record));
    }

    // The copy must match the current object: after a change or the reuse of an id, it must have been freed.
    void Hold(u32 device, DdiIdType type, u32 id, u32 content) {
        // emplace leaves an existing entry alone, so the first draw stores the hash and later
        // draws are compared with it. If texture 5 was stored with hash A and now hashes to B
        // without a free or a texture update in between, the entry still says A and the check
        // fails.
        const auto copy = m_copies.emplace(std::pair{type, id}, content);
        EXPECT_EQ(copy.first->second, content) << "stale copy of " << type << ' ' << id;
        m_ddi->Hold(device, type, id);
    }

    // Records that are neither shader nor collage are read as DdiCmdDraw, and those that are not
    // geoset draws are taken as dynaset draws. A new kind of record in a batch needs its own
    // branch before that cast.
    void Draw(u32 device, const GrCommand * command) {
        const DdiCallbackTable & callbacks = *m_ddi->callbacks;
        if (command->type == DDI_CMD_SHADER) {
            const u32 shader = static_cast<const DdiCmdShader *>(command)->shader;
            // count goes in as the capacity of stages, and the hash covers only the first count
            // entries after the call.
            u32 count = 7, flags;
            GrStageDef stages[7];
            bool last;
            EXPECT_TRUE(callbacks.shaderGetPass(shader, 0, &count, stages, &flags, &last));
            Hold(device, DDI_ID_SHADER, shader, HashBytes(stages, count * sizeof(GrStageDef)));
            return;
        }
        if (command->type == DDI_CMD_COLLAGE) {
            u32 count;
            const u32 * textures;
            // A failed ASSERT returns only from Draw, so the rest of the batch is still processed.
            ASSERT_TRUE(callbacks.collageGetTextures(static_cast<const DdiCmdCollage *>(command)->collage,
                                                     &count, &textures));
            for (u32 i = 0; i < count; ++i) {
                EXPECT_TRUE(callbacks.textureIsValid(textures[i]));
                Coord2u dims;
                u32 levels, flags;
                callbacks.textureGetDescription(textures[i], &dims, &levels, &flags);
                std::vector<u32> pixels(dims.x * dims.y);
                // The pixels of a render target are not read. They stay zero, so its hash depends
                // only on the number of pixels and drawing into it does not count as a change.
                if (!(flags & DDI_TEXTURE_RENDER_TARGET))
                    callbacks.textureBlt(textures[i], pixels.data(), GR_FORMAT_ARGB8888, dims.x * 4, 0);
                Hold(device, DDI_ID_TEXTURE, textures[i], HashBytes(pixels.data(), pixels.size() * 4));
            }
            return;
        }
        const auto * draw = static_cast<const DdiCmdDraw *>(command);
        u32 count;
        ++draws;
        // Each drawn submodel must have matrices. The count returned here is not used; the geoset
        // branch overwrites it with the vertex count.
        EXPECT_NE(callbacks.getGroupMatrices3x4(draw->model, draw->submodel, &count), nullptr);
        if (command->type == DDI_CMD_DRAW_GEOSET) {
            const void * vertices;
            const u16 * indices;
            GrFvf fvf;
            u32 indexCount, used;
            ASSERT_TRUE(callbacks.geosetGetVertices(draw->geometry, &count, &vertices, &fvf));
            ASSERT_TRUE(callbacks.geosetGetIndices(draw->geometry, &indexCount, &indices, &used));
            // The two hashes are combined, so a change to the indices alone also shows up as a
            // stale copy.
            Hold(device, DDI_ID_GEOSET, draw->geometry,
                 HashBytes(vertices, usize{count} * GrFvfGetStride(fvf)) ^
                     HashBytes(indices, indexCount * sizeof(u16)));
            return;
        }
        // Dynasets are not passed to Hold, because their vertices are written out anew for each
        // draw and there is no copy to go stale. The buffers are sized from the dynaset's own
        // counts, and the call must succeed with them.
        std::vector<u8> vertices(callbacks.dynasetGetVertexCount(draw->geometry) *
                                 GrFvfGetStride(callbacks.dynasetGetFvf(draw->geometry)));
        std::vector<u16> indices(callbacks.dynasetGetIndexCount(draw->geometry));
        bool transformed;
        EXPECT_TRUE(callbacks.dynasetOutputVertices(
            callbacks.dynasetGetVertexCount(draw->geometry), vertices.data(),
            callbacks.dynasetGetFvf(draw->geometry), static_cast<u32>(indices.size()), indices.data(),
            draw->geometry, draw->transformId, callbacks.getGroupMatrixArray(draw->model, draw->submodel),
            &transformed, draw->flags));
    }

    FakeDdi * m_ddi;
    // Maps id type and id to the content hash from the first draw since the last free or update.
    std::map<std::pair<u32, u32>, u32> m_copies;
};

// The list must not be empty. Two calls may return the same handle, so callers must cope with
// equal picks.
template <class H>
static H Any(TestRandom & random, const std::vector<H> & all) {
    return all[random.Below(static_cast<u32>(all.size()))];
}

// Objects are created, changed, drawn and closed in random order. The device must never draw with an outdated copy or
// the id of a destroyed object, and at the end no object may be left.
TEST(GrLifetimes, NoOutdatedCopiesAndNoLeaks) {
    TestRandom random;
    FakeDdi ddi;
    HGrDevice device = GrDeviceCreate(GR_INTERFACE_DX9);
    u32 draws = 0;
    {
        CachingDevice holder(&ddi);
        std::vector<HGrTexture> textures;
        std::vector<HGrGeoset> geosets;
        std::vector<HGrMaterial> materials;
        std::vector<HGrModel> models;
        std::vector<HGrLight> lights;
        const u32 code = 0xFFFF0101;
        const HGrMaterialProgram program = GrMaterialProgramCreate(GR_PROGRAM_PIXEL, 4, &code, 0, nullptr);
        HGrTextureSheet sheet = GrTextureSheetCreate({64, 64});
        HGrLightZone zone = GrLightZoneCreate(0);
        // Accepts a texture only if the modification flag is set and the render target flag is
        // clear; comparing the masked flags tests both at once.
        const auto canChange = [](HGrTexture texture) {
            constexpr u32 MASK = GR_TEXTURE_ENABLE_MODIFICATION | DDI_TEXTURE_RENDER_TARGET;
            return (GrTextureFromHandle(texture)->Data()->GetFlags() & MASK) ==
                   GR_TEXTURE_ENABLE_MODIFICATION;
        };
        // Leaves at least one entry, so that Any always has something to pick. It does not look
        // for users of the object: a closed texture may still be part of a material that is drawn
        // later.
        const auto close = [&](auto & all) {
            if (all.size() < 2) return;
            const u32 index = random.Below(static_cast<u32>(all.size()));
            HandleClose(all[index]);
            all.erase(all.begin() + index);
        };
        GrTransformPerspective(GR_TRANSFORM_CAMERA, 1.2f, 1000, 1, GR_PERSPECTIVE_VERTICAL);
        GrTransformLookAt(GR_TRANSFORM_VIEW, {0, 0, -50}, {0, 0, 0}, {0, 1, 0});
        for (u32 step = 0; step < 6000; ++step) {
            // The first eight steps run operations 0, 0, 1, 1, 2, 2, 3, 3. This gives two
            // textures, geosets, materials and models in the order in which they depend on each
            // other, before random operations pick from the lists.
            const u32 operation = step < 8 ? step / 2 : random.Below(21);
            switch (operation) {
            case 0: {
                ImgBits image = ImgAlloc(GR_FORMAT_ARGB8888, {4, 4}, 1, nullptr);
                // The step number is in the colour, so textures from different steps differ in
                // content: step 300 gives 0xFF00012C. If an id is reused while the device keeps
                // the old copy, the hashes do not match.
                for (u32 i = 0; i < 16; ++i) reinterpret_cast<u32 *>(image[0])[i] = 0xFF000000 | step;
                // The texture takes over the image, so it is not freed here. Only textures made in
                // odd steps can be modified.
                textures.push_back(GrTextureCreate(image, GR_FORMAT_ARGB8888, {4, 4}, 1,
                                                   GR_TEXTURE_TRANSFER_OWNERSHIP |
                                                       (step & 1 ? GR_TEXTURE_ENABLE_MODIFICATION : 0)));
                break;
            }
            case 1: {
                const Coord3f corners[] = {{static_cast<f32>(step), 0, 0}, {10, 0, 0}, {10, 10, 0}};
                const u16 indices[] = {0, 1, 2};
                // About one in three is a dynaset, kept in the same list as the geosets. Models
                // thus mix both kinds, and code that needs a real geoset must check the type
                // first.
                if (random.OneIn(3)) {
                    const HGrDynaset set = GrDynasetCreate(GR_FVF_POSITION);
                    MemCopy(GrDynasetLockVertices(set, 3), corners, sizeof(corners));
                    GrDynasetUnlockVertices(set, {0, 0, 0}, {10, 10, 0});
                    GrDynasetSetIndices(set, 3, indices);
                    geosets.push_back(set);
                } else {
                    geosets.push_back(GrGeosetCreate({3, GR_FVF_POSITION, corners, 3, indices}));
                }
                break;
            }
            case 2: {
                const HGrTexture layers[] = {Any(random, textures), Any(random, textures)};
                const GrTexOp ops[] = {static_cast<GrTexOp>(random.Below(16)), GR_TEXOP_MODULATE};
                const u32 lit[] = {GR_TEXFLAG_MODULATE_ARG | GR_TEXFLAG_VERTEX_COLOR, 0};
                // The second layer and its operation count only when the random layer count is 2.
                materials.push_back(GrMaterialCreate(1 + random.Below(2), layers, ops,
                                                     random.OneIn(2) ? lit : nullptr, nullptr, nullptr,
                                                     random.Below(2) * GR_MATERIAL_NO_FOG, 0));
                break;
            }
            case 3: {
                const HGrGeoset parts[] = {Any(random, geosets), Any(random, geosets)};
                const HGrMaterial surfaces[] = {Any(random, materials), Any(random, materials)};
                // Each model has two submodels, which is why the submodel index is picked with
                // Below(2) elsewhere.
                models.push_back(GrModelCreate(2, parts, surfaces, nullptr, nullptr));
                GrModelResetTransform(models.back());
                GrModelCaptureTransform(models.back());
                break;
            }
            case 4: close(textures); break;
            case 5: close(geosets); break;
            case 6: close(materials); break;
            case 7:
                GrDeviceEndSubFrame(nullptr);  // it must not change before it has been drawn
                close(models);
                break;
            case 8: {
                const HGrTexture texture = Any(random, textures);
                if (canChange(texture)) GrTextureAdjustColor(texture, {random.Unit() - 0.5f});
                break;
            }
            case 9:
                GrDeviceEndSubFrame(nullptr);
                GrModelSetSubmodelMaterial(Any(random, models), random.Below(2), Any(random, materials));
                GrModelSetSubmodelGeoset(Any(random, models), random.Below(2), Any(random, geosets));
                break;
            case 10: models.push_back(GrModelClone(Any(random, models))); break;
            case 11:
                GrDeviceDrawModels(nullptr, static_cast<u32>(models.size()), models.data(), random.Below(4));
                break;
            case 12: GrDeviceEndFrame(nullptr); break;
            case 13: textures.push_back(GrTextureDuplicate(Any(random, textures))); break;
            case 14: {
                const HGrTexture from = Any(random, textures), to = Any(random, textures);
                // Compares the objects and not the handles, since two different handles may refer
                // to the same texture.
                const bool isSame = GrTextureFromHandle(from) == GrTextureFromHandle(to);
                if (!isSame && canChange(to) && canChange(from)) GrTextureBlt(to, {0, 0}, from, 0);
                break;
            }
            case 15: {
                GrRectu rect;
                // The widths are 8 to 16, so a 64 by 64 sheet has room for at most 32 of these
                // rectangles. A null result means that nothing fitted, and the sheet is replaced.
                HGrTexture texture = GrTextureSheetAlloc(sheet, {8 + random.Below(9), 16}, &rect);
                if (texture)
                    textures.push_back(texture);
                else  // its rectangles outlive the sheet
                    HandleClose(std::exchange(sheet, GrTextureSheetCreate({64, 64})));
                break;
            }
            case 16: {
                const HGrTexture texture = Any(random, textures);
                const u32 one = 1;
                const GrTexOp blend = GR_TEXOP_LOAD;
                materials.push_back(GrMaterialCreateFromProgram(
                    {1, &program, nullptr, &one, &texture, nullptr, nullptr, nullptr, &blend}, 0, 0));
                break;
            }
            case 17: {
                const HGrGeoset geoset = Any(random, geosets);
                const u16 indices[] = {1, 2, 0};
                // The list also holds dynasets, which must not be passed to GrGeosetSetIndices.
                // The new order describes the same triangle, so only the index part of the hash
                // changes.
                if (HandleGetObject<GrIdObject>(geoset, GR_GEOMETRY_KEY)->IdType() == DDI_ID_GEOSET)
                    GrGeosetSetIndices(geoset, 3, indices, 3, 0);
                break;
            }
            case 18:
                GrModelSetSubmodelConstant(Any(random, models), random.Below(2), random.Below(9), {});
                GrModelSetColor(Any(random, models), static_cast<u32>(random.Next()));
                break;
            case 19: {
                GrDeviceEndSubFrame(nullptr);
                const HGrModel model = Any(random, models);
                GrModelSetLightZone(1, &model, zone);
                lights.push_back(GrLightCreateInZone(zone, GR_LIGHT_DIRECTIONAL, ~0u, 1));
                // One light is closed for each one added beyond 40, so the list stays at 40. Its
                // lights may belong to a zone whose handle was already closed by the next line.
                if (lights.size() > 40) close(lights);
                if (random.OneIn(4)) HandleClose(std::exchange(zone, GrLightZoneCreate(0)));
                break;
            }
            case 20:
                GrDeviceEndSubFrame(nullptr);
                GrDeviceSetCursor(nullptr, Any(random, textures), {0, 0});
                break;
            }
            // The log is not examined, and clearing it keeps it from growing over all the steps.
            ddi.log.clear();
        }
        // Ends the frame while all handles are still open, so that draws still waiting are counted
        // before the total is read.
        GrDeviceEndFrame(nullptr);
        // Copied out because holder is gone when the total is checked.
        draws = holder.draws;
        for (HGrModel model : models) HandleClose(model);
        for (HGrMaterial material : materials) HandleClose(material);
        for (HGrGeoset geoset : geosets) HandleClose(geoset);
        for (HGrTexture texture : textures) HandleClose(texture);
        for (HGrLight light : lights) HandleClose(light);
        HandleClose(program);
        HandleClose(sheet);
        HandleClose(zone);
        // Takes the last texture of case 20 off the cursor, which could otherwise keep it in use
        // after its handle is closed.
        GrDeviceSetCursor(nullptr, nullptr, {0, 0});
        // The held objects are checked right after this call, so the frees for everything closed
        // above must have reached the driver by then.
        GrDeviceEndFrame(nullptr);
        EXPECT_TRUE(ddi.held.empty()) << ddi.held.size();
        // The device is closed after holder is destroyed, and commands sent then must not reach
        // it.
        ddi.onCommand = nullptr;
    }
    // Guards against a run that passes because almost nothing was drawn.
    EXPECT_GT(draws, 1000u);
    HandleClose(device);
    // Counted only after the device is closed, so ids that belong to the device itself must be
    // gone too.
    for (u32 type = 0; type < DDI_IDS; ++type) EXPECT_EQ(IdMgrCountLive(type), 0u) << type;
}
