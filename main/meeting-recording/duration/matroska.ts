const [EBML, SEGMENT, CLUSTER, INFO] = [0x1a45dfa3, 0x18538067, 0x1f43b675, 0x1549a966];
const [TIMECODE_SCALE, DURATION] = [0x2ad7b1, 0x4489];
const USUAL_SCALE = 1_000_000;

type Element = {
  id: number;
  body: number;
  /** Undefined for one that is written while it grows. */ end: number | undefined;
};

/** A number whose first bits tell its length. */
export function readVint(buffer: Buffer, position: number, keepMarker: boolean, maxLength: number) {
  const first = buffer[position] ?? 0;
  const length = Math.clz32(first) - 23;
  if (first === 0 || length > maxLength || position + length > buffer.length) return undefined;
  let value = keepMarker ? first : first & (0xff >> length);
  let isOpen = (first & (0xff >> length)) === 0xff >> length;
  for (let at = position + 1; at < position + length; at++) {
    value = value * 256 + (buffer[at] ?? 0);
    isOpen &&= buffer[at] === 0xff;
  }
  return { value, length, isOpen };
}

export function readEbmlElement(buffer: Buffer, position: number): Element | undefined {
  const id = readVint(buffer, position, true, 4);
  const size = id && readVint(buffer, position + id.length, false, 8);
  if (!size) return undefined;
  const body = position + id.length + size.length;
  return { id: id.value, body, end: size.isOpen ? undefined : body + size.value };
}

export function matroskaDurationMs(head: Buffer): number | undefined {
  const ebml = readEbmlElement(head, 0);
  if (ebml?.id !== EBML || ebml.end === undefined) return undefined;
  const segment = readEbmlElement(head, ebml.end);
  if (segment?.id !== SEGMENT) return undefined;
  const end = Math.min(segment.end ?? head.length, head.length);
  for (let at = segment.body; at < end;) {
    const child = readEbmlElement(head, at);
    if (child?.end === undefined || child.id === CLUSTER) return undefined;
    if (child.id === INFO) return matroskaInfoDurationMs(head, child.body, Math.min(child.end, end));
    at = child.end;
  }
  return undefined;
}

export function matroskaInfoDurationMs(buffer: Buffer, start: number, end: number): number | undefined {
  let scale = USUAL_SCALE;
  let duration: number | undefined;
  for (let at = start; at < end;) {
    const child = readEbmlElement(buffer, at);
    if (child?.end === undefined || child.end > end) break;
    const length = child.end - child.body;
    if (child.id === TIMECODE_SCALE && length >= 1 && length <= 8) {
      const kept = Math.min(length, 6);
      scale = buffer.readUIntBE(child.end - kept, kept);
    } else if (child.id === DURATION) {
      duration =
        length === 4 ? buffer.readFloatBE(child.body) : length === 8 ? buffer.readDoubleBE(child.body) : undefined;
    }
    at = child.end;
  }
  if (duration === undefined || !Number.isFinite(duration) || duration <= 0 || scale <= 0) return undefined;
  return (duration * scale) / 1_000_000;
}
