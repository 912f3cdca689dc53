/*
 * Loads models that the build has made and turns them into plain meshes, textures and matrices for
 * drawing. RenderGetModel reads a file once, has ReadMeshes and ReadCloths copy its geometry, and
 * lets RenderDyedMaterials stack the layers of a material into one texture. RenderModelPose and
 * RenderAttachTransform then tell where bones, and things fixed to them, stand. Several arrays of
 * the file simply run on from one mesh, material or track to the next, so the loops must also step
 * past entries that they do not use.
 */
#include "sandbox/builder/photo/photomodel.h"
#include "engine/gr/img/grimage.h"
#include "engine/gr/img/imgadj.h"
#include "engine/gr/math/grmatrix.h"
#include <algorithm>
#include <cstring>
#include <map>
#include <mutex>

// --- Pictures

RenderTexture RenderTextureFromImage(u8 ** image, GrFormat format, Coord2u dims, u32 levels) {
    // The texture gets its own copy of the texels as ARGB8888, so image stays with the caller, who
    // frees it.
    RenderTexture art = {dims, {}};
    const ImgBits plain = GrImageAlloc(GR_FORMAT_ARGB8888, dims, levels, nullptr);
    GrImageBlt(plain, nullptr, GR_FORMAT_ARGB8888, image, nullptr, format, dims, levels, 0);
    for (u32 level = 0; level < levels; ++level) {
        const Coord2u size = ImgCalcLevelDims(dims, level);
        std::vector<u32> & texels = art.levels.emplace_back(usize{size.x} * size.y);
        std::memcpy(texels.data(), plain[level], texels.size() * sizeof(u32));
    }
    GrImageFree(plain);
    return art;
}

RenderTexture RenderTextureRead(u32 fileId) {
    const std::string file = ContentReadOutput(fileId);
    ImgBits image;
    GrFormat format;
    Coord2u dims;
    u32 levels;
    if (!GrImageDecode(file.data(), file.size(), &image, nullptr, &format, &dims, &levels))
        ContentFail("photo", 0, "%u is no picture", fileId);
    RenderTexture art = RenderTextureFromImage(image, format, dims, levels);
    GrImageFree(image);
    return art;
}

static Color PaintOf(u32 argb) {
    const auto channel = [=](u32 shift) { return static_cast<f32>(argb >> shift & 0xFF) * (1.0f / 255); };
    return {channel(16), channel(8), channel(0), channel(24)};
}
// Clamps, since mixed colours can leave the range, and rounds to the nearest step, so a texel that
// goes through PaintOf and back keeps its value.
static u32 TexelOf(const Color & paint) {
    const auto channel = [](f32 value) { return static_cast<u32>(Clamp(value) * 255 + 0.5f); };
    return channel(paint.a) << 24 | channel(paint.r) << 16 | channel(paint.g) << 8 | channel(paint.b);
}

// Blends four texels on level 0 and takes the nearest one on coarser levels. Places outside 0 to 1
// repeat the picture. There must be at least one level, or the subtraction below wraps round.
Color RenderTexture::Sample(const Coord3f & place, u32 level) const {
    level = std::min(level, static_cast<u32>(levels.size()) - 1);
    const Coord2u size = ImgCalcLevelDims(dims, level);
    // The middle of a texel lies at a half. Place 0 on 8 texels gives -0.5, so column -1 and u
    // 0.5: an even blend of the last column and the first.
    const f32 x = place.x * static_cast<f32>(size.x) - 0.5f, y = place.y * static_cast<f32>(size.y) - 0.5f;
    const f32 column = std::floor(x), row = std::floor(y), u = x - column, v = y - row;
    // Goes through i32, because casting a negative float straight to u32 is undefined. Column -1
    // becomes a number with all bits set, which the mask in texel turns into the last column.
    const u32 left = static_cast<u32>(static_cast<i32>(column)),
              top = static_cast<u32>(static_cast<i32>(row));
    const auto texel = [&](u32 dx, u32 dy) {  // sides are powers of two
        return PaintOf(
            levels[level][usize{(top + dy) & (size.y - 1)} * size.x + ((left + dx) & (size.x - 1))]);
    };
    if (level) return texel(u > 0.5f, v > 0.5f);  // smaller than what is seen of it
    return Mix(Mix(texel(0, 0), texel(1, 0), u), Mix(texel(0, 1), texel(1, 1), u), v);
}

