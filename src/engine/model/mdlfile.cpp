// Reading model files. Everything that the engine later relies on is looked at here, once.
#include "engine/model/mdlfile.h"
#include "base/services/riff.h"
#include "engine/gr/ddi.h"
#include <cmath>

// --- Numbers -----------------------------------------------------------------------------------------

static constexpr f32 FARTHEST = 100000;  // from the origin, and the most of anything
static constexpr f32 SMALLEST = 0.0001f;

static bool IsSound(f32 value) { return std::fabs(value) <= FARTHEST; }  // false for what is no number
static bool IsSound(const Coord2f & v) { return IsSound(v.x) && IsSound(v.y); }
static bool IsSound(const Coord3f & v) { return IsSound(v.x) && IsSound(v.y) && IsSound(v.z); }
static bool IsPositive(f32 value) { return value >= SMALLEST && value <= FARTHEST; }
static bool IsRange(const f32 (&range)[2]) {
    return IsSound(range[0]) && IsSound(range[1]) && range[0] <= range[1];
}
static bool IsUnit(const Coord3f & v) { return std::fabs(v.x * v.x + v.y * v.y + v.z * v.z - 1) < 0.01f; }

// The owners' items are all there, and there is none without an owner.
template <class T>
static u64 CountItems(const TArray<T> & owners, u32 T::* count) {
    u64 sum = 0;
    for (const T & owner : owners) sum += owner.*count;
    return sum;
}

static bool IsIndex(u32 index, u32 count) { return index == MDL_NONE || index < count; }

// --- What each part of a file must be ----------------------------------------------------------------

static const char * CheckHeader(const MdlFile & file) {
    const MdlHeader & header = file.header;
    for (const ModelCylinder & cylinder : header.cylinders) {
        if (!IsSound(cylinder.radius) || cylinder.radius < 0 || !IsSound(cylinder.top) ||
            !IsSound(cylinder.bottom) || cylinder.top < cylinder.bottom)
            return "a cylinder has no size";
    }
    if (!IsSound(header.framingRadius) || !IsPositive(header.linkScale)) return "a size of the header";
    return nullptr;
}

static const char * CheckSkeleton(const MdlFile & file) {
    const u32 count = file.bones.Count();
    if (!count || count > MDL_MAX_BONES) return "the number of bones";
    for (u32 i = 0; i < count; ++i) {
        if (!IsIndex(file.bones[i].parent, i)) return "a bone stands before its parent";
        if (!IsSound(file.bones[i].position)) return "the place of a bone";
    }
    for (const MdlAttachPoint & point : file.attachPoints) {
        if (point.bone >= count || !IsSound(point.position) || !IsUnit(point.direction))
            return "an attach point";
    }
    return nullptr;
}

// Each set of coordinates up to the highest must be used. Gives how many there are, or MDL_NONE.
static u32 CountCoordSets(const MdlLayer * layers, u32 count) {
    u32 used = 0;
    for (u32 i = 0; i < count; ++i) {
        const i32 coords = layers[i].coords;
        if (coords < GR_COORDS_REFLECT || coords >= 4) return MDL_NONE;
        if (coords >= 0) used |= 1u << coords;
    }
    return used & (used + 1) ? MDL_NONE : MathBitCount(used);
}

static bool IsSortOrder(const MdlMaterial & material) {  // what is solid is drawn first
    static constexpr u32 LAST_SOLID = 3;
    const bool isSolid = material.blend <= GR_TEXOP_LOAD_IF_ALPHA;
    return material.sortOrder == GR_SORT_DEFAULT ||
           (isSolid ? material.sortOrder <= LAST_SOLID
                    : material.sortOrder > LAST_SOLID && material.sortOrder < GR_SORTS);
}

