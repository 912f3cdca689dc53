// layermath.h - reference implementation of texture layer blending, for one colour channel.
#pragma once
#include "engine/gr/grtypes.h"
#include "testlib/test.h"
#include <algorithm>

struct Color {
    f64 c, a;  // one colour channel and alpha, 0 to 1
};

inline f64 ApplyTexOp(u32 op, const Color & cur, const Color & tex) {
    switch (op) {
    case GR_TEXOP_LOAD: return tex.c;
    case GR_TEXOP_LOAD_IF_ALPHA: return tex.a >= 0.5 ? tex.c : cur.c;
    case GR_TEXOP_LOAD_IF_NOT_ALPHA: return tex.a < 0.5 ? tex.c : cur.c;
    case GR_TEXOP_ADD: return cur.c + tex.c;
    case GR_TEXOP_ADD_BY_ALPHA: return cur.c + tex.c * tex.a;
    case GR_TEXOP_ADD_CURRENT_BY_ALPHA: return tex.c + cur.c * tex.a;
    case GR_TEXOP_SCREEN: return tex.c + cur.c - tex.c * cur.c;
    case GR_TEXOP_BLEND_ALPHA: return tex.c * tex.a + cur.c * (1 - tex.a);
    case GR_TEXOP_BLEND_INV_ALPHA: return tex.c * (1 - tex.a) + cur.c * tex.a;
    case GR_TEXOP_BLEND_COLOR: return tex.c * tex.c + cur.c * (1 - tex.c);
    case GR_TEXOP_BLEND_INV_COLOR: return tex.c * (1 - tex.c) + cur.c * tex.c;
    case GR_TEXOP_BLEND_PREMULTIPLIED: return tex.c + cur.c * (1 - tex.a);
    case GR_TEXOP_ADD_BY_INV_ALPHA: return tex.c * (1 - tex.a) + cur.c;
    case GR_TEXOP_MODULATE: return tex.c * cur.c;
    case GR_TEXOP_MODULATE_2X: return 2 * tex.c * cur.c;
    case GR_TEXOP_MODULATE_INV: return cur.c * (1 - tex.c);
    case GR_TEXOP_KEEP: return cur.c;
    case GR_TEXOP_LOAD_IF_NOT_ALPHA_REV: return ApplyTexOp(GR_TEXOP_LOAD_IF_NOT_ALPHA, tex, cur);
    case GR_TEXOP_LOAD_IF_ALPHA_REV: return ApplyTexOp(GR_TEXOP_LOAD_IF_ALPHA, tex, cur);
    case GR_TEXOP_ADD_CURRENT_BY_ALPHA_REV: return ApplyTexOp(GR_TEXOP_ADD_CURRENT_BY_ALPHA, tex, cur);
    case GR_TEXOP_ADD_BY_ALPHA_REV: return ApplyTexOp(GR_TEXOP_ADD_BY_ALPHA, tex, cur);
    case GR_TEXOP_BLEND_INV_ALPHA_REV: return ApplyTexOp(GR_TEXOP_BLEND_INV_ALPHA, tex, cur);
    case GR_TEXOP_BLEND_ALPHA_REV: return ApplyTexOp(GR_TEXOP_BLEND_ALPHA, tex, cur);
    }
    ADD_FAILURE() << op;
    return 0;
}

struct Layer {
    u32 op, flags;
    Color tex;
};

struct LayerArguments {
    Color constant = {0.3, 1};
    Color vertex = {0.7, 1};
};

inline Color LayerArgument(u32 flags, const LayerArguments & arguments = {}) {
    return flags & GR_TEXFLAG_CONSTANT_COLOR ? arguments.constant : arguments.vertex;
}

// limit: the largest value that the device can store.
inline f64 BlendLayers(const std::vector<Layer> & layers, f64 buffer, const LayerArguments & arguments = {},
                       f64 limit = 1e9) {
    f64 result = buffer;
    for (const Layer & layer : layers) {
        const Color argument = LayerArgument(layer.flags, arguments);
        Color tex = layer.tex;
        if (layer.flags & GR_TEXFLAG_ADD_ARG) tex.c = ApplyTexOp(GR_TEXOP_ADD, argument, tex);
        if (layer.flags & GR_TEXFLAG_MODULATE_ARG) tex.c = ApplyTexOp(GR_TEXOP_MODULATE, argument, tex);
        if (layer.flags & GR_TEXFLAG_MODULATE_2X_ARG) tex.c = ApplyTexOp(GR_TEXOP_MODULATE_2X, argument, tex);
        tex.c = std::min(tex.c, limit);
        result = std::min(ApplyTexOp(layer.op, {result, 1}, tex), limit);
    }
    return result;
}
