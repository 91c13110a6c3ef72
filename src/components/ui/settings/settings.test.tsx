import { cleanup, render, renderHook, screen } from "@testing-library/react";
import type { ReactNode } from "react";
import { afterEach, expect, test, vi } from "vitest";
import { type SettingsPageHeader, SettingsPageHeaderContext, useSettingsPageHeader } from "./page-header.ts";
import { ProfileSettingRow } from "./rows.tsx";
import { SubViewLayout } from "./sub-view-layout.tsx";

afterEach(cleanup);

test("a page registers its header once, whatever handler its way back has", () => {
  const registered: SettingsPageHeader[] = [];
  const withdraw = vi.fn();
  const register = (header: SettingsPageHeader) => {
    registered.push(header);
    return withdraw;
  };
  const wrapper = ({ children }: { children: ReactNode }) => (
    <SettingsPageHeaderContext value={register}>{children}</SettingsPageHeaderContext>
  );
  const named: { title: string | null } = { title: "Name" };
  const [older, newer] = [vi.fn(), vi.fn()];
  const page = renderHook(({ title, back }) => useSettingsPageHeader(title, back), {
    wrapper,
    initialProps: { ...named, back: older },
  });
  page.rerender({ title: "Name", back: newer });
  registered[0]?.onBack?.();
  expect([page.result.current, registered.length, older.mock.calls.length, newer.mock.calls.length]).toEqual([
    true,
    1,
    0,
    1,
  ]);
  page.rerender({ title: null, back: newer });
  expect([page.result.current, registered.length, withdraw.mock.calls.length]).toEqual([false, 1, 1]);
});

test("a page without anything for its header has none, and a row without anything at the right ends after its text", () => {
  const { container } = render(
    <SubViewLayout title="Name">
      <ProfileSettingRow label="Theme" actionLabel="Change" />
    </SubViewLayout>,
  );
  expect([container.querySelector("header"), screen.queryByRole("button")]).toEqual([null, null]);
  expect(screen.getByText("Theme").parentElement?.nextSibling).toBeNull();
});
