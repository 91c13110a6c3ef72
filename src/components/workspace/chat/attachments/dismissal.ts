import { useEffect, useState } from "react";
import { create } from "zustand";
import { useAuthStore } from "#src/stores/auth/index.ts";
import type { ChatAttachment } from "#src/utils/chat/timeline/records.ts";
import { agentIdForConversation } from "#src/stores/chat/turns.ts";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { storage } from "#src/utils/storage/index.ts";
import { NOTICE_KIND } from "./notice.ts";

export const DISMISS_PREFIX = "morvane_chat_card_dismiss:";
export const DISMISSED_FOR_MS = 30 * 24 * 3_600_000;

type Dismissals = {
  /** Notices stay away as long as the page lives, also without storage. */
  dismissedNoticeIds: ReadonlySet<string>;
  /** What each card on show has dismissed. */
  mountedDismissals: ReadonlyMap<object, string>;
};
export const useDismissals = create<Dismissals>(() => ({
  dismissedNoticeIds: new Set(),
  mountedDismissals: new Map(),
}));

/** A dismissal counts for one agent of one account. */
export function dismissalScope(
  { kind, id, dedupKey }: ChatAttachment,
  convId: string,
  account: string,
  agent: string,
): { key: string; identity: string } {
  // A failure that comes again is a new one, whatever it is called.
  const subject = dedupKey && kind !== NOTICE_KIND ? [dedupKey] : [convId, id];
  const identity = JSON.stringify([account, agent, kind, ...subject]);
  return { key: account && agent ? DISMISS_PREFIX + identity : "", identity };
}

const scopeOf = (attachment: ChatAttachment, convId: string) =>
  dismissalScope(attachment, convId, useAuthStore.getState().userInfo?.sub ?? "", agentIdForConversation(convId) ?? "");

/** Whether a dismissal under this key still counts. One that doesn't is removed. */
export function isAttachmentDismissed(key: string, now = Date.now()): boolean {
  if (!key) return false;
  try {
    const stored = storage.getString(key);
    if (stored === null) return false;
    const age = now - (/^\d+$/.test(stored) ? Number(stored) : NaN);
    if (age >= 0 && age < DISMISSED_FOR_MS) return true;
    storage.delete(key);
  } catch {
    // Without storage nothing was dismissed for longer than this page lives.
  }
  return false;
}

export function isAttachmentHidden(attachment: ChatAttachment, convId: string): boolean {
  const { dismissedNoticeIds, mountedDismissals } = useDismissals.getState();
  const { key, identity } = scopeOf(attachment, convId);
  return (
    [...mountedDismissals.values()].includes(identity) ||
    (attachment.kind === NOTICE_KIND && dismissedNoticeIds.has(attachment.id)) ||
    isAttachmentDismissed(key)
  );
}

function store(key: string): void {
  const now = Date.now();
  try {
    for (const other of storage.keys()) if (other.startsWith(DISMISS_PREFIX)) isAttachmentDismissed(other, now);
    storage.setString(key, String(now));
  } catch {
    // Without room the card comes back after a restart.
  }
}

/** For a card on show: whether the user has put it away, and the way to do so. */
export function useAttachmentDismiss(
  attachment: ChatAttachment,
  convId: string,
): { hidden: boolean; dismiss: () => void } {
  const [owner] = useState(() => ({}));
  // Another account, another agent or any card's dismissal may change the answer.
  useAuthStore(({ userInfo }) => userInfo?.sub);
  useWorkspaceStore(({ currentAgentId }) => currentAgentId);
  useDismissals();

  useEffect(
    () => () => {
      const { mountedDismissals } = useDismissals.getState();
      if (!mountedDismissals.has(owner)) return;
      useDismissals.setState({ mountedDismissals: new Map([...mountedDismissals].filter(([key]) => key !== owner)) });
    },
    [owner],
  );

  const dismiss = () => {
    const { key, identity } = scopeOf(attachment, convId);
    if (key) store(key);
    useDismissals.setState(({ dismissedNoticeIds, mountedDismissals }) => ({
      ...(attachment.kind === NOTICE_KIND && {
        dismissedNoticeIds: new Set(dismissedNoticeIds).add(attachment.id),
      }),
      mountedDismissals: new Map(mountedDismissals).set(owner, identity),
    }));
  };
  return { hidden: isAttachmentHidden(attachment, convId), dismiss };
}
