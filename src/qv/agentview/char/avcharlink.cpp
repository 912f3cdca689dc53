// What hangs on a body, effects around it, its voice and its steps.
#include "base/archive/filepath.h"
#include "engine/agent/agent.h"
#include "engine/gr/math/grvec.h"
#include "qv/agentview/char/avcharview.h"
#include "qv/agentview/fx/avfootprint.h"
#include "qv/const/constchar.h"
#include "qv/mission/mscli.h"
#include <algorithm>

// --- On the body --------------------------------------------------------------------------------------

static u32 CountOf(AvLinkKind kind) { return kind == AV_LINK_PROP || kind == AV_LINK_PAIR ? 2 : 1; }

u32 CAvChar::LinkKey(AvLinkKind kind, u32 index, HModel model) const {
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

void CAvChar::Link(AvLinkKind kind, u32 key, u32 file, f32 scale) {
    if (m_isDead || !file || !m_model) return;
    for (const Linked & linked : m_linked)
        if (linked.kind == kind && linked.key == key && !linked.isFading) return;
    Linked linked = {kind, key, file, scale, false, {}, {}};
    const f32 own = ModelGetLinkScale(m_model);
    if (own != 1) scale = own;
    for (u32 i = 0; i < CountOf(kind); ++i) {
        const HModel model = linked.models[i] = ModelLoad(FilePath(file), {}, 0);
        if (scale > 0 && scale != 1) ModelSetScale(model, scale);
        ModelSetCategory(model, MODEL_CATEGORY_AGENT);
        linked.places[i] = LinkKey(kind, i, model);
        ModelLink(m_model, linked.places[i], model, 0);
    }
    m_linked.Add(linked);
}

// Where an aura hangs stands in its file, which may come later.
void CAvChar::UpdateLinked() {
    for (Linked & linked : m_linked)
        for (u32 i = 0; i < CountOf(linked.kind); ++i) {
            const u32 place = LinkKey(linked.kind, i, linked.models[i]);
            const u32 previous = std::exchange(linked.places[i], place);
            if (previous == place) continue;
            ModelUnlink(m_model, previous, linked.models[i]);
            ModelLink(m_model, place, linked.models[i], 0);
        }
}

// A sign is for the player alone, as names are.
void CAvChar::ShowSign() {
    for (const Linked & linked : m_linked)
        if (linked.kind == AV_LINK_MARKER || linked.kind == AV_LINK_TEAM_OBJECT)
            ModelSetAlpha(linked.models[0], AvIsShown() ? 255 : 0);
}

void CAvChar::RemoveLinked(u32 index) {
    const Linked linked = m_linked[index];
    m_linked.Delete(index);
    for (u32 i = 0; i < ArrayLength(linked.models); ++i) {
        if (!linked.models[i]) continue;
        ModelUnlink(m_model, linked.places[i], linked.models[i]);
        HandleClose(linked.models[i]);
    }
}

static f32 StopSparks(const HModel (&models)[2]) {  // seconds until the last one is gone
    f32 left = 0;
    for (const HModel model : models)
        if (model) left = std::max(left, ModelStopEmitters(model, true));
    return left;
}

void CAvChar::Unlink(AvLinkKind kind, u32 key) {
    for (u32 i = m_linked.Count(); i--;) {
        Linked & linked = m_linked[i];
        if (linked.kind != kind || linked.key != key || linked.isFading) continue;
        const f32 left = StopSparks(linked.models);
        if (!(left > 0)) {
            RemoveLinked(i);
            continue;
        }
        linked.isFading = true;
        AvTrigger * trigger = AddTrigger(AV_TRIGGER_UNLINK, left);
        trigger->param = kind;
        trigger->key = key;
    }
}
void CAvChar::OnUnlink(AvLinkKind kind, u32 key) {
    for (u32 i = m_linked.Count(); i--;)
        if (m_linked[i].kind == kind && m_linked[i].key == key && m_linked[i].isFading) RemoveLinked(i);
}
void CAvChar::UnlinkAll(bool isAtOnce, bool keepsAuras) {
    for (u32 i = m_linked.Count(); i--;) {
        if (i >= m_linked.Count() || (keepsAuras && m_linked[i].kind == AV_LINK_AURA)) continue;
        if (isAtOnce)
            RemoveLinked(i);
        else
            Unlink(m_linked[i].kind, m_linked[i].key);
    }
}

void CAvChar::SetMarker(u32 marker) {
    constexpr u32 MARKERS = 8, MERCHANT = 0x40, GUIDE = 0x80;
    if (marker >= MARKERS) return;
    const ConstNpcBang & row = ConstNpcBangGet(marker);
    const u32 flags = Class().flags;
    for (u32 other = 0; other < MARKERS; ++other)
        if (other != marker) Unlink(AV_LINK_MARKER, other);
    Link(AV_LINK_MARKER, marker,
         flags & MERCHANT ? row.merchantFile
         : flags & GUIDE  ? row.guideFile
                          : row.file,
         1);
    m_hasMarker = true;
    ManagerRefreshMasks(this);
}
void CAvChar::ClearMarker() {
    for (u32 i = m_linked.Count(); i--;)
        if (i < m_linked.Count() && m_linked[i].kind == AV_LINK_MARKER)
            Unlink(AV_LINK_MARKER, m_linked[i].key);
    m_hasMarker = false;
    ManagerRefreshMasks(this);
}

// --- Around it ----------------------------------------------------------------------------------------

static TList<AvGhostRequest, &AvGhostRequest::link> s_requests;  // whose files are on their way
static u32 s_requestCount;

static void Forget(AvGhostRequest * request) {
    --s_requestCount;
    delete request;
}

AvGhostRequest * CAvChar::RequestGhost(u32 file) { return new AvGhostRequest{.owner = this, .file = file}; }

void CAvChar::LinkGhost(u32 file, u32 other) {
    AvGhostRequest * request = RequestGhost(file);
    request->isLinked = true;
    request->other = other;
    QueueGhost(request);
}

void CAvChar::QueueGhost(AvGhostRequest * request) {
    constexpr u32 MOST = 1000;  // effects that a server tells while their file does not come
    const bool isThere = !request->file || ModelPreload(FilePath(request->file));
    if (!isThere && s_requestCount < MOST) {
        ++s_requestCount;
        return s_requests.LinkTail(request);
    }
    if (isThere && request->file) MakeGhost(*request);
    delete request;
}

void AvCharPollGhosts() {
    for (AvGhostRequest * request : s_requests) {
        if (!ModelPreload(FilePath(request->file))) continue;
        request->owner->MakeGhost(*request);
        Forget(request);
    }
}
void AvCharForgetRequests(const CAvChar * owner) {
    for (AvGhostRequest * request : s_requests)
        if (request->owner == owner || (owner->Agent() && request->other == owner->Agent())) Forget(request);
}

void CAvChar::MakeGhost(const AvGhostRequest & request) {
    constexpr f32 USUAL_RADIUS = 14;
    const HModel model = ModelLoad(FilePath(request.file), request.position, 0);
    const u32 key = ModelGetAttachKey(model), fileFlags = ModelGetFileFlags(model);
    const bool isBeam = ModelGetFlags(model) & 0x200;
    ModelSetCategory(model, MODEL_CATEGORY_AGENT);
    AvSoundPlayModelKey(model, AV_SOUND_IMPACT, request.isPlaced ? request.position : m_position, m_isFocus);
    if (request.isLinked && key && !isBeam && m_model) {
        if (key == AV_ATTACH_BOTH_HANDS) {
            const HModel second = ModelLoad(FilePath(request.file), request.position, 0);
            ModelSetCategory(second, MODEL_CATEGORY_AGENT);
            ModelLink(m_model, AV_ATTACH_HAND_RIGHT, second, MODEL_LINK_AUTO_UNLINK);
            HandleClose(second);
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
        if (request.isFollowing || fileFlags & 0x10 || request.ghostFlags & AV_GHOST_WATER || isBeam)
            AvGhostFollowAgent(ghost, m_agent);
    }
    if (AgentValidate(request.other)) {
        if (isBeam)
            AvGhostLinkAgents(ghost, request.other);
        else if (fileFlags & 0x20)
            AvGhostFaceAgent(ghost, request.other);
    }
    AvGhostSetTeamColor(ghost, request.teamColor);
    if (request.isScaled) AvGhostSetScale(ghost, Radius() / USUAL_RADIUS);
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
    m_voice = SndPlay3d(file, soundFlags, m_position, 0);
    if (m_voice && soundFlags & SND_FLAG_AMPLITUDE) StartLipSync(m_voice);
}

void CAvChar::StartLipSync(HSound sound) {
    StopLipSync();
    m_lipSync = HandleDuplicate(sound);
    ModelSeqLayerAdd(m_model, AV_SEQ_LIP_SYNC, 1, 0);
}
void CAvChar::StopLipSync() {
    if (!m_lipSync) return;
    if (SndSoundIsPlaying(m_lipSync)) SndSoundStop(m_lipSync, 0);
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

// --- Steps --------------------------------------------------------------------------------------------

void CAvChar::Footstep(u32 foot) {
    constexpr u32 GROUND = 4, WOOD = 12, WATER = 32, DEEP_WATER = 36, DRY_MAP = 677;
    constexpr f32 AHEAD = 0.06f;
    static constexpr u32 PUFFS[][2] = {
        {4, AV_FILE_STEP_EARTH}, {44, AV_FILE_STEP_SNOW}, {24, AV_FILE_STEP_SAND}, {48, AV_FILE_STEP_ASH}};
    u32 surface = MapQuerySurface(MapPosition());
    if (m_isInWater && MissionCliGetMapId() != DRY_MAP) surface = m_isDeep ? DEEP_WATER : WATER;
    for (const auto & [kind, file] : PUFFS) {
        if (kind != surface || !m_isFocus) continue;
        AvGhostRequest * puff = RequestGhost(file);
        const f32 x = m_position.x + AHEAD * m_velocity.x, y = m_position.y + AHEAD * m_velocity.y;
        puff->isPlaced = true;
        puff->position = {x, y, MapGetAltitude({x, y})};
        QueueGhost(puff);
    }
    if (!surface) surface = m_plane ? WOOD : GROUND;
    AvSoundPlayFootstep(m_model, foot, Profession(), surface / 4, m_position, m_isFocus);
    AvSoundPlayGear(foot, Materials(CPS_SLOT_LEGS) | Materials(CPS_SLOT_TORSO), m_position, m_isFocus);

    Coord3f point;
    if (!AvGetAttachPoint(m_model, foot ? AV_ATTACH_FOOT_RIGHT : AV_ATTACH_FOOT_LEFT, &point))
        point = m_position;
    AvFootprintAdd(MapPosition(), point, m_facing, ModelGetScale(m_model),
                   static_cast<AvStepFoot>((m_isWoman ? AV_STEP_WOMAN_LEFT : AV_STEP_MAN_LEFT) + foot));
}
