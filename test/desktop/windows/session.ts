/** Runs as a Windows program: needs a moment when the user's session ends, and says when it is over. */
import { tmpdir } from "node:os";
import { windowsServices } from "#platform/windows/services.ts";
import { tell } from "./line.ts";

const { sessionEnd, shortcuts } = windowsServices("Tolv", tmpdir(), () => {});
sessionEnd?.on?.(() => {
  tell("ends");
  setTimeout(() => {
    tell("over");
    setImmediate(() => process.exit());
  }, 500);
});
// Once there is an answer, somebody hears what the system says.
await shortcuts?.register("Control+Shift+K", () => {});
tell("listens");
