target_link_libraries(tests.${name} PRIVATE sandbox.game)
