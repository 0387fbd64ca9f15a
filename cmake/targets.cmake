# One function for each kind of target. Every CMakeLists.txt of the tree is made of these.

set(TESSARA_BUNDLE ${PROJECT_BINARY_DIR}/Tessara3.app/Contents)

add_custom_target(check_layers COMMAND ${PROJECT_SOURCE_DIR}/cmake/check_layers
                  COMMAND ${PROJECT_SOURCE_DIR}/cmake/check_awaits
                  WORKING_DIRECTORY ${PROJECT_SOURCE_DIR} COMMENT "Checking the layers")
# All that is shipped: the programs, shared libraries and connectors of the bundle.
add_custom_target(bundle ALL)
add_custom_target(all_connectors)
add_dependencies(bundle all_connectors)
# The test programs that are marked THREADS.
add_custom_target(thread_tests)

# Tools in build/tests find the libraries where the bundle's programs find them.
file(MAKE_DIRECTORY ${TESSARA_BUNDLE}/Frameworks)
file(CREATE_LINK Tessara3.app/Contents/Frameworks ${PROJECT_BINARY_DIR}/Frameworks SYMBOLIC)

# tools/newer_libssh2 made it. Every program names it, so that libcurl gets it and not the system's.
if(EXISTS ${PROJECT_SOURCE_DIR}/.cache/libssh2.so.1)
  configure_file(.cache/libssh2.so.1 ${TESSARA_BUNDLE}/Frameworks/libssh2.so.1 COPYONLY)
  configure_file(.cache/libssh2.COPYING ${TESSARA_BUNDLE}/Resources/libssh2.COPYING COPYONLY)
  set(TESSARA_LIBSSH2
      LINKER:--push-state,--no-as-needed,${TESSARA_BUNDLE}/Frameworks/libssh2.so.1,--pop-state)
  set(CMAKE_BUILD_RPATH $ORIGIN/../Frameworks)
endif()

# Libraries, programs and tests also take:
#   QT                  it uses Qt; the headers of its sources go through moc
#   RESOURCES file ...  QML files and the like, as ":/<path in the checkout>" in whatever links it;
#                       one written "name=file" as ":/name"

# tessara_library(NAME SOURCES ... [DEPS ...] [NEEDS target ...] [EXPORTS symbol ...]
#                 [CLASSES class ...] [TESTONLY])
#
# The static library NAME. With EXPORTS or CLASSES also the target NAME_shared,
# Frameworks/libNAME.4.dylib, made of the same code, which shows these symbols (declared TS_EXPORT)
# and the members of these classes (declared TS_VISIBLE), and no others. CLASSES also takes
# namespaces, and functions with C++ linkage.
# A TESTONLY library may use GoogleTest and is left out of a build without tests.
function(tessara_library name)
  cmake_parse_arguments(PARSE_ARGV 1 arg "TESTONLY;QT" "" "SOURCES;DEPS;NEEDS;EXPORTS;CLASSES;RESOURCES")
  if(arg_TESTONLY AND NOT TESSARA_TESTS)
    return()
  endif()
  add_library(${name} STATIC ${arg_SOURCES})
  _tessara_target(${name} PUBLIC ${arg_DEPS})
  add_dependencies(${name} check_layers ${arg_NEEDS})
  if(arg_QT)
    _tessara_qt(${name} PUBLIC)
  endif()
  if(arg_RESOURCES)
    _tessara_qt_resources(${name} INTERFACE ${arg_RESOURCES})
  endif()
  if(arg_TESTONLY)
    target_link_libraries(${name} PUBLIC GTest::gmock)
    _tessara_quick_to_compile(${name})
  endif()
  if(arg_EXPORTS OR arg_CLASSES)
    add_library(${name}_shared SHARED $<TARGET_OBJECTS:${name}>)
    _tessara_target(${name}_shared PRIVATE ${arg_DEPS})
    _tessara_shared(${name}_shared ${name} ${arg_EXPORTS} CLASSES ${arg_CLASSES})
    if(arg_QT)
      target_link_libraries(${name}_shared PUBLIC Qt5::Core)
    endif()
    if(arg_RESOURCES)
      target_link_libraries(${name}_shared PRIVATE ${name}_resources)
    endif()
    add_dependencies(bundle ${name}_shared)
  endif()
