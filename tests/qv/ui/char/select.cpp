// The screens between the login and the world, as a player uses them.
#include "base/rtl/crc.h"
#include "engine/controls/ctlbtn.h"
#include "engine/frame/frameint.h"
#include "engine/text/textcontext.h"
#include "net/const/loginmsg.h"
#include "qv/char/chsummary.h"
#include "qv/chat/chat.h"
#include "qv/net/cli/gcshop.h"
#include "qv/pref/prapi.h"
#include "qv/ui/char/uichslots.h"
#include "qv/ui/uiapi.h"
#include "testlib/player/town.h"
#include "testlib/topicharness.h"
#include <algorithm>
#include <filesystem>
#include <unistd.h>

static constexpr u32 ENTER = 0x14;

class CharSelect : public testing::Test {
protected:
    void LogIn(const std::string & account) {
        m_player.Type("EditAccount", account + "@sandbox.invalid");
        m_player.Type("EditPassword", "sandbox");
        m_player.PressKey(ENTER);
        m_player.WaitUntil([] {
            return UiGetState() == UI_STATE_CHAR_SELECT || UiGetState() == UI_STATE_CHAR_CREATE_PREPARE;
        });
        m_player.Wait(600);
    }
    static u32 Places() { return static_cast<u32>(UiCharSlotsGetSorted(UI_CHAR_SORT_SLOT).size()); }
    static std::string NameAt(u32 place) {
        return ToUtf8(UiCharSlotsGetSorted(UI_CHAR_SORT_SLOT)[place].name);
    }

    Player m_player{{.screen = {800, 600}}};
};

TEST_F(CharSelect, ChoosesByKeysAndPlays) {
    LogIn("player");
    EXPECT_TRUE(m_player.CanSee("3 of 6 slots"));
    for (const Coord2u screen : {Coord2u{3840, 2160}, Coord2u{1024, 768}, Coord2u{800, 600}}) {
        m_player.Resize(screen);
        m_player.Wait(600);
        m_player.TakeScreenshot("select_" + std::to_string(screen.x));
    }
    const std::string names[] = {NameAt(0), NameAt(1), NameAt(2)};
    u32 seen = 0;
    for (u32 i = 0; i < 6; ++i) {
        m_player.PressKey(OS_KEY_RIGHT);
        m_player.Wait(400);
        if (!FrameGetOpacity(m_player.Find("Info"))) continue;  // an empty place
        for (const std::string & name : names) {
            if (!m_player.CanSee(name)) continue;
            ++seen;
            EXPECT_EQ(TextGetContext()->isFeminine, name != "Josk Tarrow")
                << "sentences speak of him as a woman";
        }
    }
    EXPECT_EQ(seen, 3u) << "and three empty places";
    m_player.PressKey(ENTER);
    m_player.WaitUntil([] { return UiGetState() == UI_STATE_LOADING; });
}

