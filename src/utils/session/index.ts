export { cloudOf, CloudMissingError } from "./clouds.ts";
export { regionIdentityGatewayUrl, resolveCloudBaseForQcap, resolveCloudBaseForRequest } from "./clouds.ts";
export { SessionBoundaryError, subscribeSessionEpochBoundary } from "./epoch.ts";
export { session } from "./expired.ts";
export { jwtSubject } from "./jwt-subject.ts";
export { type NewestQuestion, newestQuestion } from "./newest-question.ts";
export { deleteOwnedRecord, readOwnedRecord, writeOwnedRecord } from "./owned-record.ts";
export { getKnownRegion, getRegion, isRegionSelectionLocked, REGION_STORAGE_KEY } from "./region.ts";
export { regionFacts, regionOfPage, setRegion, signInPageOf, subscribeRegion, type SignInPage } from "./region.ts";
export { SIGN_OUT_STEPS, signOutSteps } from "./sign-out-steps.ts";
export type { SignOutPhase, SignOutStep } from "./sign-out-steps.ts";
export {
  crossedSessionBoundary,
  ownLife,
  requireNoOtherSession,
  sessionKey,
  sessionNumber,
  type Standing,
  standingNow,
} from "./standing.ts";
export { tokenStorage } from "./token-storage.ts";
export { userInfo } from "./user-info.ts";
export type { UserInfo } from "./user-info.ts";
