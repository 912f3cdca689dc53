// pycli.h - parties: members, invitations, and the leaders' requests.
//
// Every party has an id, including the player's own. The server sends PartyAddedMsg, then the party's members.
// OwnPartyMsg comes last and marks one of the known parties as the player's own.
#pragma once
#include "net/const/loginmsg.h"
#include "net/msg/msgrecord.h"
#include "qv/party/pycli.h"
#include "qv/state/topics.h"

struct PartyAddedMsg {
    MSG_ID(TopicMsgId(TOPIC_PYCLI, 0));
    MSG_U32(party);
};
struct PartyRemovedMsg {  // the party was dissolved, or is not relevant any more
    MSG_ID(TopicMsgId(TOPIC_PYCLI, 1));
    MSG_U32(party);
};
struct OwnPartyMsg {
    MSG_ID(TopicMsgId(TOPIC_PYCLI, 2));
    MSG_U32(party);
};

// --- members. A message about a known member updates it ---
struct PartyPlayerMsg {
    MSG_ID(TopicMsgId(TOPIC_PYCLI, 3));
    MSG_U32(party);
    MSG_ENUM(PlayerId, player, 2);
    MSG_U8(flags);  // PARTY_PLAYER_...
};
struct PartyHenchmanMsg {
    MSG_ID(TopicMsgId(TOPIC_PYCLI, 4));
    MSG_U32(party);
    MSG_U16(agent);
    MSG_TEXT(name, 20);
    MSG_U8(profession);
    MSG_U8(level);
};
struct PartyHeroMsg {
    MSG_ID(TopicMsgId(TOPIC_PYCLI, 5));
    MSG_U32(party);
    MSG_U16(agent);
    MSG_ENUM(PlayerId, owner, 2);
    MSG_U8(hero);
    MSG_U8(level);
};
struct PartyTeamAgentMsg {  // a pet or a minion
    MSG_ID(TopicMsgId(TOPIC_PYCLI, 6));
    MSG_U32(party);
    MSG_U16(agent);
};
struct PartyExtraCountMsg {  // members that the server sends no details of
    MSG_ID(TopicMsgId(TOPIC_PYCLI, 7));
    MSG_U32(party);
    MSG_U8(count);
};
enum PartyMember : u32 {
    PARTY_MEMBER_PLAYER,  // identified by the player's number, the others by their agents
    PARTY_MEMBER_HENCHMAN,
    PARTY_MEMBER_HERO,
    PARTY_MEMBER_TEAM_AGENT,
    PARTY_MEMBER_HENCHMEN,  // all henchmen
    PARTY_MEMBERS,
};
struct PartyMemberRemovedMsg {
    MSG_ID(TopicMsgId(TOPIC_PYCLI, 8));
    MSG_U32(party);
    MSG_U8(memberKind);  // PartyMember
    MSG_U16(memberId);
};

// --- invitations ---
enum PartyInvite : u32 {
    PARTY_INVITE_IN,   // received from that party
    PARTY_INVITE_OUT,  // sent to it
    PARTY_INVITES,
};
struct PartyInviteMsg {
    MSG_ID(TopicMsgId(TOPIC_PYCLI, 9));
    MSG_U32(party);
    MSG_U8(direction);  // PartyInvite
    MSG_U8(isRemoved);
};

// --- state of the player's own party ---
enum PartyState : u32 {
    PARTY_IS_HARD_MODE = 0x10,
    PARTY_HAS_REDIRECT = 0x20,
    PARTY_IS_LOCKED = 0x40,
    PARTY_MEMBERS_ARE_LOCKED = 0x100,
    PARTY_HAS_STATE = 0x200,  // an activity of the party is pending on the server
    PARTY_IS_OBSERVED = 0x400,
};
struct PartyStateMsg {
    MSG_ID(TopicMsgId(TOPIC_PYCLI, 10));
    MSG_U32(state);  // PartyState
};
struct PartyCalledTargetMsg {  // the target that a player calls; 0: none
    MSG_ID(TopicMsgId(TOPIC_PYCLI, 11));
    MSG_ENUM(PlayerId, player, 2);
    MSG_U16(agent);
};

