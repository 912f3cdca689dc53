/*
 * Tests property contexts, which hold one value per slot, and the random generators built beside
 * them. Registered functions fill the slots of a new context and release them in reverse, and the
 * order is recorded in s_order. A context takes effect while it is the current one, either through
 * a scope object or by being set directly. The random tests pin exact sequences and the limits of
 * the ranges.
 */
#include "base/rtl/prop.h"
#include "base/rtl/random.h"
#include "testlib/test.h"
#include <vector>

static std::vector<i32> s_order;

TEST(Prop, DestroysSlotsInReverseOrder) {
    PropRegisterCreate(PROP_MAP, [] { return s_order.push_back(PROP_MAP), uptr{1}; });
    // Reads PROP_MAP, so that slot must be filled first: 1 there gives 1 + 1 = 2 here.
    PropRegisterCreate(PROP_TEXT, [] { return s_order.push_back(PROP_TEXT), PropGet(PROP_MAP) + 1; });
    PropRegisterDestroy(PROP_MAP, [](uptr value) { s_order.push_back(-static_cast<i32>(value)); });
    // PROP_MAP must still be readable at this point. The value recorded is -(2 + 1) = -3, and
    // PROP_MAP then adds -1.
    PropRegisterDestroy(PROP_TEXT,
                        [](uptr value) { s_order.push_back(-static_cast<i32>(value + PropGet(PROP_MAP))); });

    EXPECT_TRUE(PropIsDefault() && PropIsInteractive());
    PropContext * context = PropContextCreate(0);
    EXPECT_TRUE(PropIsDefault());
    {
        const PropContextScope scope(context);
        EXPECT_FALSE(PropIsInteractive());
        EXPECT_EQ(PropGet(PROP_TEXT), 2u);
    }
    EXPECT_EQ(PropGet(PROP_TEXT), 0u);
    PropContextDestroy(context);
    EXPECT_EQ(s_order, (std::vector<i32>{PROP_MAP, PROP_TEXT, -3, -1}));

    context = PropContextCreate(PROP_CONTEXT_EMPTY | PROP_CONTEXT_INTERACTIVE);
    PropContextSet(context);
    EXPECT_TRUE(PropIsInteractive() && !PropIsDefault());
    // RandomUnsigned needs state from the current context, and an empty context has none.
    EXPECT_ASSERT(RandomUnsigned());
    PropContextDestroy(context);
    EXPECT_TRUE(PropIsDefault()) << "it was the current one";
    EXPECT_EQ(s_order.size(), 4u) << "empty slots are neither made nor destroyed";

    // Without a context, reading gives 0 but writing asserts.
    const PropContextScope noContext(PropContextNone());
    EXPECT_EQ(PropGet(PROP_MAP), 0u);
    EXPECT_ASSERT(PropSet(PROP_MAP, 1));
}

TEST(Random, KnownSequences) {
    static constexpr u32 THREAD[] = {0x30ED45A2, 0x8AF31F06, 0xF0696900, 0xBCF1D885};
    RandomSeed(0, 0);
    for (const u32 expected : THREAD) EXPECT_EQ(RandomUnsigned(), expected);

    // The state is multiplied by 48271 modulo 2^31 - 1. For example, 48271 * 48271 = 2330089441,
    // less 2147483647, is 182605794.
    static constexpr u32 STREAM[] = {48271, 182605794, 1291394886, 1914720637, 2078669042};
    RandomStream stream;
    RandomStreamInit(&stream, 1);
    for (const u32 expected : STREAM) EXPECT_EQ(RandomStreamNext(&stream), expected);
    RandomStreamInit(&stream, 1);
    for (const u32 number : STREAM) EXPECT_NEAR(RandomStreamFloat(&stream), number / 2147483648.0, 1e-7);

    RandomSeed(0xFFC00000, 0xFFFF0000);  // the next number is 0xFFFFFFC0, which rounds up to 2^32
    // This is the largest f32 below 1, so the result stays under 1 even when the conversion rounds
    // up.
    EXPECT_EQ(RandomFloat(), 1 - 0x1p-24f);

    u32 seenValues = 0;
    for (u32 i = 0; i < 1000; ++i) {
        const u32 halfCount = RandomRange(1, 6);
        ASSERT_TRUE(halfCount >= 1 && halfCount < 6);
        const f32 unit = RandomFloat();
        ASSERT_TRUE(unit >= 0 && unit < 1);
        seenValues |= 1u << RandomStreamRange(&stream, 1, 6);
    }
    // Bits 1 to 6 are set, so RandomStreamRange includes its upper bound, while RandomRange above
    // stops short of it.
    EXPECT_EQ(seenValues, 0x7Eu);
}
