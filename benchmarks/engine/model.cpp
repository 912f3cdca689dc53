/*
 * Measures how many animated characters and still props fit into a fixed share of a frame.
 * FillPerson makes a random model in memory, BenchFile puts it on disk, and the benchmarks load it
 * through the engine and animate it. EigenPerson works on the same tracks in memory and serves as
 * the reference for the characters. Both benchmarks share one random sequence, so their values
 * depend on which has run before. The files must exist while models are loaded from them, and
 * handles are closed before ModelShutdown.
 */
#include "engine/model/model.h"
#include "base/rtl/prop.h"
#include "bench.h"
#include "tools/compile/mdlwrite.h"
#include <chrono>
#include <cstdio>
#include <eigen3/Eigen/Geometry>
#include <string>
#include <unistd.h>
#include <vector>

// Tracks are stored sequence by sequence and bone by bone with KEYS values each, so the value of a
// key is found at track * KEYS + key. FillPerson and EigenPerson both rely on this.
static constexpr u32 BONES = 24, KEYS = 8, SEQUENCES = 2;
static constexpr f64 FRAME = 0.016;  // seconds

class BenchFile {  // a temporary model file
public:
    explicit BenchFile(const MdlFile & file) {
        TArray<u8> bytes;
        const char * error = MdlFileWrite(file, &bytes);
        if (error) std::fprintf(stderr, "%s\n", error);
        std::FILE * out = std::fopen(m_name, "wb");
        std::fwrite(bytes.Data(), 1, bytes.Count(), out);
        std::fclose(out);
    }
    ~BenchFile() { std::remove(m_name); }
    // Turns the system path into the form the engine is given: /tmp/bench12.0 becomes
    // C:\tmp\bench12.0.
    std::u16string Path() const {
        std::u16string path = u"C:";
        for (const char * character = m_name; *character; ++character)
            path += *character == '/' ? u'\\' : static_cast<char16_t>(*character);
        return path;
    }

private:
    // Tells the files of one process apart, while the process id separates processes that run at
    // the same time.
    static inline u32 s_count;
    char m_name[64];
    // This initializer is what fills m_name. It runs before the constructor body, which opens the
    // file by that name, and m_name has to be declared above it.
    const int m_length = std::snprintf(m_name, sizeof(m_name), "/tmp/bench%d.%u", getpid(), s_count++);
};

// Returns -1 to just below 1: the upper 24 bits divided by 2^23, less 1.
static f32 Random() {  // the same sequence in each run
    static u32 s_state = 1;
    s_state = s_state * 1664525 + 1013904223;
    return static_cast<f32>(s_state >> 8) / 8388608.0f - 1;
}

// A skeleton as of a character, and a mesh with a group per bone.
static void FillPerson(MdlFile * file, bool moves) {
    file->header.linkScale = 1;
    // A binary tree: bone 5 hangs on bone 2, and bone 0 is the root. A parent comes before its
    // children, which CalcMatrices needs.
    for (u32 i = 0; i < BONES; ++i)
        file->bones.Add({i ? (i - 1) / 2 : MDL_NONE, {Random() * 10, Random() * 5, -36 + Random() * 30}});
    file->layers.Add({MDL_NONE, MDL_NONE, GR_TEXOP_LOAD, 0, 0, 0, {}});
    file->materials.Add({GR_TEXOP_LOAD, 0, GR_SORT_DEFAULT, true, MDL_NONE, 1});
    // The bytes are copied as they are, so the order of the fields must match the vertex format
    // flags given to the mesh below.
    struct Vertex {
        Coord3f position;
        u32 group;
        Coord3f normal;
        Coord2f texture;
    };
    // Twelve vertices per bone: i / 12 assigns 0 to 11 to group 0, 12 to 23 to group 1. No vertex
    // is shared, so index i is vertex i.
    for (u32 i = 0; i < BONES * 12; ++i) {
        const Vertex vertex = {{Random() * 10, Random() * 5, -36 + Random() * 30}, i / 12, {0, 1, 0}, {}};
        file->vertices.AddArray(reinterpret_cast<const u8 *>(&vertex), sizeof(vertex));
        file->indices.Add(static_cast<u16>(i));
    }
    for (u32 i = 0; i < BONES; ++i) file->groups.Add({1, {i}});
    file->meshes.Add({0, 0, GR_FVF_POSITION | GR_FVF_GROUP | GR_FVF_NORMAL | GR_FVF_TEXCOORDS(1), BONES * 12,
                      BONES * 12, BONES});
    // The keys are spread evenly from 0 to 1, both included.
    for (u32 i = 0; i < KEYS; ++i) file->times.Add(static_cast<f32>(i) / (KEYS - 1));
    // Without moves there are no sequences, tracks or values, which makes the still props and the
    // clothes.
    for (u32 sequence = 0; moves && sequence < SEQUENCES; ++sequence) {
        file->sequences.Add({sequence, 1, 0, 0, BONES});
        for (u32 bone = 0; bone < BONES; ++bone) {
            file->tracks.Add({MDL_TRACK_ROTATION, bone, 0, KEYS});
            for (u32 key = 0; key < KEYS; ++key) {
                // Eigen takes w first. With w = 3 and the others within 1, no rotation exceeds 60
                // degrees. The file stores w last, and SampleRotation reverses that.
                const Eigen::Quaternionf q = Eigen::Quaternionf(3, Random(), Random(), Random()).normalized();
                file->values.Add({{q.x(), q.y(), q.z(), q.w()}});
            }
        }
    }
}

// The same with Eigen: interpolates two sequences, blends them, and multiplies a matrix per bone.
struct EigenPerson {
    std::vector<Eigen::Affine3f> matrices = std::vector<Eigen::Affine3f>(BONES);

