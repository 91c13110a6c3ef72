import type { Inspector } from "./inspector.ts";

type Snapshot = {
  snapshot: { meta: { node_fields: string[]; node_types: [string[], ...unknown[]] } };
  nodes: number[];
};

const MB = 1024 * 1024;

/**
 * How much memory is held after garbage collection, in MB. Compiled code doesn't count: the engine makes more of it the
 * longer a page is used, and there is an end to that.
 */
export async function memoryOf({ send, listen }: Inspector): Promise<number> {
  const pieces: string[] = [];
  const end = listen("HeapProfiler.addHeapSnapshotChunk", ({ chunk }) => pieces.push(chunk as string));
  // What is freed can free more.
  for (let round = 0; round < 3; round++) await send("HeapProfiler.collectGarbage");
  await send("HeapProfiler.takeHeapSnapshot", { reportProgress: false });
  end();
  const { snapshot, nodes } = JSON.parse(pieces.join("")) as Snapshot;
  const { node_fields: fields, node_types: types } = snapshot.meta;
  const [type, size] = [fields.indexOf("type"), fields.indexOf("self_size")];
  const code = types[0].indexOf("code");
  let bytes = 0;
  for (let at = 0; at < nodes.length; at += fields.length)
    if (nodes[at + type] !== code) bytes += nodes[at + size] ?? 0;
  return bytes / MB;
}
