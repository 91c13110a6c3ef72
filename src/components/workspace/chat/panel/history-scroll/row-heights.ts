import type { Message } from "#src/utils/chat/timeline/records.ts";

const LINE = 24;
const CHARS_IN_LINE = 84;
const SAID = 84;
const ANSWERED = 100;

const linesOf = (text: string) => Math.ceil(text.length / CHARS_IN_LINE);

/** How high a message will be, roughly, as long as nobody has seen it. */
function guess({ role, content, activities = [] }: Message): number {
  if (role === "user") return SAID + linesOf(content) * LINE;
  const answer = activities.findLast((row) => row.kind === "text");
  return ANSWERED + linesOf(answer?.text || content) * LINE;
}

/** How high the rows of a conversation are. What isn't drawn has the height that it had when it was, or a guess. */
export class RowHeights {
  readonly #measured = new Map<string, number>();
  #width = 0;
  /** What was last asked for. It holds until heights are measured. */
  #above: { messages: readonly Message[]; count: number; height: number } | undefined;

  of(message: Message): number {
    return this.#measured.get(message.id) ?? guess(message);
  }

  sum(messages: readonly Message[], from: number, to: number): number {
    let sum = 0;
    for (let at = from; at < to; at++) sum += this.of(messages[at]!);
    return sum;
  }

  /** How high the first messages are. Another message at the end of a long list doesn't have them counted again. */
  above(messages: readonly Message[], count: number): number {
    const known = this.#above;
    const isKnown =
      known?.count === count && messages.every((message, at) => at >= count || message === known.messages[at]);
    const height = isKnown ? known.height : this.sum(messages, 0, count);
    this.#above = { messages, count, height };
    return height;
  }

  /** Takes the heights of the rows that are drawn. */
  measure(rows: Iterable<Element>, idOf: (row: Element) => string): void {
    this.#above = undefined;
    for (const row of rows) {
      const { width, height } = row.getBoundingClientRect();
      // In another width every text breaks anew.
      if (Math.abs(width - this.#width) > 1) this.#measured.clear();
      this.#width = width;
      this.#measured.set(idOf(row), height);
    }
  }
}
