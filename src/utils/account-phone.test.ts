import { expect, test } from "vitest";
import {
  cnNationalPhoneDigits,
  formatAccountPhoneDisplay,
  formatAccountPhoneNumber,
  formatAccountPhoneVerificationTarget,
  isExplicitNonCnPhone,
  maskedPhoneMatchesAccount,
  normalizeAccountPhoneIdentifier,
  samePhone,
} from "./account-phone.ts";

const M = "13800138000";

test.each([
  ["138 0013 8000", `86${M}`],
  ["+86-138-0013-8000", `86${M}`],
  [`0086${M}`, `86${M}`],
  ["１３８００１３８０００", `86${M}`],
  ["12345", undefined],
  ["+44 20 7946 0000", undefined],
  ["+1 3800138000", "8613800138000"],
])("in mainland China the cloud knows %s as %s", (typed, known) => {
  expect(normalizeAccountPhoneIdentifier(typed, "CN")).toBe(known);
});

test.each([
  "+1 3800138000",
  "＋1 380 013 8000",
  "001 380 013 8000",
  "(+1) 380 013 8000",
  "1 (380) 013-8000",
  "1-380-013-8000",
])("%s is no number of mainland China", (typed) => expect(isExplicitNonCnPhone(typed)).toBe(true));
test.each([M, "138 0013 8000", "+86 138 0013 8000", "(+86) 13800138000", "0086 13800138000"])(
  "%s may be one",
  (typed) => expect(isExplicitNonCnPhone(typed)).toBe(false),
);

test("numbers are shown whole to edit, and masked elsewhere", () => {
  expect([
    formatAccountPhoneDisplay(`+86${M}`, { region: "Global" }),
    formatAccountPhoneDisplay(M, { region: "Global" }),
    formatAccountPhoneDisplay("+1 212 555 0100", { region: "CN" }),
    formatAccountPhoneNumber(M),
    formatAccountPhoneNumber("+1 212 555 0100", { region: "Global" }),
    cnNationalPhoneDigits("0044 20 7946 0000"),
  ]).toEqual([`+86-${M}`, M, "+1 212 555 0100", "+86 138••••8000", "+• ••• ••• 0100", undefined]);
});

test("the cloud's mask is known as the account's own number, or keeps its form", () => {
  expect([
    formatAccountPhoneVerificationTarget("+86138****8000", M),
    formatAccountPhoneVerificationTarget("+86139****8000", M),
    formatAccountPhoneVerificationTarget("138****8000", M),
    formatAccountPhoneVerificationTarget("", M),
    maskedPhoneMatchesAccount("****", M),
    maskedPhoneMatchesAccount("138****", M),
    samePhone(`86${M}`, `+86 ${M}`),
  ]).toEqual(["+86 138••••8000", "+86 139****8000", "138****8000", "+86 138••••8000", false, true, true]);
});
