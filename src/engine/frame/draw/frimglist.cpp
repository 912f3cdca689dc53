// Image lists. Each image has an index, which determines its page and its position there. Images from an art file
// share one page, and so one texture and material: a row of icons needs only one draw call. Images that are drawn at
// run time have a page of their own.
#include "base/rtl/array.h"
#include "engine/frame/draw/frmodel.h"
#include "engine/gr/mat/grmat.h"
#include "engine/gr/tex/grtex2d.h"
#include <algorithm>
#include <utility>
#include <vector>

// Manages numbered images on texture pages and supplies what is needed to show one: a material and
// a UV rectangle. The public functions resolve the handle, and those that take an image check that
// it is allocated; the list then derives page and position from the index by division. Textures
// are created by the first drawing or showing. Adding one to a page discards the page's material,
// and GetMaterial builds it again from the layers that exist by then.
static constexpr u32 MAX_LAYERS = 2;
// Both are powers of two, so the rounding in GetTextureSide stays within them for images up to
// MAX_SIDE.
static constexpr u32 MAX_SIDE = 512, MIN_SIDE = 4;  // for pages without an art file

namespace {

// The list owns these handles and closes them in its destructor.
struct Page {
    HGrTexture textures[MAX_LAYERS] = {};  // created when an image is first drawn into
    HGrMaterial material = nullptr;        // created on first use, and again after a texture was added
};

class ImageList final : public CHandleObject {
public:
    static constexpr u32 ACCESS_KEY = HandleKey("frim");

    // The first `count` images exist from the start; allocated ones get the indexes after them.
    // Layer 0 is always present.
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
    // Layers are numbered in the order of the calls, and one beyond MAX_LAYERS is refused.
    void AddLayer(const FrameImageKind & kind) {
        if (VERIFY(m_layerCount < MAX_LAYERS)) m_kinds[m_layerCount++] = kind;
    }

    // Affects the textures that exist now. Pages created later are not adjusted.
    void AdjustColor(const GrColorAdjustment & adjustment) {
        for (const Page & page : m_pages)
            for (const HGrTexture texture : page.textures)
                if (texture) GrTextureAdjustColor(texture, adjustment);
    }

    // Freed indexes are used first: with 4 images of which 1 was freed, the next two calls return
    // 1 and 4. A reused image keeps its old pixels until it is drawn over.
    u32 AllocImage() { return m_freeIndexes.IsEmpty() ? m_count++ : m_freeIndexes.Pop(); }
    bool HasImage(u32 image) const {
        return image < m_count &&
               std::find(m_freeIndexes.begin(), m_freeIndexes.end(), image) == m_freeIndexes.end();
    }
    // The image must be allocated. If it were added twice, AllocImage would give it to two owners.
    void FreeImage(u32 image) { m_freeIndexes.Add(image); }

    void SetArt(const char16_t * filename);
    HGrMaterial GetMaterial(u32 image);                   // owned by the list
    HGrTexture GetOrCreateTexture(u32 image, u32 layer);  // owned by the list
    HGrTexture FindTexture(u32 image, u32 layer);         // owned by the list; null: nothing was drawn there
    GrRectu GetImageRect(u32 image) const;                // area of the image on its texture page, in pixels
    Coord2u PageDims() const { return m_pageDims; }

private:
    // Incomplete cells at the edge are unused: a page 100 pixels wide has 3 images of 32 pixels
    // per row. Pages must be at least as large as an image, or the divisions by these counts would
    // be by 0.
    u32 ImagesPerRow() const { return m_pageDims.x / m_imageDims.x; }
    u32 ImagesPerPage() const { return ImagesPerRow() * (m_pageDims.y / m_imageDims.y); }
    Page & GetPageWithImage(u32 image) {
        const u32 page = image / ImagesPerPage();
        // Adds empty pages up to the requested one. This may move the existing pages, so a Page
        // reference must not be kept across a call for another image.
        if (page >= m_pages.size()) m_pages.resize(page + 1);
        return m_pages[page];
    }

