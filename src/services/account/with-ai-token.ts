import { parseEnvelope, raceWithAbortSignal } from "#src/utils/qcap/index.ts";
import { standingNow } from "#src/utils/session/index.ts";
import { forgetAiToken } from "./ai-access.ts";
import { sendRenewing } from "./renewal.ts";

/** Sends a request with a token for the AI services. The cloud may find one outdated that is good by this computer's clock. */
export async function withAiToken(
  getToken: () => Promise<string | undefined>,
  signal: AbortSignal | undefined,
  send: (headers: { Authorization: string }) => Promise<Response>,
): Promise<Response> {
  const standing = standingNow();
  const get = async () => {
    // Others may wait for the same token, so giving up here doesn't end that work.
    const token = await raceWithAbortSignal(getToken(), signal);
    if (!token) throw new Error("no session with the AI services");
    return token;
  };
  return sendRenewing(standing, await get(), {
    send: (token) => send({ Authorization: `Bearer ${token}` }),
    isRefused: async (response) =>
      response.status === 401 &&
      parseEnvelope(await response.clone().text())?.reason?.startsWith("AUTH_TOKEN_") === true,
    replace: (refused) => {
      forgetAiToken(refused);
      return get();
    },
  });
}
