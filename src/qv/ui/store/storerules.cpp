#include "qv/ui/store/storerules.h"
#include <algorithm>
#include <bit>

static constexpr u64 EXTRAS_ONCE = 0x3'0003'3F80;  // nobody buys what he has of these

// --- products that lie in packs

struct StorePack {
    StoreProduct pack;  // its parts stand before it
    u32 partCount;
    u32 leastMissing;  // parts, or it is not worth its price
    bool isInBundle;   // PRODUCT_FESTIVE_PACKS

    u32 FirstPart() const { return pack - partCount; }
    bool HasPart(u32 product) const { return FirstPart() <= product && product < pack; }
};
static constexpr StorePack PACKS[] = {
    {PRODUCT_MILLER_PACK, 2, 1, true},       {PRODUCT_HARVEST_PACK, 2, 1, true},
    {PRODUCT_MOTH_PACK, 2, 1, true},         {PRODUCT_TOLLKEEPER_PACK, 2, 2, false},
    {PRODUCT_DIVER_PACK, 2, 2, false},       {PRODUCT_FALCONER_PACK, 2, 2, false},
    {PRODUCT_BELLFOUNDER_PACK, 2, 2, false}, {PRODUCT_CLOAK_PACK, 3, 2, false},
};

static u32 CountOf(const StoreAccount & account, u32 product) {  // that the account has
    const u32 feature = ConstStoreGet(product).feature;
    return feature ? account.featureCount(feature) : 0;
}

// He has these skills by another product: they lay in other packs before.
static bool HasByOther(const StoreAccount & account, u32 product) {
    const auto has = [&](u32 other) { return CountOf(account, other) != 0; };
    switch (product) {
    case PRODUCT_SHARED_SKILLS:
        return has(PRODUCT_FIRST_SKILLS_OLD) || has(PRODUCT_SECOND_SKILLS_OLD) ||
               has(PRODUCT_THIRD_SKILLS_OLD);
    case PRODUCT_FIRST_SKILLS: return has(PRODUCT_FIRST_SKILLS_OLD);
    case PRODUCT_SECOND_SKILLS: return has(PRODUCT_SECOND_SKILLS_OLD);
    case PRODUCT_THIRD_SKILLS: return has(PRODUCT_THIRD_SKILLS_OLD);
    case PRODUCT_ALL_SKILLS:
        for (u32 skills = PRODUCT_FIRST_SKILLS; skills <= PRODUCT_EXPANSION_SKILLS; ++skills)
            if (!has(skills) && !HasByOther(account, skills)) return false;
        return true;
    default: return false;
    }
}

static u32 Left(u32 maximum, u32 taken) { return maximum > taken ? maximum - taken : 0; }

// --- one judgement

namespace {

class Judge {
public:
    Judge(const StoreAccount & account, const StoreCart & cart, u32 product, u32 without)
        : m_account(account), m_cart(cart), m_product(product), m_without(without),
          m_rule(ConstStoreGet(product)), m_owned(static_cast<u32>(account.accessMask()) & 0x3F),
          m_extras(account.accessMask2()), m_count(Count(product)), m_owns(Owns(product)) {}

    u32 Units() const;
    StoreRefusal Refusal() const;

private:
    u32 Count(u32 product) const { return product == m_without ? 0 : m_cart.GetCount(product); }
    bool Has(u32 product) const { return Count(product) != 0; }
    bool HasGroup(u32 groups) const;
    u32 Owns(u32 product) const { return CountOf(m_account, product); }
    bool HasOrOwns(u32 product) const { return Owns(product) || Has(product); }
    bool HasAnyChapter() const { return m_owned || HasGroup(STORE_GROUP_ANY); }
    bool OpensWhatIsThere() const;

    u32 OnceUnits() const { return m_owns || m_count ? 0 : 1; }
    u32 RestUnits() const { return Left(m_rule.maxCount, m_count); }
    u32 AdditionUnits() const;
    u32 GoodsUnits() const;
    u32 FeatureUnits() const;
    u32 RoomUnits() const;
    u32 ChapterSkillsUnits(u32 ownedBit, u32 group) const;
    u32 PaneUnits() const;
    u32 PackUnits(const StorePack & pack) const;
    u32 PartUnits(const StorePack & pack) const;
    u32 BundleUnits() const;

    const StoreAccount & m_account;
    const StoreCart & m_cart;
    u32 m_product;
    u32 m_without;
    const ConstStore & m_rule;
    u32 m_owned;
    u64 m_extras;
    u32 m_count;
    u32 m_owns;
};

}  // namespace

