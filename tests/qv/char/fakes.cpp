#include "fakes.h"
#include "qv/agentview/avchar.h"
#include "qv/mission/mscli.h"
#include "qv/state/topic.h"
#include <algorithm>
#include <cmath>

CharFakes g_fakes;
std::string TakeCalls() { return std::exchange(g_fakes.calls, {}); }

static void RecordCall(const char * name, auto... values) {
    g_fakes.calls += name;
    ((g_fakes.calls += ' ' + std::to_string(values)), ...);
    g_fakes.calls += "; ";
}

// --- agent views ---

AvType AvGetType(u32) { return AV_TYPE_CHAR; }
bool AvIsCharKnown(u32 agent) { return agent && agent == g_fakes.knownAgent; }
void AvCreateChar(u32 agent, u32 charClass) { RecordCall("Char", agent, charClass & 0xFFFF); }
void AvCreateCharPlayer(u32 agent, u32, PlayerId player) { RecordCall("Player", agent, player); }
void AvCreateItem(u32 agent, u32 item) { RecordCall("Item", agent, item); }
void AvDestroyChar(u32 agent) { RecordCall("Gone", agent); }
void AvSetFocus(u32 agent) { RecordCall("Focus", agent); }
void AvEnumAgents(AvMask, TArray<u32> * agents) {
    if (g_fakes.knownAgent) agents->Add(g_fakes.knownAgent);
}
void AvUpdateName(u32 agent) { RecordCall("Name", agent); }

void AvCharImpact(u32 agent) { RecordCall("Impact", agent); }
void AvCharReaction(u32 agent) { RecordCall("Reaction", agent); }
void AvCharStop(u32 agent) { RecordCall("Stop", agent); }
void AvCharStopFlash(u32 agent) { RecordCall("StopFlash", agent); }
void AvCharSkillImpact(u32 agent) { RecordCall("SkillImpact", agent); }
void AvCharSkillReaction(u32 agent) { RecordCall("SkillReaction", agent); }
void AvCharSkillHit(u32 agent) { RecordCall("SkillHit", agent); }
void AvCharSkillEnd(u32 agent) { RecordCall("SkillEnd", agent); }
void AvCharPulse(u32 agent) { RecordCall("Pulse", agent); }
void AvCharPickUp(u32 agent) { RecordCall("PickUp", agent); }
void AvCharBindComposite(u32 agent) { RecordCall("BindComposite", agent); }
void AvCharRedye(u32 agent) { RecordCall("Redye", agent); }
void AvCharClearMarker(u32 agent) { RecordCall("ClearMarker", agent); }
void AvCharTransformBack(u32 agent) { RecordCall("TransformBack", agent); }
void AvCharSetPendingAttack(u32 agent) { RecordCall("SetPendingAttack", agent); }
void AvCharAttack(u32 agent, u32 a) { RecordCall("Attack", agent, a); }
void AvCharGlow(u32 agent, u32 a) { RecordCall("Glow", agent, a); }
void AvCharSetMarker(u32 agent, u32 a) { RecordCall("SetMarker", agent, a); }
void AvCharSetCombo(u32 agent, u32 a) { RecordCall("SetCombo", agent, a); }
void AvCharSetGuild(u32 agent, u32 a) { RecordCall("SetGuild", agent, a); }
void AvCharSetGuildForce(u32 agent, u32 a) { RecordCall("SetGuildForce", agent, a); }
void AvCharSetTeamColor(u32 agent, u32 a) { RecordCall("SetTeamColor", agent, a); }
void AvCharSetStance(u32 agent, u32 a) { RecordCall("SetStance", agent, a); }
void AvCharTransform(u32 agent, u32 a) { RecordCall("Transform", agent, a); }
void AvCharLevelUp(u32 agent, u32 a) { RecordCall("LevelUp", agent, a); }
void AvCharSetLevel(u32 agent, u32 a) { RecordCall("SetLevel", agent, a); }
void AvCharSecondValue(u32 agent, u32 a) { RecordCall("SecondValue", agent, a); }
void AvCharStatus(u32 agent, u32 a) { RecordCall("Status", agent, a); }
void AvCharStatus2(u32 agent, u32 a) { RecordCall("Status2", agent, a); }
void AvCharProfessionEmote(u32 agent, u32 a) { RecordCall("ProfessionEmote", agent, a); }
void AvCharUnequip(u32 agent, u32 a) { RecordCall("Unequip", agent, a); }
void AvCharSkillAttack(u32 agent, u32 a, u32 b) { RecordCall("SkillAttack", agent, a, b); }
void AvCharSkillActivate(u32 agent, u32 a, u32 b) { RecordCall("SkillActivate", agent, a, b); }
void AvCharDefence(u32 agent, u32 a, u32 b) { RecordCall("Defence", agent, a, b); }
void AvCharEffectGhost(u32 agent, u32 a, u32 b) { RecordCall("EffectGhost", agent, a, b); }
void AvCharEmoteModel(u32 agent, u32 a, u32 b) { RecordCall("EmoteModel", agent, a, b); }
void AvCharEmoteModel2(u32 agent, u32 a, u32 b) { RecordCall("EmoteModel2", agent, a, b); }
void AvCharEquip(u32 agent, u32 a, u32 b) { RecordCall("Equip", agent, a, b); }
void AvCharSetProfessions(u32 agent, u32 a, u32 b) { RecordCall("SetProfessions", agent, a, b); }

