const FACTOR = 16_777_619;

/** 16 digits that stand for a text where the text itself is too long or tells too much. Not for secrets. */
export function shortHash(text: string): string {
  let [first, second] = [0x81_1c_9d_c5, 0x2f_8b_1c_4d];
  for (let at = 0; at < text.length; at++) {
    const unit = text.charCodeAt(at);
    first = Math.imul(first ^ unit, FACTOR) >>> 0;
    second = Math.imul(second ^ unit ^ (first >>> 11), FACTOR) >>> 0;
  }
  return [first, second].map((half) => half.toString(16).padStart(8, "0")).join("");
}
