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
// One line an event, in the order of their numbers, which also keeps together what belongs together. Agents, players,
// items, skills and the like are named by their numbers, 0 is none. Records that are only declared here belong to
// the topics that send them. Events of preferences stand in qv/pref/prapi.h (0x13E to 0x141), those of single windows
// that send nothing else in the windows' headers (0x083, 0x174, 0x175, 0x17B).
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
#define GAME_EVENT(number) static constexpr u32 ID = FRAME_EVENTS + number

// --- the account: acctcli, acctclitemplate

struct AccountFeatureChanged { GAME_EVENT(0x001); u32 feature; };
struct TemplateAdded         { GAME_EVENT(0x002); u32 templateId; };
struct TemplateRemoved       { GAME_EVENT(0x003); u32 templateId; };
struct TemplatesReady        { GAME_EVENT(0x004); u32 type; };
struct TemplateChanged       { GAME_EVENT(0x005); u32 templateId; };
struct AccountChanged        { GAME_EVENT(0x006); };  // its chapters, or what it may do

// --- agents as they are seen: agent views; AgentSpoke comes from chclidialog

struct AgentViewCreated    { GAME_EVENT(0x007); u32 agent; };
struct AgentViewDestroyed  { GAME_EVENT(0x008); u32 agent; };
struct AgentFlagsChanged   { GAME_EVENT(0x009); u32 agent, flags, changed; };  // those of 0x80008892 alone
struct AgentComboChanged   { GAME_EVENT(0x00A); u32 agent, state; };           // 0 to 3
struct PlayerHurt          { GAME_EVENT(0x00B); u32 amount, skill; };
struct AgentSpoke          { GAME_EVENT(0x00C); u32 agent; const CodedChar * speaker, * text; u32 ms; bool isMinor; };
struct FloatText           { GAME_EVENT(0x00D); u32 agent, kind; const CodedChar * text; u32 color, style, variant; };
struct FloatTextClear      { GAME_EVENT(0x00E); u32 agent; };
struct FloatNumber {
    GAME_EVENT(0x00F);
    u32               agent;
    u32               kind;
    const CodedChar * caption;
    u32               style;  // of the caption
    u32               skill;
    u32               extra;  // 1 the skill's icon, 2 the caption
    u32               source;  // the agent that caused it
    i32               number;
};
struct FloatNumberClear    { GAME_EVENT(0x010); u32 agent; };
struct FloatModelText      { GAME_EVENT(0x011); u32 agent; const CodedChar * text; u32 color, kind, style; };
struct FloatModelTextClear { GAME_EVENT(0x012); u32 agent; };
struct ControlTaken        { GAME_EVENT(0x013); };  // the player's character is there: the game view is made
struct AgentValueChanged   { GAME_EVENT(0x014); u32 agent, value; };
struct AnimMonitorAdd      { GAME_EVENT(0x015); u32 agent; const CodedChar * name = nullptr; const char16_t * sequence = u"", * animation = u""; };
struct AnimMonitorRemove   { GAME_EVENT(0x016); u32 agent; };
struct BubbleShow          { GAME_EVENT(0x017); u32 agent; const CodedChar * text; u32 ms; bool isPlayer; };
struct BubbleClear         { GAME_EVENT(0x018); u32 agent; };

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
struct NamePlateCreate        { GAME_EVENT(0x019); NamePlate plate; };
struct NamePlateRemove        { GAME_EVENT(0x01A); u32 agent; };
struct NamePlateChange        { GAME_EVENT(0x01B); NamePlate plate; };
struct NamePlateUpdate        { GAME_EVENT(0x01C); NamePlate plate; };  // sent to the one plate, never broadcast
struct AgentProfessionsShown  { GAME_EVENT(0x01D); u32 agent, primary, secondary; };
struct AgentNameChanged       { GAME_EVENT(0x01E); u32 agent; };
struct ScreenFlash            { GAME_EVENT(0x01F); u32 color; bool isOn; };
struct TargetChanged {
    GAME_EVENT(0x020);
    u32  target;  // the manual one, else the automatic one
    bool hasChanged;
    u32  automatic;
    bool hasAutomaticChanged;
    u32  manual;
    bool hasManualChanged;
};
struct PlayerControlled       { GAME_EVENT(0x021); u32 player; };  // from chcli
struct FocusChanged           { GAME_EVENT(0x022); u32 agent; };   // whom the camera follows
struct SkillCanceled          { GAME_EVENT(0x023); u32 agent, skill; };  // from chcli, as is SkillUsed
struct SkillExecuted          { GAME_EVENT(0x024); u32 agent, skill; };
struct SkillUsed              { GAME_EVENT(0x025); u32 agent, skill; };  // without an activation
struct SkillInterrupted       { GAME_EVENT(0x026); u32 agent, skill; };
struct SkillActivating        { GAME_EVENT(0x027); u32 agent, skill; f32 impactSeconds, seconds; };

// --- characters: chcli and the topics of src/qv/char

