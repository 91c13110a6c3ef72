import { oneOf, type ReadBy } from "#shared/readers.ts";
import { desktop } from "../desktop.ts";
import { STORAGE_KEYS, storage } from "../storage/index.ts";
import { storedValue } from "../storage/stored-value.ts";

const readTheme = oneOf("dark", "light", "system");
export type Theme = ReadBy<typeof readTheme>;
type Resolved = Exclude<Theme, "system">;

/** Fired on the window after a change that was made in this page; its detail is the theme. */
export const THEME_CHANGED_EVENT = "morvane-theme-changed";

const darkScheme = () => matchMedia("(prefers-color-scheme: dark)");
const schemeNow = (): Resolved => (darkScheme().matches ? "dark" : "light");
const paint = (resolved: Resolved) => document.documentElement.classList.toggle("dark", resolved === "dark");

let choices = 0;

async function tellHost(theme: Theme, resolved: Resolved): Promise<void> {
  const setTheme = desktop()?.setTheme;
  if (!setTheme) return;
  // An answer for "system" can come after the next choice.
  const choice = choices;
  const known = await setTheme(theme).catch(() => null);
  if (theme !== "system" || choice !== choices) return;
  if (known?.resolved) paint(known.resolved);
  // This host doesn't know "system".
  else setTheme(resolved).catch(() => null);
}

function applyTheme(theme: Theme, scheme = schemeNow()): void {
  choices++;
  const resolved = theme === "system" ? scheme : theme;
  paint(resolved);
  void tellHost(theme, resolved);
}

/** Shared by all windows. */
export const storedTheme = storedValue(STORAGE_KEYS.theme, (text) => readTheme(text) ?? "system");

/** What was stored in any other form is put right. */
export function getStoredTheme(): Theme {
  const theme = storedTheme.get();
  storage.keep(STORAGE_KEYS.theme, theme);
  return theme;
}

export function setTheme(wanted: Theme): void {
  const theme = readTheme(wanted) ?? "system";
  storedTheme.set(theme);
  applyTheme(theme);
  dispatchEvent(new CustomEvent(THEME_CHANGED_EVENT, { detail: theme }));
}

/** Applies the stored theme and follows other windows and the system. */
export function initTheme(): () => void {
  applyTheme(getStoredTheme());
  const forget = storedTheme.follow((isElsewhere) => isElsewhere && applyTheme(getStoredTheme()));
  const scheme = darkScheme();
  const follow = () => {
    if (getStoredTheme() === "system") applyTheme("system", schemeNow());
  };
  scheme.addEventListener("change", follow);
  return () => {
    forget();
    scheme.removeEventListener("change", follow);
  };
}
