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

struct Row {
    u32 name;  // both texts
    u32 done;
};
constexpr Row ROWS[GUILD_REQUESTS] = {{},           {595, 1836},  {596, 1837},    {605, 27934},  {593, 1846},
                                      {592, 1845},  {599, 27935}, {594, 27932},   {607, 27933},  {598, 1840},
                                      {600, 1841},  {602, 1847},  {603, 1848},    {604, 1849},   {610, 27936},
                                      {624, 27937}, {606, 1851},  {27532, 27938}, {27533, 27939}};

struct Refusal {
    u32 requests;  // a bit each
    u32 result;    // GuildResult; ANY: all others
    u32 text;
};
constexpr u32 ANY = ~0u;
constexpr u32 Of(GuildRequest request) { return 1u << request; }
constexpr u32 INVITES = Of(GUILD_INVITE_AS_MEMBER) | Of(GUILD_INVITE_AS_GUEST),
              REMOVES = Of(GUILD_CANCEL_INVITE) | Of(GUILD_KICK),
              MEMBERSHIP = Of(GUILD_ACCEPT_MEMBERSHIP) | Of(GUILD_DECLINE_MEMBERSHIP),
              ALLIANCE = Of(GUILD_ACCEPT_ALLIANCE) | Of(GUILD_DECLINE_ALLIANCE);

constexpr Refusal REFUSALS[] = {
    {Of(GUILD_DEMOTE), GUILD_RESULT_RANK_TOO_LOW, 619},
    {Of(GUILD_DEMOTE), GUILD_RESULT_TARGET_RANK_TOO_HIGH, 620},
    {Of(GUILD_DEMOTE), GUILD_RESULT_RANK_LIMIT, 621},
    {Of(GUILD_SET_LEADER), GUILD_RESULT_RANK_TOO_LOW, 622},
    {Of(GUILD_SET_LEADER), GUILD_RESULT_TARGET_RANK_TOO_HIGH, 623},
    {Of(GUILD_DISBAND), GUILD_RESULT_HAS_ALLIES, 1852},
    {Of(GUILD_DISBAND), GUILD_RESULT_NOT_A_MEMBER, 643},
    {Of(GUILD_DISBAND), ANY, 641},
    {MEMBERSHIP, GUILD_RESULT_NO_INVITATION, 1835},
    {Of(GUILD_INVITE_GUILD), GUILD_RESULT_UNKNOWN_GUILD, 1842},
    {Of(GUILD_INVITE_GUILD), GUILD_RESULT_OTHER_FACTION, 32230},
    {Of(GUILD_INVITE_GUILD), GUILD_RESULT_IN_OTHER_ALLIANCE, 1843},
    {Of(GUILD_INVITE_GUILD), GUILD_RESULT_NO_LEADER, 32926},
    {Of(GUILD_INVITE_GUILD), GUILD_RESULT_TOO_SMALL, 28236},
    {Of(GUILD_INVITE_GUILD), GUILD_RESULT_ALLIED, 28234},
    {Of(GUILD_INVITE_GUILD), GUILD_RESULT_IN_OTHER_GUILD, 28235},
    {Of(GUILD_INVITE_GUILD), GUILD_RESULT_ALLIANCE_FULL, 31698},
    {Of(GUILD_INVITE_GUILD), GUILD_RESULT_NOT_ENOUGH_GOLD, 28237},
    {Of(GUILD_INVITE_GUILD), GUILD_RESULT_RANK_TOO_LOW, 632},
    {INVITES, GUILD_RESULT_TOO_SMALL, 1095},
    {INVITES, GUILD_RESULT_UNKNOWN_PLAYER, 629},
    {INVITES, GUILD_RESULT_ALREADY_MEMBER, 625},
    {INVITES, GUILD_RESULT_IN_OTHER_GUILD, 626},
    {INVITES, GUILD_RESULT_ALREADY_INVITED, 628},
    {INVITES, GUILD_RESULT_FULL, 627},
    {INVITES, GUILD_RESULT_REFUSES_INVITES, 630},
    {INVITES, GUILD_RESULT_NOT_ENOUGH_GOLD, 631},
    {INVITES, GUILD_RESULT_RANK_TOO_LOW, 632},
    {INVITES, GUILD_RESULT_TARGET_RANK_TOO_HIGH, 633},
    {REMOVES, GUILD_RESULT_NOT_A_MEMBER, 643},
    {REMOVES, GUILD_RESULT_RANK_TOO_LOW, 634},
    {REMOVES, GUILD_RESULT_TARGET_RANK_TOO_HIGH, 635},
    {Of(GUILD_REMOVE_GUILD), GUILD_RESULT_ALLIED, 28239},
    {Of(GUILD_REMOVE_GUILD), GUILD_RESULT_RANK_TOO_LOW, 28238},
    {Of(GUILD_LEAVE_ALLIANCE), GUILD_RESULT_IS_LEADER, 28240},
    {Of(GUILD_LEAVE), GUILD_RESULT_NOT_A_MEMBER, 643},
    {Of(GUILD_LEAVE), GUILD_RESULT_IS_LEADER, 28241},
    {Of(GUILD_PROMOTE), GUILD_RESULT_RANK_TOO_LOW, 637},
    {Of(GUILD_PROMOTE), GUILD_RESULT_TARGET_RANK_TOO_HIGH, 638},
    {Of(GUILD_PROMOTE), GUILD_RESULT_RANK_LIMIT, 639},
    {Of(GUILD_CANCEL_GUILD_INVITE), GUILD_RESULT_NO_INVITATION, 1838},
    {Of(GUILD_CANCEL_GUILD_INVITE), GUILD_RESULT_RANK_TOO_LOW, 1839},
    {Of(GUILD_CANCEL_GUEST), GUILD_RESULT_NO_INVITATION, 27928},
    {Of(GUILD_CANCEL_GUEST), GUILD_RESULT_RANK_TOO_LOW, 27929},
    {ALLIANCE, GUILD_RESULT_UNKNOWN_GUILD, 34372},
    {ALLIANCE, GUILD_RESULT_NO_INVITATION, 642},
    {ANY, GUILD_RESULT_BUSY, 71292},
};

