#include "engine/controls/view/ctldragmodel.h"
#include "engine/controls/ctlinstance.h"

namespace {

class CtlDragModel : public CtlInstance {
public:
    ~CtlDragModel() { HandleCloseSafe(m_model); }
    void OnMessage(const FrameMsg & msg) {
        switch (msg.id) {
        case FrameMsgCreate::ID:
            FrameIgnoreMouse(Id());
            // FrameParam only stores const pointers.
            return SetModel(const_cast<HGrModel>(msg.Data<FrameMsgCreate>().param.As<HGrModelRec>()));
        case FrameMsgDraw::ID:
            if (m_model && msg.Data<FrameMsgDraw>().Has(FRAME_LAYER_FACE))
                FrameContentAddModels(Id(), 1, &m_model, FRAME_LAYER_FACE);
            return;
        }
    }
    void SetModel(HGrModel model) {
        const HGrModel oldModel = m_model;
        m_model = model ? HandleDuplicate(model) : nullptr;
        HandleCloseSafe(oldModel);
        FrameContentClear(Id());  // causes a redraw
    }

private:
    HGrModel m_model = nullptr;
};

}  // namespace

void CtlDragModelProc(const FrameMsg & msg) { CtlInstanceProc<CtlDragModel>(msg); }

void CtlDragModelSetModel(FrameId control, HGrModel model) {
    CtlCall(control, &CtlDragModel::SetModel, model);
}
