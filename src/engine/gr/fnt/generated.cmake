# The built-in font: Latin letters, 21 rows high. Serifs suit spacing by the inked pixels.
set(font_builtin ${CMAKE_BINARY_DIR}/fntbuiltin.cpp)
set(font_typeface /usr/share/fonts/truetype/dejavu/DejaVuSerif.ttf)
add_custom_command(
  OUTPUT ${font_builtin}
  COMMAND glyph ${font_typeface} 21 0x21 0x180 ${font_builtin}
  DEPENDS glyph ${font_typeface}
  COMMENT "Compiling the built-in font"
  VERBATIM)
target_sources(${name} PRIVATE ${font_builtin})
