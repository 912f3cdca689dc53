// Frames of the screens before the game.
#include "bench.h"
#include "gameframes.h"
#include "qv/const/constchar.h"
#include "qv/const/constcolor.h"
#include "qv/ui/char/uichslots.h"
#include "qv/ui/uiapi.h"
#include <string>

// Measures frames of the login screen, the character selection and the appearance page, each
// against a share of the frame time. LogIn is the common path from the login screen to the
// selection, and its final wait lets that screen settle before anything is measured. What the
// screens are to show is prepared before logging in: characters are added on the server side, and
// a flag makes the wrapped colour function return a full palette.
static void LogIn(Player & player) {
    player.Type("EditAccount", "player@sandbox.invalid");
    player.Type("EditPassword", "sandbox");
    player.PressKey(OS_KEY_ENTER);
    player.WaitUntil([] { return UiGetState() == UI_STATE_CHAR_SELECT; });
    player.Wait(3000);
}

// For example, 0.03 of a 16 ms frame allows 0.48 ms, which is a target of about 2083 frames per
// second.
static void Report(const char * name, f64 seconds, f64 fraction) {  // of a frame
    BenchReport(name, 1 / seconds, 1 / (fraction * FRAME_SECONDS), 1);
}

BENCH(Login) {
    NoDrawPlayer player;
    player.Wait(5000);
    Report("login_frames_per_s", Percentile(MeasureFrames(player, 600), 50), 0.03);
}

BENCH(CharSelectScreen) {
    constexpr u32 CHARACTERS = 8;
    NoDrawPlayer player;
    player.Servers().Run([&] {
        PeerAccount & account = *player.Servers().Accounts().Find("player@sandbox.invalid");
        while (account.characters.size() < CHARACTERS) {
            // The current count makes the added names differ: number 1 gives "Maren Ta", number 2
            // gives "Maren Taa".
            const u32 number = static_cast<u32>(account.characters.size());
            account.AddCharacter(u"Maren T" + std::u16string(number, u'a'),
                                 CharCliAppearanceMakeSlot(CHAR_APPEARANCE_PROFESSION, number));
        }
    });
    LogIn(player);
    if (UiCharSlotsCountCharacters() != CHARACTERS) return;
    Report("select_8_frames_per_s", Percentile(MeasureFrames(player, 600), 50), 0.15);
}

// --- the appearance page of a new character, with the maximum of colours

// The linker replaces the client's function with this one (references.cmake).
static bool s_hasManyColors;
// The names contain the mangled signature, so a change of the function's name or parameters must
// be repeated in both.
ConstBodyColors OriginalHairColors(u32 race) asm("__real__Z24ConstColorHairGetChoicesj");
ConstBodyColors ManyHairColors(u32 race) asm("__wrap__Z24ConstColorHairGetChoicesj");
ConstBodyColors ManyHairColors(u32 race) {
    constexpr u32 COLORS = 16;
    // Static because the result points into it; the next call with the flag set overwrites it.
    static ConstBodyColor s_colors[COLORS];
    const ConstBodyColors own = OriginalHairColors(race);
    if (!s_hasManyColors) return own;
    // Repeats the race's own colours: with 5 of them, entry 7 is colour 2. The count must not be
    // zero.
    for (u32 i = 0; i < COLORS; ++i) s_colors[i] = own.colors[i % own.count];
    return {s_colors, COLORS};
}

// After a change of the skin colour, the heads that show hair colours are composed again, one per frame.
BENCH(Heads) {
    constexpr u32 CHANGES = 20, FRAMES = 24, SKINS = 8, FIRST_HEAD = 1;
    NoDrawPlayer player;
    s_hasManyColors = true;
    LogIn(player);
    player.Click("Create");
    player.Click("Next");
    player.WaitUntil([] { return UiGetState() == UI_STATE_CHAR_CREATE; });
    player.Click("StepLook");
    player.Wait(1000);
    std::vector<f64> slowest;
    for (u32 i = 0; i < CHANGES; ++i) {
        player.Hover("SkinColor");
        player.Wait(500);
        // Cycles through children 1 to 8, so change 9 clicks child 2 and successive changes pick
        // different children.
        player.Click(FrameGetChild(player.Find("SkinColor"), FIRST_HEAD + i % SKINS));
        player.Wait(500);
        player.Hover("HairColor");
        // With 24 times, the 99th percentile is index 23, the slowest frame of this change.
        slowest.push_back(Percentile(MeasureFrames(player, FRAMES), 99));
    }
    Report("heads_slowest_frame", Percentile(slowest, 50), 0.5);
}