static u32 GroupsOf(u32 product) {
    constexpr u32 ALL = STORE_GROUP_FIRST | STORE_GROUP_SECOND | STORE_GROUP_THIRD;
    switch (StoreGetBaseProduct(product)) {
    case PRODUCT_TRAVELLER_EDITION: return STORE_GROUP_FIRST;
    case PRODUCT_SECOND_CHAPTER: return STORE_GROUP_SECOND;
    case PRODUCT_THIRD_CHAPTER: return STORE_GROUP_THIRD;
    case PRODUCT_EXPANSION: return STORE_GROUP_ADDITION;
    case PRODUCT_FIRST_WITH_EXPANSION:
    case PRODUCT_FIRST_AND_EXPANSION: return STORE_GROUP_FIRST | STORE_GROUP_ADDITION;
    case PRODUCT_SECOND_AND_EXPANSION: return STORE_GROUP_SECOND | STORE_GROUP_ADDITION;
    case PRODUCT_THIRD_AND_EXPANSION: return STORE_GROUP_THIRD | STORE_GROUP_ADDITION;
    case PRODUCT_ALL_CHAPTERS: return ALL;
    case PRODUCT_ALL_AND_EXPANSION: return ALL | STORE_GROUP_ADDITION;
    default: return 0;
    }
}

bool Judge::HasGroup(u32 groups) const {
    return std::ranges::any_of(m_cart.Entries(), [=, this](const StoreCart::Entry & entry) {
        return Has(entry.product) && (GroupsOf(entry.product) & groups);
    });
}

bool Judge::OpensWhatIsThere() const {
    return ((m_rule.chapters & 1) && HasGroup(STORE_GROUP_FIRST)) ||
           ((m_rule.chapters & 2) && HasGroup(STORE_GROUP_SECOND)) ||
           ((m_rule.chapters & 4) && HasGroup(STORE_GROUP_THIRD)) || (m_rule.chapters & m_owned);
}

u32 Judge::Units() const {
    constexpr u32 CHAPTERS = STORE_GROUP_FIRST | STORE_GROUP_SECOND | STORE_GROUP_THIRD;
    if (!m_rule.isForSale) return 0;
    if (m_product == PRODUCT_ALL_CHAPTERS || m_product == PRODUCT_ALL_AND_EXPANSION)
        return std::popcount(m_owned & 7) > 1 || HasGroup(CHAPTERS) ? 0 : RestUnits();
    if (OpensWhatIsThere()) return 0;
    if (StoreGetBaseProduct(m_product) == PRODUCT_TRAVELLER_EDITION) return RestUnits();
    if (m_product == PRODUCT_STARTER)
        return m_owned && !HasGroup(STORE_GROUP_ANY) && !m_owns ? RestUnits() : 0;
    if (m_product >= PRODUCT_FIRST_AND_EXPANSION && m_product <= PRODUCT_THIRD_AND_EXPANSION)
        return Has(PRODUCT_EXPANSION) || HasGroup(GroupsOf(m_product) & CHAPTERS) ? 0 : RestUnits();
    if (m_rule.extras & m_extras & EXTRAS_ONCE) return 0;
    if (m_rule.extras == STORE_EXPANSION && !AdditionUnits()) return 0;
    if (m_rule.extras == STORE_TALES && !(m_owned & 7) && !HasGroup(CHAPTERS)) return 0;
    if (m_rule.extras == STORE_TRAVELLER_GOODS) return GoodsUnits();
    return FeatureUnits();
}

u32 Judge::AdditionUnits() const {
    constexpr u32 CHAPTERS = STORE_GROUP_FIRST | STORE_GROUP_SECOND | STORE_GROUP_THIRD;
    if (m_rule.chapters) return !Has(PRODUCT_EXPANSION) && !HasGroup(STORE_GROUP_FIRST);
    for (const StoreProduct product :
         {PRODUCT_FIRST_WITH_EXPANSION, PRODUCT_FIRST_AND_EXPANSION, PRODUCT_SECOND_AND_EXPANSION,
          PRODUCT_THIRD_AND_EXPANSION, PRODUCT_ALL_AND_EXPANSION})
        if (Has(product)) return 0;
    return (m_owned & 7) || HasGroup(CHAPTERS);
}

u32 Judge::GoodsUnits() const {
    const bool isAllowed = m_rule.chapters ? !Has(PRODUCT_FIRST_WITH_EXPANSION) : m_owned & 1;
    return isAllowed ? RestUnits() : 0;
}

