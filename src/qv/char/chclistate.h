// chclistate.h - the state of the instance's characters. Only for the files of this folder that handle their
// messages.
#pragma once
#include "qv/composite/cps.h"
#include "qv/const/constchar.h"
#include "qv/state/msg/chcli.h"
#include "qv/state/topic.h"
#include <optional>
#include <string>
#include <unordered_map>

struct ClassRecord {
    CharClass data;
    std::u16string name;  // coded
};
struct PlayerRecord {
    CharClass data;
    std::u16string name;      // for display, with the guild tag
    std::u16string charName;  // without the guild tag
    bool isPvp;
    bool isTagHidden;
    u32 agent = 0;
    u32 partySize = 0;
};
struct CharRecord {            // one per agent
    u32 ownerData;             // CHAR_OWNER_PLAYER or CHAR_OWNER_CLASS, plus a number
    std::u16string name = {};  // coded; replaces the class's name
    u32 equippedItems[CPS_SLOTS] = {};
    std::optional<u32> status = {};                             // empty: not received yet
    u32 professions[2] = {CHAR_PROFESSIONS, CHAR_PROFESSIONS};  // CHAR_PROFESSIONS: the class's own
    u32 secondaryChoices = 0;                                   // one bit per profession
    u32 bundle = 0;
    std::optional<CharModelOverride> disguise = {};
};

struct CharState {
    static constexpr Topic TOPIC = TOPIC_CHCLI;

    std::unordered_map<u32, ClassRecord> classes;
    std::unordered_map<PlayerId, PlayerRecord> players;
    std::unordered_map<u32, CharRecord> chars;
    u32 controlledAgent = 0;  // the agent that the player controls

    // Parameters for the next update, which updates of other kinds have set.
    u32 nextDamageSkill = 0;
    u32 nextEmoteKind = 0;  // CHAR_UPDATE_EMOTE_...; 0: an ordinary emote
    u32 nextEmoteRank = 0;
    u32 nextEmoteFlags = 0;
    u32 nextEmoteVariant = 0;

    CharRecord * FindChar(u32 agent) { return FindIn(&chars, agent); }
    PlayerRecord * FindPlayer(PlayerId player) { return FindIn(&players, player); }

private:
    template <class Id, class T>
    static T * FindIn(std::unordered_map<Id, T> * records, Id id) {
        const auto it = records->find(id);
        return it == records->end() ? nullptr : &it->second;
    }
};
inline CharState & CharGetState() { return TopicState<CharState>(); }

// Shows updates of characters (chcliupdate.cpp).
void CharOnUpdate(const CharUpdateMsg & update);
void CharOnUpdateFloat(const CharUpdateFloatMsg & update);

// --- movement of the player's own character (chclimove.cpp) ---
void CharMoveOnAgentNotice(u32 notifyCode, u32 moveSerial);  // notifyCode: an AgentNotifyCode
void CharMoveYieldToServer();  // the server moves the character from now on; sends MoveInputSuspended
// Turns to the target of an attack or a conversation, unless the player is turning.
void CharMoveLookAt(u32 agent);
void CharMoveOnSkillRequest();                       // the player has requested a skill
void CharMoveOnSkillAnswer(bool isPending = false);  // isPending: the server moves the character into range
void CharMoveOnControl(const CharControlMsg & message);
