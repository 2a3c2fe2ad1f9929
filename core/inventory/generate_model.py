#!/usr/bin/python3
"""Writes the inventory classes from the model tables.

    generate_model.py OUTPUT_FOLDER clients.model mobile.model ...

Each class gets a header of its own, each table one source file. A table has four kinds of rows; a
"#" in the first column begins a comment:

    class ZTIApplication ZTIBaseClass identity=name,vendor
        class, base class, and the keys that make up its unique hash
    field size int64 has
        JSON key, kind, and whether there is a presence test ("has" or "-"); kind "object" and "list"
        name the class of their elements
      value 12 WindowsARM64 Windows ARM64
        for the enum field above: code (a text in quotes), enumerator, display text

Every field gives a getter, a setter, a metadata accessor and, where asked for, a presence test.
"""

import os
import re
import sys

# kind: the type that getters return, and how setters take it
KINDS = {
    "string": ("QString", "const QString&"),
    "bool": ("bool", "bool"),
    "int64": ("qint64", "qint64"),
    "double": ("double", "double"),
    "datetime": ("QDateTime", "const QDateTime&"),
    "date": ("QDate", "QDate"),
    "map": ("QVariantMap", "const QVariantMap&"),
    "array": ("QVariantList", "const QVariantList&"),
}
ROOT = "ZTIBaseClass"
ROOT_MEMBERS = """assign properties isEmpty contains value valueOr setValue uniqueHash read readObject
    readObjects isPresent stored className classMeta identityKeys""".split()
KEYWORDS = """auto bool break case catch char class const continue default delete do double else enum
    explicit export extern false float for friend goto if inline int long mutable namespace new operator
    private protected public register return short signed sizeof static struct switch template this
    throw true try typedef typeid typename union unsigned using virtual void volatile while""".split()


class Mistake(Exception):
    def __init__(self, row, text):
        super().__init__(f"{row.place}: error: {text}")


class Row:
    def __init__(self, place, text):
        self.place = place
        self.word, _, self.rest = text.strip().partition(" ")
        self.rest = self.rest.strip()


class Class:
    def __init__(self, row):
        words = row.rest.split()
        if len(words) not in (2, 3) or (len(words) == 3 and not words[2].startswith("identity=")):
            raise Mistake(row, "expected: class NAME BASE [identity=KEY,...]")
        self.row, self.name, self.base = row, words[0], words[1]
        self.identity = words[2].partition("=")[2].split(",") if len(words) == 3 else []
        self.fields = []
        self.members = set(ROOT_MEMBERS + KEYWORDS)

    # A class that only renames its base is no component of the inventory service.
    def is_component(self):
        return self.name.startswith("ZTI")

    def add(self, field):
        for member in field.members():
            if member in self.members:
                raise Mistake(field.row, f"{self.name} already has {member}, or it is reserved")
            self.members.add(member)
        self.fields.append(field)


class Field:
    def __init__(self, row):
        words = row.rest.split()
        if len(words) not in (3, 4) or words[2] not in ("has", "-"):
            raise Mistake(row, "expected: field KEY KIND has|- [CLASS]")
        self.row, self.key, self.kind, self.has = row, words[0], words[1], words[2] == "has"
        self.element = words[3] if len(words) == 4 else None
        self.values = []
        if self.kind not in KINDS and self.kind not in ("enum", "object", "list"):
            raise Mistake(row, f'unknown kind "{self.kind}"')
        if (self.kind in ("object", "list")) != bool(self.element) and self.kind != "enum":
            raise Mistake(row, "a class belongs to the kinds object and list, and only to them")
        first, *others = [word for word in self.key.split("_") if word]
        self.getter = first + "".join(word[0].upper() + word[1:] for word in others)
        self.upper = self.getter[0].upper() + self.getter[1:]
        if not re.fullmatch("[a-z][A-Za-z0-9]*", self.getter):
            raise Mistake(row, f'"{self.key}" gives no name for a function')

    def members(self):
        names = [self.getter, "set" + self.upper, self.getter + "Meta"]
        names += ["has" + self.upper] if self.has else []
        names += [self.upper, *self.conversions()] if self.kind == "enum" else []
        return names

    def conversions(self):
        """The functions from the code to the enumeration and back."""
        if self.element:
            return self.element.split(",")
        code = "String" if self.is_text_coded() else "Int"
        return [f"{self.getter}From{code}", f"{self.getter}To{code}"]

    def is_text_coded(self):
        return bool(self.values) and self.values[0][0].startswith('"')

    def add_value(self, row):
        match = re.fullmatch(r'("[^"]+"|-?\d+)\s+([A-Z]\w*)\s+([^"\\]+)', row.rest)
        if self.kind != "enum" or not match:
            raise Mistake(row, 'expected, below an enum field: value CODE|"CODE" NAME DISPLAY TEXT')
        code, name, _ = match.groups()
        if self.values and code.startswith('"') != self.is_text_coded():
            raise Mistake(row, f"{self.key} mixes codes that are texts and codes that are numbers")
        if name == "Invalid" or any(code == value[0] or name == value[1] for value in self.values):
            raise Mistake(row, f"{self.key} has {code} or {name} twice, or the name is reserved")
        self.values.append(match.groups())


