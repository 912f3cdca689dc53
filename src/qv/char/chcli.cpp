#include "qv/char/chcli.h"
#include "base/rtl/str.h"
#include "engine/agent/agent.h"
#include "engine/frame/frame.h"
#include "engine/text/text.h"
#include "qv/agentview/avchar.h"
#include "qv/agentview/avobject.h"
#include "qv/char/chcliattrib.h"
#include "qv/char/chclibuff.h"
#include "qv/char/chclihero.h"
#include "qv/char/chcliskill.h"
#include "qv/char/chclistate.h"
#include "qv/char/chclititle.h"
#include "qv/chat/chat.h"
#include "qv/const/constchar.h"
#include "qv/item/itcli.h"
#include "qv/mission/mscli.h"
#include "qv/pref/prapi.h"
#include <algorithm>
#include <cmath>
#include <utility>
#include <vector>

static CharState & State() { return CharGetState(); }

constexpr u32 OWNER_KIND_MASK = 0xF0000000;
constexpr u32 PRIMARY = 0, SECONDARY = 1;  // indices of CharRecord::professions
static PlayerId OwnerToPlayer(u32 owner) {
    return PlayerId{(owner & OWNER_KIND_MASK) == CHAR_OWNER_PLAYER ? owner & ~OWNER_KIND_MASK : 0};
}

static const CodedChar * AsCoded(const std::u16string & text) {
    return text.empty() ? nullptr : reinterpret_cast<const CodedChar *>(text.c_str());
}

// --- agents -------------------------------------------------------------------------------------------

// In observer mode, the agent that the player watches.
static u32 GetOwnAgent() {
    return MissionCliIsObserver() ? AvGetFocusAgent() : CharCliPlayerGetAgent(MissionCliGetPlayerId());
}

static void RefreshAllegiance(u32 agent) {
    const CharAllegiance allegiance = CharCliAgentGetAllegiance(agent);
    if (AvGetType(agent) == AV_TYPE_CHAR && AvGetAllegiance(agent) != allegiance)
        AvCharSetAllegiance(agent, allegiance);
}
static void OnTeamChanged(u32 agent) {
    if (agent != GetOwnAgent()) return RefreshAllegiance(agent);
    std::vector<u32> agents;
    for (const auto & [id, record] : State().chars) agents.push_back(id);
    for (const u32 id : agents) RefreshAllegiance(id);
}

static void EquipAll(u32 agent, const CharRecord & record) {
    for (u32 slot = 0; slot < CPS_SLOTS; ++slot)
        if (record.equippedItems[slot]) AvCharEquip(agent, slot, record.equippedItems[slot]);
}

static void CreateView(u32 agent) {
    const CharRecord * const record = State().FindChar(agent);
    if (!record) return;
    const u32 owner = record->ownerData;  // a player, or the class of an NPC
    const PlayerId player = OwnerToPlayer(owner);
    if (PlayerRecord * playerRecord = State().FindPlayer(player)) playerRecord->agent = agent;
    player ? AvCreateCharPlayer(agent, owner, player) : AvCreateChar(agent, owner);
    EquipAll(agent, *record);
    const u32 ownAgent = GetOwnAgent();
    if (agent == ownAgent) return OnTeamChanged(agent);
    if (!ownAgent) return;  // was already there when the player arrived: no fade
    constexpr f32 INVISIBLE = 0, OPAQUE = 1;
    constexpr u32 IMMEDIATELY = 0, FADE_MS = 500;
    AvCharFadeTo(agent, INVISIBLE, IMMEDIATELY);
    AvCharFadeTo(agent, OPAQUE, FADE_MS);
}

static void RemoveChar(u32 agent) {
    AvDestroyChar(agent);
    CharState & state = State();
    if (const CharRecord * record = state.FindChar(agent)) {
        for (const u32 item : record->equippedItems) ItemCliMarkUnused(item);
        if (PlayerRecord * playerRecord = state.FindPlayer(OwnerToPlayer(record->ownerData));
            playerRecord && playerRecord->agent == agent)
            playerRecord->agent = 0;
    }
    if (state.controlledAgent == agent) state.controlledAgent = 0;
    state.chars.erase(agent);
    CharCliForgetEffects(agent);
    // Heroes can become visible again, but their skills and attributes are sent only once.
    if (CharCliHeroGetByAgent(agent)) return;
    CharCliForgetSkillBar(agent);
    CharCliForgetAttribs(agent);
}

