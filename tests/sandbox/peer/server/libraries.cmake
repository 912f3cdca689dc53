target_link_libraries(tests.${name} PRIVATE sandbox.game)
add_dependencies(tests.${name} qvrelease qvpeer)
