import { act, cleanup, fireEvent, render, renderHook, screen } from "@testing-library/react";
import { useState } from "react";
import { afterEach, expect, onTestFinished, test } from "vitest";
import { AuthProxyError, retryAfterSeconds } from "#src/services/account/index.ts";
import { isCnPhone, isEmail, normalizeCnPhone, normalizeEmail } from "#src/utils/account-identifiers.ts";
import { keepSentCode, keptSentCode } from "#src/stores/auth/code-under-way.ts";
import { isAuthChallengeCancelled, runWithAuthChallenge } from "#src/stores/auth/index.ts";
import { resetQcapSession } from "#src/utils/qcap/index.ts";
import { getRegion, setRegion } from "#src/utils/session/index.ts";
import { cloudForTest } from "#test/support/cloud.ts";
import { fillStorage } from "#test/support/full-storage.ts";
import { AuthChallengeDialog } from "../challenge/auth-challenge-dialog.tsx";
import { formatSliderError } from "../challenge/slider-challenge.tsx";
import { formatTotpError } from "../challenge/totp-challenge.tsx";
import { type LoginConsent, useDesktopLoginConsent } from "../consent/use-login-consent.ts";
import { ProviderButton } from "../social/provider-button.tsx";
import { CodeField } from "./code-field.tsx";
import { CodeStep } from "./code-step.tsx";
import { type Fault, failureText, sendFault, type SignInPlace } from "./failure-texts.ts";
import { StepFault } from "./step.tsx";
import { useCodeSendState } from "./use-code-send-state.ts";
import { useSignIn } from "./use-sign-in.ts";

afterEach(() => {
  cleanup();
  resetQcapSession();
  localStorage.clear();
  sessionStorage.clear();
});

function Field({ start }: { start: string }) {
  const [code, setCode] = useState(start);
  return <CodeField aria-label="Code" value={code} onChange={setCode} />;
}

test.each([
  ["into an empty field", "", [0, 0], "12345678", "123456", 6],
  ["with words around it", "", [0, 0], "Your code: 123-456", "123456", 6],
  ["where two more fit", "1234", [4, 4], "567890", "123456", 6],
  ["in the place of a selection", "123456", [1, 3], "98", "198456", 3],
  ["without digits over a selection", "123456", [1, 3], "none", "123456", 3],
  ["into a full field", "123456", [2, 2], "9", "123456", 2],
])("a code is pasted %s", async (_, start, selection, pasted, result, caret) => {
  render(<Field start={start} />);
  const field = screen.getByRole<HTMLInputElement>("textbox");
  field.focus();
  field.setSelectionRange(selection[0] ?? 0, selection[1] ?? 0);
  fireEvent.paste(field, { clipboardData: { getData: () => pasted } });
  await Promise.resolve();
  expect([field.value, field.selectionEnd]).toEqual([result, caret]);
});

test("a code that an input method writes is put in order once the method is done", () => {
  render(<Field start="4" />);
  const field = screen.getByRole<HTMLInputElement>("textbox");
  fireEvent.input(field, { target: { value: "4１" }, isComposing: true });
  expect(field.value).toBe("4１");
  fireEvent.compositionEnd(field);
  expect(field.value).toBe("41");
});

const nothing = () => {};

test("a code that is sent again can be typed at once", () => {
  const texts = { identifier: "", text: "We sent it to you", submit: "Sign in", other: null };
  const asked = { code: "", cooldown: 0, busy: undefined, fault: undefined };
  render(<CodeStep {...texts} {...asked} onCode={nothing} onVerify={nothing} onResend={nothing} />);
  const again = screen.getByRole("button", { name: "Send it again" });
  again.focus();
  fireEvent.click(again);
  expect(document.activeElement).toBe(screen.getByRole("textbox", { name: "Code" }));
});

