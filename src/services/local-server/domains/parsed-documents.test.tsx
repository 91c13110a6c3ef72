import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { clientForTest } from "#test/support/device-client.ts";
import { parsedDocumentChunk } from "./parsed-documents.ts";

test("a document comes in pieces of one version", async () => {
  const { client, device, files } = await clientForTest();
  const text = "ü".repeat(40_000);
  await writeFile(join(files, "a.md"), text);
  const first = await client.getParsedDocumentChunk("/a.md");
  if (first.status !== "ready") throw new Error(first.status);
  const { sourceVersion, artifactVersion, nextOffset: offset } = first;
  const second = await client.getParsedDocumentChunk("/a.md", { offset, sourceVersion, artifactVersion });
  expect(second).toMatchObject({ status: "ready", eof: true, bodyBytes: 80_000 });
  expect(first.content + ("content" in second ? second.content : "")).toBe(text);
  expect(await client.getParsedDocumentChunk("/a.md", { offset, sourceVersion: "v0" })).toEqual({ status: "changed" });

  expect(await client.getParsedDocumentChunk("/a.md", { capabilityOnly: true })).toEqual({ status: "supported" });
  device.fail("GET /api/v1/file/content", { status: 404, json: { code: 404, error: { type: "not_found" } } });
  expect(await client.getParsedDocumentChunk("", { capabilityOnly: true })).toEqual({ status: "unsupported" });
  const none = { status: 200, json: { code: 64_000 } };
  device.fail("GET /api/v1/file/content", none);
  device.fail("GET /api/v1/file/content", none);
  expect(await client.getParsedDocumentChunk("", { capabilityOnly: true })).toEqual({ status: "unsupported" });
  await expect(client.getParsedDocumentChunk("/a.md")).rejects.toMatchObject({ code: 64_000 });
});

const chunk = {
  representation: "canonical-markdown",
  status: "ready",
  content: "aü",
  source_version: "s1",
  artifact_version: "a1",
  offset: 3,
  next_offset: 6,
  body_bytes: 9,
  eof: false,
};
const evidence = (untranscribed_visual_pages: unknown) => ({ visual_evidence: { untranscribed_visual_pages } });

test.each([
  [{ representation: "html" }, { status: "unsupported" }],
  [{ status: "processing" }, { status: "processing" }],
  [{ status: "changed" }, { status: "changed" }],
  [{ page_count: 0 }, { status: "ready", partial: false, nextOffset: 6 }],
  [evidence(null), { status: "ready", partial: false }],
  [
    { page_count: 4, ...evidence([2, 5]) },
    { partial: true, pageCount: 4 },
  ],
])("a piece with %o reads %o", (fields, read) => {
  expect(parsedDocumentChunk({ ...chunk, ...fields }, 3)).toMatchObject(read);
});

test.each([
  [{ offset: 0 }, "chunk"],
  [{ eof: true }, "chunk"],
  [{ content: "", next_offset: 3 }, "chunk"],
  [{ body_bytes: 5 }, "chunk"],
  [{ source_version: "" }, "chunk"],
  [{ content: "abcd" }, "byte offsets"],
  [{ content: "a".repeat(65_537), next_offset: 65_540, body_bytes: 65_541 }, "byte offsets"],
  [evidence([3, 3]), "coverage"],
  [evidence([0]), "coverage"],
  [evidence("all"), "coverage"],
])("a piece with %o is refused for its %s", (fields, what) => {
  expect(() => parsedDocumentChunk({ ...chunk, ...fields }, 3)).toThrow(`Invalid parsed document ${what}`);
});
