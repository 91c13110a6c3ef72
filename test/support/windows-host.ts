import { spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync, readFileSync, rmSync } from "node:fs";
import { createServer, type Socket } from "node:net";
import { join } from "node:path";
import type { Readable, Writable } from "node:stream";
import { onTestFinished } from "vitest";
import { findBrowser } from "#platform/find-browser.ts";
import { type Windows, windowsForTest } from "./windows.ts";

/** As the small Windows names a path of this computer. */
export const windowsPath = (path: string): string => `Z:${path.replaceAll("/", "\\")}`;
/** The other way round, for each that stands in a text of JSON. */
const pathsOfHere = (json: string): string =>
  json.replace(/Z:((?:\\\\[^"\\]+)+)/g, (_, path: string) => path.replaceAll("\\\\", "/"));

/** Starts a browser for each that asks, and passes on what they say to each other. */
function serveBrowser(socket: Socket): void {
  let rest = "";
  let toBrowser: Writable | undefined;
  socket.setEncoding("utf8").on("error", () => {});
  socket.on("data", (piece) => {
    rest += String(piece);
    if (!toBrowser) {
      const end = rest.indexOf("\n");
      if (end < 0) return;
      const given = JSON.parse(pathsOfHere(rest.slice(0, end))) as string[];
      rest = rest.slice(end + 1);
      const child = spawn(findBrowser() ?? "", [...given, "--no-sandbox"], {
        stdio: ["ignore", "ignore", "ignore", "pipe", "pipe"],
      });
      toBrowser = child.stdio[3] as Writable;
      toBrowser.on("error", () => {});
      (child.stdio[4] as Readable).pipe(socket);
      child.once("exit", () => socket.destroy());
      socket.once("close", () => child.kill());
    }
    const end = rest.lastIndexOf("\0") + 1;
    toBrowser.write(pathsOfHere(rest.slice(0, end)));
    rest = rest.slice(end);
  });
}

/** The built application as a Windows program. Undefined where there is no Windows. */
export async function windowsHostForTest(folder: string, settings: Record<string, string>, headless = true) {
  const server = createServer(serveBrowser).listen(0, "127.0.0.1");
  await once(server, "listening");
  onTestFinished(() => void server.close());
  const before = ["packages", "browser-elsewhere"].map((name) => `--require ./test/desktop/windows/${name}.cjs`);
  const windows: Windows | undefined = await windowsForTest({
    ...settings,
    BROWSER_PORT: String((server.address() as { port: number }).port),
    MORVANE_BROWSER: windowsPath(process.execPath),
    MORVANE_DESKTOP_USER_DATA_DIR: windowsPath(folder),
    NODE_OPTIONS: before.join(" "),
  });
  const portFile = join(folder, "browser/DevToolsActivePort");
  return (
    windows && {
      start() {
        // Of an earlier start.
        rmSync(portFile, { force: true });
        return windows.run("out/host/main.js", ...(headless ? ["--headless"] : []), "--control");
      },
      /** The user shuts the computer down. Settles when the system has waited for all programs. */
      endSession: () => once(windows.start("wineboot", "--end-session"), "exit"),
      said: () => windows.said(),
      /** Where the browser is steered, once it is there. */
      browser: () => existsSync(portFile) && `http://127.0.0.1:${readFileSync(portFile, "utf8").split("\n")[0]}`,
    }
  );
}
