import { mkdir } from "node:fs/promises";
import { join } from "node:path";
import { onTestFinished } from "vitest";
import type { Program } from "#main/transfer-tasks/sidecar-program.ts";
import { deviceForTest } from "./device-for-test.ts";
import { openTransfers } from "./open-transfers.ts";
import { temporaryFolder } from "./temporary-folder.ts";

/** A running sidecar beside a device, with an empty folder on each side. */
export async function transferHome(program?: () => Program) {
  const [here, there, data] = [temporaryFolder(), temporaryFolder(), temporaryFolder()];
  await mkdir(join(there, "in"));
  const client = await deviceForTest({ files: there });
  const transfers = await openTransfers(data, client, program);
  onTestFinished(() => transfers.manager.shutdown());
  const { device, world, token } = client;
  return { here, there, data, device, world, token, ...transfers };
}
