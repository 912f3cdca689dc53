#include "qv/ui/game/view/gmcontext.h"
#include "base/rtl/str.h"
#include "qv/agentview/avchar.h"
#include "qv/chat/chat.h"
#include "qv/mission/mscli.h"
#include "qv/party/pycli.h"
#include "qv/ui/game/autotourn/atnint.h"
#include "qv/ui/game/guild/guildint.h"
#include "qv/ui/game/observe/observe.h"
#include "qv/ui/game/panels/gmpanels.h"
#include "qv/ui/game/skilllist/gmskillgroups.h"
#include "qv/ui/game/social/person.h"
#include <optional>

static std::optional<GmContext> s_context;

static void ForgetOthers() {  // what windows remember by themselves
    TournamentsClearLastViewed();
    GuildContextGet() = {};
    ObClearWatched();
    PersonNoticesClear();
    GmSkillGroupsClear();
}

void GmContextCreate() {
    if (!VERIFY(!s_context)) return;
    s_context.emplace();
    HelpGuideCreate();
}

void GmContextDestroy() {
    if (!s_context) return;
    ForgetOthers();
    HelpGuideDestroy();
    s_context.reset();
}

void GmContextReset() {
    if (!VERIFY(s_context)) return;
    ForgetOthers();
    HelpGuideReset();
    s_context.emplace();
}

GmContext * GmContextGet() { return VERIFY(s_context) ? &*s_context : nullptr; }

f32 GmTextDisplaySeconds(const char16_t * text) {
    constexpr f32 LEAST = 1, PER_CHARACTER = 0.075f;
    return VERIFY(text) ? LEAST + PER_CHARACTER * static_cast<f32>(StrLen(text)) : LEAST;
}

// --- what kinds of items are called -------------------------------------------------------------------

TextId GmItemTypeGetText(u32 type, u32 flags) {
    constexpr u32 IS_A = 0x10000, IS_B = 0x100000, IS_SPECIAL = 0x4000000,
                  WEARABLES = 1u << 0 | 1u << 4 | 1u << 7 | 1u << 13 | 1u << 16 | 1u << 19;
    constexpr TextId SPECIAL{39906}, WEARABLE{8629}, WEARABLE_A{53717};
    static constexpr struct {
        u32 type;
        u32 textA;
        u32 textB;
    } ROWS[] = {{2, 8624, 8636},  {5, 8625, 8637},    {15, 8626, 8638},   {26, 8627, 8639},
                {27, 8628, 8640}, {32, 21694, 21697}, {35, 39535, 39539}, {36, 39536, 39540}};
    static constexpr struct {
        u32 type;
        u32 textB;
    } ONLY_B[] = {{12, 39659}, {22, 39660}, {24, 39661}};

    if (flags & IS_SPECIAL) return SPECIAL;
    if (type < 32 && WEARABLES >> type & 1) return flags & IS_A ? WEARABLE_A : WEARABLE;
    for (const auto & row : ROWS)
        if (row.type == type)
            return flags & IS_A ? TextId{row.textA} : flags & IS_B ? TextId{row.textB} : TEXT_NONE;
    for (const auto & row : ONLY_B)
        if (row.type == type && flags & IS_B) return TextId{row.textB};
    return TEXT_NONE;
}

// --- whom one may watch -------------------------------------------------------------------------------

// The dead see with the eyes of their friends.
static bool IsDead(u32 agent) { return agent && (AvGetCharFlags(agent) & CHAR_STATUS_DEAD); }

bool GmCanFocusPlayer(PlayerId player) {
    if (!player) return false;
    const PlayerId own = MissionCliGetPlayerId();
    if (MissionCliIsObserver() || player == own) return true;
    return IsDead(CharCliPlayerGetAgent(own)) && PartyCliFindPlayer(0, player, nullptr);
}

bool GmCanFocusAgent(u32 agent) {
    if (!agent) return false;
    if (MissionCliIsObserver()) return true;
    if (const PlayerId player = AvGetPlayerId(agent)) return GmCanFocusPlayer(player);
    const u32 own = CharCliAgentGetControlled();
    if (!own || agent == own) return own != 0;
    return IsDead(own) && (PartyCliFindHenchman(0, agent, nullptr) || PartyCliFindHero(0, agent, nullptr));
}

void GmRecordPlayerMet(PlayerId player, FriendCategory how) {
    const char16_t * name = CharCliPlayerGetCharName(player);
    if (!name || !*name) return;
    char16_t bare[32];
    ChatCopyWithoutSuffix(bare, name, ArrayLength(bare));
    FriendAddRecent(bare, nullptr, how);
}
