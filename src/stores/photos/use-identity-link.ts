import { useCallback, useEffect, useRef, useState } from "react";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import type { VoiceFaceIdentityLink } from "#src/services/local-server/domains/voice-records.ts";
import { newestQuestion } from "#src/utils/session/index.ts";
import { isVoiceFaceIdentityUnsupportedError } from "./people.ts";

/** From where somebody is looked at: by their face among the photos, or by their voice among the meetings. */
export type IdentityOrigin = { kind: "face" | "voice"; id: number };
type LinkState = {
  phase: "loading" | "ready" | "error";
  /** Older devices know no such links. */
  supported: boolean;
  link: VoiceFaceIdentityLink | null;
};
const LOADING: LinkState = { phase: "loading", supported: true, link: null };

/**
 * The link between a face and a voice. What comes late for somebody else is dropped, and each change names the link that
 * the user saw, so that one that was changed elsewhere isn't overwritten.
 */
export function useIdentityLink(client: LocalServerClient, { kind, id }: IdentityOrigin, isOff = false) {
  const key = `${client.deviceSn} ${kind}:${id}`;
  const [known, setKnown] = useState<LinkState & { key: string }>({ ...LOADING, key });
  const state = known.key === key ? known : { ...LOADING, key };
  const [loads] = useState(newestQuestion);
  /** What is in view. */
  const current = useRef(key);

  const load = useCallback(
    () =>
      loads.ask(async (isNewest) => {
        current.current = key;
        const settle = (next: LinkState) => isNewest() && setKnown({ ...next, key });
        try {
          const answer = await (kind === "voice"
            ? client.getVoiceFaceLinkByVoice(id)
            : client.getVoiceFaceLinkByFace(id));
          settle({ phase: "ready", supported: true, link: answer.link });
        } catch (error) {
          const isUnsupported = isVoiceFaceIdentityUnsupportedError(error);
          if (!isUnsupported) console.warn("[photos] the link to a voice can't be read", error);
          settle({ phase: isUnsupported ? "ready" : "error", supported: !isUnsupported, link: null });
        }
      }),
    [client, key, kind, id, loads],
  );
  useEffect(() => {
    if (!isOff) void load();
    return () => {
      loads.drop();
      current.current = "";
    };
  }, [load, loads, isOff]);

  return {
    ...state,
    reload: load,
    /** Takes over what another change has answered with. */
    setLink: (link: VoiceFaceIdentityLink | null) => {
      if (current.current === key) setKnown({ phase: "ready", supported: true, link, key });
    },
    /** True while nothing else has come into view. */
    stands: () => current.current === key,
  };
}
export type IdentityLink = ReturnType<typeof useIdentityLink>;
