import { BoundedMap } from "#shared/bounded-map.ts";
import { withinTime } from "#shared/within-time.ts";
import { t } from "#src/i18n/chat.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { tellUser } from "#src/utils/notices.ts";
import { oneAtATime } from "#src/utils/one-at-a-time.ts";
import { getCurrentLocalServerClient } from "../../connection/index.ts";
import { currentConnectorIdentityKey } from "../../connectors/identity.ts";
import { loadChatConnectorAccountSources } from "../../connectors/sources.ts";
import { provisionalId } from "#src/utils/chat/composer-keys.ts";
import { pooledNewSession, sessionOnItsWay } from "../sessions/new-session-pool.ts";
import { useChatStore } from "../store.ts";
import { forgetOwedChoice, oweChoice, owedChoice } from "./owed-choices.ts";
import { type Choice, giveConnectorChoice, MOST_TARGETS, takeConnectorChoiceBack } from "./selection.ts";
import { newChatCheckedConnectorTargets, readFreshNewChatConnectorDefaults } from "./usable.ts";

/** Nobody waits longer for a chat to begin because of its connectors. */
const LONGEST_WAIT_MS = 3000;

/** What the user has chosen for an agent's next chat, also before a restart. */
export function draftChoice(agentId: string): Choice | undefined {
  const key = provisionalId(agentId);
  const { connectorOverridesByConv: chosen } = useChatStore.getState();
  return chosen[key] ?? owedChoice(key);
}

/** Shows what was chosen before the page was loaded anew. */
export function restoreDraftChoice(agentId: string): void {
  const key = provisionalId(agentId);
  const kept = owedChoice(key);
  if (!kept) return;
  useChatStore.setState(({ connectorOverridesByConv: chosen }) =>
    chosen[key] ? {} : { connectorOverridesByConv: { ...chosen, [key]: kept } },
  );
}

/** Undefined leaves everything that is connected to the agent. */
function choiceFor(agentId: string, draft: Choice): Choice | undefined {
  const closed = draft.filter(({ enabled }) => !enabled);
  const defaults = readFreshNewChatConnectorDefaults(agentId);
  if (!closed.length && (!defaults || defaults.length > MOST_TARGETS)) return undefined;
  // Without an answer of the cloud, what was on when the user chose is all that is known.
  return [...newChatCheckedConnectorTargets(defaults ?? draft, draft), ...closed];
}

type Prepared = { made: string; choice: Choice | undefined; written: Promise<Choice | undefined> };
/** By session that nobody has written in yet. */
const prepared = new BoundedMap<string, Prepared>(8);
const madeOf = (choice: Choice | undefined) => JSON.stringify([currentConnectorIdentityKey(), choice]);

function write(client: LocalServerClient, agentId: string, sessionId: string, choice: Choice | undefined): Prepared {
  const before = prepared.get(sessionId);
  if (before?.made === madeOf(choice)) return before;
  const own: Prepared = {
    made: madeOf(choice),
    choice,
    // One after the other, so that the last choice is the one that stays.
    written: (before?.written ?? Promise.resolve(undefined))
      .catch(() => {})
      .then(() => {
        if (choice) return giveConnectorChoice(client, agentId, sessionId, choice);
        return before && takeConnectorChoiceBack(client, agentId, sessionId);
      }),
  };
  own.written.catch(() => prepared.get(sessionId) === own && prepared.delete(sessionId));
  prepared.set(sessionId, own);
  return own;
}

/**
 * Gives the session that was made ahead for an agent's next chat its connectors, so that the first message doesn't wait
 * for them. Each change of the draft goes into the same session.
 */
export const prepareNewChatDraft: (agentId: string) => void = oneAtATime(async (agentId) => {
  await Promise.all([loadChatConnectorAccountSources(), sessionOnItsWay(agentId)]);
  const client = getCurrentLocalServerClient();
  const sessionId = pooledNewSession(agentId);
  if (client && sessionId)
    await write(client, agentId, sessionId, choiceFor(agentId, draftChoice(agentId) ?? [])).written;
});

/**
 * Before a chat's first message, so that it reaches nothing that was switched off. The chat begins in any case: what the
 * device doesn't take goes with every message until it does. Answers what the chat may use, if anybody has chosen.
 */
export async function giveNewChatConnectors(
  client: LocalServerClient,
  agentId: string,
  sessionId: string,
): Promise<Choice | undefined> {
  const endsAt = performance.now() + LONGEST_WAIT_MS;
  const inTime = <T>(work: Promise<T>) =>
    withinTime(Math.max(endsAt - performance.now(), 0), work, () => new Error("the connectors took too long"));
  const hasClosed = (choice: Choice) => choice.some(({ enabled }) => !enabled);
  let draft: Choice;
  let next: Choice | undefined = draftChoice(agentId) ?? [];
  // The first message brings the usual choice itself, while its way to the device opens.
  if (!hasClosed(next) && !prepared.has(sessionId)) return undefined;
  let given: Choice | undefined;
  let owed: Choice | undefined;
  do {
    draft = next;
    if (hasClosed(draft)) await inTime(loadChatConnectorAccountSources()).catch(() => {});
    const choice = choiceFor(agentId, draft);
    if (choice && !choice.some(({ enabled }) => enabled) && !readFreshNewChatConnectorDefaults(agentId))
      tellUser("info", t("chat:capabilities.connectors.noneKnown"));
    owed = undefined;
    try {
      given = await inTime(write(client, agentId, sessionId, choice).written);
    } catch (error) {
      console.warn("[connectors] the device didn't take what a new chat may use:", error);
      given = owed = hasClosed(draft) ? choice : undefined;
    }
    // What the user switches while the chat is being made is meant for it, too, unless another chat has taken it.
    next = draftChoice(agentId);
  } while (next && madeOf(next) !== madeOf(draft));
  if (owed) oweChoice(sessionId, owed);
  prepared.delete(sessionId);
  forgetOwedChoice(provisionalId(agentId));
  return given;
}
