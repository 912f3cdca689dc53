// gameevents.h - what the game's state tells its windows, and what windows tell each other.
//
// An event is broadcast to every frame that listens to it; its struct travels by pointer, whatever it holds:
//
//     FrameBroadcast(GoldChanged{inventory, gold});      // the state, after it has changed
//     Listen<GoldChanged>(&CInvDropGold::Refresh);       // a window
//
// An event says that something has changed. Listeners ask the state for the rest, and may call it, close windows and
// broadcast in turn: the sender holds no pointer into a container across an event. What a thing's removal points to
// can still be read while its event runs. Questions are events too: who knows the answer writes it into the struct,
// whose own values say what holds when nobody does.
//
// One line an event; what belongs together stands together. Agents, players, items, skills and the like are named by
// their numbers, 0 is none. Records that are only declared here belong to the topics that send them.
#pragma once
#include "engine/frame/framemsg.h"

enum class CodedChar : char16_t;  // engine/text/text.h
enum ChatChannel : u32;           // qv/comm/comm.h

struct MapPoint {  // on the ground; infinite x and y: none
    f32 x;
    f32 y;
    u32 plane;
};

struct AccountName;
struct AttribRecord;
struct BuffSource;
struct BuffTarget;
struct CharSummary;
struct FriendRecord;
struct GuildInvitation;
struct GuildMember;
struct GuildRecord;
struct GuildTabard;
struct HeroData;
struct HeroEntry;
struct HeroOffer;
struct InterfaceLayout;
struct MissionChoice;
struct PartyHenchman;
struct PartyHero;
struct PartyListing;
struct PartyPlayer;
struct RewardLine;
struct ScoreDisplay;
struct ScoreSummary;
struct ServiceOffer;
struct SkillList;

// clang-format off
// --- the account: acctcli, acctclitemplate

struct AccountFeatureChanged { u32 feature; };
struct TemplateAdded         { u32 templateId; };
struct TemplateRemoved       { u32 templateId; };
struct TemplatesReady        { u32 type; };
struct TemplateChanged       { u32 templateId; };
struct AccountChanged        {};  // its chapters, or what it may do

// --- agents as they are seen: agent views; AgentSpoke comes from chclidialog

struct AgentViewCreated    { u32 agent; };
struct AgentViewDestroyed  { u32 agent; };
struct AgentFlagsChanged   { u32 agent, flags, changed; };  // those of 0x80008892 alone
struct AgentComboChanged   { u32 agent, state; };           // 0 to 3
struct PlayerHurt          { u32 amount, skill; };
struct AgentSpoke          { u32 agent; const CodedChar * speaker, * text; u32 ms; bool isMinor; };
struct FloatText           { u32 agent, kind; const CodedChar * text; u32 color, style, variant; };
struct FloatTextClear      { u32 agent; };
struct FloatNumber {
    u32               agent;
    u32               kind;
    const CodedChar * caption;
    u32               style;  // of the caption
    u32               skill;
    u32               extra;  // 1 the skill's icon, 2 the caption
    u32               source;  // the agent that caused it
    i32               number;
};
struct FloatNumberClear    { u32 agent; };
struct FloatModelText      { u32 agent; const CodedChar * text; u32 color, kind, style; };
struct FloatModelTextClear { u32 agent; };
struct ControlTaken        {};  // the player's character is there: the game view is made
struct AgentValueChanged   { u32 agent, value; };
struct AnimMonitorAdd      { u32 agent; const CodedChar * name = nullptr; const char16_t * sequence = u"", * animation = u""; };
struct AnimMonitorRemove   { u32 agent; };
struct BubbleShow          { u32 agent; const CodedChar * text; u32 ms; bool isPlayer; };
struct BubbleClear         { u32 agent; };

