import { trimEnd } from "#shared/trim-end.ts";
import { AGENT_ROOTS, cleanRootLabel, DEFAULT_AGENTS_LABEL, DEFAULT_MY_FILES_LABEL, USER_ROOTS } from "./labels.ts";
import { namesTo, stripRoot } from "./paths.ts";

/** How a device path reads in the chat: the space that it lies in, then the folders below it. */
export type DisplayPathSegment = { raw: string; display: string };
export type DisplayPathOptions = {
  userRoot?: string;
  agentRoot?: string;
  agents?: readonly { id: string; name: string }[];
  currentAgentId?: string;
  agentsLabel?: string;
  myFilesLabel?: string;
};

/** The folder that the device puts around the files of one conversation. */
const AGENT_OUTPUT_SESSION_BUCKET = /^[\w-]{12}$/;

const withoutEndSlashes = (path = ""): string => trimEnd(path, "/");
const segmentsOf = (path: string): string[] => path.split("/").filter(Boolean);

export function buildNasDisplayPathSegments(absolutePath: string, options: DisplayPathOptions): DisplayPathSegment[] {
  const agentRoot = withoutEndSlashes(options.agentRoot);
  const roots = [
    ...[withoutEndSlashes(options.userRoot), ...USER_ROOTS].map((root) => ({ root, isAgents: false })),
    ...[agentRoot && `${agentRoot}/data`, agentRoot, ...AGENT_ROOTS].map((root) => ({ root, isAgents: true })),
  ]
    .filter(({ root }) => root)
    .toSorted((one, other) => other.root.length - one.root.length);
  const found = roots.find(({ root }) => stripRoot(absolutePath, root) !== null);
  if (!found) return segmentsOf(absolutePath).map((raw) => ({ raw, display: raw }));

  const { root, isAgents } = found;
  const label = isAgents
    ? cleanRootLabel(options.agentsLabel, DEFAULT_AGENTS_LABEL)
    : cleanRootLabel(options.myFilesLabel, DEFAULT_MY_FILES_LABEL);
  const below = segmentsOf(stripRoot(absolutePath, root) ?? "").map((raw, at) => {
    const agent = isAgents && at === 0 ? options.agents?.find(({ id }) => id === raw) : undefined;
    return { raw, display: agent?.name || raw };
  });
  return [{ raw: "", display: label }, ...below];
}

/** A path of a computer without the folder of its user. */
export function stripCommonLocalPrefix(path: string): string {
  const segments = segmentsOf(path);
  return (segments[0] === "Users" || segments[0] === "home" ? segments.slice(2) : segments).join("/");
}

/** The folder of a produced file. One that lies on no device is on the agent's own computer and reads as the agent's. */
export function formatProducedFileDisplayFolder(folderPath: string, options: DisplayPathOptions): string {
  const { agents = [], currentAgentId } = options;
  const agent = currentAgentId ? agents.find(({ id }) => id === currentAgentId) : agents[0];
  const segments = buildNasDisplayPathSegments(folderPath, options);
  if (agent && folderPath.startsWith("/") && segments[0]?.raw !== "") {
    return [agent.name, stripCommonLocalPrefix(folderPath)].filter(Boolean).join("/");
  }
  return segments
    .filter(({ raw }) => raw)
    .map(({ display }) => display)
    .join("/");
}

/**
 * What an agent may touch or delete, when the user is asked. A whole space is called by its name, and what lies in none
 * is told as it is.
 */
export function formatConcernedPath(path: string, options: DisplayPathOptions): string {
  const place = path.startsWith("/") ? `/${namesTo(path).join("/")}` : path;
  const [space, ...below] = buildNasDisplayPathSegments(place, options);
  return space?.raw === "" ? (below.length ? below : [space]).map(({ display }) => display).join("/") : place;
}

/** The path without the folder that the device puts around one conversation's files. */
export function stripAgentOutputSessionBucket(path: string): string {
  const output = path.indexOf("/output/");
  if (output < 0) return path;
  const start = output + "/output/".length;
  const end = path.indexOf("/", start);
  const isBucket = end > 0 && AGENT_OUTPUT_SESSION_BUCKET.test(path.slice(start, end));
  return isBucket ? path.slice(0, start) + path.slice(end + 1) : path;
}
