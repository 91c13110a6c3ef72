import { expect, test } from "vitest";
import { BoundedMap } from "#shared/bounded-map.ts";
import { cut } from "#shared/cut.ts";
import { isDiskFull } from "#shared/disk-full.ts";
import { canonicalSn, snMatches } from "#shared/device-serial.ts";
import { normalizeMeetingId } from "#shared/meeting-id.ts";
import { Scope } from "#shared/scope.ts";

test("a scope ends everything once, newest first, and late work at once", () => {
  const ended: string[] = [];
  const scope = new Scope();
  const child = scope.child();
  child.add(() => ended.push("child"));
  scope.add(() => {
    ended.push("broken");
    throw new Error("broken end");
  });
  scope.add(() => ended.push("last"));
  expect(() => scope.end()).toThrow("broken end");
  scope.end();
  scope.add(() => ended.push("late"));
  expect(ended).toEqual(["last", "broken", "child", "late"]);
});

test("a bounded map forgets the oldest and says so", () => {
  const forgotten: string[] = [];
  const map = new BoundedMap<string, number>(2, (_, key) => forgotten.push(key));
  map.set("a", 1).set("b", 2).set("a", 3).set("c", 4);
  expect([...map]).toEqual([
    ["a", 3],
    ["c", 4],
  ]);
  expect(forgotten).toEqual(["b"]);
});

test("one spelling of serial numbers", () => {
  expect(canonicalSn(" mt-01_a ")).toBe("MT-01_A");
  expect(canonicalSn("../x")).toBeUndefined();
  expect(snMatches("mt-01", "MT-01 ")).toBe(true);
  expect(snMatches("", "")).toBe(false);
});

test("one spelling of recording ids, and none that climbs out of its path segment", () => {
  expect(normalizeMeetingId(" rec_2026-01 ")).toBe("rec_2026-01");
  for (const none of ["..", "a/b", "a b", "", 7, "x".repeat(129)]) expect(normalizeMeetingId(none)).toBeUndefined();
});

test("a cut text ends with a whole character", () => {
  expect([0, 1, 2, 3, 4].map((most) => cut("a🙂b", most))).toEqual(["", "a", "a", "a🙂", "a🙂b"]);
});

test("a full disk is known by its code or, in a page, by its words", () => {
  const coded = (code: string) => Object.assign(new Error("write"), { code });
  const full = [coded("ENOSPC"), coded("EDQUOT"), new Error("EDQUOT: disk quota exceeded, write")];
  expect([...full, coded("EACCES"), new Error("ENOENT: no such file"), "ENOSPC", undefined].filter(isDiskFull)).toEqual(
    full,
  );
});
