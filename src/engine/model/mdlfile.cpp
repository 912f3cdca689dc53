// Reads and validates model files. Everything that the engine later relies on is checked here, once.
#include "engine/model/mdlfile.h"
#include "base/services/riff.h"
#include "engine/gr/ddi.h"
#include "engine/gr/model/grgeoint.h"
#include <cmath>

// --- Numbers -----------------------------------------------------------------------------------------

static constexpr f32 MAX_COORD = 100000;  // limit for coordinates and all other values
// Smallest value accepted where zero makes no sense, and also the smallest gap between two key
// times of a track.
static constexpr f32 MIN_POSITIVE = 0.0001f;

// Infinity fails as well, so that all accepted values are finite.
static bool IsValidNumber(f32 value) { return std::fabs(value) <= MAX_COORD; }  // false for NaN
static bool IsValidNumber(const Coord2f & v) { return IsValidNumber(v.x) && IsValidNumber(v.y); }
static bool IsValidNumber(const Coord3f & v) {
    return IsValidNumber(v.x) && IsValidNumber(v.y) && IsValidNumber(v.z);
}
// NaN fails both comparisons. Zero and tiny values such as 0.00005 are rejected too.
static bool IsPositive(f32 value) { return value >= MIN_POSITIVE && value <= MAX_COORD; }
// Both ends may be equal, which gives a constant.
static bool IsValidRange(const f32 (&range)[2]) {
    return IsValidNumber(range[0]) && IsValidNumber(range[1]) && range[0] <= range[1];
}
// Compares the squared length, so lengths from about 0.995 to 1.005 pass. The zero vector fails,
// as its difference is 1.
static bool IsUnitVector(const Coord3f & v) {
    return std::fabs(v.x * v.x + v.y * v.y + v.z * v.z - 1) < 0.01f;
}

// Sums up the items of all owners. The items' array must have exactly this many.
template <class T>
static u64 SumCounts(const TArray<T> & owners, u32 T::* count) {
    // 64 bits keep damaged counts from wrapping around to a plausible sum: 0xFFFFFFFF and 2 would
    // give 1 in 32 bits.
    u64 sum = 0;
    for (const T & owner : owners) sum += owner.*count;
    return sum;
}

// MDL_NONE stands for an absent reference, so callers that need a real one compare with the count
// themselves.
static bool IsIndexOrNone(u32 index, u32 count) { return index == MDL_NONE || index < count; }

// --- Validation --------------------------------------------------------------------------------------

static const char * CheckHeader(const MdlFile & file) {
    const MdlHeader & header = file.header;
    for (const ModelCylinder & cylinder : header.cylinders) {
        // A radius of zero and a cylinder without height are allowed, but not one that is upside
        // down.
        if (!IsValidNumber(cylinder.radius) || cylinder.radius < 0 || !IsValidNumber(cylinder.top) ||
            !IsValidNumber(cylinder.bottom) || cylinder.top < cylinder.bottom)
            return "a bounding cylinder is invalid";
    }
    if (!IsValidNumber(header.framingRadius) || !IsPositive(header.linkScale))
        return "the framing radius or link scale is invalid";
    return nullptr;
}

static const char * CheckSkeleton(const MdlFile & file) {
    const u32 boneCount = file.bones.Count();
    if (!boneCount || boneCount > MDL_MAX_BONES) return "it has no or too many bones";
    for (u32 i = 0; i < boneCount; ++i) {
        // Passing i as the count only allows parents with a lower index. This rules out cycles,
        // makes bone 0 a root, and lets a single pass over the bones handle each parent before its
        // children.
        if (!IsIndexOrNone(file.bones[i].parent, i)) return "a bone precedes its parent";
        if (!IsValidNumber(file.bones[i].position)) return "the position of a bone is invalid";
    }
    for (const MdlAttachPoint & point : file.attachPoints) {
        // Unlike a bone's parent, the bone of an attach point is mandatory: MDL_NONE fails here
        // because it is not below the bone count.
        if (point.bone >= boneCount || !IsValidNumber(point.position) || !IsUnitVector(point.direction))
            return "an attach point is invalid";
    }
    return nullptr;
}

