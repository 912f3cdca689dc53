target_link_libraries(tests.${name} PRIVATE mp3lame mpg123)
