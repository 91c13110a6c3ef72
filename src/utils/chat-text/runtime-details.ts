/**
 * Agents keep their working space in step with a few fields that mean nothing to people. They may quote them; the
 * reply bubble leaves them out.
 */
const FOCUS_PROTOCOL_FIELD = /\bfocus_(?:space_)?(?:id|revision|version|operation_id|idempotency_key)\b/i;
const INTERNAL_FIELD =
  /^(?:focus_(?:space_)?)?(?:id|revision|version|operation_id|idempotency_key|expected_revision|expected_version)\s*(?:[:：=]|$)/i;
const INTERNAL_IDENTIFIER = /\s?\bfocus_(?:op|rev|key)_[\w-]{8,64}/gi;

/** A line without the marks of lists, quotes, code and emphasis. */
const plainLine = (line: string): string => line.replace(/^[\s>*+-]+|[`*"]|,\s*$/g, "").trim();

export function redactFocusRuntimeDetails(value: string): string {
  if (!FOCUS_PROTOCOL_FIELD.test(value)) return value;
  const lines = value.split("\n");
  const kept: string[] = [];
  for (let at = 0; at < lines.length; at++) {
    const plain = plainLine(lines[at]!);
    if (!INTERNAL_FIELD.test(plain)) {
      kept.push(lines[at]!);
      continue;
    }
    // The value may stand alone in the next line.
    const hasValue = Boolean(plain.split(/[:：]/)[1]?.trim());
    if (!hasValue && /^\d+$/.test(plainLine(lines[at + 1] ?? ""))) at++;
  }
  return kept
    .join("\n")
    .replace(INTERNAL_IDENTIFIER, "")
    .replace(/\n{3,}/g, "\n\n")
    .trim();
}
