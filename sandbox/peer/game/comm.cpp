// Relays chat to whom its first character names, and runs commands.
#include "qv/comm/comm.h"
#include "base/rtl/str.h"
#include "qv/state/msg/comm.h"
#include "sandbox/peer/game/gameguild.h"
#include "sandbox/peer/game/gameparty.h"
#include "sandbox/peer/game/gamepeople.h"
#include "sandbox/peer/game/gamerefusal.h"
#include <algorithm>

constexpr TextId TEXT_WHISPERED{27302};  // %str1% to whom, %str2% what
constexpr TextId TEXT_NOT_HERE{27303};   // %str1%

static void Notice(GamePlayer & player, ChatChannel channel, const CodedChar * text) {
    ChatNoticeMsg notice = {.channel = channel};
    GameCopyText(notice.text, text);
    player.Send(notice);
}

constexpr u32 TOLD_CHARS = CHAT_NOTICE_CHARS / 2;  // some characters take two words there
void GameSendSystemText(GamePlayer & player, const std::u16string & text) {
    Notice(player, CHAT_NOTICE,
           TextEncode(TEXT_PLAIN, {{TEXT_STR1, text.substr(0, TOLD_CHARS - 1).c_str()}}));
}
void GameSendSystemText(GamePlayer & player, const std::string & text) {
    char16_t wide[TOLD_CHARS];
    StrFromUtf8(wide, text.c_str(), ArrayLength(wide));
    GameSendSystemText(player, std::u16string(wide));
}

void GameSendRefusal(GamePlayer & player, GameRefusal why, const CodedChar * hero) {
    constexpr u32 FIRST = 27309;       // texts, in the order of GameRefusal
    constexpr TextId TEXT_SAYS{1864};  // %str1%: %str2%
    if (why <= REFUSED_SILENTLY) return;
    const CodedChar * const text = TextEncode(TextId{FIRST + why});
    Notice(player, CHAT_ERROR,
           hero ? TextEncode(TEXT_SAYS, {{TEXT_CODED1, hero}, {TEXT_CODED2, text}}) : text);
}

// --- lines

static void ToTeam(GamePlayer & player, const char16_t * text) {
    ChatNamedMsg named = {.channel = CHAT_TEAM};  // for whom his number says nothing
    GameCopyText(named.text, text);
    GameCopyText(named.name, player.character->name.c_str());
    if (player.isObserver) return GameSendTeam(player, named);
    ChatPlayerMsg line = {.channel = CHAT_TEAM, .player = player.number};
    GameCopyText(line.text, text);
    GameSendTeam(player, line);
    for (GamePlayer * other : player.instance->players)
        if (!other->hasLoadedMap && GameIsOneTeam(player, *other)) other->Send(named);
    const auto hears = [&](GamePlayer * other) { return other != &player && GameIsOneTeam(player, *other); };
    if (std::ranges::none_of(player.instance->players, hears))
        GameSendSystemText(player, "You are alone in your party: nobody else can read this.");
}
static void ToInstance(GamePlayer & player, ChatChannel channel, const char16_t * text) {
    if (player.isObserver) return ToTeam(player, text);
    ChatPlayerMsg line = {.channel = channel, .player = player.number};
    GameCopyText(line.text, text);
    player.instance->Broadcast(line);  // who is still loading does not know whose it is
    const auto hears = [&](GamePlayer * other) { return other != &player && other->hasLoadedMap; };
    if (std::ranges::none_of(player.instance->players, hears))
        GameSendSystemText(player, "You are alone here: nobody else can read this.");
}

static void ToGuild(GamePlayer & player, ChatChannel channel, const char16_t * text) {  // wherever they are
    if (!GameHasGuild(player))
        return GameSendSystemText(player, "You are not in a guild: nobody else can read this.");
    const auto hears = channel == CHAT_GUILD ? GameSharesGuild : GameSharesAlliance;
    ChatNamedMsg line = {.channel = channel};
    GameCopyText(line.text, text);
    GameCopyText(line.name, player.character->name.c_str());
    bool isHeard = false;
    for (GameInstance & instance : GetPeerGame()->Instances()) {
        if (instance.place.map == GAME_CREATION_MAP) continue;  // there is no chat
        for (GamePlayer * other : instance.players)
            if (hears(player, *other)) other->Send(line), isHeard |= other != &player;
    }
    if (!isHeard) GameSendSystemText(player, "Nobody can read your message at the moment.");
}

