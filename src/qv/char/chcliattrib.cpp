#include "qv/char/chcliattrib.h"
#include "qv/const/constchar.h"
#include "qv/state/msg/chcliattrib.h"
#include "qv/state/topic.h"
#include <algorithm>
#include <unordered_map>
#include <vector>

namespace {

struct PendingChange {  // not answered by the server yet
    u32 sequence;
    u32 attribute;
    bool isIncrease;
};
struct Attribs {
    std::vector<AttribEntry> serverEntries;  // as the server sent them, without pending changes
    u32 serverAvailablePoints = 0;
    u32 totalPoints = 0;
    std::vector<PendingChange> pendingChanges;
    std::vector<AttribRecord> records;  // with pending changes
    u32 availablePoints = 0;
};
struct AttribState {
    static constexpr Topic TOPIC = TOPIC_CHCLIATTRIB;

    std::unordered_map<u32, Attribs> attribsByAgent;
    u32 lastSequence = 0;
};

}  // namespace

static Attribs * FindAttribs(u32 agent) {
    auto & attribsByAgent = TopicState<AttribState>().attribsByAgent;
    const auto it = attribsByAgent.find(agent);
    return it == attribsByAgent.end() ? nullptr : &it->second;
}
static AttribRecord * FindRecord(std::vector<AttribRecord> & records, u32 attribute) {
    const auto it = std::find_if(records.begin(), records.end(),
                                 [=](const AttribRecord & entry) { return entry.attribute == attribute; });
    return it == records.end() ? nullptr : &*it;
}

// --- displayed state: the server's state, plus pending changes ---

static AttribRecord MakeRecord(const AttribEntry & entry, u32 baseLevel) {
    return {.attribute = entry.attribute,
            .baseLevel = baseLevel,
            .level = static_cast<i32>(baseLevel) + entry.bonus,
            .refundedPoints = baseLevel ? CharAttribGetCost(baseLevel - 1) : 0,
            .nextCost = entry.canSpendPoints ? CharAttribGetCost(baseLevel) : ATTRIB_NO_COST};
}

static bool ApplyPendingChange(const PendingChange & change, const Attribs & attribs,
                               std::vector<AttribRecord> & records, u32 * availablePoints) {
    AttribRecord * record = FindRecord(records, change.attribute);
    if (!record || (change.isIncrease ? record->nextCost > *availablePoints : !record->baseLevel))
        return false;
    *availablePoints =
        change.isIncrease ? *availablePoints - record->nextCost : *availablePoints + record->refundedPoints;
    const auto entry = std::find_if(
        attribs.serverEntries.begin(), attribs.serverEntries.end(),
        [&](const AttribEntry & serverEntry) { return serverEntry.attribute == change.attribute; });
    *record = MakeRecord(*entry, change.isIncrease ? record->baseLevel + 1 : record->baseLevel - 1);
    return true;
}

static bool IsSame(const AttribRecord & a, const AttribRecord & b) {
    return a.baseLevel == b.baseLevel && a.level == b.level && a.nextCost == b.nextCost;
}

static void UpdateRecords(u32 agent) {
    Attribs * attribs = FindAttribs(agent);
    std::vector<AttribRecord> newRecords;
    for (const AttribEntry & entry : attribs->serverEntries)
        newRecords.push_back(MakeRecord(entry, entry.baseLevel));
    u32 availablePoints = attribs->serverAvailablePoints;
    for (const PendingChange & change : attribs->pendingChanges)
        ApplyPendingChange(change, *attribs, newRecords, &availablePoints);

    const std::vector<AttribRecord> previousRecords = std::exchange(attribs->records, std::move(newRecords));
    if (std::exchange(attribs->availablePoints, availablePoints) != availablePoints)
        FrameBroadcast(AttribPointsChanged{agent, availablePoints});
    for (const AttribRecord & record : previousRecords)
        if (!CharCliAttribGet(agent, record.attribute))
            FrameBroadcast(AttribRemoved{agent, record.attribute});
    for (u32 attribute = 0; attribute < ATTRIBUTES; ++attribute) {
        const AttribRecord * record = CharCliAttribGet(agent, attribute);
        // Listeners may request further changes during an event, so each event contains the state at the time it is
        // sent.
        const auto previousRecord =
            std::find_if(previousRecords.begin(), previousRecords.end(),
                         [=](const AttribRecord & entry) { return entry.attribute == attribute; });
        if (record && (previousRecord == previousRecords.end() || !IsSame(*previousRecord, *record))) {
            const AttribRecord recordCopy = *record;
            FrameBroadcast(AttribChanged{agent, &recordCopy});
        }
    }
}

