# The output of this tool becomes part of the engine, so it can only link single files of the engine.
target_sources(glyph PRIVATE tools/compile/fntcompile.cpp src/engine/gr/fnt/fntgeo.cpp src/engine/gr/fnt/fntrle.cpp)
set(TOOL_LIBRARIES base)