endfunction()

# tessara_connector(NAME SOURCES ... [DEPS ...] [EXPORTS symbol ...] [TESTONLY])
#
# The plug-in store_NAME, Frameworks/libstore_NAME.4.dylib, with the exports that every connector
# has. SOURCES is the file that defines the exports; the rest lives in a library.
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
    add_dependencies(all_connectors store_${name})
  endif()
endfunction()

# tessara_program(NAME SOURCES ... [DEPS ...] [NEEDS target ...] [FOLDER Helpers|MacOS]
#                 [FILE name] [EXPORTS symbol ...] [NO_SFTP])
#
# A program in that folder of the bundle. Without FOLDER it is a tool for tests and measurements,
# in build/tests. NEEDS names what it loads or starts when it runs. It can find its own EXPORTS
# (declared TS_EXPORT) by name. With NO_SFTP it is spared the newer libssh2 and what that loads.
function(tessara_program name)
  cmake_parse_arguments(PARSE_ARGV 1 arg "QT;NO_SFTP" "FOLDER;FILE" "SOURCES;DEPS;NEEDS;EXPORTS;RESOURCES")
  if(NOT arg_FOLDER AND NOT TESSARA_TESTS)
    return()
  endif()
  add_executable(${name} ${arg_SOURCES})
  if(NOT arg_NO_SFTP)
    target_link_options(${name} PRIVATE ${TESSARA_LIBSSH2})
  endif()
  _tessara_target(${name} PRIVATE ${arg_DEPS})
  add_dependencies(${name} check_layers ${arg_NEEDS})
  if(arg_QT)
    _tessara_qt(${name} PRIVATE)
  endif()
  if(arg_RESOURCES)
    _tessara_qt_resources(${name} PRIVATE ${arg_RESOURCES})
  endif()
  foreach(symbol ${arg_EXPORTS})
    target_link_options(${name} PRIVATE LINKER:--require-defined=${symbol}
                        LINKER:--export-dynamic-symbol=${symbol})
  endforeach()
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

# tessara_test(NAME SOURCES ... [DEPS ...] [NEEDS target ...] [SHARDS n] [THREADS]
#              [EXPORTS symbol ...])
#
# The GoogleTest program build/tests/NAME. It runs in tests/support/sandbox, as SHARDS processes
# side by side. With THREADS, ./test runs it under the thread sanitizer as well. With QT its
# tests have an off-screen QApplication, unless its sources bring a `main` of their own.
# With MACHINE it runs in tests/support/machine as well, where it may install and uninstall.
function(tessara_test name)
  cmake_parse_arguments(PARSE_ARGV 1 arg "THREADS;QT;MACHINE" "SHARDS" "SOURCES;DEPS;NEEDS;EXPORTS;RESOURCES")
  if(NOT TESSARA_TESTS)
    return()
  endif()
  set(support test_support GTest::gmock_main)
  if(arg_QT)
    set(support qt_test_main QT)
  endif()
  tessara_program(${name} SOURCES ${arg_SOURCES} NEEDS ${arg_NEEDS} EXPORTS ${arg_EXPORTS}
                  RESOURCES ${arg_RESOURCES} DEPS ${arg_DEPS} ${support})
  _tessara_quick_to_compile(${name})
  if(NOT arg_SHARDS)
    set(arg_SHARDS 1)
  endif()
  if(arg_THREADS)
    add_dependencies(thread_tests ${name})
    set(labels threads)
  endif()
  set(inside ${PROJECT_SOURCE_DIR}/tests/support/sandbox)
  if(arg_MACHINE)
    list(APPEND inside ${PROJECT_SOURCE_DIR}/tests/support/machine)
  endif()
  # Only ends one that hangs: on a busy machine some take ten times as long as on a quiet one.
  set(timeout 2400)
  foreach(shard RANGE 1 ${arg_SHARDS})
    set(test ${name})
    if(arg_SHARDS GREATER 1)
      set(test ${name}.${shard})
    endif()
    math(EXPR index "${shard} - 1")
    add_test(NAME ${test} COMMAND ${inside} $<TARGET_FILE:${name}>)
    set_tests_properties(${test} PROPERTIES TIMEOUT ${timeout} LABELS "${labels}"
      ENVIRONMENT "GTEST_TOTAL_SHARDS=${arg_SHARDS};GTEST_SHARD_INDEX=${index}")
  endforeach()
