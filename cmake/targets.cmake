# One function for each kind of target. Every CMakeLists.txt of the tree is made of these.

set(TESSARA_BUNDLE ${PROJECT_BINARY_DIR}/Tessara3.app/Contents)

add_custom_target(check_layers COMMAND ${PROJECT_SOURCE_DIR}/cmake/check_layers
                  WORKING_DIRECTORY ${PROJECT_SOURCE_DIR} COMMENT "Checking the layers")
# All that is shipped: the programs, shared libraries and connectors of the bundle.
add_custom_target(bundle ALL)
# The test programs that are marked THREADS.
add_custom_target(thread_tests)

# tessara_library(NAME SOURCES ... [DEPS ...] [NEEDS target ...] [EXPORTS symbol ...] [TESTONLY])
#
# The static library NAME. With EXPORTS also the target NAME_shared, Frameworks/libNAME.dylib, made
# of the same code, which shows these symbols (declared TS_EXPORT) and no others.
# A TESTONLY library may use GoogleTest and is left out of a build without tests.
function(tessara_library name)
  cmake_parse_arguments(PARSE_ARGV 1 arg "TESTONLY" "" "SOURCES;DEPS;NEEDS;EXPORTS")
  if(arg_TESTONLY AND NOT TESSARA_TESTS)
    return()
  endif()
  add_library(${name} STATIC ${arg_SOURCES})
  _tessara_target(${name} PUBLIC ${arg_DEPS})
  add_dependencies(${name} check_layers ${arg_NEEDS})
  if(arg_TESTONLY)
    target_link_libraries(${name} PUBLIC GTest::gmock)
    _tessara_quick_to_compile(${name})
  endif()
  if(arg_EXPORTS)
    add_library(${name}_shared SHARED $<TARGET_OBJECTS:${name}>)
    _tessara_target(${name}_shared PRIVATE ${arg_DEPS})
    _tessara_shared(${name}_shared ${name} ${arg_EXPORTS})
    add_dependencies(bundle ${name}_shared)
  endif()
endfunction()

# tessara_connector(NAME SOURCES ... [DEPS ...] [EXPORTS symbol ...] [TESTONLY])
#
# The plug-in store_NAME, Frameworks/libstore_NAME.dylib, with the exports that every connector has
# and its signature file. SOURCES is the file that defines the exports; the rest lives in a library.
# A TESTONLY plug-in lies in build/tests and is not shipped.
function(tessara_connector name)
  cmake_parse_arguments(PARSE_ARGV 1 arg "TESTONLY" "" "SOURCES;DEPS;EXPORTS")
  if(arg_TESTONLY AND NOT TESSARA_TESTS)
    return()
  endif()
  add_library(store_${name} MODULE ${arg_SOURCES})
  _tessara_target(store_${name} PRIVATE ${arg_DEPS})
  _tessara_shared(store_${name} store_${name} GetProtocol GetSupportProtocol FreeP GetAuthType
                  GetAuthFields GetOptFields BindLogger UnbindLogger LibraryVersion ${arg_EXPORTS})
  if(arg_TESTONLY)
    set_target_properties(store_${name} PROPERTIES
                          LIBRARY_OUTPUT_DIRECTORY ${PROJECT_BINARY_DIR}/tests)
  else()
    add_dependencies(bundle store_${name})
  endif()
  add_custom_command(TARGET store_${name} POST_BUILD VERBATIM
    COMMAND sh -c "sha256sum < \"$0\" | cut -d' ' -f1 > \"$0.sig\"" $<TARGET_FILE:store_${name}>)
endfunction()

