import { expect, test } from "vitest";
import { signedInApplication } from "../support/signed-in-application.ts";

const PRIVATE = [
  "Dear Anna",
  "Anna",
  "letter.pdf",
  "anna@example.org",
  "+4915112345678",
  "eyJhbGciOi",
  "sk-live-9f8e7d",
];

test("failures are reported only while the user agrees, with their place in the source and nobody's words", async () => {
  const { home, page } = await signedInApplication();
  const { crashReports } = home.clouds.Global;
  const fail = (kind: string) =>
    page.evaluate(
      ([text, name]) => {
        const words = text ?? "";
        setTimeout(() => {
          if (name === "json") JSON.parse(words);
          else if (name === "rejection")
            void Promise.reject(new TypeError(`can't open /home/anna/${words}`, { cause: words }));
          else if (name === "thrown") throw Object.assign(new RangeError(words), { name: `${words}Error` });
          else throw Object.assign(new Error(words), { name });
        });
      },
      [PRIVATE.join(" "), kind],
    );
  /** Now and then the page also reports how long something took, and a slow computer has other troubles to tell. */
  const reported = () =>
    crashReports.flatMap(({ event }) => {
      const { values = [] } = (event["exception"] ?? {}) as { values?: { type: string }[] };
      const type = values.at(-1)?.type;
      return type === undefined || type === "StandstillError" ? [] : [type];
    });
  await page.getByRole("button", { name: "Skills and connections" }).waitFor();
  await fail("BeforeError");

  await page.evaluate(() => void (location.hash += "?settings=privacy"));
  const isOn = page.getByRole("switch", { name: "Send problem reports" });
  const isAllowed = () =>
    page.evaluate(async () => (await globalThis.desktop?.crashReports?.consent?.())?.enabled ?? false);
  const change = async (to: boolean) => {
    await isOn.click();
    await expect.poll(() => isOn.getAttribute("aria-checked")).toBe(String(to));
    await expect.poll(isAllowed).toBe(to);
  };
  await change(true);
  for (const kind of ["json", "rejection", "thrown"]) await fail(kind);
  await expect.poll(() => reported().toSorted()).toEqual(["Error", "SyntaxError", "TypeError"]);

  await change(false);
  await fail("BetweenError");
  await change(true);
  await fail("AfterError");
  // Whatever had left before would be there by now.
  await expect.poll(reported).toContain("AfterError");
  expect(reported().toSorted()).toEqual(["AfterError", "Error", "SyntaxError", "TypeError"]);
  const raw = crashReports.map((report) => report.raw).join("\n");
  for (const word of PRIVATE) expect(raw).not.toContain(word);
  expect(raw).toContain("Unexpected token … is not valid JSON");
});

test("a page that stands still, and one that can't be drawn or crashes, are reported once with their place in the source", async () => {
  const { home, page } = await signedInApplication();
  const { crashReports } = home.clouds.Global;
  await page.getByRole("button", { name: "Skills and connections" }).waitFor();
  await page.evaluate(() => void (location.hash += "?settings=privacy"));
  const reports = page.getByRole("switch", { name: "Send problem reports" });
  await reports.click();
  await expect.poll(() => reports.getAttribute("aria-checked")).toBe("true");
  const reported = (type: string) => crashReports.filter(({ raw }) => raw.includes(`"type":"${type}"`));
  /** Other parts of the page, which sort something in the background, may stumble first. */
  const isInComponent = (type: string) =>
    reported(type).some(({ event }) =>
      /"function":"\w+","filename":"src\/components\/[^"]+\.tsx","lineno":\d+/.test(JSON.stringify(event)),
    );

  await expect
    .poll(() => page.evaluate(async () => (await globalThis.desktop?.crashReports?.consent?.())?.enabled))
    .toBe(true);

  // Something of the application takes for ever.
  let times = 0;
  const standsStill = async () => {
    times++;
    await page.getByRole("button", { name: "Privacy", exact: true }).click();
    await page.evaluate(() => {
      const { toSorted } = Array.prototype;
      Reflect.set(Array.prototype, "toSorted", function (this: unknown[], ...given: []) {
        Reflect.set(Array.prototype, "toSorted", toSorted);
        for (const end = performance.now() + 16_000; performance.now() < end;);
        return toSorted.apply(this, given);
      });
    });
    await page.getByRole("button", { name: "Connections", exact: true }).click();
    const isTold = expect.poll(() => isInComponent("StandstillError"), { timeout: 40_000 }).toBe(true);
    return isTold.then(
      () => true,
      () => false,
    );
  };
  // Where the host itself stood still meanwhile, nobody blames the page.
  await expect.poll(standsStill, { timeout: 200_000 }).toBe(true);
  expect(reported("StandstillError").length).toBeLessThanOrEqual(times);

  await page.getByRole("button", { name: "Privacy", exact: true }).click();
  await page.evaluate(() => {
    Reflect.set(Array.prototype, "toSorted", () => {
      throw new TypeError("Dear Anna");
    });
  });
  await page.getByRole("button", { name: "Connections", exact: true }).click();
  await expect.poll(() => isInComponent("TypeError")).toBe(true);
  expect(JSON.stringify(reported("TypeError"))).not.toContain("Anna");

  const session = await page.context().newCDPSession(page);
  void session.send("Page.crash").catch(() => {});
  await expect.poll(() => reported("PageLostError").length).toBe(1);
});
