import { canonicalSn } from "#shared/device-serial.ts";
import { sameStanding } from "#shared/same-standing.ts";
import { sessionKey } from "#src/utils/session/index.ts";
import { useConnectionStore } from "../../connection/index.ts";
import { currentChatPrincipalNamespace } from "../principal.ts";

/** Whose drafts they are, and on which device. */
export type DraftScope = { namespace: string | null; deviceSn: string; sessionEpoch: string };

/** Under what the drafts are kept. An account finds them again after its next sign-in; nobody's aren't kept. */
export const scopeKey = ({ namespace, deviceSn }: DraftScope): string | undefined =>
  namespace !== null && deviceSn !== "" ? JSON.stringify([namespace, deviceSn]) : undefined;

/** Until the connection names a device, the last one of the same account counts. */
export function draftScopeAfter(last?: DraftScope): DraftScope {
  const { result, targetSn } = useConnectionStore.getState();
  const namespace = currentChatPrincipalNamespace();
  const lastSn = last?.namespace === namespace ? last.deviceSn : undefined;
  const deviceSn = canonicalSn(result?.deviceSn ?? targetSn) ?? lastSn ?? "";
  return { namespace, deviceSn, sessionEpoch: sessionKey() };
}

export const sameScope = (a: DraftScope, b: DraftScope): boolean => sameStanding(a, b);

/** Whether work that began under the scope still belongs to the account session of now. */
export const isCurrentWriter = ({ namespace, sessionEpoch }: DraftScope): boolean =>
  namespace === currentChatPrincipalNamespace() && sessionEpoch === sessionKey();
