// Fonts and text sizes: all scripts on all screen sizes.
#include "engine/gr/fnt/grfontint.h"
#include "qv/chat/chat.h"
#include "qv/const/consttext.h"
#include "qv/pref/prapi.h"
#include "qv/state/msg/comm.h"
#include "sandbox/peer/game/people/gamepeople.h"
#include "testlib/player/town.h"

// Player names may contain any script, and appear in headings, too.
TEST(Fonts, ContainAllScripts) {
    constexpr struct {
        Coord2u screen;
        f32 scale;
    } SCREENS[] = {{{800, 600}, 0.9f}, {{1920, 1080}, 1},          {{1600, 1200}, 1},
                   {{1440, 2560}, 1},  {{2560, 1440}, 17 / 15.0f}, {{3840, 2160}, 1.8f}};
    Player player;
    for (const auto & [screen, scale] : SCREENS) {
        player.Resize(screen);
        EXPECT_FLOAT_EQ(FrameFontGetScale(), scale) << screen.x << " x " << screen.y;
        for (u32 number = 0; number < CONST_FONTS; ++number) {
            GrFont * font = HandleGetObject<GrFont>(FrameFontGet(number).handle, GrFont::ACCESS_KEY);
            for (const char16_t letter :
                 std::u16string(u"g\u00E9\u0105\u03A9\u0416\u2026\u3042\u65E5\uD55C\uFF01"))
                EXPECT_TRUE(font->FindGlyph(letter))
                    << "font " << number << ", " << std::hex << u32{letter} << ", " << screen.x;
        }
    }
}

TEST(Fonts, TextSizeIsLimitedOnSmallScreens) {
    constexpr i32 VERY_LARGE = 2;
    constexpr struct {
        Coord2u screen;
        i32 size;
    } SCREENS[] = {{{801, 601}, 0}, {{820, 620}, 1}, {{1024, 768}, VERY_LARGE}, {{1280, 720}, VERY_LARGE}};
    Player player;
    PrefSetEnum(PREF_ENUM_UI_SCALE, VERY_LARGE);
    for (const auto & [screen, size] : SCREENS) {
        player.Resize(screen);
        EXPECT_EQ(FrameGetTextSize(), size) << screen.x << " x " << screen.y;
    }
}

TEST(Fonts, ShowAllScriptsInNamesAndChat) {
    constexpr const char16_t * NAMES[] = {u"\uD654\uC5FC\uC758 \uAC80", u"\u708E\u306E \u3064\u308B\u304E",
                                          u"\u706B\u7130 \u4E4B\u5251",
                                          u"\u041E\u0433\u043D\u0438 \u041C\u0435\u0447",
                                          u"\u03A6\u03BB\u03CC\u03B3\u03B1 \u03A3\u03C0\u03AC\u03B8\u03B7"};
    static GameBot s_people[std::size(NAMES)];
    Player player;
    EnterTown(player);
    PrefSetFlag(PREF_FLAG_PLATES_OF_OTHERS, 1);
    Peer & servers = player.Servers();
    servers.Run([&] {
        servers.Game().Run([&] {
            GameInstance & town = servers.Game().Instances().front();
            for (usize i = 0; i < std::size(NAMES); ++i) {
                GameAddBot(town, s_people[i], NAMES[i], 0);
                ChatPlayerMsg line = {.channel = CHAT_ALL, .player = s_people[i].player.id};
                GameCopyText(line.text, NAMES[i]);
                town.Broadcast(line);
            }
        });
    });
    player.Wait(3000);
    player.TakeScreenshot("letters_town");
}
