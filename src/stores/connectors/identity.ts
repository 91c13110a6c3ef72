import { snKey } from "#shared/device-serial.ts";
import {
  type ConnectorFreshnessIdentity,
  connectorFreshnessIdentityKey,
} from "#src/services/connectors/freshness/keys.ts";
import { connectorFreshnessStore } from "#src/services/connectors/freshness/store.ts";
import { connectorCatalogueClientType } from "#src/services/connectors/cloud-api.ts";
import { dropConnectorAuthorizations } from "#src/services/connectors/launcher/authorizations.ts";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { desktop } from "#src/utils/desktop.ts";
import { Listeners } from "#shared/listeners.ts";
import {
  getRegion,
  resolveCloudBaseForRequest,
  sessionNumber,
  signOutSteps,
  subscribeRegion,
  subscribeSessionEpochBoundary,
  tokenStorage,
} from "#src/utils/session/index.ts";

/** What this application can do for connectors, each ability with its version. */
function capabilityFingerprint(): string {
  const host = desktop();
  if (!host) return "";
  const abilities = [["desktop_oauth_callback_v1", "1"]];
  if (host.connectorWebSession?.capabilities) abilities.push(["connector_web_session_v1", "1"]);
  return JSON.stringify(abilities);
}

/** Whose connectors they are: another account, sign-in, region, cloud or device has others. */
export function currentConnectorWebFreshnessIdentity(): ConnectorFreshnessIdentity {
  const accountId = tokenStorage.getUserSub()?.trim() || "anonymous";
  const region = getRegion();
  return {
    principalId: `${accountId}:session:${sessionNumber()}`,
    accountId,
    region,
    endpoint: resolveCloudBaseForRequest(region),
    clientType: connectorCatalogueClientType(),
    capabilityFingerprint: capabilityFingerprint(),
    // The chosen device, connected or not: a moment without it changes nothing.
    deviceId: snKey(useConnectionStore.getState().targetSn ?? ""),
  };
}

export function currentConnectorIdentityKey(): string {
  try {
    return connectorFreshnessIdentityKey(currentConnectorWebFreshnessIdentity());
  } catch {
    // No cloud is set for the region.
    return "";
  }
}

const changes = new Listeners();
export const onConnectorIdentityChange = (listener: () => void): (() => void) => changes.add(listener);

let known = currentConnectorIdentityKey();
function look(): void {
  const now = currentConnectorIdentityKey();
  if (now === known) return;
  known = now;
  dropConnectorAuthorizations();
  connectorFreshnessStore.clear();
  changes.tell();
}
useConnectionStore.subscribe(({ targetSn }, before) => {
  if (targetSn !== before.targetSn) look();
});
subscribeSessionEpochBoundary(look);
subscribeRegion(look);
signOutSteps.fill("clearConnectorFreshness", () => connectorFreshnessStore.clear());
