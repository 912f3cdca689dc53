// Models attached to a character's body, visual effects, voice and footsteps.
#include "base/archive/filepath.h"
#include "engine/agent/agent.h"
#include "engine/gr/math/grvec.h"
#include "engine/model/mdlfile.h"
#include "qv/agentview/char/avcharview.h"
#include "qv/agentview/fx/avfootprint.h"
#include "qv/const/constchar.h"
#include "qv/mission/mscli.h"
#include <algorithm>

// --- Attached models ----------------------------------------------------------------------------------
static u32 CountModels(AvLinkKind kind) { return kind == AV_LINK_PROP || kind == AV_LINK_PAIR ? 2 : 1; }

u32 CAvChar::GetLinkAttachKey(AvLinkKind kind, u32 index, HModel model) const {
    u32 key;
    switch (kind) {
    case AV_LINK_ARROW:
    case AV_LINK_RIGHT: key = AV_ATTACH_HAND_RIGHT; break;
    case AV_LINK_TEAM_OBJECT: key = AV_ATTACH_HEAD; break;
    case AV_LINK_MARKER: key = AV_ATTACH_CHEST; break;
    case AV_LINK_PROP:
    case AV_LINK_PAIR: key = index ? AV_ATTACH_HAND_RIGHT : AV_ATTACH_HAND_LEFT; break;
    case AV_LINK_LEFT: key = AV_ATTACH_HAND_LEFT; break;
    case AV_LINK_SHIELD: key = AV_ATTACH_SHIELD; break;
    default: key = ModelGetAttachKey(model);
    }
    return key && AvAnimDataHasAttachKey(m_animData, key) ? key : u32{AV_ATTACH_CHEST};
}

void CAvChar::AttachLinked(AvLinkKind kind, u32 key, u32 file, f32 scale) {
    if (m_isDead || !file || !m_model) return;
    for (const LinkedModel & link : m_linked)
        if (link.kind == kind && link.key == key && !link.isFading) return;
    LinkedModel link = {.kind = kind,
                        .key = key,
                        .file = file,
                        .scale = scale,
                        .isFading = false,
                        .models = {},
                        .attachKeys = {}};
    const f32 modelScale = ModelGetLinkScale(m_model);
    if (modelScale != 1) scale = modelScale;
    for (u32 i = 0; i < CountModels(kind); ++i) {
        const HModel model = link.models[i] = ModelLoad(FilePath(file), {});
        if (scale > 0 && scale != 1) ModelSetScale(model, scale);
        ModelSetCategory(model, MODEL_CATEGORY_AGENT);
        link.attachKeys[i] = GetLinkAttachKey(kind, i, model);
        ModelLink(m_model, link.attachKeys[i], model);
    }
    m_linked.Add(link);
}

// The file of an aura names its attach point, and may be loaded later.
void CAvChar::UpdateAttachPoints() {
    for (LinkedModel & link : m_linked)
        for (u32 i = 0; i < CountModels(link.kind); ++i) {
            const u32 attachKey = GetLinkAttachKey(link.kind, i, link.models[i]);
            const u32 previous = std::exchange(link.attachKeys[i], attachKey);
            if (previous == attachKey) continue;
            ModelUnlink(m_model, previous, link.models[i]);
            ModelLink(m_model, attachKey, link.models[i]);
        }
}

// Markers are hidden together with the names.
void CAvChar::UpdateMarkerOpacity() {
    for (const LinkedModel & link : m_linked)
        if (link.kind == AV_LINK_MARKER || link.kind == AV_LINK_TEAM_OBJECT)
            ModelSetAlpha(link.models[0], AvIsShown() ? 255 : 0);
}

void CAvChar::RemoveLinked(u32 index) {
    const LinkedModel link = m_linked[index];
    m_linked.Delete(index);
    for (u32 i = 0; i < ArrayLength(link.models); ++i) {
        if (!link.models[i]) continue;
        ModelUnlink(m_model, link.attachKeys[i], link.models[i]);
        HandleClose(link.models[i]);
    }
}

static f32 StopEmitters(const HModel (&models)[2]) {  // returns the seconds until the last particle has faded
    f32 remainingSeconds = 0;
    for (const HModel model : models)
        if (model) remainingSeconds = std::max(remainingSeconds, ModelStopEmitters(model));
    return remainingSeconds;
}

void CAvChar::DetachLinked(AvLinkKind kind, u32 key) {
    for (u32 i = m_linked.Count(); i--;) {
        LinkedModel & link = m_linked[i];
        if (link.kind != kind || link.key != key || link.isFading) continue;
        const f32 remainingSeconds = StopEmitters(link.models);
        if (!(remainingSeconds > 0)) {
            RemoveLinked(i);
            continue;
        }
        link.isFading = true;
        AvTrigger * trigger = AddTrigger(AV_TRIGGER_UNLINK, remainingSeconds);
        trigger->param = kind;
        trigger->key = key;
    }
}
void CAvChar::RemoveFadedLinks(AvLinkKind kind, u32 key) {
    for (u32 i = m_linked.Count(); i--;)
        if (m_linked[i].kind == kind && m_linked[i].key == key && m_linked[i].isFading) RemoveLinked(i);
}
void CAvChar::DetachAllLinked(DetachMode mode, AuraMode auraMode) {
    for (u32 i = m_linked.Count(); i--;) {
        if (i >= m_linked.Count() || (auraMode == KEEP_AURAS && m_linked[i].kind == AV_LINK_AURA)) continue;
        if (mode == IMMEDIATELY)
            RemoveLinked(i);
        else
            DetachLinked(m_linked[i].kind, m_linked[i].key);
    }
}

