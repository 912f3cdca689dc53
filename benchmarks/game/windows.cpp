// Windows with the maximum of content.
#include "bench.h"
#include "gameframes.h"
#include "qv/account/acctclitemplate.h"
#include "qv/const/conststore.h"
#include "qv/state/msg/mscliscore.h"
#include "qv/ui/game/merchant/service/vntabardpick.h"
#include "qv/ui/game/view/gmwindows.h"
#include "qv/ui/store/storefile.h"
#include "qv/ui/uievents.h"
#include "testlib/player/town.h"
#include "testlib/topicharness.h"

// Measures windows and store requests under a full load, as the CPU time they add to otherwise
// idle frames. MeasureOpening serves the windows whose cost lies in opening them and sums the
// excess over several frames, while the score chart and the store repeat their work in every frame
// and compare medians. Each benchmark enters the town first and prepares its content before the
// timed part. The allowance for an opening is 96 ms, or about 10.4 openings per second.
constexpr f64 TARGET_OPENING_SECONDS = 6 * FRAME_SECONDS;

// Returns the seconds that opening a window adds to the next frames.
template <class Proc>
static f64 MeasureOpening(Player & player, Proc open) {
    constexpr u32 FRAMES = 20;
    player.Wait(1000);
    const f64 idleSeconds = Percentile(MeasureFrames(player, 100), 50);
    // Sums only the time above the idle median. With an idle frame of 2 ms, frames of 10, 3 and 1
    // ms add 8, 1 and 0 ms, so a fast frame does not hide a slow one.
    f64 seconds = 0;
    for (const f64 time : MeasureFrames(player, FRAMES, [&](u32 frame) {
             // Opens in frame 0 only. MeasureFrames calls this inside the timed span, so the call
             // itself counts too.
             if (!frame) open();
         }))
        seconds += std::max(time - idleSeconds, 0.0);
    return seconds;
}

BENCH(ScoreChart) {
    constexpr f64 TARGET_SECONDS = 0.001;
    constexpr u32 TEAMS = 8, HOUR = 3600 / SCORE_SAMPLE_SECONDS, FRAMES = 100;
    NoDrawPlayer player;
    EnterTown(player);
    // Delivers count samples for each team and score type, one message per pair, as if they came
    // from the server.
    const auto score = [](u32 first, u32 count) {
        for (u32 team = 1; team <= TEAMS; ++team)
            for (u32 type = 0; type < CHAR_SCORES_TEAM; ++type) {
                ScoreSamplesMsg msg = {.team = team, .type = type};
                for (u32 i = first; i < first + count; ++i)
                    msg.samples.items[msg.samples.count++] = static_cast<u8>(i * team / 64 + i * 7 % 32);
                TopicHarness::Receive(msg);
            }
    };
    // Fills the history in batches of 200 before the window opens; the last batch may run past
    // HOUR.
    for (u32 samples = 0; samples < HOUR; samples += 200) score(samples, 200);
    player.Wait(500);
    const f64 baselineSeconds = Percentile(MeasureFrames(player, FRAMES), 50);
    GmViewOpenWindow(GameView(), GM_WINDOW_SCORES);
    player.Wait(500);
    const f64 scoreSeconds =
        Percentile(MeasureFrames(player, FRAMES, [&](u32 i) { score(HOUR + i, 1); }), 50);
    BenchReport("score_chart_frames_per_s", 1 / std::max(scoreSeconds - baselineSeconds, 1e-6),
                1 / TARGET_SECONDS, 1);
}

BENCH(Templates) {
    constexpr u32 TEMPLATES = 1000;
    NoDrawPlayer player;
    EnterTown(player);
    for (u32 i = 0; i < TEMPLATES; ++i) {
        const std::string name = "Night watch " + std::to_string(i);
        // The primary value cycles from 1 to 10, so the templates are not all alike.
        AcctCliTemplateSave(u"\\", std::u16string(name.begin(), name.end()).c_str(),
                            {.type = TEMPLATE_SKILLS, .skills = {.primary = 1 + i % 10}});
    }
    AcctCliTemplateInvalidate(TEMPLATE_SKILLS);  // they are then read from their files
    const f64 seconds = MeasureOpening(player, [] { FrameBroadcast(TemplateManage{TEMPLATE_SKILLS}); });
    BenchReport("templates_1000_opened_per_s", 1 / seconds, 1 / TARGET_OPENING_SECONDS, 1);
}

BENCH(Emblems) {
    NoDrawPlayer player;
    EnterTown(player);
    const f64 seconds = MeasureOpening(player, [] {
        const FrameId picker = FrameCreate(FRAME_ROOT, 0, 99, VnTabardEmblemProc);
        FrameSetRect(picker, {100, 100}, {480, 160});
    });
    BenchReport("emblems_opened_per_s", 1 / seconds, 1 / TARGET_OPENING_SECONDS, 1);
}

// --- the store, with products whose files are all missing. The linker replaces the client's function (references.cmake).

static bool s_isShopFull;
// Both names contain the mangled signature and must follow any change of the function's name or
// parameters.
const ConstStore & OriginalStoreGet(u32 product) asm("__real__Z13ConstStoreGetj");
const ConstStore & FullStoreGet(u32 product) asm("__wrap__Z13ConstStoreGetj");
const ConstStore & FullStoreGet(u32 product) {
    constexpr u32 FIRST_FILE = 3000000, FILES = ArrayLength(ConstStore{}.files);
    // One row serves all products, so a returned reference shows other data after the next call
    // while the shop is full.
    static ConstStore s_row;
    if (!s_isShopFull) return OriginalStoreGet(product);
    s_row = OriginalStoreGet(product);
    s_row.region = 0;
    // Multiplying by FILES gives each product its own range of ids, so no two products share a
    // file.
    for (u32 i = 0; i < FILES; ++i) s_row.files[i] = FIRST_FILE + product * FILES + i;
    return s_row;
}

BENCH(ShopPrefetch) {
    constexpr f64 TARGET_SECONDS = 0.0005;
    NoDrawPlayer player;
    EnterTown(player);
    s_isShopFull = true;
    const auto prefetch = [](u32) {
        for (u32 category = 0; category < STORE_CATEGORIES; ++category) StoreFilePrefetchCategory(category);
    };
    const f64 idleSeconds = Percentile(MeasureFrames(player, 200), 50);
    // These 20 frames are discarded, so the cost of the first requests stays out of the result.
    MeasureFrames(player, 20, prefetch);
    const f64 seconds = Percentile(MeasureFrames(player, 200, prefetch), 50) - idleSeconds;
    // One prefetch means all categories in one frame. The floor of a microsecond limits the rate
    // when the difference is tiny or negative.
    BenchReport("shop_prefetches_per_s", 1 / std::max(seconds, 1e-6), 1 / TARGET_SECONDS, 1);
}
