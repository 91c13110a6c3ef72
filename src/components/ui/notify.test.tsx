import { act, cleanup, fireEvent, render, screen, waitFor } from "@testing-library/react";
import { toast } from "sonner";
import { afterEach, expect, onTestFinished, test } from "vitest";
import { changeLanguage, t } from "#src/i18n/index.ts";
import { lastingAction, tellUser } from "#src/utils/notices.ts";
import { AppToaster, type ErrorFeedback, explainErrorsWith, loadNotices, notify } from "./notify.tsx";

afterEach(() => {
  explainErrorsWith(() => ({ kind: "original" }));
  cleanup();
});

const texts = () =>
  [...document.querySelectorAll("[data-sonner-toast]:not([data-removed='true'])")].map((notice) => notice.textContent);

/** Other tests of the process may have raised notices that nobody drew. */
async function clearNotices() {
  await loadNotices();
  toast.dismiss();
}

test("a notice takes the place of the one with its id, and a failure is told as the device explains it", async () => {
  await clearNotices();
  render(<AppToaster />);
  const raise = async (show: () => unknown, expected: string[]) => {
    act(() => void show());
    await waitFor(() => expect(texts()).toEqual(expected));
  };
  const explained = (feedback: ErrorFeedback) => {
    explainErrorsWith(() => feedback);
    return { cause: new Error("refused"), description: "more", says: () => "Failed" };
  };
  const full = () => notify.warning("No more room");
  await raise(() => [full(), full()], ["No more room"]);
  await raise(() => notify.dismiss(full()), []);
  await raise(() => notify.loading("Uploading", { id: "up", description: "3 files" }), ["Uploading3 files"]);
  await raise(() => notify.success("Uploaded", { id: "up" }), ["Uploaded"]);
  await raise(() => notify.error("Failed", { id: "up", ...explained({ kind: "original" }) }), ["Failedmore"]);
  await raise(
    () => notify.error("Failed", { id: "up", ...explained({ kind: "upgrade", message: "Upgrading", toastId: "fw" }) }),
    ["Upgrading"],
  );
  await raise(() => notify.error("Failed", { id: "fw", ...explained({ kind: "stale" }) }), []);
  // A closed notice goes a little later; nothing may be left running for the next test.
  await waitFor(() => expect(document.querySelector("[data-sonner-toast]")).toBeNull());
});

test("a notice that doesn't go by itself can be closed, whatever else it offers", async () => {
  await clearNotices();
  render(<AppToaster />);
  const action = { label: "Record again", onClick: () => {} };
  act(() => void notify.warning("A recording ended", { duration: Infinity, action }));
  fireEvent.click(await screen.findByRole("button", { name: "Close" }));
  await waitFor(() => expect(document.querySelector("[data-sonner-toast]")).toBeNull());
});

test("a notice that stays follows the language", async () => {
  await clearNotices();
  render(<AppToaster />);
  onTestFinished(async () => {
    await changeLanguage("en");
  });
  const action = lastingAction(
    () => t("common:retry"),
    () => {},
  );
  act(() => tellUser("warning", () => t("common:delete"), { duration: Infinity, action }));
  await waitFor(() => expect(texts()).toEqual([expect.stringMatching(/Delete.*Try again/)]));
  await act(() => changeLanguage("de"));
  await waitFor(() => expect(texts()).toEqual([expect.stringMatching(/Löschen.*Erneut versuchen/)]));
  act(() => void toast.dismiss());
  await waitFor(() => expect(document.querySelector("[data-sonner-toast]")).toBeNull());
});
