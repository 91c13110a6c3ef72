import type { RegisteredRouter } from "@tanstack/react-router";
import { waitAtMost } from "#shared/within-time.ts";
import { getCurrentLocalServerClient } from "#src/stores/connection/index.ts";
import { markGuideEntryIntent } from "#src/stores/guide/entry.ts";
import { hasTalkedFirst } from "#src/stores/guide/finished.ts";
import { isDetachedChat } from "#src/utils/desktop.ts";
import { connectAutomatically } from "../workspace/layout/gate/automatic-connection.ts";
import { useRest } from "../workspace/use-rest.ts";

type Router = Pick<RegisteredRouter, "navigate">;

/** A device that doesn't say whether it knows its owner keeps nobody waiting. */
const PATIENCE_MS = 3000;

/** Leads to the connected device: to its first talk if it has never met its owner, else into the workspace. */
export async function enterDevice(router: Router): Promise<void> {
  const client = getCurrentLocalServerClient();
  const { firstTalkDue } = await import("#src/stores/guide/talk.ts");
  const due = client && (await waitAtMost(PATIENCE_MS, firstTalkDue(client)).catch(() => undefined));
  if (!due) return router.navigate({ to: "/workspace/chat", replace: true });
  markGuideEntryIntent(client.deviceSn, due);
  return router.navigate({ to: `/onboarding/${due}`, search: { sn: client.deviceSn }, replace: true });
}

/** The same right after a sign-in. A newcomer sees the workspace only after the talk; others needn't wait for it. */
export async function enterAccount(router: Router): Promise<void> {
  if (isDetachedChat() || hasTalkedFirst()) return router.navigate({ to: "/workspace/chat", replace: true });
  // The workspace hears the first key, then.
  await waitAtMost(PATIENCE_MS, Promise.all([connectAutomatically(() => true), useRest.load()]));
  return enterDevice(router);
}
