// Calls: players announce targets, skills and their state in the team chat.
#include "qv/char/chclibuff.h"
#include "qv/char/chclicall.h"
#include "qv/comm/comm.h"
#include "qv/state/msg/chclicall.h"
#include "qv/state/msg/comm.h"
#include "sandbox/peer/game/combat/gameskills.h"
#include "sandbox/peer/game/hero/gamefollow.h"
#include "sandbox/peer/game/hero/gamehero.h"
#include "sandbox/peer/game/item/gameitems.h"
#include "sandbox/peer/game/party/gameparty.h"
#include "sandbox/peer/game/people/gamepeople.h"

static const CodedChar * EncodeAgentName(const GameAgent & agent) {
    const GameCharRef charRef =
        agent.controller ? GameGetCharRef(*agent.controller, agent.id) : GameCharRef{};
    if (charRef.kind == GameCharRef::HERO) return GameGetHeroName(*agent.controller, charRef.heroId);
    return TextEncode(TEXT_PLAIN, {{TEXT_STR1, GameGetAgentName(agent).c_str()}});
}

// speakerId: a companion of the player who says the line itself, such as "I have 12 of 140 health".
static void SendTeamCall(GamePlayer & player, const CodedChar * text, u32 speakerId = 0) {
    const GameAgent * const companion = GameFindAgent(*player.instance, speakerId);
    const bool isCompanion = companion && GameFindOwner(*player.instance, *companion) == &player;
    ChatAgentMsg msg = {.channel = CHAT_TEAM, .agent = isCompanion ? speakerId : player.agentId};
    GameCopyText(msg.text, text);
    GameCopyText(msg.sender, isCompanion
                                 ? EncodeAgentName(*companion)
                                 : TextEncode(TEXT_PLAIN, {{TEXT_STR1, player.character->name.c_str()}}));
    GameSendToTeam(player, msg);
}

static u32 ToPoints(f32 fraction, u32 maxPoints) {  // rounded down, as on the client's bars
    constexpr f32 ROUNDING_TOLERANCE = 0.001f;
    return static_cast<u32>(fraction * static_cast<f32>(maxPoints) + ROUNDING_TOLERANCE);
}

static void OnCallTarget(GamePlayer & player, const CallTarget & request) {
    constexpr TextId TEXTS[] = {TextId{27110}, TextId{27111}, TextId{27112}, TextId{27113},
                                TextId{27114}, TextId{27115}, TextId{27116}, TextId{27117},
                                TextId{27118}, TextId{27119}, TextId{27120}};
    constexpr TextId TEXT_HAVE_FALLEN{27128};
    const GameAgent * agent = GameFindAgent(*player.instance, request.agent);
    if (!agent || request.kind >= ArrayLength(TEXTS)) return;
    const TextId text = TEXTS[request.kind];
    if (request.kind == CHAR_CALL_TARGET) GamePartyCallTarget(player, request.agent);
    switch (request.kind) {
    case CHAR_CALL_ENERGY:
        return SendTeamCall(player,
                            TextEncode(text, {{TEXT_NUM1, ToPoints(agent->energy, agent->maxEnergy)},
                                              {TEXT_NUM2, agent->maxEnergy}}),
                            request.agent);
    case CHAR_CALL_HEALTH:
        return SendTeamCall(player,
                            TextEncode(text, {{TEXT_NUM1, std::max(ToPoints(agent->health, agent->maxHealth),
                                                                   u32{!agent->IsDead()})},
                                              {TEXT_NUM2, agent->maxHealth}}),
                            request.agent);
    case CHAR_CALL_LEVEL:
        return SendTeamCall(player, TextEncode(text, {{TEXT_NUM1, agent->level}}), request.agent);
    case CHAR_CALL_DEAD:
        if (request.agent == player.agentId) return SendTeamCall(player, TextEncode(TEXT_HAVE_FALLEN));
        [[fallthrough]];
    case CHAR_CALL_FOLLOW:
    case CHAR_CALL_TARGET:
        return SendTeamCall(player, TextEncode(text, {{TEXT_CODED1, EncodeAgentName(*agent)}}));
    default: {
        const u32 value = request.kind == CHAR_CALL_MORALE ? GameGetMorale(*player.instance, agent->id)
                                                           : GameGetCounter(*player.instance, agent->id);
        return SendTeamCall(player, TextEncode(text, {{TEXT_NUM1, value}}), request.agent);
    }
    }
}

