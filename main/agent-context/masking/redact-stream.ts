import { findSecrets } from "./find-secrets.ts";
import { LEFT_CONTEXT, MOST_MATCH } from "./keys.ts";
import type { Range } from "./rule.ts";

const WINDOW = 280 * 1024;
const MASK = "*".charCodeAt(0);

/** Masks the secrets of one file while it is read. What comes out is exactly as long as what went in. */
export class RedactStream {
  maskedBytes = 0;
  /** Bytes that have left already and only tell where keys begin, then those that are still to come. */
  #carry: Buffer = Buffer.alloc(0);
  #context = 0;
  #pending: Buffer[] = [];
  #pendingBytes = 0;

  /** Answers what is final now, often nothing. */
  push(chunk: Uint8Array): Buffer {
    if (chunk.length) {
      // Whoever reads the file may use the same buffer again.
      this.#pending.push(Buffer.from(chunk));
      this.#pendingBytes += chunk.length;
    }
    if (this.#carry.length - this.#context + this.#pendingBytes < WINDOW) return Buffer.alloc(0);
    const window = this.#window();
    const { spans, intervals } = findSecrets(window.toString("latin1"));
    const cut = cutBefore(window.length - MOST_MATCH, intervals);
    if (cut <= this.#context) {
      this.#carry = window;
      return Buffer.alloc(0);
    }
    const final = this.#masked(window, this.#context, cut, spans);
    const kept = Math.max(0, cut - LEFT_CONTEXT);
    this.#carry = window.subarray(kept);
    this.#context = cut - kept;
    return final;
  }

  end(): Buffer {
    const window = this.#window();
    const { spans } = findSecrets(window.toString("latin1"));
    const rest = this.#masked(window, this.#context, window.length, spans);
    this.#carry = Buffer.alloc(0);
    this.#context = 0;
    return rest;
  }

  #window(): Buffer {
    const window = Buffer.concat([this.#carry, ...this.#pending]);
    this.#pending = [];
    this.#pendingBytes = 0;
    return window;
  }

  #masked(window: Buffer, from: number, to: number, spans: readonly Range[]): Buffer {
    const final = Buffer.from(window.subarray(from, to));
    for (const [start, end] of spans) {
      const [first, last] = [Math.max(start, from) - from, Math.min(end, to) - from];
      if (last <= first) continue;
      final.fill(MASK, first, last);
      this.maskedBytes += last - first;
    }
    return final;
  }
}

/** The last place up to here that lies inside of nothing that belongs together. */
function cutBefore(wanted: number, intervals: Range[]): number {
  let cut = wanted;
  // From the last begin backwards, so that each one is looked at once.
  for (const [start, end] of intervals.toSorted((a, b) => b[0] - a[0])) if (start < cut && end > cut) cut = start;
  return cut;
}
