/*
 * Reads schema files line by line into the model. parse() opens a unit for the file and gives each
 * line to a Parser, which goes by the margin: a line there starts a type, an indented one belongs
 * to the type before it. Small functions then read the words in order and set the fields they
 * stand for; types are mentioned by written name, with a null pointer. What can't be read throws a
 * SyntaxError, which parse() records before it goes on with the next line.
 */
#include "generator/parse.h"

#include <algorithm>
#include <charconv>
#include <utility>

#include "generator/Line.h"

namespace schema {

namespace {

TypeName typeName(Line& line) {
  // Taken first, because take() moves the line on.
  Position position = line.position();
  return {line.take("a type"), std::move(position), nullptr};
}

// What can stand behind an attribute's name.

template <Kind kind>
void plain(Line& line, Attribute& attribute) {
  attribute.kind = kind;
  attribute.type = typeName(line);
}

void value(Line& line, Attribute& attribute) { attribute.value = line.take("a value"); }

void scalar(Line& line, Attribute& attribute) {
  attribute.isCounter = line.accept("counter");
  plain<Kind::scalar>(line, attribute);
  if (line.accept("=")) value(line, attribute);
}

void constant(Line& line, Attribute& attribute) {
  plain<Kind::constant>(line, attribute);
  line.expect("=");
  value(line, attribute);
}

void function(Line& line, Attribute& attribute) {
  attribute.kind = Kind::function;
  line.expect("(");
  while (!line.accept(")")) {
    if (!attribute.arguments.empty()) line.expect(",");
    std::string name = line.take("the name of an argument");
    attribute.arguments.push_back({std::move(name), typeName(line)});
  }
  if (line.accept("->")) attribute.type = typeName(line);
}

/// Members that hold their own key.
template <Kind kind>
void keyed(Line& line, Attribute& attribute) {
  plain<kind>(line, attribute);
  line.expect("by");
  attribute.keyField = line.take("the field that holds the key");
}

void directory(Line& line, Attribute& attribute) {
  attribute.isDirectory = true;
  keyed<Kind::childMap>(line, attribute);
}

void set(Line& line, Attribute& attribute) {
  attribute.kind = Kind::valueMap;
  attribute.key = typeName(line);
  // A set is stored as a map to bool. The position is the key's, since the schema has no word of
  // its own for this type.
  attribute.type = {"bool", attribute.key.position, nullptr};
}

void map(Line& line, Attribute& attribute) {
  // Both forms start with a type, and the word behind it decides. Looking ahead on a copy leaves
  // the line itself at that type, where the chosen form starts to read.
  Line ahead = line;
  ahead.take("a type");
  if (ahead.accept("by")) return keyed<Kind::elementMap>(line, attribute);
  if (!ahead.accept("->")) ahead.fail("expected '->' or 'by'");
  attribute.key = typeName(line);
  line.expect("->");
  if (line.accept("reference")) return plain<Kind::referenceMap>(line, attribute);
  attribute.isCounter = line.accept("counter");
  plain<Kind::valueMap>(line, attribute);
}

void ordered(Line& line, Attribute& attribute) {
  // Keeps the place behind the word ordered, where the error below points although the line has
  // moved on.
  const Line behind = line;
  if (line.accept("set")) {
    set(line, attribute);
  } else {
    line.expect("map");
    map(line, attribute);
  }
  // set() makes a value map, too, so ordered sets pass; maps by a field and maps to references
  // don't.
  if (attribute.kind != Kind::valueMap) behind.fail("only a map of plain values can be ordered");
  attribute.kind = Kind::orderedMap;
}

constexpr std::pair<std::string_view, void (*)(Line&, Attribute&)> descriptions[] = {
    {"map", map},
    {"set", set},
    {"ordered", ordered},
    {"child", plain<Kind::singleChild>},
    {"children", keyed<Kind::childMap>},
    {"directory", directory},
    {"reference", plain<Kind::reference>},
    {"pointer", plain<Kind::pointer>},
    {"table", keyed<Kind::table>},
    {"constant", constant},
    {"derived", plain<Kind::derived>},
    {"function", function},
};

// The words before the description are optional but have this fixed order. A key is an argument of
// the constructor as well. If no word of the table follows, the rest is read as a scalar.
void describe(Line& line, Attribute& attribute) {
  attribute.isSettable = line.accept("settable");
  attribute.isKey = line.accept("key");
  attribute.isArgument = attribute.isKey || line.accept("argument");
  attribute.isVirtual = line.accept("virtual");
  for (const auto& [word, description] : descriptions)
    if (line.accept(word)) return description(line, attribute);
  scalar(line, attribute);
}

// What can stand behind a type's name.

std::uint64_t number(std::string_view digits, const Position& where) {
  std::uint64_t result = 0;
  const char* end = digits.data() + digits.size();
  const auto [stop, error] = std::from_chars(digits.data(), end, result);
  // The whole word must be digits: a sign, a rest or an overflow is an error.
  if (digits.empty() || stop != end || error != std::errc())
    throw SyntaxError{where, "'" + std::string(digits) + "' is no number"};
  return result;
}

void valueWord(Line& line, Type& type) {
  if (line.accept("ordered")) {
    type.isOrdered = true;
    type.isOrderedByHand = line.accept("by");
    if (type.isOrderedByHand) line.expect("hand");
  } else if (line.accept("packed")) {
    const Position where = line.position();
    type.packedSize = static_cast<int>(number(line.take("the number of bytes"), where));
  } else if (line.accept("bare")) {
    type.isBare = true;
  } else {
    // words() calls this only while something is left, so expectEnd() fails here, and an unknown
    // word is refused.
    line.expectEnd();
  }
}

// Reads one word, or two if the first is without: the last two branches run only when that has
// been accepted.
void entityWord(Line& line, Type& type) {
  if (line.accept("placeable")) {
    type.isPlaceable = true;
  } else if (line.accept("virtual")) {
    type.hasVirtualMutators = true;
  } else if (!line.accept("without")) {
    line.expectEnd();
  } else if (line.accept("key")) {
    type.isKeyless = true;
  } else {
    line.expect("factory");
    type.hasFactory = false;
  }
}

/// How a schema writes values of an imported type: `ipAddress`, `ethAddress` or, for a number, its
/// bounds.
void literal(Line& line, Type& type) {
  const Position where = line.position();
  const std::string form = line.take("how its values are written");
  const std::size_t dots = form.find("..");
  if (form == "ipAddress") {
    type.literal = Literal::ipAddress;
  } else if (form == "ethAddress") {
    type.literal = Literal::ethAddress;
  } else if (dots != form.npos) {
    type.literal = Literal::number;
    // For 1..4094, dots is 1, so the bounds are the text before it, 1, and the text from index 3,
    // 4094. A missing bound fails in number().
    type.least = number(std::string_view(form).substr(0, dots), where);
    type.greatest = number(std::string_view(form).substr(dots + 2), where);
  } else {
    throw SyntaxError{where, "'" + form + "' has no meaning here"};
  }
}

void importWord(Line& line, Type& type) {
  if (line.accept("small"))
    type.isPassedByValue = true;
  else if (line.accept("key"))
    type.canBeKey = type.isOrdered = true;
  else
    literal(line, type);
}

void base(Line& line, Type& type) {
  type.base = typeName(line);
  if (!line.accept("(")) return;
  do {
    type.nullArguments.push_back(line.take("an argument"));
    line.expect("=");
    line.expect("null");
  } while (line.accept(","));
  line.expect(")");
}

void category(Line& line, Type& type) {
  // The word base means an entity, too, and makes its mutators virtual without a further word.
  type.isBase = type.hasVirtualMutators = line.accept("base");
  if (type.isBase || line.accept("entity"))
    type.category = Type::Category::entity;
  else if (line.accept("enum"))
    type.category = Type::Category::enumeration;
  else if (!line.accept("value"))
    line.fail("expected 'entity', 'base', 'value', 'enum' or 'import'");
  if (type.category == Type::Category::enumeration) {
    type.literal = Literal::enumerator;
    type.isPassedByValue = type.isOrdered = true;
  }
}

void words(Line& line, Type& type) {
  const bool isEntity = type.category == Type::Category::entity;
  if (isEntity && line.accept(":")) base(line, type);
  while (!line.atEnd()) {
    // Comes before the category, so an imported entity takes the words of imports, though it can
    // name a base.
    if (type.isImported)
      importWord(line, type);
    else if (isEntity)
      entityWord(line, type);
    else if (type.category == Type::Category::value)
      valueWord(line, type);
    else
      line.expectEnd();
  }
}

// Keeps what must last from one line to the next within a single file, so each file needs its own
// Parser. type_ points into the schema's deque, which doesn't move its elements when more are
// added at the end.
class Parser {
 public:
  Parser(const std::string& file, Schema& schema) : file_(file), schema_(schema) {}

