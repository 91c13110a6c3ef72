import { decodedPart } from "#shared/decoded-part.ts";
import { codeSpanCandidate } from "../agent-file-paths.ts";
import type { ProducedFile } from "./produced-files-view.ts";

/** The file of an agent that an address or a piece of inline code names, and nothing besides it. */
export function extractAgentFilePath(text: string, agentId?: string): string | undefined {
  return codeSpanCandidate(text, agentId);
}

/** The same for the address of a link. Its parser encodes blanks and foreign letters, and many agents all signs. */
export function agentFilePathOfLink(href: string, agentId?: string): string | undefined {
  const path = decodedPart(href);
  return path === undefined ? undefined : extractAgentFilePath(path, agentId);
}

/** The file of the turn that a piece of inline code names by its path or its name, if it can only be one. */
export function inlineCodeLinkTarget(token: string, files: ProducedFile[]): ProducedFile | undefined {
  const wanted = token.trim();
  const named = files.filter(({ path, name }) => path === wanted || name === wanted || path.endsWith(`/${wanted}`));
  return wanted && named.length === 1 ? named[0] : undefined;
}
