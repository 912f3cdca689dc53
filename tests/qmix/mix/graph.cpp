/*
 * Builds random networks of mixers and constant sources and compares the mixed output with a model
 * of the same network. The model is a list of edges that follows each change made to the real
 * units, and the expected value is computed from it recursively. Constant inputs make the output a
 * plain weighted sum, so one frame at the end of a block is enough to compare.
 */
#include "qmix/system.h"
#include "testlib/mixer.h"
#include <algorithm>
#include <functional>

using namespace qmix;

class Constant : public DSPI {
public:
    Constant(SystemI * system, f32 value) : DSPI(system, nullptr), m_value(value) {}
    AudioResult Read(DSPBlock * block, u32, AudioSpeakerMode) override {
        block->channels = 2;
        std::fill_n(block->samples, block->frames * 2, m_value);
        return RESULT_OK;
    }

private:
    f32 m_value;
};

// Units are connected, disconnected and deactivated at random. The output must be the sum of their active inputs.
TEST(Graph, MixesAllConnectedInputs) {
    constexpr u32 MIXERS = 7, SOURCES = 4, UNITS = MIXERS + SOURCES;
    struct Edge {
        u32 reader, source;
        f64 mix;
        DSPConnection * connection;
    };
    TestRandom random;
    Mixer mixer;
    DspGraph & graph = mixer.system->graph;
    for (u32 round = 0; round < 40; ++round) {
        DSPI * units[UNITS];
        bool active[UNITS];
        std::vector<Edge> edges;
        for (u32 i = 0; i < UNITS; ++i) {
            if (i < MIXERS)
                mixer.system->CreateDsp(DSP_MIXER, &units[i]);
            else
                units[i] = new Constant(mixer.system, 0.01f * static_cast<f32>(i));
            // Sets the unit and its entry in the model together.
            units[i]->SetActive(active[i] = true);
        }
        // Only unit 0 feeds the output. Others are heard if a path of active units leads to it.
        graph.groups->AddInput(units[0]);
        // Tells whether a path leads from the reader to the source. A unit also counts as reading
        // itself.
        const std::function<bool(u32, u32)> reads = [&](u32 reader, u32 source) {
            return reader == source || std::ranges::any_of(edges, [&](const Edge & edge) {
                       return edge.reader == reader && reads(edge.source, source);
                   });
        };
        // The recursion ends because the edge list has no cycles. The mixers start at 0, and
        // source 7 for example is worth 0.07.
        const std::function<f64(u32)> value = [&](u32 unit) {
            f64 sum = unit < MIXERS ? 0 : 0.01 * unit;
            for (const Edge & edge : edges)
                if (edge.reader == unit && active[edge.source]) sum += edge.mix * value(edge.source);
            return sum;
        };
        for (u32 step = 0; step < 40; ++step) {
            // Sources start at 1, so unit 0 is never an input and is never deactivated.
            const u32 reader = random.Below(MIXERS), source = 1 + random.Below(UNITS - 1);
            const auto first = std::ranges::find_if(
                edges, [&](const Edge & edge) { return edge.reader == reader && edge.source == source; });
            switch (random.Below(6)) {
            default: {
                DSPConnection * connection = nullptr;
                const f32 mix = random.OneIn(3) ? 1 : random.Unit() * 2 - 1;
                EXPECT_EQ(units[reader]->AddInput(units[source], &connection), RESULT_OK);
                connection->SetMix(mix);
                // A connection that would close a loop is accepted by the call but contributes
                // nothing, so the model leaves it out.
                if (!reads(source, reader)) edges.push_back({reader, source, mix, connection});
                break;
            }
            case 0:
                units[reader]->Disconnect(units[source]);
                if (first != edges.end()) edges.erase(first);
                break;
            case 1:
                if (first == edges.end()) break;
                first->mix = random.Unit();
                first->connection->SetMix(static_cast<f32>(first->mix));
                break;
            case 2: units[source]->SetActive(active[source] = !active[source]); break;
            }
            if (random.OneIn(2)) continue;  // several changes apply in the same block
            std::vector<i16> output(BLOCK * 2);
            ASSERT_EQ(graph.Mix(output.data(), BLOCK), RESULT_OK);
            const f64 expected = std::clamp(value(0) * 32768, -32768.0, 32767.0);
            // Compares both channels of the last frame, where gradual level changes within the
            // block have ended.
            for (const u32 side : {2u, 1u})
                ASSERT_NEAR(output[BLOCK * 2 - side], expected, 2) << "round " << round << " step " << step;
        }
        // Each unit is detached before it is deleted, so that no remaining unit is connected to
        // it.
        for (DSPI * const unit : units) {
            unit->Detach();
            delete unit;
        }
    }
}
