import { useEffect, useState } from "react";
import { BoundedMap } from "#shared/bounded-map.ts";
import { InTurn } from "#shared/in-turn.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { ownLife } from "#src/utils/session/index.ts";
import type { SessionTitle } from "./kinds/session/session-title.ts";

/** Coding agents call their sessions by numbers alone. */
const SESSION_FILE = /\/(?:rollout-[^/]+|[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12})\.jsonl$/i;
export const isAgentSession = (path: string): boolean => SESSION_FILE.test(path);

const BEGINNING_BYTES = 64 * 1024;
const titles = new BoundedMap<string, Promise<SessionTitle | undefined>>(500);
const turns = new InTurn();

function titleOf(client: LocalServerClient, path: string): Promise<SessionTitle | undefined> {
  const key = `${client.deviceSn} ${path}`;
  const known = titles.get(key);
  if (known) return known;
  const title = turns.run(client.deviceSn, async () => {
    const beginning = await client.getFileContent(path, { range: { offset: 0, length: BEGINNING_BYTES } });
    return (await import("./kinds/session/session-title.ts")).sessionTitle(beginning);
  });
  titles.set(key, title);
  title.catch(() => titles.delete(key));
  return title;
}

type SessionNameProps = {
  client: LocalServerClient | null | undefined;
  path: string | undefined;
  name: string;
  /** It stands below its folder, which some agents name after the project. */
  isInFolder?: boolean;
};

/** What a session of a coding agent is about; the file's name for all else, and where that can't be told. */
export function useSessionName({ client, path = "", name, isInFolder = false }: SessionNameProps): string {
  const [found, setFound] = useState<{ path: string; title: SessionTitle }>();
  const isSession = isAgentSession(path);
  useEffect(() => {
    if (!client || !isSession) return undefined;
    const { isOver, end } = ownLife();
    titleOf(client, path).then(
      (title) => !isOver() && title && setFound({ path, title }),
      () => {},
    );
    return end;
  }, [client, path, isSession]);
  if (found?.path !== path) return name;
  const { project, words, day } = found.title;
  const isSaid = isInFolder && words !== undefined && path.split("/").at(-2)?.endsWith(`-${project}`);
  return [isSaid ? undefined : project, words, day].filter(Boolean).join(" · ");
}

export const SessionName = (props: SessionNameProps): string => useSessionName(props);