// Counts the texture sets that a material uses. Returns MDL_NONE if an index is invalid, or a lower set is unused.
static u32 CountCoordSets(const MdlLayer * layers, u32 count) {
    constexpr i32 MAX_SETS = 4;
    u32 usedSetMask = 0;
    for (u32 i = 0; i < count; ++i) {
        const i32 coords = layers[i].coords;
        // Negative values down to GR_COORDS_REFLECT are coordinates that do not come from the
        // vertices, so they are valid but occupy no set.
        if (coords < GR_COORDS_REFLECT || coords >= MAX_SETS) return MDL_NONE;
        if (coords >= 0) usedSetMask |= 1u << coords;
    }
    // A mask without gaps has only ones at its low end, so adding 1 clears them all. Sets 0 and 1
    // give 3 & 4 = 0, hence 2 sets. Sets 0 and 2 give 5 & 6 = 4, hence MDL_NONE. No sets at all
    // give 0.
    return usedSetMask & (usedSetMask + 1) ? MDL_NONE : MathBitCount(usedSetMask);  // without gaps
}

// Opaque materials must be in the first sort groups, translucent ones in the later ones.
static bool IsValidSortOrder(const MdlMaterial & material) {
    static constexpr u32 LAST_SOLID_SORT_ORDER = 3;
    // Relies on the order of the blend values: those up to GR_TEXOP_LOAD_IF_ALPHA count as solid.
    const bool isSolid = material.blend <= GR_TEXOP_LOAD_IF_ALPHA;
    return material.sortOrder == GR_SORT_DEFAULT ||
           (isSolid ? material.sortOrder <= LAST_SOLID_SORT_ORDER
                    : material.sortOrder > LAST_SOLID_SORT_ORDER && material.sortOrder < GR_SORTS);
}

static const char * CheckMaterials(const MdlFile & file) {
    static constexpr u32 MAX_LAYERS = 4;
    // Sets of permitted values as bit masks, so that one shift tests membership.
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
    // Must come first: the loop below advances through the layers by these counts, and would
    // otherwise run past the end of the array.
    if (SumCounts(file.materials, &MdlMaterial::layerCount) != file.layers.Count())
        return "the number of material layers is wrong";
    const MdlLayer * layer = file.layers.Data();
    for (const MdlMaterial & material : file.materials) {
        // The comparison with 32 guards the shift, which is undefined for larger amounts.
        if (material.blend >= 32 || !(BLENDS >> material.blend & 1) || material.flags & ~FLAGS ||
            !IsValidSortOrder(material))
            return "a material is invalid";
        if (!material.layerCount || material.layerCount > MAX_LAYERS ||
            CountCoordSets(layer, material.layerCount) == MDL_NONE)
            return "the layers of a material are invalid";
        // The pointer is not reset afterwards, so it is at the first layer of the next material
        // then.
        for (const MdlLayer * first = layer; layer < first + material.layerCount; ++layer) {
            // The first layer has nothing below it to combine with, so it must be a plain load
            // without flags. The others must combine with the result so far.
            if (layer == first ? layer->op != GR_TEXOP_LOAD || layer->flags
                               : layer->op >= 32 || !(OPS >> layer->op & 1))
                return "the operation of a layer is invalid";
            if (layer->flags > MDL_LAYER_UNTINTED || !IsIndexOrNone(layer->texture, file.textures.Count()) ||
                !IsIndexOrNone(layer->blit, MODEL_BLITS) || layer->texFlags & ~TEX_FLAGS ||
                !IsValidNumber(layer->scroll))
                return "a layer is invalid";
        }
    }
    return nullptr;
}