test("whoever sends a code too early hears what it lacks, and types on", () => {
  function Early() {
    const [fault, setFault] = useState<Fault>();
    const texts = { identifier: "", text: "We sent it to you", submit: "Sign in", other: null };
    const sent = (code: string) => setFault({ at: "code", text: `${code} is too short` });
    const asked = { code: "12345", cooldown: 0, busy: undefined, fault };
    return <CodeStep {...texts} {...asked} onCode={nothing} onVerify={sent} onResend={nothing} />;
  }
  render(<Early />);
  const field = screen.getByRole<HTMLInputElement>("textbox", { name: "Code" });
  field.setSelectionRange(5, 5);
  field.blur();
  fireEvent.click(screen.getByRole("button", { name: "Sign in" }));
  screen.getByText("12345 is too short");
  expect([document.activeElement, field.selectionStart]).toEqual([field, 5]);
});

test("a double click on a provider starts, and only a further click gives up", () => {
  function Provider() {
    const [isWaiting, setWaiting] = useState(false);
    const texts = { icon: null, label: "Continue", waiting: "Waiting" };
    return (
      <ProviderButton
        {...texts}
        {...{ isWaiting }}
        onStart={() => setWaiting(true)}
        onCancel={() => setWaiting(false)}
      />
    );
  }
  render(<Provider />);
  const button = screen.getByRole("button");
  for (const detail of [1, 2]) fireEvent.click(button, { detail });
  screen.getByText("Waiting");
  fireEvent.click(button, { detail: 1 });
  screen.getByText("Continue");
});

test.each([
  ["138 0013 8000", "8613800138000"],
  ["+86 138-0013-8000", "8613800138000"],
  ["008613800138000", "8613800138000"],
  ["１３８００１３８０００", "8613800138000"],
  ["\u202d138–0013–8000\u202c", "8613800138000"],
  ["12800138000", undefined],
  ["1380013800", undefined],
])("%s as a mobile number", (typed, normalized) => {
  expect([isCnPhone(typed), isCnPhone(typed) ? normalizeCnPhone(typed) : undefined]).toEqual([
    normalized !== undefined,
    normalized,
  ]);
});

test.each([
  ["Demo@Example.com ", "demo@example.com"],
  ["ｄｅｍｏ＠example。com", "demo@example.com"],
  ["demo@example", undefined],
  ["Robin <demo@example.com>", undefined],
])("%s as an email address", (typed, normalized) => {
  const address = normalizeEmail(typed);
  expect(isEmail(address) ? address : undefined).toBe(normalized);
});

const refused = (reason: string, status = 400, meta?: Record<string, unknown>) =>
  new AuthProxyError(status, { code: "x", reason, message: "words of the cloud", ...(meta && { meta }) });

test.each<[SignInPlace, unknown, string]>([
  ["email", refused("AUTH_TOKEN_INVALID", 401), "The email address or the password isn’t right"],
  ["phone", refused("AUTH_TOKEN_INVALID", 401), "The number or the password isn’t right"],
  ["welcomePhone", refused("AUTH_TOKEN_INVALID", 401), "The account or the password isn’t right"],
  ["email", refused("STEP_UP_NOT_FOUND", 404), "This took too long. Please sign in again."],
  ["phone", refused("ANYTHING", 426), "This version is too old to sign in. Update the app, then try again."],
  ["phone", refused("NEW_REASON"), "words of the cloud"],
  ["phone", new AuthProxyError(400, { reason: "NEW_REASON" }), "Couldn’t sign you in (NEW_REASON). Please try again."],
  ["welcomeEmail", new AuthProxyError(429, { code: "" }), "Too many attempts. Please wait a few minutes."],
  [
    "welcomeEmail",
    new AuthProxyError(200, { code: "" }),
    "Signing in isn’t possible right now. Please try again in a few minutes.",
  ],
  [
    "email",
    new TypeError("fetch failed"),
    "Couldn’t reach the cloud. Check your internet connection, or try again in a few minutes.",
  ],
])("in %s, %s is told in words that help", (place, error, text) => {
  expect(failureText(place, error)).toBe(text);
});

