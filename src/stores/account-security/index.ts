import { AccountDeletion } from "./account-deletion.ts";
import { newAddressChange, type AddressChange, type AddressChangeName } from "./address-change.ts";
import { PasswordChange } from "./password-change.ts";
import type { ProvenChange } from "./proven-change.ts";

export type { AddressChange, AddressChangeName } from "./address-change.ts";
export { sendOneCode, useCooldown } from "./code-pauses.ts";
export { endOtherSessions, keepEndingOwedSessions, useOthersEnding, type OthersEnding } from "./other-sessions.ts";
export type { PasswordChange } from "./password-change.ts";
export { addressOf, type ChangeState, type Place, type ProvenChange } from "./proven-change.ts";
export type { Problem } from "./refusals.ts";
export { changeProfile } from "./profile.ts";
export { NothingChangedError, settle, UnconfirmedError } from "./settle.ts";

const begun = new Map<string, ProvenChange>();

/** The one change of this name that the account has under way here. */
function changeOf<Change extends ProvenChange>(name: string, begin: () => Change): Change {
  const known = begun.get(name) as Change | undefined;
  if (known && !known.standing.isOver()) return known;
  const change = begin();
  begun.set(name, change);
  return change;
}

export const addressChange = (name: AddressChangeName): AddressChange => changeOf(name, () => newAddressChange(name));
export const accountDeletion = (): AccountDeletion => changeOf("deletion", () => new AccountDeletion());
export const passwordChange = (): PasswordChange => changeOf("password", () => new PasswordChange());
