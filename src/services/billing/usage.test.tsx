import { expect, test } from "vitest";
import { payingPage } from "#test/support/paying-page.ts";
import { fetchCreditUsageSummary } from "./usage.ts";

test("what was used on a day that the calendar doesn't have is no figure, and no empty list either", async () => {
  await payingPage("Global");
  const { netFetch } = globalThis.desktop ?? {};
  const usedOn = (date: string) => {
    globalThis.desktop = {
      ...globalThis.desktop,
      netFetch: async (request) => {
        const answer = await netFetch!(request);
        const body = JSON.stringify({ total: 1, buckets: [{ date, total: 1 }] });
        return request.url.includes("/ledger/summary") ? { ...answer, body } : answer;
      },
    };
    const asked = { startTime: "2026-02-01T00:00:00Z", endTime: "2026-03-01T00:00:00Z", timeZone: "UTC" };
    return fetchCreditUsageSummary(asked);
  };
  expect((await usedOn("2026-02-28")).buckets).toEqual([{ date: "2026-02-28", total: 1 }]);
  for (const date of ["2026-02-30", "2026-2-3", "2026-13-01"])
    await expect(usedOn(date), date).rejects.toThrow("invalid day");
});
