#include "ui/state/list_model.h"

#include <gtest/gtest.h>

#include <random>

#include "ui/state/tests/loop.h"

struct TestRow {
  QString key;
  int value = 0;
  bool operator==(const TestRow&) const = default;
  bool isHeading() const { return key.endsWith('0'); }
};
Q_DECLARE_METATYPE(TestRow)

namespace ui {
namespace {

// Knows the list only from the model's signals, as a view does.
struct Mirror {
  explicit Mirror(ListModel<TestRow>& model) {
    const auto at = [&model](int i) { return model.index(i).data(Qt::UserRole).value<TestRow>(); };
    using Model = QAbstractItemModel;
    QObject::connect(&model, &Model::rowsInserted, [=, this](QModelIndex, int first, int last) {
      for (int i = first; i <= last; ++i) rows.insert(rows.begin() + i, at(i));
      ++steps;
    });
    QObject::connect(&model, &Model::rowsRemoved, [this](QModelIndex, int first, int last) {
      rows.erase(rows.begin() + first, rows.begin() + last + 1);
      ++steps;
    });
    QObject::connect(&model, &Model::rowsMoved,
                     [this](QModelIndex, int from, int, QModelIndex, int before) {
                       moved += rows[from].key;
                       rows.insert(rows.begin() + before, TestRow(rows[from]));
                       rows.erase(rows.begin() + from + (before <= from));
                       ++steps;
                     });
    QObject::connect(&model, &Model::dataChanged, [=, this](QModelIndex first, QModelIndex last) {
      for (int i = first.row(); i <= last.row(); ++i) rows[i] = at(i);
      ++steps;
    });
  }

  std::vector<TestRow> rows;
  QString moved;
  int steps = 0;
};

std::vector<TestRow> rowsOf(const QString& keys) {
  std::vector<TestRow> rows;
  for (const QChar key : keys) rows.push_back({key.toLower(), key.isUpper()});
  return rows;
}

TEST(ListModel, TakesTheFewestSteps) {
  const std::pair<const char*, int> cases[] = {{"abcdef", 0}, {"bcdefa", 1}, {"fabcde", 1},
                                               {"abef", 1},   {"abCDef", 1}, {"axyzbcdef", 1},
                                               {"Fxabc", 4},  {"", 1}};
  for (const auto& [keys, steps] : cases) {
    ListModel<TestRow> model;
    Mirror mirror(model);
    model.setRows(rowsOf("abcdef"));
    mirror.steps = 0;
    model.setRows(rowsOf(keys));
    EXPECT_EQ(mirror.rows, rowsOf(keys)) << keys;
    EXPECT_EQ(mirror.steps, steps) << keys;
  }
}

// Else a view that shows the heading would follow the rows.
TEST(ListModel, AHeadingStaysWhileManyRowsPassIt) {
  ListModel<TestRow> model;
  const Mirror mirror(model);
  model.setRows(rowsOf("a0bcd"));
  QString landmark;
  QObject::connect(&model, &KeyedListModel::rowsAboutToChange,
                   [&] { landmark = model.landmarkAmong(0, 4); });
  model.setRows(rowsOf("abc0d"));
  EXPECT_EQ(mirror.rows, rowsOf("abc0d"));
  EXPECT_EQ(mirror.moved, "bc");
  EXPECT_EQ(landmark, "0");
}

TEST(ListModel, AViewFollowsAnyChangeAlsoWithKeysTwice) {
  ListModel<TestRow> model;
  const Mirror mirror(model);
  std::mt19937 random(1);
  for (int round = 0; round < 500; ++round) {
    const unsigned range = round % 50 < 48 ? 20 : 3000;
    std::vector<TestRow> rows(random() % range);
    for (TestRow& row : rows) row = {QString::number(random() % range), int(random() % 2)};
    model.setRows(rows);
    ASSERT_EQ(mirror.rows, rows) << round;
    ASSERT_EQ(model.rows(), rows) << round;
  }
}

}  // namespace
}  // namespace ui