struct Announcement           { GAME_EVENT(0x028); const CodedChar * text; };  // chclireward
struct TitleLabelShow {
    GAME_EVENT(0x029);  // msclistatus
    const CodedChar * title;
    const CodedChar * subtitle;
    bool              hasSubtitle;
    f32               seconds;
    u32               color;
};
struct AccountNameCreated     { GAME_EVENT(0x02A); const AccountName * name; };  // these three: chcliservice
struct AccountNameChanged     { GAME_EVENT(0x02B); const AccountName * name; };
struct AccountNameValues      { GAME_EVENT(0x02C); const AccountName * name; };
struct AttribRemoved          { GAME_EVENT(0x02D); u32 agent, attrib; };  // these four: chcliattrib
struct AttribPointsChanged    { GAME_EVENT(0x02E); u32 agent, available; };
struct AttribTotalChanged     { GAME_EVENT(0x02F); u32 agent, total; };
struct AttribChanged          { GAME_EVENT(0x030); u32 agent; const AttribRecord * attrib; };
struct BundleTaken            { GAME_EVENT(0x031); u32 agent; };
struct BundlePutDown          { GAME_EVENT(0x032); u32 agent; };
struct PostEffect             { GAME_EVENT(0x034); u32 effect; f32 amount; };  // msclistatus
struct PartyModesChanged      { GAME_EVENT(0x035); };                          // chcliprogress
struct HenchmanOffered        { GAME_EVENT(0x036); u32 agent; };               // pyclisearch
struct HenchmanWithdrawn      { GAME_EVENT(0x037); u32 agent; };
struct HeroActivated          { GAME_EVENT(0x038); const HeroEntry * hero; };  // from here to 0x03F: chclihero
struct HeroJoined             { GAME_EVENT(0x039); const HeroData * hero; };
struct HeroModeChanged        { GAME_EVENT(0x03A); u32 hero, agent, mode; };
struct HeroDeactivated        { GAME_EVENT(0x03B); u32 hero, agent; };
struct HeroDisabled           { GAME_EVENT(0x03C); u32 hero; };
struct HeroEnabled            { GAME_EVENT(0x03D); u32 hero; };
struct HeroLookChanged        { GAME_EVENT(0x03E); u32 hero, agent; };
struct HeroTargetLocked       { GAME_EVENT(0x03F); u32 hero, agent, target; };
struct StorageOpened          { GAME_EVENT(0x040); u32 agent; bool hasMaterials, hasMorePages; };  // itclistorage
struct TournamentOpened       { GAME_EVENT(0x041); u32 agent, tournament; };                 // msclitourn
struct FeatBoardOpened        { GAME_EVENT(0x042); u32 agent, board; };                      // msclifeat
struct StylistOpened          { GAME_EVENT(0x043); };
struct MercenariesOpened      { GAME_EVENT(0x044); };
struct NoticeWanted           { GAME_EVENT(0x045); };  // mscli
struct CounterChanged         { GAME_EVENT(0x046); u32 agent, value; };    // chclibuff
struct MoraleChanged          { GAME_EVENT(0x047); u32 agent, percent; };  // 100: neutral
struct PlayerPartyChanged     { GAME_EVENT(0x048); u32 player; };          // the party that others see him in
struct PetAgentChanged        { GAME_EVENT(0x049); u32 agent; };           // these four and 0x0AB: chclihero
struct PetRemoved             { GAME_EVENT(0x04A); u32 pet; };
struct PetModeChanged         { GAME_EVENT(0x04B); u32 pet, mode; };
struct PetTargetLocked        { GAME_EVENT(0x04C); u32 pet, target; };
struct SecondariesChanged     { GAME_EVENT(0x04D); u32 agent, professions; };  // a bit each; goes with the next one
struct ProfessionsChanged     { GAME_EVENT(0x04E); u32 agent, primary, secondary; };
struct PlayerStopped          { GAME_EVENT(0x04F); };  // chclimove: not by his own wish
struct PlayReset              { GAME_EVENT(0x050); bool isPlaying; u32 value; };  // the screens before the game
struct SkillLearned           { GAME_EVENT(0x051); u32 skill, copy; };  // these three, 0x05F and 0x060: chclilearn
struct SkillCaptureOffered {
    GAME_EVENT(0x052);
    u32         bossCount;
    const u32 * bosses;  // agents
    u32         skillCount;
    const u32 * skills;
};
struct SkillCaptureEnded      { GAME_EVENT(0x053); };
struct BuffAdded              { GAME_EVENT(0x055); u32 agent; const BuffTarget * buff; };  // these three: chclibuff
struct BuffRenewed            { GAME_EVENT(0x056); u32 buff, level; f32 seconds; };
struct BuffRemoved            { GAME_EVENT(0x057); u32 buff; };
struct AdrenalineGained       { GAME_EVENT(0x058); u32 agent; f32 amount; };  // from here to 0x05E: chcliskill
struct AdrenalineChanged      { GAME_EVENT(0x059); u32 agent; };
struct SkillSlotDisabled      { GAME_EVENT(0x05A); u32 agent, slot; bool isDisabled; };
struct SkillPending           { GAME_EVENT(0x05B); u32 agent, skill, copy; bool isPending; };
struct SkillCasting           { GAME_EVENT(0x05C); u32 agent, skill, copy; bool isCasting; };
struct SkillRecharging        { GAME_EVENT(0x05D); u32 agent, skill, copy; f32 seconds, total; };  // infinite: disabled
struct SkillBarChanged        { GAME_EVENT(0x05E); u32 agent; };
struct SkillsReplaced         { GAME_EVENT(0x05F); };
struct SkillForgotten         { GAME_EVENT(0x060); u32 skill, copy; };
struct SealedDeckChanged      { GAME_EVENT(0x061); u32 seed; };
struct UpkeepStarted          { GAME_EVENT(0x062); u32 agent; const BuffSource * buff; };
struct UpkeepEnded            { GAME_EVENT(0x063); u32 agent, buff; };
struct TitleShownChanged      { GAME_EVENT(0x064); u32 player, tier; };  // chclititle
struct TitleChanged           { GAME_EVENT(0x065); u32 title; };
struct StatChanged            { GAME_EVENT(0x066); u32 stat; };  // these five: chclistat
struct FactionMaxAChanged     { GAME_EVENT(0x067); };
struct FactionMaxBChanged     { GAME_EVENT(0x068); };
struct FactionMaxCChanged     { GAME_EVENT(0x069); };
struct FactionMaxDChanged     { GAME_EVENT(0x06A); };
struct DisplayFlagsChanged    { GAME_EVENT(0x06B); u32 changed, flags; };  // chclidisplay
struct ObjectiveCountChanged  { GAME_EVENT(0x06C); u32 done, left; };      // chclibuff
struct VoteOpened             { GAME_EVENT(0x06D); bool mayReport; const char16_t * player; };

