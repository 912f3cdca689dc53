#include "qv/ui/game/guild/guildrequests.h"
#include "base/archive/filepath.h"
#include "engine/controls/view/dlgmsg.h"
#include "engine/sound/sound.h"
#include "qv/comm/comm.h"
#include "qv/ui/controls/uictldlg.h"
#include "qv/ui/controls/uictlview.h"
#include "qv/ui/game/controls/gmtext.h"
#include "qv/ui/uiart.h"
#include "qv/ui/uierror.h"
#include <algorithm>
#include <string>
#include <vector>

namespace {

struct RequestTexts {
    u32 nameText;  // name of the request
    u32 doneText;  // notice after success
};
constexpr RequestTexts REQUEST_TEXTS[GUILD_REQUESTS] = {
    {},           {595, 1836},  {596, 1837}, {605, 27934},   {593, 1846},   {592, 1845}, {599, 27935},
    {594, 27932}, {607, 27933}, {598, 1840}, {600, 1841},    {602, 1847},   {603, 1848}, {604, 1849},
    {610, 27936}, {624, 27937}, {606, 1851}, {27532, 27938}, {27533, 27939}};

struct Refusal {
    u32 requests;  // bit n = GuildRequest n
    u32 result;    // GuildResult; ANY_RESULT: all results not listed earlier
    u32 text;
};
constexpr u32 ANY_RESULT = ~0u;
constexpr u32 RequestBit(GuildRequest request) { return 1u << request; }
constexpr u32 INVITE_REQUESTS = RequestBit(GUILD_INVITE_AS_MEMBER) | RequestBit(GUILD_INVITE_AS_GUEST),
              REMOVE_REQUESTS = RequestBit(GUILD_CANCEL_INVITE) | RequestBit(GUILD_KICK),
              MEMBERSHIP_ANSWERS = RequestBit(GUILD_ACCEPT_MEMBERSHIP) | RequestBit(GUILD_DECLINE_MEMBERSHIP),
              ALLIANCE_ANSWERS = RequestBit(GUILD_ACCEPT_ALLIANCE) | RequestBit(GUILD_DECLINE_ALLIANCE);

constexpr Refusal REFUSALS[] = {
    {RequestBit(GUILD_DEMOTE), GUILD_RESULT_RANK_TOO_LOW, 619},
    {RequestBit(GUILD_DEMOTE), GUILD_RESULT_TARGET_RANK_TOO_HIGH, 620},
    {RequestBit(GUILD_DEMOTE), GUILD_RESULT_RANK_LIMIT, 621},
    {RequestBit(GUILD_SET_LEADER), GUILD_RESULT_RANK_TOO_LOW, 622},
    {RequestBit(GUILD_SET_LEADER), GUILD_RESULT_TARGET_RANK_TOO_HIGH, 623},
    {RequestBit(GUILD_DISBAND), GUILD_RESULT_HAS_ALLIES, 1852},
    {RequestBit(GUILD_DISBAND), GUILD_RESULT_NOT_A_MEMBER, 643},
    {RequestBit(GUILD_DISBAND), ANY_RESULT, 641},
    {MEMBERSHIP_ANSWERS, GUILD_RESULT_NO_INVITATION, 1835},
    {RequestBit(GUILD_INVITE_GUILD), GUILD_RESULT_UNKNOWN_GUILD, 1842},
    {RequestBit(GUILD_INVITE_GUILD), GUILD_RESULT_OTHER_FACTION, 32230},
    {RequestBit(GUILD_INVITE_GUILD), GUILD_RESULT_IN_OTHER_ALLIANCE, 1843},
    {RequestBit(GUILD_INVITE_GUILD), GUILD_RESULT_NO_LEADER, 32926},
    {RequestBit(GUILD_INVITE_GUILD), GUILD_RESULT_TOO_SMALL, 28236},
    {RequestBit(GUILD_INVITE_GUILD), GUILD_RESULT_ALLIED, 28234},
    {RequestBit(GUILD_INVITE_GUILD), GUILD_RESULT_IN_OTHER_GUILD, 28235},
    {RequestBit(GUILD_INVITE_GUILD), GUILD_RESULT_ALLIANCE_FULL, 31698},
    {RequestBit(GUILD_INVITE_GUILD), GUILD_RESULT_NOT_ENOUGH_GOLD, 28237},
    {RequestBit(GUILD_INVITE_GUILD), GUILD_RESULT_RANK_TOO_LOW, 632},
    {INVITE_REQUESTS, GUILD_RESULT_TOO_SMALL, 1095},
    {INVITE_REQUESTS, GUILD_RESULT_UNKNOWN_PLAYER, 629},
    {INVITE_REQUESTS, GUILD_RESULT_ALREADY_MEMBER, 625},
    {INVITE_REQUESTS, GUILD_RESULT_IN_OTHER_GUILD, 626},
    {INVITE_REQUESTS, GUILD_RESULT_ALREADY_INVITED, 628},
    {INVITE_REQUESTS, GUILD_RESULT_FULL, 627},
    {INVITE_REQUESTS, GUILD_RESULT_REFUSES_INVITES, 630},
    {INVITE_REQUESTS, GUILD_RESULT_NOT_ENOUGH_GOLD, 631},
    {INVITE_REQUESTS, GUILD_RESULT_RANK_TOO_LOW, 632},
    {INVITE_REQUESTS, GUILD_RESULT_TARGET_RANK_TOO_HIGH, 633},
    {REMOVE_REQUESTS, GUILD_RESULT_NOT_A_MEMBER, 643},
    {REMOVE_REQUESTS, GUILD_RESULT_RANK_TOO_LOW, 634},
    {REMOVE_REQUESTS, GUILD_RESULT_TARGET_RANK_TOO_HIGH, 635},
    {RequestBit(GUILD_REMOVE_GUILD), GUILD_RESULT_ALLIED, 28239},
    {RequestBit(GUILD_REMOVE_GUILD), GUILD_RESULT_RANK_TOO_LOW, 28238},
    {RequestBit(GUILD_LEAVE_ALLIANCE), GUILD_RESULT_IS_LEADER, 28240},
    {RequestBit(GUILD_LEAVE), GUILD_RESULT_NOT_A_MEMBER, 643},
    {RequestBit(GUILD_LEAVE), GUILD_RESULT_IS_LEADER, 28241},
    {RequestBit(GUILD_PROMOTE), GUILD_RESULT_RANK_TOO_LOW, 637},
    {RequestBit(GUILD_PROMOTE), GUILD_RESULT_TARGET_RANK_TOO_HIGH, 638},
    {RequestBit(GUILD_PROMOTE), GUILD_RESULT_RANK_LIMIT, 639},
    {RequestBit(GUILD_CANCEL_GUILD_INVITE), GUILD_RESULT_NO_INVITATION, 1838},
    {RequestBit(GUILD_CANCEL_GUILD_INVITE), GUILD_RESULT_RANK_TOO_LOW, 1839},
    {RequestBit(GUILD_CANCEL_GUEST), GUILD_RESULT_NO_INVITATION, 27928},
    {RequestBit(GUILD_CANCEL_GUEST), GUILD_RESULT_RANK_TOO_LOW, 27929},
    {ALLIANCE_ANSWERS, GUILD_RESULT_UNKNOWN_GUILD, 34372},
    {ALLIANCE_ANSWERS, GUILD_RESULT_NO_INVITATION, 642},
    {ANY_RESULT, GUILD_RESULT_BUSY, 71292},
};

struct PendingRequest {
    u32 transaction;
    GuildRequest request;
    std::u16string name;
};
struct PendingRequests {
    FrameId window = FRAME_NONE;
    u32 lastTransaction = 0;  // never reset, so that a late answer cannot match a request of a new window
    std::vector<PendingRequest> pending;
} s_requests;

}  // namespace

