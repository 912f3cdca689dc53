#include "fakes.h"
#include "qv/agentview/avchar.h"
#include "qv/mission/mscli.h"
#include "qv/state/topic.h"

CharFakes   g_fakes;
std::string TakeCalls() { return std::exchange(g_fakes.calls, {}); }

static void Note(const char * name, auto... values) {
    g_fakes.calls += name;
    ((g_fakes.calls += ' ' + std::to_string(values)), ...);
    g_fakes.calls += "; ";
}

// --- views

AvType AvGetType(u32) { return AV_TYPE_CHAR; }
void   AvCreateChar(u32 agent, u32 charClass) { Note("Char", agent, charClass & 0xFFFF); }
void   AvCreateCharPlayer(u32 agent, u32, u32 player) { Note("Player", agent, player); }
void   AvDestroyChar(u32 agent) { Note("Gone", agent); }
void   AvSetFocus(u32 agent) { Note("Focus", agent); }
void   AvNameChanged(u32 agent) { Note("Name", agent); }

#define TOLD_1(NAME)                                                                                         \
    void AvChar##NAME(u32 agent) { Note(#NAME, agent); }
#define TOLD_2(NAME)                                                                                         \
    void AvChar##NAME(u32 agent, u32 a) { Note(#NAME, agent, a); }
#define TOLD_3(NAME)                                                                                         \
    void AvChar##NAME(u32 agent, u32 a, u32 b) { Note(#NAME, agent, a, b); }
#define TOLD_SECONDS(NAME)                                                                                   \
    void AvChar##NAME(u32 agent, f32 s) { Note(#NAME, agent, static_cast<i32>(s * 100)); }
TOLD_1(Impact)
TOLD_1(Reaction)
TOLD_1(Stop)
TOLD_1(StopFlash)
TOLD_1(SkillImpact)
TOLD_1(SkillReaction)
TOLD_1(SkillHit) TOLD_1(SkillEnd) TOLD_1(Pulse) TOLD_1(PickUp) TOLD_1(BindComposite) TOLD_1(Redye)
    TOLD_1(ClearMarker) TOLD_1(TransformBack) TOLD_1(SetPendingAttack) TOLD_2(Attack) TOLD_2(Glow)
        TOLD_2(SetMarker) TOLD_2(SetMarkerValue) TOLD_2(SetGuild) TOLD_2(SetGuildForce) TOLD_2(SetTeamColor)
            TOLD_2(SetStance) TOLD_2(Transform) TOLD_2(Value) TOLD_2(ValueNow) TOLD_2(SecondValue)
                TOLD_2(Status) TOLD_2(Status2) TOLD_2(ProfessionEmote) TOLD_2(Unequip) TOLD_3(SkillAttack)
                    TOLD_3(SkillActivate) TOLD_3(Defence) TOLD_3(EffectGhost) TOLD_3(EmoteModel)
                        TOLD_3(EmoteModel2) TOLD_3(Equip) TOLD_3(SetProfessions) TOLD_SECONDS(SkillDuration)
                            TOLD_SECONDS(Channel) TOLD_SECONDS(EnergyChange)

                                void AvCharEnableColors(u32 agent, bool isOn) {
    Note("EnableColors", agent, isOn);
}
void AvCharAura(u32 agent, u32 aura, bool isOn) { Note("Aura", agent, aura, isOn); }
void AvCharEmote(u32 agent, const AvEmote & e) { Note("Emote", agent, e.sequence, e.flags, e.variant); }
void AvCharStatMax(u32 agent, AvStat stat, u32 max) { Note("StatMax", agent, u32{stat}, max); }
void AvCharShownRate(u32 agent, AvStat stat, f32 rate) {
    Note("ShownRate", agent, u32{stat}, static_cast<i32>(rate * 100));
}
void AvCharSetStatShown(u32 agent, AvStat stat, f32 value) {
    Note("StatShown", agent, u32{stat}, static_cast<i32>(value * 100));
}
void AvCharDamage(u32 agent, u32 source, f32 amount, u32 skill, u32 hit) {
    Note("Damage", agent, source, static_cast<i32>(amount * 100), skill, hit);
}
void AvCharStatChange(u32 agent, u32 source, AvStat stat, f32 change, u32 skill, bool isSilent) {
    Note("StatChange", agent, source, u32{stat}, static_cast<i32>(change * 100), skill, isSilent);
}

static std::vector<u32> s_allegiances(65536, 7);
CharAllegiance AvGetAllegiance(u32 agent) { return static_cast<CharAllegiance>(s_allegiances[agent]); }
void AvCharSetAllegiance(u32 agent, CharAllegiance allegiance) { s_allegiances[agent] = allegiance; }

// --- the map: an open field

Rect2f MapGetRect() { return {-5000, -5000, 5000, 5000}; }
bool   MapIsInPathArea(const MapPos &) { return true; }
void   MapQueryPathDir(const MapPos & from, const Coord2f & way, bool, u32, u32 * count, MapPos * points) {
      *count = g_fakes.pathPoints;
      for (u32 i = 0; i < *count; ++i) {  // around a corner
        const f32 part = static_cast<f32>(i + 1) / static_cast<f32>(*count);
        points[i] = {from.x + way.x * part, from.y + way.y * part + (i + 1 < *count ? 20.0f : 0)};
    }
}
void MapQueryPath(const MapPos & from, const MapPos & to, f32, u32 most, u32 * count, MapPos * points) {
    MapQueryPathDir(from, {to.x - from.x, to.y - from.y}, false, most, count, points);
}

// --- the server

u32        MissionCliGetPlayerId() { return 1; }
MissionMap MissionCliGetMap() { return g_fakes.isExplorable ? MISSION_MAP_GAME : MISSION_MAP_OUTPOST; }
bool       TopicSendRaw(u32 bytes, const void * record) {
          g_fakes.sent.push_back(*static_cast<const u32 *>(record));
          g_fakes.bodies.emplace_back(static_cast<const char *>(record), bytes);
          return true;
}
