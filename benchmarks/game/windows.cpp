// Windows with as much in them as a player can bring together.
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

constexpr f64 OPENS = 6 * FRAME_SECONDS;

// What the frames cost in which a window opens, more than those before.
template <class Proc>
static f64 OpeningSeconds(Player & player, Proc open) {
    constexpr u32 FRAMES = 20;
    player.Wait(1000);
    const f64 atRest = Percentile(FrameTimes(player, 100), 50);
    f64 seconds = 0;
    for (const f64 time : FrameTimes(player, FRAMES, [&](u32 frame) {
             if (!frame) open();
         }))
        seconds += std::max(time - atRest, 0.0);
    return seconds;
}

BENCH(ScoreChart) {
    constexpr f64 WANTED = 0.001;
    constexpr u32 TEAMS = 8, HOUR = 3600 / SCORE_SAMPLE_SECONDS, FRAMES = 100;
    QuietPlayer player;
    EnterTown(player);
    const auto score = [](u32 first, u32 count) {
        for (u32 team = 1; team <= TEAMS; ++team)
            for (u32 type = 0; type < CHAR_SCORES_TEAM; ++type) {
                ScoreSamplesMsg tell = {.team = team, .type = type};
                for (u32 i = first; i < first + count; ++i)
                    tell.samples.items[tell.samples.count++] = static_cast<u8>(i * team / 64 + i * 7 % 32);
                TopicHarness::Receive(tell);
            }
    };
    for (u32 samples = 0; samples < HOUR; samples += 200) score(samples, 200);
    player.Wait(500);
    const f64 without = Percentile(FrameTimes(player, FRAMES), 50);
    GmViewOpenWindow(GameView(), GM_WINDOW_SCORES);
    player.Wait(500);
    const f64 scoring = Percentile(FrameTimes(player, FRAMES, [&](u32 i) { score(HOUR + i, 1); }), 50);
    BenchReport("score_chart_frames_per_s", 1 / std::max(scoring - without, 1e-6), 1 / WANTED, 1);
}

BENCH(Templates) {
    constexpr u32 TEMPLATES = 1000;
    QuietPlayer player;
    EnterTown(player);
    for (u32 i = 0; i < TEMPLATES; ++i) {
        const std::string name = "Night watch " + std::to_string(i);
        AcctCliTemplateSave(u"\\", std::u16string(name.begin(), name.end()).c_str(),
                            {.type = TEMPLATE_SKILLS, .skills = {.primary = 1 + i % 10}});
    }
    AcctCliTemplateClear(TEMPLATE_SKILLS);  // so that they are read from their files
    const f64 seconds = OpeningSeconds(player, [] { FrameBroadcast(TemplateManage{TEMPLATE_SKILLS}); });
    BenchReport("templates_1000_opened_per_s", 1 / seconds, 1 / OPENS, 1);
}

BENCH(Emblems) {
    QuietPlayer player;
    EnterTown(player);
    const f64 seconds = OpeningSeconds(player, [] {
        const FrameId picker = FrameCreate(FRAME_ROOT, 0, 99, VnTabardEmblemProc);
        FrameSetRect(picker, {100, 100}, {480, 160});
    });
    BenchReport("emblems_opened_per_s", 1 / seconds, 1 / OPENS, 1);
}

// --- The shop, of whose pictures none is there. The linker puts this in the place of the client's own (references.cmake).

static bool s_isShopFull;
const ConstStore & OwnStoreGet(u32 product) asm("__real__Z13ConstStoreGetj");
const ConstStore & FullStoreGet(u32 product) asm("__wrap__Z13ConstStoreGetj");
const ConstStore & FullStoreGet(u32 product) {
    constexpr u32 FIRST_FILE = 3000000, FILES = ArrayLength(ConstStore{}.files);
    static ConstStore s_row;
    if (!s_isShopFull) return OwnStoreGet(product);
    s_row = OwnStoreGet(product);
    s_row.region = 0;
    for (u32 i = 0; i < FILES; ++i) s_row.files[i] = FIRST_FILE + product * FILES + i;
    return s_row;
}

BENCH(ShopPrefetch) {
    constexpr f64 WANTED = 0.0005;
    QuietPlayer player;
    EnterTown(player);
    s_isShopFull = true;
    const auto prefetch = [](u32) {
        for (u32 category = 0; category < STORE_CATEGORIES; ++category) StoreFilePrefetch(category);
    };
    const f64 atRest = Percentile(FrameTimes(player, 200), 50);
    FrameTimes(player, 20, prefetch);
    const f64 seconds = Percentile(FrameTimes(player, 200, prefetch), 50) - atRest;
    BenchReport("shop_prefetches_per_s", 1 / std::max(seconds, 1e-6), 1 / WANTED, 1);
}
