# What this tool makes becomes part of the engine, so it takes single files of it.
target_sources(glyph PRIVATE tools/compile/fntcompile.cpp src/engine/gr/fnt/fntgeo.cpp src/engine/gr/fnt/fntrle.cpp)
set(TOOL_LIBRARIES base)
