/*
 * Calls the getters of the client state with an id that may stand for anything, and throws most
 * results away. What counts is that the calls return, that lists come to an end, and that numbers
 * taken from the state are accepted by the lookups in the constant tables. ReadAsWindows runs one
 * reader per area, and these try the same id as an agent, a player, an item, an inventory, a party
 * or a guild. Two of them also advance timers, so reading changes the state a little.
 */
#include "windowqueries.h"
#include "qv/account/acctcli.h"
#include "qv/account/acctcliunlock.h"
#include "qv/char/chcli.h"
#include "qv/char/chcliattrib.h"
#include "qv/char/chclibuff.h"
#include "qv/char/chclidialog.h"
#include "qv/char/chclidisplay.h"
#include "qv/char/chclihero.h"
#include "qv/char/chclilearn.h"
#include "qv/char/chclimap.h"
#include "qv/char/chclimove.h"
#include "qv/char/chcliprogress.h"
#include "qv/char/chcliquest.h"
#include "qv/char/chcliservice.h"
#include "qv/char/chcliskill.h"
#include "qv/char/chclistat.h"
#include "qv/char/chclititle.h"
#include "qv/chat/chat.h"
#include "qv/cinematic/cicli.h"
#include "qv/const/constchar.h"
#include "qv/const/constcolor.h"
#include "qv/const/constitem.h"
#include "qv/const/constmission.h"
#include "qv/const/constskill.h"
#include "qv/const/consttime.h"
#include "qv/friend/friend.h"
#include "qv/gadget/gdcli.h"
#include "qv/guild/gldcli.h"
#include "qv/guild/gldclitown.h"
#include "qv/item/itcli.h"
#include "qv/item/itclibook.h"
#include "qv/item/itcliinv.h"
#include "qv/item/itclipvp.h"
#include "qv/item/itcliset.h"
#include "qv/item/itclistorage.h"
#include "qv/mission/mscli.h"
#include "qv/mission/msclicreate.h"
#include "qv/mission/msclifeat.h"
#include "qv/mission/mscliobserve.h"
#include "qv/mission/mscliscore.h"
#include "qv/mission/msclistatus.h"
#include "qv/mission/mscliteam.h"
#include "qv/mission/msclitourn.h"
#include "qv/party/pycli.h"
#include "qv/party/pyclisearch.h"
#include "qv/trade/trdcli.h"
#include "testlib/test.h"

// Finding the length takes a walk through the coded text, so a string without a proper end shows
// up here.
static void ReadText(const CodedChar * text) { TextCodedLen(text); }

// Nothing checks first whether the agent exists, so the getters must cope with an id that belongs
// to something else.
static void ReadCharacter(u32 agent) {
    ReadText(CharCliAgentGetName(agent));
    CharCliAgentGetAllegiance(agent);
    if (const CharClass * const charClass = CharCliAgentGetClassData(agent)) {
        // The profession goes into the lookup unchecked, so whoever stores it must have made sure
        // that it is in range.
        ConstProfessionGet(charClass->profession);
        for (u32 slot = 0; slot < CHAR_APPEARANCES; ++slot)
            CharCliAppearanceGetSlot(static_cast<CharAppearance>(slot), charClass->appearance);
    }
    ConstProfessionGet(CharCliAgentGetProfessionPrimary(agent));
    ConstProfessionGet(CharCliAgentGetProfessionSecondary(agent));
    for (u32 slot = 0; slot < 5; ++slot) {
        ItemCliGetData(CharCliAgentGetOverrideItem(agent, slot));
        CharCliAgentGetOverrideDye(agent, slot);
    }
    for (const u32 hand : {0u, 1u}) ItemCliGetData(CharCliAgentGetHandItem(agent, hand));
    CharCliAgentIsDead(agent);

    u32 cursor = 0, value;
    // The cursor must start at 0, and a null record ends the list. There is no limit on the count,
    // so a cursor that stood still would hang the test.
    while (const AttribRecord * const record = CharCliAgentAttribNext(agent, &cursor))
        ConstAttribGet(record->attribute);
    CharCliAttribGetTotal(agent);
    CharCliAttribGetPointsAvail(agent);
    for (const ActiveBuff & buff : CharCliAgentGetBuffs(agent)) ConstSkillGet(buff.skill);
    for (const ActiveUpkeep & buff : CharCliAgentGetUpkeeps(agent)) ConstSkillGet(buff.skill);
    CharCliAgentGetMorale(agent);
    CharCliAgentGetCounter(agent, &value);
    CharCliAgentGetSecondaryBits(agent);
    for (u32 slot = 0; slot < SKILL_SLOTS; ++slot) {
        u32 skill, copy;
        // Has to set the skill for an empty slot or an unknown agent too, since the calls below
        // use it without looking at a result.
        CharCliSkillGetHotKey(agent, slot, &skill, &copy);
        ConstSkillGetPvpVersion(skill);
        CharCliSkillGetIconFile(skill);
        CharCliSkillGetAdrenaline(agent, slot);
        CharCliSkillGetRechargeMs(agent, slot);
        CharCliSkillIsCasting(agent, slot);
        CharCliSkillIsHotKeyDisabled(agent, slot);
    }
    CharCliHeroFlagGet(agent);
    if (const PetData * const pet = CharCliPetGet(agent)) ReadText(pet->name);
    // The same id is tried as a gadget as well, without asking first what kind of agent it is.
    ReadText(GadgetCliGetName(agent));
}