// The caller has made sure that both arrays are long enough for the counts of the mesh. Every
// vertex starts with its position, whatever its format.
static const char * CheckVertices(const MdlMesh & mesh, const u8 * vertices, const u16 * indices) {
    const u32 stride = GrFvfGetStride(mesh.fvf);
    u32 group = 0;
    for (u32 i = 0; i < mesh.vertexCount; ++i, vertices += stride) {
        if (!IsValidNumber(MemLoad<Coord3f>(vertices))) return "the position of a vertex is invalid";
        // Without this component all vertices belong to a single group; CheckMeshes rejects more
        // groups in that case.
        if (!(mesh.fvf & GR_FVF_GROUP)) continue;
        const u32 nextGroup = vertices[sizeof(Coord3f)];  // follows the position
        // Groups may repeat or be skipped but never go back: 0, 0, 2 is accepted, 0, 2, 1 is not.
        if (nextGroup < group || nextGroup >= mesh.groupCount) return "vertices are not sorted by group";
        group = nextGroup;
    }
    for (u32 i = 0; i < mesh.indexCount; ++i) {
        // An index counts from the first vertex of its own mesh, not from the start of the shared
        // array.
        if (indices[i] >= mesh.vertexCount) return "a triangle refers to a missing vertex";
    }
    return nullptr;
}

static const char * CheckMeshes(const MdlFile & file) {
    static constexpr GrFvf SUPPORTED_FVF =
        GR_FVF_POSITION | GR_FVF_GROUP | GR_FVF_NORMAL | GR_FVF_TEXCOORD_MASK;
    u64 vertexBytes = 0, indexCount = 0;
    // Computed once per material, since several meshes can share one. CheckMaterials has already
    // run, so CountCoordSets cannot fail here.
    TArray<u32> requiredTexSets;  // number of texture sets that each material needs
    const MdlLayer * layer = file.layers.Data();
    for (const MdlMaterial & material : file.materials) {
        requiredTexSets.Add(CountCoordSets(layer, material.layerCount));
        layer += material.layerCount;
    }
    for (const MdlMesh & mesh : file.meshes) {
        const MdlMesh * previous = &mesh == file.meshes.begin() ? nullptr : &mesh - 1;
        // The flags hold the level of detail in their upper part: dividing by the unit gives the
        // level, and the remainder holds the other flags.
        const u32 level = mesh.flags / MDL_MESH_LOD_UNIT;
        // A coarser level must directly follow a finer one of the same mesh, with the same
        // material and no other flags on either. Levels can be skipped: 0, 2 is valid, but 0, 2, 1
        // is not, because they must ascend.
        if (level && (level >= MDL_LOD_LEVELS || mesh.flags % MDL_MESH_LOD_UNIT || !previous ||
                      previous->flags % MDL_MESH_LOD_UNIT || previous->flags >= mesh.flags ||
                      previous->material != mesh.material))
            return "a level of detail does not match its mesh";
        const u32 texSetCount = MathBitCount(mesh.fvf & GR_FVF_TEXCOORD_MASK);
        // The material is checked here, before it is used as an index into requiredTexSets below.
        if (mesh.material >= file.materials.Count() || mesh.vertexCount > GR_MAX_VERTICES ||
            mesh.indexCount % 3 || !mesh.groupCount || mesh.groupCount > GR_MAX_GROUPS)
            return "a mesh is invalid";
        // Texture sets must be the first ones without gaps, and at least as many as the layers of
        // the material read. More are allowed. Several groups need a group index in each vertex.
        if (!(mesh.fvf & GR_FVF_POSITION) || mesh.fvf & ~SUPPORTED_FVF || texSetCount > 4 ||
            (mesh.fvf & GR_FVF_TEXCOORD_MASK) != GR_FVF_TEXCOORDS(texSetCount) ||
            texSetCount < requiredTexSets[mesh.material] ||
            (mesh.groupCount > 1 && !(mesh.fvf & GR_FVF_GROUP)))
            return "the vertex format of a mesh is invalid";
        // The format has to be valid before its stride is used. The product is 64 bits wide so
        // that it cannot wrap.
        const u64 meshBytes = u64{mesh.vertexCount} * GrFvfGetStride(mesh.fvf);
        // Tested before CheckVertices, which reads this memory.
        if (vertexBytes + meshBytes > file.vertices.Count() ||
            indexCount + mesh.indexCount > file.indices.Count())
            return "vertices or indices are missing";
        if (const char * error =
                CheckVertices(mesh, file.vertices.Data() + vertexBytes, file.indices.Data() + indexCount))
            return error;
        vertexBytes += meshBytes;
        indexCount += mesh.indexCount;
    }
    // The loop only proves that nothing is missing. This proves that nothing is left over, and
    // that the groups match too.
    if (vertexBytes != file.vertices.Count() || indexCount != file.indices.Count() ||
        SumCounts(file.meshes, &MdlMesh::groupCount) != file.groups.Count())
        return "there are vertices, indices or groups without a mesh";
    for (const MdlGroup & group : file.groups) {
        // A group blends one to four bones, and only the entries in use are checked below.
        if (!group.boneCount || group.boneCount > 4) return "a vertex group is invalid";
        for (u32 i = 0; i < group.boneCount; ++i) {
            if (group.bones[i] >= file.bones.Count()) return "a vertex group refers to a missing bone";
        }
    }
    return nullptr;
}