u32 Judge::FeatureUnits() const {
    for (const StorePack & pack : PACKS) {
        if (m_product == pack.pack) return PackUnits(pack);
        if (pack.HasPart(m_product)) return PartUnits(pack);
    }
    switch (m_product) {
    case PRODUCT_CHARACTER_SLOT: return RoomUnits();
    case PRODUCT_FIRST_SKILLS_OLD:
    case PRODUCT_SECOND_SKILLS_OLD:
    case PRODUCT_THIRD_SKILLS_OLD: return OnceUnits();
    case PRODUCT_SHARED_SKILLS:
    case PRODUCT_ALL_UPGRADES: return ChapterSkillsUnits(0, STORE_GROUP_ANY);
    case PRODUCT_FIRST_SKILLS: return ChapterSkillsUnits(0x8, STORE_GROUP_FIRST);
    case PRODUCT_SECOND_SKILLS: return ChapterSkillsUnits(0x10, STORE_GROUP_SECOND);
    case PRODUCT_THIRD_SKILLS: return ChapterSkillsUnits(0x20, STORE_GROUP_THIRD);
    case PRODUCT_EXPANSION_SKILLS: return ChapterSkillsUnits(0, STORE_GROUP_ADDITION);
    case PRODUCT_ALL_SKILLS: return HasByOther(m_account, m_product) ? 0 : OnceUnits();
    case PRODUCT_NAME_CHANGE:
    case PRODUCT_MAKEOVER:
    case PRODUCT_NAME_CHANGE_AND_MAKEOVER:
    case PRODUCT_MERCENARY:
    case PRODUCT_FULL_MAKEOVER:
        return HasAnyChapter() && m_owns + m_count < m_rule.maxCount ? Left(m_rule.maxCount, m_owns) : 0;
    case PRODUCT_STORAGE_PANE:
    case PRODUCT_THREE_STORAGE_PANES:
    case PRODUCT_ALL_STORAGE_PANES: return PaneUnits();
    case PRODUCT_FESTIVE_PACKS: return BundleUnits();
    default: return RestUnits();
    }
}

// Chapters bring room of their own, which does not count.
u32 Judge::RoomUnits() const {
    if (!HasAnyChapter()) return 0;
    const u32 chapters = static_cast<u32>(std::popcount(m_owned & 7)) + ((m_extras & STORE_EXPANSION) != 0);
    const u32 bought = Left(m_owns, 2 * Left(chapters, 1));
    return bought + m_count < m_rule.maxCount ? m_rule.maxCount - bought : 0;
}

// A chapter's skills need the chapter, or the pack of all skills on its way.
u32 Judge::ChapterSkillsUnits(u32 ownedBit, u32 group) const {
    if (HasByOther(m_account, m_product)) return 0;
    const bool isOwned = group == STORE_GROUP_ANY        ? m_owned != 0
                         : group == STORE_GROUP_ADDITION ? (m_extras >> 32 & 1) != 0
                                                         : (m_owned & ownedBit) != 0;
    return isOwned || HasGroup(group) || Has(PRODUCT_ALL_SKILLS) ? OnceUnits() : 0;
}

u32 Judge::PaneUnits() const {
    constexpr u32 IN_PACK = 3;
    if (!HasAnyChapter()) return 0;
    const u32 panes = Owns(PRODUCT_STORAGE_PANE) + Count(PRODUCT_STORAGE_PANE) +
                      IN_PACK * (Owns(PRODUCT_THREE_STORAGE_PANES) + Count(PRODUCT_THREE_STORAGE_PANES));
    const bool hasAll = HasOrOwns(PRODUCT_ALL_STORAGE_PANES);
    if (m_product == PRODUCT_ALL_STORAGE_PANES) return panes || hasAll ? 0 : 1;
    if (hasAll) return 0;
    if (m_product == PRODUCT_STORAGE_PANE) return Left(m_rule.maxCount, panes);
    return panes < IN_PACK ? 2 : panes < 2 * IN_PACK ? 1 : 0;
}

u32 Judge::PartUnits(const StorePack & pack) const {
    if (!HasAnyChapter() || (pack.isInBundle && HasOrOwns(PRODUCT_FESTIVE_PACKS)) || HasOrOwns(pack.pack))
        return 0;
    return OnceUnits();
}

