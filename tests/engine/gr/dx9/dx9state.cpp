// Compares state blocks and shader constants with a model that has no cache.
#include "engine/gr/dx9/dx9state.h"
#include "dx9fixture.h"
#include <bit>

using Dx9StateTest = Dx9Device;

// A random block of states, and the values that it sets.
struct RandomBlock {
    std::vector<u32> words;
    // The map keeps states in ascending order, which is the order in which a block lists its
    // values after the masks.
    std::map<u32, u32> values;

    // About a third of the states that have a default are set, and a third of those explicitly to
    // that default, so that blocks also contain values that change nothing. Kinds with a single
    // mask word rely on DxGetStateDefault reporting no default from state 32 up.
    RandomBlock(TestRandom & random, EDxStateKind kind, u32 stage) {
        for (u32 state = 0; state < 64; state++) {
            const u32 defaultValue = DxGetStateDefault(kind, stage, state);
            if (defaultValue != DX_NO_DEFAULT && random.OneIn(3))
                values[state] = random.OneIn(3) ? defaultValue : 1 + random.Below(3);
        }
        // The masks come first and must have their final size before values are appended. State 35
        // of a render block is bit 3 of words[1].
        words.resize(kind == DX_STATE_RENDER ? 2 : 1);
        for (const auto & [state, value] : values)
            words[state / 32] |= 1u << (state % 32), words.push_back(value);
    }
    u32 Count() const { return static_cast<u32>(words.size()); }
};

TEST_F(Dx9StateTest, StatesOutsideABlockAreReset) {
    TestRandom random;
    // The device keeps its state between rounds, so values from the previous round have to be
    // reset when the new blocks leave them out.
    for (u32 round = 0; round < 3000 && !HasFailure(); round++) {
        const u32 stage = random.Below(SHADER_MAX_STAGES);
        const RandomBlock render(random, DX_STATE_RENDER, 0), sampler(random, DX_STATE_SAMPLER, stage),
            texture(random, DX_STATE_STAGE, stage);
        // The same three blocks are applied twice: first to compare the device with the model,
        // then to count calls.
        auto apply = [&] {
            ApplyRenderStates(context, render.Count(), render.words.data());
            ApplySamplerStates(context, stage, sampler.Count(), sampler.words.data());
            ApplyStageStates(context, stage, texture.Count(), texture.words.data());
        };
        ASSERT_TRUE(DxBlockIsValid(DX_STATE_RENDER, render.Count(), render.words.data()));
        apply();
        const DeviceState & device = DeviceRecordGetState();
        auto check = [&](EDxStateKind kind, const RandomBlock & block, const u32 * held, u32 count) {
            for (u32 state = 0; state < count; state++) {
                const u32 defaultValue = DxGetStateDefault(kind, stage, state);
                // States without a default can't appear in a block, so the model makes no claim
                // about them.
                if (defaultValue == DX_NO_DEFAULT) continue;
                const auto found = block.values.find(state);
                EXPECT_EQ(held[state], found == block.values.end() ? defaultValue : found->second)
                    << "kind " << kind << " state " << state;
            }
        };
        check(DX_STATE_RENDER, render, device.renderStates, 64);
        check(DX_STATE_SAMPLER, sampler, device.samplerStates[stage], D3DSAMP_COUNT);
        check(DX_STATE_STAGE, texture, device.stageStates[stage], 32);
        // Clearing the record here leaves only the calls of the second apply to be counted.
        DeviceRecordClear();
        apply();
        EXPECT_EQ(DeviceRecordCount(), 0u) << "the same blocks again cost nothing";
    }
}