struct NamePlate {  // what a plate shows
    u32               agent;
    bool              isShown;  // also when nothing singles the agent out
    const CodedChar * text;
    i32               depth;  // -4 selected, -5 marked, -6 others
    u32               color;
    u32               extra;
    bool              isTarget;  // then it has a second line
    const CodedChar * text2;
    u32               color2;
    u32               extra2;
};
struct NamePlateCreate        { NamePlate plate; };
struct NamePlateRemove        { u32 agent; };
struct NamePlateChange        { NamePlate plate; };
struct NamePlateUpdate        { NamePlate plate; };  // sent to the one plate, never broadcast
struct AgentProfessionsShown  { u32 agent, primary, secondary; };
struct AgentNameChanged       { u32 agent; };
struct ScreenFlash            { u32 color; bool isOn; };
struct TargetChanged {
    u32  target;  // the manual one, else the automatic one
    bool hasChanged;
    u32  automatic;
    bool hasAutomaticChanged;
    u32  manual;
    bool hasManualChanged;
};
struct PlayerControlled       { u32 player; };  // from chcli
struct FocusChanged           { u32 agent; };   // whom the camera follows
struct SkillCanceled          { u32 agent, skill; };  // from chcli, as is SkillUsed
struct SkillExecuted          { u32 agent, skill; };
struct SkillUsed              { u32 agent, skill; };  // without an activation
struct SkillInterrupted       { u32 agent, skill; };
struct SkillActivating        { u32 agent, skill; f32 impactSeconds, seconds; };

// --- characters: chcli and the topics of src/qv/char

struct Announcement           { const CodedChar * text; };  // chclireward
struct TitleLabelShow {
     // msclistatus
    const CodedChar * title;
    const CodedChar * subtitle;
    bool              hasSubtitle;
    f32               seconds;
    u32               color;
};
struct AccountNameCreated     { const AccountName * name; };  // these three: chcliservice
struct AccountNameChanged     { const AccountName * name; };
struct AccountNameValues      { const AccountName * name; };
struct AttribRemoved          { u32 agent, attrib; };  // these four: chcliattrib
struct AttribPointsChanged    { u32 agent, available; };
struct AttribTotalChanged     { u32 agent, total; };
struct AttribChanged          { u32 agent; const AttribRecord * attrib; };
struct BundleTaken            { u32 agent; };
struct BundlePutDown          { u32 agent; };
struct PostEffect             { u32 effect; f32 amount; };  // msclistatus
struct PartyModesChanged      {};                          // chcliprogress
struct HenchmanOffered        { u32 agent; };               // pyclisearch
struct HenchmanWithdrawn      { u32 agent; };
struct HeroActivated          { const HeroEntry * hero; };  // from here to 0x03F: chclihero
struct HeroJoined             { const HeroData * hero; };
struct HeroModeChanged        { u32 hero, agent, mode; };
struct HeroDeactivated        { u32 hero, agent; };
struct HeroDisabled           { u32 hero; };
struct HeroEnabled            { u32 hero; };
struct HeroLookChanged        { u32 hero, agent; };
struct HeroTargetLocked       { u32 hero, agent, target; };
struct StorageOpened          { u32 agent; bool hasMaterials, hasMorePages; };  // itclistorage
struct TournamentOpened       { u32 agent, tournament; };                 // msclitourn
struct FeatBoardOpened        { u32 agent, board; };                      // msclifeat
struct StylistOpened          {};
struct MercenariesOpened      {};
struct NoticeWanted           {};  // mscli
struct CounterChanged         { u32 agent, value; };    // chclibuff
struct MoraleChanged          { u32 agent, percent; };  // 100: neutral
struct PlayerPartyChanged     { u32 player; };          // the party that others see him in
struct PetAgentChanged        { u32 agent; };           // these four and 0x0AB: chclihero
struct PetRemoved             { u32 pet; };
struct PetModeChanged         { u32 pet, mode; };
struct PetTargetLocked        { u32 pet, target; };
struct SecondariesChanged     { u32 agent, professions; };  // a bit each; goes with the next one
struct ProfessionsChanged     { u32 agent, primary, secondary; };
struct PlayerStopped          {};  // chclimove: not by his own wish
struct PlayReset              { bool isPlaying; u32 value; };  // the screens before the game
struct SkillLearned           { u32 skill, copy; };  // these three, 0x05F and 0x060: chclilearn
struct SkillCaptureOffered {
    u32         bossCount;
    const u32 * bosses;  // agents
    u32         skillCount;
    const u32 * skills;
};
struct SkillCaptureEnded      {};
struct BuffAdded              { u32 agent; const BuffTarget * buff; };  // these three: chclibuff
struct BuffRenewed            { u32 buff, level; f32 seconds; };
struct BuffRemoved            { u32 buff; };
struct AdrenalineGained       { u32 agent; f32 amount; };  // from here to 0x05E: chcliskill
struct AdrenalineChanged      { u32 agent; };
struct SkillSlotDisabled      { u32 agent, slot; bool isDisabled; };
struct SkillPending           { u32 agent, skill, copy; bool isPending; };
struct SkillCasting           { u32 agent, skill, copy; bool isCasting; };
struct SkillRecharging        { u32 agent, skill, copy; f32 seconds, total; };  // infinite: disabled
struct SkillBarChanged        { u32 agent; };
struct SkillsReplaced         {};
struct SkillForgotten         { u32 skill, copy; };
struct SealedDeckChanged      { u32 seed; };
struct UpkeepStarted          { u32 agent; const BuffSource * buff; };
struct UpkeepEnded            { u32 agent, buff; };
struct TitleShownChanged      { u32 player, tier; };  // chclititle
struct TitleChanged           { u32 title; };
struct StatChanged            { u32 stat; };  // these five: chclistat
struct FactionMaxAChanged     {};
struct FactionMaxBChanged     {};
struct FactionMaxCChanged     {};
struct FactionMaxDChanged     {};
struct DisplayFlagsChanged    { u32 changed, flags; };  // chclidisplay
struct ObjectiveCountChanged  { u32 done, left; };      // chclibuff
struct VoteOpened             { bool mayReport; const char16_t * player; };

