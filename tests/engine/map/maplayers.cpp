// The small layers: start positions, sounds, occluders, and an external path library.
#include "engine/map/cubemap/cubemap.h"
#include "engine/map/locations/locations.h"
#include "engine/map/mapfile.h"
#include "engine/map/mapvisdata.h"
#include "engine/map/occluders/occluders.h"
#include "engine/map/polyedge/polyedge.h"
#include "engine/map/sound/mapsound.h"
#include "engine/sound/sound.h"
#include "mapmaker.h"
#include "testlib/fuzz.h"
#include <cmath>
#include <set>

static MsReader MakeReader(const std::vector<u8> & bytes) {
    return {bytes.data(), static_cast<u32>(bytes.size())};
}

TEST(MapMission, ReadsStartPositionsAndCamera) {
    const std::vector<u8> file = WriteToBytes([](TArray<u8> * out) {
        for (const u32 word : {0x40010020u, 10u}) MsWrite(out, word);
        for (const f32 value : {1.0f, 2.0f, -300.0f, 0.0f, 1.0f, 0.5f}) MsWrite(out, value);
        MsWrite(out, u16{2});
        for (const i8 angle : {127, -127}) {
            MsWrite(out, i32{-40});
            MsWrite(out, i32{50});
            MsWrite(out, angle);
            MsWrite(out, u32{9});
        }
        MsWrite(out, u16{0});
        MsWrite(out, u16{1});
        MsWrite(out, Coord2f{7, 8});
    });
    MapMission mission;
    ASSERT_TRUE(MapMissionRead(MakeReader(file), &mission));
    EXPECT_EQ(mission.cameraPosition, (Coord3f{1, 2, -300}));
    ASSERT_EQ(mission.starts[0].Count(), 2u);
    EXPECT_NEAR(mission.starts[0][0].facing, 3.14159f, 1e-4f);
    EXPECT_NEAR(mission.starts[0][1].facing, -3.14159f, 1e-4f);
    EXPECT_TRUE(mission.starts[1].IsEmpty());
    EXPECT_EQ(mission.starts[2][0].y, 8);
    MapMission none;
    EXPECT_TRUE(MapMissionRead(MsReader(file.data(), 32), &none)) << "a camera is enough";
    EXPECT_FALSE(MapMissionRead(MsReader(file.data(), 31), &none));
}

TEST(MapLocations, ConvertedLocationsAreLoaded) {
    const std::vector<u8> stripped = WriteToBytes([](TArray<u8> * out) {
        MsWrite(out, 0x090923F8);
        MsWrite(out, u32{0});
        MsTagWrite(out, 1);
        MsWrite(out, u16{1});
        MsWrite(out, Coord2f{3, 4});
        MsWrite(out, u8{64});
        MsWrite(out, u16{1000});
        MsTagWrite(out, MS_TAG_END);
    });
    TArray<u8> bloated;
    ASSERT_TRUE(LocationsBloat(MakeReader(stripped), &bloated));
    LocationLayer * locations = LocationsLoad({bloated.Data(), bloated.Count()});
    ASSERT_TRUE(locations);
    EXPECT_TRUE(locations->lists[0].IsEmpty());
    EXPECT_NEAR(locations->lists[1][0].facing, 1.5707963f, 1e-5f);
    LocationsDestroy(locations);
    for (u32 bytes = 0; bytes < stripped.size(); ++bytes) {
        TArray<u8> output;
        EXPECT_FALSE(LocationsBloat({stripped.data(), bytes}, &output)) << bytes;
    }
}