// --- the camera

struct CameraAsk              { GAME_EVENT(0x06E); Coord3f eye; Coord3f target; f32 fov = 0; };  // a question
struct MarkerFocused          { GAME_EVENT(0x06F); u32 marker; MapPoint point; u32 color; };     // of observers alone
struct CameraShake            { GAME_EVENT(0x070); f32 magnitude, seconds; };  // these two and 0x073: msclistatus
struct CameraShakeSmooth      { GAME_EVENT(0x071); f32 magnitude, period, seconds; };
struct CameraShakeAtAgent     { GAME_EVENT(0x072); f32 magnitude, seconds; u32 agent; };
struct CameraShakeAtPoint     { GAME_EVENT(0x073); f32 magnitude, seconds; Coord2f point; };

// --- scenes: cicli

struct SceneSkipVotes         { GAME_EVENT(0x074); u32 count, total; };
struct SceneBegan             { GAME_EVENT(0x075); };
struct SceneText              { GAME_EVENT(0x076); const CodedChar * text; u32 ms; };
struct SceneTitle             { GAME_EVENT(0x077); const CodedChar * title, * subtitle; u32 ms; };
struct SceneBars              { GAME_EVENT(0x078); bool isOn; };
struct SceneEnded             { GAME_EVENT(0x079); };
struct SceneSkipAsked         { GAME_EVENT(0x07A); };  // by this player
struct SceneFadeIn            { GAME_EVENT(0x07B); f32 seconds; };
struct SceneFadeOut           { GAME_EVENT(0x07C); f32 seconds; u32 color, material; };

// --- chat: comm, chat. What players wrote, their names too, is plain text; whoever shows it makes it a parameter.

struct ChatNamesChanged       { GAME_EVENT(0x07D); const char16_t * names; u32 chars; };  // one behind the other
struct ChatNotice             { GAME_EVENT(0x07E); ChatChannel channel; const CodedChar * text; };
struct ChatAgentLine {
    GAME_EVENT(0x07F);
    ChatChannel       channel;
    const CodedChar * text;
    const CodedChar * sender;
    u32               agent;
    bool              hasNoBubble;
};
struct ChatNamedLine          { GAME_EVENT(0x080); ChatChannel channel; const char16_t * text, * name, * suffix; };
struct ChatPlayerLine         { GAME_EVENT(0x081); ChatChannel channel; const char16_t * text; u32 player; };

// --- friends and other lists

struct FeatListReady          { GAME_EVENT(0x084); u32 board, list; };  // msclifeat
struct FriendAdded            { GAME_EVENT(0x085); const FriendRecord * friendRecord; };
struct FriendFailed           { GAME_EVENT(0x086); u32 error; };
struct FriendRemoved          { GAME_EVENT(0x087); u32 friendId; };
struct FriendRenamed          { GAME_EVENT(0x088); const char16_t * name; u32 error; };
struct FriendChanged          { GAME_EVENT(0x089); const FriendRecord * friendRecord; u32 formerCategory, formerStatus; };

// --- the instance: mscli, msclistatus, msclicreate, chclimap

