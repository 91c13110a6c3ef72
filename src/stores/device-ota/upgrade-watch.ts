import { canonicalSn, snMatches } from "#shared/device-serial.ts";
import { t } from "#src/i18n/deviceSettings.ts";
import {
  BEGINS_WITHIN_MS,
  isInstalling,
  type UpgradeEnd,
  upgradeEnd,
} from "#src/services/device-ota/firmware-status.ts";
import { identityKeyOf } from "#src/services/account/index.ts";
import { getRecentLanEndpoint } from "#src/services/devices/index.ts";
import { createLocalServerClient, type LocalServerClient } from "#src/services/local-server/index.ts";
import { tellUser } from "#src/utils/notices.ts";
import { desktop } from "#src/utils/desktop.ts";
import { pause } from "#src/utils/pause.ts";
import { type Standing, standingNow } from "#src/utils/session/index.ts";
import { hasRail } from "#src/utils/waiting.ts";
import { readStatus, withdrawInstalled } from "./statuses.ts";
import { useDeviceOtaStore } from "./store.ts";

/** How often a device is asked that doesn't tell by itself, and how long a silence is part of its work. */
export const pace = {
  lookEveryMs: 3000,
  beginsWithinMs: BEGINS_WITHIN_MS,
  longestSilenceMs: 15 * 60_000,
  /** Looks that lie further apart had this computer's sleep between them. */
  longestGapMs: 2 * 60_000,
  /** How long after an upgrade the way to the device may take to be found again. */
  returnsWithinMs: 60_000,
};

/** Where a device was last reached. The application finds its way by the serial number alone. */
const clients = new Map<string, LocalServerClient>();
const followed = new Set<string>();

function clientFor(sn: string): LocalServerClient {
  const last = getRecentLanEndpoint(sn);
  return clients.get(sn) ?? createLocalServerClient(last?.ip ?? "127.0.0.1", sn, last?.port);
}

/**
 * What a device is asked of its firmware carries a credential. The ways of the application's host have been proven; in a plain
 * browser somebody else may be where the device was.
 */
async function isItself(client: LocalServerClient): Promise<boolean> {
  if (desktop() || !identityKeyOf(client.deviceSn)) return true;
  return client.fetchIdentity().then(
    ({ sn }) => snMatches(sn, client.deviceSn),
    () => false,
  );
}

/**
 * For a device whose services have stopped answering: finds out whether it installs its firmware, and follows that
 * until it can be worked with again.
 */
export async function noticeUpgrade(client: LocalServerClient): Promise<void> {
  const sn = canonicalSn(client.deviceSn);
  if (!sn) return;
  clients.set(sn, client);
  if (followed.has(sn)) return;
  const { isOver } = standingNow();
  const status = (await isItself(client)) ? await readStatus(client) : undefined;
  if (status && isInstalling(status) && !isOver()) followUpgrade(sn);
}

/** Looks after an upgrade until its end is known, whatever page it was begun on. */
export function followUpgrade(sn: string, client?: LocalServerClient): void {
  if (client) clients.set(sn, client);
  if (followed.has(sn)) return;
  followed.add(sn);
  void follow(sn, standingNow()).finally(() => followed.delete(sn));
}

async function follow(sn: string, { isOver }: Standing): Promise<void> {
  const { getState } = useDeviceOtaStore;
  let silentSince = Date.now();
  let lookedAt = silentSince;
  for (;;) {
    const own = getState().upgradesBySn[sn];
    if (!own || isOver()) return;
    const client = clientFor(sn);
    const status = await readStatus(client);
    const now = getState().upgradesBySn[sn];
    if (!now || isOver()) return;
    // Nobody listened meanwhile, and after a sleep the network takes a moment.
    if (Math.abs(Date.now() - lookedAt) > pace.longestGapMs) silentSince = Date.now();
    lookedAt = Date.now();
    const end = status && upgradeEnd(status, { ...now, ...pace, askedMsAgo: Date.now() - now.updatedAt });
    // The firmware may be done before the device's other services are there again.
    if (end && (await client.probeGatewayReadiness()) === "ready") {
      finish(sn, end, status.currentVersion);
      return;
    }
    if (status && !end) silentSince = Date.now();
    else if (!now.isSilent && Date.now() - silentSince > pace.longestSilenceMs) {
      getState().setUpgrade(sn, { ...now, isSilent: true });
      // Elsewhere a row in the rail tells it.
      if (!hasRail())
        tellUser("warning", () => t("deviceSettings:firmware.silentNotice"), {
          id: `upgrade-${sn}`,
          duration: Infinity,
          closeButton: true,
        });
    }
    await pause(pace.lookEveryMs);
  }
}

function finish(sn: string, end: UpgradeEnd, version = ""): void {
  const { setUpgrade, change, upgradesBySn } = useDeviceOtaStore.getState();
  const { target } = upgradesBySn[sn] ?? {};
  setUpgrade(sn, undefined);
  withdrawInstalled(sn);
  // Without a target somebody else has begun it, and nobody here knows what it was to be.
  if (!target) return;
  change(sn, {
    outcome: { end, version },
    ...(end === "completed" && { latest: undefined, checkState: "latest", completedRecovery: {} }),
  });
  // A device that isn't reached by then is away, and that has to be told.
  if (end === "completed")
    void pause(pace.returnsWithinMs).then(() => useDeviceOtaStore.getState().clearCompletedRecovery(sn));
  const told = {
    completed: "done",
    "rolled-back": "rolledBack",
    failed: "failed",
    "not-started": "notStarted",
  } as const;
  const text = t(`deviceSettings:firmware.${told[end]}`, { version: version || target });
  tellUser(end === "completed" ? "success" : "warning", text, { id: `upgrade-${sn}` });
}
