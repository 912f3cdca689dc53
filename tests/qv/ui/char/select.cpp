// The character selection, operated by mouse and keyboard.
#include "base/rtl/crc.h"
#include "engine/controls/ctlbtn.h"
#include "engine/frame/frameint.h"
#include "engine/text/textcontext.h"
#include "net/const/loginmsg.h"
#include "qv/char/chsummary.h"
#include "qv/chat/chat.h"
#include "qv/const/conststore.h"
#include "qv/net/cli/gcshop.h"
#include "qv/pref/prapi.h"
#include "qv/ui/char/uichslots.h"
#include "qv/ui/uiapi.h"
#include "testlib/player/town.h"
#include "testlib/topicharness.h"
#include <algorithm>
#include <filesystem>
#include <unistd.h>

class CharSelectTest : public testing::Test {
protected:
    void LogIn(const std::string & account) {
        m_player.Type("EditAccount", account + "@sandbox.invalid");
        m_player.Type("EditPassword", "sandbox");
        m_player.PressKey(OS_KEY_ENTER);
        m_player.WaitUntil([] {
            return UiGetState() == UI_STATE_CHAR_SELECT || UiGetState() == UI_STATE_CHAR_CREATE_PREPARE;
        });
        m_player.Wait(600);
    }
    static u32 CountSlots() { return static_cast<u32>(UiCharSlotsGetSorted(UI_CHAR_SORT_SLOT).size()); }
    static std::string NameAt(u32 slot) { return ToUtf8(UiCharSlotsGetSorted(UI_CHAR_SORT_SLOT)[slot].name); }

    Player m_player{{.screen = {800, 600}}};
};

TEST_F(CharSelectTest, ArrowKeysSelectAndEnterPlays) {
    LogIn("player");
    EXPECT_TRUE(m_player.CanSee("3 of 6 slots"));
    for (const Coord2u screen : {Coord2u{3840, 2160}, Coord2u{1024, 768}, Coord2u{800, 600}}) {
        m_player.Resize(screen);
        m_player.Wait(600);
        m_player.TakeScreenshot("select_" + std::to_string(screen.x));
    }
    const std::string names[] = {NameAt(0), NameAt(1), NameAt(2)};
    u32 visibleCharacters = 0;
    for (u32 i = 0; i < 6; ++i) {
        m_player.PressKey(OS_KEY_RIGHT);
        m_player.Wait(400);
        if (!FrameGetOpacity(m_player.Find("Info"))) continue;  // an empty slot
        for (const std::string & name : names) {
            if (!m_player.CanSee(name)) continue;
            ++visibleCharacters;
            EXPECT_EQ(TextGetContext()->isFeminine, name != "Josk Tarrow") << "texts use the wrong sex";
        }
    }
    EXPECT_EQ(visibleCharacters, 3u) << "and three empty slots";
    m_player.PressKey(OS_KEY_ENTER);
    m_player.WaitUntil([] { return UiGetState() == UI_STATE_LOADING; });
}

// The test sends the promotions, because the sandbox's server has none.
TEST_F(CharSelectTest, PromotionHasSizeOfItsImage) {
    constexpr struct {
        u32 flags;
        Coord2f size;
    } OFFERS[] = {{0x8, {244, 256}}, {0x2000, {160, 256}}, {0x4, {263, 392}}};
    LogIn("player");
    EXPECT_FALSE(m_player.Find("Purchase"));
    for (const auto & [flags, size] : OFFERS) {
        const GcShopOffer offer = {NET_SUCCESS, flags};
        FrameBroadcastSystem<FrameMsgAppEvent>({GC_EVENT_OFFER, false, sizeof(offer), &offer});
        m_player.Wait(600);
        EXPECT_EQ(FrameGetGeometry(m_player.WaitForFrame("Purchase")).size, size) << flags;
        m_player.TakeScreenshot("select_offer_" + std::to_string(flags));
    }
}

