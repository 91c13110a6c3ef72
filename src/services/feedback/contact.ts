import { text } from "#shared/readers.ts";
import { factsOf, type Region } from "#shared/regions.ts";
import { formatAccountPhoneDisplay, normalizeAccountPhoneIdentifier } from "#src/utils/account-phone.ts";
import { deleteOwnedRecord, readOwnedRecord, type UserInfo, writeOwnedRecord } from "#src/utils/session/index.ts";
import { STORAGE_KEYS } from "#src/utils/storage/index.ts";

type Account = Pick<UserInfo, "email" | "phone_number"> | null | undefined;

/** How support reaches the user: the number in China, the mail address elsewhere, or the other one. */
function resolveDefaultFeedbackContact(account: Account, region: Region): string {
  const given = account?.phone_number?.trim() ?? "";
  const phone = formatAccountPhoneDisplay(given, { region }) ?? given;
  const email = account?.email.trim() ?? "";
  return factsOf(region).signsInWith === "phone" ? phone || email : email || phone;
}

const isPhone = (contact: string) => /^[\d\s+()-]+$/.test(contact);

/** What the user has entered before, else what the account has. The account's own number stands as everywhere. */
export function resolveFeedbackContact(account: Account, region: Region): string {
  const remembered = text(500)(readOwnedRecord(STORAGE_KEYS.feedbackContact))?.trim();
  if (!remembered) return resolveDefaultFeedbackContact(account, region);
  const phone = account?.phone_number?.trim();
  const isOwn =
    phone &&
    isPhone(remembered) &&
    normalizeAccountPhoneIdentifier(phone) !== undefined &&
    normalizeAccountPhoneIdentifier(phone) === normalizeAccountPhoneIdentifier(remembered);
  return isOwn ? (formatAccountPhoneDisplay(phone, { region }) ?? remembered) : remembered;
}

export function rememberFeedbackContact(contact: string, account: Account, region: Region): void {
  const given = contact.trim();
  if (given && given !== resolveDefaultFeedbackContact(account, region))
    writeOwnedRecord(STORAGE_KEYS.feedbackContact, given);
  else deleteOwnedRecord(STORAGE_KEYS.feedbackContact);
}
