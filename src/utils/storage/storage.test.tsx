import { afterEach, expect, onTestFinished, test } from "vitest";
import { fillStorage } from "#test/support/full-storage.ts";
import { STORAGE_KEYS, storage } from "./index.ts";
import { restoreLost } from "./kept-twice.ts";
import { consumeAgentNewSessionMark, markAgentNewSession } from "./skill-install-mark.ts";

afterEach(() => localStorage.clear());

test.each([
  ["nothing", null, null, null, { kind: "absent" }, false],
  ["the empty text", "", "", null, { kind: "corrupt" }, true],
  ["JSON null", "null", "null", null, { kind: "ok", value: null }, true],
  ["damaged JSON", "{", "{", null, { kind: "corrupt" }, true],
  ["a list", "[1]", "[1]", [1], { kind: "ok", value: [1] }, true],
])("a key with %s", (_name, stored, text, object, outcome, contained) => {
  if (stored !== null) storage.setString("k", stored);
  expect([storage.getObject("k"), storage.readObject("k"), storage.contains("k"), storage.getString("k")]).toEqual([
    object,
    outcome,
    contained,
    text,
  ]);
});

test("a value without a JSON form is refused and the old one stays", () => {
  const circle: Record<string, unknown> = {};
  circle.itself = circle;
  storage.setObject("k", "old");
  for (const value of [circle, undefined, () => 1]) expect(() => storage.setObject("k", value)).toThrow(TypeError);
  expect(storage.getObject("k")).toBe("old");
});

test("each key is its own", () => {
  const keys = Object.values(STORAGE_KEYS);
  expect(new Set(keys).size).toBe(keys.length);
});

test("an agent's new-conversation mark counts once", () => {
  expect(consumeAgentNewSessionMark("a")).toBe(false);
  for (const agent of ["a", "__proto__"]) markAgentNewSession(agent);
  const seen = ["", "toString", "a", "a", "__proto__", "__proto__"].map(consumeAgentNewSessionMark);
  expect(seen).toEqual([false, false, true, false, true, false]);
  expect(storage.contains(STORAGE_KEYS.skillInstallNewSession)).toBe(false);
  storage.setString(STORAGE_KEYS.skillInstallNewSession, "damaged");
  markAgentNewSession("b");
  expect(consumeAgentNewSessionMark("b")).toBe(true);
});

test("a page starts with what fits of what the browser has lost, and what had gone makes room", () => {
  localStorage.setItem("old", "a long text");
  const values = { longest: "x".repeat(100), draft: "a new text", old: null, note: "hi" };
  globalThis.desktop = { pageStorage: { lost: () => ({ edition: 7, values }) } };
  const makeRoom = fillStorage(16);
  onTestFinished(() => void (globalThis.desktop = undefined));
  restoreLost();
  makeRoom();
  const kept = [STORAGE_KEYS.storageEdition, "draft", "note"];
  expect(storage.keys().toSorted()).toEqual(kept.toSorted());
  expect(kept.map(storage.getString)).toEqual(["7", "a new text", "hi"]);
});
