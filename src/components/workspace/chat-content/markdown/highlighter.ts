import { common, createLowlight } from "lowlight";

/** The highlighter with the languages that replies have most. Loaded with the first block of code. */
const lowlight = createLowlight(common);

export function highlight(language: string, code: string) {
  return lowlight.registered(language) ? lowlight.highlight(language, code).children : undefined;
}
