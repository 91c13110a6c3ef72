import { pause } from "#src/utils/pause.ts";
import { listConnectors } from "#src/services/connectors/cloud-api.ts";
import {
  connectorCatalogConfirmationConnection,
  type ConnectorConfirmationTarget,
} from "#src/services/connectors/confirmation-target.ts";
import { CONNECTOR_CATALOG_CONFIRMATION_RESOURCE as RESOURCE } from "#src/services/connectors/freshness/keys.ts";
import { fitting } from "#src/services/connectors/freshness/limits.ts";
import { connectorFreshnessStore } from "#src/services/connectors/freshness/store.ts";
import type { ConnectorAccount, ConnectorProvider } from "#src/services/connectors/records.ts";
import {
  currentConnectorIdentityKey,
  currentConnectorWebFreshnessIdentity,
  onConnectorIdentityChange,
} from "./identity.ts";

const MOST_READINGS = 15;
export const CONNECTOR_CONFIRMATION_MIN_INTERVAL_MS = 2000;

type Waiting = {
  target: ConnectorConfirmationTarget;
  readings: number;
  settle: (account: ConnectorAccount | undefined) => void;
  onLate: () => void;
};

/**
 * Whoever has signed in to a service is connected only once the cloud's catalogue shows the account. One reading serves
 * all who wait, and each of them hears how it ended.
 */
export class ConnectorConfirmationManager {
  readonly #waiting = new Map<string, Waiting>();
  /** Nobody reads the catalogue for these any more, but a screen may still come upon the account. */
  readonly #late = new Map<string, Waiting>();
  readonly #intervalMs: number;
  #reading = false;
  #serial = 0;
  #confirmationId = "";

  constructor(intervalMs = CONNECTOR_CONFIRMATION_MIN_INTERVAL_MS) {
    this.#intervalMs = intervalMs;
  }

  /**
   * Answers the account as soon as it shows up, also after `onLate` was told, or undefined when the question no longer
   * matters. A later one with the same key takes the place of the earlier.
   */
  confirm(
    operationKey: string,
    target: ConnectorConfirmationTarget,
    onLate: () => void,
  ): Promise<ConnectorAccount | undefined> {
    this.cancel(operationKey);
    const { promise, resolve } = Promise.withResolvers<ConnectorAccount | undefined>();
    this.#waiting.set(operationKey, { target, readings: 0, settle: resolve, onLate });
    if (!this.#reading) void this.#readUntilAllHaveEnded();
    return promise;
  }

  cancel(operationKey: string): void {
    this.#end(operationKey, undefined);
  }

  reset(): void {
    for (const key of [...this.#waiting.keys(), ...this.#late.keys()]) this.cancel(key);
  }

  /** A screen has read the catalogue by itself. */
  observeCatalog(providers: readonly ConnectorProvider[]): void {
    for (const [key, { target }] of [...this.#waiting, ...this.#late]) {
      const account = connectorCatalogConfirmationConnection(target, providers);
      if (account) this.#end(key, account);
    }
  }

  #end(operationKey: string, account: ConnectorAccount | undefined): void {
    const waiting = this.#waiting.get(operationKey) ?? this.#late.get(operationKey);
    this.#waiting.delete(operationKey);
    this.#late.delete(operationKey);
    waiting?.settle(account);
  }

  #stopAskingFor(operationKey: string, waiting: Waiting): void {
    this.#waiting.delete(operationKey);
    this.#late.set(operationKey, waiting);
    waiting.onLate();
  }

  async #readUntilAllHaveEnded(): Promise<void> {
    this.#reading = true;
    const identity = currentConnectorWebFreshnessIdentity();
    const identityKey = currentConnectorIdentityKey();
    this.#confirmationId = `connector-confirmation:${++this.#serial}`;
    connectorFreshnessStore.markPendingConfirmation(identity, RESOURCE, undefined, this.#confirmationId);
    try {
      while (this.#waiting.size && currentConnectorIdentityKey() === identityKey) {
        for (const waiting of this.#waiting.values()) waiting.readings++;
        const request = connectorFreshnessStore.begin(identity, RESOURCE);
        try {
          const providers = fitting(await listConnectors());
          this.observeCatalog(providers);
          // Everybody has their account, so what the catalogue says holds again.
          if (!this.#waiting.size) {
            connectorFreshnessStore.resolveConfirmationSuccess(request, providers, this.#confirmationId);
          } else connectorFreshnessStore.resolveSuccess(request, providers);
        } catch (error) {
          connectorFreshnessStore.resolveFailure(request, error);
        }
        for (const [key, waiting] of this.#waiting) {
          if (waiting.readings >= MOST_READINGS) this.#stopAskingFor(key, waiting);
        }
        if (this.#waiting.size) await pause(this.#intervalMs);
      }
    } finally {
      connectorFreshnessStore.clearPendingConfirmation(identity, RESOURCE, this.#confirmationId);
      this.#reading = false;
      // Somebody came while the last reading was put away.
      if (this.#waiting.size) void this.#readUntilAllHaveEnded();
    }
  }
}

export const connectorConfirmationManager = new ConnectorConfirmationManager();
onConnectorIdentityChange(() => connectorConfirmationManager.reset());