endfunction()

function(_tessara_target target scope)
  target_include_directories(${target} PUBLIC ${PROJECT_SOURCE_DIR})
  target_link_libraries(${target} ${scope} ${ARGN})
  add_dependencies(${target} check_layers)
endfunction()

# No file's content passes through Qt code, so it gets the optimisation that compiles faster.
function(_tessara_qt target scope)
  set_target_properties(${target} PROPERTIES AUTOMOC ON AUTOGEN_ORIGIN_DEPENDS OFF)
  target_compile_options(${target} PRIVATE -O1)
  target_link_libraries(${target} ${scope} Qt5::Core)
endfunction()

# Nothing names a resource's object file, so a linker would leave it in its archive: it is handed
# to each user of the target by itself.
function(_tessara_qt_resources target scope)
  set(entries "")
  foreach(entry ${ARGN})
    string(REGEX REPLACE "^[^=]+=" "" file ${entry})
    cmake_path(ABSOLUTE_PATH file NORMALIZE)
    cmake_path(RELATIVE_PATH file BASE_DIRECTORY ${PROJECT_SOURCE_DIR} OUTPUT_VARIABLE alias)
    if(entry MATCHES "^([^=]+)=")
      set(alias ${CMAKE_MATCH_1})
    endif()
    string(APPEND entries "<file alias=\"${alias}\">${file}</file>\n")
    list(APPEND files ${file})
  endforeach()
  set(stem ${CMAKE_CURRENT_BINARY_DIR}/${target}_resources)
  file(CONFIGURE OUTPUT ${stem}.qrc CONTENT "<RCC><qresource>\n${entries}</qresource></RCC>\n")
  add_custom_command(OUTPUT ${stem}.cpp DEPENDS ${stem}.qrc ${files}
                     COMMAND Qt5::rcc --name ${target} --output ${stem}.cpp ${stem}.qrc)
  add_library(${target}_resources OBJECT ${stem}.cpp)
  target_link_libraries(${target} ${scope} $<TARGET_OBJECTS:${target}_resources> Qt5::Core)
  add_dependencies(${target} ${target}_resources)
endfunction()

# Test code is long and runs once: optimising it costs more than it gains.
function(_tessara_quick_to_compile target)
  target_compile_options(${target} PRIVATE -O0)
endfunction()

# Every shared library has a signature file beside it, and carries its own copy of the core library,
# with its own logger. The export list and -Bsymbolic keep one copy's calls from landing in another.
function(_tessara_shared target file)
  cmake_parse_arguments(PARSE_ARGV 2 arg "" "" "CLASSES")
  set(symbols ${arg_UNPARSED_ARGUMENTS})
  foreach(class ${arg_CLASSES})
    string(LENGTH ${class} length)
    # As mangled: the name itself, its members, and its tables and thunks.
    list(APPEND symbols _Z${length}${class}* _ZN${length}${class}* _ZNK${length}${class}*
         _ZT*${length}${class}*)
  endforeach()
  list(JOIN symbols "; " symbols)
  set(script ${CMAKE_CURRENT_BINARY_DIR}/${target}.exports)
  file(CONFIGURE OUTPUT ${script} CONTENT "{ global: ${symbols}; local: *; };\n")
  foreach(symbol ${arg_UNPARSED_ARGUMENTS})
    target_link_options(${target} PRIVATE LINKER:--require-defined=${symbol})
  endforeach()
  target_link_options(${target} PRIVATE LINKER:--version-script=${script} LINKER:-Bsymbolic
                      LINKER:--no-undefined)
  set_target_properties(${target} PROPERTIES OUTPUT_NAME ${file} LINK_DEPENDS ${script}
                        SUFFIX .${PROJECT_VERSION_MAJOR}.dylib
                        LIBRARY_OUTPUT_DIRECTORY ${TESSARA_BUNDLE}/Frameworks)
  add_custom_command(TARGET ${target} POST_BUILD VERBATIM
    COMMAND sh -c "sha256sum < \"$0\" | cut -d' ' -f1 > \"$0.sig\"" $<TARGET_FILE:${target}>)
endfunction()
