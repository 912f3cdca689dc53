#include "engine/model/mdlemit.h"
#include "engine/gr/view/grtrans.h"

MdlEmission::~MdlEmission() { Clear(); }

void MdlEmission::Clear() {
    for (const Part & part : m_parts) HandleCloseSafe(part.geometry);
    m_parts.Clear();
}

// --- Making ------------------------------------------------------------------------------------------

template <class Key, class T>
static void SplitKeys(const Key * keys, u32 count, T Key::* value, TArray<f32> * times, TArray<T> * values) {
    times->Clear();
    values->Clear();
    for (u32 i = 0; i < count; ++i) {
        times->Add(keys[i].time);
        values->Add(keys[i].*value);
    }
}

static void Scale(f32 (&range)[2], f32 scale) {
    range[0] *= scale;
    range[1] *= scale;
}

// Only for clouds in world space: those in the space of a bone are scaled by its matrix. That matrix also scales the
// flat shapes of emitters that are attached to a bone.
static GrCloudEmitterDef ScaleEmitter(const MdlEmitter & emitter, f32 scale) {
    GrCloudEmitterDef def = emitter.def;
    const bool isFlat = def.shape == GR_CLOUD_SHAPE_DISC || def.shape == GR_CLOUD_SHAPE_LINE ||
                        def.shape == GR_CLOUD_SHAPE_RECT;
    if (!isFlat || emitter.bone == MDL_NONE) Scale(def.extent, scale);
    Scale(def.randomVelocity, scale);
    def.velocity = def.velocity * scale;
    return def;
}

void MdlEmission::CreateCloud(const MdlCloud & cloud, const MdlEmitter * emitters, f32 scale) {
    const bool isWorld = cloud.bone == MDL_NONE;
    if (!isWorld) scale = 1;
    GrCloudDef def = {isWorld ? MdlWorldTransform(m_data->BoneCount()) : cloud.bone,
                      cloud.size * scale,
                      cloud.force * scale,
                      cloud.acceleration * scale,
                      cloud.drag,
                      {cloud.lifetime[0], cloud.lifetime[1]},
                      cloud.flags};
    const HGrCloud handle = GrCloudCreate(def);
    for (u32 i = 0; i < cloud.emitterCount; ++i) GrCloudAddEmitter(handle, ScaleEmitter(emitters[i], scale));
    if (cloud.flipbookFrameCount)
        GrCloudSetFlipbook(handle, cloud.columns, cloud.rows, cloud.firstFlipbookFrame,
                           cloud.flipbookFrameCount, cloud.flipbookFramesPerSecond);
    m_parts.Add({handle, cloud.material});
}

void MdlEmission::Create(const ModelData & data, f32 scale) {
    Clear();
    m_data = &data;
    m_isStopped = false;
    m_source = nullptr;
    m_wantsSource =
        std::any_of(data.File().emitters.begin(), data.File().emitters.end(),
                    [](const MdlEmitter & each) { return each.def.shape == GR_CLOUD_SHAPE_MODEL; });
    const MdlFile & file = data.File();
    const u32 world = MdlWorldTransform(data.BoneCount());
    const MdlEmitter * emitters = file.emitters.Data();
    const MdlColorKey * colors = file.colors.Data();
    const MdlScaleKey * scales = file.scales.Data();
    const GrCloudObstacle * obstacles = file.obstacles.Data();
    TArray<f32> times, sizes;
    TArray<u32> tints;
    for (const MdlCloud & cloud : file.clouds) {
        CreateCloud(cloud, emitters, scale);
        const auto handle = static_cast<HGrCloud>(m_parts.Top().geometry);
        SplitKeys(colors, cloud.colorCount, &MdlColorKey::color, &times, &tints);
        if (cloud.colorCount) GrCloudSetColorRamp(handle, cloud.colorCount, times.Data(), tints.Data());
        SplitKeys(scales, cloud.scaleCount, &MdlScaleKey::scale, &times, &sizes);
        if (cloud.bone == MDL_NONE)
            for (f32 & size : sizes) size *= scale;
        if (cloud.scaleCount) GrCloudSetScaleRamp(handle, cloud.scaleCount, times.Data(), sizes.Data());
        if (cloud.obstacleCount) GrCloudSetObstacles(handle, cloud.obstacleCount, obstacles);
        emitters += cloud.emitterCount;
        colors += cloud.colorCount;
        scales += cloud.scaleCount;
        obstacles += cloud.obstacleCount;
    }
    for (const MdlLightning & bolts : file.lightnings) {
        GrLightningDef def = bolts.def;
        def.transform = world;
        const HGrLightning handle = GrLightningCreate(def);
        GrLightningAddTarget(handle, bolts.target.endpoint);
        GrLightningAddSource(handle, bolts.source.endpoint, bolts.period, 1);
        SplitKeys(colors, bolts.colorCount, &MdlColorKey::color, &times, &tints);
        if (bolts.colorCount) GrLightningSetColorRamp(handle, bolts.colorCount, times.Data(), tints.Data());
        colors += bolts.colorCount;
        m_parts.Add({handle, bolts.material});
    }
    for (const MdlTrail & trail : file.trails) {
        const HGrStreak handle = GrStreakCreate(world);
        GrStreakAddEmitter(handle, trail.lifeTime, trail.period, trail.textureScale, trail.flags);
        GrStreakSetEmitterColor(handle, 0, trail.color);
        m_parts.Add({handle, trail.material});
    }
}