static const char * CheckMaterials(const MdlFile & file) {
    static constexpr u32 MAX_LAYERS = 4;
    static constexpr u32 BLENDS = 1u << GR_TEXOP_LOAD | 1u << GR_TEXOP_LOAD_IF_ALPHA | 1u << GR_TEXOP_ADD |
                                  1u << GR_TEXOP_ADD_BY_ALPHA | 1u << GR_TEXOP_SCREEN |
                                  1u << GR_TEXOP_BLEND_ALPHA | 1u << GR_TEXOP_MODULATE |
                                  1u << GR_TEXOP_MODULATE_2X;
    static constexpr u32 OPS = 1u << GR_TEXOP_ADD | 1u << GR_TEXOP_SCREEN | 1u << GR_TEXOP_BLEND_ALPHA |
                               1u << GR_TEXOP_MODULATE | 1u << GR_TEXOP_MODULATE_2X;
    static constexpr u32 FLAGS = GR_MATERIAL_NO_DEPTH_TEST | GR_MATERIAL_NO_DEPTH_WRITE |
                                 GR_MATERIAL_DISABLE_CULLING | GR_MATERIAL_NO_FOG |
                                 GR_MATERIAL_WRAPPED_LIGHT | GR_MATERIAL_NO_DIRECTIONAL_LIGHT |
                                 GR_MATERIAL_SORT_MASK;
    static constexpr u32 TEX_FLAGS = GR_TEXFLAG_CLAMP_U | GR_TEXFLAG_CLAMP_V | GR_TEXFLAG_ANISOTROPIC |
                                     GR_TEXFLAG_MIP_BIAS_UP | GR_TEXFLAG_MIP_BIAS_DOWN |
                                     GR_TEXFLAG_MIP_POINT | GR_TEXFLAG_MIP_LINEAR;
    if (CountItems(file.materials, &MdlMaterial::layerCount) != file.layers.Count())
        return "the number of layers";
    const MdlLayer * layer = file.layers.Data();
    for (const MdlMaterial & material : file.materials) {
        if (material.blend >= 32 || !(BLENDS >> material.blend & 1) || material.flags & ~FLAGS ||
            !IsSortOrder(material))
            return "a material";
        if (!material.layerCount || material.layerCount > MAX_LAYERS ||
            CountCoordSets(layer, material.layerCount) == MDL_NONE)
            return "the layers of a material";
        for (const MdlLayer * first = layer; layer < first + material.layerCount; ++layer) {
            if (layer == first ? layer->op != GR_TEXOP_LOAD || layer->flags
                               : layer->op >= 32 || !(OPS >> layer->op & 1))
                return "the operation of a layer";
            if (layer->flags > MDL_LAYER_UNTINTED || !IsIndex(layer->texture, file.textures.Count()) ||
                !IsIndex(layer->blit, MODEL_BLITS) || layer->texFlags & ~TEX_FLAGS || !IsSound(layer->scroll))
                return "a layer";
        }
    }
    return nullptr;
}

static const char * CheckVertices(const MdlMesh & mesh, const u8 * vertices, const u16 * indices) {
    const u32 stride = GrFvfGetStride(mesh.fvf);
    u32 group = 0;
    for (u32 i = 0; i < mesh.vertexCount; ++i, vertices += stride) {
        if (!IsSound(MemLoad<Coord3f>(vertices))) return "the place of a vertex";
        if (!(mesh.fvf & GR_FVF_GROUP)) continue;
        const u32 next = vertices[sizeof(Coord3f)];
        if (next < group || next >= mesh.groupCount) return "vertices do not stand group by group";
        group = next;
    }
    for (u32 i = 0; i < mesh.indexCount; ++i) {
        if (indices[i] >= mesh.vertexCount) return "a triangle has no such vertex";
    }
    return nullptr;
}

