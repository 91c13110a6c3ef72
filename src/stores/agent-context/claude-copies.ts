import { readJson, text } from "#shared/readers.ts";
import { severalAtOnce } from "#shared/several-at-once.ts";
import { isNotFound } from "#src/services/device-files/file-errors.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { isWithin, normalizeTaskPath, pathName } from "#src/utils/device-files/paths.ts";

/**
 * Claude Code keeps a project's sessions in a folder named after the project's. It clears old ones away by itself, so some
 * may be on the device only.
 */

const PAGE = 200;
const READ_AT_ONCE = 6;
const BEGINNING_BYTES = 64 * 1024;
const CWD = /"cwd"\s{0,8}:\s{0,8}("(?:[^"\\]|\\.){1,4096}")/g;

/** Macs write "é" as one sign or as two, and so a project's folder has one of two names. */
const namesOf = (project: string) =>
  ["NFC", "NFD"].map((form) =>
    normalizeTaskPath(project)
      .normalize(form)
      .replace(/[^A-Za-z0-9]/g, "-"),
  );

/**
 * What the device has of these projects, and of the folders below them. Projects called "商店" and "博客" share a folder
 * there, as "shop-old" and "shop/old" do. So each session is judged by where it was held, and the folder goes only with
 * the last of them.
 */
export async function claudeCopiesOf(
  client: LocalServerClient,
  agentDir: string,
  excluded: readonly string[],
): Promise<string[]> {
  // Windows doesn't tell "C:\Shop" from "c:\shop", and the agent writes either.
  const isWindows = excluded.some((project) => /^(?:[A-Za-z]:|\\\\)/.test(project));
  const plain = (path: string) => (isWindows ? path.toLowerCase() : path).normalize("NFC");
  const projects = excluded.map(plain);
  const found: string[] = [];
  for (const folder of await pathsIn(client, `${agentDir}/projects`)) {
    const name = plain(pathName(folder));
    const named = projects.filter((project) => namesOf(project).some((one) => `${name}-`.startsWith(`${one}-`)));
    if (!named.length) continue;
    const sessions = await pathsIn(client, folder);
    const meant: string[] = [];
    await severalAtOnce(sessions, READ_AT_ONCE, async (session) => {
      const cwd = (await cwdsIn(client, session)).map(plain).find((one) => namesOf(one).includes(name));
      const isMeant = (project: string) =>
        cwd === undefined ? namesOf(project).includes(name) : isWithin(cwd, project);
      if (named.some(isMeant)) meant.push(session);
    });
    found.push(...(meant.length === sessions.length ? [folder] : meant));
  }
  return found;
}

async function pathsIn(client: LocalServerClient, folder: string): Promise<string[]> {
  const paths: string[] = [];
  try {
    for (let index = 1; ; index++) {
      const { content } = await client.getFileList(folder, { index, size: PAGE, skipStat: true });
      paths.push(...content.map(({ path }) => path));
      if (content.length < PAGE) return paths;
    }
  } catch (error) {
    if (isNotFound(error)) return paths;
    throw error;
  }
}

/** Where a session says that it was held. One that has gone meanwhile says nothing. */
async function cwdsIn(client: LocalServerClient, session: string): Promise<string[]> {
  const range = { offset: 0, length: BEGINNING_BYTES };
  const beginning = await client.getFileContent(session, { range }).catch((error: unknown) => {
    if (isNotFound(error)) return "";
    throw error;
  });
  return [...beginning.matchAll(CWD)].flatMap(([, written = ""]) => readJson(written, text(8192)) ?? []);
}
