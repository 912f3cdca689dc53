// mapmaker.h - a small stripped map for tests: terrain, a pond that agents cannot cross, and some data in each
// of the map's own layers.
#pragma once
#include "base/rtl/owner.h"
#include "base/services/riff.h"
#include "engine/map/mapfile.h"
#include "engine/map/path/build/pathformat.h"
#include "terrain/ground.h"
#include <cmath>
#include <map>

struct MapMaker {
    TerrainMaker ground{{64, 64}};
    MapParams params = {{-3072, -3072, 3072, 3072}, 3u << MAP_MATERIAL_LEVEL_SHIFT, {1, 2, 3, 4}};
    std::vector<u32> tiles;                 // texture files of the tile types
    std::map<u32, std::vector<u32>> files;  // files needed by other layers
    std::map<u32, std::vector<u8>> chunks;  // other chunks, by kind; an empty one removes the layer

    MapMaker() {
        ground.SetHeights([](u32 x, u32 y) {
            const f32 fromPond = std::hypot(f32(x) - 40, f32(y) - 20);
            return fromPond < 8 ? 100.0f
                                : std::round(-120 - 20 * std::sin(f32(x) / 6) * std::cos(f32(y) / 5));
        });
    }
    std::vector<u8> Make(const char16_t * name) const;
};

template <class F>
inline std::vector<u8> WriteToBytes(const F & write) {
    TArray<u8> bytes;
    write(&bytes);
    return {bytes.begin(), bytes.end()};
}

inline std::vector<u8> MapMaker::Make(const char16_t * name) const {
    auto all = chunks;
    all.emplace(MAP_CHUNK_HEADER, WriteToBytes(MapHeaderWrite));
    all.emplace(MAP_CHUNK_PARAMETERS,
                WriteToBytes([&](TArray<u8> * out) { MapParamsWrite(name, params, out); }));
    all.emplace(MAP_CHUNK_TERRAIN, WriteToBytes([&](TArray<u8> * out) { TrnDataWrite(ground.data, out); }));
    all.emplace(MAP_CHUNK_PROPS, WriteToBytes([](TArray<u8> * out) {
                    MsWrite(out, 0x39583392);
                    MsWrite(out, u8{17});
                    for (const u32 tag : {0u, 4u}) {
                        MsTagWrite(out, tag);
                        MsWrite(out, u16{0});
                    }
                    MsTagWrite(out, MS_TAG_END);
                }));
    all.emplace(MAP_CHUNK_PATH, WriteToBytes([](TArray<u8> * out) {
                    MsWrite(out, PATH_FILE_MAGIC);
                    MsWrite(out, static_cast<u8>(PATH_FILE_VERSION));
                    MsWrite(out, u32{1});
                    MsTagWrite(out, PATH_CHUNK_STARTS);
                    MsWrite(out, u16{1});
                    MsWrite(out, Coord2f{-1000, -1000});
                    MsTagWrite(out, PATH_CHUNK_STATUS);
                    MsWrite(out, u32{0});
                    MsWrite(out, u8{0});
                    MsTagWrite(out, MS_TAG_END);
                }));
    const HandleOwner<HRiff> riff(RiffCreate(RIFF_TYPE_CLIENT_MAP));
    const auto add = [&](MapChunkType type, u32 kind, const std::vector<u8> & bytes) {
        const u32 id = MapChunkId(MAP_STAGE_STRIP, type, kind);
        RiffWriteChunkBegin(riff, id)->AddArray(bytes.data(), static_cast<u32>(bytes.size()));
        RiffWriteChunkEnd(riff, id);
    };
    for (const auto & [kind, bytes] : all)
        if (!bytes.empty()) add(MAP_CHUNK_DATA, kind, bytes);
    auto lists = files;
    lists[MAP_CHUNK_TERRAIN] = tiles;
    for (const auto & [kind, list] : lists) {
        MapFileNames names;
        for (const u32 file : list) names.Add(file);
        if (names.Count())
            add(MAP_CHUNK_FILE_NAMES, kind,
                WriteToBytes([&](TArray<u8> * out) { MapFileNamesWrite(names, out); }));
    }
    TArray<u8> file;
    RiffSave(riff, &file);
    return {file.begin(), file.end()};
}
