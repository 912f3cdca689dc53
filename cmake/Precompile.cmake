# precompile(TARGET HEADER OPTIONS...) includes a precompiled HEADER in each source of a target.
#
# CMake's own precompiled headers are in the build folder, which prevents caching by ccache. These are in a folder
# that all checkouts on the machine share, and whose name is a hash of all dependencies. Only builds with PRECOMPILE
# use them, so that other builds detect missing #includes.
option(PRECOMPILE "use precompiled headers" OFF)

function(precompile TARGET HEADER)
  if(NOT PRECOMPILE OR NOT CMAKE_CXX_COMPILER_ID STREQUAL "Clang")
    return()
  endif()
  get_directory_property(options COMPILE_OPTIONS)
  list(FILTER options EXCLUDE REGEX "^-ffile-prefix-map")
  string(TOUPPER "${CMAKE_BUILD_TYPE}" type)
  separate_arguments(flags UNIX_COMMAND "${CMAKE_CXX_FLAGS} ${CMAKE_CXX_FLAGS_${type}}")
  set(command ${CMAKE_CXX_COMPILER} ${flags} ${options} ${ARGN} -std=c++20 -x c++-header)
  file(GLOB headers cmake/*.h)
  set(contents)
  foreach(header ${headers})
    file(READ ${header} content)
    string(APPEND contents "${content}")
  endforeach()
  # An update of the standard library changes the date of its headers.
  file(TIMESTAMP /usr/include/c++ date)
  string(SHA256 key "${command} ${CMAKE_CXX_COMPILER_VERSION} ${date} ${contents}")
  string(SUBSTRING ${key} 0 16 key)
  get_filename_component(name ${HEADER} NAME_WE)
  set(folder $ENV{XDG_CACHE_HOME})
  if(NOT folder)
    set(folder $ENV{HOME}/.cache)
  endif()
  set(folder ${folder}/thalvenar/${key})
  set(compiled ${folder}/${name}.pch)
  if(NOT EXISTS ${compiled})
    # The compiler reads the headers again when it uses the result, so they are copied: the checkout may be deleted.
    file(COPY ${headers} DESTINATION ${folder})
    string(RANDOM own)
    execute_process(
      COMMAND ${command} -Xclang -fno-pch-timestamp ${folder}/${name}.h -o ${compiled}.${own}
      RESULT_VARIABLE failed)
    if(failed)
      message(FATAL_ERROR "Cannot precompile ${HEADER}")
    endif()
    file(RENAME ${compiled}.${own} ${compiled})
  endif()
  target_compile_options(${TARGET} PRIVATE "SHELL:-Xclang -include-pch -Xclang ${compiled}")
endfunction()
