import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import { type ExitGuard, SettingsExitGuardContext } from "#src/components/ui/settings/page-header.ts";
import { signedInPage } from "#test/support/signed-in-page.ts";
import { TwoFactorPage } from "./two-factor-page.tsx";

afterEach(cleanup);

test.each(["INVALID_PASSWORD", ""])(
  "a mistyped password that is refused with 401 %s signs nobody out",
  async (reason) => {
    const { home } = await signedInPage();
    home.world.refuses = ({ path }) =>
      path.endsWith("/totp/init") ? { status: 401, json: { code: "unauthorized", reason } } : undefined;
    render(<TwoFactorPage />);
    fireEvent.click(await screen.findByRole("button", { name: "Turn on" }));
    fireEvent.change(screen.getByLabelText("Your password"), { target: { value: "mistyped" } });
    fireEvent.click(screen.getByRole("button", { name: "Continue" }));
    await screen.findByText("This isn’t your password.");
  },
);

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
