import { useEffect, useEffectEvent, useRef } from "react";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import type { PhotoScreen } from "./photo-screens.ts";
import { type LinkedPerson, useLinkedPerson } from "./use-linked-person.ts";

/** The window's own way back and forth, which leads through the screens, too. */
export type ScreenHistory = {
  /** Names the entry that the window is at. */
  at: string;
  push: (entry: string) => void;
};

/** What is open in place of the pictures by time. `show` opens something else, `update` tells more of the same. */
export function useScreens(
  client: LocalServerClient,
  { screenHistory: history, ...linked }: LinkedPerson & { screenHistory?: ScreenHistory | undefined },
) {
  const [screen, update] = useLinkedPerson(client, linked);
  const visited = useRef(new Map<string, PhotoScreen | undefined>());
  const at = history?.at ?? "";
  const here = useRef(at);
  const goTo = useEffectEvent((entry: string) => {
    if (entry === here.current) return;
    visited.current.set(here.current, screen);
    here.current = entry;
    update(visited.current.get(entry));
  });
  useEffect(() => goTo(at), [at]);
  const show = (next: PhotoScreen | undefined) => {
    update(next);
    if (!history) return;
    const entry = crypto.randomUUID();
    visited.current.set(here.current, screen).set(entry, next);
    here.current = entry;
    history.push(entry);
  };
  return { screen, show, update };
}
