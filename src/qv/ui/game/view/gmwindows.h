// gmwindows.h - the list of game windows, and all calls and notifications between them and the game view.
//
// A window is a procedure in the folder of its subject, and a row of GAME_WINDOWS. The row defines its enumerator
// (GM_WINDOW_SALVAGE), declares its procedure, and describes what the view does for the window: title and border,
// saved placement, and reopening on the next map.
#pragma once
#include "engine/frame/frame.h"
#include "engine/text/text.h"
#include "qv/char/chclidialog.h"
#include "qv/char/chclilearn.h"
#include "qv/const/constkey.h"
#include "qv/item/itclistorage.h"
#include "qv/mission/msclitourn.h"
#include "qv/pref/prapi.h"
#include "qv/trade/trdcli.h"
#include "qv/ui/controls/uictldlg.h"
#include "qv/ui/game/hud/startmenu.h"
#include "qv/ui/uievents.h"

struct MissionChoice;
struct ScoreSummary;
struct ServiceOffer;

// --- Windows that the player opens, moves and closes ------------------------------------------------

constexpr u32 GM_DLG_PLAIN = UI_DLG_CLOSE | UI_DLG_TITLE;
constexpr u32 GM_DLG_SIZED = GM_DLG_PLAIN | UI_DLG_RESIZE;
constexpr u32 GM_DLG_COMMANDS = GM_DLG_PLAIN | UI_DLG_NO_ESCAPE | UI_DLG_THIN_BORDER;
constexpr u32 GM_STYLE_MODAL = FRAME_STYLE_POPUP | FRAME_STYLE_MODAL;

struct GmWindowRow {
    FrameProc proc;
    const char16_t * name;  // in the view's forms (sandbox/content/gameview/forms.ini)
    u32 dialogFlags = GM_DLG_SIZED;
    u32 styles = FRAME_STYLE_POPUP;
    bool isReopened = false;  // on the next map, if it was open
    TextId title = TEXT_NONE;
    StartMenuItem item = START_MENU_ITEMS;  // start menu item that opens the window
    u32 action = CONST_KEY_TERM;            // the title shows its key; not needed if there is an item
    PrefWindow pref = PREF_WINDOWS;         // stores placement and open state
};

