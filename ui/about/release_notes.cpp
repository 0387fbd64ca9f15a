#include "ui/about/release_notes.h"

#include <libxml/HTMLparser.h>

#include <QRegularExpression>
#include <memory>

#include "ui/log/ts_log.h"

namespace ui {
namespace {

using Elements = std::vector<xmlNode*>;

QString take(xmlChar* text) {
  const QString copy = QString::fromUtf8(reinterpret_cast<const char*>(text));
  xmlFree(text);
  return copy.simplified();
}

QString textOf(xmlNode* element) { return element ? take(xmlNodeGetContent(element)) : QString(); }

bool is(const xmlNode* element, const char* tag) {
  return xmlStrEqual(element->name, BAD_CAST tag);
}

bool hasClass(xmlNode* element, const char* name) {
  return element && take(xmlGetProp(element, BAD_CAST "class")).split(' ').contains(name);
}

Elements childrenOf(xmlNode* parent) {
  Elements children;
  for (xmlNode* child = xmlFirstElementChild(parent); child; child = xmlNextElementSibling(child)) {
    children.push_back(child);
  }
  return children;
}

// In document order, and without recursion: the page says how deep it goes.
Elements allWithClass(xmlNode* root, const char* name) {
  Elements found, waiting = {root};
  while (!waiting.empty()) {
    xmlNode* const element = waiting.back();
    waiting.pop_back();
    if (element != root && hasClass(element, name)) found.push_back(element);
    const Elements children = childrenOf(element);
    waiting.insert(waiting.end(), children.rbegin(), children.rend());
  }
  return found;
}

xmlNode* firstWithClass(xmlNode* root, const char* name) {
  const Elements all = allWithClass(root, name);
  return all.empty() ? nullptr : all.front();
}

xmlNode* bodyOf(xmlNode* header) {
  for (xmlNode* next = xmlNextElementSibling(header); next; next = xmlNextElementSibling(next)) {
    if (hasClass(next, "version_header")) break;
    if (hasClass(next, "col-sm-12")) return next;
  }
  return nullptr;
}

ReleaseNoteKind kindOf(xmlNode* heading) {
  xmlNode* const label = firstWithClass(heading, "label");
  if (hasClass(label, "label-success")) return ReleaseNoteKind::added;
  if (hasClass(label, "label-info")) return ReleaseNoteKind::improved;
  return hasClass(label, "label-danger") ? ReleaseNoteKind::fixed : ReleaseNoteKind::etc;
}

void readBody(xmlNode* body, ReleaseNote& note) {
  ReleaseNoteKind kind = ReleaseNoteKind::etc;
  for (xmlNode* element : childrenOf(body)) {
    if (is(element, "p") && !note.summary && !textOf(element).isEmpty()) {
      note.summary = textOf(element);
    } else if (is(element, "h4")) {
      kind = kindOf(element);
    } else if (is(element, "ul")) {
      QStringList items;
      for (xmlNode* item : childrenOf(element)) {
        if (is(item, "li")) items << textOf(item);
      }
      items.removeAll("");
      if (!items.isEmpty()) note.sections.emplace_back(kind, items);
      kind = ReleaseNoteKind::etc;
    }
  }
}

ReleaseNote noteOf(xmlNode* header) {
  ReleaseNote note;
  note.version = textOf(firstWithClass(header, "version"));
  note.build = textOf(firstWithClass(header, "build_number"));
  if (note.build.startsWith('(') && note.build.endsWith(')')) {
    note.build = note.build.mid(1).chopped(1).trimmed();
  }
  note.beta = note.build.toUpper().contains("BETA");
  note.releasedAt = textOf(firstWithClass(header, "released_at"));
  if (xmlNode* const body = bodyOf(header)) readBody(body, note);
  return note;
}

}  // namespace

QString ReleaseNote::buildText() const {
  const QRegularExpression marker(R"(,\s*BETA\s*$)", QRegularExpression::CaseInsensitiveOption);
  return beta ? QString(build).remove(marker).trimmed() : build;
}

QString ReleaseNote::toString() const {
  return "ReleaseNote(" + version + ", sections: " + QString::number(sections.size()) + ")";
}

ReleaseNotes parseReleaseNotes(const QString& html) {
  const QByteArray bytes = html.trimmed().toUtf8();
  if (bytes.isEmpty()) return {};
  const std::unique_ptr<xmlDoc, decltype(&xmlFreeDoc)> page(
      htmlReadMemory(bytes.data(), bytes.size(), nullptr, "UTF-8",
                     HTML_PARSE_RECOVER | HTML_PARSE_NOERROR | HTML_PARSE_NOWARNING |
                         HTML_PARSE_NONET | HTML_PARSE_IGNORE_ENC),
      xmlFreeDoc);
  if (!page) {
    TsLog::w("ui", "릴리즈 노트 HTML 을 파싱하지 못했다", "no document");
    return {};
  }
  ReleaseNotes notes;
  for (xmlNode* header : allWithClass(reinterpret_cast<xmlNode*>(page.get()), "version_header")) {
    if (ReleaseNote note = noteOf(header); !note.version.isEmpty())
      notes.push_back(std::move(note));
  }
  return notes;
}

}  // namespace ui