static bool IsValidKey(u32 trackType, const MdlValue & value) {
    const f32 * components = value.v;
    switch (trackType) {
    case MDL_TRACK_ROTATION:
        // A rotation has four components and must have unit length, within the same tolerance as
        // IsUnitVector.
        return std::fabs(components[0] * components[0] + components[1] * components[1] +
                         components[2] * components[2] + components[3] * components[3] - 1) < 0.01f;
    case MDL_TRACK_TRANSLATION:
        // The unused fourth component must be exactly zero.
        return IsValidNumber(Coord3f{components[0], components[1], components[2]}) && components[3] == 0;
    // Never zero or negative, so a scale can neither flatten nor mirror a bone.
    case MDL_TRACK_SCALE: return components[0] >= 0.001f && components[0] <= 1000;
    case MDL_TRACK_ALPHA: return components[0] >= 0 && components[0] <= 1;
    default: return IsValidNumber(components[0]);
    }
}

static const char * CheckTracks(const MdlFile & file) {
    // Indexed by track type, so the order must match the type constants: three types for bones,
    // then meshes, then switches.
    const u32 targetCounts[MDL_TRACK_TYPES] = {file.bones.Count(), file.bones.Count(), file.bones.Count(),
                                               file.meshes.Count(), MDL_MAX_SWITCHES};
    const MdlValue * value = file.values.Data();
    for (const MdlTrack & track : file.tracks) {
        if (track.type >= MDL_TRACK_TYPES || track.target >= targetCounts[track.type])
            return "the target of a track is invalid";
        // Values are consecutive, so the keys must fit into what is left of them. Times are
        // addressed by index, so that tracks can share them. The sum has 64 bits, because a huge
        // firstTime could wrap around to a valid position.
        if (!track.keyCount || track.keyCount > file.values.end() - value ||
            u64{track.firstTime} + track.keyCount > file.times.Count())
            return "the keys of a track are missing";
        const f32 * times = file.times.Data() + track.firstTime;
        for (u32 i = 0; i < track.keyCount; ++i) {
            // Written as a negation so that NaN is rejected. Two keys can never share a time:
            // after 0.5, the next must be at about 0.5001 or later.
            if (!(times[i] >= 0 && times[i] <= MAX_COORD) || (i && times[i] - times[i - 1] < MIN_POSITIVE))
                return "the times of a track are not ascending";
            if (!IsValidKey(track.type, *value++)) return "the value of a key is invalid";
        }
    }
    // Each track has taken its values in turn, so the pointer must now be exactly at the end.
    return value == file.values.end() ? nullptr : "there are key values without a track";
}

static const char * CheckSequences(const MdlFile & file) {
    if (SumCounts(file.sequences, &MdlSequence::eventCount) != file.events.Count() ||
        SumCounts(file.sequences, &MdlSequence::trackCount) != file.tracks.Count())
        return "there are events or tracks without a sequence";
    const ModelSeqEvent * event = file.events.Data();
    const MdlSequence * previous = nullptr;
    for (const MdlSequence & sequence : file.sequences) {
        if (!(sequence.seconds >= 0.001f && sequence.seconds <= 3600))
            return "the length of a sequence is invalid";
        // Equal ids are allowed and end up side by side, so that a first index and a number
        // describe all sequences with the same id.
        if (previous && previous->id > sequence.id) return "sequences are not sorted by id";
        previous = &sequence;
        // Event times start again in each sequence. Several events may have the same time, and one
        // may be at the very end.
        f32 previousTime = 0;
        for (u32 i = 0; i < sequence.eventCount; ++i, ++event) {
            if (!(event->time >= previousTime && event->time <= sequence.seconds))
                return "the time of an event is invalid";
            previousTime = event->time;
        }
    }
    return CheckTracks(file);
}

