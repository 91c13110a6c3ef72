import { cleanup, render, screen } from "@testing-library/react";
import { expect, onTestFinished, test, vi } from "vitest";
import { ConfirmProvider } from "#src/components/ui/confirm/confirm.tsx";
import { signedInPage } from "#test/support/signed-in-page.ts";
import { AppConnectorAuthorizationLifecycle } from "./frame-connectors.tsx";

test("who agrees to connect a service for an app is led to the settings when that fails", async () => {
  vi.spyOn(console, "warn").mockReturnValue();
  onTestFinished(() => void vi.restoreAllMocks());
  await signedInPage();
  onTestFinished(cleanup);
  const { startConnectorAuthorization: _, ...host } = globalThis.desktop!;
  globalThis.desktop = { ...host, openExternalChecked: async () => false };
  const onSettings = vi.fn();
  render(
    <ConfirmProvider>
      <AppConnectorAuthorizationLifecycle
        title="Notes"
        frame={{ current: null }}
        src="http://127.0.0.1:1/"
        first={{ type: "morvane:authorize", data: { id: "1", provider: "trello" } }}
        onSettings={onSettings}
      />
    </ConfirmProvider>,
  );
  const yes = await screen.findByRole<HTMLButtonElement>("button", { name: "Continue" });
  await expect.poll(() => yes.disabled).toBe(false);
  expect(onSettings).not.toHaveBeenCalled();
  yes.click();
  await expect.poll(() => onSettings.mock.calls.length).toBe(1);
});
