// Changes of textures: what each one does, and the lines in which they wait.
#include "base/rtl/log.h"
#include "engine/gr/img/imgadj.h"
#include "engine/gr/img/imgmip.h"
#include "engine/gr/img/imgscale.h"
#include "engine/gr/tex/grtex2dint.h"

// --- the budget ---------------------------------------------------------------------------------------

static constexpr u32 BUDGET = 60;  // units a frame
static constexpr u32 LARGE_SIDE = 64;
static constexpr u32 LARGE_BLT_WORK = 10;

static u32 s_work;
static u32 s_budget = BUDGET;

void GrTextureSetModificationBudget(bool isLimited) { s_budget = isLimited ? BUDGET : ~0u; }
void GrTexture2dData::ResetFrameBudget() { s_work = 0; }

static GrTexture2dData::WithMods & WithModsList() {
    static GrTexture2dData::WithMods s_list;
    return s_list;
}

// --- lines --------------------------------------------------------------------------------------------

void GrTexture2dData::Submit(const GrTextureChange & change, GrTexture2dData * source) {
    if (!VERIFY(source != this)) return;
    if (source) source->NeedBits(false);
    const bool isAffordable = change.type == GrModType::REMOVE_LEVEL || s_work < s_budget;
    if (isAffordable && IsReady() && (!source || source->IsReady()))
        Run(change, source);
    else
        Queue(change, source);
}

void GrTexture2dData::Queue(const GrTextureChange & change, GrTexture2dData * source) {
    if (!VERIFY(!IsRenderTarget() && (!source || !source->IsRenderTarget()))) return;
    auto * mod = new GrTextureMod;
    mod->change = change;
    mod->source.Set(source);
    const auto enter = [mod](GrTextureMod::Place * place, GrTexture2dData * data) {
        place->mod = mod;
        place->data = data;
        if (!data) return;
        data->m_mods.LinkTail(place);
        WithModsList().LinkTail(data);
    };
    enter(&mod->target, this);
    enter(&mod->sourcePlace, source);
    MarkStale();  // it will change in a way not known yet
}

void GrTexture2dData::Run(const GrTextureChange & change, GrTexture2dData * source) {
    switch (change.type) {
    case GrModType::ADJUST_COLOR: return RunAdjust(change.adjustment);
    case GrModType::BLT: return RunBlt(source, change.blt);
    case GrModType::COPY: return RunCopy(source);
    case GrModType::REMOVE_LEVEL: return RunRemoveLevel(change.notify);
    case GrModType::TINT: return RunTint(change.tint);
    case GrModType::UNPACK: return RunUnpack(change.unpackKey);
    }
}

// A fresh clone becomes ready by its copy.
static bool IsReadyFor(const GrTextureMod & mod, const GrTexture2dData * data, bool isReady) {
    return isReady || (mod.change.type == GrModType::COPY && mod.target.data == data);
}

void GrTexture2dData::ProcessMods(bool force) {
    if (m_mods.IsEmpty()) return m_modLink.Unlink();
    const GrRef keep(this);
    while (GrTextureMod::Place * place = m_mods.Head()) {
        GrTextureMod * mod = place->mod;
        if (!IsReadyFor(*mod, this, m_ready) || (!force && s_work >= s_budget)) return;
        GrRef<GrTexture2dData> other(mod->target.data == this ? mod->source.Get() : mod->target.data);
        if (other) {
            if (force) other->FinishRead();
            const bool isFirst = other->m_mods.Head() && other->m_mods.Head()->mod == mod;
            if (!isFirst && force) other->ProcessMods(true);  // what stands before it there
            if (m_mods.Head() != place) continue;             // which may have run it
            if (other->m_mods.Head()->mod != mod || !IsReadyFor(*mod, other.Get(), other->m_ready)) return;
        }
        mod->target.data->Run(mod->change, mod->source.Get());
        delete mod;
        if (other) other->ProcessMods(force);
    }
    m_modLink.Unlink();
}

// Whoever is done leaves the list, also by another's turn. Who is not keeps its place for the next frame.
void GrTexture2dData::ProcessWaiting() {
    WithMods & waiting = WithModsList();
    WithMods served;
    while (!waiting.IsEmpty() && s_work < s_budget) {
        GrTexture2dData * data = waiting.Head();
        served.LinkTail(data);
        data->ProcessMods(false);
    }
    waiting.Splice(served, nullptr, nullptr, LIST_LINK_AFTER);
}

// The last owner goes: changes that nobody can see any more do not run.
void GrTexture2dData::DropUnseenMods() {
    while (GrTextureMod::Place * place = m_mods.Tail()) {
        GrTextureMod * mod = place->mod;
        const GrTexture2dData * target = mod->target.data;
        const bool isUnseen =
            target == this || (!target->m_ownerCount && target->m_mods.Tail() == &mod->target);
        if (!isUnseen) return;
        delete mod;
    }
    m_modLink.Unlink();
}

// --- what they do -------------------------------------------------------------------------------------

bool GrTexture2dData::CanModify() const {
    return m_hasContent && VERIFY(m_flags & GR_TEXTURE_ENABLE_MODIFICATION && !IsRenderTarget());
}

void GrTexture2dData::RunAdjust(const GrColorAdjustment & adjustment) {
    if (!CanModify() || !m_bits) return;
    const GrColorAdjustment none;
    ImgColorMatrix matrix;
    ImgMatrixIdentity(&matrix);
    if (adjustment.brightness != none.brightness || adjustment.contrast != none.contrast)
        ImgMatrixBrightnessContrast(adjustment.brightness, adjustment.contrast, &matrix);
    if (adjustment.hue != none.hue || adjustment.saturation != none.saturation ||
        adjustment.value != none.value)
        ImgMatrixHueSaturation(adjustment.hue, adjustment.saturation, adjustment.value, &matrix);
    ImgAdjustColors(m_bits, m_format, m_dims, m_levels, matrix);
    MarkDirty({0, 0, m_dims.x, m_dims.y});
    ++s_work;
}

