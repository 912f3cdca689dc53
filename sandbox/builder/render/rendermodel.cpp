/*
 * Turns model files into meshes, materials and matrices that can be drawn on the CPU.
 * RenderGetModel loads a model once into a shared map under a lock: it parses the file, gathers
 * meshes and cloths, then combines the layers of each material into one ARGB texture and an
 * optional emissive one. RenderBuildMaterials repeats that last step for other body colours. For
 * an animated body, RenderCalcBoneTransforms must run first, as RenderAttachTransform needs its
 * matrices to place a model on a bone.
 */
#include "sandbox/builder/render/rendermodel.h"
#include "engine/gr/img/grimage.h"
#include "engine/gr/img/imgadj.h"
#include "engine/gr/math/grmatrix.h"
#include <algorithm>
#include <cstring>
#include <map>
#include <mutex>

// --- textures

RenderTexture RenderTextureFromImage(u8 ** image, GrFormat format, Coord2u dims, u32 levels) {
    RenderTexture texture = {dims, {}};
    const ImgBits argb = GrImageAlloc(GR_FORMAT_ARGB8888, dims, levels);
    constexpr u32 NO_FLAGS = 0;
    GrImageBlt(argb, IMG_NO_PALETTE, GR_FORMAT_ARGB8888, image, IMG_NO_PALETTE, format, dims, levels,
               NO_FLAGS);
    // Levels are copied out one by one, as tightly packed rows, so that the texture owns its
    // texels and the converted image can be freed.
    for (u32 level = 0; level < levels; ++level) {
        const Coord2u levelDims = ImgCalcLevelDims(dims, level);
        std::vector<u32> & texels = texture.levels.emplace_back(usize{levelDims.x} * levelDims.y);
        std::memcpy(texels.data(), argb[level], texels.size() * sizeof(u32));
    }
    GrImageFree(argb);
    return texture;
}

RenderTexture RenderTextureRead(u32 fileId) {
    const std::string file = ContentReadOutput(fileId);
    ImgBits image;
    GrFormat format;
    Coord2u dims;
    u32 levels;
    if (!GrImageDecode(file.data(), file.size(), &image, IMG_NO_PALETTE, &format, &dims, &levels))
        ContentFail("renderer", 0, "%u is not an image", fileId);
    RenderTexture texture = RenderTextureFromImage(image, format, dims, levels);
    GrImageFree(image);
    return texture;
}

static Color ToColor(u32 argb) {
    const auto channel = [=](u32 shift) { return static_cast<f32>(argb >> shift & 0xFF) * (1.0f / 255); };
    return {channel(16), channel(8), channel(0), channel(24)};
}
// Rounds to the nearest byte: 0.5 becomes 127.5 + 0.5 = 128. A byte that went through ToColor
// unchanged comes back as the same byte.
static u32 ToArgb(const Color & color) {
    const auto channel = [](f32 value) { return static_cast<u32>(Clamp(value) * 255 + 0.5f); };
    return channel(color.a) << 24 | channel(color.r) << 16 | channel(color.g) << 8 | channel(color.b);
}

Color RenderTexture::Sample(const Coord3f & uv, u32 level) const {
    // Levels beyond the smallest use the smallest. There must be at least one level, as the size
    // minus 1 would wrap around at 0.
    level = std::min(level, static_cast<u32>(levels.size()) - 1);
    const Coord2u levelDims = ImgCalcLevelDims(dims, level);
    // The half texel puts texel centres at whole numbers. With a width of 4, uv.x = 0.5 gives x =
    // 1.5, an even mix of columns 1 and 2; uv.x = 0 gives -0.5, an even mix of columns 3 and 0.
    const f32 x = uv.x * static_cast<f32>(levelDims.x) - 0.5f,
              y = uv.y * static_cast<f32>(levelDims.y) - 0.5f;
    const f32 column = std::floor(x), row = std::floor(y), u = x - column, v = y - row;
    // Goes through i32 because converting a negative float straight to unsigned is undefined.
    // Column -1 becomes 0xFFFFFFFF, which the mask below turns into the last column.
    const u32 left = static_cast<u32>(static_cast<i32>(column)),
              top = static_cast<u32>(static_cast<i32>(row));
    const auto texel = [&](u32 dx, u32 dy) {  // wraps around: both sides are powers of two
        return ToColor(levels[level][usize{(top + dy) & (levelDims.y - 1)} * levelDims.x +
                                     ((left + dx) & (levelDims.x - 1))]);
    };
    // The comparisons give 0 or 1, which picks the nearest of the four texels.
    if (level) return texel(u > 0.5f, v > 0.5f);  // mipmaps are not interpolated
    return Mix(Mix(texel(0, 0), texel(1, 0), u), Mix(texel(0, 1), texel(1, 1), u), v);
}

