#pragma once

#include <initializer_list>

#include "common/json_object.h"

// One member of JsonOf; the value is anything that JsonObject::Insert takes.
struct JsonMember {
  template <class Value>
  JsonMember(const char* member_name, const Value& value) : name(member_name) {
    holder.Insert(name, value);
  }

  const char* name;
  JsonObject holder;
};

// JsonOf({{"name", name}, {"parent", JsonOf({{"id", folder}})}, {"autorename", false}})
inline JsonObject JsonOf(std::initializer_list<JsonMember> members) {
  JsonObject object = JsonObject::GetEmptyObject();
  for (const JsonMember& member : members) object.Insert(member.name, member.holder[member.name]);
  return object;
}