static void TakeControl(u32 agent) {
    const CharRecord * const record = State().FindChar(agent);
    if (!TOPIC_CHECK(record)) return;
    const bool isOwn = OwnerToPlayer(record->ownerData) == MissionCliGetPlayerId();
    // A dead player watches a party member.
    if (!isOwn && CharCliAgentIsDead(State().controlledAgent)) return AvSetFocus(agent);
    if (!MissionCliIsObserver()) State().controlledAgent = agent;
    FrameBroadcast(PlayerControlGained{});
    FrameBroadcast(ControlledPlayerChanged{MissionCliGetPlayerId()});
    AvSetFocus(agent);
    if (MissionCliIsObserver()) OnTeamChanged(agent);
}

static void OnAgentNotice(const AgentNotifyMsg & msg) {
    constexpr u32 IS_CONTROLLED = 1;
    switch (msg.code) {
    case NOTIFY_CREATE: return CreateView(msg.targetAgent);
    case NOTIFY_DESTROY: return RemoveChar(msg.targetAgent);
    case NOTIFY_SERVER_EVENT:
        if (msg.param & IS_CONTROLLED) TakeControl(msg.targetAgent);
        return;
    case NOTIFY_TEAM_CHANGED: return OnTeamChanged(msg.targetAgent);
    default:
        if (msg.targetAgent == State().controlledAgent) CharMoveOnAgentNotice(msg.code, msg.param);
    }
}

void CharCliStart() {
    AgentSetClassFactory(AGENT_DEF_CHAR, [](u32 agent, u32 owner, AgentClient * client) {
        State().chars[agent] = {owner};
        client->notify = OnAgentNotice;
    });
}

// --- messages ---------------------------------------------------------------------------------------------

static void OnClass(const CharClassMsg & message) {
    constexpr usize MAX_CLASSES = 10000;
    CharState & state = State();
    if (!TOPIC_CHECK((message.classId & OWNER_KIND_MASK) == CHAR_OWNER_CLASS &&
                     TopicHasSpace(state.classes, message.classId, MAX_CLASSES) &&
                     message.profession <= CHAR_PROFESSIONS && message.secondary <= CHAR_PROFESSIONS &&
                     std::isfinite(message.scale) && TopicIsValidText(message.name)))
        return;
    state.classes[message.classId] = {{.id = message.classId,
                                       .appearance = message.appearance,
                                       .flags = message.flags,
                                       .profession = message.profession,
                                       .secondary = message.secondary,
                                       .level = static_cast<u8>(message.level),
                                       .modelFile = message.modelFile,
                                       .dyeTexture = message.dyeTexture,
                                       .scale = message.scale},
                                      message.name};
}

static void OnPlayer(const CharPlayerMsg & message) {
    CharState & state = State();
    if (!TOPIC_CHECK(message.player && message.player < AGENT_IDS && message.profession <= CHAR_PROFESSIONS &&
                     message.secondary <= CHAR_PROFESSIONS))
        return;
    const CharClass data = {.id = CHAR_OWNER_PLAYER + message.player,
                            .appearance = message.appearance,
                            .flags = CHAR_CLASS_TARGET_WHEN_DEAD,
                            .profession = message.profession,
                            .secondary = message.secondary,
                            .level = static_cast<u8>(message.level)};
    const std::u16string name = TopicCleanName(message.name);
    char16_t charName[CHAR_PLAYER_NAME_CHARS];
    ChatCopyWithoutSuffix(charName, name.c_str(), ArrayLength(charName));
    PlayerRecord & record = state.players[message.player];
    const PlayerRecord previous =
        std::exchange(record, {data, name, charName, message.isPvp != 0, message.isTagHidden != 0,
                               record.agent, record.partySize});
    if (!record.agent) return;
    const u32 agent = record.agent;
    const bool hasNewAppearance = previous.data.appearance != message.appearance;
    if (hasNewAppearance) AvCharRedye(agent);
    // Titles have male and female forms.
    if (hasNewAppearance || previous.name != record.name || previous.isTagHidden != record.isTagHidden)
        AvUpdateName(agent);
}