static i32 Percent(f32 value) { return static_cast<i32>(value * 100); }
void AvCharSkillDuration(u32 agent, f32 seconds) { RecordCall("SkillDuration", agent, Percent(seconds)); }
void AvCharKnockDown(u32 agent, f32 seconds) { RecordCall("Fall", agent, Percent(seconds)); }
void AvCharEnergyChange(u32 agent, f32 seconds) { RecordCall("EnergyChange", agent, Percent(seconds)); }

void AvCharFadeTo(u32 agent, f32 opacity, u32 ms) { RecordCall("FadeTo", agent, Percent(opacity), ms); }
void AvCharEnableColors(u32 agent, bool isOn) { RecordCall("EnableColors", agent, isOn); }
void AvCharAura(u32 agent, u32 aura, bool isOn) { RecordCall("Aura", agent, aura, isOn); }
void AvCharEmote(u32 agent, const AvEmote & e) { RecordCall("Emote", agent, e.sequence, e.flags, e.variant); }
void AvCharStatMax(u32 agent, AvStat stat, u32 max) { RecordCall("StatMax", agent, u32{stat}, max); }
void AvCharShownRate(u32 agent, AvStat stat, f32 rate) {
    RecordCall("ShownRate", agent, u32{stat}, Percent(rate));
}
void AvCharSetStatShown(u32 agent, AvStat stat, f32 value) {
    RecordCall("StatShown", agent, u32{stat}, Percent(value));
}
void AvCharDamage(u32 agent, u32 source, f32 amount, u32 skill, u32 hit) {
    RecordCall("Damage", agent, source, Percent(amount), skill, hit);
}
void AvCharStatChange(u32 agent, u32 source, AvStat stat, f32 change, u32 skill, bool isSilent) {
    RecordCall("StatChange", agent, source, u32{stat}, Percent(change), skill, isSilent);
}

static std::vector<u32> s_allegiances(65536, 7);
CharAllegiance AvGetAllegiance(u32 agent) { return static_cast<CharAllegiance>(s_allegiances[agent]); }
void AvCharSetAllegiance(u32 agent, CharAllegiance allegiance) { s_allegiances[agent] = allegiance; }

// --- the map: an open field ---

Rect2f MapGetRect() { return {-5000, -5000, 5000, 5000}; }
bool MapIsInPathArea(const MapPos &) { return true; }
bool MapIsOnPath(const MapPos &) { return true; }
f32 MapQueryPathLength(const MapPos & a, const MapPos & b, f32 limit, bool) {
    return std::min(std::hypot(a.x - b.x, a.y - b.y), limit + 1);
}
f32 MapQueryPathObstacle(const MapPos &, const Coord2f &, f32, const Rect2f &, Coord2f *, f32 *) {
    return INFINITY;
}
void MapQueryPathDir(const MapPos & from, const Coord2f & movement, MapWallMode, u32, u32 * count,
                     MapPos * points) {
    *count = g_fakes.pathPoints;
    for (u32 i = 0; i < *count; ++i) {  // around a corner
        const f32 fraction = static_cast<f32>(i + 1) / static_cast<f32>(*count);
        points[i] = {from.x + movement.x * fraction,
                     from.y + movement.y * fraction + (i + 1 < *count ? 20.0f : 0)};
    }
}
void MapQueryPath(const MapPos & from, const MapPos & to, f32, u32 maxPoints, u32 * count, MapPos * points) {
    MapQueryPathDir(from, {to.x - from.x, to.y - from.y}, MAP_SLIDE_ALONG_WALLS, maxPoints, count, points);
}

// --- the server ---

PlayerId MissionCliGetPlayerId() { return PlayerId{1}; }
MissionMap MissionCliGetMap() { return g_fakes.isExplorable ? MISSION_MAP_GAME : MISSION_MAP_OUTPOST; }
bool TopicSendRaw(u32 bytes, const void * record) {
    g_fakes.sentIds.push_back(*static_cast<const u32 *>(record));
    g_fakes.sentRecords.emplace_back(static_cast<const char *>(record), bytes);
    return true;
}
