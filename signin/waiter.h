// The page that a sign-in shows while the user is busy in the browser.
#pragma once

#include <QDialogButtonBox>
#include <QNetworkProxy>
#include <QPointer>
#include <memory>
#include <mutex>

#include "common/ref_object.h"
#include "common/stop_signal.h"
#include "widgets/pages/flat_base_content.h"

struct IBrowser_V3 : IRefObject {
  virtual void SetParam(const char* name, const char* value) = 0;
  virtual void OpenURL(const char* address) = 0;
  virtual void WaitBrowser(bool (*done)(void*), void* data) = 0;
  virtual void OpenURLOnShell(const char* address) = 0;
  virtual void ClearCookies() = 0;
  virtual void ClearCache() = 0;
  virtual void Show() = 0;
  virtual void Close() = 0;
  virtual void SetButtons(QDialogButtonBox::StandardButtons buttons) = 0;
  virtual void SetProxy(QNetworkProxy proxy) = 0;

 protected:
  ~IBrowser_V3() = default;
};

class Waiter;

// What a sign-in's thread holds of the page, which may go at any moment. Any thread.
class BrowserWait : public std::enable_shared_from_this<BrowserWait> {
 public:
  explicit BrowserWait(Waiter* page);

  // Opens the default browser, unless the page is closed first.
  void OpenOnShell(const std::string& address);
  // Returns when the page is closed, or when `done` answers true; then the page leaves the screen.
  void Wait(bool (*done)(void*), void* data);
  void Leave();         // The page goes back.
  void Reject();        // Closes the page and emits rejected() on it.
  void DeleteOrphan();  // A page without a parent has no other owner.

 private:
  friend class Waiter;

  const QPointer<Waiter> page_;
  StopSignal closed_;
  std::mutex waiting_;  // Held by a running wait.
};

// Its Qt parent owns it. It closes with its window, on rejected() and when it is destroyed, which
// waits for a running WaitBrowser to return.
class Waiter : public FlatBaseContent, public IBrowser_V3 {
  Q_OBJECT

 public:
  explicit Waiter(QWidget* parent);
  ~Waiter() override;

  std::shared_ptr<BrowserWait> wait() const;

  void SetParam(const char* name, const char* value) override;  // Knows "title".
  // Comes on screen if the parent is a page; the address plays no part.
  void OpenURL(const char* address) override;
  void WaitBrowser(bool (*done)(void*), void* data) override;
  void OpenURLOnShell(const char* address) override;

  // The system's browser does the work, so these have none.
  void Release() override {}
  void ClearCookies() override {}
  void ClearCache() override {}
  void Show() override {}
  void Close() override {}
  void SetButtons(QDialogButtonBox::StandardButtons) override {}
  void SetProxy(QNetworkProxy) override {}

 protected:
  void closeEvent(QCloseEvent* event) override;

 private:
  OVUIData* const data_;
};
