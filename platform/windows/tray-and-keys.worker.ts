/** The icon beside the clock and the keys that work everywhere, in a process that may die. */
import { answerLater, type Asked, type Told } from "../common/elsewhere.ts";
import { becomeOpener, isOpener } from "./address-calls.ts";
import { seePixels } from "./libraries.ts";
import { messageLoop } from "./message-loop.ts";
import type { WindowsCalls } from "./services.ts";
import { keyOf } from "./shortcuts.ts";

seePixels();
const loop = messageLoop();

const calls: WindowsCalls = {
  showTray: async (look) => (await loop).ask("showTray", look),
  hideTray: async () => (await loop).ask("hideTray"),
  async claimKey(id, accelerator) {
    const key = keyOf(accelerator);
    return key !== undefined && (await loop).ask("claimKey", id, key.held, key.key);
  },
  releaseKey: async (id) => (await loop).ask("releaseKey", id),
  isOpener,
  becomeOpener,
};

const tell = (told: Told) => process.connected && process.send?.(told, undefined, undefined, () => {});
process.on("message", (asked: Asked) => void answerLater(calls, asked).then(tell));
// Without its application the icon would stay until somebody touches it.
process.on("disconnect", () => {
  const end = async () => (await loop).ask("end");
  void end().finally(() => process.exit());
});
const heard = await loop.catch(() => process.exit(1));
void heard.ask("holdSession");
for (const name of ["key", "trayClick", "trayLine", "sleep", "sessionEnd"] as const)
  heard.on(name, (...given: unknown[]) => void tell({ name, given }));
heard.onLost(() => process.exit(1));