template <class T>
static bool AreKeysValid(const T * keys, u32 count) {
    for (u32 i = 0; i < count; ++i) {
        // Looser than the times of tracks: two keys can have equal times, for a sudden change. NaN
        // fails, and an empty list is valid.
        if (!(keys[i].time >= (i ? keys[i - 1].time : 0) && keys[i].time <= MAX_COORD)) return false;
    }
    return true;
}

static bool IsValidEmitter(const MdlEmitter & emitter, u32 boneCount) {
    const GrCloudEmitterDef & def = emitter.def;
    // The limit for the switch also matters because MdlEmission shifts the switches by this index.
    // For the mass, testing the lower end is enough: IsValidRange ensures that the upper end is
    // not smaller.
    return IsIndexOrNone(emitter.bone, boneCount) && IsValidNumber(emitter.position) &&
           IsIndexOrNone(emitter.switchIndex, MDL_MAX_SWITCHES) && def.shape < GR_CLOUD_SHAPES &&
           IsPositive(def.period) && IsValidNumber(def.velocity) && IsValidRange(def.extent) &&
           IsValidRange(def.inherit) && IsValidRange(def.offsetSpeed) && IsValidRange(def.randomVelocity) &&
           IsValidRange(def.mass) && IsPositive(def.mass[0]);
}

static bool IsValidCloud(const MdlCloud & cloud, const MdlFile & file) {
    static constexpr u32 MAX_FLIPBOOK_SIDE = 64;  // most images per row or column of a flipbook texture
    const bool hasFlipbook = cloud.flipbookFrameCount != 0;
    return cloud.material < file.materials.Count() && IsIndexOrNone(cloud.bone, file.bones.Count()) &&
           IsPositive(cloud.size) && IsValidNumber(cloud.force) && IsValidNumber(cloud.acceleration) &&
           IsValidNumber(cloud.drag) && IsValidRange(cloud.lifetime) && IsPositive(cloud.lifetime[0]) &&
           !(cloud.flags & ~(GR_CLOUD_QUAD_GEOMETRY | GR_CLOUD_FLAT_QUADS)) &&
           (!hasFlipbook ||
            (cloud.columns && cloud.columns <= MAX_FLIPBOOK_SIDE && cloud.rows &&
             cloud.rows <= MAX_FLIPBOOK_SIDE && cloud.firstFlipbookFrame < cloud.columns * cloud.rows &&
             cloud.flipbookFrameCount <= cloud.columns * cloud.rows - cloud.firstFlipbookFrame &&
             IsValidNumber(cloud.flipbookFramesPerSecond) && cloud.flipbookFramesPerSecond >= 0));
}

