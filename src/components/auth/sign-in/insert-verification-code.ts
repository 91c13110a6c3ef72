import { CODE_LENGTH, normalizeVerificationCode } from "#src/utils/account-identifiers.ts";

/** Takes the digits of a text that comes at once, before the field's length limit cuts it anywhere. */
export function insertVerificationCode(field: HTMLInputElement, text: string, onChange: (code: string) => void): void {
  const digits = normalizeVerificationCode(text);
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
