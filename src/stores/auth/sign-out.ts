import { waitAtMost } from "#shared/within-time.ts";
import { HELD_BY_MAIN } from "#shared/bridge/held-by-main.ts";
import { logoutViaAuthProxy } from "#src/services/account/index.ts";
import { desktop } from "#src/utils/desktop.ts";
import { clearSectionCache } from "#src/utils/section-cache.ts";
import { signOutSteps, tokenStorage } from "#src/utils/session/index.ts";
import { STORAGE_KEYS, storage } from "#src/utils/storage/index.ts";
import { forgetSentCode } from "./forget-sent-code.ts";
import { forgetAuthIdentifiers } from "./remembered-identifiers.ts";
import { otherWindows } from "./other-windows.ts";

/** How long the device may take to revoke grants, which it checks with the account's session. */
const GRANTS_PATIENCE = 700;
/** How long the window waits for device and cloud together before it starts anew. */
const PATIENCE = 1500;
/** Outlives the reload, in this window alone. */
const EXPLICIT = "morvane_explicit_sign_out";

const rememberedFor = {
  deleteDeviceChoices: ["workspaceScheduledShortcutIntent", "preferredDeviceSn", "lastBinding", "deviceLanHints"],
  deleteDeviceLists: [
    "workspaceAgentsByDevice",
    "agentOfficeSystemLayouts",
    "meetingListByOwnerDevice",
    "albumsLanding",
    "deviceNamesByOwner",
    "rightWorkspaces",
    "appPreviews",
    "contextLibrary",
    "externalDiskConsents",
    "storageScans",
  ],
  deleteGuides: [
    "conversationGuide",
    "conversationGuideSessions",
    "unfinishedGuide",
    "browserHostZoom",
    "feedbackContact",
    "feedbackDraft",
  ],
} as const;
/** Also an entry that each device has of its own, behind a colon. */
const isKept = (key: string, name: keyof typeof STORAGE_KEYS) =>
  `${key}:`.startsWith(STORAGE_KEYS[name].replace(/:?$/, ":"));
for (const [step, names] of Object.entries(rememberedFor)) {
  signOutSteps.fill(step as keyof typeof rememberedFor, () =>
    storage.deleteMany(storage.keys().filter((key) => names.some((name) => isKept(key, name)))),
  );
}
// Those of an older device exist only here, and stay.
signOutSteps.fill("deleteCopiedPins", () => {
  const keptByTheirDevice = Object.keys(Object(storage.getObject(STORAGE_KEYS.appPinsMoved)) as object);
  storage.deleteMany(keptByTheirDevice.map((device) => STORAGE_KEYS.appPins + device));
});
signOutSteps.fill("clearSettingsSections", clearSectionCache);
signOutSteps.fill("reload", () => {
  const { window: ownWindow, previewWindow } = desktop() ?? {};
  // After a sign-out a window beside the main one has nothing left to show. What it began has ended by now. A chat's own
  // window can't sign in either: the main one asks for that.
  const close = ownWindow?.closeCurrentDetachedChat ?? (isExplicitSignOut() ? previewWindow?.closeSelf : undefined);
  if (close) close();
  else location.reload();
});

/** Forgets the ending account in this window. The promise settles when its device has answered, too. */
export function clearAccountHere(): Promise<void> {
  sessionStorage.setItem(EXPLICIT, "1");
  forgetAuthIdentifiers();
  forgetSentCode();
  return signOutSteps.run("memory", "connection", "account", "rememberedDevices", "showSignedOut");
}

/** Until it is certain that nothing can come back, a later start ends the sign-out anew. */
async function leaveNoTrace(): Promise<void> {
  // The second copy of what was deleted goes, too. A slow or full disk may keep it.
  const isGone = storage.onDisk().then(
    () => true,
    () => false,
  );
  const isClean = (await waitAtMost(PATIENCE, isGone)) === true;
  await Promise.resolve(desktop()?.accountSession?.forget?.(isClean)).catch((error: unknown) =>
    console.error("[auth] traces of the account may be left:", error),
  );
}

export async function signOut({ reload = true } = {}): Promise<void> {
  // Only the main window can end the session in the cloud, and the others go with it.
  if (tokenStorage.getRefreshToken() === HELD_BY_MAIN) return otherWindows.tell("signs-out");
  const account = tokenStorage.getUserSub();
  // Before anything goes: what is cut off now is brought to its end by the next start.
  if (account !== undefined)
    await Promise.resolve(desktop()?.accountSession?.leave?.(account)).catch((error: unknown) =>
      console.error("[auth] a sign-out that is cut off may leave something:", error),
    );
  const refreshToken = tokenStorage.getRefreshToken();
  const cleared = clearAccountHere();
  if (tokenStorage.hasSession()) throw new Error("The sign-in couldn't be deleted from this computer");
  otherWindows.tell("signed-out");
  const leaveCloud = async () => {
    await waitAtMost(GRANTS_PATIENCE, cleared);
    await logoutViaAuthProxy(refreshToken);
  };
  await waitAtMost(
    PATIENCE,
    leaveCloud().catch((error: unknown) => console.info("[auth] the cloud didn't confirm the sign-out:", error)),
  );
  await leaveNoTrace();
  if (reload) await signOutSteps.run("reload");
}

export const isExplicitSignOut = () => sessionStorage.getItem(EXPLICIT) !== null;

/** True once after the user signed out on purpose. */
export function consumeExplicitSignOut(): boolean {
  const isExplicit = isExplicitSignOut();
  sessionStorage.removeItem(EXPLICIT);
  return isExplicit;
}