struct Pending {
    u32 number;
    GuildRequest request;
    std::u16string name;
};
struct Requests {
    FrameId window = FRAME_NONE;
    u32 last = 0;  // counts on over all windows: a late answer is nobody else's
    std::vector<Pending> pending;
} s_requests;

}  // namespace

void GuildRequestsBegin(FrameId window) { s_requests.window = window; }
void GuildRequestsEnd() { s_requests.window = FRAME_NONE, s_requests.pending.clear(); }

static Pending * Find(u32 number) {
    const auto found = std::ranges::find(s_requests.pending, number, &Pending::number);
    return found == s_requests.pending.end() ? nullptr : &*found;
}

u32 GuildRequestStart(GuildRequest request, const char16_t * name, u32 number) {
    if (!VERIFY(request && request < GUILD_REQUESTS)) return 0;
    const u32 own = ++s_requests.last;
    s_requests.pending.push_back({own, request, name ? name : u""});
    if (!GuildCliSendRequest(request, own, name, number))
        std::erase_if(s_requests.pending, [=](const Pending & each) { return each.number == own; });
    return Find(own) ? own : 0;
}

static const CodedChar * Explain(const Pending & pending, u32 result) {
    constexpr TextId TEXT_OTHER{617};
    const CodedChar * name = GmEscapeMarkup(pending.name.c_str());
    const auto found = std::ranges::find_if(REFUSALS, [&](const Refusal & each) {
        return each.requests & Of(pending.request) && (each.result == result || each.result == ANY);
    });
    if (found != std::end(REFUSALS)) return TextEncode(TextId{found->text}, {{TEXT_CODED1, name}});
    return TextEncode(TEXT_OTHER, {{TEXT_CODED1, TextEncode(TextId{ROWS[pending.request].name})},
                                   {TEXT_CODED2, name},
                                   {TEXT_NUM1, result}});
}

void GuildRequestAnswered(const GuildRequestCompleted & answer) {
    constexpr u32 SOUND_JOINED = 122703;
    const auto * found = Find(answer.transaction);
    if (!found) return;
    const Pending pending = *found;
    std::erase_if(s_requests.pending, [&](const Pending & each) { return each.number == pending.number; });
    if (answer.result) {
        constexpr u32 CHILD_ERROR = 0x100;
        UiErrorCreateDialog(s_requests.window, CHILD_ERROR, Explain(pending, answer.result));
        return;
    }
    if (pending.request == GUILD_ACCEPT_MEMBERSHIP)
        SndPlay(FilePath(SOUND_JOINED), SND_TYPE_UI | SND_FLAG_NO_HANDLE);
    CommPostCodedText(CHAT_NOTICE, TextEncode(TextId{ROWS[pending.request].done},
                                              {{TEXT_CODED1, GmEscapeMarkup(pending.name.c_str())}}));
}

FrameId GuildAskPlayer(FrameId parent, u32 childCode, const CodedChar * question) {
    const FrameId dialog = FrameCreate(parent, DLGMSG_STYLE_YES | DLGMSG_STYLE_NO | DLGMSG_STYLE_QUESTION,
                                       childCode, UiCtlDlgMsgProc, question);
    FrameSubclass(dialog, UiCtlDlgProc);
    DlgMsgSetBtnText(dialog, DLGMSG_BTN_YES, TextEncode(TEXT_YES));
    DlgMsgSetBtnText(dialog, DLGMSG_BTN_NO, TextEncode(TEXT_NO));
    return dialog;
}
