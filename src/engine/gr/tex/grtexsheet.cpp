/*
 * Packs many small images into one texture. GrRectangleSheet divides the area by a binary tree,
 * whose leaves are free or used rectangles. GrTextureSheet gives each rectangle a GrTexture on the
 * sheet's shared data, with a release procedure that returns the rectangle to the tree. The
 * Allocation record between them is cut off from the sheet if the sheet is destroyed first. The
 * functions at the end do the same through handles.
 */
#include "engine/gr/tex/grtexsheet.h"
#include "base/rtl/prop.h"

static constexpr u32 SHEET_FLAGS =
    DDI_TEXTURE_RENDER_TARGET | GR_TEXTURE_FORCE_MIP_LEVELS | GR_TEXTURE_NO_DETAIL_REDUCTION;

// --- Allocation of rectangles -------------------------------------------------------------------------

static u32 Width(const GrRectu & rect) { return rect.x1 - rect.x0; }
// The end coordinates are exclusive, so neighbours share an edge value.
static u32 Height(const GrRectu & rect) { return rect.y1 - rect.y0; }

GrRectangleSheet::GrRectangleSheet(Coord2u dims) : m_freeTexels(dims.x * dims.y) {
    m_root = MakeNode(nullptr, {0, 0, dims.x, dims.y});
}

GrRectangleSheet::~GrRectangleSheet() { MemPoolFreeAll(&m_nodes); }

GrRectangleSheet::Node * GrRectangleSheet::MakeNode(Node * parent, const GrRectu & rect) {
    Node * node = static_cast<Node *>(MemPoolAlloc(&m_nodes, sizeof(Node)));
    *node = {parent, {nullptr, nullptr}, false, rect};
    return node;
}

// Splits a node so that its first child has the requested height or width. Rectangles of equal height form rows.
void GrRectangleSheet::Split(Node * node, Coord2u dims) {
    // Example: 16x8 in an empty 64x64 sheet. The root is cut horizontally into 64x8 and 64x56,
    // then the 64x8 row, whose height now matches, vertically into 16x8 and 48x8. The next 16x8 is
    // taken from the rest of the row. Neither part is ever empty, because FindFreeNode returns an
    // exact match before splitting.
    const GrRectu & rect = node->rect;
    const bool isFirstChild = node->parent && node->parent->child[0] == node;
    const bool isVertical = dims.y == Height(rect) || (isFirstChild && dims.x != Width(rect));
    GrRectu first = rect, second = rect;
    if (isVertical)
        first.x1 = second.x0 = rect.x0 + dims.x;
    else
        first.y1 = second.y0 = rect.y0 + dims.y;
    node->child[0] = MakeNode(node, first);
    node->child[1] = MakeNode(node, second);
}

GrRectangleSheet::Node * GrRectangleSheet::FindFreeNode(Node * node, Coord2u dims) {
    // A leaf that is large enough always leads to a match, after two splits at most, since each
    // split fixes one side. So the tree is only changed by a successful search, which CanFit
    // relies on.
    while (!node->child[0]) {
        if (node->isUsed || Width(node->rect) < dims.x || Height(node->rect) < dims.y) return nullptr;
        if (Width(node->rect) == dims.x && Height(node->rect) == dims.y) return node;
        Split(node, dims);
        node = node->child[0];
    }
    // A row of the requested height is filled first. Otherwise the remaining area is searched
    // before the row, which keeps rows intact for images of their height.
    const bool isFirstPreferred = dims.y == Height(node->child[0]->rect);
    Node * preferredNode = FindFreeNode(node->child[!isFirstPreferred], dims);
    return preferredNode ? preferredNode : FindFreeNode(node->child[isFirstPreferred], dims);
}

GrRectangleSheet::Node * GrRectangleSheet::Alloc(Coord2u dims) {
    // Enough free texels are necessary but not sufficient, as they may be scattered. The 64-bit
    // product cannot overflow.
    if (!VERIFY(dims.x && dims.y) || u64{dims.x} * dims.y > m_freeTexels) return nullptr;
    Node * node = FindFreeNode(m_root, dims);
    if (!node) return nullptr;
    node->isUsed = true;
    m_freeTexels -= dims.x * dims.y;
    return node;
}

void GrRectangleSheet::MergeFreeNodes(Node * node) {
    const auto isFreeLeaf = [](const Node * leaf) { return !leaf->child[0] && !leaf->isUsed; };
    for (Node * parent = node->parent; parent; parent = parent->parent) {
        // Stops at the first parent with a used or divided child. After a merge, the parent is a
        // free leaf itself, so its own parent is tested next. The node passed in may be gone
        // afterwards.
        if (!isFreeLeaf(parent->child[0]) || !isFreeLeaf(parent->child[1])) return;
        for (Node *& child : parent->child) {
            MemPoolFree(&m_nodes, child);
            child = nullptr;
        }
    }
}

void GrRectangleSheet::Free(Node * node) {
    if (!VERIFY(node->isUsed && !node->child[0])) return;
    node->isUsed = false;
    // Has to come before the merge, which may free the node.
    m_freeTexels += Width(node->rect) * Height(node->rect);
    MergeFreeNodes(node);
}

bool GrRectangleSheet::CanFit(Coord2u dims) {
    const u64 texels = u64{dims.x} * dims.y;
    if (!texels || texels > m_freeTexels) return false;
    Node * node = FindFreeNode(m_root, dims);
    // The node was never marked as used, so merging from it restores the tree, and the texel count
    // has not changed.
    if (node) MergeFreeNodes(node);  // undoes the splits made by the search
    return node != nullptr;
}

