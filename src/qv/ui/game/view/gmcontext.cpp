#include "qv/ui/game/view/gmcontext.h"
#include "base/rtl/str.h"
#include "qv/agentview/avchar.h"
#include "qv/chat/chat.h"
#include "qv/const/constupgrade.h"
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
    ObForgetWatchedMatches();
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
    constexpr u32 ARMOUR_TYPE_BITS = 1u << UPGRADE_TARGET_ARMOUR | 1u << ITEM_TYPE_BOOTS |
                                     1u << ITEM_TYPE_CHEST | 1u << ITEM_TYPE_GLOVES | 1u << ITEM_TYPE_HELM |
                                     1u << ITEM_TYPE_LEGS;
    constexpr TextId TEXT_INSCRIPTION{39906}, TEXT_ARMOUR_UPGRADE{8629}, TEXT_ARMOUR_PREFIX{53717};
    static constexpr struct {
        u32 itemType;
        u32 prefixText;
        u32 suffixText;
    } WEAPON_UPGRADE_TEXTS[] = {{ITEM_TYPE_AXE, 8624, 8636},      {ITEM_TYPE_BOW, 8625, 8637},
                                {ITEM_TYPE_HAMMER, 8626, 8638},   {ITEM_TYPE_STAFF, 8627, 8639},
                                {ITEM_TYPE_SWORD, 8628, 8640},    {ITEM_TYPE_DAGGERS, 21694, 21697},
                                {ITEM_TYPE_SCYTHE, 39535, 39539}, {ITEM_TYPE_SPEAR, 39536, 39540}};
    static constexpr struct {
        u32 itemType;
        u32 suffixText;
    } SUFFIX_ONLY_TEXTS[] = {{ITEM_TYPE_FOCUS, 39659}, {ITEM_TYPE_WAND, 39660}, {ITEM_TYPE_SHIELD, 39661}};

    if (flags & PVP_INSCRIPTION) return TEXT_INSCRIPTION;
    if (itemType < 32 && ARMOUR_TYPE_BITS >> itemType & 1)
        return flags & PVP_PREFIX ? TEXT_ARMOUR_PREFIX : TEXT_ARMOUR_UPGRADE;
    for (const auto & row : WEAPON_UPGRADE_TEXTS)
        if (row.itemType == itemType)
            return flags & PVP_PREFIX   ? TextId{row.prefixText}
                   : flags & PVP_SUFFIX ? TextId{row.suffixText}
                                        : TEXT_NONE;
    for (const auto & row : SUFFIX_ONLY_TEXTS)
        if (row.itemType == itemType && flags & PVP_SUFFIX) return TextId{row.suffixText};
    return TEXT_NONE;
}

// --- who the camera can follow ------------------------------------------------------------------------

// Dead players can watch their party.
static bool IsDead(u32 agent) { return agent && (AvGetCharFlags(agent) & CHAR_STATUS_DEAD); }

bool GmCanFocusPlayer(PlayerId player) {
    if (!player) return false;
    const PlayerId localPlayer = MissionCliGetPlayerId();
    if (MissionCliIsObserver() || player == localPlayer) return true;
    return IsDead(CharCliPlayerGetAgent(localPlayer)) && PartyCliFindPlayer(OWN_PARTY, player, nullptr);
}

bool GmCanFocusAgent(u32 agent) {
    if (!agent) return false;
    if (MissionCliIsObserver()) return true;
    if (const PlayerId player = AvGetPlayerId(agent)) return GmCanFocusPlayer(player);
    const u32 ownAgent = CharCliAgentGetControlled();
    if (!ownAgent || agent == ownAgent) return ownAgent != 0;
    return IsDead(ownAgent) &&
           (PartyCliFindHenchman(OWN_PARTY, agent, nullptr) || PartyCliFindHero(OWN_PARTY, agent, nullptr));
}

void GmRecordPlayerMet(PlayerId player, FriendCategory category) {
    const char16_t * name = CharCliPlayerGetCharName(player);
    if (!name || !*name) return;
    char16_t nameWithoutSuffix[32];
    ChatCopyWithoutSuffix(nameWithoutSuffix, name, ArrayLength(nameWithoutSuffix));
    FriendAddRecent(nameWithoutSuffix, nullptr, category);  // not in the friends list
}
