// Who has come or gone: what the friends and the guild tell of one character within two seconds is one notice.
//
// Nothing shows them yet.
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

struct Notice {
    bool hasCome;
    f32 seconds;  // until it is due
    std::u16string character, friendName, member;
};
std::vector<Notice> s_notices;

Notice & Get(bool hasCome, const char16_t * character) {
    constexpr f32 WAITS = 2;
    for (Notice & notice : s_notices)
        if (notice.hasCome == hasCome && !StrCmpI(notice.character.c_str(), character)) return notice;
    return s_notices.emplace_back(Notice{hasCome, WAITS, character, {}, {}});
}

class CPersonEvents final : public UiCtlInstance {
    void OnCreate(FrameParam) override {
        FrameIgnoreMouse(Id());
        FrameSubscribe<FrameMsgTick>(Id());
        Listen<FriendChanged>(&CPersonEvents::OnFriend);
        Listen<GuildMemberChanged>(&CPersonEvents::OnGuildMember);
        Listen<PartyPlayerAdded>(&CPersonEvents::OnPartyPlayer);
        if (!MissionCliIsObserver()) Listen<OwnPartyChanged>(&CPersonEvents::OnPartySet);
    }
    void OnTick(const FrameMsgTick & tick) override {
        std::erase_if(s_notices, [&](Notice & notice) { return (notice.seconds -= tick.seconds) <= 0; });
    }

    void OnFriend(const FriendChanged & changed) {
        const FriendRecord * record = changed.friendRecord;
        if (!VERIFY(record) || record->category != FRIEND_FRIEND || !record->characterName[0]) return;
        const bool wasHere =
            changed.previousStatus != FRIEND_OFFLINE && changed.previousStatus != FRIEND_UNKNOWN;
        const bool isHere = record->status != FRIEND_OFFLINE;
        if (isHere == wasHere || (isHere && changed.previousStatus != FRIEND_OFFLINE)) return;
        Get(isHere, record->characterName).friendName = record->accountName;
    }
    void OnGuildMember(const GuildMemberChanged & changed) {
        const GuildMember * member = changed.member;
        if (!VERIFY(member) || !member->characterName[0]) return;
        const bool isHere = member->status != FRIEND_OFFLINE,
                   wasHere = changed.previousStatus != FRIEND_OFFLINE;
        const bool isOwn = std::u16string_view(member->characterName) == MissionCliGetCharacterName();
        if (isHere != wasHere && !isOwn) Get(isHere, member->characterName).member = member->accountName;
    }

    static void RecordMet(PlayerId player) {
        if (player && player != MissionCliGetPlayerId()) GmRecordPlayerMet(player, FRIEND_MET);
    }
    void OnPartySet(const OwnPartyChanged & set) {
        for (u32 i = 0; const PartyPlayer * player = PartyCliGetPlayer(set.party, i); ++i)
            RecordMet(player->player);
    }
    void OnPartyPlayer(const PartyPlayerAdded & added) {
        if (added.player && !added.party) RecordMet(added.player->player);
    }
};

}  // namespace

void PersonEventsProc(const FrameMsg & msg) { UiCtlInstanceProc<CPersonEvents>(msg); }
void PersonNoticesClear() { s_notices.clear(); }
