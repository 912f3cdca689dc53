// Pictures of one size, on pages. Those that are cut from a file share one, and so its texture and material: a row of
// them is drawn in one go. Each that is drawn here has a page of its own. A page's textures are made when something is
// first drawn into them, its material when it is first shown.
#include "base/rtl/array.h"
#include "engine/frame/draw/frmodel.h"
#include "engine/gr/mat/grmat.h"
#include "engine/gr/tex/grtex2d.h"
#include <algorithm>
#include <utility>
#include <vector>

static constexpr u32 LAYERS = 2;
static constexpr u32 MAX_SIDE = 512, MIN_SIDE = 4;  // of the textures that are made here

namespace {

struct Page {
    HGrTexture textures[LAYERS] = {};  // made when first drawn into
    HGrMaterial material = nullptr;    // made when first shown, and again when a texture was added
};

class ImageList final : public CHandleObject {
public:
    static constexpr u32 ACCESS_KEY = HandleKey("frim");

    ImageList(const FrameImageKind & kind, Coord2u imageDims, Coord2u pageDims, u32 count)
        : m_imageDims(imageDims), m_pageDims(pageDims), m_count(count) {
        m_kinds[0] = kind;
    }
    ~ImageList() override {
        for (const Page & page : m_pages) {
            for (const HGrTexture texture : page.textures) HandleCloseSafe(texture);
            HandleCloseSafe(page.material);
        }
    }

    Coord2u ImageDims() const { return m_imageDims; }
    void AddLayer(const FrameImageKind & kind) {
        if (VERIFY(m_layers < LAYERS)) m_kinds[m_layers++] = kind;
    }

    u32 Alloc() { return m_freed.IsEmpty() ? m_count++ : m_freed.Pop(); }
    bool Has(u32 index) const {
        return index < m_count && std::find(m_freed.begin(), m_freed.end(), index) == m_freed.end();
    }
    void Free(u32 index) { m_freed.Add(index); }

    void SetArt(const char16_t * filename);
    HGrMaterial Material(u32 index);                 // the list's own handle
    HGrTexture TextureToDraw(u32 index, u32 layer);  // also
    HGrTexture Texture(u32 index, u32 layer);        // null: nothing was drawn there
    GrRectu Place(u32 index) const;                  // among the texels of its page
    Coord2u PageDims() const { return m_pageDims; }

private:
    u32 PerRow() const { return m_pageDims.x / m_imageDims.x; }
    u32 PerPage() const { return PerRow() * (m_pageDims.y / m_imageDims.y); }
    Page & PageOf(u32 index) {
        const u32 page = index / PerPage();
        if (page >= m_pages.size()) m_pages.resize(page + 1);
        return m_pages[page];
    }

    FrameImageKind m_kinds[LAYERS];
    u32 m_layers = 1;
    Coord2u m_imageDims;
    Coord2u m_pageDims;
    u32 m_count;  // indexes given out so far
    TArray<u32> m_freed;
    std::vector<Page> m_pages;
};

}  // namespace

static constexpr u32 PAGE_FLAGS =
    GR_TEXTURE_NO_DETAIL_REDUCTION | GR_TEXTURE_NO_MIPS | GR_TEXTURE_ENABLE_MODIFICATION;

void ImageList::SetArt(const char16_t * filename) {
    PageOf(0).textures[0] = GrTextureCreateFromFile(filename, PAGE_FLAGS);
}

HGrTexture ImageList::Texture(u32 index, u32 layer) { return PageOf(index).textures[layer]; }

HGrTexture ImageList::TextureToDraw(u32 index, u32 layer) {
    if (!VERIFY(layer < m_layers)) return nullptr;
    Page & page = PageOf(index);
    if (!page.textures[layer]) {
        page.textures[layer] = GrTextureCreateBlank(m_kinds[layer].format, m_pageDims, 0, PAGE_FLAGS);
        HandleCloseSafe(std::exchange(page.material, nullptr));
    }
    return page.textures[layer];
}

HGrMaterial ImageList::Material(u32 index) {
    TextureToDraw(index, 0);  // an image that was never drawn into is transparent
    Page & page = PageOf(index);
    if (page.material) return page.material;
    HGrTexture textures[LAYERS];
    GrTexOp texOps[LAYERS];
    u32 texFlags[LAYERS];
    u32 count = 0;
    for (u32 layer = 0; layer < m_layers; ++layer) {
        if (!page.textures[layer]) continue;
        textures[count] = page.textures[layer];
        texOps[count] = m_kinds[layer].texOp;
        texFlags[count++] = m_kinds[layer].texFlags;
    }
    return page.material = GrMaterialCreate(count, textures, texOps, texFlags, nullptr, nullptr,
                                            FRAME_MATERIAL_FLAGS, GR_SORT_DEFAULT);
}

GrRectu ImageList::Place(u32 index) const {
    const u32 cell = index % PerPage();
    const u32 x = cell % PerRow() * m_imageDims.x, y = cell / PerRow() * m_imageDims.y;
    return {x, y, x + m_imageDims.x, y + m_imageDims.y};
}

// --- handles ------------------------------------------------------------------------------------------

static ImageList * Find(HFrameImageList handle) {
    auto * list = HandleGetObject<ImageList>(handle, ImageList::ACCESS_KEY);
    VERIFY(list);
    return list;
}

static ImageList * FindWith(HFrameImageList handle, u32 image) {  // a list that has this image
    ImageList * list = Find(handle);
    return list && VERIFY(list->Has(image)) ? list : nullptr;
}

static u32 SideFor(u32 texels) { return std::max(MIN_SIDE, std::bit_ceil(texels)); }

