import { factsOf, type Region } from "#shared/regions.ts";
import { plainTyped } from "./plain-typed.ts";

/** Phone numbers of accounts: how they are shown, and the one spelling that the cloud knows. */

const CN_COUNTRY_CODE = "86";
const VISIBLE_PREFIX_DIGITS = 3;
const VISIBLE_SUFFIX_DIGITS = 4;
const MASKED_MIDDLE = "••••";
/** What services put in the place of digits. */
const MASK = /[*•]+/;

const digitsOf = (typed: string) => plainTyped(typed).replace(/\D/g, "");

const isExplicitCnPhone = (typed: string) => /^(\+|00)86/.test(plainTyped(typed).replace(/[\s()-]/g, ""));

/** A country code that isn't China's stands before it, also the lone 1 of "1 (212) 555 0100". */
export function isExplicitNonCnPhone(typed: string): boolean {
  const text = plainTyped(typed).replace(/^\(\s*(?=\+|00)/, "");
  if (/^(\+|00)/.test(text)) return !isExplicitCnPhone(typed);
  return /^1\D+\d{3}\D/.test(text);
}

/** The digits behind the country code, if it is a number of mainland China. */
export function cnNationalPhoneDigits(phone: string): string | undefined {
  const digits = digitsOf(phone);
  if (!digits || (plainTyped(phone).startsWith("+") && !digits.startsWith(CN_COUNTRY_CODE))) return undefined;
  if (digits.startsWith("00") && !digits.startsWith("0086")) return undefined;
  return /^(?:0086|86)(.*)$/.exec(digits)?.[1] ?? (digits.startsWith("1") ? digits : undefined);
}

const isInChina = (region: Region) => factsOf(region).phones === "china";

type Options = { region?: Region | undefined; maskGlobal?: boolean };

/** Outside mainland China a number is nobody's public name. */
const maskGenericPhone = (phone: string) => phone.replace(/\d(?=(?:\D*\d){4})/g, "•");

/** The whole number, where its owner edits or copies it. */
export function formatAccountPhoneDisplay(phone = "", { region = "CN", maskGlobal = false }: Options = {}) {
  const given = phone.trim();
  if (!given) return undefined;
  if (!isInChina(region) && !isExplicitCnPhone(given)) return maskGlobal ? maskGenericPhone(given) : given;
  const national = cnNationalPhoneDigits(given);
  return national ? `+${CN_COUNTRY_CODE}-${national}` : given;
}

export function formatCnAccountPhoneNumber(phone: string): string | undefined {
  const national = cnNationalPhoneDigits(phone) ?? "";
  if (national.length < VISIBLE_PREFIX_DIGITS + VISIBLE_SUFFIX_DIGITS) return undefined;
  const [first, last] = [national.slice(0, VISIBLE_PREFIX_DIGITS), national.slice(-VISIBLE_SUFFIX_DIGITS)];
  return `+${CN_COUNTRY_CODE} ${first}${MASKED_MIDDLE}${last}`;
}

/** The number as summaries show it. */
export function formatAccountPhoneNumber(phone = "", { region = "CN" }: Options = {}): string | undefined {
  const given = phone.trim();
  if (!given) return undefined;
  const isCn = isInChina(region) || isExplicitCnPhone(given);
  return (isCn ? formatCnAccountPhoneNumber(given) : undefined) ?? maskGenericPhone(given);
}

/** The one spelling for the cloud; undefined when it can't be a number of this region. */
export function normalizeAccountPhoneIdentifier(phone: string, region: Region = "CN"): string | undefined {
  const given = plainTyped(phone);
  if (!isInChina(region)) return digitsOf(given).length >= 6 ? given : undefined;
  const national = /^(?:0086|86)?(1\d{10})$/.exec(digitsOf(given))?.[1];
  return national && CN_COUNTRY_CODE + national;
}

/** Whether a masked number can be that of the account. */
export function maskedPhoneMatchesAccount(masked: string, accountPhone: string): boolean {
  const national = cnNationalPhoneDigits(accountPhone);
  if (!national) return false;
  if (!MASK.test(masked)) return cnNationalPhoneDigits(masked) === national;
  const whole = isExplicitCnPhone(masked) ? CN_COUNTRY_CODE + national : national;
  const pieces = masked
    .replace(/[^\d*•]/g, "")
    .replace(/^00/, "")
    .split(MASK)
    .filter(Boolean);
  const [first = "", last = ""] = [pieces[0], pieces.at(-1)];
  if (!pieces.length || !whole.startsWith(first) || (pieces.length > 1 && !whole.endsWith(last))) return false;
  let from = 0;
  return pieces.every((piece) => {
    const at = whole.indexOf(piece, from);
    from = at + piece.length;
    return at >= 0;
  });
}

/** What the cloud has masked, with China's code before it. */
function formatMaskedCnAccountPhone(masked: string): string | undefined {
  const rest = /^(?:\+|00)?86(.*)$/.exec(masked.replace(/\s/g, ""))?.[1];
  return MASK.test(masked) && rest !== undefined ? `+${CN_COUNTRY_CODE} ${rest}` : undefined;
}

/** Where a code went, as the account's other pages show the same number. */
export function formatAccountPhoneVerificationTarget(
  masked = "",
  accountPhone = "",
  { region = "CN" }: Options = {},
): string | undefined {
  const given = masked.trim();
  const own = formatAccountPhoneNumber(accountPhone, { region });
  const isCn = isExplicitCnPhone(given);
  if (!given) return own;
  if ((!isInChina(region) && !isCn) || isExplicitNonCnPhone(given)) return given;
  if (own && isCn && maskedPhoneMatchesAccount(given, accountPhone)) return own;
  if (MASK.test(given)) return formatMaskedCnAccountPhone(given) ?? given;
  return formatCnAccountPhoneNumber(given) ?? (isInChina(region) ? maskGenericPhone(given) : given);
}

const bare = (phone: string) => cnNationalPhoneDigits(phone) ?? digitsOf(phone).replace(/^00/, "");
export const samePhone = (one: string, other: string): boolean => bare(one) !== "" && bare(one) === bare(other);

/** "de••@example.com" */
export const maskedEmail = (address: string): string => address.replace(/^(.{0,2})[^@]*(?=@)/, "$1••");