TEST_F(Dx9StateTest, InvalidBlocksAreRejected) {
    // A render block starts with two mask words, the other kinds with one, followed by exactly one
    // value per set bit. Hence {0} is an empty stage block but an incomplete render block.
    const struct {
        EDxStateKind kind;
        std::vector<u32> words;
        bool valid;
    } CASES[] = {
        {DX_STATE_RENDER, {1u << D3DRS_ALPHABLENDENABLE, 0, 1}, true},
        {DX_STATE_RENDER, {0, 1u << (D3DRS_FOGCOLOR - 32), 5}, true},
        {DX_STATE_RENDER, {1u << D3DRS_ZENABLE, 0, 1}, false},  // not allowed in blocks
        {DX_STATE_RENDER, {1u << D3DRS_CULLMODE, 0}, false},    // value missing
        {DX_STATE_RENDER, {0, 0, 7}, false},                    // superfluous value
        {DX_STATE_RENDER, {0}, false},
        {DX_STATE_SAMPLER, {1u << D3DSAMP_ADDRESSU, 3}, true},
        {DX_STATE_SAMPLER, {1u << 30, 3}, false},
        {DX_STATE_STAGE, {0}, true},
    };
    for (const auto & row : CASES)
        EXPECT_EQ(DxBlockIsValid(row.kind, static_cast<u32>(row.words.size()), row.words.data()), row.valid)
            << &row - CASES;
}

TEST_F(Dx9StateTest, OnlyChangedConstantsAreSent) {
    TestRandom random;
    std::vector<f32> expected(256 * 4);
    // The model starts from what the device holds, so registers that the test never writes can be
    // compared too.
    MemCopy(expected.data(), DeviceRecordGetState().vertexConstants, expected.size() * 4);
    for (u32 round = 0; round < 3000; round++) {
        // The last register written is at most 69 + 11 = 80, well within the 256 of the model.
        const u32 first = random.Below(70), count = 1 + random.Below(12);  // also beyond the cached registers
        f32 values[12 * 4];
        // With only 0 and 1 as values, many registers already hold what is being set, so ranges
        // mix changed and unchanged registers.
        for (f32 & value : values) value = static_cast<f32>(random.Below(2));
        SetVsConstants(context, first, values, count);
        // The model writes everything, and the whole register file is compared, which finds both a
        // change that was skipped and a write to a wrong register.
        std::copy(values, values + count * 4, expected.begin() + first * 4);
        ASSERT_FALSE(memcmp(expected.data(), DeviceRecordGetState().vertexConstants, expected.size() * 4))
            << "round " << round;
    }
    const f32 value[4] = {1, 2, 3, 4};
    SetPsConstant(context, 20, value);
    EXPECT_EQ(DeviceRecordGetState().pixelConstants[20][3], 4);
    DeviceRecordClear();
    // The rounds above wrote only 0 and 1, so register 3 can't hold this value yet: the first call
    // must reach the device, and the second must not.
    SetVsConstant(context, 3, value);
    SetVsConstant(context, 3, value);
    EXPECT_EQ(DeviceRecordCount(), 1u);
}

TEST_F(Dx9StateTest, SceneConstantsAreFoundByName) {
    // Index 54, one past grBones, means that the name is unknown. Names are case sensitive and
    // must match fully. Array names need a digit from 0 to 7: grTexTrans7 is 46, and grTexTrans8
    // must not run on into 47, the camera position.
    const struct {
        const char * name;
        u32 index;
    } CASES[] = {{"grProjection", 0},
                 {"grView", 1},
                 {"grWorldViewProj", 5},
                 {"grLightDirDiffuse0", 7},
                 {"grLightDirDir7", 22},
                 {"grLightPtPos3", 34},
                 {"grTexTrans7", 46},
                 {"grCameraPosition", 47},
                 {"grTime", 49},
                 {"grHazeParams", 52},
                 {"grBones", 53},
                 {"GrView", 54},
                 {"view", 54},
                 {"grTexTrans8", 54},
                 {"grTexTrans", 54},
                 {"grViewX", 54},
                 {"", 54}};
    for (const auto & row : CASES) EXPECT_EQ(ShaderConstantIndex(row.name), row.index) << row.name;
}
