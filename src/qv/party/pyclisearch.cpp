#include "qv/party/pyclisearch.h"
#include "qv/state/topic.h"

const TopicMessages PYCLISEARCH_MESSAGES = {};

const PartyListing * PartyCliGetSearchParty(u32) { return nullptr; }