TEST(MapOccluders, CollectsNearQuads) {
    OccluderLayer * occluders = OccludersCreate();
    const auto add = [&](f32 x, u32 corners) {
        const Coord3f points[5] = {{x, -5, 0}, {x, 5, 0}, {x, 5, -10}, {x, -5, -10}, {x, 0, 0}};
        OccludersAdd(occluders, corners, points);
    };
    add(100, 4);
    add(100, 5);
    add(20001, 4);
    TArray<Coord3f> points;
    constexpr Coord3f IN_FRONT = {50, 0, -5}, BEHIND = {150, 0, -5}, BESIDE_TREE = {150, 20, -5};
    EXPECT_EQ(OccludersCollect(occluders, {0, 0, -5}, IN_FRONT, &points), 1u);
    EXPECT_EQ(OccludersCollect(occluders, {2, 0, -5}, IN_FRONT, &points), 2u);
    EXPECT_EQ(points.Count(), 12u);
    EXPECT_EQ(OccludersCollect(occluders, {0, 0, -5}, BEHIND, &points), 0u)
        << "it fades, so the player is visible";
    EXPECT_EQ(OccludersCollect(occluders, {0, 0, -5}, BESIDE_TREE, &points), 1u);
    OccludersDestroy(occluders);
}

TEST(MapVisData, DecodesRunsOfHeights) {
    const auto load = [](std::vector<u8> runs) {
        const std::vector<u8> file = WriteToBytes([&](TArray<u8> * out) {
            for (const u32 word : {0x44534956u, 0u}) MsWrite(out, word);
            MsWrite(out, 500.0f);
            MsWrite(out, static_cast<u32>(runs.size() + 16 + 8));
            for (const u32 offset : {16u, ~0u, 5000u, ~0u}) MsWrite(out, offset);
            MsWrite(out, -100.0f);
            MsWrite(out, -10.0f);
            out->AddArray(runs.data(), static_cast<u32>(runs.size()));
        });
        return MapVisDataLoad({-3072, -3072, 3072, 3072}, MakeReader(file));
    };
    const auto raised = [&](std::vector<u8> runs, Coord2u chunk = {0, 0}) {
        MapVisCell cells[MAP_VIS_CHUNK_CELLS * MAP_VIS_CHUNK_CELLS] = {};
        MapVisData * visData = load(runs);
        EXPECT_TRUE(visData);
        MapVisDataApply(visData, chunk, cells);
        MapVisDataDestroy(visData);
        return std::count_if(std::begin(cells), std::end(cells),
                             [](const MapVisCell & cell) { return cell.top == -150; });
    };
    EXPECT_EQ(raised({5, 5, 3, 0, 0, 0xF9}), 5);
    EXPECT_EQ(raised({0, 0, 0xFE}), 0);
    EXPECT_EQ(raised({5, 5, 0xFF, 5, 5, 0xFF}), 256) << "beyond the last cell nothing is written";
    EXPECT_EQ(raised({5, 5, 3}, {0, 1}), 0) << "an offset behind the end";
    EXPECT_EQ(raised({5, 5, 3}, {9, 9}), 0);
    MapVisReset();
}

// --- Sounds -----------------------------------------------------------------------------------------

static std::map<std::u16string, f32> s_playing;
struct FakeSound final : CHandleObject {
    std::u16string name;
    explicit FakeSound(const char16_t * file) : name(file) { s_playing[name] = -1; }
    ~FakeSound() override { s_playing.erase(name); }
};
HSound SndPlay(const char16_t * file, u32) { return HandleCreate<HSound>(new FakeSound(file), 1); }
void SndSoundSetVolume(HSound sound, f32 volume) {
    s_playing[HandleGetObject<FakeSound>(sound, 1)->name] = volume;
}
void SndSoundStop(HSound, u32) {}
void SndSoundDetach(HSound) {}

static std::u16string s_missing;  // its file has not been downloaded yet
bool SndSoundIsPlaying(HSound sound) { return HandleGetObject<FakeSound>(sound, 1)->name != s_missing; }

