#include "generator/emit/layout.h"

#include "generator/emit/text.h"

namespace schema {

namespace {

constexpr std::size_t width = 100;

class Layout {
 public:
  void add(std::string_view line) {
    const std::size_t start = line.find_first_not_of(' ');
    if (start == line.npos) {
      isBlankDue_ = true;
      return;
    }
    const std::string_view content = line.substr(start);
    const bool closes = content.starts_with('}') && content.find("  // namespace") == content.npos;
    if (closes && last_.ends_with('{')) {
      text_.pop_back();
      text_.append(content) += '\n';
    } else {
      if (isBlankDue_ && !closes && !opens()) text_ += '\n';
      addBroken(std::string(start, ' '), content, std::string(start + 4, ' '));
    }
    last_ = content;
    isBlankDue_ = false;
  }

  std::string text() { return std::move(text_); }

 private:
  /// Whether the last line opens a block, other than a namespace.
  bool opens() const {
    return last_.empty() || last_.ends_with(':') ||
           (last_.ends_with('{') && !last_.starts_with("namespace"));
  }

  void addLine(const std::string& margin, std::string_view content) {
    text_.append(margin).append(content) += '\n';
  }

  /// `further` is the margin of the lines that go on with this one.
  void addBroken(const std::string& margin, std::string_view content, const std::string& further) {
    const std::size_t room = width - margin.size();
    const std::size_t initialisers = content.find(") : ");
    const std::size_t body = content.find(" { ");
    const std::size_t end = content.rfind(" }");
    const std::size_t at = breakIn(content, room);
    if (content.size() <= room || at == content.npos || content.starts_with("//")) {
      addLine(margin, content);
    } else if (content.starts_with("for (")) {
      const std::size_t statement = content.rfind(") ") + 2;
      addLine(margin, content.substr(0, statement - 1));
      addLine(margin + "  ", content.substr(statement));
    } else if (initialisers != content.npos) {
      addBroken(margin, content.substr(0, initialisers + 1), further);
      addBroken(further, content.substr(initialisers + 2), further);
    } else if (body != content.npos && end != content.npos && body < end) {
      addBroken(margin, content.substr(0, body + 2), further);
      addBroken(margin + "  ", content.substr(body + 3, end - body - 3), margin + "      ");
      addLine(margin, content.substr(end + 1));
    } else {
      addLine(margin, content.substr(0, at + 1));
      const std::string_view rest = content.substr(at + 1);
      addBroken(further, rest.substr(rest.find_first_not_of(' ')), further);
    }
  }

  /// The last character of the first part: behind a '=' if all the rest fits on the next line.
  static std::size_t breakIn(std::string_view content, std::size_t room) {
    const std::size_t equals = content.find(" = ");
    if (equals < room && content.size() - equals < room) return equals + 1;
    const std::size_t comma = content.rfind(", ", room - 2);
    return comma == content.npos ? content.find_last_of("(<", room - 2) : comma;
  }

  std::string text_;
  std::string_view last_;
  bool isBlankDue_ = false;
};

}  // namespace

std::string laidOut(std::string_view code) {
  Layout layout;
  eachLine(code, [&](std::string_view line) { layout.add(line); });
  return layout.text();
}

}  // namespace schema
