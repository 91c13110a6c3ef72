import { filledText, listOrNull, openRecord, optional, or, text, type ReadBy } from "#shared/readers.ts";
import type { LocalServerCore } from "../core.ts";
import { call, domain, path, withQuery } from "../device-call.ts";
import { ModelStateUnresolvedError } from "../failures/kinds.ts";
import { isMissingRouteError, whenMissing } from "../missing-route.ts";
import type { Dispatch } from "../request-path.ts";

const MODEL_STATE_MS = 15_000;

/** The device has one model for all conversations of an agent. */
export class SessionModelNotSupportedError extends Error {
  override readonly name = "SessionModelNotSupportedError";
}

const model = openRecord({
  id: filledText(512),
  name: optional(text(512)),
  display_name: optional(text(512)),
  model: optional(text(512)),
  provider: optional(text(256)),
  base_url: optional(text(8192)),
  source: optional(text(64)),
});
export type DeviceModel = ReadBy<typeof model>;

/** The models that an agent can answer with, and the one that it uses. */
const modelState = openRecord({
  models: listOrNull(model),
  default_model_id: optional(text(512)),
  effective_model_id: optional(text(512)),
});
export type DeviceModelState = ReadBy<typeof modelState>;

// Whatever a device says beside its "yes" is for information.
const sessionModel = or(openRecord({ model_id: optional(text(512)) }), {});
const prewarmed = or(openRecord({}), {});

const sessionPath = (agentId: string, sessionId: string) => path`/api/v1/agent/agents/${agentId}/sessions/${sessionId}`;

type ModelStateOptions = Pick<Dispatch, "onDispatch"> & {
  sessionId?: string | null | undefined;
  /** What the caller needs to stand while it waits. */
  isCurrent?: (() => boolean) | undefined;
};

const calls = domain({
  getAgentModelState: (agentId: string, { sessionId, ...options }: ModelStateOptions = {}) => {
    const scope = sessionId ? { scope: "session", session_id: sessionId } : { scope: "agent" };
    return call("GET", withQuery("/api/v1/agent/model-state", { agent_id: agentId, ...scope }), {
      ...options,
      timeoutMs: MODEL_STATE_MS,
      reads: (data) => {
        const state = modelState(data);
        if (!state) throw new ModelStateUnresolvedError("the device named no models");
        return state;
      },
    });
  },
  setSessionModel: (agentId: string, sessionId: string, modelId: string) =>
    call("PUT", `${sessionPath(agentId, sessionId)}/model`, {
      body: { model_id: modelId },
      reads: sessionModel,
      failure: whenMissing(SessionModelNotSupportedError),
    }),
  prewarmSessionRuntime: (agentId: string, sessionId: string, modelId: string) =>
    call("POST", `${sessionPath(agentId, sessionId)}/runtime/prewarm`, {
      body: { model_id: modelId },
      timeoutMs: 10_000,
      reads: prewarmed,
    }),
  deleteSessionModel: (agentId: string, sessionId: string) =>
    call("DELETE", `${sessionPath(agentId, sessionId)}/model`, { reads: sessionModel }),
});

/** Which models an agent has, and which one a conversation uses. */
export function createModelsDomain(core: LocalServerCore) {
  const { prewarmSessionRuntime, ...others } = calls(core);
  return {
    ...others,
    /** Makes the first answer come sooner. A device that can't simply hasn't. */
    prewarmSessionRuntime: (agentId: string, session_id: string, model_id: string) =>
      prewarmSessionRuntime(agentId, session_id, model_id).catch((error: unknown) => {
        if (isMissingRouteError(error)) return { session_id, model_id, prewarmed: false };
        throw error;
      }),
  };
}
