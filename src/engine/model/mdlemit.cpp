/*
 * Turns the effects stored in a model file into particle clouds, lightnings and streaks, and
 * advances them once per frame. Create makes one part per effect, clouds first, then lightnings,
 * then trails, and the update functions find their parts again by counting in this order. Update
 * passes the bone matrices, switches and beam ends of the current pose to each group, and gathers
 * in m_hasParticles whether anything is still visible. Create must run before SetSourceModel and
 * Update, because both read the file through m_data. StopEmitters ends emission until the next
 * Create, while particles already released live on.
 */
#include "engine/model/mdlemit.h"
#include "engine/gr/view/grtrans.h"

// Each lightning has one source and one target.
static constexpr u32 FIRST_SOURCE = 0, FIRST_TARGET = 0, FIRST_TARGET_MASK = 1, FIRST_EMITTER = 0;

MdlEmission::~MdlEmission() { Clear(); }

// The parts own their handles, so this is the place where they are closed. m_data stays set: do
// not call Update again before the next Create, because it walks the parts by the counts in the
// file.
void MdlEmission::Clear() {
    for (const Part & part : m_parts) HandleCloseSafe(part.geometry);
    m_parts.Clear();
}

// --- Creation ----------------------------------------------------------------------------------------

template <class Key, class T>
static void SplitKeys(const Key * keys, u32 count, T Key::* value, TArray<f32> * times, TArray<T> * values) {
    // Clearing first lets Create use the same arrays for all effects. A count of 0 leaves both
    // empty.
    times->Clear();
    values->Clear();
    for (u32 i = 0; i < count; ++i) {
        times->Add(keys[i].time);
        values->Add(keys[i].*value);
    }
}

static void ScaleRange(f32 (&range)[2], f32 scale) {
    range[0] *= scale;
    range[1] *= scale;
}

// Only for clouds in world space: those in the space of a bone are scaled by its matrix. That matrix also scales the
// flat shapes of emitters that are attached to a bone.
static GrCloudEmitterDef ScaleEmitter(const MdlEmitter & emitter, f32 scale) {
    GrCloudEmitterDef def = emitter.def;
    const bool isFlat = def.shape == GR_CLOUD_SHAPE_DISC || def.shape == GR_CLOUD_SHAPE_LINE ||
                        def.shape == GR_CLOUD_SHAPE_RECT;
    // With scale 2, the extent {1, 3} of a disc without a bone becomes {2, 6}. On a bone it stays
    // {1, 3} here, or it would be scaled twice.
    if (!isFlat || emitter.bone == MDL_NONE) ScaleRange(def.extent, scale);
    ScaleRange(def.randomVelocity, scale);
    def.velocity = def.velocity * scale;
    return def;
}

void MdlEmission::CreateCloud(const MdlCloud & cloud, const MdlEmitter * emitters, f32 scale) {
    const bool isInWorldSpace = cloud.bone == MDL_NONE;
    // The matrix of the cloud's bone already contains the scale, so everything below must be left
    // as it is in the file.
    if (!isInWorldSpace) scale = 1;
    GrCloudDef def = {.transform = isInWorldSpace ? MdlWorldTransformIndex(m_data->BoneCount()) : cloud.bone,
                      .size = cloud.size * scale,
                      .force = cloud.force * scale,
                      .acceleration = cloud.acceleration * scale,
                      .drag = cloud.drag,
                      .lifetime = {cloud.lifetime[0], cloud.lifetime[1]},
                      .flags = cloud.flags};
    const HGrCloud handle = GrCloudCreate(def);
    // Emitters are added in file order, so index i within the cloud also identifies them in
    // UpdateClouds and SetSourceModel.
    for (u32 i = 0; i < cloud.emitterCount; ++i) GrCloudAddEmitter(handle, ScaleEmitter(emitters[i], scale));
    if (cloud.flipbookFrameCount)
        GrCloudSetFlipbook(handle, cloud.columns, cloud.rows, cloud.firstFlipbookFrame,
                           cloud.flipbookFrameCount, cloud.flipbookFramesPerSecond);
    m_parts.Add({handle, cloud.material});
}

