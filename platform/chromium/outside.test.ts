import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { delimiter, join } from "node:path";
import { pathToFileURL } from "node:url";
import { expect, onTestFinished, test, vi } from "vitest";
import { temporaryFolder } from "#test/support/temporary-folder.ts";
import { reveal } from "./outside.ts";

test.skipIf(process.platform !== "linux")(
  "to show a file opens its folder, and never starts what stands there",
  async () => {
    const folder = temporaryFolder();
    const opened = join(folder, "opened");
    // A desktop without a file manager that chooses files, and the program by which it opens addresses.
    writeFileSync(join(folder, "dbus-send"), "#!/bin/sh\nexit 1\n", { mode: 0o755 });
    writeFileSync(join(folder, "xdg-open"), `#!/bin/sh\nprintf '%s' "$1" > '${opened}'\n`, { mode: 0o755 });
    vi.stubEnv("PATH", `${folder}${delimiter}${process.env["PATH"]}`);
    onTestFinished(() => void vi.unstubAllEnvs());
    const program = join(folder, "game.jar");
    writeFileSync(program, "");

    expect([await reveal(join(program, "x")), existsSync(opened)]).toEqual([false, false]);
    expect([await reveal(program), readFileSync(opened, "utf8")]).toEqual([true, pathToFileURL(folder).href]);
  },
);
