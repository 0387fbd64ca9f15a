# cmake -D FOLDER=... -P check_keys.cmake
#
# Fails when a QML file under FOLDER names a key that does not exist, calls a plain text or leaves
# out a message's arguments. QML itself would tell only once that screen is opened.
#
# Fails, too, when a language lacks a key: the application would not start in it.

cmake_minimum_required(VERSION 3.25)
include(${CMAKE_CURRENT_LIST_DIR}/keys.cmake)

file(GLOB languages ${CMAKE_CURRENT_LIST_DIR}/*.json)
list(FILTER languages EXCLUDE REGEX "/zh_Hant\\.json$")  # It inherits from zh.json.
foreach(language IN LISTS languages)
  file(READ ${language} texts)
  foreach(key IN LISTS plain_keys message_keys)
    string(FIND "${texts}" "\n  \"${key}\":" place)
    if(place EQUAL -1)
      message(SEND_ERROR "${language} lacks ${key}")
    endif()
  endforeach()
endforeach()

list(TRANSFORM message_keys APPEND "(")
set(known ${plain_keys} ${message_keys} localeName rightToLeft)

file(GLOB_RECURSE files ${FOLDER}/*.qml)
foreach(file IN LISTS files)
  file(READ ${file} source)
  string(REGEX MATCHALL "l10n\\.[A-Za-z0-9_]+\\(?" uses "${source}")
  foreach(use IN LISTS uses)
    string(REPLACE "l10n." "" key "${use}")
    if(NOT key IN_LIST known)
      message(SEND_ERROR "${file}: ${use} fits no key of en.json and arguments.txt")
    endif()
  endforeach()
endforeach()