// Can be called again to replace the effects. Only a pointer to the data is kept, without a
// reference, so the caller must keep the data alive as long as this object uses it.
void MdlEmission::Create(const ModelData & data, f32 scale) {
    Clear();
    m_data = &data;
    m_isStopped = false;
    // The new clouds have no source model yet. Without this reset, SetSourceModel would ignore a
    // model that the old clouds already used.
    m_sourceModel = nullptr;
    m_needsSourceModel =
        std::any_of(data.File().emitters.begin(), data.File().emitters.end(),
                    [](const MdlEmitter & emitter) { return emitter.def.shape == GR_CLOUD_SHAPE_MODEL; });
    const MdlFile & file = data.File();
    const u32 worldTransform = MdlWorldTransformIndex(data.BoneCount());
    // The file stores the items of all effects back to back, so these pointers advance by the
    // counts of each effect. If the first cloud has 2 emitters, those of the second start at index
    // 2.
    const MdlEmitter * emitters = file.emitters.Data();
    const MdlColorKey * colors = file.colors.Data();
    const MdlScaleKey * scales = file.scales.Data();
    const GrCloudObstacle * obstacles = file.obstacles.Data();
    TArray<f32> times, scaleValues;
    TArray<u32> colorValues;
    for (const MdlCloud & cloud : file.clouds) {
        CreateCloud(cloud, emitters, scale);
        const auto handle = static_cast<HGrCloud>(m_parts.Top().geometry);
        SplitKeys(colors, cloud.colorCount, &MdlColorKey::color, &times, &colorValues);
        if (cloud.colorCount) GrCloudSetColorRamp(handle, cloud.colorCount, times.Data(), colorValues.Data());
        SplitKeys(scales, cloud.scaleCount, &MdlScaleKey::scale, &times, &scaleValues);
        // Sizes over time need the same scale as the cloud's base size, and again only in world
        // space.
        if (cloud.bone == MDL_NONE)
            for (f32 & size : scaleValues) size *= scale;
        if (cloud.scaleCount) GrCloudSetScaleRamp(handle, cloud.scaleCount, times.Data(), scaleValues.Data());
        if (cloud.obstacleCount) GrCloudSetObstacles(handle, cloud.obstacleCount, obstacles);
        emitters += cloud.emitterCount;
        colors += cloud.colorCount;
        scales += cloud.scaleCount;
        obstacles += cloud.obstacleCount;
    }
    // The colors of lightnings follow those of all clouds, so the pointer simply continues from
    // the loop above.
    for (const MdlLightning & lightning : file.lightnings) {
        GrLightningDef def = lightning.def;
        // The endpoints are already in world space when UpdateLightnings sets them, so the bolts
        // need the identity.
        def.transform = worldTransform;
        const HGrLightning handle = GrLightningCreate(def);
        // The target comes first, so that the mask of the source refers to one that exists: bit 0
        // is target 0.
        GrLightningAddTarget(handle, lightning.target.endpoint);
        GrLightningAddSource(handle, lightning.source.endpoint, lightning.period, FIRST_TARGET_MASK);
        SplitKeys(colors, lightning.colorCount, &MdlColorKey::color, &times, &colorValues);
        if (lightning.colorCount)
            GrLightningSetColorRamp(handle, lightning.colorCount, times.Data(), colorValues.Data());
        colors += lightning.colorCount;
        m_parts.Add({handle, lightning.material});
    }
    for (const MdlTrail & trail : file.trails) {
        const HGrStreak handle = GrStreakCreate(worldTransform);
        GrStreakAddEmitter(handle, trail.lifeTime, trail.period, trail.textureScale, trail.flags);
        GrStreakSetEmitterColor(handle, FIRST_EMITTER, trail.color);
        m_parts.Add({handle, trail.material});
    }
}

void MdlEmission::SetSourceModel(HGrModel model, u32 submodelCount) {
    // Stores the new model and compares the old one in one step, so calls with an unchanged model
    // cost nothing.
    if (std::exchange(m_sourceModel, model) == model) return;
    TArray<u32> submodels;
    for (u32 i = 0; i < submodelCount; ++i) submodels.Add(i);
    if (submodels.IsEmpty()) return;
    const MdlEmitter * emitter = m_data->File().emitters.Data();
    // Clouds are the first parts, so the index of a cloud is also the index of its part.
    for (u32 cloud = 0; cloud < m_data->File().clouds.Count(); ++cloud) {
        for (u32 i = 0; i < m_data->File().clouds[cloud].emitterCount; ++i, ++emitter) {
            if (emitter->def.shape == GR_CLOUD_SHAPE_MODEL)
                GrCloudSetEmitterModel(static_cast<HGrCloud>(m_parts[cloud].geometry), i, model,
                                       submodels.Count(), submodels.Data());
        }
    }
}

// --- Updates -----------------------------------------------------------------------------------------