struct PlayerFlagsChanged     { GAME_EVENT(0x08A); };  // what the player may do here
struct PlayerDied             { GAME_EVENT(0x08B); };  // these two: agent views
struct PlayerRose             { GAME_EVENT(0x08C); };
struct LeaveNotice            { GAME_EVENT(0x08D); };
struct ExploredChanged        { GAME_EVENT(0x08E); };
struct MarkerChanged          { GAME_EVENT(0x08F); u32 marker; };  // or removed
struct WhisperStart           { GAME_EVENT(0x090); const char16_t * name; };  // a window asks for it
struct ClockRemoved           { GAME_EVENT(0x091); };
struct ClockSet               { GAME_EVENT(0x092); bool isFramed, isTextOnly; const CodedChar * text; };
struct CreationReady          { GAME_EVENT(0x093); };
struct CharCreated {
    GAME_EVENT(0x094);
    u8               key[16];
    const char16_t * name;
    u32              map;  // the first one
    u32              summaryBytes;
    const u8 *       summary;  // as chsummary reads it
};
struct CreationRefused        { GAME_EVENT(0x095); u32 error; };
struct MapLoad {  // the map's files are there
    GAME_EVENT(0x096);
    u32     file;
    u32     map;
    u32     kind;  // 0 outpost, 1 game map
    Coord2f spawn;
    f32     facing;
    u32     connectFlags;
    bool    isLoaded = false;  // the answer
};
struct CreditsShow            { GAME_EVENT(0x097); u32 chapter; };  // chclidialog
struct SummaryWanted          { GAME_EVENT(0x099); u32 map, value; };
struct QueueItemShown         { GAME_EVENT(0x09A); bool isShown; };  // of a queue of notices
struct LeaveAsked             { GAME_EVENT(0x09B); bool isLeaving, toCharSelect; };  // both false: he stays after all
struct MinimapDrawn           { GAME_EVENT(0x09C); u32 agent, path, count; const Coord2i * knots; };
struct MinimapPinged          { GAME_EVENT(0x09D); i32 x, y; u32 color; };
struct HeroFlagMoved          { GAME_EVENT(0x09E); u32 agent; MapPoint point; };
struct PartyFlagMoved         { GAME_EVENT(0x09F); MapPoint point; };
struct NotifyText             { GAME_EVENT(0x0A0); const CodedChar * text; };
struct DialogButtonAdded      { GAME_EVENT(0x0A1); u32 kind; const CodedChar * text; u32 answer, extra; };  // chclidialog
struct SkillPlaceOffered      { GAME_EVENT(0x0A3); u32 skill, agent; bool isOwned; };  // chclilearn
struct DialogOpened           { GAME_EVENT(0x0A4); u32 agent; const CodedChar * text; bool isGadget = false; };  // chclidialog; no text: closed
struct InstanceMessage        { GAME_EVENT(0x0A8); const CodedChar * text; };
struct PetChanged             { GAME_EVENT(0x0AB); u32 pet; };
struct ProgressAdded          { GAME_EVENT(0x0AC); u32 entry; };
struct ProgressRemoved        { GAME_EVENT(0x0AD); u32 entry; };
struct ProgressChanged        { GAME_EVENT(0x0AE); u32 entry; };
struct ScoreDisplayChanged    { GAME_EVENT(0x0AF); u32 display; const ScoreDisplay * record; };
struct ScoreDisplayRemoved    { GAME_EVENT(0x0B0); u32 display; };

constexpr u32 SELECT_DOUBLE_CLICK = 0x1;  // with the next one
constexpr u32 SELECT_BY_CLICK = 0x2;
constexpr u32 SELECT_NO_ACTION = 0x4;
struct AgentSelect            { GAME_EVENT(0x0B1); u32 flags, agent; };
struct PlayerSelect           { GAME_EVENT(0x0B2); u32 flags, player; };

// --- merchants: chclivendor, chcliservice

struct ServiceOffered         { GAME_EVENT(0x0B3); const ServiceOffer * offer; };
struct ServiceRefused         { GAME_EVENT(0x0B4); u32 service, error; };
struct ServiceHeroes          { GAME_EVENT(0x0B5); u32 service, count; const HeroOffer * heroes; };
struct ServiceItems           { GAME_EVENT(0x0B6); u32 service, count; const u32 * items; };
struct ServiceGoods           { GAME_EVENT(0x0B7); u32 service, count; const u32 * items, * prices; };
struct ServiceSkills {
    GAME_EVENT(0x0B8);
    u32         service;
    u32         unlockedCount;
    const u32 * unlocked;
    u32         lockedCount;
    const u32 * locked;
};
struct ServiceDone            { GAME_EVENT(0x0B9); u32 service; };
struct ServiceItemReplaced    { GAME_EVENT(0x0BA); u32 service, item, newItem; };
struct ServiceQuote           { GAME_EVENT(0x0BB); u32 item, price; };

// --- what the account has unlocked: acctcliunlock

struct HeroUnlocked           { GAME_EVENT(0x0BC); u32 hero; };
struct ItemUnlocked           { GAME_EVENT(0x0BE); u32 unlock; };
struct MissionUnlocked        { GAME_EVENT(0x0C0); u32 feature; bool isNew; };
struct SkillUnlocked          { GAME_EVENT(0x0C1); u32 skill; };
struct SkillUnlocksReplaced   { GAME_EVENT(0x0C2); };
struct DistrictChanged        { GAME_EVENT(0x0C3); u32 district; };  // mscli
struct UnlocksReplaced        { GAME_EVENT(0x0C5); };

// --- guilds: gldcli, gldclitown