// --- Sheets -------------------------------------------------------------------------------------------

GrTextureSheet::GrTextureSheet(Coord2u dims, GrFormat format, u32 flags)
    : m_allocator(dims), m_dims(dims), m_format(format), m_flags(flags) {}

// Textures of rectangles may live longer than the sheet. The null pointer tells Release that the
// tree and its nodes no longer exist.
GrTextureSheet::~GrTextureSheet() {
    while (Allocation * allocation = m_allocations.PopHead()) allocation->sheet = nullptr;
}

GrTexture * GrTextureSheet::GetTexture() {
    if (!m_texture) {
        // The textures of the rectangles share this data, and AddOwner only accepts further owners
        // if modification is enabled.
        auto * data = new GrTexture2dData(m_flags | GR_TEXTURE_ENABLE_MODIFICATION);
        data->SetBlank(m_format, m_dims, GR_DEFAULT_LEVELS);
        m_texture.Set(new GrTexture(data, GR_MODIFIABLE));
    }
    return m_texture.Get();
}

void GrTextureSheet::Release(GrTexture *, uptr user) {
    auto * allocation = reinterpret_cast<Allocation *>(user);
    if (allocation->sheet) allocation->sheet->m_allocator.Free(allocation->node);
    delete allocation;
}

GrTexture * GrTextureSheet::Alloc(Coord2u dims, GrRectu * rect) {
    GrRectangleSheet::Node * node = m_allocator.Alloc(dims);
    if (!node) return nullptr;
    *rect = node->rect;
    auto * texture = new GrTexture(GetTexture()->Data(), GR_MODIFIABLE);
    auto * allocation = new Allocation{.sheet = this, .node = node, .link = {}};
    m_allocations.LinkTail(allocation);
    texture->SetReleaseProc(Release, reinterpret_cast<uptr>(allocation));
    return texture;
}

GrTexture * GrTextureSheet::AllocBits(Coord2u regionDims, const u8 * const * bits, GrFormat format,
                                      Coord2u imageDims, u32 levels, GrRectu * rect) {
    if (!VERIFY(bits && regionDims.x <= imageDims.x && regionDims.y <= imageDims.y)) return nullptr;
    if (!VERIFY(!(m_flags & GR_TEXTURE_NO_MIPS) || levels == 1)) return nullptr;
    GrTexture * texture = Alloc(regionDims, rect);
    if (!texture) return nullptr;
    // Alloc has called GetTexture, so m_texture is set.
    auto * data = static_cast<GrTexture2dData *>(m_texture->Data());
    const bool isFirstAllocation = !data->Bits();
    // Zeroed, because only one rectangle is written below. If there is no memory, the caller still
    // gets the rectangle, but nothing is copied.
    if (isFirstAllocation && !data->AllocBits(MEM_FLAG_ZERO)) return texture;
    const u32 passCount = ImgBltRect({.bits = data->Bits(), .format = m_format}, {rect->x0, rect->y0}, m_dims,
                                     {.bits = bits, .format = format}, {0, 0, regionDims.x, regionDims.y},
                                     imageDims, std::min(levels, data->Levels()));
    GrImageReportSlowBlt("ProcessBlt()", passCount, m_format, format);
    // Before the first allocation there were no pixels, so devices start anew; later, only the
    // rectangle has to be updated.
    if (isFirstAllocation)
        data->ReleaseDeviceCopies();
    else
        data->MarkDirty(*rect);
    return texture;
}

// --- Handles ------------------------------------------------------------------------------------------

static GrTextureSheet * SheetFromHandle(HGrTextureSheet handle) {
    auto * sheet = HandleGetObject<GrTextureSheet>(handle, GrTextureSheet::ACCESS_KEY);
    VERIFY(sheet);
    return sheet;
}

HGrTextureSheet GrTextureSheetCreate(Coord2u dims) {
    VERIFY(PropIsInteractive());
    if (!VERIFY(GrStoredTexture::CheckDims(dims))) return nullptr;
    return HandleCreate<HGrTextureSheet>(new GrTextureSheet(dims, GR_FORMAT_ARGB8888, SHEET_FLAGS),
                                         GrTextureSheet::ACCESS_KEY);
}

HGrTexture GrTextureSheetAlloc(HGrTextureSheet handle, Coord2u dims, GrRectu * rect) {
    GrTextureSheet * sheet = SheetFromHandle(handle);
    GrTexture * texture = sheet ? sheet->Alloc(dims, rect) : nullptr;
    return texture ? GrTextureMakeHandle(texture) : nullptr;
}

HGrTexture GrTextureSheetGetTexture(HGrTextureSheet handle) {
    GrTextureSheet * sheet = SheetFromHandle(handle);
    return sheet ? GrTextureMakeHandle(sheet->GetTexture()) : nullptr;
}

bool GrTextureSheetCanFit(HGrTextureSheet handle, Coord2u dims) {
    GrTextureSheet * sheet = SheetFromHandle(handle);
    return sheet && sheet->Allocator().CanFit(dims);
}

bool GrTextureSheetIsFull(HGrTextureSheet handle) {
    GrTextureSheet * sheet = SheetFromHandle(handle);
    // Full means that not a single texel is free. A sheet that is not full may still have no space
    // for a given size, which GrTextureSheetCanFit tells.
    return sheet && !sheet->Allocator().FreeTexels();
}
