// The pictures of items: what can be dyed of them lies beside the rest, and is laid over it in its colour.
#include "base/archive/file.h"
#include "base/rtl/owner.h"
#include "engine/gr/tex/grtex2d.h"
#include "qv/composite/cpsbody.h"
#include "qv/const/constcolor.h"
#include "qv/const/constitem.h"
#include "qv/item/itcli.h"

static HGrTexture Picture(u32 modelFile, u32 color, u32 itemFlags) {
    constexpr u32 SIDE = 64, FLAGS = GR_TEXTURE_NO_DETAIL_REDUCTION | GR_TEXTURE_NO_MIPS;
    char16_t path[FILE_ID_MAX_PATH];
    FileIdStreamToPath(modelFile, CPS_ICON_STREAM, path);
    const HGrTexture picture = GrTextureCreateBlank(GR_FORMAT_ARGB8888, {SIDE, SIDE}, 0, FLAGS);
    const HandleOwner<HGrTexture> plain = GrTextureCreateFromFile(path, FLAGS);
    const HandleOwner<HGrTexture> dyed =
        GrTextureCreateFromFile(path, FLAGS | GR_TEXTURE_ENABLE_MODIFICATION);
    GrTextureBltRect(picture, {0, 0}, plain, {0, 0, SIDE, SIDE}, 0, 0);
    if (color && !ConstItemColorIsIdentity(color, itemFlags))
        GrTextureAdjustColor(dyed, ConstItemColorGetShift(color, itemFlags));
    GrTextureBltRect(picture, {0, 0}, dyed, {SIDE, 0, SIDE * 2, SIDE}, 0, GR_BLT_ALPHA_BLEND);
    return picture;
}

static u32 FileOf(u32 file, u32 itemFlags) {
    return itemFlags & ITEM_COMPOSITE ? CpsGetCompositeFile(file) : file;
}

HGrTexture CpsCreateItemIcon(u32 item) {
    const ItemData data = ItemCliGetData(item);
    return Picture(FileOf(data.file, data.flags), data.color, data.flags);
}
HGrTexture CpsCreatePvpItemIcon(const ConstPvpItem & row, u32 color) {
    return Picture(FileOf(row.file, row.flags), color, row.flags);
}
HGrTexture CpsCreateUnlockIcon(const ConstPvpUnlock & row) {
    return Picture(FileOf(row.file, row.flags), 0, row.flags);
}
HGrTexture CpsLoadUiTexture(u32 fileId) {
    return Picture(FileOf(fileId, fileId < CPS_COMPOSITES ? ITEM_COMPOSITE : 0), 0, 0);
}