static void ReadPlayer(PlayerId player) {
    CharCliPlayerGetName(player);
    // Searches for the player by the very name just returned, so the lookup by name also runs with
    // text that came from messages.
    if (const char16_t * const name = CharCliPlayerGetCharName(player)) CharCliPlayerFindByName(name);
    CharCliPlayerGetPartySize(player);
    if (const CharClass * const charClass = CharCliPlayerGetClassData(player))
        ConstProfessionGet(charClass->profession);
    // The tier is used even if the player displays no title, so the name lookup must accept
    // whatever comes back in that case.
    const u32 tier = CharCliPlayerGetDisplayedTitle(player);
    for (const bool isWoman : {false, true})
        ReadText(CharCliTitleTierName(tier, isWoman, TITLE_NAME_AND_RANK));
}

static void ReadOwnCharacter(u32 id) {
    u32 cursor = 0;
    while (const ActiveHero * const hero = CharCliHeroEnum(&cursor)) ConstHeroGet(hero->heroId);
    // One cursor serves several lists in turn. It goes back to 0 here, or the hero pool would be
    // entered where the list of active heroes ended.
    cursor = 0;
    while (const HeroData * const hero = CharCliHeroPoolEnum(&cursor)) {
        ConstHeroGet(hero->heroId);
        ConstProfessionGet(hero->primary);
        ConstProfessionGet(hero->secondary);
        CharCliHeroIsDisabled(hero->heroId);
    }
    cursor = 0;
    while (const PetData * const pet = CharCliPetEnum(&cursor)) ReadText(pet->name);
    // A negative number ends the titles. The limit of 100 is tested first, so no further title is
    // asked for once it is reached.
    for (i32 title = 0, at = 0; at < 100 && (title = CharCliTitleNext(&cursor)) >= 0; ++at) {
        ConstTitleGetName(static_cast<u32>(title));
        // The pointer is followed without a check: a title that the enumeration returns must have
        // a record.
        const TitleRecord & record = *CharCliTitleGet(static_cast<u32>(title));
        ReadText(record.label);
        ReadText(record.name);
        ReadText(CharCliTitleFormatPoints(record.flags, record.points));
        CharCliTitleTierGet(record.nextTier);
    }
    // The skill is its own cursor: each call gets the last id and returns the next one, and 0 both
    // starts and ends the list.
    for (u32 skill = 0, count = 0; count < 50 && (skill = CharCliSkillNextLearned(skill)); ++count)
        ConstSkillGet(skill);
    for (u32 stat = 0; stat < CHAR_STATS; ++stat) CharCliStatGet(static_cast<CharStat>(stat));
    u32 first, end;
    CharCliGetLevelRange(CharCliStatGet(CHAR_STAT_EXPERIENCE), &first, &end);
    CharCliGetFactionLean();

    MapMarker marker;
    cursor = 0;
    for (u32 count = 0; count < 50 && CharCliMarkerEnum(&cursor, &marker); ++count) {
        // Color 0 means that the marker has no team color, so it is not looked up.
        if (marker.color) ConstColorGetTeamColor(marker.color);
        ReadText(marker.name);
    }
    CharCliMarkerGet(id, &marker);
    // Merging all words into one number makes the loop read the whole array, up to the size that
    // was reported. The result is used only in the failure message below.
    u32 words = 0, bits = 0;
    const u32 * const explored = CharCliMapGetBits(&words);
    for (u32 i = 0; i < words; ++i) bits |= explored[i];
    const Coord2u dims = CharCliMapGetDims();
    // The map needs one bit per cell, and a word holds 32: a map of 64 by 64 cells takes 128
    // words. The product is formed in 64 bits, as 65536 by 65536 would wrap to 0 in 32 bits and
    // pass.
    ASSERT_LE(u64{dims.x} * dims.y, u64{words} * 32) << bits;

    QuestInfo info;
    QuestDetail detail;
    QuestMarker active;
    cursor = 0;
    for (i32 quest, count = 0; count < 50 && (quest = CharCliQuestEnum(&cursor)) >= 0; ++count) {
        if (CharCliQuestGetInfo(static_cast<u32>(quest), &info)) ReadText(info.category), ReadText(info.name);
        // A quest can be listed before its details are known. They are read only after the call
        // has succeeded, as the struct could otherwise still hold those of the previous quest.
        if (!CharCliQuestGetDetail(static_cast<u32>(quest), &detail)) continue;
        ReadText(detail.description);
        ReadText(detail.objectives);
        ReadText(detail.giverLocation);
        if (detail.giverMap != NO_MAP) ConstMissionGet(detail.giverMap);
    }
    if (CharCliQuestGetActive(&active) && active.map != NO_MAP) ConstMissionGet(active.map);
    Objective objective;
    cursor = 0;
    for (i32 number, count = 0; count < 50 && (number = CharCliObjectiveEnum(&cursor)) >= 0; ++count)
        if (CharCliObjectiveGet(static_cast<u32>(number), &objective)) ReadText(objective.text);
    CharNotice notice;
    cursor = 0;
    for (u32 count = 0; count < 50 && CharCliNoticeEnum(&cursor, &notice); ++count) ReadText(notice.text);

    // An id can be any number, so it is reduced to a valid index for the calls that need one.
    // Others below, such as CharCliQuestWasDone, get it as it is and must cope.
    const u32 map = id % MAP_COUNT;
    CharCliMapIsUnlocked(map);
    for (const bool isHard : {false, true}) CharCliMissionGetProgress(map, isHard);
    CharCliQuestWasDone(id);
    CharCliGetDisplayFlags();
    CharCliGetAccountNameData();
    AcctCliIsSkillUnlocked(id);
    AcctCliIsPvpUnlocked(id % ITEM_PVP_UNLOCKS);
    AcctCliFeatureGetAvailable(id);
    CinematicCamera camera;
    // Advances the cinematic by a tenth of a second, so that the camera is read in motion and not
    // just at its start.
    CinematicCliTick(0.1f);
    CinematicCliGetCamera(&camera);
}

