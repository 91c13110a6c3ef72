export { clearAllAuthState, setAiBundle } from "./ai-access.ts";
export {
  ensureAiCloudSession,
  getAiAccessToken,
  getAiAccessTokenOptional,
  hasAgentAccessToken,
  refreshAiAccessToken,
  refreshAiAccessTokenOptional,
} from "./ai-session.ts";
export {
  AuthProxyError,
  hasUnknownOutcome,
  isAccountRefused,
  isAuthChallengeRequiredError,
  isRateLimitedError,
  isStepUpTxnNotFoundError,
  isUpgradeRequiredError,
  retryAfterSeconds,
  stepUpMetaFromError,
} from "./auth-proxy-error.ts";
export {
  accessTokenForRequest,
  ApiError,
  isApiError,
  request,
  type CloudAnswer,
  type RequestOptions,
} from "./cloud-request.ts";
export { credentialFor, expectIdentity, forgetIdentities, forgetIdentity, identityKeyOf } from "./device-credential.ts";
export { getVornDeviceAccessToken, refreshTokenViaAuthProxy, refreshTokenViaAuthProxyOnce } from "./device-tokens.ts";
export { vornAuthedQcapJSON, vornAuthedQcapJSONWithStatus, type AuthedInit } from "./gateway-calls.ts";
export {
  browserDeviceName,
  buildLoginRecordClientMetadata,
  ingestLoginRecord,
  listLoginRecords,
  LoginRecordsUnsupportedError,
  type ListedLogin,
  type LoginRecord,
} from "./login-records.ts";
export {
  getUserInfoViaAuthProxy,
  updateVornProfile,
  uploadVornProfileAvatar,
  type AvatarFile,
  type ProfilePatch,
} from "./profile.ts";
export { withRefreshLease } from "./refresh-lease.ts";
export {
  completeStepUp,
  initAuthChallenge,
  initCodeLogin,
  initForgotPassword,
  initSignInOrUp,
  loginWithAuthProxy,
  logoutViaAuthProxy,
  mayHaveSentCode,
  resetForgotPassword,
  sendCodeLogin,
  sendForgotPasswordCode,
  sendSignInOrUp,
  verifyAuthChallenge,
  verifyCodeLogin,
  verifyForgotPassword,
  verifySignInOrUp,
  verifyTotpChallenge,
  type AuthChallenge,
  type ChallengePass,
  type ResetChannel,
} from "./sign-in.ts";
export { persistLoginBundle, persistVornAuthBundle } from "./token-bundles.ts";
export { isWechatCallback } from "./social/wechat-callback.ts";
export { withAiToken } from "./with-ai-token.ts";
