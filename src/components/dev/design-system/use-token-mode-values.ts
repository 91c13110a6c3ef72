import { useLayoutEffect, useState } from "react";

export type ModeValues = { light: string; dark: string };

/** What each property is in both themes. The page is read in the other one too, and is back before it is painted. */
function readTokenModes(names: readonly string[]): Map<string, ModeValues> {
  const { classList } = document.documentElement;
  const wasDark = classList.contains("dark");
  const style = getComputedStyle(document.documentElement);
  const read = (isDark: boolean) => {
    classList.toggle("dark", isDark);
    return names.map((name) => style.getPropertyValue(name).trim());
  };
  try {
    const [light, dark] = [read(false), read(true)];
    return new Map(names.map((name, at) => [name, { light: light[at] ?? "", dark: dark[at] ?? "" }]));
  } finally {
    classList.toggle("dark", wasDark);
  }
}

/** `names` must stay the same list. */
export function useTokenModeValues(names: readonly string[]): ReadonlyMap<string, ModeValues> {
  const [values, setValues] = useState<ReadonlyMap<string, ModeValues>>(new Map());
  // Read as soon as the styles are there, and before anything is painted.
  // oxlint-disable-next-line react/set-state-in-effect
  useLayoutEffect(() => setValues(readTokenModes(names)), [names]);
  return values;
}
