/** Whether a key press belongs to an input method that is still composing a word. No shortcut may act on it. */
export const isComposing = (event: { isComposing: boolean; keyCode: number }): boolean =>
  event.isComposing || event.keyCode === 229;