    // Finds the keys around time and interpolates between them. Time must lie between 0 and 1,
    // since a negative one would have no key before it. At 0.5 the keys are 3 and 4 and the
    // fraction is a half. The search leaves out the last key, so that time 1 still has a next key.
    static Eigen::Quaternionf SampleRotation(const MdlFile & file, u32 track, f32 time) {
        const f32 * times = file.times.Data();
        const u32 next = static_cast<u32>(std::upper_bound(times, times + KEYS - 1, time) - times);
        const auto key = [&](u32 i) {
            const f32 * v = file.values.Data()[track * KEYS + i].v;
            return Eigen::Quaternionf(v[3], v[0], v[1], v[2]);
        };
        return key(next - 1).slerp((time - times[next - 1]) / (times[next] - times[next - 1]), key(next));
    }
    void CalcMatrices(const MdlFile & file, f32 time) {
        for (u32 i = 0; i < BONES; ++i) {
            // Track i belongs to the first sequence and BONES + i to the second; both count half.
            const Eigen::Quaternionf rotation =
                SampleRotation(file, i, time).slerp(0.5f, SampleRotation(file, BONES + i, time));
            const Coord3f & p = file.bones.Data()[i].position;
            const Eigen::Vector3f position(p.x, p.y, p.z);
            // Moves the joint to the origin, rotates, and moves it back, so the bone turns around
            // its own position.
            const Eigen::Affine3f local =
                Eigen::Translation3f(position) * rotation * Eigen::Translation3f(Eigen::Vector3f(-position));
            const u32 parent = file.bones.Data()[i].parent;
            // One pass is enough because the matrix of the parent is already calculated.
            matrices[i] = parent == MDL_NONE ? local : matrices[parent] * local;
        }
    }
};

// Takes the fastest round, as disturbances from outside only add time.
static f64 MeasureBest(u32 rounds, const std::function<void()> & work) {  // seconds
    f64 best = 1e9;
    for (u32 i = 0; i < rounds; ++i) {
        const auto start = std::chrono::steady_clock::now();
        work();
        best = std::min(best, std::chrono::duration<f64>(std::chrono::steady_clock::now() - start).count());
    }
    return best;
}

// 100 characters with five pieces of clothes each, all blending between two sequences.
BENCH(People) {
    static constexpr u32 PEOPLE = 100, CLOTHES = 5;
    static constexpr f64 TARGET_FRAME_FRACTION = 0.12;  // of a frame
    // A context left by an earlier benchmark is used again.
    if (!PropIsInteractive()) PropContextSet(PropContextCreate(PROP_CONTEXT_INTERACTIVE));
    MdlFile file, clothes;
    FillPerson(&file, true);
    FillPerson(&clothes, false);
    const BenchFile character(file), coat(clothes);
    std::vector<HModel> models;
    for (u32 i = 0; i < PEOPLE; ++i) {
        models.push_back(ModelLoad(character.Path().c_str(), {Random() * 100, Random() * 100, 0}));
        for (u32 slot = 0; slot < CLOTHES; ++slot)
            ModelSetSkin(models.back(), slot, coat.Path().c_str(), 0, nullptr);
    }
    TArray<HGrModel> renderables;
    u32 frame = 0;
    const auto ours = [&] {
        renderables.Clear();
        // Frames 0 to 7 belong to sequence 0, 8 to 15 to sequence 1; a change is started once per
        // eight frames.
        const u32 sequence = frame / 8 % 2;
        for (const HModel model : models) {
            if (frame % 8 == 0) ModelSeqPlayIndex(model, sequence, 0);
            ModelAnimate(model, 0.016f, &renderables);
        }
        ++frame;
    };
    // Runs one frame ahead of the measurement, so work done on first use is not counted.
    ours();
    EigenPerson eigen;
    f32 time = 0;
    BenchCompare("people_moved", 1 / 1.5, ours, [&] {
        for (u32 i = 0; i < PEOPLE; ++i) {
            // Keeps the time within the range SampleRotation needs, and gives successive
            // characters different times.
            time = time < 0.9f ? time + 0.01f : 0.01f;
            eigen.CalcMatrices(file, time);
            DoNotOptimize(eigen.matrices[BONES - 1]);
        }
    });
    // People per second times the 1.92 ms they may take. If a round of 100 lasts 0.96 ms, the
    // result is 200.
    BenchReport("people_a_frame", PEOPLE / MeasureBest(500, ours) * FRAME * TARGET_FRAME_FRACTION, PEOPLE, 1);
    for (const HModel model : models) HandleClose(model);
    ModelShutdown();
}

BENCH(Props) {
    static constexpr u32 PROPS = 1000;
    static constexpr f64 TARGET_FRAME_FRACTION = 0.02;
    if (!PropIsInteractive()) PropContextSet(PropContextCreate(PROP_CONTEXT_INTERACTIVE));
    MdlFile file;
    FillPerson(&file, false);
    const BenchFile prop(file);
    std::vector<HModel> models;
    for (u32 i = 0; i < PROPS; ++i)
        models.push_back(ModelLoad(prop.Path().c_str(), {Random() * 100, Random() * 100, 0}));
    TArray<HGrModel> renderables;
    const f64 seconds = MeasureBest(2000, [&] {
        renderables.Clear();
        for (const HModel model : models) ModelAnimate(model, 0.016f, &renderables);
    });
    // The same calculation with 2% of a frame, which is 0.32 ms.
    BenchReport("still_props_a_frame", PROPS / seconds * FRAME * TARGET_FRAME_FRACTION, PROPS, 1);
    for (const HModel model : models) HandleClose(model);
    ModelShutdown();
}
