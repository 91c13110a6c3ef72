import { captureDraftScope, useDraftStore } from "../drafts/index.ts";
import { writtenInForm } from "../drafts/form-words.ts";
import { isForm } from "../drafts/own-entry.ts";
import { scopeKey } from "../drafts/scope.ts";
import { currentChatPrincipalNamespace } from "../principal.ts";
import { forgetComposersOn } from "./composers.ts";
import { clearUnsent, unsentMessages } from "./unsent.ts";

/** What the account has written for each of its devices and not sent, also for those that have left it. */
export function unsentTexts(): ReadonlyMap<string, readonly string[]> {
  const owner = currentChatPrincipalNamespace();
  const drafts = Object.entries(useDraftStore.getState().buckets).flatMap(([scope, bucket]) => {
    const [namespace, deviceSn = ""] = JSON.parse(scope) as string[];
    if (namespace !== owner) return [];
    return Object.entries(bucket.drafts).map(([name, text]) => [deviceSn, isForm(name) ? writtenInForm(text) : text]);
  });
  const messages = unsentMessages(owner).map(({ deviceSn, message }) => [deviceSn, message.content]);
  const texts = new Map<string, Set<string>>();
  for (const [deviceSn = "", text = ""] of [...messages, ...drafts]) {
    if (!text.trim()) continue;
    texts.set(deviceSn, (texts.get(deviceSn) ?? new Set()).add(text.trim()));
  }
  return new Map([...texts].map(([deviceSn, all]) => [deviceSn, [...all]]));
}

/** Lets go of all that was chosen and written for a device. */
export async function forgetUnsentOn(deviceSn: string): Promise<void> {
  const scope = { ...captureDraftScope(), deviceSn };
  const key = scopeKey(scope);
  if (key === undefined) return;
  const { buckets, together, setDraftWithSkill } = useDraftStore.getState();
  const { drafts = {}, skills = {} } = buckets[key] ?? {};
  const noSkill = { ownerSub: "", deviceSn, creation: false, skills: [] };
  together(() => {
    for (const composer of new Set([...Object.keys(drafts), ...Object.keys(skills)]))
      setDraftWithSkill(composer, "", noSkill, scope);
  });
  clearUnsent(scope.namespace, deviceSn);
  await forgetComposersOn(key);
}
