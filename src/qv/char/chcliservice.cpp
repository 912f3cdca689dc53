#include "qv/char/chcliservice.h"
#include "base/rtl/str.h"
#include "qv/char/chcli.h"
#include "qv/char/chclivendor.h"
#include "qv/const/constchar.h"
#include "qv/const/constguild.h"
#include "qv/const/constskill.h"
#include "qv/item/itcli.h"
#include "qv/state/msg/chcliservice.h"
#include "qv/state/topic.h"
#include <algorithm>
#include <optional>

namespace {

struct Account {
    static constexpr Topic TOPIC = TOPIC_CHCLISERVICE;
    std::optional<AccountData> data;
};

}  // namespace

// --- messages ---

static void OnHeroes(const ServiceHeroesMsg & message) {
    const auto isValid = [](const HeroOffer & offer) {
        return offer.hero && offer.hero < HEROES && offer.profession < CHAR_PROFESSIONS;
    };
    if (TOPIC_CHECK(std::all_of(message.heroes.begin(), message.heroes.end(), isValid)))
        FrameBroadcast(ServiceHeroes{SERVICE_UNLOCK_HERO, message.heroes.count, message.heroes.items});
}
static void OnItems(const ServiceItemsMsg & message) {
    const auto isUpgrade = [](u32 item) { return ItemCliGetData(item).type == ITEM_TYPE_UPGRADE; };
    if (TOPIC_CHECK(std::all_of(message.items.begin(), message.items.end(), isUpgrade)))
        FrameBroadcast(ServiceItems{SERVICE_UNLOCK_ITEM, message.items.count, message.items.items});
}
static void OnSkills(const ServiceSkillsMsg & message) {
    const auto areSkills = [](const MsgArray<u32, SERVICE_SKILLS> & list) {
        return std::all_of(list.begin(), list.end(), [](u32 skill) { return skill && skill < SKILLS; });
    };
    if (TOPIC_CHECK(areSkills(message.unlocked) && areSkills(message.locked)))
        FrameBroadcast(ServiceSkills{.service = SERVICE_UNLOCK_SKILL,
                                     .unlockedCount = message.unlocked.count,
                                     .unlocked = message.unlocked.items,
                                     .lockedCount = message.locked.count,
                                     .locked = message.locked.items});
}
static void OnItemReplaced(const ServiceItemReplacedMsg & message) {
    if (TOPIC_CHECK(!message.newItem || ItemCliGetData(message.newItem).type == ITEM_TYPE_UPGRADE))
        FrameBroadcast(ServiceItemReplaced{SERVICE_UNLOCK_ITEM, message.item, message.newItem});
}

static void OnAccountName(const AccountNameMsg & message) {
    if (!TOPIC_CHECK(message.values.count == ACCOUNT_VALUES)) return;
    std::optional<AccountData> & storedData = TopicState<Account>().data;
    const bool isNew = !storedData;
    AccountData newData = {};
    StrCopy(newData.name, TopicCleanName(message.name).c_str(), ArrayLength(newData.name));
    std::copy_n(message.values.items, ACCOUNT_VALUES, newData.values);
    const AccountData previous = std::exchange(storedData, newData).value_or(newData);
    if (isNew) FrameBroadcast(AccountNameCreated{&newData});
    if (StrCmp(previous.name, newData.name)) FrameBroadcast(AccountNameChanged{&newData});
    if (!std::equal(previous.values, std::end(previous.values), newData.values))
        FrameBroadcast(AccountValuesChanged{&newData});
}

static constexpr MsgDef SENT[] = {MsgSent<GuildBuyService>(), MsgSent<GuildDonateFaction>(),
                                  MsgSent<GuildRegister>(), MsgSent<GuildSetTabard>(),
                                  MsgSent<AccountSetName>()};
static constexpr MsgDef RECEIVED[] = {MsgReceived<OnHeroes>(), MsgReceived<OnItems>(),
                                      MsgReceived<OnSkills>(), MsgReceived<OnItemReplaced>(),
                                      MsgReceived<OnAccountName>()};
const TopicMessages CHCLISERVICE_MESSAGES = {SENT, RECEIVED};

// --- the account ---

const AccountData * CharCliGetAccountNameData() {
    const std::optional<AccountData> & data = TopicState<Account>().data;
    return data ? &*data : nullptr;
}

bool CharCliSetAccountName(const char16_t * name) {
    AccountSetName request;
    StrCopy(request.name, name, ArrayLength(request.name));
    return CharCliIsPlayerAlive() && TopicSend(request);
}

// --- guilds ---

bool CharCliGuildBuyService(u32 service, u32 gold) {
    return VERIFY(service < GUILD_SERVICES) && CharCliIsPlayerAlive() &&
           TopicSend(GuildBuyService{.service = service, .gold = gold});
}
bool CharCliGuildDonateFaction(u32 faction, u32 amount) {
    return CharCliIsPlayerAlive() && TopicSend(GuildDonateFaction{.faction = faction, .amount = amount});
}
bool CharCliGuildRegister(u32 gold, const char16_t * name, const char16_t * tag) {
    GuildRegister request = {.gold = gold};
    StrCopy(request.name, name, ArrayLength(request.name));
    StrCopy(request.tag, tag, ArrayLength(request.tag));
    return CharCliIsPlayerAlive() && TopicSend(request);
}
bool CharCliGuildSetTabard(u32 gold, const GuildTabard & tabard) {
    return CharCliIsPlayerAlive() && TopicSend(GuildSetTabard{.gold = gold, .tabard = tabard});
}
