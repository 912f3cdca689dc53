// Changes of textures: what each one does, and the lines in which they wait.
#include "base/rtl/log.h"
#include "engine/gr/grtex2dint.h"
#include "engine/gr/img/imgadj.h"
#include "engine/gr/img/imgmip.h"
#include "engine/gr/img/imgscale.h"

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

bool GrTexture2dData::CanRunNow(bool ignoreBudget) const {
    return IsReady() && (ignoreBudget || s_work < s_budget);
}

void GrTexture2dData::Queue(GrModType type, GrTexture2dData * source, const GrTextureMod & like) {
    if (!VERIFY(!IsRenderTarget() && source != this && (!source || !source->IsRenderTarget()))) return;
    auto * mod = new GrTextureMod;
    mod->type = type;
    mod->source.Set(source);
    mod->adjustment = like.adjustment;
    mod->blt = like.blt;
    mod->argument = like.argument;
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

void GrTexture2dData::RunMod(const GrTextureMod & mod) {
    switch (mod.type) {
    case GrModType::ADJUST_COLOR: return RunAdjust(mod.adjustment);
    case GrModType::BLT: return RunBlt(mod.source.Get(), mod.blt);
    case GrModType::COPY: return RunCopy(mod.source.Get());
    case GrModType::REMOVE_LEVEL: return RunRemoveLevel(mod.argument);
    case GrModType::UNPACK: return RunUnpack(mod.argument);
    }
}

// A fresh clone becomes ready by its copy.
static bool IsReadyFor(const GrTextureMod & mod, const GrTexture2dData * data, bool isReady) {
    return isReady || (mod.type == GrModType::COPY && mod.target.data == data);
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
        mod->target.data->RunMod(*mod);
        delete mod;
        if (other) other->ProcessMods(force);
    }
    m_modLink.Unlink();
}

void GrTexture2dData::ProcessWaiting() {
    // Each waits its turn once a frame, in its order; the list changes underneath.
    for (u32 left = CountWaiting(); left && s_work < s_budget; --left) {
        GrTexture2dData * data = WithModsList().Head();
        if (!data) return;
        WithModsList().LinkTail(data);
        data->ProcessMods(false);
    }
}

u32 GrTexture2dData::CountWaiting() {
    u32 count = 0;
    for ([[maybe_unused]] GrTexture2dData * data : WithModsList()) ++count;
    return count;
}

// The last owner goes: changes that nobody can see any more do not run.
void GrTexture2dData::DropUnseenMods() {
    while (GrTextureMod::Place * place = m_mods.Tail()) {
        GrTextureMod *          mod = place->mod;
        const GrTexture2dData * target = mod->target.data;
        const bool              isUnseen =
            target == this || (!target->m_ownerCount && target->m_mods.Tail() == &mod->target);
        if (!isUnseen) return;
        delete mod;
    }
    m_modLink.Unlink();
}

// --- the operations: at once, or in line --------------------------------------------------------------

void GrTexture2dData::Adjust(const GrColorAdjustment & adjustment) {
    if (CanRunNow(false)) return RunAdjust(adjustment);
    GrTextureMod mod;
    mod.adjustment = adjustment;
    Queue(GrModType::ADJUST_COLOR, nullptr, mod);
}

void GrTexture2dData::Blt(GrTexture2dData * source, const GrModBlt & blt) {
    if (!VERIFY(source != this)) return;
    source->NeedBits(false);
    if (CanRunNow(false) && source->IsReady()) return RunBlt(source, blt);
    GrTextureMod mod;
    mod.blt = blt;
    Queue(GrModType::BLT, source, mod);
}

void GrTexture2dData::RemoveLevel(bool notify) {
    if (CanRunNow(true)) return RunRemoveLevel(notify);
    GrTextureMod mod;
    mod.argument = notify;
    Queue(GrModType::REMOVE_LEVEL, nullptr, mod);
}

void GrTexture2dData::Unpack(u32 key) {
    if (CanRunNow(false)) return RunUnpack(key);
    GrTextureMod mod;
    mod.argument = key != 0;
    Queue(GrModType::UNPACK, nullptr, mod);
}

// --- what they do -------------------------------------------------------------------------------------

bool GrTexture2dData::CanModify() const {
    return m_hasContent && VERIFY(m_flags & GR_TEXTURE_ENABLE_MODIFICATION && !IsRenderTarget());
}

void GrTexture2dData::RunAdjust(const GrColorAdjustment & adjustment) {
    if (!CanModify() || !m_bits) return;
    const GrColorAdjustment none;
    ImgColorMatrix          matrix;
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
    ImgRect & rect = blt->sourceRect;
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

    const ImgRect & rect = blt.sourceRect;
    const bool      coversAll = m_dims == sourceDims && rect == ImgRect{0, 0, sourceDims.x, sourceDims.y};
    const bool      isFirst = !m_bits;
    if (isFirst && !AllocBits(coversAll && !blt.bltFlags ? 0 : MEM_FLAG_ZERO)) return;
    const ImgBltDest   to = {m_bits, nullptr, m_format, nullptr};
    const ImgBltSource from = {source->m_bits + blt.sourceLevel, nullptr, source->m_format, nullptr};
    const u32          levels = std::min(source->m_levels - blt.sourceLevel, m_levels);
    const u32          passes =
        coversAll ? ImgBlt(to, from, m_dims, levels, blt.bltFlags)
                           : ImgBltRect(to, blt.destPos, m_dims, from, rect, sourceDims, m_levels, blt.bltFlags);
    if (coversAll && levels < m_levels) ImgMipGenerate(m_bits, m_format, m_dims, nullptr, levels, m_levels);
    GrImageReportSlow("ProcessBlt()", passes, m_format, source->m_format, blt.bltFlags);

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

void GrTexture2dData::RunUnpack(u32 key) {
    if (!CanModify() || !m_bits) return;
    ImgUnpack(m_bits, m_format, m_dims, m_levels, key);
    MarkDirty({0, 0, m_dims.x, m_dims.y});
    ++s_work;
}
