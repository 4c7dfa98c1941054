# The words in which CMakeLists.txt describes the tree.

# room(FOLDER [USES room...] [LINKS library...] [DEFINES macro...] [OPTIONS flag...])
#
# A folder with one job. Its .cpp files become a static library named after the folder
# ("database/storage" is database_storage), its x_test.cpp files the tests of that library, its
# include/ what other rooms see of it. It sees the include/ of the rooms it uses and no other, so
# that a forbidden include does not compile. A folder without code yet is passed over.
function(room folder)
  cmake_parse_arguments(ROOM "" "" "USES;LINKS;DEFINES;OPTIONS" ${ARGN})
  string(REPLACE "/" "_" name ${folder})
  set(path ${PROJECT_SOURCE_DIR}/${folder})
  file(GLOB sources CONFIGURE_DEPENDS ${path}/*.cpp)
  set(tests ${sources})
  list(FILTER sources EXCLUDE REGEX "_test\\.cpp$")
  list(FILTER tests INCLUDE REGEX "_test\\.cpp$")
  if(NOT sources)
    return()
  endif()

  add_library(${name} STATIC ${sources})
  target_include_directories(${name} PUBLIC ${path}/include PRIVATE ${path})
  target_compile_definitions(${name} PRIVATE ${ROOM_DEFINES})
  target_compile_options(${name} PRIVATE ${ROOM_OPTIONS})
  foreach(used ${ROOM_USES})
    string(REPLACE "/" "_" used ${used})
    if(TARGET ${used})
      target_link_libraries(${name} PUBLIC ${used})
    endif()
  endforeach()
  target_link_libraries(${name} PUBLIC ${ROOM_LINKS})

  if(tests)
    add_executable(${name}_tests ${tests})
    target_include_directories(${name}_tests PRIVATE ${path})
    target_link_libraries(${name}_tests PRIVATE ${name} GTest::gmock GTest::gtest_main)
    set_target_properties(${name}_tests PROPERTIES
      RUNTIME_OUTPUT_DIRECTORY ${PROJECT_BINARY_DIR}/tests)
    gtest_discover_tests(${name}_tests DISCOVERY_MODE PRE_TEST)
  endif()
endfunction()

# headers(FOLDER [LINKS library...])
#
# The include/ of a folder that has no code of its own, for rooms to use like any other room.
function(headers folder)
  cmake_parse_arguments(HEADERS "" "" "LINKS" ${ARGN})
  string(REPLACE "/" "_" name ${folder})
  add_library(${name} INTERFACE)
  target_include_directories(${name} INTERFACE ${PROJECT_SOURCE_DIR}/${folder}/include)
  target_link_libraries(${name} INTERFACE ${HEADERS_LINKS})
endfunction()

# plain_c(HEADER [FOLDER...])
#
# A test that a public header is C99; the folders hold what it includes.
function(plain_c header)
  get_filename_component(name ${header} NAME)
  list(TRANSFORM ARGN PREPEND -I${PROJECT_SOURCE_DIR}/)
  add_test(NAME ${name}.CompilesAsC COMMAND ${CMAKE_CXX_COMPILER} -x c -std=c99 -Wall -Wextra
    -Werror -fsyntax-only ${ARGN} ${PROJECT_SOURCE_DIR}/${header})
endfunction()

# shared_library(NAME ROOMS room... EXPORTS FILE)
#
# A deliverable that hosts load: libNAME.so of whole rooms. The version script FILE names its
# exports; everything else stays inside.
function(shared_library name)
  cmake_parse_arguments(LIB "" "EXPORTS" "ROOMS" ${ARGN})
  set(carried "")
  foreach(room ${LIB_ROOMS})
    string(REPLACE "/" "_" room ${room})
    if(TARGET ${room})
      list(APPEND carried ${room})
    endif()
  endforeach()
  set(exports ${PROJECT_SOURCE_DIR}/${LIB_EXPORTS})
  if(NOT carried OR NOT EXISTS ${exports})
    return()
  endif()
  # CMake wants a source of the library's own.
  file(CONFIGURE OUTPUT ${PROJECT_BINARY_DIR}/empty.cpp CONTENT "")
  add_library(${name} SHARED ${PROJECT_BINARY_DIR}/empty.cpp)
  set_target_properties(${name} PROPERTIES LINKER_LANGUAGE CXX LINK_DEPENDS ${exports})
  # Whole, also where one of them is named again because another uses it.
  list(JOIN carried "," joined)
  set_target_properties(${name} PROPERTIES LINK_LIBRARY_OVERRIDE "WHOLE_ARCHIVE,${joined}")
  target_link_libraries(${name} PRIVATE ${carried})
  target_link_options(${name} PRIVATE
    -Wl,--version-script=${exports} -Wl,--no-undefined -Wl,--gc-sections)
endfunction()

# program(NAME FOLDER USES room...)
#
# A deliverable that users start: the code of a folder, on top of rooms. Its x_test.cpp start it too;
# the macro PROGRAM is its path.
function(program name folder)
  cmake_parse_arguments(PROGRAM "" "" "USES" ${ARGN})
  string(REPLACE "/" "_" rooms "${PROGRAM_USES}")
  file(GLOB sources CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/${folder}/*.cpp)
  set(tests ${sources})
  list(FILTER sources EXCLUDE REGEX "_test\\.cpp$")
  list(FILTER tests INCLUDE REGEX "_test\\.cpp$")
  add_executable(${name} ${sources})
  target_link_libraries(${name} PRIVATE ${rooms})

  add_executable(${name}_tests ${tests})
  target_compile_definitions(${name}_tests PRIVATE PROGRAM="$<TARGET_FILE:${name}>")
  target_link_libraries(${name}_tests PRIVATE GTest::gtest_main)
  add_dependencies(${name}_tests ${name})
  set_target_properties(${name}_tests PROPERTIES
    RUNTIME_OUTPUT_DIRECTORY ${PROJECT_BINARY_DIR}/tests)
  gtest_discover_tests(${name}_tests DISCOVERY_MODE PRE_TEST)
endfunction()