static const CodedChar * EncodeSkillName(u32 skill) {
    return TextEncode(ConstSkillGet(skill < SKILLS ? skill : 0).nameText);
}
static void OnCallSkill(GamePlayer & player, const CallSkill & request) {
    constexpr TextId TEXT_ENEMY_USING{27123};
    if (const GameAgent * agent = GameFindAgent(*player.instance, request.agent))
        SendTeamCall(player, TextEncode(TEXT_ENEMY_USING, {{TEXT_CODED1, EncodeAgentName(*agent)},
                                                           {TEXT_CODED2, EncodeSkillName(request.skill)}}));
}
static void OnCallEffect(GamePlayer & player, const CallEffect & request) {
    constexpr TextId TEXT_UNDER_EFFECT{27122};
    SendTeamCall(player, TextEncode(TEXT_UNDER_EFFECT, {{TEXT_CODED1, EncodeSkillName(request.skill)}}),
                 request.agent);
}
static void OnCallUpkeep(GamePlayer & player, const CallUpkeep & request) {
    constexpr TextId TEXT_MAINTAINING{27121};
    if (const u32 skill = GameFindBuffSkill(*player.instance, request.buff))
        SendTeamCall(player, TextEncode(TEXT_MAINTAINING, {{TEXT_CODED1, EncodeSkillName(skill)}}),
                     request.agent);
}
void GamePartyCallSkill(GamePlayer & player, u32 skill, const GameAgent * target) {
    constexpr TextId TEXT_USING_SKILL{27126}, TEXT_USING_SKILL_ON{27127};
    const CodedChar * const skillName = EncodeSkillName(skill);
    const bool hasOtherTarget = target && target->id != player.agentId;
    SendTeamCall(player, hasOtherTarget
                             ? TextEncode(TEXT_USING_SKILL_ON,
                                          {{TEXT_CODED1, skillName}, {TEXT_CODED2, EncodeAgentName(*target)}})
                             : TextEncode(TEXT_USING_SKILL, {{TEXT_CODED1, skillName}}));
}
static void OnCallWeapons(GamePlayer & player, const CallWeaponSet & request) {
    constexpr TextId TEXT_USING_ONE_ITEM{27124}, TEXT_USING_TWO_ITEMS{27125};
    const GameItem * const mainHandItem = GameFindItem(player, request.mainHand);
    const GameItem * const offHandItem = GameFindItem(player, request.offHand);
    if (mainHandItem && offHandItem)
        SendTeamCall(player,
                     TextEncode(TEXT_USING_TWO_ITEMS, {{TEXT_CODED1, GameGetItemName(*mainHandItem)},
                                                       {TEXT_CODED2, GameGetItemName(*offHandItem)}}));
    else if (const GameItem * const onlyItem = mainHandItem ? mainHandItem : offHandItem)
        SendTeamCall(player, TextEncode(TEXT_USING_ONE_ITEM, {{TEXT_CODED1, GameGetItemName(*onlyItem)}}));
}

static const GameHandler HANDLERS[] = {GameHandles<OnCallTarget>(), GameHandles<OnCallSkill>(),
                                       GameHandles<OnCallEffect>(), GameHandles<OnCallUpkeep>(),
                                       GameHandles<OnCallWeapons>()};
const PeerTopic PEER_CHCLICALL = {.handlers = HANDLERS};
