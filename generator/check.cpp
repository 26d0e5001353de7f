/*
 * Resolves and completes the whole schema before checking any type, since the checks read what
 * completion fills in, and skips imported types.
 */
#include "generator/check.h"

#include "generator/steps.h"

namespace schema {

void check(Schema& schema, Errors& errors) {
  resolve(schema, errors);
  complete(schema);
  for (const Type& type : schema.types) {
    if (type.isImported) continue;
    checkNames(type, errors);
    checkType(type, errors);
    for (const Attribute& attribute : type.attributes) checkAttribute(type, attribute, errors);
  }
}

}  // namespace schema
