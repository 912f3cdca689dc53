// A product with image and name, highlighted while its details are shown.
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

// Shows one product as an image with its name, and turns a click on it into broadcasts that open
// its category and select it. OnCreate takes the product from the create parameter, builds the
// children and their layout, then subscribes to messages and requests the image file. The image
// appears at once if the request reports success, or later through OnFileReady; both paths end in
// ShowImage. The highlight follows the selection message and not the click itself, so a tile also
// reacts to selections made elsewhere.
class CProductTile final : public UiCtlLayoutPanel {
public:
    void SetSelectedProduct(u32 product);

private:
    static constexpr u32 IMAGE_FILE = 0;  // index of the tile's image in ConstStore::files
    enum ChildCode : u32 {
        CHILD_IMAGE,
        CHILD_NAME,
        CHILD_SELECTION,
        CHILD_DIVIDER,
    };

    void OnCreate(FrameParam product) override;
    void OnMouseDown(const FrameMsgMouseDown & mouse) override;
    void BuildLayout();

    void OnFileReady(const StoreFileReady & ready);
    void OnProductSelected(const StoreProductSelected & selected) { SetSelectedProduct(selected.product); }
    void ShowImage();

    Coord2f GetImageSize() const;
    bool IsCompact() const { return FrameTestStyles(Id(), STORE_TILE_COMPACT) != 0; }

    u32 m_product = STORE_PRODUCT_NONE;
};

}  // namespace

void CProductTile::OnCreate(FrameParam product) {
    // Without a valid product the tile stays empty: it has no children and no subscriptions, and
    // m_product remains STORE_PRODUCT_NONE.
    if (!VERIFY(product.Is<u32>())) return;
    m_product = *product.As<u32>();
    const FrameId name = FrameCreate(Id(), FRAME_STYLE_SIZED | (IsCompact() ? CTLTEXT_STYLE_CENTRE : 0),
                                     CHILD_NAME, CtlTextProc, TextEncode(ConstStoreGet(m_product).nameText));
    FrameSetTextStyle(name, CONST_STYLE_EMPHASIS);
    // BuildLayout places the divider only in the form that is not compact, so both conditions must
    // stay the same.
    if (!IsCompact()) StoreImageCreate(Id(), CHILD_DIVIDER, STORE_ART_DIVIDER);
    const FrameId image = FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_IMAGE, CtlImgProc, nullptr, u"ImgItem");
    FrameSubclass(image, StoreHoverFrameProc);
    FrameSetMouseFlags(image, FRAME_MOUSE_HOVER, FRAME_MOUSE_LEFT);
    BuildLayout();
    // The subscription comes before the file request below, so a message that follows the request
    // finds its handler in place.
    Listen<StoreFileReady>(&CProductTile::OnFileReady);
    Listen<StoreProductSelected>(&CProductTile::OnProductSelected);
    if (StoreFileRequest(ConstStoreGet(m_product).files[IMAGE_FILE])) ShowImage();
}

Coord2f CProductTile::GetImageSize() const {
    const Coord2u dims = StoreImageDims(m_product);
    return {static_cast<f32>(dims.x), static_cast<f32>(dims.y)};
}