// --- materials

static void ApplyDye(const GrColorAdjustment & dye, RenderTexture * texture) {
    ImgColorMatrix matrix;
    ImgMatrixIdentity(&matrix);
    ImgMatrixBrightnessContrast(dye.brightness, dye.contrast, &matrix);
    ImgMatrixHueSaturation(dye.hue, dye.saturation, dye.value, &matrix);
    // One matrix serves all levels, so mipmaps keep matching the largest. Each level is a vector
    // of its own and is therefore passed as an image with a single level.
    for (u32 level = 0; level < texture->levels.size(); ++level) {
        u8 * const bits[] = {reinterpret_cast<u8 *>(texture->levels[level].data()), nullptr};
        ImgAdjustColors(bits, GR_FORMAT_ARGB8888, ImgCalcLevelDims(texture->dims, level), 1, matrix);
    }
}

// Blends a texture over another of the same size, which keeps its alpha.
static void BlendOver(const RenderTexture & overlay, RenderTexture * base) {
    // The smaller count wins at both loops, so a mismatch in size leaves the rest of the base as
    // it was instead of reading past the end.
    for (usize level = 0; level < std::min(overlay.levels.size(), base->levels.size()); ++level)
        for (usize i = 0; i < std::min(overlay.levels[level].size(), base->levels[level].size()); ++i) {
            const Color above = ToColor(overlay.levels[level][i]), below = ToColor(base->levels[level][i]);
            // The overlay's alpha is the weight: at 128, a base channel of 200 under 100 becomes
            // 150.
            Color color = Mix(below, above, above.a);
            color.a = below.a;
            base->levels[level][i] = ToArgb(color);
        }
}
// Multiplies each colour channel and ignores the alpha of the tint. A channel of 200 with a tint
// of 128 becomes 100; the default tint, ~0u, is white and changes nothing.
static void ApplyTint(u32 argb, RenderTexture * texture) {
    const Color tint = ToColor(argb);
    for (std::vector<u32> & level : texture->levels)
        for (u32 & texel : level) {
            const Color color = ToColor(texel);
            texel = ToArgb({color.r * tint.r, color.g * tint.g, color.b * tint.b, color.a});
        }
}

// clears the colour of transparent texels, which emit no light
static RenderTexture ClearTransparent(RenderTexture texture) {
    // Sample mixes neighbouring texels without regard to alpha, so colour left in a transparent
    // texel would bleed into the glow beside it.
    for (std::vector<u32> & level : texture.levels)
        for (u32 & texel : level)
            if (!(texel >> 24)) texel = 0;
    return texture;
}

// `layers` points to the first layer of this material, which is the base. The others are blended
// over it in passes, and the order of the passes decides which of them take the body colour.
static RenderMaterial BuildMaterial(const MdlFile & file, const MdlMaterial & source, const MdlLayer * layers,
                                    const RenderBodyColors & colors) {
    RenderMaterial material = {.isAlphaTested = source.blend == GR_TEXOP_LOAD_IF_ALPHA,
                               .isLit = source.isLit != 0};
    // The layer count is tested before layers[0], which would belong to the next material if this
    // one had no layers.
    material.isVisible = (source.blend == GR_TEXOP_LOAD || material.isAlphaTested) && source.layerCount &&
                         layers[0].texture != MDL_NONE;
    if (!material.isVisible) return material;
    material.texture = RenderTextureRead(file.textures[layers[0].texture]);
    const auto addLayers = [&](u32 flags) {
        for (u32 i = 1; i < source.layerCount; ++i) {
            // Flags are compared as a whole, so a layer takes part only in the pass with exactly
            // its flags. Layers with a nonzero `coords` are left out.
            if (layers[i].flags != flags || layers[i].texture == MDL_NONE || layers[i].coords) continue;
            RenderTexture overlay = RenderTextureRead(file.textures[layers[i].texture]);
            // The dye is applied before blending, so it colours this overlay and not what lies
            // below.
            if (layers[i].blit == MODEL_BLIT_DYE) ApplyDye(colors.dye, &overlay);
            if (flags & MDL_LAYER_EMISSIVE)
                material.emissive = ClearTransparent(std::move(overlay));
            else
                BlendOver(overlay, &material.texture);
        }
    };
    constexpr u32 TINTED_LAYERS = 0;
    // These go in before the tint and are coloured with the base; untinted layers follow it and
    // keep their own colours.
    addLayers(TINTED_LAYERS);
    // body colour 0: the skin; 1: the hair
    if (source.color != MDL_NONE) ApplyTint(source.color ? colors.hair : colors.skin, &material.texture);
    addLayers(MDL_LAYER_UNTINTED), addLayers(MDL_LAYER_EMISSIVE);
    return material;
}