    FrameImageKind m_kinds[MAX_LAYERS];
    u32 m_layerCount = 1;
    Coord2u m_imageDims;
    Coord2u m_pageDims;
    u32 m_count;  // number of indexes that were ever allocated
    TArray<u32> m_freeIndexes;
    std::vector<Page> m_pages;
};

}  // namespace

static constexpr u32 DEFAULT_LEVELS = 0, FIRST_LAYER = 0, FIRST_LEVEL = 0;
// Images can be neighbours on a page, and smaller mip levels would mix their pixels. Modification
// is needed for drawing into the page.
static constexpr u32 PAGE_TEXTURE_FLAGS =
    GR_TEXTURE_NO_DETAIL_REDUCTION | GR_TEXTURE_NO_MIPS | GR_TEXTURE_ENABLE_MODIFICATION;

// Must come before anything else creates the first page's texture, since an existing handle would
// be overwritten without being closed.
void ImageList::SetArt(const char16_t * filename) {
    GetPageWithImage(0).textures[0] = GrTextureCreateFromFile(filename, PAGE_TEXTURE_FLAGS);
}

HGrTexture ImageList::FindTexture(u32 image, u32 layer) { return GetPageWithImage(image).textures[layer]; }

HGrTexture ImageList::GetOrCreateTexture(u32 image, u32 layer) {
    // A layer must have been added with AddLayer, because its format comes from m_kinds.
    if (!VERIFY(layer < m_layerCount)) return nullptr;
    Page & page = GetPageWithImage(image);
    if (!page.textures[layer]) {
        page.textures[layer] =
            GrTextureCreateBlank(m_kinds[layer].format, m_pageDims, DEFAULT_LEVELS, PAGE_TEXTURE_FLAGS);
        // The old material lacks the new texture. Callers that hold a duplicate of it must request
        // the material again to see the new layer.
        HandleCloseSafe(std::exchange(page.material, nullptr));
    }
    return page.textures[layer];
}

HGrMaterial ImageList::GetMaterial(u32 image) {
    // Also ensures that the material has at least one texture.
    GetOrCreateTexture(image, FIRST_LAYER);  // images without content are transparent
    Page & page = GetPageWithImage(image);
    if (page.material) return page.material;
    HGrTexture textures[MAX_LAYERS];
    GrTexOp texOps[MAX_LAYERS];
    u32 texFlags[MAX_LAYERS];
    u32 count = 0;
    for (u32 layer = 0; layer < m_layerCount; ++layer) {
        // A layer into which nothing was drawn is left out, and the arrays are filled without
        // gaps.
        if (!page.textures[layer]) continue;
        textures[count] = page.textures[layer];
        texOps[count] = m_kinds[layer].texOp;
        texFlags[count++] = m_kinds[layer].texFlags;
    }
    return page.material = GrMaterialCreate(count, textures, texOps, texFlags, nullptr, nullptr,
                                            FRAME_MATERIAL_FLAGS, GR_SORT_DEFAULT);
}

// On a page of 128 x 64 with images of 32 x 32 there are 4 per row and 8 per page. Image 13 is
// cell 5, in column 1 of row 1, so the result is {32, 32, 64, 64}. The right and bottom edges are
// exclusive.
GrRectu ImageList::GetImageRect(u32 image) const {
    const u32 cell = image % ImagesPerPage();
    const u32 x = cell % ImagesPerRow() * m_imageDims.x, y = cell / ImagesPerRow() * m_imageDims.y;
    return {x, y, x + m_imageDims.x, y + m_imageDims.y};
}

// --- handles ------------------------------------------------------------------------------------------

static ImageList * GetImageList(HFrameImageList handle) {
    auto * list = HandleGetObject<ImageList>(handle, ImageList::ACCESS_KEY);
    VERIFY(list);
    return list;
}

// Returns null if the list does not have this image.
static ImageList * FindListWithImage(HFrameImageList handle, u32 image) {
    ImageList * list = GetImageList(handle);
    return list && VERIFY(list->HasImage(image)) ? list : nullptr;
}

// 20 becomes 32, 3 becomes 4, and powers of two from 4 on stay as they are.
static u32 GetTextureSide(u32 pixels) { return std::max(MIN_SIDE, std::bit_ceil(pixels)); }