static const char * CheckMeshes(const MdlFile & file) {
    static constexpr u32 MAX_VERTICES = 65536, MAX_GROUPS = 256;
    static constexpr GrFvf KNOWN = GR_FVF_POSITION | GR_FVF_GROUP | GR_FVF_NORMAL | GR_FVF_TEXCOORD_MASK;
    u64 bytes = 0, indices = 0;
    TArray<u32> sets;  // of coordinates, of each material
    const MdlLayer * layer = file.layers.Data();
    for (const MdlMaterial & material : file.materials) {
        sets.Add(CountCoordSets(layer, material.layerCount));
        layer += material.layerCount;
    }
    for (const MdlMesh & mesh : file.meshes) {
        const MdlMesh * previous = &mesh == file.meshes.begin() ? nullptr : &mesh - 1;
        const u32 level = mesh.flags / MDL_MESH_LOD_UNIT;
        if (level && (level >= MDL_LOD_LEVELS || mesh.flags % MDL_MESH_LOD_UNIT || !previous ||
                      previous->flags % MDL_MESH_LOD_UNIT || previous->flags >= mesh.flags ||
                      previous->material != mesh.material))
            return "a mesh takes the place of one that it does not fit";
        const u32 given = MathBitCount(mesh.fvf & GR_FVF_TEXCOORD_MASK);
        if (mesh.material >= file.materials.Count() || mesh.vertexCount > MAX_VERTICES ||
            mesh.indexCount % 3 || !mesh.groupCount || mesh.groupCount > MAX_GROUPS)
            return "a mesh";
        if (!(mesh.fvf & GR_FVF_POSITION) || mesh.fvf & ~KNOWN || given > 4 ||
            (mesh.fvf & GR_FVF_TEXCOORD_MASK) != GR_FVF_TEXCOORDS(given) || given < sets[mesh.material] ||
            (mesh.groupCount > 1 && !(mesh.fvf & GR_FVF_GROUP)))
            return "the format of a mesh";
        const u64 meshBytes = u64{mesh.vertexCount} * GrFvfGetStride(mesh.fvf);
        if (bytes + meshBytes > file.vertices.Count() || indices + mesh.indexCount > file.indices.Count())
            return "the number of vertices";
        if (const char * error =
                CheckVertices(mesh, file.vertices.Data() + bytes, file.indices.Data() + indices))
            return error;
        bytes += meshBytes;
        indices += mesh.indexCount;
    }
    if (bytes != file.vertices.Count() || indices != file.indices.Count() ||
        CountItems(file.meshes, &MdlMesh::groupCount) != file.groups.Count())
        return "vertices without a mesh";
    for (const MdlGroup & group : file.groups) {
        if (!group.boneCount || group.boneCount > 4) return "a group";
        for (u32 i = 0; i < group.boneCount; ++i) {
            if (group.bones[i] >= file.bones.Count()) return "a group follows no bone";
        }
    }
    return nullptr;
}

static bool IsKey(u32 type, const MdlValue & value) {
    const f32 * v = value.v;
    switch (type) {
    case MDL_TRACK_ROTATION:
        return std::fabs(v[0] * v[0] + v[1] * v[1] + v[2] * v[2] + v[3] * v[3] - 1) < 0.01f;
    case MDL_TRACK_TRANSLATION: return IsSound(Coord3f{v[0], v[1], v[2]}) && v[3] == 0;
    case MDL_TRACK_SCALE: return v[0] >= 0.001f && v[0] <= 1000;
    case MDL_TRACK_ALPHA: return v[0] >= 0 && v[0] <= 1;
    default: return IsSound(v[0]);
    }
}

static const char * CheckTracks(const MdlFile & file) {
    const u32 targets[MDL_TRACK_TYPES] = {file.bones.Count(), file.bones.Count(), file.bones.Count(),
                                          file.meshes.Count(), MDL_MAX_SWITCHES};
    const MdlValue * value = file.values.Data();
    for (const MdlTrack & track : file.tracks) {
        if (track.type >= MDL_TRACK_TYPES || track.target >= targets[track.type])
            return "the target of a track";
        if (!track.keyCount || track.keyCount > file.values.end() - value ||
            u64{track.firstTime} + track.keyCount > file.times.Count())
            return "the keys of a track";
        const f32 * times = file.times.Data() + track.firstTime;
        for (u32 i = 0; i < track.keyCount; ++i) {
            if (!(times[i] >= 0 && times[i] <= FARTHEST) || (i && times[i] - times[i - 1] < SMALLEST))
                return "the times of a track do not rise";
            if (!IsKey(track.type, *value++)) return "the value of a key";
        }
    }
    return value == file.values.end() ? nullptr : "values without a track";
}

static const char * CheckSequences(const MdlFile & file) {
    if (CountItems(file.sequences, &MdlSequence::eventCount) != file.events.Count() ||
        CountItems(file.sequences, &MdlSequence::trackCount) != file.tracks.Count())
        return "events or tracks without a sequence";
    const ModelSeqEvent * event = file.events.Data();
    const MdlSequence * previous = nullptr;
    for (const MdlSequence & sequence : file.sequences) {
        if (!(sequence.seconds >= 0.001f && sequence.seconds <= 3600)) return "the length of a sequence";
        if (previous && previous->id > sequence.id) return "sequences do not stand in the order of their ids";
        previous = &sequence;
        f32 time = 0;
        for (u32 i = 0; i < sequence.eventCount; ++i, ++event) {
            if (!(event->time >= time && event->time <= sequence.seconds)) return "the time of an event";
            time = event->time;
        }
    }
    return CheckTracks(file);
}

