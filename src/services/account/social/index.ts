export { cancelGoogle, retryGoogleWithLink, signInWithGoogle, SocialAuthError } from "./google.ts";
export { authorizeWechat, cancelWechatAuthorization } from "./wechat-authorization.ts";
export { reportWechatCallback } from "./wechat-callback.ts";
export {
  beginWechatSignIn,
  cancelWechatSignIn,
  completeWechatSignIn,
  getPendingWechatSignIn,
  sendWechatPhoneCode,
} from "./wechat.ts";
export type { PendingWechatSignIn } from "./wechat-attempt.ts";
export { WechatAuthError } from "./wechat-error.ts";
