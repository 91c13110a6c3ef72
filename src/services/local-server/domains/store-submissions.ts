import { isRecord } from "#shared/readers.ts";
import { cloudAuthorization } from "../auth/cloud-forward-token.ts";
import type { LocalServerCore } from "../core.ts";
import { call, path, run } from "../device-call.ts";
import { LocalServerError } from "../errors.ts";
import { keyed } from "./keyed.ts";
import {
  type AppStoreSubmitPrecheck,
  bareRefusal,
  submissionItem,
  submissionList,
  submitPrecheck,
  submittedJob,
} from "./store-submission-records.ts";

/** The store needs the user's own sign-in. */
export class AppStoreCloudTokenMissingError extends Error {
  override readonly name = "AppStoreCloudTokenMissingError";
  constructor() {
    super("the store needs a cloud sign-in");
  }
}

const CHECK_MS = 30_000;
const SUBMIT_MS = 30_000;
const READ_MS = 15_000;
const submissionPath = (app: string) => path`/api/v1/apps/${app}/store-submission`;

/** Apps of this device on their way to the store. The device packs, uploads and hands in; these only ask and follow. */
export const createStoreSubmissionsDomain = (core: LocalServerCore) => ({
  checkAppStoreSubmission: async (app: string, { withCloud }: { withCloud?: boolean } = {}) => {
    await core.ensureAuth();
    const headers = withCloud ? cloudAuthorization(await core.getCloudForwardAuthToken()) : {};
    const unreadable = "unexpected store-submission check response shape";
    const check = { headers, timeoutMs: CHECK_MS, reads: submitPrecheck, unreadable };
    return run(core, call("GET", `${submissionPath(app)}/check`, check));
  },
  submitAppToStore: async (app: string, body: Record<string, unknown>) => {
    await core.ensureAuth();
    const token = await core.getCloudForwardAuthToken();
    if (!token) throw new AppStoreCloudTokenMissingError();
    const headers = { ...cloudAuthorization(token), ...keyed().headers };
    const unreadable = "unexpected store-submission response shape";
    return run(
      core,
      call("POST", submissionPath(app), { headers, body, timeoutMs: SUBMIT_MS, reads: submittedJob, unreadable }),
    );
  },
  getAppStoreSubmission: (app: string) =>
    run(
      core,
      call("GET", submissionPath(app), {
        timeoutMs: READ_MS,
        reads: submissionItem(app),
        unreadable: "unexpected store-submission status response shape",
      }),
    ),
  listAppStoreSubmissions: async ({ cached }: { cached?: boolean } = {}) => {
    await core.ensureAuth();
    const headers = cached ? {} : cloudAuthorization(await core.getCloudForwardAuthToken());
    const address = `/api/v1/apps/admin/store-submissions${cached ? "?cached=1" : ""}`;
    const unreadable = "unexpected store-submissions response shape";
    return run(core, call("GET", address, { headers, timeoutMs: READ_MS, reads: submissionList, unreadable }));
  },
});

/** Why the device didn't hand an app in; undefined for any other failure. */
export function appStoreSubmitRefusal(error: unknown): AppStoreSubmitPrecheck | undefined {
  const data = error instanceof LocalServerError ? error.data : undefined;
  if (!isRecord(data) || data["reason"] !== "store_submit_refused") return undefined;
  return submitPrecheck(data["precheck"]) ?? bareRefusal(data["blockers"]);
}