// --- Surfaces

static void Dye(const GrColorAdjustment & dye, RenderTexture * art) {
    ImgColorMatrix matrix;
    ImgMatrixIdentity(&matrix);
    ImgMatrixBrightnessContrast(dye.brightness, dye.contrast, &matrix);
    ImgMatrixHueSaturation(dye.hue, dye.saturation, dye.value, &matrix);
    // Levels lie in vectors of their own, so each is passed on as a picture with a single level.
    for (u32 level = 0; level < art->levels.size(); ++level) {
        u8 * const bits[] = {reinterpret_cast<u8 *>(art->levels[level].data()), nullptr};
        ImgAdjustColors(bits, GR_FORMAT_ARGB8888, ImgCalcLevelDims(art->dims, level), 1, matrix);
    }
}

// Lays a picture over one that is as large; the lower one keeps its alpha.
static void Lay(const RenderTexture & over, RenderTexture * under) {
    for (usize level = 0; level < std::min(over.levels.size(), under->levels.size()); ++level)
        for (usize i = 0; i < std::min(over.levels[level].size(), under->levels[level].size()); ++i) {
            const Color above = PaintOf(over.levels[level][i]), below = PaintOf(under->levels[level][i]);
            Color paint = Mix(below, above, above.a);
            // The lower alpha decides where an alpha-tested surface has holes, so a layer on top
            // must not fill or cut them.
            paint.a = below.a;
            under->levels[level][i] = TexelOf(paint);
        }
}
// Multiplies, so white changes nothing and black blots out the picture. The alpha of argb is
// ignored.
static void Tint(u32 argb, RenderTexture * art) {
    const Color tint = PaintOf(argb);
    for (std::vector<u32> & level : art->levels)
        for (u32 & texel : level) {
            const Color p = PaintOf(texel);
            texel = TexelOf({p.r * tint.r, p.g * tint.g, p.b * tint.b, p.a});
        }
}

static RenderTexture Opaque(RenderTexture art) {  // clear texels shed no light
    // Lit adds this light without weighing it by alpha, so colour left in clear texels would glow.
    // Texels with some alpha keep their full colour.
    for (std::vector<u32> & level : art.levels)
        for (u32 & texel : level)
            if (!(texel >> 24)) texel = 0;
    return art;
}

// Stacks the layers in a fixed order: plain ones on the base, then the tint of skin or hair over
// all of that, then those which must escape the tint, and last the light. Moving the tint would
// change which layers it colours.
static RenderMaterial BuildSurface(const MdlFile & file, const MdlMaterial & material,
                                   const MdlLayer * layers, const RenderBodyColors & dress) {
    RenderMaterial surface = {.isAlphaTested = material.blend == GR_TEXOP_LOAD_IF_ALPHA,
                              .isLit = material.isLit != 0};
    // A ray keeps one surface and cannot look through it, so blends other than opaque and
    // alpha-tested are left out. Such a surface returns without reading a picture, and
    // SoftwareRenderer::Add skips its meshes.
    surface.isVisible = (material.blend == GR_TEXOP_LOAD || surface.isAlphaTested) && material.layerCount &&
                      layers[0].texture != MDL_NONE;
    if (!surface.isVisible) return surface;
    surface.texture = RenderTextureRead(file.textures[layers[0].texture]);
    const auto lay = [&](u32 flags) {
        for (u32 i = 1; i < material.layerCount; ++i) {
            // Flags must match exactly, so a layer belongs to one pass at most.
            if (layers[i].flags != flags || layers[i].texture == MDL_NONE || layers[i].coords) continue;
            RenderTexture over = RenderTextureRead(file.textures[layers[i].texture]);
            // Dyed before it is laid down, so that the layers below keep their colours.
            if (layers[i].blit == MODEL_BLIT_DYE) Dye(dress.dye, &over);
            if (flags & MDL_LAYER_EMISSIVE)
                surface.emissive = Opaque(std::move(over));
            else
                Lay(over, &surface.texture);
        }
    };
    lay(0);
    // Colour 0 takes the skin, any other except MDL_NONE the hair.
    if (material.color != MDL_NONE) Tint(material.color ? dress.hair : dress.skin, &surface.texture);
    lay(MDL_LAYER_UNTINTED), lay(MDL_LAYER_EMISSIVE);
    return surface;
}

