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

static void ResetWindowModules() {  // modules that store their own state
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
    ResetWindowModules();
    HelpGuideDestroy();
    s_context.reset();
}

void GmContextReset() {
    if (!VERIFY(s_context)) return;
    ResetWindowModules();
    HelpGuideReset();
    s_context.emplace();
}

GmContext * GmContextGet() { return VERIFY(s_context) ? &*s_context : nullptr; }

f32 GmTextDisplaySeconds(const char16_t * text) {
    constexpr f32 BASE_SECONDS = 1, SECONDS_PER_CHARACTER = 0.075f;
    return VERIFY(text) ? BASE_SECONDS + SECONDS_PER_CHARACTER * static_cast<f32>(StrLen(text))
                        : BASE_SECONDS;
}

// --- names of upgrade types ---------------------------------------------------------------------------

TextId GmItemTypeGetText(u32 itemType, u32 flags) {
    constexpr u32 IS_PREFIX = 0x10000, IS_SUFFIX = 0x100000, IS_INSCRIPTION = 0x4000000,
                  ARMOUR_TYPE_BITS = 1u << 0 | 1u << 4 | 1u << 7 | 1u << 13 | 1u << 16 | 1u << 19;
    constexpr TextId TEXT_INSCRIPTION{39906}, TEXT_ARMOUR_UPGRADE{8629}, TEXT_ARMOUR_PREFIX{53717};
    static constexpr struct {
        u32 itemType;
        u32 prefixText;
        u32 suffixText;
    } WEAPON_UPGRADE_TEXTS[] = {{2, 8624, 8636},  {5, 8625, 8637},    {15, 8626, 8638},   {26, 8627, 8639},
                                {27, 8628, 8640}, {32, 21694, 21697}, {35, 39535, 39539}, {36, 39536, 39540}};
    static constexpr struct {
        u32 itemType;
        u32 suffixText;
    } SUFFIX_ONLY_TEXTS[] = {{12, 39659}, {22, 39660}, {24, 39661}};

    if (flags & IS_INSCRIPTION) return TEXT_INSCRIPTION;
    if (itemType < 32 && ARMOUR_TYPE_BITS >> itemType & 1)
        return flags & IS_PREFIX ? TEXT_ARMOUR_PREFIX : TEXT_ARMOUR_UPGRADE;
    for (const auto & row : WEAPON_UPGRADE_TEXTS)
        if (row.itemType == itemType)
            return flags & IS_PREFIX   ? TextId{row.prefixText}
                   : flags & IS_SUFFIX ? TextId{row.suffixText}
                                       : TEXT_NONE;
    for (const auto & row : SUFFIX_ONLY_TEXTS)
        if (row.itemType == itemType && flags & IS_SUFFIX) return TextId{row.suffixText};
    return TEXT_NONE;
}

// --- who the camera can follow ------------------------------------------------------------------------

// Dead players can watch their party.
static bool IsDead(u32 agent) { return agent && (AvGetCharFlags(agent) & CHAR_STATUS_DEAD); }

bool GmCanFocusPlayer(PlayerId player) {
    if (!player) return false;
    const PlayerId localPlayer = MissionCliGetPlayerId();
    if (MissionCliIsObserver() || player == localPlayer) return true;
    return IsDead(CharCliPlayerGetAgent(localPlayer)) && PartyCliFindPlayer(0, player, nullptr);
}

bool GmCanFocusAgent(u32 agent) {
    if (!agent) return false;
    if (MissionCliIsObserver()) return true;
    if (const PlayerId player = AvGetPlayerId(agent)) return GmCanFocusPlayer(player);
    const u32 ownAgent = CharCliAgentGetControlled();
    if (!ownAgent || agent == ownAgent) return ownAgent != 0;
    return IsDead(ownAgent) &&
           (PartyCliFindHenchman(0, agent, nullptr) || PartyCliFindHero(0, agent, nullptr));
}

void GmRecordPlayerMet(PlayerId player, FriendCategory category) {
    const char16_t * name = CharCliPlayerGetCharName(player);
    if (!name || !*name) return;
    char16_t nameWithoutSuffix[32];
    ChatCopyWithoutSuffix(nameWithoutSuffix, name, ArrayLength(nameWithoutSuffix));
    FriendAddRecent(nameWithoutSuffix, nullptr, category);
}
