import { isConnectorDesktopCallbackURL } from "./callback-address.ts";

/** The window that waits for the answers of authorizations. */
export type ConnectorCallbackTarget = {
  /** True once its page takes them. */
  isReady(): boolean;
  send(address: string): void;
  focus(): void;
};

/** Keeps the latest callback addresses until the main window's page can take them. */
export function createConnectorDesktopCallbackDispatcher(maxPending = 8) {
  const pending: string[] = [];
  return {
    /** False for an address that is none of a connector's callback. */
    dispatch(address: string, target: ConnectorCallbackTarget | undefined): boolean {
      if (!isConnectorDesktopCallbackURL(address)) return false;
      target?.focus();
      if (target?.isReady()) {
        target.send(address);
        return true;
      }
      pending.push(address);
      if (pending.length > maxPending) pending.shift();
      return true;
    },
    /** Delivers what waits, in the order in which it came; answers how much that was. */
    flush(target: ConnectorCallbackTarget | undefined): number {
      if (!target?.isReady()) return 0;
      const waiting = pending.splice(0);
      for (const address of waiting) target.send(address);
      return waiting.length;
    },
    pendingCount: (): number => pending.length,
  };
}