template <class T>
static bool AreKeysSound(const T * keys, u32 count) {
    for (u32 i = 0; i < count; ++i) {
        if (!(keys[i].time >= (i ? keys[i - 1].time : 0) && keys[i].time <= FARTHEST)) return false;
    }
    return true;
}

static bool IsEmitter(const MdlEmitter & emitter, u32 bones) {
    const GrCloudEmitterDef & def = emitter.def;
    return IsIndex(emitter.bone, bones) && IsSound(emitter.position) &&
           IsIndex(emitter.switchIndex, MDL_MAX_SWITCHES) && def.shape < GR_CLOUD_SHAPES &&
           IsPositive(def.period) && IsSound(def.velocity) && IsRange(def.extent) && IsRange(def.inherit) &&
           IsRange(def.offsetSpeed) && IsRange(def.randomVelocity) && IsRange(def.mass) &&
           IsPositive(def.mass[0]);
}

static bool IsCloud(const MdlCloud & cloud, const MdlFile & file) {
    static constexpr u32 MAX_PICTURES = 64;  // a side
    const bool hasPictures = cloud.flipbookFrameCount != 0;
    return cloud.material < file.materials.Count() && IsIndex(cloud.bone, file.bones.Count()) &&
           IsPositive(cloud.size) && IsSound(cloud.force) && IsSound(cloud.acceleration) &&
           IsSound(cloud.drag) && IsRange(cloud.lifetime) && IsPositive(cloud.lifetime[0]) &&
           !(cloud.flags & ~(GR_CLOUD_QUAD_GEOMETRY | GR_CLOUD_FLAT_QUADS)) &&
           (!hasPictures ||
            (cloud.columns && cloud.columns <= MAX_PICTURES && cloud.rows && cloud.rows <= MAX_PICTURES &&
             cloud.firstFlipbookFrame < cloud.columns * cloud.rows &&
             cloud.flipbookFrameCount <= cloud.columns * cloud.rows - cloud.firstFlipbookFrame &&
             IsSound(cloud.flipbookFramesPerSecond) && cloud.flipbookFramesPerSecond >= 0));
}

static const char * CheckClouds(const MdlFile & file) {
    if (CountItems(file.clouds, &MdlCloud::emitterCount) != file.emitters.Count() ||
        CountItems(file.clouds, &MdlCloud::scaleCount) != file.scales.Count() ||
        CountItems(file.clouds, &MdlCloud::obstacleCount) != file.obstacles.Count() ||
        CountItems(file.clouds, &MdlCloud::colorCount) +
                CountItems(file.lightnings, &MdlLightning::colorCount) !=
            file.colors.Count())
        return "emitters or keys without a cloud";
    const MdlColorKey * colors = file.colors.Data();
    const MdlScaleKey * scales = file.scales.Data();
    for (const MdlCloud & cloud : file.clouds) {
        if (!IsCloud(cloud, file)) return "a cloud";
        if (!AreKeysSound(colors, cloud.colorCount) || !AreKeysSound(scales, cloud.scaleCount))
            return "the keys of a cloud";
        colors += cloud.colorCount;
        scales += cloud.scaleCount;
    }
    for (const MdlScaleKey & key : file.scales) {
        if (!IsSound(key.scale)) return "the size of a particle";
    }
    const MdlEmitter * emitter = file.emitters.Data();
    for (const MdlCloud & cloud : file.clouds) {
        for (const MdlEmitter * end = emitter + cloud.emitterCount; emitter < end; ++emitter) {
            if (!IsEmitter(*emitter, file.bones.Count())) return "an emitter";
            if (emitter->def.shape == GR_CLOUD_SHAPE_MODEL && cloud.bone != MDL_NONE)
                return "an emitter spreads over meshes, which are in the world, and its cloud is not";
        }
    }
    for (const GrCloudObstacle & obstacle : file.obstacles) {
        if (obstacle.type >= GR_CLOUD_OBSTACLES || !IsUnit(obstacle.plane.n) || !IsSound(obstacle.plane.d) ||
            !(obstacle.friction >= 0 && obstacle.friction <= 1))
            return "an obstacle";
    }
    return nullptr;
}