// Returns one surface for each material, also for invisible ones, because meshes refer to them by
// index.
std::vector<RenderMaterial> RenderDyedMaterials(const RenderModel & model, const RenderBodyColors & dress) {
    std::vector<RenderMaterial> surfaces;
    const MdlLayer * layers = model.file.layers.Data();
    for (const MdlMaterial & material : model.file.materials) {
        surfaces.push_back(BuildSurface(model.file, material, layers, dress));
        // The next material's layers follow directly, so this step is needed even when the surface
        // is invisible.
        layers += material.layerCount;
    }
    return surfaces;
}

// --- Models

// What is seen from near: coarser meshes and what turns to the eye are left out.
static void ReadMeshes(RenderModel * model) {
    // The bits that hold the level of detail. A mesh with none of them set is of the finest level.
    constexpr u32 COARSE = (MDL_LOD_LEVELS - 1) * MDL_MESH_LOD_UNIT;
    const MdlFile & file = model->file;
    const u8 * vertex = file.vertices.Data();
    const u16 * index = file.indices.Data();
    const MdlGroup * group = file.groups.Data();
    for (const MdlMesh & mesh : file.meshes) {
        RenderMesh read = {
            mesh.material, {}, {index, index + mesh.indexCount}, {group, group + mesh.groupCount}};
        for (u32 i = 0; i < mesh.vertexCount; ++i, vertex += GrFvfGetStride(mesh.fvf)) {
            const u8 * at = vertex;
            // Vertices are packed, and their layout depends on fvf. The calls below must follow
            // the order in the file: position, group if there is one, normal, uv. memcpy copes
            // with any alignment.
            const auto take = [&](auto * value) {
                std::memcpy(value, at, sizeof(*value));
                at += sizeof(*value);
            };
            RenderVertex & v = read.vertices.emplace_back();
            take(&v.position);
            if (mesh.fvf & GR_FVF_GROUP) take(&v.group);
            take(&v.normal), take(&v.uv);
            // Measured from the model's origin, over all meshes, including those left out below.
            model->radius = std::max(model->radius, Length(v.position));
        }
        index += mesh.indexCount, group += mesh.groupCount;
        // Decided only after reading, since vertex, index and group must move past a mesh that is
        // left out as well.
        if (!(mesh.flags & (COARSE | MDL_MESH_BILLBOARD))) model->meshes.push_back(std::move(read));
    }
}

static void ReadCloths(RenderModel * model) {  // as they hang at rest
    const MdlFile & file = model->file;
    const MdlClothVertex * vertex = file.clothVertices.Data();
    const u16 * index = file.clothIndices.Data();
    for (const MdlCloth & cloth : file.cloths) {
        RenderMesh read = {cloth.material, {}, {index, index + cloth.indexCount}, {}};
        for (u32 i = 0; i < cloth.vertexCount; ++i, ++vertex) {
            read.vertices.push_back({vertex->position, {}, vertex->texCoords, i});
            // Each vertex gets a group of its own with a single bone, and its group number is i.
            // So SoftwareRenderer::Add can move cloth like any other mesh.
            read.groups.push_back({1, {vertex->bone}});
        }
        for (usize i = 0; i + 2 < read.indices.size(); i += 3) {
            RenderVertex * const corners[] = {&read.vertices[read.indices[i]],
                                              &read.vertices[read.indices[i + 1]],
                                              &read.vertices[read.indices[i + 2]]};
            // The product is as long as twice the triangle's area, so large triangles count for
            // more in the sum at a shared corner. The sum is left at that length, as Add
            // normalizes it.
            const Coord3f out = Cross(corners[1]->position - corners[0]->position, corners[2]->position - corners[0]->position);
            for (RenderVertex * corner : corners) corner->normal = corner->normal + out;
        }
        index += cloth.indexCount;
        model->meshes.push_back(std::move(read));
    }
}

