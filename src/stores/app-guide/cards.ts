import type { ChatAttachment, Message } from "#src/utils/chat/timeline/records.ts";
import { appGuideIntroClientMsgId, type GuideConnector } from "#src/services/apps/beside/guide.ts";

const ID_PREFIX = "app-guide-fallback:";
const MOST_PROVIDERS = 4;

export type IntroTurn = { replyId: string; complete: boolean; channelCards: string[]; connectorCards: string[] };

const textsOf = (...values: unknown[]) =>
  values.flat().filter((value): value is string => typeof value === "string" && value !== "");
const cardProviders = ({ payload }: ChatAttachment) => textsOf(payload["provider"], payload["providers"]);

/** The answer to the introduction, known by the id that its question has on every computer. */
export function findAppGuideIntroTurn(messages: readonly Message[], instance: string): IntroTurn | undefined {
  if (!instance) return undefined;
  const id = appGuideIntroClientMsgId(instance);
  const start = messages.findIndex(
    (message) => message.role === "user" && message.clientMsgId === id && message.visible !== false,
  );
  if (start < 0) return undefined;
  const rest = messages.slice(start + 1);
  const end = rest.findIndex(({ role }) => role === "user");
  const answers = end < 0 ? rest : rest.slice(0, end);
  const cards = answers.flatMap(({ chatAttachments = [] }) => chatAttachments);
  const reply = answers.findLast(({ role, visible }) => role === "agent" && visible !== false);
  if (!reply) return undefined;
  return {
    replyId: reply.id,
    complete: [messages[start]!, ...answers].some(({ turnFinishedAt }) => turnFinishedAt !== undefined),
    channelCards: cards
      .filter(({ kind }) => kind === "channel.connect")
      .flatMap(({ payload }) => textsOf(payload["channel_kind"])),
    connectorCards: cards.filter(({ kind }) => kind === "connector.connect").flatMap(cardProviders),
  };
}

export type FallbackPlan = { channel: string | undefined; connectors: string[] };

/** What the agent has offered no card for, though the app lacks it. */
export function planAppGuideFallbackCards(
  connectors: readonly GuideConnector[],
  turn: Pick<IntroTurn, "channelCards" | "connectorCards">,
  channelBinding: (kind: string) => string,
  connectorConnected: (provider: string) => boolean | undefined,
): FallbackPlan {
  const missing = connectors.filter(({ state }) => state !== "connected");
  const channel = turn.channelCards.length
    ? undefined
    : missing
        .flatMap(({ request }) => (request?.kind === "channel" ? request.targets.slice(0, 1) : []))
        .find((kind) => channelBinding(kind) === "unbound");
  const providers = missing.flatMap(({ state, request }) =>
    request?.kind === "connector"
      ? request.targets.filter((target) => state !== "unavailable" || connectorConnected(target) === false)
      : [],
  );
  const offered = new Set(turn.connectorCards);
  return {
    channel,
    connectors: [...new Set(providers)].filter((provider) => !offered.has(provider)).slice(0, MOST_PROVIDERS),
  };
}

const card = (id: string, kind: string, v: number, dedupKey: string, payload: ChatAttachment["payload"]) =>
  ({ id: ID_PREFIX + id, category: "interactive", kind, v, state: "active", payload, dedupKey }) as const;

export const appGuideFallbackAttachments = (
  { channel, connectors }: FallbackPlan,
  instance: string,
): ChatAttachment[] => [
  ...(channel === undefined
    ? []
    : [
        card(
          `${instance}:channel:${channel}`,
          "channel.connect",
          1,
          `channel-connect:app-guide:${instance}:${channel}`,
          { channel_kind: channel },
        ),
      ]),
  ...(connectors.length
    ? [
        card(`${instance}:connector`, "connector.connect", 2, `connector-connect:app-guide:${instance}`, {
          providers: connectors,
        }),
      ]
    : []),
];

/** The same list when the answer has the cards already. */
export function withAppGuideFallbackCards(
  messages: Message[],
  replyId: string,
  attachments: readonly ChatAttachment[],
): Message[] {
  const at = messages.findIndex(({ id }) => id === replyId);
  const reply = messages[at];
  const own = reply?.chatAttachments ?? [];
  const added = attachments.filter(({ id }) => !own.some((known) => known.id === id));
  return reply && added.length ? messages.with(at, { ...reply, chatAttachments: [...own, ...added] }) : messages;
}
