export {
  applyChangedPassword,
  initChangePassword,
  prefetchChangePassword,
  sendChangePasswordCode,
  takePrefetchedChangePassword,
  verifyChangePassword,
  verifyPassword,
  type PasswordChange,
} from "./change-password.ts";
export { deregisterConfirm } from "./deregister.ts";
export { runMfaRotation } from "./mfa-rotation.ts";
export { classifyPasswordMethodFailure, passwordMethodRateLimitError } from "./password-method-failure.ts";
export type { PasswordMethodFailure } from "./password-method-failure.ts";
