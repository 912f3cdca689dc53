// gmiconbtn.h - buttons that consist of a small icon, and the icons of menus (uictldropmenu.h).
//
//     constexpr SkinArt GM_ART_MODES = SkinCells(265563, {128, 64}, {32, 32}, 6);
//
//     class CModeBtn final : public GmIconBtn<GM_ART_MODES> {
//         u32  GetCell() override { return 2 * m_mode + IsCurrent(); }
//         void Press() override { CharCliHeroSetAiMode(m_agent, m_mode); }
//     };
//     FrameCreate(window, FRAME_STYLE_NONE, CHILD_MODE, UiCtlInstanceProc<CModeBtn>);
//
// The art is loaded while a button of the class exists. Call Refresh when the result of GetCell changes.
#pragma once
#include "engine/controls/ctlbtn.h"
#include "qv/ui/controls/menu/uictldropmenu.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/game/controls/gmart.h"
#include "qv/ui/uiart.h"

void GmIconDrawHovered(FrameId frame, const Rect2f & rect, FrameLayer layer);

// A button (ctlbtn.h) without a face: the derived class draws everything.
class GmBareBtn : public UiCtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) {
        query.baseProc = CtlBtnProc;
        query.baseParam = nullptr;
    }

protected:
    void OnInsets(FrameMsgInsets & msg) override {
        msg.insets = {0, 0, 0, 0};
        SkipBaseProc();
    }
    void OnContentRequest(const FrameMsgContentRequest &) override { SkipBaseProc(); }
};

template <const SkinArt & ART>
class GmIconBtn : public UiCtlInstance {
public:
    static void OnClassInit() { s_art.Open(); }
    static void OnClassShutdown() { s_art.Close(); }

protected:
    virtual u32 GetCell() = 0;  // of ART
    virtual void Press() {}
    void Refresh() { FrameContentClear(Id()); }

    void OnMeasure(FrameMsgMeasure & msg) override { msg.size = IconSize(); }
    void OnDraw(const FrameMsgDraw & draw) override {
        const Coord2f iconSize = IconSize();
        const f32 x = (draw.size.x - iconSize.x) / 2, y = (draw.size.y - iconSize.y) / 2;
        const Rect2f rect = {x, y, x + iconSize.x, y + iconSize.y};
        if (draw.Has(FRAME_LAYER_BACKGROUND)) s_art.Draw(Id(), rect, GetCell(), FRAME_LAYER_BACKGROUND);
        if (draw.Has(FRAME_LAYER_IMAGE) && FrameHasMouseFocus(Id()) && FrameIsEnabledInTree(Id()))
            GmIconDrawHovered(Id(), rect, FRAME_LAYER_IMAGE);
    }
    void OnMouseFocus(const FrameMsgMouseFocus &) override { Refresh(); }
    void OnEnable(const FrameMsgEnable &) override { Refresh(); }
    void OnMouseDown(const FrameMsgMouseDown & mouse) override {
        // The second half of a double click would undo the first.
        if (mouse.button == FRAME_BUTTON_LEFT && !mouse.isDoubleClick) Press();
    }

private:
    static Coord2f IconSize() {
        return {static_cast<f32>(ART.CellDims().x), static_cast<f32>(ART.CellDims().y)};
    }

    static inline UiArtList s_art{ART};
};

// Draws the button and the entries of a menu: an icon of 24 x 24 for each value.
template <const SkinArt & ART>
class GmMenuIcon : public UiCtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) { query.baseProc = UiCtlDropMenuBtnProc; }
    static void OnClassInit() {
        s_art.Open();
        s_background.Open();
    }
    static void OnClassShutdown() {
        s_art.Close();
        s_background.Close();
    }

protected:
    virtual u32 GetCell(uptr value, bool isOpen) = 0;

    void OnMeasure(FrameMsgMeasure & msg) override {
        msg.size = {static_cast<f32>(ART.CellDims().x), static_cast<f32>(ART.CellDims().y)};
        SkipBaseProc();
    }
    void OnContentRequest(const FrameMsgContentRequest & request) override {
        SkipBaseProc();
        switch (request.part) {
        case UI_DROP_MENU_PART_BACKGROUND_OPEN:
            return s_background.Draw(Id(), request.rect, GM_MENU_BACKGROUND_OPEN, request.layer,
                                     request.model);
        case UI_DROP_MENU_PART_BACKGROUND:
            return s_background.Draw(Id(), request.rect,
                                     FrameIsEnabledInTree(Id()) ? GM_MENU_BACKGROUND
                                                                : GM_MENU_BACKGROUND_DISABLED,
                                     request.layer, request.model);
        case UI_DROP_MENU_PART_HOVERED: return GmIconDrawHovered(Id(), request.rect, request.layer);
        case UI_DROP_MENU_PART_ICON_OPEN:
        case UI_DROP_MENU_PART_ICON:
            return s_art.Draw(Id(), request.rect,
                              GetCell(request.value, request.part == UI_DROP_MENU_PART_ICON_OPEN),
                              request.layer, request.model);
        }
    }

private:
    static inline UiArtList s_art{ART};
    static inline UiArtList s_background{GM_ART_MENU_BACKGROUND};
};
