import { useNavigate } from "@tanstack/react-router";
import { getCurrentLocalServerClient } from "#src/stores/connection/index.ts";
import { markGuideEntryIntent } from "#src/stores/guide/entry.ts";
import { pause } from "#src/utils/pause.ts";

/** A device that doesn't say whether it knows its owner keeps nobody waiting. */
const PATIENCE_MS = 3000;

/** Leads to the connected device: to its first talk if it has never met its owner, else into the workspace. */
export function useWayIntoDevice(): () => Promise<void> {
  const navigate = useNavigate();
  return async () => {
    const client = getCurrentLocalServerClient();
    const { isFirstTalkDue } = await import("#src/stores/guide/talk.ts");
    const asked = client ? isFirstTalkDue(client).catch(() => false) : false;
    const isDue = await Promise.race([asked, pause(PATIENCE_MS).then(() => false)]);
    if (!client || !isDue) return navigate({ to: "/workspace/chat", replace: true });
    markGuideEntryIntent(client.deviceSn);
    return navigate({ to: "/onboarding/conversation", search: { sn: client.deviceSn }, replace: true });
  };
}
