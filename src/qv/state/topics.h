// topics.h - the list of all topics of the game's state.
//
// A topic is one subject that the client keeps state about, for example the skill bars, the party or the trade. Its
// state is in src/qv/FOLDER/NAME.{h,cpp}, its messages are in src/qv/state/msg/NAME.h, and the sandbox's side is in the
// file of sandbox/peer/game that defines PEER_NAME. topic.h has their common parts.
//
// The position in this list determines the numbers of a topic's messages: add new topics at the end.
#pragma once
#include "host/types.h"

#define GAME_TOPICS(TOPIC)                                                                                   \
    TOPIC(CHCLI)           /* char: characters and their appearance */                                       \
    TOPIC(CHCLIMOVE)       /* char: movement */                                                              \
    TOPIC(CHCLISKILL)      /* char: skill bars */                                                            \
    TOPIC(CHCLILEARN)      /* char: learned skills, secondary professions */                                 \
    TOPIC(CHCLIATTRIB)     /* char: attributes */                                                            \
    TOPIC(CHCLIBUFF)       /* char: effects, morale, counters */                                             \
    TOPIC(CHCLICALL)       /* char: calls to the team */                                                     \
    TOPIC(CHCLIDISPLAY)    /* char: visible pieces of armour */                                              \
    TOPIC(CHCLIHERO)       /* char: heroes, pets, mercenaries, the stylist */                                \
    TOPIC(CHCLIMAP)        /* char: explored map, markers, flags, drawings */                                \
    TOPIC(CHCLISTAT)       /* char: experience, level, factions */                                           \
    TOPIC(CHCLITITLE)      /* char: titles */                                                                \
    TOPIC(CHCLIQUEST)      /* char: quests and objectives */                                                 \
    TOPIC(CHCLIPROGRESS)   /* char: completed missions, unlocked maps */                                     \
    TOPIC(CHCLIREWARD)     /* char: rewards, announcements */                                                \
    TOPIC(CHCLIDIALOG)     /* char: NPC dialogues, notices, votes */                                         \
    TOPIC(CHCLIVENDOR)     /* char: merchants */                                                             \
    TOPIC(CHCLISERVICE)    /* char: other services of NPCs */                                                \
    TOPIC(ACCTCLI)         /* account: features and their limits */                                          \
    TOPIC(ACCTCLIUNLOCK)   /* account: unlocked skills, items, heroes, maps */                               \
    TOPIC(ACCTCLITEMPLATE) /* account: skill and equipment templates */                                      \
    TOPIC(ITCLI)           /* item: all known items and their texts */                                       \
    TOPIC(ITCLIINV)        /* item: bags, equipped items, gold */                                            \
    TOPIC(ITCLISTORAGE)    /* item: the account's storage */                                                 \
    TOPIC(ITCLISET)        /* item: weapon sets */                                                           \
    TOPIC(ITCLITOOL)       /* item: dye, salvage, upgrades */                                                \
    TOPIC(ITCLIBOOK)       /* item: books */                                                                 \
    TOPIC(ITCLIPVP)        /* item: PvP equipment */                                                         \
    TOPIC(TRDCLI)          /* trade with another player */                                                   \
    TOPIC(MSCLI)           /* mission: the map instance, travel to others */                                 \
    TOPIC(MSCLICREATE)     /* mission: character creation */                                                 \
    TOPIC(MSCLISTATUS)     /* mission: clock, progress bars, hints, titles */                                \
    TOPIC(MSCLITEAM)       /* mission: teams */                                                              \
    TOPIC(MSCLISCORE)      /* mission: scores */                                                             \
    TOPIC(MSCLITOURN)      /* mission: tournaments */                                                        \
    TOPIC(MSCLIFEAT)       /* mission: leaderboards of feats */                                              \
    TOPIC(MSCLIOBSERVE)    /* mission: observer mode */                                                      \
    TOPIC(PYCLI)           /* party: members, invitations */                                                 \
    TOPIC(PYCLISEARCH)     /* party: party search */                                                         \
    TOPIC(GLDCLI)          /* guild */                                                                       \
    TOPIC(GLDCLITOWN)      /* guild: owners of towns */                                                      \
    TOPIC(FRIEND)          /* friend: friends list, on the login connection */                               \
    TOPIC(COMM)            /* comm: chat messages, sent and received */                                      \
    TOPIC(CHAT)            /* chat: history, and unsent text */                                              \
    TOPIC(CICLI)           /* cinematic: cinematics */                                                       \
    TOPIC(GDCLI)           /* gadget: usable objects, changes of the map */

enum Topic : u32 {
#define TOPIC(NAME) TOPIC_##NAME,
    GAME_TOPICS(TOPIC)
#undef TOPIC
    TOPICS,
};

// The id of message n (0 to 63) of a topic, in either direction. Requests with a fixed id have one below 256.
constexpr u32 TopicMsgId(Topic topic, u32 n) {
    constexpr u32 FIRST_ID = 256, IDS_PER_TOPIC = 64;
    return n < IDS_PER_TOPIC ? FIRST_ID + IDS_PER_TOPIC * topic + n : throw "a topic has 64 messages";
}
