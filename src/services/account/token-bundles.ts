import type { AiTokenBundle, VornTokenBundle } from "#shared/cloud-protocol.ts";
import { constant, filledText, finite, optional, or, record, text, type Reader } from "#shared/readers.ts";
import { requireSameSession, tokenStorage, type SessionEpoch } from "#src/utils/session/index.ts";
import { setAiBundle } from "./ai-access.ts";
import { badAnswer } from "./auth-proxy-error.ts";

const aiTokenBundle: Reader<AiTokenBundle> = record({
  access_token: filledText(),
  token_type: or(constant("Bearer"), "Bearer" as const),
  expires_in: finite,
  refresh_token: filledText(),
  refresh_token_expires_in: or(finite, 0),
  scope: or(text(), ""),
});

const vornTokenBundle: Reader<VornTokenBundle> = record({
  access_token: filledText(),
  refresh_token: filledText(),
  expires_in: finite,
  // Without both of its tokens it is as good as none.
  ai_cloud_token: optional(aiTokenBundle),
});

const reading =
  <T>(reader: Reader<T>) =>
  (answer: unknown): T => {
    const bundle = reader(answer);
    if (!bundle) throw badAnswer("TOKENS_MISSING", "The answer holds no usable tokens");
    return bundle;
  };
export const readVornBundle = reading(vornTokenBundle);
export const readAiBundle = reading(aiTokenBundle);

/** `isSignIn` forgets the account that was signed in before. */
export function persistVornAuthBundle(bundle: VornTokenBundle, isSignIn = false): void {
  const { access_token, refresh_token, expires_in, ai_cloud_token } = bundle;
  tokenStorage.setTokens(access_token, refresh_token, "", expires_in, { resetUserMetadata: isSignIn });
  if (ai_cloud_token) setAiBundle(ai_cloud_token);
}

/** Stores a sign-in unless another one, or a sign-out, came first. */
export function persistLoginBundle(bundle: VornTokenBundle, epoch: SessionEpoch): VornTokenBundle {
  requireSameSession(epoch);
  persistVornAuthBundle(bundle, true);
  return bundle;
}
