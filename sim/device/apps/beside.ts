import { CARD_FENCE } from "#shared/chat-wire.ts";
import { announce, appendMessage, createSession } from "../chat/state.ts";
import type { Device } from "../device.ts";
import type { SimulatedApp } from "./apps.ts";
import { rememberedFor } from "../remembered.ts";

/** What a device of an earlier make doesn't have beside its apps. */
export type BesidePart = "sessions" | "versions" | "changes" | "guide" | "live tasks";

type Session = { id: string; started_at: string; archived_at?: string; reason?: string; title?: string };
type Guide = { state: "" | "seen" | "introduced"; reported_missing: string[] };
type Beside = { current: Session | undefined; archived: Session[]; guide: Guide };

const kept = rememberedFor("beside apps", () => ({ lacks: new Set<BesidePart>(), apps: new Map<string, Beside>() }), {
  forgets: ["lacks"],
});

export const lacksBeside = (device: Device): Set<BesidePart> => kept(device).lacks;

const instanceOf = (app: SimulatedApp) => `${app.name}@${app.created_at}`;

export function besideOf(device: Device, app: SimulatedApp): Beside {
  const { apps } = kept(device);
  const key = instanceOf(app);
  const known = apps.get(key);
  if (known) return known;
  const made: Beside = { current: undefined, archived: [], guide: { state: "", reported_missing: [] } };
  apps.set(key, made);
  return made;
}

/** Each app has an agent of its own, that nobody sees elsewhere. */
export function appAgentOf(device: Device, app: SimulatedApp): string {
  const id = `app-${app.name}`;
  const { agents } = device.chat;
  const created_at = new Date(device.world.now()).toISOString();
  if (!agents.some((agent) => agent.id === id)) agents.push({ id, name: app.display_name, created_at, hidden: true });
  return id;
}

function begin(device: Device, app: SimulatedApp, title?: string): Session {
  const now = device.world.now();
  const { view } = createSession(device.chat, appAgentOf(device, app), now, { ...(title && { title }) });
  return { id: view.id, started_at: new Date(now).toISOString(), ...(title && { title }) };
}

/** The conversation in which the app's agent speaks with the owner. */
export function sessionsOf(device: Device, app: SimulatedApp): Beside {
  const beside = besideOf(device, app);
  beside.current ??= begin(device, app);
  return beside;
}

/** Puts the conversation away and begins another one. */
export function rotateSession(device: Device, app: SimulatedApp, reason: string, title?: string) {
  const beside = sessionsOf(device, app);
  const previous = beside.current!;
  beside.archived.unshift({ ...previous, archived_at: new Date(device.world.now()).toISOString(), reason });
  beside.current = begin(device, app, title);
  const session = device.chat.sessions.get(beside.current.id)!;
  const card = JSON.stringify({ reason, archived_session_id: previous.id });
  const row = appendMessage(device, session, { text: `\`\`\`${CARD_FENCE}\n${card}\n\`\`\``, role: "assistant" });
  announce(device, session, row);
  return { session_id: beside.current.id, previous_session_id: previous.id, divider_message_id: String(row.id) };
}

type Need = { id: string; label: string; kind: "connector" | "channel"; target: string };
/** What apps of the store can't do without. */
const needs: Record<string, Need[]> = {
  "bike-garage": [
    { id: "errands", label: "Todoist", kind: "connector", target: "todoist" },
    { id: "family-chat", label: "Telegram", kind: "channel", target: "telegram" },
  ],
};

/** What the app's agent has told already, and what the app still lacks. */
export function guideOf(device: Device, app: SimulatedApp) {
  const accounts = device.cloud.connectionsOf?.(device.sn) ?? [];
  const isThere = ({ kind, target }: Need) =>
    kind === "connector" && accounts.some(({ service, status }) => service === target && status === "active");
  return {
    app: {
      name: app.name,
      display_name: app.display_name,
      instance: instanceOf(app),
      origin: app.owner === "store" ? "store" : "agent",
    },
    connectors: (needs[app.name] ?? []).map((need) => ({
      id: need.id,
      label: need.label,
      state: isThere(need) ? "connected" : "missing",
      request: { kind: need.kind, targets: [need.target] },
    })),
    guide: besideOf(device, app).guide,
  };
}

export function writeGuide(
  device: Device,
  app: SimulatedApp,
  { instance, ...guide }: Guide & { instance: string },
): { instance: string; guide: Guide } | undefined {
  if (instance !== instanceOf(app)) return undefined;
  const beside = besideOf(device, app);
  // Who was introduced once stays so, whatever an older client writes.
  beside.guide = { ...guide, state: beside.guide.state === "introduced" ? "introduced" : guide.state };
  return { instance, guide: beside.guide };
}