static void OnPlayerRemoved(const CharPlayerRemovedMsg & message) {
    State().players.erase(message.player);
    CharCliForgetTitle(message.player);
}

static void OnName(const CharNameMsg & message) {
    CharRecord * const record = State().FindChar(message.agent);
    if (!TOPIC_CHECK(record && TopicIsValidText(message.name))) return;
    record->name = message.name;
    AvUpdateName(message.agent);
}

static void OnStatus(const CharStatusMsg & message) {
    CharRecord * const record = State().FindChar(message.agent);
    if (!record && AvIsCharKnown(message.agent))  // a party member out of sight
        return AvCharStatus(message.agent, message.status);
    if (!TOPIC_CHECK(record)) return;
    const bool isFirstStatus = !record->status;
    record->status = message.status;
    if (message.agent == State().controlledAgent && message.status & CHAR_STATUS_DEAD) {
        // Stops a movement that the server may not know about.
        constexpr u32 NO_NOTIFY_PARAM = 0;
        if (AgentValidate(message.agent)) AgentStop(message.agent, NO_NOTIFY_PARAM);
        CharMoveYieldToServer();
    }
    // Characters that were dead before they became visible show no death animation. Others die when the attack hits.
    (isFirstStatus ? AvCharStatus : AvCharStatus2)(message.agent, message.status);
}

static void OnStat(const CharStatMsg & message) {
    if (TOPIC_CHECK(message.agent && message.agent < AGENT_IDS && message.stat < AV_STATS &&
                    std::isfinite(message.value) && std::isfinite(message.rate)))
        AvCharStatValue(message.agent, static_cast<AvStat>(message.stat), message.value, message.rate);
}

static void OnAttackInterval(const CharAttackIntervalMsg & message) {
    constexpr f32 NO_MODIFIER = 1;
    if (TOPIC_CHECK(std::isfinite(message.intervalSeconds) && message.intervalSeconds > 0))
        AvCharSetAttackInterval(message.agent, message.intervalSeconds, NO_MODIFIER);
}

static void OnEquipped(const CharEquippedMsg & message) {
    CharRecord * const record = State().FindChar(message.agent);
    if (!TOPIC_CHECK(record && message.slot < CPS_SLOTS)) return;
    ItemCliMarkUnused(std::exchange(record->equippedItems[message.slot], message.item));
    message.item ? AvCharEquip(message.agent, message.slot, message.item)
                 : AvCharUnequip(message.agent, message.slot);
}

static void OnProfessions(const CharProfessionsMsg & message) {
    CharRecord * const record = State().FindChar(message.agent);
    const u32 primary = message.primary, secondary = message.secondary;
    if (!TOPIC_CHECK(record && primary <= CHAR_PROFESSIONS && secondary <= CHAR_PROFESSIONS)) return;
    record->professions[PRIMARY] = primary;
    record->professions[SECONDARY] = secondary;
    record->secondaryChoices = message.secondaryChoices;
    AvCharSetProfessions(message.agent, primary, secondary);
    FrameBroadcast(SecondaryChoicesChanged{message.agent, message.secondaryChoices});
    FrameBroadcast(ProfessionsChanged{message.agent, primary, secondary});
}

static void OnBundle(const CharBundleMsg & message) {
    CharRecord * const record = State().FindChar(message.agent);
    if (!TOPIC_CHECK(record)) return;
    const bool hadBundle = std::exchange(record->bundle, message.item);
    if (message.item)
        FrameBroadcast(BundlePickedUp{message.agent});
    else if (hadBundle)
        FrameBroadcast(BundleDropped{message.agent});
}

static void OnDisguise(const CharDisguiseMsg & message) {
    CharRecord * const record = State().FindChar(message.agent);
    if (!TOPIC_CHECK(record)) return;
    record->disguise.reset();
    if (message.appearance) {
        CharModelOverride & disguise =
            record->disguise.emplace(CharModelOverride{.appearance = message.appearance});
        std::copy(message.items.begin(), message.items.end(), disguise.items);
        std::copy(message.dyes.begin(), message.dyes.end(), disguise.dyes);
    }
    AvCharRedye(message.agent);
    if (!message.appearance)
        EquipAll(message.agent, *record);  // the disguise has replaced the visible clothes
}