void CAvChar::SetMarker(u32 marker) {
    constexpr u32 MARKER_COUNT = 8, MERCHANT_FLAG = 0x40, GUIDE_FLAG = 0x80;
    if (marker >= MARKER_COUNT) return;
    const ConstNpcMarker & row = ConstNpcMarkerGet(marker);
    const u32 flags = GetClass().flags;
    for (u32 otherMarker = 0; otherMarker < MARKER_COUNT; ++otherMarker)
        if (otherMarker != marker) DetachLinked(AV_LINK_MARKER, otherMarker);
    AttachLinked(AV_LINK_MARKER, marker,
                 flags & MERCHANT_FLAG ? row.merchantFile
                 : flags & GUIDE_FLAG  ? row.guideFile
                                       : row.file);
    m_hasMarker = true;
    ManagerRefreshMasks(this);
}
void CAvChar::ClearMarker() {
    for (u32 i = m_linked.Count(); i--;)
        if (i < m_linked.Count() && m_linked[i].kind == AV_LINK_MARKER)
            DetachLinked(AV_LINK_MARKER, m_linked[i].key);
    m_hasMarker = false;
    ManagerRefreshMasks(this);
}

// --- Visual effects -----------------------------------------------------------------------------------

static TList<AvGhostRequest, &AvGhostRequest::link> s_requests;  // waiting for their files
static u32 s_requestCount;

static void DestroyRequest(AvGhostRequest * request) {
    --s_requestCount;
    delete request;
}

AvGhostRequest * CAvChar::RequestGhost(u32 file) { return new AvGhostRequest{.owner = this, .file = file}; }

void CAvChar::AttachGhost(u32 file, u32 otherAgent) {
    AvGhostRequest * request = RequestGhost(file);
    request->isLinked = true;
    request->otherAgent = otherAgent;
    QueueGhost(request);
}

void CAvChar::QueueGhost(AvGhostRequest * request) {
    constexpr u32 MAX_REQUESTS = 1000;  // limit for effects whose files never arrive
    const bool isLoaded = !request->file || ModelPreload(FilePath(request->file));
    if (!isLoaded && s_requestCount < MAX_REQUESTS) {
        ++s_requestCount;
        return s_requests.LinkTail(request);
    }
    if (isLoaded && request->file) CreateGhost(*request);
    delete request;
}

void AvCharCreateLoadedGhosts() {
    for (AvGhostRequest * request : s_requests) {
        if (!ModelPreload(FilePath(request->file))) continue;
        request->owner->CreateGhost(*request);
        DestroyRequest(request);
    }
}
void AvCharCancelGhostRequests(const CAvChar * owner) {
    for (AvGhostRequest * request : s_requests)
        if (request->owner == owner || (owner->Agent() && request->otherAgent == owner->Agent()))
            DestroyRequest(request);
}

void CAvChar::CreateGhost(const AvGhostRequest & request) {
    constexpr f32 DEFAULT_RADIUS = 14;
    const HModel model = ModelLoad(FilePath(request.file), request.position);
    const u32 key = ModelGetAttachKey(model), fileFlags = ModelGetFileFlags(model);
    const bool isBeam = ModelGetFlags(model) & MDL_FLAG_BEAM;
    ModelSetCategory(model, MODEL_CATEGORY_AGENT);
    AvSoundPlayModelKey(model, AV_SOUND_IMPACT, request.isPlaced ? request.position : m_position, m_isFocus);
    if (request.isLinked && key && !isBeam && m_model) {
        if (key == AV_ATTACH_BOTH_HANDS) {
            const HModel secondModel = ModelLoad(FilePath(request.file), request.position);
            ModelSetCategory(secondModel, MODEL_CATEGORY_AGENT);
            ModelLink(m_model, AV_ATTACH_HAND_RIGHT, secondModel, MODEL_LINK_AUTO_UNLINK);
            HandleClose(secondModel);
        }
        ModelLink(m_model, key == AV_ATTACH_BOTH_HANDS ? u32{AV_ATTACH_HAND_LEFT} : key, model,
                  MODEL_LINK_AUTO_UNLINK);
        return HandleClose(model);
    }
    AvGhost * ghost;
    if (request.isPlaced) {
        ghost = AvGhostCreate(model, request.sequence, request.seconds, request.position, request.ghostFlags);
    } else {
        ghost = AvGhostCreateAtAgent(model, request.sequence, request.seconds, m_agent, request.ghostFlags);
        if (request.isFollowing || fileFlags & MDL_FILE_FOLLOWS_AGENT ||
            request.ghostFlags & AV_GHOST_WATER || isBeam)
            AvGhostFollowAgent(ghost, m_agent);
    }
    if (AgentValidate(request.otherAgent)) {
        if (isBeam)
            AvGhostLinkAgents(ghost, request.otherAgent);
        else if (fileFlags & MDL_FILE_FACES_TARGET)
            AvGhostFaceAgent(ghost, request.otherAgent);
    }
    AvGhostSetTeamColor(ghost, request.teamColor);
    if (request.isScaled) AvGhostSetScale(ghost, Radius() / DEFAULT_RADIUS);
    HandleClose(model);
}

