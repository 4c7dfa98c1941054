# The functions with which the CMakeLists.txt files describe the tree. A room is always named by its
# folder from the top of the tree, and may be used before it is declared.

include(GoogleTest)
include(CMakePackageConfigHelpers)

include(${CMAKE_CURRENT_LIST_DIR}/optimisation.cmake)
include(${CMAKE_CURRENT_LIST_DIR}/precompiled.cmake)

# What `./run` needs: programs, libraries, their data and the scenes, but no tests.
add_custom_target(products)

set(JOIN_FILES "" CACHE STRING "Compile several files of a target as one: of test programs (tests), or of all (all)")
if(JOIN_FILES)
  execute_process(COMMAND ${CMAKE_CURRENT_LIST_DIR}/join_files.py OUTPUT_VARIABLE lines COMMAND_ERROR_IS_FATAL ANY)
  string(REPLACE "\n" ";" joined_files "${lines}")
  set(groups ${joined_files})
  list(TRANSFORM joined_files REPLACE " [^ ]*$" "")
  list(TRANSFORM groups REPLACE ".* " "")
endif()
if(JOIN_FILES STREQUAL all)
  # To GCC, types of their own look like those of a header then.
  add_compile_options($<$<COMPILE_LANG_AND_ID:CXX,GNU>:-Wno-subobject-linkage>)
endif()

# join_files(TARGET KIND): compiles the groups of join_files.py as one file each, if JOIN_FILES wants it for this
# KIND of target ("tests" or "all").
function(join_files target kind)
  if(JOIN_FILES STREQUAL all OR JOIN_FILES STREQUAL kind)
    set_target_properties(${target} PROPERTIES UNITY_BUILD ON UNITY_BUILD_MODE GROUP)
  endif()
endfunction()