static void ReadItem(u32 item) {
    ItemCliGetData(item);
    ItemCliGetQuantity(item);
    const u32 profession = ItemCliGetProfession(item), formula = ItemCliGetFormula(item),
              element = ItemCliGetElement(item);
    // The two kinds of check differ. A profession may lie outside the table and is then skipped,
    // while for formula and element only the count itself means none, and every other number must
    // be a valid index.
    if (profession < CHAR_PROFESSIONS) ConstProfessionGet(profession);
    if (formula != ITEM_FORMULAS) ConstItemGetFormula(formula);
    if (element != ITEM_ELEMENTS) ReadText(ItemCliGetElementName(element));
    ItemCliGetUsageKind(item);
    ItemCliGetFormulaScale(item);
    ItemCliGetUnlockCost(item);
    ItemCliGetGrip(item);
    ItemCliGetDamageKind(item);
    ItemCliGetDyeColor(item);
    ItemCliIsEquippable(item);
    ItemCliComponentGetTargetType(item);
    // The two arguments have different roles, so the neighboring id is tried both ways. For the
    // highest id, item + 1 wraps to 0.
    ItemCliComponentFits(item, item + 1);
    ItemCliComponentFits(item + 1, item);
    ReadText(ItemCliGetName(item));
    // Both are set only if there is a description, so they are read only then.
    const CodedChar *title = nullptr, *text = nullptr;
    if (ItemCliGetDescription(item, &title, &text)) ReadText(title), ReadText(text);
    ItemCliGetBook(item);
    ItemCliGetBookPages(item);
    ItemCliGetEquipSetMask(item);
    ItemCliGetEquippedSlot(item);
    ItemCliIsInBag(item);
    u32 count;
    bool isActive;
    ItemCliBagItemGetBag(item, &count);
    ItemCliFindNextItemOfDef(ItemCliGetItemDef(item), 0);
    // The id is tried as an inventory too, next to the player's own, which may not exist yet.
    for (const u32 inventory : {item, ItemCliInventoryGetPlayer()}) {
        for (u32 slot = 0; slot < ITEM_EQUIP_SLOTS; ++slot)
            ItemCliInventoryGetEquipped(inventory, slot, &isActive);
        ItemCliInventoryListItems(inventory, 100);
        if (const TemplateEquipment * const equipment = ItemCliPvpGetEquipment(inventory))
            for (u32 i = 0; i < equipment->count; ++i) ConstItemPvpGetItem(equipment->pieces[i].pvpItem);
    }
}