struct AllyChanged            { GAME_EVENT(0x0C6); const GuildRecord * guild; };  // or added
struct AllyRemoved            { GAME_EVENT(0x0C7); u32 guild; };
struct AlliesCleared          { GAME_EVENT(0x0C8); };
struct GuildKnown             { GAME_EVENT(0x0C9); const char16_t * name, * tag; const GuildTabard * tabard; };  // the player's own
struct GuildCleared           { GAME_EVENT(0x0CA); };
struct TownControlChanged     { GAME_EVENT(0x0CB); };
struct GuildReplaced          { GAME_EVENT(0x0CC); };
struct GuildRankChanged       { GAME_EVENT(0x0CD); u32 rank; };
struct GuildTabardChanged     { GAME_EVENT(0x0CE); u32 guild; };
struct GuildDataChanged       { GAME_EVENT(0x0CF); u32 guild; };
struct GuildRatingChanged     { GAME_EVENT(0x0D0); };
struct GuildHistoryAdded      { GAME_EVENT(0x0D1); u64 time; const CodedChar * text; };
struct GuildFactionChanged    { GAME_EVENT(0x0D2); u32 faction, amount; };
struct GuildInvited           { GAME_EVENT(0x0D3); const GuildInvitation * invitation; };
struct GuildInviteGone        { GAME_EVENT(0x0D4); u32 index; };
struct GuildStatusChanged     { GAME_EVENT(0x0D5); u32 guild, status; };
struct GuildMemberAdded       { GAME_EVENT(0x0D6); const GuildMember * member; };
struct GuildMemberRemoved     { GAME_EVENT(0x0D7); u32 member; };
struct GuildMemberChanged     { GAME_EVENT(0x0D8); const GuildMember * member; u32 formerStatus; };
struct GuildHallChanged       { GAME_EVENT(0x0D9); };
struct GuildMotdChanged       { GAME_EVENT(0x0DA); const char16_t * text, * author; };
struct GuildValueAChanged     { GAME_EVENT(0x0DB); };
struct GuildValueBChanged     { GAME_EVENT(0x0DC); };
struct GuildAnswered          { GAME_EVENT(0x0DD); u32 transaction, result; };
struct GuildNameChanged       { GAME_EVENT(0x0DE); };

struct HintShow               { GAME_EVENT(0x0DF); u32 hint; const CodedChar * text; u32 image, ms, kind; };  // these two: msclistatus
struct HintClear              { GAME_EVENT(0x0E0); u32 hint; };

// --- items: itcliinv, itclistorage, itcliset, itclibook, itcli, itclipvp, itclitool

struct BagPlaced              { GAME_EVENT(0x0E1); u32 inventory, bag, item; };  // bag: a slot for bags
struct BagReplaced            { GAME_EVENT(0x0E2); u32 inventory, bag; };
struct BagsSwapped            { GAME_EVENT(0x0E3); u32 inventory, bag, otherBag; };
struct BagRemoved             { GAME_EVENT(0x0E4); u32 inventory, bag; };
struct BagResized             { GAME_EVENT(0x0E5); u32 inventory, bag, size; };
struct BagsChanged            { GAME_EVENT(0x0E6); u32 inventory; };
struct WeaponSetTaken         { GAME_EVENT(0x0E7); u32 inventory, set; };
struct WeaponSetRefused       { GAME_EVENT(0x0E8); u32 inventory, set; };
struct WeaponSetChanged       { GAME_EVENT(0x0E9); u32 inventory, set; };
struct GoldChanged            { GAME_EVENT(0x0EA); u32 inventory, gold; };
struct StorageGoldChanged     { GAME_EVENT(0x0EB); u32 inventory, gold; };
struct ItemPlaced             { GAME_EVENT(0x0EC); u32 inventory, item, bag, slot; };
struct ItemEquipped           { GAME_EVENT(0x0ED); u32 inventory, item, slot; bool isWorn; };
struct ItemRemoved            { GAME_EVENT(0x0EF); u32 inventory, item, bag, slot; };
struct ItemUnequipped         { GAME_EVENT(0x0F0); u32 inventory, item, slot; };
struct BookClosed             { GAME_EVENT(0x0F1); u32 sound; };  // a file, or 0
struct BookOpened             { GAME_EVENT(0x0F2); u32 item, sound; };
struct ItemPickedUp           { GAME_EVENT(0x0F4); u32 item; };  // agent views
struct ItemRefreshed          { GAME_EVENT(0x0F5); u32 item; };
struct ItemGiven              { GAME_EVENT(0x0F6); u32 item; };  // it is in its place already
struct ItemTaken              { GAME_EVENT(0x0F7); u32 item; };
struct PvpItemsReady          { GAME_EVENT(0x0F8); u32 inventory; };
struct PvpUnlocksReady        { GAME_EVENT(0x0FA); };  // acctcliunlock
struct SalvageOffered         { GAME_EVENT(0x0FB); u32 item, components[3]; };
struct SalvageEnded           { GAME_EVENT(0x0FC); };
struct SalvageAccepted        { GAME_EVENT(0x0FE); };
struct SalvageAcceptedWhole   { GAME_EVENT(0x0FF); };
struct SalvageRemember        { GAME_EVENT(0x100); u32 item, tool; };  // from a window; 0, 0 forgets it
struct TomeOffered            { GAME_EVENT(0x101); u32 item, profession; bool isElite; };  // chclilearn
struct TradeItemAdded         { GAME_EVENT(0x102); u32 item; };  // to the player's offer; trdcli
struct TradeItemRemoved       { GAME_EVENT(0x103); u32 item; };
struct ItemChanged            { GAME_EVENT(0x104); u32 item; };
struct ItemLookChanged        { GAME_EVENT(0x105); u32 item; };
struct UpgradeStarted         { GAME_EVENT(0x106); u32 presentUpgrade; };
struct UpgradeReady           { GAME_EVENT(0x107); };
struct UpgradeEnded           { GAME_EVENT(0x108); };

