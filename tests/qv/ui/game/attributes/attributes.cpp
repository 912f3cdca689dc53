// Attribute points: whatever the player asks for while the server is slow, both agree in the end.
#include "qv/char/chcliattrib.h"
#include "qv/const/constchar.h"
#include "qv/mission/mscli.h"
#include "qv/ui/game/attributes/attriblist.h"
#include "sandbox/peer/game/gamegrowth.h"
#include "testlib/player/gamebench.h"
#include <random>

MissionMap MissionCliGetMap() { return MISSION_MAP_OUTPOST; }

TEST(Attributes, PointsAreSpentAtOnceAndCountedOnce) {
    constexpr u32 SELF = 7;
    GameBench bench({TOPIC_CHCLIATTRIB});
    bench.Player().agent = SELF;
    bench.Player().character->appearance =
        CharCliAppearanceMakeSlot(CHAR_APPEARANCE_PROFESSION, PROFESSION_STORMCALLER);
    GameTellAttribs(bench.Player());
    bench.Answer();

    const FrameId list = FrameCreate(FRAME_ROOT, 0, 1, AttribListProc);
    FrameSetRect(list, {100, 300}, {320, 240});
    AttribListSetAgent(list, SELF);
    const u32 total = CharCliAttribGetPointsAvail(SELF);
    ASSERT_GT(total, 0u);

    std::vector<u32> attributes;
    u32 cursor = 0;
    while (const AttribRecord * record = CharCliAgentAttribNext(SELF, &cursor))
        attributes.push_back(record->attribute);
    ASSERT_GT(attributes.size(), 2u);

    std::minstd_rand random(TestSeed());
    const auto points = [&] {  // in all
        u32 sum = CharCliAttribGetPointsAvail(SELF);
        for (const u32 attribute : attributes)
            for (u32 base = CharCliAttribGet(SELF, attribute)->base; base;) sum += CharAttribGetCost(--base);
        return sum;
    };
    u32 raised = 0, lowered = 0;
    for (u32 i = 0; i < 500; ++i) {
        const u32 attribute = attributes[random() % attributes.size()];
        const u32 before = CharCliAttribGet(SELF, attribute)->base;
        if (random() % 3) {
            if (!CharCliAttribIncrease(SELF, attribute)) continue;
            ++raised;
            EXPECT_EQ(CharCliAttribGet(SELF, attribute)->base, before + 1);
        } else if (CharCliAttribDecrease(SELF, attribute)) {
            ++lowered;
            EXPECT_EQ(CharCliAttribGet(SELF, attribute)->base, before - 1);
        }
        EXPECT_EQ(points(), total);
        if (random() % 5 == 0) bench.Answer();
        if (random() % 50 == 0) bench.Forget();  // the next answer says what became of it
    }
    EXPECT_GT(raised, 20u);
    EXPECT_GT(lowered, 20u);
    CharCliAttribDecrease(SELF, attributes[0]) || CharCliAttribIncrease(SELF, attributes[0]);
    bench.Answer();
    std::vector<u32> shown;
    for (const u32 attribute : attributes) shown.push_back(CharCliAttribGet(SELF, attribute)->base);
    GameTellAttribs(bench.Player());  // as on the next map
    bench.Answer();
    for (usize i = 0; i < attributes.size(); ++i)
        EXPECT_EQ(CharCliAttribGet(SELF, attributes[i])->base, shown[i]);

    bench.Settle();
    bench.Picture("attribute-list");
}