TEST(MapSound, BlendsNearbySoundsAndPlaysOnlyTheNearestMusic) {
    MapFileNames names;
    std::u16string wind, birds, brook, music, tavern;
    u32 id = 100;
    for (std::u16string * each : {&wind, &birds, &brook, &music, &tavern}) {
        names.Add(id++);
        *each = names[names.Count() - 1];
    }
    const std::vector<u8> file = WriteToBytes([](TArray<u8> * out) {
        for (const u32 word : {0x6D736E64u, 2u}) MsWrite(out, word);
        MsTagWrite(out, 0);
        for (const u16 name : {0, 3}) MsWrite(out, name);
        MsTagWrite(out, 1);
        MsWrite(out, u16{3});
        const auto emitter = [&](u16 blended, u16 exclusive, f32 x, u32 inner, u32 middle, u32 outer) {
            MsWrite(out, blended);
            MsWrite(out, exclusive);
            MsWrite(out, Coord2f{x, 0});
            for (const u32 radius : {inner, outer, middle}) MsWrite(out, radius);
        };
        emitter(1, 0xFFFF, 0, 100, 100, 100);  // equal radii: constant volume
        emitter(2, 4, 1000, 100, 200, 300);
        emitter(9, 9, 0, 0, 0, 0);
        MsTagWrite(out, MS_TAG_END);
    });
    EXPECT_FALSE(MapSoundImport(MakeReader(file), names)) << "a name that is not there";
    std::vector<u8> good = file;
    MemStore(good.data() + good.size() - 25, u32{0xFFFFFFFF});
    MapSoundLayer * sound = MapSoundImport(MakeReader(good), names);
    ASSERT_TRUE(sound);
    using Playing = std::map<std::u16string, f32>;
    s_missing = wind;
    MapSoundUpdate(sound, {5000, 0, 0});
    EXPECT_EQ(s_playing, (Playing{{music, 1}}));
    s_missing.clear();
    for (u32 i = 0; i < 200; ++i) MapSoundUpdate(sound, {5000, 0, 0});
    EXPECT_EQ(s_playing, (Playing{{wind, 1}, {music, 1}})) << "its file has come";
    MapSoundUpdate(sound, {0, 50, 0});
    EXPECT_EQ(s_playing, (Playing{{birds, 1}, {music, 1}}));
    MapSoundUpdate(sound, {1050, 0, 0});
    EXPECT_EQ(s_playing, (Playing{{brook, 1}, {tavern, 1}}));
    MapSoundUpdate(sound, {1250, 0, 0});  // leaving the emitter
    EXPECT_EQ(s_playing.size(), 3u);
    EXPECT_NEAR(s_playing[brook] + s_playing[wind], 1, 1e-5f);
    EXPECT_NEAR(s_playing[music], 0.45f, 1e-5f);
    MapSoundEnable(sound, false);
    EXPECT_FALSE(s_playing.contains(music));
    MapSoundDestroy(sound);
    EXPECT_TRUE(s_playing.empty());
}

// --- External path library --------------------------------------------------------------------------

// A fake library: a grid of cells, ten units wide, which are free or blocked.
namespace {
class GridMesh final : public PeMesh, public PeRoot {
public:
    static constexpr i32 CELL = 10, SIDE = 20;

    std::string rows;  // '#' is blocked

    bool IsFree(i32 x, i32 y) const {
        return x >= 0 && y >= 0 && x < SIDE * CELL && y < SIDE * CELL &&
               rows[static_cast<usize>(y / CELL * SIDE + x / CELL)] != '#';
    }
    PeShape * MakeShape(u32 pointCount, const i32 *) override {
        EXPECT_EQ(pointCount, 6u);
        return nullptr;
    }
    PeMesh * LoadMesh(const char *, const void * data, u32 bytes) override {
        rows.assign(static_cast<const char *>(data), bytes);
        return bytes == SIDE * SIDE ? this : nullptr;
    }
    void Release() override { delete this; }
    void PrepareCollision(PeShape *) override {}
    void PreparePaths(PeShape *) override {}
    PePosition FindPosition(i32 x, i32 y, i32) override {
        return {x, y, IsFree(x, y) ? y / CELL * SIDE + x / CELL : -1};
    }
    f32 Height(const PePosition & position) override { return static_cast<f32>(position.x); }

