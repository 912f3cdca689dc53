set(TOOL_LIBRARIES compile)
target_link_libraries(content PRIVATE png PkgConfig::CAIRO)
if(TESTS)
  cmake_language(DEFER CALL add_dependencies tests.tools.content content) # they run the program
endif()