# Splits the .cpp files of `folder` into `sources` and `tests` (those named x_test.cpp).
macro(find_sources folder)
  file(GLOB sources CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/${folder}/*.cpp)
  if(JOIN_FILES)
    foreach(source ${sources})
      list(FIND joined_files ${source} index)
      list(GET groups ${index} group)
      set_source_files_properties(${source} PROPERTIES UNITY_GROUP ${group})
    endforeach()
  endif()
  set(tests ${sources})
  list(FILTER sources EXCLUDE REGEX "_test\\.cpp$")
  list(FILTER tests INCLUDE REGEX "_test\\.cpp$")
endmacro()

# What CI runs under the thread sanitizer: the tests that start threads. Where the room itself does, these are all of
# its tests, else `tests` keeps the files that do, also by a header of the room.
add_custom_target(threaded_tests)
macro(find_threaded_tests)
  set(threaded "")
  set(start "std::(j?thread|async)([^:_a-z]|$)|pthread_create")
  file(GLOB headers CONFIGURE_DEPENDS ${path}/*.h)
  foreach(file ${headers} ${sources} ${tests})
    file(STRINGS ${file} lines LIMIT_COUNT 1 REGEX "${start}")
    if(lines AND file MATCHES "/([^/]*\\.h)$")
      string(APPEND start "|\"${CMAKE_MATCH_1}\"")
    elseif(lines)
      list(APPEND threaded ${file})
    endif()
  endforeach()
  if(threaded AND tests)
    add_dependencies(threaded_tests ${name}_tests)
    list(GET threaded 0 first)
    if(first MATCHES "_test\\.cpp$")
      set(tests ${threaded})
    endif()
  endif()
endmacro()

# Sets `variable` to the targets of the rooms that follow, and remembers for finish_rooms() that
# these must exist.
function(room_targets variable)
  set_property(GLOBAL APPEND PROPERTY NAMED_ROOMS ${ARGN})
  string(REPLACE "/" "_" targets "${ARGN}")
  set(${variable} ${targets} PARENT_SCOPE)
endfunction()

# Records a folder for the test of the walls (check_walls.cmake): where its public headers are, and
# which rooms its code and its tests may include from.
function(record_walls folder public uses test_uses)
  set_property(GLOBAL APPEND_STRING PROPERTY WALLS
    "walls(\"${folder}\" \"${public}\" \"${uses}\" \"${test_uses}\")\n")
endfunction()

# Where a program or library that is installed looks for the others: in folders that follow, as seen
# from its own. Without BUILD_WITH_INSTALL_RPATH, CMake pads the list in the build folder with empty
# entries, which mean the current folder: whatever lies there would be loaded.
function(find_libraries_in target)
  set_target_properties(${target} PROPERTIES BUILD_WITH_INSTALL_RPATH TRUE INSTALL_RPATH "${ARGN}")
endfunction()

# The target below_FOLDER builds the test programs of a folder and of all below it.
function(add_to_folders program)
  foreach(folder ${ARGN})
    while(folder)
      string(REPLACE "/" "_" group below_${folder})
      if(NOT TARGET ${group})
        add_custom_target(${group})
      endif()
      add_dependencies(${group} ${program})
      cmake_path(GET folder PARENT_PATH folder)
    endwhile()
  endforeach()
endfunction()

# Makes the executable `name` in build/tests a part of `./test`, and of `./test FOLDER` for the folders that
# follow, in which it lies or whose code it tries, and for those above them. They are the label of its tests.
function(register_tests name)
  string(JOIN " " label ${ARGN})
  target_link_libraries(${name} PRIVATE GTest::gmock GTest::gtest_main)
  target_compile_options(${name} PRIVATE ${TEST_OPTIMISATION})
  use_precompiled(${name} tests)
  set_target_properties(${name} PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${PROJECT_BINARY_DIR}/tests)
  join_files(${name} tests)
  if(BUILD_TESTING)
    gtest_discover_tests(${name} DISCOVERY_MODE PRE_TEST DISCOVERY_TIMEOUT 60 NO_PRETTY_VALUES
      PROPERTIES LABELS ${label})
    add_to_folders(${name} ${ARGN})
  else()
    set_target_properties(${name} PROPERTIES EXCLUDE_FROM_ALL TRUE)
  endif()
endfunction()

# room(FOLDER [PIXELS] [USES room...] [TEST_USES room...] [LINKS library...] [DEFINES macro...]
#      [OPTIONS flag...])
#
# A folder with one job. Its .cpp files become a static library named after the folder
# ("database/storage" is database_storage), its x_test.cpp files the tests of that library
# (database_storage_tests), its include/ what other rooms see of it. It may include from the rooms
# that it USES, its tests also from TEST_USES. A room may consist of headers only. PIXELS gives it the
# optimisation that loops over pixels need.
function(room folder)
  cmake_parse_arguments(ROOM "PIXELS" "" "USES;TEST_USES;LINKS;DEFINES;OPTIONS" ${ARGN})
  string(REPLACE "/" "_" name ${folder})
  set(path ${PROJECT_SOURCE_DIR}/${folder})
  find_sources(${folder})
  if(SANITIZERS STREQUAL thread)
    find_threaded_tests()
  endif()
  room_targets(used ${ROOM_USES})
  room_targets(test_used ${ROOM_TEST_USES})
  set_property(GLOBAL APPEND PROPERTY ROOMS ${folder})
  record_walls(${folder} ${folder}/include "${ROOM_USES}" "${ROOM_TEST_USES}")

  if(sources)
    add_library(${name} STATIC ${sources})
    join_files(${name} all)
    target_include_directories(${name} PUBLIC ${path}/include PRIVATE ${path})
    target_compile_definitions(${name} PRIVATE ${ROOM_DEFINES})
    if(ROOM_PIXELS)
      target_compile_options(${name} PRIVATE ${PIXEL_OPTIMISATION})
    endif()
    list(FILTER sources INCLUDE REGEX ${VECTOR_FILES})
    set_source_files_properties(${sources} PROPERTIES COMPILE_OPTIONS "${VECTOR_OPTIMISATION}"
      SKIP_PRECOMPILE_HEADERS TRUE)
    if(ROOM_OPTIONS)
      target_compile_options(${name} PRIVATE ${ROOM_OPTIONS})
      use_precompiled(${name} own)
    else()
      use_precompiled(${name} room)
    endif()
    target_link_libraries(${name} PUBLIC ${used} ${ROOM_LINKS})
  elseif(IS_DIRECTORY ${path}/include)
    add_library(${name} INTERFACE)
    target_include_directories(${name} INTERFACE ${path}/include)
    target_link_libraries(${name} INTERFACE ${used} ${ROOM_LINKS})
  else()
    message(FATAL_ERROR "The room ${folder} has neither sources nor an include/.")
  endif()

  if(tests)
    add_executable(${name}_tests ${tests})
    target_include_directories(${name}_tests PRIVATE ${path})
    target_link_libraries(${name}_tests PRIVATE ${name} ${test_used})
    register_tests(${name}_tests ${folder})
  endif()
endfunction()

# public_headers(FOLDER [USES room...] [CXX header...])
#
# A folder of the headers that hosts see, used like a room. They are installed, and a test checks
# that each is C99, or C++11 for those named behind CXX.
function(public_headers folder)
  cmake_parse_arguments(HEADERS "" "" "USES;CXX" ${ARGN})
  string(REPLACE "/" "_" name ${folder})
  file(GLOB headers CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/${folder}/*.h)
  if(NOT headers)
    message(FATAL_ERROR "There is no header in ${folder}.")
  endif()
  room_targets(used ${HEADERS_USES})
  set_property(GLOBAL APPEND PROPERTY ROOMS ${folder})
  record_walls(${folder} ${folder} "${HEADERS_USES}" "")

  add_library(${name} INTERFACE)
  target_include_directories(${name} INTERFACE ${PROJECT_SOURCE_DIR}/${folder})
  target_link_libraries(${name} INTERFACE ${used})
  install(FILES ${headers} DESTINATION ${CMAKE_INSTALL_INCLUDEDIR})
  foreach(header ${headers})
    get_filename_component(file ${header} NAME)
    set(language -x c -std=c99)
    if(file IN_LIST HEADERS_CXX)
      set(language -x c++ -std=c++11)
    endif()
    add_test(NAME ${file}.CompilesAlone COMMAND_EXPAND_LISTS
      COMMAND ${CMAKE_CXX_COMPILER} ${language} -Wall -Wextra -Werror -fsyntax-only
        "-I$<JOIN:$<TARGET_PROPERTY:${name},INTERFACE_INCLUDE_DIRECTORIES>,;-I>"
        -include ${header} /dev/null)
    set_tests_properties(${file}.CompilesAlone PROPERTIES LABELS ${folder})
  endforeach()
endfunction()

# shared_library(NAME ROOMS room... EXPORTS FILE [HOSTS_LINK library...])
#
# A deliverable that hosts load: libNAME.so. All code of ROOMS goes in, and of the rooms that these
# use what is called. The version script FILE names its exports; everything else stays inside.
# The library itself doesn't link those of HOSTS_LINK, but each host of the installed one does.
function(shared_library name)
  cmake_parse_arguments(LIB "" "EXPORTS" "ROOMS;HOSTS_LINK" ${ARGN})
  set(exports ${PROJECT_SOURCE_DIR}/${LIB_EXPORTS})
  if(NOT EXISTS ${exports} OR IS_DIRECTORY ${exports})
    message(FATAL_ERROR "The export list of ${name}, '${LIB_EXPORTS}', is missing.")
  endif()
  room_targets(carried ${LIB_ROOMS})
  add_library(${name} SHARED)
  foreach(room ${carried})
    set(has_code "$<STREQUAL:$<TARGET_PROPERTY:${room},TYPE>,STATIC_LIBRARY>")
    target_sources(${name} PRIVATE "$<${has_code}:$<TARGET_OBJECTS:${room}>>")
  endforeach()
  set_target_properties(${name} PROPERTIES LINKER_LANGUAGE CXX LINK_DEPENDS ${exports})
  target_link_libraries(${name} PRIVATE ${carried})
  target_link_options(${name} PRIVATE
    -Wl,--version-script=${exports} -Wl,--no-undefined -Wl,--gc-sections)
  foreach(library ${LIB_HOSTS_LINK})
    target_link_libraries(${name} INTERFACE $<INSTALL_INTERFACE:Quennel::${library}>)
  endforeach()
  find_libraries_in(${name} $ORIGIN)
  install(TARGETS ${name} EXPORT Quennel INCLUDES DESTINATION ${CMAKE_INSTALL_INCLUDEDIR})
  add_dependencies(products ${name})
endfunction()

# Sets `variable` to the paths of `headers` and of all that they include, found in the public headers of
# the rooms that follow.
function(find_included variable headers)
  set(found "")
  while(headers)
    list(POP_FRONT headers header)
    foreach(room ${ARGN})
      set(path ${PROJECT_SOURCE_DIR}/${room}/include/${header})
      if(EXISTS ${path} AND NOT path IN_LIST found)
        list(APPEND found ${path})
        file(STRINGS ${path} lines REGEX "^#include \"")
        list(TRANSFORM lines REPLACE "^#include \"([^\"]*)\".*" "\\1")
        list(APPEND headers ${lines})
      endif()
    endforeach()
  endwhile()
  set(${variable} ${found} PARENT_SCOPE)
endfunction()

# static_library(NAME ROOMS room... HEADERS header... [LINKS library...])
#
# A deliverable in C++ that hosts carry inside: libNAME.a, with all code of ROOMS. The HEADERS are
# installed with those that they include, in a folder of their own: hosts write <name/header.h>, and
# may have headers of the same names. LINKS are names for the linker, so that hosts of the other
# libraries need nothing of these.
function(static_library name)
  cmake_parse_arguments(LIB "" "" "ROOMS;HEADERS;LINKS" ${ARGN})
  room_targets(carried ${LIB_ROOMS})
  add_library(${name} STATIC)
  foreach(room ${carried})
    get_target_property(type ${room} TYPE)
    if(type STREQUAL STATIC_LIBRARY)
      target_sources(${name} PRIVATE $<TARGET_OBJECTS:${room}>)
    endif()
  endforeach()
  set_target_properties(${name} PROPERTIES LINKER_LANGUAGE CXX
    ARCHIVE_OUTPUT_DIRECTORY ${CMAKE_LIBRARY_OUTPUT_DIRECTORY})
  target_compile_features(${name} INTERFACE cxx_std_20)
  target_link_libraries(${name} INTERFACE ${LIB_LINKS})

  # In the build folder they lie as they do when installed.
  string(TOLOWER ${name} folder)
  set(headers ${PROJECT_BINARY_DIR}/${CMAKE_INSTALL_INCLUDEDIR})
  find_included(sources "${LIB_HEADERS}" ${LIB_ROOMS})
  file(REMOVE_RECURSE ${headers}/${folder})
  foreach(source ${sources})
    get_filename_component(file ${source} NAME)
    configure_file(${source} ${headers}/${folder}/${file} COPYONLY)
  endforeach()
  target_include_directories(${name} INTERFACE $<BUILD_INTERFACE:${headers}>)
  install(DIRECTORY ${headers}/${folder} DESTINATION ${CMAKE_INSTALL_INCLUDEDIR})
  install(TARGETS ${name} EXPORT Quennel INCLUDES DESTINATION ${CMAKE_INSTALL_INCLUDEDIR})
  foreach(header ${LIB_HEADERS})
    add_test(NAME ${folder}/${header}.CompilesAlone
      COMMAND ${CMAKE_CXX_COMPILER} -x c++ -std=c++20 -Wall -Wextra -Wpedantic -Werror -fsyntax-only
        -I${headers} -include ${folder}/${header} /dev/null)
  endforeach()
  add_dependencies(products ${name})
endfunction()

# program(NAME FOLDER [USES room...] [TEST_USES room...] [TRIES folder...] [LINKS library...])
#
# A program that users start: the code of a folder, on top of rooms and libraries. Its x_test.cpp
# (NAME_tests) start it too; the macro PROGRAM is its path. They try the code of the folders that it TRIES.
function(program name folder)
  cmake_parse_arguments(PROGRAM "" "" "USES;TEST_USES;TRIES;LINKS" ${ARGN})
  find_sources(${folder})
  if(NOT sources)
    message(FATAL_ERROR "The program ${name} has no sources in ${folder}.")
  endif()
  room_targets(used ${PROGRAM_USES})
  room_targets(test_used ${PROGRAM_TEST_USES})
  record_walls(${folder} "" "${PROGRAM_USES}" "${PROGRAM_TEST_USES}")
  add_executable(${name} ${sources})
  join_files(${name} all)
  target_link_libraries(${name} PRIVATE ${used} ${PROGRAM_LINKS})
  if(PROGRAM_LINKS)
    file(RELATIVE_PATH libraries ${CMAKE_INSTALL_FULL_BINDIR} ${CMAKE_INSTALL_FULL_LIBDIR})
    find_libraries_in(${name} $ORIGIN/${libraries})
  else()
    find_libraries_in(${name})
  endif()
  install(TARGETS ${name})
  add_dependencies(products ${name})

  if(tests)
    add_executable(${name}_tests ${tests})
    target_compile_definitions(${name}_tests PRIVATE PROGRAM="$<TARGET_FILE:${name}>")
    target_link_libraries(${name}_tests PRIVATE ${test_used})
    add_dependencies(${name}_tests ${name})
    register_tests(${name}_tests ${folder} ${PROGRAM_TRIES})
  endif()
endfunction()

# embed(TARGET FILE...)
#
# Compiles files into a target, which must be declared in the same CMakeLists.txt. For "pages.tcl",
# `#include <embedded/pages_tcl.h>` gives the std::string_view `embedded::pages_tcl`, followed by a
# zero byte. A FILE is named from the top of the tree, or by its full path if the build generates it.
function(embed target)
  set(folder ${CMAKE_CURRENT_BINARY_DIR}/${target}.embedded)
  set(script ${PROJECT_SOURCE_DIR}/cmake/embed_file.cmake)
  foreach(file ${ARGN})
    get_filename_component(file ${file} ABSOLUTE BASE_DIR ${PROJECT_SOURCE_DIR})
    get_filename_component(name ${file} NAME)
    string(MAKE_C_IDENTIFIER ${name} name)
    set(header ${folder}/embedded/${name}.h)
    add_custom_command(OUTPUT ${header} DEPENDS ${file} ${script}
      COMMAND ${CMAKE_COMMAND} -DINPUT=${file} -DNAME=${name} -DOUTPUT=${header} -P ${script})
    target_sources(${target} PRIVATE ${header})
  endforeach()
  target_include_directories(${target} PRIVATE ${folder})
endfunction()

# Called last: refuses rooms that were named but never declared, adds the test of the walls, and
# installs the package by which hosts outside this tree find the libraries.
function(finish_rooms)
  get_property(rooms GLOBAL PROPERTY ROOMS)
  get_property(unknown GLOBAL PROPERTY NAMED_ROOMS)
  list(REMOVE_ITEM unknown ${rooms})
  if(unknown)
    list(REMOVE_DUPLICATES unknown)
    message(FATAL_ERROR "These rooms are used but not declared: ${unknown}")
  endif()

  get_property(walls GLOBAL PROPERTY WALLS)
  file(CONFIGURE OUTPUT ${PROJECT_BINARY_DIR}/walls.cmake CONTENT "${walls}")
  add_test(NAME Rooms.IncludeOnlyWhatTheyUse COMMAND ${CMAKE_COMMAND}
    -DWALLS=${PROJECT_BINARY_DIR}/walls.cmake -P ${PROJECT_SOURCE_DIR}/cmake/check_walls.cmake)

  add_test(NAME Code.IncludesTheStandardHeadersItUses
    COMMAND ${PROJECT_SOURCE_DIR}/cmake/check_standard_headers.py)

  add_test(NAME Programs.LoadNoLibraryFromTheCurrentFolder COMMAND ${CMAKE_COMMAND}
    -DBUILD=${PROJECT_BINARY_DIR} -P ${PROJECT_SOURCE_DIR}/cmake/check_library_paths.cmake)

  set(version ${PROJECT_BINARY_DIR}/QuennelConfigVersion.cmake)
  write_basic_package_version_file(${version} COMPATIBILITY SameMajorVersion)
  install(EXPORT Quennel NAMESPACE Quennel:: FILE QuennelConfig.cmake
    DESTINATION ${CMAKE_INSTALL_LIBDIR}/cmake/Quennel)
  install(FILES ${version} DESTINATION ${CMAKE_INSTALL_LIBDIR}/cmake/Quennel)
endfunction()