static void OnPartySize(const CharPartySizeMsg & message) {
    PlayerRecord * const player = State().FindPlayer(message.player);
    if (!TOPIC_CHECK(player)) return;
    player->partySize = message.partySize;
    if (player->agent) AvUpdateName(player->agent);
    FrameBroadcast(PlayerPartyChanged{message.player});
}

static void OnProjectile(const CharProjectileMsg & message) {
    if (TOPIC_CHECK(std::isfinite(message.flightSeconds) && TopicIsValidPoint(message.target)))
        AvCharProjectile(message.agent, message.projectileId, message.flightSeconds, message.effect,
                         {message.target.x, message.target.y, message.plane});
}
static void OnProjectileHit(const CharProjectileHitMsg & message) {
    AvCharProjectileHit(message.agent, message.projectileId, message.value);
}
static void OnMapEffect(const CharMapEffectMsg & message) {
    if (TOPIC_CHECK(TopicIsValidPoint(message.position)))
        AvCharMapEffect(message.effect, {message.position.x, message.position.y, message.plane}, 0);
}

static void OnNumber(const CharNumberMsg & message) {
    if (!TOPIC_CHECK(message.kind <= CHAR_NUMBER_GAIN)) return;
    if (message.kind == CHAR_NUMBER_GAIN)
        AvCharNumber(message.agent, message.number);
    else
        AvCharKindNumber(message.agent, message.kind, message.number);
}

static void OnStatue(const CharStatueMsg & message) {
    if (!TOPIC_CHECK(message.statue < AV_MANNEQUINS && TopicIsValidPoint(message.position) &&
                     TopicIsValidPoint(message.facing)) ||
        AvGetMapKind() == AV_MAP_NONE)
        return;
    const MapPos groundPos = {message.position.x, message.position.y};
    TArray<CpsSummaryItem> items;
    for (const u32 item : message.items) items.Add({item, message.dye, CPS_MATERIAL_DEFAULT});
    AvMannequinPlace(message.statue, AvMapPoint(groundPos), MathNormalizeCopy2(message.facing));
    if (items.IsEmpty())
        AvMannequinClear(message.statue);
    else
        AvMannequinSet(message.statue, message.appearance, items.Count(), items.Data());
}

static void OnPrefs(const CharPrefsMsg & message) {
    PrefLoadCharacterRecord(message.record.count, message.record.count ? message.record.items : nullptr);
}

static constexpr MsgDef SENT[] = {MsgSent<CharAttack>(),     MsgSent<CharFollow>(),
                                  MsgSent<CharTalk>(),       MsgSent<CharPickUp>(),
                                  MsgSent<CharUseGadget>(),  MsgSent<CharCancelAction>(),
                                  MsgSent<CharSavePrefs>(),  MsgSent<CharDropBundle>(),
                                  MsgSent<CharWatchAgent>(), MsgSent<CharWatchPlayer>()};
static constexpr MsgDef RECEIVED[] = {
    MsgReceived<OnClass>(),     MsgReceived<OnPlayer>(),     MsgReceived<OnPlayerRemoved>(),
    MsgReceived<OnName>(),      MsgReceived<CharOnUpdate>(), MsgReceived<CharOnUpdateFloat>(),
    MsgReceived<OnStatus>(),    MsgReceived<OnStat>(),       MsgReceived<OnAttackInterval>(),
    MsgReceived<OnEquipped>(),  MsgReceived<OnProjectile>(), MsgReceived<OnProjectileHit>(),
    MsgReceived<OnMapEffect>(), MsgReceived<OnPrefs>(),      MsgReceived<OnProfessions>(),
    MsgReceived<OnBundle>(),    MsgReceived<OnPartySize>(),  MsgReceived<OnDisguise>(),
    MsgReceived<OnStatue>(),    MsgReceived<OnNumber>(),     MsgReceived<CharMoveOnControl>(),
};
const TopicMessages CHCLI_MESSAGES = {SENT, RECEIVED};

// --- characters -------------------------------------------------------------------------------------------

u32 CharCliAgentGetControlled() { return State().controlledAgent; }

