// chclistate.h - what is known of the instance's characters. For the files of this folder that tell of them alone.
#pragma once
#include "qv/composite/cps.h"
#include "qv/const/constchar.h"
#include "qv/state/msg/chcli.h"
#include "qv/state/topic.h"
#include <optional>
#include <string>
#include <unordered_map>

struct KnownClass {
    CharClass data;
    std::u16string name;  // coded
};
struct KnownPlayer {
    CharClass data;
    std::u16string name;      // as it is shown, with a guild's tag
    std::u16string charName;  // without
    bool isPvp;
    bool isTagHidden;
    u32 agent = 0;
    u32 partySize = 0;
};
struct KnownChar {             // an agent
    u32 owner;                 // CHAR_OWNER_PLAYER or CHAR_OWNER_CLASS, and a number
    std::u16string name = {};  // coded; in place of that of his class
    u32 worn[CPS_SLOTS] = {};
    std::optional<u32> status = {};                             // told already
    u32 professions[2] = {CHAR_PROFESSIONS, CHAR_PROFESSIONS};  // told, or those of his class
    u32 secondaryChoices = 0;                                   // a bit each
    u32 bundle = 0;
    std::optional<CharModelOverride> disguise = {};
};

struct CharState {
    static constexpr Topic TOPIC = TOPIC_CHCLI;

    std::unordered_map<u32, KnownClass> classes;
    std::unordered_map<PlayerId, KnownPlayer> players;
    std::unordered_map<u32, KnownChar> chars;
    u32 controlled = 0;  // an agent

    // What was told of the next update.
    u32 skillOfDamage = 0;
    u32 emoteKind = 0;  // CHAR_UPDATE_EMOTE_...; 0: a plain one
    u32 emoteRank = 0;
    u32 emoteFlags = 0;
    u32 emoteVariant = 0;

    KnownChar * Find(u32 agent) { return FindIn(&chars, agent); }
    KnownPlayer * FindPlayer(PlayerId player) { return FindIn(&players, player); }

private:
    template <class Id, class T>
    static T * FindIn(std::unordered_map<Id, T> * known, Id id) {
        const auto found = known->find(id);
        return found == known->end() ? nullptr : &found->second;
    }
};
inline CharState & CharGetState() { return TopicState<CharState>(); }

// Updates become what is seen (chcliupdate.cpp).
void CharOnUpdate(const CharUpdateMsg & update);
void CharOnUpdateFloat(const CharUpdateFloatMsg & update);

// The player's own character (chclimove.cpp).
void CharMoveOnNotice(u32 code, u32 value);  // AgentNotifyCode
void CharMoveYield();                        // the server leads him from here on: MoveInputSuspended
void CharMoveLookAt(u32 agent);              // whom he strikes or speaks to, unless the player turns him
void CharMoveOnAsk();                        // for a skill
void CharMoveOnAnswer(bool isPending);       // ... from the server: whether it leads him there
void CharMoveOnControl(const CharControlMsg & message);
