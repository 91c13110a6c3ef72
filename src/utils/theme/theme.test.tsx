import { afterEach, beforeEach, expect, test } from "vitest";
import { fillStorage } from "#test/support/full-storage.ts";
import { getStoredTheme, initTheme, setTheme, type Theme, THEME_CHANGED_EVENT } from "./index.ts";

type Resolved = { resolved?: "dark" | "light" } | null;
const key = "morvane_theme";
const root = document.documentElement;
const settled = () => new Promise((resolve) => setTimeout(resolve));

let told: string[];
let answers: (theme: string) => Promise<Resolved>;
let end: () => void;

beforeEach(() => {
  told = [];
  answers = () => Promise.resolve(null);
  globalThis.desktop = {
    setTheme(theme) {
      told.push(theme);
      return answers(theme);
    },
  };
  end = () => {};
});
afterEach(() => {
  end();
  globalThis.desktop = undefined;
  root.className = "";
  localStorage.clear();
});

// The system of these tests is light.
test.each<[string, string | null, () => Promise<Resolved>, boolean, string, string[]]>([
  ["nothing stored", null, () => Promise.resolve({}), false, "system", ["system", "light"]],
  ["no theme word", "blue", () => Promise.resolve({ resolved: "dark" }), true, "system", ["system"]],
  ["a host without an answer", "system", () => Promise.reject(new Error("old")), false, "system", ["system", "light"]],
  ["a choice", "dark", () => Promise.resolve({ resolved: "light" }), true, "dark", ["dark"]],
])("start with %s", async (_name, stored, answer, dark, kept, calls) => {
  if (stored !== null) localStorage.setItem(key, stored);
  answers = answer;
  end = initTheme();
  await settled();
  expect({ dark: root.classList.contains("dark"), kept: localStorage.getItem(key), told }).toEqual({
    dark,
    kept,
    told: calls,
  });
});

test("a choice holds for its page also when nothing more can be stored", () => {
  const makeRoom = fillStorage();
  setTheme("dark");
  makeRoom();
  expect(root.classList.contains("dark")).toBe(true);
});

test("a late answer for system doesn't change a newer choice", async () => {
  const { promise, resolve } = Promise.withResolvers<Resolved>();
  answers = (theme) => (theme === "system" ? promise : Promise.resolve(null));
  setTheme("system");
  setTheme("light");
  resolve({ resolved: "dark" });
  await settled();
  expect([root.classList.contains("dark"), told]).toEqual([false, ["system", "light"]]);
});

test("only a change of this page is announced, and other windows' changes are shown", () => {
  const announced: Theme[] = [];
  const hear = (event: Event) => announced.push((event as CustomEvent<Theme>).detail);
  addEventListener(THEME_CHANGED_EVENT, hear);
  end = initTheme();
  setTheme("light");
  localStorage.setItem(key, "dark");
  dispatchEvent(new StorageEvent("storage", { key }));
  expect([root.classList.contains("dark"), getStoredTheme(), announced]).toEqual([true, "dark", ["light"]]);
  removeEventListener(THEME_CHANGED_EVENT, hear);
});
