import { randomBytes } from "node:crypto";
import type { Session, Sessions } from "#platform/sessions.ts";
import type { Scope } from "#shared/scope.ts";
import {
  wechatAuthorizationUrl,
  WechatAuthorizationError,
  wechatCallbackCode,
  type WechatWebConfig,
} from "#shared/wechat-authorization.ts";

const WINDOW = { width: 520, height: 640 };

/** Shows WeChat's page in a session of its own, which is forgotten whatever comes of it. One attempt at a time. */
export class WechatAuthorization {
  readonly #sessions: Sessions;
  #cancel: (() => void) | undefined;

  constructor(sessions: Sessions) {
    this.#sessions = sessions;
  }

  cancel(): void {
    this.#cancel?.();
  }

  /** Answers the code for the cloud. An attempt ends with its owner. */
  async start(owner: Scope, config: () => WechatWebConfig, page: string | undefined): Promise<string> {
    this.cancel();
    const { appId, redirectUri } = config();
    const state = randomBytes(32).toString("hex");
    const { promise, resolve, reject } = Promise.withResolvers<string>();
    promise.catch(() => {});
    const cancel = () => reject(new WechatAuthorizationError("CANCELLED"));
    this.#cancel = cancel;
    owner.add(cancel);

    const session = await this.#sessions.temporary().catch((cause: unknown) => {
      throw new WechatAuthorizationError("NETWORK", { cause });
    });
    // The callback is recognised before anything is asked of it.
    session.setFilter((address) => {
      try {
        const code = wechatCallbackCode(address, redirectUri, state);
        if (code === null) return true;
        resolve(code);
      } catch (error) {
        reject(error);
      }
      return false;
    });
    try {
      const opened = await session.open(wechatAuthorizationUrl({ appId, redirectUri }, state, page), WINDOW);
      opened.onClosed(cancel);
      return await promise;
    } finally {
      if (this.#cancel === cancel) this.#cancel = undefined;
      await clearAuthorizationSession(session);
    }
  }
}

/** Closes the session's connections and forgets its data, its cache and its log-ins. */
export async function clearAuthorizationSession(session: Pick<Session, "end">): Promise<void> {
  try {
    await session.end();
  } catch (cause) {
    throw new WechatAuthorizationError("NETWORK", { cause });
  }
}
