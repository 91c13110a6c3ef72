import { parseEnvelope, raceWithAbortSignal } from "#src/utils/qcap/index.ts";
import { forgetAiToken } from "./ai-access.ts";

/**
 * Sends a request with a token for the AI services. The cloud may find one outdated that is still good by this computer's
 * clock. What came with it never ran, so it is sent once more with a fresh one.
 */
export async function withAiToken(
  getToken: () => Promise<string | undefined>,
  signal: AbortSignal | undefined,
  send: (headers: { Authorization: string }) => Promise<Response>,
): Promise<Response> {
  const ask = async () => {
    // Others may wait for the same token, so giving up here doesn't end that work.
    const token = await raceWithAbortSignal(getToken(), signal);
    if (!token) throw new Error("no session with the AI services");
    return send({ Authorization: `Bearer ${token}` });
  };
  const response = await ask();
  if (response.status !== 401) return response;
  const json = await response.text();
  if (!parseEnvelope(json)?.reason?.startsWith("AUTH_TOKEN_")) return new Response(json, response);
  forgetAiToken();
  return ask();
}
