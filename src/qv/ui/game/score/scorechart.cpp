// The score chart: a line over time for each team. If it is scrolled to the end, it follows new samples.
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

constexpr f32 COLUMN_WIDTH = 32;  // half a minute
constexpr f32 SAMPLE_DISTANCE = COLUMN_WIDTH * SCORE_SAMPLE_SECONDS / 30;
enum ScoreType : u32 {  // as numbered by the server
    SCORE_KILLS,
    SCORE_DEATHS,
    SCORE_POINTS,
};
u32 s_selectedType = SCORE_POINTS;  // remembered for the next window

// --- lines

class CChartLines final : public UiCtlInstance {
public:
    void SetView(u32 type, f32 scrollX) {  // scrollX: the x position at the left edge
        m_type = type;
        m_scrollX = scrollX;
        Redraw();
    }

private:
    static constexpr f32 FOOTER_HEIGHT = 18;  // height of the time labels below the chart

    void OnCreate(FrameParam) override {
        FrameSetScrollOffset(Id(), {0, 0});  // enables clipping
        FrameIgnoreMouse(Id());
        Listen<ScoreTeamsChanged>(&CChartLines::Redraw);
        Listen<ScoreSampled>(&CChartLines::Redraw);
    }
    void Redraw() { FrameContentClear(Id()); }
    void OnSize(const FrameMsgSize &) override { Redraw(); }
    void OnDraw(const FrameMsgDraw & draw) override;
    void DrawGrid(const Coord2f & size);
    void DrawTimeLabels(const Coord2f & size);
    void DrawTeamLine(const Coord2f & size, u32 team);

    u32 m_type = 0;
    f32 m_scrollX = 0;
};

void CChartLines::OnDraw(const FrameMsgDraw & draw) {
    constexpr u32 BACKGROUND_COLOR = 0xC0000000;
    if (draw.Has(FRAME_LAYER_BACKGROUND))
        FrameContentAddColor(Id(), draw.clientRect, BACKGROUND_COLOR, FRAME_LAYER_BACKGROUND);
    if (draw.Has(FRAME_LAYER_BACKGROUND_2)) DrawGrid(draw.size);
    if (draw.Has(FRAME_LAYER_TEXT)) DrawTimeLabels(draw.size);
    if (draw.Has(FRAME_LAYER_FACE))
        for (const u32 team : CharCliScoreGetTeams()) DrawTeamLine(draw.size, team);
}

void CChartLines::DrawGrid(const Coord2f & size) {
    constexpr u32 GREY = 0xFF808080;
    constexpr f32 DASH_LENGTH = 4, ROWS = 4, TICK_HEIGHT = 5;
    for (f32 row = 1; row < ROWS; ++row) {
        const f32 y = std::round(FOOTER_HEIGHT + (size.y - FOOTER_HEIGHT) * row / ROWS);
        for (f32 x = 0; x < size.x; x += 2 * DASH_LENGTH)
            FrameContentAddColor(Id(), {x, y, std::min(x + DASH_LENGTH, size.x), y + 1}, GREY,
                                 FRAME_LAYER_BACKGROUND_2);
    }
    FrameContentAddColor(Id(), {0, FOOTER_HEIGHT, size.x, FOOTER_HEIGHT + 1}, UI_WHITE,
                         FRAME_LAYER_BACKGROUND_2);
    for (f32 x = std::ceil(m_scrollX / COLUMN_WIDTH) * COLUMN_WIDTH - m_scrollX; x < size.x;
         x += COLUMN_WIDTH)
        FrameContentAddColor(Id(), {x, FOOTER_HEIGHT - TICK_HEIGHT, x + 1, FOOTER_HEIGHT}, UI_WHITE,
                             FRAME_LAYER_BACKGROUND_2);
}

void CChartLines::DrawTimeLabels(const Coord2f & size) {
    constexpr u32 SECONDS_PER_COLUMN = 30, COLUMNS_PER_LABEL = 2;
    constexpr f32 LABEL_PADDING = 2;
    const f32 firstColumn = std::floor(m_scrollX / (COLUMNS_PER_LABEL * COLUMN_WIDTH)) * COLUMNS_PER_LABEL;
    for (f32 column = firstColumn; column * COLUMN_WIDTH < m_scrollX + size.x; column += COLUMNS_PER_LABEL) {
        char16_t text[16];
        const u32 seconds = static_cast<u32>(column) * SECONDS_PER_COLUMN, minute = seconds / 60;
        if (minute < 60)
            StrPrintf(text, ArrayLength(text), u"%02u:%02u", minute, seconds % 60);
        else
            StrPrintf(text, ArrayLength(text), u"%u:%02u:%02u", minute / 60, minute % 60, seconds % 60);
        FrameText label;
        label.text = text;
        label.rect = {column * COLUMN_WIDTH - m_scrollX + LABEL_PADDING, 0,
                      column * COLUMN_WIDTH - m_scrollX + COLUMNS_PER_LABEL * COLUMN_WIDTH, FOOTER_HEIGHT};
        label.color = UI_CREAM;
        label.style = CONST_STYLE_DEEMPHASIS;
        FrameContentAddText(Id(), label);
    }
}

