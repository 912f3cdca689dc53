// grbatch.h - checks the batches of draws that the renderer sends.
//
// Each draw must use the shader, the textures and the geometry of its submodel. No state may be set twice in a row, and
// the draws must follow the order of their sort groups. FakeDdi checks every batch, and so do rendering tests, before
// the real back end draws it.
#pragma once
#include "engine/gr/model/grmodelint.h"
#include "testlib/test.h"
#include <functional>
#include <set>

struct GrReadDraw {
    const GrSubmodel * item = nullptr;
    const DdiCmdDraw * draw = nullptr;
    f32 collageDepth = 0;  // the nearest of all draws with these textures
};

class GrBatchReader {
public:
    std::function<void(const GrReadDraw &)> onDraw;

    void Read(const DdiCmdBatch * batch) {
        const DdiCmdShader * shader = nullptr;
        const DdiCmdCollage * collage = nullptr;
        GrReadDraw previous;
        const u8 * at = reinterpret_cast<const u8 *>(batch) + batch->size;
        const u8 * end = reinterpret_cast<const u8 *>(batch) + batch->batchBytes;
        while (at < end) {
            const auto * command = reinterpret_cast<const GrCommand *>(at);
            ASSERT_TRUE(command->size >= sizeof(GrCommand) && command->size <= end - at);
            at += command->size;
            if (command->type == DDI_CMD_SHADER) {
                const auto * next = static_cast<const DdiCmdShader *>(command);
                EXPECT_TRUE(!shader || shader->shader != next->shader) << "selected twice";
                shader = next;
            } else if (command->type == DDI_CMD_COLLAGE) {
                const auto * next = static_cast<const DdiCmdCollage *>(command);
                EXPECT_TRUE(!collage || collage->collage != next->collage) << "selected twice";
                collage = next;
            } else {
                ASSERT_TRUE(shader && collage);
                const GrReadDraw draw = CheckDraw(command, *shader, *collage);
                ASSERT_TRUE(draw.item);
                CheckOrder(previous, draw);
                if (onDraw) onDraw(draw);
                previous = draw;
            }
        }
        EXPECT_TRUE(previous.draw) << "an empty batch";
    }

private:
    static GrReadDraw CheckDraw(const GrCommand * command, const DdiCmdShader & shader,
                                const DdiCmdCollage & collage) {
        const auto * draw = static_cast<const DdiCmdDraw *>(command);
        auto * model = GrIdDerefId<GrModel>(draw->model);
        if (!model) return {};
        const GrSubmodel & item = *model->Submodel(draw->submodel);
        const GrIdObject * geometry = item.dynaset.Get();
        if (item.geoset) geometry = item.geoset.Get();
        EXPECT_EQ(command->type, item.geoset ? u32{DDI_CMD_DRAW_GEOSET} : u32{DDI_CMD_DRAW_DYNASET});
        EXPECT_EQ(draw->geometry, geometry->Id());
        EXPECT_EQ(draw->transformId, model->transformState->Id());
        EXPECT_EQ(draw->flags, item.material->Flags());
        EXPECT_EQ(shader.shader, item.material->Shader().Id());
        EXPECT_EQ(shader.flags, item.material->Shader().Flags());
        EXPECT_EQ(collage.collage, item.material->Collage().Id());
        EXPECT_EQ(command->size,
                  DdiRecordSize(sizeof(DdiCmdDraw), draw->constantCount * sizeof(DdiConstant)));
        for (u32 i = 1; i < draw->constantCount; ++i)
            EXPECT_LT(draw->Constants()[i - 1].index, draw->Constants()[i].index);
        return {&item, draw, collage.nearestDepth};
    }

    static bool IsBackToFront(u32 group) { return (group >= 4 && group <= 11) || group >= 15; }

    void CheckOrder(const GrReadDraw & a, const GrReadDraw & b) {
        const u32 group = b.item->sortOrder;
        EXPECT_TRUE(group && group < GR_SORTS);
        const bool isNewGroup = !a.item || a.item->sortOrder != group;
        EXPECT_EQ(b.draw->sequence, (a.draw ? a.draw->sequence : 0) + (isNewGroup || IsBackToFront(group)));
        if (isNewGroup) {
            EXPECT_TRUE(!a.item || a.item->sortOrder < group);
            m_shaders = {b.item->shaderId};
            return;
        }
        const auto state = [](const GrReadDraw & each) {
            return std::make_tuple(each.item->shaderId, each.item->collageId, each.draw->transformId);
        };
        if (IsBackToFront(group)) {
            EXPECT_TRUE(std::make_tuple(-a.item->depth, state(a)) <=
                        std::make_tuple(-b.item->depth, state(b)));
        } else if (group >= 12) {
            EXPECT_LE(state(a), state(b));
        } else if (a.item->shaderId != b.item->shaderId) {
            EXPECT_TRUE(m_shaders.insert(b.item->shaderId).second)
                << "the draws of a shader are not contiguous";
        } else {
            EXPECT_TRUE(std::make_tuple(a.collageDepth, state(a)) <=
                        std::make_tuple(b.collageDepth, state(b)));
        }
    }

    std::set<u32> m_shaders;  // those used by the current sort group
};