    struct Hit final : PeCollision {
        PeEdge edge;
        PeEdge Edge() override { return edge; }
        void Release() override { delete this; }
    };
    PeCollision * FirstCollision(PeShape *, const PePosition & from, i32 x, i32 y, i32 *) override {
        const i32 steps = std::max(std::abs(x - from.x), std::abs(y - from.y));
        for (i32 i = 1; i <= steps; ++i) {
            const i32 atX = from.x + (x - from.x) * i / steps, atY = from.y + (y - from.y) * i / steps;
            if (IsFree(atX, atY)) continue;
            // Walls are to the east, so the line leads north: the walkable side is on its left.
            auto * hit = new Hit;
            const i32 wall = atX / CELL * CELL - 1;  // last free position
            hit->edge = {wall, 0, wall, SIDE * CELL};
            return hit;
        }
        return nullptr;
    }
    struct FakePath final : PePath {
        std::vector<PePosition> positions;
        u32 Size() override { return static_cast<u32>(positions.size()); }
        const PePosition * Positions() override { return positions.data(); }
        void Release() override { delete this; }
    };
    PePath * ShortestPath(PeShape *, const PePosition & from, const PePosition & to) override {
        auto * path = new FakePath;
        path->positions = {from, {from.x, to.y, 0}, to};
        return path;
    }
};
}  // namespace

TEST(MapPolyEdge, IsActiveOnlyWithLibraryAndMesh) {
    std::string rows(GridMesh::SIDE * GridMesh::SIDE, '.');
    for (u32 y = 0; y < GridMesh::SIDE; ++y) rows[y * GridMesh::SIDE + 10] = '#';
    const std::vector<u8> mesh(rows.begin(), rows.end());
    PeObject * without = PeLoad(MakeReader(mesh));
    EXPECT_FALSE(PeIsActive(without));
    PeDestroy(without);

    PeRegister([](PeErrorHandler *) -> PeRoot * { return new GridMesh; });
    PeObject * empty = PeLoad({});
    EXPECT_FALSE(PeIsActive(empty));
    PeDestroy(empty);
    EXPECT_FALSE(PeLoad(MsReader(mesh.data(), 5)));

    PeObject * polyEdge = PeLoad(MakeReader(mesh));
    PeRegister(nullptr);
    ASSERT_TRUE(PeIsActive(polyEdge));
    f32 altitude;
    EXPECT_TRUE(PeQueryAltitude(polyEdge, {30.4f, 20}, &altitude));
    EXPECT_EQ(altitude, -30);
    EXPECT_FALSE(PeQueryAltitude(polyEdge, {105, 20}, &altitude));

    MapPos points[4];
    u32 count;
    PeQueryPath(polyEdge, {10, 10}, {50, 60}, 4, &count, points);
    ASSERT_EQ(count, 2u) << "without the start";
    EXPECT_TRUE(points[0].x == 10 && points[0].y == 60 && points[1].x == 50);
    PeQueryPathDir(polyEdge, {10, 10}, {40, 20}, MAP_SLIDE_ALONG_WALLS, 4, &count, points);
    ASSERT_EQ(count, 1u);
    EXPECT_TRUE(points[0].x == 50 && points[0].y == 30);
    PeQueryPathDir(polyEdge, {50, 10}, {100, 60}, MAP_STOP_AT_WALL, 4, &count, points);
    ASSERT_EQ(count, 1u);
    EXPECT_NEAR(points[0].x, 100, 1);
    EXPECT_NEAR(points[0].y, 40, 1);
    PeQueryPathDir(polyEdge, {50, 10}, {100, 60}, MAP_SLIDE_ALONG_WALLS, 4, &count, points);
    ASSERT_EQ(count, 2u) << "along the wall";
    EXPECT_NEAR(points[1].x, 99, 1);
    EXPECT_GT(points[1].y, 90);
    PeDestroy(polyEdge);
}

// --- Damaged maps -----------------------------------------------------------------------------------

FUZZ_TARGET(MapFile) {
    static const std::vector<u8> s_file = MapMaker().Make(u"x");
    std::vector<u8> file = s_file;
    for (MsReader patches(data, static_cast<u32>(bytes)); patches.RemainingBytes() >= 7;) {
        const u32 offset =
            patches.Get<u32>() % (patches.Get<u8>() % 2 ? 200 : static_cast<u32>(file.size() - 2));
        MemStore(file.data() + offset, patches.Get<u16>());
    }
    TArray<u8> bloated;
    MapProgress progress;
    MapDataBloat(u"x", static_cast<u32>(file.size()), file.data(), &progress, &bloated);
}
