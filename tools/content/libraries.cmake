target_link_libraries(content PRIVATE png)
