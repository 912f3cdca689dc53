// Model files: a written file reads back the same, and damaged data is rejected.
#include "base/rtl/prop.h"
#include "base/services/riff.h"
#include "files.h"
#include "samples.h"
#include "testlib/fuzz.h"
#include "testlib/logcapture.h"

// Tests the reader, the checker and the loading of model files. The sample from EverythingAtOnce
// is written and read back, then spoiled in one place at a time to see that MdlFileCheck objects.
// MdlFileRead and MdlFileCheck return null on success and an error text otherwise. Later tests go
// through ModelLoad, where a model whose file is absent or damaged must stay usable until a good
// file appears, and a fuzz target animates whatever the reader accepts.
TEST(MdlFile, RoundTripPreservesAllData) {
    const Figure figure = EverythingAtOnce();
    const TArray<u8> bytes = figure.Bytes();
    MdlFile read;
    const char * error = MdlFileRead(bytes.Count(), bytes.Data(), &read);
    ASSERT_EQ(error, nullptr) << error;
    EXPECT_EQ(std::memcmp(&read.header, &figure.file.header, sizeof(read.header)), 0);
    std::vector<std::vector<u8>> written, found;
    // Returns a visitor that copies each array as raw bytes, so arrays of different types can be
    // compared in one go.
    const auto keep = [](std::vector<std::vector<u8>> * all) {
        return [all](u32, const auto & array) {
            const u8 * first = reinterpret_cast<const u8 *>(array.Data());
            all->emplace_back(first, first + array.Count() * sizeof(*array.Data()));
            // An array that is empty in the sample would compare equal even if the writer or
            // reader dropped it. A new kind of data must therefore be added to the sample too.
            EXPECT_FALSE(array.IsEmpty()) << "the sample lacks array " << all->size();
        };
    };
    MdlForEachArray(figure.file, keep(&written));
    MdlForEachArray(read, keep(&found));
    EXPECT_EQ(written, found);
}

TEST(MdlFile, RejectsInvalidData) {
    constexpr f32 NOT_A_NUMBER = std::numeric_limits<f32>::quiet_NaN();
    // Each case makes one change to a valid file, so that a failure points to a single rule.
    const struct {
        const char * what;
        void (*spoil)(MdlFile & file);
    } cases[] = {
        {"a bone whose parent comes later", [](MdlFile & f) { f.bones[1].parent = 2; }},
        {"a bone that is its own parent", [](MdlFile & f) { f.bones[1].parent = 1; }},
        {"no bone", [](MdlFile & f) { f.bones.Clear(); }},
        {"a bone position that is not a number", [](MdlFile & f) { f.bones[0].position.z = NOT_A_NUMBER; }},
        {"an attach point of a missing bone", [](MdlFile & f) { f.attachPoints[0].bone = 99; }},
        {"a mesh with a missing material", [](MdlFile & f) { f.meshes[0].material = 99; }},
        {"a lower detail level without a full one",
         [](MdlFile & f) { f.meshes[0].flags = MDL_MESH_LOD_UNIT; }},
        {"a detail level of another material",
         [](MdlFile & f) { f.meshes[1].flags = MDL_MESH_LOD_UNIT, f.meshes[1].material = 1; }},
        {"a layer with a missing texture", [](MdlFile & f) { f.layers[0].texture = 99; }},
        {"a texture operation reserved for the renderer",
         [](MdlFile & f) { f.layers.Top().op = GR_TEXOP_KEEP; }},
        {"an index of a missing vertex", [](MdlFile & f) { f.indices[3] = 0x7000; }},
        {"a vertex of a missing group", [](MdlFile & f) { f.vertices[12] = 7; }},
        {"a group with a missing bone", [](MdlFile & f) { f.groups[0].bones[0] = 99; }},
        {"too few vertices", [](MdlFile & f) { f.vertices.SetCount(f.vertices.Count() - 4); }},
        {"vertices that belong to no mesh",
         [](MdlFile & f) { f.vertices.SetCountZero(f.vertices.Count() + 4); }},
        {"texture coordinates that the vertices lack", [](MdlFile & f) { f.layers[0].coords = 1; }},
        {"a sequence without a length", [](MdlFile & f) { f.sequences[0].seconds = 0; }},
        {"sequences out of order", [](MdlFile & f) { f.sequences[0].id = 0xFFFFFFFF; }},
        {"an event after the end of its sequence", [](MdlFile & f) { f.events[0].time = 100; }},
        {"key times that do not increase", [](MdlFile & f) { f.times[1] = f.times[0]; }},
        {"a rotation of length 0", [](MdlFile & f) { f.values[0] = {}; }},
        {"a track with a missing key", [](MdlFile & f) { ++f.tracks[0].keyCount; }},
        {"a track with a missing target", [](MdlFile & f) { f.tracks[0].target = 99; }},
        {"particles with an invalid lifetime", [](MdlFile & f) { f.clouds[0].lifetime[1] = NOT_A_NUMBER; }},
        {"an emitter without a period", [](MdlFile & f) { f.emitters[0].def.period = 0; }},
        {"too many flipbook frames", [](MdlFile & f) { f.clouds[0].flipbookFrameCount = 0xFFFFFFFF; }},
        {"lightning with a million segments", [](MdlFile & f) { f.lightnings[0].def.numSegments = 1000000; }},
        {"a trail with a lifetime of hours", [](MdlFile & f) { f.trails[0].lifeTime = 10000; }},
        {"a cloth without locked vertices", [](MdlFile & f) { f.cloths[0].lockedCount = 0; }},
        {"a solid of unknown type", [](MdlFile & f) { f.solids[0].type = 9; }},
    };
    const Figure figure = EverythingAtOnce();
    const TArray<u8> good = figure.Bytes();
    for (const auto & each : cases) {
        MdlFile file;
        // Reads a fresh copy for each case, as otherwise the damage of earlier cases would remain
        // and hide a missing check.
        ASSERT_EQ(MdlFileRead(good.Count(), good.Data(), &file), nullptr);
        each.spoil(file);
        EXPECT_NE(MdlFileCheck(file), nullptr) << each.what;
    }
    TArray<u8> bytes = figure.Bytes();
    MdlFile file;
    // Half of the data stands for a file that was cut off.
    EXPECT_NE(MdlFileRead(bytes.Count() / 2, bytes.Data(), &file), nullptr);
    // Changes only the type of the file, from model to map, and leaves the rest valid.
    bytes[4] = RIFF_TYPE_MAP;
    EXPECT_NE(MdlFileRead(bytes.Count(), bytes.Data(), &file), nullptr);
}

