#include "qv/ui/store/storehead.h"
#include "engine/gr/fnt/grfont.h"
#include "qv/const/constskin.h"
#include "qv/const/consttext.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictltext.h"
#include "qv/ui/store/storecontrols.h"
#include "qv/ui/store/storeheadart.h"
#include "qv/ui/uiart.h"

namespace {

class CLogo final : public UiCtlInstance {
private:
    static constexpr u32 CHILD_CAPTION = 0;

    void OnCreate(FrameParam) override {
        constexpr TextId TEXT_STORE{33141};
        const FrameId text = FrameCreate(Id(), CTLTEXT_STYLE_CENTRE | CTLTEXT_STYLE_MIDDLE, CHILD_CAPTION,
                                         CtlTextProc, TextEncode(TEXT_STORE));
        FrameSetTextStyle(text, CONST_STYLE_HEADER_1);
        CtlTextSetColor(text, UI_WHITE);
        CtlTextSetTextFlags(text, GR_FONT_GLOW);
    }
    void OnSize(const FrameMsgSize & msg) override {
        Rect2f rect = {0, 0, msg.size.x, msg.size.y};
        FrameMarginsPlace(Child(CHILD_CAPTION), FRAME_MARGIN_BOTTOM | FRAME_MARGIN_CENTRE, &rect);
    }
    void OnDraw(const FrameMsgDraw & draw) override {
        if (draw.Has(FRAME_LAYER_BACKGROUND_2))
            UiArtDraw(Id(), draw.clientRect, STORE_ART_LOGO, FRAME_LAYER_BACKGROUND_2);
    }
    void OnMouseDown(const FrameMsgMouseDown & mouse) override {
        if (mouse.button != FRAME_BUTTON_LEFT) return;
        StorePlayClick();
        Notify(BtnClicked{});
    }
};

}  // namespace

void StoreLogoProc(const FrameMsg & msg) { UiCtlInstanceProc<CLogo>(msg); }

void StoreTopBarProc(const FrameMsg & msg) {
    if (msg.id == FrameMsgDraw::ID && msg.Data<FrameMsgDraw>().Has(FRAME_LAYER_BACKGROUND))
        UiArtDraw(msg.frame, msg.Data<FrameMsgDraw>().clientRect, STORE_ART_TOP_BAR, FRAME_LAYER_BACKGROUND);
    FrameCallBaseProc(msg);
}

void StorePriceNoticeProc(const FrameMsg & msg) {
    constexpr TextId TEXT_PRICE_NOTICE{40542};
    if (msg.id != FrameMsgClassQuery::ID) return FrameCallBaseProc(msg);
    auto & query = msg.Data<FrameMsgClassQuery>();
    query.baseProc = CtlTextProc;
    query.baseParam = TextEncode(TEXT_PRICE_NOTICE);
}
