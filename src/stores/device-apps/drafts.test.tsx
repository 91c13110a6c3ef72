import { act, renderHook } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { connectedPage } from "#test/support/connected-page.ts";
import { until } from "#test/support/until.ts";
import { useNasAppDrafts } from "./drafts.ts";

test("drafts stay in view when their device can't list them for a moment", async () => {
  vi.spyOn(console, "warn").mockReturnValue();
  const { device } = await connectedPage();
  const { result } = renderHook(useNasAppDrafts);
  await until(() => result.current.drafts.length > 0);
  const { drafts } = result.current;
  device.fail("GET /api/v1/apps", { status: 500 });
  await act(() => result.current.reload());
  expect(result.current.drafts).toEqual(drafts);
  expect(console.warn).toHaveBeenCalled();
});
