import { afterEach, expect, test, vi } from "vitest";
import { ensureLocaleLoaded, i18n, t } from "#src/i18n/chat.ts";
import {
  chatErrorPresentation,
  chatErrorPresentationFromHistory,
  ERROR_CATALOG,
  isUserCreditsInsufficientError,
  providerErrorCodeForStatus,
  providerErrorCodeFromText,
} from "./index.ts";

afterEach(async () => {
  vi.restoreAllMocks();
  await i18n.changeLanguage("en");
});

test.each(["en", "zh-CN"] as const)("every failure says what happened and a way on (%s)", async (language) => {
  await ensureLocaleLoaded(language);
  await i18n.changeLanguage(language);
  const texts = [...Object.keys(ERROR_CATALOG), "newer_code"].map((code) => chatErrorPresentation(code).content);
  expect(new Set(texts).size).toBe(texts.length);
  expect(texts.filter((text) => !/^[^_:]+[.，,][^_:]+[.。]$/.test(text))).toEqual([]);
});

const tooLarge = "attachment 2 exceeds the 10485760-byte chat reading limit; compress or split it before sending again";

test.each([
  ["a passing failure of the model", ["provider_timeout"], "retryable", undefined, true],
  ["the error's own word against a retry", ["provider_timeout", "", false], "unrecoverable", undefined, false],
  ["a key that must be mended", ["provider_auth"], "needs_action", "reconfigure_provider", false],
  ["a key that may recover", ["provider_auth", "", true], "retryable", "reconfigure_provider", true],
  ["nothing to do", ["provider_error"], "unrecoverable", undefined, false],
] as const)("card: %s", (_, input, errorType, action, hint) => {
  const card = chatErrorPresentation(...input).errorRecovery;
  expect([card?.errorType, card?.cta?.kind, card?.degradeInfo !== undefined]).toEqual([errorType, action, hint]);
});

test("an attachment that is too large is named when the device says which", () => {
  const of = (message: string) => chatErrorPresentation("bad_request", message, false, "attachment_too_large");
  expect(of(tooLarge)).toMatchObject({
    content: t("chat:attachmentError.tooLargeAt", { number: 2, limit: 10 }),
    errorRecovery: { reasonCode: "attachment_too_large", cta: { kind: "edit_input" } },
  });
  for (const other of [`x${tooLarge}`, `${tooLarge}\n`, tooLarge.replace("2", "02")]) {
    expect(of(other).content).toBe(t("chat:attachmentError.tooLarge"));
  }
});

test("the server's words stay out of sight and leave a short note in the log", () => {
  const warn = vi.spyOn(console, "warn").mockReturnValue();
  const secret = "at Object.<anonymous> ".repeat(50);
  expect(chatErrorPresentation("newer_code", secret)).toEqual({
    code: "newer_code",
    content: t("chat:chatError.unknownFailure"),
  });
  expect(chatErrorPresentation()).toEqual({ code: "", content: t("chat:chatError.fallback") });
  expect(warn.mock.calls).toEqual([[expect.any(String), "newer_code", secret.slice(0, 200)]]);
});

const spent = '{"success":false,"error":"insufficient credits"}';

test.each([
  [{ statusCode: 402, message: spent }, true],
  [{ message: `HTTP 507: ${spent}` }, true],
  [{ statusCode: 402, message: "Credit reserve failed", providerMessage: "insufficient credits for user" }, true],
  [{ statusCode: 402, message: "Insufficient credits at the provider" }, false],
  [{ statusCode: 500, message: `HTTP 402: ${spent}` }, false],
  [{ message: spent }, false],
])("used-up credits: %j is %s", (input, expected) => {
  expect(isUserCreditsInsufficientError(input)).toBe(expected);
});

test.each([
  ["the credits code, whatever it says of a retry", { code: "user_credits_insufficient", recoverable: true }, "A"],
  ["a lost stream that left nothing but advice", { code: "stream_read" }, undefined],
  ["a lasting failure", { code: "provider_error" }, "B"],
])("stored row: %s", (_, error, channel) => {
  const shown = chatErrorPresentationFromHistory({ role: "assistant", content: "", error });
  expect([shown?.code, shown?.errorRecovery?.channel]).toEqual([error.code, channel]);
});

test.each([
  [{ role: "user", content: "", error: { code: "provider_error" } }, undefined],
  [{ role: "assistant", status: "streaming", error: { code: "provider_timeout" } }, undefined],
  [{ role: "assistant", content: "The tide is high." }, undefined],
  [{ role: "assistant", content: `Error: HTTP 402: ${spent}` }, "user_credits_insufficient"],
  [
    { role: "assistant", content: spent, error: { code: "provider_billing", status_code: 402 } },
    "user_credits_insufficient",
  ],
  ["not a row", undefined],
])("stored row %j shows %s", (row, code) => {
  expect(chatErrorPresentationFromHistory(row)?.code).toBe(code);
});

test.each([
  [529, "provider_overloaded"],
  [451, "provider_client_error"],
  [599, "provider_server_error"],
  [600, undefined],
  [399, undefined],
])("status %i", (status, code) => {
  expect(providerErrorCodeForStatus(status)).toBe(code);
});

test.each([
  ["Error: upstream said status 503", true, "provider_overloaded"],
  ["rate_limit_exceeded", true, "provider_rate_limit"],
  ["provider_rate_limit", true, "provider_rate_limit"],
  ["What does rate_limit_exceeded mean to you?", true, undefined],
  ["Set provider_rate_limit to 5 in the file.", true, undefined],
  ["provider failed: provider_error_code=x provider_timeout", false, "provider_timeout"],
  ["provider failed: provider_unheard_of, then provider_conflict", false, "provider_conflict"],
  ["error code: 404", false, "provider_endpoint_not_found"],
  ["The provider is a bakery.", false, undefined],
  ["", false, undefined],
])("text %j (strict: %s) reports %s", (text, strict, code) => {
  expect(providerErrorCodeFromText(text, strict)).toBe(code);
});
