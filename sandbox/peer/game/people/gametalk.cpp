// Dialogues with NPCs, notices and votes.
#include "sandbox/peer/game/people/gametalk.h"
#include "base/rtl/str.h"
#include "qv/comm/comm.h"
#include "qv/state/msg/chclidialog.h"
#include "qv/state/msg/comm.h"
#include "sandbox/peer/game/mission/gamemission.h"
#include <cstdlib>

namespace {

struct Conversation {
    static constexpr Topic TOPIC = TOPIC_CHCLIDIALOG;

    u32 speakerId = 0;
    std::vector<GameDialogOption> options;  // of the last text
};

template <u32 N>
void EncodePlainText(char16_t (&dest)[N], const std::string & text) {
    char16_t wide[N / 2];
    StrFromUtf8(wide, text.c_str(), ArrayLength(wide));
    GameCopyText(dest, TextEncode(TEXT_PLAIN, {{TEXT_STR1, wide}}));
}

}  // namespace

void GameShowDialog(GamePlayer & player, const GameAgent & speaker, const std::string & text,
                    std::vector<GameDialogOption> options) {
    DialogMsg msg = {.agent = speaker.id, .isGadget = speaker.type == GAME_AGENT_GADGET};
    EncodePlainText(msg.text, text);
    player.Send(msg);
    for (u32 i = 0; i < options.size(); ++i) {
        if (options[i].text.empty()) continue;
        DialogButtonMsg button = {
            .kind = options[i].kind, .answer = i + 1, .skillOrUrlId = options[i].skillOrUrlId};
        EncodePlainText(button.text, options[i].text);
        player.Send(button);
    }
    player.states.Get<Conversation>() = {speaker.id, std::move(options)};
}

void GameCloseDialog(GamePlayer & player) {
    player.states.Get<Conversation>() = {};
    player.Send(DialogMsg{});
}

void GameBeginConversation(GamePlayer & player, GameAgent & npc) {
    const GameAgent::Proc onTalk = npc.onTalk;  // may remove the NPC
    if (!GameTalkAboutQuests(player, npc)) onTalk(player, npc);
}

void GameSendSpeech(GamePlayer & player, const GameAgent & speaker, const std::string & text) {
    DialogSpeechMsg msg = {.agent = speaker.id};
    EncodePlainText(msg.text, text);
    player.Send(msg);
}

void GameSendSpeechBubble(GamePlayer & player, const GameAgent & speaker, const std::string & text) {
    ChatAgentMsg msg = {.channel = CHAT_LOCAL, .agent = speaker.id};
    EncodePlainText(msg.text, text);
    GameCopyText(msg.sender, TextEncode(TEXT_PLAIN, {{TEXT_STR1, speaker.name.c_str()}}));
    player.Send(msg);
}

void GameShowNotice(GamePlayer & player, const std::string & text, const GameNoticeOptions & options) {
    DialogNoticeMsg msg = {.isTitle = options.isTitle, .replacesOthers = options.replacesOthers};
    EncodePlainText(msg.text, text);
    player.Send(msg);
}

// --- selected options

static void ExecuteDialogOption(GamePlayer & player, u32 optionNumber) {
    const Conversation conversation = std::exchange(player.states.Get<Conversation>(), {});
    GameAgent * speaker = player.instance ? GameFindAgent(*player.instance, conversation.speakerId) : nullptr;
    const bool isValid = speaker && optionNumber && optionNumber <= conversation.options.size();
    if (isValid && conversation.options[optionNumber - 1].onSelect)
        conversation.options[optionNumber - 1].onSelect(player, *speaker);
    else
        GameCloseDialog(player);
}
static void OnAnswer(GamePlayer & player, const DialogAnswer & request) {
    const bool isServiceAnswer = request.answer >> 24;  // handled by gameservices.cpp
    if (!isServiceAnswer) ExecuteDialogOption(player, request.answer);
}
static void OnGadgetAnswer(GamePlayer & player, const DialogAnswerGadget & request) {
    ExecuteDialogOption(player, request.answer);
}

static void OnVote(GamePlayer & player, const DialogVote &) {
    GameSendSystemText(
        player, "Votes are not counted here. The party leader can remove members, and you can leave the "
                "party. To stop receiving messages from a player, ignore them in the friends window.");
}

// --- commands

static void RunNoticeCommand(GamePlayer & player, const std::string & text) {
    if (text.empty()) return player.Send(DialogNoticesRemovedMsg{});
    GameShowNotice(player, text);
}
static void RunNewsCommand(GamePlayer & player, const std::string &) {
    GameShowNotice(player, "Harbour news", {.isTitle = true, .replacesOthers = true});
    GameShowNotice(player, "The ferry to the marsh leaves at dusk.");
    GameShowNotice(player, "Lanterns are half price until the fair is over.");
}
static void RunVoteCommand(GamePlayer & player, const std::string & name) {
    DialogVoteOpenedMsg vote = {.canReportLeech = 1};
    StrFromUtf8(vote.player, name.empty() ? "Wren Hallow" : name.c_str(), ArrayLength(vote.player));
    player.Send(vote);
}
static void RunCreditsCommand(GamePlayer & player, const std::string & chapter) {
    constexpr u32 DEFAULT_CHAPTER = 2;
    const int requestedChapter = std::atoi(chapter.c_str());
    player.Send(DialogCreditsMsg{.chapter = requestedChapter > 0 ? static_cast<u32>(requestedChapter)
                                                                 : DEFAULT_CHAPTER});
}

static const GameHandler HANDLERS[] = {GameHandles<OnAnswer>(), GameHandles<OnGadgetAnswer>(),
                                       GameHandles<OnVote>()};
static const GameCommand COMMANDS[] = {
    {"notice", "TEXT: shows a notice in the middle of the screen; without a text, removes all",
     RunNoticeCommand},
    {"news", "shows three notices", RunNewsCommand},
    {"vote", "NAME: asks you why this player should be removed", RunVoteCommand},
    {"credits", "CHAPTER: shows the credits", RunCreditsCommand}};
const PeerTopic PEER_CHCLIDIALOG = {.handlers = HANDLERS, .commands = COMMANDS};
