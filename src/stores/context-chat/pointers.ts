import { create } from "zustand";
import { snKey } from "#shared/device-serial.ts";
import { dictionary, filledText, list, nullable, or, record } from "#shared/readers.ts";
import { readOwnedRecord, tokenStorage, writeOwnedRecord } from "#src/utils/session/index.ts";
import { STORAGE_KEYS } from "#src/utils/storage/index.ts";
import { useConnectionStore } from "../connection/index.ts";

/** The conversation that stands beside the pages; null is one that doesn't exist yet. */
export type ContextChatPointer = { agentId: string; conversationId: string | null };

const MOST_OWNED = 200;

const stored = record({
  pointers: dictionary(record({ agentId: filledText(512), conversationId: nullable(filledText(512)) })),
  owned: or(list(filledText(512), MOST_OWNED), [] as string[]),
});

type ContextChats = {
  /** By device. */
  pointers: Readonly<Record<string, ContextChatPointer>>;
  /** The conversations that began beside a page. A chat's own page never opens on them by itself. */
  owned: readonly string[];
};

type ContextChatSessions = ContextChats & {
  /** The device whose chat stands beside the page right now. */
  shownSn: string | null;
  pointerFor: (deviceSn: string) => ContextChatPointer | undefined;
  /** Starts with what the user was talking about. */
  inherit: (deviceSn: string, agentId: string, conversationId: string | null) => void;
  /** Begins anew on the connected device. */
  forget: () => void;
  /** The connected device shows this conversation from now on. */
  commit: (agentId: string, conversationId: string) => void;
  own: (conversationId: string) => void;
  owns: (conversationId: string) => boolean;
};

const NONE: ContextChats = { pointers: {}, owned: [] };

const connectedSn = () => {
  const { result, targetSn } = useConnectionStore.getState();
  return result?.deviceSn ?? targetSn;
};

export const useContextChatSessionStore = create<ContextChatSessions>((set, get) => {
  let owner: string | undefined;
  /** What the signed-in account has kept on this computer. */
  const own = (): ContextChats => {
    const account = tokenStorage.getUserSub();
    if (account !== owner) set(stored(readOwnedRecord(STORAGE_KEYS.contextChats)) ?? NONE);
    owner = account;
    return get();
  };
  const keep = (next: Partial<ContextChats>) => {
    set(next);
    const { pointers, owned } = get();
    writeOwnedRecord(STORAGE_KEYS.contextChats, { pointers, owned });
  };
  const point = (deviceSn: string, pointer: ContextChatPointer | undefined) => {
    const { [snKey(deviceSn)]: _before, ...others } = own().pointers;
    keep({ pointers: pointer ? { ...others, [snKey(deviceSn)]: pointer } : others });
  };
  return {
    ...NONE,
    shownSn: null,
    pointerFor: (deviceSn) => own().pointers[snKey(deviceSn)],
    inherit: (deviceSn, agentId, conversationId) => point(deviceSn, { agentId, conversationId }),
    forget: () => {
      const deviceSn = connectedSn();
      if (deviceSn) point(deviceSn, undefined);
    },
    commit: (agentId, conversationId) => {
      const deviceSn = connectedSn();
      if (!deviceSn) return;
      get().own(conversationId);
      point(deviceSn, { agentId, conversationId });
    },
    own: (conversationId) => {
      const { owned } = own();
      if (!owned.includes(conversationId)) keep({ owned: [...owned, conversationId].slice(-MOST_OWNED) });
    },
    owns: (conversationId) => own().owned.includes(conversationId),
  };
});
