import { expect, test } from "vitest";
import { ownFoldersOf } from "./footprints.ts";

const ROOT = "/data/context";
const autoBackup = { localSourceIds: { codex: "s1", claude_code: "s2" } } as never;
const importTo = (agentDir: string) =>
  [{ sourceId: "s1", deviceSn: "MVT1", agentDir, status: "completed", updatedAt: 1 }] as never;
const source = (source_id: string, agent_dir: string) => ({ source_id, agent: "codex", agent_dir });

test.each([
  ["the device knows it", [source("s1", `${ROOT}/a`)], `${ROOT}/old`, [`${ROOT}/a`]],
  ["the device has forgotten it", [], `${ROOT}/a`, [`${ROOT}/a`]],
  ["another computer has the folder now", [source("s9", `${ROOT}/a`)], `${ROOT}/a`, []],
  ["it would be all of them", [], ROOT, []],
  ["it lies elsewhere", [source("s1", "/data/photos")], ROOT, []],
])("what is deleted of this computer's sessions: %s", (_, sources, imported, dirs) => {
  const found = ownFoldersOf({ root: ROOT, sources } as never, { autoBackup, imports: importTo(imported) }, "MVT1");
  expect(found.map(({ agentDir }) => agentDir)).toEqual(dirs);
});
