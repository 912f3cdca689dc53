// Chat messages and commands. The first character of a message selects the channel.
#include "base/rtl/str.h"
#include "qv/comm/comm.h"
#include "qv/state/msg/comm.h"
#include "sandbox/peer/game/guild/gameguild.h"
#include "sandbox/peer/game/party/gameparty.h"
#include <algorithm>

constexpr TextId TEXT_WHISPER_SENT{27302};    // %str1% receiver, %str2% text
constexpr TextId TEXT_PLAYER_OFFLINE{27303};  // %str1% name

// --- channels

static void SayToTeam(GamePlayer & player, const char16_t * text) {
    ChatNamedMsg namedMsg = {.channel = CHAT_TEAM};  // for clients that don't know the player's number
    GameCopyText(namedMsg.text, text);
    GameCopyText(namedMsg.name, player.character->name.c_str());
    if (player.isObserver) return GameSendToTeam(player, namedMsg);
    ChatPlayerMsg msg = {.channel = CHAT_TEAM, .player = player.id};
    GameCopyText(msg.text, text);
    GameSendToTeam(player, msg);
    for (GamePlayer * other : player.instance->players)
        if (!other->hasLoadedMap && GameCanReadTeamMessages(player, *other)) other->Send(namedMsg);
    const auto canRead = [&](GamePlayer * other) {
        return other != &player && GameCanReadTeamMessages(player, *other);
    };
    if (std::ranges::none_of(player.instance->players, canRead))
        GameSendSystemText(player, "You are alone in your party: nobody else can read this.");
}
static void SayToInstance(GamePlayer & player, ChatChannel channel, const char16_t * text) {
    if (player.isObserver) return SayToTeam(player, text);
    ChatPlayerMsg msg = {.channel = channel, .player = player.id};
    GameCopyText(msg.text, text);
    player.instance->Broadcast(msg);  // clients that are still loading cannot show it
    const auto canRead = [&](GamePlayer * other) { return other != &player && other->hasLoadedMap; };
    if (std::ranges::none_of(player.instance->players, canRead))
        GameSendSystemText(player, "You are alone here: nobody else can read this.");
}

static void SayToGuild(GamePlayer & player, ChatChannel channel, const char16_t * text) {  // in all instances
    if (!GameHasGuild(player))
        return GameSendSystemText(player, "You are not in a guild: nobody else can read this.");
    const auto canRead = channel == CHAT_GUILD ? GameSharesGuild : GameSharesAlliance;
    ChatNamedMsg msg = {.channel = channel};
    GameCopyText(msg.text, text);
    GameCopyText(msg.name, player.character->name.c_str());
    bool hasReader = false;
    for (GameInstance & instance : GetPeerGame()->Instances()) {
        if (instance.key.map == GAME_CREATION_MAP) continue;  // without a chat
        for (GamePlayer * other : instance.players)
            if (canRead(player, *other)) {
                other->Send(msg);
                hasReader |= other != &player;
            }
    }
    if (!hasReader) GameSendSystemText(player, "No other player can read this at the moment.");
}

static void SendWhisper(GamePlayer & player, const char16_t * text) {  // "name,text"
    const char16_t * comma = StrChr(text, ',');
    if (!comma)
        return GameSendSystemText(
            player, "Not sent: a line that begins with \" is a whisper, and needs a name and a comma.");
    const std::u16string name(text, comma);
    GamePlayer * const foundPlayer = GetPeerGame()->FindPlayer(name);
    // Bots only reply, like players of another instance.
    GamePlayer * const receiver = foundPlayer && !foundPlayer->isBot ? foundPlayer : nullptr;
    const std::u16string botName = receiver ? u"" : GameFindBotName(name);
    if (!receiver && botName.empty())
        return GameSendNotice(player, CHAT_WARNING,
                              TextEncode(TEXT_PLAYER_OFFLINE, {{TEXT_STR1, name.c_str()}}));
    const auto sendLine = [](GamePlayer & recipient, const std::u16string & senderName,
                             const char16_t * line) {
        ChatNamedMsg msg = {.channel = CHAT_WHISPER};
        GameCopyText(msg.text, line);
        GameCopyText(msg.name, senderName.c_str());
        recipient.Send(msg);
    };
    if (receiver) sendLine(*receiver, player.character->name, comma + 1);
    const std::u16string & receiverName = receiver ? receiver->character->name : botName;
    GameSendNotice(
        player, CHAT_WHISPER,
        TextEncode(TEXT_WHISPER_SENT, {{TEXT_STR1, receiverName.c_str()}, {TEXT_STR2, comma + 1}}));
    if (GameIsIgnored(player, receiverName, receiver ? receiver->account : nullptr))
        return GameSendSystemText(player,
                                  u"You are ignoring " + receiverName + u": you will not see any reply.");
    if (!receiver) sendLine(player, botName, u"I've got my hands full. Later!");
}

// --- commands

static void RunHelpCommand(GamePlayer & player, const std::string &) {
    for (const PeerTopic * topic : PEER_TOPICS)
        for (const GameCommand & command : topic->commands) {
            // Help texts with arguments begin with a capital letter.
            const bool hasArguments = command.help[0] < 'a';
            std::string help = command.help;
            if (const usize at = help.find("%u"); at != help.npos)
                help.replace(at, 2, std::to_string(command.maxNumber));
            GameSendSystemText(player, std::string("/") + command.name + (hasArguments ? " " : ": ") + help);
        }
    // The last line, because the closed chat only shows the end of the list.
    GameSendSystemText(player, "Useful to begin with: /travel, /quest, /item, /gold and /experience.");
}

static void RunCommand(GamePlayer & player, const char16_t * text) {
    const std::string commandLine = GameToUtf8(text);
    const usize space = commandLine.find(' ');
    std::string name = commandLine.substr(0, space);
    constexpr char LOWER_CASE_BIT = 0x20;
    for (char & letter : name)
        if (letter >= 'A' && letter <= 'Z') letter |= LOWER_CASE_BIT;
    for (const PeerTopic * topic : PEER_TOPICS)
        for (const GameCommand & command : topic->commands)
            if (name == command.name)
                return command.call(player, space == commandLine.npos ? "" : commandLine.substr(space + 1));
    const bool isPlayerReport = name == "report" || name == "ignore";
    GameSendSystemText(
        player,
        "Unknown command: /" + name +
            (isPlayerReport ? ". To stop receiving messages from a player, ignore them in the friends window."
                            : ". Try /wave, /bow, /cheer or /dance. /commands lists all commands."));
}

static void OnSay(GamePlayer & player, const ChatSay & request) {
    const char16_t * text = request.text + 1;
    switch (request.text[0]) {
    case 0: return;
    case '!': return SayToInstance(player, CHAT_ALL, text);
    case '$': return SayToInstance(player, CHAT_TRADE, text);
    case '#': return SayToTeam(player, text);
    case '@': return SayToGuild(player, CHAT_GUILD, text);
    case '%': return SayToGuild(player, CHAT_ALLIANCE, text);
    case '"': return SendWhisper(player, text);
    case '/': return RunCommand(player, text);
    default: return SayToInstance(player, CHAT_ALL, request.text);
    }
}

static const GameHandler HANDLERS[] = {GameHandles<OnSay>()};
static const GameCommand COMMANDS[] = {{"commands", "lists all commands", RunHelpCommand}};
const PeerTopic PEER_COMM = {.handlers = HANDLERS, .commands = COMMANDS};
