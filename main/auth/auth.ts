import { authCalls } from "#shared/bridge/auth-calls.ts";
import type { Feature } from "../host.ts";

export const auth: Feature = ({ serve, refreshLock }) => {
  serve(authCalls, {
    acquireRefreshLock: ({ page }) => refreshLock.acquire(page),
    releaseRefreshLock: (lease, { page }) => refreshLock.release(page, lease),
  });
};