static u32 Clip(u32 end, u32 start, u32 sourceSide, u32 destSide, u32 destStart) {
    return static_cast<u32>(std::min<u64>({end, sourceSide, u64{destSide} + start - destStart}));
}

// False: nothing is left.
static bool ClipBlt(GrModBlt * blt, Coord2u destDims, Coord2u sourceDims) {
    Coord2u & at = blt->destPos;
    GrRectu & rect = blt->sourceRect;
    at = {std::min(at.x, destDims.x), std::min(at.y, destDims.y)};
    rect.x1 = Clip(rect.x1, rect.x0, sourceDims.x, destDims.x, at.x);
    rect.y1 = Clip(rect.y1, rect.y0, sourceDims.y, destDims.y, at.y);
    return rect.x0 < rect.x1 && rect.y0 < rect.y1;
}

void GrTexture2dData::RunBlt(GrTexture2dData * source, GrModBlt blt) {
    if (!CanModify() || !VERIFY(m_ready && source->m_ready && !source->IsRenderTarget())) return;
    if (!source->m_hasContent || !VERIFY(source->m_bits)) return;
    if (!m_levels || blt.sourceLevel >= source->m_levels) {
        LogMsg(LOG_ERROR, "ProcessBlt(): Level offset beyond available level data");
        return;
    }
    const Coord2u sourceDims = ImgCalcLevelDims(source->m_dims, blt.sourceLevel);
    if (!ClipBlt(&blt, m_dims, sourceDims)) {
        LogMsg(LOG_ERROR, "ProcessBlt(): Rectangle entirely outside bounds");
        return;
    }

    const GrRectu & rect = blt.sourceRect;
    const bool coversAll = m_dims == sourceDims && rect == GrRectu{0, 0, sourceDims.x, sourceDims.y};
    const bool isFirst = !m_bits;
    if (isFirst && !AllocBits(coversAll && !blt.bltFlags ? 0 : MEM_FLAG_ZERO)) return;
    const ImgBltDest to = {m_bits, nullptr, m_format, nullptr};
    const ImgBltSource from = {source->m_bits + blt.sourceLevel, nullptr, source->m_format, nullptr};
    const u32 levels = std::min(source->m_levels - blt.sourceLevel, m_levels);
    const u32 passes =
        coversAll ? ImgBlt(to, from, m_dims, levels, blt.bltFlags)
                  : ImgBltRect(to, blt.destPos, m_dims, from, rect, sourceDims, m_levels, blt.bltFlags);
    if (coversAll && levels < m_levels) ImgMipGenerate(m_bits, m_format, m_dims, nullptr, levels, m_levels);
    GrImageReportSlowBlt("ProcessBlt()", passes, m_format, source->m_format, blt.bltFlags);

    if (isFirst)
        MarkStale();
    else if (blt.sourceLevel)
        MarkDirty({0, 0, m_dims.x, m_dims.y});
    else
        MarkDirty({blt.destPos.x, blt.destPos.y, blt.destPos.x + rect.x1 - rect.x0,
                   blt.destPos.y + rect.y1 - rect.y0});
    if (blt.bltFlags & GR_BLT_ALPHA_BLEND)
        s_work += source->m_dims.x > LARGE_SIDE || source->m_dims.y > LARGE_SIDE ? LARGE_BLT_WORK : 1;
}

void GrTexture2dData::RunCopy(GrTexture2dData * source) {
    if (!VERIFY(m_flags & GR_TEXTURE_ENABLE_MODIFICATION && !IsRenderTarget())) return;
    MemFree(std::exchange(m_bits, nullptr));
    Describe(source->m_format, source->m_dims, source->m_levels, source->m_levels);
    m_hasContent = source->m_hasContent;
    if (source->m_bits) CopyBits(source->m_bits, source->m_levels);
    m_ready = true;
    MarkStale();
}

void GrTexture2dData::RunRemoveLevel(bool notify) {
    if (!CanModify()) return;
    const Coord2u block = ImgFmtGetBlockSize(m_format);
    if (m_levels <= 1 || m_dims.x == block.x || m_dims.y == block.y) {
        LogMsg(LOG_ERROR, "ProcessRemoveLevel(): Attempted to remove last level");
        return;
    }
    --m_levels;
    m_dims = ImgCalcLevelDims(m_dims, 1);
    if (m_bits) m_bits = ImgRealloc(m_bits, m_format, m_dims, m_levels);
    if (notify) MarkStale();
}

void GrTexture2dData::RunTint(u32 color) {
    if (!CanModify() || !m_bits) return;
    const auto share = [=](u32 shift) { return static_cast<f32>(color >> shift & 0xFF) / 255; };
    ImgColorMatrix matrix;
    ImgMatrixIdentity(&matrix);
    ImgMatrixScale(share(0), share(8), share(16), &matrix);
    ImgAdjustColors(m_bits, m_format, m_dims, m_levels, matrix);
    MarkDirty({0, 0, m_dims.x, m_dims.y});
    ++s_work;
}

void GrTexture2dData::RunUnpack(u32 key) {
    if (!CanModify() || !m_bits) return;
    ImgUnpack(m_bits, m_format, m_dims, m_levels, key);
    MarkDirty({0, 0, m_dims.x, m_dims.y});
    ++s_work;
}
