import fs from "node:fs";
import { syncBuiltinESMExports } from "node:module";
import { onTestFinished } from "vitest";

/** From now on no file can be made or opened in this process, as on a disk without room. The result makes room again. */
export function fillDisk(): () => void {
  const { openSync } = fs;
  const { open } = fs.promises;
  const full = (): never => {
    throw Object.assign(new Error("ENOSPC: no space left on device"), { code: "ENOSPC" });
  };
  const become = (sync: typeof openSync, later: typeof open) => {
    fs.openSync = sync;
    fs.promises.open = later;
    syncBuiltinESMExports();
  };
  const makeRoom = () => become(openSync, open);
  become(full, async () => full());
  onTestFinished(makeRoom);
  return makeRoom;
}