test.each([
  [formatSliderError, refused("CHALLENGE_REQUIRED", 403), "Move the piece into the gap."],
  [formatSliderError, refused("challenge_invalid"), "words of the cloud"],
  [formatSliderError, new AuthProxyError(400, {}), "Couldn’t check this. Please try again."],
  [formatTotpError, refused("challenge_invalid"), "This code isn’t right. Try the one that shows now."],
  [formatTotpError, refused("NEW_REASON"), "words of the cloud"],
  [formatTotpError, new TypeError("fetch failed"), "Couldn’t check the code. Please try again."],
])("%o says of %s: %s", (format, error, text) => {
  expect(format(error)).toBe(text);
});

test.each([
  [12.1, 13],
  ["30", 30],
  [0, undefined],
  ["soon", undefined],
])("a code that was refused for %j seconds", (given, seconds) => {
  const refusal = refused("RATE_LIMIT_EXCEEDED", 429, { retry_after: given });
  expect([retryAfterSeconds(refusal), sendFault("email", refusal)]).toEqual(
    seconds
      ? [seconds, { at: "pause" }]
      : [0, { at: "all", text: "Too many codes were requested. Please wait a few minutes." }],
  );
});

test("the pause before the next code counts down to its end, and is read out once", () => {
  const at = (cooldown: number) => <StepFault fault={{ at: "pause" }} cooldown={cooldown} />;
  const { rerender, container } = render(at(55));
  const said = screen.getByRole("alert").textContent;
  rerender(at(54));
  expect(screen.getByRole("alert").textContent).toBe(said);
  screen.getByText("Too many codes were requested. You can get the next one in 54 s.");
  rerender(at(0));
  expect(container.textContent).toBe("");
});

test("whoever sets a clock right that ran ahead doesn't wait hours for the next code", () => {
  const from = Date.now() + 3_600_000;
  const { result } = renderHook(() => useCodeSendState({ to: "a", from, until: from + 60_000 }));
  expect([result.current.cooldownFor("a"), result.current.tryStart("a")]).toEqual([0, true]);
  act(() => result.current.sent("a", 60));
  expect([result.current.cooldownFor("a"), result.current.tryStart("a")]).toEqual([60, false]);
});

test.each([
  ["Global", "welcomeEmail", "138 0000 0000", "switch to Mainland China"],
  ["CN", "phone", "me@example.com", "switch to Global"],
  ["Global", "welcomeEmail", "me@example", "full email address"],
] as const)("in the region %s a %s of %s is told: %s", async (region, place, identifier, text) => {
  const consent = { requestConsent: () => Promise.resolve(true) } as LoginConsent;
  const card = { region, place, consent, start: { identifier, mode: "code" as const }, onSignedIn: async () => {} };
  const { result } = renderHook(() => useSignIn(card));
  // As another window leaves it.
  setRegion(region === "CN" ? "Global" : "CN");
  await act(() => result.current.sendCode());
  expect(getRegion()).toBe(region);
  expect(result.current.fault).toMatchObject({ at: "identifier", text: expect.stringContaining(text) });
});

test("a full storage keeps nobody from agreeing", async () => {
  const { result } = renderHook(() => useDesktopLoginConsent("Global"));
  const makeRoom = fillStorage();
  const answer = await act(async () => {
    const agreed = result.current.requestConsent();
    result.current.accept();
    return agreed;
  });
  makeRoom();
  expect([answer, result.current.termsChecked, result.current.dialogOpen]).toEqual([true, true, false]);
});

