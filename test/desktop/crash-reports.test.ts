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
          else throw Object.assign(new RangeError(words), { name: `${words}Error` });
        });
      },
      [PRIVATE.join(" "), kind],
    );
  const fails = async () => {
    for (const kind of ["json", "rejection", "thrown"]) await fail(kind);
    await page.waitForTimeout(300);
  };
  await page.getByRole("button", { name: "Skills and connections" }).waitFor();
  await fails();
  expect(crashReports).toEqual([]);

  await page.evaluate(() => void (location.hash += "?settings=privacy"));
  const isOn = page.getByRole("switch", { name: "Send problem reports" });
  await isOn.click();
  await expect.poll(() => isOn.getAttribute("aria-checked")).toBe("true");
  await fails();
  await expect.poll(() => crashReports.length).toBe(3);
  const raw = crashReports.map((report) => report.raw).join("\n");
  for (const word of PRIVATE) expect(raw).not.toContain(word);
  expect(raw).toContain("Unexpected token … is not valid JSON");

  await isOn.click();
  await expect.poll(() => isOn.getAttribute("aria-checked")).toBe("false");
  await fails();
  expect(crashReports).toHaveLength(3);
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

  // Something of the application takes for ever.
  await page.evaluate(() => {
    const { toSorted } = Array.prototype;
    Reflect.set(Array.prototype, "toSorted", function (this: unknown[], ...given: []) {
      Reflect.set(Array.prototype, "toSorted", toSorted);
      for (const end = performance.now() + 16_000; performance.now() < end;);
      return toSorted.apply(this, given);
    });
  });
  await page.getByRole("button", { name: "Connections", exact: true }).click();
  await expect.poll(() => reported("StandstillError").length, { timeout: 40_000 }).toBe(1);

  await page.getByRole("button", { name: "Privacy" }).click();
  await page.evaluate(() => {
    Reflect.set(Array.prototype, "toSorted", () => {
      throw new TypeError("Dear Anna");
    });
  });
  await page.getByRole("button", { name: "Connections", exact: true }).click();
  await expect.poll(() => reported("TypeError").length).toBeGreaterThan(0);

  const [stands, thrown] = ["StandstillError", "TypeError"].map((type) => JSON.stringify(reported(type)[0]?.event));
  for (const event of [stands, thrown])
    expect(event).toMatch(/"function":"\w+","filename":"src\/components\/[^"]+\.tsx","lineno":\d+/);
  expect(thrown).not.toContain("Anna");

  const session = await page.context().newCDPSession(page);
  void session.send("Page.crash").catch(() => {});
  await expect.poll(() => reported("PageLostError").length).toBe(1);
});