// The list starts without images; they come from FrameImageListAlloc. A side of 0 is refused
// because the page layout divides by it. An image of 20 x 20 gets a page of 32 x 32 to itself,
// while a page of 4 x 4 has room for four images of 2 x 2.
HFrameImageList FrameImageListCreate(const FrameImageKind & kind, Coord2u imageDims) {
    const auto isValidSide = [](u32 side) { return side && side <= MAX_SIDE; };
    if (!VERIFY(isValidSide(imageDims.x) && isValidSide(imageDims.y))) return nullptr;
    const Coord2u pageDims = {GetTextureSide(imageDims.x), GetTextureSide(imageDims.y)};
    return HandleCreate<HFrameImageList>(new ImageList(kind, imageDims, pageDims, 0), ImageList::ACCESS_KEY);
}

// The page has exactly the size of the art, which must hold at least one image. Indexes that do
// not fit on it continue on blank pages of the same size.
HFrameImageList FrameImageListCreateFromArt(const FrameImageKind & kind, Coord2u imageDims, Coord2u artDims,
                                            const char16_t * filename, u32 count) {
    if (!VERIFY(filename) || !VERIFY(imageDims.x && imageDims.y) ||
        !VERIFY(artDims.x >= imageDims.x && artDims.y >= imageDims.y))
        return nullptr;
    auto * list = new ImageList(kind, imageDims, artDims, count);
    list->SetArt(filename);
    return HandleCreate<HFrameImageList>(list, ImageList::ACCESS_KEY);
}

// Existing materials stay as they are: the layer joins a page's material once something is drawn
// into it.
void FrameImageListAddLayer(HFrameImageList handle, const FrameImageKind & kind) {
    if (ImageList * list = GetImageList(handle)) list->AddLayer(kind);
}

void FrameImageListAdjustColor(HFrameImageList handle, const GrColorAdjustment & adjustment) {
    if (ImageList * list = GetImageList(handle)) list->AdjustColor(adjustment);
}

Coord2u FrameImageListGetDims(HFrameImageList handle) {
    const ImageList * list = GetImageList(handle);
    return list ? list->ImageDims() : Coord2u{0, 0};
}

u32 FrameImageListAlloc(HFrameImageList handle) {
    ImageList * list = GetImageList(handle);
    return list ? list->AllocImage() : 0;
}

// An image that is already free is refused here, which keeps the free indexes unique.
void FrameImageListFreeImage(HFrameImageList handle, u32 image) {
    if (ImageList * list = FindListWithImage(handle, image)) list->FreeImage(image);
}

// --- showing ------------------------------------------------------------------------------------------

// From the centre of the image's first pixel to the centre of its last, so that filtering never reads its neighbours.
static FrameUvRect GetUvRect(Coord2u position, Coord2u size, Coord2u textureDims) {
    const f32 width = static_cast<f32>(textureDims.x), height = static_cast<f32>(textureDims.y);
    // The second pair is a size, not a corner. An image of 32 pixels at x = 32 on a page 128 wide
    // starts at 32.5 / 128 and extends 31 / 128, so it ends at 63.5 / 128.
    return {{(static_cast<f32>(position.x) + 0.5f) / width, (static_cast<f32>(position.y) + 0.5f) / height},
            {static_cast<f32>(size.x - 1) / width, static_cast<f32>(size.y - 1) / height}};
}

HGrMaterial FrameImageListGetTexture(HFrameImageList handle, u32 image, FrameUvRect * uvRect) {
    ImageList * list = FindListWithImage(handle, image);
    if (!list || !VERIFY(uvRect)) return nullptr;
    const GrRectu rect = list->GetImageRect(image);
    *uvRect = GetUvRect({rect.x0, rect.y0}, list->ImageDims(), list->PageDims());
    const HGrMaterial material = list->GetMaterial(image);
    // The caller gets its own handle and must close it; the list keeps the material for the next
    // request.
    return material ? HandleDuplicate(material) : nullptr;
}