void MdlEmission::SetSource(HGrModel model, u32 submodelCount) {
    if (std::exchange(m_source, model) == model) return;
    TArray<u32> submodels;
    for (u32 i = 0; i < submodelCount; ++i) submodels.Add(i);
    if (submodels.IsEmpty()) return;
    const MdlEmitter * emitter = m_data->File().emitters.Data();
    for (u32 cloud = 0; cloud < m_data->File().clouds.Count(); ++cloud) {
        for (u32 i = 0; i < m_data->File().clouds[cloud].emitterCount; ++i, ++emitter) {
            if (emitter->def.shape == GR_CLOUD_SHAPE_MODEL)
                GrCloudSetEmitterModel(static_cast<HGrCloud>(m_parts[cloud].geometry), i, model,
                                       submodels.Count(), submodels.Data());
        }
    }
}

// --- A frame -----------------------------------------------------------------------------------------

void MdlEmission::UpdateClouds(const Frame & frame) {
    const MdlEmitter * emitter = m_data->File().emitters.Data();
    const Part * part = m_parts.Data();
    TArray<u32> enable;
    GrTransformPush(GR_TRANSFORM_MODEL);
    for (const MdlCloud & cloud : m_data->File().clouds) {
        const auto handle = static_cast<HGrCloud>(part++->geometry);
        enable.Clear();
        for (u32 i = 0; i < cloud.emitterCount; ++i, ++emitter) {
            if (cloud.bone == MDL_NONE && emitter->bone != MDL_NONE)
                GrTransformLoad(GR_TRANSFORM_MODEL, frame.bones[emitter->bone]);
            else
                GrTransformIdentity(GR_TRANSFORM_MODEL);
            GrTransformTranslate(GR_TRANSFORM_MODEL, emitter->position);
            GrCloudSetEmitterTransform(handle, i);
            enable.Add(IsOn(emitter->switchIndex, frame));
        }
        m_isAlive |= GrCloudUpdate(handle, frame.seconds, enable.Count(), enable.Data());
    }
    GrTransformPop(GR_TRANSFORM_MODEL);
}

static GrLightningEndpoint PlaceEnd(const MdlLightningEndpoint & end, const MdlEmission::Frame & frame,
                                    const Coord3f & parameter) {
    GrLightningEndpoint place = end.endpoint;
    place.position = end.bone == MDL_NONE ? parameter + place.position
                                          : GrMatrixTransformPoint(frame.bones[end.bone], place.position);
    return place;
}

void MdlEmission::UpdateBolts(const Frame & frame) {
    const Part * part = m_parts.Data() + m_data->File().clouds.Count();
    for (const MdlLightning & bolts : m_data->File().lightnings) {
        const auto handle = static_cast<HGrLightning>(part++->geometry);
        GrLightningSetSource(handle, 0, PlaceEnd(bolts.source, frame, frame.from), bolts.period, 1);
        GrLightningSetTarget(handle, 0, PlaceEnd(bolts.target, frame, frame.to));
        m_isAlive |= GrLightningUpdate(handle, frame.seconds, IsOn(bolts.switchIndex, frame), 1);
    }
}

// A trail that is off has no width: so it can begin anywhere, and what it left fades as it was.
void MdlEmission::UpdateTrails(const Frame & frame) {
    const Part * part = m_parts.Data() + m_data->File().clouds.Count() + m_data->File().lightnings.Count();
    for (const MdlTrail & trail : m_data->File().trails) {
        const auto handle = static_cast<HGrStreak>(part++->geometry);
        const Coord3f a = GrMatrixTransformPoint(frame.bones[trail.bone], trail.a);
        const Coord3f b =
            IsOn(trail.switchIndex, frame) ? GrMatrixTransformPoint(frame.bones[trail.bone], trail.b) : a;
        GrStreakUpdateEmitter(handle, 0, frame.seconds, {a, {}, b, {}});
        GrStreakUpdateBounds(handle);
    }
}

void MdlEmission::Update(const Frame & frame) {
    m_isAlive = false;
    UpdateClouds(frame);
    UpdateBolts(frame);
    UpdateTrails(frame);
}

f32 MdlEmission::Stop(bool stop) {
    if (IsEmpty()) return 0;
    m_isStopped |= stop;
    f32 longest = 0;
    const Part * part = m_parts.Data();
    for (const MdlCloud & cloud : m_data->File().clouds) {
        const auto handle = static_cast<HGrCloud>(part++->geometry);
        longest = std::max(longest, stop ? GrCloudStop(handle) : m_isAlive ? cloud.lifetime[1] : 0);
    }
    return longest;
}
