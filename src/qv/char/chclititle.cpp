#include "qv/char/chclititle.h"
#include "engine/text/text.h"
#include "qv/agentview/avapi.h"
#include "qv/char/chcli.h"
#include "qv/const/constchar.h"
#include "qv/state/msg/chclititle.h"
#include "qv/state/topic.h"
#include <map>
#include <unordered_map>

namespace {

struct Title {
    TextBuffer label, name;
    TitleRecord record;
};
struct Tier {
    TextBuffer name;
    TitleTier data;
};
struct Titles {
    static constexpr Topic TOPIC = TOPIC_CHCLITITLE;

    std::map<u32, Title> titles;
    std::unordered_map<u32, Tier> tiers;
    std::unordered_map<PlayerId, u32> displayedTiers;
};

}  // namespace

// --- messages ---

static void OnTier(const TitleTierMsg & message) {
    if (!TOPIC_CHECK(message.tier && message.tier < TITLE_TIERS) ||
        !TOPIC_CHECK(TopicIsValidText(message.name) && *message.name))
        return;
    Tier & tier = TopicState<Titles>().tiers[message.tier];
    tier.data = {message.flags, message.rank, TextBufferSet(&tier.name, TopicCodedText(message.name))};
}

static bool HasValidRange(const TitleMsg & message) {
    const auto & tiers = TopicState<Titles>().tiers;
    // Windows divide by the distance between the two tiers.
    return tiers.contains(message.tier) && message.points >= message.tierPoints &&
           (message.nextTierPoints == TITLE_NO_POINTS ||
            (tiers.contains(message.nextTier) && message.nextTierPoints > message.tierPoints));
}

static void OnTitle(const TitleMsg & message) {
    if (!TOPIC_CHECK(message.title < CONST_TITLES) || !TOPIC_CHECK(HasValidRange(message)) ||
        !TOPIC_CHECK(TopicIsValidText(message.label) && *message.label && TopicIsValidText(message.name) &&
                     *message.name))
        return;
    Title & title = TopicState<Titles>().titles[message.title];
    title.record = {.flags = message.flags,
                    .points = message.points,
                    .tier = message.tier,
                    .tierPoints = message.tierPoints,
                    .nextTier = message.nextTier,
                    .nextTierPoints = message.nextTierPoints,
                    .maxRank = message.maxRank,
                    .firstShownTier = message.firstShownTier,
                    .label = TextBufferSet(&title.label, TopicCodedText(message.label)),
                    .name = TextBufferSet(&title.name, TopicCodedText(message.name))};
    FrameBroadcast(TitleChanged{message.title});
}

static void OnTitleShown(const TitleShownMsg & message) {
    Titles & state = TopicState<Titles>();
    if (!TOPIC_CHECK(message.player && message.player < AGENT_IDS) ||
        !TOPIC_CHECK(!message.tier || state.tiers.contains(message.tier)))
        return;
    if (message.tier)
        state.displayedTiers[message.player] = message.tier;
    else
        state.displayedTiers.erase(message.player);
    // The title is displayed below the character's name.
    if (const u32 agent = CharCliPlayerGetAgent(message.player)) AvUpdateName(agent);
    FrameBroadcast(DisplayedTitleChanged{message.player, message.tier});
}

static constexpr MsgDef SENT[] = {MsgSent<TitleShow>(), MsgSent<TitleHide>()};
static constexpr MsgDef RECEIVED[] = {MsgReceived<OnTier>(), MsgReceived<OnTitle>(),
                                      MsgReceived<OnTitleShown>()};
const TopicMessages CHCLITITLE_MESSAGES = {SENT, RECEIVED};

// --- queries ---

const TitleRecord * CharCliTitleGet(u32 title) {
    const auto & titles = TopicState<Titles>().titles;
    const auto it = titles.find(title);
    return it == titles.end() ? nullptr : &it->second.record;
}
const TitleTier * CharCliTitleTierGet(u32 tier) {
    const auto & tiers = TopicState<Titles>().tiers;
    const auto it = tiers.find(tier);
    return it == tiers.end() ? nullptr : &it->second.data;
}
i32 CharCliTitleNext(u32 * cursor) {
    const auto & titles = TopicState<Titles>().titles;
    auto next = titles.lower_bound(*cursor);
    while (next != titles.end() && !next->second.record.points) ++next;
    if (next == titles.end()) return -1;
    *cursor = next->first + 1;
    return static_cast<i32>(next->first);
}
u32 CharCliPlayerGetDisplayedTitle(PlayerId player) {
    const auto & displayedTiers = TopicState<Titles>().displayedTiers;
    const auto it = displayedTiers.find(player);
    return it == displayedTiers.end() ? 0 : it->second;  // a tier belongs to one title
}

void CharCliForgetTitle(PlayerId player) { TopicState<Titles>().displayedTiers.erase(player); }

// --- texts ---

const CodedChar * CharCliTitleFormatPoints(u32 flags, u32 points) {
    constexpr TextId TEXT_TENTHS{33145};  // %num1%.%num2%
    return flags & TITLE_IN_PERMILLE
               ? TextEncode(TEXT_TENTHS, {{TEXT_NUM1, points / 10}, {TEXT_NUM2, points % 10}})
               : TextEncode(TEXT_NUMBER, {{TEXT_NUM1, points}});
}

const CodedChar * CharCliTitleTierName(u32 id, bool isWoman, TitleNameForm form) {
    constexpr TextId TEXT_RANKED{33146};  // %str1% (%str2%)
    const TitleTier * tier = CharCliTitleTierGet(id);
    if (!tier) return nullptr;
    const CodedChar * gender = TextEncode(isWoman ? TEXT_SUBJECT_FEMALE : TEXT_SUBJECT_MALE);
    return form == TITLE_NAME_AND_RANK
               ? TextAppend(gender, TEXT_RANKED,
                            {{TEXT_CODED1, tier->name},
                             {TEXT_CODED2, CharCliTitleFormatPoints(tier->flags, tier->rank)}})
               : TextConcat(gender, tier->name);
}

// --- requests ---

bool CharCliTitleSetDisplayed(u32 title) {
    return CharCliTitleGet(title) && TopicSend(TitleShow{.title = title});
}
bool CharCliTitleClearDisplayed() { return TopicSend(TitleHide{}); }
