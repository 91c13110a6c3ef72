import { expect, test } from "vitest";
import { besideUser, openingOf, wishBehind } from "./user-browser.ts";

const [chrome, edge] = ["/Applications/Google Chrome.app", "/Applications/Microsoft Edge.app"];
const programs = [`${chrome}/Contents/MacOS/Google Chrome`, `${edge}/Contents/MacOS/Microsoft Edge`] as const;
const page = "https://example.com/a?b";

test("the user's own browser stays theirs where there is another one", () => {
  const chosen = [chrome, edge, "/Applications/Safari.app", ""].map((own) => besideUser(programs, own));
  expect(chosen).toEqual([programs[1], programs[0], programs[0], programs[0]]);
  expect([besideUser([programs[0]], chrome), besideUser([], chrome)]).toEqual([programs[0], undefined]);
});

test.each([
  ["a page that our instance would get", page, chrome, [programs[0], [page]]],
  ["a page for another browser", page, "/Applications/Safari.app", ["/usr/bin/open", [page]]],
  ["a page where nothing is known", page, "", ["/usr/bin/open", [page]]],
  ["a letter", "mailto:ann@example.com", chrome, ["/usr/bin/open", ["mailto:ann@example.com"]]],
])("%s goes to the user's own program", (_, address, own, command) => {
  expect(openingOf(address, own, programs[0])).toEqual(command);
});

test("a page that nobody asked for tells what its user wants", () => {
  const addresses = [
    page,
    "",
    "about:blank",
    "chrome://newtab/",
    "edge://newtab/",
    "file:///etc/passwd",
    "chrome://settings/",
  ];
  expect(addresses.map(wishBehind)).toEqual(["page", ...Array(4).fill("application"), undefined, undefined]);
});
