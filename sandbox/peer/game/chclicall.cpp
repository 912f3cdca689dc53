// What players call becomes a line of chat, which their team reads.
#include "qv/char/chclicall.h"
#include "qv/char/chclibuff.h"
#include "qv/comm/comm.h"
#include "qv/state/msg/chclicall.h"
#include "qv/state/msg/comm.h"
#include "sandbox/peer/game/gamefollow.h"
#include "sandbox/peer/game/gamehero.h"
#include "sandbox/peer/game/gameitems.h"
#include "sandbox/peer/game/gameparty.h"
#include "sandbox/peer/game/gamepeople.h"
#include "sandbox/peer/game/gameskills.h"

static const CodedChar * NameOf(const GameAgent & agent) {
    const GameCharRef who = agent.controller ? GameToCharRef(*agent.controller, agent.id) : GameCharRef{};
    if (who.kind == GameCharRef::HERO) return GameHeroName(*agent.controller, who.hero);
    return TextEncode(TEXT_PLAIN, {{TEXT_STR1, GameGetAgentName(agent).c_str()}});
}

// "I have 12 of 140 health" is said by whose health it is, if he goes along with the player.
static void Call(GamePlayer & player, const CodedChar * text, u32 speaker = 0) {
    const GameAgent * const companion = GameFindAgent(*player.instance, speaker);
    const bool isHis = companion && GameFindOwner(*player.instance, *companion) == &player;
    ChatAgentMsg line = {.channel = CHAT_TEAM, .agent = isHis ? speaker : player.agent};
    GameCopyText(line.text, text);
    GameCopyText(line.sender, isHis ? NameOf(*companion)
                                    : TextEncode(TEXT_PLAIN, {{TEXT_STR1, player.character->name.c_str()}}));
    GameSendTeam(player, line);
}

static u32 Points(f32 part, u32 most) {  // as the bars say it: rounded down
    constexpr f32 SLACK = 0.001f;
    return static_cast<u32>(part * static_cast<f32>(most) + SLACK);
}

static void OnTarget(GamePlayer & player, const CallTarget & call) {
    constexpr TextId TEXTS[] = {TextId{27110}, TextId{27111}, TextId{27112}, TextId{27113},
                                TextId{27114}, TextId{27115}, TextId{27116}, TextId{27117},
                                TextId{27118}, TextId{27119}, TextId{27120}};
    constexpr TextId TEXT_HAVE_FALLEN{27128};
    const GameAgent * agent = GameFindAgent(*player.instance, call.agent);
    if (!agent || call.kind >= ArrayLength(TEXTS)) return;
    const TextId text = TEXTS[call.kind];
    if (call.kind == CHAR_CALL_TARGET) GamePartyCall(player, call.agent);
    switch (call.kind) {
    case CHAR_CALL_ENERGY:
        return Call(player,
                    TextEncode(text, {{TEXT_NUM1, Points(agent->energy, agent->maxEnergy)},
                                      {TEXT_NUM2, agent->maxEnergy}}),
                    call.agent);
    case CHAR_CALL_HEALTH:
        return Call(player,
                    TextEncode(text, {{TEXT_NUM1, std::max(Points(agent->health, agent->maxHealth),
                                                           u32{!agent->IsDead()})},
                                      {TEXT_NUM2, agent->maxHealth}}),
                    call.agent);
    case CHAR_CALL_LEVEL: return Call(player, TextEncode(text, {{TEXT_NUM1, agent->level}}), call.agent);
    case CHAR_CALL_DEAD:
        if (call.agent == player.agent) return Call(player, TextEncode(TEXT_HAVE_FALLEN));
        [[fallthrough]];
    case CHAR_CALL_FOLLOW:
    case CHAR_CALL_TARGET: return Call(player, TextEncode(text, {{TEXT_CODED1, NameOf(*agent)}}));
    default: {
        const u32 number = call.kind == CHAR_CALL_MORALE ? GameGetMorale(*player.instance, agent->id)
                                                         : GameGetCounter(*player.instance, agent->id);
        return Call(player, TextEncode(text, {{TEXT_NUM1, number}}), call.agent);
    }
    }
}

static const CodedChar * SkillName(u32 skill) {
    return TextEncode(ConstSkillGet(skill < SKILLS ? skill : 0).nameText);
}
static void OnSkill(GamePlayer & player, const CallSkill & call) {
    constexpr TextId TEXT_USES{27123};
    if (const GameAgent * agent = GameFindAgent(*player.instance, call.agent))
        Call(player,
             TextEncode(TEXT_USES, {{TEXT_CODED1, NameOf(*agent)}, {TEXT_CODED2, SkillName(call.skill)}}));
}
static void OnEffect(GamePlayer & player, const CallEffect & call) {
    constexpr TextId TEXT_ACTS{27122};
    Call(player, TextEncode(TEXT_ACTS, {{TEXT_CODED1, SkillName(call.skill)}}), call.agent);
}
static void OnUpkeep(GamePlayer & player, const CallUpkeep & call) {
    constexpr TextId TEXT_KEEPS{27121};
    if (const u32 skill = GameFindBuff(*player.instance, call.buff))
        Call(player, TextEncode(TEXT_KEEPS, {{TEXT_CODED1, SkillName(skill)}}), call.agent);
}
void GamePartyCallSkill(GamePlayer & player, u32 skill, const GameAgent * target) {
    constexpr TextId TEXT_USE{27126}, TEXT_USE_ON{27127};
    const CodedChar * const name = SkillName(skill);
    const bool isForOther = target && target->id != player.agent;
    Call(player, isForOther ? TextEncode(TEXT_USE_ON, {{TEXT_CODED1, name}, {TEXT_CODED2, NameOf(*target)}})
                            : TextEncode(TEXT_USE, {{TEXT_CODED1, name}}));
}
static void OnWeapons(GamePlayer & player, const CallWeaponSet & call) {
    constexpr TextId TEXT_ONE{27124}, TEXT_TWO{27125};
    const GameItem * const main = GameFindItem(player, call.mainHand);
    const GameItem * const off = GameFindItem(player, call.offHand);
    if (main && off)
        Call(player,
             TextEncode(TEXT_TWO, {{TEXT_CODED1, GameItemName(*main)}, {TEXT_CODED2, GameItemName(*off)}}));
    else if (const GameItem * const one = main ? main : off)
        Call(player, TextEncode(TEXT_ONE, {{TEXT_CODED1, GameItemName(*one)}}));
}

static const GameHandler HANDLERS[] = {GameHandles<OnTarget>(), GameHandles<OnSkill>(),
                                       GameHandles<OnEffect>(), GameHandles<OnUpkeep>(),
                                       GameHandles<OnWeapons>()};
const PeerTopic PEER_CHCLICALL = {.handlers = HANDLERS};
