import { SidecarManager } from "./sidecar-manager.ts";
import { sidecarProgram } from "./sidecar-program.ts";

/** A host that is about to be killed. It tells which process it has started. */
const manager = new SidecarManager({ folder: process.argv[2] ?? "", program: sidecarProgram });
await manager.start();
process.stdout.write(`${manager.running?.pid}\n`);