HFrameImageList FrameImageListCreate(const FrameImageKind & kind, Coord2u imageDims) {
    const auto isUsable = [](u32 side) { return side && side <= MAX_SIDE; };
    if (!VERIFY(isUsable(imageDims.x) && isUsable(imageDims.y))) return nullptr;
    const Coord2u pageDims = {SideFor(imageDims.x), SideFor(imageDims.y)};
    return HandleCreate<HFrameImageList>(new ImageList(kind, imageDims, pageDims, 0), ImageList::ACCESS_KEY);
}

HFrameImageList FrameImageListCreateFromArt(const FrameImageKind & kind, Coord2u imageDims, Coord2u artDims,
                                            const char16_t * filename, u32 count) {
    if (!VERIFY(filename) || !VERIFY(imageDims.x && imageDims.y) ||
        !VERIFY(artDims.x >= imageDims.x && artDims.y >= imageDims.y))
        return nullptr;
    auto * list = new ImageList(kind, imageDims, artDims, count);
    list->SetArt(filename);
    return HandleCreate<HFrameImageList>(list, ImageList::ACCESS_KEY);
}

void FrameImageListAddLayer(HFrameImageList handle, const FrameImageKind & kind) {
    if (ImageList * list = Find(handle)) list->AddLayer(kind);
}

Coord2u FrameImageListGetDims(HFrameImageList handle) {
    const ImageList * list = Find(handle);
    return list ? list->ImageDims() : Coord2u{0, 0};
}

u32 FrameImageListAlloc(HFrameImageList handle) {
    ImageList * list = Find(handle);
    return list ? list->Alloc() : 0;
}

void FrameImageListFreeImage(HFrameImageList handle, u32 image) {
    if (ImageList * list = FindWith(handle, image)) list->Free(image);
}

// --- showing ------------------------------------------------------------------------------------------

// From the middle of an image's first pixel to the middle of its last.
static FrameUvRect CalcTexels(Coord2u position, Coord2u size, Coord2u textureDims) {
    const f32 width = static_cast<f32>(textureDims.x), height = static_cast<f32>(textureDims.y);
    return {{(static_cast<f32>(position.x) + 0.5f) / width, (static_cast<f32>(position.y) + 0.5f) / height},
            {static_cast<f32>(size.x - 1) / width, static_cast<f32>(size.y - 1) / height}};
}

HGrMaterial FrameImageListGetTexture(HFrameImageList handle, u32 image, FrameUvRect * texels) {
    ImageList * list = FindWith(handle, image);
    if (!list || !VERIFY(texels)) return nullptr;
    const GrRectu place = list->Place(image);
    *texels = CalcTexels({place.x0, place.y0}, list->ImageDims(), list->PageDims());
    const HGrMaterial material = list->Material(image);
    return material ? HandleDuplicate(material) : nullptr;
}

HGrTexture FrameImageListCopyToTexture(HFrameImageList handle, u32 image, FrameUvRect * texels) {
    ImageList * list = FindWith(handle, image);
    if (!list || !VERIFY(texels)) return nullptr;
    const Coord2u size = list->ImageDims(), dims = {SideFor(size.x), SideFor(size.y)};
    const HGrTexture copy = GrTextureCreateBlank(GR_FORMAT_ARGB8888, dims, 0, PAGE_FLAGS);
    for (u32 layer = 0; layer < LAYERS; ++layer) {
        if (const HGrTexture page = list->Texture(image, layer))
            GrTextureBltRect(copy, {0, 0}, page, list->Place(image), 0, layer ? GR_BLT_ALPHA_BLEND : 0);
    }
    *texels = CalcTexels({0, 0}, size, dims);
    return copy;
}

// --- drawing into an image ----------------------------------------------------------------------------

void FrameImageListBltRect(HFrameImageList handle, u32 image, Coord2u offset, HGrTexture source,
                           const FrameArtRegion & region, FrameImageBlt flags, u32 sourceLevel) {
    ImageList * list = FindWith(handle, image);
    if (!list || !VERIFY(source)) return;
    const Coord2u dims = list->ImageDims();
    if (!VERIFY(offset.x < dims.x && offset.y < dims.y)) return;
    const HGrTexture page = list->TextureToDraw(image, flags & FRAME_IMAGE_BLT_LAYER_2 ? 1 : 0);
    if (!page) return;
    const GrRectu place = list->Place(image);
    const GrRectu from = {region.position.x, region.position.y,
                          region.position.x + std::min(region.size.x, dims.x - offset.x),
                          region.position.y + std::min(region.size.y, dims.y - offset.y)};
    GrTextureBltRect(page, {place.x0 + offset.x, place.y0 + offset.y}, source, from, sourceLevel,
                     flags & FRAME_IMAGE_BLT_BLEND ? GR_BLT_ALPHA_BLEND : 0);
}

void FrameImageListBlt(HFrameImageList list, u32 image, HGrTexture source, Coord2u sourcePosition,
                       FrameImageBlt flags, u32 sourceLevel) {
    FrameImageListBltRect(list, image, {0, 0}, source, {sourcePosition, FrameImageListGetDims(list)}, flags,
                          sourceLevel);
}

void FrameImageListCopy(HFrameImageList destHandle, u32 destImage, HFrameImageList sourceHandle,
                        u32 sourceImage, FrameImageBlt flags) {
    ImageList * source = FindWith(sourceHandle, sourceImage);
    ImageList * dest = FindWith(destHandle, destImage);
    if (!source || !dest || !VERIFY(source->ImageDims() == dest->ImageDims())) return;
    const GrRectu place = source->Place(sourceImage);
    if (const HGrTexture page = source->TextureToDraw(sourceImage, 0))
        FrameImageListBlt(destHandle, destImage, page, {place.x0, place.y0}, flags, 0);
}
