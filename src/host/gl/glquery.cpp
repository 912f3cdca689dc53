// Whether a draw is seen. A card has drawn before the answer would have come; the processor is spared much by it.
#include "host/gl/gldevice.h"

class GlQuery final : public IDirect3DQuery9, public DeviceObject {
public:
    explicit GlQuery(GlDevice * device)
        : DeviceObject(device, DeviceKind::Query, D3DPOOL_MANAGED), m_device(device) {}
    u32 Release() override { return Drop(); }

    HRESULT Issue(u32 flags) override {
        m_device->m_context.Use();
        if (!native[0]) glGenQueries(1, &native[0]);  // also after the context was lost
        if (flags & D3DISSUE_BEGIN) glBeginQuery(GL_SAMPLES_PASSED, native[0]);
        if (flags & D3DISSUE_END) glEndQuery(GL_SAMPLES_PASSED);
        return D3D_OK;
    }
    HRESULT GetData(u32 * pixels) override {
        if (!native[0]) return D3DERR_DEVICELOST;
        m_device->m_context.Use();
        GLuint isKnown = 0;
        glGetQueryObjectuiv(native[0], GL_QUERY_RESULT_AVAILABLE, &isKnown);
        if (!isKnown) return S_FALSE;
        glGetQueryObjectuiv(native[0], GL_QUERY_RESULT, pixels);
        return D3D_OK;
    }

private:
    GlDevice * m_device;
};

HRESULT GlDevice::CreateQuery(u32 type, IDirect3DQuery9 ** query) {
    *query = nullptr;
    if (m_hasCard || type != D3DQUERYTYPE_OCCLUSION) return D3DERR_NOTAVAILABLE;
    *query = new GlQuery(this);
    return D3D_OK;
}
