// pyclisearch.h - listings of parties that look for others, henchmen on offer, battles.
#pragma once
#include "net/msg/msgrecord.h"
#include "qv/party/pyclisearch.h"
#include "qv/state/topics.h"

struct PartyListingMsg {  // a new one, or as it is now
    MSG_ID(TopicMsgId(TOPIC_PYCLISEARCH, 0));
    MSG_STRUCT(PartyListing, listing);
};
struct PartyListingRemovedMsg {
    MSG_ID(TopicMsgId(TOPIC_PYCLISEARCH, 1));
    MSG_U32(listing);
};
struct PartyOwnListingMsg {  // 0: the player's party has none
    MSG_ID(TopicMsgId(TOPIC_PYCLISEARCH, 2));
    MSG_U32(listing);
};
struct PartyListingRequestsMsg {  // what is asked for between that one and the player's party
    MSG_ID(TopicMsgId(TOPIC_PYCLISEARCH, 3));
    MSG_U32(listing);
    MSG_U8(theyAsk);
    MSG_U8(weAsk);
};
struct PartyHenchmanOfferMsg {
    MSG_ID(TopicMsgId(TOPIC_PYCLISEARCH, 4));
    MSG_U16(agent);
    MSG_U8(isGone);
};
struct PartyBattleListMsg {  // begins the list anew; the battles follow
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
    MSG_U32(asks);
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