u32 Judge::PackUnits(const StorePack & pack) const {
    if (!HasAnyChapter() || (pack.isInBundle && HasOrOwns(PRODUCT_FESTIVE_PACKS))) return 0;
    u32 missing = 0;
    for (u32 part = pack.FirstPart(); part < pack.pack; ++part) missing += !HasOrOwns(part);
    return missing >= pack.leastMissing ? OnceUnits() : 0;
}

u32 Judge::BundleUnits() const {
    constexpr u32 MOST_OWNED = 5;  // of its six parts
    if (!HasAnyChapter()) return 0;
    u32 owned = 0;
    for (const StorePack & pack : PACKS) {
        if (!pack.isInBundle) continue;
        if (Has(pack.pack)) return 0;
        owned += pack.partCount * (Owns(pack.pack) != 0);
        for (u32 part = pack.FirstPart(); part < pack.pack; ++part) {
            if (Has(part)) return 0;
            owned += Owns(part) != 0;
        }
    }
    return owned <= MOST_OWNED ? OnceUnits() : 0;
}

StoreRefusal Judge::Refusal() const {
    constexpr u32 CHAPTERS = STORE_GROUP_FIRST | STORE_GROUP_SECOND | STORE_GROUP_THIRD;
    const auto unless = [](bool isMet, StoreRefusal refusal) {
        return isMet ? STORE_NOT_AVAILABLE : refusal;
    };
    const auto withItsChapter = [&](bool isOwned, u32 group) {
        return unless(isOwned || HasGroup(group) || Has(PRODUCT_ALL_SKILLS), STORE_NEEDS_ITS_CHAPTER);
    };
    switch (StoreGetBaseProduct(m_product)) {
    case PRODUCT_EXPANSION:
    case PRODUCT_TALES: return unless((m_owned & 7) || HasGroup(CHAPTERS), STORE_NEEDS_ANY_CHAPTER);
    case PRODUCT_STARTER: return unless((m_owned & 7) || HasGroup(STORE_GROUP_ANY), STORE_NEEDS_ANY_CHAPTER);
    case PRODUCT_TRAVELLER_GOODS: return unless(m_owned & 1, STORE_NEEDS_FIRST_CHAPTER);
    case PRODUCT_SHARED_SKILLS:
    case PRODUCT_ALL_UPGRADES: return withItsChapter(m_owned != 0, STORE_GROUP_ANY);
    case PRODUCT_FIRST_SKILLS: return withItsChapter(m_owned & 0x8, STORE_GROUP_FIRST);
    case PRODUCT_SECOND_SKILLS: return withItsChapter(m_owned & 0x10, STORE_GROUP_SECOND);
    case PRODUCT_THIRD_SKILLS: return withItsChapter(m_owned & 0x20, STORE_GROUP_THIRD);
    case PRODUCT_EXPANSION_SKILLS: return withItsChapter(m_extras >> 32 & 1, STORE_GROUP_ADDITION);
    case PRODUCT_CHARACTER_SLOT:
    case PRODUCT_NAME_CHANGE:
    case PRODUCT_MAKEOVER:
    case PRODUCT_NAME_CHANGE_AND_MAKEOVER:
    case PRODUCT_MERCENARY:
    case PRODUCT_FULL_MAKEOVER:
    case PRODUCT_STORAGE_PANE:
    case PRODUCT_FESTIVE_PACKS: return unless(HasAnyChapter(), STORE_NEEDS_ANY_CHAPTER);
    default: break;
    }
    const bool isClothes = std::ranges::any_of(
        PACKS, [this](const StorePack & pack) { return m_product == pack.pack || pack.HasPart(m_product); });
    return isClothes ? unless(HasAnyChapter(), STORE_NEEDS_ANY_CHAPTER) : STORE_NOT_AVAILABLE;
}

u32 StoreRuleUnits(const StoreAccount & account, const StoreCart & cart, u32 product, u32 without) {
    return product < STORE_ENTRIES ? Judge(account, cart, product, without).Units() : 0;
}

StoreRefusal StoreRuleCanAdd(const StoreAccount & account, const StoreCart & cart, u32 product) {
    constexpr u32 MOST_UNITS = 128;
    u32 units = 0;
    for (const StoreCart::Entry & entry : cart.Entries()) units += entry.count;
    if (units >= MOST_UNITS) return STORE_CART_FULL;
    if (product >= STORE_ENTRIES) return STORE_NOT_AVAILABLE;
    const Judge judge(account, cart, product, STORE_PRODUCT_NONE);
    return judge.Units() ? STORE_MAY_ADD : judge.Refusal();
}