// Reads a model on the first call and returns the same one afterwards. References stay valid,
// because a std::map does not move its entries. The lock is held while reading, so a second thread
// waits for the whole model instead of seeing half of it.
const RenderModel & RenderGetModel(u32 fileId) {
    static std::mutex s_mutex;
    static std::map<u32, RenderModel> s_models;
    const std::scoped_lock lock(s_mutex);
    const auto [at, isNew] = s_models.try_emplace(fileId);
    RenderModel & model = at->second;
    if (!isNew) return model;
    const std::string file = ContentReadOutput(fileId);
    if (const char * error = MdlFileRead(static_cast<u32>(file.size()), file.data(), &model.file))
        ContentFail("photo", 0, "model %u: %s", fileId, error);
    ReadMeshes(&model), ReadCloths(&model);
    model.materials = RenderDyedMaterials(model, {});
    return model;
}

// --- Where it stands

GrMatrix MakeTransform(const Coord3f & at, const Rotation & turn, f32 size) {
    const Coord3f x = turn * Coord3f{size, 0, 0}, y = turn * Coord3f{0, size, 0},
                  z = turn * Coord3f{0, 0, size};
    // The turned and scaled axes form the columns, with the place as the fourth: a point {1, 0, 0}
    // lands at x + at.
    return GrMatrixFromRows({{x.x, y.x, z.x, at.x}, {x.y, y.y, z.y, at.y}, {x.z, y.z, z.z, at.z}});
}

// Returns a matrix for each bone with place already worked in, ready for SoftwareRenderer::Add. An
// id that no sequence has collects no tracks.
std::vector<GrMatrix> RenderModelPose(const RenderModel & body, u32 sequence, f32 seconds,
                                      const GrMatrix & place) {
    const MdlFile & file = body.file;
    const MdlTrack * track = file.tracks.Data();
    const MdlValue * values = file.values.Data();
    std::vector<MdlClip::Track> tracks;
    for (const MdlSequence & each : file.sequences)
        for (u32 left = each.trackCount; left; --left, ++track) {
            if (each.id == sequence)
                tracks.push_back({track->type, track->target, track->keyCount,
                                  file.times.Data() + track->firstTime, values});
            // Values have no offset of their own, unlike times, so the keys of tracks from other
            // sequences must be counted too.
            values += track->keyCount;
        }
    MdlPose pose;
    MdlPoseReset(file.bones.Count(), file.meshes.Count(), &pose);
    MdlPoseApply({tracks.data(), static_cast<u32>(tracks.size())}, seconds, 1, &pose);
    std::vector<GrMatrix> bones(file.bones.Count());
    MdlPoseBuildMatrices(file.bones.Data(), pose, place, bones.data());
    return bones;
}

// Gives the place of a thing fixed to the point, with its forward axis turned to the point's
// direction and moved along with the bone.
GrMatrix RenderAttachTransform(const RenderModel & body, const std::vector<GrMatrix> & bones, u32 key) {
    const auto point = std::ranges::find(body.file.attachPoints, key, &MdlAttachPoint::key);
    if (point == body.file.attachPoints.end()) ContentFail("photo", 0, "a body lacks point %x", key);
    // For a direction straight ahead or back the product is zero and Normalize falls back to
    // VEC_UP, which suits a turn by 0 or 180 degrees.
    const Coord3f axis = Normalize(Cross(VEC_FRONT, point->direction));  // the shortest way there
    // direction.y is the cosine of the angle to VEC_FRONT: {1, 0, 0} gives 90 degrees. The clamp
    // catches rounding just past 1, where acos has no result.
    const f32 degrees = std::acos(Clamp(point->direction.y, -1, 1)) * 57.29578f;
    return GrMatrixMultiply(bones[point->bone], MakeTransform(point->position, RotationAbout(axis, degrees)));
}
