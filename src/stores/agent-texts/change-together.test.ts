import { expect, test } from "vitest";
import { until } from "#test/support/until.ts";
import { changeTogether } from "./change-together.ts";

type Change = (text: string) => string;
const add =
  (line: string): Change =>
  (text) =>
    `${text}\n${line}`;

/** A text on a device that others change while writes are on their way there, and right after each has arrived. */
function sharedText(first: string, meanwhile: Change[][], since: Change[] = []) {
  let [now, reads] = [first, 0];
  return {
    now: () => now,
    read: async () => {
      reads++;
      return now;
    },
    write: async (text: string) => {
      for (const change of meanwhile.shift() ?? []) {
        now = change(now);
        const before = reads;
        await until(() => reads > before);
      }
      now = text;
      const later = since.shift();
      if (later) now = later(now);
      return text;
    },
  };
}

const edit: Change = (text) => text.replace("bins on Monday", "bins on Friday");
test.each<[string, Change, Change[][], Change[], string]>([
  ["nobody else", edit, [], [], "bins on Friday\nlikes tea"],
  ["two others before it has arrived", edit, [[add("cat"), add("dog")]], [], "bins on Friday\nlikes tea\ncat\ndog"],
  ["others before and after that", edit, [[add("cat")]], [add("dog")], "bins on Friday\nlikes tea\ncat\ndog"],
  ["another one during the second try", edit, [[add("cat")], [add("dog")]], [], "bins on Friday\nlikes tea\ncat\ndog"],
  ["somebody who takes a line away", edit, [[(text) => text.replace("\nlikes tea", "")]], [], "bins on Friday"],
])("a slow write and %s: all that was written is there", async (_, change, meanwhile, since, result) => {
  const text = sharedText("bins on Monday\nlikes tea", meanwhile, since);
  const answer = await changeTogether(text, change);
  expect([text.now().split("\n").sort(), answer]).toEqual([result.split("\n").sort(), text.now()]);
});

test("what others have written in the very thing that was to go is there again, and its user hears of it", async () => {
  const text = sharedText("bins\ntea", [[(now) => now.replace("bins", "bins and paper")]]);
  const remove: Change = (now) => {
    if (now.includes("bins and")) throw new Error("changed");
    return now.replace("bins\n", "");
  };
  await expect(changeTogether(text, remove)).rejects.toThrow("changed");
  expect(text.now()).toBe("bins and paper\ntea");
});