static void Whisper(GamePlayer & player, const char16_t * text) {  // "name,text"
    const char16_t * comma = StrChr(text, ',');
    if (!comma) return;
    const std::u16string name(text, comma);
    GamePlayer * const found = GetPeerGame()->Find(name);
    GamePlayer * const other = found && !found->isBot ? found : nullptr;  // he answers as who is elsewhere
    const std::u16string madeUp = other ? u"" : GameFindBotName(name);
    if (!other && madeUp.empty())
        return Notice(player, CHAT_WARNING, TextEncode(TEXT_NOT_HERE, {{TEXT_STR1, name.c_str()}}));
    const auto send = [](GamePlayer & to, const std::u16string & from, const char16_t * what) {
        ChatNamedMsg line = {.channel = CHAT_WHISPER};
        GameCopyText(line.text, what), GameCopyText(line.name, from.c_str());
        to.Send(line);
    };
    if (other) send(*other, player.character->name, comma + 1);
    const std::u16string & whom = other ? other->character->name : madeUp;
    Notice(player, CHAT_WHISPER,
           TextEncode(TEXT_WHISPERED, {{TEXT_STR1, whom.c_str()}, {TEXT_STR2, comma + 1}}));
    if (GameIsIgnored(player, whom, other ? other->account : nullptr))
        return GameSendSystemText(player, u"You are ignoring " + whom + u": you will not see any reply.");
    if (!other) send(player, madeUp, u"I have my hands full. Later!");
}

// --- commands

static std::string Narrow(const char16_t * text) {
    std::string narrow(StrUtf8Bytes(text), 0);
    narrow.resize(StrToUtf8(narrow.data(), text, static_cast<u32>(narrow.size())));
    return narrow;
}

static void OnHelp(GamePlayer & player, const std::string &) {
    for (const PeerTopic * topic : PEER_TOPICS)
        for (const GameCommand & command : topic->commands) {
            const bool takesMore = command.help[0] < 'a';  // "AMOUNT: so much you have"
            GameSendSystemText(player,
                               std::string("/") + command.name + (takesMore ? " " : ": ") + command.help);
        }
}

static void Run(GamePlayer & player, const char16_t * text) {
    const std::string line = Narrow(text);
    const usize blank = line.find(' ');
    std::string name = line.substr(0, blank);
    for (char & letter : name)
        if (letter >= 'A' && letter <= 'Z') letter |= 32;
    for (const PeerTopic * topic : PEER_TOPICS)
        for (const GameCommand & command : topic->commands)
            if (name == command.name)
                return command.call(player, blank == line.npos ? "" : line.substr(blank + 1));
    const bool isAboutSomebody = name == "report" || name == "ignore";
    GameSendSystemText(
        player, "Unknown command: /" + name +
                    (isAboutSomebody
                         ? ". To stop receiving messages from a player, ignore them in the friends window."
                         : ". Try /wave, /bow, /cheer or /dance. /commands lists all commands."));
}

static void OnSay(GamePlayer & player, const ChatSay & message) {
    const char16_t * text = message.text + 1;
    switch (message.text[0]) {
    case 0: return;
    case '!': return ToInstance(player, CHAT_ALL, text);
    case '$': return ToInstance(player, CHAT_TRADE, text);
    case '#': return ToTeam(player, text);
    case '@': return ToGuild(player, CHAT_GUILD, text);
    case '%': return ToGuild(player, CHAT_ALLIANCE, text);
    case '"': return Whisper(player, text);
    case '/': return Run(player, text);
    default: return ToInstance(player, CHAT_ALL, message.text);
    }
}

static const GameHandler HANDLERS[] = {GameHandles<OnSay>()};
static const GameCommand COMMANDS[] = {{"commands", "lists all commands", OnHelp}};
const PeerTopic PEER_COMM = {.handlers = HANDLERS, .commands = COMMANDS};