void GuildRequestsBegin(FrameId window) { s_requests.window = window; }
void GuildRequestsEnd() { s_requests.window = FRAME_NONE, s_requests.pending.clear(); }

static PendingRequest * FindPendingRequest(u32 transaction) {
    const auto found = std::ranges::find(s_requests.pending, transaction, &PendingRequest::transaction);
    return found == s_requests.pending.end() ? nullptr : &*found;
}

u32 GuildRequestStart(GuildRequest request, const char16_t * name, u32 targetId) {
    if (!VERIFY(request && request < GUILD_REQUESTS)) return 0;
    const u32 newTransaction = ++s_requests.lastTransaction;
    s_requests.pending.push_back({newTransaction, request, name ? name : u""});
    if (!GuildCliSendRequest(request, newTransaction, name, targetId))
        std::erase_if(s_requests.pending,
                      [=](const PendingRequest & pending) { return pending.transaction == newTransaction; });
    // The request may have failed, or may have been answered while it was sent.
    return FindPendingRequest(newTransaction) ? newTransaction : 0;
}

static const CodedChar * GetErrorText(const PendingRequest & pending, u32 result) {
    constexpr TextId TEXT_UNKNOWN_ERROR{617};
    const CodedChar * name = GmEscapeMarkup(pending.name.c_str());
    const auto refusalRow = std::ranges::find_if(REFUSALS, [&](const Refusal & refusal) {
        return refusal.requests & RequestBit(pending.request) &&
               (refusal.result == result || refusal.result == ANY_RESULT);
    });
    if (refusalRow != std::end(REFUSALS)) return TextEncode(TextId{refusalRow->text}, {{TEXT_CODED1, name}});
    return TextEncode(TEXT_UNKNOWN_ERROR,
                      {{TEXT_CODED1, TextEncode(TextId{REQUEST_TEXTS[pending.request].nameText})},
                       {TEXT_CODED2, name},
                       {TEXT_NUM1, result}});
}

void GuildFinishRequest(const GuildRequestCompleted & answer) {
    constexpr u32 JOIN_SOUND = 122703;
    const auto * storedRequest = FindPendingRequest(answer.transaction);
    if (!storedRequest) return;
    const PendingRequest pending = *storedRequest;
    std::erase_if(s_requests.pending,
                  [&](const PendingRequest & other) { return other.transaction == pending.transaction; });
    if (answer.result) {
        constexpr u32 CHILD_ERROR = 0x100;
        UiErrorCreateDialog(s_requests.window, CHILD_ERROR, GetErrorText(pending, answer.result));
        return;
    }
    if (pending.request == GUILD_ACCEPT_MEMBERSHIP)
        SndPlay(FilePath(JOIN_SOUND), SND_TYPE_UI | SND_FLAG_NO_HANDLE);
    CommPostCodedText(CHAT_NOTICE, TextEncode(TextId{REQUEST_TEXTS[pending.request].doneText},
                                              {{TEXT_CODED1, GmEscapeMarkup(pending.name.c_str())}}));
}

FrameId GuildCreateConfirmDialog(FrameId parent, u32 childCode, const CodedChar * question) {
    const FrameId dialog = FrameCreate(parent, DLGMSG_STYLE_YES | DLGMSG_STYLE_NO | DLGMSG_STYLE_QUESTION,
                                       childCode, UiCtlDlgMsgProc, question);
    FrameSubclass(dialog, UiCtlDlgProc);
    DlgMsgSetBtnText(dialog, DLGMSG_BTN_YES, TextEncode(TEXT_YES));
    DlgMsgSetBtnText(dialog, DLGMSG_BTN_NO, TextEncode(TEXT_NO));
    return dialog;
}
