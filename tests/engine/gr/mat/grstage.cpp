/*
 * Checks how GrStagePack distributes a stack of layers over passes with a limited number of
 * records. Pack calls it pass by pass until the last one and collects the records for the tests.
 * Known stacks are compared record by record, while random ones are drawn in software by
 * DrawPasses and must give the same colour as BlendLayers gives for the layers themselves. Each
 * pass is expected to end with a record that applies its colour to the buffer, marked by GR_TEXOPS
 * as its alpha operation.
 */
#include "engine/gr/mat/grstage.h"
#include "testlib/layermath.h"
#include "testlib/test.h"
#include <array>
#include <cmath>

using Records = std::vector<std::array<i32, 4>>;  // colorOp, alphaOp, flags, slot

struct PackedPass {
    Records records;
    bool last;
};

static std::vector<PackedPass> Pack(const std::vector<u32> & numbers, std::vector<u32> flags, u32 capacity) {
    std::vector<GrTexOp> ops;
    for (const u32 op : numbers) ops.push_back(static_cast<GrTexOp>(op));
    // Missing flags become zero, so callers may give fewer flags than operations.
    flags.resize(ops.size());
    std::vector<PackedPass> passes;
    // Entry pass holds the capacity before the call and the number of records after it. Packing
    // has to fail or report the last pass before the index runs past this array.
    u32 counts[GR_MAX_PASSES + 1];
    std::fill(std::begin(counts), std::end(counts), capacity);
    bool last = false;
    for (u32 pass = 0; !last; ++pass) {
        // The largest capacity used by the tests is 9, so 16 records are enough.
        GrStageDef out[16];
        // A failure gives an empty result, which cannot be confused with success, as that has at
        // least one pass.
        if (!GrStagePack({static_cast<u32>(ops.size()), ops.data(), flags.data()}, pass, counts, out, &last))
            return {};
        EXPECT_LE(counts[pass], capacity);
        PackedPass packed = {{}, last};
        for (u32 i = 0; i < counts[pass]; ++i) {
            const GrStageDef & def = out[i];
            packed.records.push_back({static_cast<i32>(def.colorOp), static_cast<i32>(def.alphaOp),
                                      static_cast<i32>(def.flags), def.slot});
        }
        passes.push_back(packed);
    }
    return passes;
}

TEST(GrStagePacker, KnownLayerStacks) {
    struct Case {
        std::vector<u32> ops;
        std::vector<u32> flags;
        u32 maxStages;
        std::vector<Records> passes;
    };
    const u32 wire = GR_TEXFLAG_WIREFRAME;
    // Three layers and the buffer record just fit into 4 stages. With 3 stages, two layers and a
    // buffer record fill the first pass, and the third layer gets a second pass with its own
    // buffer record. A wireframe layer does not share a pass with its neighbours. In the last row
    // the layer with an argument is moved to the front.
    const Case cases[] = {
        {{7}, {}, 7, {{{0, 0, 0, 0}, {7, 24, 0, -1}}}},
        {{0, 13}, {}, 7, {{{0, 16, 0, 0}, {13, 16, 0, 1}, {0, 24, 0, -1}}}},
        {{3, 3, 3}, {}, 4, {{{0, 16, 0, 0}, {3, 16, 0, 1}, {3, 16, 0, 2}, {3, 24, 0, -1}}}},
        {{3, 3, 3}, {}, 3, {{{0, 16, 0, 0}, {3, 16, 0, 1}, {3, 24, 0, -1}}, {{0, 16, 0, 2}, {3, 24, 0, -1}}}},
        {{0, 13, 13},
         {0, wire},
         7,
         {{{0, 16, 0, 0}, {0, 24, 0, -1}},
          {{0, 16, 0x400000, 1}, {13, 24, 0x400000, -1}},
          {{0, 16, 0, 2}, {13, 24, 0, -1}}}},
        {{0}, {0xA}, 7, {{{13, 16, 0xA, 0}, {0, 24, 0, -1}}}},
        {{7}, {GR_TEXFLAG_DXTL}, 7, {{{7, 7, 0x100000, 0}, {7, 24, 0, -1}}}},
        {{0, 13}, {0, 0x21}, 7, {{{3, 16, 0x21, 1}, {13, 16, 0, 0}, {0, 24, 0, -1}}}},
    };
    for (const Case & each : cases) {
        const auto packed = Pack(each.ops, each.flags, each.maxStages);
        ASSERT_EQ(packed.size(), each.passes.size()) << each.ops[0];
        for (u32 i = 0; i < packed.size(); ++i) {
            EXPECT_EQ(packed[i].records, each.passes[i]) << each.ops[0] << " pass " << i;
            EXPECT_EQ(packed[i].last, i + 1 == packed.size());
        }
    }
    // This is one layer more than the longest stack in the termination test.
    std::vector<u32> many(33, GR_TEXOP_ADD);
    EXPECT_VERIFY(EXPECT_TRUE(Pack(many, {}, 7).empty()));
}