const CodedChar * CharCliAgentGetName(u32 agent) {
    const CharRecord * const record = State().FindChar(agent);
    if (!record) return nullptr;
    if (!record->name.empty()) return AsCoded(record->name);
    if (const PlayerRecord * player = State().FindPlayer(OwnerToPlayer(record->ownerData)))
        return TextEncode(TEXT_PLAIN, {{TEXT_STR1, player->name.c_str()}});
    const auto it = State().classes.find(record->ownerData);
    return it == State().classes.end() ? nullptr : AsCoded(it->second.name);
}

CharAllegiance CharCliAgentGetAllegiance(u32 agent) {
    constexpr u32 TEAM_ANIMALS = 0x616E696D;  // "anim"
    const u32 team = AgentGetTeamToken(agent);
    if (team != AgentGetTeamToken(GetOwnAgent()))
        return team == TEAM_ANIMALS ? CHAR_ANIMAL : TeamTokenIsNonTeam(team) ? CHAR_NEUTRAL : CHAR_ENEMY;
    const CharRecord * const record = State().FindChar(agent);
    const CharClass * const charClass = CharCliAgentGetClassData(agent);
    const u32 flags = charClass ? charClass->flags : 0;
    if (!record || OwnerToPlayer(record->ownerData) || flags & (CHAR_CLASS_HENCHMAN | CHAR_CLASS_HERO))
        return CHAR_SELF;
    return flags & CHAR_CLASS_NEUTRAL ? CHAR_NEUTRAL : flags & CHAR_CLASS_MINION ? CHAR_MINION : CHAR_ALLY;
}

const CharClass * CharCliClassGetData(u32 classId) {
    if (OwnerToPlayer(classId)) return CharCliPlayerGetClassData(OwnerToPlayer(classId));
    const auto it = State().classes.find(classId);
    return it == State().classes.end() ? nullptr : &it->second.data;
}
const CharClass * CharCliAgentGetClassData(u32 agent) {
    const CharRecord * const record = State().FindChar(agent);
    return record ? CharCliClassGetData(record->ownerData) : nullptr;
}

static u32 GetProfession(u32 agent, u32 index, u32 CharClass::* classProfession) {
    const CharRecord * const record = State().FindChar(agent);
    const CharClass * const charClass = CharCliAgentGetClassData(agent);
    if (record && record->professions[index] < CHAR_PROFESSIONS) return record->professions[index];
    return charClass ? charClass->*classProfession : PROFESSION_NONE;
}
u32 CharCliAgentGetProfessionPrimary(u32 agent) {
    return GetProfession(agent, PRIMARY, &CharClass::profession);
}
u32 CharCliAgentGetProfessionSecondary(u32 agent) {
    return GetProfession(agent, SECONDARY, &CharClass::secondary);
}

u32 CharCliAgentGetHandItem(u32 agent, u32 hand) {
    const CharRecord * const record = State().FindChar(agent);
    return record && hand <= CPS_SLOT_OFF_HAND ? record->equippedItems[hand] : 0;
}
bool CharCliIsItemEquipped(u32 item) {
    return std::ranges::any_of(State().chars, [=](const auto & entry) {
        return std::ranges::find(entry.second.equippedItems, item) != std::end(entry.second.equippedItems);
    });
}
const CharModelOverride * CharCliAgentGetModelOverride(u32 agent) {
    const CharRecord * const record = State().FindChar(agent);
    return record && record->disguise ? &*record->disguise : nullptr;
}
u32 CharCliAgentGetOverrideItem(u32 agent, u32 slot) {
    const CharModelOverride * const disguise = CharCliAgentGetModelOverride(agent);
    return disguise && slot < ArrayLength(disguise->items) ? disguise->items[slot] : 0;
}
u32 CharCliAgentGetOverrideDye(u32 agent, u32 slot) {
    const CharModelOverride * const disguise = CharCliAgentGetModelOverride(agent);
    return disguise && slot < ArrayLength(disguise->dyes) ? disguise->dyes[slot] : 0;
}
u32 CharCliAgentGetBundle(u32 agent) {
    const CharRecord * const record = State().FindChar(agent);
    return record ? record->bundle : 0;
}
bool CharCliAgentIsDead(u32 agent) {
    const CharRecord * const record = State().FindChar(agent);
    return record && record->status.value_or(0) & CHAR_STATUS_DEAD;
}
bool CharCliIsPlayerAlive() {
    return State().controlledAgent && !CharCliAgentIsDead(State().controlledAgent);
}
bool CharCliAgentIsMinion(u32 agent) {
    return State().FindChar(agent) && CharCliAgentGetAllegiance(agent) == CHAR_MINION;
}
bool TeamTokenIsNonTeam(u32 teamToken) {
    constexpr u32 TEAM_NONC = 0x6E6F6E63, TEAM_NONN = 0x6E6F6E6E;  // "nonc" and "nonn"
    return teamToken == TEAM_NONC || teamToken == TEAM_NONN;
}

