import { createHash, randomUUID } from "node:crypto";
import { readFile } from "node:fs/promises";
import { filledText, from, optional, record, text } from "#shared/readers.ts";
import { noBody } from "../../http/routes.ts";
import { agentHomesOf, type Creation } from "../agents/agent-homes.ts";
import { incarnationOf } from "../agents/incarnation.ts";
import { tellOfAgent } from "../chat/connections.ts";
import { cancelTurn } from "../chat/live-turn.ts";
import { type Device, type Endpoint, endpoint } from "../device.ts";
import { notFound, ok, refusal, sessionGone } from "../replies.ts";
import { schedulesOf } from "../schedules/store.ts";
import { rememberedFor } from "../remembered.ts";

const AGENT = "/api/v1/agent/agents/:agent";
const SESSION = `${AGENT}/sessions/:session` as const;

const cloudModel = (id: string, display_name: string) =>
  ({ id, name: id, display_name, model: id, provider: "cloud", base_url: "", source: "cloud" }) as const;
const MODELS = [
  cloudModel("lite", "Lite"),
  cloudModel("pro", "Pro"),
  cloudModel("max", "Max"),
  { id: "local-8b", name: "local-8b", display_name: "Local 8B", model: "local:8b", provider: "ollama", base_url: "" },
];
const DEFAULT_MODEL = "pro";

const modelId = record({ id: from("model_id", filledText(200)) });

const agentFields = record({
  name: optional(filledText(200)),
  description: optional(text(4000)),
  avatar_url: optional(text(4000)),
});

const agentOf = ({ chat }: Device, id: string) => chat.agents.find((agent) => agent.id === id);
const avatarsOf = rememberedFor("avatars", () => new Map<string, { type: string; bytes: Buffer }>());
const noAgent = notFound("agent not found");

export const agentEndpoints: Endpoint[] = [
  endpoint("GET", "/api/v1/agent/agents", noBody, (_, { chat }) => ok(chat.agents.filter(({ hidden }) => !hidden))),

  endpoint("GET", AGENT, noBody, ({ params }, device) => {
    const agent = agentOf(device, params.agent);
    return agent ? ok({ ...agent, incarnation_id: incarnationOf(agent) }) : noAgent;
  }),

  endpoint("POST", "/api/v1/agent/agents", agentFields, ({ headers, body }, device) => {
    const homes = agentHomesOf(device);
    if ([...homes.creations.values()].some(({ state }) => state === "pending"))
      return refusal(409, "one agent at a time", { type: "conflict" });
    const operation_id = String(headers["idempotency-key"] ?? randomUUID());
    const make = () => {
      const created_at = new Date(device.world.now()).toISOString();
      const agent = { id: `agent-${randomUUID()}`, name: "Agent", created_at, ...body };
      device.chat.agents.push(agent);
      homes.creations.set(operation_id, { operation_id, state: "succeeded", agent_id: agent.id });
      tellOfAgent(device, "agent.created", agent.id);
      device.onChange();
      return agent;
    };
    if (!homes.creationTakes) return ok(make());
    const pending: Creation = { operation_id, state: "pending" };
    homes.creations.set(operation_id, pending);
    device.scope.add(device.world.at(device.world.now() + homes.creationTakes, make));
    return { ...ok(pending), status: 202 };
  }),

  endpoint("GET", "/api/v1/agent/create-operations/:id", noBody, ({ params }, device) => {
    const creation = agentHomesOf(device).creations.get(params.id);
    return creation ? ok(creation) : notFound("no such operation");
  }),

  endpoint("PUT", AGENT, agentFields, ({ params, body }, device) => {
    const agent = agentOf(device, params.agent);
    if (!agent) return noAgent;
    Object.assign(agent, body);
    tellOfAgent(device, "agent.updated", agent.id);
    return ok(agent);
  }),

  endpoint("POST", `${AGENT}/avatar`, noBody, async ({ params, form }, device) => {
    const agent = agentOf(device, params.agent);
    if (!agent) return noAgent;
    const drawn = form?.file && (await readFile(form.file.at));
    const type = drawn && ["image/jpeg", "image/png"][["ffd8", "8950"].indexOf(drawn.toString("hex", 0, 2))];
    if (!type) return refusal(400, "this is no picture", { code: 90_004 });
    avatarsOf(device).set(agent.id, { type, bytes: drawn });
    const version = createHash("sha256").update(drawn).digest("hex").slice(0, 12);
    agent.avatar_url = `/api/v1/agent/agents/${agent.id}/avatar?v=${version}`;
    tellOfAgent(device, "agent.updated", agent.id);
    return ok(agent);
  }),
  endpoint("GET", `${AGENT}/avatar`, noBody, ({ params }, device) => {
    const picture = avatarsOf(device).get(params.agent);
    return picture ? { status: 200, headers: { "content-type": picture.type }, bytes: picture.bytes } : noAgent;
  }),

  endpoint("DELETE", AGENT, noBody, ({ params }, device) => {
    const { chat } = device;
    if (!agentOf(device, params.agent)) return noAgent;
    if (params.agent === "main") return refusal(403, "the main agent stays", { type: "permission" });
    if (agentHomesOf(device).busy.includes(params.agent)) return refusal(409, "the agent is at work", { code: 90_007 });
    chat.agents = chat.agents.filter(({ id }) => id !== params.agent);
    for (const session of chat.sessions.values()) {
      if (session.view.agent_id !== params.agent) continue;
      cancelTurn(device, session);
      chat.sessions.delete(session.view.id);
    }
    const schedules = schedulesOf(device);
    for (const job of schedules.jobs) if (job.agent_id === params.agent) schedules.remove(job);
    agentHomesOf(device).forget(params.agent);
    device.onChange();
    tellOfAgent(device, "agent.deleted", params.agent);
    return ok();
  }),

  endpoint("GET", "/api/v1/agent/model-state", noBody, ({ query }, device) => {
    const agent = agentOf(device, query.get("agent_id") ?? "");
    if (!agent) return noAgent;
    const session_id = query.get("session_id");
    return ok({
      agent_id: agent.id,
      ...(session_id !== null && { session_id }),
      models: MODELS,
      default_model_id: DEFAULT_MODEL,
      effective_model_id: device.chat.sessions.get(session_id ?? "")?.chosen.model ?? DEFAULT_MODEL,
    });
  }),

  endpoint("PUT", `${SESSION}/model`, modelId, ({ params, body }, { chat }) => {
    if (!MODELS.some(({ id }) => id === body.id)) return refusal(422, "no such model", { type: "invalid" });
    const session = chat.sessions.get(params.session);
    if (!session) return sessionGone;
    session.chosen.model = body.id;
    return ok({ model_id: body.id });
  }),

  endpoint("DELETE", `${SESSION}/model`, noBody, ({ params }, { chat }) => {
    delete chat.sessions.get(params.session)?.chosen.model;
    return ok({ model_id: DEFAULT_MODEL });
  }),

  endpoint("POST", `${SESSION}/runtime/prewarm`, modelId, ({ params, body }) =>
    ok({ session_id: params.session, model_id: body.id, prewarmed: true }),
  ),
];