static const char * CheckClouds(const MdlFile & file) {
    // Clouds and lightnings share one array of colors, so only their joint sum can be compared
    // with it.
    if (SumCounts(file.clouds, &MdlCloud::emitterCount) != file.emitters.Count() ||
        SumCounts(file.clouds, &MdlCloud::scaleCount) != file.scales.Count() ||
        SumCounts(file.clouds, &MdlCloud::obstacleCount) != file.obstacles.Count() ||
        SumCounts(file.clouds, &MdlCloud::colorCount) +
                SumCounts(file.lightnings, &MdlLightning::colorCount) !=
            file.colors.Count())
        return "there are emitters or keys without a cloud";
    // Keys must be checked cloud by cloud, because times start again with each cloud. The sizes
    // below do not depend on their neighbors, so one loop over all of them is enough.
    const MdlColorKey * colors = file.colors.Data();
    const MdlScaleKey * scales = file.scales.Data();
    for (const MdlCloud & cloud : file.clouds) {
        if (!IsValidCloud(cloud, file)) return "a particle cloud is invalid";
        if (!AreKeysValid(colors, cloud.colorCount) || !AreKeysValid(scales, cloud.scaleCount))
            return "the keys of a particle cloud are invalid";
        colors += cloud.colorCount;
        scales += cloud.scaleCount;
    }
    for (const MdlScaleKey & key : file.scales) {
        if (!IsValidNumber(key.scale)) return "the size of a particle is invalid";
    }
    const MdlEmitter * emitter = file.emitters.Data();
    for (const MdlCloud & cloud : file.clouds) {
        for (const MdlEmitter * end = emitter + cloud.emitterCount; emitter < end; ++emitter) {
            if (!IsValidEmitter(*emitter, file.bones.Count())) return "an emitter is invalid";
            // Such an emitter takes its particles from another model, so the cloud must not move
            // with a bone of this one.
            if (emitter->def.shape == GR_CLOUD_SHAPE_MODEL && cloud.bone != MDL_NONE)
                return "an emitter on meshes needs a cloud in world space";
        }
    }
    for (const GrCloudObstacle & obstacle : file.obstacles) {
        // Friction is a fraction from 0 to 1, and the negated test also rejects NaN.
        if (obstacle.type >= GR_CLOUD_OBSTACLES || !IsUnitVector(obstacle.plane.n) ||
            !IsValidNumber(obstacle.plane.d) || !(obstacle.friction >= 0 && obstacle.friction <= 1))
            return "an obstacle of a particle cloud is invalid";
    }
    return nullptr;
}

static bool IsValidEndpoint(const MdlLightningEndpoint & endpoint, u32 bones) {
    return IsIndexOrNone(endpoint.bone, bones) && endpoint.endpoint.shape < GR_LIGHTNING_EP_SHAPES &&
           IsValidRange(endpoint.endpoint.range) && IsValidNumber(endpoint.endpoint.position);
}

static const char * CheckLightnings(const MdlFile & file) {
    static constexpr u32 MAX_SEGMENTS = 256;
    // The colors of lightnings start behind those of all clouds. CheckClouds has run before and
    // verified the sums, so this stays inside the array.
    const MdlColorKey * colors = file.colors.Data() + SumCounts(file.clouds, &MdlCloud::colorCount);
    for (const MdlLightning & lightning : file.lightnings) {
        const GrLightningDef & def = lightning.def;
        // The ends may do without a bone: they are then placed relative to the beam.
        if (lightning.material >= file.materials.Count() ||
            !IsIndexOrNone(lightning.switchIndex, MDL_MAX_SWITCHES) || !IsPositive(lightning.period) ||
            !IsValidEndpoint(lightning.source, file.bones.Count()) ||
            !IsValidEndpoint(lightning.target, file.bones.Count()))
            return "a lightning effect is invalid";
        // As the range is ordered, a positive lower end makes every lifetime positive. The strike
        // rate may be zero, but a bolt needs at least one segment.
        if (!IsValidRange(def.life) || !IsPositive(def.life[0]) || !IsValidNumber(def.strikeRate) ||
            def.strikeRate < 0 || !def.numSegments || def.numSegments > MAX_SEGMENTS ||
            !IsValidNumber(def.scrollRate) || !IsPositive(def.textureLength) || !IsPositive(def.halfWidth) ||
            !IsValidNumber(def.amplitude) || def.flags & ~GR_LIGHTNING_RANDOM_PHASE ||
            !AreKeysValid(colors, lightning.colorCount))
            return "the bolts of a lightning effect are invalid";
        colors += lightning.colorCount;
    }
    return nullptr;
}

static const char * CheckTrails(const MdlFile & file) {
    static constexpr f32 MAX_SECTIONS = 1000;
    for (const MdlTrail & trail : file.trails) {
        // The bone is mandatory, because UpdateTrails uses it as an index without a test. The
        // lifetime is limited relative to the period to bound the number of sections: a period of
        // 0.01 seconds allows at most 10 seconds.
        if (trail.material >= file.materials.Count() || !IsIndexOrNone(trail.switchIndex, MDL_MAX_SWITCHES) ||
            trail.bone >= file.bones.Count() || !IsValidNumber(trail.edgeStart) ||
            !IsValidNumber(trail.edgeEnd) || !IsPositive(trail.lifeTime) || !IsPositive(trail.period) ||
            trail.lifeTime > trail.period * MAX_SECTIONS || !IsValidNumber(trail.textureScale) ||
            trail.flags & ~(GR_STREAK_OPAQUE | GR_STREAK_TEXTURE_FIXED | GR_STREAK_BY_DISTANCE))
            return "a trail is invalid";
    }
    return nullptr;
}

