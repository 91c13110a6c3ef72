import { expect, test } from "vitest";
import {
  applyExclusionRule,
  EMPTY_EXCLUSIONS,
  normalizeExclusions,
  shouldRecordEvent,
  switchExclusions,
} from "./exclusions.ts";

const lists = normalizeExclusions({
  processes: [" Code ", "code", 7],
  titleTerms: ["Payroll", "payroll", "Diary"],
  updatedAt: 5,
});

test("a list keeps one spelling of each entry, and a change is always newer than what it changes", () => {
  expect(lists).toEqual({ processes: ["code"], titleTerms: ["Diary", "Payroll"], updatedAt: 5 });
  const ahead = { ...lists, updatedAt: 1000 };
  expect(applyExclusionRule(ahead, "title", "add", " PAYROLL ", 10)).toEqual({ ...lists, updatedAt: 1001 });
  expect(applyExclusionRule(lists, "title", "remove", "PAYROLL", 10)).toMatchObject({
    titleTerms: ["Diary"],
    updatedAt: 10,
  });
  expect(applyExclusionRule(lists, "process", "add", "  ", 10)).toBe(lists);
  expect(normalizeExclusions("damaged")).toEqual(EMPTY_EXCLUSIONS);
});

test.each([
  ["vscode", "main.ts", lists, false],
  ["mail", "PAYROLL 2024", lists, false],
  ["mail", "", lists, true],
  ["vscode", "main.ts", switchExclusions(lists, false, "process"), true],
  ["vscode", "my diary", switchExclusions(lists, false, "process"), false],
  ["mail", "payroll", switchExclusions(lists, false, "title"), true],
  ["mail", "Pay\u200broll", lists, false],
  ["pages", "Mu\u0308ller.pages", normalizeExclusions({ titleTerms: ["Müller"] }), false],
  ["mail", "Holidays", normalizeExclusions({ titleTerms: ["\u200b"] }), true],
  // A list holds for all computers, and each system writes the same name in its own way.
  ["WhatsApp", "", normalizeExclusions({ processes: ["\u200eWhatsApp"] }), false],
  ["U\u0308bersicht", "", normalizeExclusions({ processes: ["Übersicht"] }), false],
  ["mail", "", normalizeExclusions({ processes: ["\u200b"] }), true],
  ["KeePassXC", "", switchExclusions(lists, false), false],
  ["Chromium", "Shop - Chromium (Incognito)", switchExclusions(lists, false), false],
  ["Safari", "Bank – Privates Surfen", EMPTY_EXCLUSIONS, false],
  ["Safari", "Banca – Navigazione privata", EMPTY_EXCLUSIONS, false],
  ["Safari", "銀行 — プライベートブラウズ", EMPTY_EXCLUSIONS, false],
  ["Safari", "은행 — 개인정보 보호 브라우징", EMPTY_EXCLUSIONS, false],
  ["Safari", "銀行 — 私密瀏覽", EMPTY_EXCLUSIONS, false],
] as const)("%s with the title %j", (app, title, lists, isRecorded) => {
  expect(shouldRecordEvent(app, title, lists)).toBe(isRecorded);
});