static void ReadBags() {
    for (u32 bag = 0; bag < ITEM_BAGS; ++bag) {
        for (const u32 item : ItemCliGetBagItems(bag)) ItemCliGetData(item);
        // Size and list come from separate calls, and a window that loops up to the size would run
        // past the list if they differed.
        ASSERT_EQ(ItemCliGetBagSize(bag), ItemCliGetBagItems(bag).size());
        ItemCliGetBagItemCount(bag);
        ItemCliGetData(ItemCliGetBagContainer(bag));
    }
    for (u32 set = 0; set < ITEM_WEAPON_SETS; ++set) ItemCliGetData(ItemCliGetWeaponSet(set).mainHand);
    ItemCliGetWeaponSet(ItemCliGetActiveWeaponSet());
    ReadText(ItemCliFormatGold(ItemCliGetGold()));
    ReadText(ItemCliFormatGold(ItemCliGetStorageGold()));
    ItemCliGetStorageBagCount();
    // The braces hold copies of both offers, which live until the loop ends.
    for (const TradeOffer & offer : {TradeCliGetPlayerOffer(), TradeCliGetPartnerOffer()})
        for (const TradeItem & item : offer.items) ItemCliGetData(item.item);
    TradeCliGetStage();
}

static void ReadMission(u32 id) {
    // Either map can be missing, and NO_MAP is not an index for the lookup.
    for (const u32 map : {MissionCliGetMapId(), MissionCliGetOwnMapId()})
        if (map != NO_MAP) ConstMissionGet(map);
    ConstWorldGet(MissionCliGetMapWorld());
    MissionCliGetMapType();
    MissionCliGetDistrict();
    MissionCliIsPvpMap();
    MissionCliGetServerTime();
    // Moves the mission's time on before the clock is read.
    MissionCliTick(0.1f);
    u32 count, ms;
    MissionCliGetClockMs(&ms);
    ProgressEntry progress;
    for (u32 entry = 0; entry < PROGRESS_ENTRIES; ++entry)
        if (MissionCliGetProgress(entry, &progress)) ReadText(progress.caption), ReadText(progress.tip);
    const u32 * const teams = MissionCliGetTeams(&count);
    // A team's parties are numbered from 0 without gaps, and party id 0 marks the end. Color 0
    // again means none.
    for (u32 i = 0; i < count; ++i)
        for (u32 index = 0, party; (party = MissionCliGetTeamPartyId(teams[i], index)); ++index) {
            ReadText(MissionCliGetTeamPartyName(party));
            if (const u32 color = MissionCliGetPartyTeamColor(party)) ConstColorGetTeamColor(color);
            MissionCliGetPartyTabard(party);
            MissionCliGetPartyKind(party);
        }
    for (const u32 team : CharCliScoreGetTeams())
        for (u32 type = 0; type < CHAR_SCORES_TEAM; ++type) {
            ConstColorGetTeamColor(team);
            CharCliScoreGetHistory(team, type);
        }
    for (u32 display = 0; display < SCORE_DISPLAYS; ++display) MissionCliScoreGetTimerMs(display);
    for (const u32 tournament : MissionCliGetTournaments()) {
        // Followed without a check: each id in the list must belong to a tournament that still
        // exists.
        const Tournament & info = *MissionCliGetTournament(tournament);
        ConstTournamentFormatRound(info.roundKind);
        ConstTournamentGetTicketName(info.ticketKind);
        // Instances count from 1. Only the first four are read, so that a huge count from a
        // message does not stall the test.
        for (u32 instance = 1; instance <= std::min(info.instanceCount, 4u); ++instance)
            for (u32 i = 0; i < MissionCliGetTournamentPartyCount(tournament, instance); ++i)
                MissionCliGetTournamentParty(tournament, instance, i);
    }
    for (u32 i = 0; i < MissionCliObserveGetCount(); ++i) {
        const ObserveGame & game = *MissionCliObserveGetByIndex(i);
        ConstMissionGet(game.map);
        ConstObserveGetEventText(game.event);
        // Must come before the loop, which uses the count to index game.teams.
        ASSERT_LE(game.teamCount, 2u);
        for (u32 team = 0; team < game.teamCount; ++team) {
            if (game.teams[team].color) ConstColorGetTeamColorLight(game.teams[team].color);
            ReadText(game.teams[team].name);
        }
    }
    for (u32 list = 0; list < FEAT_LISTS; ++list) MissionCliFeatGetEntry(id % FEAT_BOARDS, list, 0);
}

