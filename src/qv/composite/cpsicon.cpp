// Item icons: the dyeable parts are stored beside the base image, and are drawn over it in the item's colour.
#include "base/archive/file.h"
#include "base/rtl/owner.h"
#include "engine/gr/tex/grtex2d.h"
#include "qv/composite/cpsbody.h"
#include "qv/const/constcolor.h"
#include "qv/const/constitem.h"
#include "qv/item/itcli.h"

constexpr u32 NOT_DYED = 0;

static HGrTexture CreateIcon(u32 modelFile, u32 color, u32 itemFlags) {
    constexpr u32 LARGEST_LEVEL = 0, NO_BLENDING = 0;
    constexpr u32 ICON_SIZE = 64, TEXTURE_FLAGS = GR_TEXTURE_NO_DETAIL_REDUCTION | GR_TEXTURE_NO_MIPS;
    char16_t path[FILE_ID_MAX_PATH];
    FileIdStreamToPath(modelFile, CPS_ICON_STREAM, path);
    // The file has two images side by side: the icon, and the parts of it that are dyed.
    const HGrTexture icon =
        GrTextureCreateBlank(GR_FORMAT_ARGB8888, {ICON_SIZE, ICON_SIZE}, 0, TEXTURE_FLAGS);
    const HandleOwner<HGrTexture> baseImage = GrTextureCreateFromFile(path, TEXTURE_FLAGS);
    const HandleOwner<HGrTexture> dyeLayer =
        GrTextureCreateFromFile(path, TEXTURE_FLAGS | GR_TEXTURE_ENABLE_MODIFICATION);
    GrTextureBltRect(icon, {0, 0}, baseImage, {0, 0, ICON_SIZE, ICON_SIZE}, LARGEST_LEVEL, NO_BLENDING);
    if (color && !ConstItemColorIsIdentity(color, itemFlags))
        GrTextureAdjustColor(dyeLayer, ConstItemColorGetShift(color, itemFlags));
    GrTextureBltRect(icon, {0, 0}, dyeLayer, {ICON_SIZE, 0, ICON_SIZE * 2, ICON_SIZE}, LARGEST_LEVEL,
                     GR_BLT_ALPHA_BLEND);
    return icon;
}

static u32 GetModelFile(u32 fileOrCompositeId, u32 itemFlags) {
    return itemFlags & ITEM_COMPOSITE ? CpsGetCompositeFile(fileOrCompositeId) : fileOrCompositeId;
}

HGrTexture CpsCreateItemIcon(u32 item) {
    const ItemData data = ItemCliGetData(item);
    return CreateIcon(GetModelFile(data.file, data.flags), data.color, data.flags);
}
HGrTexture CpsCreatePvpItemIcon(const ConstPvpItem & row, u32 color) {
    return CreateIcon(GetModelFile(row.file, row.flags), color, row.flags);
}
HGrTexture CpsCreateUnlockIcon(const ConstPvpUnlock & row) {
    return CreateIcon(GetModelFile(row.file, row.flags), NOT_DYED, row.flags);
}
HGrTexture CpsLoadUiTexture(u32 fileId) {
    constexpr u32 NO_ITEM_FLAGS = 0;
    return CreateIcon(GetModelFile(fileId, fileId < CPS_COMPOSITES ? ITEM_COMPOSITE : NO_ITEM_FLAGS),
                      NOT_DYED, NO_ITEM_FLAGS);
}