// Builds a ribbon through the visible samples. Sharp corners are bevelled.
void CChartLines::DrawTeamLine(const Coord2f & size, u32 team) {
    constexpr f32 HALF_WIDTH = 1.5f, MAX_SCORE = 255, MIN_MITER = 0.4f;
    constexpr u32 LINE_ALPHA = 0xC0000000, RGB_MASK = 0xFFFFFF;
    const auto samples = CharCliScoreGetHistory(team, m_type);
    const usize firstSample = static_cast<usize>(m_scrollX / SAMPLE_DISTANCE);
    std::vector<Coord2f> points;
    for (usize i = firstSample; i < samples.size() && points.size() < 4096; ++i) {
        points.push_back({SAMPLE_DISTANCE * static_cast<f32>(i) - m_scrollX,
                          FOOTER_HEIGHT + (size.y - FOOTER_HEIGHT - HALF_WIDTH) *
                                              static_cast<f32>(samples[i]) / MAX_SCORE});
        if (points.back().x > size.x) break;
    }
    if (points.size() < 2) return;
    struct Vertex {
        f32 x, y, z, u, v;
    };
    const auto getNormal = [&](usize segment) {
        const Coord2f start = points[segment], end = points[segment + 1];
        const f32 length = std::hypot(end.x - start.x, end.y - start.y);
        return Coord2f{(start.y - end.y) / length, (end.x - start.x) / length};
    };
    std::vector<Vertex> vertices;
    std::vector<u16> indices;
    for (usize i = 0; i < points.size(); ++i) {
        const Coord2f previousNormal = getNormal(i ? i - 1 : 0),
                      nextNormal = getNormal(std::min(i, points.size() - 2));
        const Coord2f sum = {previousNormal.x + nextNormal.x, previousNormal.y + nextNormal.y};
        const f32 length = std::hypot(sum.x, sum.y), miter = std::max(length / 2, MIN_MITER);
        const Coord2f offset = {sum.x / length * HALF_WIDTH / miter, sum.y / length * HALF_WIDTH / miter};
        vertices.push_back({points[i].x + offset.x, points[i].y + offset.y, 0, 0, 0});
        vertices.push_back({points[i].x - offset.x, points[i].y - offset.y, 0, 0, 0});
        if (!i) continue;
        const u16 vertex = static_cast<u16>(2 * i);
        for (const i32 corner : {-2, -1, 0, 0, -1, 1}) indices.push_back(static_cast<u16>(vertex + corner));
    }
    const HandleOwner<HGrTexture> texture =
        GrTextureCreateSolid((ConstColorGetTeamColor(team) & RGB_MASK) | LINE_ALPHA);
    const HandleOwner<HGrMaterial> material =
        FrameMaterialCreate(texture, GR_TEXOP_BLEND_ALPHA, FRAME_TEXFLAGS_TINTED);
    const HandleOwner<HGrGeoset> geoset = GrGeosetCreate({.vertexCount = static_cast<u32>(vertices.size()),
                                                          .fvf = GR_FVF_POSITION | GR_FVF_TEXCOORDS(1),
                                                          .vertices = vertices.data(),
                                                          .indexCount = static_cast<u32>(indices.size()),
                                                          .indices = indices.data()});
    if (!geoset || !material) return;
    const HandleOwner<HGrModel> line = GrModelCreate(geoset, material);
    const HGrModel model = line;
    if (!model) return;
    GrModelResetTransform(model);
    FrameContentAddModels(Id(), 1, &model, FRAME_LAYER_FACE);
}

// --- window

class CScoreChart final : public UiCtlInstance {
    enum ChildCode : u32 {
        CHILD_HISTORY,
        CHILD_TYPES,
        CHILD_SCROLL,
    };

