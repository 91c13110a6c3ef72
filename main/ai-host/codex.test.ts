import { chmodSync, lstatSync, readFileSync, statSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "#test/support/temporary-folder.ts";
import { installCodex, probeCodex, uninstallCodex } from "./codex.ts";
import { writeAtomically } from "./config-file.ts";
import { scanKeyPath, tableHeaderOf, tomlPath, topLevelLines } from "./toml-lines.ts";

function codexForTest(text?: string | Buffer) {
  const homeDir = temporaryFolder();
  const files = { homeDir, configPath: join(homeDir, "config.toml") };
  if (text !== undefined) writeFileSync(files.configPath, text);
  return { ...files, files, read: () => readFileSync(files.configPath, "utf8") };
}
const OTHER = '[mcp_servers.bank] # "[mcp_servers.quarn]"\ncommand = "bank"\n';

test.each([
  ["a plain file", `model = "large"\n\n${OTHER}`],
  ["no last line end", 'model = "large"'],
  ["Windows line ends", 'model = "large"\r\n\r\n[a]\r\nb = 1\r\n'],
  ["a text that looks like a header", 'note = """\n[mcp_servers.quarn]\ncommand = "x"\n"""\n'],
  ["a literal text and a list over lines", "a = '''\n[b]\n'''\nlist = [\n  \"[\",\n  '{', # [\n]\n"],
  ["names in quotes", "[ \"mcp_servers\" . 'a]b' ] # odd\nc = 1\n\n# of d\n[d]\n"],
])("switching on and off leaves %s as it was", (_, text) => {
  const { files, read } = codexForTest(text);
  installCodex(files, "/opt/quarn");
  expect(probeCodex(files)).toMatchObject({ installed: true, ours: true, command: "/opt/quarn" });
  expect(read().startsWith(text)).toBe(true);
  installCodex(files, "C:\\Users\\Ann's\\quarn.exe");
  expect(probeCodex(files).command).toBe("C:\\Users\\Ann's\\quarn.exe");
  expect(read().match(/^\[mcp_servers\.quarn\]\r?$/gm)?.length).toBe(text.includes('"""') ? 2 : 1);
  uninstallCodex(files);
  expect(read().trimEnd()).toBe(text.trimEnd());
  expect(probeCodex(files)).toMatchObject({ registered: false });
});

test("of an entry in the middle only its own lines go", () => {
  const { files, read } = codexForTest(`a = 1\n`);
  installCodex(files, "/opt/quarn");
  const after = `\n# The bank.\n${OTHER}`;
  writeFileSync(files.configPath, read().trimEnd() + `\nextra = 5\n${after}`);
  uninstallCodex(files);
  expect(read()).toBe(`a = 1\n\n${after}`);
});

test("a table of ours that stands apart is never written twice", () => {
  const { files, read } = codexForTest(
    `[mcp_servers.quarn]\ncommand = "x"\n\n${OTHER}\n[mcp_servers.quarn.env]\nMORVANE_MANAGED = "1"\n`,
  );
  installCodex(files, "/opt/quarn");
  expect(probeCodex(files)).toMatchObject({ ours: true, command: "/opt/quarn" });
  expect(read().match(/^\[mcp_servers\.quarn\.env\]$/gm)).toHaveLength(1);
  uninstallCodex(files);
  expect(read().trim()).toBe(OTHER.trim());
});

test.each([
  ["unreadable", "a = = 1", "Unreadable"],
  ["in another encoding", Buffer.from('name = "Andr\xe9"\n', "latin1"), "Unreadable"],
  ["somebody else's", '[mcp_servers.quarn]\ncommand = "theirs"\n', "ForeignEntry"],
  ["marked with a number", "[mcp_servers.quarn]\n[mcp_servers.quarn.env]\nMORVANE_MANAGED = 1\n", "ForeignEntry"],
  ["reshaped", '[mcp_servers]\nquarn = { command = "x", env = { MORVANE_MANAGED = "1" } }\n', "ReshapedEntry"],
])("what is %s is never touched", (_, text, kind) => {
  const { files, configPath } = codexForTest(text);
  for (const change of [() => installCodex(files, "/opt/quarn"), () => uninstallCodex(files)]) {
    const failure = (() => {
      try {
        change();
      } catch (error) {
        return (error as Error).constructor.name;
      }
    })();
    expect(failure).toContain(kind);
  }
  expect(readFileSync(configPath)).toEqual(Buffer.from(text));
  expect(probeCodex(files)).toMatchObject({ registered: true, ours: false });
});

test("the file's link and rights stay, and another program's change in between does, too", () => {
  const { files, configPath, homeDir } = codexForTest();
  const real = join(homeDir, "dotfiles.toml");
  symlinkSync(real, configPath);
  expect(() => installCodex(files, "/opt/quarn")).toThrow("leads nowhere");
  writeFileSync(real, "a = 1\n");
  chmodSync(real, 0o640);
  installCodex(files, "/opt/quarn");
  expect([lstatSync(configPath).isSymbolicLink(), statSync(real).mode & 0o777]).toEqual([true, 0o640]);
  expect(() => writeAtomically(configPath, "b = 2\n", "another")).toThrow("changed meanwhile");
  expect(readFileSync(real, "utf8")).toContain("a = 1");
});

test("lines are read as TOML reads them", () => {
  expect(scanKeyPath(' "a\\"b" . c-1 ]', 0)).toMatchObject({ keys: ['a"b', "c-1"] });
  expect([scanKeyPath('"a', 0), scanKeyPath("a..b", 0)]).toEqual([undefined, undefined]);
  expect(tableHeaderOf("[[a.b]]")).toEqual({ keys: ["a", "b"], isArray: true });
  expect([tableHeaderOf("[a] b"), tableHeaderOf("a = [1]")]).toEqual([undefined, undefined]);
  expect(topLevelLines('a = """\n\\"""\n"""\nb')).toEqual([true, false, false, true]);
  expect([tomlPath("C:\\a"), tomlPath("it's \"\u0001")]).toEqual(["'C:\\a'", '"it\'s \\"\\u0001"']);
});