// --- the camera

struct CameraAsk              { Coord3f eye; Coord3f target; f32 fov = 0; };  // a question
struct MarkerFocused          { u32 marker; MapPoint point; u32 color; };     // of observers alone
struct CameraShake            { f32 magnitude, seconds; };  // these two and 0x073: msclistatus
struct CameraShakeSmooth      { f32 magnitude, period, seconds; };
struct CameraShakeAtAgent     { f32 magnitude, seconds; u32 agent; };
struct CameraShakeAtPoint     { f32 magnitude, seconds; Coord2f point; };

// --- scenes: cicli

struct SceneSkipVotes         { u32 count, total; };
struct SceneBegan             {};
struct SceneText              { const CodedChar * text; u32 ms; };
struct SceneTitle             { const CodedChar * title, * subtitle; u32 ms; };
struct SceneBars              { bool isOn; };
struct SceneEnded             {};
struct SceneSkipAsked         {};  // by this player
struct SceneFadeIn            { f32 seconds; };
struct SceneFadeOut           { f32 seconds; u32 color, material; };

// --- chat: comm, chat. What players wrote, their names too, is plain text; whoever shows it makes it a parameter.

struct ChatNamesChanged       { const char16_t * names; u32 chars; };  // one behind the other
struct ChatNotice             { ChatChannel channel; const CodedChar * text; };
struct ChatAgentLine {
    ChatChannel       channel;
    const CodedChar * text;
    const CodedChar * sender;
    u32               agent;
    bool              hasNoBubble;
};
struct ChatNamedLine          { ChatChannel channel; const char16_t * text, * name, * suffix; };
struct ChatPlayerLine         { ChatChannel channel; const char16_t * text; u32 player; };

// --- friends and other lists

struct FeatListReady          { u32 board, list; };  // msclifeat
struct FriendAdded            { const FriendRecord * friendRecord; };
struct FriendFailed           { u32 error; };
struct FriendRemoved          { u32 friendId; };
struct FriendRenamed          { const char16_t * name; u32 error; };
struct FriendChanged          { const FriendRecord * friendRecord; u32 formerCategory, formerStatus; };

// --- the instance: mscli, msclistatus, msclicreate, chclimap