    void OnCreate(FrameParam) override;
    void OnSize(const FrameMsgSize & msg) override;
    void OnTypeSelected(const ListSelected & selected) {
        s_selectedType = static_cast<u32>(CtlDropListGetItemData(Child(CHILD_TYPES), selected.item));
        RefreshChart();
    }
    void OnScrollStepped(const ScrollStepped & step) {
        constexpr i32 LINE_STEP = 32, PAGE_STEP = 128;
        ScrollTo(CtlScrollGetPos(Child(CHILD_SCROLL)) + LINE_STEP * step.lines + PAGE_STEP * step.pages);
    }
    void OnThumbMoved(const ScrollMoved & moved) { ScrollTo(moved.pos); }
    void ScrollTo(i32 pos) {
        CtlScrollSetPos(Child(CHILD_SCROLL), pos);
        RefreshChart();
    }
    void OnSampled(const ScoreSampled & sampled) { UpdateScrollRange(sampled.samples); }
    void UpdateScrollRange(u32 sampleCount);
    void RefreshChart() {
        CtlCall(Child(CHILD_HISTORY), &CChartLines::SetView, s_selectedType,
                static_cast<f32>(CtlScrollGetPos(Child(CHILD_SCROLL))));
    }

    f32 m_visibleWidth = 0;  // visible part of the chart
};

void CScoreChart::OnCreate(FrameParam) {
    static constexpr struct {
        u32 type;
        TextId text;
    } TYPES[] = {{SCORE_POINTS, TextId{53736}}, {SCORE_KILLS, TextId{53227}}, {SCORE_DEATHS, TextId{53228}}};
    const FrameId types = FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_TYPES, UiCtlDropListProc);
    for (u32 i = 0; i < ArrayLength(TYPES); ++i) {
        CtlDropListAddItem(types, TextEncode(TYPES[i].text), TYPES[i].type);
        if (TYPES[i].type == s_selectedType) CtlDropListSetSelection(types, i);
    }
    FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_HISTORY, UiCtlInstanceProc<CChartLines>);
    FrameCreate(Id(), CTLSCROLL_STYLE_HORIZONTAL, CHILD_SCROLL, UiCtlScrollProc);
    HandleChild(CHILD_TYPES, &CScoreChart::OnTypeSelected);
    HandleChild(CHILD_SCROLL, &CScoreChart::OnScrollStepped);
    HandleChild(CHILD_SCROLL, &CScoreChart::OnThumbMoved);
    Listen<ScoreSampled>(&CScoreChart::OnSampled);
    RefreshChart();
}

// Scrolls to new samples only if the end was visible.
void CScoreChart::UpdateScrollRange(u32 sampleCount) {
    const FrameId scroll = Child(CHILD_SCROLL);
    const i32 chartEnd = static_cast<i32>(SAMPLE_DISTANCE * static_cast<f32>(sampleCount) + COLUMN_WIDTH),
              previousMax = CtlScrollGetRange(scroll).max;
    const i32 pageWidth = std::max(1, static_cast<i32>(m_visibleWidth));
    const i32 previousPageWidth = static_cast<i32>(CtlScrollGetPage(scroll));
    const bool isAtEnd =
        CtlScrollGetPos(scroll) + previousPageWidth + static_cast<i32>(COLUMN_WIDTH) > previousMax;
    CtlScrollSetPage(scroll, static_cast<u32>(pageWidth));
    CtlScrollSetRange(scroll, {0, std::max(chartEnd, pageWidth) - 1});
    if (isAtEnd) CtlScrollSetPos(scroll, std::max(0, chartEnd - pageWidth));
    RefreshChart();
}

void CScoreChart::OnSize(const FrameMsgSize & msg) {
    constexpr f32 GAP = 4, SCROLL_BAR_HEIGHT = 16, MIN_TYPES_WIDTH = 200;
    const Coord2f typesSize = FrameCalcSize(Child(CHILD_TYPES));
    const f32 top = msg.size.y - typesSize.y - GAP;
    m_visibleWidth = msg.size.x;
    FrameSetRect(Child(CHILD_TYPES), {0, msg.size.y - typesSize.y},
                 {std::min(std::max(typesSize.x, MIN_TYPES_WIDTH), msg.size.x), typesSize.y});
    FrameSetRect(Child(CHILD_SCROLL), {0, 0}, {msg.size.x, SCROLL_BAR_HEIGHT});
    FrameSetRect(Child(CHILD_HISTORY), {0, SCROLL_BAR_HEIGHT},
                 {msg.size.x, std::max(top - SCROLL_BAR_HEIGHT, 1.0f)});
    usize sampleCount = 0;
    for (const u32 team : CharCliScoreGetTeams())
        sampleCount = std::max(sampleCount, CharCliScoreGetHistory(team, s_selectedType).size());
    UpdateScrollRange(static_cast<u32>(sampleCount));
}

}  // namespace

void ScoreChartProc(const FrameMsg & msg) { UiCtlInstanceProc<CScoreChart>(msg); }
