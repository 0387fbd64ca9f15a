#pragma once

#include <QGraphicsView>

#include "widgets/ovui_data.h"

struct FlatLoadingData;

// A busy spinner that counts its users and is visible while it has any. GUI thread only.
class TS_VISIBLE FlatLoading : public QGraphicsView {
  Q_OBJECT

 public:
  explicit FlatLoading(QWidget* parent = nullptr);

  void Initialize();       // Builds the spinner anew and hides it, whatever the count.
  void MakeTransparent();  // For a spinner that lies over other content; clicks pass through it.

 public slots:
  virtual void Ref();
  virtual void Rel();  // Without a user it does nothing.

 protected:
  void resizeEvent(QResizeEvent* event) override;
  void showEvent(QShowEvent* event) override;
  void hideEvent(QHideEvent* event) override;

 private:
  FlatLoadingData& d() const;
  void Fit();

  OVUIData* const data_;
};