// The comment after a procedure is the type of its createParam; procedures without a comment have none.
// clang-format off
#define GAME_WINDOWS(ROW) \
    ROW(COMMANDER1, GmAgentCommanderProc, \
        .name = u"AgentCommander0", .dialogFlags = GM_DLG_COMMANDS, .isReopened = true, \
        .action = CONST_KEY_HERO_WINDOW1, .pref = PREF_WINDOW_COMMANDER0) \
    ROW(COMMANDER2, GmAgentCommanderProc, \
        .name = u"AgentCommander1", .dialogFlags = GM_DLG_COMMANDS, .isReopened = true, \
        .action = CONST_KEY_HERO_WINDOW1 + 1, .pref = PREF_WINDOW_COMMANDER1) \
    ROW(COMMANDER3, GmAgentCommanderProc, \
        .name = u"AgentCommander2", .dialogFlags = GM_DLG_COMMANDS, .isReopened = true, \
        .action = CONST_KEY_HERO_WINDOW3, .pref = PREF_WINDOW_COMMANDER2) \
    ROW(COMMANDER4, GmAgentCommanderProc, \
        .name = u"AgentCommander3", .dialogFlags = GM_DLG_COMMANDS, .isReopened = true, \
        .action = CONST_KEY_HERO_WINDOW4, .pref = PREF_WINDOW_COMMANDER3) \
    ROW(COMMANDER5, GmAgentCommanderProc, \
        .name = u"AgentCommander4", .dialogFlags = GM_DLG_COMMANDS, .isReopened = true, \
        .action = CONST_KEY_HERO_WINDOW4 + 1, .pref = PREF_WINDOW_COMMANDER4) \
    ROW(COMMANDER6, GmAgentCommanderProc, \
        .name = u"AgentCommander5", .dialogFlags = GM_DLG_COMMANDS, .isReopened = true, \
        .action = CONST_KEY_HERO_WINDOW4 + 2, .pref = PREF_WINDOW_COMMANDER5) \
    ROW(COMMANDER7, GmAgentCommanderProc, \
        .name = u"AgentCommander6", .dialogFlags = GM_DLG_COMMANDS, .isReopened = true, \
        .action = CONST_KEY_HERO_WINDOW7, .pref = PREF_WINDOW_COMMANDER6) \
    ROW(ANNOUNCEMENT, AnnouncementProc /* const CodedChar *: the text */, \
        .name = u"Announcement", .title = TextId{823}) \
    ROW(ATTRIBUTES, AttributesProc, \
        .name = u"Attributes", .isReopened = true, .title = TextId{706}, .item = START_MENU_ATTRIBUTES, \
        .pref = PREF_WINDOW_ATTRIBUTES) \
    ROW(TOURNAMENT, TournamentsProc /* const TournamentOpened *, or null */, \
        .name = u"AutoTourn", .pref = PREF_WINDOW_TOURNAMENT) \
    ROW(DECK_BUILDER, DeckBuilderProc /* const DeckBuilderToggle *; null: the player's deck */, \
        .name = u"DeckBuilder", .isReopened = true, .item = START_MENU_SKILLS, \
        .pref = PREF_WINDOW_DECK_BUILDER) \
    ROW(DYE, DyeProc /* const DyeOpen * */, .name = u"Dye", .title = TextId{56399}, .pref = PREF_WINDOW_DYE) \
    ROW(FEATS, FeatBoardProc, .name = u"FeatBoard") \
    ROW(FRIENDS, FriendsProc, \
        .name = u"Friends", .isReopened = true, .title = TextId{1343}, .item = START_MENU_FRIENDS, \
        .pref = PREF_WINDOW_FRIENDS) \
    ROW(GUILD, GuildWindowProc, \
        .name = u"Guild", .isReopened = true, .title = TextId{1344}, .item = START_MENU_GUILD, \
        .pref = PREF_WINDOW_GUILD) \
    ROW(STYLIST, GmStylistProc, \
        .name = u"HairStyle", .dialogFlags = GM_DLG_PLAIN, .title = TextId{84433}, \
        .pref = PREF_WINDOW_STYLIST) \
    ROW(HELP, HelpGuideProc, \
        .name = u"HelpGuide", .isReopened = true, .title = TextId{69097}, .item = START_MENU_HELP, \
        .pref = PREF_WINDOW_HELP) \
    ROW(INVENTORY, InventoryProc, \
        .name = u"Inventory", .dialogFlags = GM_DLG_PLAIN, .isReopened = true, \
        .item = START_MENU_INVENTORY, .pref = PREF_WINDOW_INVENTORY) \
    ROW(STORAGE, StorageProc /* const StorageOpened * */, \
        .name = u"InvAccount", .dialogFlags = GM_DLG_PLAIN, .title = TextId{795}, \
        .pref = PREF_WINDOW_STORAGE) \
    ROW(ALL_BAGS, InvAllBagsProc, \
        .name = u"InvAggregate", .isReopened = true, .title = TextId{843}, .item = START_MENU_ALL_BAGS, \
        .pref = PREF_WINDOW_ALL_BAGS) \
    ROW(EXTRA_BAG, InvExtraBagProc, \
        .name = u"InvAuxiliary", .dialogFlags = GM_DLG_PLAIN, .styles = 0, .title = TextId{802}, \
        .pref = PREF_WINDOW_EXTRA_BAG) \
    ROW(WEAPON_SETS, WeaponSetsProc, \
        .name = u"InvEquipSet", .dialogFlags = GM_DLG_PLAIN, .title = TextId{1161}) \
    ROW(UPGRADE, UpgradeProc /* const GmUpgrade * */, \
        .name = u"InvUpgrade", .dialogFlags = GM_DLG_PLAIN, .styles = GM_STYLE_MODAL, \
        .title = TextId{39909}, .pref = PREF_WINDOW_UPGRADE) \
    ROW(MAP, GmMapWindowProc, \
        .name = u"MapWindow", .isReopened = true, .item = START_MENU_MAP, .pref = PREF_WINDOW_MAP) \
    ROW(MERCENARIES, GmMercenariesProc, \
        .name = u"MercenaryRoster", .dialogFlags = GM_DLG_PLAIN, .title = TextId{93655}) \
    ROW(TALK, TalkProc /* const DialogOpened * */, .name = u"NPCInteract", .dialogFlags = UI_DLG_CLOSE) \
    ROW(OBSERVE, ObSelectProc, \
        .name = u"ObserveSelect", .isReopened = true, .title = TextId{827}, .item = START_MENU_OBSERVE, \
        .pref = PREF_WINDOW_OBSERVE) \
    ROW(BATTLE, PsBattleGuideProc, .name = u"PartyBattle", .pref = PREF_WINDOW_BATTLE) \
    ROW(MINIONS, PtMinionsProc, \
        .name = u"PartyMinions", .isReopened = true, .title = TextId{88052}, \
        .action = CONST_KEY_OPEN_MINIONS, .pref = PREF_WINDOW_MINIONS) \
    ROW(PARTY_SEARCH, PsSearchProc, \
        .name = u"PartySearch", .isReopened = true, .title = TextId{52266}, \
        .item = START_MENU_PARTY_SEARCH, .pref = PREF_WINDOW_PARTY_SEARCH) \
    ROW(PET, GmPetCommanderProc /* const u32 *: the pet's agent */, \
        .name = u"PetCommanderPlayer", .dialogFlags = GM_DLG_COMMANDS, .action = CONST_KEY_PET_WINDOW, \
        .pref = PREF_WINDOW_PET_PLAYER) \
    ROW(HERO_PET1, GmPetCommanderProc, \
        .name = u"PetCommanderHero0", .dialogFlags = GM_DLG_COMMANDS, .action = CONST_KEY_HERO_PET_WINDOW1, \
        .pref = PREF_WINDOW_PET_HERO0) \
    ROW(HERO_PET2, GmPetCommanderProc, \
        .name = u"PetCommanderHero1", .dialogFlags = GM_DLG_COMMANDS, \
        .action = CONST_KEY_HERO_PET_WINDOW1 + 1, .pref = PREF_WINDOW_PET_HERO1) \
    ROW(HERO_PET3, GmPetCommanderProc, \
        .name = u"PetCommanderHero2", .dialogFlags = GM_DLG_COMMANDS, .action = CONST_KEY_HERO_PET_WINDOW3, \
        .pref = PREF_WINDOW_PET_HERO2) \
    ROW(HERO_PET4, GmPetCommanderProc, \
        .name = u"PetCommanderHero3", .dialogFlags = GM_DLG_COMMANDS, .action = CONST_KEY_HERO_PET_WINDOW4, \
        .pref = PREF_WINDOW_PET_HERO3) \
    ROW(HERO_PET5, GmPetCommanderProc, \
        .name = u"PetCommanderHero4", .dialogFlags = GM_DLG_COMMANDS, \
        .action = CONST_KEY_HERO_PET_WINDOW4 + 1, .pref = PREF_WINDOW_PET_HERO4) \
    ROW(HERO_PET6, GmPetCommanderProc, \
        .name = u"PetCommanderHero5", .dialogFlags = GM_DLG_COMMANDS, \
        .action = CONST_KEY_HERO_PET_WINDOW4 + 2, .pref = PREF_WINDOW_PET_HERO5) \
    ROW(HERO_PET7, GmPetCommanderProc, \
        .name = u"PetCommanderHero6", .dialogFlags = GM_DLG_COMMANDS, .action = CONST_KEY_HERO_PET_WINDOW7, \
        .pref = PREF_WINDOW_PET_HERO6) \
    ROW(PVP_ITEMS, PvpCreateProc, \
        .name = u"PvpItemCreate", .title = TextId{50515}, .action = CONST_KEY_OPEN_PVP_ITEMS, \
        .pref = PREF_WINDOW_PVP_ITEMS) \
    ROW(QUESTS, QuestLogProc, \
        .name = u"Quest", .isReopened = true, .title = TextId{1116}, .item = START_MENU_QUESTS, \
        .pref = PREF_WINDOW_QUESTS) \
    ROW(SALVAGE, SalvageProc /* const GmSalvage * */, \
        .name = u"Salvage", .dialogFlags = GM_DLG_PLAIN, .styles = GM_STYLE_MODAL, .title = TextId{38526}, \
        .pref = PREF_WINDOW_SALVAGE) \
    ROW(SCORES, ScoreChartProc, \
        .name = u"ScoreChart", .isReopened = true, .title = TextId{1151}, .item = START_MENU_SCORES, \
        .pref = PREF_WINDOW_SCORES) \
    ROW(MISSIONS, MissionSelectProc /* const MissionChoice * */, \
        .name = u"SelectMission", .title = TextId{836}, .pref = PREF_WINDOW_MISSIONS) \
    ROW(SKILL_CAPTURE, LearnCaptureProc /* const SkillCaptureOffered * */, \
        .name = u"DlgSkillCapture", .dialogFlags = GM_DLG_SIZED | UI_DLG_NO_ESCAPE, .title = TextId{860}) \
    ROW(SKILL_PLACE, LearnPlaceProc /* const SkillPlacementOffered * */, \
        .name = u"DlgSkillPlace", .dialogFlags = UI_DLG_CLOSE) \
    ROW(TOME, LearnTomeProc /* const TomeOffered * */, .name = u"SkillTome", .pref = PREF_WINDOW_TOME) \
    ROW(TEMPLATE_CODE_EQUIPMENT, TmplCodeProc /* const TemplateCode * */, \
        .name = u"TempltCodeEquip", .dialogFlags = GM_DLG_PLAIN, .title = TextId{50525}, \
        .action = CONST_KEY_TEMPLATES1) \
    ROW(TEMPLATE_CODE_SKILLS, TmplCodeProc, \
        .name = u"TempltCodeSkill", .dialogFlags = GM_DLG_PLAIN, .title = TextId{50526}, \
        .action = CONST_KEY_TEMPLATES1 + 1) \
    ROW(TEMPLATE_LOAD_EQUIPMENT, TmplLoadProc /* const TemplateLoad * */, \
        .name = u"TempltLoadEquip", .title = TextId{50525}, .action = CONST_KEY_TEMPLATES1, \
        .pref = PREF_WINDOW_TEMPLATE_LOAD) \
    ROW(TEMPLATE_LOAD_SKILLS, TmplLoadProc, \
        .name = u"TempltLoadSkill", .title = TextId{50526}, .action = CONST_KEY_TEMPLATES1 + 1, \
        .pref = PREF_WINDOW_TEMPLATE_LOAD) \
    ROW(TEMPLATE_MANAGE, TmplManageProc /* const TemplateManage * */, \
        .name = u"TempltManage", .title = TextId{54203}, .action = CONST_KEY_TEMPLATES1 + 2, \
        .pref = PREF_WINDOW_TEMPLATE_MANAGE) \
    ROW(TEMPLATE_SAVE_EQUIPMENT, TmplSaveProc /* const TemplateSave * */, \
        .name = u"TempltSaveEquip", .title = TextId{50530}, .action = CONST_KEY_TEMPLATES1 + 3, \
        .pref = PREF_WINDOW_TEMPLATE_SAVE_EQUIP) \
    ROW(TEMPLATE_SAVE_SKILLS, TmplSaveProc, \
        .name = u"TempltSaveSkill", .title = TextId{50531}, .action = CONST_KEY_TEMPLATES5, \
        .pref = PREF_WINDOW_TEMPLATE_SAVE_SKILL) \
    ROW(TRADE, TradeProc /* const TradeRequested * */, \
        .name = u"DlgTrade", .dialogFlags = GM_DLG_PLAIN, .pref = PREF_WINDOW_TRADE) \
    ROW(VENDOR, VendorProc, .name = u"Vendor") \
    ROW(FACTION_VENDOR, VendorProc, .name = u"NPCInteract", .dialogFlags = GM_DLG_PLAIN) \
    ROW(VOTE, VoteProc /* const VoteOpened * */, \
        .name = u"Vote", .dialogFlags = 0, .styles = GM_STYLE_MODAL)