struct PlayerFlagsChanged     {};  // what the player may do here
struct PlayerDied             {};  // these two: agent views
struct PlayerRose             {};
struct LeaveNotice            {};
struct ExploredChanged        {};
struct MarkerChanged          { u32 marker; };  // or removed
struct WhisperStart           { const char16_t * name; };  // a window asks for it
struct ClockRemoved           {};
struct ClockSet               { bool isFramed, isTextOnly; const CodedChar * text; };
struct CreationReady          {};
struct CharCreated {
    u8               key[16];
    const char16_t * name;
    u32              map;  // the first one
    u32              summaryBytes;
    const u8 *       summary;  // as chsummary reads it
};
struct CreationRefused        { u32 error; };
struct MapLoad {  // the map's files are there
    u32     file;
    u32     map;
    u32     kind;  // 0 outpost, 1 game map
    Coord2f spawn;
    f32     facing;
    u32     connectFlags;
    bool    isLoaded = false;  // the answer
};
struct CreditsShow            { u32 chapter; };  // chclidialog
struct SummaryWanted          { u32 map, value; };
struct QueueItemShown         { bool isShown; };  // of a queue of notices
struct LeaveAsked             { bool isLeaving, toCharSelect; };  // both false: he stays after all
struct MinimapDrawn           { u32 agent, path, count; const Coord2i * knots; };
struct MinimapPinged          { i32 x, y; u32 color; };
struct HeroFlagMoved          { u32 agent; MapPoint point; };
struct PartyFlagMoved         { MapPoint point; };
struct NotifyText             { const CodedChar * text; };
struct DialogButtonAdded      { u32 kind; const CodedChar * text; u32 answer, extra; };  // chclidialog
struct SkillPlaceOffered      { u32 skill, agent; bool isOwned; };  // chclilearn
struct DialogOpened           { u32 agent; const CodedChar * text; bool isGadget = false; };  // chclidialog; no text: closed
struct InstanceMessage        { const CodedChar * text; };
struct PetChanged             { u32 pet; };
struct ProgressAdded          { u32 entry; };
struct ProgressRemoved        { u32 entry; };
struct ProgressChanged        { u32 entry; };
struct ScoreDisplayChanged    { u32 display; const ScoreDisplay * record; };
struct ScoreDisplayRemoved    { u32 display; };

constexpr u32 SELECT_DOUBLE_CLICK = 0x1;  // with the next one
constexpr u32 SELECT_BY_CLICK = 0x2;
constexpr u32 SELECT_NO_ACTION = 0x4;
struct AgentSelect            { u32 flags, agent; };
struct PlayerSelect           { u32 flags, player; };

// --- merchants: chclivendor, chcliservice

struct ServiceOffered         { const ServiceOffer * offer; };
struct ServiceRefused         { u32 service, error; };
struct ServiceHeroes          { u32 service, count; const HeroOffer * heroes; };
struct ServiceItems           { u32 service, count; const u32 * items; };
struct ServiceGoods           { u32 service, count; const u32 * items, * prices; };
struct ServiceSkills {
    u32         service;
    u32         unlockedCount;
    const u32 * unlocked;
    u32         lockedCount;
    const u32 * locked;
};
struct ServiceDone            { u32 service; };
struct ServiceItemReplaced    { u32 service, item, newItem; };
struct ServiceQuote           { u32 item, price; };

// --- what the account has unlocked: acctcliunlock

struct HeroUnlocked           { u32 hero; };
struct ItemUnlocked           { u32 unlock; };
struct MissionUnlocked        { u32 feature; bool isNew; };
struct SkillUnlocked          { u32 skill; };
struct SkillUnlocksReplaced   {};
struct DistrictChanged        { u32 district; };  // mscli
struct UnlocksReplaced        {};

// --- guilds: gldcli, gldclitown

struct AllyChanged            { const GuildRecord * guild; };  // or added
struct AllyRemoved            { u32 guild; };
struct AlliesCleared          {};
struct GuildKnown             { const char16_t * name, * tag; const GuildTabard * tabard; };  // the player's own
struct GuildCleared           {};
struct TownControlChanged     {};
struct GuildReplaced          {};
struct GuildRankChanged       { u32 rank; };
struct GuildTabardChanged     { u32 guild; };
struct GuildDataChanged       { u32 guild; };
struct GuildRatingChanged     {};
struct GuildHistoryAdded      { u64 time; const CodedChar * text; };
struct GuildFactionChanged    { u32 faction, amount; };
struct GuildInvited           { const GuildInvitation * invitation; };
struct GuildInviteGone        { u32 index; };
struct GuildStatusChanged     { u32 guild, status; };
struct GuildMemberAdded       { const GuildMember * member; };
struct GuildMemberRemoved     { u32 member; };
struct GuildMemberChanged     { const GuildMember * member; u32 formerStatus; };
struct GuildHallChanged       {};
struct GuildMotdChanged       { const char16_t * text, * author; };
struct GuildValueAChanged     {};
struct GuildValueBChanged     {};
struct GuildAnswered          { u32 transaction, result; };
struct GuildNameChanged       {};

