export {
  applyChangedPassword,
  initChangePassword,
  sendChangePasswordCode,
  verifyChangePassword,
  verifyPassword,
  type PasswordChange,
} from "./change-password.ts";
export { deregisterConfirm } from "./deregister.ts";
export { runMfaRotation } from "./mfa-rotation.ts";
export { classifyPasswordMethodFailure, passwordMethodRateLimitError } from "./password-method-failure.ts";
export type { PasswordMethodFailure } from "./password-method-failure.ts";
export {
  linkWechatIdentity,
  parseWechatIdentity,
  readWechatIdentity,
  unlinkWechatIdentity,
  type WechatIdentity,
} from "./identities.ts";
export {
  deregisterCalls,
  getRecoveryEmailStatus,
  identifierCalls,
  passwordCalls,
  prefetchAccountSecurityMethod,
  recoveryEmailCalls,
  type AddressCalls,
  type BegunProof,
  type IdentityChannel,
  type ProofCalls,
  type RecoveryEmailStatus,
  type SentCode,
} from "./proof-calls.ts";
export {
  confirmTotpEnroll,
  disableTotp,
  generateBackupCodes,
  getAccountMfaStatus,
  initTotpDisable,
  initTotpEnroll,
  sendTotpEnrollCode,
  type MfaStatus,
  type OwnerProof,
  type TotpChange,
} from "./second-factor.ts";
export {
  AccountSessionsParseError,
  listAccountSessions,
  normalizeAccountSessionError,
  normalizeRevokeResult,
  revokeAccountSession,
  revokeOtherAccountSessions,
  type AccountSession,
  type AccountSessionError,
  type AccountSessionSource,
  type RevokeResult,
} from "./sessions.ts";