// --- messages ---

static bool IsValid(const AllAttribsMsg & message) {
    u64 attributeBits = 0;
    for (const AttribEntry & entry : message.entries) {
        if (entry.attribute >= ATTRIBUTES || entry.baseLevel > ATTRIB_MAX_BASE ||
            attributeBits >> entry.attribute & 1)
            return false;
        attributeBits |= u64{1} << entry.attribute;
    }
    return message.agent && message.agent < AGENT_IDS;
}

static void OnAllAttribs(const AllAttribsMsg & message) {
    if (!TOPIC_CHECK(IsValid(message))) return;
    Attribs & attribs = TopicState<AttribState>().attribsByAgent[message.agent];
    attribs.serverEntries.assign(message.entries.begin(), message.entries.end());
    attribs.serverAvailablePoints = message.availablePoints;
    std::erase_if(attribs.pendingChanges, [&](const PendingChange & change) {
        return static_cast<i32>(change.sequence - message.sequence) <= 0;
    });
    const bool isTotalChanged =
        std::exchange(attribs.totalPoints, message.totalPoints) != message.totalPoints;
    UpdateRecords(message.agent);
    if (isTotalChanged) FrameBroadcast(AttribTotalChanged{message.agent, message.totalPoints});
}

static constexpr MsgDef SENT[] = {MsgSent<AttribDecrease>(), MsgSent<AttribIncrease>(),
                                  MsgSent<AttribSetAll>()};
static constexpr MsgDef RECEIVED[] = {MsgReceived<OnAllAttribs>()};
const TopicMessages CHCLIATTRIB_MESSAGES = {SENT, RECEIVED};

// --- queries ---

const AttribRecord * CharCliAttribGet(u32 agent, u32 attribute) {
    Attribs * attribs = FindAttribs(agent);
    return attribs ? FindRecord(attribs->records, attribute) : nullptr;
}
const AttribRecord * CharCliAgentAttribNext(u32 agent, u32 * cursor) {
    const Attribs * attribs = FindAttribs(agent);
    return attribs && *cursor < attribs->records.size() ? &attribs->records[(*cursor)++] : nullptr;
}
u32 CharCliAttribGetPointsAvail(u32 agent) {
    const Attribs * attribs = FindAttribs(agent);
    return attribs ? attribs->availablePoints : 0;
}
u32 CharCliAttribGetTotal(u32 agent) {
    const Attribs * attribs = FindAttribs(agent);
    return attribs ? attribs->totalPoints : 0;
}

void CharCliForgetAttribs(u32 agent) { TopicState<AttribState>().attribsByAgent.erase(agent); }

// --- requests ---

template <class Message>
static bool ChangeByOneLevel(u32 agent, u32 attribute) {
    constexpr usize MAX_PENDING = 256;
    constexpr bool isIncrease = std::is_same_v<Message, AttribIncrease>;
    Attribs * attribs = FindAttribs(agent);
    if (!attribs || attribs->pendingChanges.size() >= MAX_PENDING) return false;
    AttribState & state = TopicState<AttribState>();
    const PendingChange change = {state.lastSequence + 1, attribute, isIncrease};
    auto records = attribs->records;
    u32 availablePoints = attribs->availablePoints;
    if (!ApplyPendingChange(change, *attribs, records, &availablePoints) ||
        !TopicSend(Message{.agent = agent, .sequence = change.sequence, .attribute = attribute}))
        return false;
    state.lastSequence = change.sequence;
    attribs->pendingChanges.push_back(change);
    UpdateRecords(agent);
    return true;
}
bool CharCliAttribIncrease(u32 agent, u32 attribute) {
    return ChangeByOneLevel<AttribIncrease>(agent, attribute);
}
bool CharCliAttribDecrease(u32 agent, u32 attribute) {
    return ChangeByOneLevel<AttribDecrease>(agent, attribute);
}

bool CharCliAgentSetAttribs(u32 agent, u32 count, const u32 * attributes, const u32 * baseLevels) {
    AttribSetAll request = {.agent = agent};
    if (!VERIFY(count <= ArrayLength(request.baseLevels.items))) return false;
    request.attributes.count = request.baseLevels.count = count;
    std::copy_n(attributes, count, request.attributes.items);
    std::copy_n(baseLevels, count, request.baseLevels.items);
    return TopicSend(request);
}
