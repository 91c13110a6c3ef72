import { WINDOW } from "../kept/open-windows.ts";

let count = 0;

/**
 * Names an entry beside that of a composer, which only this window changes: all windows write into the one of the composer.
 * Once this window has gone, what is left there goes into that one.
 */
export const ownEntry = (composer: string): string => [composer, WINDOW, ++count].join("\n");

/** Whose entry it is. Undefined for a composer's own. */
export function ownerOf(name: string): { composer: string; window: string } | undefined {
  const [composer = "", window, number] = name.split("\n");
  return window && number ? { composer, window } : undefined;
}

const FORM = "form ";

/** Names what stands in a form among what stands in composers. */
export const formEntry = (form: string): string => FORM + form;

export const isForm = (name: string): boolean => name.startsWith(FORM);

/** Whether the words wait for a form that isn't open in this window. */
export const isLeftInForm = (name: string): boolean => isForm(name) && ownerOf(name)?.window !== WINDOW;
