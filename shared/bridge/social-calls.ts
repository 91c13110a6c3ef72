import { oneOf, optional, record, text, type ReadBy } from "../readers.ts";
import { WECHAT_ERROR_CODES } from "../wechat-authorization.ts";
import { group, mainWindow, request } from "./kinds.ts";

/** Stand in the message of a failed call. */
export const GOOGLE_USER_CANCELLED = "GOOGLE_USER_CANCELLED";
export const GOOGLE_BROWSER_OPEN_FAILED = "GOOGLE_BROWSER_OPEN_FAILED";

const secret = text(4096);
const googleResult = record({ authorizationCode: secret, codeVerifier: secret, redirectUri: secret, nonce: secret });
/** What the cloud needs to find out who the user is at Google. */
export type GoogleResult = ReadBy<typeof googleResult>;

export const socialCalls = group("", {
  /** Waits for the user, who answers in the browser of the system. Takes the address to preselect. */
  startGoogleAuth: request({
    accepts: [optional(text(320))],
    answers: googleResult,
    from: mainWindow,
    inOrder: false,
  }),
  cancelGoogleAuth: request({ from: mainWindow }),
  /** Waits for the user, who answers in a window with WeChat's page. */
  startWechatAuth: request({
    answers: record({ code: optional(secret), error: optional(oneOf(...WECHAT_ERROR_CODES)) }),
    from: mainWindow,
    inOrder: false,
  }),
  cancelWechatAuth: request({ from: mainWindow }),
});