static bool IsBoltEnd(const MdlLightningEndpoint & end, u32 bones) {
    return IsIndex(end.bone, bones) && end.endpoint.shape < GR_LIGHTNING_EP_SHAPES &&
           IsRange(end.endpoint.range) && IsSound(end.endpoint.position);
}

static const char * CheckBolts(const MdlFile & file) {
    static constexpr u32 MAX_SEGMENTS = 256;
    const MdlColorKey * colors = file.colors.Data() + CountItems(file.clouds, &MdlCloud::colorCount);
    for (const MdlLightning & bolts : file.lightnings) {
        const GrLightningDef & def = bolts.def;
        if (bolts.material >= file.materials.Count() || !IsIndex(bolts.switchIndex, MDL_MAX_SWITCHES) ||
            !IsPositive(bolts.period) || !IsBoltEnd(bolts.source, file.bones.Count()) ||
            !IsBoltEnd(bolts.target, file.bones.Count()))
            return "a lightning";
        if (!IsRange(def.life) || !IsPositive(def.life[0]) || !IsSound(def.strikeRate) ||
            def.strikeRate < 0 || !def.numSegments || def.numSegments > MAX_SEGMENTS ||
            !IsSound(def.scrollRate) || !IsPositive(def.textureLength) || !IsPositive(def.halfWidth) ||
            !IsSound(def.amplitude) || def.flags & ~GR_LIGHTNING_RANDOM_PHASE ||
            !AreKeysSound(colors, bolts.colorCount))
            return "the bolts of a lightning";
        colors += bolts.colorCount;
    }
    return nullptr;
}

static const char * CheckTrails(const MdlFile & file) {
    static constexpr f32 MAX_PIECES = 1000;
    for (const MdlTrail & trail : file.trails) {
        if (trail.material >= file.materials.Count() || !IsIndex(trail.switchIndex, MDL_MAX_SWITCHES) ||
            trail.bone >= file.bones.Count() || !IsSound(trail.a) || !IsSound(trail.b) ||
            !IsPositive(trail.lifeTime) || !IsPositive(trail.period) ||
            trail.lifeTime > trail.period * MAX_PIECES || !IsSound(trail.textureScale) ||
            trail.flags & ~(GR_STREAK_OPAQUE | GR_STREAK_TEXTURE_FIXED | GR_STREAK_BY_DISTANCE))
            return "a trail";
    }
    return nullptr;
}

static const char * CheckCloth(const MdlFile & file) {
    static constexpr u32 MAX_VERTICES = 4096, MAX_ITERATIONS = 31;
    if (CountItems(file.cloths, &MdlCloth::vertexCount) != file.clothVertices.Count() ||
        CountItems(file.cloths, &MdlCloth::indexCount) != file.clothIndices.Count() ||
        CountItems(file.cloths, &MdlCloth::constraintCount) != file.constraints.Count() ||
        CountItems(file.cloths, &MdlCloth::colliderCount) != file.colliders.Count())
        return "vertices or constraints without a cloth";
    const u16 * index = file.clothIndices.Data();
    for (const MdlCloth & cloth : file.cloths) {
        if (cloth.material >= file.materials.Count() || cloth.vertexCount > MAX_VERTICES ||
            !cloth.lockedCount || cloth.lockedCount > cloth.vertexCount || cloth.indexCount % 3 ||
            !cloth.iterations || cloth.iterations > MAX_ITERATIONS || !IsPositive(cloth.mass) ||
            cloth.flags & ~(GR_CLOTH_TWO_SIDED | GR_CLOTH_UNIT_NORMALS))
            return "a cloth";
        for (const u16 * end = index + cloth.indexCount; index < end; ++index) {
            if (*index >= cloth.vertexCount) return "a triangle of a cloth has no such vertex";
        }
    }
    for (const MdlClothVertex & vertex : file.clothVertices) {
        if (!IsSound(vertex.position) || !IsSound(vertex.texCoords) || vertex.bone >= file.bones.Count())
            return "a vertex of a cloth";
    }
    for (const GrClothCollider & collider :
         file.colliders) {  // what a constraint must be, the cloth itself checks
        if (collider.type >= GR_CLOTH_COLLIDERS || collider.transform >= file.bones.Count() ||
            !IsSound(collider.position) || !IsSound(collider.direction) || !IsSound(collider.radius))
            return "what a cloth runs into";
    }
    return nullptr;
}