struct HintShow               { u32 hint; const CodedChar * text; u32 image, ms, kind; };  // these two: msclistatus
struct HintClear              { u32 hint; };

// --- items: itcliinv, itclistorage, itcliset, itclibook, itcli, itclipvp, itclitool

struct BagPlaced              { u32 inventory, bag, item; };  // bag: a slot for bags
struct BagReplaced            { u32 inventory, bag; };
struct BagsSwapped            { u32 inventory, bag, otherBag; };
struct BagRemoved             { u32 inventory, bag; };
struct BagResized             { u32 inventory, bag, size; };
struct BagsChanged            { u32 inventory; };
struct WeaponSetTaken         { u32 inventory, set; };
struct WeaponSetRefused       { u32 inventory, set; };
struct WeaponSetChanged       { u32 inventory, set; };
struct GoldChanged            { u32 inventory, gold; };
struct StorageGoldChanged     { u32 inventory, gold; };
struct ItemPlaced             { u32 inventory, item, bag, slot; };
struct ItemEquipped           { u32 inventory, item, slot; bool isWorn; };
struct ItemRemoved            { u32 inventory, item, bag, slot; };
struct ItemUnequipped         { u32 inventory, item, slot; };
struct BookClosed             { u32 sound; };  // a file, or 0
struct BookOpened             { u32 item, sound; };
struct ItemPickedUp           { u32 item; };  // agent views
struct ItemRefreshed          { u32 item; };
struct ItemGiven              { u32 item; };  // it is in its place already
struct ItemTaken              { u32 item; };
struct PvpItemsReady          { u32 inventory; };
struct PvpUnlocksReady        {};  // acctcliunlock
struct SalvageOffered         { u32 item, components[3]; };
struct SalvageEnded           {};
struct SalvageAccepted        {};
struct SalvageAcceptedWhole   {};
struct SalvageRemember        { u32 item, tool; };  // from a window; 0, 0 forgets it
struct TomeOffered            { u32 item, profession; bool isElite; };  // chclilearn
struct TradeItemAdded         { u32 item; };  // to the player's offer; trdcli
struct TradeItemRemoved       { u32 item; };
struct ItemChanged            { u32 item; };
struct ItemLookChanged        { u32 item; };
struct UpgradeStarted         { u32 presentUpgrade; };
struct UpgradeReady           {};
struct UpgradeEnded           {};

// --- matches that others play: mscliobserve

struct ObserveAnswered        { u32 error; };
struct ObserveTeamsChanged    { u32 count; const u32 * teams; };
struct ObserveListChanged     {};

// --- travel: mscli; the order of these is told in mission/mscli.h

struct GameLeft               { u32 code; };  // the connection has ended; 0: by us
struct TravelBegan            { u32 map; bool showsScene, isTracked; };
struct TravelFailed           { u32 code, values[6]; const CodedChar * text; };
struct SkillIconsWanted       { u32 count; const u32 * files; };  // chcliskill

// --- parties: pycli, pyclisearch. Party 0 is the player's own.

