import { expect, test } from "vitest";
import { type Random, randomFrom } from "#test/support/random.ts";
import { nextMarkdownChunk } from "./markdown-chunks.ts";
import { type ChunkCursor, nextTextChunk } from "./text-chunks.ts";
import { CHUNKS_START, type Chunker, mountChunk, nextWindowedChunk } from "./windowed-chunks.ts";

/** All chunks of a text that comes in windows, each read only when no chunk is left. */
function chunksOf(windows: string[], next: Chunker): string[] {
  const chunks: string[] = [];
  let [state, read] = [CHUNKS_START, 0];
  for (;;) {
    const found = nextWindowedChunk(state, windows.slice(0, read), read < windows.length, next);
    state = found.chunk ? mountChunk(found.state, found.chunk) : found.state;
    if (found.chunk) chunks.push(found.chunk.text);
    else if (read++ >= windows.length) return chunks;
  }
}

function cutIntoWindows(text: string, next: Random): string[] {
  const windows: string[] = [];
  for (let at = 0; at < text.length;) {
    const end = at + 1 + next(60);
    windows.push(text.slice(at, end));
    at = end;
  }
  return windows;
}

test("a text is the same in chunks, however it was read", () => {
  const next = randomFrom(7);
  const text = Array.from({ length: 300 }, () => "ab😀 ".repeat(next(12))).join("\n");
  for (let run = 0; run < 40; run++) {
    const chunks = chunksOf(cutIntoWindows(text, next), (source, cursor) => nextTextChunk(source, cursor, 50));
    expect(chunks.join("")).toBe(text);
    expect(chunks.every((chunk) => chunk.length <= 100 && chunk.isWellFormed())).toBe(true);
  }
});

const markdownChunks = (text: string, target: number, hardCap?: number, maxLine?: number) => {
  const chunks: string[] = [];
  for (let cursor: ChunkCursor = { offset: 0 }; cursor.offset < text.length;) {
    const chunk = nextMarkdownChunk(text, cursor, target, hardCap, maxLine);
    chunks.push(chunk.text);
    cursor = chunk.cursor;
  }
  return chunks;
};

test.each([
  [
    "between blocks, not within code",
    "one two\n\n```\na\n\nb\n```\n\nend",
    10,
    99,
    ["one two\n\n```\na\n\nb\n```\n\n", "end"],
  ],
  [
    "a long fence is closed and opened again",
    "~~~js\naaaa\nbbbb\ncccc\n~~~\n",
    8,
    14,
    ["~~~js\naaaa\n~~~", "~~~js\nbbbb\ncccc\n~~~\n"],
  ],
  [
    "a table gets its header again",
    "a|b\n-|-\n1|2\n3|4\n5|6\n7|8\n",
    8,
    16,
    ["a|b\n-|-\n1|2\n3|4\n", "a|b\n-|-\n5|6\n7|8\n"],
  ],
  [
    "a line with a mark in its info opens nothing",
    "``` a`b\n\ntext\n\nmore",
    4,
    99,
    ["``` a`b\n\n", "text\n\n", "more"],
  ],
  ["a comment runs over empty lines", "<!-- a\n\nb\n\n-->\n\nend", 6, 99, ["<!-- a\n\nb\n\n-->\n\n", "end"]],
  ["a comment on one line opens nothing", "<!-- a -->\r\n\r\nend text", 6, 99, ["<!-- a -->\r\n\r\n", "end text"]],
  [
    "an item isn't torn from what is indented below it",
    "- a\n\n  b\n\n- c and more",
    3,
    99,
    ["- a\n\n  b\n\n", "- c and more"],
  ],
])("Markdown is cut %s", (_, text, target, hardCap, chunks) => {
  expect(markdownChunks(text, target, hardCap)).toEqual(chunks);
});