test("a code for the address before isn't entered for the one that was typed while it was sent", async () => {
  const { cloud, world } = await cloudForTest();
  const consent = { requestConsent: () => Promise.resolve(true) } as LoginConsent;
  const start = { identifier: "first@example.com", mode: "code" as const };
  const card = { region: "Global", place: "welcomeEmail", consent, start, onSignedIn: async () => {} } as const;
  const { result } = renderHook(() => useSignIn(card));
  cloud.fail("POST /api/vorn/v1/auth/sign-in-or-up/send", { hold: "send" });
  await act(async () => {
    const sent = result.current.sendCode();
    await world.holds.held("send");
    result.current.setIdentifier("second@example.com");
    world.holds.release("send");
    await sent;
  });
  expect([result.current.identifier, result.current.sentTo]).toEqual(["second@example.com", undefined]);
  await act(() => result.current.sendCode());
  expect([result.current.sentTo, cloud.outbox.at(-1)?.to]).toEqual(["second@example.com", "second@example.com"]);
});

test("a code that was guessed at too often isn't offered after a reload", async () => {
  const { cloud } = await cloudForTest();
  const consent = { requestConsent: () => Promise.resolve(true) } as LoginConsent;
  const start = { identifier: "demo@example.com", mode: "code" as const };
  const card = { region: "Global", place: "welcomeEmail", consent, start, onSignedIn: async () => {} } as const;
  const open = () => renderHook(() => useSignIn(card)).result;
  const { current: first } = open();
  await act(() => first.sendCode());
  const afterReload = open();
  expect(afterReload.current.sentTo).toBe(start.identifier);
  for (let guess = 0; guess < 5; guess++) await act(() => afterReload.current.verifyCode("000000"));
  expect([afterReload.current.fault?.at, open().current.sentTo]).toEqual(["code", undefined]);
  // The cloud's pause is over, and the next code is told from the one before.
  cloud.clockOffset = 61;
  await act(() => afterReload.current.sendCode());
  expect(afterReload.current).toMatchObject({ isResent: true, fault: undefined });
});

test("the code of a late mail can be entered when the application's window was closed meanwhile, for ten minutes", () => {
  globalThis.desktop = {};
  onTestFinished(() => void (globalThis.desktop = undefined));
  const flow = { id: "f", kind: "sign-in-or-up", identifier: "new@example.com" } as const;
  const sent = { region: "Global", flow, sentAt: Date.now(), cooldown: 60 } as const;
  keepSentCode(sent);
  sessionStorage.clear();
  expect([keptSentCode("CN"), keptSentCode("Global")]).toEqual([undefined, sent]);
  keepSentCode({ ...sent, sentAt: Date.now() - 600_000 });
  expect([keptSentCode("Global"), JSON.stringify(Object.entries(localStorage))]).toEqual([
    undefined,
    expect.not.stringContaining(flow.identifier),
  ]);
});

test("whose sign-in is lost because another window turned to the other region is told to try again", async () => {
  const { cloud, world } = await cloudForTest();
  const consent = { requestConsent: () => Promise.resolve(true) } as LoginConsent;
  const start = { identifier: "demo@example.com", mode: "password" as const };
  const onSignedIn = async () => {};
  const { result } = renderHook(() => useSignIn({ region: "Global", place: "email", consent, start, onSignedIn }));
  act(() => result.current.setPassword("tolv-demo-1"));
  cloud.fail("POST /api/vorn/v1/auth/login", { hold: "login" });
  await act(async () => {
    const signedIn = result.current.passwordLogin();
    await world.holds.held("login");
    setRegion("CN");
    world.holds.release("login");
    await signedIn;
  });
  expect(result.current.fault).toEqual({ at: "all", text: "That didn’t work. Please try again." });
});

test("a check that the cloud wants doesn't follow the user to another page", async () => {
  const page = render(<AuthChallengeDialog />);
  const operation = () => Promise.reject(refused("CHALLENGE_REQUIRED", 403, { step_up_id: "s", type: "totp" }));
  const ended = runWithAuthChallenge({ action: "password_login", operation }).catch(isAuthChallengeCancelled);
  await screen.findByText("Confirm it’s you");
  page.unmount();
  render(<AuthChallengeDialog />);
  expect([await ended, screen.queryByRole("dialog")]).toEqual([true, null]);
});
