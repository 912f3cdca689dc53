// uievents.h - what windows ask of each other, and tell each other: events that no topic of the game's state sends.
//
// Questions are events too: who knows the answer writes it into the struct, whose own value says what holds when nobody
// does.
#pragma once
#include "qv/state/topictypes.h"

// --- the way between the screens

struct PlayStateChanged {  // by the screens before the game
    bool isPlaying;
    u32 value;
};
struct LeaveRequested {  // the player wants out
    bool toCharSelect;
};
struct PlayEnded {};  // the world has gone, or the way there was called off
struct CharSelectEntered {};
struct LoginScreenEntered {};
struct EnterWithLogin {};
struct UiStateQuery {
    u32 state = 10;
};
struct TravelAborted {};  // it was canceled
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
    u32 value;
};
struct AccountNoticeQuery {
    u32 value = 0;
};

// --- the world and who is in it

constexpr u32 SELECT_DOUBLE_CLICK = 0x1;  // with the next one
constexpr u32 SELECT_BY_CLICK = 0x2;
constexpr u32 SELECT_NO_ACTION = 0x4;
struct AgentSelect {
    u32 flags, agent;
};
struct PlayerSelect {
    u32 flags;
    PlayerId player;
};
struct HoverPin {  // 0: no longer
    u32 agent;
};
struct CameraQuery {  // a question
    Coord3f eye;
    Coord3f target;
    f32 fov = 0;
};
struct BubbleShow {
    u32 agent;
    const CodedChar * text;
    u32 ms;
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
struct ChatFilterChanged {};  // ask PrefGetChatFilter
struct NotifyText {
    const CodedChar * text;
};
struct HintPointsAt {  // 6 to 13: the slots of the skill bar
    u32 kind;
};
struct HelpOpen {};
struct RecentMissionsChanged {};
struct RecentSkillsChanged {};
struct CreditsOpen {};

// --- heroes and pets

struct AgentChoiceChanged {};  // the character that several windows show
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
struct IsCommanderOpen {
    u32 agent;
    bool answer = false;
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
struct IsPetCommanderOpen {
    u32 pet;
    bool answer = false;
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
struct IsTournamentOpen {
    bool answer = false;
};

// --- skills and templates

struct DeckBuilderToggle {
    u32 agent;
};
struct DeckBuilderAgentChanged {  // 0: it closes
    u32 agent;
};
struct DeckBuilderQuery {
    u32 agent = 0;
};
struct SealedDeckChosen {
    u32 seed, count, choices[5];
    bool showsAll;
};
struct SkillGroupExpanded {
    u32 agent, kind, sort, group;
    bool isExpanded;
};
struct TemplateLoad {  // 1 equipment, 0 skills
    u32 type, agent;
};
struct TemplateSave {
    u32 type, agent;
    const void * build;
};
struct TemplateManage {
    u32 type;
};
struct TemplateCode {  // name: or null
    u32 agent, type;
    const char16_t * code;
    const char16_t * name;
};
struct TemplateClose {  // 0 to 6
    u32 dialog;
};
struct IsTemplateOpen {
    u32 dialog;
    bool answer = false;
};

// --- things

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
