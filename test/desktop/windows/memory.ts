/** Runs as a Windows program: the memory of what the user does there, in the folder that its test names. */
import { startCollector } from "#main/portable-memory/service/collector-process.ts";
import { MemoryService } from "#main/portable-memory/service/memory-service.ts";
import { onLine, tell } from "./line.ts";

async function remember(folder: string): Promise<void> {
  const service = new MemoryService({
    root: folder,
    log: (...what) => tell({ said: what.map(String) }),
    pmLog: (line) => tell({ said: [line] }),
    fork: () => startCollector((line) => tell({ said: [line] })),
    emit: () => {},
  });
  await service.resumeForAccount("ann");
  await service.setEnabled(true);
}
onLine((folder) => void remember(String(folder)));
