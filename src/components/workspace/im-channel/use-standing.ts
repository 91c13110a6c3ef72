import { useIsThere } from "#src/hooks/use-is-there.ts";
import { standingWithChannels } from "#src/stores/im-channel/channels.ts";
import type { Standing } from "#src/utils/session/index.ts";

/** What work with channels stands under: the account, the device, and a screen that is still there. */
export function useStanding(): () => Standing {
  const isThere = useIsThere();
  return () => standingWithChannels(isThere);
}
