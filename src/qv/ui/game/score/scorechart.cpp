// How the scores of each team have grown: a line each over the time. While the end is seen, it follows what is new.
#include "base/rtl/owner.h"
#include "base/rtl/str.h"
#include "engine/controls/ctltext.h"
#include "engine/controls/list/ctldroplist.h"
#include "engine/frame/draw/frmodel.h"
#include "engine/gr/fnt/grfont.h"
#include "engine/gr/mat/grmat.h"
#include "engine/gr/model/grbuild.h"
#include "engine/gr/model/grgeo.h"
#include "engine/gr/model/grmodel.h"
#include "engine/gr/view/grtrans.h"
#include "qv/const/constcolor.h"
#include "qv/const/consttext.h"
#include "qv/mission/mscliscore.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictllist.h"
#include "qv/ui/controls/uictlscroll.h"
#include "qv/ui/game/view/gmwindows.h"
#include <algorithm>
#include <cmath>
#include <vector>

namespace {

constexpr f32 COLUMN = 32;                                // units of half a minute
constexpr f32 STEP = COLUMN * SCORE_SAMPLE_SECONDS / 30;  // from one sample to the next
u32 s_type = 2;                                           // that was chosen last

// --- the lines

class CHistory final : public UiCtlInstance {
public:
    void Show(u32 type, f32 left) {  // what lies at the left edge
        m_type = type;
        m_left = left;
        Repaint();
    }

private:
    static constexpr f32 FOOT = 18;  // below the lines

    void OnCreate(FrameParam) override {
        FrameSetScrollOffset(Id(), {0, 0});  // it cuts what it draws
        FrameIgnoreMouse(Id());
        Listen<ScoreTeamsChanged>(&CHistory::Repaint);
        Listen<ScoreSampled>(&CHistory::Repaint);
    }
    void Repaint() { FrameContentClear(Id()); }
    void OnSize(const FrameMsgSize &) override { Repaint(); }
    void OnDraw(const FrameMsgDraw & draw) override;
    void DrawGrid(const Coord2f & size);
    void DrawTimes(const Coord2f & size);
    void DrawLine(const Coord2f & size, u32 team);

