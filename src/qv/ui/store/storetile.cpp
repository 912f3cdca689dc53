// A product to click on: its picture, its name, and a rim while it is shown large.
#include "base/rtl/owner.h"
#include "engine/controls/ctlimg.h"
#include "engine/controls/ctltext.h"
#include "qv/const/consttext.h"
#include "qv/ui/controls/uictllayoutpanel.h"
#include "qv/ui/controls/uictlselection.h"
#include "qv/ui/store/storeart.h"
#include "qv/ui/store/storecontrols.h"
#include "qv/ui/store/storefile.h"
#include "qv/ui/store/storestart.h"

namespace {

class CTile final : public UiCtlLayoutPanel {
public:
    void SetShown(u32 product);

private:
    enum ChildCode : u32 {
        CHILD_PICTURE,
        CHILD_NAME,
        CHILD_SELECTION,
        CHILD_DIVIDER,
    };

    void OnCreate(FrameParam product) override;
    void OnMouseDown(const FrameMsgMouseDown & mouse) override;
    void Lay();

    void OnFile(const StoreFileReady & ready);
    void OnShown(const StoreProductShown & shown) { SetShown(shown.product); }
    void ShowPicture();

    Coord2f PictureSize() const;
    bool IsCompact() const { return FrameTestStyles(Id(), STORE_TILE_COMPACT) != 0; }

    u32 m_product = STORE_PRODUCT_NONE;
};

}  // namespace

void CTile::OnCreate(FrameParam product) {
    if (!VERIFY(product.Is<u32>())) return;
    m_product = *product.As<u32>();
    const FrameId name = FrameCreate(Id(), FRAME_STYLE_SIZED | (IsCompact() ? CTLTEXT_STYLE_CENTRE : 0),
                                     CHILD_NAME, CtlTextProc, TextEncode(ConstStoreGet(m_product).nameText));
    FrameSetTextStyle(name, CONST_STYLE_EMPHASIS);
    if (!IsCompact()) StoreImageCreate(Id(), CHILD_DIVIDER, STORE_ART_DIVIDER);
    const FrameId picture = FrameCreate(Id(), 0, CHILD_PICTURE, CtlImgProc, nullptr, u"ImgItem");
    FrameSubclass(picture, StoreHoverFrameProc);
    FrameSetMouseFlags(picture, FRAME_MOUSE_HOVER, FRAME_MOUSE_LEFT);
    Lay();
    Listen<StoreFileReady>(&CTile::OnFile);
    Listen<StoreProductShown>(&CTile::OnShown);
    if (StoreFileRequest(ConstStoreGet(m_product).files[0])) ShowPicture();
}

Coord2f CTile::PictureSize() const {
    const Coord2u dims = StoreImageDims(m_product);
    return {static_cast<f32>(dims.x), static_cast<f32>(dims.y)};
}

void CTile::Lay() {
    constexpr f32 HEIGHT = 128, TALL = 200, DIVIDER = 4;
    const f32 gap = FrameGetFontHeight(Id()) / 2;
    const Coord2f picture = PictureSize();
    const f32 height = FrameTestStyles(Id(), STORE_TILE_TALL) ? TALL : HEIGHT;
    const Coord2f size = {height * picture.x / picture.y, height};
    if (IsCompact()) {
        m_layout.BeginColumn().SetMargins({gap, 0, gap, gap});
        m_layout.AddFrame(CHILD_PICTURE, CTLLAYOUT_CENTRE, CTLLAYOUT_TOP).SetExactSize(size);
        m_layout.AddFrame(CHILD_NAME, CTLLAYOUT_CENTRE, CTLLAYOUT_TOP)
            .SetMaxSize({height, 0})
            .SetMargins({0, 0, 0, gap});
    } else {
        m_layout.BeginColumn();
        m_layout.AddFrame(CHILD_DIVIDER, CTLLAYOUT_FILL_WIDTH, CTLLAYOUT_BOTTOM).SetExactSize({0, DIVIDER});
        m_layout.BeginRow().SetMargins({gap, gap, gap, gap});
        m_layout.AddFrame(CHILD_PICTURE, CTLLAYOUT_LEFT, CTLLAYOUT_TOP).SetExactSize(size);
        m_layout.AddFrame(CHILD_NAME, CTLLAYOUT_FILL_WIDTH, CTLLAYOUT_MIDDLE).SetMargins({gap, 0, 0, 0});
        m_layout.End();
    }
    m_layout.End();
}

void CTile::OnFile(const StoreFileReady & ready) {
    if (ready.file == ConstStoreGet(m_product).files[0]) ShowPicture();
}

void CTile::ShowPicture() {
    constexpr f32 SIDE = STORE_IMAGE_SIDE;
    const Coord2f size = PictureSize();
    const HandleOwner<HGrMaterial> material = StoreMaterialFromFile(ConstStoreGet(m_product).files[0]);
    CtlImgSetImage(Child(CHILD_PICTURE), {material, size, {{0, 0}, {size.x / SIDE, size.y / SIDE}}});
}

void CTile::OnMouseDown(const FrameMsgMouseDown & mouse) {
    if (mouse.button != FRAME_BUTTON_LEFT) return;
    StorePlayClick();
    const u32 product = m_product;  // the list may be made anew
    FrameBroadcast(StoreOpenCategory{ConstStoreGet(product).category});
    FrameBroadcast(StoreProductShown{product});
}

void CTile::SetShown(u32 product) {
    if (IsCompact()) return;
    const FrameId selection = Child(CHILD_SELECTION);
    if (product != m_product) {
        if (selection) FrameDestroy(selection);
    } else if (!selection) {
        FrameSetDepth(FrameCreate(Id(), FRAME_STYLE_FILL_PARENT, CHILD_SELECTION, UiCtlAnimSelectionProc), 1);
    }
    FrameContentClear(Id());
}

void StoreTileProc(const FrameMsg & msg) { UiCtlInstanceProc<CTile>(msg); }
void StoreTileSetShown(FrameId tile, u32 product) { CtlCall(tile, &CTile::SetShown, product); }