def read_tables(paths):
    """Returns a dictionary from path to its classes, checked."""
    tables, classes = {}, {}
    for path in paths:
        tables[path] = []
        with open(path, encoding="utf-8") as lines:
            rows = [Row(f"{path}:{number}", line) for number, line in enumerate(lines, 1)
                    if line.strip() and not line.startswith("#")]
        current = None
        for row in rows:
            if row.word == "class":
                current = Class(row)
                if current.name in classes or current.name == ROOT:
                    raise Mistake(row, f"{current.name} is there twice")
                classes[current.name] = current
                tables[path].append(current)
            elif row.word == "field" and current:
                field = Field(row)
                if any(field.key == other.key for other in current.fields):
                    raise Mistake(row, f"{current.name} has {field.key} twice")
                current.fields.append(field)
            elif row.word == "value" and current and current.fields:
                current.fields[-1].add_value(row)
            else:
                raise Mistake(row, f'"{row.word}" can\'t stand here')
    for one in classes.values():
        check(one, classes)
    return tables


def check(one, classes):
    base, seen = one, {one.name}
    while base.base != ROOT:
        if base.base not in classes or base.base in seen:
            raise Mistake(one.row, f"{one.name} has no sound line of base classes")
        base = classes[base.base]
        seen.add(base.name)
    fields, one.fields = one.fields, []
    for field in fields:
        if field.kind == "enum" and not field.values:
            raise Mistake(field.row, f"{field.key} has no values")
        if field.kind in ("object", "list") and field.element not in classes:
            raise Mistake(field.row, f"unknown class {field.element}")
        one.add(field)


def types_of(field):
    """What the getter returns and how the setter takes it."""
    if field.kind == "enum":
        return field.upper, field.upper
    if field.kind == "object":
        return field.element, f"const {field.element}&"
    if field.kind == "list":
        return f"std::vector<{field.element}>", f"const std::vector<{field.element}>&"
    return KINDS[field.kind]


def header(one, table):
    includes = "inventory_object" if one.base == ROOT else one.base
    elements = sorted({field.element for field in one.fields if field.kind in ("object", "list")})
    out = [f"// Generated from {os.path.basename(table)}: change that table, not this file.",
           "#pragma once", "", f'#include "inventory/{includes}.h"', ""]
    out += [f"class {element};" for element in elements] + [""] * bool(elements)
    out += [f"class {one.name} : public {one.base} {{", "public:", f"    using {one.base}::{one.base};"]
    if one.is_component():
        out += ["    static QString className();", "    static ZTIComponentMeta classMeta();",
                f"    friend bool operator==(const {one.name}& a, const {one.name}& b)",
                "    { return a.properties() == b.properties(); }"]
    if one.identity:
        out += ["", "    // Storing one of the identity keys renews the unique hash.",
                "    static const QStringList& identityKeys();",
                "    void setValue(const QString& key, const QVariant& value);"]
    free_functions = []
    for field in one.fields:
        result, argument = types_of(field)
        out.append(f'\n    // "{field.key}"')
        if field.kind == "enum":
            code, code_argument = ("QString", "const QString&") if field.is_text_coded() else ("int", "int")
            decode, encode = field.conversions()
            names = ", ".join(name for _, name, _ in field.values)
            out.append(f"    enum class {field.upper} : quint8 {{ {names}, Invalid }};")
            if field.element:
                free_functions += [f"{one.name}::{field.upper} {decode}({code_argument} code);",
                                   f"{code} {encode}({one.name}::{field.upper} value);"]
            else:
                out += [f"    static {field.upper} {decode}({code_argument} code);",
                        f"    static {code} {encode}({field.upper} value);"]
            out.append(f"    static const char* {field.getter}DisplayName({field.upper} value);")
        out.append(f"    {result} {field.getter}() const;")
        if field.has:
            out.append(f"    bool has{field.upper}() const;")
        out += [f"    void set{field.upper}({argument} value);",
                f"    static ZTIFieldMeta {field.getter}Meta();"]
    return "\n".join(out + ["};", ""] + free_functions) + "\n"