void CProductTile::BuildLayout() {
    constexpr f32 NORMAL_IMAGE_HEIGHT = 128, TALL_IMAGE_HEIGHT = 200, DIVIDER_HEIGHT = 4;
    const f32 gap = FrameGetFontHeight(Id()) / 2;
    const Coord2f originalSize = GetImageSize();
    const f32 imageHeight = FrameTestStyles(Id(), STORE_TILE_TALL) ? TALL_IMAGE_HEIGHT : NORMAL_IMAGE_HEIGHT;
    // Keeps the proportions of the original: an image of 256 x 512 at the normal height of 128
    // becomes 128 * 256 / 512 = 64 wide.
    const Coord2f imageSize = {imageHeight * originalSize.x / originalSize.y, imageHeight};
    if (IsCompact()) {
        m_layout.BeginColumn().SetMargins({.left = gap, .right = gap, .top = gap});
        m_layout.AddFrame(CHILD_IMAGE, CTLLAYOUT_CENTRE, CTLLAYOUT_TOP).SetExactSize(imageSize);
        // The width limit of the name is the image's height, not its width, so a narrow image does
        // not squeeze the text: at a height of 128 the name may be 128 wide.
        m_layout.AddFrame(CHILD_NAME, CTLLAYOUT_CENTRE, CTLLAYOUT_TOP)
            .SetMaxSize({.x = imageHeight})
            .SetMargins({.top = gap});
    } else {
        m_layout.BeginColumn();
        // The divider belongs to the outer column and lies outside the row's margins, so it spans
        // the full width of the tile.
        m_layout.AddFrame(CHILD_DIVIDER, CTLLAYOUT_FILL_WIDTH, CTLLAYOUT_BOTTOM)
            .SetExactSize({.y = DIVIDER_HEIGHT});
        m_layout.BeginRow().SetMargins({gap, gap, gap, gap});
        m_layout.AddFrame(CHILD_IMAGE, CTLLAYOUT_LEFT, CTLLAYOUT_TOP).SetExactSize(imageSize);
        m_layout.AddFrame(CHILD_NAME, CTLLAYOUT_FILL_WIDTH, CTLLAYOUT_MIDDLE).SetMargins({.left = gap});
        m_layout.End();
    }
    // Closes the column of either branch. The row of the wide form has already been closed by its
    // own End.
    m_layout.End();
}

void CProductTile::OnFileReady(const StoreFileReady & ready) {
    // The message names the file that is ready, which can belong to another product.
    if (ready.file == ConstStoreGet(m_product).files[IMAGE_FILE]) ShowImage();
}

void CProductTile::ShowImage() {
    constexpr f32 TEXTURE_SIZE = STORE_IMAGE_SIDE;
    const Coord2f size = GetImageSize();
    const HandleOwner<HGrMaterial> material =
        StoreMaterialFromFile(ConstStoreGet(m_product).files[IMAGE_FILE]);
    // The image fills only the top left part of a square texture, so the region ends at its size
    // divided by the texture's side. An image half as wide as the texture ends at 0.5
    // horizontally.
    CtlImgSetImage(Child(CHILD_IMAGE),
                   {material, size, {{0, 0}, {size.x / TEXTURE_SIZE, size.y / TEXTURE_SIZE}}});
}

void CProductTile::OnMouseDown(const FrameMsgMouseDown & mouse) {
    if (mouse.button != FRAME_BUTTON_LEFT) return;
    StorePlayClick();
    const u32 product = m_product;  // copied: the broadcasts can destroy this tile
    // The category goes first, so that listeners created while it opens can still receive the
    // selection that follows.
    FrameBroadcast(StoreOpenCategory{ConstStoreGet(product).category});
    FrameBroadcast(StoreProductSelected{product});
}

void CProductTile::SetSelectedProduct(u32 product) {
    // Compact tiles never show a highlight, whichever way the selection reaches them.
    if (IsCompact()) return;
    const FrameId selection = Child(CHILD_SELECTION);
    // The child frame itself is the record of being highlighted. Selecting the same product twice
    // finds the existing child and creates no second one, and another product removes it.
    if (product != m_product) {
        if (selection) FrameDestroy(selection);
    } else if (!selection) {
        FrameSetDepth(FrameCreate(Id(), FRAME_STYLE_FILL_PARENT, CHILD_SELECTION, UiCtlAnimSelectionProc),
                      FRAME_DEPTH_ABOVE);
    }
    FrameContentClear(Id());  // causes a redraw
}

void StoreTileProc(const FrameMsg & msg) { UiCtlInstanceProc<CProductTile>(msg); }
void StoreTileSetSelectedProduct(FrameId tile, u32 selectedProduct) {
    CtlCall(tile, &CProductTile::SetSelectedProduct, selectedProduct);
}
