import { useEffect } from "react";

/** Whether the last thing before a focus change was a key, so that only then a focus ring or a jump follows. */
let fromKeyboard = false;
let users = 0;
let stop: (() => void) | undefined;

const noteKeyboardFocus = () => {
  fromKeyboard = true;
};
const clearKeyboardFocus = () => {
  fromKeyboard = false;
};

/** True once for a focus change that a key has caused. */
function consumeKeyboardFocus(): boolean {
  const was = fromKeyboard;
  clearKeyboardFocus();
  return was;
}

function listen(): () => void {
  const listeners = new AbortController();
  const capturing = { capture: true, signal: listeners.signal };
  document.addEventListener("keydown", noteKeyboardFocus, capturing);
  document.addEventListener("keyup", clearKeyboardFocus, capturing);
  document.addEventListener("pointerdown", clearKeyboardFocus, capturing);
  return () => listeners.abort();
}

export function useChatKeyboardFocusIntent(): () => boolean {
  useEffect(() => {
    if (users++ === 0) stop = listen();
    return () => {
      if (--users > 0) return;
      stop?.();
      clearKeyboardFocus();
    };
  }, []);
  return consumeKeyboardFocus;
}