    u32 m_type = 0;
    f32 m_left = 0;
};

void CHistory::OnDraw(const FrameMsgDraw & draw) {
    constexpr u32 DARK = 0xC0000000;
    if (draw.Has(FRAME_LAYER_BACKGROUND))
        FrameContentAddColor(Id(), draw.client, DARK, FRAME_LAYER_BACKGROUND);
    if (draw.Has(FRAME_LAYER_BACKGROUND_2)) DrawGrid(draw.size);
    if (draw.Has(FRAME_LAYER_TEXT)) DrawTimes(draw.size);
    if (draw.Has(FRAME_LAYER_FACE))
        for (const u32 team : CharCliScoreGetTeams()) DrawLine(draw.size, team);
}

void CHistory::DrawGrid(const Coord2f & size) {
    constexpr u32 GREY = 0xFF808080, WHITE = 0xFFFFFFFF;
    constexpr f32 DASH = 4, PARTS = 4, TICK = 5;
    for (f32 part = 1; part < PARTS; ++part) {
        const f32 y = std::round(FOOT + (size.y - FOOT) * part / PARTS);
        for (f32 x = 0; x < size.x; x += 2 * DASH)
            FrameContentAddColor(Id(), {x, y, std::min(x + DASH, size.x), y + 1}, GREY,
                                 FRAME_LAYER_BACKGROUND_2);
    }
    FrameContentAddColor(Id(), {0, FOOT, size.x, FOOT + 1}, WHITE, FRAME_LAYER_BACKGROUND_2);
    for (f32 x = std::ceil(m_left / COLUMN) * COLUMN - m_left; x < size.x; x += COLUMN)
        FrameContentAddColor(Id(), {x, FOOT - TICK, x + 1, FOOT}, WHITE, FRAME_LAYER_BACKGROUND_2);
}

void CHistory::DrawTimes(const Coord2f & size) {
    constexpr u32 SECONDS = 30, EACH = 2;  // columns
    const f32 first = std::floor(m_left / (EACH * COLUMN)) * EACH;
    for (f32 column = first; column * COLUMN < m_left + size.x; column += EACH) {
        char16_t text[16];
        const u32 seconds = static_cast<u32>(column) * SECONDS, minute = seconds / 60;
        if (minute < 60)
            StrPrintf(text, ArrayLength(text), u"%u:%02u", minute, seconds % 60);
        else
            StrPrintf(text, ArrayLength(text), u"%u:%02u:%02u", minute / 60, minute % 60, seconds % 60);
        FrameText label;
        label.text = text;
        label.rect = {column * COLUMN - m_left + 2, 0, column * COLUMN - m_left + EACH * COLUMN, FOOT};
        label.color = UI_CREAM;
        label.style = CONST_STYLE_DEEMPHASIS;
        FrameContentAddText(Id(), label);
    }
}

// A ribbon along the samples that are seen. Its corners are cut where it turns sharply.
void CHistory::DrawLine(const Coord2f & size, u32 team) {
    constexpr f32 HALF = 1.5f, MOST = 255, SHARPEST = 0.4f;
    constexpr u32 OPAQUE = 0xC0000000, RGB = 0xFFFFFF;
    const auto samples = CharCliScoreGetHistory(team, m_type);
    const usize first = static_cast<usize>(m_left / STEP);
    std::vector<Coord2f> points;
    for (usize i = first; i < samples.size() && points.size() < 4096; ++i) {
        points.push_back({STEP * static_cast<f32>(i) - m_left,
                          FOOT + (size.y - FOOT - HALF) * static_cast<f32>(samples[i]) / MOST});
        if (points.back().x > size.x) break;
    }
    if (points.size() < 2) return;
    struct Vertex {
        f32 x, y, z, u, v;
    };
    const auto normal = [&](usize from) {
        const Coord2f a = points[from], b = points[from + 1];
        const f32 length = std::hypot(b.x - a.x, b.y - a.y);
        return Coord2f{(a.y - b.y) / length, (b.x - a.x) / length};
    };
    std::vector<Vertex> vertices;
    std::vector<u16> indices;
    for (usize i = 0; i < points.size(); ++i) {
        const Coord2f before = normal(i ? i - 1 : 0), after = normal(std::min(i, points.size() - 2));
        const Coord2f sum = {before.x + after.x, before.y + after.y};
        const f32 length = std::hypot(sum.x, sum.y), part = std::max(length / 2, SHARPEST);
        const Coord2f out = {sum.x / length * HALF / part, sum.y / length * HALF / part};
        vertices.push_back({points[i].x + out.x, points[i].y + out.y, 0, 0, 0});
        vertices.push_back({points[i].x - out.x, points[i].y - out.y, 0, 0, 0});
        if (!i) continue;
        const u16 at = static_cast<u16>(2 * i);
        for (const i32 corner : {-2, -1, 0, 0, -1, 1}) indices.push_back(static_cast<u16>(at + corner));
    }
    const HandleOwner<HGrTexture> texture =
        GrTextureCreateSolid((ConstColorGetTeamColor(team) & RGB) | OPAQUE);
    const HandleOwner<HGrMaterial> material =
        FrameMaterialCreate(texture, GR_TEXOP_BLEND_ALPHA, FRAME_TEXFLAGS_TINTED);
    const HandleOwner<HGrGeoset> geoset = GrGeosetCreate({.vertexCount = static_cast<u32>(vertices.size()),
                                                          .fvf = GR_FVF_POSITION | GR_FVF_TEXCOORDS(1),
                                                          .vertices = vertices.data(),
                                                          .indexCount = static_cast<u32>(indices.size()),
                                                          .indices = indices.data()},
                                                         0);
    if (!geoset || !material) return;
    const HandleOwner<HGrModel> line = GrModelCreate(geoset, material);
    const HGrModel model = line;
    if (!model) return;
    GrModelResetTransform(model, 0);
    FrameContentAddModels(Id(), 1, &model, FRAME_LAYER_FACE);
}

// --- the window

class CScoreChart final : public UiCtlInstance {
    enum ChildCode : u32 {
        CHILD_HISTORY,
        CHILD_TYPES,
        CHILD_SCROLL,
    };

