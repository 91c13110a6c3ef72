import { expect, test } from "vitest";
import { randomFrom } from "#test/support/random.ts";
import { joinTexts } from "./merge.ts";
import { addedTo, placeOf, SharedDrafts, withBothEdits } from "./shared.ts";
import { draftIn, type Drafts } from "./stored.ts";

/** Storage as browsers share it: each window reads its own copy, and hears of what others write in the order of arrival. */
class Browser {
  stored: Drafts | undefined;
  readonly windows: Window[] = [];
  /** What has been written and hasn't arrived yet, in the order of each window. */
  arrive(window: Window): void {
    const [written, ...later] = window.onItsWay;
    if (!written) return;
    window.onItsWay = later;
    this.stored = written;
    for (const one of this.windows) one.news.push({ written, by: window });
  }
}

class Window {
  onItsWay: Drafts[] = [];
  news: { written: Drafts; by: Window }[] = [];
  #copy: Drafts | undefined;
  readonly drafts: SharedDrafts;
  readonly name: string;

  constructor(name: string, browser: Browser) {
    this.name = name;
    this.#copy = browser.stored;
    browser.windows.push(this);
    const store = (drafts: Drafts) => {
      this.#copy = drafts;
      this.onItsWay.push(drafts);
    };
    this.drafts = new SharedDrafts(name, { load: () => this.#copy, store });
  }

  hear(): void {
    const next = this.news.shift();
    if (!next || next.by === this) return;
    const isOver = this.onItsWay.length > 0 || this.news.some(({ by }) => by === this);
    if (!isOver) this.#copy = next.written;
    this.drafts.hear(isOver ? next.written : undefined);
  }

  text(composer = "box"): string {
    return draftIn(this.drafts.now.buckets, "s", composer).text;
  }
  write(text: string, composer = "box", isTyped = false): void {
    this.drafts.change(placeOf("s", composer), { text, skill: undefined }, isTyped);
  }
}

/**
 * Plays a user with two or three windows on a computer that is slow now and then. They look at a text before they send it,
 * but go on in another window at once. Answers the words that are lost, or there more than once.
 */
function playWindows(seed: number, mayFail: boolean) {
  const random = randomFrom(seed);
  const browser = new Browser();
  const windows = ["a", "b", "c"].slice(random(2)).map((name) => new Window(name, browser));
  const pick = () => windows[random(windows.length)] as Window;
  let hand = pick();
  /** Where the last message has left. */
  let sender: Window | undefined;
  let leaving: { from: Window; entry: string; text: string }[] = [];
  const sent: string[] = [];
  let words = 0;
  let entries = 0;

  const settle = () => {
    while (windows.some((one) => one.onItsWay.length + one.news.length > 0))
      for (const one of windows) {
        browser.arrive(one);
        one.hear();
      }
  };
  const back = (window: Window, entry: string) =>
    window.drafts.together(() => {
      const text = window.text(entry);
      window.write("", entry);
      window.write(joinTexts([text, window.text()]));
    });
  const steps: Record<string, [weight: number, act: () => void]> = {
    arrive: [8, () => browser.arrive(pick())],
    hear: [8, () => pick().hear()],
    type: [
      4,
      () => {
        if (hand === sender) sender = undefined;
        hand.write(`${hand.text()}<${words++}>`, "box", true);
      },
    ],
    goElsewhere: [
      1,
      () => {
        if (!sender) settle();
        sender = undefined;
        hand = pick();
      },
    ],
    send: [
      2,
      () => {
        settle();
        const text = hand.text();
        if (text === "") return;
        const entry = `leaving ${++entries}`;
        hand.drafts.together(() => {
          hand.write("");
          hand.write(text, entry);
        });
        leaving.push({ from: hand, entry, text });
        sender = hand;
      },
    ],
    answer: [
      2,
      () => {
        const [one] = leaving.splice(0, 1);
        if (one && mayFail && random(3) === 0) back(one.from, one.entry);
        else if (one) {
          sent.push(one.text);
          one.from.write("", one.entry);
        }
      },
    ],
    close: [
      mayFail ? 1 : 0,
      () => {
        const closing = leaving[0]?.from;
        if (!closing || windows.length === 1) return;
        settle();
        windows.splice(windows.indexOf(closing), 1);
        if (hand === closing) hand = pick();
        // One of the others cares for what it leaves behind.
        for (const one of leaving) if (one.from === closing) back(windows[0] as Window, one.entry);
        leaving = leaving.filter((one) => one.from !== closing);
      },
    ],
  };
  const all = Object.values(steps);
  for (let count = 0; count < 60; count++) {
    let at = random(all.reduce((sum, [weight]) => sum + weight, 0));
    all.find(([weight]) => (at -= weight) < 0)?.[1]();
  }
  settle();
  const texts = new Set(windows.map((one) => one.text()));
  const everything = [...sent, ...leaving.map(({ text }) => text), ...texts].join("");
  const times = Array.from({ length: words }, (_, word) => everything.split(`<${word}>`).length - 1);
  return {
    seed,
    shown: texts.size,
    lost: times.filter((count) => count === 0),
    double: times.filter((count) => count > 1),
  };
}

test("in whatever order windows hear of each other, each word is sent or still there, once", () => {
  for (let seed = 0; seed < 500; seed++)
    expect(playWindows(seed, false)).toEqual({ seed, shown: 1, lost: [], double: [] });
});

test("no word is lost when messages are refused or end with their window", () => {
  for (let seed = 0; seed < 500; seed++) expect(playWindows(seed, true)).toMatchObject({ seed, shown: 1, lost: [] });
});

test.each([
  ["sent, and written on elsewhere", "buy milk", "", "buy milk and", " and"],
  ["come back, and begun anew elsewhere", "", "buy milk", "b", "buy milk\nb"],
  ["come back before what was written since", "b", "buy milk\nb", "but", "buy milk\nbut"],
  ["changed here and there", "one two", "one 2", "1 two", "1 2"],
  ["changed in the same place", "one", "two", "three", "two\nthree"],
])("a text that was %s", (_, before, one, other, both) => {
  expect(withBothEdits(before, one, other)).toBe(both);
});

test.each([
  ["nothing, if the last letters hadn't come yet", "buy milk", "buy mil", ""],
  ["what stands before it", "buy milk", "Please buy milk", "Please "],
  ["all, if other words were changed", "buy milk now", "buy oats now", "buy oats now"],
])("of a text that another window has sent there stays %s", (_, sent, text, left) => {
  expect(addedTo(sent, text)).toBe(left);
});