// --- matches that others play: mscliobserve

struct ObserveAnswered        { GAME_EVENT(0x10B); u32 error; };
struct ObserveTeamsChanged    { GAME_EVENT(0x10C); u32 count; const u32 * teams; };
struct ObserveListChanged     { GAME_EVENT(0x10D); };

// --- travel: mscli; the order of these is told in mission/mscli.h

struct GameLeft               { GAME_EVENT(0x10E); u32 code; };  // the connection has ended; 0: by us
struct TravelBegan            { GAME_EVENT(0x10F); u32 map; bool showsScene, isTracked; };
struct TravelFailed           { GAME_EVENT(0x110); u32 code, values[6]; const CodedChar * text; };
struct SkillIconsWanted       { GAME_EVENT(0x111); u32 count; const u32 * files; };  // chcliskill

// --- parties: pycli, pyclisearch. Party 0 is the player's own.

struct PartySet               { GAME_EVENT(0x112); u32 party, leader; };
struct CalledTargetChanged    { GAME_EVENT(0x113); u32 player, target; };
struct BattlesChanged         { GAME_EVENT(0x114); };  // also registrations for tournaments
struct PartyLocked            { GAME_EVENT(0x116); bool isLocked; };
struct PartyRefused           { GAME_EVENT(0x117); u32 code; const CodedChar * text; };
struct PartyModeChanged       { GAME_EVENT(0x118); u32 mode; };
struct HenchmanAdded          { GAME_EVENT(0x119); u32 party; const PartyHenchman * henchman; };
struct HenchmanRemoved        { GAME_EVENT(0x11A); u32 party, agent; };
struct HenchmenCleared        { GAME_EVENT(0x11B); u32 party; };
struct PartyHeroAdded         { GAME_EVENT(0x11C); u32 party; const PartyHero * hero; };
struct PartyHeroRemoved       { GAME_EVENT(0x11D); u32 party, agent, owner, hero; };
struct PartyInvited           { GAME_EVENT(0x11E); u32 party; };
struct PartyInviteSent        { GAME_EVENT(0x11F); u32 party; };
struct PartyLeaderChanged     { GAME_EVENT(0x120); };
struct PartyPlayerAdded       { GAME_EVENT(0x121); u32 party; const PartyPlayer * player; };
struct PartyPlayerPresent     { GAME_EVENT(0x122); u32 party; const PartyPlayer * player; };
struct PartyPlayerAbsent      { GAME_EVENT(0x124); u32 party; const PartyPlayer * player; };
struct PartyPlayerRemoved     { GAME_EVENT(0x126); u32 party, player; };
struct PartyPlayerReady       { GAME_EVENT(0x127); u32 party; const PartyPlayer * player; };  // or no longer
struct PartyMembersLocked     { GAME_EVENT(0x128); bool isLocked; };
struct ObservedPartiesReady   { GAME_EVENT(0x129); };
struct RedirectNotice         { GAME_EVENT(0x12B); const CodedChar * text; bool hasStart; u32 seconds; };  // no text: over
struct MissionsOffered        { GAME_EVENT(0x12C); const MissionChoice * missions; };  // to enter
struct RedirectOffered        { GAME_EVENT(0x12D); };
struct PartyWaits             { GAME_EVENT(0x12E); bool isWaiting; };  // for the server: its window hides
struct PartyInviteGone        { GAME_EVENT(0x12F); u32 party, kind; };  // 0 and 2 came in, 1 and 3 went out
struct PartyOthersChanged     { GAME_EVENT(0x130); u32 party; };
struct ListingAdded           { GAME_EVENT(0x131); const PartyListing * listing; };
struct OwnListingChanged      { GAME_EVENT(0x132); u32 listing; };
struct ListingRemoved         { GAME_EVENT(0x133); u32 listing; };
struct ListingChanged         { GAME_EVENT(0x134); const PartyListing * listing; u32 changed; };
struct ListingAskedUs         { GAME_EVENT(0x135); u32 listing; };
struct ListingAsksCleared     { GAME_EVENT(0x136); u32 listing; };
struct ListingWeAsked         { GAME_EVENT(0x137); u32 listing; };
struct FormationRefused       { GAME_EVENT(0x138); u32 code, reason; const CodedChar * text; };
struct TeamAgentAdded         { GAME_EVENT(0x139); u32 party, agent; };
struct TeamAgentRemoved       { GAME_EVENT(0x13A); u32 party, agent; };
struct TournamentWait {  // without a text: it is over
    GAME_EVENT(0x13B);  // msclistatus
    const CodedChar * text;
    u32               flags;  // 1 alert and formation, 2 start, 4 the tournament's window: its buttons
    u32               tournament;
    u32               seconds;
};
struct PartyMessage           { GAME_EVENT(0x13C); const CodedChar * text; };

// --- settings and screens; PrefMsg... of qv/pref/prapi.h stand between them