// --- Comparison of packed passes with their layers ------------------------------------------------

static f64 DrawPasses(const std::vector<PackedPass> & passes, const std::vector<Layer> & layers, f64 buffer) {
    for (const PackedPass & pass : passes) {
        // The colour starts afresh in each pass, and only the buffer carries results from one pass
        // to the next.
        Color cur = {};
        for (const auto & [colorOp, alphaOp, flags, slot] : pass.records) {
            if (alphaOp == GR_TEXOPS) {
                buffer = ApplyTexOp(colorOp, {buffer, 1}, cur);
                break;
            }
            // Without a slot, the argument encoded in the flags takes the place of the texture.
            const Color tex = slot < 0 ? LayerArgument(flags) : layers[slot].tex;
            // The names refer into the record itself, so comparing addresses finds the first one.
            // It has no earlier colour to work on and starts from the layer's argument. Iterating
            // by value would break this.
            const bool isFirst = &pass.records[0][0] == &colorOp;
            cur.c = ApplyTexOp(colorOp, isFirst ? LayerArgument(flags) : cur, tex);
            if (alphaOp != GR_TEXOP_KEEP) cur.a = tex.a;
        }
    }
    return buffer;
}

// For random stacks of layers and any number of stages, the packed passes must give the same colour as the layers.
TEST(GrStagePacker, PackedPassesMatchTheirLayers) {
    static constexpr u32 first[] = {0, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15};
    // Operations 0 and 9 to 12 are left out for later layers.
    static constexpr u32 later[] = {3, 4, 5, 6, 7, 8, 13, 14, 15};
    // Zero is listed three times, so that a third of the layers have no argument.
    static constexpr u32 arguments[] = {0, 0, 0, 0x9, 0xA, 0xC, 0x21, 0x22, 0x24};
    TestRandom random;
    for (u32 i = 0; i < 60000; ++i) {
        std::vector<Layer> layers(1 + random.Below(6));
        std::vector<u32> ops, flags;
        for (Layer & layer : layers) {
            const bool isFirst = &layer == &layers[0];
            layer.op =
                isFirst ? first[random.Below(ArrayLength(first))] : later[random.Below(ArrayLength(later))];
            layer.flags = arguments[random.Below(ArrayLength(arguments))];
            layer.tex = {random.Unit(), random.Unit()};
            // These have small differences if the argument is applied first.
            if (!isFirst && !layer.flags && random.OneIn(3))
                layer.op = GR_TEXOP_BLEND_COLOR + random.Below(4);
            ops.push_back(layer.op);
            flags.push_back(layer.flags);
        }
        const auto passes = Pack(ops, flags, 3 + random.Below(5));
        // Random capacities go from 3 to 7, and a stack of up to three layers must always fit, so
        // an empty result is accepted only for longer ones.
        if (passes.empty()) {
            ASSERT_GT(layers.size(), 3u) << "only long stacks need too many passes";
            continue;
        }
        const f64 buffer = random.Unit(), expected = BlendLayers(layers, buffer);
        // The tolerance grows with the result, as sums of several layers can exceed 1: an expected
        // value of 4 allows 5e-6. The text lists each layer as operation/flags.
        ASSERT_NEAR(DrawPasses(passes, layers, buffer), expected, 1e-6 * (1 + std::fabs(expected))) << [&] {
            std::string text;
            for (const Layer & layer : layers)
                text += std::to_string(layer.op) + "/" + std::to_string(layer.flags) + " ";
            return text;
        }();
    }
}

// With arbitrary layers from files, packing must terminate, and must not exceed its buffer.
TEST(GrStagePacker, PackingTerminatesWithinCapacity) {
    Pack({2, 2, 3}, {0x24, 0x9, 0x22}, 3);
    Pack({0, 3, 3, 2, 13}, {0x9, 0x21, 0xA, 0xA, 0x21}, 7);
    TestRandom random;
    // Operations may be anything below GR_TEXOPS, and flags any combination of the low 23 bits,
    // which include wireframe. Results are dropped: what counts is that Pack returns and that its
    // capacity check holds, even for a single stage.
    for (u32 i = 0; i < 30000; ++i) {
        std::vector<u32> ops(1 + random.Below(32)), flags(ops.size());
        for (u32 & op : ops) op = random.Below(GR_TEXOPS);
        for (u32 & flag : flags) flag = static_cast<u32>(random.Next()) & 0x7FFFFF;
        Pack(ops, flags, 1 + random.Below(9));
    }
}