static const char * CheckCloth(const MdlFile & file) {
    static constexpr u32 MAX_VERTICES = 4096, MAX_ITERATIONS = 31;
    if (SumCounts(file.cloths, &MdlCloth::vertexCount) != file.clothVertices.Count() ||
        SumCounts(file.cloths, &MdlCloth::indexCount) != file.clothIndices.Count() ||
        SumCounts(file.cloths, &MdlCloth::constraintCount) != file.constraints.Count() ||
        SumCounts(file.cloths, &MdlCloth::colliderCount) != file.colliders.Count())
        return "there are vertices, constraints or colliders without a cloth";
    // Indices of all cloths are consecutive, and each one counts from the first vertex of its own
    // cloth.
    const u16 * index = file.clothIndices.Data();
    for (const MdlCloth & cloth : file.cloths) {
        // At least one vertex must be locked. This also rejects a cloth without vertices, since
        // the locked ones cannot outnumber them.
        if (cloth.material >= file.materials.Count() || cloth.vertexCount > MAX_VERTICES ||
            !cloth.lockedCount || cloth.lockedCount > cloth.vertexCount || cloth.indexCount % 3 ||
            !cloth.iterations || cloth.iterations > MAX_ITERATIONS || !IsPositive(cloth.mass) ||
            cloth.flags & ~(GR_CLOTH_TWO_SIDED | GR_CLOTH_UNIT_NORMALS))
            return "a cloth is invalid";
        for (const u16 * end = index + cloth.indexCount; index < end; ++index) {
            if (*index >= cloth.vertexCount) return "a triangle of a cloth refers to a missing vertex";
        }
    }
    for (const MdlClothVertex & vertex : file.clothVertices) {
        if (!IsValidNumber(vertex.position) || !IsValidNumber(vertex.texCoords) ||
            vertex.bone >= file.bones.Count())
            return "a vertex of a cloth is invalid";
    }
    // The constraints are validated when the cloth is created.
    for (const GrClothCollider & collider : file.colliders) {
        // The transform of a collider is the index of a bone here, so it is checked like one.
        if (collider.type >= GR_CLOTH_COLLIDERS || collider.transform >= file.bones.Count() ||
            !IsValidNumber(collider.position) || !IsValidNumber(collider.direction) ||
            !IsValidNumber(collider.radius))
            return "a collider of a cloth is invalid";
    }
    return nullptr;
}

// Also runs alone, for files of which only the collision is read. So it must not depend on bones,
// materials or earlier checks.
static const char * CheckCollision(const MdlFile & file) {
    // 21845 triangles have 65535 corners, so 16 bits are enough to number them.
    static constexpr u32 MAX_TRIANGLES = 65536 / 3;
    if (SumCounts(file.floors, &MdlFloor::triangleCount) != file.triangles.Count() ||
        SumCounts(file.solids, &MdlSolid::planeCount) != file.planes.Count())
        return "there are triangles or planes without an owner";
    for (const MdlFloor & floor : file.floors) {
        if (floor.triangleCount > MAX_TRIANGLES) return "a floor has too many triangles";
    }
    for (const MdlTriangle & triangle : file.triangles) {
        for (const Coord3f & corner : triangle.corners) {
            if (!IsValidNumber(corner)) return "a triangle of a floor is invalid";
        }
    }
    for (const MdlOutlinePoint & point : file.outline) {
        if (!IsValidNumber(point.position)) return "a point of the outline is invalid";
    }
    for (const MdlRadius & radius : file.radii) {
        if (!IsValidNumber(radius.radius) || radius.radius < 0) return "a radius is invalid";
    }
    for (const MdlShape & shape : file.shapes) {
        if (!IsValidNumber(shape.a) || !IsValidNumber(shape.b)) return "a shape is invalid";
    }
    for (const MdlSolid & solid : file.solids) {
        if (solid.type >= MDL_SOLID_TYPES) return "a solid is invalid";
    }
    for (const GrPlane & plane : file.planes) {
        if (!IsUnitVector(plane.n) || !IsValidNumber(plane.d)) return "a plane of a solid is invalid";
    }
    return nullptr;
}

