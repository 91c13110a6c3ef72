import { appendFile, mkdir, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { claudeHome, codexHome } from "#sim/agents/homes.ts";
import { composerOf } from "#test/support/sign-in.ts";
import { signedInApplication } from "#test/support/signed-in-application.ts";
import { temporaryFolder } from "#test/support/temporary-folder.ts";

/** Somebody who works with both agents on this computer, and looks at the library. */
async function withAgents() {
  const agents = temporaryFolder();
  const [codex, claude] = [codexHome(join(agents, "codex")), claudeHome(join(agents, "claude"))];
  const settings = { CODEX_HOME: codex.path, CLAUDE_CONFIG_DIR: claude.path };
  const { page, home } = await signedInApplication({ keep: temporaryFolder() }, settings);
  const context = join(home.devices[0]!.files!, "data/context");
  /** What the device has of an agent of this computer. */
  const onDevice = async (agent: string) => {
    const found = await readdir(context, { recursive: true, withFileTypes: true });
    const files = found.filter((entry) => entry.isFile());
    const paths = files.map(({ parentPath, name }) => join(parentPath, name).replaceAll("\\", "/"));
    const own = paths.filter((path) => path.includes(`/${agent}/`) && !path.includes("Robin’s laptop"));
    return own.map((path) => path.slice(path.indexOf(`/${agent}/`) + agent.length + 2)).toSorted();
  };
  const uploads = () => home.world.journal.entries.filter(({ path }) => path === "/api/v1/file/upload").length;
  await page.getByText("Library", { exact: true }).first().click();
  return { page, home, codex, claude, context, onDevice, uploads };
}

test("the wizard shows what would leave, brings it over, and takes back what nobody agreed to", async () => {
  const { page, home, claude, onDevice } = await withAgents();
  const begin = async () => {
    await page.getByRole("button", { name: "Add to the library" }).click();
    await page.getByRole("menuitem", { name: "Import coding sessions" }).click();
    await page.getByRole("button", { name: "Find sessions: Claude Code" }).click();
  };
  await begin();
  const plan = page.getByRole("dialog", { name: "Import these sessions?" });
  await plan.getByText("4 files").waitFor();
  await plan.getByRole("button", { name: "Not now" }).press("Enter");
  await plan.waitFor({ state: "detached" });
  await begin();
  const device = home.devices[0]!;
  device.fail("POST /api/v1/file/upload", { hold: "sending" });
  await plan.getByRole("button", { name: "Import", exact: true }).click();
  await home.world.holds.held("sending");
  await page.getByRole("dialog", { name: /of 4 files/ }).waitFor();
  await page.keyboard.press("Escape");
  await page.getByRole("button", { name: "Add to the library" }).click();
  await page.getByRole("menuitem", { name: "Import coding sessions" }).click();
  await page.getByRole("dialog", { name: /of 4 files/ }).waitFor();
  home.world.holds.release("sending");
  const result = page.getByRole("dialog", { name: "The sessions are on your device" });
  await result.getByText("4 files arrived").waitFor();
  expect(await onDevice("Claude Code")).toEqual(claude.sessions.toSorted());
  await result.getByRole("button", { name: "Show them" }).click();
  await page.getByRole("treeitem", { name: "Claude Code" }).waitFor();
});

test("a session is found by a word that was said in it, read, and an agent knows which one is meant", async () => {
  const { page, claude } = await withAgents();
  const said = (type: string, content: string) =>
    JSON.stringify({ type, sessionId: "s1", cwd: "/w/tide", timestamp: "2026-05-01T10:00:00Z", message: { content } });
  await mkdir(join(claude.path, "projects/-w-tide"));
  await writeFile(
    join(claude.path, "projects/-w-tide/0a1b2c3d-0000-4000-8000-000000000000.jsonl"),
    `${said("user", "The gauge shows too much")}\n${said("assistant", "After midnight the offset counts twice.")}\n`,
  );
  await page.getByRole("button", { name: "Add to the library" }).click();
  await page.getByRole("menuitem", { name: "Import coding sessions" }).click();
  await page.getByRole("button", { name: "Find sessions: Claude Code" }).click();
  await page.getByRole("button", { name: "Import", exact: true }).click();
  await page.getByRole("button", { name: "Show them" }).click();
  await page.getByRole("treeitem", { name: "Claude Code" }).waitFor();

  await page.keyboard.press("Control+k");
  await page.getByRole("combobox", { name: "Search" }).fill("midnight");
  const name = "tide · The gauge shows too much · May 1";
  await page.getByRole("option", { name }).click();
  await page.getByRole("article").getByText("After midnight the offset counts twice.").waitFor();
  await page.getByRole("button", { name: "Ask about this" }).last().click();
  await page.getByRole("heading", { name }).waitFor();
  const composer = composerOf(page);
  await composer.getByText(name).waitFor();
  await composer.press("End");
  await page.keyboard.type("Why does the gauge show too much?");
  await page.keyboard.press("Enter");
  await page.getByText("The session says:").waitFor();
});

test("a backed-up agent's sessions follow by themselves, and go when they are to stay here", async () => {
  const { page, claude, context, onDevice, uploads } = await withAgents();
  await page.getByRole("treeitem", { name: "Coding sessions" }).click();
  await page.getByRole("button", { name: "Turn on" }).click();
  const backup = page.getByRole("switch", { name: "Back up Claude Code" });
  await backup.press("Enter");
  await page.getByText(/^Everything is backed up/).waitFor();
  const kept = [...claude.sessions, ...claude.context].toSorted();
  expect(await onDevice("Claude Code")).toEqual(kept);
  expect(await onDevice("Codex")).toEqual([]);

  const before = uploads();
  const [session = ""] = claude.sessions;
  await appendFile(join(claude.path, session), '{"type":"user","sessionId":"x","text":"one more line"}\n');
  const copy = async () => {
    const found = (await readdir(context, { recursive: true })).find((path) => path.endsWith(session));
    return readFile(join(context, found ?? ""), "utf8").catch(() => "");
  };
  await expect.poll(copy).toContain("one more line");
  // The journal has a request once it is answered.
  await expect.poll(uploads).toBe(before + 1);

  const folder = (await readdir(context, { recursive: true })).find((path) => path.endsWith("/Claude Code"))!;
  await rm(join(context, folder), { recursive: true });
  await appendFile(join(claude.path, session), '{"type":"user","sessionId":"x","text":"one more line"}\n');
  await page.getByText("The folder on your device no longer exists").waitFor();
  await page.getByRole("button", { name: "Try again" }).click();
  await expect.poll(() => onDevice("Claude Code")).toEqual(kept);
  await page.getByText(/^Everything is backed up/).waitFor();

  await page.getByRole("button", { name: "Delete them" }).click();
  await page.getByRole("alertdialog").getByRole("button", { name: "Delete them" }).click();
  await page.getByText("The sessions were deleted from your device").waitFor();
  expect(await onDevice("Claude Code")).toEqual([]);
  await expect.poll(() => backup.getAttribute("aria-checked")).toBe("false");
});

test("nobody pauses an import, also not with everything else, and the list of transfers cancels it", async () => {
  const { page, home, claude, onDevice } = await withAgents();
  const folder = join(claude.path, "projects/-w-attic");
  await mkdir(folder);
  const line = '{"type":"user","cwd":"/w/attic","sessionId":"x"}\n';
  const names = Array.from(
    { length: 100 },
    (_, at) => `${String(at).padStart(8, "0")}-0000-4000-8000-000000000000.jsonl`,
  );
  await Promise.all(names.map((name) => writeFile(join(folder, name), line)));
  await page.getByRole("button", { name: "Add to the library" }).click();
  await page.getByRole("menuitem", { name: "Import coding sessions" }).click();
  await page.getByRole("button", { name: "Find sessions: Claude Code" }).click();
  // Each of the ways to the device is held.
  for (let way = 0; way < 16; way++) home.devices[0]!.fail("POST /api/v1/file/upload", { hold: "sending" });
  await page.getByRole("button", { name: "Import", exact: true }).click();
  await home.world.holds.held("sending");
  await page.keyboard.press("Escape");
  await page.getByRole("button", { name: /^Transfers/ }).click();
  await page.getByRole("button", { name: "Cancel transfer" }).last().waitFor();
  expect(await page.getByRole("button", { name: "Pause" }).count()).toBe(0);
  const paused = await page.evaluate(async () => {
    const { list, pause } = globalThis.desktop!.tasks!;
    const [task] = (await list!()).tasks;
    return (await pause!(task!.id)).tasks.map(({ status }) => status);
  });
  expect(paused).toEqual(["running"]);
  await page.getByRole("button", { name: "Cancel transfer" }).last().click();
  home.world.holds.release("sending");
  const status = () =>
    page.evaluate(async () => (await globalThis.desktop!.agentContext!.list!()).imports.map((one) => one.status));
  await expect.poll(status).toEqual(["cancelled"]);
  expect((await onDevice("Claude Code")).length).toBeLessThan(100);
});

test("an import rests while another device is in use, and goes on by itself afterwards", async () => {
  const { page, home, codex, onDevice } = await withAgents();
  home.devices[0]!.fail("POST /api/v1/file/upload", { hold: "sending" });
  await page.getByRole("button", { name: "Add to the library" }).click();
  await page.getByRole("menuitem", { name: "Import coding sessions" }).click();
  await page.getByRole("button", { name: "Find sessions: Codex" }).click();
  await page.getByRole("button", { name: "Import", exact: true }).click();
  await home.world.holds.held("sending");
  await page.keyboard.press("Escape");
  const use = async (device: string) => {
    await page.getByRole("button", { name: "Robin Vale" }).click();
    await page.getByRole("menuitem", { name: "Settings" }).click();
    await page.getByRole("button", { name: "Devices" }).click();
    await page.getByRole("button", { name: `Use this device: ${device}` }).click();
    await page.getByRole("status").filter({ hasText: "In use" }).waitFor();
    await page.keyboard.press("Escape");
  };
  await use("Cabin");
  const status = () =>
    page.evaluate(async () => (await globalThis.desktop!.agentContext!.list!()).imports.map((one) => one.status));
  await expect.poll(status).toEqual(["interrupted"]);
  expect((await onDevice("Codex")).length).toBeLessThan(4);
  home.world.holds.release("sending");
  await use("Study");
  await expect.poll(() => onDevice("Codex")).toEqual(codex.sessions.toSorted());
});

test("a project that is left out in the midst of a backup doesn't arrive with the rest", async () => {
  const { page, home, claude, onDevice } = await withAgents();
  home.devices[0]!.fail("POST /api/v1/file/upload", { hold: "sending" });
  await page.getByRole("treeitem", { name: "Coding sessions" }).click();
  await page.getByRole("button", { name: "Turn on" }).click();
  await page.getByRole("switch", { name: "Back up Claude Code" }).click();
  await home.world.holds.held("sending");
  await page.evaluate(() => {
    globalThis.desktop!.agentContext!.browseExcludedProject = () => Promise.resolve("/w/kitchen");
  });
  await page.getByRole("button", { name: "Exclude a project" }).click();
  await page.getByRole("button", { name: "Exclude", exact: true }).click();
  await page.getByText("/w/kitchen", { exact: true }).waitFor();
  home.world.holds.release("sending");
  const others = [...claude.sessions, ...claude.context].filter((rel) => !rel.includes("-w-kitchen/"));
  await page.getByText(/^Everything is backed up/).waitFor();
  await expect.poll(() => onDevice("Claude Code")).toEqual(others.toSorted());
  await page.getByText("Its sessions still need to be deleted from your device.").waitFor({ state: "detached" });
});

test("the sessions of an excluded project go from the device, also when it was away, and come back", async () => {
  const { page, home, claude, onDevice } = await withAgents();
  const below = "projects/-w-kitchen-shelf/0a1b2c3d-0000-4000-8000-000000000000.jsonl";
  await mkdir(join(claude.path, "projects/-w-kitchen-shelf"));
  await writeFile(join(claude.path, below), '{"type":"user","sessionId":"s1","cwd":"/w/kitchen/shelf"}\n');
  await page.getByRole("treeitem", { name: "Coding sessions" }).click({ button: "right" });
  await page.getByRole("menuitem", { name: "Session backup" }).click();
  await page.getByRole("switch", { name: "Back up Claude Code" }).click();
  await page.getByText(/^Everything is backed up/).waitFor();
  expect(await onDevice("Claude Code")).toContain(below);
  await page.evaluate(() => {
    globalThis.desktop!.agentContext!.browseExcludedProject = () => Promise.resolve("/w/kitchen");
  });
  // The agent clears away what is old. The device still has it.
  const gone = claude.sessions.find((rel) => rel.startsWith("projects/-w-kitchen/"))!;
  await Promise.all([gone, below].map((rel) => rm(join(claude.path, rel))));
  const device = home.devices[0]!;
  device.lan = false;
  await page.getByRole("button", { name: "Exclude a project" }).click();
  await page.getByRole("button", { name: "Exclude", exact: true }).click();
  await page.getByText("Its sessions still need to be deleted from your device.").waitFor();
  device.lan = true;
  const all = [...claude.sessions, ...claude.context].filter((rel) => rel !== gone).toSorted();
  const others = all.filter((rel) => !rel.startsWith("projects/-w-kitchen/"));
  await expect.poll(() => onDevice("Claude Code")).toEqual(others);
  await page.getByRole("button", { name: /^Back up .*kitchen.* again$/ }).click();
  await expect.poll(() => onDevice("Claude Code")).toEqual(all);
});
