import { expect, test } from "vitest";
import {
  count,
  dictionary,
  from,
  keyText,
  list,
  openRecord,
  or,
  optional,
  record,
  text,
  wholeList,
  wordOf,
} from "#shared/readers.ts";

const row = record({
  id: text(4),
  createdAt: from("created_at", count),
  state: or(wordOf("open", "closed"), "unknown"),
  note: optional(text(3)),
});

test("no key of a record is one that it has by itself", () => {
  expect(["a", "constructor", "__proto__", " ", "abc"].map(keyText(11))).toEqual(["a", ...Array(3), "abc"]);
});

test.each([
  [
    "whole",
    { id: "a", created_at: 1, state: "open", note: "x", more: 1 },
    { id: "a", createdAt: 1, state: "open", note: "x" },
  ],
  [
    "newer word, unreadable note",
    { id: "a", created_at: 1, state: "half", note: "long" },
    { id: "a", createdAt: 1, state: "unknown" },
  ],
  ["without a needed field", { id: "a", state: "open" }, undefined],
  ["needed field only inherited", Object.create({ id: "a", created_at: 1 }), undefined],
  ["a list", [], undefined],
])("record: %s", (_, value, expected) => {
  expect(row(value)).toEqual(expected);
});

test("an open record keeps what it doesn't know, and is copied only to be mended", () => {
  const open = openRecord({ id: text(4), state: or(text(), ""), note: optional(text(3)) });
  const good = { id: "a", state: "x", more: [1] };
  expect(open(good)).toBe(good);
  const damaged = { id: "a", note: "long", more: [1] };
  expect(open(damaged)).toStrictEqual({ id: "a", state: "", more: [1] });
  expect(damaged).toHaveProperty("note");
  expect([open({ more: 1 }), open([good])]).toEqual([undefined, undefined]);
});

test("lists drop or refuse what can't be read", () => {
  const rows = ["a", 1, "b", "too long", "c"];
  expect(list(text(2), 2)(rows)).toEqual(["a", "b"]);
  expect(wholeList(text(2))(rows)).toBeUndefined();
});

test("a hostile key stays plain data", () => {
  const read = dictionary(text())(JSON.parse('{"__proto__":"x","a":"b"}'));
  expect(Object.keys(read ?? {})).toEqual(["__proto__", "a"]);
  expect(Object.getPrototypeOf(read)).toBe(Object.prototype);
});
