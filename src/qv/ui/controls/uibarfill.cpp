/*
 * Draws the layers of a bar and computes its animated colours. The drawing functions turn a
 * vertical bar's rectangle into a horizontal one, lay out their pieces from left to right, collect
 * the models in the caller's UiModels, and rotate these at the end. A UiBarFill needs Open before
 * it can draw anything, and Close before it can be opened again. The arrows are placed for
 * horizontal bars only.
 */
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
// Turns every model in the list, not just the latest ones. Clear the list before a vertical bar is
// drawn into it again, or the older models are turned twice.
void UiModels::RotateToVertical() const {
    CtlProgressTurnModels(static_cast<u32>(m_models.size()), m_models.data());
}

// --- fills

void UiBarFill::Open(const char16_t * filename, const GrColorAdjustment * adjustment) {
    const HGrTexture texture =
        GrTextureCreateFromFile(filename, GR_TEXTURE_NO_DETAIL_REDUCTION | GR_TEXTURE_NO_MIPS |
                                              (adjustment ? GR_TEXTURE_ENABLE_MODIFICATION : 0));
    if (adjustment) GrTextureAdjustColor(texture, *adjustment);
    // A second Open without Close keeps the first material. The local texture handle is closed
    // either way.
    if (VERIFY(!m_material))
        m_material = FrameMaterialCreate(texture, GR_TEXOP_BLEND_ALPHA,
                                         FRAME_TEXFLAGS_TINTED | GR_TEXFLAG_CLAMP_U | GR_TEXFLAG_CLAMP_V);
    HandleClose(texture);
}

void UiBarFill::Close() { HandleCloseSafe(std::exchange(m_material, nullptr)); }

void UiBarFill::Draw(FrameId frame, const Rect2f & client, f32 fraction, FrameLayer layer,
                     UiModels * models) const {
    const bool isVertical = CtlProgressRectIsVertical(client);
    const Rect2f rect = isVertical ? CtlProgressTurnRect(client) : client;
    const f32 imageWidth = static_cast<f32>(m_art.dims.x), imageHeight = static_cast<f32>(m_art.dims.y);
    // Example: a bar from 0 to 200, an image 100 wide with its transition in columns 40 to 50, and
    // a fraction of 0.5. The transition starts at 0.5 * (200 - 10) = 95, so the image covers 55 to
    // 155. At 0 the transition touches the left end of the bar, at 1 the right end.
    const f32 transitionStart = static_cast<f32>(m_transition.startColumn),
              transitionEnd = static_cast<f32>(m_transition.endColumn);
    // The image is moved so that its transition is at the end of the fill. Its first and last column fill the rest.
    const f32 imageX0 =
        std::nearbyint(rect.x0 + fraction * (rect.x1 - rect.x0 - (transitionEnd - transitionStart))) -
        transitionStart;
    const f32 imageX1 = imageX0 + imageWidth;
    const auto toU = [=](f32 x) {
        // The clamp makes positions outside the image sample the centre of its first or last
        // column: 0.005 or 0.995 for a width of 100.
        const f32 t = std::clamp((x - imageX0) / imageWidth, 0.0f, 1.0f);
        return (0.5f + t * (imageWidth - 1)) / imageWidth;
    };
    const auto addPiece = [&](f32 x0, f32 x1) {
        HGrModel model = nullptr;
        if (x0 >= x1 || !m_material) return;
        FrameContentAddMaterial(
            frame, {x0, rect.y0, x1, rect.y1}, m_material,
            {{toU(x0), 0.5f / imageHeight}, {toU(x1) - toU(x0), (imageHeight - 1) / imageHeight}}, layer,
            &model);
        models->Add(model);
    };
    // Left rest, image, right rest: 0 to 55, 55 to 155 and 155 to 200 in the example above. Pieces
    // that fall outside the bar come out empty and are skipped.
    addPiece(rect.x0, std::min(imageX0, rect.x1));
    addPiece(std::max(rect.x0, imageX0), std::min(rect.x1, imageX1));
    addPiece(std::max(rect.x0, imageX1), rect.x1);
    if (isVertical) models->RotateToVertical();
}

void UiBarDrawPlain(FrameId frame, const Rect2f & client, f32 fraction, FrameLayer layer, UiModels * models) {
    constexpr u32 FILL_COLOR = 0xFFFF00FF, EMPTY_COLOR = 0xFF800080;
    const bool isVertical = CtlProgressRectIsVertical(client);
    const Rect2f rect = isVertical ? CtlProgressTurnRect(client) : client;
    const f32 fillEnd = rect.x0 + fraction * (rect.x1 - rect.x0);
    for (const auto & [x0, x1, color] :
         {std::tuple{rect.x0, fillEnd, FILL_COLOR}, std::tuple{fillEnd, rect.x1, EMPTY_COLOR}}) {
        HGrModel model = nullptr;
        if (x0 >= x1) continue;
        FrameContentAddColor(frame, {x0, rect.y0, x1, rect.y1}, color, layer, &model);
        models->Add(model);
    }
    if (isVertical) models->RotateToVertical();
}

