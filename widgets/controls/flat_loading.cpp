#include "widgets/controls/flat_loading.h"

#include <QApplication>
#include <QGraphicsSvgItem>
#include <QStyle>
#include <QSvgRenderer>
#include <QTimer>
#include <cstdint>

struct FlatLoadingData : OVUIData {
  using OVUIData::OVUIData;

  uint64_t users = 0;
  QGraphicsSvgItem* spinner = nullptr;  // The scene's.
  QTimer frames;  // The renderer's own timer would also run while nobody sees the spinner.
};

FlatLoading::FlatLoading(QWidget* parent)
    : QGraphicsView(parent), data_(new FlatLoadingData(this)) {
  d().frames.setInterval(1000 / 30);
  connect(&d().frames, &QTimer::timeout, data_, [this] { d().spinner->update(); });
  Initialize();
}

FlatLoadingData& FlatLoading::d() const { return RecordOf<FlatLoadingData>(data_); }

void FlatLoading::Initialize() {
  delete scene();
  setScene(new QGraphicsScene(this));
  setWindowFlag(Qt::FramelessWindowHint);
  setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
  setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
  setBackgroundBrush(QApplication::style()->standardPalette().window());

  d().spinner = new QGraphicsSvgItem;
  auto* renderer = new QSvgRenderer(d().spinner);
  renderer->setFramesPerSecond(0);
  renderer->load(QString(":/ovui/ovloading.svg"));
  d().spinner->setSharedRenderer(renderer);
  scene()->addItem(d().spinner);
  Fit();
  hide();
}

void FlatLoading::Fit() {
  fitInView(QRectF(QPointF(), size()), Qt::KeepAspectRatio);
  centerOn(d().spinner);
}

void FlatLoading::MakeTransparent() {
  setBackgroundBrush(QBrush(Qt::transparent, Qt::SolidPattern));
  setAttribute(Qt::WA_TransparentForMouseEvents);
  setStyleSheet("background: transparent");
}

void FlatLoading::Ref() {
  ++d().users;
  show();
}

void FlatLoading::Rel() {
  if (d().users > 0 && --d().users == 0) hide();
}

void FlatLoading::resizeEvent(QResizeEvent*) { Fit(); }

void FlatLoading::showEvent(QShowEvent* event) {
  d().frames.start();
  QGraphicsView::showEvent(event);
}

void FlatLoading::hideEvent(QHideEvent* event) {
  d().frames.stop();
  QGraphicsView::hideEvent(event);
}
