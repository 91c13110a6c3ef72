import { authCalls } from "#shared/bridge/auth-calls.ts";
import type { Feature } from "../host.ts";
import { TokenWishes } from "./token-wishes.ts";

export const auth: Feature = ({ serve, refreshLock, main }) => {
  const events = serve(authCalls, {
    acquireRefreshLock: ({ page }) => refreshLock.acquire(page),
    releaseRefreshLock: (lease, { page }) => refreshLock.release(page, lease),
    renewToken: (kind) => wishes.renew(kind),
    giveToken: (id, token, { page }) => wishes.answered(id, token, page),
  });
  const wishes = new TokenWishes(() => main.current, events.onTokenWanted);
};
