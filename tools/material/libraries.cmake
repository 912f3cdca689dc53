# The output of this tool becomes part of the engine, so it only links the back end that reads the output.
add_library(material.parts STATIC $<TARGET_OBJECTS:engine.gr.dx9.objects> $<TARGET_OBJECTS:engine.gr.img.objects>)
target_sources(material PRIVATE tools/compile/dx9mattext.cpp tools/compile/dx9writer.cpp tools/compile/shadertext.cpp)
set(TOOL_LIBRARIES material.parts base)