# tessara_program(NAME SOURCES ... [DEPS ...] [NEEDS target ...] [FOLDER Helpers] [FILE name])
#
# A program in that folder of the bundle. Without FOLDER it is a tool for tests and measurements,
# in build/tests. NEEDS names what it loads or starts when it runs.
function(tessara_program name)
  cmake_parse_arguments(PARSE_ARGV 1 arg "" "FOLDER;FILE" "SOURCES;DEPS;NEEDS")
  if(NOT arg_FOLDER AND NOT TESSARA_TESTS)
    return()
  endif()
  add_executable(${name} ${arg_SOURCES})
  _tessara_target(${name} PRIVATE ${arg_DEPS})
  add_dependencies(${name} check_layers ${arg_NEEDS})
  if(arg_FILE)
    set_target_properties(${name} PROPERTIES OUTPUT_NAME ${arg_FILE})
  endif()
  if(arg_FOLDER)
    set(folder ${TESSARA_BUNDLE}/${arg_FOLDER})
    add_dependencies(bundle ${name})
  else()
    set(folder ${PROJECT_BINARY_DIR}/tests)
  endif()
  set_target_properties(${name} PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${folder})
endfunction()

# tessara_resources(FILE ...): files shipped in the bundle's Resources.
function(tessara_resources)
  foreach(file ${ARGN})
    cmake_path(GET file FILENAME name)
    configure_file(${file} ${TESSARA_BUNDLE}/Resources/${name} COPYONLY)
  endforeach()
endfunction()

# tessara_test(NAME SOURCES ... [DEPS ...] [NEEDS target ...] [SHARDS n] [TIMEOUT s] [THREADS])
#
# The GoogleTest program build/tests/NAME. It runs in tests/support/sandbox, as SHARDS processes
# side by side. With THREADS, ./test runs it under the thread sanitizer as well.
function(tessara_test name)
  cmake_parse_arguments(PARSE_ARGV 1 arg "THREADS" "SHARDS;TIMEOUT" "SOURCES;DEPS;NEEDS")
  if(NOT TESSARA_TESTS)
    return()
  endif()
  tessara_program(${name} SOURCES ${arg_SOURCES} NEEDS ${arg_NEEDS}
                  DEPS ${arg_DEPS} test_support GTest::gmock_main)
  _tessara_quick_to_compile(${name})
  if(NOT arg_SHARDS)
    set(arg_SHARDS 1)
  endif()
  if(NOT arg_TIMEOUT)
    set(arg_TIMEOUT 600)
  endif()
  if(arg_THREADS)
    add_dependencies(thread_tests ${name})
    set(labels threads)
  endif()
  foreach(shard RANGE 1 ${arg_SHARDS})
    set(test ${name})
    if(arg_SHARDS GREATER 1)
      set(test ${name}.${shard})
    endif()
    math(EXPR index "${shard} - 1")
    add_test(NAME ${test} COMMAND ${PROJECT_SOURCE_DIR}/tests/support/sandbox $<TARGET_FILE:${name}>)
    set_tests_properties(${test} PROPERTIES TIMEOUT ${arg_TIMEOUT} LABELS "${labels}"
      ENVIRONMENT "GTEST_TOTAL_SHARDS=${arg_SHARDS};GTEST_SHARD_INDEX=${index}")
  endforeach()
endfunction()

function(_tessara_target target scope)
  target_include_directories(${target} PUBLIC ${PROJECT_SOURCE_DIR})
  target_link_libraries(${target} ${scope} ${ARGN})
  add_dependencies(${target} check_layers)
endfunction()

# Test code is long and runs once: optimising it costs more than it gains.
function(_tessara_quick_to_compile target)
  target_compile_options(${target} PRIVATE -O0)
endfunction()

# Every shared library carries its own copy of the core library, with its own logger. The export
# list and -Bsymbolic keep one copy's calls from landing in another.
function(_tessara_shared target file)
  list(JOIN ARGN "; " symbols)
  set(script ${CMAKE_CURRENT_BINARY_DIR}/${target}.exports)
  file(CONFIGURE OUTPUT ${script} CONTENT "{ global: ${symbols}; local: *; };\n")
  foreach(symbol ${ARGN})
    target_link_options(${target} PRIVATE LINKER:--require-defined=${symbol})
  endforeach()
  target_link_options(${target} PRIVATE LINKER:--version-script=${script} LINKER:-Bsymbolic
                      LINKER:--no-undefined)
  set_target_properties(${target} PROPERTIES OUTPUT_NAME ${file} SUFFIX .dylib LINK_DEPENDS ${script}
                        LIBRARY_OUTPUT_DIRECTORY ${TESSARA_BUNDLE}/Frameworks)
endfunction()
