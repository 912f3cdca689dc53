#include "qv/ui/controls/uibarfill.h"
#include "base/rtl/handle.h"
#include "engine/controls/ctlprogress.h"
#include "engine/frame/draw/frmodel.h"
#include "engine/gr/mat/grmat.h"
#include "engine/gr/model/grmodel.h"
#include "engine/gr/tex/grtex2d.h"
#include <algorithm>
#include <cmath>
#include <tuple>
#include <utility>

// --- models

void UiModels::Clear() {
    for (const HGrModel model : m_models) HandleClose(model);
    m_models.clear();
}
void UiModels::Add(HGrModel model) {
    if (model) m_models.push_back(model);
}
void UiModels::SetAlpha(f32 opacity) const {
    for (const HGrModel model : m_models) GrModelSetAlpha(model, static_cast<u8>(opacity * 255));
}
void UiModels::SetColor(u32 color) const {
    for (const HGrModel model : m_models) GrModelSetColor(model, color);
}
void UiModels::Turn() const { CtlProgressTurnModels(static_cast<u32>(m_models.size()), m_models.data()); }

// --- fills

void UiBarFill::Open(const char16_t * filename, const GrColorAdjustment * shift) {
    const HGrTexture texture =
        GrTextureCreateFromFile(filename, GR_TEXTURE_NO_DETAIL_REDUCTION | GR_TEXTURE_NO_MIPS |
                                              (shift ? GR_TEXTURE_ENABLE_MODIFICATION : 0));
    if (shift) GrTextureAdjustColor(texture, *shift);
    if (VERIFY(!m_material))
        m_material = FrameMaterialCreate(texture, GR_TEXOP_BLEND_ALPHA,
                                         FRAME_TEXFLAGS_TINTED | GR_TEXFLAG_CLAMP_U | GR_TEXFLAG_CLAMP_V);
    HandleClose(texture);
}

void UiBarFill::Close() { HandleCloseSafe(std::exchange(m_material, nullptr)); }

void UiBarFill::Draw(FrameId frame, const Rect2f & client, f32 share, FrameLayer layer,
                     UiModels * models) const {
    const bool isUpright = CtlProgressRectIsVertical(client);
    const Rect2f rect = isUpright ? CtlProgressTurnRect(client) : client;
    const f32 texels = static_cast<f32>(m_art.dims.x), rows = static_cast<f32>(m_art.dims.y);
    const f32 start = static_cast<f32>(m_columns.start), end = static_cast<f32>(m_columns.end);
    const f32 first = std::nearbyint(rect.x0 + share * (rect.x1 - rect.x0 - (end - start))) - start;
    const f32 last = first + texels;
    const auto column = [=](f32 x) {  // the edges of the picture go on beyond it
        const f32 within = std::clamp((x - first) / texels, 0.0f, 1.0f);
        return (0.5f + within * (texels - 1)) / texels;
    };
    const auto add = [&](f32 x0, f32 x1) {
        HGrModel model = nullptr;
        if (x0 >= x1 || !m_material) return;
        FrameContentAddMaterial(frame, {x0, rect.y0, x1, rect.y1}, m_material,
                                {{column(x0), 0.5f / rows}, {column(x1) - column(x0), (rows - 1) / rows}},
                                layer, &model);
        models->Add(model);
    };
    add(rect.x0, std::min(first, rect.x1));
    add(std::max(rect.x0, first), std::min(rect.x1, last));
    add(std::max(rect.x0, last), rect.x1);
    if (isUpright) models->Turn();
}

void UiBarDrawPlain(FrameId frame, const Rect2f & client, f32 share, FrameLayer layer, UiModels * models) {
    constexpr u32 FULL = 0xFFFF00FF, EMPTY = 0xFF800080;
    const bool isUpright = CtlProgressRectIsVertical(client);
    const Rect2f rect = isUpright ? CtlProgressTurnRect(client) : client;
    const f32 end = rect.x0 + share * (rect.x1 - rect.x0);
    for (const auto & [x0, x1, color] : {std::tuple{rect.x0, end, FULL}, std::tuple{end, rect.x1, EMPTY}}) {
        HGrModel model = nullptr;
        if (x0 >= x1) continue;
        FrameContentAddColor(frame, {x0, rect.y0, x1, rect.y1}, color, layer, &model);
        models->Add(model);
    }
    if (isUpright) models->Turn();
}

f32 UiBarFraction(u32 value, u32 max) {
    return max ? std::min(1.0f, static_cast<f32>(value) / static_cast<f32>(max)) : 0;
}

// --- arrows

void UiBarDrawRates(FrameId frame, const Rect2f & client, const UiArtList & arrows, i32 count, f32 height,
                    f32 textWidth, FrameLayer layer, UiModels * models) {
    if (!count || height <= 0 || MathRectIsEmpty(client)) return;
    const f32 width = height * SKIN_RATE_ARROWS.part.x / SKIN_RATE_ARROWS.part.y;
    const f32 spread = textWidth > 0 ? (textWidth + 2 * width) / 2 : 1.5f * width;
    const f32 side = count > 0 ? 1 : -1, middle = (client.x0 + client.x1) / 2,
              y = (client.y0 + client.y1) / 2;
    // A server may name any rate.
    const f32 most = std::max(0.0f, std::floor((client.x1 - client.x0) / width) - 1);
    const f32 arrowCount = std::min(std::abs(static_cast<f32>(count)), most);
    // Their inner ends, counted from the middle outward.
    f32 at = std::min((client.x1 - client.x0) / 2 - width * (arrowCount + 1), spread);
    for (f32 i = 0; i < arrowCount; ++i, at += width) {
        const f32 inner = middle + side * at, outer = inner + side * width;
        HGrModel model = nullptr;
        if (std::min(inner, outer) < client.x0 || std::max(inner, outer) > client.x1) return;
        arrows.Draw(frame, {std::min(inner, outer), y - height / 2, std::max(inner, outer), y + height / 2},
                    count > 0 ? SKIN_RATE_RIGHT : SKIN_RATE_LEFT, layer, &model);
        models->Add(model);
    }
}

// --- colours

f32 UiSmoothStep(f32 left, f32 whole) {
    if (whole <= 0) return 1;
    const f32 c = 1 - left / whole;
    return std::clamp(3 * c * c - 2 * c * c * c, 0.0f, 1.0f);
}

bool UiFadingColor::Set(u32 color) {
    if (color == m_to) return false;
    m_from = Now();
    m_to = color;
    m_left = SECONDS;
    return true;
}

bool UiFadingColor::Advance(f32 seconds) {
    if (m_left <= 0) return false;
    m_left = std::max(0.0f, m_left - seconds);
    return true;
}

u32 UiFadingColor::Now() const {
    const f32 share = UiSmoothStep(m_left, SECONDS);
    u32 color = 0;
    for (u32 shift = 0; shift < 32; shift += 8) {
        const f32 from = static_cast<f32>(m_from >> shift & 0xFF),
                  to = static_cast<f32>(m_to >> shift & 0xFF);
        color |= static_cast<u32>(from + share * (to - from)) << shift;
    }
    return color;
}