f32 UiBarFraction(u32 value, u32 max) {
    return max ? std::min(1.0f, static_cast<f32>(value) / static_cast<f32>(max)) : 0;
}

// --- arrows

void UiBarDrawRateArrows(FrameId frame, const Rect2f & client, const UiArtList & arrows, i32 rate,
                         f32 arrowHeight, f32 textWidth, FrameLayer layer, UiModels * models) {
    constexpr f32 TOLERANCE = 0.01f;  // for rounding errors
    if (!rate || arrowHeight <= 0 || MathRectIsEmpty(client)) return;
    const f32 arrowWidth = arrowHeight * SKIN_RATE_ARROWS.partDims.x / SKIN_RATE_ARROWS.partDims.y;
    const f32 textOffset = textWidth > 0 ? (textWidth + 2 * arrowWidth) / 2 : 1.5f * arrowWidth;
    const f32 direction = rate > 0 ? 1 : -1, centreX = (client.x0 + client.x1) / 2,
              centreY = (client.y0 + client.y1) / 2;
    // Limited, because the server may send any rate.
    const f32 maxArrows = std::max(0.0f, std::floor((client.x1 - client.x0) / arrowWidth) - 1);
    const f32 arrowCount = std::min(std::abs(static_cast<f32>(rate)), maxArrows);
    // Distance of the next arrow from the middle. In narrow bars, the arrows overlap each other instead of the text.
    const f32 halfWidth = (client.x1 - client.x0) / 2;
    // With arrows 10 wide, a text of 40 and a rate of 3, a bar of 200 gives min(60, 30) = 30, one
    // arrow width away from the text. A bar of 80 gives max(min(0, 30), 20) = 20, right at the
    // text, and the step shrinks to (40 - 20 - 10) / 2 = 5, so that the last arrow ends at the
    // bar's edge.
    f32 distance = std::max(std::min(halfWidth - arrowWidth * (arrowCount + 1), textOffset), textWidth / 2);
    const f32 step =
        arrowCount > 1 ? std::clamp((halfWidth - distance - arrowWidth) / (arrowCount - 1), 1.0f, arrowWidth)
                       : arrowWidth;
    for (f32 i = 0; i < arrowCount; ++i, distance += step) {
        const f32 innerX = centreX + direction * distance, outerX = innerX + direction * arrowWidth;
        HGrModel model = nullptr;
        // Later arrows lie further out, so the first one that does not fit ends the loop.
        if (std::min(innerX, outerX) < client.x0 - TOLERANCE ||
            std::max(innerX, outerX) > client.x1 + TOLERANCE)
            return;
        arrows.Draw(frame,
                    {std::min(innerX, outerX), centreY - arrowHeight / 2, std::max(innerX, outerX),
                     centreY + arrowHeight / 2},
                    rate > 0 ? SKIN_RATE_RIGHT : SKIN_RATE_LEFT, layer, &model);
        models->Add(model);
    }
}

// --- colours

f32 UiSmoothStep(f32 remainingSeconds, f32 totalSeconds) {
    if (totalSeconds <= 0) return 1;
    const f32 t = 1 - remainingSeconds / totalSeconds;
    return std::clamp(3 * t * t - 2 * t * t * t, 0.0f, 1.0f);
}

bool UiFadingColor::FadeTo(u32 color) {
    if (color == m_targetColor) return false;
    // Must come before the target and the time are changed, because GetCurrent uses both. A fade
    // that is interrupted thus continues from the colour on screen, without a jump.
    m_startColor = GetCurrent();
    m_targetColor = color;
    m_remainingSeconds = FADE_SECONDS;
    return true;
}

bool UiFadingColor::Advance(f32 seconds) {
    if (m_remainingSeconds <= 0) return false;  // The colour has not changed.
    m_remainingSeconds = std::max(0.0f, m_remainingSeconds - seconds);
    // Also true for the step that reaches 0, so that the caller still applies the final colour.
    return true;
}

u32 UiFadingColor::GetCurrent() const {
    const f32 t = UiSmoothStep(m_remainingSeconds, FADE_SECONDS);
    u32 color = 0;
    for (u32 shift = 0; shift < 32; shift += 8) {
        const f32 start = static_cast<f32>(m_startColor >> shift & 0xFF),
                  target = static_cast<f32>(m_targetColor >> shift & 0xFF);
        // Each byte, alpha included, is blended separately: halfway from 0xFF to 0x00 gives 127.5,
        // cut to 0x7F.
        color |= static_cast<u32>(start + t * (target - start)) << shift;
    }
    return color;
}
