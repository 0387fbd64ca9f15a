#include "widgets/ovui_data.h"

OVUIData::OVUIData(QObject* parent) : QObject(parent) {}
OVUIData::~OVUIData() = default;