struct ChatFilterChanged      { GAME_EVENT(0x13D); };  // ask PrefGetChatFilter
struct LoginWaits             { GAME_EVENT(0x142); };  // these two: the scene before the game
struct LoginWaitsNoMore       { GAME_EVENT(0x143); };

// --- hints of the server: msclistatus; its notices: chclidialog

struct HintPopup              { const CodedChar * text; u32 image; u32 ms; };
struct HintCenter             { GAME_EVENT(0x144); HintPopup popup; };
struct HintCorner             { GAME_EVENT(0x145); HintPopup popup; };
struct HintCornerQuiet        { GAME_EVENT(0x146); HintPopup popup; };
struct NoticeAdded            { GAME_EVENT(0x147); const CodedChar * text; bool isTitle, replacesOthers; };
struct NoticesCleared         { GAME_EVENT(0x148); };

// --- quests and rewards: chcliquest, chclireward

struct QuestMarker            { u32 quest; MapPoint point; u32 map, flags; };
struct QuestAdded             { GAME_EVENT(0x149); QuestMarker marker; };  // or changed
struct QuestDetailChanged     { GAME_EVENT(0x14A); u32 quest; };
struct QuestCleared           { GAME_EVENT(0x14B); };  // none is active
struct QuestMarkerChanged     { GAME_EVENT(0x14C); QuestMarker marker; };  // of the active one
struct QuestRemoved           { GAME_EVENT(0x14D); u32 quest; };
struct QuestActivated         { GAME_EVENT(0x14E); QuestMarker marker; };
struct QuestMarkerSet         { GAME_EVENT(0x14F); QuestMarker marker; };

struct Reward                 { const CodedChar * notes; u32 count; const RewardLine * lines; };
struct RewardEarned           { GAME_EVENT(0x150); Reward reward; };
struct RewardEarnedLogged     { GAME_EVENT(0x151); Reward reward; };  // also written to chat, as are those that follow
struct MissionMedal           { GAME_EVENT(0x152); Reward reward; u32 medal; };  // 1 to 3
struct MissionDone            { GAME_EVENT(0x153); Reward reward; u32 held, gained; };  // 1 primary, 2 secondary aim
struct ProgressReward         { GAME_EVENT(0x154); Reward reward; };
struct ObjectiveAdded         { GAME_EVENT(0x155); u32 objective; const CodedChar * text; u32 flags; };
struct ObjectiveDone          { GAME_EVENT(0x156); u32 objective; };
struct ObjectiveChanged       { GAME_EVENT(0x157); u32 objective; };

// --- scores and tournaments: mscliscore, msclitourn

struct ScoreSummaryShow       { GAME_EVENT(0x158); const ScoreSummary * summary; };
struct ScoreTeamsChanged      { GAME_EVENT(0x159); };
struct ScoreSampled           { GAME_EVENT(0x15A); u32 samples; };
struct TournamentChanged      { GAME_EVENT(0x15B); };
struct TournamentPartiesReady { GAME_EVENT(0x15C); u32 tournament, instance; };

// --- trade: trdcli

struct TradeEnded             { GAME_EVENT(0x15D); };
struct TradePartnerSubmitted  { GAME_EVENT(0x15E); };
struct TradeDone              { GAME_EVENT(0x15F); };  // both offers can still be read
struct TradeAsked             { GAME_EVENT(0x160); u32 prompt, player; };
struct TradeStarted           { GAME_EVENT(0x161); };
struct TradePartnerChanges    { GAME_EVENT(0x162); };
struct TradeLocked            { GAME_EVENT(0x163); };
struct TradePartnerCount      { GAME_EVENT(0x164); u32 count; };
struct TradeRefused           { GAME_EVENT(0x165); };
struct TradeAnswered          { GAME_EVENT(0x166); };

// --- between windows

