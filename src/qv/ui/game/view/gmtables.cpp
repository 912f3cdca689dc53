// The windows that the player opens, and those parts of the display that he may place.
#include "qv/ui/controls/uictldlg.h"
#include "qv/ui/game/view/gmviewint.h"

namespace {

constexpr u32 PLAIN = UI_DLG_CLOSE | UI_DLG_TITLE;
constexpr u32 SIZED = PLAIN | UI_DLG_SIZE;
constexpr u32 COMMANDS = PLAIN | UI_DLG_NO_ESCAPE | UI_DLG_THIN;
constexpr u32 POPUP = FRAME_STYLE_POPUP;
constexpr u32 MODAL = FRAME_STYLE_POPUP | FRAME_STYLE_MODAL;

constexpr GmWindowRow Commander(const char16_t * name, u32 action, u32 pref) {
    return {name, GM_SLOT_COMMANDER, COMMANDS, POPUP, true, TEXT_NONE, action, START_MENU_ITEMS, pref};
}
constexpr GmWindowRow Pet(const char16_t * name, u32 action, u32 pref) {
    return {name, GM_SLOT_PET, COMMANDS, POPUP, false, TEXT_NONE, action, START_MENU_ITEMS, pref};
}

constexpr GmWindowRow WINDOWS[GM_WINDOWS] = {
    Commander(u"AgentCommander0", 220, 51),
    Commander(u"AgentCommander1", 221, 52),
    Commander(u"AgentCommander2", 222, 53),
    Commander(u"AgentCommander3", 294, 94),
    Commander(u"AgentCommander4", 295, 95),
    Commander(u"AgentCommander5", 296, 96),
    Commander(u"AgentCommander6", 297, 97),
    {u"Announcement", GM_SLOT_ANNOUNCEMENT, SIZED, POPUP, false, TextId{823}},
    {u"Attributes", GM_SLOT_ATTRIBUTES, SIZED, POPUP, true, TextId{706}, CONST_KEY_OPEN_ATTRIBUTES,
     START_MENU_ATTRIBUTES, 54},
    {u"AutoTourn", GM_SLOT_TOURNAMENT, SIZED, POPUP, false, TEXT_NONE, CONST_KEY_TERM, START_MENU_ITEMS, 55},
    {u"DeckBuilder", GM_SLOT_DECK_BUILDER, SIZED, POPUP, true, TEXT_NONE, CONST_KEY_OPEN_SKILLS,
     START_MENU_SKILLS, 56},
    {u"Dye", GM_SLOT_DYE, SIZED, POPUP, false, TextId{56399}, CONST_KEY_TERM, START_MENU_ITEMS, 57},
    {u"FeatBoard", GM_SLOT_FEATS, SIZED, POPUP, false},
    {u"Friends", GM_SLOT_FRIENDS, SIZED, POPUP, true, TextId{1343}, CONST_KEY_OPEN_FRIENDS,
     START_MENU_FRIENDS, 58},
    {u"Guild", GM_SLOT_GUILD, SIZED, POPUP, true, TextId{1344}, CONST_KEY_OPEN_GUILD, START_MENU_GUILD, 59},
    {u"HairStyle", GM_SLOT_STYLIST, PLAIN, POPUP, false, TextId{84433}, CONST_KEY_TERM, START_MENU_ITEMS, 60},
    {u"HelpGuide", GM_SLOT_HELP, SIZED, POPUP, true, TextId{69097}, CONST_KEY_OPEN_HELP, START_MENU_HELP, 61},
    {u"Inventory", GM_SLOT_INVENTORY, PLAIN, POPUP, true, TEXT_NONE, CONST_KEY_OPEN_INVENTORY,
     START_MENU_INVENTORY, 62},
    {u"InvAccount", GM_SLOT_STORAGE, PLAIN, POPUP, false, TextId{795}, CONST_KEY_TERM, START_MENU_ITEMS, 63},
    {u"InvAggregate", GM_SLOT_ALL_BAGS, SIZED, POPUP, true, TextId{843}, CONST_KEY_OPEN_ALL_BAGS,
     START_MENU_ALL_BAGS, 64},
    {u"InvAuxiliary", GM_SLOT_EXTRA_BAG, PLAIN, 0, false, TextId{802}, CONST_KEY_TERM, START_MENU_ITEMS, 65},
    {u"InvEquipSet", GM_SLOT_WEAPON_SETS, PLAIN, POPUP, false, TextId{1161}},
    {u"InvUpgrade", GM_SLOT_UPGRADE, PLAIN, MODAL, false, TextId{39909}, CONST_KEY_TERM, START_MENU_ITEMS,
     91},
    {u"MapWindow", GM_SLOT_MAP, SIZED, POPUP, true, TEXT_NONE, CONST_KEY_OPEN_MAP, START_MENU_MAP, 66},
    {u"MercenaryRoster", GM_SLOT_MERCENARIES, PLAIN, POPUP, false, TextId{93655}},
    {u"NPCInteract", GM_SLOT_TALK, UI_DLG_CLOSE, POPUP, false},
    {u"ObserveSelect", GM_SLOT_OBSERVE, SIZED, POPUP, true, TextId{827}, CONST_KEY_OPEN_OBSERVE,
     START_MENU_OBSERVE, 68},
    {u"PartyBattle", GM_SLOT_BATTLE, SIZED, POPUP, false, TEXT_NONE, CONST_KEY_TERM, START_MENU_ITEMS, 71},
    {u"PartyMinions", GM_SLOT_MINIONS, SIZED, POPUP, true, TextId{88052}, CONST_KEY_OPEN_MINIONS,
     START_MENU_ITEMS, 93},
    {u"PartySearch", GM_SLOT_PARTY_SEARCH, SIZED, POPUP, true, TextId{52266}, CONST_KEY_OPEN_PARTY,
     START_MENU_PARTY_SEARCH, 73},
    Pet(u"PetCommanderPlayer", 223, 74),
    Pet(u"PetCommanderHero0", 224, 75),
    Pet(u"PetCommanderHero1", 225, 76),
    Pet(u"PetCommanderHero2", 226, 77),
    Pet(u"PetCommanderHero3", 254, 98),
    Pet(u"PetCommanderHero4", 255, 99),
    Pet(u"PetCommanderHero5", 256, 100),
    Pet(u"PetCommanderHero6", 257, 101),
    {u"PvpItemCreate", GM_SLOT_PVP_ITEMS, SIZED, POPUP, false, TextId{50515}, CONST_KEY_OPEN_PVP_ITEMS,
     START_MENU_ITEMS, 78},
    {u"Quest", GM_SLOT_QUESTS, SIZED, POPUP, true, TextId{1116}, CONST_KEY_OPEN_QUESTS, START_MENU_QUESTS,
     79},
    {u"Salvage", GM_SLOT_SALVAGE, PLAIN, MODAL, false, TextId{38526}, CONST_KEY_TERM, START_MENU_ITEMS, 80},
    {u"ScoreChart", GM_SLOT_SCORES, SIZED, POPUP, true, TextId{1151}, CONST_KEY_OPEN_SCORE, START_MENU_SCORES,
     81},
    {u"SelectMission", GM_SLOT_MISSIONS, SIZED, POPUP, false, TextId{836}, CONST_KEY_TERM, START_MENU_ITEMS,
     83},
    {u"DlgSkillCapture", GM_SLOT_SKILL_CAPTURE, SIZED, POPUP, false, TextId{860}},
    {u"DlgSkillPlace", GM_SLOT_SKILL_PLACE, UI_DLG_CLOSE, POPUP, false},
    {u"SkillTome", GM_SLOT_TOME, SIZED, POPUP, false, TEXT_NONE, CONST_KEY_TERM, START_MENU_ITEMS, 84},
    {u"TempltCodeEquip", GM_SLOT_TEMPLATE_CODE, PLAIN, POPUP, false, TextId{50525}, 209},
    {u"TempltCodeSkill", GM_SLOT_TEMPLATE_CODE, PLAIN, POPUP, false, TextId{50526}, 210},
    {u"TempltLoadEquip", GM_SLOT_TEMPLATE_LOAD, SIZED, POPUP, false, TextId{50525}, 209, START_MENU_ITEMS,
     85},
    {u"TempltLoadSkill", GM_SLOT_TEMPLATE_LOAD, SIZED, POPUP, false, TextId{50526}, 210, START_MENU_ITEMS,
     85},
    {u"TempltManage", GM_SLOT_TEMPLATE_MANAGE, SIZED, POPUP, false, TextId{54203}, 211, START_MENU_ITEMS, 87},
    {u"TempltSaveEquip", GM_SLOT_TEMPLATE_SAVE, SIZED, POPUP, false, TextId{50530}, 212, START_MENU_ITEMS,
     88},
    {u"TempltSaveSkill", GM_SLOT_TEMPLATE_SAVE, SIZED, POPUP, false, TextId{50531}, 213, START_MENU_ITEMS,
     89},
    {u"DlgTrade", GM_SLOT_TRADE, PLAIN, POPUP, false, TEXT_NONE, CONST_KEY_TERM, START_MENU_ITEMS, 90},
    {u"Vendor", GM_SLOT_VENDOR, SIZED, POPUP, false},
    {u"NPCInteract", GM_SLOT_VENDOR, PLAIN, POPUP, false},
    {u"Vote", GM_SLOT_VOTE, 0, MODAL, false},
};

constexpr InterfaceWindow OBSERVING[] = {
    {GM_CHILD_CHAT, 5},          {GM_CHILD_DAMAGE_MONITOR, 9},    {GM_CHILD_MISSION_STATUS, 16},
    {GM_CHILD_OBSERVE_AUTO, 18}, {GM_CHILD_OBSERVED_PARTIES, 19}, {GM_CHILD_SKILL_MONITOR, 22},
    {GM_CHILD_SKILL_WARMUP, 25}, {GM_CHILD_START_MENU, 27, true}, {GM_CHILD_TARGET, 32},
};
constexpr InterfaceWindow PLAYING[] = {
    {GM_CHILD_BUNDLE, 3, true},
    {GM_CHILD_CHAT, 4},
    {GM_CHILD_COMPASS, 7},
    {GM_CHILD_DAMAGE_MONITOR, 8},
    {GM_CHILD_CLOCK, 6},
    {GM_CHILD_DISTRICT, 10},
    {GM_CHILD_DOWNLOADS, 11},
    {GM_CHILD_EFFECTS, 12},
    {GM_CHILD_LEVEL_PROGRESS, 29},
    {GM_CHILD_MISSION_PROGRESS, 14},
    {GM_CHILD_MISSION_STATUS, 15, true},
    {GM_CHILD_SPEECH, 0},
    {GM_CHILD_SPEECH_MINOR, 1},
    {GM_CHILD_BLURB, 2},
    {GM_CHILD_HINTS, 13},
    {GM_CHILD_NOTICES, 17},
    {GM_CHILD_SKILL_BAR, 20},
    {GM_CHILD_SKILL_MONITOR, 21},
    {GM_CHILD_SKILL_UPKEEP, 23},
    {GM_CHILD_SKILL_WARMUP, 24},
    {GM_CHILD_START_MENU, 26, true},
    {GM_CHILD_ENERGY, 28},
    {GM_CHILD_HEALTH, 30},
    {GM_CHILD_TARGET, 31},
    {GM_CHILD_TRADE_BUTTON, 33},
    {GM_CHILD_WEAPON_BAR, 34},
};

}  // namespace

const GmWindowRow & GmWindowGetRow(GmWindow window) {
    return WINDOWS[VERIFY(window < GM_WINDOWS) ? window : 0];
}

const InterfaceLayout & GmLayoutGet(bool isObserving) {
    static constexpr InterfaceLayout LAYOUTS[] = {
        {FRAME_NONE, ArrayLength(PLAYING), PLAYING, GM_CHILD_PLACE_HANDLES},
        {FRAME_NONE, ArrayLength(OBSERVING), OBSERVING, GM_CHILD_PLACE_HANDLES},
    };
    return LAYOUTS[isObserving];
}