struct PartySet               { u32 party, leader; };
struct CalledTargetChanged    { u32 player, target; };
struct BattlesChanged         {};  // also registrations for tournaments
struct PartyLocked            { bool isLocked; };
struct PartyRefused           { u32 code; const CodedChar * text; };
struct PartyModeChanged       { u32 mode; };
struct HenchmanAdded          { u32 party; const PartyHenchman * henchman; };
struct HenchmanRemoved        { u32 party, agent; };
struct HenchmenCleared        { u32 party; };
struct PartyHeroAdded         { u32 party; const PartyHero * hero; };
struct PartyHeroRemoved       { u32 party, agent, owner, hero; };
struct PartyInvited           { u32 party; };
struct PartyInviteSent        { u32 party; };
struct PartyLeaderChanged     {};
struct PartyPlayerAdded       { u32 party; const PartyPlayer * player; };
struct PartyPlayerPresent     { u32 party; const PartyPlayer * player; };
struct PartyPlayerAbsent      { u32 party; const PartyPlayer * player; };
struct PartyPlayerRemoved     { u32 party, player; };
struct PartyPlayerReady       { u32 party; const PartyPlayer * player; };  // or no longer
struct PartyMembersLocked     { bool isLocked; };
struct ObservedPartiesReady   {};
struct RedirectNotice         { const CodedChar * text; bool hasStart; u32 seconds; };  // no text: over
struct MissionsOffered        { const MissionChoice * missions; };  // to enter
struct RedirectOffered        {};
struct PartyWaits             { bool isWaiting; };  // for the server: its window hides
struct PartyInviteGone        { u32 party, kind; };  // 0 and 2 came in, 1 and 3 went out
struct PartyOthersChanged     { u32 party; };
struct ListingAdded           { const PartyListing * listing; };
struct OwnListingChanged      { u32 listing; };
struct ListingRemoved         { u32 listing; };
struct ListingChanged         { const PartyListing * listing; u32 changed; };
struct ListingAskedUs         { u32 listing; };
struct ListingAsksCleared     { u32 listing; };
struct ListingWeAsked         { u32 listing; };
struct FormationRefused       { u32 code, reason; const CodedChar * text; };
struct TeamAgentAdded         { u32 party, agent; };
struct TeamAgentRemoved       { u32 party, agent; };
struct TournamentWait {  // without a text: it is over
     // msclistatus
    const CodedChar * text;
    u32               flags;  // 1 alert and formation, 2 start, 4 the tournament's window: its buttons
    u32               tournament;
    u32               seconds;
};
struct PartyMessage           { const CodedChar * text; };

// --- settings and screens; PrefMsg... of qv/pref/prapi.h stand between them

struct ChatFilterChanged      {};  // ask PrefGetChatFilter
struct LoginWaits             {};  // these two: the scene before the game
struct LoginWaitsNoMore       {};

// --- hints of the server: msclistatus; its notices: chclidialog

struct HintPopup              { const CodedChar * text; u32 image; u32 ms; };
struct HintCenter             { HintPopup popup; };
struct HintCorner             { HintPopup popup; };
struct HintCornerQuiet        { HintPopup popup; };
struct NoticeAdded            { const CodedChar * text; bool isTitle, replacesOthers; };
struct NoticesCleared         {};

// --- quests and rewards: chcliquest, chclireward

struct QuestMarker            { u32 quest; MapPoint point; u32 map, flags; };
struct QuestAdded             { QuestMarker marker; };  // or changed
struct QuestDetailChanged     { u32 quest; };
struct QuestCleared           {};  // none is active
struct QuestMarkerChanged     { QuestMarker marker; };  // of the active one
struct QuestRemoved           { u32 quest; };
struct QuestActivated         { QuestMarker marker; };
struct QuestMarkerSet         { QuestMarker marker; };

struct Reward                 { const CodedChar * notes; u32 count; const RewardLine * lines; };
struct RewardEarned           { Reward reward; };
struct RewardEarnedLogged     { Reward reward; };  // also written to chat, as are those that follow
struct MissionMedal           { Reward reward; u32 medal; };  // 1 to 3
struct MissionDone            { Reward reward; u32 held, gained; };  // 1 primary, 2 secondary aim
struct ProgressReward         { Reward reward; };
struct ObjectiveAdded         { u32 objective; const CodedChar * text; u32 flags; };
struct ObjectiveDone          { u32 objective; };
struct ObjectiveChanged       { u32 objective; };

// --- scores and tournaments: mscliscore, msclitourn

struct ScoreSummaryShow       { const ScoreSummary * summary; };
struct ScoreTeamsChanged      {};
struct ScoreSampled           { u32 samples; };
struct TournamentChanged      {};
struct TournamentPartiesReady { u32 tournament, instance; };

// --- trade: trdcli

struct TradeEnded             {};
struct TradePartnerSubmitted  {};
struct TradeDone              {};  // both offers can still be read
struct TradeAsked             { u32 prompt, player; };
struct TradeStarted           {};
struct TradePartnerChanges    {};
struct TradeLocked            {};
struct TradePartnerCount      { u32 count; };
struct TradeRefused           {};
struct TradeAnswered          {};

