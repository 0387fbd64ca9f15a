# cmake -D FOLDER=... -P check_qml.cmake
#
# Fails when a QML file under FOLDER names a key that does not exist, calls a plain text or leaves
# out a message's arguments. QML itself would tell only once that screen is opened.

cmake_minimum_required(VERSION 3.25)
include(${CMAKE_CURRENT_LIST_DIR}/keys.cmake)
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
