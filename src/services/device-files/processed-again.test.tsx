import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { clientForTest } from "#test/support/device-client.ts";
import { type FoundFile, searchMeanings, searchWords } from "./search.ts";

test.each(["one file", "all that failed"])(
  "a file that the device couldn't read is found by its words once it was processed again: %s",
  async (what) => {
    const { client, device, files } = await clientForTest();
    await mkdir(join(files, "House"));
    await writeFile(join(files, "House", "Letter.md"), "About the boiler.");
    device.failProcessing("document", "/House/Letter.md");
    const legs = { signal: new AbortController().signal, admits: () => true };
    const found = async (keyword: string) => {
      const words: FoundFile[] = [];
      await searchWords(client, { keyword, size: 10 }, { ...legs, onHit: (hit) => void words.push(hit) });
      const meanings = await searchMeanings(client, keyword, legs);
      return [words, meanings].map((hits) => (hits === "unavailable" ? hits : hits.map(({ path }) => path)));
    };
    const there = [["/House/Letter.md"], ["/House/Letter.md"]];
    expect(await found("boiler")).toEqual([[], []]);
    expect(await found("letter")).toEqual(there);
    const [failed] = (await client.listPipelineFiles("document")).files;
    expect(failed).toMatchObject({ path: "/House/Letter.md", status: "failed" });
    await (what === "one file" ? client.retryDocument(failed!.path) : client.retryPipeline("document"));
    expect(await found("boiler")).toEqual(there);
  },
);
