import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import { type ExitGuard, SettingsExitGuardContext } from "#src/components/ui/settings/page-header.ts";
import { signedInPage } from "#test/support/signed-in-page.ts";
import { TwoFactorPage } from "./two-factor-page.tsx";

afterEach(cleanup);

test("nobody leaves between the end of the old backup codes and the sight of the new ones", async () => {
  const { home } = await signedInPage();
  const cloud = home.clouds.Global;
  const account = cloud.account("demo@example.com");
  if (account) account.totp = "JBSWY3DPEHPK3PXP";
  cloud.fail("POST /api/vorn/v1/me/mfa/backup-codes", { hold: "codes" });
  let guard: ExitGuard | undefined;
  render(
    <SettingsExitGuardContext value={(next) => void (guard = next)}>
      <TwoFactorPage />
    </SettingsExitGuardContext>,
  );
  fireEvent.click(await screen.findByRole("button", { name: "New codes" }));
  await home.world.holds.held("codes");
  const meanwhile = guard;
  home.world.holds.release("codes");
  await screen.findByText("Save these codes");
  expect([meanwhile, guard]).toMatchObject([{ locked: true }, { dirty: true, locked: false }]);
});
