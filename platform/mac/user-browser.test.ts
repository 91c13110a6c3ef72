import { expect, test } from "vitest";
import { answerUnasked, besideUser, openingOf } from "./user-browser.ts";

const [chrome, edge] = ["/Applications/Google Chrome.app", "/Applications/Microsoft Edge.app"];
const programs = [`${chrome}/Contents/MacOS/Google Chrome`, `${edge}/Contents/MacOS/Microsoft Edge`] as const;
const page = "https://example.com/a?b";

test("the user's own browser stays theirs where there is another one", () => {
  const chosen = [chrome, edge, "/Applications/Safari.app", ""].map((own) => besideUser(programs, own));
  expect(chosen).toEqual([programs[1], programs[0], programs[0], programs[0]]);
  expect([besideUser([programs[0]], chrome), besideUser([], chrome)]).toEqual([programs[0], undefined]);
});

test.each([
  ["a page that our instance would get", page, chrome, ["/usr/bin/open", ["-n", "-a", chrome, "--args", page]]],
  ["a page for another browser", page, "/Applications/Safari.app", ["/usr/bin/open", [page]]],
  ["a page where nothing is known", page, "", ["/usr/bin/open", [page]]],
  ["a letter", "mailto:ann@example.com", chrome, ["/usr/bin/open", ["mailto:ann@example.com"]]],
])("%s goes to the user's own program", (_, address, own, command) => {
  expect(openingOf(address, own, programs[0])).toEqual(command);
});

test.each([
  ["a link that was clicked elsewhere", page, false, ["-n", "-a", chrome, "--args", page]],
  ["the same while the application is seen", page, true, ["-n", "-a", chrome, "--args", page]],
  ["the icon in the Dock, without a window", "chrome://newtab/", false, "called"],
  ["a new window beside the application's", "edge://newtab/", true, ["-n", "-a", chrome]],
  ["a link that a page opens in a new tab", "", false, undefined],
  ["a file", "file:///etc/passwd", false, undefined],
  ["the browser's settings", "chrome://settings/", true, undefined],
])("what nobody here asked for tells what its user wants: %s", (_, address, isShown, answer) => {
  const expected = Array.isArray(answer) ? ["/usr/bin/open", answer] : answer;
  expect(answerUnasked(address, { ours: programs[0], isShown })).toEqual(expected);
});

test("a browser that is no application of the system is started as it is", () => {
  expect(answerUnasked(page, { ours: "/opt/browser", isShown: false })).toEqual(["/opt/browser", [page]]);
});
