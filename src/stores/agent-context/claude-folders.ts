import { readJson, text } from "#shared/readers.ts";
import { isNotFound } from "#src/services/device-files/file-errors.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { desktop } from "#src/utils/desktop.ts";
import { isWithin, normalizeTaskPath, pathName } from "#src/utils/device-files/paths.ts";

/**
 * Claude Code keeps a project's sessions in a folder named after the project's. It clears old ones away by itself, so some
 * may be on the device only.
 */

const PAGE = 200;
const BEGINNING_BYTES = 64 * 1024;
const CWD = /"cwd"\s{0,8}:\s{0,8}("(?:[^"\\]|\\.){1,4096}")/g;

/** The same folder however it is written on this system: programs write "c:" as well as "C:". */
const plain = (path: string) =>
  desktop()?.platform === "linux" ? normalizeTaskPath(path) : normalizeTaskPath(path).toLowerCase();
const nameOf = (project: string) => plain(project).replace(/[^A-Za-z0-9]/g, "-");

/** The folders on the device with sessions of these projects, and of the folders below them. */
export async function claudeFoldersOf(
  client: LocalServerClient,
  agentDir: string,
  projects: readonly string[],
): Promise<string[]> {
  const found: string[] = [];
  for (let index = 1; ; index++) {
    const paths = await pathsIn(client, `${agentDir}/projects`, { index, size: PAGE });
    for (const path of paths) {
      const name = plain(pathName(path));
      const named = projects.filter((project) => `${name}-`.startsWith(`${nameOf(project)}-`));
      if (!named.length) continue;
      // "shop-old" may lie in "shop", or beside it.
      const cwd = await heldIn(client, path);
      const isMeant = (project: string) =>
        cwd === undefined ? nameOf(project) === name : isWithin(plain(cwd), plain(project));
      if (named.some(isMeant)) found.push(path);
    }
    if (paths.length < PAGE) return found;
  }
}

async function pathsIn(client: LocalServerClient, folder: string, page: { index: number; size: number }) {
  try {
    return (await client.getFileList(folder, { ...page, skipStat: true })).content.map(({ path }) => path);
  } catch (error) {
    if (isNotFound(error)) return [];
    throw error;
  }
}

/** Where the sessions of such a folder were held, as one of them says. */
async function heldIn(client: LocalServerClient, folder: string): Promise<string | undefined> {
  const [session] = await pathsIn(client, folder, { index: 1, size: 1 });
  if (session === undefined) return undefined;
  const beginning = await client.getFileContent(session, { range: { offset: 0, length: BEGINNING_BYTES } });
  const told = [...beginning.matchAll(CWD)].map(([, written = ""]) => readJson(written, text(8192)));
  return told.find((cwd) => cwd !== undefined && nameOf(cwd) === plain(pathName(folder)));
}
