# One set of flags for everything: records holding std::string cross library boundaries.
set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_POSITION_INDEPENDENT_CODE ON)
set(CMAKE_CXX_VISIBILITY_PRESET hidden)
set(CMAKE_VISIBILITY_INLINES_HIDDEN ON)
set(CMAKE_EXPORT_COMPILE_COMMANDS ON)
set(CMAKE_BUILD_RPATH_USE_ORIGIN ON)

# -Wrestrict of GCC 12 fires inside its own std::string.
add_compile_options(-g1 -Wall -Wextra -Wno-missing-field-initializers -Wno-restrict
                    -ffunction-sections -fdata-sections)
add_compile_definitions(_FILE_OFFSET_BITS=64)
add_link_options(LINKER:--as-needed LINKER:--gc-sections)

if(TESSARA_SANITIZE)
  add_compile_options(-O1 -fsanitize=${TESSARA_SANITIZE} -fno-sanitize-recover=all
                      -fno-omit-frame-pointer)
  add_link_options(-fsanitize=${TESSARA_SANITIZE})
else()
  add_compile_options(-O2)
  # The sanitizers' instrumentation makes GCC warn falsely, so only this build is strict.
  option(TESSARA_WERROR "Warnings are errors" ON)
  if(TESSARA_WERROR)
    add_compile_options(-Werror)
  endif()
endif()

find_program(CCACHE ccache)
if(CCACHE)
  # Paths relative to the checkout let several checkouts share one cache.
  set(CMAKE_CXX_COMPILER_LAUNCHER
      env CCACHE_BASEDIR=${PROJECT_SOURCE_DIR} CCACHE_NOHASHDIR=1 ${CCACHE})
endif()