// Merges the layers into a new texture that belongs to the caller. Later drawing into the list
// does not change it.
HGrTexture FrameImageListCopyToTexture(HFrameImageList handle, u32 image, FrameUvRect * uvRect) {
    ImageList * list = FindListWithImage(handle, image);
    if (!list || !VERIFY(uvRect)) return nullptr;
    const Coord2u size = list->ImageDims(), textureDims = {GetTextureSide(size.x), GetTextureSide(size.y)};
    const HGrTexture copy =
        GrTextureCreateBlank(GR_FORMAT_ARGB8888, textureDims, DEFAULT_LEVELS, PAGE_TEXTURE_FLAGS);
    for (u32 layer = 0; layer < MAX_LAYERS; ++layer) {
        // FindTexture creates nothing, so layers without content are skipped. The first layer
        // replaces the blank pixels, and the second is blended over it.
        if (const HGrTexture pageTexture = list->FindTexture(image, layer))
            GrTextureBltRect(copy, {0, 0}, pageTexture, list->GetImageRect(image), FIRST_LEVEL,
                             layer ? GR_BLT_ALPHA_BLEND : 0);
    }
    *uvRect = GetUvRect({0, 0}, size, textureDims);
    return copy;
}

// --- drawing into an image ----------------------------------------------------------------------------

void FrameImageListBltRect(HFrameImageList handle, u32 image, Coord2u offset, HGrTexture source,
                           const FrameArtRegion & region, FrameImageBlt flags, u32 sourceLevel) {
    ImageList * list = FindListWithImage(handle, image);
    if (!list || !VERIFY(source)) return;
    const Coord2u dims = list->ImageDims();
    // Also keeps the subtractions below above 0; they are unsigned and would wrap.
    if (!VERIFY(offset.x < dims.x && offset.y < dims.y)) return;
    // Null if the second layer is requested but was not added to the list.
    const HGrTexture pageTexture = list->GetOrCreateTexture(image, flags & FRAME_IMAGE_BLT_LAYER_2 ? 1 : 0);
    if (!pageTexture) return;
    const GrRectu rect = list->GetImageRect(image);
    // Limits the copy to the image, so that its neighbours on the page are not overwritten: at
    // offset 20 in an image 32 wide, at most 12 columns are copied.
    const GrRectu sourceRect = {region.position.x, region.position.y,
                                region.position.x + std::min(region.size.x, dims.x - offset.x),
                                region.position.y + std::min(region.size.y, dims.y - offset.y)};
    GrTextureBltRect(pageTexture, {rect.x0 + offset.x, rect.y0 + offset.y}, source, sourceRect, sourceLevel,
                     flags & FRAME_IMAGE_BLT_BLEND ? GR_BLT_ALPHA_BLEND : 0);
}

// Fills the whole image. The size is that of the image, so the source must have that many pixels
// from sourcePosition on.
void FrameImageListBlt(HFrameImageList list, u32 image, HGrTexture source, Coord2u sourcePosition,
                       FrameImageBlt flags, u32 sourceLevel) {
    FrameImageListBltRect(list, image, {0, 0}, source, {sourcePosition, FrameImageListGetDims(list)}, flags,
                          sourceLevel);
}

// Reads the first layer of the source; the flags select the layer of the destination. Both images
// must have the same size.
void FrameImageListCopy(HFrameImageList destHandle, u32 destImage, HFrameImageList sourceHandle,
                        u32 sourceImage, FrameImageBlt flags) {
    ImageList * source = FindListWithImage(sourceHandle, sourceImage);
    ImageList * dest = FindListWithImage(destHandle, destImage);
    if (!source || !dest || !VERIFY(source->ImageDims() == dest->ImageDims())) return;
    const GrRectu rect = source->GetImageRect(sourceImage);
    // If nothing was drawn into the source yet, this creates its page, and blank pixels are
    // copied.
    if (const HGrTexture pageTexture = source->GetOrCreateTexture(sourceImage, FIRST_LAYER))
        FrameImageListBlt(destHandle, destImage, pageTexture, {rect.x0, rect.y0}, flags, FIRST_LEVEL);
}
