// A new player's first session, from creating an account to logging out. The next session restores everything.
#include "playsession.h"
#include "qv/const/constkey.h"
#include "qv/pref/prapi.h"

TEST(Journey, NextSessionRestoresNewPlayersProgress) {
    const TestFolder home;
    RunPlayerProcess(home, [&](Player & player) {
        PlaySession session(player);
        session.RunSteps({&PlaySession::CreateAccount, &PlaySession::LogIn, &PlaySession::CreateCharacter});
        player.TakeScreenshot("session_town");
        session.RunSteps({&PlaySession::AcceptQuest, &PlaySession::BuyItem, &PlaySession::EquipItem,
                          &PlaySession::ChangeSkills, &PlaySession::SaveSkillTemplate, &PlaySession::AddHero,
                          &PlaySession::LeaveTown, &PlaySession::FightAndLoot});
        player.TakeScreenshot("session_loot");
        session.RunSteps({&PlaySession::DieAndResurrect, &PlaySession::ReturnToTown, &PlaySession::SellItem,
                          &PlaySession::ChangeOptions});
        SavedProgress::Capture().Write(home);
        session.RunSteps({&PlaySession::LogOut});
    });
    if (HasFailure()) return;
    RunPlayerProcess(home, [&](Player & player) {
        PlaySession session(player);
        session.RunSteps({&PlaySession::LogIn, &PlaySession::PlayCharacter});
        SavedProgress::Capture().ExpectWritten(home);
        EXPECT_EQ(PrefGetKeyMap()[u32{'J'}], u32{CONST_KEY_INTERACT});
        EXPECT_TRUE(PrefGetFlag(PREF_FLAG_CHAT_TIMES));
    });
}
