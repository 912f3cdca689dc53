#include "qv/agentview/fx/avmusic.h"
#include "engine/sound/sound.h"
#include "qv/agentview/avview.h"
#include "qv/agentview/char/avcharview.h"
#include <utility>

enum Mode : i32 {
    MODE_AMBIENT = 0,
    MODE_FIGHT = 2,
    MODE_THEME = 4,
};
constexpr u32 VAR_HEAVY = 0xCCBDD8BD, VAR_INTENSE = 0x44F40CE5, VAR_FIGHT = 0x8F249BB0;
constexpr u32 CALLBACK_LEAVE = 0x4F262824;
constexpr f32 LONG_QUIET = 30;  // seconds: nobody believes in a fight any more

static struct {
    f32 sinceWeighed = 0;
    f32 intensity = 0;
    f32 quiet = LONG_QUIET;  // since somebody of the player's side fought
    bool isFight = false;
} s_music;

static void OnLeave(void *) {  // the music script has come to an end
    constexpr f32 OVER = 0.2f;
    if (!s_music.isFight || SndGetMusicMode() != MODE_FIGHT || s_music.intensity > OVER) return;
    s_music.isFight = false;
    SndSetMusic(MODE_AMBIENT, 0);
}

void AvMusicInit() {
    s_music = {};
    SndCallbackRegister(OnLeave, CALLBACK_LEAVE, nullptr);
}
void AvMusicShutdown() { SndCallbackUnregister(CALLBACK_LEAVE); }
void AvMusicResetCombatTimer() { s_music.quiet = 0; }

// Those against the player who are near, by their levels, against those of his side who fight.
static f32 Weigh(bool * isHeavy) {
    constexpr AvMask OWN = 0x1F981, OTHERS = 0x1F808;
    constexpr f32 FAR = 2400, NEAR = 1200;
    static TArray<u32> s_agents;
    u32 own = 0, others = 0;
    s_agents.Clear();
    AvEnumAgents(OWN, &s_agents);
    for (const u32 agent : s_agents) {
        const CAvChar * character = ManagerFind<CAvChar>(agent);
        if (character && character->IsOfParty()) own += AvGetLevel(agent);
    }
    s_agents.Clear();
    AvEnumAgents(OTHERS, &s_agents);
    for (const u32 agent : s_agents) {
        const CAvChar * character = ManagerFind<CAvChar>(agent);
        const f32 distance = character ? AvCameraDistance(character->Position()) : FAR;
        if (distance >= FAR) continue;
        const bool isStrong = character->IsGlowing();
        const u32 weight = AvGetLevel(agent) * (isStrong ? 4 : 1);
        others += distance > NEAR ? weight / 3 : weight;
        *isHeavy |= isStrong;
    }
    return static_cast<f32>(others) / static_cast<f32>(own ? own : 1);
}

void AvMusicUpdate(f32 seconds) {
    constexpr f32 PAUSE = 1, SHORT_QUIET = 5, BEGINS = 0.5f, ENDS = 0.1f, INTENSE = 1.5f;
    bool isHeavy = false;
    s_music.sinceWeighed += seconds;
    s_music.quiet += seconds;
    if (AvGetMapKind() == AV_MAP_OUTPOST) {
        s_music.intensity = 0;
    } else if (s_music.sinceWeighed >= PAUSE) {
        s_music.sinceWeighed = 0;
        s_music.intensity = Weigh(&isHeavy);
    }
    const bool isAlert = ManagerIsAlert();
    if (s_music.isFight)
        s_music.isFight = !((!isAlert && s_music.quiet >= LONG_QUIET) ||
                            (s_music.intensity <= ENDS && s_music.quiet >= SHORT_QUIET));
    else
        s_music.isFight = isAlert && s_music.quiet < LONG_QUIET && s_music.intensity >= BEGINS;

    const i32 mode = SndGetMusicMode();
    if (s_music.isFight ? mode == MODE_AMBIENT : mode == MODE_FIGHT) {
        SndSetGlobalVar(VAR_HEAVY, !s_music.isFight && isHeavy);
        SndSetGlobalVar(VAR_INTENSE, !s_music.isFight && s_music.intensity >= INTENSE);
        SndSetMusic(s_music.isFight ? MODE_FIGHT : MODE_AMBIENT, 0);
    }
    SndSetGlobalVar(VAR_FIGHT, s_music.isFight);
}

void AvMusicPlayTheme(u32 theme) {
    static constexpr u32 THEMES[] = {0x3060A72D, 0x30000644, 0xDEC204ED, 0x301455B5, 0x8F9F524F, 0x38971ACC,
                                     0x38AD32DA, 0x746F4345, 0x8F7126FE, 0x9CF5CEBB, 0x30028B4E, 0xF87CE8BA,
                                     0x36E8942E, 0x30034C44, 0x30079165, 0x300BD686, 0x36F128D3, 0x3FC40204,
                                     0x4896DB35, 0x5169B466, 0x5A3C8D97, 0x5443E1CD};
    constexpr u32 AMBIENT_TRACK = 0x3000074B;  // the last theme gives the world its own music back
    if (theme < ArrayLength(THEMES)) return SndSetMusic(MODE_THEME, static_cast<i32>(THEMES[theme]));
    if (theme == ArrayLength(THEMES)) SndSetMusic(MODE_AMBIENT, AMBIENT_TRACK);
}
