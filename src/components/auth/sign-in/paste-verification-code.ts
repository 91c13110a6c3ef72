import type { ClipboardEvent } from "react";
import { CODE_LENGTH, normalizeVerificationCode } from "#src/utils/account-identifiers.ts";

/** Takes the digits of a pasted text before the field's length limit cuts it anywhere. */
export function pasteVerificationCode(event: ClipboardEvent<HTMLInputElement>, onChange: (code: string) => void): void {
  event.preventDefault();
  const field = event.currentTarget;
  const digits = normalizeVerificationCode(event.clipboardData.getData("text"));
  if (!digits) return;
  const start = field.selectionStart ?? field.value.length;
  const end = field.selectionEnd ?? start;
  const [before, after] = [field.value.slice(0, start), field.value.slice(end)];
  const inserted = digits.slice(0, Math.max(0, CODE_LENGTH - before.length - after.length));
  if (!inserted && start === end) return;
  onChange(before + inserted + after);
  const caret = start + inserted.length;
  queueMicrotask(() => {
    if (field.isConnected && document.activeElement === field) field.setSelectionRange(caret, caret);
  });
}