def enum_source(one, field):
    enum, table = f"{one.name}::{field.upper}", f"k{one.name}{field.upper}"
    decode, encode = field.conversions()
    if not field.element:
        decode, encode = f"{one.name}::{decode}", f"{one.name}::{encode}"
    stored, code, argument = "int", "int", "int"
    if field.is_text_coded():
        stored, code, argument = "QLatin1StringView", "QString", "const QString&"
    out = [f"static constexpr std::array<CodedValue<{stored}>, {len(field.values)}> {table}{{{{"]
    for value, _, text in field.values:
        suffix = "_L1" if field.is_text_coded() else ""
        out.append(f'    {{{value}{suffix}, QT_TRANSLATE_NOOP("ZTIFieldChoice", "{text}")}},')
    return out + [
        "}};",
        f"{enum} {decode}({argument} code) {{ return enumFromCode<{enum}>({table}, code); }}",
        f"{code} {encode}({enum} value) {{ return codeFromEnum({table}, value); }}",
        f"const char* {one.name}::{field.getter}DisplayName({enum} value)"
        f" {{ return displayTextOf({table}, value); }}"]


def field_source(one, field):
    key = f'u"{field.key}"_s'
    result, argument = types_of(field)
    value = "stored(value)"
    if field.kind == "enum":
        decode, encode = field.conversions()
        code = "QString" if field.is_text_coded() else "int"
        result, argument = f"{one.name}::{result}", f"{one.name}::{argument}"
        read, value = f"{decode}(read<{code}>({key}))", f"{encode}(value)"
    elif field.kind == "object":
        read = f"readObject<{field.element}>({key})"
    elif field.kind == "list":
        read = f"readObjects<{field.element}>({key})"
    else:
        read = f"read<{result}>({key})"
    out = [f"{result} {one.name}::{field.getter}() const {{ return {read}; }}",
           f"void {one.name}::set{field.upper}({argument} value) {{ setValue({key}, {value}); }}",
           f"ZTIFieldMeta {one.name}::{field.getter}Meta()"
           f" {{ return findPropertyMeta(className(), {key}); }}"]
    if field.has:
        out.append(f"bool {one.name}::has{field.upper}() const {{ return isPresent({key}); }}")
    return out


def class_source(one):
    out = []
    if one.is_component():
        out += [f'QString {one.name}::className() {{ return u"{one.name[3:]}"_s; }}',
                f"ZTIComponentMeta {one.name}::classMeta() {{ return findClassMeta(className()); }}"]
    if one.identity:
        keys = ", ".join(f'u"{key}"_s' for key in one.identity)
        out += [f"const QStringList& {one.name}::identityKeys()",
                f"{{ static const QStringList keys{{{keys}}}; return keys; }}",
                f"void {one.name}::setValue(const QString& key, const QVariant& value)", "{",
                f"    {one.base}::setValue(key, value);",
                "    if (identityKeys().contains(key))", "        uniqueHash(identityKeys());", "}"]
    for field in one.fields:
        out += enum_source(one, field) if field.kind == "enum" else []
        out += field_source(one, field)
    return out


def source(table, classes):
    used = {one.name for one in classes}
    used |= {field.element for one in classes for field in one.fields if field.kind in ("object", "list")}
    out = [f"// Generated from {os.path.basename(table)}: change that table, not this file."]
    out += [f'#include "inventory/{name}.h"' for name in sorted(used)]
    out += ['#include "inventory/coded_values.h"', '#include "inventory/component_registry.h"', "",
            "using namespace Qt::StringLiterals;", ""]
    for one in classes:
        out += class_source(one) + [""]
    return "\n".join(out)


def write(path, text):
    """Leaves an unchanged file alone, so that only what a change touches is compiled again."""
    if os.path.exists(path):
        with open(path, encoding="utf-8") as current:
            if current.read() == text:
                return
    with open(path, "w", encoding="utf-8") as new:
        new.write(text)


def main(folder, *paths):
    try:
        tables = read_tables(paths)
    except Mistake as mistake:
        sys.exit(str(mistake))
    os.makedirs(folder, exist_ok=True)
    for table, classes in tables.items():
        for one in classes:
            write(os.path.join(folder, one.name + ".h"), header(one, table))
        name = os.path.splitext(os.path.basename(table))[0]
        write(os.path.join(folder, name + ".cpp"), source(table, classes))


if __name__ == "__main__":
    main(*sys.argv[1:])