TEST_F(CharSelectTest, PromotesWhatAccountLacks) {
    m_player.Servers().Run([&] {
        PeerAccount & account = *m_player.Servers().Accounts().Find("player@sandbox.invalid");
        account.ownedExtras &= ~STORE_TALES;
        for (const u32 feature : {STORE_FEATURE_NAME_CHANGE, STORE_FEATURE_MERCENARY,
                                  STORE_FEATURE_FULL_MAKEOVER, STORE_FEATURE_SLOTS})
            account.features[StoreGetAccountFeatures(feature)[0].feature] = 5;
    });
    LogIn("player");
    const GcShopOffer offer = {NET_SUCCESS, 0};
    FrameBroadcastSystem<FrameMsgAppEvent>({GC_EVENT_OFFER, false, sizeof(offer), &offer});
    m_player.WaitForFrame("Purchase");
    m_player.TakeScreenshot("select_offer_tales");
    EXPECT_TRUE(m_player.CanSee("Tales of the old road"));
}

TEST_F(CharSelectTest, DeletesAfterNameIsTyped) {
    LogIn("player");
    const std::string others[] = {NameAt(0), NameAt(1)}, deletedName = NameAt(2);
    while (!m_player.CanSee(deletedName)) m_player.PressKey(OS_KEY_RIGHT);
    m_player.Click("Delete");
    m_player.Type("EdtName", "Somebody Else");
    m_player.TakeScreenshot("delete");
    EXPECT_FALSE(FrameIsEnabled(m_player.Find("BtnYes")));
    m_player.Type("EdtName", deletedName);
    m_player.Click("BtnYes");
    m_player.WaitUntil([&] { return UiCharSlotsCountCharacters() == 2; });
    EXPECT_EQ(NameAt(0), others[0]);
    EXPECT_EQ(NameAt(1), others[1]);
    EXPECT_EQ(UiGetState(), UI_STATE_CHAR_SELECT);
    m_player.WaitUntil([&] { return !FrameGetOpacity(m_player.Find("Info")); });  // selects nobody instead
    EXPECT_FALSE(FrameIsEnabled(m_player.Find("Delete")));
}

// The character is deleted elsewhere while the player types its name: no other one may be deleted instead.
TEST_F(CharSelectTest, DoesNotDeleteAnotherCharacter) {
    LogIn("player");
    const std::string deletedName = NameAt(0);
    while (!m_player.CanSee(deletedName)) m_player.PressKey(OS_KEY_RIGHT);
    m_player.Click("Delete");
    m_player.Type("EdtName", deletedName);
    CharacterMsg deletedMsg = {.deletion = 1};
    CharacterCreatedMsg created = {};
    std::ranges::copy(deletedName, deletedMsg.name), std::ranges::copy(deletedName, created.name);
    TopicHarness::Receive(deletedMsg, MSG_PROTOCOL_LOGIN);
    TopicHarness::Receive(created, MSG_PROTOCOL_LOGIN);  // rebuilds the list
    m_player.WaitUntil([] { return UiCharSlotsCountCharacters() == 2; });
    m_player.Wait(100);
    m_player.Click("BtnYes");
    m_player.Wait(600);
    EXPECT_EQ(UiCharSlotsCountCharacters(), 2u);
}

// The player cancels the wait, but the server deletes the character nevertheless.
TEST_F(CharSelectTest, ShowsDeletionAfterCanceledWait) {
    LogIn("player");
    const std::string deletedName = NameAt(0), others[] = {NameAt(1), NameAt(2)};
    while (!m_player.CanSee(deletedName)) m_player.PressKey(OS_KEY_RIGHT);
    m_player.Servers().Run([&] {
        m_player.Servers().Fail(
            {.messageId = DeleteCharacterRequest::ID, .kind = PeerFault::DELAY, .value = 6000});
    });
    m_player.Click("Delete");
    m_player.Type("EdtName", deletedName);
    m_player.Click("BtnYes");
    m_player.Click("Cancel");
    m_player.WaitForFrame("Play");
    EXPECT_EQ(UiCharSlotsCountCharacters(), 3u);
    m_player.WaitUntil([&] { return UiCharSlotsCountCharacters() == 2; });
    m_player.Wait(600);
    EXPECT_TRUE(m_player.CanSee("2 of 6 slots"));
    EXPECT_EQ(NameAt(1), others[0]);
    EXPECT_EQ(NameAt(2), others[1]);
}

