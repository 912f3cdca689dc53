set(TOOL_LIBRARIES) # none: the output becomes part of the game
if(TESTS)
  cmake_language(DEFER CALL add_dependencies tests.tools.table table) # they run the program
endif()