static void ReadParty(u32 party) {
    // This list and the next two end at the first null, so entries must be stored without gaps to
    // be seen.
    for (u32 i = 0; const PartyPlayer * const player = PartyCliGetPlayer(party, i); ++i)
        CharCliPlayerGetName(player->player);
    for (u32 i = 0; const PartyHenchman * const henchman = PartyCliGetHenchman(party, i); ++i)
        ConstProfessionGet(henchman->profession);
    for (u32 i = 0; const PartyHero * const hero = PartyCliGetHero(party, i); ++i) ConstHeroGet(hero->heroId);
    for (u32 i = 0; i < PartyCliGetTeamAgentCount(party); ++i) PartyCliGetTeamAgent(party, i);
    PartySlot slot;
    // Fails at the thousandth slot instead of looping forever if the end is never reported.
    for (u32 i = 0; PartyCliGetSlot(party, i, &slot); ++i) ASSERT_LT(i, 1000u);
    PartyCliGetExtraCount(party);
    u32 cursor = 0, count;
    PartyCliGetInvitesIn(&count);
    PartyCliGetInvitesOut(&count);
    while (const PartyListing * const listing = PartyCliEnumSearchParties(&cursor)) {
        ConstProfessionGet(listing->primary);
        ConstProfessionGet(listing->secondary);
    }
    cursor = 0;
    while (const PartyBattle * const battle = PartyCliEnumBattles(&cursor))
        ASSERT_LT(battle->type, PARTY_BATTLE_TYPES);
    cursor = 0;
    // The empty body is intended: walking to the end is all that is tested.
    while (CharCliHenchmanEnum(&cursor)) {
    }
}

static void ReadGuild(u32 guild) {
    GuildCliGet(guild);
    GuildCliGetName(guild);
    GuildCliGetTabard(guild);
    u32 cursor = 0;
    while (GuildCliNextAllianceGuild(&cursor)) {
    }
    GuildCliGetAllianceLeader();
    cursor = 0;
    while (const GuildMember * const member = GuildCliNextMember(&cursor)) {
        // The rank must be below its count, whereas FRIEND_UNKNOWN is itself a valid status, hence
        // the different comparisons.
        ASSERT_LT(member->rank, GUILD_RANKS);
        ASSERT_LE(member->status, FRIEND_UNKNOWN);
    }
    cursor = 0;
    while (const GuildInvitation * const invitation = GuildCliNextInvitation(&cursor))
        ASSERT_LT(invitation->kind, GUILD_INVITE_KINDS);
    GuildCliGetSummary();
    GuildCliGetMotd();
    u64 time;
    for (u32 i = 0; const CodedChar * const entry = GuildCliGetHistoryEntry(i, &time); ++i) ReadText(entry);
    if (GuildCliGetHallMap() != NO_MAP) ConstMissionGet(GuildCliGetHallMap());
    // There is no map at hand, so the guild id is folded into the range of maps to vary the index.
    GuildCliGetMapOwner(guild % MAP_COUNT);
    GuildCliGetFactionBalance();
    cursor = 0;
    while (const FriendRecord * const record = FriendEnum(&cursor)) {
        // Here 0 means that the friend is on no known map, unlike the hall above, which uses
        // NO_MAP.
        if (record->map) ConstMissionGet(record->map);
        ASSERT_LE(record->status, FRIEND_UNKNOWN);
    }
    ChatLogLine line;
    cursor = 0;
    while (ChatLogGetNext(&cursor, &line)) ReadText(line.text);
}

// Each reader starts its own cursors and keeps no text, so their order does not matter to them.
// The text buffers are recycled last, when no reader is using a string any more.
void ReadAsWindows(u32 id) {
    ReadCharacter(id);
    ReadPlayer(PlayerId{id});
    ReadOwnCharacter(id);
    ReadItem(id);
    ReadBags();
    ReadMission(id);
    ReadParty(id);
    ReadGuild(id);
    TextBufferRecycle();
}