TEST_F(CharSelectTest, RenamesAfterRefusal) {
    LogIn("player");
    const std::string name = NameAt(0);
    while (!m_player.CanSee(name)) m_player.PressKey(OS_KEY_RIGHT);
    m_player.Click("CharRename");
    m_player.TakeScreenshot("rename");
    m_player.Type("PresentName", name);
    const auto rename = [&](const std::string & newName) {
        m_player.Type("EdtNewName", newName);
        m_player.TakeScreenshot("rename_typed");
        m_player.Click("BtnRename");
        m_player.Click("Yes");
    };
    rename(NameAt(1));
    m_player.Click("OK");  // the name is taken
    EXPECT_TRUE(FrameIsEnabled(m_player.Find("BtnCancel")));
    PrefSetString(PREF_STRING_SECURITY_CHARACTER_NAME, UiCharSlotsGetSorted(UI_CHAR_SORT_SLOT)[0].name);
    rename("Aldis Fenn");
    m_player.WaitUntil([&] { return NameAt(0) == "Aldis Fenn"; });
    m_player.WaitUntil(  // requested by the login
        [] { return ToUtf8(PrefGetString(PREF_STRING_SECURITY_CHARACTER_NAME)) == "Aldis Fenn"; });
    m_player.WaitUntil([&] { return !m_player.Find("CharRename"); });  // the account has no renames left
}

TEST_F(CharSelectTest, EmptyAccountStartsCreation) {
    LogIn("empty");
    EXPECT_EQ(UiGetState(), UI_STATE_CHAR_CREATE_PREPARE);
    m_player.TakeScreenshot("kind");
    m_player.Click("Back");
    EXPECT_EQ(UiGetState(), UI_STATE_CHAR_SELECT);
    m_player.Wait(1000);
    m_player.TakeScreenshot("select_nobody");
    m_player.Click("Create");
    EXPECT_EQ(UiGetState(), UI_STATE_CHAR_CREATE_PREPARE);
    m_player.Click("Back");
    ChatEditAddWhisper(u"Maren Tal", CHAT_WHISPER_SENT);
    m_player.Click("Log out");
    EXPECT_EQ(UiGetState(), UI_STATE_LOGIN);
    EXPECT_FALSE(ChatEditGetLastWhisperName()) << "the next account must not see it";
}

TEST_F(CharSelectTest, ExplainsMissingCampaign) {
    LogIn("trial");
    EXPECT_EQ(UiGetState(), UI_STATE_CHAR_SELECT);
    m_player.TakeScreenshot("select_no_campaign");
    EXPECT_FALSE(FrameIsEnabled(m_player.Find("Create")));
}

TEST_F(CharSelectTest, RequiredRenameComesBeforePlay) {
    LogIn("rename");
    m_player.Click("Play");
    m_player.TakeScreenshot("rename_forced");
    m_player.Type("Perrin Ashdown");
    m_player.Servers().Run([&] {
        m_player.Servers().Fail(
            {.messageId = RenameCharacterRequest::ID, .kind = PeerFault::DISCONNECT_AFTER});
    });
    m_player.Click("BtnRename");
    m_player.Click("OK");  // the answer was lost, though the server has renamed the character
    m_player.WaitUntil([&] { return NameAt(0) == "Perrin Ashdown"; });
    m_player.WaitUntil([&] { return !m_player.Find("BtnRename"); });  // a retry would use the old name
    m_player.Click("Play");
    m_player.WaitUntil([] { return UiGetState() != UI_STATE_CHAR_SELECT; });
}

