import { canonicalSn } from "#shared/device-serial.ts";
import { dictionary, filledText, list, openRecord, optional, readJson, record, text } from "#shared/readers.ts";
import { Scope } from "#shared/scope.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { useAuthStore } from "../auth/index.ts";
import { getCurrentLocalServerClient, useConnectionStore } from "../connection/index.ts";
import { attachmentUrl } from "./attachments.ts";
import { composerAttachmentsOf, withComposerAttachments } from "./composer-attachments.ts";
import { currentChatPrincipalNamespace } from "./principal.ts";
import type { ChatState } from "./state.ts";
import { useChatStore } from "./store.ts";
import type { MessageAttachment } from "./timeline/records.ts";

/**
 * Files that wait in a composer stay there when the window is loaded anew, as the text beside them does, if they are
 * on the device. What is still on its way there ends with its page.
 */
const KEY = "morvane_composer_files";

const file = openRecord({ type: text(), name: text(), path: filledText(), mimeType: optional(text()) });
const stored = record({ owner: text(), files: dictionary(list(file)) });

/** Whose composers on which device. */
function ownerNow(): string | undefined {
  const principal = currentChatPrincipalNamespace();
  const deviceSn = canonicalSn(useConnectionStore.getState().targetSn);
  return principal && deviceSn ? JSON.stringify([principal, deviceSn]) : undefined;
}

const isOnDevice = ({ path, uploadStatus }: MessageAttachment) =>
  Boolean(path) && (uploadStatus === undefined || uploadStatus === "uploaded");

/** Addresses of pictures hold tokens, and another page has other ones. */
const withoutPicture = ({ url: _url, ...attachment }: MessageAttachment) => attachment;

function keep(owner: string, state: ChatState): void {
  const { pendingAttachments, composerAttachmentKey, composerAttachmentsByKey } = state;
  const composers = {
    ...composerAttachmentsByKey,
    ...(composerAttachmentKey && { [composerAttachmentKey]: pendingAttachments }),
  };
  const files = Object.entries(composers).flatMap(([key, attachments]) => {
    const kept = attachments.filter(isOnDevice).map(withoutPicture);
    return kept.length > 0 ? [[key, kept] as const] : [];
  });
  try {
    if (files.length === 0) sessionStorage.removeItem(KEY);
    else sessionStorage.setItem(KEY, JSON.stringify({ owner, files: Object.fromEntries(files) }));
  } catch (error) {
    console.warn("[chat] the composer's files can't be kept for the next page:", error);
  }
}

function restore(owner: string, client: LocalServerClient): void {
  const kept = readJson(sessionStorage.getItem(KEY) ?? "", stored);
  if (kept?.owner !== owner) return;
  for (const [key, files] of Object.entries(kept.files)) {
    const attachments = files.map((one): MessageAttachment => ({ ...one, url: attachmentUrl(client, one) }));
    useChatStore.setState(
      (state) => withComposerAttachments(state, key, [...attachments, ...composerAttachmentsOf(state, key)]).patch,
    );
  }
}

/** Runs once in every page. */
export function keepComposerFiles(): () => void {
  const life = new Scope();
  let isRestored = false;
  const restoreOnce = () => {
    const owner = ownerNow();
    const client = getCurrentLocalServerClient();
    if (isRestored || !owner || !client) return;
    isRestored = true;
    restore(owner, client);
  };
  life.add(useConnectionStore.subscribe(restoreOnce));
  life.add(useAuthStore.subscribe(restoreOnce));
  life.add(
    useChatStore.subscribe((state, before) => {
      const isSame =
        state.pendingAttachments === before.pendingAttachments &&
        state.composerAttachmentsByKey === before.composerAttachmentsByKey;
      if (isRestored && !isSame) keep(ownerNow() ?? "", state);
    }),
  );
  restoreOnce();
  return () => life.end();
}