// Gives one entry per material of the file, in the same order, invisible ones included, so that
// the material index of a mesh stays valid.
std::vector<RenderMaterial> RenderBuildMaterials(const RenderModel & model, const RenderBodyColors & colors) {
    std::vector<RenderMaterial> materials;
    const MdlLayer * layers = model.file.layers.Data();
    for (const MdlMaterial & material : model.file.materials) {
        materials.push_back(BuildMaterial(model.file, material, layers, colors));
        // The layers of all materials lie in one array, so this step is needed even for a material
        // that turned out invisible.
        layers += material.layerCount;
    }
    return materials;
}

// --- models

// Reads the meshes of the highest level of detail, without billboards.
static void ReadMeshes(RenderModel * model) {
    constexpr u32 LOD_MASK = (MDL_LOD_LEVELS - 1) * MDL_MESH_LOD_UNIT;
    const MdlFile & file = model->file;
    const u8 * vertex = file.vertices.Data();
    const u16 * index = file.indices.Data();
    const MdlGroup * group = file.groups.Data();
    // Vertices, indices and groups of all meshes follow one another. Each mesh is therefore read
    // in full and the cursors advanced before it is decided whether to keep it.
    for (const MdlMesh & mesh : file.meshes) {
        RenderMesh meshData = {
            mesh.material, {}, {index, index + mesh.indexCount}, {group, group + mesh.groupCount}};
        for (u32 i = 0; i < mesh.vertexCount; ++i, vertex += GrFvfGetStride(mesh.fvf)) {
            // A second cursor reads the fields used here, while the loop advances by the full
            // stride and so skips any fields behind them.
            const u8 * source = vertex;
            const auto read = [&](auto * value) {
                std::memcpy(value, source, sizeof(*value));
                source += sizeof(*value);
            };
            // The new vertex is zeroed, so a format without groups leaves it in group 0.
            RenderVertex & v = meshData.vertices.emplace_back();
            read(&v.position);
            if (mesh.fvf & GR_FVF_GROUP) read(&v.group);
            read(&v.normal), read(&v.uv);
            // Covers the meshes that are dropped below as well, but not the cloths.
            model->radius = std::max(model->radius, Length(v.position));
        }
        index += mesh.indexCount, group += mesh.groupCount;
        if (!(mesh.flags & (LOD_MASK | MDL_MESH_BILLBOARD))) model->meshes.push_back(std::move(meshData));
    }
}

static void ReadCloths(RenderModel * model) {  // in their rest shape
    const MdlFile & file = model->file;
    const MdlClothVertex * vertex = file.clothVertices.Data();
    const u16 * index = file.clothIndices.Data();
    for (const MdlCloth & cloth : file.cloths) {
        RenderMesh meshData = {cloth.material, {}, {index, index + cloth.indexCount}, {}};
        for (u32 i = 0; i < cloth.vertexCount; ++i, ++vertex) {
            meshData.vertices.push_back({vertex->position, {}, vertex->texCoords, i});
            // Each cloth vertex gets a group of its own with a single bone, and its group number
            // is its index in the mesh.
            meshData.groups.push_back({1, {vertex->bone}});
        }
        // Adds up the normals of the triangles around each vertex. A cross product is twice as
        // long as the triangle's area, so large triangles count for more. The sums are not
        // normalized here.
        for (usize i = 0; i + 2 < meshData.indices.size(); i += 3) {
            RenderVertex * const corners[] = {&meshData.vertices[meshData.indices[i]],
                                              &meshData.vertices[meshData.indices[i + 1]],
                                              &meshData.vertices[meshData.indices[i + 2]]};
            const Coord3f triangleNormal = Cross(corners[1]->position - corners[0]->position,
                                                 corners[2]->position - corners[0]->position);
            for (RenderVertex * corner : corners) corner->normal = corner->normal + triangleNormal;
        }
        index += cloth.indexCount;
        model->meshes.push_back(std::move(meshData));
    }
}