void CAvChar::DestroyDancer() {
    if (AvGhost * dancer = std::exchange(m_dancer, nullptr)) AvGhostDestroy(dancer);
}

// --- Voice --------------------------------------------------------------------------------------------

void CAvChar::PlayVoice(const char16_t * file, u32 soundFlags) {
    if (m_voice && SndSoundIsPlaying(m_voice)) return;
    HandleCloseSafe(m_voice);
    soundFlags = (soundFlags & ~SND_FLAG_NO_HANDLE) | SND_FLAG_MOVING | (m_player ? SND_FLAG_IMPORTANT : 0);
    constexpr f32 DEFAULT_DISTANCE_SCALE = 0;
    m_voice = SndPlay3d(file, soundFlags, m_position, DEFAULT_DISTANCE_SCALE);
    if (m_voice && soundFlags & SND_FLAG_AMPLITUDE) StartLipSync(m_voice);
}

void CAvChar::StartLipSync(HSound sound) {
    StopLipSync();
    m_lipSync = HandleDuplicate(sound);
    constexpr f32 FULL_WEIGHT = 1;
    constexpr u32 NO_FLAGS = 0;
    ModelSeqLayerAdd(m_model, AV_SEQ_LIP_SYNC, FULL_WEIGHT, NO_FLAGS);
}
void CAvChar::StopLipSync() {
    constexpr u32 FADE_MS = 0;
    if (!m_lipSync) return;
    if (SndSoundIsPlaying(m_lipSync)) SndSoundStop(m_lipSync, FADE_MS);
    HandleClose(std::exchange(m_lipSync, nullptr));
    ModelSeqLayerRemove(m_model, AV_SEQ_LIP_SYNC);
}

void CAvChar::UpdateSounds() {
    if (m_voice && SndSoundIsPlaying(m_voice))
        SndSoundSetPosition(m_voice, m_position);
    else
        HandleCloseSafe(std::exchange(m_voice, nullptr));
    if (!m_lipSync) return;
    if (SndSoundIsPlaying(m_lipSync))
        ModelSeqLayerSet(m_model, AV_SEQ_LIP_SYNC, std::min(SndSoundGetAmplitude(m_lipSync), 1.0f));
    else
        StopLipSync();
}

// --- Footsteps ----------------------------------------------------------------------------------------

void CAvChar::Footstep(u32 foot) {
    constexpr u32 SURFACE_GROUND = 4, SURFACE_WOOD = 12, SURFACE_WATER = 32, SURFACE_DEEP_WATER = 36,
                  DRY_MAP = 677;
    constexpr f32 LEAD_SECONDS = 0.06f;
    static constexpr u32 DUST_FILES[][2] = {
        {4, AV_FILE_STEP_EARTH}, {44, AV_FILE_STEP_SNOW}, {24, AV_FILE_STEP_SAND}, {48, AV_FILE_STEP_ASH}};
    u32 surface = MapQuerySurface(MapPosition());
    if (m_isInWater && MissionCliGetMapId() != DRY_MAP)
        surface = m_isInDeepWater ? SURFACE_DEEP_WATER : SURFACE_WATER;
    for (const auto & [dustSurface, file] : DUST_FILES) {
        if (dustSurface != surface || !m_isFocus) continue;
        AvGhostRequest * request = RequestGhost(file);
        const f32 x = m_position.x + LEAD_SECONDS * m_velocity.x,
                  y = m_position.y + LEAD_SECONDS * m_velocity.y;
        request->isPlaced = true;
        request->position = {x, y, MapGetAltitude({x, y})};
        QueueGhost(request);
    }
    if (!surface) surface = m_plane ? SURFACE_WOOD : SURFACE_GROUND;
    constexpr u32 SURFACES_PER_TILE_TYPE = 4;
    AvSoundPlayFootstep(m_model, foot, Profession(), surface / SURFACES_PER_TILE_TYPE, m_position, m_isFocus);
    AvSoundPlayGear(foot, GetMaterialFlags(CPS_SLOT_LEGS) | GetMaterialFlags(CPS_SLOT_TORSO), m_position,
                    m_isFocus);

    Coord3f point;
    if (!AvGetAttachPoint(m_model, foot ? AV_ATTACH_FOOT_RIGHT : AV_ATTACH_FOOT_LEFT, &point))
        point = m_position;
    AvFootprintAdd(MapPosition(), point, m_facing, ModelGetScale(m_model),
                   static_cast<AvStepFoot>((m_isWoman ? AV_STEP_WOMAN_LEFT : AV_STEP_MAN_LEFT) + foot));
}
