// pyclisearch.h - party search: listings of parties that look for members, available henchmen, battles.
#pragma once
#include "net/msg/msgrecord.h"
#include "qv/party/pyclisearch.h"
#include "qv/state/topics.h"

struct PartyListingMsg {  // a new or changed listing
    MSG_ID(TopicMsgId(TOPIC_PYCLISEARCH, 0));
    MSG_STRUCT(PartyListing, listing);
};
struct PartyListingRemovedMsg {
    MSG_ID(TopicMsgId(TOPIC_PYCLISEARCH, 1));
    MSG_U32(listing);
};
struct PartyOwnListingMsg {  // 0: the player's party has no listing
    MSG_ID(TopicMsgId(TOPIC_PYCLISEARCH, 2));
    MSG_U32(listing);
};
struct PartyListingRequestsMsg {  // join requests between that party and the player's
    MSG_ID(TopicMsgId(TOPIC_PYCLISEARCH, 3));
    MSG_U32(listing);
    MSG_U8(theyRequested);
    MSG_U8(weRequested);
};
struct PartyHenchmanOfferMsg {
    MSG_ID(TopicMsgId(TOPIC_PYCLISEARCH, 4));
    MSG_U16(agent);
    MSG_U8(isRemoved);
};
struct PartyBattleListMsg {  // starts a new list; its battles follow
    MSG_ID(TopicMsgId(TOPIC_PYCLISEARCH, 5));
    MSG_U8(count);
};
struct PartyBattleMsg {
    MSG_ID(TopicMsgId(TOPIC_PYCLISEARCH, 6));
    MSG_STRUCT(PartyBattle, battle);
};

struct PartyStartBattle {
    MSG_ID(171);
    MSG_U32(battle);
    MSG_TEXT(name, 64);
};
struct PartyPostListing {
    MSG_ID(177);
    MSG_U8(category);
    MSG_TEXT(description, 32);
    MSG_U32(joinListing);  // the listing to join, or 0
};
struct PartyRemoveListing {
    MSG_ID(178);
};
struct PartySearchRequest {
    MSG_ID(179);
    MSG_U32(listing);
};
struct PartySearchWithdraw {
    MSG_ID(180);
    MSG_U32(listing);
};
struct PartySetSearchMode {
    MSG_ID(181);
    MSG_U8(category);
};
