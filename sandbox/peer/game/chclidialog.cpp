// Talks with townsfolk; commands for what the server says by itself.
#include "qv/state/msg/chclidialog.h"
#include "base/rtl/str.h"
#include "sandbox/peer/game/gametalk.h"
#include <cstdlib>

namespace {

struct Talk {
    static constexpr Topic TOPIC = TOPIC_CHCLIDIALOG;

    u32 speaker = 0;
    std::vector<GameAnswer> answers;  // to what was said last
};

template <u32 N>
void PutText(char16_t (&dest)[N], const std::string & text) {
    char16_t wide[N / 2];
    StrFromUtf8(wide, text.c_str(), ArrayLength(wide));
    GameCopyText(dest, TextEncode(TEXT_PLAIN, {{TEXT_STR1, wide}}));
}

}  // namespace

void GameSay(GamePlayer & player, const GameAgent & speaker, const std::string & text,
             std::vector<GameAnswer> answers) {
    DialogMsg tell = {.agent = speaker.id, .isGadget = speaker.type == GAME_AGENT_GADGET};
    PutText(tell.text, text);
    player.Send(tell);
    for (u32 i = 0; i < answers.size(); ++i) {
        if (answers[i].text.empty()) continue;
        DialogButtonMsg button = {.kind = answers[i].kind, .answer = i + 1, .extra = answers[i].extra};
        PutText(button.text, answers[i].text);
        player.Send(button);
    }
    player.states.Get<Talk>() = {speaker.id, std::move(answers)};
}

void GameEndTalk(GamePlayer & player) {
    player.states.Get<Talk>() = {};
    player.Send(DialogMsg{});
}

void GameSpeak(GamePlayer & player, const GameAgent & speaker, const std::string & text) {
    DialogSpeechMsg tell = {.agent = speaker.id};
    PutText(tell.text, text);
    player.Send(tell);
}

void GameNotice(GamePlayer & player, const std::string & text, bool isTitle, bool replacesOthers) {
    DialogNoticeMsg tell = {.isTitle = isTitle, .replacesOthers = replacesOthers};
    PutText(tell.text, text);
    player.Send(tell);
}

// --- answers

static void Answer(GamePlayer & player, u32 answer) {
    const Talk talk = std::exchange(player.states.Get<Talk>(), {});
    GameAgent * speaker = player.instance ? GameFindAgent(*player.instance, talk.speaker) : nullptr;
    const bool isKnown = speaker && answer && answer <= talk.answers.size();
    if (isKnown && talk.answers[answer - 1].proc)
        talk.answers[answer - 1].proc(player, *speaker);
    else
        GameEndTalk(player);
}
static void OnAnswer(GamePlayer & player, const DialogAnswer & message) {
    const bool isOfService = message.answer >> 24;  // of a trainer's window, for one (chcliservice.cpp)
    if (!isOfService) Answer(player, message.answer);
}
static void OnGadgetAnswer(GamePlayer & player, const DialogAnswerGadget & message) {
    Answer(player, message.answer);
}

static void OnVote(GamePlayer & player, const DialogVote &) {
    GameSendSystemText(
        player, "Votes are not counted here. The party leader can remove a member, and everyone can leave "
                "the party. To stop receiving messages from a player, ignore them in the friends window.");
}

// --- commands

static void DoNotice(GamePlayer & player, const std::string & text) {
    if (text.empty()) return player.Send(DialogNoticesRemovedMsg{});
    GameNotice(player, text);
}
static void DoNews(GamePlayer & player, const std::string &) {
    GameNotice(player, "Harbour news", true, true);
    GameNotice(player, "The ferry to the marsh leaves at dusk.");
    GameNotice(player, "Lanterns are half price until the fair is over.");
}
static void DoVote(GamePlayer & player, const std::string & name) {
    DialogVoteOpenedMsg vote = {.canReport = 1};
    StrFromUtf8(vote.player, name.empty() ? "Wren Hallow" : name.c_str(), ArrayLength(vote.player));
    player.Send(vote);
}
static void DoCredits(GamePlayer & player, const std::string & chapter) {
    constexpr u32 FIRST = 2;
    const int wanted = std::atoi(chapter.c_str());
    player.Send(DialogCreditsMsg{.chapter = wanted > 0 ? static_cast<u32>(wanted) : FIRST});
}

static const GameHandler HANDLERS[] = {GameHandles<OnAnswer>(), GameHandles<OnGadgetAnswer>(),
                                       GameHandles<OnVote>()};
static const GameCommand COMMANDS[] = {
    {"notice", "TEXT: shows a notice in the middle of the screen; without a text, removes all", DoNotice},
    {"news", "shows three notices", DoNews},
    {"vote", "NAME: asks you why this player should be removed", DoVote},
    {"credits", "CHAPTER: shows the credits", DoCredits}};
const PeerTopic PEER_CHCLIDIALOG = {.handlers = HANDLERS, .commands = COMMANDS};
