import { flag, from, oneOf, optional, record, text } from "#shared/readers.ts";
import { noBody } from "../../http/routes.ts";
import type { Reply } from "../../http/serve.ts";
import { tellOfSession } from "../chat/connections.ts";
import { changeGoal } from "../chat/goals.ts";
import { activityPage, historyDelta, historyPage } from "../chat/history.ts";
import { cancelTurn } from "../chat/live-turn.ts";
import { searchSessions } from "../chat/search.ts";
import { type ChatSession, createSession } from "../chat/state.ts";
import { type Device, type Endpoint, endpoint } from "../device.ts";
import { notFound, ok, sessionGone } from "../replies.ts";

const AGENT = "/api/v1/chat/agents/:agent/sessions";
const SESSION = `${AGENT}/:session` as const;
const MAX_ROWS = 500;

/** Answers from a session of the agent, or says that there is none. */
function withSession(
  { params }: { params: { agent: string; session: string } },
  { chat }: Device,
  answer: (session: ChatSession) => Reply,
): Reply {
  const session = chat.sessions.get(params.session);
  return session?.view.agent_id === params.agent ? answer(session) : sessionGone;
}

const sessionViews = ({ chat }: Device, agent?: string) =>
  [...chat.sessions.values()]
    .map(({ view }) => view)
    .filter(({ agent_id }) =>
      agent === undefined ? !chat.agents.some(({ id, hidden }) => hidden && id === agent_id) : agent_id === agent,
    )
    .toSorted((a, b) => b.updated_at - a.updated_at);

function numberIn(query: URLSearchParams, name: string): number | undefined {
  const value = Number(query.get(name) ?? Number.NaN);
  return Number.isSafeInteger(value) && value >= 0 ? value : undefined;
}

const rowLimit = (query: URLSearchParams, name: string) => {
  const limit = numberIn(query, name);
  return limit === undefined ? undefined : Math.min(Math.max(limit, 1), MAX_ROWS);
};

export const chatEndpoints: Endpoint[] = [
  endpoint("GET", "/api/v1/chat/sessions", noBody, ({ query }, device) => {
    const sessions = sessionViews(device).slice(0, numberIn(query, "limit") || undefined);
    const bare = query.get("preview") === "0";
    return ok({ sessions: bare ? sessions.map((view) => ({ ...view, last_message: "" })) : sessions });
  }),

  endpoint("GET", "/api/v1/chat/search", noBody, ({ query }, { chat }) => {
    const agent = query.get("agent_id");
    const asked = [...chat.sessions.values()].filter(({ view }) => agent === null || view.agent_id === agent);
    const hits = searchSessions(asked, query.get("query") ?? "", rowLimit(query, "limit_per_agent") ?? 20);
    return ok({ agents: [...new Set(hits.map(({ agent_id }) => agent_id))], sessions: hits, skipped: [] });
  }),

  endpoint("GET", AGENT, noBody, ({ params }, device) => ok({ sessions: sessionViews(device, params.agent) })),

  endpoint(
    "POST",
    AGENT,
    (body) => record({ title: optional(text(400)) })(body ?? {}),
    ({ params, body }, device) => {
      if (!device.chat.agents.some(({ id }) => id === params.agent)) return notFound("agent not found");
      return ok(createSession(device.chat, params.agent, device.world.now(), body).view);
    },
  ),

  endpoint("GET", SESSION, noBody, (asked, device) => withSession(asked, device, ({ view }) => ok(view))),

  endpoint(
    "PATCH",
    SESSION,
    record({ title: optional(text(400)), is_read: optional(flag), is_pinned: optional(flag) }),
    (asked, device) =>
      withSession(asked, device, (session) => {
        const { title } = asked.body;
        if (title !== undefined) tellOfSession(device, session, "conversation.title", { title, source: "rename" });
        return ok(Object.assign(session.view, asked.body, title !== undefined && { title_source: "rename" }));
      }),
  ),

  endpoint("DELETE", SESSION, noBody, (asked, device) =>
    withSession(asked, device, (session) => {
      cancelTurn(device, session);
      device.chat.sessions.delete(session.view.id);
      tellOfSession(device, session, "conversation.deleted");
      return ok({ deleted: true });
    }),
  ),

  endpoint("POST", `${SESSION}/turns/:turn/cancel`, noBody, (asked, device) =>
    withSession(asked, device, (session) => {
      if (session.live?.turn.turnId === asked.params.turn) cancelTurn(device, session);
      return ok({ cancelled: true });
    }),
  ),

  endpoint(
    "POST",
    "/api/v1/agents/:agent/goal/control",
    record({ session: from("session_id", text(512)), action: oneOf("pause", "resume", "clear") }),
    ({ params, body: { session: id, action } }, device) =>
      withSession({ params: { ...params, session: id } }, device, (session) => {
        if (action !== "clear") return ok(changeGoal(device, session, action === "pause" ? "paused" : "running"));
        session.goal = null;
        return ok(null);
      }),
  ),

  endpoint("GET", `${SESSION}/history`, noBody, (asked, device) =>
    withSession(asked, device, (session) => {
      const ask = (name: string) => numberIn(asked.query, name);
      const since = ask("since_updated_seq");
      if (since === undefined) {
        const place = { before: ask("before"), after: ask("after"), around: ask("around") };
        return ok(historyPage(device.chat, session, place, rowLimit(asked.query, "limit")));
      }
      const watermark = { updated_seq: since, row_key: ask("since_row_key") ?? Number.MAX_SAFE_INTEGER };
      return ok(historyDelta(device.chat, session, watermark, rowLimit(asked.query, "rows_limit")));
    }),
  ),

  endpoint("GET", `${SESSION}/turns/:turn/activities`, noBody, ({ params, query }, device) =>
    withSession({ params }, device, (session) =>
      ok(activityPage(device.chat, session, params.turn, numberIn(query, "cursor") ?? 0, rowLimit(query, "limit"))),
    ),
  ),
];