// After any server fault, all characters are still there, and the player can try again.
TEST_F(CharSelectTest, RecoversFromServerFaults) {
    LogIn("player");
    const auto clickPlay = [&] { m_player.Click("Play"); };
    const auto deleteCharacter = [&] {
        m_player.Click("Delete");
        m_player.Type("EdtName", NameAt(0));
        m_player.Click("BtnYes");
    };
    const struct {
        const char * description;
        u32 messageId;
        std::function<void()> send;
    } REQUESTS[] = {{"play", PlayCharacterRequest::ID, clickPlay},
                    {"delete", DeleteCharacterRequest::ID, deleteCharacter}};
    const std::pair<PeerFault::Kind, const char *> FAULTS[] = {
        {PeerFault::REFUSE, "OK"}, {PeerFault::IGNORE, "Cancel"}, {PeerFault::DISCONNECT, "OK"}};
    while (!m_player.CanSee(NameAt(0))) m_player.PressKey(OS_KEY_RIGHT);
    for (const auto & request : REQUESTS) {
        for (const auto & [fault, button] : FAULTS) {
            SCOPED_TRACE(std::string(request.description) + " " + std::to_string(fault));
            const PeerFault nextFault = {
                .messageId = request.messageId, .kind = fault, .value = NET_NAME_REFUSED};
            m_player.Servers().Run([&] {
                m_player.Servers().ClearFaults();
                for (u32 i = 0; i < 2; ++i)
                    m_player.Servers().Fail(nextFault);  // the client repeats a request to play
            });
            request.send();
            m_player.Click(button);
            m_player.WaitForFrame("Play");
            EXPECT_EQ(UiCharSlotsCountCharacters(), 3u);
            EXPECT_EQ(UiGetState(), UI_STATE_CHAR_SELECT);
        }
    }
}

// --- after a crash

// The servers of the second process have another port.
static void SetReconnectPort(const std::string & home, const Peer & servers) {
    constexpr usize PORT_OFFSET = 38, CRC_OFFSET = 69;
    for (const auto & entry : std::filesystem::recursive_directory_iterator(home)) {
        if (!entry.path().filename().string().starts_with("reconnect")) continue;
        std::vector<u8> record = TestReadFile(entry.path());
        const u16 port = static_cast<u16>(servers.GetPort() << 8 | servers.GetPort() >> 8);
        MemStore(record.data() + PORT_OFFSET, port);
        MemStore(record.data() + CRC_OFFSET, Crc32(0, record.data(), CRC_OFFSET));
        TestWriteFile(entry.path(), record.data(), record.size());
        return;
    }
    ADD_FAILURE() << "no reconnect record";
}

// A character that reconnects after a crash keeps its stored summary.
TEST(CharReconnect, KeepsSummary) {
    const TestFolder home;
    const auto isFirstCharacterPvp = [] {
        const CharacterSummary character = UiCharSlotsGetSorted(UI_CHAR_SORT_SLOT)[0];
        CharSummary summary;
        return CharSummaryRead(character.summaryBytes, character.summary, &summary) && summary.isPvp;
    };
    RunPlayerProcess(home, [&](Player & player) {
        EnterTown(player, "arena");
        EXPECT_TRUE(isFirstCharacterPvp());
        player.Servers().Advance(1000);  // the servers store the summary
        fflush(stdout);
        _exit(HasFailure());
    });
    RunPlayerProcess(home, [&](Player & player) {
        constexpr u32 LEAVE = 0x2B, FIRST_PROCESS_MS = 60000;  // the clock restarts in each process
        player.Wait(FIRST_PROCESS_MS);
        SetReconnectPort(home.Path(), player.Servers());
        player.Type("EditAccount", "arena@sandbox.invalid");
        player.Type("EditPassword", "sandbox");
        player.PressKey(OS_KEY_ENTER);
        player.Click("Yes");
        WaitForArrival(player);
        player.PressKey(LEAVE);
        player.Click("Switch character");
        player.WaitUntil([] { return UiGetState() == UI_STATE_CHAR_SELECT; });
        EXPECT_TRUE(isFirstCharacterPvp());
    });
}
