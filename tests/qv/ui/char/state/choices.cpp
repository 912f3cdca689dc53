// Requests to the server during the character creation: one at a time, and only for the last choice.
#include "qv/item/itcliinv.h"
#include "qv/mission/msclicreate.h"
#include "qv/pref/prapi.h"
#include "qv/state/msg/msclicreate.h"
#include "qv/ui/game/charcreate/crcontext.h"
#include "testlib/test.h"

// Drives a CrContext with a fake server and a fake clock to check when it sends requests and which
// choices it drops. The fakes append professions and colours to one list, so the order across both
// kinds is visible. Nothing is answered by itself: the test confirms a profession or an item by
// hand. Time moves only in Advance, so the waits are exact.
static constexpr u32 PROFESSION_REQUEST = 100;
static std::vector<std::pair<u32, u32>> s_requests;  // PROFESSION_REQUEST or a slot, and the choice
static u32 s_nowMs = 1000;
static u32 s_isSetVisible[4];  // by weapon set

bool CharCliRequestProfession(u32, u32 profession) {
    return s_requests.push_back({PROFESSION_REQUEST, profession}), true;
}
bool ItemCliRequestColor(u32 slot, u32 color) { return s_requests.push_back({slot, color}), true; }
u32 ItemCliInventoryGetPlayer() { return 1; }
// Item numbers are the slot plus one, which keeps them from being 0; ItemCliGetEquippedSlot
// reverses this.
u32 ItemCliInventoryGetEquipped(u32, u32 slot, bool * isShown) { return *isShown = true, slot + 1; }
u32 ItemCliGetEquippedSlot(u32 item) { return item - 1; }
u32 TimeGetMs() { return s_nowMs; }
void PrefSetFlag(PrefFlag pref, u32 value) { s_isSetVisible[pref - PREF_FLAG_WEAPON_SET1] = value; }

// The context is called before the clock moves, once per 10 ms begun: Advance(10) makes one call
// at the current time.
static void Advance(CrContext * context, u32 ms) {
    for (u32 i = 0; i < ms; i += 10, s_nowMs += 10) context->SendDueRequest();
}

TEST(CrContext, SendsOneRequestAtATime) {
    constexpr usize REQUESTS_PER_PROFESSION = 1 + CREATE_SLOTS;  // a new profession also resets all colours
    CrContext context(FRAME_NONE, false);
    EXPECT_TRUE(s_isSetVisible[0] && !s_isSetVisible[1]);
    context.SetStep(CR_STEP_CHAPTER);
    Advance(&context, 1000);
    EXPECT_TRUE(s_requests.empty());
    context.SetChapter(2);
    Advance(&context, 10);
    ASSERT_EQ(s_requests.size(), REQUESTS_PER_PROFESSION);
    // All three choices are made while the first request is unanswered, so none may be sent yet.
    for (const u32 profession : {7, 3, 8}) {
        context.RequestProfession(profession);
        Advance(&context, 20);
    }
    context.OnProfessionConfirmed(PROFESSION_SHIELDSWORN);
    EXPECT_EQ(context.SelectedProfession(), 8u) << "the answer to a previous choice is ignored";
    Advance(&context, 20);
    EXPECT_EQ(s_requests.size(), REQUESTS_PER_PROFESSION) << "the player is still choosing";
    // The last choice was made 40 ms ago. Calls up to 30 ms after it sent nothing, and the request
    // goes out at 40 or 50 ms.
    Advance(&context, 20);
    ASSERT_EQ(s_requests.size(), 2 * REQUESTS_PER_PROFESSION);
    EXPECT_EQ(s_requests[REQUESTS_PER_PROFESSION], (std::pair<u32, u32>{PROFESSION_REQUEST, 8}));

    context.SetNameAccepted(true);
    // Each slot gets colour 5 and then 6, and only 6 may be sent. Feet are chosen first, yet the
    // legs are requested first below.
    for (const u32 slot : {EQUIP_FEET, EQUIP_LEGS})
        for (const u32 color : {5, 6}) context.SetColor(slot, color);
    Advance(&context, 1000);
    EXPECT_EQ(s_requests.size(), 2 * REQUESTS_PER_PROFESSION) << "the answer is still pending";
    context.OnProfessionConfirmed(8);
    for (const u32 slot : {EQUIP_LEGS, EQUIP_FEET}) {
        EXPECT_FALSE(context.IsReady());
        Advance(&context, 10);
        EXPECT_EQ(s_requests.back(), (std::pair<u32, u32>{slot, 6}));
        context.OnItemConfirmed(slot + 1);
        const usize requestCount = s_requests.size();
        // With the 10 ms above, a round takes 500 ms. The calls up to 490 ms after a request stay
        // silent even though it was confirmed, and the next round sends at 500 ms.
        Advance(&context, 490);
        EXPECT_EQ(s_requests.size(), requestCount) << "colour requests have a minimum interval";
    }
    EXPECT_TRUE(context.IsReady());

    context.SetColor(EQUIP_FEET, 5);
    context.SetChapter(3);  // has other professions
    Advance(&context, 10);
    // The first entry of the newest batch. The new chapter replaces profession 8, and its request
    // overtakes the colour that was chosen earlier.
    EXPECT_EQ(s_requests[s_requests.size() - REQUESTS_PER_PROFESSION],
              (std::pair<u32, u32>{PROFESSION_REQUEST, PROFESSION_SHIELDSWORN}))
        << "before the colour";
}
