import { GOOGLE_BROWSER_OPEN_FAILED, GOOGLE_USER_CANCELLED, type GoogleResult } from "#shared/bridge/social-calls.ts";
import { filledText, optional, record, type ReadBy } from "#shared/readers.ts";
import { t } from "#src/i18n/index.ts";
import { desktop } from "#src/utils/desktop.ts";
import { QcapEnvelopeError, qcapJSON } from "#src/utils/qcap/index.ts";
import { SessionBoundaryError, standingNow } from "#src/utils/session/index.ts";
import { authProxyTimeoutSignal } from "../device-tokens.ts";
import { completeBundle, persistLoginBundle } from "../token-bundles.ts";
import { sessionFields, SOCIAL_TOKEN_PATH } from "./session-fields.ts";

type SocialAuthCode =
  | "NETWORK"
  | "GOOGLE_USER_CANCELLED"
  | "INVALID_TOKEN"
  /** The Google identity belongs with an account that exists; its owner can merge them. */
  | "ACCOUNT_LINKING_CONFLICT"
  /** It isn't the account that the merge was meant for. */
  | "LINK_IDENTITY_MISMATCH";

/** The account that a Google identity can be merged into. */
const linkable = record({
  socialEmail: optional(filledText(320), "social_email"),
  relatedUserId: optional(filledText(200), "related_user_id"),
});
type LinkableAccount = ReadBy<typeof linkable>;

/** Its message can be shown. */
export class SocialAuthError extends Error {
  override readonly name = "SocialAuthError";
  readonly code: SocialAuthCode;
  readonly socialEmail: string | undefined;
  readonly relatedUserId: string | undefined;

  constructor(code: SocialAuthCode, message = "", account: LinkableAccount = {}, options?: ErrorOptions) {
    super(message, options);
    this.code = code;
    this.socialEmail = account.socialEmail;
    this.relatedUserId = account.relatedUserId;
  }
}

/** Lets the user say in the system's browser who they are at Google. */
async function startGoogleAuth(loginHint?: string): Promise<GoogleResult> {
  const ask = desktop()?.startGoogleAuth;
  if (!ask) throw new SocialAuthError("NETWORK", t("auth:social.googleDesktopOnlyFull"));
  try {
    return await (loginHint ? ask(loginHint) : ask());
  } catch (cause) {
    const message = cause instanceof Error ? cause.message : "";
    if (message.includes(GOOGLE_USER_CANCELLED)) throw new SocialAuthError("GOOGLE_USER_CANCELLED");
    if (!message.includes(GOOGLE_BROWSER_OPEN_FAILED)) throw cause;
    throw new SocialAuthError("NETWORK", t("auth:errors.googleBrowserOpenFailed"));
  }
}

type Linking = { linkSocialIdentity: boolean; expectedRelatedUserId?: string | undefined };

async function postSocialToken(credential: GoogleResult, linking: Linking): Promise<void> {
  const standing = standingNow();
  const body = {
    provider: "google",
    authorization_code: credential.authorizationCode,
    code_verifier: credential.codeVerifier,
    redirect_uri: credential.redirectUri,
    nonce: credential.nonce,
    link_social_identity: linking.linkSocialIdentity,
    ...(linking.expectedRelatedUserId && { expected_related_user_id: linking.expectedRelatedUserId }),
    ...sessionFields,
  };
  let answer: unknown;
  try {
    answer = await qcapJSON("POST", SOCIAL_TOKEN_PATH, { body, signal: authProxyTimeoutSignal() });
  } catch (error) {
    throw normalizeSocialTokenError(error);
  }
  const bundle = completeBundle(answer);
  if (!bundle) throw new SocialAuthError("INVALID_TOKEN", t("auth:errors.googleSignInFailed"));
  persistLoginBundle(bundle, standing);
}

function normalizeSocialTokenError(cause: unknown): Error {
  if (cause instanceof SessionBoundaryError) return cause;
  if (!(cause instanceof QcapEnvelopeError)) {
    return new SocialAuthError("NETWORK", t("auth:errors.cloudUnreachable"), {}, { cause });
  }
  switch (cause.reason) {
    case "SOCIAL_ACCOUNT_LINKING_CONFLICT":
      return new SocialAuthError("ACCOUNT_LINKING_CONFLICT", "", linkable(cause.meta ?? {}), { cause });
    case "SOCIAL_LINK_IDENTITY_MISMATCH":
      return new SocialAuthError("LINK_IDENTITY_MISMATCH", t("auth:errors.linkIdentityMismatch"), {}, { cause });
    default:
      return new SocialAuthError("INVALID_TOKEN", cause.said || t("auth:errors.googleSignInFailed"), {}, { cause });
  }
}

/** Resolves once the session is stored. */
export const signInWithGoogle = async (): Promise<void> =>
  postSocialToken(await startGoogleAuth(), { linkSocialIdentity: false });

/** The same, with the Google identity merged into the account that exists already. */
export const retryGoogleWithLink = async (expectedRelatedUserId?: string, socialEmail?: string): Promise<void> =>
  postSocialToken(await startGoogleAuth(socialEmail), { linkSocialIdentity: true, expectedRelatedUserId });

/** Ends the wait for the user's answer. */
export const cancelGoogle = (): void => void desktop()?.cancelGoogleAuth?.();
