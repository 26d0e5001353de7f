#pragma once

#include <gtest/gtest.h>

#include <map>
#include <sstream>
#include <string>
#include <utility>

#include "Kiv/Builtin.h"

/// Objects that commands can mention.
using Named = std::map<std::string, Kiv::Ptr<const Kiv::GenericIf>>;

/// What a tool would read from the word: a named object, a truth value, a number, or a text.
inline Kiv::Ptr<const Kiv::GenericIf> argumentOf(const std::string& word, const Named& named) {
  if (const auto found = named.find(word); found != named.end()) return found->second;
  if (word == "True" || word == "False") return Kiv::genericIf(word == "True");
  const bool isNumber = word.find_first_not_of("0123456789") == std::string::npos;
  return isNumber ? Kiv::genericIf(std::stoul(word)) : Kiv::genericIf(word.c_str());
}

/// The type and text of what an operation answers, or its error's text.
template <class Operation>
std::string answerOf(const Operation& operation) {
  try {
    const Kiv::Ptr<const Kiv::GenericIf> answer = operation();
    if (!answer) return "None";
    return std::string(answer->type().name) + ' ' + answer->strRep().characters();
  } catch (const Kiv::Exception& error) {
    return error.what();
  }
}

/// Does commands like "set vniOfVlan 10 5000" on one object, and compares the answers.
inline void expectAnswers(const Kiv::Ptr<const Kiv::GenericIf>& object,
                          std::initializer_list<std::pair<const char*, const char*>> lines,
                          const Named& named = {}) {
  using Op = Kiv::GenericAttributeOp;
  static const std::map<std::string, Op::Code> codes = {
      {"get", Op::get},     {"set", Op::set},           {"delete", Op::del},
      {"count", Op::count}, {"contains", Op::contains}, {"call", Op::call}};
  for (const auto& [command, answer] : lines) {
    std::istringstream words(command);
    std::string code, attribute, word;
    words >> code >> attribute;
    Kiv::GenericArguments arguments;
    while (words >> word) arguments.push_back(argumentOf(word, named));
    EXPECT_EQ(answerOf([&] { return object->attributeOp(codes.at(code), attribute, arguments); }),
              answer)
        << command;
  }
}
