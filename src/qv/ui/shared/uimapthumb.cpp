#include "qv/ui/shared/uimapthumb.h"
#include "base/archive/filepath.h"
#include "base/rtl/owner.h"
#include "engine/controls/ctlimg.h"
#include "engine/controls/ctltext.h"
#include "engine/frame/draw/frmodel.h"
#include "engine/gr/mat/grmat.h"
#include "engine/gr/model/grbuild.h"
#include "engine/gr/tex/grtex2d.h"
#include "qv/const/constmission.h"
#include "qv/const/consttext.h"
#include "qv/download/dn.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictlpanel.h"
#include "qv/ui/uiart.h"
#include <algorithm>

namespace {

class CMapThumb final : public UiCtlInstance {
public:
    void SetMap(u32 map);

private:
    enum ChildCode : u32 {
        CHILD_IMAGE,
        CHILD_TEXT,
    };
    void OnCreate(FrameParam map) override;
    void OnMeasure(FrameMsgMeasure & measure) override;
};

}  // namespace

void CMapThumb::OnCreate(FrameParam param) {
    constexpr u32 TEXT_COLOR = 0xFFE6E6E6;
    constexpr TextId TEXT_LOADING{691};
    FrameIgnoreMouse(Id());
    const FrameId image = FrameCreate(Id(), FRAME_STYLE_FILL_PARENT, CHILD_IMAGE, CtlImgProc);
    FrameIgnoreMouse(image);
    FrameSetDepth(image, FRAME_DEPTH_ABOVE);  // covers the text when the image has loaded
    FrameSubclass(image, UiCtlPanelSkinProc, UI_PANEL_RIM);
    const FrameId text =
        FrameCreate(Id(), FRAME_STYLE_FILL_PARENT | CTLTEXT_STYLE_CENTRE | CTLTEXT_STYLE_MIDDLE, CHILD_TEXT,
                    CtlTextProc, TextEncode(TEXT_LOADING));
    FrameSetTextStyle(text, CONST_STYLE_HEADER_2);
    CtlTextSetColor(text, TEXT_COLOR);
    if (const auto * map = param.As<u32>(); map && *map != NO_MAP) SetMap(*map);
}

void CMapThumb::SetMap(u32 map) {
    constexpr u32 WORLD_MAP_FILE = 164483, MISSING_IMAGE_COLOR = 0xFFFF00FF, SIDE = 256;
    if (!VERIFY(map < MAP_COUNT)) return;  // maps have the numbers of missions
    const u32 file = map ? ConstMissionGet(map).thumbnailFile : WORLD_MAP_FILE;  // map 0: the world map
    HandleOwner<HGrMaterial> material;
    if (file) {
        DnRequestFiles(1, &file, DN_REQUEST_HIGH_PRIORITY);
        material = FrameArtMaterial({FilePath(file), {SIDE, SIDE}});
    } else {
        material = GrMaterialCreateSolid(MISSING_IMAGE_COLOR);
    }
    CtlImgSetImage(Child(CHILD_IMAGE), {.material = material, .size = {SIDE, SIDE}});
}

void CMapThumb::OnMeasure(FrameMsgMeasure & measure) {
    const f32 side = std::min(measure.limit.x, measure.limit.y);
    measure.size = {side, side};
    SkipBaseProc();
}

void UiCtlMapThumbProc(const FrameMsg & msg) { UiCtlInstanceProc<CMapThumb>(msg); }
void UiCtlMapThumbSetMap(FrameId thumb, u32 map) { CtlCall(thumb, &CMapThumb::SetMap, map); }
