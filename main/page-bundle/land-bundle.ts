import { createWriteStream } from "node:fs";
import { mkdir, readdir, rm, stat } from "node:fs/promises";
import { dirname, isAbsolute, join, normalize, sep } from "node:path";
import { Transform } from "node:stream";
import { pipeline } from "node:stream/promises";
import { openPromise } from "yauzl";
import { rename } from "#platform/rename.ts";
import { compareRendererVersions, isSafeVersion } from "./versions.ts";

const KEEP_VERSIONS = 2;
const BUNDLE_LIMITS = { files: 10_000, bytes: 600 * 1024 * 1024 };

/** Unpacks a bundle into a folder named by its version. The folder is there whole or not at all. */
export async function landBundle(folder: string, version: string, zip: string, limits = BUNDLE_LIMITS): Promise<void> {
  const working = join(folder, `${version}.tmp`);
  await rm(working, { recursive: true, force: true });
  try {
    await mkdir(working, { recursive: true });
    await unpack(zip, working, limits);
    const entryPage = await stat(join(working, "index.html")).catch(() => undefined);
    if (!entryPage?.isFile()) throw new Error("bundle missing index.html");
    await rm(join(folder, version), { recursive: true, force: true, maxRetries: 5 });
    await rename(working, join(folder, version));
  } catch (error) {
    await rm(working, { recursive: true, force: true });
    throw error;
  }
}

/** Whether an archive's file name stays within the folder that it is unpacked to. */
export function isSafeArchivePath(name: string): boolean {
  if (!name || name.includes("\0") || /^[/\\]/.test(name)) return false;
  const path = normalize(name);
  return !isAbsolute(path) && !path.split(/[/\\]/).includes("..");
}

/** Removes what an ended update left behind, and all but the newest versions and those to keep. */
export async function cleanupOldVersions(folder: string, keep: ReadonlySet<string>): Promise<void> {
  const names = await readdir(folder).catch(() => []);
  const versions = names.filter(isSafeVersion).sort((a, b) => compareRendererVersions(b, a));
  const old = versions.slice(KEEP_VERSIONS).filter((version) => !keep.has(version));
  for (const name of [...names.filter((name) => name.endsWith(".tmp")), ...old])
    await rm(join(folder, name), { recursive: true, force: true });
}

async function unpack(path: string, target: string, limits: typeof BUNDLE_LIMITS): Promise<void> {
  // With its own decoding the reader would refuse or mend names before they are judged here.
  const zip = await openPromise(path, { autoClose: false, decodeStrings: false });
  try {
    let files = 0;
    let declared = 0;
    let unpacked = 0;
    for await (const entry of zip.eachEntry()) {
      declared += entry.uncompressedSize;
      if (++files > limits.files) throw new Error(`bundle exceeds ${limits.files} files`);
      if (declared > limits.bytes) throw new Error("bundle uncompressed size exceeds cap");
      const name = entry.fileNameRaw.toString("utf8");
      if (name.endsWith("/")) continue;
      if (!isSafeArchivePath(name)) throw new Error(`unsafe archive path: ${name}`);
      const file = join(target, name);
      if (!file.startsWith(target + sep)) throw new Error(`escaped tmp: ${name}`);
      await mkdir(dirname(file), { recursive: true });
      const counted = new Transform({
        transform(chunk: Buffer, _encoding, done) {
          unpacked += chunk.length;
          // An archive may declare less than it holds.
          done(unpacked > limits.bytes ? new Error("bundle uncompressed size exceeds cap") : null, chunk);
        },
      });
      const content = await zip.openReadStreamPromise(entry);
      // Flushed, because after a power failure the version may already count as landed.
      await pipeline(content, counted, createWriteStream(file, { flags: "wx", flush: true }));
    }
  } finally {
    zip.close();
  }
}
