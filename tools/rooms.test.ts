import { spawnSync } from "node:child_process";
import { mkdirSync, readFileSync, symlinkSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "#test/support/temporary-folder.ts";

// One forbidden import for each border, in a room where it must be refused.
const forbidden: [string, string][] = [
  ["shared/a.ts", "#src/x.ts"],
  ["shared/b.ts", "node:fs"],
  ["platform/a.ts", "#main/x.ts"],
  ["main/a.ts", "#src/x.ts"],
  ["main/b.ts", "../sim/x.ts"],
  ["bridge/a.ts", "#platform/x.ts"],
  ["sim/a.ts", "#main/x.ts"],
  ["src/utils/a.ts", "../services/x.ts"],
  ["src/utils/b.ts", "#src/utils/connection/x.ts"],
  ["src/utils/d.ts", "../../src/hooks/x.ts"],
  ["src/stores/b.ts", "#src/utils/session/epoch.ts"],
  ["src/services/a.ts", "#src/stores/x.ts"],
  ["src/services/b.ts", "../stores/chat/store.ts"],
  ["src/stores/a.ts", "#src/components/x.ts"],
  ["src/components/a.ts", "#src/routes/x.ts"],
  ["src/components/b.ts", "radix-ui"],
  ["src/components/ui/a.ts", "#src/stores/x.ts"],
  ["src/components/ui/b.ts", "../workspace/x.ts"],
  ["src/components/ui/d.ts", "#src/components/workspace/x.ts"],
  ["src/hooks/a.ts", "../components/profile/x.ts"],
  ["src/routes/a.ts", "#main/x.ts"],
  ["src/utils/chat/timeline/a.ts", "react"],
  ["src/utils/chat/turn-intent.ts", "#src/services/x.ts"],
];
const allowed: [string, string][] = [
  ["main/c.ts", "#platform/x.ts"],
  ["src/utils/connection/c.ts", "#src/services/x.ts"],
  ["src/components/ui/c.ts", "radix-ui"],
  ["src/services/c.ts", "#src/utils/chat/context.ts"],
  ["src/services/d.ts", "#src/utils/chat/converters/errors/index.ts"],
  ["src/routes/c.ts", "#src/components/x.ts"],
  ["src/hooks/c.ts", "#src/components/ui/x.ts"],
];

// Few users of Windows may make links.
test.skipIf(process.platform === "win32")("every border between rooms is watched", () => {
  const root = process.cwd();
  const folder = temporaryFolder();
  for (const [file, target] of [...forbidden, ...allowed]) {
    mkdirSync(dirname(join(folder, file)), { recursive: true });
    writeFileSync(join(folder, file), `import * as x from "${target}";\nexport const y = x;\n`);
  }
  for (const shared of ["tools", "node_modules", "package.json"]) symlinkSync(join(root, shared), join(folder, shared));
  // Borders need no types, and reading those takes longer than all the rest.
  const config = readFileSync(join(root, "oxlint.config.ts"), "utf8").replace("typeAware: true", "typeAware: false");
  writeFileSync(join(folder, "oxlint.config.ts"), config);
  const run = spawnSync(join(root, "node_modules/.bin/oxlint"), ["--format=json", "--config=oxlint.config.ts"], {
    cwd: folder,
    encoding: "utf8",
  });
  const found = JSON.parse(run.stdout) as { diagnostics: { code: string; filename: string }[] };
  const refused = new Set(
    found.diagnostics.filter(({ code }) => code.includes("no-restricted-imports")).map(({ filename }) => filename),
  );
  expect([...refused].sort()).toEqual(forbidden.map(([file]) => file).sort());
});
