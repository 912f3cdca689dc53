// topics.h - the list of all topics of the game's state.
//
// A topic is one subject that the client knows something about: the skill bars, the party, the trade. It has three files
// of one name: its state, src/qv/FOLDER/NAME.{h,cpp}; its messages, src/qv/state/msg/NAME.h; and the sandbox's side of
// it, sandbox/peer/game/NAME.cpp. topic.h has what they are made of.
//
// The place in this list gives a topic its messages' numbers: new ones go to the end.
#pragma once
#include "host/types.h"

#define GAME_TOPICS(TOPIC)                                                                                   \
    TOPIC(CHCLI)           /* char: who is there, and how he looks */                                        \
    TOPIC(CHCLIMOVE)       /* char: walking */                                                               \
    TOPIC(CHCLISKILL)      /* char: skill bars */                                                            \
    TOPIC(CHCLILEARN)      /* char: learned skills, second professions */                                    \
    TOPIC(CHCLIATTRIB)     /* char: attributes */                                                            \
    TOPIC(CHCLIBUFF)       /* char: effects, morale, counters */                                             \
    TOPIC(CHCLICALL)       /* char: calls to the team */                                                     \
    TOPIC(CHCLIDISPLAY)    /* char: what of the armour is shown */                                           \
    TOPIC(CHCLIHERO)       /* char: heroes, pets, mercenaries, the stylist */                                \
    TOPIC(CHCLIMAP)        /* char: the explored map, markers, flags, drawing */                             \
    TOPIC(CHCLISTAT)       /* char: experience, level, factions */                                           \
    TOPIC(CHCLITITLE)      /* char: titles */                                                                \
    TOPIC(CHCLIQUEST)      /* char: quests and objectives */                                                 \
    TOPIC(CHCLIPROGRESS)   /* char: missions done, places unlocked */                                        \
    TOPIC(CHCLIREWARD)     /* char: rewards, announcements */                                                \
    TOPIC(CHCLIDIALOG)     /* char: talks with townsfolk, notices, votes */                                  \
    TOPIC(CHCLIVENDOR)     /* char: merchants */                                                             \
    TOPIC(CHCLISERVICE)    /* char: other services of townsfolk */                                           \
    TOPIC(ACCTCLI)         /* account: what it may use */                                                    \
    TOPIC(ACCTCLIUNLOCK)   /* account: what it has unlocked */                                               \
    TOPIC(ACCTCLITEMPLATE) /* account: templates of skills and equipment */                                  \
    TOPIC(ITCLI)           /* item: what there is, and its texts */                                          \
    TOPIC(ITCLIINV)        /* item: bags, worn items, gold */                                                \
    TOPIC(ITCLISTORAGE)    /* item: the account's storage */                                                 \
    TOPIC(ITCLISET)        /* item: weapon sets */                                                           \
    TOPIC(ITCLITOOL)       /* item: dye, salvage, upgrades */                                                \
    TOPIC(ITCLIBOOK)       /* item: books */                                                                 \
    TOPIC(ITCLIPVP)        /* item: equipment for matches */                                                 \
    TOPIC(TRDCLI)          /* trade */                                                                       \
    TOPIC(MSCLI)           /* mission: the map instance, and the way to others */                            \
    TOPIC(MSCLICREATE)     /* mission: the making of a character */                                          \
    TOPIC(MSCLISTATUS)     /* mission: clock, progress, hints, labels */                                     \
    TOPIC(MSCLITEAM)       /* mission: teams */                                                              \
    TOPIC(MSCLISCORE)      /* mission: scores */                                                             \
    TOPIC(MSCLITOURN)      /* mission: tournaments */                                                        \
    TOPIC(MSCLIFEAT)       /* mission: boards of feats */                                                    \
    TOPIC(MSCLIOBSERVE)    /* mission: watching matches of others */                                         \
    TOPIC(PYCLI)           /* party: members, invitations */                                                 \
    TOPIC(PYCLISEARCH)     /* party: looking for others */                                                   \
    TOPIC(GLDCLI)          /* guild */                                                                       \
    TOPIC(GLDCLITOWN)      /* guild: who holds which town */                                                 \
    TOPIC(FRIEND)          /* friend: on the login connection */                                             \
    TOPIC(COMM)            /* comm: lines of chat, in and out */                                             \
    TOPIC(CHAT)            /* chat: what was said, and what is being written */                              \
    TOPIC(CICLI)           /* cinematic: scenes */                                                           \
    TOPIC(GDCLI)           /* gadget: things that can be used, and changes of the map */

enum Topic : u32 {
#define TOPIC(NAME) TOPIC_##NAME,
    GAME_TOPICS(TOPIC)
#undef TOPIC
    TOPICS,
};

// Message n of a topic, in either direction: 0 to 63. Some have numbers of their own, below all of these.
constexpr u32 TopicMsgId(Topic topic, u32 n) {
    constexpr u32 FIRST = 256, OF_ONE = 64;
    return n < OF_ONE ? FIRST + OF_ONE * topic + n : throw "a topic has 64 messages";
}
