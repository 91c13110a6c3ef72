import { expect, test } from "vitest";
import type { ParsedDocumentChunk } from "#src/services/local-server/index.ts";
import { loadParsedSource } from "./parsed-source.ts";

type Asked = { offset?: number | undefined; sourceVersion?: string | undefined };
const chunk = (offset: number, changes: object = {}): ParsedDocumentChunk => ({
  status: "ready",
  content: "ab",
  sourceVersion: "s1",
  artifactVersion: "a1",
  offset,
  nextOffset: offset + 2,
  bodyBytes: 6,
  eof: offset === 4,
  partial: false,
  ...changes,
});

function reader(
  answer: (offset: number) => ParsedDocumentChunk,
  capability: ParsedDocumentChunk["status"] = "supported",
) {
  const asked: Asked[] = [];
  const getParsedDocumentChunk = (_: string, request: Asked & { capabilityOnly?: boolean | undefined } = {}) => {
    if (request.capabilityOnly) return Promise.resolve({ status: capability } as ParsedDocumentChunk);
    asked.push(request);
    return Promise.resolve(answer(request.offset ?? 0));
  };
  return { asked, client: { getParsedDocumentChunk } };
}
const going = () => false;

test("a text is read in steps of one version, and goes on where it ended", async () => {
  const { client, asked } = reader((offset) => chunk(offset, { partial: offset === 2 }));
  const first = await loadParsedSource(client, "/a", going, 3);
  expect(first).toMatchObject({ status: "ready", text: "abab", partial: true, limited: true });
  const next = first?.status === "ready" ? first.next : undefined;
  expect(next).toEqual({ offset: 4, bodyBytes: 6, sourceVersion: "s1", artifactVersion: "a1" });
  expect(await loadParsedSource(client, "/a", going, 3, next)).toMatchObject({ text: "ab", limited: false });
  expect(asked.map(({ sourceVersion }) => sourceVersion)).toEqual([undefined, "s1", "s1"]);
});

test("what isn't one text of one version is told, not shown", async () => {
  const load = (answer: Parameters<typeof reader>[0], capability?: ParsedDocumentChunk["status"]) =>
    loadParsedSource(reader(answer, capability).client, "/a", going);
  expect(await load((offset) => chunk(offset, { sourceVersion: `s${offset}` }))).toEqual({ status: "changed" });
  expect(await load(() => chunk(9))).toEqual({ status: "changed" });
  expect(await load(() => ({ status: "processing" }))).toEqual({ status: "processing" });
  expect(await load(chunk, "ready")).toEqual({ status: "failed" });
  expect(await load(chunk, "unsupported")).toEqual({ status: "unsupported" });
  expect(await loadParsedSource({}, "/a", going)).toEqual({ status: "unsupported" });
  expect(await loadParsedSource(reader(chunk).client, "/a", () => true)).toBeUndefined();
  await expect(load(() => chunk(0, { nextOffset: 0 }))).rejects.toThrow("made no progress");
});
