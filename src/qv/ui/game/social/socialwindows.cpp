/*
 * Connects the social windows to the game view by giving each slot its frame procedure, and fills
 * the hooks through which person events reach the notice list.
 */
#include "qv/ui/game/social/socialwindows.h"
#include "qv/ui/game/social/person.h"
#include "qv/ui/game/view/gmwindows.h"

void SocialBindWindows() {
    GmBind(GM_SLOT_TALK, TalkProc);
    GmBind(GM_SLOT_AGENT_SPEECH_ITEM, SpeechProc);
    GmBind(GM_SLOT_BUNDLE_BLURB, NoticesProc);
    GmBind(GM_SLOT_VOTE, VoteProc);
    GmBind(GM_SLOT_FRIENDS, FriendsProc);
    GmBind(GM_SLOT_CREDITS, CreditsProc);
    GmBind(GM_SLOT_ANIM_MONITOR, AnimMonitorProc);
    GmHooks & hooks = GmHooksGet();
    hooks.personFriend = PersonNoticeFriend;
    hooks.personGuildMember = PersonNoticeGuildMember;
    hooks.personTick = PersonNoticesUpdate;
    // The three person hooks share one function, so each of them empties the list.
    hooks.person = {PersonNoticesClear, PersonNoticesClear, PersonNoticesClear};
}