// The sandbox offers nothing itself.
TEST_F(CharSelect, AnOfferHasThePlaceThatItsPictureNeeds) {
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

TEST_F(CharSelect, DeletesWhoseNameIsTyped) {
    LogIn("player");
    const std::string others[] = {NameAt(0), NameAt(1)}, gone = NameAt(2);
    while (!m_player.CanSee(gone)) m_player.PressKey(OS_KEY_RIGHT);
    m_player.Click("Delete");
    m_player.Type("EdtName", "Somebody Else");
    m_player.TakeScreenshot("delete");
    EXPECT_FALSE(FrameIsEnabled(m_player.Find("BtnYes")));
    m_player.Type("EdtName", gone);
    m_player.Click("BtnYes");
    m_player.WaitUntil([&] { return UiCharSlotsCountCharacters() == 2; });
    EXPECT_EQ(NameAt(0), others[0]);
    EXPECT_EQ(NameAt(1), others[1]);
    EXPECT_EQ(UiGetState(), UI_STATE_CHAR_SELECT);
}

// He is deleted from elsewhere while the player types his name: nobody goes in his place.
TEST_F(CharSelect, DeletesNobodyElse) {
    LogIn("player");
    const std::string gone = NameAt(0);
    while (!m_player.CanSee(gone)) m_player.PressKey(OS_KEY_RIGHT);
    m_player.Click("Delete");
    m_player.Type("EdtName", gone);
    CharacterMsg told = {.deletion = 1};
    CharacterCreatedMsg created = {};
    std::ranges::copy(gone, told.name), std::ranges::copy(gone, created.name);
    TopicHarness::Receive(told, MSG_PROTOCOL_LOGIN);
    TopicHarness::Receive(created, MSG_PROTOCOL_LOGIN);  // the list is made anew
    m_player.WaitUntil([] { return UiCharSlotsCountCharacters() == 2; });
    m_player.Wait(100);
    m_player.Click("BtnYes");
    m_player.Wait(600);
    EXPECT_EQ(UiCharSlotsCountCharacters(), 2u);
}

// He gives up waiting, but the server does it all the same.
TEST_F(CharSelect, SeesWhatIsDoneAfterAll) {
    constexpr u32 DELETE = 14;
    LogIn("player");
    const std::string gone = NameAt(0), others[] = {NameAt(1), NameAt(2)};
    while (!m_player.CanSee(gone)) m_player.PressKey(OS_KEY_RIGHT);
    m_player.Servers().Run(
        [&] { m_player.Servers().Fail({.message = DELETE, .kind = PeerFault::LATE, .value = 6000}); });
    m_player.Click("Delete");
    m_player.Type("EdtName", gone);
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

TEST_F(CharSelect, RenamesAndIsRefused) {
    LogIn("player");
    const std::string name = NameAt(0);
    while (!m_player.CanSee(name)) m_player.PressKey(OS_KEY_RIGHT);
    m_player.Click("CharRename");
    m_player.TakeScreenshot("rename");
    m_player.Type("PresentName", name);
    const auto rename = [&](const std::string & to) {
        m_player.Type("EdtNewName", to);
        m_player.TakeScreenshot("rename_typed");
        m_player.Click("BtnRename");
        m_player.Click("Yes");
    };
    rename(NameAt(1));
    m_player.Click("OK");  // that is taken
    EXPECT_TRUE(FrameIsEnabled(m_player.Find("BtnCancel")));
    PrefSetString(PREF_STRING_SECURITY_CHARACTER_NAME, UiCharSlotsGetSorted(UI_CHAR_SORT_SLOT)[0].name);
    rename("Aldis Fenn");
    m_player.WaitUntil([&] { return NameAt(0) == "Aldis Fenn"; });
    m_player.WaitUntil(  // the login asks for it
        [] { return ToUtf8(PrefGetString(PREF_STRING_SECURITY_CHARACTER_NAME)) == "Aldis Fenn"; });
    m_player.WaitUntil([&] { return !m_player.Find("CharRename"); });  // it was the only one
}

TEST_F(CharSelect, AsksForTheKindOfANewCharacter) {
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
    ChatEditAddWhisper(u"Maren Tal", true);
    m_player.Click("Log out");
    EXPECT_EQ(UiGetState(), UI_STATE_LOGIN);
    EXPECT_FALSE(ChatEditGetLastWhisperName()) << "the next account would read it";
}

TEST_F(CharSelect, SaysWhyNobodyCanPlay) {
    LogIn("trial");
    EXPECT_EQ(UiGetState(), UI_STATE_CHAR_SELECT);
    m_player.TakeScreenshot("select_no_campaign");
    EXPECT_FALSE(FrameIsEnabled(m_player.Find("Create")));
}

TEST_F(CharSelect, WantsAnotherNameFirst) {
    LogIn("rename");
    m_player.Click("Play");
    m_player.TakeScreenshot("rename_forced");
    m_player.Type("Perrin Ashdown");
    m_player.Servers().Run([&] {
        m_player.Servers().Fail({.message = RenameCharacterRequest::ID, .kind = PeerFault::CUT_AFTER});
    });
    m_player.Click("BtnRename");
    m_player.Click("OK");  // nobody knows yet that it was done
    m_player.WaitUntil([&] { return NameAt(0) == "Perrin Ashdown"; });
    m_player.WaitUntil([&] { return !m_player.Find("BtnRename"); });  // it would ask for the previous name
    m_player.Click("Play");
    m_player.WaitUntil([] { return UiGetState() != UI_STATE_CHAR_SELECT; });
}

// Whatever becomes of a request, he is back at his characters, all of them, and can try again.
TEST_F(CharSelect, GoesOnWhateverTheServerDoes) {
    LogIn("player");
    const auto play = [&] { m_player.Click("Play"); };
    const auto erase = [&] {
        m_player.Click("Delete");
        m_player.Type("EdtName", NameAt(0));
        m_player.Click("BtnYes");
    };
    const struct {
        const char * what;
        u32 message;
        std::function<void()> ask;
    } REQUESTS[] = {{"play", 15, play}, {"delete", 14, erase}};
    const std::pair<PeerFault::Kind, const char *> FAULTS[] = {
        {PeerFault::REFUSE, "OK"}, {PeerFault::SILENT, "Cancel"}, {PeerFault::CUT, "OK"}};
    while (!m_player.CanSee(NameAt(0))) m_player.PressKey(OS_KEY_RIGHT);
    for (const auto & request : REQUESTS) {
        for (const auto & [fault, wayOn] : FAULTS) {
            SCOPED_TRACE(std::string(request.what) + " " + std::to_string(fault));
            const PeerFault next = {.message = request.message, .kind = fault, .value = 25};
            m_player.Servers().Run([&] {
                m_player.Servers().ClearFaults();
                for (u32 i = 0; i < 2; ++i)
                    m_player.Servers().Fail(next);  // who wants to play is asked for again
            });
            request.ask();
            m_player.Click(wayOn);
            m_player.WaitForFrame("Play");
            EXPECT_EQ(UiCharSlotsCountCharacters(), 3u);
            EXPECT_EQ(UiGetState(), UI_STATE_CHAR_SELECT);
        }
    }
}

// --- after a crash

// The servers of another life stand behind another port.
static void LeadBackTo(const std::string & home, const Peer & servers) {
    constexpr usize PORT = 38, CRC = 69;  // in the record
    for (const auto & entry : std::filesystem::recursive_directory_iterator(home)) {
        if (entry.path().filename() != "reconnect.dat") continue;
        std::vector<u8> record = TestReadFile(entry.path());
        const u16 port = static_cast<u16>(servers.GetPort() << 8 | servers.GetPort() >> 8);
        MemStore(record.data() + PORT, port);
        MemStore(record.data() + CRC, Crc32(0, record.data(), CRC));
        TestWriteFile(entry.path(), record.data(), record.size());
        return;
    }
    ADD_FAILURE() << "there is no way back";
}

// Who goes back into his game is in the list of characters afterwards who he was before.
TEST(CharReturns, AsWhoHeWas) {
    const TestFolder home;
    const auto isForMatches = [] {
        const CharacterSummary character = UiCharSlotsGetSorted(UI_CHAR_SORT_SLOT)[0];
        CharSummary summary;
        return CharSummaryRead(character.summaryBytes, character.summary, &summary) && summary.isPvp;
    };
    RunPlayerProcess(home, [&](Player & player) {
        EnterTown(player, "arena");
        EXPECT_TRUE(isForMatches());
        player.Servers().Advance(1000);  // they keep who was there
        fflush(stdout);
        _exit(HasFailure());
    });
    RunPlayerProcess(home, [&](Player & player) {
        constexpr u32 LEAVE = 0x2B, FIRST_LIFE_MS = 60000;  // each life's clock begins anew
        player.Wait(FIRST_LIFE_MS);
        LeadBackTo(home.Path(), player.Servers());
        player.Type("EditAccount", "arena@sandbox.invalid");
        player.Type("EditPassword", "sandbox");
        player.PressKey(ENTER);
        player.Click("Yes");
        WaitForArrival(player);
        player.PressKey(LEAVE);
        player.Click("Switch character");
        player.WaitUntil([] { return UiGetState() == UI_STATE_CHAR_SELECT; });
        EXPECT_TRUE(isForMatches());
    });
}