  void line(int number, std::string_view text);

 private:
  void head(Line& line);
  void enumerators(Line& line);
  void attribute(Line& line);

  const std::string& file_;
  Schema& schema_;
  // Tells two reasons for a null type_ apart: before the first head an indented line is an error,
  // while behind an unreadable head it is skipped, so that one mistake gives one error.
  bool hasHead_ = false;
  Type* type_ = nullptr;  // whose attributes follow; null behind a head that can't be read
  std::string comment_;   // the lines above, which belong to what comes next
};

void Parser::line(int number, std::string_view text) {
  Line line(file_, number, text);
  if (line.isBlank()) {
    comment_.clear();  // it belongs to nothing
  } else if (line.atEnd()) {
    // A line at its end that isn't blank holds only a comment, which is gathered for the next type
    // or attribute.
    comment_ += (comment_.empty() ? "" : "\n") + line.comment();
  } else if (!line.isIndented()) {
    head(line);
  } else if (type_ && type_->category == Type::Category::enumeration) {
    enumerators(line);
  } else if (type_) {
    attribute(line);
  } else if (!hasHead_) {
    line.fail("a type comes first, at the margin");
  }
}

void Parser::head(Line& line) {
  hasHead_ = true;
  // Reset first: if anything up to the name fails, the lines that follow mustn't go to the
  // previous type.
  type_ = nullptr;
  Type type;
  type.comment = std::exchange(comment_, {});
  type.isImported = line.accept("import");
  category(line, type);
  type.position = line.position();
  type.name = line.take("a name");
  // The type is stored before the rest of its head is read, so after an error there its attributes
  // are still read.
  type_ = &schema_.types.emplace_back(std::move(type));
  if (!type_->isImported) schema_.units.back().types.push_back(type_);
  words(line, *type_);
}

void Parser::enumerators(Line& line) {
  // Enumerators take no comment; without this, the lines above would pass on to the next type.
  comment_.clear();
  while (!line.atEnd()) {
    Attribute enumerator;
    enumerator.kind = Kind::enumerator;
    enumerator.position = line.position();
    enumerator.name = line.take("an enumerator");
    type_->attributes.push_back(std::move(enumerator));
  }
}

void Parser::attribute(Line& line) {
  Attribute attribute;
  attribute.position = line.position();
  attribute.name = line.take("a name");
  attribute.comment = std::exchange(comment_, {});
  if (!line.comment().empty())
    attribute.comment += (attribute.comment.empty() ? "" : "\n") + line.comment();
  // If the rest can't be read, the name alone still keeps the numbers of those that follow.
  Attribute& kept = type_->attributes.emplace_back(attribute);
  // Works on the local copy, while kept has only the name, position and comment until the line is
  // read to its end. Nothing may be added to the attributes in between, or the reference could
  // dangle.
  describe(line, attribute);
  line.expectEnd();
  kept = std::move(attribute);
}

}  // namespace

void parse(const std::string& file, std::string_view text, Schema& schema, Errors& errors) {
  const std::size_t slash = file.rfind('/');
  // Must happen before the first line is read, because head() adds to the last unit. The unit's
  // name is the file's without its folders.
  schema.units.push_back({slash == file.npos ? file : file.substr(slash + 1), {}});
  Parser parser(file, schema);
  for (int number = 1; !text.empty(); ++number) {
    const std::size_t end = std::min(text.find('\n'), text.size());
    try {
      parser.line(number, text.substr(0, end));
    } catch (const SyntaxError& error) {
      errors.add(error.where, error.what);
    }
    text.remove_prefix(std::min(end + 1, text.size()));
  }
  // A file that declares only imported types leaves no unit behind.
  if (schema.units.back().types.empty()) schema.units.pop_back();
}

}  // namespace schema
