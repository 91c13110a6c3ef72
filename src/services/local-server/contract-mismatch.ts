import { create } from "zustand";
import { CHAT_CONTRACT_VERSION } from "#shared/chat-protocol.ts";
import { registerDeviceSessionInvalidationHandler } from "./device-session.ts";

const RECHECK_PAUSE_MS = 30_000;

type ContractMismatch = { serverContractVersion: number | undefined };

type Recheck = {
  recheckDeviceSn: string | null;
  /** A reconnect runs to see which version the device speaks by now. */
  recheckAwaitingHandshake: boolean;
  rechecked: boolean;
  recheckDeferredBusy: boolean;
  recheckBegunAt: number;
};

type ContractMismatchState = Recheck & {
  /** Set while the device speaks another version of the chat contract; the chat is then only for reading. */
  mismatch: ContractMismatch | null;
  lastServerContractVersion: number | null;
  reportMismatch: (version?: number) => void;
  /** The device has just said which version it speaks. */
  noteServerCapabilities: (contractVersion: unknown) => void;
  /** False when the device was asked a moment ago. */
  beginRecheck: (now: number, deviceSn: string) => boolean;
  endRecheck: (changed: boolean) => void;
  noteRecheckDeferredBusy: () => void;
};

const notRechecked: Recheck = {
  recheckDeviceSn: null,
  recheckAwaitingHandshake: false,
  rechecked: false,
  recheckDeferredBusy: false,
  recheckBegunAt: 0,
};
const agreed = { ...notRechecked, mismatch: null, lastServerContractVersion: null };

export const useContractMismatchStore = create<ContractMismatchState>((set, get) => ({
  ...agreed,
  reportMismatch: (version) => {
    const serverContractVersion = version ?? get().lastServerContractVersion ?? undefined;
    if (get().mismatch?.serverContractVersion === serverContractVersion && get().mismatch) return;
    set({ mismatch: { serverContractVersion }, lastServerContractVersion: serverContractVersion ?? null });
  },
  noteServerCapabilities: (contractVersion) => {
    if (!Number.isSafeInteger(contractVersion)) return;
    if (contractVersion !== CHAT_CONTRACT_VERSION) get().reportMismatch(contractVersion as number);
    else if (get().mismatch || get().lastServerContractVersion !== CHAT_CONTRACT_VERSION)
      set({ ...agreed, lastServerContractVersion: CHAT_CONTRACT_VERSION });
  },
  beginRecheck: (now, deviceSn) => {
    const { recheckDeviceSn, recheckAwaitingHandshake, recheckBegunAt } = get();
    const isSoon = recheckAwaitingHandshake || now - recheckBegunAt < RECHECK_PAUSE_MS;
    if (recheckDeviceSn === deviceSn && isSoon) return false;
    set({ ...notRechecked, recheckDeviceSn: deviceSn, recheckAwaitingHandshake: true, recheckBegunAt: now });
    return true;
  },
  endRecheck: (changed) => set({ recheckAwaitingHandshake: false, rechecked: !changed }),
  noteRecheckDeferredBusy: () => set({ recheckDeferredBusy: true }),
}));

export const isContractMismatchActive = (): boolean => useContractMismatchStore.getState().mismatch !== null;

// What one device speaks says nothing about the next one.
registerDeviceSessionInvalidationHandler("contract-mismatch", ({ reason }) => {
  if (reason === "device-switch" || reason === "account-reset") useContractMismatchStore.setState(agreed);
});