// --- players ------------------------------------------------------------------------------------------

u32 CharCliPlayerGetAgent(PlayerId player) {
    const PlayerRecord * const record = State().FindPlayer(player);
    return record ? record->agent : 0;
}
const char16_t * CharCliPlayerGetName(PlayerId player) {
    const PlayerRecord * const record = State().FindPlayer(player);
    return record ? record->name.c_str() : nullptr;
}
const char16_t * CharCliPlayerGetCharName(PlayerId player) {
    const PlayerRecord * const record = State().FindPlayer(player);
    return record ? record->charName.c_str() : nullptr;
}
PlayerId CharCliPlayerFindByName(const char16_t * name) {
    for (const auto & [player, record] : State().players)
        if (!StrCmpI(record.charName.c_str(), name)) return player;
    return {};
}
const CharClass * CharCliPlayerGetClassData(PlayerId player) {
    const PlayerRecord * const record = State().FindPlayer(player);
    return record ? &record->data : nullptr;
}
u32 CharCliPlayerGetPartySize(PlayerId player) {
    const PlayerRecord * const record = State().FindPlayer(player);
    return record ? record->partySize : 0;
}
bool CharCliPlayerIsPvp() {
    const PlayerRecord * const ownRecord = State().FindPlayer(MissionCliGetPlayerId());
    return ownRecord && ownRecord->isPvp;
}
bool CharCliGetOwnTagHidden() {
    const PlayerRecord * const ownRecord = State().FindPlayer(MissionCliGetPlayerId());
    return ownRecord && ownRecord->isTagHidden;
}

// --- orders -------------------------------------------------------------------------------------------

template <class Record>
static bool SendOrder(const Record & order) {
    if (!CharCliIsPlayerAlive()) return false;
    CharMoveYieldToServer();
    if constexpr (requires { order.agent; }) CharMoveLookAt(order.agent);
    return TopicSend(order);
}
bool CharCliAttack(u32 agent, bool isCalled) {
    return MissionCliGetMap() == MISSION_MAP_GAME &&
           SendOrder(CharAttack{.agent = agent, .isCalled = isCalled});
}
bool CharCliFollow(u32 agent) { return SendOrder(CharFollow{.agent = agent}); }
bool CharCliTalkTo(u32 agent, bool isCalled) {
    return SendOrder(CharTalk{.agent = agent, .isCalled = isCalled});
}
bool CharCliPickUp(u32 agent, bool isCalled) {
    return SendOrder(CharPickUp{.agent = agent, .isCalled = isCalled});
}
bool CharCliUseGadget(u32 agent, bool isCalled) {
    return SendOrder(CharUseGadget{.agent = agent, .isCalled = isCalled});
}
bool CharCliCancelAction() { return SendOrder(CharCancelAction{}); }
bool CharCliBundleDrop() {
    return CharCliAgentGetBundle(State().controlledAgent) && TopicSend(CharDropBundle{});
}
bool CharCliFocusAgent(u32 agent) { return TopicSend(CharWatchAgent{.agent = agent}); }
bool CharCliFocusPlayer(PlayerId player) { return TopicSend(CharWatchPlayer{.player = player}); }

bool CharSendPrefs(u32 bytes, const void * record) {
    CharSavePrefs message = {};
    if (!State().controlledAgent || !VERIFY(bytes <= sizeof(message.record.items))) return false;
    message.record.count = bytes;
    MemCopy(message.record.items, record, bytes);
    return TopicSend(message);
}