static const char * CheckCollision(const MdlFile & file) {
    static constexpr u32 MAX_TRIANGLES = 65536 / 3;
    if (CountItems(file.floors, &MdlFloor::triangleCount) != file.triangles.Count() ||
        CountItems(file.solids, &MdlSolid::planeCount) != file.planes.Count())
        return "triangles or planes without an owner";
    for (const MdlFloor & floor : file.floors) {
        if (floor.triangleCount > MAX_TRIANGLES) return "a floor";
    }
    for (const MdlTriangle & triangle : file.triangles) {
        for (const Coord3f & corner : triangle.corners) {
            if (!IsSound(corner)) return "the triangle of a floor";
        }
    }
    for (const MdlOutlinePoint & point : file.outline) {
        if (!IsSound(point.position)) return "a point of the outline";
    }
    for (const MdlRadius & radius : file.radii) {
        if (!IsSound(radius.radius) || radius.radius < 0) return "a radius";
    }
    for (const MdlShape & shape : file.shapes) {
        if (!IsSound(shape.a) || !IsSound(shape.b)) return "a shape";
    }
    for (const MdlSolid & solid : file.solids) {
        if (solid.type >= MDL_SOLID_TYPES) return "a solid";
    }
    for (const GrPlane & plane : file.planes) {
        if (!IsUnit(plane.n) || !IsSound(plane.d)) return "the plane of a solid";
    }
    return nullptr;
}

const char * MdlFileCheck(const MdlFile & file) {
    for (const auto check : {CheckHeader, CheckSkeleton, CheckMaterials, CheckMeshes, CheckSequences,
                             CheckClouds, CheckBolts, CheckTrails, CheckCloth, CheckCollision}) {
        if (const char * error = check(file)) return error;
    }
    return nullptr;
}

// --- Chunks ------------------------------------------------------------------------------------------

template <class T>
static bool ReadChunk(HRiff riff, u32 chunk, TArray<T> * array) {
    u32 bytes;
    const u8 * data = static_cast<const u8 *>(RiffLockChunk(riff, chunk, &bytes));
    const usize content = bytes - sizeof(u32);
    if (!data) return true;
    const bool isGood = bytes >= sizeof(u32) && MemLoad<u32>(data) == MDL_VERSION && content % sizeof(T) == 0;
    array->Clear();
    if (isGood && content)
        MemCopy(array->AddUninit(static_cast<u32>(content / sizeof(T))), data + sizeof(u32), content);
    RiffUnlockChunk(riff, chunk);
    return isGood;
}

static const char * ReadChunks(HRiff riff, bool isCollision, MdlFile * file) {
    TArray<MdlHeader> header;
    if (!ReadChunk(riff, MDL_CHUNK_HEADER, &header) || header.Count() != 1) return "its header";
    file->header = header[0];
    bool isGood = true;
    const auto read = [&](u32 chunk, auto & array) { isGood = isGood && ReadChunk(riff, chunk, &array); };
    if (isCollision)
        MdlForEachCollisionArray(*file, read);
    else
        MdlForEachArray(*file, read);
    if (!isGood) return "the version or length of a chunk";
    return isCollision ? CheckCollision(*file) : MdlFileCheck(*file);
}

static const char * Read(u32 bytes, const void * data, bool isCollision, MdlFile * file) {
    if (RiffGetType(bytes, data) != RIFF_TYPE_MODEL) return "it is no model file";
    const HRiff riff = RiffOpen(RIFF_OPEN_NO_COPY, bytes, data);
    if (!riff) return "it is no model file";
    const char * error = ReadChunks(riff, isCollision, file);
    HandleClose(riff);
    return error;
}

const char * MdlFileRead(u32 bytes, const void * data, MdlFile * file) {
    return Read(bytes, data, false, file);
}
const char * MdlFileReadCollision(u32 bytes, const void * data, MdlFile * file) {
    return Read(bytes, data, true, file);
}
