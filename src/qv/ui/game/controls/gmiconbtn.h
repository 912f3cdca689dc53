// gmiconbtn.h - buttons that are a small picture, and the pictures of menus (uictldropmenu.h).
//
//     constexpr SkinArt GM_ART_MODES = SkinCells(265563, {128, 64}, {32, 32}, 6);
//
//     class CModeBtn final : public GmIconBtn<GM_ART_MODES> {
//         u32  Cell() override { return 2 * m_mode + IsCurrent(); }
//         void Press() override { CharCliHeroSetMode(m_agent, m_mode); }
//     };
//     FrameCreate(window, 0, CHILD_MODE, UiCtlInstanceProc<CModeBtn>);
//
// The pictures are loaded while there is a button of that class. Refresh shows another one.
#pragma once
#include "engine/controls/ctlbtn.h"
#include "qv/ui/controls/menu/uictldropmenu.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/game/controls/gmart.h"
#include "qv/ui/uiart.h"

void GmIconDrawHovered(FrameId frame, const Rect2f & rect, FrameLayer layer);

// A button (ctlbtn.h) without a face, which draws all of itself.
class GmBareBtn : public UiCtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) {
        query.baseProc = CtlBtnProc;
        query.baseParam = nullptr;
    }

protected:
    void OnInsets(FrameMsgInsets & msg) override {
        msg.insets = {0, 0, 0, 0};
        SkipBase();
    }
    void OnContent(const FrameMsgContentRequest &) override { SkipBase(); }
};

template <const SkinArt & ART>
class GmIconBtn : public UiCtlInstance {
public:
    static void OnClassInit() { s_art.Open(); }
    static void OnClassShutdown() { s_art.Close(); }

protected:
    virtual u32 Cell() = 0;  // of the picture
    virtual void Press() {}
    void Refresh() { FrameContentClear(Id()); }

    void OnMeasure(FrameMsgMeasure & msg) override { msg.size = Dims(); }
    void OnDraw(const FrameMsgDraw & draw) override {
        const Coord2f dims = Dims();
        const f32 x = (draw.size.x - dims.x) / 2, y = (draw.size.y - dims.y) / 2;
        const Rect2f rect = {x, y, x + dims.x, y + dims.y};
        if (draw.Has(FRAME_LAYER_BACKGROUND)) s_art.Draw(Id(), rect, Cell(), FRAME_LAYER_BACKGROUND);
        if (draw.Has(FRAME_LAYER_IMAGE) && FrameHasMouseFocus(Id()) && FrameIsEnabledInTree(Id()))
            GmIconDrawHovered(Id(), rect, FRAME_LAYER_IMAGE);
    }
    void OnMouseFocus(const FrameMsgMouseFocus &) override { Refresh(); }
    void OnEnable(const FrameMsgEnable &) override { Refresh(); }
    void OnMouseDown(const FrameMsgMouseDown & mouse) override {
        // The second half of a double click would take back what the first one has asked for.
        if (mouse.button == FRAME_BUTTON_LEFT && !mouse.isDouble) Press();
    }

private:
    static Coord2f Dims() { return {static_cast<f32>(ART.part.x), static_cast<f32>(ART.part.y)}; }

    static inline UiArtList s_art{ART};
};

// What a menu's button and entries show: a picture for each value, 24 by 24.
template <const SkinArt & ART>
class GmMenuIcon : public UiCtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) { query.baseProc = UiCtlDropMenuBtnProc; }
    static void OnClassInit() {
        s_art.Open();
        s_ground.Open();
    }
    static void OnClassShutdown() {
        s_art.Close();
        s_ground.Close();
    }

protected:
    virtual u32 Cell(uptr value, bool isOpen) = 0;

    void OnMeasure(FrameMsgMeasure & msg) override {
        msg.size = {static_cast<f32>(ART.part.x), static_cast<f32>(ART.part.y)};
        SkipBase();
    }
    void OnContent(const FrameMsgContentRequest & part) override {
        SkipBase();
        switch (part.kind) {
        case UI_DROP_MENU_PART_BACKGROUND_OPEN:
            return s_ground.Draw(Id(), part.rect, 2, part.layer, part.model);
        case UI_DROP_MENU_PART_BACKGROUND:
            return s_ground.Draw(Id(), part.rect, FrameIsEnabledInTree(Id()), part.layer, part.model);
        case UI_DROP_MENU_PART_HOVERED: return GmIconDrawHovered(Id(), part.rect, part.layer);
        case UI_DROP_MENU_PART_ICON_OPEN:
        case UI_DROP_MENU_PART_ICON:
            return s_art.Draw(Id(), part.rect, Cell(part.value, part.kind == UI_DROP_MENU_PART_ICON_OPEN),
                              part.layer, part.model);
        }
    }

private:
    static inline UiArtList s_art{ART};
    static inline UiArtList s_ground{GM_ART_MENU_BACKGROUND};
};