// --- between windows

struct IsCreationCanceled     { bool answer = false; };
struct IsCreationPending      { bool answer = false; };
struct InterfaceLayoutAsk     { const InterfaceLayout * layout = nullptr; };
struct TournamentToggle       {};
struct CreditsOpen            {};
struct QuitAsk                {};
struct OptionsOpen            {};
struct DistrictCountsReady    { u32 map, territory; };
struct EnterWithLogin         {};
struct UiStateAsk             { u32 state = 10; };
struct TravelEnded            {};  // it was canceled
struct ItemIconChanged        { u32 item; };
struct TravelToPvpCreation    {};
struct TravelToGuildHall      { u8 key[16]; };
struct TravelToOwnMap         {};
struct TravelFromGuildHall    {};
struct TravelToDistrict       { u32 map, territory, language, district; };
struct PageRefused            { const char * url; };  // of UiOpenPage, as the next one
struct PageOpened             { const char * url; };
struct AccountNoticeSet       { u32 value; };
struct PromotionAsk           { u32 flags = 0; };
struct AccountNoticeAsk       { u32 value = 0; };
struct CommanderClosed        { u32 agent; };
struct IsCommanderOpen        { u32 agent; bool answer = false; };
struct CommanderOpened        { u32 agent; };
struct CommanderRenumbered    { u32 agent; };
struct HoverPin               { u32 agent; };  // 0: no longer
struct IsTournamentOpen       { bool answer = false; };
struct TournamentOpen         { u32 tournament; };
struct TournamentWindowIs     { bool isOpen; };
struct ChatInsert             { const char16_t * text; };
struct DeckBuilderShows       { u32 agent; };  // 0: it closes
struct DeckBuilderAsk         { u32 agent = 0; };
struct DeckBuilderToggle      { u32 agent; };
struct SealedDeckChosen       { u32 seed, count, choices[5]; bool showsAll; };
struct DyeOpen                { u32 dye, item; };
struct ExamineTarget          {};  // these two: game masters
struct ExamineToggle          {};
struct StylistOpen            {};
struct RecentMissionsChanged  {};
struct RecentSkillsChanged    {};
struct HelpOpen               {};
struct HeroCommanderClose     { u32 hero; };
struct HeroCommanderOpen      { u32 hero; };
struct HeroCommanderToggle    { u32 hero; };
struct HintPointsAt           { u32 kind; };  // 6 to 13: the slots of the skill bar
struct IsActionSuppressed     { bool answer = false; };  // the player holds the key for that
struct InventoryAgentAsk      { u32 agent = 0; };
struct ItemEquip              { u32 item, agent; };
struct ItemMove               { u32 item, bag, slot; bool asksHowMany; };
struct PartyLeaveAsk          {};
struct TradeAsk               { u32 agent; };
struct ItemUpgrade            { u32 kind, component, item; };
struct BattleChosen           { u32 battle; };
struct BattleGuideShow        { bool isShown; };
struct PetNumberAsk           { u32 pet; u32 number = 0; };
struct PartySearchClosed      {};
struct PartySearchRefresh     {};
struct PartySearchOpened      {};
struct PartySearchToggle      {};
struct PetCommanderClose      { u32 pet; };
struct PetCommanderClosed     { u32 pet; };
struct IsPetCommanderOpen     { u32 pet; bool answer = false; };
struct PetCommanderOpen       { u32 pet; };
struct PetCommanderOpened     { u32 pet; };
struct PetCommanderToggle     { u32 pet; };
struct AgentChoiceChanged     {};  // the character that several windows show
struct SkillGroupExpanded     { u32 agent, kind, sort, group; bool isExpanded; };
struct TemplateClose          { u32 dialog; };  // 0 to 6
struct IsTemplateOpen         { u32 dialog; bool answer = false; };
struct TemplateLoad           { u32 type, agent; };  // 1 equipment, 0 skills
struct TemplateManage         { u32 type; };
struct TemplateSave           { u32 type, agent; const void * build; };
struct TemplateCode           { u32 agent, type; const char16_t * code, * name; };  // name: or null

// clang-format on
