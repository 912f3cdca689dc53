#include "qv/agentview/fx/avmusic.h"
#include "engine/sound/sound.h"
#include "qv/agentview/avview.h"
#include "qv/agentview/char/avcharview.h"
#include <utility>

enum MusicMode : i32 {
    MODE_AMBIENT = 0,
    MODE_COMBAT = 2,
    MODE_THEME = 4,
};
constexpr u32 VAR_HAS_BOSS = 0xCCBDD8BD, VAR_INTENSE = 0x44F40CE5, VAR_COMBAT = 0x8F249BB0;
constexpr u32 CALLBACK_COMBAT_MUSIC_END = 0x4F262824;
constexpr f32 COMBAT_TIMEOUT_SECONDS = 30;

static struct {
    f32 secondsSinceUpdate = 0;
    f32 intensity = 0;
    f32 secondsSinceCombat = COMBAT_TIMEOUT_SECONDS;
    bool isCombat = false;
} s_music;

static void OnCombatMusicEnd(void *) {  // called by the music script
    constexpr f32 MAX_INTENSITY = 0.2f;
    if (!s_music.isCombat || SndGetMusicMode() != MODE_COMBAT || s_music.intensity > MAX_INTENSITY) return;
    s_music.isCombat = false;
    SndSetMusic(MODE_AMBIENT);
}

void AvMusicInit() {
    s_music = {};
    SndCallbackRegister(OnCombatMusicEnd, CALLBACK_COMBAT_MUSIC_END, nullptr);
}
void AvMusicShutdown() { SndCallbackUnregister(CALLBACK_COMBAT_MUSIC_END); }
void AvMusicResetCombatTimer() { s_music.secondsSinceCombat = 0; }

// Returns the levels of the foes nearby, divided by those of the player's party.
static f32 ComputeCombatIntensity(bool * hasBoss) {
    constexpr AvMask PARTY_MASK = 0x1F981, FOE_MASK = 0x1F808;  // without the dead
    constexpr f32 MAX_DISTANCE = 2400, FULL_WEIGHT_DISTANCE = 1200;
    constexpr u32 BOSS_WEIGHT = 4, DISTANT_FOE_DIVISOR = 3;
    static TArray<u32> s_agents;
    u32 partyLevels = 0, foeLevels = 0;
    s_agents.Clear();
    AvEnumAgents(PARTY_MASK, &s_agents);
    for (const u32 agent : s_agents) {
        const CAvChar * character = ManagerFind<CAvChar>(agent);
        if (character && character->IsPartyMember()) partyLevels += AvGetLevel(agent);
    }
    s_agents.Clear();
    AvEnumAgents(FOE_MASK, &s_agents);
    for (const u32 agent : s_agents) {
        const CAvChar * character = ManagerFind<CAvChar>(agent);
        const f32 distance = character ? AvCameraDistance(character->Position()) : MAX_DISTANCE;
        if (distance >= MAX_DISTANCE) continue;
        const bool isBoss = character->IsGlowing();  // only bosses glow
        const u32 weight = AvGetLevel(agent) * (isBoss ? BOSS_WEIGHT : 1);
        foeLevels += distance > FULL_WEIGHT_DISTANCE ? weight / DISTANT_FOE_DIVISOR : weight;
        *hasBoss |= isBoss;
    }
    return static_cast<f32>(foeLevels) / static_cast<f32>(partyLevels ? partyLevels : 1);
}

void AvMusicUpdate(f32 seconds) {
    constexpr f32 UPDATE_INTERVAL = 1, CALM_SECONDS = 5, MIN_COMBAT_INTENSITY = 0.5f,
                  MAX_CALM_INTENSITY = 0.1f, INTENSE_MUSIC_THRESHOLD = 1.5f;
    bool hasBoss = false;
    s_music.secondsSinceUpdate += seconds;
    s_music.secondsSinceCombat += seconds;
    if (AvGetMapKind() == AV_MAP_OUTPOST) {
        s_music.intensity = 0;
    } else if (s_music.secondsSinceUpdate >= UPDATE_INTERVAL) {
        s_music.secondsSinceUpdate = 0;
        s_music.intensity = ComputeCombatIntensity(&hasBoss);
    }
    const bool isAlert = ManagerIsAlert();
    if (s_music.isCombat)
        s_music.isCombat =
            !((!isAlert && s_music.secondsSinceCombat >= COMBAT_TIMEOUT_SECONDS) ||
              (s_music.intensity <= MAX_CALM_INTENSITY && s_music.secondsSinceCombat >= CALM_SECONDS));
    else
        s_music.isCombat = isAlert && s_music.secondsSinceCombat < COMBAT_TIMEOUT_SECONDS &&
                           s_music.intensity >= MIN_COMBAT_INTENSITY;

    const i32 mode = SndGetMusicMode();
    if (s_music.isCombat ? mode == MODE_AMBIENT : mode == MODE_COMBAT) {
        // They select how the combat music ends, so they are only set when it does.
        SndSetGlobalVar(VAR_HAS_BOSS, !s_music.isCombat && hasBoss);
        SndSetGlobalVar(VAR_INTENSE, !s_music.isCombat && s_music.intensity >= INTENSE_MUSIC_THRESHOLD);
        SndSetMusic(s_music.isCombat ? MODE_COMBAT : MODE_AMBIENT);
    }
    SndSetGlobalVar(VAR_COMBAT, s_music.isCombat);
}

void AvMusicPlayTheme(u32 theme) {
    static constexpr u32 THEMES[] = {0x3060A72D, 0x30000644, 0xDEC204ED, 0x301455B5, 0x8F9F524F, 0x38971ACC,
                                     0x38AD32DA, 0x746F4345, 0x8F7126FE, 0x9CF5CEBB, 0x30028B4E, 0xF87CE8BA,
                                     0x36E8942E, 0x30034C44, 0x30079165, 0x300BD686, 0x36F128D3, 0x3FC40204,
                                     0x4896DB35, 0x5169B466, 0x5A3C8D97, 0x5443E1CD};
    constexpr u32 AMBIENT_TRACK = 0x3000074B;  // the last theme number returns to the map's own music
    if (theme < ArrayLength(THEMES)) return SndSetMusic(MODE_THEME, static_cast<i32>(THEMES[theme]));
    if (theme == ArrayLength(THEMES)) SndSetMusic(MODE_AMBIENT, AMBIENT_TRACK);
}
