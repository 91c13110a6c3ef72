import { expect, test } from "vitest";
import { parseIntegrationSettingsTarget } from "#shared/integration-settings.ts";
import type { LinkSource } from "./external-addresses.ts";
import { OutsideAddresses } from "./open-outside.ts";
import { hasMailProgram } from "./mail-program.ts";

function outside(lookup?: (address: string) => Promise<string>) {
  const opened: string[] = [];
  const logged: string[] = [];
  const addresses = new OutsideAddresses(
    async (address) => {
      if (address.includes("broken")) throw new Error("no program for it");
      opened.push(address);
      return !address.includes("declined");
    },
    {
      origin: "http://app.shell.localhost",
      connectorScheme: "morvanedesktop",
      supportAddress: "help@morvane.example",
      lookup,
    },
    (_, message) => logged.push(message),
  );
  return { addresses, opened, logged };
}

test.each<[string, LinkSource, boolean]>([
  ["OTPAUTH://totp/a?secret=x", "ipc", true],
  ["otpauth://totp/a?secret=x", "window-open", false],
  ["tg://resolve?domain=a", "navigation", true],
  ["tg://join?invite=a", "ipc", false],
  ["HTTPS://example.com/a", "window-open", true],
  ["mailto:a@b.example", "navigation", true],
  ["file:///etc/passwd", "ipc", false],
  ["javascript:alert(1)", "window-open", false],
  ["data:text/html,x", "navigation", false],
  ["http://app.shell.localhost/other.html?token=secret", "navigation", false],
  ["MorvaneDesktop://connectors/callback?state=0123456789abcdef", "window-open", true],
  ["morvanedesktop://connectors/callback?state=short", "window-open", false],
  ["morvanedesktop://anything", "window-open", false],
  ["morvanedesktop-global://anything", "window-open", true],
  ["https://declined.example", "ipc", false],
  ["https://broken.example", "ipc", false],
])("%s from %s opens outside: %s", async (address, source, opens) => {
  const { addresses, logged } = outside();
  expect(await addresses.openAllowedExternalUrl(address, source)).toBe(opens);
  expect(logged).toHaveLength(opens ? 0 : 1);
  expect(logged.join()).not.toMatch(/secret=x|token=secret|alert/);
});

test("no link gives a file of this computer to a mail program", async () => {
  const { addresses, opened } = outside();
  await addresses.openAllowedExternalUrl("MAILTO:a@b.example?Attach=/etc/passwd&subject=a%20b&%61ttachment=x", "ipc");
  await addresses.openAllowedExternalUrl("mailto:a&b@b.example?attach=/etc/passwd", "window-open");
  await addresses.openAllowedExternalUrl("https://b.example/?attach=1&b", "navigation");
  expect(opened).toEqual(["MAILTO:a@b.example?subject=a%20b", "mailto:a&b@b.example", "https://b.example/?attach=1&b"]);
});

test.each([
  ["https://example.com", true],
  ["https://user:pass@example.com", false],
  ["mailto:help@morvane.example", true],
  ["mailto:help@morvane.example?subject=Hello", true],
  ["mailto:help@morvane.example?subject=a&subject=b", false],
  ["mailto:help@morvane.example?body=a", false],
  ["mailto:help@morvane.example?subject=a%0Ab", false],
  ["mailto:other@morvane.example", false],
  ["otpauth://totp/a", false],
  ["nothing", false],
])("checked opening of %s: %s", async (address, opens) => {
  const { addresses, opened } = outside();
  expect(await addresses.openExternalChecked(address)).toBe(opens);
  expect(opened).toHaveLength(opens ? 1 : 0);
});

test.each([
  ["a mail program", { mailto: "thunderbird.desktop", https: "firefox.desktop" }, true],
  ["a browser by name", { mailto: "Firefox.desktop" }, false],
  ["the program that also shows web pages", { mailto: "netsurf.desktop", https: "NetSurf.desktop" }, false],
  ["nothing", { mailto: " " }, false],
  ["no answer", {}, true],
])("mail goes to %s", async (_, programs: Record<string, string>, expected) => {
  const lookup = async (address: string) => {
    const program = programs[address.slice(0, address.indexOf(":"))];
    if (program === undefined) throw new Error("unknown");
    return program;
  };
  expect(await hasMailProgram("mailto:a@b.example", lookup)).toBe(expected);
  const { addresses } = outside(lookup);
  expect(await addresses.openExternalChecked("mailto:help@morvane.example")).toBe(expected);
});

test.each([
  [
    { settings: "im", imAgent: " a ", route: "/x", token: "t" },
    { settings: "im", imAgent: "a" },
  ],
  [{ settings: "im", imAgent: "  " }, { settings: "im" }],
  [{ settings: "im", imAgent: "x".repeat(513) }, null],
  [{ settings: "im", imAgent: "a\nb" }, null],
  [{ settings: "im", imAgent: 5 }, null],
  [{ settings: "account" }, null],
  [["im"], null],
])("integration settings target %#", (value, expected) => {
  expect(parseIntegrationSettingsTarget(value)).toEqual(expected);
});