    void OnCreate(FrameParam) override;
    void OnSize(const FrameMsgSize & msg) override;
    void OnType(const ListSelected & selected) {
        s_type = static_cast<u32>(CtlDropListGetItemData(Child(CHILD_TYPES), selected.item));
        Show();
    }
    void OnStepped(const ScrollStepped & step) {
        constexpr i32 LINE = 32, PAGE = 128;
        ScrollTo(CtlScrollGetPos(Child(CHILD_SCROLL)) + LINE * step.lines + PAGE * step.pages);
    }
    void OnThumb(const ScrollMoved & moved) { ScrollTo(moved.pos); }
    void ScrollTo(i32 pos) {
        CtlScrollSetPos(Child(CHILD_SCROLL), pos);
        Show();
    }
    void OnSampled(const ScoreSampled & sampled) { Follow(sampled.samples); }
    void Follow(u32 samples);
    void Show() {
        CtlCall(Child(CHILD_HISTORY), &CHistory::Show, s_type,
                static_cast<f32>(CtlScrollGetPos(Child(CHILD_SCROLL))));
    }

    f32 m_width = 0;  // of what is seen
};

void CScoreChart::OnCreate(FrameParam) {
    static constexpr struct {
        u32 type;
        TextId text;
    } TYPES[] = {{2, TextId{53736}}, {0, TextId{53227}}, {1, TextId{53228}}};
    const FrameId types = FrameCreate(Id(), 0, CHILD_TYPES, UiCtlDropListProc);
    for (u32 i = 0; i < ArrayLength(TYPES); ++i) {
        CtlDropListAddItem(types, TextEncode(TYPES[i].text), TYPES[i].type);
        if (TYPES[i].type == s_type) CtlDropListSetSelection(types, i);
    }
    FrameCreate(Id(), 0, CHILD_HISTORY, UiCtlInstanceProc<CHistory>);
    FrameCreate(Id(), CTLSCROLL_STYLE_HORIZONTAL, CHILD_SCROLL, UiCtlScrollProc);
    HandleChild(CHILD_TYPES, &CScoreChart::OnType);
    HandleChild(CHILD_SCROLL, &CScoreChart::OnStepped);
    HandleChild(CHILD_SCROLL, &CScoreChart::OnThumb);
    Listen<ScoreSampled>(&CScoreChart::OnSampled);
    Show();
}

// Who sees the end sees what comes; who has scrolled back is left in peace.
void CScoreChart::Follow(u32 samples) {
    const FrameId scroll = Child(CHILD_SCROLL);
    const i32 end = static_cast<i32>(STEP * static_cast<f32>(samples) + COLUMN),
              previousMax = CtlScrollGetRange(scroll).max;
    const i32 page = std::max(1, static_cast<i32>(m_width));
    const i32 previousPage = static_cast<i32>(CtlScrollGetPage(scroll));
    const bool isAtEnd = CtlScrollGetPos(scroll) + previousPage + static_cast<i32>(COLUMN) > previousMax;
    CtlScrollSetPage(scroll, static_cast<u32>(page));
    CtlScrollSetRange(scroll, {0, std::max(end, page) - 1});
    if (isAtEnd) CtlScrollSetPos(scroll, std::max(0, end - page));
    Show();
}

void CScoreChart::OnSize(const FrameMsgSize & msg) {
    constexpr f32 GAP = 4, BAR = 16;
    const Coord2f types = FrameCalcSize(Child(CHILD_TYPES), {0, 0});
    const f32 top = msg.size.y - types.y - GAP;
    m_width = msg.size.x;
    FrameSetRect(Child(CHILD_TYPES), {0, msg.size.y - types.y},
                 {std::min(std::max(types.x, 200.0f), msg.size.x), types.y});
    FrameSetRect(Child(CHILD_SCROLL), {0, 0}, {msg.size.x, BAR});
    FrameSetRect(Child(CHILD_HISTORY), {0, BAR}, {msg.size.x, std::max(top - BAR, 1.0f)});
    usize samples = 0;
    for (const u32 team : CharCliScoreGetTeams())
        samples = std::max(samples, CharCliScoreGetHistory(team, s_type).size());
    Follow(static_cast<u32>(samples));
}

}  // namespace

void ScoreChartProc(const FrameMsg & msg) { UiCtlInstanceProc<CScoreChart>(msg); }
