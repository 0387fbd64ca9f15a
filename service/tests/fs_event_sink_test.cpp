#include "service/child/fs_event_sink.h"

#include <gmock/gmock.h>

namespace {

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

class EventSink : public testing::Test {
 protected:
  std::vector<std::string> sent_;
  const std::shared_ptr<FSEvent> sink_ = ShareRefObject(new FSEvent(
      "Work", [this](const JsonObject& message) { sent_.push_back(message["data"].ToText()); }));
};

TEST_F(EventSink, AFailedUploadEndsAndThenReportsItsError) {
  sink_->EndUpload(UPLOAD_TYPE::kAsync, AERROR::ACCESS_DENIED, "/V/a", "Work/a", "403", "/V", "a");
  sink_->EndUpload(UPLOAD_TYPE::kSync, {AERROR::ALREADY_EXISTS, UPLOAD_CAUSE::kSavedByOthers},
                   "/V/b", "Work/b", nullptr, "/V", "b");
  EXPECT_THAT(sent_.back(), HasSubstr(R"("cause":"saved_by_others")"));
  sent_.resize(2);
  EXPECT_THAT(
      sent_,
      ElementsAre(R"({"drive_label":"Work","id":"a","method":"upload","mount_point":"/V",)"
                  R"("origin_path":"Work/a","path":"/V/a","status":"finished","type":"async"})",
                  R"({"aerror":24,"id":"a","message":"AERROR::ACCESS_DENIED","method":"error",)"
                  R"("mount_point":"/V","op":"upload","origin_path":"Work/a","path":"/V/a",)"
                  R"("protmsg":"403","status":0,"type":"async"})"));
}

TEST_F(EventSink, ALateFailureKeepsItsOperationsName) {
  sink_->Error(FS_EVENT::kDelete, AERROR::FAILED, "/V/a", "Work/a", nullptr);
  sink_->Error(FS_EVENT::kLateDelete, AERROR::FAILED, "/V/a", "Work/a", nullptr);
  sink_->Error(FS_EVENT::kLateRename, AERROR::FAILED, "/V/a", "Work/a", nullptr);
  EXPECT_THAT(sent_,
              ElementsAre(Not(HasSubstr("late")),
                          AllOf(HasSubstr(R"("late":true)"), HasSubstr(R"("op":"delete")")),
                          AllOf(HasSubstr(R"("late":true)"), HasSubstr(R"("op":"rename")"))));
}

TEST_F(EventSink, MissingTextsAndOddNumbersDoNoHarm) {
  sink_->BeginUpload(UPLOAD_TYPE::kSync, "/V/a", "Work/a", "", "/V", nullptr);
  sink_->EndSave(AERROR::FAILED, "/V/a", "Work/a", nullptr, nullptr);
  sink_->Unlock("/a", nullptr);
  sink_->Error(static_cast<FS_EVENT>(99), AERROR::FAILED, "/V/a", "Work/a", nullptr);
  sink_->InsufficientQuota(nullptr, 10, 11);
  EXPECT_THAT(sent_, ElementsAre(Not(HasSubstr(R"("op")")), HasSubstr(R"("free_space":0,)")));
}

}  // namespace
