// benchpango.h - a text laid out by Pango, as reference.
#pragma once
#include <pango/pangocairo.h>

// Owns one reference each to a context and a layout. Copies are deleted, as they would release
// both twice.
class BenchPango {
public:
    BenchPango()
        : m_context(pango_font_map_create_context(pango_cairo_font_map_get_default())),
          m_layout(pango_layout_new(m_context)) {
        PangoFontDescription * font = pango_font_description_from_string("DejaVu Serif 10");
        pango_layout_set_font_description(m_layout, font);
        pango_font_description_free(font);
    }
    ~BenchPango() {
        g_object_unref(m_layout);
        g_object_unref(m_context);
    }
    BenchPango(const BenchPango &) = delete;

    int Height(const char * text, int width, bool isMarkup) const {
        int height;
        pango_layout_set_width(m_layout, -1);
        if (isMarkup)
            pango_layout_set_markup(m_layout, text, -1);
        else
            pango_layout_set_text(m_layout, text, -1);
        // Pango counts in units of 1 / PANGO_SCALE pixel. The change from -1, which means no
        // wrapping, discards any lines already laid out.
        pango_layout_set_width(m_layout, width * PANGO_SCALE);
        // Asking for the size forces the layout, which Pango otherwise postpones.
        pango_layout_get_pixel_size(m_layout, nullptr, &height);
        return height;
    }

private:
    PangoContext * m_context;
    PangoLayout * m_layout;
};
