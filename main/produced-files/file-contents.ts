const latin1 = (bytes: Uint8Array) => Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString("latin1");

export const isPdf = (bytes: Uint8Array): boolean =>
  bytes.length >= 16 &&
  /^%PDF-1\.\d/.test(latin1(bytes.subarray(0, 8))) &&
  /%%EOF[\t\n\v\f\r \0]*$/.test(latin1(bytes.subarray(-1024)));

/** Whole from its header to its last chunk. */
export function isPng(bytes: Uint8Array): boolean {
  if (bytes.length < 45 || latin1(bytes.subarray(0, 8)) !== "\x89PNG\r\n\x1a\n") return false;
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  for (let at = 8; at + 12 <= bytes.length;) {
    const length = view.getUint32(at);
    const kind = latin1(bytes.subarray(at + 4, at + 8));
    const end = at + 12 + length;
    if (end > bytes.length) return false;
    if (at === 8 && (kind !== "IHDR" || length !== 13 || !view.getUint32(16) || !view.getUint32(20))) return false;
    if (kind === "IEND") return length === 0 && end === bytes.length;
    at = end;
  }
  return false;
}

export function isPlainText(bytes: Uint8Array): boolean {
  try {
    const text = new TextDecoder("utf-8", { fatal: true }).decode(bytes);
    // oxlint-disable-next-line no-control-regex
    return text.trim() !== "" && !/[\0-\x08\x0b\x0c\x0e-\x1f]/.test(text);
  } catch {
    return false;
  }
}

/** Begins with a file, or is empty, and ends with a directory that lies within the bytes. */
export function isZip(bytes: Uint8Array): boolean {
  const end = latin1(bytes.subarray(-65_557)).lastIndexOf("PK\x05\x06");
  const at = Math.max(0, bytes.length - 65_557) + end;
  if (end < 0 || at + 22 > bytes.length) return false;
  const view = new DataView(bytes.buffer, bytes.byteOffset + at);
  const [size, offset, comment] = [view.getUint32(12, true), view.getUint32(16, true), view.getUint16(20, true)];
  if (at + 22 + comment !== bytes.length) return false;
  // Archives of more than 4 GB, which nobody hands over in one piece, say it elsewhere.
  return offset + size <= at && (at === 0 || latin1(bytes.subarray(0, 4)) === "PK\x03\x04");
}