class MissingModelTest : public ModelTest {};

TEST_F(MissingModelTest, IsEmptyUntilFileIsLoaded) {
    LogCapture log;
    const HModel model = ModelLoad(ModelFiles::ToPath(7).c_str(), {});
    EXPECT_FALSE(ModelIsLoaded(model));
    EXPECT_NE(log.Take().find("cannot be used"), std::string::npos);
    // Until the file is there, queries answer with defaults: a top of 72 and sequences of 1
    // second. Callers need not ask first whether the model is loaded.
    EXPECT_EQ(ModelGetAxisBounds(model, 1).top, 72);
    EXPECT_EQ(ModelSeqGetInfo(model, 3).seconds, 1);
    TArray<HGrModel> renderables;
    ModelAnimate(model, 0.1f, &renderables);
    EXPECT_TRUE(renderables.IsEmpty());
    ModelTick(2);  // the file is still missing, which is logged only once
    EXPECT_EQ(log.Take(), "");

    const u8 damaged[] = "fflv, but not really";
    TArray<u8> bytes;
    bytes.AddArray(damaged, sizeof(damaged));
    ModelFiles::Write(7, bytes);
    // The file can now be opened but not parsed. The model must stay unloaded and still accept a
    // good file later.
    ModelTick(2);
    EXPECT_FALSE(ModelIsLoaded(model));

    ModelFiles::Write(7, EverythingAtOnce().Bytes());
    // The ticks add up to 1.1 seconds. After them the same handle must be loaded, without another
    // call to ModelLoad.
    ModelTick(0.5f);
    ModelTick(0.6f);
    EXPECT_TRUE(ModelIsLoaded(model));
    ModelAnimate(model, 0.1f, &renderables);
    EXPECT_FALSE(renderables.IsEmpty());
    HandleClose(model);
}

// A file that the reader accepts must also be safe to animate.
FUZZ_TARGET(MdlFileRead) {
    // Created once and kept for all runs, while the scope below sets it for one run at a time.
    static PropContext * const s_context = PropContextCreate(PROP_CONTEXT_INTERACTIVE);
    const PropContextScope scope(s_context);
    MdlFile file;
    // A non-null result is an error text, so rejected input ends here.
    if (MdlFileRead(static_cast<u32>(bytes), data, &file)) return;
    MemOps disk;
    // The same bytes are now loaded through the normal path, and the file parsed above only
    // supplies the number of sequences.
    disk.File(u"C:\\model").SetContent(data, bytes);
    const HModel model = ModelLoad(u"C:\\model", {});
    TArray<HGrModel> renderables;
    // At most 4 sequences are played, which keeps a run short when the input has many.
    for (u32 i = 0; i < file.sequences.Count() && i < 4; ++i) {
        ModelSeqPlayIndex(model, i, 0);
        // A short, a medium and a long step, 3.52 seconds in all, reach different keys and may
        // pass the end of a sequence.
        for (const f32 seconds : {0.02f, 0.5f, 3.0f}) ModelAnimate(model, seconds, &renderables);
        renderables.Clear();
    }
    ModelStopEmitters(model, true);
    HandleClose(model);
    // Ends each run with the models shut down, as the next input is loaded under the same path.
    ModelShutdown();
}