const char * MdlFileCheck(const MdlFile & file) {
    // The order matters: meshes need valid bones and materials, and lightnings rely on the color
    // sums from CheckClouds. The first error ends the check, so later functions can count on the
    // earlier ones.
    for (const auto check : {CheckHeader, CheckSkeleton, CheckMaterials, CheckMeshes, CheckSequences,
                             CheckClouds, CheckLightnings, CheckTrails, CheckCloth, CheckCollision}) {
        if (const char * error = check(file)) return error;
    }
    return nullptr;
}

// --- Chunks ------------------------------------------------------------------------------------------

template <class T>
static bool ReadChunk(HRiff riff, u32 chunk, TArray<T> * array) {
    u32 bytes;
    const u8 * data = static_cast<const u8 *>(RiffLockChunk(riff, chunk, &bytes));
    const usize contentBytes = bytes - sizeof(u32);
    // A missing chunk is no error, since a model need not have every kind of content. The array is
    // then left as it was.
    if (!data) return true;
    const bool isValid =
        bytes >= sizeof(u32) && MemLoad<u32>(data) == MDL_VERSION && contentBytes % sizeof(T) == 0;
    array->Clear();
    if (isValid && contentBytes)
        MemCopy(array->AddUninit(static_cast<u32>(contentBytes / sizeof(T))), data + sizeof(u32),
                contentBytes);
    RiffUnlockChunk(riff, chunk);
    return isValid;
}

// Selects both the arrays to read and the checks to run on them.
enum FileContent : bool {
    COMPLETE_FILE,
    COLLISION_FILE,
};

// On an error, the file can already hold some of the arrays, so the caller must not use its
// content then.
static const char * ReadChunks(HRiff riff, FileContent content, MdlFile * file) {
    TArray<MdlHeader> header;
    // The header is read as an array of one element. As ReadChunk accepts a missing chunk, only
    // the count reveals that there is no header.
    if (!ReadChunk(riff, MDL_CHUNK_HEADER, &header) || header.Count() != 1)
        return "the header is missing or damaged";
    file->header = header[0];
    bool isValid = true;
    const auto readChunk = [&](u32 chunk, auto & array) {
        // Once a chunk has failed, the remaining ones are skipped and the result stays false.
        isValid = isValid && ReadChunk(riff, chunk, &array);
    };
    if (content == COLLISION_FILE)
        MdlForEachCollisionArray(*file, readChunk);
    else
        MdlForEachArray(*file, readChunk);
    if (!isValid) return "a chunk has the wrong version or length";
    // The checks have to wait until all arrays are read, because they compare them with each
    // other.
    return content == COLLISION_FILE ? CheckCollision(*file) : MdlFileCheck(*file);
}

static const char * ReadModelFile(u32 bytes, const void * data, FileContent content, MdlFile * file) {
    if (RiffGetType(bytes, data) != RIFF_TYPE_MODEL) return "it is no model file";
    // The chunks are read in place, so the data must stay valid until the handle is closed.
    // Afterwards the file has its own copies, and the caller can free the data.
    const HRiff riff = RiffOpen(RIFF_OPEN_NO_COPY, bytes, data);
    if (!riff) return "it is no model file";
    // Errors are string literals, so the text outlives the handle, which is closed on success and
    // failure alike.
    const char * error = ReadChunks(riff, content, file);
    HandleClose(riff);
    return error;
}

// Returns null on success, otherwise the reason as text for a message.
const char * MdlFileRead(u32 bytes, const void * data, MdlFile * file) {
    return ReadModelFile(bytes, data, COMPLETE_FILE, file);
}
// Fills in the header and the collision arrays only, and runs only CheckCollision. The result is
// not fit for code that relies on the other checks, such as the creation of meshes or effects.
const char * MdlFileReadCollision(u32 bytes, const void * data, MdlFile * file) {
    return ReadModelFile(bytes, data, COLLISION_FILE, file);
}