const RenderModel & RenderGetModel(u32 fileId) {
    static std::mutex s_mutex;
    static std::map<u32, RenderModel> s_models;
    // Held while loading, so a second thread that wants the same model waits for the finished one.
    // Loading must not call this function again, as the mutex is not recursive.
    const std::scoped_lock lock(s_mutex);
    const auto [entry, isNew] = s_models.try_emplace(fileId);
    // The reference outlives the lock: a std::map does not move its entries when others are added.
    RenderModel & model = entry->second;
    if (!isNew) return model;
    const std::string file = ContentReadOutput(fileId);
    if (const char * error = MdlFileRead(static_cast<u32>(file.size()), file.data(), &model.file))
        ContentFail("renderer", 0, "model %u: %s", fileId, error);
    ReadMeshes(&model), ReadCloths(&model);
    model.materials = RenderBuildMaterials(model, {});
    return model;
}

// --- transforms

GrMatrix MakeTransform(const Coord3f & position, const Rotation & rotation, f32 scale) {
    // The scaled and rotated axes become the columns of the matrix, with the position as the
    // fourth. Without rotation, at scale 2 and position (5, 0, 0), the point (1, 0, 0) lands on
    // (7, 0, 0).
    const Coord3f x = rotation * Coord3f{scale, 0, 0}, y = rotation * Coord3f{0, scale, 0},
                  z = rotation * Coord3f{0, 0, scale};
    return GrMatrixFromRows(
        {{x.x, y.x, z.x, position.x}, {x.y, y.y, z.y, position.y}, {x.z, y.z, z.z, position.z}});
}

std::vector<GrMatrix> RenderCalcBoneTransforms(const RenderModel & body, u32 sequenceId, f32 seconds,
                                               const GrMatrix & transform) {
    const MdlFile & file = body.file;
    const MdlTrack * track = file.tracks.Data();
    const MdlValue * values = file.values.Data();
    std::vector<MdlClip::Track> tracks;
    for (const MdlSequence & sequence : file.sequences)
        for (u32 remaining = sequence.trackCount; remaining; --remaining, ++track) {
            if (sequence.id == sequenceId)
                tracks.push_back({track->type, track->target, track->keyCount,
                                  file.times.Data() + track->firstTime, values});
            // Tracks store no start for their values, so those of other sequences must be counted
            // too: after tracks with 4 and 2 keys, the third starts at value 6. Times are found by
            // `firstTime` instead.
            values += track->keyCount;
        }
    MdlPose pose;
    // Starts from the reset pose, which is what remains if no track has the given sequence id.
    MdlPoseReset(file.bones.Count(), file.meshes.Count(), &pose);
    MdlPoseApply({tracks.data(), static_cast<u32>(tracks.size())}, seconds, 1, &pose);
    std::vector<GrMatrix> bones(file.bones.Count());
    MdlPoseBuildMatrices(file.bones.Data(), pose, transform, bones.data());
    return bones;
}

GrMatrix RenderAttachTransform(const RenderModel & body, const std::vector<GrMatrix> & bones, u32 key) {
    const auto point = std::ranges::find(body.file.attachPoints, key, &MdlAttachPoint::key);
    if (point == body.file.attachPoints.end()) ContentFail("renderer", 0, "a body lacks point %x", key);
    const Coord3f axis = Normalize(Cross(VEC_FRONT, point->direction));  // the shortest rotation
    // The direction must have length 1, so that its y is the cosine of the angle to the front: 0
    // gives 90 degrees. Clamping keeps a value that rounding pushed just above 1 from becoming
    // NaN.
    const f32 degrees = std::acos(Clamp(point->direction.y, -1, 1)) * 57.29578f;
    // The point's own offset and rotation apply first, then its bone. `bones` must come from the
    // same body.
    return GrMatrixMultiply(bones[point->bone], MakeTransform(point->position, RotationAbout(axis, degrees)));
}
