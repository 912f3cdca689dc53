// uievents.h - events between windows. Events of the game's state are declared by its topics.
//
// Queries are events, too: the window that knows the answer writes it into the struct, whose initial value is the
// answer if no such window exists.
#pragma once
#include "qv/state/topictypes.h"

// --- changes of the screen

struct PlayStateChanged {
    bool isPlaying;
    u32 reserved = 0;
};
struct LeaveRequested {  // by the player
    bool toCharSelect;
};
struct PlayEnded {};  // the player has left the world, or canceled the travel to it
struct CharSelectEntered {};
struct LoginScreenEntered {};
struct EnterWithLogin {};
struct UiStateQuery {
    u32 state = 10;
};
struct TravelAborted {};
struct TravelToPvpCreation {};
struct TravelToGuildHall {
    u8 key[16];
};
struct TravelToOwnMap {};
struct TravelFromGuildHall {};
struct TravelToDistrict {
    u32 map, territory, language, district;
};
struct QuitRequest {};
struct OptionsOpen {};
struct PromotionQuery {
    u32 flags = 0;
};
struct AccountNoticeSet {
    u32 noticeId;
};
struct AccountNoticeQuery {
    u32 noticeId = 0;
};

// --- the world and its agents

constexpr u32 SELECT_DOUBLE_CLICK = 0x1;  // only together with SELECT_BY_CLICK
constexpr u32 SELECT_BY_CLICK = 0x2;
constexpr u32 SELECT_NO_INTERACTION = 0x4;
struct AgentSelect {
    u32 flags, agent;
};
struct PlayerSelect {
    u32 flags;
    PlayerId player;
};
struct HoverPin {
    u32 agent = 0;        // 0: none any more
    Coord2f cursor = {};  // on the screen
};
struct CameraQuery {
    Coord3f eye;
    Coord3f target;
    f32 fov = 0;
};
struct BubbleShow {
    u32 agent;
    const CodedChar * text;
    u32 displayMs;
    bool isPlayer;
};
struct BubbleClear {
    u32 agent;
};
struct ExamineTarget {};
struct ExamineToggle {};

// --- chat, notices, help

struct WhisperStart {
    const char16_t * name;
};
struct ChatInsert {
    const char16_t * text;
};
struct ChatFilterChanged {};  // PrefGetChatFilter returns the new one
struct NotifyText {
    const CodedChar * text;
};
struct HintDisplayed {
    u32 hintKind;  // 6 to 13: slots of the skill bar
};
struct HelpOpen {};
struct RecentMissionsChanged {};
struct RecentSkillsChanged {};
struct CreditsOpen {};

// --- heroes and pets

struct AgentSelectionChanged {};  // hero or player whose data several windows show
struct HeroCommanderOpen {
    u32 hero;
};
struct HeroCommanderClose {
    u32 hero;
};
struct HeroCommanderToggle {
    u32 hero;
};
struct CommanderOpened {
    u32 agent;
};
struct CommanderClosed {
    u32 agent;
};
struct CommanderRenumbered {
    u32 agent;
};
struct CommanderOpenQuery {
    u32 agent;
    bool isOpen = false;
};
struct PetCommanderOpen {
    u32 pet;
};
struct PetCommanderClose {
    u32 pet;
};
struct PetCommanderToggle {
    u32 pet;
};
struct PetCommanderOpened {
    u32 pet;
};
struct PetCommanderClosed {
    u32 pet;
};
struct PetCommanderOpenQuery {
    u32 pet;
    bool isOpen = false;
};
struct PetNumberQuery {
    u32 pet;
    u32 number = 0;
};
struct StylistOpen {};

// --- party, matches

struct PartyLeaveRequest {};
struct PartySearchToggle {};
struct PartySearchOpened {};
struct PartySearchClosed {};
struct BattleChosen {
    u32 battle;
};
struct BattleGuideShow {
    bool isShown;
};
struct TournamentOpen {
    u32 tournament;
};
struct TournamentToggle {};
struct TournamentWindowChanged {
    bool isOpen;
};
struct TournamentOpenQuery {
    bool isOpen = false;
};

// --- skills and templates

struct DeckBuilderToggle {
    u32 agent;
};
struct DeckBuilderAgentChanged {
    u32 agent;  // 0: the deck builder closes
};
struct DeckBuilderQuery {
    u32 agent = 0;
};
struct SealedDeckChosen {
    u32 seed, count, allowsChapter[5];
    bool showsAll;
};
struct SkillGroupExpanded {
    u32 agent, kind, sort, group;
    bool isExpanded;
};
struct TemplateLoad {
    u32 type, agent;  // type, also below: 0 skills, 1 equipment
};
struct TemplateSave {
    u32 type, agent;
    const void * build;
};
struct TemplateManage {
    u32 type;
};
struct TemplateCode {
    u32 agent, type;
    const char16_t * code;
    const char16_t * name;  // may be null
};
struct TemplateClose {
    u32 dialog;  // 0 to 6
};
struct IsTemplateOpen {
    u32 dialog;
    bool isOpen = false;
};

// --- items

struct InventoryAgentQuery {
    u32 agent = 0;
};
struct ItemEquip {
    u32 item, agent;
};
struct ItemMove {
    u32 item, bag, slot;
    bool promptsAmount;
};
struct DyeOpen {
    u32 dye, item;
};
struct TradeStart {
    u32 agent;
};
