import { count, filledText, readJson, record } from "#shared/readers.ts";
import { credentials } from "./credentials.ts";
import { enterSessionEpoch, epochAfter, getSessionEpoch } from "./epoch.ts";
import { currentIdentity, keepIdentity, replaceIdentity } from "./identity.ts";
import { jwtSubject } from "./jwt-subject.ts";
import type { Standing } from "./standing.ts";
import type { UserInfo } from "./user-info.ts";

/** An access token that ends sooner is renewed before its next use. */
const REFRESH_AHEAD_S = 120;

const accessCredential = record({ token: filledText(), expiresAt: count });
const access = () => readJson(credentials.get("accessToken") ?? "", accessCredential);

let outlivesRestart = true;

/** The tokens of the signed-in account and whose they are, the same in all windows. */
export const tokenStorage = {
  /** For the account and its devices. */
  getAccessToken: (): string | undefined => access()?.token,
  getRefreshToken: (): string | undefined => credentials.get("refreshToken"),
  getIdToken: (): string | undefined => credentials.get("idToken"),
  getAiRefreshToken: (): string | undefined => credentials.get("aiRefreshToken"),

  hasSession: (): boolean => (tokenStorage.getRefreshToken() ?? tokenStorage.getAccessToken()) !== undefined,

  /** Seconds that the access token is still valid; 0 without one. */
  expiresIn: (): number => Math.max(0, ((access()?.expiresAt ?? 0) - Date.now()) / 1000),
  isTokenExpiringSoon: (): boolean => access() !== undefined && tokenStorage.expiresIn() <= REFRESH_AHEAD_S,

  /** False after a sign-in on a computer without a key store: the user signs in again after a restart. */
  outlivesRestart: (): boolean => outlivesRestart,

  /**
   * `expiresIn` in seconds. `resetUserMetadata` makes it a new sign-in: the account before, with its profile and its
   * tokens for the AI services, is forgotten, and a new session epoch begins.
   */
  setTokens(
    accessToken: string,
    refreshToken: string,
    idToken: string,
    expiresIn: number,
    { resetUserMetadata = false } = {},
  ): void {
    const expiresAt = Date.now() + Math.floor(expiresIn * 1000);
    outlivesRestart = credentials.put({
      // First what can't be got again.
      refreshToken,
      accessToken: JSON.stringify({ token: accessToken, expiresAt }),
      idToken,
      ...(resetUserMetadata && { aiRefreshToken: "" }),
    });
    if (!resetUserMetadata) return;
    const userId = jwtSubject(accessToken) ?? jwtSubject(idToken);
    beginEpoch(userId === undefined ? {} : { userId });
  },

  /**
   * For a page that starts. Its storage gets to the disk later than the tokens, so after a power failure it can name
   * the account that was signed in before.
   */
  recogniseAccount(): void {
    const userId = jwtSubject(tokenStorage.getAccessToken());
    const named = currentIdentity().userId;
    if (userId !== undefined && named !== undefined && userId !== named) beginEpoch({ userId });
  },

  /** The same account goes on in a later epoch than that. */
  countOnFrom(epoch: number): void {
    beginEpoch(currentIdentity(), epochAfter(String(epoch)));
  },

  /** An empty one is forgotten. */
  setAiRefreshToken: (token: string): void => void credentials.put({ aiRefreshToken: token }),

  /** Ends the session on this computer. A window that finds it ended already begins no further epoch. */
  clear(): void {
    const wasSignedIn = tokenStorage.hasSession();
    credentials.put({ refreshToken: "", accessToken: "", idToken: "", aiRefreshToken: "" });
    if (wasSignedIn) beginEpoch({});
  },

  getUserInfo: (): UserInfo | undefined => currentIdentity().userInfo,
  /** Does nothing when the session of then is over. */
  setUserInfo: (info: UserInfo, { take }: Standing): void => void take({ userInfo: info }, keepIdentity),

  /** The owner id of everything that is stored for the signed-in account. */
  getUserSub(): string | undefined {
    if (!tokenStorage.hasSession()) return undefined;
    const { userInfo, userId } = currentIdentity();
    return userInfo?.sub ?? userId;
  },
  getUserId: (): string | undefined => currentIdentity().userId ?? tokenStorage.getUserSub(),

  /** Whose agent is being created. Does nothing when the session of then is over. */
  setPendingOwnerSub: (sub: string, { take }: Standing): void => void take({ pendingOwner: sub }, keepIdentity),
};

function beginEpoch(identity: Parameters<typeof replaceIdentity>[0], next = epochAfter(getSessionEpoch())): void {
  replaceIdentity(identity, next);
  enterSessionEpoch(next);
}
