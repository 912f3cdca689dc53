// Who has come or gone: what the friends and the guild tell of one character within two seconds is one notice.
//
// Nothing shows them yet.
#include "qv/ui/game/social/person.h"
#include "base/rtl/str.h"
#include <string>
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

}  // namespace

void PersonNoticeFriend(bool hasCome, const char16_t * friendName, const char16_t * character) {
    if (character[0]) Get(hasCome, character).friendName = friendName;
}
void PersonNoticeGuildMember(bool hasCome, const char16_t * member, const char16_t * character) {
    if (character[0]) Get(hasCome, character).member = member;
}
void PersonNoticesUpdate(f32 seconds) {
    std::erase_if(s_notices, [=](Notice & notice) { return (notice.seconds -= seconds) <= 0; });
}
void PersonNoticesClear() { s_notices.clear(); }
