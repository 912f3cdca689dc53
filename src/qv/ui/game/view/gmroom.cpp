// Room for a window that opens where its form puts it, and not where the player had it: beside those that are open
// already, and in a fight beside his bars, as far as the screen allows. One that he may size is lower where it would cover
// the bars at the lower edge, and the line in which he writes. On the next map it opens where it stood.
#include "qv/mission/mscli.h"
#include "qv/ui/game/view/gmviewint.h"
#include <cmath>
#include <unordered_map>
#include <utility>

namespace {

struct Place {
    // How much of the other windows it covers, and how far it is from where its form wants it.
    f32 cost = INFINITY;
    f32 x = 0;
    f32 y = 0;
};

struct Stood {
    Coord2f corner;  // the upper left one
    Coord2f parentSize;
    bool returns;
    bool isOpen;
    f32 height;   // 0: its own
    Rect2f laid;  // where its form had it the last time
};
std::unordered_map<u32, Stood> s_stood;  // by the windows' codes

Rect2f RectOf(const FrameGeometry & at) {
    return {at.position.x, at.position.y, at.position.x + at.size.x, at.position.y + at.size.y};
}

f32 Common(const Rect2f & a, const Rect2f & b) {
    const f32 width = std::min(a.x1, b.x1) - std::max(a.x0, b.x0),
              height = std::min(a.y1, b.y1) - std::max(a.y0, b.y0);
    return width > 0 && height > 0 ? width * height : 0;
}

void AddShown(FrameId frame, u32 code, std::vector<Rect2f> * others) {
    const FrameId other = FrameGetChild(FrameGetParent(frame), code);
    if (!other || other == frame || !FrameIsShown(other)) return;
    const Rect2f rect = RectOf(FrameGetGeometry(other));
    if (rect.x1 > rect.x0 && rect.y1 > rect.y0) others->push_back(rect);
}

std::vector<Rect2f> OtherWindows(FrameId frame) {
    std::vector<Rect2f> others;
    for (u32 window = 0; window < GM_WINDOWS; ++window)
        AddShown(frame, GmWindowCode(static_cast<GmWindow>(window)), &others);
    AddShown(frame, GM_CHILD_BOOK, &others);  // leaves come from the bags beside it
    AddShown(frame, GM_CHILD_PARTY, &others);
    return others;
}

// What he looks at all the time while he fights.
std::vector<Rect2f> Bars(FrameId frame) {
    std::vector<Rect2f> bars;
    if (MissionCliGetMap() != MISSION_MAP_GAME) return bars;
    for (const u32 code : {GM_CHILD_HEALTH, GM_CHILD_ENERGY, GM_CHILD_SKILL_BAR})
        AddShown(frame, code, &bars);
    return bars;
}

// It hangs from its upper left corner, and is as large as it was.
void Hang(FrameId frame, const Stood & stood) {
    FrameSetRectAnchored(frame, {stood.corner.x, stood.corner.y - stood.height}, {0, stood.height},
                         FRAME_ANCHOR_LEFT | FRAME_ANCHOR_TOP);
}

bool MayBeSized(FrameId frame) {
    const u32 window = FrameGetChildId(frame) - GM_CHILD_WINDOWS;
    return window < GM_WINDOWS &&
           GmWindowGetRow(static_cast<GmWindow>(window)).dialogFlags & UI_DLG_SIZE_HEIGHT;
}

// Rather aside than down, where the skills are.
void FindRoom(FrameId frame) {
    constexpr f32 GAP = 4, ASIDE = 50, DOWN = 200, WORTH_IT = 0.7f, BARS = 102;
    constexpr f32 BAR = 4;  // to cover it is as bad as so much of a window
    FrameGeometry own = FrameGetGeometry(frame);
    Stood & stood = s_stood[FrameGetChildId(frame)];
    const bool wasOpen = std::exchange(stood.isOpen, true), isSameScreen = stood.parentSize == own.parentSize;
    if (wasOpen && !isSameScreen) {  // all move with the screen, and back again
        if (std::exchange(stood.height, 0.0f) > 0) FrameSetHeight(frame, 0);
        return;
    }
    if (std::exchange(stood.returns, false) && isSameScreen) return Hang(frame, stood);
    const Rect2f laid = RectOf(own);
    if (wasOpen && stood.laid == laid) return;  // all are laid out anew: it stays
    const f32 lowest = MayBeSized(frame) ? BARS : 0, hidden = lowest - own.position.y;
    f32 height = wasOpen ? stood.height : 0;
    if (height > 0 && own.size.y > height) {  // its texts need more
        height = own.size.y;
    } else if (hidden > 0) {
        own.position.y = lowest;
        height = own.size.y -= hidden;
        FrameSetHeight(frame, height);
    }
    stood = {{own.position.x, own.position.y + own.size.y}, own.parentSize, false, true, height, laid};
    const std::vector<Rect2f> others = OtherWindows(frame), bars = Bars(frame);
    const f32 right = own.parentSize.x - own.size.x, top = own.parentSize.y - own.size.y;
    const auto look = [&](f32 x, f32 y) -> Place {
        if (x < 0 || y < std::min(lowest, own.position.y) || x > right || y > top) return {};
        Place place = {ASIDE * std::fabs(x - own.position.x) + DOWN * std::fabs(y - own.position.y), x, y};
        const Rect2f there = {x, y, x + own.size.x, y + own.size.y};
        for (const Rect2f & other : others) place.cost += Common(there, other);
        for (const Rect2f & bar : bars) place.cost += BAR * Common(there, bar);
        return place;
    };
    std::vector<f32> columns = {own.position.x, GAP, right - GAP}, rows = {own.position.y, GAP, top - GAP};
    for (const Rect2f & other : others) {
        columns.insert(columns.end(), {other.x0 - own.size.x - GAP, other.x1 + GAP});
        rows.insert(rows.end(), {other.y0 - own.size.y - GAP, other.y1 + GAP});
    }
    const Place wanted = look(own.position.x, own.position.y);
    Place best = wanted;
    for (const f32 x : columns)
        for (const f32 y : rows)
            if (const Place place = look(x, y); place.cost < best.cost) best = place;
    if (best.cost >= wanted.cost * WORTH_IT) return;
    stood.corner = {best.x, best.y + own.size.y};
    Hang(frame, stood);
}

}  // namespace

void GmRoomReturn(FrameId frame) {
    if (frame) s_stood[FrameGetChildId(frame)].returns = true;
}

void GmRoomProc(const FrameMsg & msg) {
    if (msg.id == FrameMsgDestroy::ID) s_stood[FrameGetChildId(msg.frame)].isOpen = false;
    const bool isFormed =
        msg.id == FrameMsgMoved::ID && FrameGetPosition(msg.frame).anchors & FRAME_ANCHOR_FORM;
    if (isFormed && !FrameTestStyles(msg.frame, FRAME_STYLE_MODAL)) FindRoom(msg.frame);
    FrameCallBaseProc(msg);
}
