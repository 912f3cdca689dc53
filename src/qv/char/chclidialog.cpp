/*
 * Checks incoming messages about dialogues, speech, notices and votes, passes them on as frame
 * events, and sends the player's answers back. Only notices are also stored, in the topic state,
 * so that CharCliNoticeEnum can list them after their event has gone by. Coded texts are validated
 * before they are converted for an event, and a message that fails a check is dropped whole.
 */
#include "qv/char/chclidialog.h"
#include "base/rtl/str.h"
#include "engine/text/text.h"
#include "qv/char/chcli.h"
#include "qv/const/constskill.h"
#include "qv/state/msg/chclidialog.h"
#include "qv/state/topic.h"
#include <deque>
#include <string>

namespace {

struct Notice {
    std::u16string text;
    bool isTitle, replacesOthers;
};
struct Notices {
    static constexpr Topic TOPIC = TOPIC_CHCLIDIALOG;
    static constexpr usize MAX_NOTICES = 64;

    std::deque<Notice> notices;
};

}  // namespace

// --- messages ---

static void OnDialog(const DialogMsg & message) {
    // An empty text is let through, unlike in OnButton, because it is how the server ends a
    // dialogue.
    if (!TOPIC_CHECK(message.agent < AGENT_IDS && TopicIsValidText(message.text))) return;
    FrameBroadcast(DialogOpened{message.agent, TopicCodedText(message.text), message.isGadget != 0});
}

static void OnButton(const DialogButtonMsg & message) {
    if (!TOPIC_CHECK(message.text[0] && TopicIsValidText(message.text))) return;
    // The field holds a skill only for DIALOG_SKILL. For other kinds it may be the id of a web
    // page, so the limit of SKILLS must not apply to them.
    if (!TOPIC_CHECK(message.kind != DIALOG_SKILL || message.skillOrUrlId < SKILLS)) return;
    FrameBroadcast(
        DialogButtonAdded{message.kind, TopicCodedText(message.text), message.answer, message.skillOrUrlId});
}

static void OnSpeech(const DialogSpeechMsg & message) {
    if (!TOPIC_CHECK(message.agent < AGENT_IDS && message.text[0]) ||
        !TOPIC_CHECK(TopicIsValidText(message.text) && TopicIsValidText(message.speaker)))
        return;
    // A message without a speaker falls back to the name of the agent.
    const CodedChar * speaker =
        message.speaker[0] ? TopicCodedText(message.speaker) : CharCliAgentGetName(message.agent);
    FrameBroadcast(AgentSpoke{.agent = message.agent,
                              .speaker = speaker,
                              .text = TopicCodedText(message.text),
                              .displayMs = message.displayMs,
                              .isSpeech = message.isSpeech != 0});
}

static void OnNotice(const DialogNoticeMsg & message) {
    if (!TOPIC_CHECK(message.text[0] && TopicIsValidText(message.text))) return;
    std::deque<Notice> & notices = TopicState<Notices>().notices;
    // Clearing comes before the push, so the replacing notice itself stays in the list.
    if (message.replacesOthers) notices.clear();
    // At 64 notices the oldest makes room, so the list never exceeds MAX_NOTICES.
    if (notices.size() == Notices::MAX_NOTICES) notices.pop_front();
    notices.push_back({message.text, message.isTitle != 0, message.replacesOthers != 0});
    FrameBroadcast(
        NoticeAdded{TopicCodedText(message.text), message.isTitle != 0, message.replacesOthers != 0});
}

static void OnNoticesRemoved(const DialogNoticesRemovedMsg &) {
    TopicState<Notices>().notices.clear();
    FrameBroadcast(NoticesCleared{});
}

static void OnVote(const DialogVoteOpenedMsg & message) {
    // Listeners that keep the name must copy it, since the cleaned string need not outlive this
    // statement.
    if (TOPIC_CHECK(message.player[0]))
        FrameBroadcast(VoteOpened{message.canReportLeech != 0, TopicCleanName(message.player).c_str()});
}

static void OnCredits(const DialogCreditsMsg & message) { FrameBroadcast(CreditsRequested{message.chapter}); }

static constexpr MsgDef SENT[] = {MsgSent<DialogAnswer>(), MsgSent<DialogAnswerGadget>(),
                                  MsgSent<DialogVote>()};
static constexpr MsgDef RECEIVED[] = {MsgReceived<OnDialog>(),         MsgReceived<OnButton>(),
                                      MsgReceived<OnSpeech>(),         MsgReceived<OnNotice>(),
                                      MsgReceived<OnNoticesRemoved>(), MsgReceived<OnVote>(),
                                      MsgReceived<OnCredits>()};
const TopicMessages CHCLIDIALOG_MESSAGES = {SENT, RECEIVED};

// --- requests and queries ---

bool CharCliSendDialog(u32 answer) {
    return CharCliIsPlayerAlive() && TopicSend(DialogAnswer{.answer = answer});
}
bool CharCliSendGadgetAnswer(u32 answer) {
    return CharCliIsPlayerAlive() && TopicSend(DialogAnswerGadget{.answer = answer});
}

bool CharCliVoteKick(const char16_t * player, u32 reason) {
    // Reasons 0 to 5 pass, including those without a name in CharVote.
    if (!VERIFY(reason < CHAR_VOTES)) return false;
    DialogVote vote = {.reason = reason};
    StrCopy(vote.player, player, ArrayLength(vote.player));
    return TopicSend(vote);
}

bool CharCliNoticeEnum(u32 * cursor, CharNotice * notice) {
    const std::deque<Notice> & notices = TopicState<Notices>().notices;
    // The cursor is an index into the list, so finish the loop before new messages can remove
    // notices and shift the rest.
    if (*cursor >= notices.size()) return false;
    const Notice & next = notices[(*cursor)++];
    *notice = {TopicCodedText(next.text.c_str()), next.isTitle, next.replacesOthers};
    return true;
}
