#include "qv/char/chcliattrib.h"
#include "qv/const/constchar.h"
#include "qv/state/msg/chcliattrib.h"
#include "qv/state/topic.h"
#include <algorithm>
#include <unordered_map>
#include <vector>

namespace {

struct Change {  // that the server has not answered yet
    u32 sequence;
    u32 attribute;
    bool isUp;
};
struct Attribs {
    std::vector<AttribEntry> told;  // by the server, as these two
    u32 toldAvailable = 0;
    u32 total = 0;
    std::vector<Change> pending;
    std::vector<AttribRecord> records;  // as they are shown
    u32 available = 0;
};
struct AttribState {
    static constexpr Topic TOPIC = TOPIC_CHCLIATTRIB;

    std::unordered_map<u32, Attribs> agents;
    u32 lastSequence = 0;
};

}  // namespace

static Attribs * Find(u32 agent) {
    auto & agents = TopicState<AttribState>().agents;
    const auto found = agents.find(agent);
    return found == agents.end() ? nullptr : &found->second;
}
static AttribRecord * FindRecord(std::vector<AttribRecord> & records, u32 attribute) {
    const auto found = std::find_if(records.begin(), records.end(),
                                    [=](const AttribRecord & each) { return each.attribute == attribute; });
    return found == records.end() ? nullptr : &*found;
}

// --- what is shown: what the server told, with all later changes

static AttribRecord Describe(const AttribEntry & entry, u32 base) {
    return {entry.attribute, base, static_cast<i32>(base) + entry.bonus,
            base ? CharAttribGetCost(base - 1) : 0, entry.isOpen ? CharAttribGetCost(base) : ATTRIB_NO_COST};
}

static bool Apply(const Change & change, const Attribs & attribs, std::vector<AttribRecord> & records,
                  u32 * available) {
    AttribRecord * record = FindRecord(records, change.attribute);
    if (!record || (change.isUp ? record->nextCost > *available : !record->base)) return false;
    *available = change.isUp ? *available - record->nextCost : *available + record->refund;
    const auto entry = std::find_if(attribs.told.begin(), attribs.told.end(), [&](const AttribEntry & each) {
        return each.attribute == change.attribute;
    });
    *record = Describe(*entry, change.isUp ? record->base + 1 : record->base - 1);
    return true;
}

static bool IsSame(const AttribRecord & a, const AttribRecord & b) {
    return a.base == b.base && a.level == b.level && a.nextCost == b.nextCost;
}

// A listener may ask for the next change: each event tells of what holds when it is sent.
static void Refresh(u32 agent) {
    Attribs * attribs = Find(agent);
    std::vector<AttribRecord> now;
    for (const AttribEntry & entry : attribs->told) now.push_back(Describe(entry, entry.base));
    u32 available = attribs->toldAvailable;
    for (const Change & change : attribs->pending) Apply(change, *attribs, now, &available);

    const std::vector<AttribRecord> before = std::exchange(attribs->records, std::move(now));
    if (std::exchange(attribs->available, available) != available)
        FrameBroadcast(AttribPointsChanged{agent, available});
    for (const AttribRecord & record : before)
        if (!CharCliAttribGet(agent, record.attribute))
            FrameBroadcast(AttribRemoved{agent, record.attribute});
    for (u32 attribute = 0; attribute < ATTRIBUTES; ++attribute) {
        const AttribRecord * record = CharCliAttribGet(agent, attribute);
        const auto old = std::find_if(before.begin(), before.end(),
                                      [=](const AttribRecord & each) { return each.attribute == attribute; });
        if (record && (old == before.end() || !IsSame(*old, *record))) {
            const AttribRecord copy = *record;
            FrameBroadcast(AttribChanged{agent, &copy});
        }
    }
}

// --- messages

static bool IsSound(const AllAttribsMsg & message) {
    u64 seen = 0;
    for (const AttribEntry & entry : message.entries) {
        if (entry.attribute >= ATTRIBUTES || entry.base > ATTRIB_MAX_BASE || seen >> entry.attribute & 1)
            return false;
        seen |= u64{1} << entry.attribute;
    }
    return message.agent && message.agent < AGENT_IDS;
}

static void OnAll(const AllAttribsMsg & message) {
    if (!TOPIC_CHECK(IsSound(message))) return;
    Attribs & attribs = TopicState<AttribState>().agents[message.agent];
    attribs.told.assign(message.entries.begin(), message.entries.end());
    attribs.toldAvailable = message.available;
    std::erase_if(attribs.pending, [&](const Change & change) {
        return static_cast<i32>(change.sequence - message.sequence) <= 0;
    });
    const bool isNewTotal = std::exchange(attribs.total, message.total) != message.total;
    Refresh(message.agent);
    if (isNewTotal) FrameBroadcast(AttribTotalChanged{message.agent, message.total});
}

static constexpr MsgDef SENT[] = {MsgSent<AttribDecrease>(), MsgSent<AttribIncrease>(),
                                  MsgSent<AttribSetAll>()};
static constexpr MsgDef RECEIVED[] = {MsgReceived<OnAll>()};
const TopicMessages CHCLIATTRIB_MESSAGES = {SENT, RECEIVED};

// --- what is known

const AttribRecord * CharCliAttribGet(u32 agent, u32 attribute) {
    Attribs * attribs = Find(agent);
    return attribs ? FindRecord(attribs->records, attribute) : nullptr;
}
const AttribRecord * CharCliAgentAttribNext(u32 agent, u32 * cursor) {
    const Attribs * attribs = Find(agent);
    return attribs && *cursor < attribs->records.size() ? &attribs->records[(*cursor)++] : nullptr;
}
u32 CharCliAttribGetPointsAvail(u32 agent) {
    const Attribs * attribs = Find(agent);
    return attribs ? attribs->available : 0;
}
u32 CharCliAttribGetTotal(u32 agent) {
    const Attribs * attribs = Find(agent);
    return attribs ? attribs->total : 0;
}

void CharCliForgetAttribs(u32 agent) { TopicState<AttribState>().agents.erase(agent); }

// --- what the player asks for

template <class Message>
static bool Step(u32 agent, u32 attribute, bool isUp) {
    constexpr usize MOST_PENDING = 256;
    Attribs * attribs = Find(agent);
    if (!attribs || attribs->pending.size() >= MOST_PENDING) return false;
    AttribState & state = TopicState<AttribState>();
    const Change change = {state.lastSequence + 1, attribute, isUp};
    auto records = attribs->records;
    u32 available = attribs->available;
    if (!Apply(change, *attribs, records, &available) ||
        !TopicSend(Message{.agent = agent, .sequence = change.sequence, .attribute = attribute}))
        return false;
    state.lastSequence = change.sequence;
    attribs->pending.push_back(change);
    Refresh(agent);
    return true;
}
bool CharCliAttribIncrease(u32 agent, u32 attribute) { return Step<AttribIncrease>(agent, attribute, true); }
bool CharCliAttribDecrease(u32 agent, u32 attribute) { return Step<AttribDecrease>(agent, attribute, false); }

bool CharCliAgentSetAttribs(u32 agent, u32 count, const u32 * attributes, const u32 * bases) {
    AttribSetAll ask = {.agent = agent};
    if (!VERIFY(count <= ArrayLength(ask.bases.items))) return false;
    ask.attributes.count = ask.bases.count = count;
    std::copy_n(attributes, count, ask.attributes.items);
    std::copy_n(bases, count, ask.bases.items);
    return TopicSend(ask);
}
