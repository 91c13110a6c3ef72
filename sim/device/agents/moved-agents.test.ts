import { createHash } from "node:crypto";
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { temporaryFolder } from "#test/support/temporary-folder.ts";
import { zipOf } from "../../zip.ts";
import { TestClient } from "../test-client.ts";

const claude = [
  {
    type: "user",
    timestamp: "2026-12-01T10:00:00Z",
    message: { role: "user", content: 'Why does the "night" test hang?' },
  },
  {
    type: "assistant",
    message: { role: "assistant", content: [{ type: "text", text: "The timer is never cleared." }] },
  },
];
const codex = [
  { type: "session_meta", payload: { id: "x", cwd: "/w/shed" } },
  {
    type: "response_item",
    payload: { type: "message", role: "user", content: [{ type: "input_text", text: "修好屋顶" }] },
  },
  {
    type: "response_item",
    payload: { type: "message", role: "assistant", content: [{ type: "output_text", text: "好了" }] },
  },
];
const log = (lines: object[]) => lines.map((line) => `${JSON.stringify(line)}\n`).join("");

async function clientWith(files?: string): Promise<TestClient> {
  const client = await TestClient.start({ scenario: { name: "moving", turns: [] }, ...(files && { files }) });
  onTestFinished(() => client.close());
  return client;
}

test("an agent arrives with its sessions, and the second time somebody decides whether it replaces the first", async () => {
  const client = await clientWith();
  const bundle = zipOf([
    { name: "a/1.jsonl", content: log(claude) },
    { name: "2.jsonl", content: log(codex) },
  ]);
  const move = async (more: object) => {
    const plaintext_sha256 = createHash("sha256").update(bundle).digest("hex");
    const begin = { agent_name: "Claude Code", plaintext_size: bundle.length, plaintext_sha256, ...more };
    const { data } = await client.ask("POST", "/api/v1/agent-import/uploads", begin);
    const upload = `/api/v1/agent-import/uploads/${(data as { upload_id: string }).upload_id}`;
    await fetch(`http://${client.device.host}:${client.device.port}${upload}/chunks/0`, {
      method: "PUT",
      headers: { authorization: `Bearer ${client.token}` },
      body: new Uint8Array(bundle),
    });
    const begun = (await client.ask("POST", `${upload}/complete`)).data as { import_id: string };
    const job = `/api/v1/agent-import/jobs/${begun.import_id}`;
    return { job, told: (await client.ask("GET", job)).data };
  };
  const titles = async () => {
    const { sessions } = (await client.ask("GET", "/api/v1/chat/sessions?limit=50")).data as {
      sessions: { title: string }[];
    };
    return sessions.map(({ title }) => title).toSorted();
  };
  const both = ['Why does the "night" test hang?', "修好屋顶"];

  const first = await move({});
  expect(first.told).toMatchObject({ status: "completed", sessions: 2 });
  expect(await titles()).toEqual(both);
  const second = await move({ on_conflict: "ask" });
  expect(second.told).toMatchObject({ status: "waiting_for_decision", decision: { agent_name: "Claude Code" } });
  const decided = await client.ask("POST", `${second.job}/decisions`, { decision: "replace" });
  expect(decided.data).toMatchObject({ status: "completed", agent_id: (first.told as { agent_id: string }).agent_id });
  expect(await titles()).toEqual(both);
  expect((await client.ask("POST", `${second.job}/decisions`, { decision: "replace" })).status).toBe(409);
});

test("sessions, logs and code are found by what stands in them, and sessions by what was said", async () => {
  const files = temporaryFolder();
  const client = await clientWith(files);
  const written = {
    "one.jsonl": log(claude),
    "two.jsonl": log(codex),
    "old.log": "boiler: 3 faults",
    "a.ts": "let boiler;",
  };
  await mkdir(join(files, "data"));
  await Promise.all(Object.entries(written).map(([name, text]) => writeFile(join(files, "data", name), text)));
  const find = async (keyword: string) => {
    const found = await client.fetch("POST", "/api/v1/file/search", { keyword, sources: ["doc"] });
    return [...(await found.text()).matchAll(/"filename":"([^"]+)"/g)]
      .map(([, name = ""]) => name)
      .toSorted((a, b) => a.localeCompare(b));
  };
  expect([await find('"night" test'), await find("屋顶"), await find("boiler"), await find("session_meta")]).toEqual([
    ["one.jsonl"],
    ["two.jsonl"],
    ["a.ts", "old.log"],
    [],
  ]);
});