constexpr u32 PARTY_TEXT_CHARS = 512;
struct PartyRefusedMsg {
    MSG_ID(TopicMsgId(TOPIC_PYCLI, 12));
    MSG_U32(code);  // PartyRefusal
    MSG_TEXT(text, PARTY_TEXT_CHARS);
};
struct PartyFormationRefusedMsg {  // the party does not meet the mission's requirements
    MSG_ID(TopicMsgId(TOPIC_PYCLI, 13));
    MSG_U32(code);
    MSG_U8(reason);  // FORMATION_ERROR, or another value: the leader may enter anyway
    MSG_TEXT(text, PARTY_TEXT_CHARS);
};
struct PartyMissionsMsg {  // the missions that the leader can choose from
    static constexpr u32 MAX_MISSIONS = 64;
    MSG_ID(TopicMsgId(TOPIC_PYCLI, 14));
    MSG_ARRAY(u32, missions, MAX_MISSIONS);
    // The three arrays of foes have the same length.
    MSG_ARRAY(u32, foes, MAX_MISSIONS);
    MSG_ARRAY(u32, foeNames, MAX_MISSIONS);
    MSG_ARRAY(u32, foeDescriptions, MAX_MISSIONS);
};
struct PartyRedirectNoticeMsg {  // an empty text ends it
    MSG_ID(TopicMsgId(TOPIC_PYCLI, 15));
    MSG_TEXT(text, PARTY_TEXT_CHARS);
    MSG_U8(hasCancelButton);
    MSG_U16(seconds);
};
struct PartyWaitingMsg {
    MSG_ID(TopicMsgId(TOPIC_PYCLI, 16));
    MSG_U8(isWaiting);
};
struct PartyTextMsg {
    MSG_ID(TopicMsgId(TOPIC_PYCLI, 17));
    MSG_TEXT(text, PARTY_TEXT_CHARS);
};

// --- requests ---

struct PartyLock {
    MSG_ID(159);
};
struct PartyUnlock {
    MSG_ID(160);
};
struct PartyRequestParty {
    MSG_ID(161);
};
struct PartySetMode {
    MSG_ID(162);
    MSG_U8(isOn);
};
struct PartyAcceptInvite {
    MSG_ID(163);
    MSG_U32(party);
};
struct PartyCancelInvite {
    MSG_ID(164);
    MSG_U32(party);
};
struct PartyDeclineInvite {
    MSG_ID(165);
    MSG_U32(party);
};
struct PartyInviteAgent {
    MSG_ID(166);
    MSG_U16(agent);
};
struct PartyInvitePlayer {
    MSG_ID(167);
    MSG_ENUM(PlayerId, player, 2);
};
struct PartyInviteByName {
    MSG_ID(168);
    MSG_TEXT(name, 20);
};
struct PartyLeave {
    MSG_ID(169);
};
struct PartyBeginState {
    MSG_ID(170);
};
struct PartyEnterMap {
    MSG_ID(172);
    MSG_U8(needsConfirmation);
};
struct PartyEnterMission {
    MSG_ID(173);
    MSG_U16(mission);
    MSG_U32(foe);
};
struct PartyFollowRedirect {
    MSG_ID(174);
};
struct PartyKickHenchman {
    MSG_ID(175);
    MSG_U16(agent);
};
struct PartyKickPlayer {
    MSG_ID(176);
    MSG_ENUM(PlayerId, player, 2);
};
struct PartySetReady {
    MSG_ID(182);
    MSG_U8(isReady);
};
struct PartyTravelRequest {
    MSG_ID(183);
    MSG_U16(map);
    MSG_U32(territory);
    MSG_U32(district);
    MSG_U32(language);
    MSG_U32(flags);
};
struct PartyTravelByKeyRequest {
    MSG_ID(184);
    MSG_STRUCT(NetKey, key);
    MSG_U32(flags);
};
struct PartyTravelBackRequest {
    MSG_ID(185);
    MSG_U32(flags);
};
