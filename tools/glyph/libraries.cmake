# What this tool makes becomes part of the engine, so it takes single files of it.
target_sources(glyph PRIVATE src/engine/gr/fnt/fntcompile.cpp src/engine/gr/fnt/fntgeo.cpp src/engine/gr/fnt/fntrle.cpp)
set(TOOL_LIBRARIES base)
