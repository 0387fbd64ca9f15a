# Reads en.json and arguments.txt. Sets plain_keys, message_keys (those that take arguments) and,
# for each of the latter, arguments_of_KEY: a list such as "text name;int count".

file(READ ${CMAKE_CURRENT_LIST_DIR}/en.json english)
string(REGEX MATCHALL "\n  \"[A-Za-z0-9]+\":" plain_keys "${english}")
list(TRANSFORM plain_keys REPLACE "[\n \":]" "")

set(message_keys "")
file(STRINGS ${CMAKE_CURRENT_LIST_DIR}/arguments.txt signatures REGEX "^[^#]")
foreach(signature IN LISTS signatures)
  if(NOT signature MATCHES "^([A-Za-z0-9]+)\\((.+)\\)$" OR NOT CMAKE_MATCH_1 IN_LIST plain_keys)
    message(FATAL_ERROR "arguments.txt: \"${signature}\" describes no key of en.json")
  endif()
  list(APPEND message_keys ${CMAKE_MATCH_1})
  string(REPLACE ", " ";" arguments_of_${CMAKE_MATCH_1} "${CMAKE_MATCH_2}")
endforeach()
list(REMOVE_ITEM plain_keys ${message_keys})
