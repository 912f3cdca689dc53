// Collects events of friends and guild members who log in or out. Events for the same character within two seconds
// are merged. No window shows them yet. Also records the players met in a party.
#include "qv/ui/game/social/person.h"
#include "base/rtl/str.h"
#include "qv/friend/friend.h"
#include "qv/guild/gldcli.h"
#include "qv/mission/mscli.h"
#include "qv/party/pycli.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/game/view/gmcontext.h"
#include <string>
#include <string_view>
#include <vector>

namespace {

// One entry can hold both names, so a character who is a friend and also a guild member yields one
// notice instead of two.
struct Notice {
    bool hasLoggedIn;
    f32 secondsLeft;  // to merge further events
    std::u16string characterName, friendName, memberName;
};
// Shared by the whole file and not owned by the frame, so entries survive it until
// PersonNoticesClear.
std::vector<Notice> s_notices;

// Logging in and logging out are kept apart, so a quick relog gives two entries. A match keeps its
// remaining time and is not extended. Use the reference at once, since a later addition or removal
// can invalidate it.
Notice & FindOrAddNotice(bool hasLoggedIn, const char16_t * characterName) {
    constexpr f32 MERGE_SECONDS = 2;
    for (Notice & notice : s_notices)
        if (notice.hasLoggedIn == hasLoggedIn && !StrCmpI(notice.characterName.c_str(), characterName))
            return notice;
    return s_notices.emplace_back(Notice{.hasLoggedIn = hasLoggedIn,
                                         .secondsLeft = MERGE_SECONDS,
                                         .characterName = characterName,
                                         .friendName = {},
                                         .memberName = {}});
}

class CPersonEvents final : public UiCtlInstance {
    void OnCreate(FrameParam) override {
        FrameIgnoreMouse(Id());
        FrameSubscribe<FrameMsgTick>(Id());
        Listen<FriendChanged>(&CPersonEvents::OnFriendChanged);
        Listen<GuildMemberChanged>(&CPersonEvents::OnGuildMemberChanged);
        Listen<PartyPlayerAdded>(&CPersonEvents::OnPartyPlayerAdded);
        // An observer has no party of their own whose players could count as met.
        if (!MissionCliIsObserver()) Listen<OwnPartyChanged>(&CPersonEvents::OnOwnPartyChanged);
    }
    void OnTick(const FrameMsgTick & tick) override {
        std::erase_if(s_notices, [&](Notice & notice) { return (notice.secondsLeft -= tick.seconds) <= 0; });
    }

    void OnFriendChanged(const FriendChanged & changed) {
        const FriendRecord * record = changed.friendRecord;
        if (!VERIFY(record) || record->category != FRIEND_FRIEND || !record->characterName[0]) return;
        const bool wasOnline =
            changed.previousStatus != FRIEND_OFFLINE && changed.previousStatus != FRIEND_UNKNOWN;
        const bool isOnline = record->status != FRIEND_OFFLINE;
        // A login counts only if the friend was known to be offline before. A change from unknown
        // to online is merely the first status received and would otherwise report friends who
        // were there all along.
        if (isOnline == wasOnline || (isOnline && changed.previousStatus != FRIEND_OFFLINE)) return;
        FindOrAddNotice(isOnline, record->characterName).friendName = record->accountName;
    }
    void OnGuildMemberChanged(const GuildMemberChanged & changed) {
        const GuildMember * member = changed.member;
        if (!VERIFY(member) || !member->characterName[0]) return;
        const bool isOnline = member->status != FRIEND_OFFLINE,
                   wasOnline = changed.previousStatus != FRIEND_OFFLINE;
        // The player's own login reaches the guild list as well and is not worth a notice.
        const bool isLocalPlayer = std::u16string_view(member->characterName) == MissionCliGetCharacterName();
        if (isOnline != wasOnline && !isLocalPlayer)
            FindOrAddNotice(isOnline, member->characterName).memberName = member->accountName;
    }

    static void RecordPlayerMet(PlayerId player) {
        // Leaves out empty slots, whose player is 0, and the local player, who is part of the own
        // party.
        if (player && player != MissionCliGetPlayerId()) GmRecordPlayerMet(player, FRIEND_MET);
    }
    void OnOwnPartyChanged(const OwnPartyChanged & changed) {
        // Runs until the party returns null, so players who were there before the party changed
        // are recorded too.
        for (u32 i = 0; const PartyPlayer * player = PartyCliGetPlayer(changed.party, i); ++i)
            RecordPlayerMet(player->player);
    }
    void OnPartyPlayerAdded(const PartyPlayerAdded & added) {
        // Players added to a party with a nonzero value here are left out.
        if (added.player && !added.party) RecordPlayerMet(added.player->player);
    }
};

}  // namespace

void PersonEventsProc(const FrameMsg & msg) { UiCtlInstanceProc<CPersonEvents>(msg); }
void PersonNoticesClear() { s_notices.clear(); }
