// propmaker.h - creates the stripped props of a map for tests.
#pragma once
#include "../../model/files.h"
#include "../mapmaker.h"
#include "engine/map/props/props.h"

// Tests fill the two lists and then call WriteStripped, which writes them in order and checks
// nothing.
struct PropMaker {
    struct Prop {
        u16 file;  // index of the name
        Coord3f position;
        u8 angles[3] = {};
        u8 scale = 127;  // close to 1
        u8 flags = 0;
        std::vector<std::pair<i16, i16>> footprint = {};
    };
    // The position in this list is the number that the second value of `ids` refers to.
    std::vector<Prop> props;
    std::vector<std::pair<u16, u16>> ids;  // id, prop

    std::vector<u8> WriteStripped() const {
        return WriteToBytes([&](TArray<u8> * out) {
            MsWrite(out, 0x39583392);
            MsWrite(out, u8{17});
            MsTagWrite(out, 0);
            MsWrite(out, static_cast<u16>(props.size()));
            for (const Prop & prop : props) {
                MsWrite(out, prop.file);
                MsWrite(out, prop.position);
                for (const u8 angle : prop.angles) MsWrite(out, angle);
                MsWrite(out, prop.scale);
                MsWrite(out, prop.flags);
                // The count is one byte, so a footprint can have up to 255 points; the prop and id
                // counts have two bytes.
                MsWrite(out, static_cast<u8>(prop.footprint.size()));
                // The comma keeps both writes in the loop, x before y.
                for (const auto & [x, y] : prop.footprint) MsWrite(out, x), MsWrite(out, y);
            }
            MsTagWrite(out, 4);
            MsWrite(out, static_cast<u16>(ids.size()));
            for (const auto & [id, prop] : ids) MsWrite(out, id), MsWrite(out, prop);
            MsTagWrite(out, MS_TAG_END);
        });
    }
};

inline MsReader MakeReader(const std::vector<u8> & bytes) {
    return {bytes.data(), static_cast<u32>(bytes.size())};
}

inline Figure MakeEmptyFigure() {
    Figure figure;
    figure.Bone(MDL_NONE, {});
    return figure;
}

// 6144 units on each side, centred on the origin.
constexpr Rect2f MAP_RECT = {-3072, -3072, 3072, 3072};

struct BloatedProps {
    std::vector<u8> bytes;
    bool isGood = false;
};
// The output is copied even if the conversion fails, so tests must look at isGood before they use
// the bytes.
inline BloatedProps Bloat(const std::vector<u8> & stripped, const MapFileNames & names) {
    MapProgress progress;
    TArray<u8> output;
    BloatedProps result;
    result.isGood = PropsBloat(MakeReader(stripped), names, &progress, &output);
    result.bytes = {output.begin(), output.end()};
    return result;
}
// Keeps the order of the list, since Prop::file is an index into the names.
inline MapFileNames MakeMapNames(std::initializer_list<u32> files) {
    MapFileNames names;
    for (const u32 file : files) names.Add(file);
    return names;
}
