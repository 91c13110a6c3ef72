export { cancelGoogle, retryGoogleWithLink, signInWithGoogle, SocialAuthError } from "./google.ts";
export { authorizeWechat, cancelWechatAuthorization, reportWechatCallback } from "./wechat-authorization.ts";
export {
  beginWechatSignIn,
  cancelWechatSignIn,
  completeWechatSignIn,
  getPendingWechatSignIn,
  sendWechatPhoneCode,
} from "./wechat.ts";
export type { PendingWechatSignIn } from "./wechat-attempt.ts";
export { WechatAuthError } from "./wechat-error.ts";