// clang-format on

enum GmWindow : u32 {
#define ROW(NAME, ...) GM_WINDOW_##NAME,
    GAME_WINDOWS(ROW)
#undef ROW
    GM_WINDOW_COUNT,
};
#define ROW(NAME, PROC, ...) void PROC(const FrameMsg & msg);
GAME_WINDOWS(ROW)
#undef ROW

const GmWindowRow & GmWindowGetRow(GmWindow window);

constexpr u32 GM_MAX_COMMANDERS = 7;    // heroes that can have a commander window
constexpr u32 GM_TEMPLATE_WINDOWS = 7;  // the first is GM_WINDOW_TEMPLATE_CODE_EQUIPMENT

// Brings an open window to the front, or recreates it if there is a param. Returns FRAME_NONE if the window closed
// itself during creation.
FrameId GmViewOpenWindow(FrameId view, GmWindow window, FrameParam param = nullptr);
void GmViewCloseWindow(FrameId view, GmWindow window);
void GmViewToggleWindow(FrameId view, GmWindow window, FrameParam param = nullptr);
FrameId GmViewGetWindow(FrameId view, GmWindow window);  // FRAME_NONE: not open

// --- Calls from the view, and notifications to it ---------------------------------------------------

struct GmSetAgent {  // message to effect displays and to the windows COMMANDER1 to COMMANDER7
    static constexpr u32 ID = 70;
    u32 agent;
};
void GmSkillBarSetAgent(FrameId bar, u32 agent);
void GmWeaponBarSelect(FrameId bar, u32 set);  // 0 to 3
void GmWeaponBarCycle(FrameId bar, bool isForward);
void GmCreditsShow(FrameId credits, u32 chapter);
void GmBookShow(FrameId window, u32 item, u32 sound);
void GmScoreSummaryShow(FrameId window, const ScoreSummary & summary);
void GmWorldMapEnableMouse(FrameId map, bool isEnabled);
void GmTournamentShow(FrameId window, u32 tournament);
u32 GmPetCommanderGetPet(FrameId window);
struct GmUnlock {
    enum Kind : u32 {
        ITEM,
        HERO,
        SKILL,
        MISSION
    };
    Kind kind;
    u32 id;  // of the unlocked item, hero, skill or account feature
};