void MdlEmission::UpdateClouds(const Frame & frame) {
    // Emitters run on across clouds, so the inner loop must step through every one of them,
    // whatever its state.
    const MdlEmitter * emitter = m_data->File().emitters.Data();
    const Part * part = m_parts.Data();
    TArray<u32> areEmittersEnabled;
    GrTransformPush(GR_TRANSFORM_MODEL);
    for (const MdlCloud & cloud : m_data->File().clouds) {
        const auto handle = static_cast<HGrCloud>(part++->geometry);
        areEmittersEnabled.Clear();
        for (u32 i = 0; i < cloud.emitterCount; ++i, ++emitter) {
            // Only a cloud in world space needs the bone of its emitter. A cloud in the space of a
            // bone is moved as a whole by its own transform, so its emitters just get their
            // offset.
            if (cloud.bone == MDL_NONE && emitter->bone != MDL_NONE)
                GrTransformLoad(GR_TRANSFORM_MODEL, frame.boneMatrices[emitter->bone]);
            else
                GrTransformIdentity(GR_TRANSFORM_MODEL);
            GrTransformTranslate(GR_TRANSFORM_MODEL, emitter->position);
            GrCloudSetEmitterTransform(handle, i);  // uses the current transform
            // One entry per emitter, in the order in which CreateCloud added them.
            areEmittersEnabled.Add(IsEmitting(emitter->switchIndex, frame));
        }
        m_hasParticles |=
            GrCloudUpdate(handle, frame.seconds, areEmittersEnabled.Count(), areEmittersEnabled.Data());
    }
    GrTransformPop(GR_TRANSFORM_MODEL);
}

static GrLightningEndpoint GetWorldEndpoint(const MdlLightningEndpoint & endpoint,
                                            const MdlEmission::Frame & frame, const Coord3f & beamPosition) {
    GrLightningEndpoint worldEndpoint = endpoint.endpoint;
    // Without a bone, the position is an offset from this end of the beam: beam end (10, 0, 0) and
    // position (0, 0, 2) give (10, 0, 2).
    worldEndpoint.position =
        endpoint.bone == MDL_NONE
            ? beamPosition + worldEndpoint.position
            : GrMatrixTransformPoint(frame.boneMatrices[endpoint.bone], worldEndpoint.position);
    return worldEndpoint;
}

void MdlEmission::UpdateLightnings(const Frame & frame) {
    // Skips the clouds: with 2 clouds and 1 lightning, the lightning is part 2 and the trails
    // start at part 3.
    const Part * part = m_parts.Data() + m_data->File().clouds.Count();
    for (const MdlLightning & lightning : m_data->File().lightnings) {
        const auto handle = static_cast<HGrLightning>(part++->geometry);
        GrLightningSetSource(handle, FIRST_SOURCE, GetWorldEndpoint(lightning.source, frame, frame.beamStart),
                             lightning.period, FIRST_TARGET_MASK);
        GrLightningSetTarget(handle, FIRST_TARGET, GetWorldEndpoint(lightning.target, frame, frame.beamEnd));
        m_hasParticles |= GrLightningUpdate(handle, frame.seconds, IsEmitting(lightning.switchIndex, frame),
                                            FIRST_TARGET_MASK);
    }
}

// A trail that is off has no width: so it can start anywhere later, and the visible part fades unchanged.
void MdlEmission::UpdateTrails(const Frame & frame) {
    const Part * part = m_parts.Data() + m_data->File().clouds.Count() + m_data->File().lightnings.Count();
    for (const MdlTrail & trail : m_data->File().trails) {
        const auto handle = static_cast<HGrStreak>(part++->geometry);
        // No test for MDL_NONE is needed, because CheckTrails rejects trails without a bone.
        const Coord3f start = GrMatrixTransformPoint(frame.boneMatrices[trail.bone], trail.edgeStart);
        const Coord3f end = IsEmitting(trail.switchIndex, frame)
                                ? GrMatrixTransformPoint(frame.boneMatrices[trail.bone], trail.edgeEnd)
                                : start;  // no width: invisible
        GrStreakUpdateEmitter(handle, FIRST_EMITTER, frame.seconds,
                              {.a = start, .velocityA = {}, .b = end, .velocityB = {}});
        GrStreakUpdateBounds(handle);
    }
}

void MdlEmission::Update(const Frame & frame) {
    // Must be reset first, because clouds and lightnings only ever set it. Trails do not count as
    // particles.
    m_hasParticles = false;
    UpdateClouds(frame);
    UpdateLightnings(frame);
    UpdateTrails(frame);
}

// The result is the longest time of any cloud; lightnings and trails add nothing to it. If
// emission goes on, it is an upper limit: clouds that live up to 2 and 5 seconds give 5, or 0 if
// the last Update found no particles.
f32 MdlEmission::StopEmitters(bool endsEmission) {
    if (IsEmpty()) return 0;
    m_isStopped |= endsEmission;  // otherwise, only returns the remaining time
    f32 maxRemainingSeconds = 0;
    const Part * part = m_parts.Data();
    for (const MdlCloud & cloud : m_data->File().clouds) {
        const auto handle = static_cast<HGrCloud>(part++->geometry);
        maxRemainingSeconds = std::max(maxRemainingSeconds, endsEmission     ? GrCloudStop(handle)
                                                            : m_hasParticles ? cloud.lifetime[1]
                                                                             : 0);
    }
    return maxRemainingSeconds;
}