struct IsCreationCanceled     { GAME_EVENT(0x167); bool answer = false; };
struct IsCreationPending      { GAME_EVENT(0x168); bool answer = false; };
struct InterfaceLayoutAsk     { GAME_EVENT(0x169); const InterfaceLayout * layout = nullptr; };
struct TournamentToggle       { GAME_EVENT(0x16A); };
struct CreditsOpen            { GAME_EVENT(0x16B); };
struct QuitAsk                { GAME_EVENT(0x16C); };
struct OptionsOpen            { GAME_EVENT(0x16D); };
struct DistrictCountsReady    { GAME_EVENT(0x16E); u32 map, territory; };
struct EnterWithLogin         { GAME_EVENT(0x16F); };
struct UiStateAsk             { GAME_EVENT(0x170); u32 state = 10; };
struct TravelEnded            { GAME_EVENT(0x171); };  // it was canceled
struct ItemIconChanged        { GAME_EVENT(0x172); u32 item; };
struct TravelToPvpCreation    { GAME_EVENT(0x176); };
struct TravelToGuildHall      { GAME_EVENT(0x177); u8 key[16]; };
struct TravelToOwnMap         { GAME_EVENT(0x178); };
struct TravelFromGuildHall    { GAME_EVENT(0x179); };
struct TravelToDistrict       { GAME_EVENT(0x17A); u32 map, territory, language, district; };
struct PageRefused            { GAME_EVENT(0x17C); const char * url; };  // of UiOpenPage, as the next one
struct PageOpened             { GAME_EVENT(0x17D); const char * url; };
struct AccountNoticeSet       { GAME_EVENT(0x17E); u32 value; };
struct PromotionAsk           { GAME_EVENT(0x17F); u32 flags = 0; };
struct AccountNoticeAsk       { GAME_EVENT(0x180); u32 value = 0; };
struct CommanderClosed        { GAME_EVENT(0x181); u32 agent; };
struct IsCommanderOpen        { GAME_EVENT(0x182); u32 agent; bool answer = false; };
struct CommanderOpened        { GAME_EVENT(0x183); u32 agent; };
struct CommanderRenumbered    { GAME_EVENT(0x184); u32 agent; };
struct HoverPin               { GAME_EVENT(0x185); u32 agent; };  // 0: no longer
struct IsTournamentOpen       { GAME_EVENT(0x186); bool answer = false; };
struct TournamentOpen         { GAME_EVENT(0x187); u32 tournament; };
struct TournamentWindowIs     { GAME_EVENT(0x188); bool isOpen; };
struct ChatInsert             { GAME_EVENT(0x189); const char16_t * text; };
struct DeckBuilderShows       { GAME_EVENT(0x18B); u32 agent; };  // 0: it closes
struct DeckBuilderAsk         { GAME_EVENT(0x18C); u32 agent = 0; };
struct DeckBuilderToggle      { GAME_EVENT(0x18D); u32 agent; };
struct SealedDeckChosen       { GAME_EVENT(0x18F); u32 seed, count, choices[5]; bool showsAll; };
struct DyeOpen                { GAME_EVENT(0x190); u32 dye, item; };
struct ExamineTarget          { GAME_EVENT(0x191); };  // these two: game masters
struct ExamineToggle          { GAME_EVENT(0x192); };
struct StylistOpen            { GAME_EVENT(0x193); };
struct RecentMissionsChanged  { GAME_EVENT(0x194); };
struct RecentSkillsChanged    { GAME_EVENT(0x195); };
struct HelpOpen               { GAME_EVENT(0x196); };
struct HeroCommanderClose     { GAME_EVENT(0x197); u32 hero; };
struct HeroCommanderOpen      { GAME_EVENT(0x198); u32 hero; };
struct HeroCommanderToggle    { GAME_EVENT(0x199); u32 hero; };
struct HintPointsAt           { GAME_EVENT(0x19A); u32 kind; };  // 6 to 13: the slots of the skill bar
struct IsActionSuppressed     { GAME_EVENT(0x19B); bool answer = false; };  // the player holds the key for that
struct InventoryAgentAsk      { GAME_EVENT(0x19C); u32 agent = 0; };
struct ItemEquip              { GAME_EVENT(0x19D); u32 item, agent; };
struct ItemMove               { GAME_EVENT(0x19E); u32 item, bag, slot; bool asksHowMany; };
struct PartyLeaveAsk          { GAME_EVENT(0x19F); };
struct TradeAsk               { GAME_EVENT(0x1A0); u32 agent; };
struct ItemUpgrade            { GAME_EVENT(0x1A1); u32 kind, component, item; };
struct BattleChosen           { GAME_EVENT(0x1A2); u32 battle; };
struct BattleGuideShow        { GAME_EVENT(0x1A3); bool isShown; };
struct PetNumberAsk           { GAME_EVENT(0x1A4); u32 pet; u32 number = 0; };
struct PartySearchClosed      { GAME_EVENT(0x1A5); };
struct PartySearchRefresh     { GAME_EVENT(0x1A6); };
struct PartySearchOpened      { GAME_EVENT(0x1A7); };
struct PartySearchToggle      { GAME_EVENT(0x1A8); };
struct PetCommanderClose      { GAME_EVENT(0x1AA); u32 pet; };
struct PetCommanderClosed     { GAME_EVENT(0x1AB); u32 pet; };
struct IsPetCommanderOpen     { GAME_EVENT(0x1AC); u32 pet; bool answer = false; };
struct PetCommanderOpen       { GAME_EVENT(0x1AD); u32 pet; };
struct PetCommanderOpened     { GAME_EVENT(0x1AE); u32 pet; };
struct PetCommanderToggle     { GAME_EVENT(0x1AF); u32 pet; };
struct AgentChoiceChanged     { GAME_EVENT(0x1B0); };  // the character that several windows show
struct SkillGroupExpanded     { GAME_EVENT(0x1B3); u32 agent, kind, sort, group; bool isExpanded; };
struct TemplateClose          { GAME_EVENT(0x1B4); u32 dialog; };  // 0 to 6
struct IsTemplateOpen         { GAME_EVENT(0x1B5); u32 dialog; bool answer = false; };
struct TemplateLoad           { GAME_EVENT(0x1B6); u32 type, agent; };  // 1 equipment, 0 skills
struct TemplateManage         { GAME_EVENT(0x1B7); u32 type; };
struct TemplateSave           { GAME_EVENT(0x1B8); u32 type, agent; const void * build; };
struct TemplateCode           { GAME_EVENT(0x1B9); u32 agent, type; const char16_t * code, * name; };  // name: or null

#undef GAME_EVENT
// clang-format on
