// A record that the agent keeps and the user edits. An edit shows at once and is written a little
// later, one write at a time; a write that fails puts the stored values back. Event loop only.
#pragma once

#include <QPointer>

#include "ui/log/ts_log.h"
#include "ui/state/async_value.h"
#include "ui/state/clock.h"
#include "ui/state/state_holder.h"

namespace ui {

template <class Record>
struct EditedRecord {
  QString toString() const {
    return QString("%1(settings: %2, saveError: %3)")
        .arg(QString(Record::kStateName), settings.toString(),
             saveError ? errorText(saveError) : "null");
  }

  Record settings;
  std::exception_ptr saveError;  // Of the last write.
};

template <class Record>
class StoredRecord : public StateHolder<AsyncValue<EditedRecord<Record>>> {
 public:
  using Change = std::function<void(Record&)>;

  // What the screen shows, edits included; nothing until a read has succeeded.
  std::optional<Record> settings() const {
    const auto& value = this->state().value;
    return value ? std::optional(value->settings) : std::nullopt;
  }

  // The same once no read is under way. Throws the read's error when there is nothing.
  Task<Record> loaded() {
    if (!this->state().loading && !settings()) std::rethrow_exception(this->state().error);
    if (settings()) co_return *settings();
    co_return co_await read_.wait();
  }

  // Ignored while nothing is loaded.
  void edit(const Change& change) {
    if (show(change)) debounce_ = clock_.after(pause_, [this] { spawn(flush()); });
  }

  // Writes what is waiting, if anything, and ends when no write is under way. Never throws.
  Task<> flushNow() {
    debounce_.cancel();
    if (dirty_) spawn(flush());
    return writing_ ? writing_->wait() : readyTask();
  }

  // The old values stay on the screen meanwhile, and after a failure. Never throws.
  Task<> reload() { return this->state().loading ? readyTask() : load(true); }

 protected:
  using State = AsyncValue<EditedRecord<Record>>;

  struct LogLines {
    const char* saveFailed;
    const char* reloadFailed;
  };

  StoredRecord(Clock& clock, Duration pause, LogLines lines)
      : clock_(clock), pause_(pause), lines_(lines) {}

  virtual Task<Record> readRecord() = 0;
  virtual Task<> writeRecord(Record record) = 0;
  // After a write: each record may be brought to what the agent has made of it.
  virtual void recordWritten(const Record& before, Record& written, Record& shown) = 0;
  // After a no, the edits wait for the next flush().
  virtual bool mayWrite() { return true; }
  virtual void readFailed() {}

  // An edit that sets no timer. Whether it was taken.
  bool show(const Change& change) {
    if (!last_saved_) return false;
    EditedRecord<Record> next = *this->state().value;
    change(next.settings);
    dirty_ = true;
    ++edits_;
    this->setState(State::data(next));
    return true;
  }

  bool heldBack() const { return dirty_ && !debounce_.active(); }

  Task<> load(bool again) {
    const QPointer alive(this);
    const Completer<Record> read = read_ = Completer<Record>();
    // An answer that may be older than an edit must not undo that.
    const int edits = dirty_ || writing_ ? -1 : edits_;
    this->setState(tsRefreshing(this->state()));
    try {
      const Record record = co_await readRecord();
      if (!alive) co_return;
      if (edits == edits_) last_saved_ = record;
      this->setState(State::data(edits == edits_ ? EditedRecord<Record>{record, nullptr}
                                                 : *this->state().value));
      read.complete(record);
    } catch (...) {
      if (!alive) co_return;
      if (again) TsLog::w("app", lines_.reloadFailed, std::current_exception());
      read.fail(std::current_exception());
      this->setState(State::failure(std::current_exception(), this->state().value));
      readFailed();
    }
  }

  Task<> flush() {
    if (writing_) save_again_ = true;
    if (writing_) co_return;
    const QPointer alive(this);
    const Completer<> ended = writing_.emplace();
    for (save_again_ = true; alive && std::exchange(save_again_, false) && dirty_ && mayWrite();) {
      co_await writeShown();
    }
    if (alive) writing_.reset();
    ended.complete();
  }

 private:
  Task<> writeShown() {
    const QPointer alive(this);
    Record written = *settings();
    dirty_ = false;
    try {
      co_await writeRecord(written);
    } catch (...) {
      TsLog::w("ipc", lines_.saveFailed, std::current_exception());
      if (!alive) co_return;
      dirty_ = false;
      debounce_.cancel();
      co_return this->setState(State::data({*last_saved_, std::current_exception()}));
    }
    if (!alive) co_return;
    Record shown = *settings();
    recordWritten(*last_saved_, written, shown);
    last_saved_ = written;
    this->setState(State::data({shown, nullptr}));
  }

  Clock& clock_;
  const Duration pause_;
  const LogLines lines_;
  std::optional<Record> last_saved_;
  Completer<Record> read_;
  Timer debounce_;
  bool dirty_ = false;  // The screen shows what no write has taken yet.
  int edits_ = 0;
  std::optional<Completer<>> writing_;
  bool save_again_ = false;
};

}  // namespace ui
