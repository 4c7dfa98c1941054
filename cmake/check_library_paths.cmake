# The test that no program or library of the build folder searches the current folder for libraries,
# which an empty entry of its search path means.
#
#   cmake -DBUILD=build -P cmake/check_library_paths.cmake
cmake_minimum_required(VERSION 3.25)
file(GLOB_RECURSE files LIST_DIRECTORIES false ${BUILD}/bin/* ${BUILD}/*.so ${BUILD}/tests/*
  ${BUILD}/tour/*)
if(NOT files)
  message(FATAL_ERROR "Nothing is built in ${BUILD}")
endif()
foreach(file ${files})
  execute_process(COMMAND readelf -d ${file} OUTPUT_VARIABLE dynamic ERROR_QUIET)
  if(dynamic MATCHES "\\((RUNPATH|RPATH)\\)[^[]*\\[([^]]*)\\]")
    set(path ":${CMAKE_MATCH_2}:")
    if(path MATCHES "::")
      message(SEND_ERROR "${file} searches the current folder: ${path}")
    endif()
  endif()
endforeach()