// Items.
struct GmUpgrade {
    u32 item;
    u32 component;       // the new upgrade
    u32 currentUpgrade;  // the upgrade that it replaces
    u32 kind;
};
struct GmSalvage {
    u32 item;
    u32 components[3];
    u32 originalItem;  // the item when the salvage began
    u32 tool;          // the salvage kit
};
struct GmSplit {
    u32 item;  // 0: gold
    const CodedChar * title;
    const CodedChar * button;
};
struct SplitDone {  // notification: the player has entered an amount, and the dialog closes
    u32 amount;
    u32 item = 0;
};
struct GmSplitTarget {  // destination of the separated items; the dialog only stores it
    u32 bag = 0;
    u32 slot = 0;
};
void GmSplitSetTarget(FrameId dialog, const GmSplitTarget & target);
GmSplitTarget GmSplitGetTarget(FrameId dialog);
// Either the inventory or the window ALL_BAGS shows the bags, never both.
void GmInventoryAllBagsOpened(FrameId inventory);
void GmInventoryAllBagsClosed(FrameId inventory);
void GmInventoryOpenBag(FrameId inventory, u32 bag);

// Notifications from the inventory.
struct GmInventoryBagRequested {};  // the player opens a bag in the inventory
struct IsAllBagsWindowOpen {        // query
    bool isOpen = false;
};
struct WeaponSetsRequested {};
struct PvpItemsRequested {};

// Trade and merchants.
void GmTradeShow(FrameId trade);  // accepts a trade request, as the button "View" does
bool GmTradeIsBusy(FrameId trade);
PlayerId GmTradeGetPartner(FrameId trade);
struct GmTradeBegan {};  // notification from the trade window
struct GmTradeEnded {};  // event
void GmVendorAddService(FrameId vendor, const ServiceOffer & offer);

// Parties.
struct GmMissionChosen {  // notification from the mission selection
    u32 map;
    u32 foe;
};
void GmPartyStartMission(FrameId window, const GmMissionChosen & mission);
void GmPartyShowObservedParty(FrameId window, u32 party);
void GmPartySetMissionsOpen(FrameId window, bool isOpen);  // the mission selection has opened or closed
struct GmPartyWindowRequest {  // notification from a party window: an observer opens another one
    Rect2f beside;             // the clicked button, relative to the notifying window
    u32 party;
};

struct GmMapFlagDropped {  // notification from the map
    Coord2f position;      // in the world
};
